// The three kinds of collections, on the directories of port configurations.
#include "Reflect.h"

#include <EthIntf.h>
#include <EthIntfCapabilities.h>
#include <kiv/Dir.h>

#include <gmock/gmock.h>

#include <bitset>
#include <map>
#include <random>

using namespace Interface;
using namespace Kiv;
using Ostel::IntfId;
using testing::ElementsAre, testing::ElementsAreArray, testing::IsEmpty;

namespace {

using Ports = std::vector< IntfId >;

// Hears of the ports of a directory, and looks each up.
template< class Dir > struct Watcher : Dir::NotifieeConst {
   explicit Watcher( Ptr< Dir > const & dir ) { this->notifierIs( dir ); }
   void onIntfConfig( IntfId key ) override {
      ( this->notifier()->intfConfig( key ) ? present : gone ).push_back( key );
      if( react ) react( key );
   }
   void onNotificationException( AttributeId id ) override { failed = id; }

   Ports present, gone;
   std::function< void( IntfId ) > react;
   AttributeId failed = 0;
};

Ports ports( int n ) {
   Ports all;
   for( int i = 1; i <= n; ++i ) all.push_back( "Ethernet" + std::to_string( i ) );
   return all;
}
// Ascending by the hash read backwards, then by the key.
Ports inOrder( Ports keys ) {
   auto place = []( IntfId key ) {
      std::string bits = std::bitset< 32 >( key.hash() ).to_string();
      return std::pair( std::string( bits.rbegin(), bits.rend() ), key );
   };
   std::ranges::sort( keys, {}, place );
   return keys;
}
Ports keysOf( auto const & members ) {
   Ports keys;
   for( auto const & m : members ) keys.push_back( m->intfId() );
   return keys;
}

// A key among others of the same hash, or of one that differs in few bits.
struct Crowded {
   U32 number = 0;
   U32 hash() const { return number % 3 * 0x40000000 + number % 7; }
   auto operator<=>( Crowded const & ) const = default;
};

TEST( HashMap, isAnOrderedMapHoweverItGrowsAndShrinks ) {
   auto place = []( Crowded key ) { return std::pair( bitReversed( key.hash() ), key ); };
   HashMap< U32, Crowded > map;
   std::map< std::pair< U32, Crowded >, U32 > expected;
   std::mt19937 random( 1 );
   U32 version = 0, removed = 0;
   for( U32 step = 0; step < 20'000; ++step ) {
      Crowded const key{ static_cast< U32 >( random() % 200 ) };
      auto const at = expected.find( place( key ) );
      U32 const * found = map.find( key );
      ASSERT_EQ( found != nullptr, at != expected.end() );
      bool const fills = step / 1000 % 2 == 0;
      if( found ) {
         ASSERT_EQ( *found, at->second );
         if( fills && random() % 4 ) continue;
         ASSERT_TRUE( map.remove( key, removed ) );
         ASSERT_EQ( removed, at->second );
         expected.erase( at );
      } else {
         ASSERT_FALSE( map.remove( key, removed ) );
         if( !fills && random() % 4 ) continue;
         map.insert( key, step );
         expected.emplace( place( key ), step );
      }
      ASSERT_EQ( map.version(), ++version );
      ASSERT_EQ( map.size(), expected.size() );
      auto const next = expected.upper_bound( place( key ) );
      auto const after = map.after( key );
      ASSERT_EQ( bool( after ), next != expected.end() );
      if( after ) {
         ASSERT_EQ( after.key(), next->first.second );
      }
      if( step % 100 ) continue;
      auto all = expected.begin();
      for( U32 value : map ) ASSERT_EQ( value, ( all++ )->second );
      ASSERT_EQ( all, expected.end() );
   }
}

struct Owning : testing::Test {
   Ptr< EthPhyIntfConfigDir > dir = ethPhyIntfConfigDirFactory( "ports" );
   Ptr< Watcher< EthPhyIntfConfigDir > > watcher = new Watcher( dir );
   IntfId const key = "Ethernet7";
};

TEST_F( Owning, makesMembersFromTheirKeys ) {
   Ptr< EthPhyIntfConfig > port = dir->intfConfigIs( key );
   EXPECT_EQ( dir->intfConfigIs( key ), port );
   EXPECT_THAT( watcher->present, ElementsAre( key ) );
   EXPECT_EQ( port->parent(), dir );
   EXPECT_EQ( port->parentAttrId(), 386 );
   EXPECT_EQ( port->fullName(), "ports/Ethernet7" );

   IntfId silent = "Ethernet8";
   Ptr made = dir->newIntfConfig( silent );
   EXPECT_EQ( dir->intfConfig( silent ), made );
   EXPECT_EQ( dir->newIntfConfig( key ), port ); // never twice
   EXPECT_EQ( made->parent(), dir );
   dir->intfConfigNotify( silent );
   EXPECT_THAT( watcher->present, ElementsAre( key, silent ) );

   EXPECT_EQ( dir->intfConfigDel( key ), port );
   EXPECT_EQ( port->parent(), nullptr );
   EXPECT_EQ( dir->intfConfigDel( key ), nullptr );
   EXPECT_EQ( dir->intfConfigDel( dir->intfConfig().end() ), nullptr );
   EXPECT_EQ( dir->intfConfigDel( dir->intfConfig().begin() )->intfId(), silent );
   EXPECT_THAT( watcher->gone, ElementsAre( key, silent ) );

   watcher->react = []( IntfId ) { throw 1; };
   dir->intfConfigIs( key );
   EXPECT_EQ( watcher->failed, 386 );
}

// What is found in a const directory is const as well.
template< class Dir > using Found = decltype( std::declval< Dir & >().intfConfig( IntfId() ) );
static_assert( std::same_as< Found< EthPhyIntfConfigDir >, Ptr< EthPhyIntfConfig > > );
static_assert( std::same_as< Found< EthPhyIntfConfigDir const >, Ptr< EthPhyIntfConfig const > > );

template< class Dir > using Walked = decltype( *std::declval< Dir & >().intfConfig().begin() );
static_assert( std::same_as< Walked< EthPhyIntfConfigDir >, Ptr< EthPhyIntfConfig > const & > );
static_assert( std::same_as< Walked< EthPhyIntfConfigDir const >, Ptr< EthPhyIntfConfig const > > );

TEST_F( Owning, keepsItsOrderHoweverItIsFilled ) {
   Ports all = ports( 200 ), expected = inOrder( all );
   for( IntfId k : all ) dir->intfConfigIs( k );
   EXPECT_EQ( keysOf( dir->intfConfig() ), expected );
   EXPECT_EQ( keysOf( std::as_const( *dir ).intfConfig() ), expected );
   // whole and in part, as standard containers and algorithms take them
   auto const isWanted = [ & ]( auto const & port ) { return port->intfId() == expected[ 7 ]; };
   auto needStandard = [ & ]( auto const & all ) {
      std::vector const members( all.begin(), all.end() );
      EXPECT_TRUE( isWanted( members.at( 7 ) ) );
      EXPECT_EQ( std::distance( all.begin(), std::ranges::find_if( all, isWanted ) ), 7 );
   };
   needStandard( dir->intfConfig() );
   needStandard( std::as_const( *dir ).intfConfig() );
   U32 version = dir->intfConfig().version();
   dir->intfConfigDelAll();
   EXPECT_EQ( watcher->gone, expected );
   EXPECT_EQ( dir->intfConfig().size(), 0 );
   EXPECT_NE( dir->intfConfig().version(), version );
   for( ; !all.empty(); all.pop_back() ) dir->intfConfigIs( all.back() );
   EXPECT_EQ( keysOf( dir->intfConfig() ), expected );
}

TEST_F( Owning, isWalkedWhileItChanges ) {
   Ports order = inOrder( ports( 9 ) );
   for( int i : { 2, 4, 6, 8 } ) dir->intfConfigIs( order[ i ] );
   Ports seen;
   for( auto const & port : dir->intfConfig() ) {
      seen.push_back( port->intfId() );
      if( port->intfId() != order[ 4 ] ) continue;
      for( int i : { 2, 4, 6 } ) dir->intfConfigDel( order[ i ] );
      for( int i : { 3, 5, 7 } ) dir->intfConfigIs( order[ i ] );
      EXPECT_EQ( port->intfId(), order[ 4 ] ); // held
   }
   EXPECT_THAT( seen, ElementsAre( order[ 2 ], order[ 4 ], order[ 5 ], order[ 7 ], order[ 8 ] ) );
}

TEST_F( Owning, isEmptiedOnceThroughThoughObserversRefillIt ) {
   Ports order = inOrder( ports( 3 ) );
   for( IntfId k : order ) dir->intfConfigIs( k );
   watcher->react = [ & ]( IntfId k ) {
      if( !dir->intfConfig( k ) ) dir->newIntfConfig( k );
   };
   dir->intfConfigDelAll();
   EXPECT_EQ( watcher->gone, order );
   EXPECT_EQ( dir->intfConfig().size(), 3 );
}

TEST_F( Owning, endsWithItsMembersWhileItsObserversHear ) {
   watcher->isWeakReferenceIs( true );
   Ports order = inOrder( ports( 3 ) );
   for( IntfId k : order ) dir->intfConfigIs( k );
   Ptr outlives = dir->intfConfig( order[ 0 ] ), reborn = outlives;
   Ptr< EthPhyIntfConfigDir > kept;
   watcher->react = [ & ]( IntfId k ) {
      if( k == order[ 1 ] ) kept = watcher->notifier();
   };
   dir = nullptr;
   EXPECT_EQ( watcher->gone, order );
   EXPECT_EQ( outlives->parent(), nullptr );
   ASSERT_TRUE( kept );
   EXPECT_EQ( kept->references(), 1 );
   EXPECT_EQ( kept->intfConfig().size(), 0 );

   // what observers still insert ends with it as well
   kept->intfConfigIs( order[ 0 ] );
   watcher->react = [ & ]( IntfId k ) { reborn = watcher->notifier()->newIntfConfig( k ); };
   kept = nullptr;
   EXPECT_EQ( watcher->notifier(), nullptr );
   EXPECT_EQ( reborn->intfId(), order[ 0 ] );
   EXPECT_EQ( reborn->parent(), nullptr );
}

// --- references

TEST( Referring, holdsWhatLivesElsewhere ) {
   IntfId const key = "Ethernet7";
   Ptr dir = ethIntfConfigDirFactory( "all" );
   Ptr watcher = new Watcher( dir );
   Ptr port = new EthIntfConfig( key ), twin = new EthIntfConfig( key );
   Ptr home = new EthPhyIntfConfigDir( "home" );
   port->parentIs( home.get() );
   for( auto const & p : { port, port, twin, port } ) {
      dir->intfConfigIs( p );
      EXPECT_EQ( dir->intfConfig( key ), p );
   }
   EXPECT_THAT( watcher->present, ElementsAre( key, key, key ) );
   EXPECT_EQ( twin->references(), 1 );
   EXPECT_EQ( dir->intfConfigDel( key ), port );
   EXPECT_EQ( dir->intfConfigDel( key ), nullptr );
   EXPECT_THAT( watcher->gone, ElementsAre( key ) );
   EXPECT_EQ( port->parent(), home );

   dir->newIntfConfig( port );
   EXPECT_EQ( dir->intfConfigDel( dir->intfConfig().begin() ), port );
   EXPECT_EQ( watcher->gone.size(), 2 );

   dir->newIntfConfig( port );
   watcher->isWeakReferenceIs( true );
   dir = nullptr; // silently
   EXPECT_EQ( watcher->gone.size(), 2 );
   EXPECT_EQ( port->references(), 1 );
   port->parentIs( nullptr );
}

TEST( Referring, refusesNothingAndWhatIsThere ) {
   IntfId const key = "Ethernet7";
   Ptr dir = ethIntfConfigDirFactory( "all" );
   Ptr watcher = new Watcher( dir );
   Ptr port = new EthIntfConfig( key ), twin = new EthIntfConfig( key );
   char const * text = "null _intfConfig parameter to mutator for "
                       "Interface::EthIntfConfigDir::intfConfig not allowed\"";
   EXPECT_EQ( errorOf( [ & ] { dir->intfConfigIs( nullptr ); } ), text );
   EXPECT_EQ( errorOf( [ & ] { dir->newIntfConfig( nullptr ); } ), text );
   EXPECT_EQ( errorOf( [ & ] { dir->intfConfigNew( nullptr ); } ), text );
   EXPECT_THAT( watcher->present, IsEmpty() );
   dir->intfConfigNew( port );
   for( auto const & p : { port, twin } )
      EXPECT_EQ( errorOf< NameInUseException >( [ & ] { dir->intfConfigNew( p ); } ),
                 "'Ethernet7'" );
   EXPECT_EQ( dir->intfConfig( key ), port );
   EXPECT_THAT( watcher->present, ElementsAre( key ) );
}

// An entity with several collections of the same members.
struct House : EntityType< House, Entity > {
   struct NotifieeConst : ObserverOf< House, Entity > {
      virtual void onRoom( Name ) {}
      virtual void onCellar( Name ) {}
      virtual void onFavourite( Name ) {}
   };
   using Rooms = Owned< Dir, &Entity::name >;
   using Favourites = Kiv::References< Dir, &Entity::name >;

