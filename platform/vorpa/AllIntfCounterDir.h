// The table of the counters of all sub-interfaces.
#pragma once

#include <interface/Module.h>
#include <kiv/EntityType.h>

namespace Vorpa::Interface {

class AllIntfCounterDir : public Kiv::EntityType< AllIntfCounterDir, Kiv::Entity > {
public:
   explicit AllIntfCounterDir( Kiv::Name name ) : EntityType( name ) {}

   static Kiv::TypeInfo const typeInfo;
};

} // namespace Vorpa::Interface
