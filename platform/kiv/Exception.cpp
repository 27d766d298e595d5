#include <kiv/Exception.h>

#include <cstdio>
#include <cstdlib>

namespace Kiv {

void throwRangeException( std::string_view text ) { throw RangeException( std::string( text ) ); }

void throwInternalException( std::string_view text ) {
   throw InternalException( std::string( text ) );
}

void assertionFailed( char const * condition, char const * where ) {
   std::fprintf( stderr, "%s: Assertion `%s' failed.\n", where, condition );
   std::abort();
}

} // namespace Kiv
