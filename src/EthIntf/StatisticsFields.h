// The fields of EthStatistics as one list: the value type and the counters, which show each field
// as an attribute of their own, make their rows from it.
#pragma once

#include <EthIntf/Statistics.h>
#include <kiv/EntityType.h>

namespace Interface {

template< auto... field > struct FieldList {};

using F = EthStatisticsFields;
using StatisticsFields =
   FieldList< &F::singleCollisionFrames, &F::multipleCollisionFrames, &F::fcsErrors,
              &F::alignmentErrors, &F::deferredTransmissions, &F::lateCollisions,
              &F::excessiveCollisions, &F::internalMacTransmitErrors, &F::carrierSenseErrors,
              &F::internalMacReceiveErrors, &F::frameTooShorts, &F::frameTooLongs,
              &F::sqeTestErrors, &F::symbolErrors, &F::inUnknownOpcodes, &F::outPauseFrames,
              &F::inPauseFrames, &F::fragments, &F::jabbers, &F::in64OctetFrames,
              &F::in65To127OctetFrames, &F::in128To255OctetFrames, &F::in256To511OctetFrames,
              &F::in512To1023OctetFrames, &F::in1024To1522OctetFrames, &F::in1523ToMaxOctetFrames,
              &F::out64OctetFrames, &F::out65To127OctetFrames, &F::out128To255OctetFrames,
              &F::out256To511OctetFrames, &F::out512To1023OctetFrames, &F::out1024To1522OctetFrames,
              &F::out1523ToMaxOctetFrames, &F::outPfcFrames, &F::inPfcFrames, &F::outPfcClassFrames,
              &F::inPfcClassFrames >;

// A field of the value that the counter X has under ethStatistics.
template< class X, auto field > constexpr Kiv::Attribute statisticsRow() {
   using T = typename Kiv::MemberPointer< decltype( field ) >::Type;
   return { .name = Kiv::nameOf< field >(),
            .kind = Kiv::AttributeKind::delegated,
            .type = &Kiv::typeInfo< T >,
            .read =
               []( void const * self, bool isConst ) {
                  return Kiv::wrap( Kiv::objectAs< X const >( self ).ethStatistics().*field,
                                    isConst );
               },
            .write =
               []( void * self, Kiv::GenericIf const * value ) {
                  X & counter = Kiv::objectAs< X >( self );
                  EthStatistics changed = counter.ethStatistics();
                  changed.*field = Kiv::valueOf< T >( *value );
                  counter.ethStatisticsIs( changed );
               } };
}

// The rows of the counter X: its own, and behind them those of the fields.
template< class X, auto... field, std::same_as< Kiv::Attribute >... Row >
constexpr auto withStatistics( FieldList< field... >, Row const &... own ) {
   return Kiv::numbered( std::max( { own.id... } ) + 1, own..., statisticsRow< X, field >()... );
}

} // namespace Interface
