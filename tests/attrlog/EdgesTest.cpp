// Crossings at the edges of the contract: states that have to be complete, and copies that have to
// stay equal. Where the moment decides, the bytes are cut anywhere.
#include "Link.h"

#include "../kiv/TraceLines.h"

#include <gmock/gmock.h>
#include <kiv/Module.h>

using namespace Interface;
using namespace Kiv;
using NboAttrLog::Adapter, NboAttrLog::Comparison, NboAttrLog::Demuxer, NboAttrLog::Link,
   NboAttrLog::TwoProcesses;
using testing::ElementsAre, testing::HasSubstr;

// Types with what those of the model do not have.
namespace Depot {

void registerTypes();

// Made from what can be set later, too.
class Crate : public EntityType< Crate, Entity > {
public:
   class NotifieeConst : public ObserverOf< Crate, Entity > {
   public:
      virtual void onBelow() {}
      virtual void onWeight() {}
      virtual void onLabel() {}
   };
   using Notifiee = NotifieeConst;

   Crate( Name name, Ptr< Crate > const & below, U32 weight )
      : EntityType( name ), below_( below ), weight_( weight ) {}

   Ptr< Crate > below() const {
      ++timesRead;
      if( whenRead ) whenRead();
      return below_;
   }
   U32 weight() const {
      if( whenWeighed ) whenWeighed();
      return weight_;
   }
   String8 label() const { return label_; }
   void belowIs( Ptr< Crate > const & );
   void weightIs( U32 );
   void labelIs( String8 );

   static TypeInfo const typeInfo;
   inline static U32 timesRead = 0; // what is below any crate
   bool isSealed = false; // its label stays
   U32 least = 1; // that its weight can be set to
   std::function< void() > whenWeighed, whenRead; // whenRead: what is below

private:
   Ptr< Crate > below_;
   U32 weight_;
   String8 label_;
};

// In no module's list.
struct Stray : EntityType< Stray, Crate > {
   explicit Stray( Name name ) : EntityType( name, nullptr, 1 ) {}
   static TypeInfo const typeInfo;
};

// Its constructor reads the crate.
class Seal : public EntityType< Seal, Entity > {
public:
   Seal( Name name, Ptr< Crate > const & crate )
      : EntityType( name ), crate_( crate ), weight_( crate ? crate->weight() : 0 ) {
      withoutCrate += !crate;
   }

   Ptr< Crate > crate() const { return crate_; }
   U32 weight() const { return weight_; }

   static TypeInfo const typeInfo;
   inline static int withoutCrate = 0; // how many have been made so

private:
   Ptr< Crate > const crate_;
   U32 const weight_;
};

class Yard : public EntityType< Yard, Entity > {
public:
   class NotifieeConst : public ObserverOf< Yard, Entity > {
   public:
      virtual void onCrate( Name ) {}
      virtual void onGate() {}
      virtual void onPlace( String8 ) {}
      virtual void onSeal( Name ) {}
   };
   using Notifiee = NotifieeConst;
   using Crates = Owned< Crate, &Entity::name, Ptr< Crate > const &, U32 >;
   using Places = ValueMap< String8, Ptr< Crate > >;
   using Seals = Owned< Seal, &Entity::name, Ptr< Crate > const & >;

   explicit Yard( Name );

   Crates const & crate() const { return crate_; }
   Ptr< Crate > crate( Name name ) const { return crate_[ name ]; }
   Ptr< Crate > crateIs( Name name, U32 weight = 1 ) { return crate_.is( name, nullptr, weight ); }
   Ptr< Crate > crateDel( Name name ) { return crate_.del( name ); }
   Ptr< Crate > gate() const { return gate_.get(); }
   Ptr< Crate > gateIs( Name name ) { return gate_.is( name, nullptr, 1 ); }
   Ptr< Crate > place( String8 key ) const { return place_[ key ]; }
   void placeIs( String8 key, Ptr< Crate > crate ) { place_.is( key, crate ); }
   Ptr< Crate > placeDel( String8 key ) { return place_.del( key ); }
   Seals const & seal() const { return seal_; }
   Ptr< Seal > seal( Name name ) const { return seal_[ name ]; }
   Ptr< Seal > sealIs( Name name, Ptr< Crate > crate ) { return seal_.is( name, crate ); }

   static TypeInfo const typeInfo;

private:
   Crates crate_;
   Child< Crate > gate_;
   Places place_;
   Seals seal_;
};

constexpr Rows crateRows{
   stored< &Crate::below, &Crate::belowIs, &Crate::NotifieeConst::onBelow >( 258 ),
   stored< &Crate::weight, &Crate::weightIs, &Crate::NotifieeConst::onWeight >( 259 ),
   stored< &Crate::label, &Crate::labelIs, &Crate::NotifieeConst::onLabel >( 260 ) };
constinit TypeInfo const Crate::typeInfo = entityInfo< Crate, Name, Ptr< Crate >, U32 >(
   crateRows, registerTypes, { "name", "below", "weight" } );

constinit TypeInfo const Stray::typeInfo = entityInfo< Stray, Name >( noRows, nullptr, { "name" } );

constexpr Rows sealRows{ fixed< &Seal::crate >( 258 ) };
constinit TypeInfo const Seal::typeInfo =
   entityInfo< Seal, Name, Ptr< Crate > >( sealRows, registerTypes, { "name", "crate" } );

constexpr Rows yardRows{
   entities< Yard, Yard::Crates, &Yard::NotifieeConst::onCrate >( 258 ),
   ownedChild< &Yard::gate, &Yard::NotifieeConst::onGate >( 259 ),
   values< &Yard::placeIs, &Yard::placeDel, &Yard::NotifieeConst::onPlace >( 260 ),
   entities< Yard, Yard::Seals, &Yard::NotifieeConst::onSeal >( 261 ) };
constinit TypeInfo const Yard::typeInfo =
   entityInfo< Yard, Name >( yardRows, registerTypes, { "name" } );

void Crate::belowIs( Ptr< Crate > const & v ) { set( crateRows, below_, v ); }
void Crate::weightIs( U32 v ) {
   if( v < least ) throw RangeException( "a crate has a weight" );
   set( crateRows, weight_, v );
}
void Crate::labelIs( String8 v ) {
   if( isSealed ) throw RangeException( "a sealed crate keeps its label" );
   set( crateRows, label_, v );
}
Yard::Yard( Name name )
   : EntityType( name ), crate_( *this, yardRows[ "crate" ] ), gate_( *this, yardRows[ "gate" ] ),
     place_( *this, yardRows[ "place" ] ), seal_( *this, yardRows[ "seal" ] ) {}

constinit Module module{ typeList< Crate, Seal, Yard > };
void registerTypes() { module.registerTypes(); }

} // namespace Depot

