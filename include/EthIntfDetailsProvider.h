// Details of Ethernet interfaces, for programs that handle interfaces of every kind.
#pragma once

#include <EthIntf/EthPhyIntfStatus.h>
#include <intf/IntfDetailsProvider.h>

namespace EthIntf {

// The port's ifIndex for network management, which is the base plus:
//
//    of a port that has a relative index      module * 1000 + relative index
//    of a whole port                          module * 1000 + port
//    of a lane                                module * 1000 + port * 12 + lane
//    of a lane, without modules               port * 1000 + lane
//    of a management interface                999000 + module * 10 + port
//
// -2 for an unconnected or internal interface and -1 for any other, one without numbers included,
// whatever the base.
int ifIndex( Kiv::Ptr< Interface::EthPhyIntfStatus const > status, int base );

double ethSpeedToBitsPerSecond( Interface::EthSpeed ); // 0 for an unknown one

// The six bytes as they are.
Kiv::String8 ethAddrToBytesString( Ostel::EthAddr const & );

// What is the same for all Ethernet interfaces: their address. It is routedAddr() while the
// forwarding model is forwardingModelRouted, else addr().
class EthIntfDetailsProvider : public Intf::IntfDetailsProvider {
public:
   Kiv::String8 physAddr( Status ) const override;
   Ostel::Eui64 eui64( Status ) const override;
};

} // namespace EthIntf
