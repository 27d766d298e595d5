// What one side holds, no other side takes away: members that both ends make, and what one has
// changed while the other's state is on its way. Each case is tried with the bytes cut anywhere.
#include "Link.h"

#include <gmock/gmock.h>

using namespace Interface;
using namespace Kiv;
using NboAttrLog::Adapter, NboAttrLog::Comparison, NboAttrLog::Demuxer, NboAttrLog::Link,
   NboAttrLog::TwoProcesses;
using testing::ElementsAre, testing::IsEmpty;

namespace {

struct Heard : PtrInterface::NotifieeConst {
   explicit Heard( Ptr< Entity > const & entity ) { notifierIs( entity ); }
   void changed( Entity &, Attribute const & attribute, void const * ) override {
      names.push_back( std::string( attribute.name ) );
      if( react ) react();
   }
   std::vector< std::string > names;
   std::function< void() > react;
};

class AttrLogOwnership : public TwoProcesses {
protected:
   // A new connection, on which that much of what A offers has arrived.
   void offerInPart( Ptr< Entity > const & entity, std::size_t cut ) {
      a().mount( entity );
      if( cut ) link->pass( Link::a, cut );
   }
   // From B to a third process, which has a copy then.
   Ptr< EthPhyIntfConfigDir > passOn( Ptr< EthPhyIntfConfigDir > const & copies ) {
      Ptr< EthPhyIntfConfigDir > third;
      next[ Link::b ].onEntity = [ & ]( auto const & e ) {
         third = ptrCast< EthPhyIntfConfigDir >( e );
      };
      next[ Link::a ].mount( copies );
      next.drain();
      next[ Link::b ].onEntity = nullptr;
      return third;
   }
   // Changes cross in both directions, and the objects are those.
   void expectOne( Ptr< EthPhyIntfConfig > const & port, Ptr< EthPhyIntfConfig > const & copy ) {
      port->mtuIs( port->mtu() + 1 );
      link->drain();
      EXPECT_EQ( copy->mtu(), port->mtu() );
      copy->mtuIs( port->mtu() + 1 );
      link->drain();
      EXPECT_EQ( copy->mtu(), port->mtu() );
   }

