// What a port's transceiver and PHY can negotiate.
#include "../kiv/Reflect.h"

#include <EthIntfCapabilities.h>

#include <gmock/gmock.h>

using namespace Interface;
using namespace Kiv;
using testing::ElementsAre, testing::IsEmpty;

namespace {

// Notes what it hears in order: "xcvr" for the transceiver's single vote, and the clause's name
// for a vote of the PHY.
struct Watcher : EthIntfCapabilities::NotifieeConst {
   explicit Watcher( Ptr< EthIntfCapabilities > const & caps ) { notifierIs( caps ); }
   void onXcvrAnegCaps() override { heard.push_back( "xcvr" ); }
   void onPhyAnegCaps( AutonegMode mode ) override {
      heard.push_back( std::string( stringValue( mode ) ) );
   }
   // Empties the list as it returns it, so each check sees only what came since the last one.
   std::vector< std::string > take() { return std::exchange( heard, {} ); }
   std::vector< std::string > heard;
};

// Differs from a default value in both mode and rxPause, so a vote that was stored cannot be
// confused with a missing one.
AutonegCapabilities const some =
   AutonegCapabilitiesFields{ .mode = anegModeClause28, .linkModes = {}, .rxPause = true };

// The transceiver's vote is a single value, while those of the PHY are kept by clause. Asking for
// a clause without a vote gives a default value and not an error.
TEST( Capabilities, haveOneVoteOfTheTransceiverAndOnePerClauseOfThePhy ) {
   Ptr caps = new EthIntfCapabilities( "Ethernet3" );
   Ptr watcher = new Watcher( caps );
   EXPECT_EQ( caps->name(), "" );
   EXPECT_EQ( caps->xcvrAnegCaps(), AutonegCapabilities() );

   // The second round writes equal values and must stay silent, so each name is heard once.
   for( int again = 0; again < 2; ++again ) {
      caps->xcvrAnegCapsIs( some );
      caps->phyAnegCapsIs( anegModeClause73, some );
   }
   EXPECT_THAT( watcher->take(), ElementsAre( "xcvr", "anegModeClause73" ) );
   EXPECT_EQ( caps->phyAnegCaps( anegModeClause73 ), some );
   EXPECT_EQ( caps->phyAnegCaps( anegModeClause28 ), AutonegCapabilities() );

   // Adding a member with new tells nobody, unlike phyAnegCapsIs, but its later removal is told.
   caps->newPhyAnegCaps( anegModeSgmii, some );
   EXPECT_THAT( watcher->take(), IsEmpty() );
   EXPECT_EQ( caps->phyAnegCapsDel( anegModeClause73 ), some );
   // Nothing is left to remove, so this returns a default value and is not told.
   EXPECT_EQ( caps->phyAnegCapsDel( anegModeClause73 ), AutonegCapabilities() );
   caps->phyAnegCapsDelAll();
   // The first comes from the single removal, the second from removing all.
   EXPECT_THAT( watcher->take(), ElementsAre( "anegModeClause73", "anegModeSgmii" ) );
}

TEST( Capabilities, answerReflectiveCallers ) {
   Ptr caps = new EthIntfCapabilities( "Ethernet3" );
   Ptr object = wrap( caps );
   AttributeId const phy = object->attributeId( "phyAnegCaps" );
   // Runs one operation on the collection and gives its answer as text, with "nothing" for an
   // operation that returns null. Index and value may be left out to see what is refused.
   auto ask = [ & ]( unsigned op, Ptr< GenericIf const > const & index = {},
                     Ptr< GenericIf > const & value = {} ) {
      Ptr answer = object->attributeOp( { phy, op }, index, value );
      return std::string( answer ? answer->strRep() : "nothing" );
   };
   Ptr const mode = wrap( anegModeClause28 );
   std::string const asNew( valueToStrep( AutonegCapabilities() ) );

   EXPECT_EQ( ask( Op::read, mode ), asNew ); // and makes no member
   EXPECT_EQ( ask( Op::contains, mode ), "False" );
   // A write by key answers with nothing, while a delete answers with the value it removed, or
   // with a default if there was none.
   EXPECT_EQ( ask( Op::write, mode, wrap( some ) ), "nothing" );
   EXPECT_EQ( ask( Op::contains, mode ), "True" );
   EXPECT_EQ( ask( Op::count ), "1" );
   EXPECT_EQ( ask( Op::del, mode ), valueToStrep( some ) );
   EXPECT_EQ( ask( Op::del, mode ), asNew );
   // A value is passed each time, so the index is the only thing that can be missing.
   for( unsigned op : { Op::read, Op::contains, Op::write, Op::del } )
      EXPECT_EQ( refused< TypeException >( [ & ] { ask( op, nullptr, wrap( some ) ); } ),
                 "kiv_index" );
   // With the index given and the value left out, the exception names the collection instead.
   EXPECT_EQ( refused< TypeException >( [ & ] { ask( Op::write, mode ); } ), "phyAnegCaps" );
}

// The directory owns the capabilities by interface name and is the parent of each one it makes.
TEST( Capabilities, belongToTheirDirectory ) {
   Ptr dir = ethIntfCapabilitiesDirFactory( "capabilities" );
   Ptr< EthIntfCapabilities > caps = dir->ethIntfCapabilitiesIs( "Ethernet3" );
   EXPECT_EQ( caps->parent(), dir );
   EXPECT_EQ( caps->parentAttrId(), 258 );

   Ptr object = wrap( dir );
   AttributeId const members = object->attributeId( "ethIntfCapabilities" );
   // Inserts through reflection: the key goes in as a constructor argument in the list and not as
   // the index. For a name that is present this returns the existing member, and otherwise it
   // makes one.
   auto insert = [ & ]( GenericIfList key ) {
      return valueOf< Ptr< EthIntfCapabilities > >(
         *object->attributeOp( { members, Op::write }, {}, GenericIf::List_( std::move( key ) ) ) );
   };
   EXPECT_EQ( insert( { wrap( Ostel::IntfId( "Ethernet3" ) ) } ), caps );
   Ptr inserted = insert( { wrap( Ostel::IntfId( "Ethernet4" ) ) } );
   EXPECT_EQ( dir->ethIntfCapabilities( "Ethernet4" ), inserted );
   // The refusal names the missing constructor argument.
   EXPECT_EQ( refused< TypeException >( [ & ] { insert( {} ); } ), "intfId" );
   EXPECT_EQ( dir->ethIntfCapabilitiesDel( "Ethernet3" ), caps );
   EXPECT_EQ( dir->ethIntfCapabilities( "Ethernet3" ), nullptr );
}

} // namespace
