#include <kiv/TypeInfo.h>

#include <charconv>
#include <cstdarg>
#include <cstdio>

namespace Kiv {

namespace {

using At = String8::IteratorConst;

bool isBlank( char c ) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

void skipBlanks( At & at, At end ) {
   while( at != end && isBlank( *at ) ) ++at;
}

} // namespace

String8 format( char const * pattern, ... ) {
   std::va_list arguments, again;
   va_start( arguments, pattern );
   va_copy( again, arguments );
   std::string text( std::vsnprintf( nullptr, 0, pattern, arguments ), 0 );
   std::vsnprintf( text.data(), text.size() + 1, pattern, again );
   va_end( again );
   va_end( arguments );
   return text;
}

void appendStrep( std::string & out, double value ) {
   char text[ 32 ]; // the shortest text that reads back as the same number
   out.append( text, std::to_chars( text, text + sizeof text, value ).ptr );
}

void appendStrep( std::string & out, String8 const & value ) {
   out += '\'';
   for( char c : std::string_view( value ) ) {
      if( c == '\'' || c == '\\' ) out += '\\';
      out += c;
   }
   out += '\'';
}

void needString( At & at, At const & end, char const * pattern ) {
   for( char const * p = pattern; *p; ++p ) {
      if( isBlank( *p ) ) skipBlanks( at, end );
      else if( at != end && *at == *p ) ++at;
      else throwRangeException( "expected \"" + std::string( pattern ) + "\"" );
   }
}

void sequenceToValue( At & at, At const & end, String8 * value ) {
   skipBlanks( at, end );
   if( at == end || *at != '\'' ) throwRangeException( "expected a text in single quotes" );
   std::string text;
   ++at;
   for( At run = at;; run = at++ ) { // an escaped character begins the next run
      while( at != end && *at != '\'' && *at != '\\' ) ++at;
      text.append( run, at );
      if( at == end || ( *at == '\\' && at + 1 == end ) )
         throwRangeException( "premature end of a quoted text" );
      if( *at++ == '\'' ) break;
   }
   *value = text;
}

void sequenceToValue( At & at, At const & end, bool * value ) {
   skipBlanks( at, end );
   std::string_view rest( at, end - at );
   *value = rest.starts_with( "True" );
   if( !*value && !rest.starts_with( "False" ) ) throwRangeException( "expected True or False" );
   at += *value ? 4 : 5;
}

void sequenceToValue( At & at, At const & end, double * value ) {
   skipBlanks( at, end );
   auto [ next, error ] = std::from_chars( at, end, *value );
   if( error != std::errc() ) throwRangeException( "expected a number" );
   at = next;
}

void sequenceToValue( At & at, At const & end, long long * value ) {
   skipBlanks( at, end );
   bool negative = at != end && *at == '-';
   U64 number = 0;
   auto read = [ & ]( auto & target ) {
      auto [ next, error ] = std::from_chars( at, end, target );
      if( error == std::errc::result_out_of_range ) throwRangeException( "number out of range" );
      if( error != std::errc() ) throwRangeException( "expected a number" );
      at = next;
   };
   if( negative ) read( *value );
   else {
      read( number );
      *value = static_cast< long long >( number );
   }
}

void rethrowFromDeserializeAttr( RangeException const & e, std::string_view field ) {
   throwRangeException( std::string( field ) + ": " + e.what() );
}

void parseFields( At & at, At const & end, TypeInfo const & info,
                  std::function< bool( std::string_view field ) > const & read ) {
   std::string const type( info.shortName() );
   try {
      needString( at, end, ( " Value ( '" + std::string( info.name ) + "'" ).c_str() );
   } catch( RangeException const & ) {
      std::string text( info.wrap( nullptr, true )->strRep() );
      if( !text.starts_with( "Value" ) ) // it does not print as it is read
         text = "Value('" + std::string( info.name ) + "', ** {})";
      throwRangeException( "expected " + text );
   }
   needString( at, end, " , ** {" );
   for( bool first = true;; first = false ) {
      skipBlanks( at, end );
      if( at == end ) throwRangeException( "premature end of value type " + type );
      if( *at == '}' ) break;
      if( !first ) needString( at, end, ", " );
      String8 field;
      sequenceToValue( at, end, &field );
      needString( at, end, " : " );
      if( !read( field ) )
         throwRangeException( type + " has no such attribute: " + std::string( field ) );
   }
   needString( at, end, "} ) " );
}

void throwJunk( String8 const & text, At at ) {
   throwRangeException( format( "junk at column %lld deserializing %s",
                                static_cast< long long >( at - text.begin() ), text.c_str() ) );
}

} // namespace Kiv
