// What a change of an entity costs: by its setter, with and without observers, and by reflection.
#include <EthIntf.h>

#include <benchmark/benchmark.h>

namespace {

using namespace Interface;
using Kiv::GenericIf, Kiv::Ptr;

struct Watcher : EthIntfConfig::NotifieeConst {
   explicit Watcher( Ptr< EthPhyIntfConfig > const & port ) { notifierIs( port ); }
   void onL2Mtu() override { ++heard; }
   U32 heard = 0;
};

void set( benchmark::State & state ) {
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   std::vector< Ptr< Watcher > > watchers;
   for( int i = 0; i < state.range( 0 ); ++i ) watchers.push_back( new Watcher( port ) );
   U32 mtu = 0;
   for( auto _ : state ) port->l2MtuIs( ++mtu );
   for( auto const & watcher : watchers )
      if( watcher->heard != mtu ) state.SkipWithError( "an observer has missed changes" );
}
BENCHMARK( set )->ArgName( "observers" )->Arg( 0 )->Arg( 1 )->Arg( 5 );

void readByIdentifier( benchmark::State & state ) {
   Ptr port = Kiv::wrap( Ptr( new EthPhyIntfConfig( "Ethernet1" ) ) );
   GenericIf::AttributeOp read( port->attributeId( "l2Mtu" ), GenericIf::AttributeOp::read );
   for( auto _ : state ) benchmark::DoNotOptimize( port->attributeOp( read ) );
}
BENCHMARK( readByIdentifier );

void writeByIdentifier( benchmark::State & state ) {
   Ptr port = Kiv::wrap( Ptr( new EthPhyIntfConfig( "Ethernet1" ) ) );
   GenericIf::AttributeOp write( port->attributeId( "l2Mtu" ), GenericIf::AttributeOp::write );
   Ptr mtu = Kiv::wrap( U32( 0 ) );
   for( auto _ : state ) {
      ++Kiv::valueOf< U32 >( *mtu );
      port->attributeOp( write, {}, mtu );
   }
}
BENCHMARK( writeByIdentifier );

} // namespace
