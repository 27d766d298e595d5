// Shared, unchanging text: a handle of one word, so that attributes, keys and messages pass it on
// without copying the bytes.
#pragma once

#include <kiv/Types.h>

#include <compare>
#include <concepts>
#include <ostream>
#include <string>
#include <string_view>
#include <utility>

namespace Kiv {

class KivType;

class String8 {
public:
   // A position while reading; it belongs to the text that it came from.
   using IteratorConst = char const *;

   constexpr String8() = default;
   String8( std::string_view text );
   String8( char const * text ) : String8( std::string_view( text ) ) {}
   String8( std::string const & text ) : String8( std::string_view( text ) ) {}
   String8( String8 const & other );
   String8( String8 && other ) noexcept : block_( std::exchange( other.block_, nullptr ) ) {}
   ~String8() { release(); }
   String8 & operator=( String8 other ) noexcept {
      std::swap( block_, other.block_ );
      return *this;
   }

   char const * data() const;
   U32 size() const;
   bool empty() const { return !block_; }
   IteratorConst begin() const { return data(); }
   IteratorConst end() const { return data() + size(); }
   char const * c_str() const { return data(); }
   operator std::string_view() const { return { data(), size() }; }

   U32 hash() const;

   friend bool operator==( String8 const & a, String8 const & b ) {
      return a.block_ == b.block_ || std::string_view( a ) == std::string_view( b );
   }
   template< std::convertible_to< std::string_view > Text >
      requires( !std::derived_from< Text, String8 > )
   friend bool operator==( String8 const & a, Text const & b ) {
      return std::string_view( a ) == std::string_view( b );
   }
   friend std::strong_ordering operator<=>( String8 const & a, String8 const & b ) {
      return std::string_view( a ) <=> std::string_view( b );
   }
   friend String8 operator+( String8 const & a, String8 const & b );
   friend std::ostream & operator<<( std::ostream & out, String8 const & text ) {
      return out << std::string_view( text );
   }

private:
   struct Block;
   void release();

   Block * block_ = nullptr; // null for the empty text
};

using String = String8;

// The name of an entity or of a member of a name-keyed collection.
class Name : public String8 {
public:
   using String8::String8;
   Name( String8 text ) : String8( std::move( text ) ) {}
   static KivType * _fwkType();
};

} // namespace Kiv
