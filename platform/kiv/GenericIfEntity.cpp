#include <kiv/Builtin.h>
#include <kiv/GenericIfEntity.h>

namespace Kiv {

GenericIfEntity::GenericIfEntity( Ptr< Entity > const & entity, TypeInfo const & type,
                                  bool isConst )
   : GenericIf( type, isConst ) {
   level_ = &type;
   GenericIf::notifierIs( entity );
}

void * GenericIfEntity::object() const {
   Ptr entity = notifier();
   if( !entity ) throwTypeException( info_.shortName() );
   return static_cast< PtrInterface * >( entity.get() );
}

void * GenericIfEntity::voidPtrIs( Ptr< KivType const > const & wanted ) const {
   if( !wanted || !info_.is( wanted->info ) ) throwTypeException( info_.shortName() );
   return object();
}

String8 GenericIfEntity::strRep() const {
   Ptr entity = notifier();
   return entity ? valueToStrep( entity->fullName() ) : String8( "None" );
}

Ptr< GenericIf > GenericIfEntity::clone() const {
   return new GenericIfEntity( notifier(), info_, isConst() );
}

void GenericIfEntity::changed( Entity &, Attribute const & attribute, void const * key ) {
   if( attribute.owner == &Entity::typeInfo ) return; // what every entity has is not reported
   Ptr< GenericIf const > member;
   if( key ) member = attribute.key->wrap( key, isConst() );
   if( deferred_ ) {
      auto [ at, first ] = pending_.try_emplace( attribute.id, member );
      if( !first ) at->second = nullptr;
   } else {
      report( attribute.id, member );
   }
}

void GenericIfEntity::report( AttributeId id, Ptr< GenericIf const > const & key ) {
   if( key ) onAttribute( id, key );
   else onAttribute( id );
}

void GenericIfEntity::handleNotification() {
   Ptr self = this;
   for( auto const & [ id, key ] : std::exchange( pending_, {} ) ) {
      try {
         report( id, key );
      } catch( ... ) {
         onNotificationException( id );
      }
   }
}

Ptr< GenericIf > wrapEntity( Entity const * entity, bool isConst ) {
   if( !entity ) return {};
   return new GenericIfEntity( const_cast< Entity * >( entity ), entity->info(), isConst );
}

} // namespace Kiv
