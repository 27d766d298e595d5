#include <kiv/Module.h>
#include <selvo/ShmemMan.h>

#include <cstring>
#include <ctime>
#include <pthread.h>

namespace Selvo {

using namespace Kiv;

namespace {

constexpr Rows rows{ fixed< &ShmemMan::baseName >( 258 ), fixed< &ShmemMan::maxCounters >( 259 ) };

constinit Module module{ typeList< ShmemMan > };
ModuleStartup const startup( module );

// The segment: a head, the records, each with its last writer behind it, and their keys.
constexpr U32 format = 0x31435445; // first in the head
constexpr U32 writersAt = 4; // how many managers have written
constexpr U32 mostCounters = 1 << 20;
constexpr U32 headSize = 64, recordStride = ShmemMan::maxSize + 24, keySize = 128;

std::atomic< U32 > process = 1; // differs between a process and its children

// The arguments can come from another process: they cannot change the prefix, and different
// arguments give different names. Empty if the arguments are not valid.
std::string segmentName( std::string_view name, std::string_view baseName, U32 maxCounters ) {
   std::string const segment = "EthIntf:" + std::string( baseName ) + ':' +
                               std::to_string( maxCounters ) + ':' + std::string( name );
   bool const isGood = maxCounters && maxCounters <= mostCounters &&
                       baseName.find( ':' ) == baseName.npos &&
                       segment.find_first_of( std::string_view( "/\0", 2 ) ) == segment.npos;
   return isGood ? '/' + segment : "";
}

// A key as it stands in the segment: its length and hash, then its text, in words that are never 0.
class Key {
public:
   explicit Key( String8 const & key ) {
      std::string_view text = key;
      if( text.empty() || text.size() > keySize - 4 || text.find( '\0' ) != text.npos ) return;
      words_[ 0 ] = key.hash() << 8 | text.size();
      std::memcpy( &words_[ 1 ], text.data(), text.size() );
      size_ = 1 + ( text.size() + 3 ) / 4;
   }
   explicit operator bool() const { return size_; }

   // Whether the place has this key, or with "add" has it now. Each word is set once: so only one
   // of several keys gets the place, and what a dying process leaves is completed with the same
   // key.
   bool isAt( char * place, bool add ) const {
      for( U32 i = 0; i < size_; ++i ) {
         auto word = sharedWord( place + 4 * i );
         U32 there = word.load( std::memory_order_relaxed );
         if( !there && add && word.compare_exchange_strong( there, words_[ i ] ) ) continue;
         if( there != words_[ i ] ) return false;
      }
      return true;
   }

private:
   std::array< U32, keySize / 4 > words_{};
   std::size_t size_ = 0;
};

} // namespace

constinit TypeInfo const ShmemMan::typeInfo = entityInfo< ShmemMan, Name, String8, U32 >(
   rows, kivInitSelvo, { "name", "baseName", "maxCounters" } );

ShmemMan::ShmemMan( Name name, String8 baseName, U32 maxCounters )
   : EntityType( name ), baseName_( baseName ), maxCounters_( maxCounters ),
     segment_( segmentName( name, baseName, maxCounters ),
               headSize + U64( maxCounters ) * ( recordStride + keySize ) ) {
   [[maybe_unused]] static int const once = pthread_atfork( nullptr, nullptr, [] {
      ++process;
      treeHasChanged(); // counters look up their records again
   } );
}

bool ShmemMan::open( bool toWrite ) {
   U32 const version = segment_.version();
   if( !segment_.open( toWrite ) ) return false;
   bool const isSame = segment_.version() == version;
   if( !isSame ) treeHasChanged(); // addresses may now be those of other keys
   auto found = sharedWord( segment_.data() );
   if( !toWrite ) return found == format;
   if( found == format && isSame && writerProcess_ == process ) return true;

   U32 there = 0;
   if( !segment_.reserve( 0, headSize ) ) return false;
   if( !found.compare_exchange_strong( there, format ) && there != format ) {
      segment_.traceLoss( "another format" );
      return false;
   }
   writer_ = ++sharedWord( segment_.data() + writersAt );
   writerProcess_ = process;
   return true;
}

bool ShmemMan::isCurrent() {
   timespec now;
   clock_gettime( CLOCK_MONOTONIC_COARSE, &now );
   U64 const time = 8 * U64( now.tv_sec ) + U64( now.tv_nsec ) / 125'000'000;
   if( std::exchange( lookedAt_, time ) == time ) return true;
   U32 const version = segment_.version();
   return open( segment_.isWritable() ) && segment_.version() == version;
}

// A key is at the place of its hash or, if that is taken, at the next free one.
U64 ShmemMan::counterAddr( String8 key, U32 size, bool readFlag ) {
   Key const wanted( key );
   if( !readFlag && !wanted )
      segment_.traceLoss( "a counter's name is too long or holds a zero byte" );
   if( !wanted || size > maxSize || !open( !readFlag ) ) return 0;
   U64 const keysAt = headSize + U64( maxCounters_ ) * recordStride;
   U32 place = key.hash() % maxCounters_;
   for( U32 tried = 0; tried < maxCounters_; ++tried ) {
      U64 const recordAt = headSize + U64( place ) * recordStride;
      U64 const keyAt = keysAt + U64( place ) * keySize;
      char * const data = segment_.data();
      if( !sharedWord( data + keyAt ) )
         if( readFlag || !segment_.reserve( recordAt, recordStride ) ||
             !segment_.reserve( keyAt, keySize ) )
            return 0;
      if( wanted.isAt( data + keyAt, !readFlag ) )
         return reinterpret_cast< std::uintptr_t >( data + recordAt );
      if( ++place == maxCounters_ ) place = 0;
   }
   if( !readFlag )
      segment_.traceLoss( "no room for more than " + std::to_string( maxCounters_ ) +
                          " counters; shmemManIs() makes room" );
   return 0;
}

void ShmemMan::shmemGenIdIs( String8 key, U32 size, U32 genId ) {
   if( U64 address = counterAddr( key, size, false ) ) sharedWord( recordAt( address ) ) = genId;
}

} // namespace Selvo

void kivInitSelvo() { Selvo::module.registerTypes(); }
