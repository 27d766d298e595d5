#include <LinkFlap.h>
#include <kiv/Module.h>

namespace LinkFlap {

using namespace Kiv;

namespace {

using P = ProfileConfig;
using PN = P::NotifieeConst;
constexpr Rows profileRows{
   fixed< &P::profileName >( 258 ),
   bounded< &P::maxFlaps, &P::maxFlapsIs, &PN::onMaxFlaps, 1, 100 >( 259 ),
   constant< &P::maxFlapsDefault >().with( 260 ),
   bounded< &P::interval, &P::intervalIs, &PN::onInterval, 1, 1800 >( 261 ),
   constant< &P::intervalDefault >().with( 262 ),
   bounded< &P::violations, &P::violationsIs, &PN::onViolations, 1, 1000 >( 263 ),
   constant< &P::violationsDefault >().with( 264 ),
   bounded< &P::trackedIntervals, &P::trackedIntervalsIs, &PN::onTrackedIntervals, 1, 1000 >( 265 ),
   constant< &P::trackedIntervalsDefault >().with( 266 ) };

using I = IntfConfig;
using IN = I::NotifieeConst;
constexpr Rows intfRows{ fixed< &I::intfId >( 258 ),
                         values< &I::profileListIs, &I::profileListDel, &IN::onProfileList >( 259 ),
                         stored< &I::enabled, &I::enabledIs, &IN::onEnabled >( 260 ) };

using C = Config;
using CN = C::NotifieeConst;
constexpr Rows configRows{
   bounded< &C::maxFlaps, &C::maxFlapsIs, &CN::onMaxFlaps, 1, 100 >( 258 ),
   constant< &C::maxFlapsDefault >().with( 259 ),
   bounded< &C::interval, &C::intervalIs, &CN::onInterval, 1, 1800 >( 260 ),
   constant< &C::intervalDefault >().with( 261 ),
   entities< &C::intfConfig, &CN::onIntfConfig >( 262 ),
   entities< &C::profileConfig, &CN::onProfileConfig >( 263 ),
   values< &C::defaultProfileListIs, &C::defaultProfileListDel, &CN::onDefaultProfileList >(
      264 ) };

using Types = TypeList< ProfileConfig, IntfConfig, Config >;
KIV_TYPE_NAMES( Types );

constinit Module module{ Types::infos };
ModuleStartup const startup( module );

} // namespace

constinit TypeInfo const ProfileConfig::typeInfo =
   entityInfo< ProfileConfig, String8 >( profileRows, kivInitLinkFlap, { "profileName" } )
      .heldUnder( Kiv::typeInfo< String8 > )
      .madeBy( TypeInfo::owners );
constinit TypeInfo const IntfConfig::typeInfo =
   entityInfo< IntfConfig, Ostel::IntfId >( intfRows, kivInitLinkFlap, { "intfId" } )
      .heldUnder( Kiv::typeInfo< Ostel::IntfId > )
      .madeBy( TypeInfo::owners );
constinit TypeInfo const Config::typeInfo =
   entityInfo< Config, Name >( configRows, kivInitLinkFlap, { "name" } );

Ptr< Config > configFactory( Name name ) { return new Config( name ); }

void ProfileConfig::maxFlapsIs( U32 v ) { set( profileRows, maxFlaps_, v ); }
void ProfileConfig::intervalIs( double const & v ) { set( profileRows, interval_, v ); }
void ProfileConfig::violationsIs( U32 v ) { set( profileRows, violations_, v ); }
void ProfileConfig::trackedIntervalsIs( U32 v ) { set( profileRows, trackedIntervals_, v ); }

IntfConfig::IntfConfig( Ostel::IntfId intfId )
   : EntityType( Name() ), intfId_( intfId ), profileList_( *this, intfRows[ "profileList" ] ) {}

void IntfConfig::enabledIs( bool v ) { set( intfRows, enabled_, v ); }

Config::Config( Name name )
   : EntityType( name ), intfConfig_( *this, configRows[ "intfConfig" ] ),
     profileConfig_( *this, configRows[ "profileConfig" ] ),
     defaultProfileList_( *this, configRows[ "defaultProfileList" ] ) {}

void Config::maxFlapsIs( U32 v ) { set( configRows, maxFlaps_, v ); }
void Config::intervalIs( double const & v ) { set( configRows, interval_, v ); }

} // namespace LinkFlap

void kivInitLinkFlap() { LinkFlap::module.registerTypes(); }
