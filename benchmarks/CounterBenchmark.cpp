// What it costs to read and write the counters that processes share.
#include <EthIntf.h>
#include <selvo/ShmemMan.h>

#include <benchmark/benchmark.h>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

using namespace Interface;
using Kiv::Ptr;

// Counters with their own shared memory, which goes with them.
struct Counters {
   // Makes the directory, gives it its shared memory, and only then adds the counters. The vector
   // keeps them in order, so counters[ 0 ] belongs to "Ethernet1.1".
   explicit Counters( U32 count ) {
      // The process id keeps apart the segments of benchmarks that run at the same time.
      std::string const name = "benchmark" + std::to_string( getpid() );
      // For one counter in process 42 this is "/EthIntf:ethIntf:1:benchmark42". The destructor
      // removes the segment by this name, and makeRecords() opens it to measure it.
      segment = "/EthIntf:ethIntf:" + std::to_string( count ) + ':' + name;
      all = new AllEthIntfCounterDir( "all" );
      all->shmemManIs( name, "ethIntf", count );
      for( U32 i = 1; i <= count; ++i ) {
         Ptr dir = all->intfCounterDirIs( "Ethernet1." + std::to_string( i ) );
         counters.push_back( dir->intfCounterIs( "current" ) );
      }
   }
   // Without this the segment would outlast the process. Only the name goes at once: the memory
   // stays until its last mapping ends.
   ~Counters() { shm_unlink( segment.c_str() ); }

   std::string segment;
   Ptr< AllEthIntfCounterDir > all;
   std::vector< Ptr< EthIntfCounter > > counters;
};

// As many bytes as the statistics have in the record: what reading them is measured by.
void plainCopy( benchmark::State & state ) {
   static char from[ 408 ], into[ 408 ];
   for( auto _ : state ) {
      // The compiler must assume that the source is used and may change here, so it can't move the
      // copy out of the loop. The call after the copy keeps the result from being dropped as
      // unused.
      benchmark::DoNotOptimize( from );
      std::memcpy( into, from, sizeof( from ) );
      benchmark::DoNotOptimize( into );
   }
}
BENCHMARK( plainCopy );

void readEthStatistics( benchmark::State & state ) {
   Counters one( 1 );
   EthStatistics written;
   // One field is set, so that the comparison at the end is not just one between two untouched
   // values.
   written.jabbers = 7;
   one.counters[ 0 ]->ethStatisticsIs( written );
   for( auto _ : state ) benchmark::DoNotOptimize( one.counters[ 0 ]->ethStatistics() );
   if( one.counters[ 0 ]->ethStatistics() != written ) state.SkipWithError( "another value" );
}
BENCHMARK( readEthStatistics );

void writeEthStatistics( benchmark::State & state ) {
   Counters one( 1 );
   EthStatistics statistics;
   for( auto _ : state ) {
      // Each write brings another value. The last one must be what is read after the loop.
      ++statistics.jabbers;
      one.counters[ 0 ]->ethStatisticsIs( statistics );
   }
   if( one.counters[ 0 ]->ethStatistics() != statistics ) state.SkipWithError( "another value" );
}
BENCHMARK( writeEthStatistics );

// The first write of each of many counters, which makes its record, and the memory that they share.
void makeRecords( benchmark::State & state ) {
   U32 const count = static_cast< U32 >( state.range( 0 ) );
   // Lives outside the loop because the size is reported after it, from the last iteration.
   struct stat shared {};
   for( auto _ : state ) {
      state.PauseTiming();
      auto many = std::make_unique< Counters >( count );
      state.ResumeTiming();
      // Only these writes are timed. Making the directory and its counters, checking the values
      // and releasing everything happen while the clock is paused.
      for( auto const & counter : many->counters ) counter->linkStatusChangesIs( 1 );
      state.PauseTiming();
      for( auto const & counter : many->counters )
         if( counter->linkStatusChanges() != 1 ) state.SkipWithError( "a value is missing" );
      // Opened while the counters still exist, since their destructor removes the name.
      int const segment = shm_open( many->segment.c_str(), O_RDONLY, 0 );
      fstat( segment, &shared );
      close( segment );
      // Reset before timing resumes, and before the next iteration, which uses the same name:
      // process and count are unchanged.
      many.reset();
      state.ResumeTiming();
   }
   using benchmark::Counter;
   state.counters[ "each" ] =
      Counter( count, Counter::kIsIterationInvariantRate | Counter::kInvert );
   // st_blocks counts units of 512 bytes that are really allocated, not the nominal size of the
   // segment. With 1000 counters, 2000 blocks give 1024 bytes each.
   state.counters[ "bytesEach" ] = 512.0 * shared.st_blocks / count;
}
BENCHMARK( makeRecords )
   ->ArgName( "counters" )
   ->Arg( 1000 )
   ->Arg( 100000 )
   ->Unit( benchmark::kMillisecond );

} // namespace
