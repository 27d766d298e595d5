// Registers the network types.
#pragma once

void kivInitOstel();
