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

Roster & Sender::roster() const { return self_.demuxer().roster(); }
Schedule & Sender::schedule() const { return self_.demuxer().schedule(); }
Out & Sender::out() const { return *self_.out(); }
Attribute const & Sender::attribute( Place p ) const { return *self_.type().logged[ p ]; }
Members const & Sender::members( Place p ) const {
   return self_.entity().members( attribute( p ) );
}

// --- changes

void Sender::changed( Item const & item ) {
   // It goes with the whole state. That leaves out initial values, unless they are marked.
   if( offer_ == Offer::due ) return markDue( item, true );
   Attribute const & a = attribute( item.place );
   if( self_.flags() & Adapter::readOnly && !a.isSetByReaders ) {
      self_.receiver().ask( item );
      throw ReadOnlyException( std::string( a.name ) + " is read-only on this stream" );
   }
   bool mustWait = !self_.entityId() || due_[ item.place ] || self_.isMuted() ||
                   self_.flags() & Adapter::queueAlways ||
                   !( self_.flags() & Adapter::onDemand || schedule().isIdle() );
   if( mustWait || send( item ) == Sent::noRoom ) markDue( item, true );
}

void Sender::markDue( Item const & item, bool hasChanged ) {
   if( item.place != wholeEntity ) due_.set( item.place );
   if( item.key ) {
      Members const & members = this->members( item.place );
      CollectionOut & c = ( *collections_ )[ item.place ];
      auto [ change, isFirst ] = c.changes.try_emplace( item.key );
      // A single child is replaced at once. But a second change may lead to one like that before.
      bool isAnother = hasChanged && !isFirst && attribute( item.place ).holds == Holds::child;
      change->second |= isAnother || !members.has( item.key );
      // A copy owes them one by one: it may not know all that the other end has there.
      if( !self_.standing().isCopy() && c.changes.size() > enoughChanges( members ) ) {
         std::erase_if( c.changes, [ & ]( auto const & change ) {
            return !change.second || !members.has( change.first );
         } );
         c.transfer = CollectionOut::due;
         c.isNew = false;
      }
   }
   schedule().add( self_ );
}

void Sender::markKnown( Item const & item ) {
   CollectionOut * c = collections_.at( item.place );
   if( !c ) return;
   auto change = c->changes.find( item.key );
   if( change == c->changes.end() ) return;
   if( change->second ) sendRemoval( item );
   c->changes.erase( change );
}

void Sender::sendBack( Item const & item ) {
   if( due_[ item.place ] || self_.isMuted() || !prepare() ) return markDue( item );
   write( Control::noReply, [ & ] { NboAttrLog::write( out(), attribute( item.place ).id ); } );
   if( send( item ) == Sent::noRoom ) markDue( item );
}

void Sender::repeat() {
   if( !self_.standing().isCopy() ) markState( false );
   for( auto const & [ item, written ] : written_ )
      if( out().isUnread( written.change ) ) markDue( item );
   schedule().add( self_ );
}

// --- the whole state

void Sender::offer( bool mounted ) {
   isMounted_ = mounted;
   if( !self_.entityId() ) {
      offer_ = Offer::due;
      joinTransfers();
   } else if( offer_ != Offer::due ) { // only the call of onEntity is due
      schedule().notice( self_.entityId(), Control::syncMode,
                         static_cast< U32 >( SyncMode::present ) );
   }
}

// What is due now belongs to the transfers under way. A pass that has begun may be behind it.
void Sender::joinTransfers() {
   passesInTransfer_ = scheduled.pass ? 2 : 1;
   schedule().add( self_ );
   schedule().prolongTransfers();
}

// Marks what the peer does not have with the announcement alone. With "whole", the peer may hold an
// older copy.
void Sender::markState( bool whole ) {
   Entity const & entity = self_.entity();
   Ptr< Entity > fresh = Roster::asNew( entity );
   std::span const logged = self_.type().logged;
   for( Place p = 0; p < logged.size(); ++p ) {
      Attribute const & a = *logged[ p ];
      if( !a.isCollection() ) {
         if( !a.same( entity, *fresh ) ) due_.set( p );
      } else if( whole || entity.members( a ).size() || fresh->members( a ).size() ) {
         due_.set( p );
         CollectionOut & c = ( *collections_ )[ p ];
         c.isNew = !whole && ( !c.transfer || c.isNew );
         c.transfer = c.isNew ? CollectionOut::open : CollectionOut::due;
         c.last = {};
         Members const & first = fresh->members( a );
         for( LogKey key = first.after( {} ); key; key = first.after( key ) )
            if( !entity.members( a ).has( key ) ) c.changes[ key ] = true;
      }
   }
   for( Attribute const * a : self_.type().madeFrom ) // the peer may have others
      if( a->isLogged ) due_.set( self_.type().place( a->id ) );
}

