#include <Errdisable.h>
#include <kiv/Module.h>

namespace Errdisable {

using namespace Kiv;

namespace {

using C = Config;
using CN = C::NotifieeConst;
constexpr Rows configRows{
   stored< &C::recoveryInterval, &C::recoveryIntervalIs, &CN::onRecoveryInterval >( 258 ),
   constant< &C::defaultRecoveryInterval >().with( 259 ),
   values< &C::timerRecoveryEnabledIs, &C::timerRecoveryEnabledDel, &CN::onTimerRecoveryEnabled >(
      260 ),
   values< &C::disabledIs, &C::disabledDel, &CN::onDisabled >( 261 ) };

using I = CauseIntfStatus;
constexpr Rows intfRows{
   fixed< &I::intfId >( 258 ),
   stored< &I::errdisabledTime, &I::errdisabledTimeIs, &I::NotifieeConst::onErrdisabledTime >(
      259 ) };

using S = CauseStatus;
using SN = S::NotifieeConst;
constexpr Rows statusRows{ entities< &S::intfStatus, &SN::onIntfStatus >( 258 ),
                           stored< &S::causeGroup, &S::causeGroupIs, &SN::onCauseGroup >( 259 ) };

using G = CauseGroup;
using GN = G::NotifieeConst;
constexpr Rows groupRows{
   stored< &G::installCauseEnableCliCmd, &G::installCauseEnableCliCmdIs,
           &GN::onInstallCauseEnableCliCmd >( 258 ),
   stored< &G::installCauseRecoveryCliCmd, &G::installCauseRecoveryCliCmdIs,
           &GN::onInstallCauseRecoveryCliCmd >( 259 ),
   stored< &G::description, &G::descriptionIs, &GN::onDescription >( 260 ),
   stored< &G::hiddenCause, &G::hiddenCauseIs, &GN::onHiddenCause >( 261 ),
   stored< &G::singleCause, &G::singleCauseIs, &GN::onSingleCause >( 262 ),
   entities< &G::causeStatus, &GN::onCauseStatus >( 263 ),
   stored< &G::syslogEnabled, &G::syslogEnabledIs, &GN::onSyslogEnabled >( 264 ),
   stored< &G::type, &G::typeIs, &GN::onType >( 265 ),
   stored< &G::priority, &G::priorityIs, &GN::onPriority >( 266 ),
   stored< &G::enabledStateReason, &G::enabledStateReasonIs, &GN::onEnabledStateReason >( 267 ) };

using Types =
   TypeList< Config, CauseIntfStatus, CauseStatus, CauseGroupType, CauseGroupPriority, CauseGroup >;
KIV_TYPE_NAMES( Types );

constinit Module module{ Types::infos };
ModuleStartup const startup( module );

} // namespace

constinit TypeInfo const Config::typeInfo =
   entityInfo< Config, Name >( configRows, kivInitErrdisable, { "name" } );
constinit TypeInfo const CauseIntfStatus::typeInfo =
   entityInfo< CauseIntfStatus, Ostel::IntfId, double >( intfRows, kivInitErrdisable,
                                                         { "intfId", "errdisabledTime" } )
      .withArgumentType( "errdisabledTime", "Kiv::Seconds" )
      .heldUnder( Kiv::typeInfo< Ostel::IntfId > )
      .madeBy( TypeInfo::owners );
constinit TypeInfo const CauseStatus::typeInfo =
   entityInfo< CauseStatus, Name >( statusRows, kivInitErrdisable, { "name" } );
constinit TypeInfo const CauseGroup::typeInfo =
   entityInfo< CauseGroup, Name >( groupRows, kivInitErrdisable, { "name" } );

Ptr< Config > configFactory( Name name ) { return new Config( name ); }
Ptr< CauseStatus > causeStatusFactory( Name name ) { return new CauseStatus( name ); }
Ptr< CauseGroup > causeGroupFactory( Name name ) { return new CauseGroup( name ); }

Config::Config( Name name )
   : EntityType( name ), timerRecoveryEnabled_( *this, configRows[ "timerRecoveryEnabled" ] ),
     disabled_( *this, configRows[ "disabled" ] ) {}

void Config::recoveryIntervalIs( double const & v ) { set( configRows, recoveryInterval_, v ); }

void CauseIntfStatus::errdisabledTimeIs( double const & v ) {
   set( intfRows, errdisabledTime_, v );
}

CauseStatus::CauseStatus( Name name )
   : EntityType( name ), intfStatus_( *this, statusRows[ "intfStatus" ] ) {}

void CauseStatus::causeGroupIs( String8 v ) { set( statusRows, causeGroup_, v ); }

CauseGroup::CauseGroup( Name name )
   : EntityType( name ), causeStatus_( *this, groupRows[ "causeStatus" ] ) {}

void CauseGroup::installCauseEnableCliCmdIs( bool v ) {
   set( groupRows, installCauseEnableCliCmd_, v );
}
void CauseGroup::installCauseRecoveryCliCmdIs( bool v ) {
   set( groupRows, installCauseRecoveryCliCmd_, v );
}
void CauseGroup::descriptionIs( String8 v ) { set( groupRows, description_, v ); }
void CauseGroup::hiddenCauseIs( bool v ) { set( groupRows, hiddenCause_, v ); }
void CauseGroup::singleCauseIs( bool v ) { set( groupRows, singleCause_, v ); }
void CauseGroup::syslogEnabledIs( bool v ) { set( groupRows, syslogEnabled_, v ); }
void CauseGroup::typeIs( CauseGroupType v ) { set( groupRows, type_, v ); }
void CauseGroup::priorityIs( CauseGroupPriority v ) { set( groupRows, priority_, v ); }
void CauseGroup::enabledStateReasonIs( String8 v ) { set( groupRows, enabledStateReason_, v ); }

} // namespace Errdisable

void kivInitErrdisable() { Errdisable::module.registerTypes(); }
