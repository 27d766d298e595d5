// Enumerations: plain numbers from 0 upward whose names the compiler reads off, so that each is
// written once. A number without a name is a legal value: it prints as its type's name and itself.
#pragma once

#include <kiv/Builtin.h>

namespace Kiv {

// KIV_ENUMERATION declares kivRegister() beside each enumeration.
template< class E >
concept Enumeration = std::is_enum_v< E > && requires( E e ) {
   kivRegister( e );
};

namespace Enumerators {

template< class E, unsigned n > constexpr std::string_view name() {
   return nameOf< static_cast< E >( n ) >();
}
template< class E, unsigned n = 0 > constexpr unsigned count() {
   // a number without a name shows as a cast
   if constexpr( name< E, n >().find( ')' ) != std::string_view::npos ) return n;
   else return count< E, n + 1 >();
}
template< class E >
inline constexpr auto names = []< unsigned... n >( std::integer_sequence< unsigned, n... > ) {
   return std::array< std::string_view, sizeof...( n ) >{ name< E, n >()... };
}
( std::make_integer_sequence< unsigned, count< E >() >() );

void print( std::string &, TypeInfo const &, unsigned number );
// A range error with the type's name when there is no such enumerator.
unsigned instance( TypeInfo const &, unsigned number );
unsigned instance( TypeInfo const &, String8 const & name );

} // namespace Enumerators

template< Enumeration E > struct TypeInfoOf< E > {
   static_assert( Enumerators::count< E >() > 0, "the numbers of an enumeration begin at 0" );
   static constexpr TypeInfo info = [] {
      TypeInfo i = valueInfo< E >( qualifiedNameOf< E >(), TypeInfo::enumeration );
      i.registerModule = kivRegister( E{} );
      i.enumerators = Enumerators::names< E >;
      return i;
   }();
};

template< Enumeration E > E instance( unsigned number ) {
   return static_cast< E >( Enumerators::instance( typeInfo< E >, number ) );
}
template< Enumeration E > E instance( String8 const & name ) {
   return static_cast< E >( Enumerators::instance( typeInfo< E >, name ) );
}

template< Enumeration E > String8 stringValue( E value ) {
   std::string text;
   Enumerators::print( text, typeInfo< E >, value );
   return text;
}
template< Enumeration E > void appendStrep( std::string & out, E value ) {
   out += '\'';
   Enumerators::print( out, typeInfo< E >, value );
   out += '\'';
}
template< Enumeration E > std::ostream & operator<<( std::ostream & out, E value ) {
   return out << stringValue( value );
}
// The last argument only selects the type.
template< Enumeration E >
E sequenceToValue( String8::IteratorConst & at, String8::IteratorConst const & end, E * ) {
   String8 name;
   sequenceToValue( at, end, &name );
   return instance< E >( name );
}

namespace NboAttrLog {
template< Enumeration E > void write( Out & out, E value ) {
   write( out, static_cast< U32 >( value ) );
}
template< Enumeration E > void read( In & in, E & value ) { value = instance< E >( in.nextU32() ); }
} // namespace NboAttrLog

} // namespace Kiv

// Spells the companions that no template can name. It stands behind the enumeration, in its
// namespace, and names the function that registers its module. The functions are templates, so that
// the tables behind them are made only where they are called.
#define KIV_ENUMERATION( E, registerModule )                                                       \
   constexpr auto kivRegister( E ) { return registerModule; }                                      \
   using E##_GenericIf_ = Kiv::ValueIf< E >;                                                       \
   using E##__Type = Kiv::KivType;                                                                 \
   template< class T = E > T E##Instance( unsigned n ) { return Kiv::instance< T >( n ); }         \
   template< class T = E > T E##Instance( Kiv::String8 s ) { return Kiv::instance< T >( s ); }     \
   template< class T = E > auto E##_GenericIf_Is( T value, bool isConst ) {                        \
      return Kiv::ValueIf< T >::GenericIf_Is( value, isConst );                                    \
   }                                                                                               \
   template< class T = E > Kiv::KivType * _fwkType_##E() { return Kiv::typeOf< T >(); }            \
   using Kiv::stringValue, Kiv::appendStrep, Kiv::valueToStrep, Kiv::sequenceToValue,              \
      Kiv::operator<<, Kiv::NboAttrLog::operator<<
