#include <kiv/Trace.h>
#include <selvo/Segment.h>

#include <cerrno>
#include <fcntl.h>
#include <mutex>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <system_error>
#include <thread>
#include <unistd.h>

namespace Selvo {

namespace {

Kiv::TraceHandle const trace( "CounterMemory", 0 );

// Sizes may come from another process: all segments together leave enough addresses free.
constexpr U64 addressLimit = sizeof( void * ) > 4 ? 1ull << 44 : 1ull << 29;
std::atomic< U64 > addressesUsed = 0;

constexpr int blank = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;

std::atomic< Segment * > first = nullptr; // the signal handler walks from here
std::atomic< int > walking = 0;
std::mutex changing;
struct sigaction previousAction;

bool grow( int file, U64 size ) {
   rlimit largest; // beyond it is a signal that kills
   if( !getrlimit( RLIMIT_FSIZE, &largest ) && size <= largest.rlim_cur )
      return !ftruncate( file, static_cast< off_t >( size ) );
   errno = EFBIG;
   return false;
}

// Why the last call to the system has failed.
std::string systemError() { return std::generic_category().message( errno ); }

} // namespace

Segment::~Segment() {
   if( !data_ ) return;
   {
      std::lock_guard guard( changing );
      std::atomic< Segment * > * at = &first;
      while( *at != this ) at = &at->load()->next_;
      *at = next_.load();
   }
   while( walking ) std::this_thread::yield();
   munmap( data_, size_ );
   addressesUsed -= size_;
   if( file_ >= 0 ) close( file_ );
}

bool Segment::open( bool toWrite ) {
   struct stat now;
   bool const isWhole =
      file_ >= 0 && !isLost_ && !fstat( file_, &now ) && static_cast< U64 >( now.st_size ) == size_;
   if( isWhole && now.st_nlink && ( isWritable_ || !toWrite ) ) return true;
   // Readers go on with a removed segment until there is a new one: its writer may still use it,
   // too.
   return attach( toWrite ) || ( isWhole && !toWrite );
}

bool Segment::reserveAddresses() {
   if( data_ ) return true;
   bool const isAllowed = ( addressesUsed += size_ ) <= addressLimit;
   void * at = isAllowed ? mmap( nullptr, size_, PROT_NONE, blank, -1, 0 ) : MAP_FAILED;
   if( at == MAP_FAILED ) {
      addressesUsed -= size_;
      errno = ENOMEM;
      return false;
   }
   data_ = static_cast< char * >( at );
   [[maybe_unused]] static int const once = handleBusErrors();
   std::lock_guard guard( changing );
   next_ = first.load();
   first = this;
   return true;
}

bool Segment::attach( bool toWrite ) {
   // Opening does not block, whatever has the name.
   int const flags = ( toWrite ? O_RDWR : O_RDONLY ) | O_NONBLOCK;
   int file = shm_open( name_.c_str(), flags, 0 );
   if( file < 0 && errno == ENOENT && toWrite && reserveAddresses() )
      file = shm_open( name_.c_str(), flags | O_CREAT, 0666 );
   if( file < 0 ) {
      if( toWrite )
         traceLoss( name_.empty() ? "no memory can have that name or size" : systemError() );
      return false;
   }

   // It is complete as soon as it has its size. A process that finds it without sets the same size.
   struct stat found {};
   bool const isNew = !fstat( file, &found ) && S_ISREG( found.st_mode ) && !found.st_size;
   bool const isOther = !isNew && static_cast< U64 >( found.st_size ) != size_;
   bool const isGood =
      isNew ? toWrite && reserveAddresses() && grow( file, size_ ) : !isOther && reserveAddresses();
   int const protection = toWrite ? PROT_READ | PROT_WRITE : PROT_READ;
   if( !isGood ||
       mmap( data_, size_, protection, MAP_SHARED | MAP_FIXED, file, 0 ) == MAP_FAILED ) {
      if( toWrite ) traceLoss( isOther ? "another size" : systemError() );
      close( file );
      return false;
   }
   if( file_ >= 0 ) close( file_ );
   file_ = file;
   isWritable_ = toWrite;
   // After a loss the causes are kept: else each new attempt would trace them again.
   if( !isLost_.exchange( false ) ) traced_.clear();
   ++version_;
   return true;
}

bool Segment::reserve( U64 offset, U64 size ) {
   int failed;
   do
      failed = fallocate( file_, FALLOC_FL_KEEP_SIZE, static_cast< off_t >( offset ),
                          static_cast< off_t >( size ) );
   while( failed && errno == EINTR );
   if( failed ) traceLoss( systemError() );
   return !failed;
}

void Segment::traceLoss( std::string const & cause ) {
   if( traced_.insert( cause ).second )
      trace( 0, "write", "values of counters are lost: /dev/shm", name_, ": ", cause );
}

// Zeros for all of it: half a segment could show half of a value.
bool Segment::replaceIfAt( char const * address ) {
   if( address < data_ || address >= data_ + size_ ) return false;
   isLost_ = true;
   return mmap( data_, size_, PROT_READ | PROT_WRITE, blank | MAP_FIXED, -1, 0 ) != MAP_FAILED;
}

int Segment::handleBusErrors() {
   struct sigaction action {};
   action.sa_sigaction = handleBusError;
   action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_RESTART;
   return sigaction( SIGBUS, &action, &previousAction );
}

// What is read or written here is no longer there: its file was cut short, or the machine is full.
void Segment::handleBusError( int signal, siginfo_t * info, void * context ) {
   int const error = errno;
   ++walking;
   Segment * segment = first;
   while( segment && !segment->replaceIfAt( static_cast< char const * >( info->si_addr ) ) )
      segment = segment->next_;
   --walking;
   errno = error;
   if( segment ) return;

   // not at a segment
   if( previousAction.sa_flags & SA_SIGINFO ) {
      previousAction.sa_sigaction( signal, info, context );
   } else if( previousAction.sa_handler != SIG_DFL && previousAction.sa_handler != SIG_IGN ) {
      previousAction.sa_handler( signal );
   } else {
      sigaction( signal, &previousAction, nullptr );
      raise( signal );
   }
}

} // namespace Selvo
