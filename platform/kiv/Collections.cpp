#include <kiv/Collections.h>
#include <kiv/GenericIfEntity.h>

namespace Kiv {

Members::Members( Entity & owner, Attribute const & attribute )
   : owner_( owner ), attribute_( attribute ) {
   Members ** end = &owner.members_;
   while( *end ) end = &( *end )->next_;
   *end = this;
}

std::string quoted( std::string_view text ) {
   std::string quoted;
   appendStrep( quoted, String8( text ) );
   return quoted;
}

std::string nameOfKey( TypeInfo const & type, void const * key ) {
   std::string text;
   type.print( text, key );
   return text.starts_with( '\'' ) ? std::string( strepToValue< String8 >( text ) ) : text;
}

bool readKeyName( TypeInfo const & type, std::string const & text, void * key ) {
   try {
      strepTo( text, [ & ]( auto & at, auto end ) { type.parse( at, end, key ); } );
      return true;
   } catch( RangeException const & ) {
      return false;
   }
}

void throwNullReference( Attribute const & attribute ) {
   std::string name( attribute.name );
   // tools search for this text as it is, with the quote at its end
   throwRangeException( "null _" + name + " parameter to mutator for " +
                        std::string( attribute.owner->name ) + "::" + name + " not allowed\"" );
}

namespace {

Attribute const & argumentAt( Entity const & entity, std::size_t i ) {
   return *entity.info().type()->madeFrom[ i ];
}

std::string argumentText( GenericIf const * value ) {
   if( !value ) return "None";
   std::string text( value->strRep() );
   // only the very same entity is the same reference
   if( value->type()->info.kind == TypeInfo::entity )
      text += format( " at %p", value->voidPtrIs( Entity::_fwkType() ) );
   return text;
}

} // namespace

GenericIfList argumentsOf( Entity const & entity ) {
   GenericIfList all;
   for( std::size_t i = 0; i < entity.info().arguments.size(); ++i )
      all.push_back(
         argumentAt( entity, i ).read( static_cast< PtrInterface const * >( &entity ), true ) );
   return all;
}

bool isMadeAlike( Entity const & a, Entity const & b ) {
   auto isSame = [ & ]( Attribute const * row ) { return row->write || row->same( a, b ); };
   return a.info() == b.info() && std::ranges::all_of( a.info().type()->madeFrom, isSame );
}

void argumentsAre( Entity & present, GenericIfList const & wanted ) {
   GenericIfList const current = argumentsOf( present );
   for( std::size_t i = 0; i < current.size(); ++i ) {
      if( argumentAt( present, i ).write ) continue;
      std::string is = argumentText( current[ i ].get() ), want = argumentText( wanted[ i ].get() );
      if( is != want )
         throw NameInUseException( "Reinstantiating the entity with name " +
                                   std::string( valueToStrep( present.name() ) ) +
                                   " where constructor parameter attribute _" +
                                   std::string( argumentAt( present, i ).name ) +
                                   " has a different value of " + want +
                                   " than the current value of " + is + " not allowed" );
   }
   for( std::size_t i = 0; i < current.size(); ++i )
      if( auto write = argumentAt( present, i ).write )
         write( static_cast< PtrInterface * >( &present ), wanted[ i ].get() );
}

std::string describeArguments( Entity const & entity ) {
   std::string text( entity.info().name );
   GenericIfList const arguments = argumentsOf( entity );
   for( std::size_t i = 0; i < arguments.size(); ++i )
      if( !argumentAt( entity, i ).write ) text += ' ' + argumentText( arguments[ i ].get() );
   return text;
}

Ptr< Entity > entityFrom( Attribute const & attribute, GenericIf const * list ) {
   TypeInfo const & type = *attribute.type;
   GenericIfList elements = elementsOf( list, type.arguments, attribute.name );
   elements.resize( type.arguments.size() ); // what is left out is null
   return valueOf< Ptr< Entity > >( *type.construct( elements ) );
}

namespace {

Members & membersOf( Attribute const & attribute, void const * self ) {
   return objectAs< Entity const >( self ).members( attribute );
}

} // namespace

// Each collection of an entity has these operations itself.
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
