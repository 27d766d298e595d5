// Makes the rows of an attribute table from pointers to members. Names and types are taken from
// these, so a row contains only what does not follow from them.
#pragma once

#include <kiv/Builtin.h>

#include <tuple>

namespace Kiv {

// What the registry records of each kind of attribute. Tools read these numbers, here and wherever
// else a kind is given: they are fixed.
namespace AttributeKind {
inline constexpr Attribute::Kind field{ 0x220107, 0x400, 2 }; // of a value
inline constexpr Attribute::Kind fixedField{ 0x220101, 0x40000400, 2 }; // set by the constructor
inline constexpr Attribute::Kind derived{ 0x220001, 0x400, 0 }; // follows from others
inline constexpr Attribute::Kind computed{ 0x20001, 0x400, 0 }; // by hand-written code
inline constexpr Attribute::Kind constant{ 0x220001, 0x40000410, 0 };
inline constexpr Attribute::Kind operation{ 0x20001, 0x400, 8 };
inline constexpr Attribute::Kind function{ 0x20001, 0x410, 8 }; // needs no instance
} // namespace AttributeKind

// The class and the type of a pointer to a member; of a function, its result and arguments.
template< class > struct MemberPointer;
template< class C, class T > struct MemberPointer< T C::* > {
   using Class = C;
   using Type = T;
};
template< class R, class... A > struct MemberPointer< R ( * )( A... ) > {
   using Class = void;
   using Type = std::remove_cvref_t< R >;
   using Arguments = std::tuple< std::remove_cvref_t< A >... >;
};
template< class C, class R, class... A >
struct MemberPointer< R ( C::* )( A... ) > : MemberPointer< R ( * )( A... ) > {
   using Class = C;
};
template< class C, class R, class... A >
struct MemberPointer< R ( C::* )( A... ) const > : MemberPointer< R ( * )( A... ) > {
   using Class = C const;
};

// The object that an attribute's function is passed: an entity comes as its counted base.
template< class C > C & objectAs( void const * self ) {
   if constexpr( std::is_base_of_v< PtrInterface, C > )
      return *static_cast< C * >( static_cast< PtrInterface * >( const_cast< void * >( self ) ) );
   else return *static_cast< C * >( const_cast< void * >( self ) );
}

// Calls a static function, or a member function on the object.
template< auto function, class... A >
decltype( auto ) callOn( void const * self, A &&... arguments ) {
   using Class = typename MemberPointer< decltype( function ) >::Class;
   if constexpr( std::is_void_v< Class > ) return function( std::forward< A >( arguments )... );
   else return ( objectAs< Class >( self ).*function )( std::forward< A >( arguments )... );
}
template< auto function, class... A >
decltype( auto ) callOn( PtrInterface const & self, A &&... arguments ) {
   return callOn< function >( &self, std::forward< A >( arguments )... );
}

// An attribute that can only be read: its value is what the function returns.
template< auto getter > constexpr Attribute readOnly( Attribute::Kind kind ) {
   using Type = typename MemberPointer< decltype( getter ) >::Type;
   return { .name = nameOf< getter >(),
            .kind = kind,
            .type = &typeInfo< Type >,
            .read = []( void const * self, bool isConst ) {
               return wrap< Type >( callOn< getter >( self ), isConst );
            } };
}
template< auto getter > constexpr Attribute derived() {
   return readOnly< getter >( AttributeKind::derived );
}
template< auto getter > constexpr Attribute constant() {
   return readOnly< getter >( AttributeKind::constant );
}

// An operation that reflective callers run with a list of arguments of the given names.
template< auto function, class... Names >
constexpr Attribute operation( Attribute::Kind kind, Names... names ) {
   using M = MemberPointer< decltype( function ) >;
   using Type = typename M::Type;
   return []< class... A >( std::tuple< A... > *, Attribute::Kind kind, auto... names ) {
      return Attribute{ .name = nameOf< function >(),
                        .kind = kind,
                        .type = &typeInfo< Type >,
                        .call = []( Attribute const & attribute, void * self,
                                    GenericIfList const & list,
                                    [[maybe_unused]] bool isConst ) -> Ptr< GenericIf > {
                           auto run = [ & ]() -> decltype( auto ) {
                              return std::apply(
                                 [ & ]( auto const &... a ) -> decltype( auto ) {
                                    return callOn< function >( self, a... );
                                 },
                                 argumentsFrom< A... >( list, attribute.arguments ) );
                           };
                           if constexpr( std::is_void_v< Type > ) {
                              run();
                              return {};
                           } else {
                              return wrap< Type >( run(), isConst );
                           }
                        },
                        .arguments = { { Argument{ names, &typeInfo< A > }... } } };
   }( static_cast< typename M::Arguments * >( nullptr ), kind, names... );
}

// A value that a function computes for each index; reflective callers give the index as such.
template< auto function > constexpr Attribute indexed() {
   Attribute row = operation< function >( { 0x20001, 0x400, 0 }, "kiv_index" );
   row.key = row.arguments[ 0 ].type;
   row.keyName = "kiv_index";
   return row;
}

} // namespace Kiv
