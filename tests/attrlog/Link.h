// A connection between two "processes" A and B within one. Each end has its demultiplexer on a real
// socket; what they write passes through the test, which can hold it back, cut it, and look at it.
#pragma once

#include <EthIntf.h>
#include <kiv/attrlog/Demuxer.h>

#include <gtest/gtest.h>

#include <map>
#include <set>
#include <sys/socket.h>
#include <unistd.h>

namespace Kiv::NboAttrLog {

struct SeenRecord {
   EntityId entity; // as the one who writes it sees it
   AttributeId attribute;
   std::string bytes; // of the whole frame
   bool isControl() const {
      using namespace Control;
      return entity == orphanId || attribute == ended || attribute == syncMode ||
             attribute == marker || attribute == due || attribute == later || attribute == noReply;
   }
};

class Link {
public:
   enum Side { a, b };

   Link() {
      for( End & end : ends_ ) {
         int sockets[ 2 ];
         if( socketpair( AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, sockets ) ) std::abort();
         int small = 1; // the least that the system allows
         setsockopt( sockets[ 0 ], SOL_SOCKET, SO_SNDBUF, &small, sizeof small );
         end.log = new Demuxer( sockets[ 0 ], &end == ends_ ? "B" : "A" );
         end.wire = sockets[ 1 ];
      }
   }
   ~Link() {
      for( End & end : ends_ ) close( end.wire );
   }
   Link( Link const & ) = delete;

   Demuxer & operator[]( Side side ) { return *ends_[ side ].log; }

   // The side writes, and at most that many bytes of it reach the other one; how many did.
   std::size_t pass( Side from, std::size_t most = 1 << 16 ) {
      End & end = ends_[ from ];
      end.log->handleWritable();
      std::string chunk( most, 0 );
      ssize_t n = ::recv( end.wire, chunk.data(), most, 0 );
      if( n <= 0 ) return 0;
      chunk.resize( n );
      end.seen += chunk;
      inject( from, chunk );
      return n;
   }
   // What the side has written, which then never reaches the other one.
   std::string take( Side from ) {
      std::string bytes( 1 << 16, 0 );
      ssize_t n = ::recv( ends_[ from ].wire, bytes.data(), bytes.size(), 0 );
      bytes.resize( std::max< ssize_t >( n, 0 ) );
      return bytes;
   }
   // Lets everything through.
   void drain() {
      for( int quiet = 0, turns = 0; quiet < 2; ) {
         if( ++turns > 100'000 ) throw Exception( "it never comes to rest" );
         bool moved = pass( a ) | pass( b );
         quiet = moved ? 0 : quiet + 1;
      }
      for( End & end : ends_ ) EXPECT_FALSE( end.log->outputPending() );
   }
   // What that side has written and the other one has got, since the last call.
   std::vector< SeenRecord > records( Side from ) {
      std::vector< SeenRecord > all;
      std::string & seen = ends_[ from ].seen;
      std::size_t at = 0;
      while( seen.size() - at >= sizeof( U32 ) ) {
         std::string_view rest = std::string_view( seen ).substr( at );
         std::size_t size = sizeof( U32 ) + In( rest ).nextU32();
         if( rest.size() < size ) break;
         In in( rest.substr( sizeof( U32 ), size - sizeof( U32 ) ) );
         EntityId entity = readId( in );
         if( entity > orphanId ) entity ^= ofPeer;
         all.push_back( { entity, in.nextint(), std::string( rest.substr( 0, size ) ) } );
         at += size;
      }
      seen.erase( 0, at );
      return all;
   }
   // Bytes as if that side had written them.
   void inject( Side from, std::string_view bytes ) {
      ASSERT_EQ( ::send( ends_[ !from ].wire, bytes.data(), bytes.size(), 0 ), bytes.size() );
      ends_[ !from ].log->handleReadable();
   }

private:
   struct End {
      Ptr< Demuxer > log;
      int wire;
      std::string seen;
   };
   End ends_[ 2 ];
};

// Compares two trees in every logged attribute, the entities that they refer to included: what is
// one entity on one side is one on the other.
class Comparison {
public:
   // Null when they are equal, else where they differ.
   std::string operator()( Entity const & a, Entity const & b ) {
      difference_.clear();
      compare( a, b, std::string( a.name() ) );
      return difference_;
   }

private:
   void differ( std::string const & what ) {
      if( difference_.empty() ) difference_ = what;
   }
   static std::string bytes( auto write ) {
      Out out;
      write( out );
      return std::string( out.buffer().view() );
   }
   void compare( Entity const & a, Entity const & b, std::string const & path ) {
      auto [ known, isNew ] = counterparts_.try_emplace( &a, &b );
      bool isSame = known->second == &b && isNew == counterparts_.try_emplace( &b, &a ).second;
      if( !isSame ) differ( path + " is another entity" );
      if( !isNew || !isSame ) return;
      if( &a.info() != &b.info() || a.name() != b.name() )
         return differ( path + " has another type" );
      for( Attribute const * row : a.fwkType()->logged ) {
         std::string place = path + '.' + std::string( row->name );
         if( row->collection ) compare( *row, a.members( *row ), b.members( *row ), place );
         else if( row->reference ) follow( row->reference( a ), row->reference( b ), place );
         else if( bytes( [ & ]( Out & o ) { row->encode( a, o ); } ) !=
                  bytes( [ & ]( Out & o ) { row->encode( b, o ); } ) )
            differ( place );
      }
   }
   void follow( Entity const * a, Entity const * b, std::string const & path ) {
      if( !a != !b ) differ( path + ( a ? " is missing in B" : " is missing in A" ) );
      else if( a ) compare( *a, *b, path );
   }
   void compare( Attribute const & row, Members const & a, Members const & b,
                 std::string const & path ) {
      std::set< LogKey > keys;
      for( Members const * m : { &a, &b } )
         for( LogKey key = m->after( {} ); key; key = m->after( key ) ) keys.insert( key );
      for( LogKey const & key : keys ) {
         std::string place = path + '[' + testing::PrintToString( key.bytes ) + ']';
         if( !a.has( key ) || !b.has( key ) )
            differ( place + ( a.has( key ) ? " is missing in B" : " is missing in A" ) );
         else if( row.type->kind == TypeInfo::entity )
            follow( a.entityAt( key ), b.entityAt( key ), place );
         else if( bytes( [ & ]( Out & o ) { a.writeValue( key, o ); } ) !=
                  bytes( [ & ]( Out & o ) { b.writeValue( key, o ); } ) )
            differ( place );
      }
   }

