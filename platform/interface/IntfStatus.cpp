/*
 * Describes the state of an interface to Kiv and defines its setters. Simple values go through
 * set() with the table of rows, while the forwarding model inputs go to a map that receives its
 * owner and its row in the constructor. The interface id, the default configuration and genId are
 * fixed at construction and have no setters. IntfStatusLocal follows the same pattern with a table
 * of its own for the network namespace.
 */
#include <interface/IntfStatus.h>

namespace Interface {

constinit Kiv::Attributes const OperStatusChangeFields::attributes =
   Kiv::fields< &OperStatusChangeFields::operStatus, &OperStatusChangeFields::time >;

using namespace Kiv;

namespace {

using X = IntfStatus;
using N = X::NotifieeConst;
// The numbers identify the rows, not their order: active (272) stands before counter (271). The
// row of counter is delegated and names no observer method, in keeping with counterIs(), which
// merely assigns.
constexpr Rows rows{ overridable(
   fixed< &X::intfId >( 258 ), stored< &X::intfConfig, &X::intfConfigIs, &N::onIntfConfig >( 259 ),
   fixed< &X::defaultConfig >( 260 ), fixed< &X::genId >( 261 ),
   stored< &X::deviceName, &X::deviceNameIs, &N::onDeviceName >( 262 ),
   stored< &X::forwardingModel, &X::forwardingModelIs, &N::onForwardingModel >( 263 ),
   values< &X::forwardingModelInputsIs, &X::forwardingModelInputsDel, &N::onForwardingModelInputs,
           &X::forwardingModelInputsNotify >( 264 ),
   stored< &X::mtu, &X::mtuIs, &N::onMtu >( 265 ),
   stored< &X::maxMtu, &X::maxMtuIs, &N::onMaxMtu >( 266 ),
   stored< &X::operStatus, &X::operStatusIs, &N::onOperStatus >( 267 ),
   stored< &X::operStatusChange, &X::operStatusChangeIs, &N::onOperStatusChange >( 268 ),
   stored< &X::operStatusUpdatedByAgent, &X::operStatusUpdatedByAgentIs,
           &N::onOperStatusUpdatedByAgent >( 269 ),
   stored< &X::active, &X::activeIs, &N::onActive >( 272 ),
   delegated< &X::counter, &X::counterIs >( 271 ) ) };

constexpr Rows localRows{
   overridable( fixed< &IntfStatusLocal::intfId >( 258 ),
                stored< &IntfStatusLocal::netNsName, &IntfStatusLocal::netNsNameIs,
                        &IntfStatusLocal::NotifieeConst::onNetNsName >( 259 ) ) };

} // namespace

// The types and the names are listed in the order of the constructor's parameters, and each name
// is that of a fixed row above. A change to the constructor has to be made here too.
constinit TypeInfo const IntfStatus::typeInfo =
   entityInfo< IntfStatus, Ostel::IntfId, Ptr< IntfConfig const >, U32 >(
      rows, kivInitInterface, { "intfId", "defaultConfig", "genId" } );
constinit TypeInfo const IntfStatusLocal::typeInfo =
   entityInfo< IntfStatusLocal, Ostel::IntfId >( localRows, kivInitInterface, { "intfId" } );

// The map gets its owner and the row it belongs to, found by name, so the text must match the
// row's name. The owner is still under construction at that point: fields declared after the map,
// such as mtu_, are not initialised yet.
IntfStatus::IntfStatus( Ostel::IntfId intfId, Ptr< IntfConfig const > const & defaultConfig,
                        U32 genId )
   : EntityType( intfId.stringValue() ), intfId_( intfId ), defaultConfig_( defaultConfig ),
     genId_( genId ), forwardingModelInputs_( *this, rows[ "forwardingModelInputs" ] ) {}

void IntfStatus::intfConfigIs( Ptr< IntfConfig const > const & v ) { set( rows, intfConfig_, v ); }
void IntfStatus::deviceNameIs( Kiv::String8 v ) { set( rows, deviceName_, v ); }
void IntfStatus::forwardingModelIs( IntfForwardingModel v ) { set( rows, forwardingModel_, v ); }
// No set() here: the map already knows its owner and row from the constructor.
void IntfStatus::forwardingModelInputsIs( Kiv::String8 key, IntfForwardingModel value ) {
   forwardingModelInputs_.is( key, value );
}
IntfForwardingModel IntfStatus::forwardingModelInputsDel( Kiv::String8 key ) {
   return forwardingModelInputs_.del( key );
}
// Goes to the map directly and not through the overload that takes a key, so a derived type that
// wants to catch removals must override both.
IntfForwardingModel
IntfStatus::forwardingModelInputsDel( ForwardingModelInputs::Iterator const & at ) {
   return forwardingModelInputs_.del( at );
}
// Const because it changes no entry; it only passes the key to the map's notify().
void IntfStatus::forwardingModelInputsNotify( Kiv::String8 key ) const {
   forwardingModelInputs_.notify( key );
}
void IntfStatus::mtuIs( U32 v ) { set( rows, mtu_, v ); }
void IntfStatus::maxMtuIs( U32 v ) { set( rows, maxMtu_, v ); }
void IntfStatus::operStatusIs( IntfOperStatus v ) { set( rows, operStatus_, v ); }
void IntfStatus::operStatusChangeIs( IntfStatus::OperStatusChange v ) {
   set( rows, operStatusChange_, v );
}
void IntfStatus::operStatusUpdatedByAgentIs( bool v ) { set( rows, operStatusUpdatedByAgent_, v ); }
void IntfStatus::activeIs( bool v ) { set( rows, active_, v ); }

IntfStatusLocal::IntfStatusLocal( Ostel::IntfId intfId )
   : EntityType( intfId.stringValue() ), intfId_( intfId ) {}

// Uses localRows, the table of this type; rows belongs to IntfStatus.
void IntfStatusLocal::netNsNameIs( Ostel::NamespaceName const & v ) {
   set( localRows, netNsName_, v );
}

} // namespace Interface
