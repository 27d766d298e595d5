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
   if( offer_.state == Offer::due ) return; // it goes with the rest
   Attribute const & a = attribute( item.place );
   if( self_.flags_ & Adapter::readOnly && !a.isSetByReaders ) {
      demuxer().tell( self_.id_, Control::due, a.id, item.key.bytes );
      throw ReadOnlyException( std::string( a.name ) + " is read-only on this stream" );
   }
   bool mustWait = !self_.id_ || isMarked( item.place ) || self_.muted() ||
                   self_.flags_ & Adapter::queueAlways ||
                   !( self_.flags_ & Adapter::onDemand || demuxer().idle() );
   if( mustWait || send( item ) == Sent::noRoom ) due( item );
}

void Sender::due( Item const & item ) {
   if( item.place != wholeEntity ) flow().due.set( item.place );
   if( item.key ) {
      Members const & members = self_.entity_.members( attribute( item.place ) );
      CollectionOut & c = flow().collections[ item.place ];
      c.dirty[ item.key ] |= !members.has( item.key );
      // A copy owes them one by one: it may not know all that the other end has there.
      if( self_.isOffered_ && c.dirty.size() > enoughChanges( members ) ) {
         std::erase_if( c.dirty, [ & ]( auto const & change ) {
            return !change.second || !members.has( change.first );
         } );
         c.transfer = CollectionOut::due;
         c.isNew = false;
      }
   }
   demuxer().schedule( self_ );
}

