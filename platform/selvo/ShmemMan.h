// Manages the counter records that processes share in memory.
#pragma once

#include <kiv/EntityType.h>

void kivInitSelvo();

namespace Selvo {

// Managers made alike, in whatever process, stand for the same records.
class ShmemMan : public Kiv::EntityType< ShmemMan, Kiv::Entity > {
public:
   ShmemMan( Kiv::Name, Kiv::String8 baseName, U32 maxCounters );

   Kiv::String8 baseName() const { return baseName_; }
   U32 maxCounters() const { return maxCounters_; }

   static Kiv::TypeInfo const typeInfo;

private:
   Kiv::String8 const baseName_;
   U32 const maxCounters_;
};

} // namespace Selvo
