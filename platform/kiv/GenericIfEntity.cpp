#include <kiv/Builtin.h>
#include <kiv/GenericIfEntity.h>

namespace Kiv {

GenericIfEntity::GenericIfEntity( Ptr< Entity > const & entity, TypeInfo const & type, bool isConst )
    : GenericIf( type, isConst ) {
   if( !entity || !entity->info().is( type ) ) return;
   entity_ = entity;
   isWeakReferenceIs( true ); // entity_ holds it already
   notifierIs( entity );
}

void * GenericIfEntity::object() const {
   if( !entity_ ) throwTypeException( info_.shortName() );
   return static_cast< PtrInterface * >( entity_.get() );
}

void * GenericIfEntity::voidPtrIs( Ptr< KivType const > const & wanted ) const {
   if( !wanted || !info_.is( wanted->info ) ) throwTypeException( info_.shortName() );
   return object();
}

String8 GenericIfEntity::strRep() const {
   return entity_ ? valueToStrep( entity_->fullName() ) : String8( "None" );
}

Ptr< GenericIf > GenericIfEntity::clone() const {
   return new GenericIfEntity( entity_, info_, isConst() );
}

void GenericIfEntity::changed( Entity &, Attribute const & attribute, void const * key ) {
   Ptr< GenericIf const > member;
   if( key ) member = attribute.key->wrap( key, true );
   if( deferred_ ) {
      auto [ at, first ] = pending_.try_emplace( attribute.id, Pending{ !key, member } );
      if( !first ) at->second = { true, {} };
   } else if( key ) {
      onAttribute( attribute.id, member );
   } else {
      onAttribute( attribute.id );
   }
}

void GenericIfEntity::handleNotification() {
   for( auto const & [ id, change ] : std::exchange( pending_, {} ) ) {
      if( change.whole ) onAttribute( id );
      else onAttribute( id, change.key );
   }
}

Ptr< GenericIf > wrapEntity( Entity const * entity, bool isConst ) {
   if( !entity ) return {};
   return new GenericIfEntity( const_cast< Entity * >( entity ), entity->info(), isConst );
}

} // namespace Kiv