void Sender::announced( EntityId id, Sender const & owner ) {
   if( owner.isInTransfer() ) passesInTransfer_ = 1;
   roster().bind( self_, id, owner.self_.standing().state );
   if( offer_ != Offer::due ) markState( false );
   // Arguments that can be set have gone with the announcement, if it was one from here. But it did
   // not wait for what these refer to.
   for( Attribute const * a : self_.type().madeFrom ) {
      if( !a->isLogged || a->reference || id & ofPeer ) continue;
      Item const item{ self_.type().place( a->id ), {} };
      due_.reset( item.place );
      wrote( item );
   }
   if( !pass() ) schedule().add( self_ );
}

// --- what the peer has not read yet

void Sender::wrote( Item const & item, bool isRemoval ) {
   if( !self_.standing().isCopy() ) return;
   self_.receiver().keep( item );
   Written & written = ( *written_ )[ item ];
   written.change = out().records();
   if( isRemoval ) written.removal = written.change;
   if( written_->size() < enoughWritten_ ) return;
   std::erase_if( *written_,
                  [ & ]( auto const & w ) { return !out().isUnread( w.second.change ); } );
   enoughWritten_ = 2 * written_->size() + 8;
}

bool Sender::isNewer( Item const & item ) const {
   if( !self_.standing().isCopy() ) return false;
   if( auto w = written_.at( item ); w && out().isUnread( w->change ) ) return true;
   if( awaits_.at( item ) ) return true;
   if( !item.key ) return due_[ item.place ];
   CollectionOut const * c = collections_.at( item.place );
   if( !c ) return false;
   if( c->transfer == CollectionOut::due || c->changes.contains( item.key ) ) return true;
   bool isToCome = c->transfer == CollectionOut::open && item.key > c->last;
   return isToCome && ( !c->isNew || members( item.place ).has( item.key ) );
}

bool Sender::hasRemoved( Item const & item ) const {
   if( !self_.standing().isCopy() ) return false;
   if( auto w = written_.at( item ); w && out().isUnread( w->removal ) ) return true;
   CollectionOut const * c = collections_.at( item.place );
   if( !c ) return false;
   auto change = c->changes.find( item.key );
   return change != c->changes.end() && change->second;
}

// --- entities that records must name

void Sender::await( Item const & item, Sender & other ) {
   stopWaiting( item );
   ( *awaits_ )[ item ] = &other;
   other.awaitedBy_->insert( { this, item } );
}

void Sender::stopWaiting( Item const & item ) {
   Sender ** other = awaits_.at( item );
   if( !other ) return;
   ( *other )->awaitedBy_->erase( { this, item } );
   awaits_->erase( item );
}

void Sender::appeared() {
   stopWaiting( { wholeEntity, {} } );
   // What the peer has announced needs no offer. If the program has mounted it, onEntity is still
   // to be called there.
   if( self_.entityId() & ofPeer && offer_ == Offer::due ) {
      offer_ = Offer::none;
      if( isMounted_ ) offer( true );
   }
   for( auto const & [ sender, item ] : std::exchange( awaitedBy_, {} ) ) {
      sender->awaits_->erase( item );
      sender->markDue( item );
      if( isInTransfer() || self_.entityId() & ofPeer ) sender->joinTransfers();
   }
}

void Sender::clear() {
   due_.reset();
   next_ = 0;
   for( auto & [ p, collection ] : collections_ ) collection = {}; // a pass may stand in one
   written_ = {};
   offer_ = Offer::none;
   isMounted_ = false;
   passesInTransfer_ = 0;
   while( !awaits_.empty() ) stopWaiting( Item( awaits_.begin()->first ) );
}

void Sender::end() {
   clear();
   for( auto const & [ sender, item ] : std::exchange( awaitedBy_, {} ) )
      sender->awaits_->erase( item );
}

