// The lines that a facility traces at any level while this exists, each as "level function: text".
#pragma once

#include <kiv/Trace.h>

#include <utility>
#include <vector>

namespace Kiv {

class TraceLines {
public:
   explicit TraceLines( char const * facility )
      : facility_( facility ), before_( TraceHandle::levelIs( facility, 9 ) ) {
      TraceHandle::receiverIs( [ this ]( TraceLine const & line ) {
         if( line.facility != facility_ ) return;
         lines_.push_back( std::to_string( line.level ) + ' ' + std::string( line.function ) +
                           ": " + line.text );
      } );
   }
   ~TraceLines() {
      TraceHandle::levelIs( facility_, before_ );
      TraceHandle::receiverIs( nullptr );
   }
   TraceLines( TraceLines const & ) = delete;

   // Since the last call.
   std::vector< std::string > take() { return std::exchange( lines_, {} ); }

private:
   char const * const facility_;
   int const before_;
   std::vector< std::string > lines_;
};

} // namespace Kiv
