// What the status of an interface and of a port starts with, how it is set, and the link modes that
// follow from it.
#include "../attrlog/Link.h"
#include "../kiv/Recorder.h"
#include "../kiv/Reflect.h"
#include "../kiv/TraceLines.h"

#include <EthIntf.h>

#include <gmock/gmock.h>

using namespace Interface;
using namespace Kiv;
using testing::ElementsAre, testing::IsEmpty, testing::Pair;

namespace {

using Modes = EthLinkModeSetFields;

Ptr< EthPhyIntfStatus > newPort() {
   return ethPhyIntfStatusFactory( "Ethernet3/5", nullptr, 7, Ostel::EthAddr( "02:00:00:00:00:01" ),
                                   9 );
}

TEST( PortStatus, startsWithNothingKnown ) {
   Ptr object = wrap( newPort() );
   std::map< std::string, std::string > known;
   for( Attribute const * a : object->type()->attributes ) {
      if( !a->read || a->type->kind == TypeInfo::entity ) continue;
      String8 value = object->attributeOp( { a->id, Op::read } )->strRep();
      if( value != defaultOf( a->type->type() )->strRep() )
         known[ std::string( a->name ) ] = std::string( value );
   }
   EXPECT_THAT( known,
                ElementsAre( Pair( "burnedInAddr", "02:00:00:00:00:01" ),
                             Pair( "extPhySignalStatus", "'phySignalStatusNotReady'" ),
                             Pair( "fullName", "'Ethernet3/5'" ), Pair( "genId", "7" ),
                             Pair( "intfId", "'Ethernet3/5'" ),
                             Pair( "kivHasAttrLogInterface", "True" ),
                             Pair( "name", "'Ethernet3/5'" ), Pair( "portIdMax", "4094" ),
                             Pair( "relativeIfindex", "9" ), Pair( "xcvrType", "'Unknown'" ) ) );
}

TEST( PortStatus, keepsItsPortNumberInBounds ) {
   Ptr port = newPort();
   Ptr recorder = new Recorder( port );
   port->portIdIs( 4094 );
   EXPECT_EQ( errorOf( [ & ] { port->portIdIs( 4095 ); } ),
              "EthIntfStatus::portId < EthIntfStatus::portIdMin or > EthIntfStatus::portIdMax not "
              "allowed" );
   EXPECT_EQ( port->portId().value, 4094 );
   EXPECT_THAT( recorder->take(), ElementsAre( "portId" ) );
}

TEST( PortStatus, countsChanges ) {
   struct {
      U32 ( EthPhyIntfStatus::*inc )( U32 );
      U32 ( EthPhyIntfStatus::*count )() const;
      char const * name;
   } const counts[] = { { &EthPhyIntfStatus::macRxRemoteFaultChangesInc,
                          &EthPhyIntfStatus::macRxRemoteFaultChanges, "macRxRemoteFaultChanges" },
                        { &EthPhyIntfStatus::macRxLocalFaultChangesInc,
                          &EthPhyIntfStatus::macRxLocalFaultChanges, "macRxLocalFaultChanges" },
                        { &EthPhyIntfStatus::localFaultStatusChangesInc,
                          &EthPhyIntfStatus::localFaultStatusChanges, "localFaultStatusChanges" },
                        { &EthPhyIntfStatus::txFaultStatusChangesInc,
                          &EthPhyIntfStatus::txFaultStatusChanges, "txFaultStatusChanges" } };
   Ptr port = newPort();
   Ptr recorder = new Recorder( port );
   for( auto const & c : counts ) {
      EXPECT_EQ( ( *port.*c.inc )( ~0u ), ~0u );
      EXPECT_EQ( ( *port.*c.inc )( 0 ), ~0u );
      EXPECT_THAT( recorder->take(), ElementsAre( c.name ) );
      EXPECT_EQ( ( *port.*c.inc )( 3 ), 2 ); // the count wraps around
      EXPECT_EQ( ( *port.*c.count )(), 2 );
      EXPECT_THAT( recorder->take(), ElementsAre( c.name ) );
   }
}

TEST( PortStatus, keepsValuesUnderKeys ) {
   Ptr port = newPort();
   Ptr recorder = new Recorder( port );
   EthFecCapabilitySet const fireCode = EthFecCapabilitySetFields{ false, true };

   port->newLoopbackModeSupported( loopbackMac, true );
   EXPECT_TRUE( port->loopbackModeSupported( loopbackMac ) );
   EXPECT_THAT( recorder->take(), IsEmpty() );

   port->loopbackModeSupportedIs( loopbackPhy, false ); // a member, though it reads as before
   port->phyFecCapabilitiesIs( speed25Gbps, fireCode );
   port->phyFecCapabilitiesIs( speed25Gbps, fireCode );
   port->mediaFecStandardIs( speed25Gbps, fecEncodingReedSolomon );
   EXPECT_THAT( recorder->take(), ElementsAre( "loopbackModeSupported['loopbackPhy']",
                                               "phyFecCapabilities['speed25Gbps']",
                                               "mediaFecStandard['speed25Gbps']" ) );

   EXPECT_EQ( port->phyFecCapabilitiesDel( speed25Gbps ), fireCode );
   EXPECT_EQ( port->phyFecCapabilitiesDel( speed25Gbps ), EthFecCapabilitySet() );
   EXPECT_EQ( port->mediaFecStandard( speed10Gbps ), fecEncodingUnknown );
   EXPECT_THAT( recorder->take(), ElementsAre( "phyFecCapabilities['speed25Gbps']" ) );
   port->loopbackModeSupportedDelAll();
   EXPECT_THAT( recorder->take(), ElementsAre( "loopbackModeSupported['loopbackPhy']",
                                               "loopbackModeSupported['loopbackMac']" ) );
}

// A peer refuses a member whose key is a number without a name, and only that.
TEST( PortStatus, reachesPeersWithoutMembersOfUnknownKeys ) {
   NboAttrLog::Link link;
   Ptr< Entity > offered;
   link[ link.b ].onEntity = [ & ]( Ptr< Entity > const & entity ) { offered = entity; };
   Ptr port = newPort();
   port->mediaFecStandardIs( speed10Gbps, fecEncodingReedSolomon );
   port->mediaFecStandardIs( EthSpeed( 99 ), fecEncodingReedSolomon );
   link[ link.a ].mount( port );
   EXPECT_EQ( errorOf( [ & ] { link.drain(); } ), "EthSpeed" );
   link.drain();
   Ptr replica = ptrCast< EthPhyIntfStatus >( offered );
   ASSERT_TRUE( replica );
   EXPECT_EQ( replica->mediaFecStandard( speed10Gbps ), fecEncodingReedSolomon );
   EXPECT_EQ( replica->mediaFecStandard().size(), 1 );
}

// Reflective callers and deletions of all members go through the operations that a type overrides.
TEST( PortStatus, letsDerivedTypesOverrideTheOperationsOfAnInterface ) {
   struct Port : EthPhyIntfStatus {
      Port() : EthPhyIntfStatus( "Ethernet1", nullptr, 1, {}, 1 ) {}
      void l2MtuIs( U32 v ) override { EthPhyIntfStatus::l2MtuIs( v + 1 ); }
      void macLayerAdditionalStatusIs( String8 key, String8 value ) override {
         EthPhyIntfStatus::macLayerAdditionalStatusIs( key, "<" + std::string( value ) + ">" );
      }
      String8 macLayerAdditionalStatusDel( String8 key ) override {
         deleted.push_back( std::string( key ) );
         return EthPhyIntfStatus::macLayerAdditionalStatusDel( key );
      }
      String8
      macLayerAdditionalStatusDel( MacLayerAdditionalStatus::Iterator const & at ) override {
         deleted.push_back( "at " + std::string( at.key() ) );
         return EthPhyIntfStatus::macLayerAdditionalStatusDel( at );
      }
      void macLayerAdditionalStatusNotify( String8 key ) const override {
         told.push_back( std::string( key ) );
      }
      void macRxLocalFaultChangesIs( U32 v ) override { // counts on from where it stands
         macRxLocalFaultChangesInc( v - macRxLocalFaultChanges() );
      }
      std::vector< std::string > deleted;
      mutable std::vector< std::string > told;
   };
   Ptr port = new Port;
   Ptr object = wrap( port );
   write( *object, "l2Mtu", wrap( 1500u ) );
   EXPECT_EQ( port->l2Mtu(), 1501 );

   AttributeId const additional = object->attributeId( "macLayerAdditionalStatus" );
   object->attributeOp( { additional, Op::write }, wrap( String8( "pcs" ) ),
                        wrap( String8( "up" ) ) );
   EXPECT_EQ( port->macLayerAdditionalStatus( "pcs" ), "<up>" );
   EXPECT_EQ( object->attributeOp( { additional, Op::del }, wrap( String8( "pcs" ) ) )->strRep(),
              "'<up>'" );
   EXPECT_EQ( object->attributeOp( { additional, Op::del }, wrap( String8( "pcs" ) ) )->strRep(),
              "''" );
   port->newMacLayerAdditionalStatus( "fec", "ok" );
   port->macLayerAdditionalStatusDelAll();
   EXPECT_THAT( port->deleted, ElementsAre( "pcs", "pcs", "at fec", "fec" ) );
   EXPECT_THAT( port->told, ElementsAre( "pcs", "pcs", "fec" ) );
   port->macRxLocalFaultChangesIs( 3 );
   EXPECT_EQ( port->macRxLocalFaultChanges(), 3 );
}

TEST( PortStatus, isBuiltFromFiveArguments ) {
   KivType * const type = EthPhyIntfStatus::_fwkType();
   GenericIfList const all{ wrap( Ostel::IntfId( "Ethernet4" ) ), nullptr, wrap( 2u ),
                            wrap( Ostel::EthAddr() ), wrap( EthPhyRelativeIfindex( 3 ) ) };
   auto port = valueOf< Ptr< EthPhyIntfStatus > >( *construct( type, all ) );
   EXPECT_EQ( port->intfId(), "Ethernet4" );
   EXPECT_EQ( port->defaultConfig(), nullptr );
   EXPECT_EQ( port->relativeIfindex().value, 3 );

   char const * const names[] = { "intfId", "defaultConfig", "genId", "burnedInAddr",
                                  "relativeIfindex" };
   for( std::size_t i = 0; i < all.size(); ++i ) {
      GenericIfList some( all.begin(), all.begin() + i );
      EXPECT_EQ( refused< TypeException >( [ & ] { construct( type, some ); } ), names[ i ] );
      some = all;
      some[ i ] = nullptr;
      if( i == 1 ) continue; // there may be no default configuration
      EXPECT_EQ( refused< TypeException >( [ & ] { construct( type, some ); } ), names[ i ] );
   }
   GenericIfList tooMany = all;
   tooMany.push_back( wrap( 1u ) );
   EXPECT_EQ( refused< UnknownArgException >( [ & ] { construct( type, tooMany ); } ),
              "EthPhyIntfStatus" );
}

// --- link modes

TEST( LinkModes, areSupportedByCapabilities ) {
   AutonegCapabilities const none, clause28 = AutonegCapabilitiesFields{ anegModeClause28, {} },
                                   clause73 = AutonegCapabilitiesFields{ anegModeClause73, {} };
   Modes const all = Modes::allCapsSet(), full10M{ .mode10MbpsFull = true },
               full100M{ .mode100MbpsFull = true }, full10G{ .mode10GbpsFull = true },
               full25G{ .mode25GbpsFull = true }, full40G{ .mode40GbpsFull = true },
               full50G{ .mode50GbpsFull = true }, full100G{ .mode100GbpsFull = true };
   struct {
      EthLinkMode mode;
      EthLinkModeSet caps, forced;
      AutonegCapabilities autoneg, phy;
      bool supported;
   } const cases[] = {
      { linkModeUnknown, {}, {}, none, none, true },
      { EthLinkMode( 16 ), {}, {}, none, none, true },
      { linkModeAutoneg, all, all, none, clause28, false },
      { linkModeAutoneg, {}, {}, clause28, none, true },
      { linkModeAutoneg, {}, {}, clause28, clause28, true },
      { linkModeAutoneg, full10G, all, clause28, clause73, false },
      { linkModeAutoneg, full40G, all, clause28, clause73, false },
      { linkModeAutoneg, full25G, {}, clause28, clause73, true },
      { linkModeAutoneg, full50G, {}, clause28, clause73, true },
      { linkModeAutoneg, full100G, {}, clause28, clause73, true },
      { linkModeAuto40GbpsFull, {}, {}, none, clause73, true },
      { linkModeAuto40GbpsFull, all, all, clause73, clause28, false },
      { linkMode10MbpsFull, {}, full10M, none, none, true },
      { linkMode10MbpsFull, all, full100M, clause73, clause73, false },
      { linkMode100MbpsFull, {}, full100M, none, none, true },
      { linkMode100MbpsFull, all, full10M, clause73, clause73, false },
   };
   for( auto const & c : cases )
      EXPECT_EQ( linkModeSupportedByCapabilities( c.mode, c.caps, c.forced, c.autoneg, c.phy ),
                 c.supported )
         << c.mode << " with " << c.caps;

   // each forced mode needs its own flag
   std::span const flags = Modes::attributes.first( 11 );
   for( unsigned i = 0; i < flags.size(); ++i )
      for( unsigned mode = linkModeForced10MbpsHalf; mode <= linkModeForced100GbpsFull; ++mode ) {
         EthLinkModeSet one;
         *static_cast< bool * >( flags[ i ].at( &one ) ) = true;
         EXPECT_EQ( linkModeSupportedByCapabilities( EthLinkMode( mode ), one, all, none, none ),
                    mode - linkModeForced10MbpsHalf == i )
            << EthLinkMode( mode ) << " with " << flags[ i ].name;
      }
}

TEST( LinkModes, ofThePhyAreItsOwn ) {
   Ptr port = newPort();
   port->linkModeCapabilitiesIs( Modes{ .mode10GbpsFull = true } );
   port->phyLinkModeCapabilitiesIs( Modes{ .mode25GbpsFull = true } );
   EXPECT_TRUE( port->linkModeSupported( linkModeForced10GbpsFull ) );
   EXPECT_FALSE( port->linkModeSupported( linkModeForced25GbpsFull ) );
   EXPECT_FALSE( port->phyLinkModeSupported( linkModeForced10GbpsFull ) );
   EXPECT_TRUE( port->phyLinkModeSupported( linkModeForced25GbpsFull ) );
}

TEST( LinkModes, toAdvertiseMustBeNegotiable ) {
   Ptr port = newPort();
   port->linkModeCapabilitiesIs( Modes::allCapsSet() );
   port->autonegCapabilitiesIs( AutonegCapabilitiesFields{
      anegModeClause73, Modes{ .mode10GbpsFull = true, .mode25GbpsFull = true } } );
   EXPECT_TRUE( port->advertisedModesSupported( {} ) );
   EXPECT_TRUE( port->advertisedModesSupported( Modes{ .mode25GbpsFull = true } ) );
   EXPECT_FALSE(
      port->advertisedModesSupported( Modes{ .mode25GbpsFull = true, .mode40GbpsFull = true } ) );
}

TEST( LinkModes, tellWhetherAutonegotiationIsActive ) {
   using Active = std::set< AutonegMode >;
   Active const never, always{ anegModeUnknown, anegModeClause28, anegModeClause37,
                               anegModeClause73, anegModeSgmii };
   struct {
      EthLinkMode configured;
      Active active;
   } const cases[] = {
      { linkModeAutoneg, always },
      { linkModeUnknown, { anegModeClause28, anegModeClause37, anegModeClause73 } },
      { linkModeAuto40GbpsFull, { anegModeClause73 } },
      { linkModeForced10GbpsFull, never },
      { linkMode100MbpsFull, never },
   };
   Ptr port = newPort();
   Ptr config = new EthPhyIntfConfig( port->intfId() );
   for( auto const & c : cases ) {
      config->linkModeLocalIs( c.configured );
      for( AutonegMode mode : always ) {
         AutonegStatus status;
         status.mode = mode;
         port->autonegStatusIs( status );
         port->intfConfigIs( config );
         EXPECT_EQ( port->autonegActive(), c.active.contains( mode ) )
            << c.configured << ' ' << mode;
         port->intfConfigIs( new EthIntfConfig( port->intfId() ) ); // not a port's
         EXPECT_FALSE( port->autonegActive() );
      }
   }
}

TEST( LinkModes, portTakesTheBestByItself ) {
   Modes const none, full10G{ .mode10GbpsFull = true }, full25G{ .mode25GbpsFull = true },
      full40G{ .mode40GbpsFull = true };
   struct {
      EthLinkMode configured; // by default
      EthLinkModeSet caps, phy;
      EthLinkMode taken;
   } const cases[] = {
      { linkModeUnknown, none, none, linkModeForced10GbpsFull },
      { linkModeUnknown, Modes{ .mode25GbpsFull = true, .mode100GbpsFull = true }, full25G,
        linkModeForced25GbpsFull },
      { linkModeUnknown, full25G, full10G, linkModeForced10GbpsFull }, // nothing in common
      { linkModeForced40GbpsFull, full25G, full10G, linkModeForced40GbpsFull },
      { linkModeForced40GbpsFull, none, none, linkModeForced40GbpsFull },
      { linkModeForced40GbpsFull, full25G, none, linkModeForced25GbpsFull },
      { linkModeForced40GbpsFull, full40G, full25G, linkModeForced40GbpsFull },
      { linkModeForced10GbpsFull, Modes::allCapsSet(), none, linkModeForced10GbpsFull },
   };
   Ptr byDefault = new EthPhyIntfConfig( "Ethernet3/5" ),
       config = new EthPhyIntfConfig( "Ethernet3/5" );
   config->defaultConfigIs( byDefault );
   config->linkModeLocalIs( linkModeForced1GbpsFull ); // does not matter
   Ptr port = newPort();
   port->intfConfigIs( config );
   for( auto const & c : cases ) {
      byDefault->linkModeLocalIs( c.configured );
      port->linkModeCapabilitiesIs( c.caps );
      port->phyLinkModeCapabilitiesIs( c.phy );
      EXPECT_EQ( port->defaultLinkMode(), c.taken )
         << c.configured << ' ' << c.caps << ' ' << c.phy;
   }

   // without a configuration the capabilities decide, from the best one down
   port->intfConfigIs( nullptr );
   EthLinkModeSet caps = Modes::allCapsSet();
   for( auto [ mode, flag ] : { std::pair( linkModeForced100GbpsFull, &Modes::mode100GbpsFull ),
                                std::pair( linkModeForced50GbpsFull, &Modes::mode50GbpsFull ),
                                std::pair( linkModeForced25GbpsFull, &Modes::mode25GbpsFull ),
                                std::pair( linkModeForced10GbpsFull, &Modes::mode10GbpsFull ),
                                std::pair( linkModeForced40GbpsFull, &Modes::mode40GbpsFull ),
                                std::pair( linkModeForced1GbpsFull, &Modes::mode1GbpsFull ),
                                std::pair( linkModeForced100MbpsFull, &Modes::mode100MbpsFull ),
                                std::pair( linkModeForced10MbpsFull, &Modes::mode10MbpsFull ),
                                std::pair( linkModeForced1GbpsHalf, &Modes::mode1GbpsHalf ),
                                std::pair( linkModeForced100MbpsHalf, &Modes::mode100MbpsHalf ),
                                std::pair( linkModeForced10MbpsHalf, &Modes::mode10MbpsHalf ) } ) {
      port->linkModeCapabilitiesIs( caps );
      port->phyLinkModeCapabilitiesIs( {} );
      EXPECT_EQ( port->defaultLinkMode(), mode );
      caps.*flag = false;
   }
}

TEST( LinkModes, defaultIsTraced ) {
   Ptr port = newPort();
   Ptr config = new EthPhyIntfConfig( "Ethernet4" ),
       byDefault = new EthPhyIntfConfig( "Ethernet4" );
   byDefault->linkModeLocalIs( linkModeForced40GbpsFull );
   config->defaultConfigIs( byDefault );
   port->linkModeCapabilitiesIs( Modes{ .mode25GbpsFull = true } );

   std::string const called = "1 defaultLinkMode: Interface::EthLinkMode "
                              "Interface::EthPhyIntfStatus::defaultLinkMode() const called for "
                              "'Ethernet3/5'",
                     returning = "2 defaultLinkMode: defaultLinkMode 'Ethernet3/5' returning "
                                 "linkModeForced25GbpsFull";
   TraceLines lines( "Counter" );
   port->defaultLinkMode();
   EXPECT_THAT( lines.take(), ElementsAre( called, returning ) );
   port->intfConfigIs( config );
   port->defaultLinkMode();
   EXPECT_THAT( lines.take(), ElementsAre( called,
                                           "2 defaultLinkMode: DefaultLinkMode for 'Ethernet4' is "
                                           "linkModeForced40GbpsFull",
                                           returning ) );
}

TEST( LinkModes, answerReflectiveCallers ) {
   Ptr port = newPort();
   port->linkModeCapabilitiesIs( Modes{ .mode25GbpsFull = true } );
   Ptr object = wrap( port, true ); // asking changes nothing
   auto ask = [ & ]( char const * name, Ptr< GenericIf const > const & index = {},
                     unsigned op = 0 ) {
      return std::string(
         object->attributeOp( { object->attributeId( name ), op }, index )->strRep() );
   };
   auto list = []( GenericIfList elements ) { return GenericIf::List_( std::move( elements ) ); };
   Ptr const mode = wrap( linkModeForced25GbpsFull ), desired = wrap( EthLinkModeSet() );

   EXPECT_EQ( ask( "autonegActive" ), "False" );
   EXPECT_EQ( ask( "linkModeSupported", mode ), "True" );
   EXPECT_EQ( ask( "phyLinkModeSupported", mode ), "False" );
   EXPECT_EQ( ask( "advertisedModesSupported", list( { desired } ) ), "True" );
   EXPECT_EQ( ask( "defaultLinkMode", list( {} ) ), "'linkModeForced25GbpsFull'" );

   struct {
      char const * name;
      Ptr< GenericIf const > index;
      char const * complaint;
   } const mistyped[] = { { "linkModeSupported", nullptr, "kiv_index" },
                          { "phyLinkModeSupported", nullptr, "kiv_index" },
                          { "advertisedModesSupported", nullptr, "Kiv::GenericIf::List_" },
                          { "advertisedModesSupported", desired, "Kiv::GenericIf::List_" },
                          { "advertisedModesSupported", list( {} ), "desired" },
                          { "advertisedModesSupported", list( { nullptr } ), "desired" },
                          { "defaultLinkMode", nullptr, "Kiv::GenericIf::List_" } };
   for( auto const & c : mistyped )
      EXPECT_EQ( refused< TypeException >( [ & ] { ask( c.name, c.index ); } ), c.complaint )
         << c.name;

   EXPECT_EQ( refused< BadIndexAttrException >( [ & ] { ask( "autonegActive", mode ); } ),
              "autonegActive" );
   EXPECT_EQ( refused< OpNotSupportedException >(
                 [ & ] { ask( "linkModeSupported", nullptr, Op::count ); } ),
              "linkModeSupported" );
   for( char const * name : { "advertisedModesSupported", "defaultLinkMode" } )
      EXPECT_EQ( refused< UnknownArgException >( [ & ] {
                    ask( name, list( { desired, desired } ) );
                 } ),
                 name );
}

} // namespace
