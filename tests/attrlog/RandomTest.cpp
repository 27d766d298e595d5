// The contract of the attribute log, tried with random changes in a network of processes.
//
// Up to four processes are connected in a chain, a star or what is between them. Each offers some
// directories and passes on those that it receives, so every process has a copy of everything.
// After some steps all that is on its way arrives. Then the copies must agree in every logged
// attribute, who has set a value must still have it, nothing may be due, and no stream may have
// carried more records than there were changes on the side that they come from: each goes out at
// most once, and never back.
//
// What programs have to keep to, and this test does: between two moments of rest one process writes
// a given attribute or collection of values, and one process writes all references and removes
// members. That process alone takes directories off a stream and puts them on again. Looking
// members up, which makes them, is free to all in every other round. Connections break at any time.
//
// What programs may rely on besides:
// - Some directories are mounted read-only on some streams: what is changed behind them is set
// back.
// - A setter may refuse a value or make another one of it: all others get what is kept.
// - A directory that is mounted is complete some time later, however fast its values change, and
//   then has all entities that it refers to.
// - Who looks at a member or a reference only when that is notified has the same as the directory.
//
// A failing run tells its seed. With a single run, the steps are printed; with ATTRLOG_REDUCE only
// those that it takes to fail:
//
//    ATTRLOG_SEED=17 ATTRLOG_RUNS=1 ATTRLOG_REDUCE=1 tests/ethintf_tests --gtest_filter='AttrLog.*'
#include "Link.h"

#include <Errdisable.h>
#include <EthIntfCapabilities.h>
#include <LinkFlap.h>
#include <kiv/Directory.h>
#include <kiv/Module.h>
#include <kiv/OnExit.h>
#include <kiv/Trace.h>

#include <chrono>
#include <iostream>
#include <numeric>
#include <sys/wait.h>

using namespace Interface;
using namespace Kiv;
using NboAttrLog::Adapter, NboAttrLog::Demuxer, NboAttrLog::Link;
using Ostel::IntfId;

namespace Panel {

void registerTypes();

char const * const refusal = "an odd rating";

// The process that offers them takes no odd rating, and makes the highest of one above that.
class Fuse : public EntityType< Fuse, Entity > {
public:
   class NotifieeConst : public ObserverOf< Fuse, Entity > {
   public:
      virtual void onRating() {}
   };
   using Notifiee = NotifieeConst;

   Fuse( Name name, U32 rating ) : EntityType( name ), rating_( rating ) {}
   U32 rating() const { return rating_; }
   void ratingIs( U32 );

   static TypeInfo const typeInfo;
   static inline bool isLimited = false; // in the process that is at work

private:
   U32 rating_;
};

class FuseDir : public DirectoryOf< FuseDir, Entity, Owned< Fuse, &Entity::name, U32 > > {
public:
   class NotifieeConst : public ObserverOf< FuseDir, Entity > {
   public:
      virtual void onFuse( Name ) {}
   };
   using Notifiee = NotifieeConst;
   using DirectoryOf::DirectoryOf;

   static TypeInfo const typeInfo;
};

constexpr Rows rows{
   stored< &Fuse::rating, &Fuse::ratingIs, &Fuse::NotifieeConst::onRating >( 258 ) };
constinit TypeInfo const Fuse::typeInfo =
   entityInfo< Fuse, Name, U32 >( rows, registerTypes, { "name", "rating" } );
constinit TypeInfo const FuseDir::typeInfo =
   directoryInfo< FuseDir, 258, &FuseDir::NotifieeConst::onFuse >( registerTypes );

void Fuse::ratingIs( U32 v ) {
   U32 const highest = 1 << 24;
   if( isLimited && v % 2 ) throw RangeException( refusal );
   set( rows, rating_, isLimited ? std::min( v, highest ) : v );
}

constinit Module module{ typeList< Fuse, FuseDir > };
void registerTypes() { module.registerTypes(); }

} // namespace Panel

namespace {

class Random {
public:
   Random( U64 seed, U64 number ) : state_( seed << 32 | number ) {}
   unsigned operator()( unsigned below ) {
      U64 z = state_ += 0x9e3779b97f4a7c15;
      z = ( z ^ z >> 30 ) * 0xbf58476d1ce4e5b9;
      z = ( z ^ z >> 27 ) * 0x94d049bb133111eb;
      return ( z ^ z >> 31 ) % below;
   }
   bool oneIn( unsigned n ) { return !( *this )( n ); }

private:
   U64 state_;
};

// The same for all copies.
U64 hashOf( Entity const & entity ) { return std::hash< std::string_view >()( entity.name() ); }
bool holdsEntities( Attribute const & row ) { return row.type->kind == TypeInfo::entity; }

// The attributes through which an entity leads to others.
std::vector< Attribute const * > waysOn( Entity const & entity ) {
   std::vector< Attribute const * > rows;
   std::ranges::copy_if( entity.fwkType()->logged, std::back_inserter( rows ),
                         []( auto row ) { return holdsEntities( *row ); } );
   return rows;
}
// The entities that it leads to, by attribute and key.
std::map< std::pair< AttributeId, LogKey >, Entity * > contents( Entity & entity ) {
   std::map< std::pair< AttributeId, LogKey >, Entity * > all;
   for( Attribute const * row : waysOn( entity ) ) {
      if( !row->isCollection() ) {
         if( Entity * there = row->reference( entity ) ) all[ { row->id, {} } ] = there;
         continue;
      }
      Members const & members = entity.members( *row );
      for( LogKey key = members.after( {} ); key; key = members.after( key ) )
         if( Entity * there = members.entityAt( key ) ) all[ { row->id, key } ] = there;
   }
   return all;
}
LogKey randomKey( Members const & members, Random & random ) {
   LogKey key = members.after( {} );
   for( unsigned n = key ? random( members.size() ) : 0; n--; ) key = members.after( key );
   return key;
}

struct Thrown : std::exception {};

class Trial {
public:
   using Steps = std::vector< unsigned >;
   static constexpr unsigned rounds = 10, stepsOfRound = 60;

