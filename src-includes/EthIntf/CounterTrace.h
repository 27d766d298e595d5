// Trace lines of the counters, their lookup and the default link mode.
#pragma once

#include <kiv/Entity.h>
#include <kiv/Trace.h>

namespace Interface {

// Inlined, because each access to a counter checks the level several times.
[[gnu::always_inline]] inline Kiv::TraceHandle const & _defaultTraceHandle() {
   static Kiv::TraceHandle const handle( "Counter" );
   return handle;
}

// The full name of an entity as part of a line.
inline auto pathOf( Kiv::Entity const & entity ) {
   return [ &entity ] { return entity.fullName(); };
}

} // namespace Interface
