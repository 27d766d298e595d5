// What PHY and transceiver agree on, and when that is found out.
#include "../kiv/Reflect.h"
#include "../kiv/TraceLines.h"

#include <AnegCapsResolver.h>

#include <gmock/gmock.h>

using namespace Interface;
using namespace Kiv;
using testing::ElementsAre, testing::IsEmpty;

namespace {

using Modes = EthLinkModeSetFields;
// The pairs overlap on purpose: 10G with 25G and 25G with 40G share 25G alone, while 10G with 25G
// shares nothing with 40G.
constexpr Modes none, full10G{ .mode10GbpsFull = true }, full25G{ .mode25GbpsFull = true },
   full40G{ .mode40GbpsFull = true },
   full10GAnd25G{ .mode10GbpsFull = true, .mode25GbpsFull = true },
   full25GAnd40G{ .mode25GbpsFull = true, .mode40GbpsFull = true };

AutonegCapabilities caps( AutonegMode mode, Modes linkModes = {}, bool rxPause = false,
                          bool txPause = false ) {
   return AutonegCapabilitiesFields{ mode, linkModes, rxPause, txPause };
}
AutonegCapabilities const nothing;

Ptr< EthPhyIntfStatus > newPort() { return new EthPhyIntfStatus( "Ethernet3", nullptr, 1, {}, 0 ); }

// Counts how often the port tells of new capabilities. Subscribing does not itself count, so the
// number starts from the moment it is attached.
struct Counting : EthPhyIntfStatus::NotifieeConst {
   explicit Counting( Ptr< EthPhyIntfStatus > const & port ) { notifierIs( port ); }
   void onPhyAutonegCapabilities() override { ++changes; }
   int changes = 0;
};

// Sets up all votes before the resolver exists, so the answer and the two trace lines come from
// its construction alone.
TEST( AnegCapsResolver, findsWhatBothCanDo ) {
   // The three ways a resolution can end, as they appear in the trace. The first is completed with
   // the transceiver's clause, the second with the resolved value.
   std::string const disagree = " PHY and Xcvr do not have common mode: ",
                     agree = " newAnegCaps is ", alone = " PHY has no votes on intf 'Ethernet3'";
   auto const clause73 = caps( anegModeClause73, full10GAnd25G, true, true );
   // The transceiver's clause selects the PHY's vote, and the two are cut down to what they share.
   // In the first row 10G and 25G meet 25G and 40G with only receive pause in common, which leaves
   // 25G with rxPause. A missing or empty vote for that clause gives nothing, but a PHY without
   // votes leaves the transceiver's offer as it is.
   struct {
      AutonegCapabilities xcvr;
      std::map< AutonegMode, AutonegCapabilities > phy;
      AutonegCapabilities expected;
      std::string trace;
   } const cases[] = {
      { clause73,
        { { anegModeClause73, caps( anegModeClause73, full25GAnd40G, true ) } },
        caps( anegModeClause73, full25G, true ),
        agree },
      // no common link mode: no clause, but the pauses stay
      { clause73,
        { { anegModeClause73, caps( anegModeClause73, full40G, true, true ) } },
        caps( anegModeUnknown, none, true, true ),
        agree },
      // the clause is the transceiver's, whatever the PHY's vote says
      { caps( anegModeClause73, full25G ),
        { { anegModeClause73, caps( anegModeClause28, full25GAnd40G, true, true ) },
          { anegModeClause28, clause73 } },
        caps( anegModeClause73, full25G ),
        agree },
      { clause73, { { anegModeClause37, clause73 } }, nothing, disagree + "anegModeClause73" },
      { clause73, { { anegModeClause73, nothing } }, nothing, disagree + "anegModeClause73" },
      { clause73, {}, clause73, alone },
      { nothing, {}, nothing, alone },
   };
   // Has to be listening before the resolver is made, since construction is what produces the
   // lines.
   TraceLines lines( "EthIntfCapabilities" );
   for( auto const & c : cases ) {
      Ptr both = new EthIntfCapabilities( "Ethernet3" );
      both->xcvrAnegCapsIs( c.xcvr );
      for( auto const & [ mode, vote ] : c.phy ) both->phyAnegCapsIs( mode, vote );
      Ptr port = newPort();
      // A value that no row expects. Without it, the rows that expect nothing would pass even if
      // the resolver never wrote to the port.
      port->phyAutonegCapabilitiesIs( caps( anegModeSgmii ) );
      Ptr resolver = anegCapsResolverFactory( both, port );
      EXPECT_EQ( port->phyAutonegCapabilities(), c.expected );

      std::string outcome = "5 handleAnegCaps: handleAnegCaps" + c.trace;
      // Only this outcome prints its value, so only here is the value's text appended.
      if( c.trace == agree ) outcome += valueToStrep( c.expected );
      EXPECT_THAT(
         lines.take(),
         ElementsAre( "1 handleAnegCaps: handleAnegCaps for intf 'Ethernet3'", outcome ) );
   }
}

// A resolver that watches both and writes to port, with other as a second source to switch to. No
// PHY votes are set here, so what the transceiver offers becomes the answer unchanged.
struct Resolving : testing::Test {
   // Gives other an answer that differs from that of both, so a switch between them shows on the
   // port.
   Resolving() { other->xcvrAnegCapsIs( caps( anegModeClause37 ) ); }

