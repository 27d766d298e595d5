#include <EthIntf/DefaultConfig.h>

namespace Interface {

using namespace Kiv;

namespace {

using Mode = XcvrModeConfig;
using Global = EthPhyIntfGlobalDefaultConfigDir;
using Defaults = EthPhyIntfDefaultConfigDir;

constexpr Rows modeRows{
   std::array{ fixed< &Mode::xcvrType >( 258 ), derived< &Mode::defaultGlobalMode >().with( 259 ),
               derived< &Mode::defaultGlobalModeStr >().with( 260 ),
               readOnly< &Mode::globalMode >( { 0x220145, 0x1000400, 2 } ).with( 261 ),
               delegated< &Mode::globalModeStr, &Mode::globalModeStrIs >( 262 ) } };

constexpr Rows globalRows{
   std::array{ bounded< &Global::congestionDropsLogInterval, &Global::congestionDropsLogIntervalIs,
                        &Global::NotifieeConst::onCongestionDropsLogInterval, 0, 65535 >( 258 ),
               entities< Global, Global::Members, &Global::NotifieeConst::onXcvrModeConfig >(
                  259, "xcvrModeConfig" ) } };

} // namespace

constinit TypeInfo const Mode::typeInfo =
   entityInfo< Mode, XcvrType >( modeRows, kivInitEthIntf, { "xcvrType" } )
      .heldUnder( Kiv::typeInfo< XcvrType > );
constinit TypeInfo const Global::typeInfo =
   entityInfo< Global, Name >( globalRows, kivInitEthIntf, { "name" } );
constinit TypeInfo const Defaults::typeInfo = entityInfo< Defaults, Name >(
   directoryRows< Defaults, 258, &Defaults::NotifieeConst::onDefaultIntfConfig >, kivInitEthIntf,
   { "name" } );

Ptr< Defaults > ethPhyIntfDefaultConfigDirFactory( Name name ) { return new Defaults( name ); }

Global::EthPhyIntfGlobalDefaultConfigDir( Name name )
   : EntityType( name ), xcvrModeConfig_( *this, globalRows[ "xcvrModeConfig" ] ) {}

Ptr< Global > ethPhyIntfGlobalDefaultConfigDirFactory( Name name ) { return new Global( name ); }

void Global::congestionDropsLogIntervalIs( double const & v ) {
   set( globalRows[ "congestionDropsLogInterval" ], congestionDropsLogInterval_, v );
}

// --- transceiver modes

String xcvrModeToStr( XcvrMode mode ) {
   switch( mode ) {
      case xge4: return "4x10G";
      case xlge: return "40G";
   }
   assertionFailed( "false && \"unkown xcvrMode\"", __func__ );
}

Mode::XcvrModeConfig( XcvrType type )
   : EntityType( Name() ), xcvrType_( type ), globalMode_( defaultGlobalMode() ) {}

XcvrMode Mode::defaultGlobalMode() const {
   switch( xcvrType_ ) {
      case qsfp: return xge4;
   }
   assertionFailed( "false && \"unknown xcvrType\"", __func__ );
}

void Mode::globalModeIs( XcvrMode mode ) { globalMode_ = XcvrModeInstance( mode ); }

void Mode::globalModeStrIs( String text ) {
   for( XcvrMode mode : { xge4, xlge } )
      if( xcvrModeToStr( mode ) == text ) {
         globalModeIs( mode );
         return;
      }
   throwRangeException( "XcvrModeConfig::globalModeStr is \"4x10G\" or \"40G\"" );
}

} // namespace Interface