void Sender::eachReference(
   std::function< void( Item const &, Entity const & ) > const & f ) const {
   for( Place p = 0; p < self_.type().logged.size(); ++p ) {
      Attribute const & a = attribute( p );
      if( a.holds == Holds::reference )
         if( Entity const * referred = a.reference( self_.entity() ) ) f( { p, {} }, *referred );
      if( a.holds != Holds::references && a.holds != Holds::keyedReferences ) continue;
      Members const & members = this->members( p );
      for( LogKey key = members.after( {} ); key; key = members.after( key ) )
         if( Entity const * referred = members.entityAt( key ) ) f( { p, key }, *referred );
   }
}

// An entity comes with its owner, if that is offered, else by itself once all offers have been
// sent: announced at once, it would not be taken for the one that an older copy of its owner has.
// What the peer is about to offer comes from there.
Sender::Sent Sender::reach( Item const & item, Entity const & entity ) {
   Adapter & target = roster().adapterOf( entity );
   if( target.entityId() ) {
      // A transfer is complete when the peer also has the state of what it refers to.
      if( isInTransfer() && target.sender().hasChanges() ) target.sender().joinTransfers();
      return Sent::written;
   }
   if( !Roster::canBeSent( entity ) ) {
      trace( 0, "send", self_.entity().fullName(), '.',
             item.place == wholeEntity ? "" : attribute( item.place ).name, ": ", entity.fullName(),
             " stays here: no module lists its type ", entity.info().name );
      return Sent::never;
   }
   bool const isFirst = !target.isOnStream() && !target.sender().isAwaited();
   await( item, target.sender() );
   if( roster().isExpected( entity ) ) {
      // It may be offered only after this transfer: until then the peer must not reset the item.
      if( item.place != wholeEntity ) writeLater( item );
      return Sent::awaits;
   }
   if( isFirst ) target.inheritFlags( self_ );
   target.sender().passesInTransfer_ = 1;
   schedule().announceLater( target );
   return Sent::awaits;
}

// False when the item has to wait for one of them.
bool Sender::reachArguments( Item const & item, Entity const & entity ) {
   for( Attribute const * a : entity.info().type()->madeFrom ) {
      // What can be set follows later: two entities might wait for each other.
      Entity const * needed = a->reference && !a->write ? a->reference( entity ) : nullptr;
      if( needed && reach( item, *needed ) == Sent::awaits ) return false;
   }
   return true;
}

// --- passes

bool Sender::pass() {
   if( !self_.entityId() ) {
      if( offer_ == Offer::none && !isAwaited() ) return true; // it has left meanwhile
      if( Sent s = announce(); s != Sent::written ) return s != Sent::noRoom;
   }
   if( self_.isMuted() ) return true; // the rest stays until output is on again
   if( offer_ == Offer::due ) {
      if( !prepare() ) return false;
      writeSyncMode( isMounted_ ? SyncMode::mounted : SyncMode::referred );
      offer_ = Offer::open;
      markState( true );
   }
   if( !sendChanges() ) return false;
   tidy();
   passesInTransfer_ = hasChanges() && passesInTransfer_ ? passesInTransfer_ - 1 : 0;
   if( offer_ == Offer::open ) schedule().endTransferLater( self_ );
   return true;
}

// Once through all that is due: what changes behind this is due again.
bool Sender::sendChanges() {
   std::size_t const end = self_.type().logged.size();
   for( Place & p = next_; p < end; ++p ) {
      if( !due_[ p ] ) continue;
      due_.reset( p );
      CollectionOut * c = collections_.at( p );
      Sent s = c ? sendCollection( p, *c ) : send( { p, {} } );
      if( s != Sent::noRoom ) continue;
      due_.set( p );
      return false;
   }
   next_ = 0;
   return true;
}

Sender::Sent Sender::sendCollection( Place p, CollectionOut & c ) {
   if( c.transfer == CollectionOut::due ) {
      if( !prepare() ) return Sent::noRoom;
      writeMarker( p, Marker::begin );
      c.transfer = CollectionOut::open;
      c.last = {};
   }
   while( LogKey key = next( p, c ) ) {
      if( sendMember( { p, key }, c ) == Sent::noRoom ) return Sent::noRoom;
      c.last = std::move( key );
   }
   c.last = {};
   if( !c.changes.empty() ) due_.set( p );
   if( c.transfer == CollectionOut::open )
      c.transfer = c.isNew ? CollectionOut::none : CollectionOut::passed;
   if( c.transfer != CollectionOut::passed ) return Sent::written;
   if( !awaits_.empty() ) schedule().endTransferLater( self_ ); // the peer would drop the rest
   else if( prepare() ) commit( p, c );
   else return Sent::noRoom;
   return Sent::written;
}