   Trial( unsigned seed, std::ostream * log ) : seed_( seed ), log_( log ), now_( seed, 0 ) {
      processes_.resize( 2 + now_( 3 ) );
      unsigned reach = 1 + now_( processes_.size() ); // 1 makes a chain
      edges_.resize( processes_.size() );
      for( unsigned i = 1; i < edges_.size(); ++i )
         edges_[ i ].up = i - 1 - now_( std::min( i, reach ) );

      Ptr< Entity > const offers[] = { new EthPhyIntfConfigDir( "ports" ),
                                       new EthPhyIntfConfigDir( "morePorts" ),
                                       new EthPhyIntfDefaultConfigDir( "defaults" ),
                                       new EthPhyIntfGlobalDefaultConfigDir( "global" ),
                                       new AllEthPhyIntfConfigDir( "all" ),
                                       new EthIntfConfigDir( "intfs" ),
                                       new EthIntfCapabilitiesDir( "abilities" ),
                                       new AllEthIntfCounterDir( "counters" ),
                                       new AllEthIntfCounterPtrDir( "counterRefs" ),
                                       new EthPhyIntfStatus( "Ethernet1", nullptr, 1, {}, 0 ),
                                       new EthPhyIntfStatusDir( "states" ),
                                       new PeerIntfStatusDir( "peers" ),
                                       new EthPhyIntfStatusLocalDir( "localStates" ),
                                       new AllEthPhyIntfStatusDir( "allStates" ),
                                       new EthIntfStatusDir( "intfStates" ),
                                       new ManagedIntfStatusDir( "managed" ),
                                       new EthIntfStatusLocalDir( "allLocalStates" ),
                                       new Errdisable::Config( "errdisable" ),
                                       new Errdisable::CauseStatus( "cause" ),
                                       new Errdisable::CauseGroup( "causes" ),
                                       new LinkFlap::Config( "damping" ),
                                       new Panel::FuseDir( "fuses" ) };
      for( auto const & offer : offers ) {
         std::string name( offer->name() );
         owners_[ name ] = now_( processes_.size() );
         processes_[ owners_[ name ] ].roots[ name ] = offer;
      }
      for( unsigned i = 1; i < edges_.size(); ++i ) connect( i );
      rest();
      for( unsigned p = 0; p < processes_.size(); ++p )
         for( auto const & [ name, root ] : processes_[ p ].roots ) watch( p, *root );
   }
   ~Trial() {
      isOver_ = true;
      // What a broken connection has set back may lead in circles, which would outlive the test.
      for( Process const & process : processes_ )
         for( auto const & [ address, watcher ] : process.watchers )
            if( Ptr entity = watcher->notifier() )
               for( Attribute const * row : waysOn( *entity ) )
                  if( row->referenceIs ) row->referenceIs( *entity, nullptr );
   }

   // What is wrong, or nothing.
   std::string run( Steps const & steps ) {
      std::string wrong = settled();
      auto step = steps.begin();
      for( unsigned round = 0; round < rounds && wrong.empty(); ++round ) {
         now_ = Random( seed_, 1'000'000 + round );
         structure_ = now_( processes_.size() );
         shares_ = now_( 1 << 30 );
         favourite_ = now_( owners_.size() );
         moves_ = now_( 2 );
         disturbed_ = lookups_ = now_( 2 );
         removes_ = !lookups_ || now_( 2 );
         written_.clear();
         react_ = false;
         heard_.clear();
         for( Process & process : processes_ ) process.changes = 0;
         for( ; step != steps.end() && *step < ( round + 1 ) * stepsOfRound; ++step ) {
            now_ = Random( seed_, *step + 1 );
            step_ = *step;
            if( step_ % stepsOfRound == 0 ) {
               react_ = true;
               continue;
            }
            takeStep();
         }
         now_ = Random( seed_, 2'000'000 + round );
         say( "all come to rest" );
         rest();
         wrong = settled();
         if( !wrong.empty() ) wrong = "round " + std::to_string( round ) + ": " + wrong;
      }
      return wrong;
   }

private:
   struct Watcher;
   struct Process {
      std::map< std::string, Ptr< Entity > > roots; // all that are offered, by name
      Ptr< EthPhyIntfConfigDir > hidden = new EthPhyIntfConfigDir( "hidden" ); // from all others
      std::map< Entity *, Ptr< Watcher > > watchers;
      unsigned changes = 0; // in this round
   };
   // Connects the process of its own number, at the end "a", with another one.
   struct Edge {
      unsigned up = 0;
      std::unique_ptr< Link > link;
   };

