// Finds the counter of a port.
#include <EthIntf/Counter.h>
#include <EthIntf/Status.h>

namespace Interface {

Kiv::Ptr< EthIntfCounter > EthPhyIntfStatus::counter() const {
   return Kiv::ptrCast< EthIntfCounter >( IntfStatus::counter() );
}

Kiv::Ptr< EthIntfCounter > EthPhyIntfStatus::counter() {
   return Kiv::ptrCast< EthIntfCounter >( IntfStatus::counter() );
}

void EthPhyIntfStatus::counterIs( Kiv::Ptr< EthIntfCounter > const & counter ) {
   IntfStatus::counterIs( counter );
}

} // namespace Interface
