#include <kiv/Dir.h>
#include <kiv/KivType.h>

namespace Kiv {

namespace {

using TypeTree = std::map< Name, KivType * >;

TypeTree & typeTree() { // built on first use, which may come before main
   static TypeTree & tree = *new TypeTree;
   return tree;
}

// Of a whole number that its type cannot hold, only the low bits are read.
bool isCut( String8 const & input, String8 const & read ) {
   try {
      return strepToValue< double >( input ) != strepToValue< double >( read );
   } catch( RangeException const & ) { // no number
      return false;
   }
}

} // namespace

KivAttr::KivAttrIntrospectionFlags::KivAttrIntrospectionFlags( unsigned flags ) : value( flags ) {
   if( flags > 0x3f ) throwRangeException( "KivAttrIntrospectionFlags::value > 0x3f not allowed" );
}

KivType::KivType( TypeInfo const & info, KivType * base ) : info( info ), base( base ) {
   auto refuse = [ & ]( std::string_view attribute, std::string const & because ) {
      throwInternalException( std::string( info.name ) + "::" + std::string( attribute ) + ' ' +
                              because );
   };
   std::map< AttributeId, Attribute const * > byId; // a type may declare an inherited one again
   if( base )
      for( Attribute const * a : base->attributes ) byId[ a->id ] = a;
   for( Attribute const & a : info.own() ) {
      Attribute const *& place = byId[ a.id ];
      if( place && place->name != a.name )
         refuse( a.name, "has the number of " + std::string( place->name ) );
      place = &a;
   }
   for( auto const & [ id, attribute ] : byId ) {
      attributes.push_back( attribute );
      if( attribute->isLogged ) logged.push_back( attribute );
   }
   if( logged.size() > maxLogged )
      refuse( logged.back()->name, "is one too many: " + std::to_string( maxLogged ) +
                                      " attributes of a type can be replicated" );
   if( info.kind == TypeInfo::entity )
      for( Argument const & argument : info.arguments ) {
         Attribute const * a = info.attribute( argument.name );
         if( !a || *a->type != *argument.type || !a->same )
            refuse(
               argument.name,
               "is an argument of the constructor, but no fixed or stored attribute of its type" );
         madeFrom.push_back( a );
      }
}

unsigned KivType::place( AttributeId id ) const {
   auto found = std::ranges::lower_bound( logged, id, {}, &Attribute::id );
   return found != logged.end() && ( *found )->id == id ? found - logged.begin() : notLogged;
}

KivType * KivType::typeNode( Name const & qualifiedName ) {
   auto found = typeTree().find( qualifiedName );
   return found == typeTree().end() ? nullptr : found->second;
}

void KivType::typeNodeIs( KivType * type, Name const & qualifiedName ) {
   typeTree()[ qualifiedName ] = type;
}

Name KivType::name() const { return info.shortName(); }

Ptr< GenericIf > KivType::genericIf( void const * value, bool isConst ) const {
   return info.wrap ? info.wrap( value, isConst ) : nullptr;
}

Ptr< GenericIf > KivType::genericIf_( PtrInterface * object, bool isConst ) const {
   return info.wrap( object, isConst );
}

Ptr< GenericIf > KivType::genericIf( Ptr< Entity > const & entity, bool isConst ) {
   return wrapEntity( entity.get(), isConst );
}

Ptr< GenericIf > KivType::genericIf( GenericIf const * arguments, bool ) const {
   if( !info.construct || info.maker == TypeInfo::owners ) return {};
   GenericIfList const & list = elementsOf( arguments, info.arguments, info.shortName() );
   return info.construct( list );
}

Ptr< Entity > KivType::newEntity( Name const & name, Dir * ) const {
   auto const & arguments = info.arguments;
   if( info.kind != TypeInfo::entity || info.maker != TypeInfo::anybody || arguments.size() != 1 ||
       *arguments[ 0 ].type != typeInfo< Name > )
      return {};
   return valueOf< Ptr< Entity > >( *info.construct( { wrap( name ) } ) );
}

Ptr< GenericIf > KivType::genericIf( String8 const & text, bool isConst ) const {
   if( info.wrapText ) return info.wrapText( text, isConst );
   if( !info.wrap ) throwRangeException( "no text stands for a " + std::string( name() ) );
   Ptr found = globalDir()->entity( strepToValue< String8 >( text ) );
   if( found && !found->info().is( info ) )
      throwRangeException( "cannot convert " + std::string( text ) + " to " +
                           std::string( name() ) );
   return genericIf_( found.get(), isConst );
}

Ptr< GenericIf > KivType::fromInput( String8 const & input ) const {
   Ptr< GenericIf > value;
   std::string error = "it does not fit";
   try {
      value = genericIf( input, false );
   } catch( RangeException const & ) { // it may want quotes
      try {
         value = genericIf( valueToStrep( input ), false );
      } catch( RangeException const & e ) {
         error = e.what();
      }
   }
   if( Ptr entity = ptrCast< GenericIfEntity >( value ); entity && !entity->obj() ) {
      value = nullptr;
      error = "the global directory has no such entity";
   }
   if( value && !isCut( input, value->strRep() ) ) return value;
   if( !info.enumerators.empty() ) error = "there are";
   for( std::string_view known : info.enumerators ) ( error += ' ' ) += known;
   throwRangeException( "no " + std::string( name() ) + ": " + std::string( input ) + "; " +
                        error );
}

Ptr< KivAttr const > KivType::attr( Name const & wanted ) const {
   for( auto const & a : attributeQ )
      if( a->name == wanted ) return a;
   return {};
}

void KivType::attributeQEnq( Ptr< KivAttr const > const & attribute ) {
   std::erase_if( attributeQ, [ & ]( auto const & a ) { return a->name == attribute->name; } );
   attributeQ.push_back( attribute );
}

} // namespace Kiv
