// What a directory costs: to find a port among others, to make one, to go through all.
#include <EthIntf.h>

#include <benchmark/benchmark.h>

namespace {

using namespace Interface;
using Kiv::Ptr, Ostel::IntfId;

// Ports as they are named on fixed and on modular systems.
std::vector< IntfId > ports( int count, bool modular ) {
   // The numbers start at 1: a count of 2 gives "Ethernet1" and "Ethernet2", or "Ethernet1/1" and
   // "Ethernet2/1" when modular. A count of 0 gives an empty vector.
   std::vector< IntfId > all;
   for( int i = 1; i <= count; ++i )
      all.push_back( "Ethernet" + std::to_string( i ) + ( modular ? "/1" : "" ) );
   return all;
}

// Filled before the timed loop starts. Both directories get the same keys, so an index into keys
// fits either of them. The members are initialized in the order of their declaration, so all exist
// when the constructor's body runs.
struct Directory {
   explicit Directory( benchmark::State const & state )
      : keys( ports( state.range( 0 ), state.range( 1 ) ) ) {
      for( IntfId key : keys ) {
         configs->intfConfigIs( key );
         states->intfStatusIs( key, nullptr, 1, address, 1 );
      }
   }
   std::vector< IntfId > keys;
   Ostel::EthAddr const address;
   Ptr< EthPhyIntfConfigDir > configs = new EthPhyIntfConfigDir( "configs" );
   Ptr< EthPhyIntfStatusDir > states = new EthPhyIntfStatusDir( "states" );
};

// Two runs, each with 1000 ports: state.range( 0 ) is the count, and state.range( 1 ) becomes the
// flag modular.
void sizes( benchmark::internal::Benchmark * b ) {
   b->ArgNames( { "ports", "modular" } )->Args( { 1000, 0 } )->Args( { 1000, 1 } );
}

void findPort( benchmark::State & state ) {
   Directory all( state );
   std::size_t i = 0;
   for( auto _ : state ) {
      if( !all.configs->intfConfig( all.keys[ i ] ) ) state.SkipWithError( "a port is missing" );
      // After the key at 999 it starts again at 0. The keys must not be empty, since the index is
      // used before it is compared.
      if( ++i == all.keys.size() ) i = 0;
   }
}
BENCHMARK( findPort )->Apply( sizes );

// Made from more than its key, which is compared.
void findPortByArguments( benchmark::State & state ) {
   Directory all( state );
   std::size_t i = 0;
   for( auto _ : state ) {
      // The same arguments as in the constructor of Directory, so the port is there already and
      // its arguments match.
      all.states->intfStatusIs( all.keys[ i ], nullptr, 1, all.address, 1 );
      if( ++i == all.keys.size() ) i = 0;
   }
}
BENCHMARK( findPortByArguments )->Apply( sizes );

void makePorts( benchmark::State & state ) {
   std::vector< IntfId > const keys = ports( state.range( 0 ), state.range( 1 ) );
   for( auto _ : state ) {
      // A new directory in each iteration, as a second pass over the same one would find the ports
      // instead of making them.
      Ptr dir = new EthPhyIntfConfigDir( "configs" );
      for( IntfId key : keys ) dir->intfConfigIs( key );
      state.PauseTiming();
      // Let go here, while the clock stands still. At the end of the scope the release would be
      // timed.
      dir = nullptr;
      state.ResumeTiming();
   }
   using benchmark::Counter;
   // The count times the iterations, divided by the time and then inverted, is the time for one
   // port: 1000 ports in 1 ms show as 1 µs.
   state.counters[ "each" ] =
      Counter( keys.size(), Counter::kIsIterationInvariantRate | Counter::kInvert );
}
BENCHMARK( makePorts )->Apply( sizes );

void walk( benchmark::State & state ) {
   Directory all( state );
   for( auto _ : state )
      for( auto const & port : all.configs->intfConfig() ) benchmark::DoNotOptimize( port.get() );
   using benchmark::Counter;
   state.counters[ "each" ] =
      Counter( all.keys.size(), Counter::kIsIterationInvariantRate | Counter::kInvert );
}
BENCHMARK( walk )->Apply( sizes );

} // namespace