   explicit House( Name name ) : EntityType( name ) {}

   static TypeInfo const typeInfo;
   static Attribute const & row( std::string_view name ) { return *typeInfo.attribute( name ); }

   Rooms room{ *this, row( "room" ) }, cellar{ *this, row( "cellar" ) };
   Favourites favourite{ *this, row( "favourite" ) };
};

constexpr Rows rows{
   std::array{ entities< House, House::Rooms, &House::NotifieeConst::onRoom >( 258 ),
               entities< House, House::Rooms, &House::NotifieeConst::onCellar >( 259 ),
               entities< House, House::Favourites, &House::NotifieeConst::onFavourite >( 260 ) } };
constinit TypeInfo const House::typeInfo = entityInfo< House, Name >( rows, nullptr, { "name" } );

TEST( House, keepsItsRoomsWhateverElseRefersToThem ) {
   Ptr house = new House( "house" );
   Ptr room = house->room.is( "blue" ).get(), twin = new Dir( "blue" );
   for( auto const & next : { Ptr< Dir >(), twin } ) {
      house->favourite.is( room );
      if( next ) house->favourite.is( next );
      else house->favourite.del( "blue" );
      EXPECT_EQ( room->parent(), house );
   }
   Ptr elsewhere = new Dir( "elsewhere" );
   elsewhere->entryIs( room );
   elsewhere = nullptr;
   EXPECT_EQ( room->parent(), house );
   house->room.del( "blue" );
   EXPECT_EQ( room->parent(), nullptr );
}

// --- values

TEST( Values, areStoredUnderTheirKeys ) {
   struct Watcher : IntfConfig::NotifieeConst {
      void onRequestor( String8 name ) override { heard.push_back( name ); }
      std::vector< String8 > heard;
   };
   Ptr port = new EthIntfConfig( "Ethernet1" );
   Ptr watcher = new Watcher;
   watcher->notifierIs( port );

   for( bool v : { false, false, true, true } ) port->requestorIs( "a", v );
   EXPECT_THAT( watcher->heard, ElementsAre( "a", "a" ) );
   port->newRequestor( "b", true );
   port->newRequestor( "b", false ); // it is there
   EXPECT_TRUE( port->requestor( "b" ) );
   port->requestorNotify( "b" );
   EXPECT_TRUE( port->requestorDel( "a" ) );
   EXPECT_FALSE( port->requestorDel( "a" ) );
   EXPECT_FALSE( port->requestor( "a" ) );
   EXPECT_TRUE( port->requestorDel( port->requestor().begin() ) );
   EXPECT_FALSE( port->requestorDel( port->requestor().begin() ) );
   port->newRequestor( "c", true );
   port->requestorDelAll();
   EXPECT_THAT( watcher->heard, ElementsAre( "a", "a", "b", "a", "b", "c" ) );
   EXPECT_EQ( port->requestor().size(), 0 );
}

// --- the tree

TEST( Dir, findsEntitiesByTheirFullNames ) {
   Ptr root = new Dir( "" ), sub = new Dir( "sub" );
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   root->entryIs( sub );
   sub->entryIs( ports );
   Ptr port = ports->newIntfConfig( "Ethernet3/1" ); // with a "/" of its own
   Ptr house = new House( "house" );
   sub->entryIs( house );
   Ptr caps = new EthIntfCapabilitiesDir( "caps" );
   sub->entryIs( caps );
   Ptr defaults = new EthPhyIntfGlobalDefaultConfigDir( "defaults" );
   sub->entryIs( defaults );
   // the members of the last two have no names of their own
   for( Ptr< Entity > const & e :
        { Ptr< Entity >( sub ), Ptr< Entity >( ports ), Ptr< Entity >( port ),
          Ptr< Entity >( caps->ethIntfCapabilitiesIs( "Ethernet3/1" ) ),
          Ptr< Entity >( caps->ethIntfCapabilitiesIs( IntfId( 5 ) ) ),
          Ptr< Entity >( defaults->xcvrModeConfigIs( qsfp ) ),
          Ptr< Entity >( house->room.is( "both" ) ), Ptr< Entity >( house->cellar.is( "both" ) ),
          Ptr< Entity >( house->room.is( "" ) ) } )
      EXPECT_EQ( root->entity( e->fullName() ), e ) << e->fullName();
   EXPECT_EQ( caps->ethIntfCapabilities( "Ethernet3/1" )->fullName(), "sub/caps/Ethernet3/1" );
   EXPECT_EQ( port->fullName(), "sub/ports/Ethernet3/1" );
   for( char const * nowhere :
        { "su", "sub/Ethernet3/1", "sub/ports/Ethernet3", "sub/ports/none" } )
      EXPECT_EQ( root->entity( nowhere ), nullptr ) << nowhere;

   Ptr other = new EthPhyIntfConfigDir( "ports" );
   sub->entryIs( other );
   EXPECT_EQ( ports->parent(), nullptr );
   EXPECT_EQ( other->parent(), sub );
   root = nullptr;
   EXPECT_EQ( sub->parent(), nullptr );
   EXPECT_EQ( other->fullName(), "sub/ports" );
}

} // namespace
