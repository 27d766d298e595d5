// Memory that processes share under a name: POSIX shared memory of a fixed size, all zeros at
// first. It outlives its processes until somebody removes it. Nothing that happens to it, not even
// another process that cuts it short, stops who uses it: it then reads as zeros.
#pragma once

#include <kiv/Types.h>

#include <atomic>
#include <csignal>
#include <set>
#include <string>

namespace Selvo {

// A number in shared memory. Nobody reads it half-written.
inline std::atomic_ref< U32 > sharedWord( char * at ) {
   return std::atomic_ref( *reinterpret_cast< U32 * >( at ) );
}

class Segment {
public:
   Segment( std::string name, U64 size ) : name_( std::move( name ) ), size_( size ) {}
   ~Segment();
   Segment( Segment const & ) = delete;
   Segment & operator=( Segment const & ) = delete;

   // Finds the memory that the name stands for now; who is to write makes it if need be. False when
   // that is impossible, not permitted, or when something else has the name.
   bool open( bool toWrite );
   // Traces why what is written is lost: each cause once, until there is other memory.
   void traceLoss( std::string const & cause );
   // Moves when the data are those of another memory than before.
   U32 version() const { return version_; }
   bool isWritable() const { return isWritable_; }

   // The same for life once it has been open.
   char * data() const { return data_; }
   // Makes sure that a range can be written, however full the machine is by then.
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
