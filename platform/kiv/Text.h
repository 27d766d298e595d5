// Text forms: every value prints itself with valueToStrep() and reads that text back. Types add an
// overload of appendStrep() for writing and of sequenceToValue() for reading; the rest follows.
#pragma once

#include <kiv/Exception.h>
#include <kiv/String8.h>

#include <concepts>
#include <functional>
#include <string>

namespace Kiv {

struct TypeInfo;

// printf-style, of any length.
[[gnu::format( printf, 1, 2 )]] String8 format( char const * pattern, ... );

// Only a bool prints as a flag: no pointer may pass for one.
template< std::same_as< bool > T > void appendStrep( std::string & out, T value ) {
   out += value ? "True" : "False";
}
void appendStrep( std::string & out, double );
void appendStrep( std::string & out, String8 const & );
template< std::unsigned_integral T >
   requires( !std::same_as< T, bool > )
void appendStrep( std::string & out, T number ) { out += std::to_string( number ); }

template< class T >
   requires requires( std::string & out, T const & value ) { appendStrep( out, value ); }
String8 valueToStrep( T const & value ) {
   std::string text;
   appendStrep( text, value );
   return text;
}

// Reads the pattern at the position: a blank in it matches any run of blanks, also none; every
// other character must be there.
void needString( String8::IteratorConst & at, String8::IteratorConst const & end,
                 char const * pattern );

// Each reads one token and moves the position behind it.
void sequenceToValue( String8::IteratorConst & at, String8::IteratorConst const & end, String8 * );
void sequenceToValue( String8::IteratorConst & at, String8::IteratorConst const & end, bool * );
void sequenceToValue( String8::IteratorConst & at, String8::IteratorConst const & end, double * );
// Any number of -2^63 to 2^64 - 1; the upper half comes as its two's complement.
void sequenceToValue( String8::IteratorConst & at, String8::IteratorConst const & end,
                      long long * );

// Keeps the low bits that fit.
template< std::unsigned_integral T >
void sequenceToValue( String8::IteratorConst & at, String8::IteratorConst const & end, T * value ) {
   long long number;
   sequenceToValue( at, end, &number );
   *value = static_cast< T >( number );
}

// Runs a reader of the named field; its range error comes out naming the field.
[[noreturn]] void rethrowFromDeserializeAttr( RangeException const &, std::string_view field );
template< class Read > void deserializeAttr( std::string_view field, Read read ) {
   try {
      read();
   } catch( RangeException const & e ) {
      rethrowFromDeserializeAttr( e, field );
   }
}

// Reads "Value('the::Type', ** {'name': ..., ...})": read is called for each field with the
// position behind the colon, and returns whether there is such a field. The error for another text
// shows a whole one that would be taken.
void parseFields( String8::IteratorConst & at, String8::IteratorConst const & end, TypeInfo const &,
                  std::function< bool( std::string_view field ) > const & read );

[[noreturn]] void throwJunk( String8 const & text, String8::IteratorConst at );

// Runs a reader over a whole text; text left over is an error.
template< class Read > void strepTo( String8 const & text, Read read ) {
   auto at = text.begin();
   read( at, text.end() );
   if( at != text.end() ) throwJunk( text, at );
}

// The reader of an enumeration returns its value; its last argument only selects the type.
template< class T >
void readToken( String8::IteratorConst & at, String8::IteratorConst const & end, T & value ) {
   if constexpr( std::is_enum_v< T > ) value = sequenceToValue( at, end, &value );
   else sequenceToValue( at, end, &value );
}

template< class T > T strepToValue( String8 const & text ) {
   T value{};
   strepTo( text, [ & ]( auto & at, auto end ) { readToken( at, end, value ); } );
   return value;
}

} // namespace Kiv
