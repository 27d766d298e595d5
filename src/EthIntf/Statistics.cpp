#include <EthIntf/Statistics.h>

namespace Interface {

constexpr std::array perPriority =
   Kiv::numbered( 2, std::array{ Kiv::arrayField< &EthPerPrioStatisticsFields::counts >( "count" ) } );
constinit Kiv::Attributes const EthPerPrioStatisticsFields::attributes = perPriority;

using F = EthStatisticsFields;
constinit Kiv::Attributes const EthStatisticsFields::attributes =
   Kiv::fields< 
      &F::singleCollisionFrames, &F::multipleCollisionFrames, &F::fcsErrors, &F::alignmentErrors,
      &F::deferredTransmissions, &F::lateCollisions, &F::excessiveCollisions,
      &F::internalMacTransmitErrors, &F::carrierSenseErrors, &F::internalMacReceiveErrors,
      &F::frameTooShorts, &F::frameTooLongs, &F::sqeTestErrors, &F::symbolErrors,
      &F::inUnknownOpcodes, &F::outPauseFrames, &F::inPauseFrames, &F::fragments, &F::jabbers,
      &F::in64OctetFrames, &F::in65To127OctetFrames, &F::in128To255OctetFrames,
      &F::in256To511OctetFrames, &F::in512To1023OctetFrames, &F::in1024To1522OctetFrames,
      &F::in1523ToMaxOctetFrames, &F::out64OctetFrames, &F::out65To127OctetFrames,
      &F::out128To255OctetFrames, &F::out256To511OctetFrames, &F::out512To1023OctetFrames,
      &F::out1024To1522OctetFrames, &F::out1523ToMaxOctetFrames, &F::outPfcFrames,
      &F::inPfcFrames, &F::outPfcClassFrames, &F::inPfcClassFrames >;

void EthPerPrioStatisticsFields::countDelAll() {
   for( U8 priority = Dot1pIndex::min(); priority <= Dot1pIndex::max(); ++priority )
      countDel( priority );
}

} // namespace Interface
