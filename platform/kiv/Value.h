// Value types with fields. A type is a plain struct of fields with its table of attributes; Value
// gives it the constructors that read it, and the engines give it everything else:
//
//    struct EthFecAdvertisementFields {
//       bool ability = false;
//       bool request = false;
//       bool operator==( EthFecAdvertisementFields const & ) const = default;
//       static Kiv::Attributes const attributes;
//    };
//    using EthFecAdvertisement = Kiv::Value< EthFecAdvertisementFields, kivInitEthIntf >;
//
// and in a source file
//
//    Kiv::Attributes const EthFecAdvertisementFields::attributes = Kiv::fields< &F::ability, ... >;
//
// A struct with one field prints and reads as that field alone.
#pragma once

#include <kiv/Rows.h>

#include <limits>

namespace Kiv {

using Attributes = std::span< Attribute const >;

template< class Fields, void ( *registerModule )() > class Value;

namespace Values { // the engines, over the address of the value
void print( std::string &, TypeInfo const &, void const * value );
void parse( String8::IteratorConst &, String8::IteratorConst const &, TypeInfo const &,
            void * value );
void write( NboAttrLog::Out &, TypeInfo const &, void const * value );
void read( NboAttrLog::In &, TypeInfo const &, void * value );
} // namespace Values

// Fields with bounds have a check() that raises the range error.
template< class Fields > void checkBounds( Fields const & fields ) {
   if constexpr( requires { fields.check(); } ) fields.check();
}

template< class Fields, void ( *registerModule )() > class Value : public Fields {
public:
   using GenericIf_ = ValueIf< Value >;
   using _Type = KivType;

   Value() {} // were it defaulted, Value() would clear all the memory first
   Value( Fields const & fields ) : Fields( fields ) { checkBounds( fields ); }
   // From the number, for a type that names it as its Argument. One that does not fit is as wrong
   // as one out of the type's bounds.
   template< class Number, class F = Fields >
      requires( std::convertible_to< Number, typename F::Argument > )
   Value( Number number ) : Value( F{ static_cast< typename F::Argument >( number ) } ) {
      if constexpr( std::is_integral_v< Number > || std::is_enum_v< Number > )
         if( !std::cmp_equal( Fields::value, +number ) ) {
            Fields::value = std::numeric_limits< typename F::Argument >::max();
            checkBounds< Fields >( *this );
            throwRangeException( std::string( typeInfo< Value >.shortName() ) +
                                 "::value does not fit: " + std::to_string( +number ) );
         }
   }

   Value( String8::IteratorConst & at, String8::IteratorConst const & end ) {
      Values::parse( at, end, typeInfo< Value >, this );
      checkBounds< Fields >( *this );
   }
   Value( NboAttrLog::In * in, StreamBogon ) {
      Values::read( *in, typeInfo< Value >, this );
      if constexpr( requires { Fields::checkedOnLog; } ) checkBounds< Fields >( *this );
   }

   // A number equals the value that is made from it, unless it would be cut to its width.
   template< std::integral Number, class F = Fields >
      requires( std::integral< typename F::Argument > )
   friend bool operator==( Value const & value, Number number ) {
      return std::cmp_equal( value.value, number );
   }

   static KivType * _fwkType() { return typeOf< Value >(); }
   KivType * fwkType() const { return _fwkType(); }
};

template< class Fields, void ( *registerModule )() >
struct TypeInfoOf< Value< Fields, registerModule > > {
   using T = Value< Fields, registerModule >;
   static constexpr std::string_view fieldsName = qualifiedNameOf< Fields >();
   static_assert( fieldsName.ends_with( "Fields" ), "the type takes its name from this struct" );
   static constexpr auto arguments = [] {
      if constexpr( requires { typename Fields::Argument; } )
         return Arguments{ { Argument{ "value", &typeInfo< typename Fields::Argument > } } };
      else return Arguments();
   }();
   static constexpr TypeInfo info = [] {
      // the struct is named after the type, with "Fields" behind it
      TypeInfo i = valueInfo< T >( fieldsName.substr( 0, fieldsName.size() - 6 ), TypeInfo::value );
      i.registerModule = registerModule;
      i.attributes = &Fields::attributes;
      i.arguments = arguments;
      return i;
   }();
};

template< class F, void ( *r )() >
void appendStrep( std::string & out, Value< F, r > const & value ) {
   Values::print( out, typeInfo< Value< F, r > >, &value );
}
template< class F, void ( *r )() >
std::ostream & operator<<( std::ostream & out, Value< F, r > const & value ) {
   return out << valueToStrep( value );
}
template< class F, void ( *r )() >
void sequenceToValue( String8::IteratorConst & at, String8::IteratorConst const & end,
                      Value< F, r > * value ) {
   *value = Value< F, r >( at, end );
}
namespace NboAttrLog {
template< class F, void ( *r )() > void write( Out & out, Value< F, r > const & value ) {
   Values::write( out, typeInfo< Value< F, r > >, &value );
}
template< class F, void ( *r )() > void read( In & in, Value< F, r > & value ) {
   value = Value< F, r >( &in, StreamBogon() );
}
} // namespace NboAttrLog

// --- rows of value types

// How many fields a plain struct has: with so many initial values, but no more, it can be made.
struct AnyField {
   template< class T > operator T() const;
};
template< class Fields, class... Known > consteval U8 countFields() {
   if constexpr( requires { Fields{ Known()..., AnyField() }; } )
      return countFields< Fields, Known..., AnyField >();
   else return sizeof...( Known );
}
template< class Fields >
inline constexpr U8 fieldCount = std::is_aggregate_v< Fields > ? countFields< Fields >() : 0;

// A stored field.
template< auto member > constexpr Attribute fixedField() {
   using Class = typename MemberPointer< decltype( member ) >::Class;
   using Type = typename MemberPointer< decltype( member ) >::Type;
   return {
      .name = nameOf< member >(),
      .kind = AttributeKind::fixedField,
      .type = &typeInfo< Type >,
      .at = []( void * self ) -> void * { return &( static_cast< Class * >( self )->*member ); },
      .stored = &typeInfo< Type >,
      .fieldCount = fieldCount< Class >,
      .read =
         []( void const * self, bool isConst ) {
            return wrap( static_cast< Class const * >( self )->*member, isConst );
         } };
}
// One that reflective callers may write.
template< auto member > constexpr Attribute field() {
   using Class = typename MemberPointer< decltype( member ) >::Class;
   using Type = typename MemberPointer< decltype( member ) >::Type;
   Attribute row = fixedField< member >();
   row.kind = AttributeKind::field;
   row.write = []( void * self, GenericIf const * offered ) {
      auto & value = *static_cast< Class * >( self );
      auto const & wanted = valueOf< Type >( *offered );
      if constexpr( requires { value.check(); } ) {
         if( value.*member == wanted ) return;
         Class changed = value;
         changed.*member = wanted;
         changed.check();
      }
      value.*member = wanted;
   };
   return row;
}

// The table of a type that has nothing but writable fields, in the order of their declaration.
template< auto... members > inline constexpr auto fields = numbered( 2, field< members >()... );

} // namespace Kiv
