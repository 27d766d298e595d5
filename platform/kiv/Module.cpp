#include <kiv/Module.h>

namespace Kiv {

Ptr< IntrospectionReactor > IntrospectionReactor::global() {
   static Ptr< IntrospectionReactor > const service = new IntrospectionReactor;
   return service;
}

namespace {

U64 flagsOf( TypeInfo const & info ) {
   U64 flags = KivType::hasGenericIfSupport;
   if( info.kind == TypeInfo::enumeration ) flags |= KivType::isValue | KivType::isEnumType;
   if( info.kind == TypeInfo::value ) flags |= KivType::isValue;
   if( info.kind == TypeInfo::entity ) flags |= KivType::isEntity;
   return flags;
}

// The bits that follow from the rest of the declaration, on top of those of its kind.
KivAttr::AttrFlags flagsOf( TypeInfo const & owner, Attribute const & attribute ) {
   auto [ word0, word1, introspection ] = attribute.kind;
   if( attribute.key ) word0 |= 0x1800000;
   if( attribute.type->kind == TypeInfo::entity ) word0 |= 0x8000000;
   if( std::ranges::count( owner.arguments, attribute.name, &Argument::name ) ) word0 |= 0x8;
   return { word0, word1 };
}

void declare( KivType & type, Attribute const & attribute ) {
   KivType * keyType = attribute.key ? attribute.key->type() : nullptr;
   Ptr declared = new KivAttr( attribute.name, attribute.id, attribute.type->type(), keyType,
                               flagsOf( type.info, attribute ),
                               KivAttr::KivAttrIntrospectionFlags( attribute.kind.introspection ) );
   for( std::size_t i = 0; i < attribute.argumentCount(); ++i )
      declared->arguments.push_back(
         { attribute.arguments[ i ].name, attribute.arguments[ i ].type->name } );
   type.attributeQEnq( declared );
}

void describe( KivType & type ) {
   TypeInfo const & info = type.info;
   type.size = info.size;
   type.flags = flagsOf( info );
   for( Argument const & a : info.arguments )
      type.constructorArguments.push_back( { a.name, a.type->name } );
   if( type.base ) type.attributeQ = type.base->attributeQ;

   for( unsigned i = 0; i < info.enumerators.size(); ++i )
      declare( type, { .name = info.enumerators[ i ],
                       .kind = { 0x20001, 0x40200400, 0 },
                       .type = &info,
                       .id = static_cast< AttributeId >( i ) } );
   for( Attribute const & a : info.own() ) declare( type, a );

   if( info.kind == TypeInfo::enumeration )
      type.valAttr = new KivAttr( "value", 1, &type, nullptr, {}, KivAttr::KivAttrIntrospectionFlags( 0 ) );
   else type.valAttr = type.attr( "value" );
   type.defaultCollection = type.attr( info.defaultCollection );
}

} // namespace

void Module::registerTypes() {
   if( registered ) return;
   Ptr< IntrospectionReactor > service = IntrospectionReactor::global();
   if( !service->ready ) return;
   registered = true; // first, since asking for a descriptor comes back here
   for( TypeInfo const * info : types ) {
      describe( *info->type() );
      service->types.push_back( info->type() );
   }
}

ModuleStartup::ModuleStartup( Module & module ) {
   for( TypeInfo const * info : module.types ) KivType::typeNodeIs( info->type(), info->name );
   module.registerTypes();
}

} // namespace Kiv