void Sender::isKnown( Item const & item ) {
   if( !flow_ ) return;
   if( auto c = flow_->collections.find( item.place ); c != flow_->collections.end() )
      c->second.dirty.erase( item.key );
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

// Marks what the peer does not have with the announcement alone. With "whole", the peer may hold an
// older copy.
void Sender::markState( bool whole ) {
   Entity const & entity = self_.entity_;
   Ptr< Entity > fresh = demuxer().asNew( entity );
   for( Place p = 0; p < self_.type_.logged.size(); ++p ) {
      Attribute const & a = attribute( p );
      if( !a.isCollection() ) {
         // an argument that can be set may have changed since the announcement
         if( ( whole && self_.type_.info.arguments.has( a.name ) ) || !a.same( entity, *fresh ) )
            flow().due.set( p );
      } else if( whole || entity.members( a ).size() || fresh->members( a ).size() ) {
         flow().due.set( p );
         CollectionOut & c = flow().collections[ p ];
         c.isNew = !whole;
         c.transfer = whole ? CollectionOut::due : CollectionOut::open;
         Members const & first = fresh->members( a );
         for( LogKey key = first.after( {} ); key; key = first.after( key ) )
            if( !entity.members( a ).has( key ) ) c.dirty[ key ];
      }
   }
}

// --- what the peer has not read yet

void Sender::wrote( Item const & item, bool isRemoval ) {
   if( self_.isOffered_ ) return;
   self_.receiver_.keep( item );
   if( !demuxer().isUnread( out().records() ) ) return;
   Unread & unread = unread_[ item ];
   unread.change = out().records();
   if( isRemoval ) unread.removal = unread.change;
   demuxer().awaitReading( self_, item );
}

void Sender::wasRead( Item const & item, U64 record ) {
   auto found = unread_.find( item );
   if( found != unread_.end() && found->second.change <= record ) unread_.erase( found );
}

bool Sender::isNewer( Item const & item ) const {
   if( self_.isOffered_ ) return false;
   if( unread_.contains( item ) || awaits_.contains( item ) ) return true;
   if( !flow_ || !item.key ) return isMarked( item.place );
   auto found = flow_->collections.find( item.place );
   if( found == flow_->collections.end() ) return false;
   CollectionOut const & c = found->second;
   if( c.transfer == CollectionOut::due || c.dirty.contains( item.key ) ) return true;
   bool isToCome = c.transfer == CollectionOut::open && item.key > c.last;
   return isToCome &&
          ( !c.isNew || self_.entity_.members( attribute( item.place ) ).has( item.key ) );
}

bool Sender::hasRemoved( Item const & item ) const {
   if( self_.isOffered_ ) return false;
   if( auto u = unread_.find( item );
       u != unread_.end() && demuxer().isUnread( u->second.removal ) )
      return true;
   if( !flow_ ) return false;
   auto c = flow_->collections.find( item.place );
   if( c == flow_->collections.end() ) return false;
   auto dirty = c->second.dirty.find( item.key );
   return dirty != c->second.dirty.end() &&
          ( dirty->second || !self_.entity_.members( attribute( item.place ) ).has( item.key ) );
}

void Sender::repeat() {
   if( self_.isOffered_ ) markState( false );
   for( auto const & [ item, record ] : unread_ ) due( item );
   demuxer().schedule( self_ );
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
   // What the peer has announced is no more offered to it; if the program has mounted it, the
   // peer's program still hears of that.
   if( self_.id_ & ofPeer && offer_.state == Offer::due && std::exchange( offer_, {} ).mounted )
      offer( true );
   for( auto const & [ sender, item ] : std::exchange( awaitedBy_, {} ) ) {
      sender->awaits_.erase( item );
      sender->due( item );
   }
}

void Sender::clear() {
   flow_.reset();
   unread_.clear();
   offer_ = {};
   while( !awaits_.empty() ) forget( Item( awaits_.begin()->first ) );
}

void Sender::end() {
   clear();
   for( auto const & [ sender, item ] : std::exchange( awaitedBy_, {} ) )
      sender->awaits_.erase( item );
}

void Sender::eachReference(
   std::function< void( Item const &, Entity const & ) > const & f ) const {
   for( Place p = 0; p < self_.type_.logged.size(); ++p ) {
      Attribute const & a = attribute( p );
      if( a.holds == Holds::reference )
         if( Entity const * referred = a.reference( self_.entity_ ) ) f( { p, {} }, *referred );
      if( a.holds != Holds::references && a.holds != Holds::keyedReferences ) continue;
      Members const & members = self_.entity_.members( a );
      for( LogKey key = members.after( {} ); key; key = members.after( key ) )
         if( Entity const * referred = members.entityAt( key ) ) f( { p, key }, *referred );
   }
}

void Sender::followReferences() {
   eachReference( [ this ]( Item const & item, Entity const & referred ) {
      Adapter const * target = Adapter::find( referred, out() );
      if( target && target->hasLeft_ ) reach( item, referred );
   } );
}

// An entity comes with its owner, if that is offered, else by itself once all offers have been
// sent: announced at once, it would not be taken for the one that an older copy of its owner has.
// What the peer is about to offer comes from there.
Sender::Sent Sender::reach( Item const & item, Entity const & entity ) {
   Adapter & target = demuxer().adapterOf( entity );
   if( target.id_ ) return Sent::written;
   if( !Demuxer::canTravel( entity ) ) {
      trace( 0, "send", self_.entity_.fullName(), '.',
             item.place == wholeEntity ? "" : attribute( item.place ).name, ": ", entity.fullName(),
             " stays here: no module lists its type ", entity.info().name );
      return Sent::never;
   }
   if( !target.isOnStream() && !target.sender_.isAwaited() )
      target.flags_ = self_.flags_ & Adapter::notificationBitMask();
   await( item, target.sender_ );
   if( !demuxer().isExpected( entity ) ) demuxer().announceLater( target );
   return Sent::awaits;
}

Sender::Sent Sender::reachArguments( Item const & item, Entity const & entity ) {
   for( Attribute const * a : entity.info().type()->madeFrom ) {
      Entity const * needed = a->reference ? a->reference( entity ) : nullptr;
      if( !needed ) continue;
      if( reach( item, *needed ) == Sent::awaits ) return Sent::awaits;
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
      if( !prepare() ) return false;
      tellSyncMode( offer_.mounted ? SyncMode::mounted : SyncMode::referred );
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
   if( self_.muted() || ( !flow_ && offer_.state != Offer::open ) ) return true;
   if( !prepare() ) return false;
   // The peer keeps what it has where something is still to come.
   for( auto const & [ item, other ] : awaits_ ) tellLater( item );
   if( flow_ )
      for( auto const & [ p, collection ] : flow_->collections ) tellMarker( p, Marker::commit );
   flow_.reset();
   if( offer_.state == Offer::open ) {
      tellSyncMode( SyncMode::complete );
      offer_.state = Offer::sent;
   }
   return true;
}

Sender::Sent Sender::sendCollection( Place p, CollectionOut & c ) {
   Members const & members = self_.entity_.members( attribute( p ) );
   // A member that was removed and made anew is another one.
   auto sendMember = [ & ]( LogKey const & key ) {
      auto change = c.dirty.find( key );
      if( change != c.dirty.end() && change->second && members.has( key ) ) {
         if( sendRemoval( { p, key } ) == Sent::noRoom ) return false;
         change->second = false;
      }
      return send( { p, key } ) != Sent::noRoom;
   };
   if( c.transfer == CollectionOut::due ) {
      if( !prepare() ) return Sent::noRoom;
      tellMarker( p, Marker::begin );
      c.transfer = CollectionOut::open;
      c.last = {};
   }
   if( c.transfer == CollectionOut::open ) {
      while( LogKey key = members.after( c.last ) ) {
         if( !sendMember( key ) ) return Sent::noRoom;
         c.dirty.erase( key );
         c.last = std::move( key );
      }
      c.transfer = CollectionOut::passed;
   }
   while( !c.dirty.empty() ) {
      LogKey const key = c.dirty.begin()->first; // others may become due before it
      if( !sendMember( key ) ) return Sent::noRoom;
      c.dirty.erase( key );
   }
   if( c.isNew ) {
      c.transfer = CollectionOut::none;
   } else if( c.transfer == CollectionOut::passed && !awaits( p ) ) { // it would drop the rest
      if( !prepare() ) return Sent::noRoom;
      tellMarker( p, Marker::commit );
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

// Whether there is room for a record. What it says is newer than those changes of the peer's that
// have been read here, so the peer hears of them first.
bool Sender::prepare() {
   if( !out().hasSufficientBuffer() ) return false;
   if( self_.isOffered_ ) demuxer().tellRead();
   return true;
}

template< class F >
Sender::Sent Sender::write( AttributeId id, F payload, U8 fixedLength, U32 announcementWord ) {
   if( !prepare() ) return Sent::noRoom;
   Record record( out(), id == Control::orphan ? orphanId : self_.id_, id, fixedLength,
                  announcementWord );
   payload();
   return record.commit() ? Sent::written : tooLong( id );
}

Sender::Sent Sender::send( Item const & item ) {
   if( !awaits_.empty() ) forget( item );
   Attribute const & a = attribute( item.place );
   if( a.holds == Holds::value ) return sendValue( item );
   if( a.holds == Holds::reference ) return sendReference( item, a.reference( self_.entity_ ) );
   Members const & members = self_.entity_.members( a );
   if( !members.has( item.key ) ) return sendRemoval( item );
   if( a.holds == Holds::values ) return sendValue( item );
   Entity * member = members.entityAt( item.key );
   return a.owns() ? sendOwned( item, *member ) : sendReference( item, member );
}

Sender::Sent Sender::sendValue( Item const & item ) {
   if( !prepare() ) return Sent::noRoom;
   Attribute const & a = attribute( item.place );
   LogKey const & key = item.key;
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
         wrote( item );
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
   wrote( item );
   return Sent::written;
}

Sender::Sent Sender::sendReference( Item const & item, Entity const * entity ) {
   Attribute const & a = attribute( item.place );
   if( entity ) {
      Sent s = reach( item, *entity );
      if( s == Sent::awaits ) return s;
      if( s == Sent::never && item.key ) return sendRemoval( item );
      if( s == Sent::never ) entity = nullptr;
   }
   Sent s = write( a.id, [ & ] {
      if( a.holds == Holds::keyedReferences ) out().buffer().append( item.key.bytes );
      writeId( out(), entity ? Adapter::find( *entity, out() )->id_ : noId );
   } );
   if( s == Sent::written ) wrote( item );
   return s;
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
   if( s == Sent::written ) wrote( item );
   if( s != Sent::written || adapter.id_ ) return s;
   if( !adapter.sender_.isMounted() )
      adapter.flags_ = self_.flags_ & Adapter::notificationBitMask();
   adapter.isOffered_ = self_.isOffered_;
   if( self_.transfer_ == demuxer().transfer() ) adapter.transfer_ = self_.transfer_;
   adapter.sender_.announced( id );
   return s;
}

Sender::Sent Sender::sendRemoval( Item const & item ) {
   Sent s =
      write( -attribute( item.place ).id, [ & ] { out().buffer().append( item.key.bytes ); } );
   if( s == Sent::written ) wrote( item, true );
   return s;
}

void Sender::tellMarker( Place p, Marker marker ) {
   Record record( out(), self_.id_, Control::marker );
   NboAttrLog::write( out(), attribute( p ).id );
   NboAttrLog::write( out(), static_cast< U8 >( marker ) );
   record.commit();
}

void Sender::tellSyncMode( SyncMode mode ) {
   Record record( out(), self_.id_, Control::syncMode, sizeof( U32 ) );
   NboAttrLog::write( out(), static_cast< U32 >( mode ) );
   record.commit();
}

void Sender::tellLater( Item const & item ) {
   Record record( out(), self_.id_, Control::later );
   NboAttrLog::write( out(), attribute( item.place ).id );
   out().buffer().append( item.key.bytes );
   record.commit();
}

void Sender::announced( EntityId id ) {
   demuxer().bind( self_, id );
   // Arguments that can be set have gone with the announcement, if there was one from here.
   for( Attribute const * a : self_.type_.madeFrom ) {
      if( !a->isLogged ) continue;
      Item const item{ self_.type_.place( a->id ), {} };
      if( id & ofPeer ) due( item );
      else wrote( item );
   }
   if( offer_.state != Offer::due ) markState( false );
   if( !pass() ) demuxer().schedule( self_ );
}

// Has the owner announce this entity, if that is on the stream itself.
bool Sender::comesWithOwner() {
   Entity const & entity = self_.entity_;
   Adapter * owner = demuxer().ownerOf( entity );
   Place p = owner ? owner->type_.place( entity.parentAttrId() ) : KivType::notLogged;
   if( p == KivType::notLogged ) return false;
   Members const & members = owner->entity_.members( *owner->type_.logged[ p ] );
   owner->sender_.due( { p, members.keyOf( entity ) } );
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
   self_.isOffered_ = true;
   if( !offer_.state ) offer( false );
   demuxer().bind( self_, id );
   return s;
}

} // namespace Kiv::NboAttrLog
