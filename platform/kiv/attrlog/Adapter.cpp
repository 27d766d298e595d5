#include <kiv/Trace.h>
#include <kiv/attrlog/Demuxer.h>

namespace Kiv {

using Adapter = Entity::KivNboAttrLogSa;
using namespace NboAttrLog;

Adapter::KivNboAttrLogSa( Entity & entity, Demuxer & demuxer )
   : entity_( entity ), out_( demuxer.out() ), type_( *entity.info().type() ), sender_( *this ),
     receiver_( *this ) {
   isWeakReferenceIs( true );
   attach( &entity );
}

Adapter * Adapter::find( Entity const & entity, Out const & out ) {
   for( ObserverList const * list : { &entity.observers_, &entity.idleObservers_ } )
      for( auto o = list->first(); o && o->isStreamAdapter(); o = ObserverList::next( o ) )
         if( auto adapter = static_cast< Adapter * >( o ); adapter->out_.get() == &out )
            return adapter;
   return nullptr;
}

void Adapter::eachOwned( Entity const & entity, std::function< void( Entity & ) > const & f ) {
   for( Members * m = entity.members_; m; m = m->nextOfOwner() ) {
      if( !m->attribute().owns() ) continue;
      for( LogKey key = m->after( {} ); key; key = m->after( key ) ) f( *m->entityAt( key ) );
   }
}

void Adapter::eachMember( std::function< void( Adapter & ) > const & f ) const {
   eachOwned( entity_, [ & ]( Entity & member ) {
      if( Ptr adapter = find( member, *out_ ) ) f( *adapter );
   } );
}

// The peer may refer to what it has announced until that ends there. Until then this keeps it
// alive.
void Adapter::standingIs( Standing const & standing ) {
   standing_ = standing;
   isWeakReferenceIs( !( standing.id & ofPeer ) );
}

void Adapter::inheritFlags( Adapter const & owner ) {
   flags_ = owner.flags_ & notificationBitMask();
}

void Adapter::notificationFlagsIs( U32 flags ) {
   flags_ = flags;
   if( !notifier() ) return;
   if( sender_.isDue() && !isMuted() ) demuxer().schedule().add( *this );
   eachMember( [ & ]( Adapter & member ) {
      member.notificationFlagsIs( ( member.flags_ & ~notificationBitMask() ) |
                                  ( flags & notificationBitMask() ) );
   } );
}

void Adapter::handleAttrDeserialization( AttributeId id, In & in, bool reject ) {
   receiver_.handle( id, in, reject );
}

void Adapter::changed( Entity &, Attribute const & attribute, void const * key ) {
   if( standing_.state == Standing::absent || !attribute.isLogged || flags_ & ignoring ) return;
   LogKey at;
   if( attribute.isCollection() ) at = entity_.members( attribute ).logKey( key );
   if( receiver_.isEcho( attribute, at ) ) return;
   Item const item{ type_.place( attribute.id ), std::move( at ) };
   receiver_.keep( item );
   sender_.changed( item );
}

// A removed member may still be referred to: muting its former owner must not mute it.
void Adapter::onParentLost() {
   if( !( flags_ & outputEnabled ) ) notificationFlagsIs( flags_ | outputEnabled );
   demuxer().roster().lostOwner( *this );
}

void Adapter::onZeroReferences() { demuxer().roster().end( *this ); }

// The setter has succeeded all the same. On a read-only stream the peer's value is restored later.
void Adapter::onNotificationException( AttributeId id ) {
   try {
      throw;
   } catch( std::exception const & e ) {
      trace( 0, "changed", entity_.fullName(), '.', entity_.attributeString( id ), ": ", e.what() );
   } catch( ... ) {
   }
}

void Adapter::confirm( Item const & item ) const {
   for( auto o = entity_.observers_.first(); o && o->isStreamAdapter();
        o = ObserverList::next( o ) ) {
      auto other = static_cast< Adapter * >( o );
      bool isOlderComing =
         other->standing_.state == Standing::expected || other->receiver_.transferRoot();
      if( other == this || !isOlderComing ) continue;
      other->receiver_.keep( item );
      other->sender_.markDue( item );
   }
}

void Adapter::detach() {
   sender_.end();
   receiver_.clear();
   standing_ = {};
   notifierIs( nullptr );
}

} // namespace Kiv
