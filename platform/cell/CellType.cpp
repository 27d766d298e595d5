#include <cell/CellType.h>

namespace Cell {

namespace {

Kiv::String8 & setting() { // built on first use, which may come before main
   static Kiv::String8 type = "modular";
   return type;
}

} // namespace

Kiv::String8 cellType() { return setting(); }

void cellTypeIs( Kiv::String8 type ) { setting() = std::move( type ); }

} // namespace Cell