   void say( auto const &... parts ) {
      if( log_ )
         ( ( *log_ << step_ << std::string( 3 * ( 1 + depth_ ), ' ' ) ) << ... << parts )
            << std::endl;
   }
   void sayChange( unsigned p, Entity const & entity, Attribute const & row,
                   auto const &... more ) {
      ++processes_[ p ].changes;
      say( 'P', p, ' ', entity.fullName(), '.', row.name, more... );
   }

   // --- the network

   unsigned processAt( unsigned edge, Link::Side side ) const {
      return side == Link::a ? edge : edges_[ edge ].up;
   }
   // Whether the way from the edge to the process begins at that end.
   bool isBehind( unsigned edge, Link::Side side, unsigned process ) const {
      while( process > edge ) process = edges_[ process ].up;
      return ( process == edge ) == ( side == Link::a );
   }
   void eachEnd( auto f ) {
      for( unsigned i = 1; i < edges_.size(); ++i )
         for( Link::Side side : { Link::a, Link::b } ) f( i, side );
   }
   Demuxer & demuxer( unsigned edge, Link::Side side ) { return ( *edges_[ edge ].link )[ side ]; }

   void connect( unsigned edge ) {
      edges_[ edge ].link.reset(); // both ends hear of it before there is a new one
      edges_[ edge ].link = std::make_unique< Link >();
      for( Link::Side side : { Link::a, Link::b } ) {
         Demuxer & log = demuxer( edge, side );
         log.onComplete = [ this, edge, side ]( auto const & e ) { take( edge, side, e ); };
         for( auto const & [ name, root ] : processes_[ processAt( edge, side ) ].roots )
            if( !isBehind( edge, side, owners_[ name ] ) ) log.takeUp( root );
      }
      offer( edge );
   }
   // Mounts what is not mounted, at both ends.
   void offer( unsigned edge ) {
      for( Link::Side side : { Link::a, Link::b } ) {
         std::vector< Ptr< Entity > > offers;
         for( auto const & [ name, root ] : processes_[ processAt( edge, side ) ].roots )
            if( isBehind( edge, side, owners_[ name ] ) ) offers.push_back( root );
         for( std::size_t i = offers.size(); i; --i ) { // in any order
            std::swap( offers[ now_( i ) ], offers[ i - 1 ] );
            mount( edge, side, offers[ i - 1 ] );
         }
      }
   }
   void mount( unsigned edge, Link::Side side, Ptr< Entity > const & root ) {
      Demuxer & log = demuxer( edge, side );
      bool const isReadOnly = this->isReadOnly( edge, root->name() );
      if( isReadOnly && !root->kivNboAttrLogSa( log.out() ) )
         written_.clear(); // what is on its way is refused from now on
      Ptr adapter = log.mount( root );
      // what refers to it may have brought it already, with other flags
      U32 flags = adapter->flags() & ~Adapter::readOnlyProxy;
      if( isReadOnly ) flags |= Adapter::readOnlyProxy;
      adapter->notificationFlagsIs( flags );
   }
   // Whether nobody behind the edge may change what is offered there.
   bool isReadOnly( unsigned edge, std::string_view root ) const {
      return ( std::hash< std::string_view >()( root ) + seed_ + edge ) % 8 == 0;
   }
   // Keeps what a peer offers, and passes it on.
   void take( unsigned edge, Link::Side side, Ptr< Entity > const & offered ) {
      unsigned p = processAt( edge, side );
      std::string name( offered->name() );
      auto owner = owners_.find( name );
      if( owner == owners_.end() || isBehind( edge, side, owner->second ) ) return;
      Ptr before = std::exchange( processes_[ p ].roots[ name ], offered );
      if( before == offered ) return;
      Ptr original = processes_[ processAt( edge, Link::Side( !side ) ) ].roots[ name ];
      if( isSteady_ && error_.empty() ) error_ = lacks( edge, side, *original, *offered );
      eachEnd( [ & ]( unsigned e, Link::Side s ) {
         if( e == edge || processAt( e, s ) != p || !edges_[ e ].link ) return;
         if( before ) demuxer( e, s ).unmount( before );
         mount( e, s, offered );
      } );
      watch( p, *offered );
   }