void Sender::commit( Place p, CollectionOut & c ) {
   writeMarker( p, Marker::commit );
   c.transfer = CollectionOut::none;
}

// The key that a pass through the collection comes to next.
LogKey Sender::next( Place p, CollectionOut const & c ) const {
   LogKey member;
   if( c.transfer == CollectionOut::open ) member = members( p ).after( c.last );
   auto change = c.changes.upper_bound( c.last );
   if( change == c.changes.end() ) return member;
   return member && member < change->first ? member : change->first;
}

// A member that was removed and made anew is another one.
Sender::Sent Sender::sendMember( Item const & item, CollectionOut & c ) {
   auto change = c.changes.find( item.key );
   if( change != c.changes.end() && change->second && members( item.place ).has( item.key ) ) {
      if( !prepare() ) return Sent::noRoom;
      sendRemoval( item );
      change->second = false;
   }
   Sent s = send( item );
   if( s != Sent::noRoom ) c.changes.erase( item.key );
   return s;
}

void Sender::endTransfer() {
   if( self_.isMuted() || !self_.entityId() ) return;
   prepare(); // there is room
   // The peer keeps what it has where something is still to come.
   for( auto const & [ item, other ] : awaits_ ) writeLater( item );
   for( auto & [ p, collection ] : collections_ )
      if( collection.transfer == CollectionOut::passed ) commit( p, collection );
   tidy();
   if( offer_ == Offer::open ) {
      writeSyncMode( SyncMode::complete );
      offer_ = Offer::none;
   }
}

void Sender::tidy() {
   if( collections_.empty() ) return;
   std::erase_if( *collections_, [ this ]( auto const & c ) {
      bool isDone = !c.second.transfer && c.second.changes.empty();
      if( isDone ) due_.reset( c.first );
      return isDone;
   } );
}

// --- records

Sender::Sent Sender::tooLong( AttributeId id ) const {
   trace( 0, "send", self_.entity().fullName(), '.',
          self_.entity().attributeString( std::abs( id ) ), ": too long to be sent" );
   return Sent::never;
}

// Whether there is room for a record. It is newer than those changes of the peer's that have been
// read here: the peer has to learn first which these are.
bool Sender::prepare() {
   if( !out().hasSufficientBuffer() ) return false;
   if( !self_.standing().isCopy() ) self_.demuxer().acknowledge();
   return true;
}

template< class F > Sender::Sent Sender::write( AttributeId id, F payload, U32 announcementWord ) {
   Record record( out(), id == Control::orphan ? orphanId : self_.entityId(), id, 0,
                  announcementWord );
   payload();
   return record.commit() ? Sent::written : tooLong( id );
}

Sender::Sent Sender::send( Item const & item ) {
   if( !awaits_.empty() ) stopWaiting( item );
   if( !prepare() ) return Sent::noRoom;
   Attribute const & a = attribute( item.place );
   if( a.holds == Holds::value ) return sendValue( item );
   if( a.holds == Holds::reference ) return sendReference( item, a.reference( self_.entity() ) );
   Members const & members = this->members( item.place );
   if( a.holds == Holds::values && members.has( item.key ) ) return sendValue( item );
   Entity * member = members.entityAt( item.key );
   if( !member ) return sendRemoval( item );
   return a.owns() ? sendOwned( item, *member ) : sendReference( item, member );
}

Sender::Sent Sender::sendValue( Item const & item ) {
   Attribute const & a = attribute( item.place );
   Buffer & buffer = out().buffer();
   std::optional< std::string > tooLarge;
   {
      Record record( out(), self_.entityId(), a.id, a.fixedLength );
      std::size_t payload = buffer.size();
      buffer.append( item.key.bytes );
      if( item.key ) members( item.place ).writeValue( item.key, out() );
      else a.encode( self_.entity(), out() );
      if( buffer.size() - payload < maxPayload ) record.commit();
      else tooLarge = buffer.view().substr( payload + item.key.bytes.size() );
   }
   if( tooLarge && sendInPieces( item, *tooLarge ) == Sent::never ) return Sent::never;
   wrote( item );
   return Sent::written;
}

