// An IP address of either version, or none.
#pragma once

#include <kiv/Types.h>

#include <array>

namespace Ostel {

struct IpGenAddr {
   U8 version = 0; // 4 or 6; 0 for no address
   std::array< U8, 16 > bytes{}; // that of version 4 has the first four

   bool operator==( IpGenAddr const & ) const = default;
};

} // namespace Ostel
