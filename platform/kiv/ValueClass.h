// Value types that are classes of their own, because their text or their numbers do not follow from
// a list of fields. The class adds overloads of appendStrep(), sequenceToValue(), write() and
// read(); ValueClass gives it the names that every value type has, and its table:
//
//    class MaybeU63 : public Kiv::ValueClass< MaybeU63, kivInitYem > {
//    public:
//       using Argument = U64; // of its constructor
//       static constexpr std::string_view argumentName = "value";
//       ...
//    };
//
// A type derived from another one names it as its Base and inherits its attributes.
#pragma once

#include <kiv/Value.h>

namespace Kiv {

struct NoBase {};

template< class T, void ( *module )(), class B = NoBase > class ValueClass : public B {
public:
   using Itself = T;
   using Base = B;
   using GenericIf_ = ValueIf< T >;
   using _Type = KivType;

   using B::B;

   static constexpr auto registerModule = module;
   static KivType * _fwkType() { return typeOf< T >(); }
   KivType * fwkType() const { return _fwkType(); }
};

template< class T >
concept IsValueClass = std::same_as< typename T::Itself, T >;

template< IsValueClass T > struct TypeInfoOf< T > {
   static constexpr Arguments arguments{
      { Argument{ T::argumentName, &typeInfo< typename T::Argument > } } };
   static constexpr TypeInfo info = [] {
      TypeInfo i = valueInfo< T >( qualifiedNameOf< T >(), TypeInfo::value );
      i.registerModule = T::registerModule;
      i.arguments = arguments;
      if constexpr( requires { T::attributes; } ) i.attributes = &T::attributes;
      if constexpr( IsValueClass< typename T::Base > ) i.base = &typeInfo< typename T::Base >;
      return i;
   }();
};

template< IsValueClass T > std::ostream & operator<<( std::ostream & out, T const & value ) {
   return out << valueToStrep( value );
}

} // namespace Kiv
