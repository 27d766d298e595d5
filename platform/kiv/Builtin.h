// The tables of the built-in types that attributes can have. No width converts into another: an
// unsigned 16-bit value offered for a 32-bit attribute is a type error.
#pragma once

#include <kiv/ValueIf.h>

namespace Kiv {

// Programs get the descriptors of these types by this name.
template< class T > struct Builtin {
   static KivType * _fwkType() { return typeOf< T >(); }
};

template< class T > inline constexpr std::string_view builtinName = {};
template<> inline constexpr std::string_view builtinName< bool > = "bool";
template<> inline constexpr std::string_view builtinName< U8 > = "U8";
template<> inline constexpr std::string_view builtinName< U16 > = "U16";
template<> inline constexpr std::string_view builtinName< U32 > = "U32";
template<> inline constexpr std::string_view builtinName< U64 > = "U64";
template<> inline constexpr std::string_view builtinName< double > = "double";
template<> inline constexpr std::string_view builtinName< String8 > = "Kiv::String";
template<> inline constexpr std::string_view builtinName< Name > = "Kiv::Name";

template< class T >
   requires( !builtinName< T >.empty() )
struct TypeInfoOf< T > {
   static constexpr TypeInfo info = valueInfo< T >( builtinName< T >, TypeInfo::builtin );
};

// The result type of an operation without a result.
template<> struct TypeInfoOf< void > {
   static constexpr TypeInfo info{
      .name = "void", .kind = TypeInfo::builtin, .size = 0, .descriptor = &descriptorOf< void > };
};

template<> struct TypeInfoOf< GenericIf::List > {
   static void print( std::string & out, void const * list );
   static constexpr TypeInfo info{ .name = "Kiv::GenericIf::List_",
                                   .kind = TypeInfo::builtin,
                                   .size = sizeof( GenericIf::List ),
                                   .descriptor = &descriptorOf< GenericIf::List >,
                                   .print = print };
};

} // namespace Kiv
