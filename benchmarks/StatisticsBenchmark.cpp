// The largest value of the model in its two forms: text and attribute log.
#include <EthIntf.h>

#include <benchmark/benchmark.h>

namespace {

using Interface::EthStatistics;

// Builds one value and takes it through both forms, in both directions. Those that write start
// from the value itself. Those that read first produce their input once, before the loop, with the
// same functions that the writing benchmarks time, so only the reading is measured.
EthStatistics busyPort() {
   EthStatistics statistics;
   statistics.in64OctetFrames = 123'456'789'012;
   statistics.in1024To1522OctetFrames = 9'876'543'210;
   statistics.out64OctetFrames = 123'456'789'012;
   statistics.outPfcFrames = Yem::MaybeU63::none();
   // Priority 0 gets 0, priority 3 gets 3000000, and priority 7 gets 7000000.
   for( U8 priority = 0; priority < 8; ++priority )
      statistics.inPfcClassFrames.countIs( priority, 1'000'000 * priority );
   return statistics;
}

void printText( benchmark::State & state ) {
   EthStatistics const statistics = busyPort();
   for( auto _ : state ) benchmark::DoNotOptimize( valueToStrep( statistics ) );
}
BENCHMARK( printText );

void parseText( benchmark::State & state ) {
   Kiv::String8 const text = valueToStrep( busyPort() );
   for( auto _ : state ) benchmark::DoNotOptimize( Kiv::strepToValue< EthStatistics >( text ) );
}
BENCHMARK( parseText );

void writeLog( benchmark::State & state ) {
   EthStatistics const statistics = busyPort();
   Kiv::Ptr< Kiv::NboAttrLog::Out > out = new Kiv::NboAttrLog::Out;
   for( auto _ : state ) {
      out << statistics;
      benchmark::DoNotOptimize( out->buffer().data() );
      // Empties the buffer, which would otherwise grow with the number of iterations.
      out->buffer().truncate( 0 );
   }
}
BENCHMARK( writeLog );

void readLog( benchmark::State & state ) {
   Kiv::Ptr< Kiv::NboAttrLog::Out > out = new Kiv::NboAttrLog::Out;
   out << busyPort();
   for( auto _ : state ) {
      // Each iteration needs a new reader that starts at the front of the same bytes. They belong
      // to out, which must outlive it.
      Kiv::NboAttrLog::In in( out->buffer().view() );
      benchmark::DoNotOptimize( EthStatistics( &in, Kiv::StreamBogon() ) );
   }
}
BENCHMARK( readLog );

} // namespace
