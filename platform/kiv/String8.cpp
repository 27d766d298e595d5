#include <kiv/String8.h>

#include <atomic>
#include <cstring>
#include <new>
#if __has_include( <sys/single_threaded.h> )
#include <sys/single_threaded.h>
#endif

namespace Kiv {

// The bytes follow the block and end with a zero.
struct String8::Block {
   U32 references;
   U32 size;

   char * text() { return reinterpret_cast< char * >( this + 1 ); }
   // Threads that share no object still share texts, such as the names of types.
   U32 change( U32 by ) {
#if __has_include( <sys/single_threaded.h> )
      if( __libc_single_threaded ) return references += by;
#endif
      return std::atomic_ref( references ).fetch_add( by, std::memory_order_acq_rel ) + by;
   }
};

String8::String8( std::string_view text ) {
   if( text.empty() ) return;
   auto size = static_cast< U32 >( text.size() );
   block_ = new( ::operator new( sizeof( Block ) + size + 1 ) ) Block{ 1, size };
   std::memcpy( block_->text(), text.data(), size );
   block_->text()[ size ] = 0;
}

String8::String8( String8 const & other ) : block_( other.block_ ) {
   if( block_ ) block_->change( 1 );
}

void String8::release() {
   if( block_ && !block_->change( -1U ) ) ::operator delete( block_ );
}

char const * String8::data() const { return block_ ? block_->text() : ""; }

U32 String8::size() const { return block_ ? block_->size : 0; }

U32 String8::hash() const {
   U32 hash = 2166136261; // FNV-1a: the same on every machine
   for( unsigned char c : std::string_view( *this ) ) hash = ( hash ^ c ) * 16777619;
   return hash;
}

String8 operator+( String8 const & a, String8 const & b ) {
   std::string text( a );
   text += std::string_view( b );
   return text;
}

} // namespace Kiv
