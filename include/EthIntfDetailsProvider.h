// What programs that know nothing of Ethernet ask about Ethernet interfaces.
#pragma once

#include <EthIntf/EthPhyIntfStatus.h>
#include <intf/IntfDetailsProvider.h>

namespace EthIntf {

// The number by which network management knows the port, counted from the base:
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

// Answers what is the same for all Ethernet interfaces: their address, that is the routed one while
// frames are routed.
class EthIntfDetailsProvider : public Intf::IntfDetailsProvider {
public:
   Kiv::String8 physAddr( Status ) const override;
   Ostel::Eui64 eui64( Status ) const override;
};

} // namespace EthIntf
