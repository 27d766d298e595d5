#include <kiv/attrlog/Adapter.h>
#include <kiv/EntityType.h>

namespace Kiv {

namespace {

constexpr Rows rows{
   std::array{ fixed< &Entity::name >( 130 ), derived< &Entity::fullName >().with( 131 ),
               readOnly< &Entity::kivHasAttrLogInterface >( { 0x22001, 0x400, 8 } ).with( 154 ),
               stored< &Entity::isNondestructing, &Entity::isNondestructingIs,
                       &Entity::NotifieeConst::onIsNondestructing >( 6 )
                  .with( Attribute::Kind{ 0x2043, 0x1000000, 0 } ) } };

// The observers as they are now, each held until its turn is over: those that a notification adds
// or takes away do not disturb it. No heap for the usual handful.
class Snapshot {
public:
   using Observer = PtrInterface::NotifieeConst;

   explicit Snapshot( ObserverList const & list ) {
      for( auto o = list.first(); o; o = ObserverList::next( o ) ) ++size_;
      if( size_ > std::size( few_ ) ) {
         many_ = std::make_unique< Observer *[] >( size_ );
         all_ = many_.get();
      }
      Observer ** at = all_;
      for( auto o = list.first(); o; o = ObserverList::next( o ) ) ( *at++ = o )->newRef();
   }
   ~Snapshot() {
      while( current() ) drop();
   }
   Snapshot( Snapshot const & ) = delete;

   Observer * current() const { return next_ < size_ ? all_[ next_ ] : nullptr; }
   void drop() { all_[ next_++ ]->deleteRef(); }

private:
   Observer * few_[ 6 ];
   Observer ** all_ = few_;
   std::unique_ptr< Observer *[] > many_;
   std::size_t size_ = 0, next_ = 0;
};

} // namespace

constinit TypeInfo const Entity::typeInfo =
   objectInfo< Entity, Name >( TypeInfo::entity, rows.all(), nullptr, { "name" } );

KivType * Entity::_fwkType() { return typeInfo.type(); }

String8 Entity::fullName() const {
   if( !parent_ ) return name_;
   std::string path( parent_->fullName() );
   if( !path.empty() ) path += '/';
   return path += name_;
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
   for( ObserverList const * list : { &observers_, &idleObservers_ } )
      for( auto o = list->first(); o && o->isStreamAdapter(); o = ObserverList::next( o ) )
         if( auto adapter = static_cast< KivNboAttrLogSa * >( o ); adapter->out() == out )
            return adapter;
   return {};
}

void Entity::isNondestructingIs( bool on ) {
   if( on == isNondestructing() ) return;
   Ptr self = this; // it ends with this, if nothing else has kept it
   PtrInterface::isNondestructingIs( on );
   notify( rows[ "isNondestructing" ] );
}

template< class Tell > void Entity::tellAll( AttributeId about, Tell tell ) const {
   Ptr self = const_cast< Entity * >( this ); // an observer may drop the last other reference
   for( Snapshot observers( observers_ ); auto observer = observers.current(); observers.drop() ) {
      // passed over: one that nobody else holds any more, one that observes something else by now
      if( observer->references() == 1 || observer->notifier_ != this ) continue;
      try {
         tell( *observer );
      } catch( ... ) {
         observer->onNotificationException( about );
      }
   }
}

void Entity::notify( Attribute const & attribute, void const * key ) const {
   if( observers_.empty() ) return;
   tellAll( attribute.id, [ & ]( auto & observer ) {
      observer.changed( const_cast< Entity & >( *this ), attribute, key );
   } );
}

void Entity::zeroReferencesIs( bool ) {
   tellAll( 5, []( auto & observer ) { observer.onZeroReferences(); } );
}

void Entity::handleZeroRef() const {
   // Nothing may see a half-destroyed entity: what observers can hear of its end they hear now,
   // while one reference keeps it whole. Who takes another one keeps it, empty, a while longer.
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
