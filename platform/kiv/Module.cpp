#include <kiv/EntityType.h>
#include <kiv/Module.h>
#include <kiv/Reactor.h>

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

KivAttr::ArgumentText textOf( Argument const & a ) {
   return { a.name, a.typeName.empty() ? a.type->name : a.typeName };
}

// What follows from the rest of the declaration, on top of the kind. Tools read these numbers, too.
Attribute::Kind kindOf( TypeInfo const & owner, Attribute const & attribute ) {
   Attribute::Kind kind = attribute.kind;
   if( attribute.key ) kind.flags0 |= 0x1800000;
   if( attribute.type->kind == TypeInfo::entity ) kind.flags0 |= 0x8000000;
   if( attribute.owns() ) kind.flags1 |= 0x10000000;
   if( attribute.holdsByOwnKey() ) kind.introspection |= 0x20;
   if( owner.arguments.has( attribute.name ) ) kind.flags0 |= 0x8;
   if( attribute.name == owner.defaultCollection ) kind.introspection |= 1;
   return kind;
}

void declare( KivType & type, Attribute const & attribute ) {
   KivType * keyType = attribute.key ? attribute.key->type() : nullptr;
   Attribute::Kind kind = kindOf( type.info, attribute );
   Ptr declared = new KivAttr( attribute.name, attribute.id, attribute.type->type(), keyType,
                               { kind.flags0, kind.flags1 },
                               KivAttr::KivAttrIntrospectionFlags( kind.introspection ) );
   if( !attribute.key || attribute.owns() )
      for( Argument const & a : attribute.owns() ? attribute.type->arguments : attribute.arguments )
         declared->arguments.push_back( textOf( a ) );
   if( attribute.holdsByOwnKey() ) declared->keyName = attribute.keyName;
   type.attributeQEnq( declared );
}

// Once for each type, whatever the order of the lists: a base before it is copied.
void describe( KivType & type ) {
   TypeInfo const & info = type.info;
   if( type.base ) describe( *type.base );
   // Asking for a descriptor registers its module. Types there may have this one as their base,
   // which comes back here: ask before anything is done.
   for( Attribute const & a : info.own() )
      for( TypeInfo const * used : { a.type, a.key } )
         if( used ) used->type();
   if( info.memberKey ) info.memberKey->type();
   if( type.size ) return;

   type.size = info.size;
   type.flags = flagsOf( info );
   for( Argument const & a : info.arguments ) type.constructorArguments.push_back( textOf( a ) );
   if( type.base ) type.attributeQ = type.base->attributeQ;

   for( unsigned i = 0; i < info.enumerators.size(); ++i )
      declare( type, { .name = info.enumerators[ i ],
                       .kind = { 0x20001, 0x40200400, 0 },
                       .type = &info,
                       .id = static_cast< AttributeId >( i ) } );
   // the framework's own attributes stand around those of the type
   auto declareOwn = [ & ]( std::string_view name, AttributeId id, TypeInfo const & of,
                            Attribute::Kind kind, Arguments const & arguments = {} ) {
      declare( type,
               { .name = name, .kind = kind, .type = &of, .id = id, .arguments = arguments } );
   };
   bool isReactor = info.kind == TypeInfo::reactor;
   if( isReactor )
      declareOwn( "kivFwkActivity", 0, typeInfo< ActivityConfig >, { 0x8000001, 0x400, 0 } );
   if( info.base == &Entity::typeInfo )
      declare( type, *Entity::typeInfo.attribute( "isNondestructing" ) );
   if( info.kind == TypeInfo::entity && info.base )
      declare( type, *Entity::typeInfo.attribute( "kivHasAttrLogInterface" ) );
   for( Attribute const & a : info.own() ) declare( type, a );
   if( info.memberKey ) declareOwn( "fwkKey", 0, *info.memberKey, { 0x200001, 0x400, 0 } );
   if( isReactor )
      for( auto [ name, argument ] :
           { std::pair( "hasNotificationActiveIs", "hasNotificationActiveIs" ),
             std::pair( "kivDoZombieReactors", "on" ) } )
         declareOwn( name, 0, typeInfo< void >, { 0x1, 0x400, 8 },
                     { { Argument{ argument, &typeInfo< bool > } } } );

   if( info.kind == TypeInfo::enumeration )
      type.valAttr =
         new KivAttr( "value", 1, &type, nullptr, {}, KivAttr::KivAttrIntrospectionFlags( 0 ) );
   else type.valAttr = type.attr( "value" );
   type.defaultCollection = type.attr( info.defaultCollection );
}

} // namespace

void Module::registerTypes() {
   if( registered ) return;
   Ptr< IntrospectionReactor > service = IntrospectionReactor::global();
   if( !service->ready ) return;
   registered = true; // first, since asking for a descriptor comes back here
   service->listed.insert( types.begin(), types.end() );
   // A base has the types derived from it in the order of their names.
   std::vector byName( types.begin(), types.end() );
   std::ranges::sort( byName, {}, &TypeInfo::name );
   for( TypeInfo const * info : byName ) info->type();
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
