/*
 * Keeps an entity in step with its copy at the other end of a stream. Local changes arrive in
 * changed() and are sent at once or marked in flow_, which handleAttrFlowOut() works off and can
 * resume when the buffer was full. Records from the peer enter through handleAttrDeserialization()
 * and are applied to the entity, with echo_ keeping such a change from being sent back. During a
 * full transfer flowIn_ remembers what the peer has not mentioned yet, so that leftovers can be
 * reset or erased at its end. Both directions name an attribute by its place in logged().
 */
#include <kiv/AttrLogDemuxer.h>
#include <kiv/Enumeration.h>

namespace Kiv {

using Adapter = Entity::KivNboAttrLogSa;
using namespace NboAttrLog;

namespace {

// 16777216 bytes, counting the length in front: the largest text for which assemble() goes on
// waiting.
constexpr std::size_t maxText = 1 << 24;

} // namespace

Adapter::KivNboAttrLogSa( Entity & entity, Demuxer & demuxer, U32 flags )
    : entity_( entity ), out_( demuxer.out() ), flags_( flags ) {
   // The weak mode is chosen before the adapter begins to observe the entity.
   isWeakReferenceIs( true );
   notifierIs( &entity );
}

void Adapter::notificationFlagsIs( U32 flags ) {
   // Taken before flags_ changes, because only the step from not sending to sending calls for a
   // full transfer; a repeated setting does not.
   bool before = sends();
   flags_ = flags;
   if( sends() && !before ) resync();
   // what is handed down follows
   for( Members * m = entity_.members_; m; m = m->nextOfOwner() ) {
      // Flags go down to owned members alone, and from there through the same method to theirs. Of
      // a member's flags just the notification bits are replaced; the rest stay its own.
      if( !m->owns() ) continue;
      for( LogKey key = m->after( {} ); key; key = m->after( key ) )
         if( Ptr adapter = m->entityAt( key )->kivNboAttrLogSa( out_ ) )
            adapter->notificationFlagsIs( ( adapter->flags_ & ~notificationBitMask() ) |
                                          ( flags & notificationBitMask() ) );
   }
}

void Adapter::onZeroReferences() {
   // The demuxer may already be gone while out_ still exists, hence the test.
   if( Demuxer * demuxer = out_->demuxer() ) demuxer->reactorDel( *this, true );
}

// --- what is to be sent

Adapter::Place Adapter::place( Attribute const & attribute ) const {
   // A binary search, so logged() must be sorted by id. With ids 258, 262 and 265, 262 gives place
   // 1, but so does 260: the result means something only for an attribute that is logged.
   auto const & all = logged();
   return std::ranges::lower_bound( all, attribute.id, {}, &Attribute::id ) - all.begin();
}

Adapter::FlowOut & Adapter::flow() {
   // Whoever asks for the flow is about to mark something, so it is created if need be and the
   // demuxer is asked to schedule this adapter every time.
   if( !flow_ ) flow_ = std::make_unique< FlowOut >();
   if( Demuxer * demuxer = out_->demuxer() ) demuxer->schedule( *this );
   return *flow_;
}

void Adapter::announceOrphan() {
   // Only noted here; handleAttrFlowOut() writes the announcement once there is room.
   flow().orphan = true;
}

void Adapter::resync() {
   // From now until the transfer starts, sendChange() drops single changes, since the whole state
   // will carry them.
   flow().state = FlowOut::begin;
}

void Adapter::mark( Place p, LogKey const & key, bool removed ) {
   FlowOut & flow = this->flow();
   // The removal flag is sticky. If a member is removed and then added again before sending, true
   // | false stays true, and the peer gets the removal first and the new member after it.
   if( key ) flow.collections[ p ].dirty[ key ] |= removed;
   else flow.dirty.set( p );
}

// Marks all that a new entity does not have by itself; with "whole", also that a collection is empty.
void Adapter::markState( bool whole ) {
   // A plain value is marked only if it differs from that of a new entity, as the peer either has
   // a fresh copy or resets what is not sent. An empty collection with keys is skipped unless
   // whole is set; one without a key type is transferred in both cases.
   FlowOut & flow = this->flow();
   for( Place p = 0; p < logged().size(); ++p ) {
      Attribute const & a = *logged()[ p ];
      if( !a.collection ) flow.dirty[ p ] = !isInitial( p );
      else if( whole || !a.key || entity_.members( a ).size() ) flow.collections[ p ].transfer = true;
   }
}

void Adapter::changed( Entity &, Attribute const & attribute, void const * key ) {
   if( !attribute.isLogged || flags_ & ignoring ) return;
   LogKey k = attribute.collection ? entity_.members( attribute ).logKey( key ) : LogKey();
   // This is the change that the peer asked for, so it is not sent back. The echo is used up by
   // the first match: if an observer then changes the same attribute again, that change is sent.
   if( echo_.attribute == &attribute && echo_.key == k ) {
      echo_.attribute = nullptr;
      return;
   }
   // A local change during a transfer from the peer counts as seen, or the end of the transfer
   // would undo it.
   seen( place( attribute ), k );
   sendChange( attribute, k );
}

void Adapter::sendChange( Attribute const & attribute, LogKey const & key ) {
   if( !sends() ) return;
   // Raised after the local value has changed, as this runs in reaction to the change.
   if( flags_ & readOnly && !attribute.isSetByReaders )
      throw ReadOnlyException( std::string( attribute.name ) + " is read-only on this stream" );
   // A full transfer is due and will read the value as it is then.
   if( flow_ && flow_->state == FlowOut::begin ) return; // it goes with the rest

   Place p = place( attribute );
   // If the attribute is marked already, the new change has to queue behind it to keep the order.
   // For a collection one waiting member is enough to hold back the others.
   bool waits = flow_ && ( key ? flow_->collections.contains( p ) : flow_->dirty[ p ] );
   if( waits ) { // a text that is half sent begins anew
      auto piece = flow_->pieces.find( { p, key } );
      if( piece != flow_->pieces.end() ) piece->second.aborted = true;
   }
   // Sending at once needs onDemand or an idle demuxer, nothing waiting and no queueAlways.
   // Otherwise, or if the attempt fails for lack of room or of an announced entity, the change is
   // marked; a key that is no longer a member is marked as removed.
   if( waits || flags_ & queueAlways || !( flags_ & onDemand || out_->demuxer()->idle() ) ||
       send( p, key ) != Sent::written )
      mark( p, key, key && !entity_.members( attribute ).has( key ) );
}

// Marks what referred to the lost entity, so that the reference is sent again.
void Adapter::referenceLost( Entity const & lost ) {
   for( Place p = 0; p < logged().size(); ++p ) {
      Attribute const & a = *logged()[ p ];
      if( a.reference && a.reference( entity_ ) == &lost ) mark( p, {}, false );
      if( a.collection && a.type->kind == TypeInfo::entity ) {
         Members const & members = entity_.members( a );
         auto check = [ & ]( LogKey const & key ) {
            if( key && members.entityAt( key ) == &lost ) mark( p, key, false );
         };
         // Without valueIs the key comes from the entity itself, so there is one key to look at.
         // Otherwise several keys may hold the same entity and all have to be walked.
         if( !a.valueIs ) check( members.keyOf( lost ) );
         else for( LogKey key = members.after( {} ); key; key = members.after( key ) ) check( key );
      }
   }
}

// --- sending

Adapter::Sent Adapter::handleAttrFlowOut() {
   // The stages run in a fixed order: announcement, start of sync, marked attributes by place, end
   // of sync. Each is recorded in flow_ only once it is written, so a call that ended with noRoom
   // is resumed at the same stage by the next.
   if( !flow_ ) return Sent::written;
   if( flow_->orphan ) {
      if( Sent s = sendOrphan(); s != Sent::written ) return s;
      flow_->orphan = false;
      // A newly announced entity has nothing but its constructor arguments at the peer, so its
      // state must follow.
      flow_->state = FlowOut::begin;
   }
   if( !sends() ) { // the whole state follows when it sends again
      flow_.reset();
      return Sent::written;
   }
   if( flow_->state == FlowOut::begin ) {
      // Mode 2 opens the transfer and mode 1 closes it; between them the receiver notes which
      // values were not mentioned, as applySyncMode() does here.
      if( Sent s = sendSyncMode( 2 ); s != Sent::written ) return s;
      flow_->state = FlowOut::sending;
      markState( true );
   }

   Sent result = Sent::written;
   for( Place p = 0; p < logged().size(); ++p ) {
      Sent s = Sent::written;
      auto collection = flow_->collections.find( p );
      // The mark is dropped only after the record is written; a place is either a plain attribute
      // or a collection, so one branch is enough.
      if( flow_->dirty[ p ] ) {
         s = send( p );
         if( s == Sent::written ) flow_->dirty.reset( p );
      } else if( collection != flow_->collections.end() ) {
         s = sendCollection( p, collection->second );
         if( s == Sent::written ) flow_->collections.erase( collection );
      }
      // A full buffer stops everything, while an entity that is not announced holds up just the
      // attribute that refers to it.
      if( s == Sent::noRoom ) return s;
      if( s == Sent::noEntity ) result = s; // the others go on
   }
   // The end of sync is sent even if a reference still waits for its entity. Its mark keeps flow_
   // alive, and it goes out as an ordinary change later.
   if( flow_->state == FlowOut::sending ) {
      if( Sent s = sendSyncMode( 1 ); s != Sent::written ) return s;
      flow_->state = FlowOut::none;
   }
   // With noEntity the remaining marks are still needed, so the flow is kept.
   if( result == Sent::written ) flow_.reset();
   return result;
}

Adapter::Sent Adapter::sendCollection( Place p, CollectionOut & c ) {
   Attribute const & attribute = *logged()[ p ];
   // A transfer sends begin, the members in key order, then commit. begun and last survive in
   // flow_, so after a full buffer it continues behind the last member written and does not repeat
   // begin.
   if( c.transfer ) {
      Members const & members = entity_.members( attribute );
      if( !c.begun ) {
         if( Sent s = sendMarker( attribute, Marker::begin ); s != Sent::written ) return s;
         c.begun = true;
      }
      while( LogKey key = members.after( c.last ) ) {
         if( Sent s = send( p, key, true ); s != Sent::written ) return s;
         // The member has just gone out with its current value, so an older mark for it is
         // settled.
         c.dirty.erase( key );
         c.last = std::move( key );
      }
      if( Sent s = sendMarker( attribute, Marker::commit ); s != Sent::written ) return s;
      c.transfer = false;
   }
   Sent result = Sent::written;
   for( auto at = c.dirty.begin(); at != c.dirty.end(); ) {
      auto & [ key, removedFirst ] = *at;
      Sent s = Sent::written;
      // The flag is cleared as soon as the removal is written. If the value behind it finds no
      // room, the next attempt does not remove the member again.
      if( removedFirst ) {
         s = sendRemoval( attribute, key );
         if( s == Sent::written ) removedFirst = false;
      }
      // A key that is gone by now needs no value; the removal was all there was to say.
      if( s == Sent::written && entity_.members( attribute ).has( key ) ) s = send( p, key );
      if( s == Sent::noRoom ) return s;
      // An entry that waits for an entity stays and is stepped over; otherwise erase() yields the
      // next position.
      if( s == Sent::noEntity ) result = s, ++at;
      else at = c.dirty.erase( at );
   }
   return result;
}

// The form of the record follows from the present state and not from the change that led here, so
// a mark sent late carries the latest value. For a key that has vanished meanwhile that is a
// removal.
Adapter::Sent Adapter::send( Place p, LogKey const & key, bool whole ) {
   if( !out_->hasSufficientBuffer() ) return Sent::noRoom;
   Attribute const & attribute = *logged()[ p ];
   if( attribute.reference ) return sendReference( attribute, {}, attribute.reference( entity_ ) );
   if( !key ) return sendValue( p, key );
   if( key.bytes.size() > maxPiece ) return Sent::written; // no record can carry it: dropped
   Members const & members = entity_.members( attribute );
   if( !members.has( key ) ) return sendRemoval( attribute, key );
   if( attribute.type->kind != TypeInfo::entity ) return sendValue( p, key );
   if( members.owns() ) return sendOwned( attribute, key, whole );
   return sendReference( attribute, key, members.entityAt( key ) );
}

Adapter::Sent Adapter::sendRemoval( Attribute const & attribute, LogKey const & key ) {
   if( !out_->hasSufficientBuffer() ) return Sent::noRoom;
   // What is left of a half-sent text is pointless after a removal; the receiver drops its part as
   // well.
   if( flow_ ) flow_->pieces.erase( { place( attribute ), key } );
   // The negated number means removal: attribute 264 is removed from under -264.
   Record record( *out_, id_, -attribute.id );
   out_->buffer().append( key.bytes );
   record.commit();
   return Sent::written;
}

Adapter::Sent Adapter::sendReference( Attribute const & attribute, LogKey const & key, Entity const * entity ) {
   EntityId id = noId;
   if( entity ) {
      Ptr adapter = entity->kivNboAttrLogSa( out_ );
      // The peer can resolve only an identifier that it has been told, so the reference waits
      // until the entity has one on this stream. A null reference needs no adapter and is sent as
      // noId.
      if( !adapter || !adapter->id_ ) return Sent::noEntity;
      id = adapter->id_;
   }
   Record record( *out_, id_, attribute.id );
   if( attribute.valueIs ) out_->buffer().append( key.bytes ); // not the entity's own
   writeId( *out_, id );
   record.commit();
   return Sent::written;
}

Adapter::Sent Adapter::sendValue( Place p, LogKey const & key ) {
   Attribute const & attribute = *logged()[ p ];
   Buffer & buffer = out_->buffer();
   Piece * piece = nullptr; // of a text that is half sent
   if( flow_ ) {
      auto found = flow_->pieces.find( { p, key } );
      if( found != flow_->pieces.end() ) piece = &found->second;
   }
   // The value changed after some pieces had gone out. The marker makes the receiver discard them,
   // and counting starts again at 0.
   if( piece && piece->aborted ) {
      sendMarker( attribute, Marker::abort, key );
      *piece = {};
   }
   // Each round encodes the whole value and keeps one slice. If maxPiece were 100, a text of 250
   // bytes would go as 100, 100 and 50, with sent at 100, 200 and 250.
   for( ;; ) {
      Record record( *out_, id_, attribute.id, attribute.fixedLength );
      buffer.append( key.bytes );
      std::size_t start = buffer.size();
      if( attribute.collection ) entity_.members( attribute ).writeValue( key, *out_ );
      else attribute.encode( entity_, *out_ );
      std::size_t length = buffer.size() - start;
      // A value that fits goes in one record, but not when a piece is pending: then even a short
      // remainder has to be cut from where the last slice ended.
      if( !piece && length <= maxPiece ) {
         record.commit();
         return Sent::written;
      }

      // as much as one record takes
      if( !piece ) piece = &flow().pieces[ { p, key } ];
      std::size_t n = std::min( length - piece->sent, maxPiece );
      // Moves the wanted slice to directly behind the key. The regions may overlap, so memmove is
      // needed.
      std::memmove( buffer.data() + start, buffer.data() + start + piece->sent, n );
      buffer.truncate( start + n );
      record.commit();
      piece->sent += n;
      if( piece->sent == length ) {
         flow_->pieces.erase( { p, key } );
         return Sent::written;
      }
      // sent stays in flow_, where the next attempt finds it and goes on.
      if( !out_->hasSufficientBuffer() ) return Sent::noRoom;
   }
}

Adapter::Sent Adapter::sendOwned( Attribute const & attribute, LogKey const & key, bool whole ) {
   Entity & member = *entity_.members( attribute ).entityAt( key );
   // Comes before the record is opened, since announcing an argument writes records of its own.
   if( !announceArguments( member ) ) return Sent::noRoom;
   Demuxer & demuxer = *out_->demuxer();
   Ptr adapter = member.kivNboAttrLogSa( out_ );
   // The new adapter takes over the notification bits, so a member behaves on this stream like its
   // owner.
   if( !adapter ) adapter = new Adapter( member, demuxer, flags_ & notificationBitMask() );
   bool known = adapter->id_;

   Record record( *out_, id_, attribute.id, 0, announcement );
   writeArguments( member );
   // nextId() is read here and again when the adapter is bound below; both must give the same
   // number, so nothing in between may assign one.
   writeId( *out_, known ? adapter->id_ : demuxer.nextId() );
   record.commit();
   if( !known ) demuxer.reactorIs( demuxer.nextId(), adapter );

   // What is new to the peer has its initial values there; an older copy may have any.
   if( known || whole ) adapter->resync();
   else adapter->markState( false );
   return Sent::written;
}

// The entities that a new one is made with must be on the stream before it.
bool Adapter::announceArguments( Entity const & entity ) {
   // An argument may itself need entities. Mounting it and running its flow leads through
   // sendOrphan() back to this method, so the deepest one is written first.
   for( Argument const & argument : entity.info().arguments ) {
      Attribute const & a = *entity.info().attribute( argument.name );
      Entity * needed = a.reference ? a.reference( entity ) : nullptr;
      if( !needed ) continue;
      Ptr adapter = needed->kivNboAttrLogSa( out_ );
      if( adapter && adapter->id_ ) continue;
      if( !adapter ) adapter = out_->demuxer()->mount( needed );
      // Whether the flow finished does not matter, only that the entity has its identifier. On
      // false the caller tries again later, and arguments already announced are skipped.
      if( adapter->handleAttrFlowOut(); !adapter->id_ ) return false;
   }
   return out_->hasSufficientBuffer();
}

void Adapter::writeArguments( Entity const & entity ) {
   // Relies on announceArguments() having succeeded: the adapter of a referenced entity is used
   // without a test. The order is that of the type's argument list.
   for( Argument const & argument : entity.info().arguments ) {
      Attribute const & a = *entity.info().attribute( argument.name );
      if( !a.reference ) a.encode( entity, *out_ );
      else if( Entity * e = a.reference( entity ) ) writeId( *out_, e->kivNboAttrLogSa( out_ )->id_ );
      else writeId( *out_, noId );
   }
}

Adapter::Sent Adapter::sendOrphan() {
   if( !out_->hasSufficientBuffer() || !announceArguments( entity_ ) ) return Sent::noRoom;
   Demuxer & demuxer = *out_->demuxer();
   Buffer & buffer = out_->buffer();
   Record record( *out_, orphanId, Control::orphan );

   // section 1: its types, the most derived first, for a peer that knows only a base
   write( *out_, U8( 1 ) );
   // Stops before Entity itself; the empty name written after the loop ends the list.
   for( TypeInfo const * type = &entity_.info(); type != &Entity::typeInfo; type = type->base )
      write( *out_, String8( type->name ) );
   write( *out_, String8() );

   write( *out_, U8( 3 ) ); // its constructor arguments, behind their length
   std::size_t start = buffer.size();
   // Holds the place of the length, which is known only after the arguments are written. For 10
   // bytes of arguments the buffer grows by 14, and 14 - 4 = 10 is copied back here in network
   // order.
   write( *out_, U32( 0 ) );
   writeArguments( entity_ );
   U32 length = networkOrder( static_cast< U32 >( buffer.size() - start - sizeof( U32 ) ) );
   std::memcpy( buffer.data() + start, &length, sizeof length );

   write( *out_, U8( 4 ) );
   EntityId id = demuxer.nextId();
   writeId( *out_, id );
   record.commit();
   // Bound after the commit, so the identifier counts as known only once its announcement is on
   // the stream.
   demuxer.reactorIs( id, this );
   return Sent::written;
}

Adapter::Sent Adapter::sendSyncMode( U32 mode ) {
   if( !out_->hasSufficientBuffer() ) return Sent::noRoom;
   Record record( *out_, id_, Control::syncMode, sizeof mode );
   write( *out_, mode );
   record.commit();
   return Sent::written;
}

// With an empty key the marker concerns the attribute as a whole; with a key it concerns one
// member, as when a half-sent text is aborted.
Adapter::Sent Adapter::sendMarker( Attribute const & attribute, Marker marker, LogKey const & key ) {
   if( !out_->hasSufficientBuffer() ) return Sent::noRoom;
   Record record( *out_, id_, Control::marker );
   write( *out_, attribute.id );
   write( *out_, static_cast< U8 >( marker ) );
   out_->buffer().append( key.bytes );
   record.commit();
   return Sent::written;
}

// --- initial values

// What a new entity of the type would send for the attribute; empty for no reference.
std::string const & Adapter::initial( Place p ) const {
   // Filled on the first call from a fresh prototype and then shared by the entities of the type.
   auto & all = entity_.info().type()->initialValues;
   if( all.empty() ) {
      Ptr< Entity > fresh = entity_.info().prototype();
      for( Attribute const * a : logged() ) {
         Out out;
         // A collection without encode still adds an empty text, because the position in the list
         // has to equal the place.
         if( a->encode ) a->encode( *fresh, out );
         all.emplace_back( out.buffer().view() );
      }
   }
   return all[ p ];
}

bool Adapter::isInitial( Place p ) const {
   Attribute const & a = *logged()[ p ];
   // A reference has no initial bytes to compare with; null is its initial state.
   if( a.reference ) return !a.reference( entity_ );
   Out out;
   // Compares encoded bytes, so it works for any value type without knowing it.
   a.encode( entity_, out );
   return out.buffer().view() == initial( p );
}

void Adapter::resetToInitial( Place p ) {
   Attribute const & a = *logged()[ p ];
   // Feeds the stored bytes to apply() as if the peer had sent them.
   In in( initial( p ) );
   if( a.reference ) a.referenceIs( entity_, nullptr );
   else a.apply( entity_, in );
}

// --- applying what arrives

namespace {

// Sets something back on every way out.
template< class F > struct OnExit {
   F f;
   ~OnExit() { f(); }
};
template< class F > OnExit( F ) -> OnExit< F >;

} // namespace

void Adapter::handleAttrDeserialization( AttributeId id, In & in, bool answer ) {
   // Applying a record can run observers; a second record for the same adapter must not start
   // while the first is being applied.
   if( receiving_ ) throwInternalException( "entity reactor is already active" );
   // Applying may drop the last other reference to the adapter or the entity, so both are held to
   // the end. done is declared after them and is thus destroyed first, while the adapter still
   // exists.
   Ptr< Adapter > self = this;
   Ptr< Entity > entity = &entity_;
   receiving_ = true;
   OnExit done{ [ this ] { receiving_ = false; } };

   if( id == Control::syncMode ) {
      U32 mode = in.nextU32();
      in.needEnd();
      applySyncMode( mode );
      return;
   }
   if( id == Control::marker ) {
      applyMarker( in );
      return;
   }
   if( std::abs( id ) == Control::wrapped ) id = unwrap( id, in );

   Attribute const * attribute = entity_.info().attribute( std::abs( id ) );
   // A negative number asks for a removal, which makes sense for a collection only.
   if( !attribute || ( id < 0 && !attribute->collection ) )
      throw AttrLogRecordException( "no attribute " + std::to_string( id ) + " in " +
                                    std::string( entity_.info().name ) );
   if( !attribute->isLogged ) return; // a peer may send what this end does not take
   if( flags_ & readOnlyProxy && !attribute->isSetByReaders )
      throwInternalException( "write-update from readonly proxy: " + std::string( entity_.fullName() ) +
                              " peerName: " + std::string( out_->demuxer()->peerName() ) );

   if( attribute->collection ) applyMember( *attribute, in, id < 0, answer );
   else applyValue( *attribute, in, answer );
}

// Behind the prefix of a wrapped record stands one of this entity's collections, or nothing for it.
AttributeId Adapter::unwrap( AttributeId id, In & in ) {
   // The first two bytes give the length of the prefix. With prefix 12 and ids of four bytes,
   // candidates stand at 4 and 8; the first that names a collection of this entity wins and the
   // rest of the prefix is skipped. If none does, the id is returned unchanged.
   std::size_t start = in.rest().size();
   auto read = [ & ] { return start - in.rest().size(); };
   U16 prefix = in.nextU16();
   U16 keyEnd = in.nextU16();
   if( prefix > start || keyEnd > start ) throw AttrLogRecordException( "a wrapped record's offsets" );
   while( read() + sizeof( AttributeId ) <= prefix ) {
      AttributeId candidate = in.nextint();
      Attribute const * a = entity_.info().attribute( std::abs( candidate ) );
      if( !a || !a->collection ) continue;
      in.nextBytes( prefix - read() );
      if( candidate > 0 ) in.nextU32();
      return candidate;
   }
   return id;
}

// Runs a change that the peer has asked for; what observers change in reaction is their own.
template< class F > void Adapter::applying( Attribute const & attribute, LogKey const & key, F change ) {
   // If the value was equal already, changed() may never come to use up the echo. Clearing it on
   // exit keeps it from swallowing a later local change.
   echo_ = { &attribute, key };
   OnExit done{ [ this ] { echo_.attribute = nullptr; } };
   change();
}

void Adapter::seen( Place p, LogKey const & key ) {
   // Matters only while a transfer is being received: what is seen is neither reset nor swept at
   // its end.
   if( !flowIn_ ) return;
   flowIn_->unseen.reset( p );
   auto sweep = flowIn_->sweeps.find( p );
   if( sweep != flowIn_->sweeps.end() ) sweep->second.erase( key );
}

// A text that has come in pieces, once it is whole; none while more is to come.
std::optional< std::string > Adapter::assemble( Place p, LogKey const & key, std::string_view piece ) {
   if( !flowIn_ ) flowIn_ = std::make_unique< FlowIn >();
   std::string & text = flowIn_->pieces[ { p, key } ];
   text += piece;
   // A text begins with its length in four bytes. For length 10 the whole is 14 bytes, so pieces
   // of 6 and 8 complete it; with fewer than four bytes the length itself is still awaited. If the
   // whole would exceed maxText, what has come is handed on at once.
   std::size_t whole = sizeof( U32 );
   if( text.size() >= whole ) whole += In( text ).nextU32();
   if( text.size() < whole && whole <= maxText ) return {};
   // Moved out before the entry goes, since text refers into the map.
   std::string all = std::move( text );
   flowIn_->pieces.erase( { p, key } );
   return all;
}

void Adapter::applyValue( Attribute const & attribute, In & in, bool answer ) {
   if( answer ) { // what it holds is not looked at
      // The peer asks for this end's value, so it is sent and the entity is left unchanged.
      sendChange( attribute, {} );
      return;
   }
   Place p = place( attribute );
   std::optional< std::string > text;
   if( attribute.isText ) {
      text = assemble( p, {}, in.nextBytes( in.rest().size() ) );
      if( !text ) return;
      in = In( *text );
   }
   if( attribute.reference ) {
      EntityId id = readId( in );
      in.needEnd();
      Ptr< Entity > referred = id ? out_->demuxer()->entity( id ) : nullptr;
      if( id && !referred ) return; // it has ended
      applying( attribute, {}, [ & ] { attribute.referenceIs( entity_, referred.get() ); } );
   } else {
      applying( attribute, {}, [ & ] { attribute.apply( entity_, in ); } );
   }
   seen( p, {} );
}

void Adapter::applyMember( Attribute const & attribute, In & in, bool removed, bool answer ) {
   Place p = place( attribute );
   Members & members = entity_.members( attribute );
   LogKey key;
   // Removals and plain values start with the key, whereas an entity's key may have to be found
   // from the entity itself.
   if( removed || attribute.type->kind != TypeInfo::entity ) {
      key = members.readKey( in );
      if( answer ) {
         sendChange( attribute, key );
      } else if( removed ) {
         in.needEnd();
         // Pieces of a text for this key would otherwise be joined to those of a later one.
         if( flowIn_ ) flowIn_->pieces.erase( { p, key } );
         applying( attribute, key, [ & ] { members.erase( key ); } );
      } else if( attribute.isText ) {
         auto text = assemble( p, key, in.nextBytes( in.rest().size() ) );
         if( !text ) return;
         In whole( *text );
         applying( attribute, key, [ & ] { members.readValue( key, whole ); } );
      } else {
         applying( attribute, key, [ & ] { members.readValue( key, in ); } );
      }
   } else if( members.owns() ) {
      key = applyOwned( attribute, members, in, answer );
   } else {
      if( attribute.valueIs ) key = members.readKey( in );
      EntityId id = readId( in );
      in.needEnd();
      Ptr< Entity > referred = id ? out_->demuxer()->entity( id ) : nullptr;
      if( id && !referred ) return; // it has ended
      if( !referred ) throwNullReference( attribute );
      if( !referred->info().is( *attribute.type ) )
         throw AttrLogEntityException( "Entity is the wrong type" );
      // Without valueIs no key is on the stream; sendReference() leaves it out under the same
      // condition.
      if( !attribute.valueIs ) key = members.keyOf( *referred );
      if( answer ) sendChange( attribute, key );
      else applying( attribute, key, [ & ] { members.entityIs( key, *referred ); } );
   }
   seen( p, key );
}

LogKey Adapter::applyOwned( Attribute const & attribute, Members & members, In & in, bool answer ) {
   Demuxer & demuxer = *out_->demuxer();
   // Built from the arguments in the record, first of all to learn the key. It is dropped again if
   // the member turns out to exist.
   Ptr< Entity > member = attribute.type->create( in );
   EntityId id = readId( in );
   in.needEnd();
   LogKey key = members.keyOf( *member );
   if( answer ) {
      sendChange( attribute, key );
      return key;
   }

   // It may be here already: announced before under this identifier, or left by an older connection.
   Ptr< Entity > present = members.entityAt( key );
   // An entity bound to the identifier comes first, then the present member if its arguments are
   // the same, then the new one. For an IntfStatus, whose arguments include genId, 1 against 2
   // counts as a different entity.
   if( Ptr< Entity > bound = demuxer.entityIfKnown( id ) ) member = bound;
   else if( present && describeArguments( *present ) == describeArguments( *member ) ) member = present;
   if( !member->info().is( *attribute.type ) )
      throw AttrLogEntityException( "Entity is the wrong type" );
   // Another entity under the same key is removed first, so that observers hear of its end before
   // the new one is announced.
   if( present && present != member )
      applying( attribute, key, [ & ] { members.erase( key ); } );
   if( present != member ) members.entityIs( key, *member );

   // Its own records follow, so its adapter comes before anybody hears of the member.
   Ptr adapter = member->kivNboAttrLogSa( out_ );
   if( !adapter ) adapter = new Adapter( *member, demuxer, flags_ & notificationBitMask() );
   demuxer.reactorIs( id, adapter );
   if( present != member ) applying( attribute, key, [ & ] { members.announce( key ); } );
   return key;
}

void Adapter::applyMarker( In & in ) {
   Attribute const * attribute = entity_.info().attribute( in.nextint() );
   U8 marker = in.nextU8();
   if( !attribute || !attribute->isLogged || marker > static_cast< U8 >( Marker::commit ) )
      throw AttrLogRecordException( "a transaction marker for no attribute" );
   Place p = place( *attribute );
   if( !flowIn_ ) flowIn_ = std::make_unique< FlowIn >();

   // Without a key, abort ends the sweep of a collection or drops the pieces of a plain text; with
   // one it drops the pieces for that member.
   if( marker == static_cast< U8 >( Marker::abort ) ) {
      if( in.rest().empty() && attribute->collection ) flowIn_->sweeps.erase( p );
      else if( in.rest().empty() ) flowIn_->pieces.erase( { p, LogKey() } );
      else flowIn_->pieces.erase( { p, entity_.members( *attribute ).readKey( in ) } );
      return;
   }
   in.needEnd();
   if( !attribute->collection ) throw AttrLogRecordException( "a transfer of no collection" );
   Members & members = entity_.members( *attribute );
   if( marker == static_cast< U8 >( Marker::begin ) ) {
      // Starts with the keys present now, and seen() strikes out those that the peer sends.
      // Holding a, b and c and receiving a and c leaves b, which commit erases.
      auto & sweep = flowIn_->sweeps[ p ];
      sweep.clear();
      for( LogKey key = members.after( {} ); key; key = members.after( key ) ) sweep.insert( key );
   } else if( auto sweep = flowIn_->sweeps.extract( p ) ) {
      // The set was extracted beforehand, so observers that lead to seen() cannot alter it during
      // the loop. A commit without a begin finds no set and erases nothing.
      for( LogKey const & key : sweep.mapped() )
         applying( *attribute, key, [ & ] { members.erase( key ); } );
   }
}

void Adapter::applySyncMode( U32 mode ) {
   // Modes 0 and 3 are accepted but change nothing here.
   if( mode > 3 ) throwRangeException( "SyncMode" );
   if( mode == 2 ) {
      if( !flowIn_ ) flowIn_ = std::make_unique< FlowIn >();
      flowIn_->unseen.set();
   } else if( mode == 1 && flowIn_ ) {
      // Emptied before the resets, so a mode 1 that comes without another mode 2 finds nothing to
      // reset.
      auto unseen = std::exchange( flowIn_->unseen, {} );
      for( Place p = 0; p < logged().size(); ++p ) {
         Attribute const & a = *logged()[ p ];
         // Collections are left to their own begin and commit markers; values that are initial
         // already need no change.
         if( !unseen[ p ] || a.collection || isInitial( p ) ) continue;
         applying( a, {}, [ & ] { resetToInitial( p ); } );
      }
   }
}

} // namespace Kiv
