#include <EthIntf/EthIntfStatus.h>

namespace Interface {

using namespace Kiv;

namespace {

using X = EthIntfStatus;
using N = X::NotifieeConst;
constexpr Rows rows{ overridable(
   stored< &X::addr, &X::addrIs, &N::onAddr >( 386 ),
   stored< &X::routedAddr, &X::routedAddrIs, &N::onRoutedAddr >( 387 ),
   stored< &X::rawLinkStatus, &X::rawLinkStatusIs, &N::onRawLinkStatus >( 388 ),
   stored< &X::linkStatus, &X::linkStatusIs, &N::onLinkStatus >( 389 ),
   stored< &X::lastLinkStatusChangeTime, &X::lastLinkStatusChangeTimeIs,
           &N::onLastLinkStatusChangeTime >( 390 ),
   stored< &X::linkStatusChanges, &X::linkStatusChangesIs, &N::onLinkStatusChanges >( 391 ),
   bounded< &X::portId, &X::portIdIs, &N::onPortId, &X::portIdMin, &X::portIdMax >( 392 ),
   constant< &X::portIdMin >().with( 393 ), constant< &X::portIdMax >().with( 394 ),
   stored< &X::l2Mtu, &X::l2MtuIs, &N::onL2Mtu >( 395 ),
   stored< &X::macRxRemoteFault, &X::macRxRemoteFaultIs, &N::onMacRxRemoteFault >( 396 ),
   stored< &X::macRxRemoteFaultChanges, &X::macRxRemoteFaultChangesIs,
           &N::onMacRxRemoteFaultChanges >( 397 ),
   stored< &X::lastMacRxRemoteFaultChange, &X::lastMacRxRemoteFaultChangeIs,
           &N::onLastMacRxRemoteFaultChange >( 398 ),
   stored< &X::macRxLocalFault, &X::macRxLocalFaultIs, &N::onMacRxLocalFault >( 399 ),
   stored< &X::macRxLocalFaultChanges, &X::macRxLocalFaultChangesIs, &N::onMacRxLocalFaultChanges >(
      400 ),
   stored< &X::lastMacRxLocalFaultChange, &X::lastMacRxLocalFaultChangeIs,
           &N::onLastMacRxLocalFaultChange >( 401 ),
   values< &X::macLayerAdditionalStatusIs, &X::macLayerAdditionalStatusDel,
           &N::onMacLayerAdditionalStatus, &X::macLayerAdditionalStatusNotify >( 402 ) ) };

} // namespace

constinit TypeInfo const EthIntfStatus::typeInfo =
   entityInfo< EthIntfStatus, Ostel::IntfId, Ptr< IntfConfig const >, U32 >(
      rows, kivInitEthIntf, { "intfId", "defaultConfig", "genId" } )
      .madeBy( TypeInfo::owners );

EthIntfStatus::EthIntfStatus( Ostel::IntfId intfId, Ptr< IntfConfig const > const & defaultConfig,
                              U32 genId )
   : EntityType( intfId, defaultConfig, genId ),
     macLayerAdditionalStatus_( *this, rows[ "macLayerAdditionalStatus" ] ) {}

void EthIntfStatus::addrIs( Ostel::EthAddr const & v ) { set( rows, addr_, v ); }
void EthIntfStatus::routedAddrIs( Ostel::EthAddr const & v ) { set( rows, routedAddr_, v ); }
void EthIntfStatus::rawLinkStatusIs( LinkStatus v ) { set( rows, rawLinkStatus_, v ); }
void EthIntfStatus::linkStatusIs( LinkStatus v ) { set( rows, linkStatus_, v ); }
void EthIntfStatus::lastLinkStatusChangeTimeIs( double const & v ) {
   set( rows, lastLinkStatusChangeTime_, v );
}
void EthIntfStatus::linkStatusChangesIs( U32 v ) { set( rows, linkStatusChanges_, v ); }
void EthIntfStatus::portIdIs( EthPortId v ) { set( rows, portId_, v ); }
void EthIntfStatus::l2MtuIs( U32 v ) { set( rows, l2Mtu_, v ); }
void EthIntfStatus::macRxRemoteFaultIs( bool v ) { set( rows, macRxRemoteFault_, v ); }
void EthIntfStatus::macRxRemoteFaultChangesIs( U32 v ) { set( rows, macRxRemoteFaultChanges_, v ); }
void EthIntfStatus::lastMacRxRemoteFaultChangeIs( double const & v ) {
   set( rows, lastMacRxRemoteFaultChange_, v );
}
void EthIntfStatus::macRxLocalFaultIs( bool v ) { set( rows, macRxLocalFault_, v ); }
void EthIntfStatus::macRxLocalFaultChangesIs( U32 v ) { set( rows, macRxLocalFaultChanges_, v ); }
void EthIntfStatus::lastMacRxLocalFaultChangeIs( double const & v ) {
   set( rows, lastMacRxLocalFaultChange_, v );
}
void EthIntfStatus::macLayerAdditionalStatusIs( Kiv::String8 key, Kiv::String8 value ) {
   macLayerAdditionalStatus_.is( key, value );
}
Kiv::String8 EthIntfStatus::macLayerAdditionalStatusDel( Kiv::String8 key ) {
   return macLayerAdditionalStatus_.del( key );
}
Kiv::String8
EthIntfStatus::macLayerAdditionalStatusDel( MacLayerAdditionalStatus::Iterator const & at ) {
   return at ? macLayerAdditionalStatusDel( at.key() ) : Kiv::String8();
}
// Through the deletion by iterator, which derived types may override.
void EthIntfStatus::macLayerAdditionalStatusDelAll() {
   Ptr self = this;
   for( auto at = macLayerAdditionalStatus_.begin(); at; ++at ) macLayerAdditionalStatusDel( at );
}
void EthIntfStatus::macLayerAdditionalStatusNotify( Kiv::String8 key ) const {
   macLayerAdditionalStatus_.notify( key );
}

U32 EthIntfStatus::macRxRemoteFaultChangesInc( U32 by ) {
   return increase( rows, macRxRemoteFaultChanges_, by );
}
U32 EthIntfStatus::macRxLocalFaultChangesInc( U32 by ) {
   return increase( rows, macRxLocalFaultChanges_, by );
}

} // namespace Interface
