#include <kiv/Entity.h>
#include <kiv/Trace.h>
#include <kiv/TypeInfo.h>

namespace Kiv {

namespace {

TraceHandle const trace( "Observer", 0 );

std::string whatIsThrown() {
   try {
      throw;
   } catch( std::exception const & e ) {
      return e.what();
   } catch( ... ) {
      return "something that is no std::exception";
   }
}

} // namespace

PtrInterface::NotifieeConst::~NotifieeConst() { attach( nullptr ); }

void PtrInterface::NotifieeConst::handleZeroRef() const {
   // From here on it is not called, though it may be in the midst of a notification, and though its
   // destructors may still change the entity.
   isRegisteredNotifieeIs( false );
   ObserverList::letGo( const_cast< NotifieeConst * >( this ) );
   if( !references() ) delete this;
}

void PtrInterface::NotifieeConst::notifierIs( Ptr< PtrInterface const > const & wanted ) {
   auto entity = dynamic_cast< Entity const * >( wanted.get() );
   if( entity && level_ && !entity->info().is( *level_ ) ) entity = nullptr;
   attach( const_cast< Entity * >( entity ) );
}

Ptr< Entity > PtrInterface::NotifieeConst::notifier() const { return notifier_; }

void PtrInterface::NotifieeConst::attach( Entity * entity ) {
   if( entity == notifier_ ) return;
   Ptr< Entity > old = notifier_; // ends last, if this was its last reference
   unlink();
   if( old && !weak_ ) old->deleteRef();
   notifier_ = entity;
   if( entity && !weak_ ) entity->newRef();
   link();
}

void PtrInterface::NotifieeConst::link() {
   if( notifier_ )
      ( registered_ ? notifier_->observers_ : notifier_->idleObservers_ ).insert( this );
}

void PtrInterface::NotifieeConst::unlink() {
   if( notifier_ )
      ( registered_ ? notifier_->observers_ : notifier_->idleObservers_ ).remove( this );
}

void PtrInterface::NotifieeConst::isRegisteredNotifieeIs( bool on ) const {
   if( on == registered_ ) return;
   auto self = const_cast< NotifieeConst * >( this );
   self->unlink();
   self->registered_ = on;
   self->link();
}

void PtrInterface::NotifieeConst::isWeakReferenceIs( bool on ) {
   if( on == weak_ ) return;
   weak_ = on;
   if( !notifier_ ) return;
   if( on ) notifier_->deleteRef();
   else notifier_->newRef();
}

void PtrInterface::NotifieeConst::hasNotificationActiveIs( bool on ) {
   if( on == hasNotificationActive() ) return;
   PtrInterface::hasNotificationActiveIs( on );
   if( !on ) registeredBefore_ = registered_;
   if( !on || registeredBefore_ ) isRegisteredNotifieeIs( on );
}

void PtrInterface::NotifieeConst::kivDoZombieReactors( bool marked ) {
   if( marked == kivMarkedForDeletion() ) return;
   if( notifier_ ) hasNotificationActiveIs( !marked );
   kivMarkedForDeletionIs( marked );
}

Name PtrInterface::NotifieeConst::name() const { return notifier_ ? notifier_->name() : Name(); }

namespace {

// Where a plugin has its own table of the type. It stands apart from changed(), which is faster
// without it.
[[gnu::noinline]] void tellByName( TypeInfo const * level, PtrInterface::NotifieeConst & observer,
                                   Attribute const & attribute, void const * key ) {
   if( level && level->is( *attribute.owner ) && attribute.tell ) attribute.tell( observer, key );
}

} // namespace

void PtrInterface::NotifieeConst::changed( Entity &, Attribute const & attribute,
                                           void const * key ) {
   // An observer of a base type has no operation for what a derived type declares.
   for( TypeInfo const * type = level_; type; type = type->base )
      if( type == attribute.owner && attribute.tell ) return attribute.tell( *this, key );
   tellByName( level_, *this, attribute, key );
}

void PtrInterface::NotifieeConst::onNotificationException( AttributeId id ) {
   auto who = [ & ] {
      if( !notifier_ ) return std::string( "an entity that it has left" );
      return std::string( notifier_->info().shortName() ) + ' ' +
             std::string( notifier_->fullName() ) + ", " +
             std::string( notifier_->attributeString( id ) );
   };
   trace( 0, "onNotificationException", "an observer of ", who, " threw: ", whatIsThrown );
}

void ObserverList::insert( Observer * o ) {
   willChange();
   bool atHead = o->isStreamAdapter();
   o->next_ = atHead ? first_ : nullptr;
   o->previous_ = atHead ? nullptr : last_;
   ( o->next_ ? o->next_->previous_ : last_ ) = o;
   ( o->previous_ ? o->previous_->next_ : first_ ) = o;
}

void ObserverList::remove( Observer * o ) {
   willChange();
   ( o->next_ ? o->next_->previous_ : last_ ) = o->previous_;
   ( o->previous_ ? o->previous_->next_ : first_ ) = o->next_;
   o->next_ = o->previous_ = nullptr;
}

constinit thread_local ObserverList::Walk * ObserverList::Walk::innermost_ = nullptr;

void ObserverList::willChange() const {
   for( Walk * w = Walk::innermost_; w; w = w->outer_ ) {
      if( &w->entity_.observers_ != this || w->isAside_ ) continue;
      w->isAside_ = true;
      for( Observer * o = w->next_; o; o = o->next_ ) w->aside_.push_back( o );
   }
}

void ObserverList::letGo( Observer * o ) {
   for( Walk * w = Walk::innermost_; w; w = w->outer_ ) {
      std::replace( w->aside_.begin() + w->place_, w->aside_.end(), o,
                    static_cast< Observer * >( nullptr ) );
      if( w->current_ == o ) w->held_ = o;
   }
}

ObserverList::Observer * ObserverList::Walk::nextAside() {
   current_ = nullptr;
   held_ = nullptr;
   while( !current_ && place_ < aside_.size() ) {
      Observer * o = aside_[ place_++ ];
      if( o && o->notifier_ == &entity_ ) current_ = o;
   }
   return current_;
}

} // namespace Kiv
