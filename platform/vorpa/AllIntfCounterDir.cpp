#include <vorpa/AllIntfCounterDir.h>

namespace Vorpa::Interface {

constinit Kiv::TypeInfo const AllIntfCounterDir::typeInfo =
   Kiv::entityInfo< AllIntfCounterDir, Kiv::Name >( Kiv::noRows, kivInitInterface, { "name" } );

} // namespace Vorpa::Interface
