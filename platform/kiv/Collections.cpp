#include <kiv/Collections.h>
#include <kiv/GenericIfEntity.h>

namespace Kiv {

Members::Members( Entity & owner, Attribute const & attribute )
   : owner_( owner ), attribute_( attribute ), next_( owner.members_ ) {
   owner.members_ = this;
}

void throwNullReference( Attribute const & attribute ) {
   std::string name( attribute.name );
   throwRangeException( "null _" + name + " parameter to mutator for " +
                        std::string( attribute.owner->name ) + "::" + name + " not allowed\"" );
}

namespace {

std::string argumentText( Entity const & entity, Argument const & argument ) {
   Attribute const & attribute = *entity.info().attribute( argument.name );
   Entity const * referred = attribute.reference ? attribute.reference( entity ) : nullptr;
   // only the very same entity is the same reference
   if( referred )
      return std::string( format( "%s at %p", referred->fullName().c_str(),
                                  static_cast< void const * >( referred ) ) );
   if( attribute.reference ) return "None";
   return std::string(
      attribute.read( static_cast< PtrInterface const * >( &entity ), true )->strRep() );
}

} // namespace

std::string describeArguments( Entity const & entity ) {
   std::string text( entity.info().name );
   for( Argument const & argument : entity.info().arguments )
      text += ' ' + argumentText( entity, argument );
   return text;
}

void checkSameArguments( Entity const & present, Entity const & wanted ) {
   for( Argument const & argument : present.info().arguments ) {
      std::string is = argumentText( present, argument ), want = argumentText( wanted, argument );
      if( is != want )
         throw NameInUseException( "Reinstantiating the entity with name " +
                                   std::string( present.name() ) +
                                   " where constructor parameter attribute _" +
                                   std::string( argument.name ) + " has a different value of " +
                                   want + " than the current value of " + is + " not allowed" );
   }
}

Ptr< Entity > entityFrom( Attribute const & attribute, GenericIf const * list ) {
   TypeInfo const & type = *attribute.type;
   return valueOf< Ptr< Entity > >(
      *type.construct( elementsOf( list, type.arguments, attribute.name ) ) );
}

namespace {

Members & membersOf( Attribute const & attribute, void const * self ) {
   return objectAs< Entity const >( self ).members( attribute );
}

} // namespace

// The members of an entity answer for themselves.
constinit Collection const entityCollection{
   .count = []( Attribute const & a, void const * self ) { return membersOf( a, self ).size(); },
   .version = []( Attribute const & a,
                  void const * self ) { return membersOf( a, self ).version(); },
   .member = []( Attribute const & a, void const * self, GenericIf const & key,
                 bool isConst ) { return membersOf( a, self ).member( key, isConst ); },
   .insert = []( Attribute const & a, void * self, GenericIf const * key,
                 GenericIf const * value ) { return membersOf( a, self ).insert( key, value ); },
   .remove = []( Attribute const & a, void * self,
                 GenericIf const * key ) { return membersOf( a, self ).remove( key ); },
   .next = []( Attribute const & a, void const * self,
               GenericIf const * key ) { return membersOf( a, self ).next( key ); } };

} // namespace Kiv
