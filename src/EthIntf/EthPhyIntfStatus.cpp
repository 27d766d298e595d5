#include <EthIntf/Counter.h>
#include <EthIntf/EthPhyIntfStatus.h>

namespace Interface {

using namespace Kiv;

namespace {

using X = EthPhyIntfStatus;
using N = X::NotifieeConst;
// The base's counter with the type that it has here. Reading it also looks it up.
constexpr Attribute counterRow{ .name = "counter",
                                .kind = AttributeKind::computed,
                                .type = &EthIntfCounter::typeInfo,
                                .id = 271,
                                .read = []( void const * self, bool isConst ) {
                                   return wrap( objectAs< X >( self ).counter(), isConst );
                                } };

constexpr Rows rows{
   counterRow,
   fixed< &X::burnedInAddr >( 514 ),
   fixed< &X::relativeIfindex >( 515 ),
   stored< &X::duplex, &X::duplexIs, &N::onDuplex >( 516 ),
   stored< &X::speed, &X::speedIs, &N::onSpeed >( 517 ),
   stored< &X::linkMode, &X::linkModeIs, &N::onLinkMode >( 518 ),
   stored< &X::rxFlowcontrol, &X::rxFlowcontrolIs, &N::onRxFlowcontrol >( 519 ),
   stored< &X::txFlowcontrol, &X::txFlowcontrolIs, &N::onTxFlowcontrol >( 520 ),
   stored< &X::fecStatus, &X::fecStatusIs, &N::onFecStatus >( 521 ),
   stored< &X::fecBypassStatus, &X::fecBypassStatusIs, &N::onFecBypassStatus >( 522 ),
   values< &X::phyFecCapabilitiesIs, &X::phyFecCapabilitiesDel, &N::onPhyFecCapabilities >( 523 ),
   stored< &X::fecBypassCapabilities, &X::fecBypassCapabilitiesIs, &N::onFecBypassCapabilities >(
      524 ),
   values< &X::mediaFecStandardIs, &X::mediaFecStandardDel, &N::onMediaFecStandard >( 525 ),
   stored< &X::rawPhyLinkStatus, &X::rawPhyLinkStatusIs, &N::onRawPhyLinkStatus >( 526 ),
   values< &X::loopbackModeSupportedIs, &X::loopbackModeSupportedDel, &N::onLoopbackModeSupported >(
      527 ),
   stored< &X::loopbackMode, &X::loopbackModeIs, &N::onLoopbackMode >( 528 ),
   stored< &X::autonegCapabilities, &X::autonegCapabilitiesIs, &N::onAutonegCapabilities >( 529 ),
   stored< &X::autonegStatus, &X::autonegStatusIs, &N::onAutonegStatus >( 530 ),
   readOnly< &X::autonegActive >( AttributeKind::computed ).with( 531 ),
   stored< &X::phyAutonegCapabilities, &X::phyAutonegCapabilitiesIs, &N::onPhyAutonegCapabilities >(
      532 ),
   stored< &X::phyAutonegStatus, &X::phyAutonegStatusIs, &N::onPhyAutonegStatus >( 533 ),
   stored< &X::linkModeCapabilities, &X::linkModeCapabilitiesIs, &N::onLinkModeCapabilities >(
      534 ),
   stored< &X::phyLinkModeCapabilities, &X::phyLinkModeCapabilitiesIs,
           &N::onPhyLinkModeCapabilities >( 535 ),
   stored< &X::forcedLinkModeCapabilities, &X::forcedLinkModeCapabilitiesIs,
           &N::onForcedLinkModeCapabilities >( 536 ),
   stored< &X::rxFlowcontrolCapabilities, &X::rxFlowcontrolCapabilitiesIs,
           &N::onRxFlowcontrolCapabilities >( 537 ),
   stored< &X::txFlowcontrolCapabilities, &X::txFlowcontrolCapabilitiesIs,
           &N::onTxFlowcontrolCapabilities >( 538 ),
   stored< &X::phySignalStatus, &X::phySignalStatusIs, &N::onPhySignalStatus >( 539 ),
   stored< &X::extPhySignalStatus, &X::extPhySignalStatusIs, &N::onExtPhySignalStatus >( 540 ),
   stored< &X::extPhyPresent, &X::extPhyPresentIs, &N::onExtPhyPresent >( 541 ),
   stored< &X::xcvrPresence, &X::xcvrPresenceIs, &N::onXcvrPresence >( 542 ),
   stored< &X::localFaultStatus, &X::localFaultStatusIs, &N::onLocalFaultStatus >( 543 ),
   stored< &X::localFaultStatusChangeTime, &X::localFaultStatusChangeTimeIs,
           &N::onLocalFaultStatusChangeTime >( 544 ),
   stored< &X::localFaultStatusChanges, &X::localFaultStatusChangesIs,
           &N::onLocalFaultStatusChanges >( 545 ),
   stored< &X::txFaultStatus, &X::txFaultStatusIs, &N::onTxFaultStatus >( 546 ),
   stored< &X::txFaultStatusChangeTime, &X::txFaultStatusChangeTimeIs,
           &N::onTxFaultStatusChangeTime >( 547 ),
   stored< &X::txFaultStatusChanges, &X::txFaultStatusChangesIs, &N::onTxFaultStatusChanges >(
      548 ),
   stored< &X::timestampMode, &X::timestampModeIs, &N::onTimestampMode >( 549 ),
   indexed< &X::linkModeSupported >().with( 550 ),
   indexed< &X::phyLinkModeSupported >().with( 551 ),
   operation< &X::advertisedModesSupported >( AttributeKind::operation, "desired" ).with( 552 ),
   operation< &X::defaultLinkMode >( AttributeKind::operation ).with( 553 ),
   stored< &X::xcvrType, &X::xcvrTypeIs, &N::onXcvrType >( 554 ),
   stored< &X::unidirectionalLinkSupported, &X::unidirectionalLinkSupportedIs,
           &N::onUnidirectionalLinkSupported >( 555 ),
   stored< &X::unidirectionalLinkMode, &X::unidirectionalLinkModeIs, &N::onUnidirectionalLinkMode >(
      556 ) };

} // namespace

constinit TypeInfo const EthPhyIntfStatus::typeInfo =
   entityInfo< EthPhyIntfStatus, Ostel::IntfId, Ptr< IntfConfig const >, U32, Ostel::EthAddr,
               EthPhyRelativeIfindex >(
      rows, kivInitEthIntf,
      { "intfId", "defaultConfig", "genId", "burnedInAddr", "relativeIfindex" } )
      .heldUnder( Kiv::typeInfo< Ostel::IntfId > );

EthPhyIntfStatus::EthPhyIntfStatus( Ostel::IntfId intfId,
                                    Ptr< IntfConfig const > const & defaultConfig, U32 genId,
                                    Ostel::EthAddr const & burnedInAddr,
                                    EthPhyRelativeIfindex relativeIfindex )
   : EntityType( intfId, defaultConfig, genId ), burnedInAddr_( burnedInAddr ),
     relativeIfindex_( relativeIfindex ),
     phyFecCapabilities_( *this, rows[ "phyFecCapabilities" ] ),
     mediaFecStandard_( *this, rows[ "mediaFecStandard" ] ),
     loopbackModeSupported_( *this, rows[ "loopbackModeSupported" ] ) {}

Ptr< EthPhyIntfStatus > ethPhyIntfStatusFactory( Ostel::IntfId intfId,
                                                 Ptr< IntfConfig const > const & defaultConfig,
                                                 U32 genId, Ostel::EthAddr const & burnedInAddr,
                                                 EthPhyRelativeIfindex relativeIfindex ) {
   return new EthPhyIntfStatus( intfId, defaultConfig, genId, burnedInAddr, relativeIfindex );
}

void EthPhyIntfStatus::duplexIs( EthDuplex v ) { set( rows, duplex_, v ); }
void EthPhyIntfStatus::speedIs( EthSpeed v ) { set( rows, speed_, v ); }
void EthPhyIntfStatus::linkModeIs( EthLinkMode v ) { set( rows, linkMode_, v ); }
void EthPhyIntfStatus::rxFlowcontrolIs( EthFlowControlStatus v ) { set( rows, rxFlowcontrol_, v ); }
void EthPhyIntfStatus::txFlowcontrolIs( EthFlowControlStatus v ) { set( rows, txFlowcontrol_, v ); }
void EthPhyIntfStatus::fecStatusIs( EthFecEncoding v ) { set( rows, fecStatus_, v ); }
void EthPhyIntfStatus::fecBypassStatusIs( EthFecBypassMode v ) { set( rows, fecBypassStatus_, v ); }
void EthPhyIntfStatus::fecBypassCapabilitiesIs( EthFecBypassCapabilitySet v ) {
   set( rows, fecBypassCapabilities_, v );
}
void EthPhyIntfStatus::rawPhyLinkStatusIs( LinkStatus v ) { set( rows, rawPhyLinkStatus_, v ); }
void EthPhyIntfStatus::loopbackModeIs( LoopbackMode v ) { set( rows, loopbackMode_, v ); }
void EthPhyIntfStatus::autonegCapabilitiesIs( AutonegCapabilities const & v ) {
   set( rows, autonegCapabilities_, v );
}
void EthPhyIntfStatus::autonegStatusIs( AutonegStatus const & v ) {
   set( rows, autonegStatus_, v );
}
void EthPhyIntfStatus::phyAutonegCapabilitiesIs( AutonegCapabilities const & v ) {
   set( rows, phyAutonegCapabilities_, v );
}
void EthPhyIntfStatus::phyAutonegStatusIs( AutonegStatus const & v ) {
   set( rows, phyAutonegStatus_, v );
}
void EthPhyIntfStatus::linkModeCapabilitiesIs( EthLinkModeSet v ) {
   set( rows, linkModeCapabilities_, v );
}
void EthPhyIntfStatus::phyLinkModeCapabilitiesIs( EthLinkModeSet v ) {
   set( rows, phyLinkModeCapabilities_, v );
}
void EthPhyIntfStatus::forcedLinkModeCapabilitiesIs( EthLinkModeSet v ) {
   set( rows, forcedLinkModeCapabilities_, v );
}
void EthPhyIntfStatus::rxFlowcontrolCapabilitiesIs( EthFlowControlCapability v ) {
   set( rows, rxFlowcontrolCapabilities_, v );
}
void EthPhyIntfStatus::txFlowcontrolCapabilitiesIs( EthFlowControlCapability v ) {
   set( rows, txFlowcontrolCapabilities_, v );
}
void EthPhyIntfStatus::phySignalStatusIs( PhySignalStatus v ) { set( rows, phySignalStatus_, v ); }
void EthPhyIntfStatus::extPhySignalStatusIs( PhySignalStatus v ) {
   set( rows, extPhySignalStatus_, v );
}
void EthPhyIntfStatus::extPhyPresentIs( bool v ) { set( rows, extPhyPresent_, v ); }
void EthPhyIntfStatus::xcvrPresenceIs( XcvrPresence v ) { set( rows, xcvrPresence_, v ); }
void EthPhyIntfStatus::localFaultStatusIs( LocalFaultStatus v ) {
   set( rows, localFaultStatus_, v );
}
void EthPhyIntfStatus::localFaultStatusChangeTimeIs( double const & v ) {
   set( rows, localFaultStatusChangeTime_, v );
}
void EthPhyIntfStatus::localFaultStatusChangesIs( U32 v ) {
   set( rows, localFaultStatusChanges_, v );
}
void EthPhyIntfStatus::txFaultStatusIs( TxFaultStatus v ) { set( rows, txFaultStatus_, v ); }
void EthPhyIntfStatus::txFaultStatusChangeTimeIs( double const & v ) {
   set( rows, txFaultStatusChangeTime_, v );
}
void EthPhyIntfStatus::txFaultStatusChangesIs( U32 v ) { set( rows, txFaultStatusChanges_, v ); }
void EthPhyIntfStatus::timestampModeIs( EthTimestampMode v ) { set( rows, timestampMode_, v ); }
void EthPhyIntfStatus::xcvrTypeIs( Kiv::String8 v ) { set( rows, xcvrType_, v ); }
void EthPhyIntfStatus::unidirectionalLinkSupportedIs( bool v ) {
   set( rows, unidirectionalLinkSupported_, v );
}
void EthPhyIntfStatus::unidirectionalLinkModeIs( UnidirectionalLinkMode v ) {
   set( rows, unidirectionalLinkMode_, v );
}

U32 EthPhyIntfStatus::localFaultStatusChangesInc( U32 by ) {
   return increase( rows, localFaultStatusChanges_, by );
}
U32 EthPhyIntfStatus::txFaultStatusChangesInc( U32 by ) {
   return increase( rows, txFaultStatusChanges_, by );
}

} // namespace Interface
