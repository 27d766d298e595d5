#include <interface/IntfConfig.h>

namespace Interface {

constinit Kiv::Attributes const LoadIntervalFields::attributes =
   Kiv::fields< &LoadIntervalFields::value >;

using namespace Kiv;

namespace {

using X = IntfConfig;
using N = X::NotifieeConst;
constexpr Rows rows{
   fixed< &X::intfId >( 258 ),
   stored< &X::defaultConfig, &X::defaultConfigIs, &N::onDefaultConfig >( 259 ),
   stored< &X::description, &X::descriptionIs, &N::onDescription >( 260 ),
   stored< &X::linkStatusLogging, &X::linkStatusLoggingIs, &N::onLinkStatusLogging >( 262 ),
   stored< &X::adminEnabledStateLocal, &X::adminEnabledStateLocalIs, &N::onAdminEnabledStateLocal >(
      263 ),
   delegated< &X::adminEnabled, &X::adminEnabledIs >( 264 ),
   stored< &X::enabledStateLocal, &X::enabledStateLocalIs, &N::onEnabledStateLocal >( 266 ),
   delegated< &X::enabled, &X::enabledIs >( 267 ),
   stored< &X::enabledStateReason, &X::enabledStateReasonIs, &N::onEnabledStateReason >( 268 ),
   stored< &X::loadInterval, &X::loadIntervalIs, &N::onLoadInterval >( 271 ),
   values< &X::requestorIs, &X::requestorDel, &N::onRequestor, &X::requestorNotify >( 272 ),
   stored< &X::mtu, &X::mtuIs, &N::onMtu >( 273 ) };

} // namespace

constinit TypeInfo const IntfConfig::typeInfo =
   entityInfo< IntfConfig, Ostel::IntfId >( rows, kivInitInterface, { "intfId" } );

IntfConfig::IntfConfig( Ostel::IntfId id )
   : EntityType( id.stringValue() ), intfId_( id ), requestor_( *this, rows[ "requestor" ] ) {}

void IntfConfig::defaultConfigIs( Ptr< IntfConfig const > const & v ) {
   set( rows, defaultConfig_, v );
}
void IntfConfig::descriptionIs( String8 v ) { set( rows, description_, v ); }
void IntfConfig::linkStatusLoggingIs( IntfLoggingMode v ) { set( rows, linkStatusLogging_, v ); }
void IntfConfig::adminEnabledStateLocalIs( IntfEnabledState v ) {
   set( rows, adminEnabledStateLocal_, v );
}
void IntfConfig::enabledStateLocalIs( IntfEnabledState v ) { set( rows, enabledStateLocal_, v ); }
void IntfConfig::enabledStateReasonIs( String8 v ) { set( rows, enabledStateReason_, v ); }
void IntfConfig::loadIntervalIs( LoadInterval v ) { set( rows, loadInterval_, v ); }
void IntfConfig::mtuIs( U32 v ) { set( rows, mtu_, v ); }

bool IntfConfig::adminEnabled() const {
   return effective( &IntfConfig::adminEnabledStateLocal ) != disabled;
}
void IntfConfig::adminEnabledIs( bool on ) {
   adminEnabledStateLocalIs( on ? Interface::enabled : disabled );
}
bool IntfConfig::enabled() const { return effective( &IntfConfig::enabledStateLocal ) != disabled; }
void IntfConfig::enabledIs( bool on ) { enabledStateLocalIs( on ? Interface::enabled : disabled ); }

void IntfConfig::requestorIs( String8 name, bool v ) { requestor_.is( name, v ); }
bool IntfConfig::requestorDel( String8 name ) { return requestor_.del( name ); }

} // namespace Interface
