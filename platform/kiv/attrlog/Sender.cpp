#include <kiv/Trace.h>
#include <kiv/attrlog/Demuxer.h>

namespace Kiv::NboAttrLog {

namespace {

// In place of an attribute: the announcement of the entity itself.
constexpr Place wholeEntity = -1;

// Changes of single members, beyond which the whole collection is due instead: a peer that does not
// read must not cost memory for keys that have long gone.
std::size_t enoughChanges( Members const & members ) { return 1024 + 2 * members.size(); }

} // namespace

Demuxer & Sender::demuxer() const { return *self_.out_->demuxer(); }
Out & Sender::out() const { return *self_.out_; }
Attribute const & Sender::attribute( Place p ) const { return *self_.type_.logged[ p ]; }

// --- what is due

void Sender::changed( Item const & item ) {
   Attribute const & a = attribute( item.place );
   // It goes with the rest, which leaves out what has been announced.
   if( offer_.state == Offer::due && !self_.type_.info.arguments.has( a.name ) ) return;
   if( self_.flags_ & Adapter::readOnly && !a.isSetByReaders ) {
      demuxer().tell( self_.id_, Control::due, a.id, item.key.bytes );
      throw ReadOnlyException( std::string( a.name ) + " is read-only on this stream" );
   }
   bool mustWait = isMarked( item.place ) || self_.muted() || self_.flags_ & Adapter::queueAlways ||
                   !( self_.flags_ & Adapter::onDemand || demuxer().idle() );
   if( mustWait || send( item ) == Sent::noRoom ) due( item );
}

void Sender::due( Item const & item ) {
   if( item.place != wholeEntity ) flow().due.set( item.place );
   if( item.key ) {
      Members const & members = self_.entity_.members( attribute( item.place ) );
      CollectionOut & c = flow().collections[ item.place ];
      c.dirty[ item.key ] |= !members.has( item.key );
      if( c.dirty.size() > enoughChanges( members ) ) {
         c.dirty.clear();
         c.transfer = CollectionOut::due;
      }
   }
   demuxer().schedule( self_ );
}

void Sender::restore( Item const & item ) {
   AttributeId id = attribute( item.place ).id;
   bool mustWait = isMarked( item.place ) || self_.muted();
   if( mustWait ||
       write( Control::kept, [ & ] { NboAttrLog::write( out(), id ); } ) != Sent::written ||
       send( item ) == Sent::noRoom )
      due( item );
}

void Sender::offer( bool mounted ) {
   if( self_.id_ && mounted ) { // the peer has it; now its program hears of it
      offer_.mounted = true;
      if( offer_.state == Offer::due ) return;
      if( !offer_.state ) offer_.state = Offer::sent;
      return demuxer().tell( self_.id_, Control::syncMode,
                             static_cast< U32 >( SyncMode::present ) );
   }
   offer_ = { Offer::due, mounted };
   self_.transfer_ = demuxer().transfer();
   demuxer().schedule( self_ );
}

void Sender::resume() {
   if( offer_.state == Offer::due || offer_.state == Offer::open )
      self_.transfer_ = demuxer().transfer();
   demuxer().schedule( self_ );
}

Sender::Flow & Sender::flow() {
   if( !flow_ ) flow_ = std::make_unique< Flow >();
   return *flow_;
}

// Marks what the peer does not have with the announcement alone; with "whole", every collection.
void Sender::markState( bool whole ) {
   Entity const & entity = self_.entity_;
   Ptr< Entity > fresh = demuxer().asNew( entity );
   for( Place p = 0; p < self_.type_.logged.size(); ++p ) {
      Attribute const & a = attribute( p );
      if( !a.isCollection() ) {
         if( !a.same( entity, *fresh ) ) flow().due.set( p );
      } else if( whole || entity.members( a ).size() || fresh->members( a ).size() ) {
         flow().due.set( p );
         flow().collections[ p ].transfer = CollectionOut::due;
      }
   }
}

// --- entities that records must name

void Sender::await( Item const & item, Sender & other ) {
   awaits_[ item ] = &other;
   other.awaitedBy_.insert( { this, item } );
}

void Sender::forget( Item const & item ) {
   auto found = awaits_.find( item );
   if( found == awaits_.end() ) return;
   found->second->awaitedBy_.erase( { this, item } );
   awaits_.erase( found );
}

bool Sender::awaits( Place p ) const {
   auto next = awaits_.lower_bound( { p, {} } );
   return next != awaits_.end() && next->first.place == p;
}

void Sender::appeared() {
   for( auto const & [ sender, item ] : std::exchange( awaitedBy_, {} ) ) {
      sender->awaits_.erase( item );
      sender->due( item );
   }
}

void Sender::clear() {
   flow_.reset();
   offer_ = {};
   while( !awaits_.empty() ) forget( Item( awaits_.begin()->first ) );
}

void Sender::end() {
   clear();
   for( auto const & [ sender, item ] : std::exchange( awaitedBy_, {} ) )
      sender->awaits_.erase( item );
}

void Sender::followReferences() {
   auto follow = [ & ]( Item const & item, Entity const * referred ) {
      Adapter * target = referred ? Adapter::find( *referred, out() ) : nullptr;
      if( target && target->hasLeft_ ) reach( item, *referred );
   };
   for( Place p = 0; p < self_.type_.logged.size(); ++p ) {
      Attribute const & a = attribute( p );
      if( a.holds == Holds::reference ) follow( { p, {} }, a.reference( self_.entity_ ) );
      if( a.holds != Holds::references && a.holds != Holds::keyedReferences ) continue;
      Members const & members = self_.entity_.members( a );
      for( LogKey key = members.after( {} ); key; key = members.after( key ) )
         follow( { p, key }, members.entityAt( key ) );
   }
}

// An entity with an owner comes with it, when that is offered, and one that the peer is about to
// offer comes from there. What a new entity is made from cannot wait for an owner.
Sender::Sent Sender::reach( Item const & item, Entity const & entity, bool isArgument ) {
   Adapter & target = demuxer().adapterOf( entity );
   if( target.id_ ) return Sent::written;
   await( item, target.sender_ );
   if( ( isArgument || !entity.parent() ) && !demuxer().isExpected( entity ) )
      demuxer().announceLater( target );
   return Sent::awaits;
}

Sender::Sent Sender::reachArguments( Item const & item, Entity const & entity ) {
   for( Attribute const * a : entity.info().type()->madeFrom ) {
      Entity const * needed = a->reference ? a->reference( entity ) : nullptr;
      if( !needed ) continue;
      if( Sent s = reach( item, *needed, true ); s != Sent::written ) return s;
   }
   return Sent::written;
}

// --- passes

bool Sender::pass() {
   if( !self_.id_ && !offer_.state && !isAwaited() ) return true; // it has left meanwhile
   if( !self_.id_ )
      if( Sent s = announce(); s != Sent::written ) return s != Sent::noRoom;
   if( self_.muted() ) return true; // the rest stays until output is on again
   if( offer_.state == Offer::due ) {
      SyncMode mode = offer_.mounted ? SyncMode::mounted : SyncMode::referred;
      if( sendSyncMode( mode ) == Sent::noRoom ) return false;
      offer_.state = Offer::open;
      markState( true );
   }
   while( flow_ && flow_->due.any() )
      for( Place p = 0; p < self_.type_.logged.size(); ++p ) {
         if( !flow_->due[ p ] ) continue;
         flow_->due.reset( p ); // what changes from now on is due again
         auto c = flow_->collections.find( p );
         Sent s =
            c == flow_->collections.end() ? send( { p, {} } ) : sendCollection( p, c->second );
         if( s != Sent::noRoom ) continue;
         flow_->due.set( p );
         return false;
      }
   if( flow_ ) {
      std::erase_if( flow_->collections, []( auto const & c ) { return !c.second.transfer; } );
      if( flow_->collections.empty() ) flow_.reset();
   }
   if( flow_ || offer_.state == Offer::open ) demuxer().settleLater( self_ );
   return true;
}

bool Sender::settle() {
   if( !pass() ) return false;
   if( self_.muted() ) return true;
   while( flow_ ) {
      auto & collections = flow_->collections;
      if( sendMarker( collections.begin()->first, Marker::commit ) == Sent::noRoom ) return false;
      collections.erase( collections.begin() );
      if( collections.empty() ) flow_.reset();
   }
   if( offer_.state == Offer::open ) {
      if( sendSyncMode( SyncMode::complete ) == Sent::noRoom ) return false;
      offer_.state = Offer::sent;
   }
   return true;
}

Sender::Sent Sender::sendCollection( Place p, CollectionOut & c ) {
   Members const & members = self_.entity_.members( attribute( p ) );
   if( c.transfer == CollectionOut::due ) {
      if( sendMarker( p, Marker::begin ) == Sent::noRoom ) return Sent::noRoom;
      c.transfer = CollectionOut::open;
      c.last = {};
   }
   if( c.transfer == CollectionOut::open ) {
      while( LogKey key = members.after( c.last ) ) {
         if( send( { p, key } ) == Sent::noRoom ) return Sent::noRoom;
         c.dirty.erase( key );
         c.last = std::move( key );
      }
      c.transfer = CollectionOut::passed;
   }
   while( !c.dirty.empty() ) {
      auto & [ key, removedFirst ] = *c.dirty.begin();
      if( removedFirst && members.has( key ) ) {
         if( sendRemoval( { p, key } ) == Sent::noRoom ) return Sent::noRoom;
         removedFirst = false;
      }
      if( send( { p, key } ) == Sent::noRoom ) return Sent::noRoom;
      c.dirty.erase( c.dirty.begin() );
   }
   // The peer would drop what is still to come.
   if( c.transfer == CollectionOut::passed && !awaits( p ) ) {
      if( sendMarker( p, Marker::commit ) == Sent::noRoom ) return Sent::noRoom;
      c.transfer = CollectionOut::none;
   }
   return Sent::written;
}

// --- records

Sender::Sent Sender::tooLong( AttributeId id ) const {
   trace( 0, "send", self_.entity_.fullName(), '.', self_.entity_.attributeString( std::abs( id ) ),
          ": too long to be sent" );
   return Sent::never;
}

template< class F >
Sender::Sent Sender::write( AttributeId id, F payload, U8 fixedLength, U32 announcementWord ) {
   if( !out().hasSufficientBuffer() ) return Sent::noRoom;
   Record record( out(), id == Control::orphan ? orphanId : self_.id_, id, fixedLength,
                  announcementWord );
   payload();
   return record.commit() ? Sent::written : tooLong( id );
}

Sender::Sent Sender::send( Item const & item ) {
   if( !awaits_.empty() ) forget( item );
   Attribute const & a = attribute( item.place );
   if( a.holds == Holds::value ) return sendValue( a, {} );
   if( a.holds == Holds::reference ) return sendReference( item, a.reference( self_.entity_ ) );
   Members const & members = self_.entity_.members( a );
   if( !members.has( item.key ) ) return sendRemoval( item );
   if( a.holds == Holds::values ) return sendValue( a, item.key );
   Entity * member = members.entityAt( item.key );
   return a.owns() ? sendOwned( item, *member ) : sendReference( item, member );
}

Sender::Sent Sender::sendValue( Attribute const & a, LogKey const & key ) {
   if( !out().hasSufficientBuffer() ) return Sent::noRoom;
   Buffer & buffer = out().buffer();
   std::string value; // one that does not fit
   {
      Record record( out(), self_.id_, a.id, a.fixedLength );
      std::size_t payload = buffer.size();
      buffer.append( key.bytes );
      if( key ) self_.entity_.members( a ).writeValue( key, out() );
      else a.encode( self_.entity_, out() );
      if( buffer.size() - payload < maxPayload ) {
         record.commit();
         return Sent::written;
      }
      value = buffer.view().substr( payload + key.bytes.size() );
   }
   if( value.size() > maxValue || key.bytes.size() > maxKey ) return tooLong( a.id );
   std::size_t const piece = maxPayload - key.bytes.size();
   for( std::size_t at = 0; at <= value.size(); at += piece ) { // the last is not a full one
      Record record( out(), self_.id_, a.id );
      buffer.append( key.bytes );
      buffer.append( std::string_view( value ).substr( at, piece ) );
      record.commit();
   }
   return Sent::written;
}

Sender::Sent Sender::sendReference( Item const & item, Entity const * entity ) {
   if( entity )
      if( Sent s = reach( item, *entity ); s != Sent::written ) return s;
   Attribute const & a = attribute( item.place );
   return write( a.id, [ & ] {
      if( a.holds == Holds::keyedReferences ) out().buffer().append( item.key.bytes );
      writeId( out(), entity ? Adapter::find( *entity, out() )->id_ : noId );
   } );
}

Sender::Sent Sender::sendOwned( Item const & item, Entity & member ) {
   if( Sent s = reachArguments( item, member ); s != Sent::written ) return s;
   Adapter & adapter = demuxer().adapterOf( member );
   EntityId id = adapter.id_ ? adapter.id_ : demuxer().nextId();
   Sent s = write(
      attribute( item.place ).id,
      [ & ] {
         demuxer().writeArguments( member, out(), true );
         writeId( out(), id );
      },
      0, announcement );
   if( s != Sent::written || adapter.id_ ) return s;
   if( !adapter.sender_.isMounted() )
      adapter.flags_ = self_.flags_ & Adapter::notificationBitMask();
   if( self_.transfer_ == demuxer().transfer() ) adapter.transfer_ = self_.transfer_;
   adapter.sender_.announced( id );
   return s;
}

Sender::Sent Sender::sendRemoval( Item const & item ) {
   return write( -attribute( item.place ).id, [ & ] { out().buffer().append( item.key.bytes ); } );
}

Sender::Sent Sender::sendMarker( Place p, Marker marker ) {
   return write( Control::marker, [ & ] {
      NboAttrLog::write( out(), attribute( p ).id );
      NboAttrLog::write( out(), static_cast< U8 >( marker ) );
   } );
}

Sender::Sent Sender::sendSyncMode( SyncMode mode ) {
   auto payload = [ & ] { NboAttrLog::write( out(), static_cast< U32 >( mode ) ); };
   return write( Control::syncMode, payload, sizeof( U32 ) );
}

// The entity is on the stream from now on, and its state follows at once.
void Sender::announced( EntityId id ) {
   demuxer().bind( self_, id );
   if( !offer_.state ) markState( false );
   if( !pass() ) demuxer().schedule( self_ );
}

bool Sender::comesWithOwner() {
   Entity & entity = self_.entity_;
   Ptr< Entity > owner = entity.parent();
   Adapter * adapter = owner ? Adapter::find( *owner, out() ) : nullptr;
   Attribute const * a = owner ? owner->info().attribute( entity.parentAttrId() ) : nullptr;
   if( !adapter || !adapter->id_ || !a || !a->isLogged || !a->owns() ) return false;
   adapter->sender_.due( { adapter->type_.place( a->id ), owner->members( *a ).keyOf( entity ) } );
   return true;
}

// Announces the entity as one without an owner, unless that is on the stream.
Sender::Sent Sender::announce() {
   if( comesWithOwner() ) return Sent::awaits;
   Entity & entity = self_.entity_;
   if( Sent s = reachArguments( { wholeEntity, {} }, entity ); s != Sent::written ) return s;
   EntityId id = demuxer().nextId();
   Sent s = write( Control::orphan, [ & ] {
      Buffer & buffer = out().buffer();
      // section 1: its types, the most derived first, for a peer that knows only a base
      NboAttrLog::write( out(), U8( 1 ) );
      for( TypeInfo const * type = &entity.info(); type != &Entity::typeInfo; type = type->base )
         NboAttrLog::write( out(), String8( type->name ) );
      NboAttrLog::write( out(), String8() );

      NboAttrLog::write( out(), U8( 3 ) ); // its constructor arguments, behind their length
      std::size_t start = buffer.size();
      NboAttrLog::write( out(), U32( 0 ) );
      demuxer().writeArguments( entity, out(), true );
      U32 length = networkOrder( static_cast< U32 >( buffer.size() - start - sizeof( U32 ) ) );
      std::memcpy( buffer.data() + start, &length, sizeof length );

      NboAttrLog::write( out(), U8( 4 ) );
      writeId( out(), id );
   } );
   if( s != Sent::written ) return s;
   if( !offer_.state ) offer( false );
   demuxer().bind( self_, id );
   return s;
}

} // namespace Kiv::NboAttrLog
