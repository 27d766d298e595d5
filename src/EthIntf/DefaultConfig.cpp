#include <EthIntf/DefaultConfig.h>

namespace Interface {

using namespace Kiv;

namespace {

using Mode = XcvrModeConfig;
using Global = EthPhyIntfGlobalDefaultConfigDir;
using Defaults = EthPhyIntfDefaultConfigDir;

// By name it is set as a text, with globalModeStr. It is not replicated.
constexpr Attribute globalMode = [] {
   Attribute row =
      stored< &Mode::globalMode, &Mode::globalModeIs, &Mode::NotifieeConst::onGlobalMode >( 261 )
         .with( Attribute::Kind{ 0x220145, 0x1000400, 2 } );
   row.write = nullptr;
   row.isLogged = false;
   return row;
}();

constexpr Rows modeRows{ fixed< &Mode::xcvrType >( 258 ),
                         derived< &Mode::defaultGlobalMode >().with( 259 ),
                         derived< &Mode::defaultGlobalModeStr >().with( 260 ), globalMode,
                         delegated< &Mode::globalModeStr, &Mode::globalModeStrIs >( 262 ) };

constexpr Rows globalRows{
   bounded< &Global::congestionDropsLogInterval, &Global::congestionDropsLogIntervalIs,
            &Global::NotifieeConst::onCongestionDropsLogInterval, 0, 65535 >( 258 ),
   entities< &Global::xcvrModeConfig, &Global::NotifieeConst::onXcvrModeConfig >( 259 ) };

} // namespace

constinit TypeInfo const XcvrModeConfig::typeInfo =
   entityInfo< XcvrModeConfig, XcvrType >( modeRows, kivInitEthIntf, { "xcvrType" } )
      .heldUnder( Kiv::typeInfo< XcvrType > )
      .madeBy( TypeInfo::owners );
constinit TypeInfo const EthPhyIntfGlobalDefaultConfigDir::typeInfo =
   entityInfo< EthPhyIntfGlobalDefaultConfigDir, Name >( globalRows, kivInitEthIntf, { "name" } );
constinit TypeInfo const EthPhyIntfDefaultConfigDir::typeInfo =
   entityInfo< EthPhyIntfDefaultConfigDir, Name >(
      directoryRows< Defaults, 258, &Defaults::NotifieeConst::onDefaultIntfConfig >, kivInitEthIntf,
      { "name" } );

Ptr< EthPhyIntfDefaultConfigDir > ethPhyIntfDefaultConfigDirFactory( Name name ) {
   return new EthPhyIntfDefaultConfigDir( name );
}

EthPhyIntfGlobalDefaultConfigDir::EthPhyIntfGlobalDefaultConfigDir( Name name )
   : EntityType( name ), xcvrModeConfig_( *this, globalRows[ "xcvrModeConfig" ] ) {}

Ptr< EthPhyIntfGlobalDefaultConfigDir > ethPhyIntfGlobalDefaultConfigDirFactory( Name name ) {
   return new EthPhyIntfGlobalDefaultConfigDir( name );
}

void EthPhyIntfGlobalDefaultConfigDir::congestionDropsLogIntervalIs( double const & v ) {
   set( globalRows, congestionDropsLogInterval_, v );
}

// --- transceiver modes

String xcvrModeToStr( XcvrMode mode ) {
   switch( mode ) {
      case xge4: return "4x10G";
      case xlge: return "40G";
   }
   assertionFailed( "false && \"unkown xcvrMode\"", __func__ ); // tools search for this spelling
}

XcvrModeConfig::XcvrModeConfig( XcvrType type )
   : EntityType( Name() ), xcvrType_( type ), globalMode_( defaultGlobalMode() ) {}

XcvrMode XcvrModeConfig::defaultGlobalMode() const {
   switch( xcvrType_ ) {
      case qsfp: return xge4;
   }
   assertionFailed( "false && \"unknown xcvrType\"", __func__ );
}

void XcvrModeConfig::globalModeIs( XcvrMode mode ) {
   set( modeRows, globalMode_, XcvrModeInstance( mode ) );
}

void XcvrModeConfig::globalModeStrIs( String text ) {
   for( XcvrMode mode : { xge4, xlge } )
      if( xcvrModeToStr( mode ) == text ) {
         globalModeIs( mode );
         return;
      }
   throwRangeException( "XcvrModeConfig::globalModeStr is \"4x10G\" or \"40G\"" );
}

} // namespace Interface