   std::map< Entity const *, Entity const * > counterparts_;
   std::string difference_;
};

// Two processes; what one offers, the other has a copy of.
class TwoProcesses : public testing::Test {
protected:
   TwoProcesses() { connect(); }
   void connect() {
      link = std::make_unique< Link >();
      for( Link::Side side : { Link::a, Link::b } )
         ( *link )[ side ].onEntity = [ this, side ]( auto const & entity ) {
            heard[ side ].push_back( entity );
         };
   }
   template< class X > Ptr< X > offer( Ptr< X > const & entity, Link::Side from = Link::a ) {
      ( *link )[ from ].mount( entity );
      link->drain();
      return copyOf( entity, from );
   }
   // The last that the other side has heard of.
   template< class X > Ptr< X > copyOf( Ptr< X > const & entity, Link::Side from = Link::a ) {
      Ptr< X > found;
      for( auto const & e : heard[ !from ] )
         if( Ptr typed = ptrCast< X >( e ); typed && e->name() == entity->name() ) found = typed;
      if( !found ) throw Exception( "not offered: " + std::string( entity->name() ) );
      return found;
   }
   Demuxer & a() { return ( *link )[ Link::a ]; }
   Demuxer & b() { return ( *link )[ Link::b ]; }
   void expectEqual( std::initializer_list< std::pair< Ptr< Entity >, Ptr< Entity > > > pairs ) {
      link->drain();
      Comparison differ;
      for( auto const & [ one, other ] : pairs ) EXPECT_EQ( differ( *one, *other ), "" );
   }

   std::unique_ptr< Link > link;
   std::vector< Ptr< Entity > > heard[ 2 ];
};

} // namespace Kiv::NboAttrLog