   // More than A's buffer takes.
   static void fillBuffer( Ptr< EthPhyIntfConfig > const & port ) {
      for( char c : { 'a', 'b', 'c' } ) port->descriptionIs( std::string( 30'000, c ) );
   }
   struct LookedUp {
      Ptr< EthPhyIntfConfigDir > ports, copies;
      Ptr< EthPhyIntfConfig > before, copy;
   };
   // A removes a port that B has looked up and set, while its buffer is full.
   LookedUp removeLookedUp() {
      Ptr ports = new EthPhyIntfConfigDir( "ports" );
      Ptr other = ports->intfConfigIs( "Ethernet2" );
      Ptr copies = offer( ports );
      Ptr before = ports->intfConfigIs( "Ethernet1" ), copy = copies->intfConfigIs( "Ethernet1" );
      link->pass( Link::a );
      copy->l2MtuIs( 9000 );
      fillBuffer( other );
      ports->intfConfigDel( "Ethernet1" );
      return { ports, copies, before, copy };
   }

   Link next;
};

TEST_F( AttrLogOwnership, aLookupChangesNothingAndWhatIsSetArrives ) {
   for( std::size_t cut = 0; cut < 400; cut += 7 )
      for( U32 set : { 0, 1500 } ) {
         SCOPED_TRACE( testing::Message() << cut << " set " << set );
         connect();
         Ptr ports = new EthPhyIntfConfigDir( "ports" );
         Ptr port = ports->intfConfigIs( "Ethernet1" );
         port->l2MtuIs( 9000 );
         port->requestorIs( "daemon", true );
         Ptr< EthPhyIntfConfigDir > copies;
         Ptr< EthPhyIntfConfig > copy;
         b().onEntity = [ & ]( auto const & entity ) {
            copies = ptrCast< EthPhyIntfConfigDir >( entity );
            copy = copies->intfConfigIs( "Ethernet1" ); // to look it up
            if( set ) copy->l2MtuIs( set ), copy->requestorIs( "client", true );
         };
         offerInPart( ports, cut );
         link->drain();
         expectEqual( { { ports, copies } } );
         EXPECT_EQ( ports->intfConfig( "Ethernet1" ), port );
         EXPECT_EQ( copies->intfConfig( "Ethernet1" ), copy );
         EXPECT_EQ( port->l2Mtu(), set ? set : 9000 );
         EXPECT_EQ( port->requestor().size(), set ? 2 : 1 );
         expectOne( port, copy );
      }
}

TEST_F( AttrLogOwnership, whatBothEndsMakeIsOne ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr copies = offer( ports );
   for( bool first : { false, true } )
      for( std::size_t cut = 0; cut < 120; cut += 7 ) {
         SCOPED_TRACE( cut );
         std::string name = "Ethernet" + std::to_string( 1 + cut );
         Ptr port = ports->intfConfigIs( name ), copy = copies->intfConfigIs( name );
         port->l2MtuIs( 1500 );
         copy->descriptionIs( "uplink" );
         link->pass( first ? Link::a : Link::b, cut );
         expectEqual( { { ports, copies } } );
         EXPECT_EQ( ports->intfConfig( name ), port );
         EXPECT_EQ( copies->intfConfig( name ), copy );
         EXPECT_EQ( port->description(), "uplink" );
         EXPECT_EQ( copy->l2Mtu(), 1500 );
         expectOne( port, copy );
         ports->intfConfigDel( name );
         expectEqual( { { ports, copies } } );
         EXPECT_EQ( copies->intfConfig().size(), 0 );
      }
}

// It is made anew at one end while the other one looks it up.
TEST_F( AttrLogOwnership, whatIsMadeAnewHasNoOldState ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr copies = offer( ports );
   for( Link::Side side : { Link::a, Link::b } )
      for( std::size_t cut = 0; cut < 200; cut += 7 ) {
         SCOPED_TRACE( cut );
         Ptr here = side == Link::a ? ports : copies, there = side == Link::a ? copies : ports;
         Ptr before = here->intfConfigIs( "Ethernet1" );
         before->l2MtuIs( 9000 );
         link->drain();
         Ptr beforeThere = there->intfConfig( "Ethernet1" );
         here->intfConfigDel( "Ethernet1" );
         here->intfConfigIs( "Ethernet1" )->mtuIs( 1400 );
         link->pass( side, cut );
         there->intfConfigIs( "Ethernet1" );
         expectEqual( { { ports, copies } } );
         EXPECT_EQ( there->intfConfig( "Ethernet1" )->l2Mtu(), 0 );
         EXPECT_EQ( there->intfConfig( "Ethernet1" )->mtu(), 1400 );
         before->l2MtuIs( 7000 ); // still held on both sides, and one
         link->drain();
         EXPECT_EQ( beforeThere->l2Mtu(), 7000 );
      }
}

// A offers ports that it removes or replaces before it hears of the lookup.
TEST_F( AttrLogOwnership, aLookupOutlivesWhatItHasMissed ) {
   for( bool replaces : { false, true } )
      for( bool held : { false, true } )
         for( std::size_t cut = 0; cut < 300; cut += 7 ) {
            SCOPED_TRACE( testing::Message() << replaces << held << cut );
            connect();
            Ptr counters = new AllEthIntfCounterDir( "counters" );
            Ptr refs = new AllEthIntfCounterPtrDir( "refs" );
            Ptr copies = offer( counters );
            Ptr refCopies = offer( refs );
            Ptr dir = counters->intfCounterDirIs( "Ethernet1" );
            dir->intfCounterIs( "old" )->genIdIs( 5 );
            if( held ) refs->intfCounterDirIs( "Ethernet1", dir );
            if( cut ) link->pass( Link::a, cut );
            counters->intfCounterDirDel( "Ethernet1" );
            dir = nullptr;
            if( replaces ) counters->intfCounterDirIs( "Ethernet1" );
            bool hadArrived( copies->intfCounterDir( "Ethernet1" ) ); // and goes, with what it gets
            copies->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "new" )->genIdIs( 7 );
            expectEqual( { { counters, copies }, { refs, refCopies } } );
            Ptr now = counters->intfCounterDir( "Ethernet1" );
            EXPECT_EQ( bool( now ), replaces || !hadArrived );
            EXPECT_EQ( now ? now->intfCounter().size() : 0, hadArrived ? 0 : 1 );
         }
}

// A may also make another one. The program still sets the removed one.
TEST_F( AttrLogOwnership, whatIsSetInALookedUpPortOutlivesTheOneBefore ) {
   for( bool replaces : { false, true } )
      for( std::size_t cut = 1; cut < 150; cut += 7 ) {
         SCOPED_TRACE( testing::Message() << replaces << cut );
         auto const [ ports, copies, before, copy ] = removeLookedUp();
         if( replaces ) ports->intfConfigIs( "Ethernet1" );
         link->pass( Link::b, cut );
         link->drain();
         before->mtuIs( 1400 );
         expectEqual( { { ports, copies } } );
         EXPECT_EQ( ports->intfConfig( "Ethernet1" )->l2Mtu(), 9000 );
      }
}

// B goes on setting. What A has acknowledged before is not forgotten.
TEST_F( AttrLogOwnership, whatIsSetInALookedUpPortIsRemembered ) {
   for( std::size_t cut = 500; cut < 1500; cut += 20 ) {
      SCOPED_TRACE( cut );
      auto const [ ports, copies, before, copy ] = removeLookedUp();
      link->pass( Link::b );
      for( int part = 0; part < 89; ++part ) link->pass( Link::a, 1000 );
      link->pass( Link::a, cut );
      for( int i = 0; i < 20; ++i ) copy->requestorIs( std::to_string( i ), true );
      expectEqual( { { ports, copies } } );
      EXPECT_EQ( ports->intfConfig( "Ethernet1" )->l2Mtu(), 9000 );
   }
}

// B looks up a port while A removes it. The port is there again then, as another one than that of
// which A has made a state.
TEST_F( AttrLogOwnership, aStateIsMadeFromTheSamePortAtBothEnds ) {
   for( Link::Side offering : { Link::a, Link::b } ) {
      SCOPED_TRACE( offering );
      connect();
      Ptr ports = new EthPhyIntfConfigDir( "ports" );
      Ptr copies = offer( ports );
      Ptr states = new EthPhyIntfStatusDir( "states" );
      Ptr stateCopies = offer( states, offering );
      copies->intfConfigIs( "Ethernet1" );
      Ptr port = ports->intfConfigIs( "Ethernet1" );
      if( offering == Link::b ) link->pass( Link::a );
      states->intfStatusIs(
         "Ethernet1", offering == Link::a ? port : copies->intfConfig( "Ethernet1" ), 1, {}, 0 );
      ports->intfConfigDel( "Ethernet1" );
      expectEqual( { { ports, copies }, { states, stateCopies } } );
      Ptr here = offering == Link::a ? states : stateCopies,
          there = offering == Link::a ? stateCopies : states;
      auto isCurrent = []( auto const & states, auto const & ports ) {
         return states->intfStatus( "Ethernet1" )->defaultConfig() ==
                ports->intfConfig( "Ethernet1" );
      };
      EXPECT_EQ( isCurrent( here, ports ), isCurrent( there, copies ) );
      EXPECT_EQ( isCurrent( there, copies ), offering == Link::b );
   }
}

// B makes it anew whenever it is removed, and sets it before A's new one arrives.
TEST_F( AttrLogOwnership, whatIsMadeAnewInReactionIsOne ) {
   for( std::size_t cut = 0; cut < 240; cut += 30 ) {
      SCOPED_TRACE( cut );
      Ptr ports = new EthPhyIntfConfigDir( "ports" );
      Ptr other = ports->intfConfigIs( "Ethernet2" );
      Ptr copies = offer( ports );
      fillBuffer( other );
      ports->intfConfigIs( "Ethernet1" );
      ports->intfConfigDel( "Ethernet1" );
      copies->intfConfigIs( "Ethernet1" );
      Ptr heard = new Heard( copies );
      heard->react = [ & ] {
         if( !copies->intfConfig( "Ethernet1" ) ) copies->intfConfigIs( "Ethernet1" );
      };
      link->pass( Link::b );
      while( link->pass( Link::a ) ) {
      }
      if( cut ) link->pass( Link::b, cut );
      copies->intfConfig( "Ethernet1" )->l2MtuIs( 9000 );
      expectEqual( { { ports, copies } } );
      EXPECT_EQ( ports->intfConfig( "Ethernet1" )->l2Mtu(), 9000 );
   }
}

// Each offers a directory, and A refers to a port of B's, which it removes while both connect anew
// and have much to send.
TEST_F( AttrLogOwnership, aReferenceOutlivesTheMemberThatTheOtherEndOffers ) {
   for( std::size_t most = 800; most < 2800; most += 200 ) {
      SCOPED_TRACE( most );
      connect();
      Ptr ports = new EthPhyIntfConfigDir( "ports" );
      ports->intfConfigIs( "Ethernet1" )->descriptionIs( std::string( 20'000, 'a' ) );
      Ptr others = new EthPhyIntfConfigDir( "others" );
      for( int i = 1; i < 15; ++i )
         others->intfConfigIs( "Ethernet" + std::to_string( i ) )
            ->descriptionIs( std::string( 500, 'b' ) );
      Ptr copies = offer( ports, Link::b );
      Ptr refs = new AllEthPhyIntfConfigDir( "refs" );
      refs->intfConfigIs( copies->intfConfig( "Ethernet1" ) );
      Ptr refCopies = offer( refs );
      connect();
      a().takeUp( copies );
      b().takeUp( refCopies );
      for( Demuxer * log : { &a(), &b() } ) log->out()->limitIs( 1 );
      a().mount( others );
      a().mount( refs );
      b().mount( ports );
      copies->intfConfigDel( "Ethernet1" );
      while( link->pass( Link::a, most ) | link->pass( Link::b, 100 ) ) {
      }
      expectEqual( { { ports, copies }, { refs, refCopies } } );
      EXPECT_EQ( refCopies->intfConfig().size(), 1 );
   }
}

TEST_F( AttrLogOwnership, whatIsSetBackBeforeTheStateIsSentIsSent ) {
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   Ptr copy = offer( port );
   connect();
   b().takeUp( copy );
   Ptr adapter = a().mount( port );
   adapter->notificationFlagsIs( Adapter::defaultFlags & ~Adapter::outputEnabled );
   copy->l2MtuIs( 9000 );
   link->drain();
   EXPECT_EQ( port->l2Mtu(), 9000 );
   port->l2MtuIs( 0 );
   adapter->notificationFlagsIs( Adapter::defaultFlags );
   expectEqual( { { port, copy } } );
}

// It is not offered by both.
TEST_F( AttrLogOwnership, aLookedUpMemberThatIsMountedSweepsNothing ) {
   Ptr counters = new AllEthIntfCounterDir( "counters" );
   Ptr copies = offer( counters );
   b().out()->limitIs( 1 );
   for( int i = 2; i < 9; ++i ) copies->intfCounterDirIs( "Ethernet" + std::to_string( i ) );
   Ptr copy = copies->intfCounterDirIs( "Ethernet1" ); // has to wait
   b().mount( copy );
   counters->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "x" );
   while( link->pass( Link::b ) ) {
   }
   expectEqual( { { counters, copies } } );
   EXPECT_TRUE( copy->intfCounter( "x" ) );
}

// Beyond some number of changes the end that offers sends a collection whole; a client must not.
TEST_F( AttrLogOwnership, manyChangesDoNotSweepWhatTheyHaveNotSeen ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   Ptr copies = offer( ports );
   Ptr copy = offer( port );
   for( int i = 0; i < 5000; ++i ) {
      std::string number = std::to_string( 2 + i );
      copies->intfConfigIs( "Ethernet" + number );
      copies->intfConfigDel( "Ethernet" + number );
      copy->requestorIs( number, true );
      copy->requestorDel( number );
   }
   ports->intfConfigIs( "Ethernet1" )->l2MtuIs( 9000 );
   port->requestorIs( "daemon", true );
   while( link->pass( Link::b ) ) {
   }
   expectEqual( { { ports, copies }, { port, copy } } );
   EXPECT_EQ( ports->intfConfig().size(), 1 );
   EXPECT_TRUE( port->requestor( "daemon" ) );
}

// An older daemon never says how many records it has read.
TEST_F( AttrLogOwnership, anOlderDaemonIsStillHeardAfterTheClientHasSetSomething ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   ports->intfConfigIs( "Ethernet1" );
   auto pass = [ & ] { // what the daemon writes, but for that
      a().handleWritable();
      std::string bytes = link->take( Link::a ), known;
      for( std::string_view rest = bytes; !rest.empty(); ) {
         std::size_t size = sizeof( U32 ) + NboAttrLog::In( rest ).nextU32();
         NboAttrLog::In in( rest.substr( 12, 4 ) );
         if( in.nextint() != NboAttrLog::Control::read ) known += rest.substr( 0, size );
         rest.remove_prefix( size );
      }
      if( !known.empty() ) link->inject( Link::a, known );
   };
   a().mount( ports );
   pass();
   Ptr copies = copyOf( ports );
   copies->intfConfig( "Ethernet1" )->l2MtuIs( 1500 );
   copies->intfConfigIs( "Ethernet2" );
   copies->intfConfigDel( "Ethernet2" );
   link->pass( Link::b );
   pass();
   ports->intfConfig( "Ethernet1" )->l2MtuIs( 9000 );
   ports->intfConfigIs( "Ethernet2" );
   pass();
   EXPECT_EQ( copies->intfConfig( "Ethernet1" )->l2Mtu(), 9000 );
   EXPECT_TRUE( copies->intfConfig( "Ethernet2" ) );
}

TEST_F( AttrLogOwnership, membersAreMadeAnewWithTheirOwner ) {
   Ptr counters = new AllEthIntfCounterDir( "counters" );
   Ptr copies = offer( counters );
   counters->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "x" );
   counters->intfCounterDirDel( "Ethernet1" );
   counters->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "x" )->genIdIs( 3 );
   copies->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "x" ); // mere lookup, crossing
   expectEqual( { { counters, copies } } );
   counters->intfCounterDir( "Ethernet1" )->intfCounter( "x" )->genIdIs( 4 );
   expectEqual( { { counters, copies } } );
}

