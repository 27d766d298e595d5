// What replication costs: one change, and a whole directory.
#include <EthIntf.h>
#include <kiv/attrlog/Demuxer.h>

#include <benchmark/benchmark.h>
#include <sys/socket.h>

namespace {

using namespace Interface;
using Kiv::Ptr, Kiv::NboAttrLog::Demuxer;

// An entity of type X at one end of a socket, and what the other end makes of it.
template< class X > struct Replication {
   // Connects two Demuxers in one process, mounts the entity at the sender and pumps until nothing
   // is left to send. The replica is thus set when the constructor returns.
   explicit Replication( Ptr< X > const & entity ) : original( entity ) {
      int sockets[ 2 ];
      if( socketpair( AF_UNIX, SOCK_STREAM, 0, sockets ) ) std::abort();
      sender = new Demuxer( sockets[ 0 ] );
      receiver = new Demuxer( sockets[ 1 ] );
      // Set before the mount is drained, as the entity is offered during that. The lambda keeps
      // this, so a Replication must stay where it was constructed.
      receiver->onEntity = [ this ]( auto const & offered ) {
         replica = Kiv::ptrCast< X >( offered );
      };
      sender->mount( original );
      drain();
   }
   // Writes and reads in turn, because one thread serves both ends. Writing alone would fill the
   // socket, and a large directory would never get through.
   void drain() {
      while( sender->outputPending() ) {
         sender->handleWritable();
         receiver->handleReadable();
      }
   }

   Ptr< X > original, replica;
   // Declared last and so destroyed first: both connections end before the replica and the
   // original are released.
   Ptr< Demuxer > sender, receiver;
};

void changeToRecord( benchmark::State & state ) {
   Replication port( Ptr( new EthPhyIntfConfig( "Ethernet1" ) ) );
   // The constructor has already sent the first state, so what appears in this buffer afterwards
   // comes from the setter.
   Kiv::Buffer & stream = port.sender->out()->buffer();
   U32 mtu = 0;
   for( auto _ : state ) {
      port.original->l2MtuIs( ++mtu );
      if( !stream.size() ) state.SkipWithError( "no record" );
      // The record is dropped instead of sent. The socket is not measured, the buffer does not
      // grow, and the next check of its size sees only the next change.
      stream.dropFront( stream.size() );
   }
}
BENCHMARK( changeToRecord );

// Many ports change, then all of it travels at once.
void changeToReplica( benchmark::State & state ) {
   constexpr U32 count = 1000;
   Ptr dir = new EthPhyIntfConfigDir( "ports" );
   std::vector< Ptr< EthPhyIntfConfig > > ports;
   for( U32 i = 1; i <= count; ++i )
      ports.push_back( dir->intfConfigIs( "Ethernet" + std::to_string( i ) ) );
   // The ports exist before this, so they travel in the constructor and the loop sends only
   // changes.
   Replication replication( dir );
   U32 mtu = 0;
   for( auto _ : state ) {
      ++mtu;
      for( auto const & port : ports ) port->l2MtuIs( mtu );
      replication.drain();
   }
   // Each port of the replica must have the value of the last round, which shows that drain() has
   // delivered the changes and not merely sent them.
   for( auto const & port : ports )
      if( replication.replica->intfConfig( port->intfId() )->l2Mtu() != mtu )
         state.SkipWithError( "a change has not arrived" );
   using benchmark::Counter;
   // One iteration changes 1000 ports, so this is a thousandth of its time.
   state.counters[ "each" ] =
      Counter( count, Counter::kIsIterationInvariantRate | Counter::kInvert );
}
BENCHMARK( changeToReplica );

void wholeTransfer( benchmark::State & state ) {
   Ptr dir = new EthPhyIntfConfigDir( "ports" );
   for( int i = 1; i <= state.range( 0 ); ++i ) {
      Ptr port = dir->intfConfigIs( "Ethernet" + std::to_string( i ) );
      port->l2MtuIs( 9214 );
      port->linkModeLocalIs( linkModeForced10GbpsFull );
   }
   for( auto _ : state ) {
      // The constructor is the transfer. Making the sockets and both Demuxers is therefore timed,
      // too.
      Replication transfer( dir );
      if( transfer.replica->intfConfig().size() != dir->intfConfig().size() )
         state.SkipWithError( "ports are missing" );
      state.PauseTiming(); // the end of the replica is not part of it
      transfer.replica = nullptr;
      transfer.receiver = nullptr;
      state.ResumeTiming();
   }
   // Reports ports per second: ten iterations with 1000 ports count as 10000 items.
   state.SetItemsProcessed( state.iterations() * state.range( 0 ) );
}
BENCHMARK( wholeTransfer )
   ->ArgName( "ports" )
   ->Arg( 1000 )
   ->Arg( 4000 )
   ->Arg( 16000 )
   ->Unit( benchmark::kMillisecond );

// One more port in a directory where each waits for a default that is not offered.
void newPort( benchmark::State & state ) {
   // This directory is never mounted, so the receiver is not offered the defaults that the ports
   // refer to.
   Ptr defaults = new EthPhyIntfDefaultConfigDir( "defaults" );
   Ptr dir = new EthPhyIntfConfigDir( "ports" );
   auto add = [ & ]( int i ) {
      // A thousand ports to a slot: 1 gives "Ethernet1/2", 999 gives "Ethernet1/1000", and 1000
      // gives "Ethernet2/1". Different numbers never give the same name.
      Ostel::IntfId id( "Ethernet" + std::to_string( 1 + i / 1000 ) + "/" +
                        std::to_string( 1 + i % 1000 ) );
      dir->intfConfigIs( id )->defaultConfigIs( defaults->defaultIntfConfigIs( id ) );
   };
   for( int i = 1; i <= state.range( 0 ); ++i ) add( i );
   Replication replication( dir );
   // Goes on after the ports that are there, so each add() in the loop makes a new one.
   int next = state.range( 0 );
   for( auto _ : state ) {
      add( ++next );
      replication.drain();
   }
   if( replication.replica->intfConfig().size() != dir->intfConfig().size() )
      state.SkipWithError( "ports are missing" );
}
// The directory grows while it is measured. A fixed number of iterations bounds that: from 1000 to
// 11000 ports, and from 100000 to 110000.
BENCHMARK( newPort )->ArgName( "ports" )->Arg( 1000 )->Arg( 100'000 )->Iterations( 10'000 );

} // namespace
