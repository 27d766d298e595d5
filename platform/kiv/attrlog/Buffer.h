// Bytes on their way: written at the end, taken from the front.
#pragma once

#include <cstddef>
#include <cstring>
#include <memory>
#include <string_view>

namespace Kiv {

class Buffer {
public:
   Buffer() = default;
   Buffer( Buffer const & ) = delete;
   Buffer & operator=( Buffer const & ) = delete;

   std::size_t size() const { return end_ - begin_; }
   char * data() { return bytes_ + begin_; }
   std::string_view view() const { return { bytes_ + begin_, size() }; }

   // Room for n more bytes, which the caller fills.
   char * claim( std::size_t n ) {
      if( capacity_ - end_ < n ) [[unlikely]]
         grow( n );
      end_ += n;
      return bytes_ + end_ - n;
   }
   void append( std::string_view bytes ) {
      if( !bytes.empty() ) std::memcpy( claim( bytes.size() ), bytes.data(), bytes.size() );
   }

   void dropFront( std::size_t n ) {
      begin_ += n;
      if( begin_ == end_ ) begin_ = end_ = 0;
      if( !end_ && capacity_ > 1 << 20 ) shrink(); // after an unusually long text
   }
   // Takes back what was written beyond the first n bytes.
   void truncate( std::size_t n ) { end_ = begin_ + n; }

private:
   void grow( std::size_t n );
   void shrink();

   char small_[ 64 ]; // keys and single values need no heap
   std::unique_ptr< char[] > large_;
   char * bytes_ = small_;
   std::size_t begin_ = 0, end_ = 0, capacity_ = sizeof small_;
};

} // namespace Kiv
