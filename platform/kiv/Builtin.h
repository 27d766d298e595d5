// The tables of the built-in types that attributes can have. No width converts into another: an
// unsigned 16-bit value offered for a 32-bit attribute is a type error.
#pragma once

#include <kiv/ValueIf.h>

namespace Kiv {

template< class T > struct Builtin {
   static KivType * _fwkType() { return typeOf< T >(); }
};

template<> struct TypeInfoOf< bool > {
   static constexpr TypeInfo info = valueInfo< bool >( "bool", TypeInfo::builtin );
};
template<> struct TypeInfoOf< U8 > {
   static constexpr TypeInfo info = valueInfo< U8 >( "U8", TypeInfo::builtin );
};
template<> struct TypeInfoOf< U16 > {
   static constexpr TypeInfo info = valueInfo< U16 >( "U16", TypeInfo::builtin );
};
template<> struct TypeInfoOf< U32 > {
   static constexpr TypeInfo info = valueInfo< U32 >( "U32", TypeInfo::builtin );
};
template<> struct TypeInfoOf< U64 > {
   static constexpr TypeInfo info = valueInfo< U64 >( "U64", TypeInfo::builtin );
};
template<> struct TypeInfoOf< double > {
   static constexpr TypeInfo info = valueInfo< double >( "double", TypeInfo::builtin );
};
template<> struct TypeInfoOf< String8 > {
   static constexpr TypeInfo info = valueInfo< String8 >( "Kiv::String", TypeInfo::builtin );
};
template<> struct TypeInfoOf< Name > {
   static constexpr TypeInfo info = valueInfo< Name >( "Kiv::Name", TypeInfo::builtin );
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
