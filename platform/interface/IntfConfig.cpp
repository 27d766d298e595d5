#include <interface/IntfConfig.h>

namespace Interface {

constinit Kiv::Attributes const LoadIntervalFields::attributes =
   Kiv::fields< &LoadIntervalFields::value >;

using X = IntfConfig;
using N = X::NotifieeConst;
using namespace Kiv;

namespace {

constexpr Rows rows{ std::array{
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
   values< X, String8, bool, &X::requestorIs, &X::requestorDel, &N::onRequestor,
           &X::requestorNotify >( 272, "requestor" ),
   stored< &X::mtu, &X::mtuIs, &N::onMtu >( 273 ) } };

} // namespace

constinit TypeInfo const X::typeInfo =
   entityInfo< X, Ostel::IntfId >( rows, kivInitInterface, { "intfId" } );

X::IntfConfig( Ostel::IntfId id )
   : EntityType( id.stringValue() ), intfId_( id ), requestor_( *this, rows[ "requestor" ] ) {}

void X::defaultConfigIs( Ptr< X const > const & v ) {
   set( rows[ "defaultConfig" ], defaultConfig_, v );
}
void X::descriptionIs( String8 v ) { set( rows[ "description" ], description_, v ); }
void X::linkStatusLoggingIs( IntfLoggingMode v ) {
   set( rows[ "linkStatusLogging" ], linkStatusLogging_, v );
}
void X::adminEnabledStateLocalIs( IntfEnabledState v ) {
   set( rows[ "adminEnabledStateLocal" ], adminEnabledStateLocal_, v );
}
void X::enabledStateLocalIs( IntfEnabledState v ) {
   set( rows[ "enabledStateLocal" ], enabledStateLocal_, v );
}
void X::enabledStateReasonIs( String8 v ) {
   set( rows[ "enabledStateReason" ], enabledStateReason_, v );
}
void X::loadIntervalIs( LoadInterval v ) { set( rows[ "loadInterval" ], loadInterval_, v ); }
void X::mtuIs( U32 v ) { set( rows[ "mtu" ], mtu_, v ); }

bool X::adminEnabled() const { return effective( &X::adminEnabledStateLocal ) != shutdown; }
void X::adminEnabledIs( bool on ) {
   adminEnabledStateLocalIs( on ? Interface::enabled : shutdown );
}
bool X::enabled() const { return effective( &X::enabledStateLocal ) != shutdown; }
void X::enabledIs( bool on ) { enabledStateLocalIs( on ? Interface::enabled : shutdown ); }

void X::requestorIs( String8 name, bool v ) { requestor_.is( name, v ); }
bool X::requestorDel( String8 name ) { return requestor_.del( name ); }

} // namespace Interface