   bool pass( unsigned edge, Link::Side side, std::size_t most = 1 << 16 ) {
      runs( processAt( edge, Link::Side( !side ) ) );
      try {
         return edges_[ edge ].link->pass( side, most );
      } catch( std::exception const & e ) {
         std::string const text = e.what();
         bool isRefusal = text.find( "readonly proxy" ) != text.npos || text == Panel::refusal;
         disturbed_ = true; // what is kept goes back
         if( error_.empty() && !isRefusal ) error_ = "an error: " + text;
         say( text );
         return true;
      }
   }
   // That process is at work.
   void runs( unsigned p ) { Panel::Fuse::isLimited = p == owners_[ "fuses" ]; }

   // Mounts what is not mounted, and ends what tune() has done.
   void open( unsigned edge, Link::Side side ) {
      offer( edge );
      auto all = everything( processAt( edge, side ) );
      for( auto const & member : processes_[ processAt( edge, side ) ].hidden->intfConfig() )
         all.push_back( member );
      for( auto const & entity : all )
         if( Ptr adapter = entity->kivNboAttrLogSa( demuxer( edge, side ).out() ) )
            adapter->notificationFlagsIs(
               ( adapter->flags() & ( Adapter::onDemand | Adapter::readOnlyProxy ) ) |
               Adapter::outputEnabled );
   }
   void drain( unsigned edge ) {
      for( Link::Side side : { Link::a, Link::b } ) open( edge, side );
      for( int quiet = 0; quiet < 2; ) {
         bool moved = false;
         for( Link::Side side : { Link::a, Link::b } ) moved |= pass( edge, side );
         quiet = moved ? 0 : quiet + 1;
      }
   }
   // Lets everything arrive.
   void rest() {
      for( int again = 4; again--; ) { // what has just arrived may be muted too
         eachEnd( [ & ]( unsigned edge, Link::Side side ) { open( edge, side ); } );
         unsigned turns = 0;
         for( int quiet = 0; quiet < 2; ) {
            bool moved = false;
            eachEnd( [ & ]( unsigned e, Link::Side s ) { moved |= pass( e, s ); } );
            quiet = moved ? 0 : quiet + 1;
            if( ++turns > 10'000 ) {
               error_ = "it never comes to rest";
               return;
            }
         }
      }
   }

   // --- steps

   void takeStep() {
      unsigned edge = 1 + now_( edges_.size() - 1 ), p = now_( processes_.size() );
      auto side = static_cast< Link::Side >( now_( 2 ) );
      if( now_.oneIn( 4 ) ) {
         std::size_t most = 1 + now_( 1 << now_( 14 ) );
         say( "pass P", processAt( edge, side ), " -> P", processAt( edge, Link::Side( !side ) ),
              ' ', most );
         pass( edge, side, most );
      } else if( now_.oneIn( 10 ) ) tune( edge, side );
      else if( moves_ && now_.oneIn( 5 ) ) remount( structure_ );
      else if( now_.oneIn( 50 ) ) {
         say( "reconnect P", edge, " - P", edges_[ edge ].up );
         disturbed_ = true;
         connect( edge );
         written_.clear(); // what was still on its way is lost
      } else change( p );
   }

   // Room, the flow mode, and whether output is on.
   void tune( unsigned edge, Link::Side side ) {
      demuxer( edge, side ).out()->limitIs( 1 << now_( 17 ) );
      Ptr entity = any( processAt( edge, side ) );
      Ptr adapter = entity->kivNboAttrLogSa( demuxer( edge, side ).out() );
      if( !adapter ) return;
      U32 const flags[] = { Adapter::onDemand, Adapter::queueAlways, Adapter::outputEnabled, 0x20,
                            0x100 };
      U32 flag = flags[ now_( std::size( flags ) ) ];
      say( "flag ", std::hex, flag, std::dec, " of ", entity->fullName(), " in P",
           processAt( edge, side ), " for edge ", edge );
      adapter->notificationFlagsIs( adapter->flags() ^ flag );
   }

   // Takes a directory off a stream; it is put on again at once, or when all come to rest.
   void remount( unsigned p ) {
      if( p != structure_ ) return;
      unsigned edge = 1 + now_( edges_.size() - 1 );
      Link::Side side = edge == p ? Link::a : Link::b;
      auto root = std::next( owners_.begin(), now_( owners_.size() ) );
      if( processAt( edge, side ) != p || !isBehind( edge, side, root->second ) ) return;
      if( !edges_[ edge ].link ) return;
      bool again = now_.oneIn( 2 );
      say( "P", p, " unmounts ", root->first, " on edge ", edge, again ? " and mounts it" : "" );
      disturbed_ = true;
      Ptr entity = processes_[ p ].roots[ root->first ];
      bool isBusy = again && !depth_ && now_.oneIn( 3 );
      if( isBusy ) drain( edge ); // so that the next copy that is complete is the new one
      demuxer( edge, side ).unmount( entity );
      for( int i = isBusy ? 10 : 0; i--; ) changeStructure( p ); // some that is new to the peer
      if( again ) mount( edge, side, entity );
      written_.clear();
      if( isBusy ) awaitCopy( edge, side, entity );
   }

