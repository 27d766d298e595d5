#include <kiv/attrlog/Buffer.h>

#include <algorithm>

namespace Kiv {

void Buffer::grow( std::size_t n ) {
   std::size_t used = size();
   if( used + n <= capacity_ / 2 ) { // the front half is free: move instead of allocating
      std::memmove( bytes_, bytes_ + begin_, used );
   } else {
      capacity_ = std::max< std::size_t >( 2 * ( used + n ), 4096 );
      std::unique_ptr< char[] > larger( new char[ capacity_ ] );
      if( used ) std::memcpy( larger.get(), bytes_ + begin_, used );
      large_ = std::move( larger );
      bytes_ = large_.get();
   }
   begin_ = 0;
   end_ = used;
}

void Buffer::shrink() {
   large_.reset();
   bytes_ = small_;
   capacity_ = sizeof small_;
}

} // namespace Kiv
