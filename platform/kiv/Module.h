// Registration: a module lists its types, and the registry learns everything about them from their
// tables. The list is in order of registration; a base stands before the types derived from it.
#pragma once

#include <kiv/Value.h>

namespace Kiv {

// Keeps what the modules tell. It is ready from its first use; a test can hold it back.
class IntrospectionReactor : public PtrInterface {
public:
   static Ptr< IntrospectionReactor > global();

   bool ready = true;
   std::vector< KivType * > types; // described so far, in order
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

template< class... T >
inline constexpr std::array< TypeInfo const *, sizeof...( T ) > typeList{ &typeInfo< T >... };

// The names of a module's types as tools read them off the built library: zero-terminated, the last
// registered first, long ones aligned. Place it with KIV_TYPE_SECTION.
template< auto const & types > struct TypeNames {
   static constexpr std::size_t alignmentOf( std::size_t stored ) {
      return stored >= 32 ? 32 : stored == 31 ? 4 : 1;
   }
   template< class Put > static constexpr std::size_t layOut( Put put ) {
      std::size_t end = 0;
      for( std::size_t i = types.size(); i--; ) {
         std::string_view name = types[ i ]->name;
         std::size_t alignment = alignmentOf( name.size() + 1 );
         end = ( end + alignment - 1 ) / alignment * alignment;
         put( end, name );
         end += name.size() + 1;
      }
      return end;
   }
   static constexpr std::size_t size = layOut( []( std::size_t, std::string_view ) {} );
   static constexpr std::size_t alignment = [] {
      std::size_t most = 1;
      for( TypeInfo const * type : types )
         most = std::max( most, alignmentOf( type->name.size() + 1 ) );
      return most;
   }();
   static constexpr std::array< char, size > text = [] {
      std::array< char, size > all{};
      layOut( [ & ]( std::size_t at, std::string_view name ) {
         std::ranges::copy( name, all.begin() + at );
      } );
      return all;
   }();
};

} // namespace Kiv

#define KIV_TYPE_SECTION [[gnu::section( ".kiv.type" ), gnu::used, gnu::retain]]