TEST_F( AttrLogOwnership, whatIsMadeBelowALookedUpMemberArrives ) {
   Ptr counters = new AllEthIntfCounterDir( "counters" );
   Ptr copies = offer( counters );
   copies->kivNboAttrLogSa( b().out() )
      ->notificationFlagsIs( Adapter::defaultFlags | Adapter::queueAlways );
   counters->intfCounterDirIs( "Ethernet1" );
   counters->intfCounterDirDel( "Ethernet1" );
   copies->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "x" )->genIdIs( 3 );
   counters->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "x" );
   expectEqual( { { counters, copies } } );
}

TEST_F( AttrLogOwnership, aReferredPortHasItsWholeState ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr refs = new AllEthPhyIntfConfigDir( "refs" );
   Ptr copies = offer( ports );
   Ptr copiedRefs = offer( refs );
   copies->intfConfigIs( "Ethernet1" )->l2MtuIs( 9000 );
   Ptr port = ports->intfConfigIs( "Ethernet1" ); // crossing
   copies->intfConfigDel( "Ethernet1" );
   refs->intfConfigIs( port ); // before the removal has arrived
   expectEqual( { { ports, copies }, { refs, copiedRefs } } );
}

TEST_F( AttrLogOwnership, aMemberMadeAnewHasNoOldState ) {
   Ptr counters = new AllEthIntfCounterDir( "counters" );
   Ptr copies = offer( counters );
   connect();
   b().takeUp( copies );
   a().mount( counters );
   counters->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "x" )->genIdIs( 3 );
   copies->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "x" ); // mere lookup
   while( link->pass( Link::a ) ) {
   }
   counters->intfCounterDirDel( "Ethernet1" );
   while( link->pass( Link::a ) ) {
   }
   counters->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "x" );
   expectEqual( { { counters, copies } } );
}