   // Whether a change of the capabilities reaches the port.
   bool follows( Ptr< EthIntfCapabilities > const & changed ) {
      // Flipping rxPause makes the new value differ from the present one on each call, so the
      // write is a real change. The call therefore alters the entity even when nobody follows it.
      AutonegCapabilities next = caps( anegModeClause28, none, !changed->xcvrAnegCaps().rxPause );
      AutonegCapabilities before = port->phyAutonegCapabilities();
      changed->xcvrAnegCapsIs( next );
      bool followed = port->phyAutonegCapabilities() == next;
      // The port may take the new value or keep its old one; a third value is an error and not
      // just a "no".
      EXPECT_TRUE( followed || port->phyAutonegCapabilities() == before );
      return followed;
   }
   // One resolution writes two trace lines. Taking them empties the store, so this counts since
   // the last call, and tests also call it just to discard what came before.
   int resolutions() { return lines.take().size() / 2; }

   // The order of these members matters: the trace must be listening before the resolver is made,
   // and the resolver needs both and port.
   TraceLines lines{ "EthIntfCapabilities" };
   Ptr< EthIntfCapabilities > both = new EthIntfCapabilities( "Ethernet3" ),
                              other = new EthIntfCapabilities( "Ethernet4" );
   Ptr< EthPhyIntfStatus > port = newPort();
   Ptr< AnegCapsResolver > resolver = anegCapsResolverFactory( both, port );
};

TEST_F( Resolving, followsEveryChange ) {
   // Construction has resolved once already.
   EXPECT_EQ( resolutions(), 1 );
   EXPECT_TRUE( follows( both ) );
   EXPECT_EQ( resolutions(), 1 );

   // Attached after the earlier changes, so it counts only those below.
   Ptr counting = new Counting( port );
   both->xcvrAnegCapsIs( caps( anegModeClause73, full10G ) );
   both->phyAnegCapsIs( anegModeClause73, caps( anegModeClause73, full10GAnd25G ) );
   both->phyAnegCapsIs( anegModeClause28, caps( anegModeClause28, full10G ) );
   // Removes two votes and is told once for each. With the three writes before it, that makes five
   // resolutions.
   both->phyAnegCapsDelAll();
   EXPECT_EQ( resolutions(), 5 );
   // The transceiver offers only 10G under clause 73, and the PHY's vote for that clause includes
   // it, so the answer is the same with the votes as without.
   EXPECT_EQ( port->phyAutonegCapabilities(), caps( anegModeClause73, full10G ) );
   EXPECT_EQ( counting->changes, 1 ); // all found the same
}

TEST_F( Resolving, watchesAnotherEntityOrNone ) {
   resolutions();
   // Setting the entity that is already watched is no change and resolves nothing.
   resolver->eicapIs( both );
   EXPECT_EQ( resolutions(), 0 );

   resolver->eicapIs( other );
   EXPECT_EQ( resolutions(), 1 );
   EXPECT_EQ( port->phyAutonegCapabilities(), other->xcvrAnegCaps() );
   EXPECT_EQ( resolver->intfId(), "Ethernet4" );
   // The old entity must have been let go, or its changes would still overwrite the port.
   EXPECT_FALSE( follows( both ) );
   EXPECT_TRUE( follows( other ) );
   resolutions();

   // Hands back the entity that was watched; with none left the second call returns null.
   EXPECT_EQ( resolver->eicapDel(), other );
   EXPECT_EQ( resolver->eicapDel(), nullptr );
   EXPECT_EQ( resolver->eicap(), nullptr );
   EXPECT_FALSE( follows( other ) ); // the last answer stays
   // Neither dropping the entity nor changing it afterwards runs a resolution.
   EXPECT_EQ( resolutions(), 0 );
   // The interface name comes from the watched capabilities and not from the port, so without them
   // it is empty.
   EXPECT_EQ( resolver->intfId(), Ostel::IntfId() );

   resolver->eicapIs( both );
   EXPECT_TRUE( follows( both ) );
}

// Switching notifications off silences changes of the watched entity, but not a direct request to
// watch another.
TEST_F( Resolving, restsWhileQuiet ) {
   resolver->hasNotificationActiveIs( false );
   EXPECT_FALSE( follows( both ) );
   resolver->eicapIs( other ); // asked for, so it resolves once
   EXPECT_EQ( port->phyAutonegCapabilities(), other->xcvrAnegCaps() );
   EXPECT_FALSE( follows( other ) );
   resolutions();
   resolver->hasNotificationActiveIs( true );
   // Switching them on again does not catch up on the change made to other in between; the next
   // change is what brings the port up to date.
   EXPECT_EQ( resolutions(), 0 );
   EXPECT_TRUE( follows( other ) );
}

// Stricter than being quiet: here even setting a new entity does not resolve.
TEST_F( Resolving, restsWhileMarkedForDeletion ) {
   resolver->kivDoZombieReactors( true );
   EXPECT_FALSE( follows( both ) );
   resolutions();
   // The order leaves both as the watched entity, which the last line of the test depends on.
   for( auto const & entity : { other, both } ) {
      // Passes through null so that the next call is a real change, since setting the same entity
      // would do nothing in any state.
      resolver->eicapIs( nullptr );
      resolver->eicapIs( entity );
      EXPECT_FALSE( follows( entity ) );
   }
   EXPECT_EQ( resolutions(), 0 );
   resolver->kivDoZombieReactors( false );
   EXPECT_TRUE( follows( both ) );
}

// The resolver must leave no subscription behind, neither on the entity it watches last nor on the
// one it watched before.
TEST_F( Resolving, endsWithTheResolver ) {
   resolver->eicapIs( other );
   // Drops the only reference, which destroys the resolver.
   resolver = nullptr;
   EXPECT_FALSE( follows( both ) );
   EXPECT_FALSE( follows( other ) );

   // also when the answer itself ends it
   struct Ending : EthPhyIntfStatus::NotifieeConst {
      // Holds the fixture by reference so that the callback can take it apart.
      explicit Ending( Resolving & test ) : test( test ) { notifierIs( test.port ); }
      void onPhyAutonegCapabilities() override {
         // Releases the port and the resolver from inside the notification that the resolver set
         // off. The write that follows must then find no resolver to answer it.
         test.port = nullptr;
         test.resolver = nullptr;
         test.both->xcvrAnegCapsIs( nothing ); // while the first change is still being told
      }
      Resolving & test;
   };
   // Made before the listener below is attached, so the answer given on construction does not
   // trigger it.
   resolver = anegCapsResolverFactory( both, port );
   Ptr ending = new Ending( *this );
   // The listener must not keep the port alive. That its notifier is null afterwards shows that
   // the port is gone.
   ending->isWeakReferenceIs( true );
   resolutions();
   both->xcvrAnegCapsIs( caps( anegModeSgmii ) );
   EXPECT_EQ( ending->notifier(), nullptr );
   // Counts the change made here. The one written within the callback has not caused a second
   // resolution.
   EXPECT_EQ( resolutions(), 1 );
}

// A resolver may lack either end. The one without a port has nowhere to write, and the one without
// capabilities traces an empty interface name.
TEST_F( Resolving, needsBothEnds ) {
   resolutions();
   Ptr noPort = anegCapsResolverFactory( both, nullptr ),
       noCaps = anegCapsResolverFactory( nullptr, port );
   // Heard by noPort and by the fixture's own resolver, so several resolutions are traced and the
   // check below looks only for the line it needs.
   both->phyAnegCapsIs( anegModeClause28, nothing );
   EXPECT_THAT( lines.take(), testing::Contains( "1 handleAnegCaps: handleAnegCaps for intf ''" ) );
   EXPECT_EQ( noPort->epis(), nullptr );
}

// The same type seen through reflection: construction, attributes, and the one operation that can
// be called.
TEST_F( Resolving, answersReflectiveCallers ) {
   KivType * const type = KivType::typeNode( "Interface::AnegCapsResolver" );
   ASSERT_EQ( type, resolver->fwkType() );
   // This local hides the helper of the same name, which is why the helper is called as ::caps
   // further down.
   Ptr const caps = wrap( both ), status = wrap( port );

   // Puts the port on a known value while a resolver is still there. The resolver is then dropped
   // and the capabilities changed, so the port can only catch up through the object constructed
   // next.
   both->xcvrAnegCapsIs( nothing );
   resolver = nullptr;
   both->xcvrAnegCapsIs( ::caps( anegModeSgmii ) );
   Ptr object = construct( type, { caps, status } );
   EXPECT_EQ( port->phyAutonegCapabilities(), both->xcvrAnegCaps() );
   // Both arguments are required. The exception names the first missing one, the expected type for
   // a wrong one, and the constructed type if there are too many.
   EXPECT_EQ( refused< TypeException >( [ & ] { construct( type ); } ), "eicap" );
   EXPECT_EQ( refused< TypeException >( [ & ] { construct( type, { caps } ); } ), "epis" );
   EXPECT_EQ( refused< TypeException >( [ & ] {
                 construct( type, { status, status } );
              } ),
              "EthPhyIntfStatus" );
   EXPECT_EQ( refused< UnknownArgException >( [ & ] {
                 construct( type, { caps, status, caps } );
              } ),
              "AnegCapsResolver" );

   EXPECT_EQ( valueOf< Ptr< EthIntfCapabilities > >( *read( *object, "eicap" ) ), both );
   // The capabilities are only read by the resolver and come out const; the port is written by it
   // and does not.
   EXPECT_TRUE( read( *object, "eicap" )->isConst() );
   EXPECT_EQ( valueOf< Ptr< EthPhyIntfStatus > >( *read( *object, "epis" ) ), port );
   EXPECT_FALSE( read( *object, "epis" )->isConst() );
   EXPECT_EQ( read( *object, "intfId" )->strRep(), "'Ethernet3'" );
   // Reflection may read this attribute but not set it, although C++ callers have eicapIs.
   EXPECT_EQ( refused< OpNotSupportedException >( [ & ] { write( *object, "eicap", caps ); } ),
              "eicap" );

   // a const interface may ask for a resolution
   Ptr made = valueOf< Ptr< AnegCapsResolver > >( *object );
   Ptr constant = type->genericIf_( made.get(), true );
   // Moves the port away from the answer, so that the effect of the call below can be seen.
   port->phyAutonegCapabilitiesIs( nothing );
   AttributeId const handle = constant->attributeId( "handleAnegCaps" );
   // The operation returns nothing and takes no arguments; giving it one is refused under its own
   // name.
   EXPECT_EQ( constant->attributeOp( { handle, 0 }, GenericIf::List_( {} ) ), nullptr );
   EXPECT_EQ( port->phyAutonegCapabilities(), both->xcvrAnegCaps() );
   EXPECT_EQ( refused< UnknownArgException >( [ & ] {
                 constant->attributeOp( { handle, 0 }, GenericIf::List_( { caps } ) );
              } ),
              "handleAnegCaps" );
   // A clone of a const interface stays const, so this write fails for that reason and not with
   // the exception seen above for a mutable one.
   EXPECT_THROW( write( *constant->clone(), "eicap", caps ), ConstException );

   made->eicapDel();
   EXPECT_EQ( read( *object, "eicap" ), nullptr );
   EXPECT_EQ( read( *object, "intfId" )->strRep(), "''" );
   // Wraps a port under the resolver's type. Making the interface succeeds, and the mismatch is
   // found when an attribute is read.
   Ptr noResolver = type->genericIf_( port.get(), false );
   EXPECT_EQ( refused< TypeException >( [ & ] { read( *noResolver, "intfId" ); } ),
              "AnegCapsResolver" );
   EXPECT_EQ( type->genericIf( "'Ethernet3'", false )->strRep(), "None" ); // no text names one
   // The quoted name takes 11 characters, nine letters and digits plus two quotes, so counting
   // from 0 column 11 is the blank behind it.
   EXPECT_EQ( errorOf( [ & ] { type->genericIf( "'Ethernet3' x", false ); } ),
              "junk at column 11 deserializing 'Ethernet3' x" );
}

} // namespace
