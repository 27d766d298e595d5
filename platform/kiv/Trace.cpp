#include <kiv/Trace.h>

#include <iostream>
#include <map>
#include <mutex>

namespace Kiv {

namespace {

std::atomic< int > & levelOf( std::string_view facility, int level ) {
   static std::mutex mutex;
   static auto & levels = *new std::map< std::string, std::atomic< int >, std::less<> >;
   std::lock_guard guard( mutex );
   return levels.try_emplace( std::string( facility ), level ).first->second;
}

std::function< void( TraceLine const & ) > & receiver() {
   static auto & r = *new std::function< void( TraceLine const & ) >;
   return r;
}

} // namespace

TraceHandle::TraceHandle( std::string_view facility, int level )
   : facility_( facility ), level_( levelOf( facility, level ) ) {}

int TraceHandle::levelIs( std::string_view facility, int level ) {
   return levelOf( facility, off ).exchange( level );
}

void TraceHandle::receiverIs( std::function< void( TraceLine const & ) > r ) {
   receiver() = std::move( r );
}

void TraceHandle::emit( int level, std::string_view function, std::string text ) const {
   if( receiver() ) return receiver()( { facility_, level, function, std::move( text ) } );
   std::string line = facility_ + ' ' + std::to_string( level ) + ' ';
   std::cerr << line.append( function ) + ": " + text + '\n'; // at once: other threads write, too
}

} // namespace Kiv
