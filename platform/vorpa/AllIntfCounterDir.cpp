#include <kiv/Module.h>
#include <vorpa/AllIntfCounterDir.h>

namespace Vorpa::Interface {

constinit Kiv::TypeInfo const AllIntfCounterDir::typeInfo =
   Kiv::entityInfo< AllIntfCounterDir, Kiv::Name >( Kiv::noRows, kivInitVorpaInterface,
                                                    { "name" } );

namespace {

constinit Kiv::Module module{ Kiv::typeList< AllIntfCounterDir > };
Kiv::ModuleStartup const startup( module );

} // namespace

} // namespace Vorpa::Interface

void kivInitVorpaInterface() { Vorpa::Interface::module.registerTypes(); }
