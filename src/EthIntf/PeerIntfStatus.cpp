#include <EthIntf/PeerIntfStatus.h>

namespace Interface {

using namespace Kiv;

namespace {

using X = PeerIntfStatus;
using N = X::NotifieeConst;
constexpr Rows rows{ stored< &X::peerPortId, &X::peerPortIdIs, &N::onPeerPortId >( 514 ),
                     stored< &X::duplex, &X::duplexIs, &N::onDuplex >( 515 ),
                     stored< &X::speed, &X::speedIs, &N::onSpeed >( 516 ),
                     stored< &X::lagSpeed, &X::lagSpeedIs, &N::onLagSpeed >( 517 ) };

} // namespace

constinit TypeInfo const PeerIntfStatus::typeInfo =
   entityInfo< PeerIntfStatus, Ostel::IntfId, Ptr< IntfConfig const >, U32 >(
      rows, kivInitEthIntf, { "intfId", "defaultConfig", "genId" } )
      .heldUnder( Kiv::typeInfo< Ostel::IntfId > )
      .madeBy( TypeInfo::owners );

void PeerIntfStatus::peerPortIdIs( EthPortId v ) { set( rows, peerPortId_, v ); }
void PeerIntfStatus::duplexIs( EthDuplex v ) { set( rows, duplex_, v ); }
void PeerIntfStatus::speedIs( EthSpeed v ) { set( rows, speed_, v ); }
void PeerIntfStatus::lagSpeedIs( U64 const & v ) { set( rows, lagSpeed_, v ); }

} // namespace Interface
