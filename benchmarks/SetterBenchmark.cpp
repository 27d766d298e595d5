// What a change of an entity costs: by its setter, with and without observers, and by reflection.
#include <EthIntf.h>

#include <benchmark/benchmark.h>

namespace {

using namespace Interface;
using Kiv::GenericIf, Kiv::Ptr;

// Changes or reads the MTU of a single port in four ways. One benchmark goes through the setter
// and the library's observers, one through a plain vector of functions, and two through an
// attribute's identifier. In the first two the value starts at 0 and rises by one with each
// change. The last value is therefore also the number of changes, which each observer's own count
// must equal after the loop.
struct Watcher : EthIntfConfig::NotifieeConst {
   explicit Watcher( Ptr< EthPhyIntfConfig > const & port ) { notifierIs( port ); }
   void onL2Mtu() override { ++heard; }
   U32 heard = 0;
};

void set( benchmark::State & state ) {
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   std::vector< Ptr< Watcher > > watchers;
   // The vector holds a Ptr to each observer, which keeps it observing until the function ends.
   for( int i = 0; i < state.range( 0 ); ++i ) watchers.push_back( new Watcher( port ) );
   U32 mtu = 0;
   for( auto _ : state ) port->l2MtuIs( ++mtu );
   for( auto const & watcher : watchers )
      if( watcher->heard != mtu ) state.SkipWithError( "an observer has missed changes" );
}
BENCHMARK( set )->ArgName( "observers" )->Arg( 0 )->Arg( 1 )->Arg( 5 )->Arg( 16 );

// To compare with: a signal that breaks when its observers change while they are told.
struct UnsafePort {
   // An equal value returns early and tells nobody. The new value is stored before the observers
   // are told, so one that reads it sees the new one.
   void l2MtuIs( U32 v ) {
      if( l2Mtu == v ) return;
      l2Mtu = v;
      for( auto const & tell : observers ) tell();
   }
   U32 l2Mtu = 0;
   std::vector< std::function< void() > > observers;
};

// Its handler is virtual, like that of Watcher, and does the same work.
struct PlainWatcher {
   virtual ~PlainWatcher() = default;
   virtual void onL2Mtu() { ++heard; }
   U32 heard = 0;
};

void setUnsafe( benchmark::State & state ) {
   UnsafePort port;
   std::vector< std::unique_ptr< PlainWatcher > > watchers( state.range( 0 ) );
   for( auto & watcher : watchers ) {
      watcher = std::make_unique< PlainWatcher >();
      // Captures a plain pointer. The vector of watchers owns the object and must keep it for as
      // long as the port is set.
      port.observers.push_back( [ w = watcher.get() ] { w->onL2Mtu(); } );
   }
   U32 mtu = 0;
   for( auto _ : state ) port.l2MtuIs( ++mtu );
   for( auto const & watcher : watchers )
      if( watcher->heard != mtu ) state.SkipWithError( "an observer has missed changes" );
}
BENCHMARK( setUnsafe )->ArgName( "observers" )->Arg( 0 )->Arg( 1 )->Arg( 5 )->Arg( 16 );

void readByIdentifier( benchmark::State & state ) {
   Ptr port = Kiv::wrap( Ptr( new EthPhyIntfConfig( "Ethernet1" ) ) );
   // The name is looked up once, before the loop, so only the access by identifier is timed.
   GenericIf::AttributeOp read( port->attributeId( "l2Mtu" ), GenericIf::AttributeOp::read );
   for( auto _ : state ) benchmark::DoNotOptimize( port->attributeOp( read ) );
}
BENCHMARK( readByIdentifier );

void writeByIdentifier( benchmark::State & state ) {
   Ptr port = Kiv::wrap( Ptr( new EthPhyIntfConfig( "Ethernet1" ) ) );
   GenericIf::AttributeOp write( port->attributeId( "l2Mtu" ), GenericIf::AttributeOp::write );
   Ptr mtu = Kiv::wrap( U32( 0 ) );
   for( auto _ : state ) {
      // Changes the wrapped number in place, so no new wrapper is made for each write, and each
      // write brings another value.
      ++Kiv::valueOf< U32 >( *mtu );
      port->attributeOp( write, {}, mtu );
   }
}
BENCHMARK( writeByIdentifier );

} // namespace