   // Changes values there faster than they are read until the peer has a new copy.
   void awaitCopy( unsigned edge, Link::Side side, Ptr< Entity > const & original ) {
      unsigned p = processAt( edge, side ), peer = processAt( edge, Link::Side( !side ) );
      std::string const name( original->name() );
      Ptr const before = processes_[ peer ].roots[ name ];
      bool react = std::exchange( react_, false );
      isSteady_ = true;
      for( unsigned turns = 0; processes_[ peer ].roots[ name ] == before; ++turns ) {
         if( turns == 10'000 ) {
            error_ = name + " is never complete in P" + std::to_string( peer );
            break;
         }
         for( int i = 0; i < 30; ++i ) changeValue( p, below( original ) );
         pass( edge, side, 500 );
         pass( edge, Link::Side( !side ), 500 );
      }
      isSteady_ = false;
      react_ = react;
   }
   // Which entity the original leads to, but the copy does not. What the copy's end offers may come
   // later.
   std::string lacks( unsigned edge, Link::Side side, Entity & original, Entity & copy ) {
      auto const there = contents( copy );
      for( auto const & [ place, entity ] : contents( original ) ) {
         Entity const * root = entity;
         while( root->owner() ) root = root->owner();
         auto owner = owners_.find( std::string( root->name() ) );
         if( owner != owners_.end() && isBehind( edge, side, owner->second ) ) continue;
         auto found = there.find( place );
         if( found == there.end() )
            return std::string( original.fullName() ) + " lacks " +
                   std::string( entity->fullName() );
         if( auto more = lacks( edge, side, *entity, *found->second ); !more.empty() ) return more;
      }
      return {};
   }

   void change( unsigned p ) {
      runs( p );
      bool structure = ( p == structure_ || lookups_ ) && now_( lookups_ ? 4 : 2 );
      for( int tries = 10; tries--; )
         if( structure ? changeStructure( p ) : changeValue( p, any( p ) ) ) return;
   }

   // Members, and references to them.
   bool changeStructure( unsigned p ) {
      Ptr entity = any( p );
      auto rows = waysOn( *entity );
      if( rows.empty() ) return false;
      Attribute const & row = *rows[ now_( rows.size() ) ];
      if( row.owns() ) return changeMember( p, *entity, row );
      if( p != structure_ ) return false;
      Ptr< Entity > referred = now_.oneIn( 4 ) ? nullptr : anyOf( p, *row.type );
      if( row.holds == Holds::reference ) {
         // no circles: they would outlive the test
         if( referred == entity || ( referred && refersOn( *referred ) ) ) return false;
         sayChange( p, *entity, row, " = ", referred ? referred->fullName() : "null" );
         row.referenceIs( *entity, referred.get() );
         return true;
      }
      Members & members = entity->members( row );
      if( !referred ) {
         LogKey key = randomKey( members, now_ );
         if( !key ) return false;
         sayChange( p, *entity, row, " del ", testing::PrintToString( key.bytes ) );
         members.erase( key );
         return true;
      }
      sayChange( p, *entity, row, " = ", referred->fullName() );
      LogKey key = members.keyOf( *referred );
      if( row.holds == Holds::keyedReferences ) {
         NboAttrLog::Out bytes;
         writeRandom( bytes, *row.key );
         NboAttrLog::In in( bytes.buffer().view() );
         key = members.readKey( in );
      }
      members.entityIs( key, *referred );
      return true;
   }
   static bool refersOn( Entity const & entity ) {
      return std::ranges::any_of( entity.fwkType()->logged, [ & ]( auto row ) {
         return row->reference && row->reference( entity );
      } );
   }
   bool changeMember( unsigned p, Entity & owner, Attribute const & row ) {
      Members & members = owner.members( row );
      if( removes_ && p == structure_ && now_.oneIn( 3 ) ) {
         unsigned n = now_.oneIn( 8 ) ? members.size() : 1;
         while( n-- ) {
            LogKey key = randomKey( members, now_ );
            if( !key ) break;
            sayChange( p, owner, row, " del ", members.entityAt( key )->name() );
            if( lookups_ ) written_.clear(); // who sets a value there meanwhile has another one
            members.erase( key );
         }
         return true;
      }
      unsigned edge = std::max( p, 1U ); // any that the process is at
      if( !edges_[ edge ].link ) return false; // it is about to be connected anew
      NboAttrLog::Out arguments;
      Demuxer & log = demuxer( edge, processAt( edge, Link::a ) == p ? Link::a : Link::b );
      for( Argument const & argument : row.type->arguments )
         if( argument.type->kind == TypeInfo::entity ) {
            Ptr< Entity > referred = anyOf( p, *argument.type );
            Ptr adapter = referred ? referred->kivNboAttrLogSa( log.out() ) : nullptr;
            NboAttrLog::EntityId id = adapter ? adapter->entityId() : NboAttrLog::noId;
            writeId( arguments, id ? id ^ NboAttrLog::ofPeer : id ); // as if the peer had sent it
         } else writeRandom( arguments, *argument.type );
      NboAttrLog::In in( arguments.buffer().view(), &log );
      Ptr member = row.type->create( in );
      LogKey key = members.keyOf( *member );
      if( members.has( key ) ) return false;
      sayChange( p, owner, row, " new ", member->name() );
      members.entityIs( key, *member );
      members.notifyAt( key );
      return true;
   }

