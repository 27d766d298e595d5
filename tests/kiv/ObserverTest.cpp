// Who hears of a change, in which order, and what an observer may do while it is told.
#include "TraceLines.h"

#include <EthIntf.h>

#include <gmock/gmock.h>

using namespace Interface;
using namespace Kiv;
using testing::ElementsAre, testing::IsEmpty;

namespace {

using Heard = std::vector< std::string >;
using Action = std::function< void() >;

// Writes each call it gets into a list shared with the test, as its name plus a word for the kind
// of call, so that one list shows the order among several watchers. The list is held by reference
// and written even in the destructor, so it must outlive the watcher. react and atZero let a test
// act from inside a notification.
struct Watcher : EthIntfConfig::NotifieeConst {
   Watcher( Heard & heard, std::string name, Ptr< Entity > const & entity, bool isAdapter = false )
      : heard( heard ), is( name ), isAdapter( isAdapter ) {
      notifierIs( entity );
   }
   ~Watcher() { heard.push_back( is + " ends" ); }

   void onL2Mtu() override {
      // The name is noted before react runs, so whatever react causes appears after it in the
      // list.
      heard.push_back( is );
      if( react ) react();
   }
   void onIsNondestructing() override { heard.push_back( is + " nondestructing" ); }
   void onZeroReferences() override {
      heard.push_back( is + " zero" );
      if( atZero ) atZero();
   }
   // The id tells what failed: 391 when onL2Mtu threw, 5 when onZeroReferences did. With isFatal
   // the hook itself throws, which ends the notification.
   void onNotificationException( AttributeId id ) override {
      heard.push_back( is + " failed " + std::to_string( id ) );
      if( isFatal ) throw std::runtime_error( "enough" );
   }
   bool isStreamAdapter() const override { return isAdapter; }

   Heard & heard;
   std::string is;
   bool isAdapter, isFatal = false;
   Action react, atZero;
};

struct Observers : testing::Test {
   Heard heard;
   Ptr< EthIntfConfig > config = new EthIntfConfig( "Ethernet1" ),
                        other = new EthIntfConfig( "Ethernet2" );

