// Describes the network types to the type registry.
#pragma once

void kivInitOstel();
