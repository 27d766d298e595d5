// What random changes do not reach: the ways in which an adapter is told to do less, and entities
// and connections that come and go.
#include "Link.h"

#include "../kiv/TraceLines.h"

#include <gmock/gmock.h>
#include <kiv/Dir.h>

using namespace Interface;
using namespace Kiv;
using NboAttrLog::Adapter, NboAttrLog::Comparison, NboAttrLog::Demuxer, NboAttrLog::Link;
using testing::ElementsAre, testing::IsEmpty, testing::UnorderedElementsAre;

namespace Control = NboAttrLog::Control;

namespace {

template< class X > struct Heard : X::NotifieeConst {
   explicit Heard( Ptr< Entity > const & entity ) { this->notifierIs( entity ); }
   void changed( Entity & entity, Attribute const & attribute, void const * key ) override {
      names.push_back( std::string( attribute.name ) );
      if( react ) react();
      X::NotifieeConst::changed( entity, attribute, key );
   }
   std::vector< std::string > take() { return std::exchange( names, {} ); }

   std::vector< std::string > names;
   std::function< void() > react;
};

// A offers some ports, and B has a copy of them.
class AttrLogAdapter : public testing::Test {
protected:
   AttrLogAdapter() {
      port->l2MtuIs( 9000 );
      connect();
   }
   void connect() {
      link.reset();
      link = std::make_unique< Link >();
      b().onEntity = [ this ]( auto const & entity ) {
         offered.push_back( entity );
         if( auto dir = ptrCast< EthPhyIntfConfigDir >( entity ) ) copies = dir;
      };
      for( auto const & copy : leftBehind ) b().takeUp( copy );
      a().mount( ports );
      link->drain();
      link->records( Link::a );
   }
   Demuxer & a() { return ( *link )[ Link::a ]; }
   Demuxer & b() { return ( *link )[ Link::b ]; }
   Adapter & adapter( Ptr< Entity > const & entity, Link::Side side = Link::a ) {
      return *entity->kivNboAttrLogSa( ( *link )[ side ].out() );
   }
   Ptr< EthPhyIntfConfig > copy( char const * id = "Ethernet1" ) {
      return copies->intfConfig( id );
   }
   void expectEqual() {
      link->drain();
      EXPECT_EQ( Comparison()( *ports, *copies ), "" );
   }
   // The attributes that a side has sent records for.
   std::vector< AttributeId > sent( Link::Side side = Link::a ) {
      link->drain();
      std::vector< AttributeId > all;
      for( auto const & record : link->records( side ) )
         if( record.attribute != Control::read ) all.push_back( record.attribute );
      return all;
   }

