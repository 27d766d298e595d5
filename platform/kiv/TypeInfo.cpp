#include <kiv/Module.h>

#include <atomic>
#include <map>
#include <mutex>

namespace Kiv {

KivType * TypeInfo::type() const {
   std::atomic_ref made( *descriptor );
   if( KivType * type = made.load( std::memory_order_acquire ) ) return type;

   // What no module lists is described at its first use, in whatever thread that is.
   static std::recursive_mutex describing;
   std::lock_guard guard( describing );
   // A program with hidden symbols has its own table of a type: both have one descriptor.
   static auto & all = *new std::map< std::string_view, KivType * >;
   if( auto found = all.find( name ); found != all.end() ) {
      made.store( found->second, std::memory_order_release );
      return found->second;
   }
   // Registering a module asks for the descriptors of its types, so this may come back here: look
   // again after the steps that can.
   if( registerModule ) registerModule();
   KivType * baseType = base ? base->type() : nullptr;
   if( *descriptor ) return *descriptor;
   auto service = IntrospectionReactor::global();
   if( registerModule && service->ready && !service->listed.contains( this ) )
      throwInternalException( std::string( name ) + " is not in the list of its module" );

   KivType * type = new KivType( *this, baseType );
   type->isNondestructingIs( true );
   if( baseType ) baseType->derivedTypes.push_back( type );
   all[ type->info.name ] = type;
   made.store( type, std::memory_order_release );
   return type;
}

Attribute const * TypeInfo::attribute( AttributeId id ) const {
   for( Attribute const & a : own() )
      if( a.id == id ) return &a;
   return base ? base->attribute( id ) : nullptr;
}

Attribute const * TypeInfo::attribute( std::string_view wanted ) const {
   for( Attribute const & a : own() )
      if( a.name == wanted ) return &a;
   return base ? base->attribute( wanted ) : nullptr;
}

} // namespace Kiv
