// Runs a function on every way out of a scope.
#pragma once

namespace Kiv {

template< class F > struct OnExit {
   F f;
   ~OnExit() { f(); }
};
template< class F > OnExit( F ) -> OnExit< F >;

} // namespace Kiv
