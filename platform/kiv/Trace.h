// Trace lines, by facility and level. Everything is off until a program switches a facility to a
// level; it then receives the lines of that level and below.
#pragma once

#include <functional>
#include <sstream>
#include <string>
#include <string_view>

namespace Kiv {

struct TraceLine {
   std::string_view facility;
   int level;
   std::string_view function;
   std::string text;
};

class TraceHandle {
public:
   static constexpr int off = -1;

   // Handles of one facility share its level.
   explicit TraceHandle( std::string_view facility );

   // Joins the parts; a line that nobody receives costs one test.
   template< class... Part >
   void operator()( int level, std::string_view function, Part const &... parts ) const {
      if( level > *level_ ) [[likely]]
         return;
      std::ostringstream text;
      ( text << ... << parts );
      emit( level, function, text.str() );
   }

   static void levelIs( std::string_view facility, int level );
   // Who receives the lines; without a receiver they go to the standard error stream.
   static void receiverIs( std::function< void( TraceLine const & ) > );

private:
   void emit( int level, std::string_view function, std::string text ) const;

   std::string const facility_;
   int const * const level_;
};

} // namespace Kiv
