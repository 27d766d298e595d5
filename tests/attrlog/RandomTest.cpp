// The contract of the attribute log, tried with random changes. A failing run prints its seed:
//
//    ATTRLOG_SEED=17 ATTRLOG_RUNS=1 tests/ethintf_tests --gtest_filter='AttrLog.random*'
#include "Link.h"

#include <random>

using namespace Interface;
using namespace Kiv;
using NboAttrLog::Adapter, NboAttrLog::Demuxer, NboAttrLog::Link;
using Ostel::IntfId;

namespace {

struct Random {
   std::mt19937 engine;
   unsigned operator()( unsigned below ) { return engine() % below; }
   bool oneIn( unsigned n ) { return !( *this )( n ); }
};

// One process. A offers some of the directories and B the others; all refer to each other's members.
struct Side {
   Ptr< EthPhyIntfConfigDir > ports;
   Ptr< EthPhyIntfDefaultConfigDir > defaults;
   Ptr< EthPhyIntfGlobalDefaultConfigDir > global;
   Ptr< AllEthPhyIntfConfigDir > all;
   Ptr< EthIntfConfigDir > intfs;

   std::vector< Ptr< Entity > > directories() const { return { ports, defaults, global, all, intfs }; }
   void take( Ptr< Entity > const & offered ) {
      auto keep = [ & ]( auto & mine ) {
         using X = typename std::decay_t< decltype( mine ) >::Pointee;
         if( auto typed = ptrCast< X >( offered ) ) mine = typed;
      };
      keep( ports ), keep( defaults ), keep( global ), keep( all ), keep( intfs );
   }
   std::vector< Ptr< EthPhyIntfConfig > > configs() const {
      std::set< EthPhyIntfConfig * > found;
      for( auto at = ports->intfConfig().begin(); at; ++at ) found.insert( ( *at ).get() );
      for( auto at = defaults->defaultIntfConfig().begin(); at; ++at ) found.insert( ( *at ).get() );
      for( auto at = all->intfConfig().begin(); at; ++at ) found.insert( ( *at ).get() );
      for( auto at = intfs->intfConfig().begin(); at; ++at )
         found.insert( static_cast< EthPhyIntfConfig * >( ( *at ).get() ) );
      for( EthPhyIntfConfig * config : std::set( found ) )
         if( Ptr byDefault = config->ethDefaultConfig() )
            found.insert( const_cast< EthPhyIntfConfig * >( byDefault.get() ) );
      // in an order that every run has
      std::vector< Ptr< EthPhyIntfConfig > > sorted( found.begin(), found.end() );
      std::ranges::stable_sort( sorted, {}, []( auto const & c ) {
         return std::pair( c->intfId(), c->parent() ? c->parentAttrId() : 0 );
      } );
      return sorted;
   }