namespace {

using Depot::Crate, Depot::Seal, Depot::Yard;

// Calls the function at each change.
struct Reaction : PtrInterface::NotifieeConst {
   Reaction( Ptr< Entity > const & entity, std::function< void() > act ) : act( act ) {
      isWeakReferenceIs( true );
      notifierIs( entity );
   }
   void changed( Entity &, Attribute const &, void const * ) override { act(); }
   std::function< void() > act;
};

class AttrLogEdges : public TwoProcesses {
protected:
   AttrLogEdges() {
      // not when the program starts: tests of all types of the model would take these for some
      static ModuleStartup const startup( Depot::module );
   }
   // What one end refuses is an error there, and all goes on.
   void drainWithErrors() {
      for( int errors = 0; errors < 1000; ++errors ) try {
            return link->drain();
         } catch( std::exception const & ) {
         }
      ADD_FAILURE() << "there is always another error";
   }
   void flagsAre( Ptr< Entity > const & entity, Link::Side side, U32 flags ) {
      entity->kivNboAttrLogSa( ( *link )[ side ].out() )->notificationFlagsIs( flags );
   }
};

// --- complete states

TEST_F( AttrLogEdges, aStateIsCompletedHoweverFastItChanges ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   for( int i = 1; i < 9; ++i ) ports->intfConfigIs( "Ethernet" + std::to_string( i ) );
   bool isComplete = false;
   b().onComplete = [ & ]( auto const & ) { isComplete = true; };
   a().out()->limitIs( 1 );
   a().mount( ports );
   for( U32 round = 1; round < 1000 && !isComplete; ++round ) {
      for( Ptr port : ports->intfConfig() ) port->l2MtuIs( round );
      link->pass( Link::a, 100 ); // less than that takes
   }
   EXPECT_TRUE( isComplete );
}

TEST_F( AttrLogEdges, aCompleteStateHasWhatItRefersTo ) {
   Ptr hidden = new EthPhyIntfConfigDir( "hidden" ); // never offered
   Ptr port = hidden->intfConfigIs( "Ethernet1" );
   port->l2MtuIs( 9000 );
   port->defaultConfigIs( hidden->intfConfigIs( "Ethernet2" ) );
   Ptr status = new EthIntfStatus( "Ethernet1", nullptr, 1 );
   status->intfConfigIs( port );
   int completed = 0;
   b().onComplete = [ & ]( auto const & entity ) {
      ++completed;
      Ptr config =
         ptrCast< EthPhyIntfConfig const >( ptrCast< EthIntfStatus >( entity )->intfConfig() );
      ASSERT_TRUE( config );
      EXPECT_EQ( config->l2Mtu(), 9000 );
      EXPECT_TRUE( config->defaultConfig() );
   };
   a().mount( status );
   link->drain();
   EXPECT_EQ( completed, 1 );
}

// With little room, a port's pass stands in the middle when what it refers to appears.
TEST_F( AttrLogEdges, aCompleteStateHasItsMembersReferences ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   for( int i = 1; i < 9; ++i ) {
      Ptr port = ports->intfConfigIs( "Ethernet" + std::to_string( i ) );
      port->defaultConfigIs( ports->intfConfigIs( "Ethernet" + std::to_string( i % 8 + 1 ) ) );
      port->l2MtuIs( 9000 );
      port->descriptionIs( "x" );
   }
   int missing = -1;
   b().onComplete = [ & ]( auto const & entity ) {
      missing = 0;
      for( Ptr port : ptrCast< EthPhyIntfConfigDir >( entity )->intfConfig() )
         missing += !port->defaultConfig();
   };
   a().out()->limitIs( 1 );
   a().mount( ports );
   link->drain();
   EXPECT_EQ( missing, 0 );
   ports->intfConfig( "Ethernet1" )->defaultConfigIs( nullptr ); // or they outlive the test
   link->drain();
}

// With little room, the crate is announced, but its label is not sent yet.
TEST_F( AttrLogEdges, aCompleteStateHasThatOfWhatHasJustBeenAnnounced ) {
   Ptr yard = new Yard( "yard" ), other = new Yard( "other" );
   offer( yard );
   String8 label;
   b().onComplete = [ & ]( auto const & entity ) {
      label = ptrCast< Yard >( entity )->place( "1" )->label();
   };
   a().out()->limitIs( 1 );
   yard->crateIs( "a" ); // takes all the room
   yard->crateIs( "b" )->labelIs( "new" );
   other->placeIs( "1", yard->crate( "b" ) );
   a().mount( other );
   link->drain();
   EXPECT_EQ( label, "new" );
}

// --- members that take the place of others

TEST_F( AttrLogEdges, whatMayOnlyBeReadComesBackWhenItIsMadeAnew ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr port = ports->intfConfigIs( "Ethernet1" );
   port->l2MtuIs( 9214 );
   Ptr copies = offer( ports );
   flagsAre( ports, Link::a, Adapter::defaultFlags | Adapter::readOnlyProxy );
   copies->intfConfigDel( "Ethernet1" );
   copies->intfConfigIs( "Ethernet1" );
   drainWithErrors();
   expectEqual( { { ports, copies } } );
   port->l2MtuIs( 1500 );
   expectEqual( { { ports, copies } } );
   EXPECT_EQ( ports->intfConfig( "Ethernet1" ), port );
}

struct Present : PeerIntfStatusDir::NotifieeConst {
   explicit Present( Ptr< PeerIntfStatusDir > const & dir ) { notifierIs( dir ); }
   void onIntfStatus( Ostel::IntfId id ) override {
      Ptr status = notifier()->intfStatus( id );
      genIds.push_back( status ? status->genId() : 0 );
   }
   std::vector< U32 > genIds; // 0 for none
};

TEST_F( AttrLogEdges, aMemberThatIsAnotherOneNowIsRemovedFirst ) {
   Ptr dir = new PeerIntfStatusDir( "states" );
   dir->intfStatusIs( "Ethernet1", nullptr, 1 );
   Ptr copies = offer( dir );
   Ptr observer = new Present( copies );
   auto replace = [ & ]( U32 genId ) {
      dir->intfStatusDel( "Ethernet1" );
      dir->intfStatusIs( "Ethernet1", nullptr, genId );
   };
   replace( 2 );
   link->drain();
   connect();
   replace( 3 );
   b().takeUp( copies );
   a().mount( dir );
   expectEqual( { { dir, copies } } );
   EXPECT_THAT( observer->genIds, ElementsAre( 0, 2, 0, 3 ) );
}

TEST_F( AttrLogEdges, aSingleChildThatIsAsBeforeGetsWhatIsSet ) {
   for( bool held : { false, true } ) {
      SCOPED_TRACE( held );
      connect();
      Ptr yard = new Yard( "yard" );
      yard->gateIs( "north" );
      Ptr copy = offer( yard );
      Ptr before = held ? copy->gate() : nullptr;
      flagsAre( copy, Link::b, Adapter::defaultFlags | Adapter::queueAlways );
      copy->gateIs( "south" );
      copy->gateIs( "north" );
      expectEqual( { { yard, copy } } );
      yard->gate()->labelIs( "open" );
      expectEqual( { { yard, copy } } );
   }
}

TEST_F( AttrLogEdges, aRefusedArgumentKeepsNothingElseBack ) {
   Ptr yard = new Yard( "yard" );
   Ptr copy = offer( yard );
   yard->crateIs( "a", 5 );
   copy->crateIs( "a", 0 )->labelIs( "fragile" );
   drainWithErrors();
   expectEqual( { { yard, copy } } );
   EXPECT_EQ( yard->crate( "a" )->weight(), 5 );
   EXPECT_EQ( yard->crate( "a" )->label(), "fragile" );
}

// B refuses even the weight that its copy has.
TEST_F( AttrLogEdges, aRefusedArgumentThatIsAsBeforeReplacesNothing ) {
   Ptr yard = new Yard( "yard" );
   Ptr crate = yard->crateIs( "a", 0 );
   crate->least = 0;
   Ptr copy = offer( yard );
   connect();
   b().takeUp( copy );
   a().mount( yard );
   a().handleWritable();
   crate->weightIs( 7 );
   drainWithErrors();
   expectEqual( { { yard, copy } } );
   EXPECT_EQ( crate->weight(), 7 );
}

// The offering end has lost its state.
TEST_F( AttrLogEdges, whatACopyRefusesInAnAnnouncementGoesBack ) {
   Ptr yard = new Yard( "yard" );
   yard->crateIs( "a", 5 );
   Ptr copy = offer( yard );
   yard = new Yard( "yard" );
   yard->crateIs( "a", 0 );
   connect();
   b().takeUp( copy );
   a().mount( yard );
   drainWithErrors();
   expectEqual( { { yard, copy } } );
   EXPECT_EQ( yard->crate( "a" )->weight(), 5 );
}

// It is removed from its owner, but something refers to it.
TEST_F( AttrLogEdges, aRemovedMemberIsOneWithWhatTheOtherEndHasMade ) {
   for( Link::Side side : { Link::a, Link::b } )
      for( std::size_t cut = 0; cut < 200; cut += 7 ) {
         SCOPED_TRACE( testing::Message() << side << cut );
         connect();
         Ptr yard = new Yard( "yard" ), other = new Yard( "other" );
         Ptr copy = offer( yard ), otherCopy = offer( other );
         bool const isOffered = side == Link::a;
         Ptr here = isOffered ? yard : copy, there = isOffered ? copy : yard;
         ( isOffered ? other : otherCopy )->placeIs( "1", here->crateIs( "a" ) );
         here->crateDel( "a" );
         there->crateIs( "a" )->labelIs( "new" );
         link->pass( side, cut );
         expectEqual( { { yard, copy }, { other, otherCopy } } );
      }
}

// A has no room to send that it has removed a crate when that arrives which B has looked up.
TEST_F( AttrLogEdges, aLookupThatCrossesARemovalIsAnotherCrate ) {
   Ptr yard = new Yard( "yard" );
   Ptr copy = offer( yard );
   a().out()->limitIs( 1 );
   copy->crateIs( "a" );
   yard->placeIs( "1", yard->crateIs( "a" ) );
   yard->crateDel( "a" );
   link->pass( Link::b );
   yard->placeIs( "2", yard->crate( "a" ) );
   yard->crateDel( "a" );
   expectEqual( { { yard, copy } } );
   EXPECT_NE( copy->place( "1" ), copy->place( "2" ) );
}

// The same while A's output is off. The first crate has been announced before.
TEST_F( AttrLogEdges, aLookupThatCrossesARemovalHeldBackIsAnotherCrate ) {
   Ptr yard = new Yard( "yard" ), other = new Yard( "other" );
   Ptr copy = offer( yard ), otherCopy = offer( other );
   other->placeIs( "1", yard->crateIs( "a" ) );
   flagsAre( yard, Link::a, Adapter::defaultFlags & ~Adapter::outputEnabled );
   yard->crateDel( "a" );
   copy->crateIs( "a" );
   link->pass( Link::b );
   other->placeIs( "2", yard->crate( "a" ) );
   yard->crateDel( "a" );
   link->drain();
   flagsAre( yard, Link::a, Adapter::defaultFlags );
   expectEqual( { { yard, copy }, { other, otherCopy } } );
}

// The same when A has changed so much that it sends all crates again instead of each removal.
TEST_F( AttrLogEdges, aLookupThatCrossesAWholeCollectionIsAnotherCrate ) {
   Ptr yard = new Yard( "yard" ), other = new Yard( "other" );
   Ptr copy = offer( yard ), otherCopy = offer( other );
   a().out()->limitIs( 1 );
   other->placeIs( "1", yard->crateIs( "a" ) );
   yard->crateDel( "a" );
   for( int i = 0; i < 3000; ++i ) {
      std::string const name = std::to_string( i );
      yard->crateIs( name );
      yard->crateDel( name );
   }
   copy->crateIs( "a" );
   link->pass( Link::b );
   other->placeIs( "2", yard->crate( "a" ) );
   expectEqual( { { yard, copy }, { other, otherCopy } } );
}

// Both ends have made the crate. B refers to it and removes it, while A sets it.
TEST_F( AttrLogEdges, anArgumentThatIsSetInARemovedMemberArrives ) {
   Ptr yard = new Yard( "yard" );
   Ptr copy = offer( yard );
   Ptr crate = yard->crateIs( "a" );
   copy->placeIs( "1", copy->crateIs( "a" ) );
   link->pass( Link::b );
   copy->crateDel( "a" );
   crate->weightIs( 9 );
   expectEqual( { { yard, copy } } );
   EXPECT_EQ( copy->place( "1" )->weight(), 9 );
}

// --- references

TEST_F( AttrLogEdges, aPlaceIsEmptied ) {
   Ptr yard = new Yard( "yard" );
   yard->placeIs( "1", yard->crateIs( "a" ) );
   Ptr copy = offer( yard );
   ASSERT_TRUE( copy->place( "1" ) );
   yard->placeIs( "1", nullptr );
   EXPECT_NO_THROW( link->drain() );
   EXPECT_FALSE( copy->place( "1" ) );
}

TEST_F( AttrLogEdges, aStateKeepsTheConfigurationThatItIsMadeFrom ) {
   for( bool isMember : { true, false } ) {
      SCOPED_TRACE( isMember );
      connect();
      Ptr ports = new EthPhyIntfConfigDir( "ports" );
      ports->intfConfigIs( "Ethernet1" );
      Ptr copies = offer( ports );
      Ptr states = new PeerIntfStatusDir( "states" );
      offer( states, Link::b );
      Ptr config = copies->intfConfig( "Ethernet1" );
      ports->intfConfigDel( "Ethernet1" ); // the state crosses with this
      Ptr state = isMember ? states->intfStatusIs( "Ethernet1", config, 1 )
                           : ValidPtr( new PeerIntfStatus( "Ethernet1", config, 1 ) );
      if( !isMember ) b().mount( state );
      link->pass( Link::b );
      link->drain();
      Ptr stateA =
         isMember ? copyOf( states, Link::b )->intfStatus( "Ethernet1" ) : copyOf( state, Link::b );
      ASSERT_TRUE( stateA->defaultConfig() );
      EXPECT_EQ( Comparison()( *stateA->defaultConfig(), *config ), "" );
   }
}

// B makes something from a crate that A removes or takes off the stream.
TEST_F( AttrLogEdges, aConstructorGetsWhatItNeeds ) {
   Seal::withoutCrate = 0;
   for( bool isMember : { true, false } )
      for( bool ends : { true, false } ) {
         SCOPED_TRACE( testing::Message() << isMember << ends );
         connect();
         Ptr yard = new Yard( "yard" );
         yard->crateIs( "a", 5 );
         Ptr copy = offer( yard );
         Ptr seals = new Yard( "seals" );
         offer( seals, Link::b );
         Ptr crate = copy->crate( "a" );
         if( ends ) yard->crateDel( "a" );
         else a().unmount( yard );
         Ptr seal = isMember ? seals->sealIs( "1", crate ) : ValidPtr( new Seal( "1", crate ) );
         if( !isMember ) b().mount( seal );
         link->pass( Link::b );
         link->drain();
         Ptr sealA = isMember ? copyOf( seals, Link::b )->seal( "1" ) : copyOf( seal, Link::b );
         EXPECT_EQ( sealA->weight(), 5 );
         b().unmount( isMember ? Ptr< Entity >( seals ) : seal );
         b().unmount( copy );
         link->drain();
         EXPECT_EQ( Seal::withoutCrate, 0 );
      }
}

// B refers to a copy that A has not offered again, then to something else, unsent. Only a sanitizer
// sees whether memory is used that was freed.
TEST_F( AttrLogEdges, whoWaitsForACopyMayEnd ) {
   Ptr target = new EthPhyIntfConfig( "Ethernet1" );
   Ptr copy = offer( target );
   connect();
   b().takeUp( copy );
   Ptr port = new EthPhyIntfConfig( "Ethernet2" );
   Ptr other = new EthPhyIntfConfig( "Ethernet3" );
   port->defaultConfigIs( copy );
   offer( other, Link::b );
   offer( port, Link::b );
   b().unmount( other );
   flagsAre( port, Link::b, Adapter::defaultFlags | 0x20 );
   port->defaultConfigIs( other );
   link->drain();
   port = nullptr;
   link->drain();
   a().mount( target );
   expectEqual( { { target, copy } } );
}

TEST_F( AttrLogEdges, whatItIsMadeFromMayChangeBeforeItIsSent ) {
   Ptr target = new Crate( "target", nullptr, 1 );
   Ptr copy = offer( target );
   connect();
   b().takeUp( copy );
   Ptr yard = new Yard( "yard" );
   Ptr crate = yard->crateIs( "a" );
   crate->belowIs( copy ); // which A has not offered again
   b().mount( crate );
   link->drain();
   crate->belowIs( nullptr );
   Ptr yardA = offer( yard, Link::b );
   expectEqual( { { yardA, yard } } );
}

TEST_F( AttrLogEdges, aCopyMayBeOfferedUntilItsOriginalIs ) {
   Ptr yard = new Yard( "yard" );
   yard->crateIs( "a" )->labelIs( "old" );
   Ptr copy = offer( yard );
   connect();
   b().takeUp( copy );
   b().mount( copy );
   link->drain();
   a().mount( yard );
   yard->crate( "a" )->labelIs( "new" );
   expectEqual( { { yard, copy } } );
}

// A reference has brought the member before its owner is offered again.
TEST_F( AttrLogEdges, aReferredMemberIsOneWithThatInTheCopy ) {
   Ptr yard = new Yard( "yard" ), other = new Yard( "other" );
   Ptr copy = offer( yard );
   connect();
   b().takeUp( copy );
   other->placeIs( "1", yard->crateIs( "a" ) );
   Ptr otherCopy = offer( other );
   copy->crateIs( "a" )->labelIs( "new" );
   a().mount( yard );
   expectEqual( { { yard, copy }, { other, otherCopy } } );
   EXPECT_EQ( yard->crate( "a" )->label(), "new" );
}

// Each end offers a tree, and B's refers to members of A's. Nothing has changed.
TEST_F( AttrLogEdges, aReconnectionWithReferencesBothWaysIsSilent ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr states = new PeerIntfStatusDir( "states" );
   for( int i = 0; i < 100; ++i )
      ports->intfConfigIs( Ostel::IntfId( ( "Ethernet" + std::to_string( i ) ).c_str() ) );
   Ptr portCopies = offer( ports );
   for( Ptr port : portCopies->intfConfig() ) {
      bool const isFirst = !states->intfStatus().size(); // it cannot be made without
      states->intfStatusIs( port->intfId(), isFirst ? port : nullptr, 1 )->intfConfigIs( port );
   }
   Ptr copies = offer( states, Link::b );
   int changes = 0;
   auto count = [ & ] { ++changes; };
   std::vector< Ptr< Reaction > > observers{ new Reaction( copies, count ) };
   for( Ptr state : copies->intfStatus() ) observers.push_back( new Reaction( state, count ) );
   for( int partsBefore = 0; partsBefore < 20; ++partsBefore ) {
      SCOPED_TRACE( partsBefore );
      connect();
      a().takeUp( copies );
      b().takeUp( portCopies );
      b().out()->limitIs( 500 );
      b().mount( states );
      for( int i = 0; i < partsBefore; ++i ) link->pass( Link::b, 1000 );
      a().mount( ports );
      expectEqual( { { ports, portCopies }, { copies, states } } );
      EXPECT_EQ( std::exchange( changes, 0 ), 0 );
   }
}

// B refers to a crate of A's, and has looked it up before A's offer arrives.
TEST_F( AttrLogEdges, aReferenceIsThereWhenBothEndsMountAgain ) {
   for( std::size_t cut = 1; cut < 400; cut += 7 ) {
      SCOPED_TRACE( cut );
      connect();
      Ptr yard = new Yard( "yard" ), other = new Yard( "other" );
      yard->crateIs( "a" );
      Ptr copy = offer( yard );
      offer( other, Link::b );
      other->placeIs( "1", copy->crate( "a" ) );
      link->drain();
      a().unmount( yard );
      link->pass( Link::a );
      a().mount( yard );
      link->pass( Link::a, cut );
      copyOf( yard )->crateIs( "a" );
      b().unmount( other );
      b().mount( other );
      link->drain();
      expectEqual( { { yard, copyOf( yard ) }, { copyOf( other, Link::b ), other } } );
   }
}

TEST_F( AttrLogEdges, aRemovedMemberIsNoLongerHeldBackWithItsOwner ) {
   Ptr yard = new Yard( "yard" ), other = new Yard( "other" );
   Ptr crate = yard->crateIs( "a" );
   other->placeIs( "1", crate );
   Ptr copy = offer( yard ), otherCopy = offer( other );
   flagsAre( yard, Link::a, Adapter::defaultFlags & ~Adapter::outputEnabled );
   yard->crateDel( "a" );
   flagsAre( yard, Link::a, Adapter::defaultFlags );
   crate->labelIs( "new" );
   expectEqual( { { yard, copy }, { other, otherCopy } } );
}

// Nothing can be sent meanwhile.
TEST_F( AttrLogEdges, whatIsReferredToForAMomentIsNotKept ) {
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   offer( port );
   std::vector< Ptr< Adapter > > adapters;
   for( int i = 0; i < 3000; ++i ) {
      Ptr referred = new EthPhyIntfConfig( "Ethernet2" );
      port->defaultConfigIs( referred );
      if( Ptr adapter = Adapter::find( *referred, *a().out() ) ) adapters.push_back( adapter );
   }
   EXPECT_LT( std::ranges::count_if( adapters, []( auto & a ) { return a->references() > 1; } ),
              1000 );
}

// It waits for what it is made from, and is removed.
TEST_F( AttrLogEdges, aChangeOfWhatCannotBeAnnouncedYetWaits ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr states = new PeerIntfStatusDir( "states" );
   states->intfStatusIs( "Ethernet1", ports->intfConfigIs( "Ethernet1" ), 1 );
   Ptr portCopies = offer( ports );
   Ptr copies = offer( states );
   connect();
   b().takeUp( portCopies );
   b().takeUp( copies );
   Ptr state = copies->intfStatus( "Ethernet1" );
   state->mtuIs( 1500 );
   Ptr refs = new EthIntfStatusDir( "refs" );
   refs->intfStatusIs( state );
   b().mount( refs );
   copies->intfStatusDel( "Ethernet1" );
   EXPECT_NO_THROW( link->drain() ); // comes to rest
}

// Both ends have made them, B refers to them, and A removes them. B looks at its references once
// for all, not once for each.
TEST_F( AttrLogEdges, manyThatEndTogetherCostNoMoreThanTheyHaveTo ) {
   constexpr U32 n = 200;
   Ptr yard = new Yard( "yard" );
   Ptr copy = offer( yard );
   auto name = []( U32 i ) { return std::to_string( i ); };
   for( U32 i = 0; i < n; ++i ) {
      yard->crateIs( name( i ) );
      copy->placeIs( name( i ), copy->crateIs( name( i ) ) );
   }
   for( U32 i = 0; i < n; ++i ) yard->crateDel( name( i ) );
   std::string all;
   for( std::string part; a().handleWritable(), part = link->take( Link::a ), !part.empty(); )
      all += part;
   Crate::timesRead = 0;
   link->inject( Link::a, all );
   EXPECT_LT( Crate::timesRead, 20 * n );
   expectEqual( { { yard, copy } } );
}

// --- what a peer sends

TEST_F( AttrLogEdges, anErrorNamesWhatCannotBeRead ) {
   Ptr yard = new Yard( "yard" );
   Ptr crate = yard->crateIs( "a" );
   offer( yard );
   crate->labelIs( "x" );
   a().handleWritable();
   std::string bytes = link->take( Link::a );
   ASSERT_GT( bytes.size(), 6 );
   bytes[ bytes.size() - 3 ] = 2; // longer than the text that follows
   try {
      link->inject( Link::a, bytes );
      ADD_FAILURE() << "no error";
   } catch( std::exception const & e ) {
      EXPECT_THAT( e.what(), AllOf( HasSubstr( "yard/a" ), HasSubstr( "label" ) ) );
   }
}

TEST_F( AttrLogEdges, nobodyHasReadMoreThanWasSent ) {
   using namespace NboAttrLog;
   Ptr yard = new Yard( "yard" );
   Ptr copy = offer( yard );
   for( U64 more : { 0, 1 } ) {
      SCOPED_TRACE( more );
      Ptr out = new Out;
      {
         Record record( *out, orphanId, Control::read );
         write( *out, b().out()->records() + more );
         record.commit();
      }
      if( more )
         EXPECT_THROW( link->inject( Link::a, out->buffer().view() ), AttrLogRecordException );
      else EXPECT_NO_THROW( link->inject( Link::a, out->buffer().view() ) );
   }
}

// The peer has counted it among its records.
TEST_F( AttrLogEdges, anOversizedFrameCountsAsRead ) {
   Ptr yard = new Yard( "yard" );
   Ptr crate = yard->crateIs( "a" ), copy = offer( yard )->crate( "a" );
   Ptr out = new NboAttrLog::Out;
   std::string const text( NboAttrLog::maxRecord, 'x' );
   write( *out, String8( text ) ); // its length, and as much
   b().out()->recordsInc();
   EXPECT_THROW( link->inject( Link::b, out->buffer().view() ), AttrLogRecordException );
   copy->labelIs( "B" );
   link->drain();
   crate->labelIs( "A" );
   link->drain();
   EXPECT_EQ( copy->label(), "A" );
}

// --- whatever programs do

TEST_F( AttrLogEdges, aCallbackMayReplaceItself ) {
   int called = 0;
   for( auto callback : { &Demuxer::onEntity, &Demuxer::onComplete } ) {
      auto held = std::make_shared< int >();
      std::weak_ptr< int > const isAlive = held;
      ( b().*callback ) = [ this, held, &called, callback, isAlive ]( auto const & ) {
         std::weak_ptr< int > const here = isAlive;
         int & count = called;
         ( b().*callback ) = nullptr;
         count += !here.expired();
      };
   }
   Ptr yard = new Yard( "yard" );
   a().mount( yard );
   link->drain();
   EXPECT_EQ( called, 2 );
}

// A directory of counters is offered by itself, then B takes what owns its copy off the stream.
// Only a sanitizer sees whether memory is used that was freed.
TEST_F( AttrLogEdges, anObserverMayDropTheConnectionWithinUnmount ) {
   Ptr counters = new AllEthIntfCounterDir( "counters" );
   Ptr dir = counters->intfCounterDirIs( "Ethernet1" );
   dir->intfCounterIs( "x" )->genIdIs( 5 );
   Ptr copies = offer( counters );
   Ptr dirCopy = copies->intfCounterDir( "Ethernet1" );
   Ptr counter = dirCopy->intfCounter( "x" );
   dir->intfCounter( "x" )->genIdIs( 0 );
   connect();
   b().takeUp( copies );
   b().takeUp( dirCopy );
   a().mount( dir );
   a().handleWritable();
   std::string const bytes = link->take( Link::a );
   link->inject( Link::a, bytes.substr( 0, bytes.size() - 1 ) ); // the state is not complete
   dirCopy->intfCounterDel( "x" );
   Ptr observer = new Reaction( counter, [ & ] { link.reset(); } );
   b().unmount( copies ); // sets the counter's value back
   EXPECT_FALSE( link );
}

TEST_F( AttrLogEdges, aGetterMaySetSomething ) {
   Ptr yard = new Yard( "yard" );
   Ptr crate = yard->crateIs( "a" ), other = yard->crateIs( "b" );
   Ptr copy = offer( yard );
   int times = 0;
   crate->whenWeighed = [ & ] {
      other->labelIs( std::to_string( ++times ) );
      a().handleWritable();
   };
   crate->weightIs( 5 );
   EXPECT_GT( times, 0 );
   link->drain();
   EXPECT_EQ( copy->crate( "a" )->weight(), 5 );
   EXPECT_EQ( copy->crate( "b" )->label(), other->label() );
   crate->whenWeighed = nullptr;
}

// It is called while a record is written for which the key is too long.
TEST_F( AttrLogEdges, aReceiverOfTraceLinesMaySetSomething ) {
   Ptr yard = new Yard( "yard" );
   Ptr crate = yard->crateIs( "a" );
   Ptr copy = offer( yard );
   int lines = 0;
   TraceHandle::receiverIs(
      [ & ]( auto const & ) { crate->labelIs( std::to_string( ++lines ) ); } );
   yard->placeIs( std::string( 1 << 15, 'x' ), crate );
   TraceHandle::receiverIs( nullptr );
   EXPECT_GT( lines, 0 );
   link->drain();
   EXPECT_EQ( copy->crate( "a" )->label(), crate->label() );
}

// The line is written within a pass, but outside of any record.
TEST_F( AttrLogEdges, aReceiverOfTraceLinesMaySend ) {
   Ptr yard = new Yard( "yard" );
   Ptr one = yard->crateIs( "a" ), other = yard->crateIs( "b" );
   Ptr copy = offer( yard );
   flagsAre( yard, Link::a, Adapter::defaultFlags | Adapter::queueAlways );
   int lines = 0;
   TraceHandle::receiverIs( [ & ]( auto const & ) {
      ++lines;
      a().handleWritable();
   } );
   yard->placeIs( "x", new Depot::Stray( "stray" ) );
   one->labelIs( "1" );
   other->labelIs( "2" );
   link->drain();
   TraceHandle::receiverIs( nullptr );
   EXPECT_EQ( lines, 1 );
   EXPECT_EQ( copy->crate( "a" )->label(), "1" );
   EXPECT_EQ( copy->crate( "b" )->label(), "2" );
}

// Only a sanitizer sees whether memory is used that was freed.
TEST_F( AttrLogEdges, aReceiverOfTraceLinesMayUnmountWithinAPass ) {
   Ptr yard = new Yard( "yard" );
   Ptr copy = offer( yard );
   flagsAre( yard, Link::a, Adapter::defaultFlags | Adapter::queueAlways );
   TraceHandle::receiverIs( [ & ]( auto const & ) { a().unmount( yard ); } );
   yard->placeIs( "x", new Depot::Stray( "stray" ) );
   link->drain();
   TraceHandle::receiverIs( nullptr );
   EXPECT_FALSE( yard->kivNboAttrLogSa( a().out() ) );
}

TEST_F( AttrLogEdges, aGetterMayReadWhenThePeerHasGone ) {
   Ptr yard = new Yard( "yard" );
   Ptr crate = yard->crateIs( "a" );
   crate->whenWeighed = [ & ] {
      ::shutdown( a().socket(), SHUT_RDWR );
      EXPECT_TRUE( a().handleReadable() ); // later
   };
   a().mount( yard );
   a().handleWritable();
   crate->whenWeighed = nullptr;
   EXPECT_FALSE( a().handleReadable() );
}

// What was mounted ends before it is offered. The line about that may bring the connection's end.
TEST_F( AttrLogEdges, aReceiverOfTraceLinesMayDropTheConnection ) {
   for( bool isDropped : { false, true } ) {
      connect();
      Ptr yard = new Yard( "yard" );
      a().mount( yard );
      int lines = 0;
      TraceHandle::receiverIs( [ & ]( auto const & ) {
         ++lines;
         if( isDropped ) return link.reset();
         ::shutdown( a().socket(), SHUT_RDWR );
         a().handleReadable();
      } );
      yard = nullptr;
      TraceHandle::receiverIs( nullptr );
      EXPECT_EQ( lines, 1 );
   }
}

TEST_F( AttrLogEdges, aGetterMayEndSomethingWhileReferencesFollow ) {
   Ptr< Entity > brief = new Yard( "brief" );
   a().mount( brief );
   Ptr below = new Crate( "below", nullptr, 1 );
   a().mount( below );
   std::vector< Ptr< Crate > > crates, copies;
   for( char const * name : { "a", "b", "c", "d" } ) {
      crates.push_back( new Crate( name, nullptr, 1 ) );
      crates.back()->belowIs( below );
      copies.push_back( offer( crates.back() ) );
   }
   a().unmount( below );
   a().mount( below );
   crates[ 0 ]->whenRead = [ & ] { brief = nullptr; };
   link->drain();
   below->labelIs( "new" );
   link->drain();
   for( auto const & copy : copies ) EXPECT_EQ( copy->below()->label(), "new" ) << copy->name();
}

// None of the two can wait for the other one.
TEST_F( AttrLogEdges, whatIsMadeFromEachOtherArrives ) {
   Ptr yard = new Yard( "yard" );
   Ptr one = yard->crateIs( "a" ), other = yard->crateIs( "b" );
   one->belowIs( other );
   other->belowIs( one );
   Ptr copy = offer( yard );
   expectEqual( { { yard, copy } } );
   other->belowIs( nullptr ); // or they outlive the test
   expectEqual( { { yard, copy } } );
}

// Only a sanitizer sees whether memory is used that was freed.
TEST_F( AttrLogEdges, anObserverMayEndACopyWhoseStateIsSetBack ) {
   Ptr yard = new Yard( "yard" );
   yard->crateIs( "a" )->labelIs( "old" );
   Ptr copy = offer( yard );
   yard->crate( "a" )->labelIs( "" );
   connect();
   b().takeUp( copy );
   Ptr observer = new Reaction( copy->crate( "a" ), [ & ] {
      b().unmount( copy );
      copy->crateDel( "a" );
   } );
   a().mount( yard );
   link->drain();
   EXPECT_FALSE( copy->crate( "a" ) );
}

TEST_F( AttrLogEdges, whatRefersToARefusedMemberGetsItAllTheSame ) {
   Ptr yard = new Yard( "yard" );
   Ptr copy = offer( yard );
   flagsAre( yard, Link::a, Adapter::defaultFlags | Adapter::readOnlyProxy );
   Ptr own = new Yard( "own" );
   Ptr ownA = offer( own, Link::b );
   own->placeIs( "1", copy->crateIs( "a" ) );
   drainWithErrors();
   EXPECT_FALSE( copy->crate( "a" ) );
   ASSERT_TRUE( own->place( "1" ) );
   expectEqual( { { own, ownA } } );
}

TEST_F( AttrLogEdges, aRefusedReferenceToWhatHasGoneIsSetBack ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr some = new AllEthPhyIntfConfigDir( "some" );
   ports->intfConfigIs( "Ethernet1" );
   Ptr copies = offer( ports );
   Ptr someCopies = offer( some );
   for( Ptr< Entity > dir : { Ptr< Entity >( ports ), Ptr< Entity >( some ) } )
      flagsAre( dir, Link::a, Adapter::defaultFlags | Adapter::readOnlyProxy );
   Ptr port = copies->intfConfigDel( "Ethernet1" );
   someCopies->intfConfigIs( port );
   drainWithErrors();
   expectEqual( { { ports, copies }, { some, someCopies } } );
}

TEST_F( AttrLogEdges, whatMayNotBeSentIsNotSentWithALookup ) {
   TraceLines quiet( "AttrLog" );
   Ptr yard = new Yard( "yard" );
   Ptr copy = offer( yard );
   flagsAre( copy, Link::b, Adapter::defaultFlags | Adapter::readOnly );
   yard->crateIs( "a" )->labelIs( "A" );
   copy->crateIs( "a" )->labelIs( "B" );
   expectEqual( { { yard, copy } } );
   EXPECT_EQ( yard->crate( "a" )->label(), "A" );
}

// The second end does not answer the answer, however long it is.
TEST_F( AttrLogEdges, endsThatRefuseEachOtherComeToRest ) {
   for( U32 size : { 10, 40'000 } ) {
      SCOPED_TRACE( size );
      connect();
      Ptr crate = new Crate( "crate", nullptr, 1 );
      Ptr copy = offer( crate );
      crate->labelIs( std::string( size, 'a' ) );
      copy->labelIs( std::string( size, 'b' ) );
      crate->isSealed = copy->isSealed = true;
      drainWithErrors();
   }
}

TEST_F( AttrLogEdges, aFailingOnEntityKeepsOnCompleteFromNothing ) {
   Ptr crate = new Crate( "crate", nullptr, 1 );
   Ptr yard = new Yard( "yard" );
   yard->placeIs( "1", crate ); // so it is there before it is mounted
   offer( yard );
   int completed = 0;
   b().onEntity = []( auto const & ) { throw Exception( "the program's own" ); };
   b().onComplete = [ & ]( auto const & ) { ++completed; };
   a().mount( crate );
   drainWithErrors();
   EXPECT_EQ( completed, 1 );
}

TEST_F( AttrLogEdges, aMemberThatWasTakenOffIsMountedAgain ) {
   Ptr yard = new Yard( "yard" );
   Ptr crate = yard->crateIs( "a" );
   Ptr copy = offer( yard );
   a().unmount( crate );
   link->drain();
   a().mount( crate );
   crate->labelIs( "new" );
   expectEqual( { { yard, copy } } );
}

TEST_F( AttrLogEdges, aSingleChildThatOthersWaitForIsReplacedInOneStep ) {
   Ptr yard = new Yard( "yard" ), other = new Yard( "other" );
   yard->gateIs( "north" );
   Ptr copy = offer( yard );
   offer( other );
   struct Gates : Yard::NotifieeConst {
      void onGate() override { seen.push_back( bool( notifier()->gate() ) ); }
      std::vector< bool > seen;
   };
   Ptr observer = new Gates;
   observer->notifierIs( copy );
   flagsAre( yard, Link::a, Adapter::defaultFlags | 0x20 );
   yard->gateIs( "south" );
   other->placeIs( "1", yard->gate() );
   link->drain();
   flagsAre( yard, Link::a, Adapter::defaultFlags );
   link->drain();
   EXPECT_THAT( observer->seen, ElementsAre( true ) );
}

} // namespace
