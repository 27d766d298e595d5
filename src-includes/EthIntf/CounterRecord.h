// The record of a counter in shared memory, which one process writes while others read it: a
// generation, a sequence word, and two banks that each hold all values. The lowest bit of the
// sequence word selects the bank to read. A write changes the other bank first, then increments the
// word, then changes the first bank as well: wherever it is interrupted, one bank is whole.
#pragma once

#include "CounterTrace.h"

#include <EthIntf/Counter.h>
#include <selvo/ShmemMan.h>

#include <cstring>
#include <unistd.h>

namespace Interface::CounterRecord {

inline constexpr U32 size = 1320, sequenceAt = 4, banksAt = 8, bankSize = 656;
// in a bank
inline constexpr U32 statisticsAt = 24, ratesAt = 128, linkStatusChangesAt = 188,
                     ethStatisticsAt = 232;

inline char * bank( char * record, U32 sequence ) {
   return record + banksAt + ( sequence & 1 ) * bankSize;
}

// Values are copied word by word, in an order that every process sees. Their bytes do not depend on
// the size of a word.
struct Load {
   template< class Word > static void word( char * record, char * value ) {
      std::atomic_ref shared( *reinterpret_cast< Word * >( record ) );
      Word const word = shared.load( std::memory_order_acquire );
      std::memcpy( value, &word, sizeof( Word ) );
   }
};
struct Store {
   template< class Word > static void word( char * record, char const * value ) {
      Word word;
      std::memcpy( &word, value, sizeof( Word ) );
      std::atomic_ref shared( *reinterpret_cast< Word * >( record ) );
      shared.store( word, std::memory_order_release );
   }
};

template< class Copy, U32 size, class Bytes > void copyBytes( char * record, Bytes * value ) {
   using Word = std::conditional_t< size % sizeof( std::uintptr_t ) == 0, std::uintptr_t, U32 >;
#pragma GCC unroll 64 // twice as fast
   for( U32 at = 0; at < size; at += sizeof( Word ) )
      Copy::template word< Word >( record + at, value + at );
}

template< class V > auto * bytesOf( V & value ) {
   return reinterpret_cast< std::conditional_t< std::is_const_v< V >, char const, char > * >(
      &value );
}

template< class Copy, class V > void copyValue( char * record, V & value ) {
   copyBytes< Copy, sizeof( V ) >( record, bytesOf( value ) );
}
// Of the counts by priority only the counts are copied. They begin in the middle of a large word.
template< class Copy, class V >
   requires std::same_as< V const, EthStatistics const >
void copyValue( char * record, V & value ) {
   constexpr U32 single = offsetof( EthStatistics, outPfcClassFrames );
   static_assert( single == 35 * 8 );
   copyBytes< Copy, single >( record, bytesOf( value ) );
   record += single + 4;
   for( auto * counts : { &value.outPfcClassFrames.counts, &value.inPfcClassFrames.counts } ) {
      auto * bytes = bytesOf( *counts );
      copyBytes< Copy, 4 >( record, bytes );
      copyBytes< Copy, 56 >( record + 4, bytes + 4 );
      copyBytes< Copy, 4 >( record + 60, bytes + 60 );
      record += 64 + 8;
   }
}

// Readers get the whole new value or the whole old one.
template< class V > void writeValue( char * record, V const & value, U32 offset ) {
   auto const sequence = Selvo::sharedWord( record + sequenceAt );
   U32 const now = sequence.load( std::memory_order_relaxed );
   copyValue< Store >( bank( record, now + 1 ) + offset, value );
   sequence.store( now + 1, std::memory_order_release );
   copyValue< Store >( bank( record, now ) + offset, value );
}

// To be called by the next writer after one that may have died during a write.
template< class V > void repair( char * record, U32 offset ) {
   U32 const sequence = Selvo::sharedWord( record + sequenceAt );
   V value;
   copyValue< Load >( bank( record, sequence ) + offset, value );
   copyValue< Store >( bank( record, sequence + 1 ) + offset, value );
}

template< class... Part >
[[gnu::always_inline]] inline void trace( std::string_view function, Part const &... parts ) {
   _defaultTraceHandle()( 9, function, "pid:", getpid, ' ', parts... );
}
template< class V > std::string_view nameOfValue() {
   if constexpr( std::is_same_v< V, U32 > ) return "unsigned int";
   else return Kiv::typeInfo< V >.name;
}

} // namespace Interface::CounterRecord

namespace Yem {

namespace Record = Interface::CounterRecord;

// Reads the value at that offset in a bank; zeros if the counter has no record.
template< class R, class T > R shmemCounterVal( T const * counter, U32 offset ) {
   auto trace = [ & ]( auto... what ) {
      Record::trace( "shmemCounterVal",
                     "R Yem::shmemCounterVal(const T*, U32) [with T = ", Kiv::typeInfo< T >.name,
                     "; R = ", Record::nameOfValue< R >(), "; U32 = unsigned int]", what... );
   };
   trace();
   R value{};
   U64 const address = counter->counterAddr( true );
   if( !address ) {
      trace( " null shmemPtr." );
      return value;
   }
   char * const record = Selvo::ShmemMan::recordAt( address );
   auto const sequence = Selvo::sharedWord( record + Record::sequenceAt );
   U32 before;
   do {
      before = sequence.load( std::memory_order_acquire );
      Record::copyValue< Record::Load >( Record::bank( record, before ) + offset, value );
   } while( sequence.load( std::memory_order_relaxed ) != before );
   return value;
}

// Writes it, unless the counter has no record.
template< class T, class V > void shmemCounterValIs( T * counter, V const & value, U32 offset ) {
   auto trace = [ & ]( auto... what ) {
      Record::trace(
         "shmemCounterValIs",
         "void Yem::shmemCounterValIs(T*, const V&, U32) [with T = ", Kiv::typeInfo< T >.name,
         "; V = ", Record::nameOfValue< V >(), "; U32 = unsigned int]", what... );
   };
   trace();
   U64 const address = counter->counterAddr( false );
   if( !address ) return trace( " null shmemPtr." );
   char * const record = Selvo::ShmemMan::recordAt( address );
   Record::trace( "shmemCounterValIs", "shmemCounterValIs - which=", [ = ] {
      return Selvo::sharedWord( record + Record::sequenceAt ).load();
   } );
   Record::writeValue( record, value, offset );
}

} // namespace Yem
