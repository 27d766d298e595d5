// Registration: a module lists its types, and the registry takes everything about them from their
// tables. The list is in order of registration, which is up to the module.
//
// The registry keeps pointers to the types for good: a library that declares any must not be
// unloaded. Link it with -Wl,-z,nodelete. Load it before other threads use types.
#pragma once

#include <kiv/Value.h>

#include <set>

namespace Kiv {

// Keeps the types that modules have registered. It is ready from its first use; a test can hold it
// back.
class IntrospectionReactor : public PtrInterface {
public:
   static Ptr< IntrospectionReactor > global();

   bool ready = true;
   std::vector< KivType * > types; // described so far, in order
   std::set< TypeInfo const * > listed; // by the modules, described or about to be
};

struct Module {
   std::span< TypeInfo const * const > types;
   bool registered = false;

   // Describes the types once, as soon as the introspection service is ready.
   void registerTypes();
};

// One static object of each module: binds the qualified names of its types when the library is
// loaded, and registers them.
struct ModuleStartup {
   explicit ModuleStartup( Module & );
};

template< class T > constexpr std::string_view registeredNameOf() {
   if constexpr( std::derived_from< T, PtrInterface > ) return qualifiedNameOf< T >();
   else return typeInfo< T >.name;
}

// The types of a module, and their names as tools read them off the built library: zero-terminated,
// the last registered first, long ones aligned.
template< class... T > struct TypeList {
   static constexpr std::array< TypeInfo const *, sizeof...( T ) > infos{ &typeInfo< T >... };
   static constexpr std::array< std::string_view, sizeof...( T ) > names{
      registeredNameOf< T >()... };

   static constexpr std::size_t alignmentOf( std::string_view name ) {
      std::size_t stored = name.size() + 1;
      return stored >= 32 ? 32 : stored == 31 ? 4 : 1;
   }
   template< class Put > static constexpr std::size_t layOut( Put put ) {
      std::size_t end = 0;
      for( std::size_t i = names.size(); i--; ) {
         std::size_t alignment = alignmentOf( names[ i ] );
         end = ( end + alignment - 1 ) / alignment * alignment;
         put( end, names[ i ] );
         end += names[ i ].size() + 1;
      }
      return end;
   }
   static constexpr std::size_t size = layOut( []( std::size_t, std::string_view ) {} );
   static constexpr std::size_t alignment =
      std::max( { alignmentOf( registeredNameOf< T >() )... } );
   static constexpr std::array< char, size > text = [] {
      std::array< char, size > all{};
      layOut( [ & ]( std::size_t at, std::string_view name ) {
         std::ranges::copy( name, all.begin() + at );
      } );
      return all;
   }();
};

template< class... T > inline constexpr auto & typeList = TypeList< T... >::infos;

} // namespace Kiv

// Places the names of a TypeList where tools look for them.
#define KIV_TYPE_NAMES( Types )                                                                    \
   [[gnu::section( ".kiv.type" ), gnu::used, gnu::retain]] alignas(                                \
      Types::alignment ) constinit auto typeNames = Types::text
