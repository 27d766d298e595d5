#include <kiv/EntityType.h>
#include <kiv/attrlog/Adapter.h>

namespace Kiv {

namespace {

constexpr Rows rows{
   fixed< &Entity::name >( 130 ), derived< &Entity::fullName >().with( 131 ),
   readOnly< &Entity::kivHasAttrLogInterface >( { 0x22001, 0x400, 8 } ).with( 154 ),
   stored< &Entity::isNondestructing, &Entity::isNondestructingIs,
           &Entity::NotifieeConst::onIsNondestructing >( 6 )
      .with( Attribute::Kind{ 0x2043, 0x1000000, 0 } ) };

} // namespace

constinit TypeInfo const Entity::typeInfo =
   objectInfo< Entity, Name >( TypeInfo::entity, rows.all(), nullptr, { "name" } );

KivType * Entity::_fwkType() { return typeInfo.type(); }

Entity * Entity::owner() const {
   Attribute const * holder = parent_ ? parent_->info().attribute( parentAttrId_ ) : nullptr;
   return holder && holder->owns() ? parent_ : nullptr;
}

String8 Entity::fullName() const {
   if( !parent_ ) return name_;
   std::string path( parent_->fullName() );
   if( !path.empty() ) path += '/';
   for( Members * m = parent_->members_; m; m = m->nextOfOwner() )
      if( m->attribute().id == parentAttrId_ ) return path += parent_->nameOfMember( *m, *this );
   return path += name_;
}

std::string Entity::nameOfMember( Members const & members, Entity const & member ) const {
   std::string name = members.nameOf( member );
   // the collection stands before what names nothing, or something else
   if( name.empty() || child( name ).get() != &member )
      name.insert( 0, std::string( members.attribute().name ) + '/' );
   return name;
}

Ptr< Entity > Entity::entity( std::string_view path ) const {
   if( path.empty() ) return const_cast< Entity * >( this );
   // a name may hold a "/" itself
   for( std::size_t end = path.find( '/' );; end = path.find( '/', end + 1 ) ) {
      end = std::min( end, path.size() );
      std::string_view rest = path.substr( std::min( end + 1, path.size() ) );
      if( Ptr< Entity > child = this->child( path.substr( 0, end ) ) )
         if( Ptr< Entity > found = child->entity( rest ) ) return found;
      if( end == path.size() ) return {};
   }
}

Ptr< Entity > Entity::child( std::string_view name ) const {
   for( Members * m = members_; m; m = m->nextOfOwner() )
      if( Ptr< Entity > member = m->named( name ) ) return member;
   for( Members * m = members_; m; m = m->nextOfOwner() )
      if( std::string_view of = m->attribute().name;
          name.starts_with( of ) && name.substr( of.size() ).starts_with( '/' ) )
         return m->named( name.substr( of.size() + 1 ) );
   return {};
}

String8 Entity::attributeString( AttributeId id ) const {
   Attribute const * attribute = info().attribute( id );
   return attribute ? String8( attribute->name ) : String8( "unknown" );
}

Members & Entity::members( Attribute const & attribute ) const {
   Members * m = members_;
   while( m->attribute().id != attribute.id ) m = m->nextOfOwner();
   return *m;
}

void throwOutOfBounds( Attribute const & attribute, std::string_view least,
                       std::string_view most ) {
   std::string const owner = std::string( attribute.owner->shortName() ) + "::";
   auto text = [ & ]( std::string_view bound ) {
      return ( bound[ 0 ] <= '9' ? "" : owner ) + std::string( bound );
   };
   throwRangeException( owner + std::string( attribute.name ) + " < " + text( least ) + " or > " +
                        text( most ) + " not allowed" );
}

Ptr< Entity::KivNboAttrLogSa > Entity::kivNboAttrLogSa( Ptr< NboAttrLog::Out > const & out ) const {
   KivNboAttrLogSa * adapter = KivNboAttrLogSa::find( *this, *out );
   return adapter && adapter->isOnStream() ? adapter : nullptr;
}

void Entity::leftParent() const {
   treeHasChanged();
   for( auto o = observers_.first(); o && o->isStreamAdapter(); o = ObserverList::next( o ) )
      o->onParentLost();
}

void Entity::isNondestructingIs( bool on ) {
   if( on == isNondestructing() ) return;
   Ptr self = this; // it ends with this, if nothing else has kept it
   PtrInterface::isNondestructingIs( on );
   notify( rows[ "isNondestructing" ] );
}

// Within its callers: on the way to each observer a call more would show.
template< class Tell >
[[gnu::always_inline]] inline void Entity::tellAll( AttributeId about, Tell tell ) const {
   // Observers may drop the last other reference. An entity that nobody holds yet is not held here
   // either: that would end it in the midst of its constructor.
   Ptr holdsThis = references() ? this : nullptr;
   for( ObserverList::Walk observers( observers_, *this ); auto observer = observers.next(); ) {
      try {
         tell( *observer );
      } catch( ... ) {
         observer->onNotificationException( about );
      }
   }
}

// Aligned, it is as fast wherever other code moves it: else up to 10% slower.
[[gnu::aligned( 64 )]] void Entity::notify( Attribute const & attribute, void const * key ) const {
   if( observers_.empty() ) return;
   tellAll( attribute.id, [ & ]( auto & observer ) {
      observer.changed( const_cast< Entity & >( *this ), attribute, key );
   } );
}

void Entity::zeroReferencesIs( bool ) {
   tellAll( 5, []( auto & observer ) { observer.onZeroReferences(); } );
}

void Entity::handleZeroRef() const {
   // Nothing may see a half-destroyed entity: observers are notified of its end now, while one
   // reference keeps it whole. Who takes another one keeps it, empty, a while longer.
   auto self = const_cast< Entity * >( this );
   newRef();
   try {
      self->zeroReferencesIs( true );
      for( Members * m = members_; m; m = m->nextOfOwner() ) m->ownerEnds();
   } catch( ... ) {
   } // nobody is left to take what an exception hook throws
   if( references() > 1 ) {
      deleteRef();
      return;
   }
   for( ObserverList * list : { &self->observers_, &self->idleObservers_ } )
      while( !list->empty() ) list->first()->attach( nullptr );
   delete this;
}

} // namespace Kiv
