#include <EthIntf/EthPhyIntfConfig.h>

namespace Interface {

using namespace Kiv;

namespace {

using X = EthPhyIntfConfig;
using N = X::NotifieeConst;
constexpr Rows rows{
   delegated< &X::ethDefaultConfig, &IntfConfig::defaultConfigIs >( 514 ),
   stored< &X::linkModeLocal, &X::linkModeLocalIs, &N::onLinkModeLocal >( 515 ),
   derived< &X::linkMode >().with( 516 ),
   stored< &X::loopbackMode, &X::loopbackModeIs, &N::onLoopbackMode >( 517 ),
   stored< &X::timestampMode, &X::timestampModeIs, &N::onTimestampMode >( 518 ),
   stored< &X::congestionDropsLoggingMode, &X::congestionDropsLoggingModeIs,
           &N::onCongestionDropsLoggingMode >( 519 ),
   stored< &X::snmpDefaultLinkMode, &X::snmpDefaultLinkModeIs, &N::onSnmpDefaultLinkMode >( 520 ),
   stored< &X::unidirectionalLinkMode, &X::unidirectionalLinkModeIs, &N::onUnidirectionalLinkMode >(
      521 ),
   stored< &X::advertisedModesLocal, &X::advertisedModesLocalIs, &N::onAdvertisedModesLocal >(
      522 ),
   derived< &X::advertisedModes >().with( 523 ),
   stored< &X::advertisedModesConfiguredLocal, &X::advertisedModesConfiguredLocalIs,
           &N::onAdvertisedModesConfiguredLocal >( 524 ),
   derived< &X::advertisedModesConfigured >().with( 525 ),
   stored< &X::advertisedModesConfiguredForSfp1000BaseT,
           &X::advertisedModesConfiguredForSfp1000BaseTIs,
           &N::onAdvertisedModesConfiguredForSfp1000BaseT >( 526 ),
   stored< &X::txFlowcontrolLocal, &X::txFlowcontrolLocalIs, &N::onTxFlowcontrolLocal >( 527 ),
   derived< &X::txFlowcontrol >().with( 528 ),
   stored< &X::rxFlowcontrolLocal, &X::rxFlowcontrolLocalIs, &N::onRxFlowcontrolLocal >( 529 ),
   derived< &X::rxFlowcontrol >().with( 530 ),
   stored< &X::fecEncodingConfig, &X::fecEncodingConfigIs, &N::onFecEncodingConfig >( 531 ),
   stored< &X::fecBypass, &X::fecBypassIs, &N::onFecBypass >( 532 ),
   operation< &X::doClearAdvertisedModes >( AttributeKind::operation ).with( 533 ) };

} // namespace

constinit TypeInfo const EthPhyIntfConfig::typeInfo =
   entityInfo< EthPhyIntfConfig, Ostel::IntfId >( rows, kivInitEthIntf, { "intfId" } )
      .heldUnder( Kiv::typeInfo< Ostel::IntfId > )
      .madeBy( TypeInfo::owners );

Ptr< EthPhyIntfConfig const > EthPhyIntfConfig::ethDefaultConfig() const {
   return ptrCast< EthPhyIntfConfig const >( defaultConfig() );
}

EthLinkMode EthPhyIntfConfig::linkMode() const {
   return effective( &EthPhyIntfConfig::linkModeLocal );
}
EthLinkModeSet EthPhyIntfConfig::advertisedModes() const {
   return effective( &EthPhyIntfConfig::advertisedModesLocal );
}
bool EthPhyIntfConfig::advertisedModesConfigured() const {
   return effective( &EthPhyIntfConfig::advertisedModesConfiguredLocal );
}
EthFlowControlConfig EthPhyIntfConfig::txFlowcontrol() const {
   return effective( &EthPhyIntfConfig::txFlowcontrolLocal );
}
EthFlowControlConfig EthPhyIntfConfig::rxFlowcontrol() const {
   return effective( &EthPhyIntfConfig::rxFlowcontrolLocal );
}

void EthPhyIntfConfig::linkModeLocalIs( EthLinkMode v ) { set( rows, linkModeLocal_, v ); }
void EthPhyIntfConfig::loopbackModeIs( LoopbackMode v ) { set( rows, loopbackMode_, v ); }
void EthPhyIntfConfig::timestampModeIs( EthTimestampMode v ) { set( rows, timestampMode_, v ); }
void EthPhyIntfConfig::congestionDropsLoggingModeIs( IntfLoggingMode v ) {
   set( rows, congestionDropsLoggingMode_, v );
}
void EthPhyIntfConfig::snmpDefaultLinkModeIs( EthLinkMode v ) {
   set( rows, snmpDefaultLinkMode_, v );
}
void EthPhyIntfConfig::unidirectionalLinkModeIs( UnidirectionalLinkMode v ) {
   set( rows, unidirectionalLinkMode_, v );
}
void EthPhyIntfConfig::advertisedModesLocalIs( EthLinkModeSet v ) {
   set( rows, advertisedModesLocal_, v );
}
void EthPhyIntfConfig::advertisedModesConfiguredLocalIs( bool v ) {
   set( rows, advertisedModesConfiguredLocal_, v );
}
void EthPhyIntfConfig::advertisedModesConfiguredForSfp1000BaseTIs( bool v ) {
   set( rows, advertisedModesConfiguredForSfp1000BaseT_, v );
}
void EthPhyIntfConfig::txFlowcontrolLocalIs( EthFlowControlConfig v ) {
   set( rows, txFlowcontrolLocal_, v );
}
void EthPhyIntfConfig::rxFlowcontrolLocalIs( EthFlowControlConfig v ) {
   set( rows, rxFlowcontrolLocal_, v );
}
void EthPhyIntfConfig::fecEncodingConfigIs( EthFecEncodingConfigSet v ) {
   set( rows, fecEncodingConfig_, v );
}
void EthPhyIntfConfig::fecBypassIs( EthFecBypassMode v ) { set( rows, fecBypass_, v ); }

void EthPhyIntfConfig::doClearAdvertisedModes() {
   Ptr self = this;
   advertisedModesConfiguredLocalIs( false );
   advertisedModesConfiguredForSfp1000BaseTIs( false );
   advertisedModesLocalIs( {} );
}

} // namespace Interface
