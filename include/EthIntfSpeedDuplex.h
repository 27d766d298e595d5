// Speed and duplex of an Ethernet link.
#pragma once

#include <kiv/Enumeration.h>

void kivInitEthIntfSpeedDuplex();

namespace Interface {

enum EthSpeed : U32 {
   speedUnknown,
   speed10Mbps,
   speed100Mbps,
   speed1Gbps,
   speed10Gbps,
   speed25Gbps,
   speed40Gbps,
   speed50Gbps,
   speed100Gbps
};
KIV_ENUMERATION( EthSpeed, kivInitEthIntfSpeedDuplex );

enum EthDuplex : U32 { duplexUnknown, duplexHalf, duplexFull };
KIV_ENUMERATION( EthDuplex, kivInitEthIntfSpeedDuplex );

} // namespace Interface