   bool changeValue( unsigned p, Ptr< Entity > const & entity ) {
      auto const & rows = entity->fwkType()->logged;
      Attribute const & row = *rows[ now_( rows.size() ) ];
      U64 place = hashOf( *entity ) * 1021 + row.id;
      // a non-destructing entity would outlive the test
      if( place * ( shares_ | 1 ) % 1009 % processes_.size() != p || holdsEntities( row ) ||
          row.name == "isNondestructing" )
         return false;

      NboAttrLog::Out value, key;
      writeRandom( value, *row.type, 1 << 17 );
      NboAttrLog::In in( value.buffer().view() );
      processes_[ p ].changes += in.rest().size() / ( NboAttrLog::maxPayload - 64 ); // pieces
      if( !row.key ) {
         sayChange( p, *entity, row, " = ", in.rest().size(), " bytes" );
         disturbed_ |= &entity->info() == &Panel::Fuse::typeInfo; // what was made of it goes back
         watch( p, *entity ); // whose end takes it from the list
         std::string before = valueOf( *entity, row );
         try {
            row.apply( *entity, in );
         } catch( RangeException const & e ) { // not every value is allowed
            say( e.what() );
         }
         // What an outdated copy has already is not set anew; and what nobody owns comes back from
         // a broken connection as another object.
         if( std::string now = valueOf( *entity, row );
             now != before && !entity->info().arguments.has( row.name ) && isFree( p, *entity ) )
            written_[ { p, entity.get(), &row } ] = now;
         return true;
      }
      writeRandom( key, *row.key );
      NboAttrLog::In keyIn( key.buffer().view() );
      Members & members = entity->members( row );
      LogKey k = members.readKey( keyIn );
      bool remove = now_.oneIn( 3 );
      sayChange( p, *entity, row, remove ? " del " : " set ", testing::PrintToString( k.bytes ) );
      if( remove ) members.erase( k );
      else members.readValue( k, in );
      return true;
   }
   // Whether all others accept what the process changes there. Of what a reference has brought,
   // that depends on where this is.
   bool isFree( unsigned p, Entity const & entity ) const {
      if( entity.owner() ) return isFree( p, *entity.owner() );
      auto owner = owners_.find( std::string( entity.name() ) );
      if( owner == owners_.end() ) return false;
      for( unsigned e = 1; e < edges_.size(); ++e )
         if( isBehind( e, Link::a, p ) != isBehind( e, Link::a, owner->second ) &&
             isReadOnly( e, entity.name() ) )
            return false;
      return true;
   }
   bool isBelowRoot( unsigned p, Entity const & entity ) const {
      if( entity.owner() ) return isBelowRoot( p, *entity.owner() );
      auto root = processes_[ p ].roots.find( std::string( entity.name() ) );
      return root != processes_[ p ].roots.end() && root->second.get() == &entity;
   }
   static std::string valueOf( Entity const & entity, Attribute const & row ) {
      NboAttrLog::Out out;
      row.encode( entity, out );
      return std::string( out.buffer().view() );
   }
   void writeRandom( NboAttrLog::Out & out, TypeInfo const & type, unsigned longestText = 2 ) {
      using NboAttrLog::write;
      if( type.kind == TypeInfo::entity ) write( out, U64( 0 ) );
      else if( type.kind == TypeInfo::enumeration ) write( out, now_( type.enumerators.size() ) );
      else if( type == typeInfo< double > ) write( out, double( now_( 2000 ) ) );
      else if( type == typeInfo< IntfId > )
         write( out, IntfId( "Ethernet" + std::to_string( 1 + now_( 6 ) ) ) );
      else if( type == typeInfo< String8 > || type == typeInfo< Name > )
         write( out, String8( std::string( now_( now_.oneIn( 20 ) ? longestText : 2 ),
                                           'a' + now_( 4 ) ) ) );
      else if( type.own().size() && type.own()[ 0 ].at )
         for( Attribute const & field : type.own() ) {
            if( field.at ) writeRandom( out, *field.stored, longestText );
         }
      else
         for( U32 i = 0; i < type.size; ++i ) write( out, U8( now_( 2 ) ) );
   }

   // --- observers

