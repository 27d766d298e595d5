// Trace lines, by facility and level. A program switches a facility to a level, and receives the
// lines of that level and below. Most are off until then.
#pragma once

#include <atomic>
#include <concepts>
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

   // Handles of one facility share its level, which is the one given here until a program sets it.
   explicit TraceHandle( std::string_view facility, int level = off );

   // Joins the parts; a line of a level that is off costs one test. A part that takes time to find
   // can be a function, which is only called for a line that is written.
   template< class... Part >
   void operator()( int level, std::string_view function, Part const &... parts ) const {
      if( level <= level_.load( std::memory_order_relaxed ) ) [[unlikely]]
         write( level, function, parts... );
   }

   // Returns the level before.
   static int levelIs( std::string_view facility, int level );
   // Is called with each line, in the thread that writes it; without a receiver they go to the
   // standard error stream.
   static void receiverIs( std::function< void( TraceLine const & ) > );

private:
   template< class... Part >
   [[gnu::noinline]] void write( int level, std::string_view function,
                                 Part const &... parts ) const {
      std::ostringstream text;
      ( add( text, parts ), ... );
      emit( level, function, text.str() );
   }
   template< class Part > static void add( std::ostream & text, Part const & part ) {
      if constexpr( std::invocable< Part const & > ) text << part();
      else text << part;
   }
   void emit( int level, std::string_view function, std::string text ) const;

   std::string const facility_;
   std::atomic< int > const & level_;
};

} // namespace Kiv