Sender::Sent Sender::sendInPieces( Item const & item, std::string_view value ) {
   std::string const & key = item.key.bytes;
   AttributeId const id = attribute( item.place ).id;
   if( value.size() > maxValue || key.size() > maxKey ) return tooLong( id );
   std::size_t const piece = maxPayload - key.size();
   for( std::size_t at = 0; at <= value.size(); at += piece ) { // the last is not a full one
      Record record( out(), self_.entityId(), id );
      out().buffer().append( key );
      out().buffer().append( value.substr( at, piece ) );
      record.commit();
   }
   return Sent::written;
}

Sender::Sent Sender::sendReference( Item const & item, Entity const * entity ) {
   Attribute const & a = attribute( item.place );
   if( entity ) {
      Sent s = reach( item, *entity );
      if( s == Sent::awaits ) return s;
      if( s == Sent::never ) entity = nullptr;
   }
   if( !entity && item.key ) return sendRemoval( item ); // no peer takes null under a key
   Sent s = write( a.id, [ & ] {
      if( a.holds == Holds::keyedReferences ) out().buffer().append( item.key.bytes );
      writeId( out(), entity ? Adapter::find( *entity, out() )->entityId() : noId );
   } );
   if( s == Sent::written ) wrote( item );
   return s;
}

Sender::Sent Sender::sendOwned( Item const & item, Entity & member ) {
   if( !reachArguments( item, member ) ) return Sent::awaits;
   Adapter & adapter = roster().adapterOf( member );
   bool const isNew = !adapter.entityId();
   EntityId id = isNew ? roster().nextId() : adapter.entityId();
   Sent s = write(
      attribute( item.place ).id,
      [ & ] {
         roster().writeArguments( member, out() );
         writeId( out(), id );
      },
      announcement );
   if( s != Sent::written ) return s;
   wrote( item );
   if( !isNew ) return s;
   if( !adapter.sender().isMounted() ) adapter.inheritFlags( self_ );
   adapter.sender().announced( id, *this );
   return s;
}

Sender::Sent Sender::sendRemoval( Item const & item ) {
   Sent s =
      write( -attribute( item.place ).id, [ & ] { out().buffer().append( item.key.bytes ); } );
   if( s == Sent::written ) wrote( item, true );
   return s;
}

void Sender::writeMarker( Place p, Marker marker ) {
   Record record( out(), self_.entityId(), Control::marker );
   NboAttrLog::write( out(), attribute( p ).id, static_cast< U8 >( marker ) );
   record.commit();
}

void Sender::writeSyncMode( SyncMode mode ) {
   Record record( out(), self_.entityId(), Control::syncMode, sizeof( U32 ) );
   NboAttrLog::write( out(), static_cast< U32 >( mode ) );
   record.commit();
}

void Sender::writeLater( Item const & item ) {
   Record record( out(), self_.entityId(), Control::later );
   NboAttrLog::write( out(), attribute( item.place ).id );
   out().buffer().append( item.key.bytes );
   record.commit();
}

bool Sender::comesWithOwner() {
   auto const [ owner, item ] = roster().membership( self_.entity() );
   if( !owner ) return false;
   owner->sender().markDue( item );
   if( isInTransfer() ) owner->sender().joinTransfers();
   return true;
}

// Announces the entity as one without an owner, unless that is on the stream.
Sender::Sent Sender::announce() {
   if( comesWithOwner() ) return Sent::awaits;
   Entity & entity = self_.entity();
   if( !reachArguments( { wholeEntity, {} }, entity ) ) return Sent::awaits;
   if( !prepare() ) return Sent::noRoom;
   EntityId id = roster().nextId();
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
      roster().writeArguments( entity, out() );
      U32 length = networkOrder( static_cast< U32 >( buffer.size() - start - sizeof( U32 ) ) );
      std::memcpy( buffer.data() + start, &length, sizeof length );

      NboAttrLog::write( out(), U8( 4 ) );
      writeId( out(), id );
   } );
   if( s != Sent::written ) return s;
   if( offer_ == Offer::none ) offer( false );
   roster().bind( self_, id, Standing::offered );
   return s;
}

} // namespace Kiv::NboAttrLog