   struct Watcher : PtrInterface::NotifieeConst {
      Watcher( Trial & trial, unsigned process, Entity & entity )
         : trial( trial ), process( process ) {
         isWeakReferenceIs( true );
         notifierIs( &entity );
         seen = contents( entity );
      }
      void changed( Entity & entity, Attribute const & row, void const * key ) override {
         if( row.type && holdsEntities( row ) && row.isLogged ) {
            LogKey k = row.isCollection() ? entity.members( row ).logKey( key ) : LogKey();
            Entity * there =
               row.isCollection() ? entity.members( row ).entityAt( k ) : row.reference( entity );
            if( !there ) seen.erase( { row.id, k } );
            else if( row.holds == Holds::members ) seen.try_emplace( { row.id, k }, there );
            else seen[ { row.id, k } ] = there;
            if( there && !trial.isOver_ ) trial.watch( process, *there );
         }
         trial.react( process, entity, row );
      }
      void onZeroReferences() override {
         if( trial.isOver_ ) return;
         std::erase_if( trial.written_, [ this ]( auto const & written ) {
            return std::get< 1 >( written.first ) == notifier().get();
         } );
      }
      Trial & trial;
      unsigned const process;
      // What somebody has who looks only when notified, and keeps a member until it has gone.
      std::map< std::pair< AttributeId, LogKey >, Entity * > seen;
   };
   void watch( unsigned p, Entity & entity ) {
      auto & watcher = processes_[ p ].watchers[ &entity ];
      if( watcher && watcher->notifier().get() == &entity ) return;
      watcher = new Watcher( *this, p, entity );
      for( auto const & [ place, there ] : contents( entity ) ) watch( p, *there );
   }
   void react( unsigned p, Entity & entity, Attribute const & row ) {
      if( isOver_ ) return;
      if( depth_ > 1 || !react_ ) return;
      // The same whatever has happened before, so that a run can be reduced.
      U64 place = ( hashOf( entity ) * 31 + row.id ) * 31 + p;
      Random before = std::exchange( now_, Random( place ^ seed_, ++heard_[ place ] ) );
      ++depth_;
      OnExit done{ [ & ] { --depth_, now_ = before; } };
      if( !now_.oneIn( 8 ) ) return;
      if( now_.oneIn( 6 ) ) throw Thrown();
      if( now_.oneIn( 10 ) ) remount( p );
      else change( p );
   }

   // --- what there is

   // Some entity, the roots more often than what is far below them.
   Ptr< Entity > any( unsigned p ) { return below( processes_[ p ].roots[ anyRoot() ] ); }
   std::string anyRoot() {
      return std::next( owners_.begin(), now_( 4 ) ? favourite_ : now_( owners_.size() ) )->first;
   }
   Ptr< Entity > below( Ptr< Entity > entity ) {
      while( !now_.oneIn( 3 ) ) {
         auto rows = waysOn( *entity );
         if( rows.empty() ) break;
         Attribute const & row = *rows[ now_( rows.size() ) ];
         Entity * next = nullptr;
         if( !row.isCollection() ) next = row.reference( *entity );
         else if( LogKey key = randomKey( entity->members( row ), now_ ) )
            next = entity->members( row ).entityAt( key );
         if( !next ) break;
         entity = next;
      }
      return entity;
   }
   // One of the type, perhaps one that nobody offers; or null.
   Ptr< Entity > anyOf( unsigned p, TypeInfo const & type ) {
      Ptr< Entity > entity;
      if( now_.oneIn( 4 ) )
         entity =
            processes_[ p ].hidden->intfConfigIs( "Ethernet" + std::to_string( 7 + now_( 8 ) ) );
      for( int tries = 8; tries-- && !( entity && entity->info().is( type ) ); ) entity = any( p );
      return entity->info().is( type ) ? entity : nullptr;
   }
   std::vector< Ptr< Entity > > everything( unsigned p ) {
      std::vector< Ptr< Entity > > all;
      std::set< Entity * > known;
      auto add = [ & ]( Entity * entity ) {
         if( entity && known.insert( entity ).second ) all.push_back( entity );
      };
      for( auto const & [ name, root ] : processes_[ p ].roots ) add( root.get() );
      for( std::size_t i = 0; i < all.size(); ++i ) {
         Ptr entity = all[ i ];
         for( auto const & [ place, there ] : contents( *entity ) ) add( there );
      }
      return all;
   }