TEST_F( AttrLogOwnership, aSingleChildIsReplacedInOneStep ) {
   Ptr counters = new AllEthIntfCounterDir( "counters" );
   counters->shmemManIs( "shm", "base", 4096 );
   Ptr copies = offer( counters );
   for( Link::Side side : { Link::a, Link::b } ) {
      SCOPED_TRACE( side );
      Ptr here = side == Link::a ? counters : copies, there = side == Link::a ? copies : counters;
      Ptr heard = new Heard( there );
      heard->react = [ & ] { EXPECT_TRUE( there->shmemMan() ); };
      Ptr made = here->shmemManIs( "shm", "base", 8192 * ( 1 + side ) );
      expectEqual( { { counters, copies } } );
      EXPECT_EQ( here->shmemMan(), made );
      EXPECT_THAT( heard->names, ElementsAre( "shmemMan" ) );
   }
}

// Both ends, and a third one behind B.
TEST_F( AttrLogOwnership, whoeverSetsTheSameAllAgree ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr port = ports->intfConfigIs( "Ethernet1" );
   Ptr copies = offer( ports );
   Ptr third = passOn( copies );
   Ptr< EthPhyIntfConfig > const all[] = { port, copies->intfConfig( "Ethernet1" ),
                                           third->intfConfig( "Ethernet1" ) };
   for( U32 round = 0; round < 64; ++round ) {
      SCOPED_TRACE( round );
      for( U32 i = 0; i < 3; ++i ) {
         all[ i ]->l2MtuIs( 3 * round + i + 1 );
         all[ i ]->requestorIs( "cli", i & round );
         if( round >> i & 1 ) link->pass( i & 1 ? Link::a : Link::b, round );
         if( round >> i & 2 ) next.pass( i & 1 ? Link::b : Link::a, round );
      }
      for( int i = 0; i < 3; ++i ) next.drain(), link->drain();
      EXPECT_EQ( Comparison()( *ports, *third ), "" );
      EXPECT_EQ( Comparison()( *ports, *copies ), "" );
   }
}

