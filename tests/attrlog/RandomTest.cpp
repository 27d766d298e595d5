// The contract of the attribute log, tried with random changes. A failing run prints its seed:
//
//    ATTRLOG_SEED=17 ATTRLOG_RUNS=1 tests/ethintf_tests --gtest_filter='AttrLog.random*'
#include "Link.h"

#include <EthIntfCapabilities.h>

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

// One process. A offers some of the directories and B the others; all refer to each other's
// members.
struct Side {
   Ptr< EthPhyIntfConfigDir > ports;
   Ptr< EthPhyIntfDefaultConfigDir > defaults;
   Ptr< EthPhyIntfGlobalDefaultConfigDir > global;
   Ptr< AllEthPhyIntfConfigDir > all;
   Ptr< EthIntfConfigDir > intfs;
   Ptr< EthIntfCapabilitiesDir > abilities;
   Ptr< EthPhyIntfStatus > status;

   std::vector< Ptr< Entity > > offers() const {
      return { ports, defaults, global, all, intfs, abilities, status };
   }
   void take( Ptr< Entity > const & offered ) {
      auto keep = [ & ]( auto & mine ) {
         using X = typename std::decay_t< decltype( mine ) >::Pointee;
         if( auto typed = ptrCast< X >( offered ) ) mine = typed;
      };
      keep( ports ), keep( defaults ), keep( global ), keep( all ), keep( intfs );
      keep( abilities ), keep( status );
   }
   std::vector< Ptr< EthPhyIntfConfig > > configs() const {
      std::set< EthPhyIntfConfig * > found;
      for( auto at = ports->intfConfig().begin(); at; ++at ) found.insert( ( *at ).get() );
      for( auto at = defaults->defaultIntfConfig().begin(); at; ++at )
         found.insert( ( *at ).get() );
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
   // What changes in any of its attributes.
   std::vector< Ptr< Entity > > members() const {
      std::vector< Ptr< Entity > > all{ status };
      for( auto const & config : configs() ) all.push_back( config );
      for( auto at = abilities->ethIntfCapabilities().begin(); at; ++at ) all.push_back( *at );
      return all;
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
         ++side.changes,
            notifier()->linkUpDebouncePeriodIs( notifier()->linkDownDebouncePeriod() / 2 );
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
      sides_[ 0 ].abilities = new EthIntfCapabilitiesDir( "abilities" );
      sides_[ 1 ].status = new EthPhyIntfStatus( "Ethernet1", nullptr, 1, {}, 0 );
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
      for( std::size_t i = 0; i < sides_[ 0 ].offers().size(); ++i ) {
         std::string difference = differ( *sides_[ 0 ].offers()[ i ], *sides_[ 1 ].offers()[ i ] );
         if( !difference.empty() ) return difference;
      }
      for( int s : { 0, 1 } ) {
         for( auto const & entity : everything( s ) )
            if( Ptr adapter = adapterOf( s, *entity ); !adapter || adapter->hasDirtyAttributes() )
               return std::string( entity->fullName() ) +
                      ( adapter ? " is dirty" : " is not on the stream" );
         unsigned records = 0;
         for( auto const & record : link_->records( Link::Side( s ) ) ) {
            records += !record.isControl();
            // one that had lost its owner comes with what it has held for long
            reconnected_ |= record.attribute == NboAttrLog::Control::orphan;
         }
         if( records > sides_[ s ].changes && !reconnected_ )
            return std::to_string( records ) + " records for " +
                   std::to_string( sides_[ s ].changes ) + " changes of side " + ( s ? "B" : "A" );
      }
      return {};
   }

private:
   void connect() {
      link_.reset(); // both ends hear of it before there is a new one
      link_ = std::make_unique< Link >();
      for( int s : { 0, 1 } )
         ( *link_ )[ Link::Side( s ) ].onEntity = [ this, s ]( auto const & e ) {
            sides_[ s ].take( e );
         };
      std::vector< std::pair< int, Ptr< Entity > > > offers{
         { 0, sides_[ 0 ].ports },    { 0, sides_[ 0 ].all },   { 0, sides_[ 0 ].global },
         { 1, sides_[ 1 ].defaults }, { 1, sides_[ 1 ].intfs }, { 0, sides_[ 0 ].abilities },
         { 1, sides_[ 1 ].status } };
      for( int s : { 0, 1 } ) // they go on with the copies that they have
         for( auto const & mine : sides_[ s ].offers() )
            if( mine && !std::ranges::count( offers, std::pair( s, mine ) ) )
               ( *link_ )[ Link::Side( s ) ].takeUp( mine );
      std::ranges::shuffle( offers, random_.engine );
      for( auto const & [ s, offer ] : offers ) ( *link_ )[ Link::Side( s ) ].mount( offer );
   }
   Ptr< Adapter > adapterOf( unsigned s, Entity const & entity ) {
      return entity.kivNboAttrLogSa( ( *link_ )[ Link::Side( s ) ].out() );
   }
   std::vector< Ptr< Entity > > everything( unsigned s ) {
      auto all = sides_[ s ].offers();
      for( auto const & member : sides_[ s ].members() )
         if( member != sides_[ s ].status ) all.push_back( member );
      return all;
   }

   // Room, the flow mode, and whether output is on.
   void tune( unsigned s ) {
      ( *link_ )[ Link::Side( s ) ].out()->limitIs( 1 << random_( 17 ) );
      auto all = everything( s );
      if( Ptr adapter = adapterOf( s, *all[ random_( all.size() ) ] ) ) {
         U32 flags[] = { Adapter::onDemand, Adapter::outputEnabled, Adapter::queueAlways, 0x20,
                         0x100 };
         adapter->notificationFlagsIs( adapter->flags() ^ flags[ random_( std::size( flags ) ) ] );
      }
   }

   // Who writes the attribute in this round.
   bool isMine( unsigned s, U64 entity, AttributeId attribute ) {
      U64 mixed = ( entity * 1021 + attribute ) * ( shares_ | 1 );
      return ( mixed >> 7 & 1 ) == s;
   }
   IntfId randomId() { return IntfId( "Ethernet" + std::to_string( 1 + random_( 12 ) ) ); }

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
      IntfId id = randomId();
      switch( random_( reconnected_ ? 8 : 14 ) ) { // references are the last six
         case 0:
         case 1:
         case 2: side.ports->intfConfigIs( id ); break;
         case 3: side.ports->intfConfigDel( id ); break;
         case 4: side.defaults->defaultIntfConfigIs( id ); break;
         case 5: side.defaults->defaultIntfConfigDel( id ); break;
         case 6: side.abilities->ethIntfCapabilitiesIs( id ); break;
         case 7: side.abilities->ethIntfCapabilitiesDel( id ); break;
         case 8:
            if( any ) side.all->intfConfigIs( any );
            break;
         case 9: side.all->intfConfigDel( id ); break;
         case 10:
            if( any ) side.intfs->intfConfigIs( any );
            break;
         case 11:
            if( random_.oneIn( 2 ) ) side.global->xcvrModeConfigIs( qsfp );
            else side.global->xcvrModeConfigDel( qsfp );
            break;
         case 12: // a default has no default: no circles
            if( any && any->parentAttrId() != 258 )
               any->defaultConfigIs( side.defaults->defaultIntfConfig( id ) );
            break;
         case 13:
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
         IntfConfigRequest request( { randomId(), random_.oneIn( 2 ) ? "x" : "y" } );
         if( random_.oneIn( 3 ) ) side.all->intfConfigRequestDel( request );
         else side.all->intfConfigRequestIs( request, random_( 2 ) );
      }
      auto members = side.members();
      Entity & member = *members[ random_( members.size() ) ];
      auto const & rows = member.fwkType()->logged;
      Attribute const & row = *rows[ random_( rows.size() ) ];
      // these belong to observers, and a non-destructing entity would outlive the test
      bool isObservers = ptrCast< EthPhyIntfConfig >( Ptr( &member ) ) &&
                         ( row.name == "mtu" || row.name == "linkUpDebouncePeriod" );
      U64 entity = std::hash< std::string_view >()( member.name() );
      if( isObservers || row.name == "isNondestructing" || row.reference ||
          !isMine( s, entity, row.id ) )
         return;
      ++side.changes;
      NboAttrLog::Out value;
      writeRandom( value, *row.type );
      NboAttrLog::In in( value.buffer().view() );
      side.changes += in.rest().size() / ( NboAttrLog::maxPayload - 64 ); // a record for each piece
      if( !row.collection ) return row.apply( member, in );

      NboAttrLog::Out key;
      if( row.key == &typeInfo< String8 > )
         NboAttrLog::write( key, String8( std::string( 1, 'a' + random_( 3 ) ) ) );
      else writeRandom( key, *row.key );
      NboAttrLog::In keyIn( key.buffer().view() );
      Members & collection = member.members( row );
      if( random_.oneIn( 3 ) ) collection.erase( collection.readKey( keyIn ) );
      else collection.readValue( collection.readKey( keyIn ), in );
   }
   void writeRandom( NboAttrLog::Out & out, TypeInfo const & type ) {
      if( type.kind == TypeInfo::enumeration )
         NboAttrLog::write( out, random_( type.enumerators.size() ) );
      else if( &type == &typeInfo< String8 > )
         NboAttrLog::write(
            out, String8( std::string( random_( 1 << random_( 18 ) ), 'a' + random_( 26 ) ) ) );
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
