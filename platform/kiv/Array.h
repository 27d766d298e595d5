// A fixed number of values found by an index type, with a counter that moves with each change.
#pragma once

#include <kiv/Value.h>

namespace Kiv {

// Elements can be changed singly only through elementIs(), which is what lets version() show
// whether one has changed; the other accessors give copies or const access.
template< class T, class I, U32 n > class Array {
public:
   using Element = T;
   using Index = I; // a value type whose value is below the size
   static constexpr U32 size = n;

   Array() = default;
   // The counter belongs to the array, not to its value: a copy starts anew, an assignment is no
   // change of a single element.
   Array( Array const & other ) : elements_( other.elements_ ) {}
   Array & operator=( Array const & other ) {
      elements_ = other.elements_;
      return *this;
   }
   // The version is left out: arrays with equal elements are equal, however many changes led
   // there.
   bool operator==( Array const & other ) const { return elements_ == other.elements_; }

   // An index at or above the size makes at() throw std::out_of_range. The result is a copy, so
   // nobody can alter an element without moving the version.
   T operator[]( Index index ) const { return elements_.at( index.value ); }
   // Setting an equal value is no change. From version 1, setting element 0 from 0 to 5 gives
   // version 2, and setting it to 5 again leaves 2. A bad index throws before anything is altered.
   void elementIs( Index index, T value ) {
      T & element = elements_.at( index.value );
      if( element == value ) return;
      element = value;
      ++version_;
   }
   U32 version() const { return version_; }

   std::array< T, size > const & elements() const { return elements_; }

private:
   std::array< T, size > elements_{};
   // Unsigned, so after the largest value it wraps to 0; compare versions for being different, not
   // for being greater.
   U32 version_ = 1;
};

template< class T, class I, U32 n >
void appendStrep( std::string & out, Array< T, I, n > const & array ) {
   // The first separator is the opening bracket, later ones are commas: elements 1 and 2 give "[1,
   // 2]".
   char const * separator = "[";
   for( T const & element : array.elements() ) {
      out += separator;
      appendStrep( out, element );
      separator = ", ";
   }
   out += ']';
}

// Exactly as many elements as the array has, or fewer: the rest are as new.
template< class T, class I, U32 n >
void sequenceToValue( String8::IteratorConst & at, String8::IteratorConst const & end,
                      Array< T, I, n > * array ) {
   // Parsing fills a local array, so text that turns out to be malformed leaves the target as it
   // was.
   Array< T, I, n > read;
   needString( at, end, " [ " );
   // At the end of the text the loop is entered instead of reading through at, which leaves it to
   // the reading calls below to meet the missing bracket.
   for( U32 i = 0; at == end || *at != ']'; ++i ) {
      // Checked before the element is read: with n = 2, "[1, 2, 3]" throws when i reaches 2, and
      // I( i ) is never made from an index out of range.
      if( i == n ) throwRangeException( "more than " + std::to_string( n ) + " elements" );
      if( i ) needString( at, end, " , " );
      T element;
      readToken( at, end, element );
      needString( at, end, " " );
      read.elementIs( I( i ), element );
   }
   needString( at, end, "]" );
   *array = read;
}

namespace NboAttrLog {
// No count is written, so both ends must have the same size and element type.
template< class T, class I, U32 n > void write( Out & out, Array< T, I, n > const & array ) {
   for( T const & element : array.elements() ) write( out, element );
}
template< class T, class I, U32 n > void read( In & in, Array< T, I, n > & array ) {
   // Reads exactly n elements. Going through elementIs() moves the version just for those that
   // differ; unlike the text form it works on the target itself, so an exception midway leaves the
   // earlier elements replaced.
   for( U32 i = 0; i < n; ++i ) {
      T element;
      read( in, element );
      array.elementIs( I( i ), element );
   }
}
} // namespace NboAttrLog

template< class T, class I, U32 n > struct TypeInfoOf< Array< T, I, n > > {
   static constexpr TypeInfo info =
      valueInfo< Array< T, I, n > >( qualifiedNameOf< Array< T, I, n > >(), TypeInfo::builtin );
};

// The row of an array within a value type; its members are reached by their index.
template< auto member > struct ArrayField {
   using Class = typename MemberPointer< decltype( member ) >::Class;
   using Type = typename MemberPointer< decltype( member ) >::Type;
   using Element = typename Type::Element;
   using Index = typename Type::Index;

   // Drops const so that one function can serve reading and writing; the callers that were given a
   // const object only read through the result.
   static Type & at( void const * self ) {
      return static_cast< Class * >( const_cast< void * >( self ) )->*member;
   }
   static Ptr< GenericIf > read( Attribute const &, void const * self, GenericIf const & key,
                                 bool isConst ) {
      return wrap( at( self )[ valueOf< Index >( key ) ], isConst );
   }
   // Both pointers are dereferenced, so key and value are required. No former value is returned,
   // whereas clear() does return it.
   static Ptr< GenericIf > write( Attribute const &, void * self, GenericIf const * key,
                                  GenericIf const * value ) {
      at( self ).elementIs( valueOf< Index >( *key ), valueOf< Element >( *value ) );
      return {};
   }
   // An array cannot lose an element, so removal sets it to a new Element{}. The old value has to
   // be read first, as it is the result.
   static Ptr< GenericIf > clear( Attribute const & row, void * self, GenericIf const * key ) {
      Ptr< GenericIf > old = read( row, self, *key, false );
      at( self ).elementIs( valueOf< Index >( *key ), Element{} );
      return old;
   }
   // A null key asks for the first index. Adding 1u widens a narrow index, so 255 in eight bits
   // becomes 256 and not 0. With size 3 the steps are null to 0, 0 to 1, 1 to 2, and 2 to the
   // empty result.
   static Ptr< GenericIf const > next( Attribute const &, void const *, GenericIf const * key ) {
      U32 index = key ? valueOf< Index >( *key ).value + 1u : 0;
      if( index == Type::size ) return {};
      return wrap( Index( index ), true );
   }
   // The count is the size whatever the elements hold, since elements that were cleared still
   // exist.
   static constexpr Collection collection{
      .count = []( Attribute const &, void const * ) { return Type::size; },
      .version = []( Attribute const &, void const * self ) { return at( self ).version(); },
      .member = read,
      .insert = write,
      .remove = clear,
      .next = next };
};

template< auto member > constexpr Attribute arrayField( std::string_view name ) {
   using Field = ArrayField< member >;
   // type and key describe a single element and its index, while stored describes the array as a
   // whole, whose address at() yields.
   return { .name = name,
            .kind = { 0x220107, 0x400, 18 },
            .type = &typeInfo< typename Field::Element >,
            .key = &typeInfo< typename Field::Index >,
            .keyName = "kivIndex1",
            .at = []( void * self ) -> void * { return &Field::at( self ); },
            .stored = &typeInfo< typename Field::Type >,
            .fieldCount = fieldCount< typename Field::Class >,
            .collection = &Field::collection };
}

} // namespace Kiv
