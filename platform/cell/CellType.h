// The kind of system that this process runs on.
#pragma once

#include <kiv/String8.h>

namespace Cell {

// "fixed" for a system without modules. Set it when the program starts: it may be read only once.
Kiv::String8 cellType();
void cellTypeIs( Kiv::String8 );

} // namespace Cell
