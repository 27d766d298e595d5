// Where the counters, their lookup and the default link mode report what they do.
#pragma once

#include <kiv/Entity.h>
#include <kiv/Trace.h>

namespace Interface {

// Inlined, because each access to a counter asks several times whether somebody listens.
[[gnu::always_inline]] inline Kiv::TraceHandle const & _defaultTraceHandle() {
   static Kiv::TraceHandle const handle( "Counter" );
   return handle;
}

// The full name of an entity as part of a line.
inline auto pathOf( Kiv::Entity const & entity ) {
   return [ &entity ] { return entity.fullName(); };
}

} // namespace Interface