   // What is wrong now that all have come to rest.
   std::string settled() {
      std::string wrong = std::exchange( error_, {} );
      auto needs = [ & ]( bool right, auto const &... what ) {
         if( right || !wrong.empty() ) return;
         std::ostringstream text;
         ( text << ... << what );
         wrong = text.str();
      };
      for( unsigned p = 1; p < processes_.size(); ++p ) {
         NboAttrLog::Comparison differ;
         for( auto const & [ name, root ] : processes_[ 0 ].roots ) {
            auto const & other = processes_[ p ].roots[ name ];
            std::string difference = other ? differ( *root, *other ) : name + " is missing in B";
            needs( difference.empty(), difference, ", A being P0 and B P", p );
         }
      }
      for( unsigned p = 0; p < processes_.size(); ++p )
         for( auto const & entity : everything( p ) )
            for( Attribute const * row : entity->fwkType()->logged ) {
               if( !isBelowRoot( p, *entity ) ) break;
               if( auto set = written_.find( { p, entity.get(), row } ); set != written_.end() )
                  needs( valueOf( *entity, *row ) == set->second, entity->fullName(), '.',
                         row->name, " that P", p, " has set is lost" );
            }
      for( unsigned p = 0; p < processes_.size(); ++p )
         for( auto const & entity : everything( p ) ) {
            auto const & watcher = processes_[ p ].watchers[ entity.get() ];
            needs( watcher && watcher->seen == contents( *entity ), entity->fullName(),
                   " has others than those notified in P", p );
         }
      eachEnd( [ & ]( unsigned edge, Link::Side side ) {
         unsigned p = processAt( edge, side );
         Demuxer & log = demuxer( edge, side );
         needs( !log.outputPending(), "output is pending in P", p );
         for( auto const & entity : everything( p ) ) {
            Ptr adapter = entity->kivNboAttrLogSa( log.out() );
            needs( adapter && !adapter->hasDirtyAttributes(), entity->fullName(),
                   adapter ? " is dirty" : " is not on the stream", " in P", p );
         }
      } );
      eachEnd( [ & ]( unsigned edge, Link::Side side ) {
         unsigned records = 0, changes = 0;
         for( auto const & record : edges_[ edge ].link->records( side ) ) {
            records += !record.isControl();
            // one that had lost its owner comes with what it has held for long
            disturbed_ |= record.attribute == NboAttrLog::Control::orphan;
         }
         for( unsigned p = 0; p < processes_.size(); ++p )
            if( isBehind( edge, side, p ) ) changes += processes_[ p ].changes;
         needs( disturbed_ || records <= changes, records, " records for ", changes,
                " changes from P", processAt( edge, side ), " on edge ", edge );
      } );
      return wrong;
   }

   unsigned const seed_;
   std::ostream * const log_;
   Random now_; // its numbers are those of the current step
   std::map< std::string, unsigned > owners_; // who offers what
   std::vector< Process > processes_;
   std::vector< Edge > edges_; // from 1
   std::string error_;
   unsigned structure_ = 0; // the process that writes references and collections of entities
   unsigned shares_ = 0; // who writes what else
   unsigned favourite_ = 0; // of the offers: where most is changed
   bool moves_ = false; // in this round directories leave their streams and come back
   bool disturbed_ = true; // state has been sent again
   unsigned depth_ = 0; // of reactions
   unsigned step_ = 0;
   bool isSteady_ = false; // only values change
   bool lookups_ = false; // in this round all make members
   bool removes_ = false; // in this round members are removed
   // What each process has set last, and must still have when all is at rest.
   std::map< std::tuple< unsigned, Entity const *, Attribute const * >, std::string > written_;
   bool react_ = false; // the first step of a round is that observers do
   std::map< U64, unsigned > heard_; // how often
   bool isOver_ = false;
};

// Leaves out what a run needs not to fail. Each attempt has its own process: it may crash or hang.
Trial::Steps reduce( unsigned seed, Trial::Steps steps ) {
   auto fails = [ & ]( Trial::Steps const & some ) {
      pid_t child = fork();
      if( !child ) {
         alarm( 20 );
         _exit( !Trial( seed, nullptr ).run( some ).empty() );
      }
      int status = 0;
      waitpid( child, &status, 0 );
      return status != 0;
   };
   for( bool shorter = true; std::exchange( shorter, false ); )
      for( std::size_t size = steps.size() / 2 + 1; size; size /= 2 )
         for( std::size_t at = 0; at < steps.size(); ) {
            Trial::Steps some( steps.begin(), steps.begin() + at );
            some.insert( some.end(), steps.begin() + std::min( at + size, steps.size() ),
                         steps.end() );
            if( fails( some ) ) steps = some, shorter = true;
            else at += size;
         }
   return steps;
}

unsigned setting( char const * name, unsigned byDefault ) {
   char const * text = std::getenv( name );
   return text ? std::strtoul( text, nullptr, 10 ) : byDefault;
}

TEST( AttrLog, randomChangesReachAllOthersOnce ) {
   static ModuleStartup const startup( Panel::module );
   int const before = TraceHandle::levelIs( "Observer", -1 ); // they throw on purpose
   OnExit done{ [ & ] { TraceHandle::levelIs( "Observer", before ); } };
   unsigned first = setting( "ATTRLOG_SEED", 1 ), runs = setting( "ATTRLOG_RUNS", 60 );
   Trial::Steps steps( Trial::rounds * Trial::stepsOfRound );
   std::iota( steps.begin(), steps.end(), 0 );
   if( setting( "ATTRLOG_REDUCE", 0 ) ) steps = reduce( first, steps );
   // Emulated, it takes many times as long: then fewer runs will do, unless they are asked for.
   using Clock = std::chrono::steady_clock;
   Clock::time_point const enough = Clock::now() + std::chrono::seconds( 10 );
   for( unsigned seed = first; seed < first + runs; ++seed ) {
      ASSERT_EQ( Trial( seed, runs == 1 ? &std::cout : nullptr ).run( steps ), "" )
         << "seed " << seed;
      if( !std::getenv( "ATTRLOG_RUNS" ) && Clock::now() > enough ) break;
   }
}

} // namespace
