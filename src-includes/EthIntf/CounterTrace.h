// Where the counters, their lookup and the default link mode report what they do.
#pragma once

#include <kiv/Trace.h>

namespace Interface {

inline Kiv::TraceHandle const & _defaultTraceHandle() {
   static Kiv::TraceHandle const handle( "Counter" );
   return handle;
}

} // namespace Interface