   Ptr< EthPhyIntfConfigDir > ports = new EthPhyIntfConfigDir( "ports" );
   Ptr< EthPhyIntfConfig > port = ports->intfConfigIs( "Ethernet1" );
   Ptr< EthPhyIntfConfigDir > copies;
   std::vector< Ptr< Entity > > offered, leftBehind;
   std::unique_ptr< Link > link;
};

TEST_F( AttrLogAdapter, readOnlyRefusesLocalChanges ) {
   adapter( ports ).notificationFlagsIs( Adapter::defaultFlags | Adapter::readOnly );
   TraceLines traced( "AttrLog" );
   Ptr others = new Heard< EthPhyIntfConfig >( port );
   port->l2MtuIs( 1500 );
   EXPECT_THAT(
      traced.take(),
      ElementsAre( "0 changed: ports/Ethernet1.l2Mtu: l2Mtu is read-only on this stream" ) );
   EXPECT_THAT( others->take(), ElementsAre( "l2Mtu" ) );
   expectEqual();
   EXPECT_EQ( port->l2Mtu(), 9000 ); // what the peer has
   ports->intfConfigIs( "Ethernet2" );
   expectEqual();
   EXPECT_FALSE( ports->intfConfig( "Ethernet2" ) );

   copy()->l2MtuIs( 7000 ); // the peer may change it
   expectEqual();
   EXPECT_EQ( port->l2Mtu(), 7000 );
}

TEST_F( AttrLogAdapter, readOnlyProxyRefusesThePeersChanges ) {
   adapter( ports ).notificationFlagsIs( Adapter::defaultFlags | Adapter::readOnlyProxy );
   copy()->l2MtuIs( 1500 );
   copies->intfConfigDel( "Ethernet1" );
   try {
      link->drain();
      ADD_FAILURE() << "no error";
   } catch( InternalException const & e ) {
      EXPECT_STREQ( e.what(), "write-update from readonly proxy: ports/Ethernet1 peerName: B" );
   }
   expectEqual();
   EXPECT_EQ( port->l2Mtu(), 9000 );
   EXPECT_EQ( ports->intfConfig( "Ethernet1" ), port );
}

TEST_F( AttrLogAdapter, recordsMayAskForAnAnswer ) {
   Ptr refs = new EthIntfConfigDir( "refs" );
   refs->intfConfigIs( port );
   port->requestorIs( "cli", true );
   a().mount( refs );
   link->drain();
   link->records( Link::a );
   auto ask = [ & ]( Entity & entity, AttributeId id, auto const &... values ) {
      Ptr out = new NboAttrLog::Out;
      using NboAttrLog::write;
      ( write( *out, values ), ... );
      NboAttrLog::In in( out->buffer().view(), &a() );
      adapter( &entity ).handleAttrDeserialization( id, in, true );
      auto answers = sent();
      EXPECT_EQ( answers.size(), 1 );
      return answers.at( 0 );
   };
   Ostel::IntfId one( "Ethernet1" ), two( "Ethernet2" );
   EXPECT_EQ( ask( *port, 391, U32( 5 ) ), 391 );
   EXPECT_EQ( ask( *port, 260 ), 260 );
   EXPECT_EQ( ask( *port, 272, String8( "cli" ), false ), 272 );
   EXPECT_EQ( ask( *port, -272, String8( "cli" ) ), 272 );
   EXPECT_EQ( ask( *port, 272, String8( "gone" ), true ), -272 );
   EXPECT_EQ( ask( *ports, 386, one ), 386 );
   EXPECT_EQ( ask( *ports, 386, two ), -386 );
   EXPECT_EQ( ask( *refs, -386, one ), 386 );
   EXPECT_EQ( port->l2Mtu(), 9000 );
   EXPECT_EQ( port->requestor( "cli" ), true );
   expectEqual();
}

TEST_F( AttrLogAdapter, oneRecordAtATime ) {
   Ptr observer = new Heard< EthPhyIntfConfig >( copy() );
   std::string error;
   observer->react = [ & ] {
      EXPECT_TRUE( b().handleReadable() ); // reads nothing: it is being read
      NboAttrLog::In in( "", &b() );
      try {
         adapter( copy(), Link::b ).handleAttrDeserialization( 391, in );
      } catch( InternalException const & e ) {
         error = e.what();
      }
   };
   port->l2MtuIs( 1500 );
   port->mtuIs( 1400 );
   expectEqual();
   EXPECT_EQ( error, "entity reactor is already active" );
}

TEST_F( AttrLogAdapter, outputThatIsOffCatchesUp ) {
   U32 const off[] = { Adapter::defaultFlags & ~Adapter::outputEnabled,
                       Adapter::defaultFlags | 0x20, Adapter::defaultFlags | 0x100 };
   for( U32 flags : off ) {
      adapter( ports ).notificationFlagsIs( flags );
      adapter( port ).notificationFlagsIs( flags );
      port->l2MtuIs( port->l2Mtu() + 1 );
      port->l2MtuIs( port->l2Mtu() + 1 );
      ports->intfConfigIs( "Ethernet2" )->mtuIs( 1000 );
      EXPECT_FALSE( adapter( port ).hasDirtyAttributes() );
      EXPECT_FALSE( a().outputPending() );
      EXPECT_THAT( sent(), IsEmpty() );
      copy()->mtuIs( flags ); // input goes on
      link->drain();
      EXPECT_EQ( port->mtu(), flags );

      adapter( ports ).notificationFlagsIs( Adapter::defaultFlags );
      adapter( port ).notificationFlagsIs( Adapter::defaultFlags );
      EXPECT_THAT( sent(), UnorderedElementsAre( 391, 386, 273 ) );
      expectEqual();
      ports->intfConfigDel( "Ethernet2" );
      sent();
   }
}

TEST_F( AttrLogAdapter, membersInheritFlags ) {
   U32 inherited = Adapter::readOnly | Adapter::readOnlyProxy | Adapter::queueAlways;
   adapter( port ).notificationFlagsIs( Adapter::defaultFlags | 0x20 );
   adapter( ports ).notificationFlagsIs( inherited | Adapter::ignoring );
   EXPECT_EQ( adapter( port ).flags(), inherited | 0x20 );
   adapter( ports ).notificationFlagsIs( Adapter::defaultFlags | 0x100 );
   EXPECT_EQ( adapter( port ).flags(), Adapter::defaultFlags | 0x20 );
   adapter( ports ).notificationFlagsIs( Adapter::defaultFlags | Adapter::queueAlways );
   Ptr another = ports->intfConfigIs( "Ethernet2" );
   link->drain();
   EXPECT_EQ( adapter( another ).flags(), Adapter::defaultFlags | Adapter::queueAlways );
}

TEST_F( AttrLogAdapter, movesToAnotherStream ) {
   Link other;
   Ptr< EthPhyIntfConfigDir > elsewhere;
   other[ Link::b ].onEntity = [ & ]( auto const & e ) {
      elsewhere = ptrCast< EthPhyIntfConfigDir >( e );
   };
   a().unmount( ports );
   other[ Link::a ].mount( ports );
   port->l2MtuIs( 1500 );
   link->drain();
   other.drain();
   EXPECT_FALSE( ports->kivNboAttrLogSa( a().out() ) );
   EXPECT_FALSE( port->kivNboAttrLogSa( a().out() ) );
   EXPECT_FALSE( copy()->kivNboAttrLogSa( b().out() ) ); // B keeps what it has
   EXPECT_EQ( copy()->l2Mtu(), 9000 );
   EXPECT_EQ( Comparison()( *ports, *elsewhere ), "" );

   a().mount( ports ); // and back
   other[ Link::a ].unmount( ports );
   expectEqual();
}

TEST_F( AttrLogAdapter, passesOnWhatItReceives ) {
   Link next; // from B on to C
   Ptr< EthPhyIntfConfigDir > third;
   next[ Link::b ].onEntity = [ & ]( auto const & e ) {
      third = ptrCast< EthPhyIntfConfigDir >( e );
   };
   next[ Link::a ].mount( copies );
   auto drain = [ & ] {
      for( int i = 0; i < 3; ++i ) link->drain(), next.drain();
   };
   drain();
   link->records( Link::b );
   next.records( Link::b );

   port->l2MtuIs( 1500 );
   ports->intfConfigIs( "Ethernet2" )->requestorIs( "cli", true );
   drain();
   EXPECT_EQ( Comparison()( *ports, *third ), "" );
   EXPECT_THAT( link->records( Link::b ), IsEmpty() );
   EXPECT_THAT( next.records( Link::b ), IsEmpty() );

   third->intfConfig( "Ethernet1" )->l2MtuIs( 7000 );
   third->intfConfigDel( "Ethernet2" );
   drain();
   EXPECT_EQ( port->l2Mtu(), 7000 );
   expectEqual();

   third = nullptr; // its entities end at the other end of the chain
   ports->intfConfigDelAll();
   drain();
   EXPECT_EQ( copies->intfConfig().size(), 0 );
}

TEST_F( AttrLogAdapter, aReconnectedPeerFindsItsCopies ) {
   port->descriptionIs( "uplink" );
   port->requestorIs( "cli", true );
   ports->intfConfigIs( "Ethernet2" );
   ports->intfConfigIs( "Ethernet3" );
   expectEqual();
   Ptr dirBefore = copies;
   Ptr before = copy(), changed = copy( "Ethernet3" );
   Ptr dirHeard = new Heard< EthPhyIntfConfigDir >( copies );
   Ptr heard = new Heard< EthPhyIntfConfig >( before );

   link.reset();
   port->descriptionIs( "" );
   port->requestorDel( "cli" );
   ports->intfConfigDel( "Ethernet2" );
   ports->intfConfigDel( "Ethernet3" );
   ports->intfConfigIs( "Ethernet3" ); // another one, but alike
   changed->l2MtuIs( 5 );
   copies->intfConfigIs( "Ethernet4" );
   dirHeard->take();
   leftBehind = { copies };
   connect();
   EXPECT_EQ( copies, dirBefore );
   EXPECT_EQ( copy(), before );
   EXPECT_EQ( copy( "Ethernet3" ), changed );
   expectEqual();
   EXPECT_THAT( heard->take(), UnorderedElementsAre( "description", "requestor" ) );
   EXPECT_THAT( dirHeard->take(), ElementsAre( "intfConfig", "intfConfig" ) ); // 2 and 4 have gone
}

TEST_F( AttrLogAdapter, aCopyLivesAsLongAsTheOriginal ) {
   b().onEntity = [ & ]( auto const & entity ) { // nobody keeps it
      offered.assign( 1, nullptr );
      offered.clear();
      EXPECT_EQ( entity->name(), "alone" );
   };
   Ptr alone = new EthPhyIntfConfigDir( "alone" );
   a().mount( alone );
   link->drain();
   EXPECT_TRUE( alone->kivNboAttrLogSa( a().out() ) );

   Ptr kept = copy();
   ports->intfConfigDel( "Ethernet1" );
   link->drain();
   EXPECT_TRUE( kept->kivNboAttrLogSa( b().out() ) ); // "port" holds the original
   port->l2MtuIs( 1500 );
   link->drain();
   EXPECT_EQ( kept->l2Mtu(), 1500 );
   sent();
   port = nullptr;
   EXPECT_THAT( sent(), ElementsAre( Control::ended ) );
   EXPECT_FALSE( kept->kivNboAttrLogSa( b().out() ) );

   ports->intfConfigIs( "Ethernet1" );
   link->drain();
   copies->intfConfigDel( "Ethernet1" ); // the other side may end it too
   expectEqual();
   EXPECT_EQ( ports->intfConfig().size(), 0 );
}

TEST_F( AttrLogAdapter, theEndOfTheProcessesInAnyOrder ) {
   Ptr adapterBefore = ports->kivNboAttrLogSa( a().out() );
   link.reset();
   port->l2MtuIs( 1500 );
   EXPECT_FALSE( ports->kivNboAttrLogSa( adapterBefore->out() ) );
   adapterBefore->notificationFlagsIs( 0 );
   EXPECT_FALSE( adapterBefore->hasDirtyAttributes() );

   int sockets[ 2 ];
   ASSERT_EQ( socketpair( AF_UNIX, SOCK_STREAM, 0, sockets ), 0 );
   Ptr log = new Demuxer( sockets[ 0 ] );
   log->mount( ports );
   close( sockets[ 1 ] );
   log->handleWritable();
   EXPECT_FALSE( log->outputPending() );
   EXPECT_FALSE( log->handleReadable() );
   EXPECT_FALSE( log->mount( ports ) );
   port->l2MtuIs( 1400 );
   EXPECT_FALSE( log->outputPending() );
}

TEST_F( AttrLogAdapter, keepsUnknownEnumerationNumbers ) {
   port->linkModeLocalIs( EthLinkMode( 15 ) );
   link->drain();
   EXPECT_EQ( b().unknownEnums(), 0 );
   port->linkModeLocalIs( EthLinkMode( 16 ) );
   link->drain();
   EXPECT_EQ( b().unknownEnums(), 1 );
   EXPECT_EQ( copy()->linkModeLocal(), 16 );
}

TEST_F( AttrLogAdapter, whatAnEntityIsMadeFromComesFirst ) {
   Ptr config = new EthPhyIntfConfig( "Ethernet7" );
   Ptr status = new EthIntfStatus( "Ethernet7", config, 3 );
   status->intfConfigIs( port );
   offered.clear();
   a().mount( status );
   link->drain();
   ASSERT_EQ( offered.size(), 1 ); // what others refer to is not offered
   auto copied = ptrCast< EthIntfStatus >( offered[ 0 ] );
   ASSERT_TRUE( copied );
   ASSERT_TRUE( copied->defaultConfig() );
   EXPECT_EQ( copied->defaultConfig()->intfId(), config->intfId() );
   EXPECT_EQ( copied->genId(), 3 );
   EXPECT_EQ( copied->intfConfig(), copy() );
}

// Whoever owns it, or lists it where programs find it by path. If the owner is offered later, it is
// the owner of the same object there.
TEST_F( AttrLogAdapter, aReferenceBringsItsEntity ) {
   Ptr defaults = new EthPhyIntfDefaultConfigDir( "defaults" );
   Ptr listed = new EthPhyIntfConfig( "Ethernet2" );
   Ptr owned = defaults->defaultIntfConfigIs( "Ethernet1" );
   globalDir()->entryIs( listed );
   port->defaultConfigIs( owned );
   owned->defaultConfigIs( listed );
   expectEqual();
   Ptr referred = copy()->defaultConfig();
   ASSERT_TRUE( referred );
   EXPECT_FALSE( adapter( port ).hasDirtyAttributes() );

   offered.clear();
   a().mount( defaults );
   a().mount( listed );
   expectEqual();
   ASSERT_EQ( offered.size(), 2 );
   EXPECT_EQ(
      ptrCast< EthPhyIntfDefaultConfigDir >( offered[ 0 ] )->defaultIntfConfig( "Ethernet1" ),
      referred );
   EXPECT_EQ( offered[ 1 ], referred->defaultConfig() );
   globalDir()->entryDel( "Ethernet2" );
}

TEST_F( AttrLogAdapter, whatCannotBeOfferedIsSaidAloud ) {
   TraceLines traced( "AttrLog" );
   a().mount( new EthPhyIntfConfigDir( "mine" ) );
   EXPECT_THAT( traced.take(), ElementsAre( "0 mount: mine has ended before it was offered: nobody "
                                            "holds it" ) );
   try {
      a().mount( globalDir() );
      ADD_FAILURE() << "no error";
   } catch( AttrLogEntityException const & e ) {
      EXPECT_STREQ( e.what(),
                    "entities of type Kiv::Dir stay in their process: mount what they hold" );
   }
}

TEST_F( AttrLogAdapter, whatObserversChangeInReactionIsSent ) {
   Ptr observer = new Heard< EthPhyIntfConfig >( copy() );
   observer->react = [ & ] {
      if( copy()->l2Mtu() > 9214 ) copy()->l2MtuIs( 9214 );
   };
   port->l2MtuIs( 20000 );
   expectEqual();
   EXPECT_EQ( port->l2Mtu(), 9214 );
}

TEST_F( AttrLogAdapter, aLongTextTravelsInPieces ) {
   Ptr heard = new Heard< EthPhyIntfConfig >( copy() );
   std::string text( 100'000, 'x' );
   port->descriptionIs( text );
   port->descriptionIs( text + "y" );
   expectEqual();
   EXPECT_THAT( heard->take(), ElementsAre( "description", "description" ) );
}

} // namespace
