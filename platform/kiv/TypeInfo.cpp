#include <kiv/Module.h>

namespace Kiv {

KivType * TypeInfo::type() const {
   // Registering a module asks for the descriptors of its types, so this may come back here: look
   // again after each step that can.
   if( *descriptor ) return *descriptor;
   if( registerModule ) registerModule();
   KivType * baseType = base ? base->type() : nullptr;
   if( *descriptor ) return *descriptor;
   auto service = IntrospectionReactor::global();
   if( registerModule && service->ready && !service->listed.contains( this ) )
      throwInternalException( std::string( name ) + " is not in the list of its module" );

   *descriptor = new KivType( *this, baseType );
   ( *descriptor )->isNondestructingIs( true );
   if( baseType ) baseType->derivedTypes.push_back( *descriptor );
   return *descriptor;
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
