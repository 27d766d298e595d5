// The Ethernet MAC statistics of one port.
#pragma once

#include <EthIntf/Numbers.h>
#include <kiv/Array.h>
#include <yem/MaybeU63.h>

namespace Interface {

// One count for each 802.1p priority.
struct EthPerPrioStatisticsFields {
   U64 count( Dot1pIndex priority ) const { return counts[ priority ]; }
   void countIs( Dot1pIndex priority, U64 value ) { counts.elementIs( priority, value ); }
   void countDel( Dot1pIndex priority ) { countIs( priority, 0 ); }
   void countDelAll();

   Kiv::Array< U64, Dot1pIndex, 8 > counts;

   bool operator==( EthPerPrioStatisticsFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using EthPerPrioStatistics = ValueType< EthPerPrioStatisticsFields >;

struct EthStatisticsFields {
   U64 singleCollisionFrames = 0;
   U64 multipleCollisionFrames = 0;
   U64 fcsErrors = 0;
   U64 alignmentErrors = 0;
   U64 deferredTransmissions = 0;
   U64 lateCollisions = 0;
   U64 excessiveCollisions = 0;
   U64 internalMacTransmitErrors = 0;
   U64 carrierSenseErrors = 0;
   U64 internalMacReceiveErrors = 0;
   U64 frameTooShorts = 0;
   U64 frameTooLongs = 0;
   U64 sqeTestErrors = 0;
   U64 symbolErrors = 0;
   U64 inUnknownOpcodes = 0;
   U64 outPauseFrames = 0;
   U64 inPauseFrames = 0;
   U64 fragments = 0;
   U64 jabbers = 0;
   U64 in64OctetFrames = 0;
   U64 in65To127OctetFrames = 0;
   U64 in128To255OctetFrames = 0;
   U64 in256To511OctetFrames = 0;
   U64 in512To1023OctetFrames = 0;
   U64 in1024To1522OctetFrames = 0;
   U64 in1523ToMaxOctetFrames = 0;
   // not every MAC counts these
   Yem::MaybeU63 out64OctetFrames;
   Yem::MaybeU63 out65To127OctetFrames;
   Yem::MaybeU63 out128To255OctetFrames;
   Yem::MaybeU63 out256To511OctetFrames;
   Yem::MaybeU63 out512To1023OctetFrames;
   Yem::MaybeU63 out1024To1522OctetFrames;
   Yem::MaybeU63 out1523ToMaxOctetFrames;
   Yem::MaybeU63 outPfcFrames;
   Yem::MaybeU63 inPfcFrames;
   EthPerPrioStatistics outPfcClassFrames;
   EthPerPrioStatistics inPfcClassFrames;

   bool operator==( EthStatisticsFields const & ) const = default;
   bool operator!() const { return *this == EthStatisticsFields(); }
   static Kiv::Attributes const attributes;
};
using EthStatistics = ValueType< EthStatisticsFields >;

} // namespace Interface
