#include <EthIntf/Counter.h>

namespace Interface {

constinit Kiv::TypeInfo const EthIntfCounter::typeInfo =
   Kiv::entityInfo< EthIntfCounter, Kiv::Name >( Kiv::noRows, kivInitEthIntf, { "name" } );

} // namespace Interface