   unsigned changes = 0; // that this side has made
};

// Each side has attributes that only its observers write, in reaction to others.
struct PortWatcher : EthPhyIntfConfig::NotifieeConst {
   PortWatcher( Side & side, bool isB ) : side( side ), isB( isB ) {}
   void onL2Mtu() override {
      if( isB ) ++side.changes, notifier()->mtuIs( notifier()->l2Mtu() / 2 );
   }
   void onLinkDownDebouncePeriod() override {
      if( !isB )
         ++side.changes, notifier()->linkUpDebouncePeriodIs( notifier()->linkDownDebouncePeriod() / 2 );
   }
   Side & side;
   bool isB;
};
struct PortsWatcher : EthPhyIntfConfigDir::NotifieeConst {
   PortsWatcher( Side & side, bool isB ) : side( side ), isB( isB ) {}
   void onIntfConfig( IntfId id ) override {
      Ptr port = notifier()->intfConfig( id );
      if( port ) {
         watchers[ id ] = new PortWatcher( side, isB );
         watchers[ id ]->isWeakReferenceIs( true );
         watchers[ id ]->notifierIs( port );
      } else {
         watchers.erase( id );
      }
      if( !isB ) return;
      ++side.changes;
      IntfConfigRequest request( { id, "B" } );
      if( port ) notifier()->intfConfigRequestIs( request, true );
      else notifier()->intfConfigRequestDel( request );
   }
   Side & side;
   bool isB;
   std::map< IntfId, Ptr< PortWatcher > > watchers;
};

class Trial {
public:
   explicit Trial( unsigned seed ) : random_{ std::mt19937( seed ) } {
      sides_[ 0 ].ports = new EthPhyIntfConfigDir( "ports" );
      sides_[ 0 ].all = new AllEthPhyIntfConfigDir( "all" );
      sides_[ 0 ].global = new EthPhyIntfGlobalDefaultConfigDir( "global" );
      sides_[ 1 ].defaults = new EthPhyIntfDefaultConfigDir( "defaults" );
      sides_[ 1 ].intfs = new EthIntfConfigDir( "intfs" );
      connect();
      link_->drain();
      for( int s : { 0, 1 } ) {
         watchers_[ s ] = new PortsWatcher( sides_[ s ], s );
         watchers_[ s ]->notifierIs( sides_[ s ].ports );
      }
   }
   // Changes between two drains; then both sides must agree.
   std::string round() {
      structure_ = random_( 2 );
      shares_ = random_.engine();
      for( Side & side : sides_ ) side.changes = 0;
      for( int s : { 0, 1 } ) link_->records( Link::Side( s ) );
      reconnected_ = false;

      for( unsigned steps = random_( 60 ); steps--; ) {
         unsigned s = random_( 2 );
         if( random_.oneIn( 4 ) ) link_->pass( Link::Side( s ), 1 + random_( 1 << random_( 14 ) ) );
         else if( random_.oneIn( 8 ) ) tune( s );
         else if( random_.oneIn( 300 ) ) connect(), reconnected_ = true;
         else change( s );
      }
      for( int twice : { 0, 1, 0, 1 } ) { // what has just arrived may be muted too
         for( auto const & entity : everything( twice ) )
            if( Ptr adapter = adapterOf( twice, *entity ) )
               adapter->notificationFlagsIs( ( adapter->flags() & Adapter::onDemand ) |
                                             Adapter::outputEnabled );
         link_->drain();
      }

      NboAttrLog::Comparison differ;
      for( int d = 0; d < 5; ++d ) {
         std::string difference = differ( *sides_[ 0 ].directories()[ d ], *sides_[ 1 ].directories()[ d ] );
         if( !difference.empty() ) return difference;
      }
      for( int s : { 0, 1 } ) {
         for( auto const & entity : everything( s ) )
            if( Ptr adapter = adapterOf( s, *entity ); !adapter || adapter->hasDirtyAttributes() )
               return std::string( entity->fullName() ) + ( adapter ? " is dirty" : " is not on the stream" );
         unsigned records = 0;
         for( auto const & record : link_->records( Link::Side( s ) ) ) {
            records += !record.isControl();
            // one that had lost its owner comes with what it has held for long
            reconnected_ |= record.attribute == NboAttrLog::Control::orphan;
         }
         if( records > sides_[ s ].changes && !reconnected_ )
            return std::to_string( records ) + " records for " + std::to_string( sides_[ s ].changes ) +
                   " changes of side " + ( s ? "B" : "A" );
      }
      return {};
   }

private:
   void connect() {
      link_.reset(); // both ends hear of it before there is a new one
      link_ = std::make_unique< Link >();
      for( int s : { 0, 1 } )
         ( *link_ )[ Link::Side( s ) ].onEntity = [ this, s ]( auto const & e ) { sides_[ s ].take( e ); };
      std::vector< std::pair< int, Ptr< Entity > > > offers{ { 0, sides_[ 0 ].ports },
                                                             { 0, sides_[ 0 ].all },
                                                             { 0, sides_[ 0 ].global },
                                                             { 1, sides_[ 1 ].defaults },
                                                             { 1, sides_[ 1 ].intfs } };
      std::ranges::shuffle( offers, random_.engine );
      for( auto const & [ s, directory ] : offers ) ( *link_ )[ Link::Side( s ) ].mount( directory );
   }
   Ptr< Adapter > adapterOf( unsigned s, Entity const & entity ) {
      return entity.kivNboAttrLogSa( ( *link_ )[ Link::Side( s ) ].out() );
   }
   std::vector< Ptr< Entity > > everything( unsigned s ) {
      auto all = sides_[ s ].directories();
      for( auto const & config : sides_[ s ].configs() ) all.push_back( config );
      return all;
   }

   // Room, the flow mode, and whether output is on.
   void tune( unsigned s ) {
      ( *link_ )[ Link::Side( s ) ].out()->limitIs( 1 << random_( 17 ) );
      auto all = everything( s );
      if( Ptr adapter = adapterOf( s, *all[ random_( all.size() ) ] ) ) {
         U32 flags[] = { Adapter::onDemand, Adapter::outputEnabled, Adapter::queueAlways, 0x20, 0x100 };
         adapter->notificationFlagsIs( adapter->flags() ^ flags[ random_( std::size( flags ) ) ] );
      }
   }

   // Who writes the attribute in this round.
   bool isMine( unsigned s, U64 entity, AttributeId attribute ) {
      return std::hash< U64 >()( ( entity * 1021 + attribute ) * ( shares_ | 1 ) ) >> 7 & 1 ? s : !s;
   }
   IntfId id() { return IntfId( "Ethernet" + std::to_string( 1 + random_( 12 ) ) ); }

