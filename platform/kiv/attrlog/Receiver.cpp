#include <kiv/Builtin.h>
#include <kiv/OnExit.h>
#include <kiv/attrlog/Demuxer.h>

namespace Kiv::NboAttrLog {

Receiver::Receiver( Adapter & adapter ) : self_( adapter ) {}
Receiver::~Receiver() = default;

Attribute const & Receiver::attribute( Place p ) const { return *self_.type().logged[ p ]; }
Members & Receiver::members( Place p ) const { return self_.entity().members( attribute( p ) ); }
Roster & Receiver::roster() const { return self_.demuxer().roster(); }

namespace {

// The identifier of a removed member is that of its collection, negated.
AttributeId positive( AttributeId id ) {
   return static_cast< AttributeId >( id < 0 ? 0u - id : id );
}

// A text may also be sent as nothing at all, when it is empty.
constexpr std::string_view noText( "\0\0\0\0", 4 );

// A peer's key may have more to it than is known here.
void passKey( In & in, std::size_t behindKey ) {
   if( in.rest().size() > behindKey ) in.nextBytes( in.rest().size() - behindKey );
}

Entity & memberIn( Attribute const & attribute, Ptr< Entity > const & entity ) {
   if( !entity ) throwNullReference( attribute );
   if( !entity->info().is( *attribute.type ) )
      throw AttrLogEntityException( "Entity is the wrong type" );
   return *entity;
}

} // namespace

// --- records

void Receiver::handle( AttributeId id, In & in, bool reject ) {
   if( isActive_ ) throwInternalException( "entity reactor is already active" );
   Ptr< Adapter > self = &self_;
   Ptr< Entity > entity = self_.notifier();
   if( !entity ) return;
   isActive_ = true;
   OnExit done{ [ this ] { isActive_ = false; } };
   try {
      if( id == Control::syncMode ) return applySyncMode( in );
      if( id == Control::marker ) return applyMarker( in );
      if( id == Control::due ) return applyDue( in );
      if( id == Control::later ) return applyLater( in );
      if( id == Control::noReply ) {
         noReplyTo_ = in.nextint();
         return in.needEnd();
      }
      Arrival arrival{ in, id, in.rest().size() == maxPayload, in.rest().size() };
      handleAttribute( arrival, reject );
   } catch( AttrLogRecordException & e ) {
      Attribute const * a = entity->info().attribute( positive( id ) );
      e.add( ": " + std::string( entity->fullName() ) + ( a ? "." : "" ) +
             std::string( a ? a->name : "" ) );
      throw;
   }
}

void Receiver::handleAttribute( Arrival & arrival, bool reject ) {
   if( positive( arrival.id ) == Control::wrapped ) unwrap( arrival );
   arrival.isReplyDue = noReplyTo_ != positive( arrival.id );
   if( !arrival.isReplyDue && !arrival.isFull ) noReplyTo_ = 0; // a value may come in pieces
   Place const p = placeOf( arrival.id );
   if( p == KivType::notLogged ) return;
   Attribute const & a = attribute( p );
   bool const removed = arrival.id < 0;

   if( reject ) return self_.sender().markDue( itemIn( p, arrival.in, removed ) );
   if( a.owns() && !removed ) return applyOwnedMember( p, arrival );
   Item item{ p, {} };
   if( a.holds == Holds::references && !removed ) return applyReference( item, arrival );
   if( a.isCollection() ) {
      item.key = members( p ).readKey( arrival.in );
      passKey( arrival.in, arrival.behindKey );
   }
   if( isReadOnly( a ) ) refuse( item );
   if( removed ) {
      arrival.in.needEnd();
      applyRemoval( item, arrival );
   } else if( a.holds == Holds::value || a.holds == Holds::values ) applyValue( item, arrival );
   else applyReference( item, arrival );
}

// A wrapped record begins with the length of its prefix and the place where its key ends, both from
// its start. Then come the identifiers that it may be taken for: the first that is a
// collection of this entity's own members counts.
void Receiver::unwrap( Arrival & arrival ) const {
   In & in = arrival.in;
   std::size_t const size = in.rest().size();
   auto read = [ & ] { return size - in.rest().size(); };
   U16 prefix = in.nextU16();
   U16 keyEnd = in.nextU16();
   if( prefix > size || keyEnd > size )
      throw AttrLogRecordException( "a wrapped record's offsets" );
   if( keyEnd ) arrival.behindKey = size - keyEnd;
   while( read() + sizeof( AttributeId ) <= prefix ) {
      AttributeId candidate = in.nextint();
      Attribute const * a = self_.entity().info().attribute( positive( candidate ) );
      if( !a || !a->owns() ) continue;
      in.nextBytes( prefix - read() );
      arrival.id = candidate;
      break;
   }
   if( arrival.id > 0 ) in.nextU32();
}

// None for what a peer may send though this end does not take it: also for what a more derived type
// has. Anything else is an error.
Place Receiver::placeOf( AttributeId id ) const {
   Place const p = self_.type().place( positive( id ) );
   bool isKnown = p != KivType::notLogged && ( id > 0 || attribute( p ).isCollection() );
   bool isPassedOver =
      p == KivType::notLogged && ( isBaseOnly_ || self_.type().info.attribute( id ) );
   if( !isKnown && !isPassedOver )
      throw AttrLogRecordException( "no attribute " + std::to_string( id ) + " in " +
                                    std::string( self_.type().info.name ) );
   return p;
}

// What a record is about.
Item Receiver::itemIn( Place p, In & in, bool removed ) const {
   Attribute const & a = attribute( p );
   if( !a.isCollection() ) return { p, {} };
   if( removed || a.holds != Holds::references ) return { p, members( p ).readKey( in ) };
   return { p, members( p ).keyOf( memberIn( a, in.nextEntity() ) ) };
}

// --- what the peer must not change

bool Receiver::isReadOnly( Attribute const & a ) const {
   return self_.flags() & Adapter::readOnlyProxy && !a.isSetByReaders;
}

void Receiver::refuse( Item const & item ) {
   // A member comes back as a new one: the peer may have made another one in its place.
   if( attribute( item.place ).owns() )
      if( Entity * member = members( item.place ).entityAt( item.key ) )
         roster().leave( roster().adapterOf( *member ) );
   self_.sender().sendBack( item );
   throwReadOnly();
}

void Receiver::throwReadOnly() const {
   throwInternalException(
      "write-update from readonly proxy: " + std::string( self_.entity().fullName() ) +
      " peerName: " + std::string( self_.demuxer().peerName() ) );
}

void Receiver::needWritable() const {
   if( self_.flags() & Adapter::readOnlyProxy ) throwReadOnly();
}

// --- changes

// Runs a change that the peer has asked for, which returns whether the entity now holds what
// arrived. If not, the peer gets what it does hold; what observers change in reaction is sent by
// itself. What a setter throws is an error of this one change: the rest goes on.
template< class F >
void Receiver::applying( Item const & item, Arrival const * arrival, F change ) {
   applied_ = &item;
   echo_ = Echo::expected;
   OnExit done{ [ this ] { applied_ = nullptr; } };
   bool isHeld = false;
   try {
      isHeld = change();
   } catch( ... ) {
      if( arrival && !arrival->in.isRead() ) throw; // nothing has been changed
      self_.demuxer().noteError();
   }
   bool const isReplyDue = !arrival || arrival->isReplyDue;
   if( isHeld && echo_ == Echo::expected ) self_.confirm( item );
   if( !isHeld && isReplyDue && self_.entityId() && echo_ != Echo::changedAgain )
      self_.sender().sendBack( item );
}

bool Receiver::isEcho( Attribute const & a, LogKey const & key ) {
   if( applied_ && attribute( applied_->place ).id == a.id && applied_->key == key ) {
      if( echo_ == Echo::expected ) {
         echo_ = Echo::notified;
         return true;
      }
      echo_ = Echo::changedAgain;
   }
   return false;
}

// Whether a value that arrives is the latest.
bool Receiver::accepts( Item const & item ) {
   if( self_.sender().isNewer( item ) ) return false;
   keep( item );
   return true;
}

void Receiver::applyValue( Item const & item, Arrival & arrival ) {
   Attribute const & a = attribute( item.place );
   In & in = arrival.in;
   if( !isWhole( item, arrival ) || !accepts( item ) ) return;
   if( in.rest().empty() && *a.type == typeInfo< String8 > ) in = In( noText );
   applying( item, &arrival, [ & ] {
      return a.isCollection() ? members( item.place ).readValue( item.key, in )
                              : a.apply( self_.entity(), in );
   } );
}

// False while more is to come. Of a value that came in several records, the whole is read from then
// on.
bool Receiver::isWhole( Item const & item, Arrival & arrival ) {
   if( !arrival.isFull && !pieces_.at( item ) ) return true;
   std::string & value = ( *pieces_ )[ item ];
   value += arrival.in.rest();
   if( arrival.isFull && value.size() <= maxValue ) return false;
   arrival.whole = std::move( value );
   pieces_->erase( item );
   if( arrival.whole.size() > maxValue ) throw AttrLogRecordException( "a value that is too long" );
   arrival.in = In( arrival.whole, &self_.demuxer() );
   return true;
}

void Receiver::applyReference( Item const & where, Arrival & arrival ) {
   Attribute const & a = attribute( where.place );
   EntityId const id = readId( arrival.in );
   arrival.in.needEnd();
   Ptr< Entity > referred = roster().entity( id );
   if( id && !referred && !roster().isPassedOver( id ) ) {
      // it has ended here, but the peer still has it
      bool isKnownItem = !a.isCollection() || where.key;
      if( !isKnownItem || accepts( where ) ) ask( where );
      return;
   }
   if( a.holds == Holds::reference ) {
      if( accepts( where ) )
         applying( where, &arrival, [ & ] {
            a.referenceIs( self_.entity(), referred.get() );
            return a.reference( self_.entity() ) == referred.get();
         } );
      return;
   }
   if( id && !referred ) return; // of a type that is not known here
   if( !id && where.key ) return applyRemoval( where, arrival ); // by an older peer
   Members & all = members( where.place );
   Entity & member = memberIn( a, referred );
   Item item{ where.place, where.key ? where.key : all.keyOf( member ) };
   if( isReadOnly( a ) ) refuse( item );
   if( accepts( item ) )
      applying( item, &arrival, [ & ] {
         all.entityIs( item.key, member );
         return all.entityAt( item.key ) == &member;
      } );
}

void Receiver::applyRemoval( Item const & item, Arrival const & arrival ) {
   if( accepts( item ) ) return erase( item, arrival );
   // What stands here is not the one that has gone there.
   Entity * present = members( item.place ).entityAt( item.key );
   if( !present || !attribute( item.place ).owns() ) return;
   roster().separate( *present );
   if( !roster().adapterOf( *present ).isOnStream() ) self_.sender().markDue( item );
}

void Receiver::erase( Item const & item, Arrival const & arrival ) {
   Members & all = members( item.place );
   applying( item, &arrival, [ & ] {
      all.erase( item.key );
      return !all.has( item.key );
   } );
}

// --- members

void Receiver::applyOwnedMember( Place p, Arrival & arrival ) {
   Attribute const & a = attribute( p );
   In key = arrival.in; // the constructor arguments begin with it
   Ptr< Entity > const announced = a.type->create( arrival.in );
   Item const item{ p, announced ? members( p ).keyOf( *announced ) : members( p ).readKey( key ) };
   passKey( arrival.in, arrival.behindKey );
   EntityId const id = readId( arrival.in );
   arrival.in.needEnd();
   if( roster().isPassedOver( id ) ) return;
   if( !announced ) { // an argument has ended here: the peer sends that and the member again
      roster().refuse( id );
      keep( item );
      return ask( item );
   }
   Entity const * present = members( p ).entityAt( item.key );
   bool isLookup = present && isMadeAlike( *present, *announced );
   if( isReadOnly( a ) && !isLookup ) {
      roster().refuse( id ); // the peer may refer to it all the same
      refuse( item );
   }

   if( roster().isNew( id ) ) return insertMember( item, id, announced, arrival );
   Ptr< Entity > const known = roster().entity( id );
   bool isPossible =
      !known || ( known->info() == announced->info() && members( p ).keyOf( *known ) == item.key );
   if( !isPossible ) throw AttrLogEntityException( "Entity is the wrong type" );
   // The end that offers a member goes by its own identifier, if it has one for the same. Here that
   // was for another one, whose removal came with the whole collection.
   if( known && self_.standing().isCopy() &&
       roster().adapterOf( *known ).standing().secondId == id )
      roster().separate( *known );
   insertMember( item, id, known, arrival );
}

// Whether the member here is one with the one that the peer has just announced.
bool Receiver::isCounterpart( Ptr< Entity > const & present, Entity const & announced ) const {
   return present && isMadeAlike( *present, announced ) &&
          !roster().adapterOf( *present ).standing().isNamedByPeer();
}

// A member that both ends have made is one: each keeps its own object, and this end learns the
// identifier under which the other one has it. What differs otherwise is settled by the end that
// offers the owner: its member stays, and is announced once more.
void Receiver::insertMember( Item const & item, EntityId id, Ptr< Entity > const & known,
                             Arrival const & arrival ) {
   Sender & sender = self_.sender();
   Members & all = members( item.place );
   bool const isNew = roster().isNew( id );
   bool const isSingle = attribute( item.place ).holds == Holds::child;
   bool const isOffered = !self_.standing().isCopy();
   // It is removed at the peer, too. What refers to it there still gets it here.
   if( sender.hasRemoved( item ) ) return roster().refuse( id );
   Ptr< Entity > present = all.entityAt( item.key );
   auto isMeant = [ & ] { return isNew ? isCounterpart( present, *known ) : present == known; };

   // Observers are called for the one that goes and for the one that comes. But a single child is
   // replaced at once.
   if( present && known && !isMeant() && !isOffered && !isSingle && !sender.isNewer( item ) ) {
      erase( item, arrival );
      if( !self_.entityId() ) return roster().refuse( id );
      present = all.entityAt( item.key ); // an observer may have made it anew
   }
   Ptr< Entity > const member = isMeant() ? present : known;
   if( isNew ) {
      if( !present || member == present ) sender.markKnown( item );
      adopt( id, *member, *known );
   }
   if( member != present && sender.isNewer( item ) ) {
      // The peer will take the one here for its own, which it has announced for another reason.
      if( !isNew && member && present && isMadeAlike( *present, *member ) )
         roster().separate( *member );
      return;
   }
   keep( item );
   if( !member ) return ask( item ); // it has ended here, but the peer still has it
   if( member == present ) return;
   if( present && isOffered && !isSingle ) return sender.markDue( item );
   all.entityIs( item.key, *member );
   applying( item, &arrival, [ & ] {
      all.notifyAt( item.key );
      return true;
   } );
}

// Puts on the stream what the peer has announced, or what stands for it here.
void Receiver::adopt( EntityId id, Entity & entity, Entity const & announced ) {
   Adapter & adapter = roster().adapterOf( entity );
   Standing const before = adapter.standing();
   bool const isUnited = &entity != &announced;
   bool const isOwn = isUnited && before.state == Standing::absent &&
                      !( self_.flags() & Adapter::readOnly ); // what is set here counts
   bool const hasOldState = isUnited && !before.id && !isOwn;
   if( !before.id ) adapter.inheritFlags( self_ );
   if( isOwn ) {
      if( !self_.standing().isCopy() ) adapter.receiver().takeArguments( announced );
      adapter.sender().announced( id, self_.sender() );
   } else {
      roster().bind( adapter, id, self_.standing().state );
      if( isUnited ) adapter.receiver().takeArguments( announced );
   }
   if( Adapter * root = transferRoot(); root && !before.id )
      adapter.receiver().beginTransfer( *root, hasOldState );
   else if( hasOldState ) adapter.receiver().askForAll();
}

// --- the whole state

Receiver::Transfer & Receiver::transfer() {
   if( !transfer_ ) transfer_ = std::make_unique< Transfer >();
   return *transfer_;
}

void Receiver::beginTransfer( Adapter & root, bool hasOldState ) {
   root_ = &root;
   if( &root != &self_ ) root.receiver().transfer().below.push_back( &self_ );
   if( !hasOldState ) return;
   for( Item & item : inherited() ) transfer().unnamed.insert( std::move( item ) );
}

void Receiver::takeArguments( Entity const & announced ) {
   for( Attribute const * a : self_.type().madeFrom ) {
      if( !a->isLogged ) continue;
      Item const item{ self_.type().place( a->id ), {} };
      if( isReadOnly( *a ) ) self_.sender().markDue( item );
      else if( accepts( item ) )
         applying( item, nullptr, [ & ] { return takeOver( item, announced ); } );
   }
}

void Receiver::ask( Item const & item ) const {
   self_.demuxer().schedule().notice( self_.entityId(), Control::due, attribute( item.place ).id,
                                      item.key.bytes );
}

void Receiver::askForAll() const {
   for( Item const & item : inherited() ) ask( item );
}

std::vector< Item > Receiver::inherited() const {
   std::vector< Item > all;
   Ptr< Entity > fresh = Roster::asNew( self_.entity() );
   for( Place p = 0; p < self_.type().logged.size(); ++p )
      if( attribute( p ).isCollection() )
         std::ranges::move( inherited( p ), std::back_inserter( all ) );
      else if( Item item{ p, {} };
               !attribute( p ).same( self_.entity(), *fresh ) && !self_.sender().isNewer( item ) )
         all.push_back( item );
   return all;
}

std::vector< Item > Receiver::inherited( Place collection ) const {
   std::vector< Item > all;
   Members const & there = members( collection );
   for( LogKey key = there.after( {} ); key; key = there.after( key ) )
      if( Item item{ collection, key }; !self_.sender().isNewer( item ) ) all.push_back( item );
   return all;
}

void Receiver::clear() {
   pieces_ = {};
   noReplyTo_ = 0;
   root_ = nullptr;
   if( std::unique_ptr< Transfer > last = std::move( transfer_ ) ) sweepAll( last->below );
}

// Of what belonged to a transfer from this entity. It may outlive that on the stream.
void Receiver::sweepAll( std::vector< Ptr< Adapter > > const & all ) {
   for( Ptr< Adapter > const & adapter : all ) {
      Receiver & r = adapter->receiver();
      if( r.transferRoot() != &self_ ) continue;
      if( r.transfer_ && adapter->entityId() && self_.out()->demuxer() )
         r.sweep( 0, KivType::maxLogged );
      r.transfer_.reset();
      r.root_ = nullptr;
   }
}

// Resets what the peer has not named: of the attributes from the first to the last.
void Receiver::sweep( Place first, Place last ) {
   Ptr< Entity > const held = self_.notifier(); // whatever observers do
   Ptr< Entity > fresh;
   for( Item item{ first, {} }; transfer_; ) { // until an observer takes the entity off the stream
      auto next = transfer_->unnamed.lower_bound( item );
      if( next == transfer_->unnamed.end() || next->place > last ) return;
      item = *next;
      transfer_->unnamed.erase( next );
      if( !fresh ) fresh = Roster::asNew( self_.entity() );
      applying( item, nullptr, [ & ] { return takeOver( item, *fresh ); } );
   }
}

// Makes the item as it is in another entity; of a collection, without that member.
bool Receiver::takeOver( Item const & item, Entity const & from ) {
   Attribute const & a = attribute( item.place );
   if( a.isCollection() ) {
      members( item.place ).erase( item.key );
      return !members( item.place ).has( item.key );
   }
   if( a.same( self_.entity(), from ) ) return true; // its setter might refuse even that
   if( a.holds == Holds::reference ) {
      a.referenceIs( self_.entity(), a.reference( from ) );
   } else {
      Out value;
      a.encode( from, value );
      In in( value.buffer().view() );
      a.apply( self_.entity(), in );
   }
   return a.same( self_.entity(), from );
}

void Receiver::endTransfer() {
   bool const isMounted = transfer().isMounted;
   std::vector< Ptr< Adapter > > all = std::move( transfer().below );
   all.push_back( &self_ );
   sweepAll( all );
   if( isMounted && self_.entityId() ) report( self_.demuxer().onComplete );
}

void Receiver::applyMarker( In & in ) {
   AttributeId id = in.nextint();
   auto const marker = static_cast< Marker >( in.nextU8() );
   in.needEnd();
   Place p = self_.type().place( id );
   if( p == KivType::notLogged && isBaseOnly_ ) return;
   if( p == KivType::notLogged || marker > Marker::commit )
      throw AttrLogRecordException( "a transaction marker for no attribute" );
   needWritable();
   if( marker == Marker::abort && !pieces_.empty() )
      std::erase_if( *pieces_, [ & ]( auto const & piece ) { return piece.first.place == p; } );
   if( !attribute( p ).isCollection() ) return;
   if( marker == Marker::begin )
      for( Item & item : inherited( p ) ) transfer().unnamed.insert( std::move( item ) );
   if( marker == Marker::commit ) sweep( p, p );
}

// What the program's function throws keeps nothing else back. This calls a copy: the function may
// set another one in its place.
void Receiver::report( std::function< void( Ptr< Entity > const & ) > function ) const {
   try {
      if( function ) function( self_.notifier() );
   } catch( ... ) {
      self_.demuxer().noteError();
   }
}

void Receiver::applySyncMode( In & in ) {
   U32 mode = in.nextU32();
   in.needEnd();
   if( mode > 3 ) throwRangeException( "SyncMode" );
   needWritable();
   Demuxer & demuxer = self_.demuxer();
   bool const isUnderWay = transferRoot() == &self_;
   switch( static_cast< SyncMode >( mode ) ) {
      case SyncMode::complete: return endTransfer();
      case SyncMode::present:
         if( isUnderWay ) transfer().isMounted = true;
         report( demuxer.onEntity );
         if( !isUnderWay && self_.entityId() ) report( demuxer.onComplete );
         return;
      case SyncMode::mounted:
      case SyncMode::referred:
         // Of what has just been announced it is known already what an older copy holds.
         if( !isUnderWay ) beginTransfer( self_, true );
         transfer().isMounted = mode == static_cast< U32 >( SyncMode::mounted );
         if( transfer().isMounted ) report( demuxer.onEntity );
   }
}

// The peer has asked for an item, or for a whole collection.
void Receiver::applyDue( In & in ) {
   Place const p = placeOf( in.nextint() );
   if( p == KivType::notLogged ) return;
   bool isForAll =
      attribute( p ).isCollection() && attribute( p ).holds != Holds::child && in.rest().empty();
   if( !isForAll ) {
      Item item = itemIn( p, in, true );
      in.needEnd();
      return self_.sender().markDue( item );
   }
   // One of them, which may be back on the stream already.
   Members const & all = members( p );
   for( LogKey key = all.after( {} ); key; key = all.after( key ) )
      self_.sender().markDue( { p, key } );
}

// It sends one when this transfer has ended.
void Receiver::applyLater( In & in ) {
   Place const p = placeOf( in.nextint() );
   if( p == KivType::notLogged ) return;
   Item item = itemIn( p, in, true );
   in.needEnd();
   keep( item );
}

} // namespace Kiv::NboAttrLog
