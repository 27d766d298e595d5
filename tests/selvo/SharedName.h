// A name for managers of shared memory that no other test and no program uses. What they share
// under it goes with it.
#pragma once

#include <kiv/Types.h>

#include <filesystem>
#include <string>
#include <unistd.h>

namespace Selvo {

class SharedName {
public:
   SharedName() = default;
   ~SharedName() {
      for( auto const & file : std::filesystem::directory_iterator( "/dev/shm" ) )
         if( file.path().string().ends_with( ':' + text ) ) std::filesystem::remove( file );
   }
   SharedName( SharedName const & ) = delete;

   std::string path( U32 maxCounters ) const {
      return "/dev/shm/EthIntf:ethIntf:" + std::to_string( maxCounters ) + ':' + text;
   }

   std::string const text = "test-" + std::to_string( getpid() ) + '-' + std::to_string( ++count );

private:
   inline static int count = 0;
};

} // namespace Selvo