   void change( unsigned s ) {
      Side & side = sides_[ s ];
      if( s == structure_ && random_.oneIn( 2 ) ) changeStructure( side );
      else changeAttribute( s );
   }
   // Members, and references to them.
   void changeStructure( Side & side ) {
      auto configs = side.configs();
      Ptr any = configs.empty() ? nullptr : configs[ random_( configs.size() ) ];
      ++side.changes;
      unsigned what = random_( reconnected_ ? 6 : 12 ); auto id = [ k = this->id() ] { return k; };
      switch( what ) {
      case 0: case 1: case 2: side.ports->intfConfigIs( id() ); break;
      case 3: side.ports->intfConfigDel( id() ); break;
      case 4: side.defaults->defaultIntfConfigIs( id() ); break;
      case 5: side.defaults->defaultIntfConfigDel( id() ); break;
      case 6: if( any ) side.all->intfConfigIs( any ); break;
      case 7: side.all->intfConfigDel( id() ); break;
      case 8: if( any ) side.intfs->intfConfigIs( any ); break;
      case 9:
         if( random_.oneIn( 2 ) ) side.global->xcvrModeConfigIs( qsfp );
         else side.global->xcvrModeConfigDel( qsfp );
         break;
      case 10: // a default has no default: no circles
         if( any && any->parentAttrId() != 258 )
            any->defaultConfigIs( side.defaults->defaultIntfConfig( id() ) );
         break;
      case 11:
         if( random_.oneIn( 8 ) ) {
            side.changes += side.ports->intfConfig().size();
            side.ports->intfConfigDelAll();
         }
      }
   }
   void changeAttribute( unsigned s ) {
      Side & side = sides_[ s ];
      if( random_.oneIn( 10 ) && isMine( s, 1, 0 ) ) {
         ++side.changes;
         side.global->congestionDropsLogIntervalIs( random_( 65536 ) );
      }
      if( random_.oneIn( 10 ) && isMine( s, 2, 0 ) ) {
         ++side.changes;
         IntfConfigRequest request( { id(), random_.oneIn( 2 ) ? "x" : "y" } );
         if( random_.oneIn( 3 ) ) side.all->intfConfigRequestDel( request );
         else side.all->intfConfigRequestIs( request, random_( 2 ) );
      }
      auto configs = side.configs();
      if( configs.empty() ) return;
      EthPhyIntfConfig & config = *configs[ random_( configs.size() ) ];
      auto const & rows = config.fwkType()->logged;
      Attribute const & row = *rows[ random_( rows.size() ) ];
      // these belong to observers, and a non-destructing entity would outlive the test
      if( row.name == "mtu" || row.name == "linkUpDebouncePeriod" || row.name == "isNondestructing" ||
          row.reference || !isMine( s, config.intfId().intfId, row.id ) )
         return;
      ++side.changes;
      if( row.collection ) {
         String8 name( std::string( 1, 'a' + random_( 3 ) ) );
         if( random_.oneIn( 3 ) ) config.requestorDel( name );
         else config.requestorIs( name, random_( 2 ) );
      } else {
         NboAttrLog::Out value;
         writeRandom( value, *row.type );
         NboAttrLog::In in( value.buffer().view() );
         side.changes += in.rest().size() / NboAttrLog::maxPiece; // a record for each piece
         row.apply( config, in );
      }
   }
   void writeRandom( NboAttrLog::Out & out, TypeInfo const & type ) {
      if( type.kind == TypeInfo::enumeration )
         NboAttrLog::write( out, random_( type.enumerators.size() ) );
      else if( &type == &typeInfo< String8 > )
         NboAttrLog::write( out, String8( std::string( random_( 1 << random_( 18 ) ), 'a' + random_( 26 ) ) ) );
      else if( type.own().size() && type.own()[ 0 ].at )
         for( Attribute const & field : type.own() ) {
            if( field.at ) writeRandom( out, *field.stored );
         }
      else
         for( U32 i = 0; i < type.size; ++i ) NboAttrLog::write( out, U8( random_( 2 ) ) );
   }

   Random random_;
   Side sides_[ 2 ];
   std::unique_ptr< Link > link_;
   Ptr< PortsWatcher > watchers_[ 2 ];
   unsigned structure_ = 0; // who changes it in this round
   U32 shares_ = 0;
   bool reconnected_ = false; // in this round
};

unsigned setting( char const * name, unsigned byDefault ) {
   char const * text = std::getenv( name );
   return text ? std::strtoul( text, nullptr, 10 ) : byDefault;
}

TEST( AttrLog, randomChangesReachTheOtherSideOnce ) {
   unsigned first = setting( "ATTRLOG_SEED", 1 ), runs = setting( "ATTRLOG_RUNS", 300 );
   for( unsigned seed = first; seed < first + runs; ++seed ) {
      Trial trial( seed );
      for( int round = 0; round < 10; ++round )
         ASSERT_EQ( trial.round(), "" ) << "seed " << seed << ", round " << round;
   }
}

} // namespace
