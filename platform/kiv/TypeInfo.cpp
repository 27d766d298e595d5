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
   // These steps ask for the descriptors of other types, so this may come back here.
   if( registerModule ) registerModule();
   KivType * baseType = base ? base->type() : nullptr;

   // A program with hidden symbols has its own table of a type: both have one descriptor.
   static auto & all = *new std::map< std::pair< std::string_view, TypeInfo const * >, KivType * >;
   KivType *& type = all[ { name, isLocal() ? this : nullptr } ];
   if( !type ) {
      auto service = IntrospectionReactor::global();
      if( registerModule && service->ready && !service->listed.contains( this ) )
         throwInternalException( std::string( name ) + " is not in the list of its module" );
      type = new KivType( *this, baseType );
      type->isNondestructingIs( true );
      if( baseType ) baseType->derivedTypes.push_back( type );
   }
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