   Ptr< Watcher > watcher( std::string name, bool isAdapter = false ) {
      return new Watcher( heard, name, config, isAdapter );
   }
   Heard hear() {
      heard.clear();
      // Adding one makes this a real change; setting the value that is already there would tell
      // nobody.
      config->l2MtuIs( config->l2Mtu() + 1 );
      return std::exchange( heard, {} );
   }
};

TEST_F( Observers, adaptersHearFirstAndTheNewestOfThemBeforeAll ) {
   Ptr a = watcher( "A" ), p = watcher( "P", true ), b = watcher( "B" ), q = watcher( "Q", true );
   EXPECT_THAT( hear(), ElementsAre( "Q", "P", "A", "B" ) );
   // Switching off and on is like joining anew. A goes behind B, while P becomes the newest
   // adapter and moves ahead of Q.
   for( auto const & w : { a, p } ) {
      w->hasNotificationActiveIs( false );
      w->hasNotificationActiveIs( true );
   }
   EXPECT_THAT( hear(), ElementsAre( "P", "Q", "B", "A" ) );
   config->l2MtuIs( config->l2Mtu() );
   EXPECT_THAT( heard, IsEmpty() );
}

TEST_F( Observers, areToldWhileRegisteredAndActive ) {
   Ptr w = watcher( "W" );
   Ptr dir = new EthIntfConfigDir( "d" );
   auto registered = [ & ]( bool on ) {
      // The inner lambda captures by copy because on is gone once the helper has returned, long
      // before the step runs.
      return Action( [ = ] { w->isRegisteredNotifieeIs( on ); } );
   };
   auto active = [ & ]( bool on ) { return Action( [ = ] { w->hasNotificationActiveIs( on ); } ); };
   auto marked = [ & ]( bool on ) { return Action( [ = ] { w->kivDoZombieReactors( on ); } ); };
   auto observes = [ & ]( PtrInterface const * e ) {
      return Action( [ = ] { w->notifierIs( e ); } );
   };

   // each step goes on from the one before
   struct {
      // These settings are no counters: marking twice is undone by unmarking once. Nor does
      // switching off while unregistered last, since the next registration hears again.
      Action step;
      bool hears;
   } const steps[]{
      { registered( false ), false },
      { active( false ), false },
      { active( true ), false }, // as before
      { registered( true ), true },
      { registered( true ), true },
      { active( false ), false },
      { active( true ), true },
      { marked( true ), false },
      { marked( true ), false },
      { marked( false ), true },
      { observes( other.get() ), false },
      { observes( config.get() ), true },
      { observes( dir.get() ), false }, // of no type that it can observe
      { observes( config.get() ), true },
      { observes( nullptr ), false },
      { registered( false ), false },
      { observes( config.get() ), false },
      { active( false ), false },
      { registered( true ), true },
      { active( true ), true }, // registered meanwhile: stays so
   };
   for( auto const & s : steps ) {
      s.step();
      EXPECT_EQ( hear(), s.hears ? Heard{ "W" } : Heard{} ) << "step " << &s - steps;
   }
   // One reference is the fixture's and one is the watcher's; the steps hold bare pointers. The
   // watcher gave up its reference to other when it moved on.
   EXPECT_EQ( config->references(), 2 );
   EXPECT_EQ( other->references(), 1 );
}

TEST_F( Observers, hearWhatTheirOwnTypeKnows ) {
   // An observer written for the base type IntfConfig can watch an EthIntfConfig. It has an
   // operation for mtu but none for l2Mtu, so it counts one of the two changes below.
   struct Base : IntfConfig::NotifieeConst {
      void onMtu() override { ++heard; }
      int heard = 0;
   };
   Ptr base = new Base;
   base->notifierIs( config );
   // Only the watcher holds this entity, so the test reaches it through notifier.
   Ptr derived = new Watcher( heard, "D", new EthPhyIntfConfig( "Ethernet3" ) );
   config->mtuIs( 1 );
   config->l2MtuIs( 1 ); // nothing that it has an operation for
   EXPECT_EQ( base->heard, 1 );
   EXPECT_EQ( base->name(), "Ethernet1" );
   static_cast< EthIntfConfig & >( *derived->notifier() ).l2MtuIs( 1 );
   EXPECT_THAT( heard, ElementsAre( "D" ) );
}

TEST_F( Observers, areToldOfSettersWithAnotherTableOfTheType ) {
   Ptr w = watcher( "W" );
   // A copy of the table stands for the same type at another address. The row names the copy as
   // its owner, so w hears of it only if types aren't told apart by address.
   TypeInfo const ofPlugin = EthIntfConfig::typeInfo;
   Attribute row = *ofPlugin.attribute( "l2Mtu" );
   row.owner = &ofPlugin;
   w->changed( *config, row, nullptr );
   EXPECT_THAT( heard, ElementsAre( "W" ) );
}

// What the first of three observers does when it is told.
TEST_F( Observers, mayChangeTheObserversWhileTheyAreTold ) {
   Ptr< Watcher > a, b, c, added;
   struct {
      char const * what;
      Action react;
      // B, unregistered in A's turn, is still told this time, and the added N has to wait for the
      // next change. Releasing B or moving it to another entity does cost it its turn.
      Heard expected;
   } const cases[]{
      { "unregisters the next", [ & ] { b->isRegisteredNotifieeIs( false ); }, { "A", "B", "C" } },
      { "releases the next", [ & ] { b = nullptr; }, { "A", "B ends", "C" } },
      { "moves the next elsewhere", [ & ] { b->notifierIs( other ); }, { "A", "C" } },
      { "releases itself", [ & ] { a = nullptr; }, { "A", "A ends", "B", "C" } },
      { "detaches itself", [ & ] { a->notifierIs( nullptr ); }, { "A", "B", "C" } },
      { "adds one", [ & ] { added = watcher( "N" ); }, { "A", "B", "C" } },
      { "throws", [] { throw 1; }, { "A", "A failed 391", "B", "C" } },
      { "throws, once released",
        [ & ] {
           // A is released before the throw but still gets its exception hook, and ends only after
           // that.
           a = nullptr;
           throw 1;
        },
        { "A", "A failed 391", "A ends", "B", "C" } } };
   for( auto const & k : cases ) {
      a = watcher( "A" ), b = watcher( "B" ), c = watcher( "C" );
      a->react = k.react;
      EXPECT_EQ( hear(), k.expected ) << k.what;
      // Leaves no observer for the next case. The ends that this may write are cleared by the next
      // hear().
      a = b = c = added = nullptr;
   }
}

// Each reaction changes the entity once more, so that notifications are nested.
TEST_F( Observers, endAtOnceHoweverManyNotificationsAreUnderWay ) {
   Ptr a = watcher( "A" ), b = watcher( "B" ), c = watcher( "C" ), d = watcher( "D" );
   int depth = 0;
   auto changeAgain = [ & ] { config->l2MtuIs( config->l2Mtu() + 1 ); };
   a->react = [ & ] {
      // Three notifications are nested when B and C are let go in the innermost one. Neither is
      // being told, so both end at once, and all three notifications pass over them and go on to
      // D.
      if( ++depth < 3 ) return changeAgain();
      b = nullptr;
      c->notifierIs( other );
      c = nullptr; // while it observes something else
   };
   EXPECT_THAT( hear(), ElementsAre( "A", "A", "A", "B ends", "C ends", "D", "D", "D" ) );
}

// The one that is being told hears nothing more once it is let go, here or while it is elsewhere.
TEST_F( Observers, areLetGoInTheirOwnTurn ) {
   for( Ptr< Entity > const & next : { Ptr< Entity >(), Ptr< Entity >( other ) } ) {
      Ptr a = watcher( "A" ), b = watcher( "B" );
      a->react = [ & ] {
         if( next ) a->notifierIs( next );
         a = nullptr;
         // A gets neither change, wherever it is now. The first B in the list comes from this
         // nested change, the last from the outer one, after A has ended.
         for( auto const & port : { config, other } ) port->l2MtuIs( port->l2Mtu() + 1 );
         heard.push_back( "A returns" );
      };
      EXPECT_THAT( hear(), ElementsAre( "A", "B", "A returns", "A ends", "B" ) );
   }
}

TEST_F( Observers, mayCauseNotificationsBeforeAnyoneHoldsThemAndWhenNobodyDoesAnyMore ) {
   struct Busy : Watcher {
      Busy( Heard & heard, Ptr< EthIntfConfig > const & port ) : Watcher( heard, "B", port ) {
         // No Ptr holds the new object yet, so being told here must not end it. In this body the
         // virtual call already reaches Busy::onL2Mtu.
         port->l2MtuIs( port->l2Mtu() + 1 );
      }
      // In this body the object is still a Busy, so a notification would reach onMtu. The list
      // must show that none arrives.
      ~Busy() { notifier()->mtuIs( notifier()->mtu() + 1 ); }
      void onL2Mtu() override { heard.push_back( "B in time" ); }
      void onMtu() override { heard.push_back( "B too late" ); }
   };
   Ptr a = watcher( "A" );
   Ptr busy = new Busy( heard, config );
   EXPECT_THAT( heard, ElementsAre( "A", "B in time" ) );
   busy = nullptr;
   EXPECT_THAT( heard, ElementsAre( "A", "B in time", "B ends" ) );
}

TEST_F( Observers, thatFailInTheirExceptionHookEndTheNotification ) {
   Ptr a = watcher( "A" ), b = watcher( "B" );
   a->react = [] { throw 1; };
   a->isFatal = true;
   EXPECT_THROW( config->l2MtuIs( 5 ), std::runtime_error );
   // The new value stays although the setter threw, and B was never told.
   EXPECT_EQ( config->l2Mtu(), 5 );
   EXPECT_THAT( heard, ElementsAre( "A", "A failed 391" ) );
   heard.clear();
   for( auto const & w : { a, b } ) w->isWeakReferenceIs( true );
   // isFatal is still set, so the hook throws again, but this time nothing gets out of the
   // assignment. B misses its zero call and yet loses its notifier.
   a->atZero = [] { throw 1; };
   config = nullptr; // this cannot fail
   EXPECT_THAT( heard, ElementsAre( "A zero", "A failed 5" ) );
   EXPECT_EQ( b->notifier(), nullptr );
}

TEST_F( Observers, areToldHoweverMany ) {
   std::vector< Ptr< Watcher > > many;
   Heard names;
   for( int i = 0; i < 20; ++i )
      many.push_back( watcher( names.emplace_back( std::to_string( i ) ) ) );
   EXPECT_EQ( hear(), names );
   many[ 3 ]->react = [ & ] { many[ 4 ] = many[ 15 ] = nullptr; };
   // 18 watchers write their names, and 4 and 15 write their ends: 20 entries again.
   EXPECT_EQ( hear().size(), 20 ); // two of them end instead of being told
}

// --- the end of an entity

TEST_F( Observers, keepTheirEntityUnlessTheyAreWeak ) {
   Ptr strong = watcher( "S" ), weak = watcher( "W" ), idle = watcher( "I" );
   for( auto const & w : { weak, idle } ) w->isWeakReferenceIs( true );
   idle->isRegisteredNotifieeIs( false );
   // The fixture and strong hold the entity; the two weak watchers don't count.
   EXPECT_EQ( config->references(), 2 );
   config = nullptr;
   EXPECT_EQ( strong->notifier()->name(), "Ethernet1" );
   EXPECT_THAT( heard, IsEmpty() );

   strong->notifierIs( nullptr );
   EXPECT_THAT( heard, ElementsAre( "W zero" ) );
   for( auto const & w : { strong, weak, idle } ) {
      EXPECT_EQ( w->notifier(), nullptr );
      EXPECT_EQ( w->name(), "" );
   }
   config = other;
   weak->notifierIs( config );
   EXPECT_THAT( hear(), ElementsAre( "W" ) );
   // config and other point to the same entity now, and weak adds nothing.
   EXPECT_EQ( config->references(), 2 );
}

TEST_F( Observers, mayDropTheLastReferenceToWhatTellsThem ) {
   Ptr a = watcher( "A" ), b = watcher( "B" );
   for( auto const & w : { a, b } ) w->isWeakReferenceIs( true );
   // This drops the last reference in the middle of the notification. The entity has to last until
   // B has been told; the zero calls follow.
   a->react = [ & ] { config = nullptr; };
   config->l2MtuIs( 1 );
   EXPECT_THAT( heard, ElementsAre( "A", "B", "A zero", "B zero" ) );
   EXPECT_EQ( b->notifier(), nullptr );
}

TEST_F( Observers, thatSayNothingOfTheirExceptionsHaveThemTraced ) {
   struct Careless : EthIntfConfig::NotifieeConst {
      void onL2Mtu() override { react(); }
      Action react;
   };
   EXPECT_EQ( TraceHandle::levelIs( "Observer", 0 ), 0 ); // on, before anyone asks for it
   TraceLines traced( "Observer" );
   Ptr careless = new Careless;
   careless->notifierIs( config );
   struct {
      Action react;
      char const * expected;
   } const cases[]{ { [] { throw std::runtime_error( "too much" ); },
                      "an observer of EthIntfConfig Ethernet1, l2Mtu threw: too much" },
                    { [] { throw 1; }, "an observer of EthIntfConfig Ethernet1, l2Mtu threw: "
                                       "something that is no std::exception" },
                    { [ & ] {
                        // Having left, the observer has no entity or attribute to name in the
                        // trace. It stays detached, so this case has to be the last.
                        careless->notifierIs( nullptr );
                        throw std::runtime_error( "left" );
                     },
                      "an observer of an entity that it has left threw: left" } };
   for( auto const & c : cases ) {
      careless->react = c.react;
      hear();
      EXPECT_THAT( traced.take(),
                   ElementsAre( std::string( "0 onNotificationException: " ) + c.expected ) );
   }
}

TEST_F( Observers, mayKeepADyingEntity ) {
   Ptr w = watcher( "W" );
   w->isWeakReferenceIs( true );
   Ptr< EthIntfConfig > kept;
   // Taking a Ptr in the zero call brings the entity back: it goes on notifying, and a later
   // release makes a second zero call.
   w->atZero = [ & ] { kept = static_cast< EthIntfConfig * >( w->notifier().get() ); };
   config = nullptr;
   ASSERT_EQ( kept->references(), 1 );
   kept->l2MtuIs( 1 );
   // With atZero still set, the next release would keep the entity once more.
   w->atZero = nullptr;
   kept = nullptr;
   EXPECT_THAT( heard, ElementsAre( "W zero", "W", "W zero" ) );
   EXPECT_EQ( w->notifier(), nullptr );
}

TEST_F( Observers, hearWhetherAnEntityOutlivesItsPointers ) {
   Ptr w = watcher( "W" );
   w->isWeakReferenceIs( true );
   // A bare pointer is enough while the entity is nondestructing, as it then survives without a
   // Ptr.
   EthIntfConfig * bare = config.get();
   // The second call changes nothing and so isn't heard.
   for( bool on : { true, true } ) config->isNondestructingIs( on );
   config = nullptr;
   EXPECT_THAT( heard, ElementsAre( "W nondestructing" ) );
   EXPECT_EQ( w->notifier()->name(), "Ethernet1" );
   // No Ptr is left, so after telling W of the change this ends the entity, and bare must not be
   // used again.
   bare->isNondestructingIs( false );
   EXPECT_THAT( heard, ElementsAre( "W nondestructing", "W nondestructing", "W zero" ) );
   EXPECT_EQ( w->notifier(), nullptr );
}

} // namespace
