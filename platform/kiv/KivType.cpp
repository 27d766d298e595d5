#include <kiv/KivType.h>
#include <kiv/Builtin.h>

namespace Kiv {

namespace {

using TypeTree = std::map< Name, KivType * >;

TypeTree & typeTree() { // built on first use, which may come before main
   static TypeTree & tree = *new TypeTree;
   return tree;
}

} // namespace

KivAttr::KivAttrIntrospectionFlags::KivAttrIntrospectionFlags( unsigned flags ) : value( flags ) {
   if( flags > 0x3f ) throwRangeException( "KivAttrIntrospectionFlags::value > 0x3f not allowed" );
}

KivType * KivType::typeNode( Name const & qualifiedName ) {
   auto found = typeTree().find( qualifiedName );
   return found == typeTree().end() ? nullptr : found->second;
}

void KivType::typeNodeIs( KivType * type, Name const & qualifiedName ) {
   typeTree()[ qualifiedName ] = type;
}

Name KivType::name() const {
   return info.shortName();
}

Ptr< GenericIf > KivType::genericIf( void const * value, bool isConst ) const {
   return info.wrap( value, isConst );
}

Ptr< GenericIf > KivType::genericIf( GenericIf const * arguments, bool ) const {
   if( !arguments || arguments->type() != GenericIf::List::_fwkType() )
      GenericIf::throwTypeException( "Kiv::GenericIf::List_" );
   auto const & list = valueOf< GenericIf::List >( *arguments ).elements;
   if( list.size() > info.arguments.size() ) GenericIf::throwUnknownArgException( name() );
   return info.construct( list );
}

Ptr< GenericIf > KivType::genericIf( String8 const & text, bool isConst ) const {
   return info.wrapText( text, isConst );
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