// A client that comes back changes its copies before all has arrived. Nobody hears of more than
// that.
TEST_F( AttrLogOwnership, whatACopyChangesDuringATransferStays ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr refs = new AllEthPhyIntfConfigDir( "refs" );
   Ptr copies = offer( ports );
   Ptr refCopies = offer( refs );
   for( std::size_t cut = 0; cut < 900; cut += 13 ) {
      SCOPED_TRACE( cut );
      for( char const * name : { "Ethernet1", "Ethernet2" } )
         refs->intfConfigIs( ports->intfConfigIs( name ) );
      ports->intfConfig( "Ethernet2" )->l2MtuIs( 9000 );
      link->drain();
      connect();
      b().takeUp( refCopies );
      b().takeUp( copies );
      a().mount( refs );
      a().mount( ports );
      for( std::size_t passed = 0; passed < cut; ) {
         std::size_t n = link->pass( Link::a, cut - passed );
         if( !n ) break;
         passed += n;
      }
      Ptr heard = new Heard( refCopies );
      refCopies->intfConfigDel( "Ethernet1" );
      copies->intfConfig( "Ethernet2" )->l2MtuIs( cut );
      expectEqual( { { ports, copies }, { refs, refCopies } } );
      EXPECT_EQ( refs->intfConfig().size(), 1 );
      EXPECT_EQ( ports->intfConfig( "Ethernet2" )->l2Mtu(), cut );
      EXPECT_THAT( heard->names, ElementsAre( "intfConfig" ) );
   }
}

