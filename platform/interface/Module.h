// The base model of interfaces, whatever their kind.
#pragma once

#include <kiv/Value.h>

void kivInitInterface();
