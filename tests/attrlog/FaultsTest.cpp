// What went wrong once under attack, each case as small as it gets.
#include "Link.h"

#include <Errdisable.h>
#include <kiv/Module.h>

#include <cerrno>
#include <fcntl.h>
#include <gmock/gmock.h>

using namespace Interface;
using namespace Kiv;
using NboAttrLog::Adapter, NboAttrLog::Link, NboAttrLog::TwoProcesses;
using testing::HasSubstr;

namespace {
int sendError = 0; // that the next send() fails with
}
// Takes the place of the system's own, for the library too.
extern "C" [[gnu::visibility( "default" )]] ssize_t send( int socket, void const * bytes,
                                                          size_t size, int flags ) {
   if( sendError ) {
      errno = std::exchange( sendError, 0 );
      return -1;
   }
   return ::sendto( socket, bytes, size, flags, nullptr, 0 );
}

// Types with what those of the model do not have.
namespace Shop {

void registerTypes();

enum Colour : U32 { red, green };
KIV_ENUMERATION( Colour, registerTypes );

struct LabelFields {
   String8 text;
   U32 price = 0;
   Colour colour = red;

   bool operator==( LabelFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using Label = Kiv::Value< LabelFields, registerTypes >;

// Has to have a name, and begins with it as its title.
class Shelf : public EntityType< Shelf, Entity > {
public:
   class NotifieeConst : public ObserverOf< Shelf, Entity > {
   public:
      virtual void onTitle() {}
      virtual void onLabel() {}
      virtual void onPart( String8 ) {}
   };
   using Notifiee = NotifieeConst;
   using Parts = ValueMap< String8, Label >;

   explicit Shelf( Name );

   Name title() const { return title_; }
   Label label() const { return label_; }
   void titleIs( Name );
   void labelIs( Label );
   Label part( String8 key ) const { return part_[ key ]; }
   void partIs( String8 key, Label part ) { part_.is( key, part ); }
   Label partDel( String8 key ) { return part_.del( key ); }

   static TypeInfo const typeInfo;

private:
   Name title_;
   Label label_;
   Parts part_;
};

constinit Kiv::Attributes const LabelFields::attributes =
   fields< &LabelFields::text, &LabelFields::price, &LabelFields::colour >;

constexpr Rows rows{
   stored< &Shelf::title, &Shelf::titleIs, &Shelf::NotifieeConst::onTitle >( 258 ),
   stored< &Shelf::label, &Shelf::labelIs, &Shelf::NotifieeConst::onLabel >( 259 ),
   // as programs have it that spell everything out
   values< Shelf, String8, Label, &Shelf::partIs, &Shelf::partDel, &Shelf::NotifieeConst::onPart >(
      260 ) };
constinit TypeInfo const Shelf::typeInfo =
   entityInfo< Shelf, Name >( rows, registerTypes, { "name" } );

Shelf::Shelf( Name name ) : EntityType( name ), title_( name ), part_( *this, rows[ "part" ] ) {
   if( name.empty() ) throw RangeException( "a shelf has a name" );
}
void Shelf::titleIs( Name v ) { set( rows[ "title" ], title_, v ); }
void Shelf::labelIs( Label v ) { set( rows, label_, v ); }

constinit Module module{ typeList< Colour, Label, Shelf > };
void registerTypes() { module.registerTypes(); }

} // namespace Shop

namespace {

using Shop::Shelf;

class AttrLogFaults : public TwoProcesses {
protected:
   AttrLogFaults() {
      // not when the program starts: tests of all types of the model would take these for some
      static ModuleStartup const startup( Shop::module );
      sendError = 0;
   }
};

// --- the socket

TEST_F( AttrLogFaults, aSendThatFailsForAMomentIsRepeated ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr copies = offer( ports );
   for( int error : { ENOBUFS, ENOMEM, EINTR, EAGAIN } ) {
      SCOPED_TRACE( error );
      ports->intfConfigIs( "Ethernet1" )->l2MtuIs( error );
      sendError = error;
      a().handleWritable();
      expectEqual( { { ports, copies } } );
   }
}

TEST_F( AttrLogFaults, aSendThatFailsForGoodClosesTheConnection ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   a().mount( ports );
   sendError = ECONNRESET;
   a().handleWritable();
   EXPECT_FALSE( a().outputPending() );
   EXPECT_FALSE( a().handleReadable() );
}

TEST_F( AttrLogFaults, childProcessesDoNotKeepTheSocket ) {
   EXPECT_TRUE( fcntl( a().socket(), F_GETFD ) & FD_CLOEXEC );
}

// --- entities that end on one side

TEST_F( AttrLogFaults, aMemberAddedToWhatHasLeftTheStream ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr copies = offer( ports );
   for( bool ends : { false, true } ) {
      SCOPED_TRACE( ends );
      if( ends ) ports = nullptr;
      else a().unmount( ports );
      Ptr added = copies->intfConfigIs( "Ethernet1" );
      EXPECT_NO_THROW( link->drain() );
      added->l2MtuIs( 1500 );
      EXPECT_NO_THROW( link->drain() );
      if( ends ) break;
      copies->intfConfigDel( "Ethernet1" );
      copies = offer( ports );
   }
}

// B alone writes. The directory ends in A before it hears that it is referred to, so it is
// announced again, and so must be what was added to it meanwhile.
TEST_F( AttrLogFaults, whatIsAnnouncedAgainBringsItsMembers ) {
   Ptr counters = new AllEthIntfCounterDir( "counters" );
   Ptr refs = new AllEthIntfCounterPtrDir( "refs" );
   counters->intfCounterDirIs( "Ethernet1" );
   Ptr countersB = offer( counters );
   Ptr refsB = offer( refs );

   Ptr dir = countersB->intfCounterDir( "Ethernet1" );
   countersB->intfCounterDirDel( "Ethernet1" );
   dir->intfCounterIs( "x" );
   refsB->intfCounterDirIs( "Ethernet1", dir );
   expectEqual( { { counters, countersB }, { refs, refsB } } );
   dir->intfCounter( "x" )->genIdIs( 5 );
   expectEqual( { { counters, countersB }, { refs, refsB } } );
}

// --- setters that do not do as they are told

struct Stubborn : EthIntfConfig {
   using EthIntfConfig::EthIntfConfig;
   void l2MtuIs( U32 v ) override { EthIntfConfig::l2MtuIs( std::min( v, 9214U ) ); }
   void mtuIs( U32 v ) override {
      if( v < 9214 ) EthIntfConfig::mtuIs( v );
   }
   void descriptionIs( String8 v ) override {
      if( v == "no" ) throw RangeException( "no" );
      EthIntfConfig::descriptionIs( v );
   }
   void requestorIs( String8 name, bool v ) override {
      EthIntfConfig::requestorIs( name, v && name != "no" );
   }
   bool requestorDel( String8 name ) override {
      return name == "kept" ? true : EthIntfConfig::requestorDel( name );
   }
};

TEST_F( AttrLogFaults, whatASetterMadeOfAValueGoesBack ) {
   Ptr< EthIntfConfig > config = new Stubborn( "Ethernet1" );
   config->requestorIs( "kept", true );
   Ptr copy = offer( config );
   std::pair< char const *, std::function< void() > > const changes[] = {
      { "clamped", [ & ] { copy->l2MtuIs( 20000 ); } },
      { "clamped to what it was", [ & ] { copy->l2MtuIs( 30000 ); } },
      { "ignored", [ & ] { copy->mtuIs( 20000 ); } },
      { "refused", [ & ] { copy->descriptionIs( "no" ); } },
      { "another value under the key", [ & ] { copy->requestorIs( "no", true ); } },
      { "not removed", [ & ] { copy->requestorDel( "kept" ); } },
   };
   for( auto const & [ what, change ] : changes ) {
      SCOPED_TRACE( what );
      change();
      try {
         link->drain();
      } catch( RangeException const & ) { // the program hears of it
      }
      expectEqual( { { config, copy } } );
   }
}

// B has 0 and gets -0: the same, though not in its bytes.
TEST_F( AttrLogFaults, whatIsEqualIsNotSentBack ) {
   Ptr cause = new Errdisable::CauseIntfStatus( "Ethernet1", 0 );
   Ptr copy = offer( cause );
   cause->kivNboAttrLogSa( a().out() )
      ->notificationFlagsIs( Adapter::defaultFlags | Adapter::queueAlways );
   cause->errdisabledTimeIs( 5 );
   cause->errdisabledTimeIs( -0.0 );
   link->drain();
   EXPECT_TRUE( link->records( Link::b ).empty() );
}

// --- references

TEST_F( AttrLogFaults, referencesFollowWhatIsMountedAgain ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr refs = new AllEthPhyIntfConfigDir( "refs" );
   Ptr port = ports->intfConfigIs( "Ethernet1" );
   Ptr other = new EthPhyIntfConfig( "Ethernet2" );
   refs->intfConfigIs( port );
   other->defaultConfigIs( port );
   Ptr copies = offer( ports );
   Ptr refCopies = offer( refs );
   Ptr otherCopy = offer( other );
   for( bool drainBetween : { false, true } ) {
      SCOPED_TRACE( drainBetween );
      a().unmount( ports );
      if( drainBetween ) link->drain();
      copies = offer( ports );
      port->l2MtuIs( port->l2Mtu() + 1 );
      expectEqual( { { ports, copies }, { refs, refCopies }, { other, otherCopy } } );
   }
}

TEST_F( AttrLogFaults, aReferenceNeedsNoOwner ) {
   Ptr defaults = new EthPhyIntfDefaultConfigDir( "defaults" ); // never offered
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   Ptr referred = defaults->defaultIntfConfigIs( "Ethernet1" );
   port->defaultConfigIs( referred );
   Ptr copy = offer( port );
   for( int step = 0; step < 3; ++step ) {
      SCOPED_TRACE( step );
      if( step == 1 ) defaults->defaultIntfConfigDel( "Ethernet1" );
      if( step == 2 )
         port->defaultConfigIs( referred = defaults->defaultIntfConfigIs( "Ethernet1" ) );
      referred->mtuIs( 1500 + step );
      expectEqual( { { port, copy } } );
      EXPECT_TRUE( copy->defaultConfig() );
   }
}

// --- long values

TEST_F( AttrLogFaults, everyLongValueArrives ) {
   std::string const text( 100'000, 'x' );
   Ptr shelf = new Shelf( "shelf" );
   Ptr copy = offer( shelf );
   shelf->titleIs( text );
   shelf->labelIs( Shop::LabelFields{ text, 5, Shop::green } );
   shelf->partIs( "a", Shop::LabelFields{ text, 5, Shop::green } );
   expectEqual( { { shelf, copy } } );
   shelf->titleIs( "" );
   shelf->labelIs( {} );
   shelf->partIs( "a", {} );
   expectEqual( { { shelf, copy } } );
}

TEST_F( AttrLogFaults, aLongValueArrivesUnderALongKey ) {
   Ptr shelf = new Shelf( "shelf" );
   Ptr copy = offer( shelf );
   std::string const text( 100'000, 'x' );
   for( std::size_t length : { 16'000, 17'000, 31'000 } )
      shelf->partIs( std::string( length, 'k' ), Shop::LabelFields{ text, 5, Shop::green } );
   expectEqual( { { shelf, copy } } );
}

// Nobody needs to have asked for it.
TEST_F( AttrLogFaults, whatCannotBeSentIsSaidAloud ) {
   Ptr shelf = new Shelf( "shelf" );
   offer( shelf );
   std::function< void() > const changes[] = {
      [ & ] { shelf->titleIs( std::string( ( 1 << 24 ) + 1, 'x' ) ); },
      [ & ] { shelf->partIs( std::string( 1 << 20, 'x' ), {} ); } };
   for( auto const & change : changes ) {
      testing::internal::CaptureStderr();
      std::string said;
      try {
         change();
         link->drain();
      } catch( std::exception const & e ) {
         said = e.what();
      }
      said += testing::internal::GetCapturedStderr();
      EXPECT_THAT( said, HasSubstr( "too long" ) );
   }
}

// --- what an entity begins with

TEST_F( AttrLogFaults, initialValuesAreThoseOfTheEntityItself ) {
   Ptr shelf = new Shelf( "shelf" );
   shelf->titleIs( "" );
   shelf->labelIs( Shop::LabelFields{ "new", 5, Shop::green } );
   Ptr copy = offer( shelf );
   expectEqual( { { shelf, copy } } );
}

// --- peers of another version

// B gets what A has written, with the types of that name unknown to it.
TEST_F( AttrLogFaults, aPeerThatKnowsTheBaseOnly ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   ports->intfConfigRequestIs( IntfConfigRequest( { "Ethernet1", "cli" } ), true );
   Ptr port = ports->intfConfigIs( "Ethernet1" );
   port->l2MtuIs( 1500 );
   port->requestorIs( "cli", true );
   offer( ports );
   ports->intfConfigIs( "Ethernet2" );
   ports->intfConfigDel( "Ethernet2" );
   port->l2MtuIs( 1600 );
   ports->intfConfigDel( "Ethernet1" );
   port = nullptr;
   link->drain();
   auto records = link->records( Link::a );

   connect();
   heard[ Link::b ].clear();
   for( auto record : records ) {
      std::string_view const known = "EthPhyIntfConfigDir";
      if( auto at = record.bytes.find( known ); at != std::string::npos ) record.bytes[ at ] = 'X';
      EXPECT_NO_THROW( link->inject( Link::a, record.bytes ) ) << record.attribute;
   }
   ASSERT_EQ( heard[ Link::b ].size(), 1 );
   Ptr base = ptrCast< IntfConfigDirBase >( heard[ Link::b ][ 0 ] );
   ASSERT_TRUE( base );
   EXPECT_TRUE( base->intfConfigRequest( IntfConfigRequest( { "Ethernet1", "cli" } ) ) );
}

// A newer program sets values with an enumerator that is not known in B.
TEST_F( AttrLogFaults, whatCannotBeReadIsAnErrorAndNothingElse ) {
   Ptr shelf = new Shelf( "shelf" );
   shelf->partIs( "a", {} );
   Ptr copy = offer( shelf );
   for( bool inCollection : { false, true } ) {
      SCOPED_TRACE( inCollection );
      link->records( Link::a );
      Shop::Label const label = Shop::LabelFields{ "new", 5, Shop::green };
      if( inCollection ) shelf->partIs( "a", label );
      else shelf->labelIs( label );
      a().handleWritable();
      std::string bytes = link->take( Link::a );
      ASSERT_GT( bytes.size(), 2 );
      bytes[ bytes.size() - 2 ] = 99; // the last of the value
      EXPECT_THROW( link->inject( Link::a, bytes ), RangeException );
      link->drain();
      EXPECT_TRUE( link->records( Link::b ).empty() );
      EXPECT_EQ( shelf->label().colour, Shop::green );
      EXPECT_EQ( shelf->part( "a" ) == label, inCollection );
   }
}

TEST_F( AttrLogFaults, unknownNumbersCountWhereTheyAreKept ) {
   Ptr status = new EthPhyIntfStatus( "Ethernet1", nullptr, 1, {}, 0 );
   Ptr copy = offer( status );
   status->loopbackModeSupportedIs( LoopbackMode( 99 ), true );
   EXPECT_THROW( link->drain(), RangeException );
   EXPECT_EQ( b().unknownEnums(), 0 );
   status->loopbackModeIs( LoopbackMode( 99 ) );
   link->drain();
   EXPECT_EQ( b().unknownEnums(), 1 );
}

// What is kept for it has an end, also when each change is about another key.
TEST_F( AttrLogFaults, aPeerThatDoesNotRead ) {
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   Ptr copy = offer( port );
   link->records( Link::a );
   for( int i = 0; i < 100'000; ++i ) {
      port->requestorIs( std::to_string( i ), true );
      port->requestorDel( std::to_string( i ) );
      if( i % 1000 == 0 ) a().handleWritable();
   }
   port->requestorIs( "last", true );
   expectEqual( { { port, copy } } );
   EXPECT_LT( link->records( Link::a ).size(), 20'000 );
}

// --- reconnections

// Two clients that call what they offer alike; the second comes when the first has gone.
TEST_F( AttrLogFaults, copiesAreNotTakenUpByGuess ) {
   Ptr one = new EthPhyIntfConfigDir( "ports" ), two = new EthPhyIntfConfigDir( "ports" );
   one->intfConfigIs( "Ethernet1" );
   Ptr copyOfOne = offer( one );
   connect();
   Ptr copyOfTwo = offer( two );
   EXPECT_NE( copyOfOne, copyOfTwo );
   EXPECT_TRUE( copyOfOne->intfConfig( "Ethernet1" ) );
}

// Whenever that is.
TEST_F( AttrLogFaults, aCopyMayChangeWhileItsStateArrives ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr port = ports->intfConfigIs( "Ethernet1" );
   port->mtuIs( 1500 );
   Ptr copies = offer( ports );
   for( std::size_t cut = 0; cut < 600; cut += 7 ) {
      SCOPED_TRACE( cut );
      connect();
      b().takeUp( copies );
      a().mount( ports );
      link->pass( Link::a, cut );
      copies->intfConfig( "Ethernet1" )->l2MtuIs( cut + 1 );
      copies->intfConfigRequestIs( IntfConfigRequest( { "Ethernet1", "B" } ), cut & 1 );
      expectEqual( { { ports, copies } } );
   }
}

TEST_F( AttrLogFaults, aReferredMemberMayGoWhileItsOwnerIsMountedAgain ) {
   for( std::size_t cut = 0; cut < 600; cut += 7 ) {
      SCOPED_TRACE( cut );
      connect();
      Ptr ports = new EthPhyIntfConfigDir( "ports" );
      Ptr referring = new EthPhyIntfConfig( "Ethernet2" );
      referring->defaultConfigIs( ports->intfConfigIs( "Ethernet1" ) );
      offer( ports );
      Ptr copy = offer( referring );
      a().unmount( ports );
      ports->intfConfig( "Ethernet1" )->l2MtuIs( 1500 );
      a().mount( ports );
      if( cut ) link->pass( Link::a, cut );
      ports->intfConfigDel( "Ethernet1" );
      link->drain();
      expectEqual( { { ports, copyOf( ports ) }, { referring, copy } } );
   }
}

TEST_F( AttrLogFaults, aReferenceFollowsWhileOthersBesideItAreDue ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr refs = new AllEthPhyIntfConfigDir( "refs" );
   refs->intfConfigIs( ports->intfConfigIs( "Ethernet1" ) );
   offer( ports );
   Ptr copies = offer( refs );
   refs->kivNboAttrLogSa( a().out() )
      ->notificationFlagsIs( Adapter::defaultFlags | Adapter::queueAlways );
   refs->intfConfigIs( new EthPhyIntfConfig( "Ethernet2" ) );
   a().unmount( ports );
   a().mount( ports );
   link->drain();
   expectEqual( { { refs, copies }, { ports, copyOf( ports ) } } );
}

// A member ends in A, which hears of the references to it one by one.
TEST_F( AttrLogFaults, allReferencesToWhatHasEndedComeAgain ) {
   for( std::size_t piece = 20; piece < 400; piece += 10 ) {
      SCOPED_TRACE( piece );
      connect();
      Ptr ports = new EthPhyIntfConfigDir( "ports" );
      Ptr all = new AllEthPhyIntfConfigDir( "all" );
      Ptr intfs = new EthIntfConfigDir( "intfs" );
      ports->intfConfigIs( "Ethernet1" );
      Ptr copies = offer( ports );
      Ptr allCopies = offer( all );
      Ptr intfCopies = offer( intfs );
      Ptr port = copies->intfConfigDel( "Ethernet1" );
      allCopies->intfConfigIs( port );
      for( int i = 0; i < 9; ++i )
         allCopies->intfConfigRequestIs( { { "Ethernet1", "B" } }, i & 1 );
      intfCopies->intfConfigIs( port );
      while( link->pass( Link::b, piece ) | link->pass( Link::a ) ) {
      }
      expectEqual( { { ports, copies }, { all, allCopies }, { intfs, intfCopies } } );
   }
}

// They come again together, not once for each that was refused.
TEST_F( AttrLogFaults, manyReferencesToWhatHasJustEnded ) {
   constexpr int n = 2000;
   auto id = []( int i ) { return Ostel::IntfId( "Ethernet" + std::to_string( i + 1 ) ); };
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr refs = new AllEthPhyIntfConfigDir( "refs" );
   Ptr copies = offer( ports );
   Ptr refCopies = offer( refs );
   a().out()->limitIs( 1 << 26 );
   for( int i = 0; i < n; ++i ) copies->intfConfigIs( id( i ) );
   link->drain();
   link->records( Link::a );
   std::vector< Ptr< EthPhyIntfConfig > > held;
   for( int i = 0; i < n; ++i ) held.push_back( ports->intfConfig( id( i ) ) );
   copies->intfConfigDelAll();
   for( auto const & port : held ) refs->intfConfigIs( port );
   expectEqual( { { ports, copies }, { refs, refCopies } } );
   EXPECT_LT( link->records( Link::a ).size(), 10 * n );
}

// Both ends have the references; one of them sends these again.
TEST_F( AttrLogFaults, referencesToWhatHasLeftFollowFromOneEnd ) {
   Ptr defaults = new EthPhyIntfDefaultConfigDir( "defaults" );
   Ptr refs = new EthIntfConfigDir( "refs" );
   refs->intfConfigIs( defaults->defaultIntfConfigIs( "Ethernet1" ) );
   offer( defaults );
   Ptr copies = offer( refs );
   a().unmount( defaults );
   defaults->defaultIntfConfigDel( "Ethernet1" );
   heard[ Link::b ].clear(); // B lets its copy go
   expectEqual( { { refs, copies } } );
   refs->intfConfig( "Ethernet1" )->l2MtuIs( 1500 );
   expectEqual( { { refs, copies } } );
}

TEST_F( AttrLogFaults, whatIsTakenOffBeforeItIsSentIsNotOffered ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   a().mount( ports );
   a().unmount( ports );
   link->drain();
   EXPECT_FALSE( ports->kivNboAttrLogSa( a().out() ) );
   EXPECT_TRUE( link->records( Link::a ).empty() );
}

// B has something to send of a member when it hears that this has ended; its removal follows later.
TEST_F( AttrLogFaults, whatHasEndedIsNotAnnouncedAgain ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   ports->intfConfigIs( "Ethernet1" );
   Ptr copies = offer( ports );
   Ptr copy = copies->intfConfig( "Ethernet1" );
   ports->kivNboAttrLogSa( a().out() )->notificationFlagsIs( Adapter::defaultFlags | 0x20 );
   copy->kivNboAttrLogSa( b().out() )
      ->notificationFlagsIs( Adapter::defaultFlags | Adapter::queueAlways );
   copy->l2MtuIs( 1500 );
   ports->intfConfigDel( "Ethernet1" );
   link->pass( Link::a );
   link->drain();
   ports->kivNboAttrLogSa( a().out() )->notificationFlagsIs( Adapter::defaultFlags );
   expectEqual( { { ports, copies } } );
   EXPECT_FALSE( ports->intfConfig( "Ethernet1" ) );
}

TEST_F( AttrLogFaults, whatIsOfferedToBeReadIsSetBackInLookedUpMembersToo ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr copies = offer( ports );
   ports->kivNboAttrLogSa( a().out() )
      ->notificationFlagsIs( Adapter::defaultFlags | Adapter::readOnlyProxy );
   ports->intfConfigIs( "Ethernet1" );
   copies->intfConfigIs( "Ethernet1" );
   EXPECT_NO_THROW( link->drain() ); // to look up is not to write
   ports->intfConfigIs( "Ethernet2" );
   copies->intfConfigIs( "Ethernet2" )->l2MtuIs( 9000 );
   EXPECT_THROW( link->drain(), InternalException );
   expectEqual( { { ports, copies } } );
   EXPECT_EQ( ports->intfConfig( "Ethernet2" )->l2Mtu(), 0 );
}

TEST_F( AttrLogFaults, aReferredMemberNeedsNoOwnerThatIsHeldBack ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   Ptr refs = new AllEthPhyIntfConfigDir( "refs" );
   offer( ports );
   Ptr copies = offer( refs );
   ports->kivNboAttrLogSa( a().out() )->notificationFlagsIs( Adapter::defaultFlags | 0x20 );
   refs->intfConfigIs( ports->intfConfigIs( "Ethernet1" ) );
   link->drain();
   a().unmount( ports );
   expectEqual( { { refs, copies } } );
}

// It has been on the stream before, because something refers to it.
TEST_F( AttrLogFaults, aChangeMeetsTheOfferOfWhatIsThereAlready ) {
   Ptr refs = new AllEthPhyIntfConfigDir( "refs" );
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   refs->intfConfigIs( port );
   Ptr copies = offer( refs );
   copies->intfConfig( "Ethernet1" )->l2MtuIs( 1500 );
   a().mount( port );
   expectEqual( { { refs, copies } } );
   EXPECT_EQ( port->l2Mtu(), 1500 );
   EXPECT_EQ( heard[ Link::b ].size(), 2 );
}

// A program is told of what is offered to it, not of all that it refers to.
TEST_F( AttrLogFaults, onlyWhatIsMountedIsOffered ) {
   Ptr refs = new AllEthPhyIntfConfigDir( "refs" );
   refs->intfConfigIs( new EthPhyIntfConfig( "Ethernet1" ) );
   refs->intfConfig( "Ethernet1" )->defaultConfigIs( new EthPhyIntfConfig( "Ethernet2" ) );
   Ptr copies = offer( refs );
   EXPECT_EQ( heard[ Link::b ].size(), 1 );
   expectEqual( { { refs, copies } } );
}

} // namespace
