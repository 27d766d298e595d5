// Memory that processes share under a name: POSIX shared memory of a fixed size, all zeros at
// first. It outlives the processes until it is removed. If another process truncates it, this one
// goes on: the memory then reads as zeros.
#pragma once

#include <kiv/Types.h>

#include <atomic>
#include <csignal>
#include <set>
#include <string>

namespace Selvo {

// A number in shared memory, which is read and written atomically.
inline std::atomic_ref< U32 > sharedWord( char * at ) {
   return std::atomic_ref( *reinterpret_cast< U32 * >( at ) );
}

class Segment {
public:
   Segment( std::string name, U64 size ) : name_( std::move( name ) ), size_( size ) {}
   ~Segment();
   Segment( Segment const & ) = delete;
   Segment & operator=( Segment const & ) = delete;

   // Attaches the memory that has the name now; to write, it is made if it does not exist. False if
   // that is impossible or not permitted, or if something else has the name.
   bool open( bool toWrite );
   // Traces why written values are lost: each cause once, until other memory is attached.
   void traceLoss( std::string const & cause );
   // Changes whenever other memory is attached.
   U32 version() const { return version_; }
   bool isWritable() const { return isWritable_; }

   // Stays the same after the first successful open().
   char * data() const { return data_; }
   // Allocates a range, so that writing it cannot fail later for lack of memory.
   bool reserve( U64 offset, U64 size );

private:
   bool reserveAddresses();
   bool attach( bool toWrite );
   bool replaceIfAt( char const * );
   static int handleBusErrors();
   static void handleBusError( int, siginfo_t *, void * );

   std::string const name_;
   U64 const size_;
   int file_ = -1;
   char * data_ = nullptr;
   bool isWritable_ = false;
   std::atomic< bool > isLost_ = false; // replaced by zeros
   U32 version_ = 0;
   std::set< std::string > traced_; // causes
   std::atomic< Segment * > next_ = nullptr; // of those that have data
};

} // namespace Selvo
