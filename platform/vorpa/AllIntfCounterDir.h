// The table of the counters of all sub-interfaces.
#pragma once

#include <kiv/EntityType.h>

void kivInitVorpaInterface();

namespace Vorpa::Interface {

class AllIntfCounterDir : public Kiv::EntityType< AllIntfCounterDir, Kiv::Entity > {
public:
   explicit AllIntfCounterDir( Kiv::Name name ) : EntityType( name ) {}

   static Kiv::TypeInfo const typeInfo;
};

} // namespace Vorpa::Interface
