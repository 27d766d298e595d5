// What is configured on ports, and what holds where a port's configuration says nothing.
#include "../kiv/Recorder.h"
#include "../kiv/Reflect.h"

#include <EthIntf.h>

#include <gmock/gmock.h>

#include <cmath>
#include <sys/socket.h>

using namespace Interface;
using namespace Kiv;
using testing::ElementsAre, testing::IsEmpty;

namespace {

// Who replicates needs both the model's names and those of sockets.
static_assert( std::is_function_v< decltype( shutdown ) > );

EthLinkModeSet const tenGig = EthLinkModeSetFields{ .mode10GbpsFull = true };

// Reads a new port's attributes and keeps those that differ from the default of their type. What
// remains are the settings that a port starts with on purpose.
TEST( PortConfig, startsWithNothingConfigured ) {
   Ptr port = wrap( Ptr( new EthPhyIntfConfig( "Ethernet1" ) ) );
   // Ordered by name, which fixes the order of the expected pairs whatever the order of the
   // attributes.
   std::map< std::string_view, std::string > set;
   for( Attribute const * a : port->type()->attributes )
      if( a->read && a->id > 258 && a->type->kind != TypeInfo::entity )
         if( Ptr value = read( *port, std::string( a->name ).c_str() );
             value->strRep() != defaultOf( a->type->type() )->strRep() )
            set[ a->name ] = value->strRep();
   EXPECT_THAT( set, ElementsAre( std::pair( "adminEnabled", "True" ),
                                  std::pair( "congestionDropsLoggingMode", "'loggingUseGlobal'" ),
                                  std::pair( "enabled", "True" ),
                                  std::pair( "linkStatusLogging", "'loggingUseGlobal'" ) ) );
}

// Where the port says nothing its default does, but not the default's own default.
TEST( PortConfig, fallsBackOnItsDefault ) {
   // Each row pairs the attribute that callers read with the local one that is written, and two
   // values for it. They differ where the type allows; the flag has only true besides its default
   // of false.
   struct {
      char const * effective;
      char const * local;
      Ptr< GenericIf > one, two;
   } const cases[]{
      { "linkMode", "linkModeLocal", wrap( linkModeAutoneg ), wrap( linkModeForced10GbpsFull ) },
      { "advertisedModes", "advertisedModesLocal", wrap( tenGig ),
        wrap( EthLinkModeSet( EthLinkModeSetFields{ .mode1GbpsFull = true } ) ) },
      { "advertisedModesConfigured", "advertisedModesConfiguredLocal", wrap( true ), wrap( true ) },
      { "txFlowcontrol", "txFlowcontrolLocal", wrap( flowControlConfigOff ),
        wrap( flowControlConfigOn ) },
      { "rxFlowcontrol", "rxFlowcontrolLocal", wrap( flowControlConfigOff ),
        wrap( flowControlConfigOn ) } };
   for( auto const & c : cases ) {
      Ptr port = wrap( Ptr( new EthPhyIntfConfig( "Ethernet1" ) ) );
      Ptr byDefault = wrap( Ptr( new EthPhyIntfConfig( "Ethernet1" ) ) );
      Ptr itsDefault = wrap( Ptr( new EthPhyIntfConfig( "Ethernet1" ) ) );
      auto effective = [ & ] { return read( *port, c.effective )->strRep(); };
      // Remembers what a port without any settings reports, to compare with at the start and at
      // the end.
      String8 unset = effective();

      write( *port, "ethDefaultConfig", byDefault );
      // Builds a chain of three. The value set on the last one must not reach the port, which
      // looks one step along and no further.
      write( *byDefault, "ethDefaultConfig", itsDefault );
      write( *itsDefault, c.local, c.one );
      EXPECT_EQ( effective(), unset ) << c.effective;
      write( *byDefault, c.local, c.two );
      EXPECT_EQ( effective(), c.two->strRep() );
      // Now the port and its default disagree, and the port's own value wins.
      write( *port, c.local, c.one );
      EXPECT_EQ( effective(), c.one->strRep() );
      // Writing the type's default counts as saying nothing. With the reference to the other
      // configuration cleared as well, the port is back where it began.
      write( *port, c.local, defaultOf( c.one->type() ) );
      write( *port, "ethDefaultConfig", {} );
      EXPECT_EQ( effective(), unset );
   }
}

// defaultConfig accepts any interface's configuration, but the Ethernet settings are taken only
// from one of a port. With another kind, ethDefaultConfig is null and linkMode stays unknown.
TEST( PortConfig, takesOnlyAPortsConfigurationAsItsDefault ) {
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   Ptr other = new EthIntfConfig( "Ethernet2" );
   other->adminEnabledIs( false );
   port->defaultConfigIs( other );
   EXPECT_EQ( port->ethDefaultConfig(), nullptr );
   EXPECT_EQ( port->linkMode(), linkModeUnknown );
   EXPECT_EQ( read( *wrap( port ), "ethDefaultConfig" ), nullptr );
   EXPECT_FALSE( port->adminEnabled() ); // this any interface has
   // The default says false, so this has to be recorded on the port itself as an explicit local
   // state.
   port->adminEnabledIs( true );
   EXPECT_EQ( port->adminEnabledStateLocal(), enabled );
   // Through reflection the wrong kind is refused outright and the former default stays in place.
   EXPECT_EQ( refused< TypeException >(
                 [ & ] { write( *wrap( port ), "ethDefaultConfig", wrap( other ) ); } ),
              "EthIntfConfig" );
   EXPECT_EQ( port->defaultConfig(), other );

   // A port of the right kind is accepted, even the port itself, and is read back as const.
   write( *wrap( port ), "ethDefaultConfig", wrap( port ) );
   EXPECT_TRUE( read( *wrap( port ), "ethDefaultConfig" )->isConst() );
   // Undoes the reference of the port to itself.
   port->defaultConfigIs( nullptr );
}

// Clearing notifies in a fixed order, the two flags first and the modes last, however they were
// set before.
TEST( PortConfig, clearsWhatIsAdvertisedInOrder ) {
   struct Watcher : EthPhyIntfConfig::NotifieeConst {
      void onAdvertisedModesLocal() override { heard.push_back( "modes" ); }
      void onAdvertisedModesConfiguredLocal() override { heard.push_back( "configured" ); }
      void onAdvertisedModesConfiguredForSfp1000BaseT() override { heard.push_back( "for SFP" ); }
      std::vector< std::string > heard;
   };
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   Ptr watcher = new Watcher;
   watcher->notifierIs( port );
   // With nothing set there is nothing to change, so nobody is told.
   port->doClearAdvertisedModes();
   EXPECT_THAT( watcher->heard, IsEmpty() );
   port->advertisedModesLocalIs( tenGig );
   port->advertisedModesConfiguredForSfp1000BaseTIs( true );
   port->advertisedModesConfiguredLocalIs( true );
   EXPECT_THAT( watcher->heard, ElementsAre( "modes", "for SFP", "configured" ) );
   watcher->heard.clear();
   port->doClearAdvertisedModes();
   EXPECT_THAT( watcher->heard, ElementsAre( "configured", "for SFP", "modes" ) );
   EXPECT_EQ( port->advertisedModes(), EthLinkModeSet() );
}

// --- what holds for all ports

struct GlobalDefaults : testing::Test {
   Ptr< EthPhyIntfGlobalDefaultConfigDir > dir =
      ethPhyIntfGlobalDefaultConfigDirFactory( "defaults" );
};

TEST_F( GlobalDefaults, boundTheLogInterval ) {
   struct Watcher : EthPhyIntfGlobalDefaultConfigDir::NotifieeConst {
      void onCongestionDropsLogInterval() override { ++heard; }
      int heard = 0;
   };
   Ptr watcher = new Watcher;
   watcher->notifierIs( dir );
   // The rows build on each other, as each starts with the value the last accepted one left. So
   // 65535 is told the first time but not the second, because the refused values in between did
   // not replace it.
   struct {
      double value;
      // The second flag says whether the listener hears of it. -0. is allowed but equals the 0
      // already there, so it is silent.
      bool isAllowed, tells;
   } const cases[]{ { 0, true, false },        { -0., true, false },   { 65535, true, true },
                    { 65535.5, false, false }, { -0.5, false, false }, { NAN, false, false },
                    { 65535, true, false },    { 0.25, true, true },   { INFINITY, false, false } };
   for( auto const & c : cases ) {
      double before = dir->congestionDropsLogInterval();
      // The bounds apply to the value as written: 65535.5 is refused and not rounded down, and NAN
      // is refused although it is neither below 0 nor above 65535.
      std::string error = errorOf( [ & ] { dir->congestionDropsLogIntervalIs( c.value ); } );
      EXPECT_EQ( error, c.isAllowed
                           ? "no error"
                           : "EthPhyIntfGlobalDefaultConfigDir::congestionDropsLogInterval < "
                             "0 or > 65535 not allowed" );
      EXPECT_EQ( dir->congestionDropsLogInterval(), c.isAllowed ? c.value : before );
      // Resets the count for the next row while reading it.
      EXPECT_EQ( std::exchange( watcher->heard, 0 ), c.tells ) << c.value;
   }
}

// There is one configuration per transceiver type, and asking for it again returns the same
// object.
TEST_F( GlobalDefaults, keepAModeForEachTransceiverType ) {
   Ptr< XcvrModeConfig > config = dir->xcvrModeConfigIs( qsfp );
   EXPECT_EQ( dir->xcvrModeConfigIs( qsfp ), config );
   EXPECT_EQ( config->parentAttrId(), 259 );
   Ptr observer = new Recorder( config );
   // The rows run in sequence, and mode is what holds after each. A refused text keeps the earlier
   // mode, so " 40G" still leaves xlge from the row before. The text must match exactly, in case
   // and without blanks.
   struct {
      char const * text;
      XcvrMode mode;
      bool isAllowed;
   } const cases[]{ { "", xge4, false },
                    { "40g", xge4, false },
                    { "40G", xlge, true },
                    { " 40G", xlge, false },
                    { "4x10G", xge4, true } };
   for( auto const & c : cases ) {
      Ptr object = wrap( dir->xcvrModeConfigIs( qsfp ) );
      EXPECT_EQ( errorOf( [ & ] {
                    write( *object, "globalModeStr", wrap( String8( c.text ) ) );
                 } ) == "no error",
                 c.isAllowed )
         << c.text;
      EXPECT_EQ( config->globalMode(), c.mode );
      EXPECT_EQ( config->globalModeStr(), c.mode == xlge ? "40G" : "4x10G" );
      // The default text stays the same whichever mode is chosen.
      EXPECT_EQ( config->defaultGlobalModeStr(), "4x10G" );
   }
   // An enumerator out of range is refused as well, and the mode stays.
   EXPECT_THROW( config->globalModeIs( XcvrMode( 2 ) ), RangeException );
   EXPECT_EQ( config->globalMode(), xge4 );
   // Of all the writes only two changed the mode, to xlge and back to xge4. Both are told under
   // globalMode, even though the text attribute was written.
   EXPECT_THAT( observer->take(), ElementsAre( "globalMode", "globalMode" ) );
}

// Unknown values end the process here instead of throwing. Each statement runs in a child process,
// and the pattern must match the message as it is spelled in the code.
TEST( XcvrModeDeathTest, thereIsNoOtherTypeOfTransceiver ) {
   EXPECT_DEATH( new XcvrModeConfig( XcvrType( 1 ) ), "false && \"unknown xcvrType\"" );
   EXPECT_DEATH( xcvrModeToStr( XcvrMode( 2 ) ), "false && \"unkown xcvrMode\"" );
}

} // namespace