// A offers, B passes it on to C, which alone writes; A starts again at any moment.
TEST_F( AttrLogOwnership, aWriterBehindABrokerLosesNothing ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   ports->intfConfigIs( "Ethernet1" );
   Ptr copies = offer( ports );
   Ptr third = passOn( copies );
   for( std::size_t cut = 0; cut < 400; cut += 7 ) {
      SCOPED_TRACE( cut );
      ports = new EthPhyIntfConfigDir( "ports" ); // it has lost its state
      ports->intfConfigIs( "Ethernet1" )->descriptionIs( "new" );
      connect();
      b().takeUp( copies );
      a().mount( ports );
      Ptr port = third->intfConfig( "Ethernet1" );
      port->l2MtuIs( 1 + cut );
      if( cut % 2 ) next.drain();
      if( cut ) link->pass( Link::a, cut );
      port->mtuIs( 2 + cut );
      for( int i = 0; i < 3; ++i ) next.drain(), link->drain();
      EXPECT_EQ( Comparison()( *ports, *third ), "" );
      EXPECT_EQ( ports->intfConfig( "Ethernet1" )->l2Mtu(), 1 + cut );
      EXPECT_EQ( ports->intfConfig( "Ethernet1" )->mtu(), 2 + cut );
   }
}

} // namespace
