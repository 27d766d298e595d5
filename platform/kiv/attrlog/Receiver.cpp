#include <kiv/Builtin.h>
#include <kiv/OnExit.h>
#include <kiv/attrlog/Demuxer.h>

namespace Kiv::NboAttrLog {

Receiver::Receiver( Adapter & adapter ) : self_( adapter ) {}
Receiver::~Receiver() = default;

Attribute const & Receiver::attribute( Place p ) const { return *self_.type_.logged[ p ]; }
Members & Receiver::members( Place p ) const { return self_.entity_.members( attribute( p ) ); }

namespace {

// The identifier of a removed member is that of its collection, negated.
AttributeId positive( AttributeId id ) {
   return static_cast< AttributeId >( id < 0 ? 0u - id : id );
}

// A text may also be sent as nothing at all, when it is empty.
constexpr std::string_view noText( "\0\0\0\0", 4 );

// For a change that no record holds.
In nothing() {
   In in( "" );
   in.needEnd();
   return in;
}

// A peer's key may have more to it than is known here.
void passKey( In & in, std::size_t behindKey ) {
   if( in.rest().size() > behindKey ) in.nextBytes( in.rest().size() - behindKey );
}

} // namespace

void Receiver::handle( AttributeId id, In & in, bool answer ) {
   if( active_ ) throwInternalException( "entity reactor is already active" );
   Ptr< Adapter > self = &self_;
   Ptr< Entity > entity = self_.notifier();
   if( !entity ) return;
   active_ = true;
   OnExit done{ [ this ] { active_ = isFinal_ = false; } };

   if( id == Control::syncMode ) return applySyncMode( in );
   if( id == Control::marker ) return applyMarker( in );
   if( id == Control::due || id == Control::later ) return applyDue( in, id == Control::later );
   if( id == Control::kept ) {
      kept_ = in.nextint();
      return in.needEnd();
   }
   isFull_ = in.rest().size() == maxPayload;
   std::size_t behindKey = in.rest().size(); // how much at most follows the key of a member
   if( positive( id ) == Control::wrapped ) id = unwrap( id, in, behindKey );
   isFinal_ = kept_ == positive( id );
   if( isFinal_ ) kept_ = 0;

   Place const p = self_.type_.place( positive( id ) );
   // A peer may send what this end does not take, or what a more derived type has.
   if( p == KivType::notLogged && ( self_.knowsBaseOnly_ || entity->info().attribute( id ) ) )
      return;
   if( p == KivType::notLogged || ( id < 0 && !attribute( p ).isCollection() ) )
      throw AttrLogRecordException( "no attribute " + std::to_string( id ) + " in " +
                                    std::string( entity->info().name ) );
   Attribute const & a = attribute( p );

   if( answer ) return self_.sender_.due( itemIn( p, in, id < 0 ) );
   if( id > 0 && a.owns() ) return applyOwnedMember( p, in, behindKey );
   if( self_.flags_ & Adapter::readOnlyProxy && !a.isSetByReaders ) {
      self_.sender_.restore( itemIn( p, in, id < 0 ) );
      needWritable();
   }

   Item item{ p, {} };
   if( a.holds == Holds::references && id > 0 ) return applyReference( item, in );
   if( a.isCollection() ) {
      item.key = members( p ).readKey( in );
      passKey( in, behindKey );
   }
   if( id < 0 ) applyRemoval( item, in );
   else if( a.holds == Holds::value || a.holds == Holds::values ) applyValue( item, in );
   else applyReference( item, in );
}

void Receiver::needWritable() const {
   if( self_.flags_ & Adapter::readOnlyProxy )
      throwInternalException(
         "write-update from readonly proxy: " + std::string( self_.entity_.fullName() ) +
         " peerName: " + std::string( self_.out_->demuxer()->peerName() ) );
}

// A wrapped record begins with the length of its prefix and the place where its key ends, both from
// its start. Then come the identifiers that it may be taken for: the first that is a
// collection of this entity's own members counts.
AttributeId Receiver::unwrap( AttributeId id, In & in, std::size_t & behindKey ) const {
   std::size_t const size = in.rest().size();
   auto read = [ & ] { return size - in.rest().size(); };
   U16 prefix = in.nextU16();
   U16 keyEnd = in.nextU16();
   if( prefix > size || keyEnd > size )
      throw AttrLogRecordException( "a wrapped record's offsets" );
   if( keyEnd ) behindKey = size - keyEnd;
   while( read() + sizeof( AttributeId ) <= prefix ) {
      AttributeId candidate = in.nextint();
      Attribute const * a = self_.entity_.info().attribute( positive( candidate ) );
      if( !a || !a->owns() ) continue;
      in.nextBytes( prefix - read() );
      id = candidate;
      break;
   }
   if( id > 0 ) in.nextU32();
   return id;
}

namespace {

Entity & memberIn( Attribute const & attribute, Ptr< Entity > const & entity ) {
   if( !entity ) throwNullReference( attribute );
   if( !entity->info().is( *attribute.type ) )
      throw AttrLogEntityException( "Entity is the wrong type" );
   return *entity;
}

} // namespace

// What a record is about.
Item Receiver::itemIn( Place p, In & in, bool removed ) const {
   Attribute const & a = attribute( p );
   if( !a.isCollection() ) return { p, {} };
   if( removed || !a.holdsByOwnKey() ) return { p, members( p ).readKey( in ) };
   Ptr< Entity > member = a.owns() ? a.type->create( in ) : in.nextEntity();
   return { p, members( p ).keyOf( memberIn( a, member ) ) };
}

// --- changes

// Runs a change that the peer has asked for, which says whether the entity now holds what arrived.
// If not, the peer gets what it does hold, but for a record that could not be read; what observers
// change in reaction is sent by itself.
template< class F > void Receiver::applying( Item const & item, In const & in, F change ) {
   applied_ = &item;
   echo_ = Echo::expected;
   OnExit done{ [ this ] { applied_ = nullptr; } };
   auto restore = [ & ] {
      if( in.isRead() && !isFinal_ && self_.id_ && echo_ != Echo::changedAgain )
         self_.sender_.restore( item );
   };
   try {
      if( !change() ) restore();
      else if( echo_ == Echo::expected ) self_.confirm( item );
   } catch( ... ) {
      restore();
      throw;
   }
}

bool Receiver::isEcho( Item const & item ) {
   if( applied_ && *applied_ == item ) {
      if( echo_ == Echo::expected ) {
         echo_ = Echo::heard;
         return true;
      }
      echo_ = Echo::changedAgain;
   }
   keep( item );
   return false;
}

// Whether a value that arrives is the latest.
bool Receiver::accepts( Item const & item ) {
   if( self_.sender_.isNewer( item ) ) return false;
   keep( item );
   return true;
}

void Receiver::applyValue( Item const & item, In & in ) {
   Attribute const & a = attribute( item.place );
   std::string whole;
   if( !isComplete( item, in, whole ) || !accepts( item ) ) return;
   if( in.rest().empty() && a.type == &typeInfo< String8 > ) in = In( noText );
   applying( item, in, [ & ] {
      return a.isCollection() ? members( item.place ).readValue( item.key, in )
                              : a.apply( self_.entity_, in );
   } );
}

void Receiver::applyRemoval( Item const & item, In & in ) {
   in.needEnd();
   if( !accepts( item ) ) {
      // What stands here is not the one that has gone there.
      if( Entity * present = members( item.place ).entityAt( item.key );
          present && attribute( item.place ).owns() ) {
         self_.out_->demuxer()->separate( *present );
         if( !present->kivNboAttrLogSa( self_.out_ ) ) self_.sender_.due( item );
      }
      return;
   }
   applying( item, in, [ & ] {
      members( item.place ).erase( item.key );
      return !members( item.place ).has( item.key );
   } );
}

void Receiver::applyReference( Item const & where, In & in ) {
   Attribute const & a = attribute( where.place );
   Demuxer & demuxer = *self_.out_->demuxer();
   EntityId id = readId( in );
   in.needEnd();
   Ptr< Entity > referred = demuxer.entity( id );
   if( id && !referred && !demuxer.isPassedOver( id ) ) {
      // it has ended here, but the peer still has it
      bool isKnownItem = !a.isCollection() || where.key;
      if( !isKnownItem || accepts( where ) )
         demuxer.tell( self_.id_, Control::due, a.id, where.key.bytes );
      return;
   }
   if( a.holds == Holds::reference ) {
      if( accepts( where ) )
         applying( where, in, [ & ] {
            a.referenceIs( self_.entity_, referred.get() );
            return a.reference( self_.entity_ ) == referred.get();
         } );
      return;
   }
   if( id && !referred ) return; // of a type that is not known here
   Members & all = members( where.place );
   Entity & member = memberIn( a, referred );
   Item item{ where.place, where.key ? where.key : all.keyOf( member ) };
   if( accepts( item ) )
      applying( item, in, [ & ] {
         all.entityIs( item.key, member );
         return all.entityAt( item.key ) == &member;
      } );
}

// A member that both ends have made is one: each keeps its own object, and this end learns the
// identifier under which the other one has it. What differs otherwise is settled by the end that
// offers the owner: its member stays, and is announced once more.
void Receiver::applyOwnedMember( Place p, In & in, std::size_t behindKey ) {
   Demuxer & demuxer = *self_.out_->demuxer();
   Sender & sender = self_.sender_;
   Attribute const & a = attribute( p );
   Members & all = members( p );
   Ptr< Entity > const announced = a.type->create( in );
   Ptr< Entity > member = announced;
   passKey( in, behindKey );
   EntityId id = readId( in );
   in.needEnd();
   Item const item{ p, all.keyOf( *member ) };
   Ptr< Entity > present = all.entityAt( item.key );
   bool isAlike = present && isMadeAlike( *present, *announced );
   bool hasGone = sender.hasRemoved( item ); // which the peer did not know

   if( self_.flags_ & Adapter::readOnlyProxy && !a.isSetByReaders && !isAlike ) { // no mere lookup
      sender.restore( item );
      needWritable();
   }
   if( demuxer.isNew( id ) ) {
      if( isAlike && !hasGone && !demuxer.adapterOf( *present ).isNamedByPeer() ) member = present;
      demuxer.adopt( id, *member, *announced, self_ );
      if( all.entityAt( item.key ) == member.get() )
         sender.isKnown( item ); // and not removed meanwhile
   } else {
      if( demuxer.isPassedOver( id ) ) return;
      Ptr< Entity > known = demuxer.entity( id );
      if( known && !isMadeAlike( *known, *announced ) )
         throw AttrLogEntityException( "Entity is the wrong type" );
      // The end that offers a member goes by its own identifier, if it has one for the same.
      if( known && !self_.isOffered_ && demuxer.adapterOf( *known ).otherId_ == id )
         demuxer.separate( *known );
      member = known;
   }
   if( hasGone || ( member != present && sender.isNewer( item ) ) ) return;
   keep( item );
   if( !member ) // it has ended here, but the peer still has it
      return demuxer.tell( self_.id_, Control::due, a.id, item.key.bytes );
   if( member == present ) return;
   if( present && self_.isOffered_ && a.holds != Holds::child ) return sender.due( item );
   all.entityIs( item.key, *member );
   applying( item, in, [ & ] {
      all.announce( item.key );
      return true;
   } );
}

// --- transfers

Receiver::Transfer & Receiver::transfer() {
   if( !transfer_ ) transfer_ = std::make_unique< Transfer >();
   return *transfer_;
}

void Receiver::expect( Adapter & root, bool isOlder ) {
   transfer().root = &root;
   if( &root != &self_ ) root.receiver_.transfer().below.push_back( &self_ );
   if( !isOlder ) return;
   for( Item & item : inherited() ) transfer_->items.insert( std::move( item ) );
}

void Receiver::takeArguments( Entity const & announced ) {
   for( Attribute const * a : self_.type_.madeFrom ) {
      if( !a->isLogged ) continue;
      Item const item{ self_.type_.place( a->id ), {} };
      if( accepts( item ) )
         applying( item, nothing(), [ & ] { return setBack( item, announced ); } );
   }
}

void Receiver::askForAll() const {
   for( Item const & item : inherited() )
      self_.out_->demuxer()->tell( self_.id_, Control::due, attribute( item.place ).id,
                                   item.key.bytes );
}

std::vector< Item > Receiver::inherited() const {
   std::vector< Item > all;
   Ptr< Entity > fresh = self_.out_->demuxer()->asNew( self_.entity_ );
   for( Place p = 0; p < self_.type_.logged.size(); ++p )
      if( attribute( p ).isCollection() )
         std::ranges::move( inherited( p ), std::back_inserter( all ) );
      else if( Item item{ p, {} };
               !attribute( p ).same( self_.entity_, *fresh ) && !self_.sender_.isNewer( item ) )
         all.push_back( item );
   return all;
}

std::vector< Item > Receiver::inherited( Place collection ) const {
   std::vector< Item > all;
   Members const & there = members( collection );
   for( LogKey key = there.after( {} ); key; key = there.after( key ) )
      if( Item item{ collection, key }; !self_.sender_.isNewer( item ) ) all.push_back( item );
   return all;
}

void Receiver::clear() {
   pieces_.reset();
   kept_ = 0;
   std::unique_ptr< Transfer > last = std::move( transfer_ );
   if( !last ) return;
   finish( last->below );
}

// Of what belonged to a transfer from this entity. It may outlive that on the stream.
void Receiver::finish( std::vector< Ptr< Adapter > > const & all ) {
   for( Ptr< Adapter > const & adapter : all ) {
      Receiver & r = adapter->receiver_;
      if( !r.transfer_ || r.transfer_->root != &self_ ) continue;
      OnExit done{ [ & ] { r.transfer_.reset(); } };
      if( adapter->id_ && self_.out_->demuxer() ) r.sweep( 0, KivType::maxLogged );
   }
}

// Sets back what the peer has not named: of the attributes from the first to the last.
void Receiver::sweep( Place first, Place last ) {
   Ptr< Entity > fresh;
   for( Item item{ first, {} }; transfer_; ) { // until an observer takes the entity off the stream
      auto next = transfer_->items.lower_bound( item );
      if( next == transfer_->items.end() || next->place > last ) return;
      item = *next;
      transfer_->items.erase( next );
      if( !fresh ) fresh = self_.out_->demuxer()->asNew( self_.entity_ );
      applying( item, nothing(), [ & ] { return setBack( item, *fresh ); } );
   }
}

bool Receiver::setBack( Item const & item, Entity const & fresh ) {
   Attribute const & a = attribute( item.place );
   if( a.isCollection() ) {
      members( item.place ).erase( item.key );
      return !members( item.place ).has( item.key );
   }
   if( a.holds == Holds::reference ) {
      a.referenceIs( self_.entity_, a.reference( fresh ) );
   } else {
      Out value;
      a.encode( fresh, value );
      In in( value.buffer().view() );
      a.apply( self_.entity_, in );
   }
   return a.same( self_.entity_, fresh );
}

void Receiver::settle() {
   if( !transfer_ || !transfer_->root ) return;
   bool mounted = transfer_->mounted;
   std::vector< Ptr< Adapter > > all = std::move( transfer_->below );
   all.push_back( &self_ );
   finish( all );
   Demuxer * demuxer = self_.out_->demuxer();
   if( mounted && self_.id_ && demuxer->onComplete ) demuxer->onComplete( self_.notifier() );
}

void Receiver::applyMarker( In & in ) {
   AttributeId id = in.nextint();
   U8 marker = in.nextU8();
   in.needEnd();
   Place p = self_.type_.place( id );
   if( p == KivType::notLogged && self_.knowsBaseOnly_ ) return;
   if( p == KivType::notLogged || marker > static_cast< U8 >( Marker::commit ) )
      throw AttrLogRecordException( "a transaction marker for no attribute" );
   needWritable();
   if( marker == static_cast< U8 >( Marker::abort ) && pieces_ )
      std::erase_if( *pieces_, [ & ]( auto const & piece ) { return piece.first.place == p; } );
   if( !attribute( p ).isCollection() ) return;
   if( marker == static_cast< U8 >( Marker::begin ) )
      for( Item & item : inherited( p ) ) transfer().items.insert( std::move( item ) );
   if( marker != static_cast< U8 >( Marker::commit ) ) return;
   sweep( p, p );
   if( transfer_ && !transfer_->root && transfer_->items.empty() ) transfer_.reset();
}

void Receiver::applySyncMode( In & in ) {
   U32 mode = in.nextU32();
   in.needEnd();
   if( mode > 3 ) throwRangeException( "SyncMode" );
   needWritable();
   if( mode == static_cast< U32 >( SyncMode::complete ) ) return settle();
   Demuxer & demuxer = *self_.out_->demuxer();
   if( mode == static_cast< U32 >( SyncMode::present ) ) {
      bool isComplete = !transfer_ || transfer_->root != &self_;
      if( !isComplete ) transfer_->mounted = true;
      if( demuxer.onEntity ) demuxer.onEntity( self_.notifier() );
      if( isComplete && self_.id_ && demuxer.onComplete ) demuxer.onComplete( self_.notifier() );
      return;
   }
   // Of what has just been announced it is known already what an older copy holds.
   if( !transfer_ || transfer_->root != &self_ ) expect( self_, true );
   transfer_->mounted = mode == static_cast< U32 >( SyncMode::mounted );
   if( transfer_->mounted && demuxer.onEntity ) demuxer.onEntity( self_.notifier() );
}

// The peer wants an item, or it sends one later, when this transfer has ended.
void Receiver::applyDue( In & in, bool fromPeer ) {
   AttributeId id = in.nextint();
   Place p = self_.type_.place( id );
   if( p == KivType::notLogged ) throw AttrLogRecordException( "no attribute is due" );
   bool wantsAll = attribute( p ).isCollection() && attribute( p ).holds != Holds::child &&
                   in.rest().empty() && !fromPeer;
   if( !wantsAll ) {
      Item item = itemIn( p, in, true );
      in.needEnd();
      return fromPeer ? keep( item ) : self_.sender_.due( item );
   }
   // One of them, which may be back on the stream already.
   Members const & all = members( p );
   for( LogKey key = all.after( {} ); key; key = all.after( key ) ) self_.sender_.due( { p, key } );
}

// --- values in pieces

// False while more is to come. Of a value that came in several records, "whole" holds what "in"
// reads from then on.
bool Receiver::isComplete( Item const & item, In & in, std::string & whole ) {
   if( !isFull_ && !pieces_ ) return true;
   if( !pieces_ ) pieces_ = std::make_unique< Pieces >();
   auto begun = pieces_->extract( item );
   if( !isFull_ && !begun ) return true;
   if( begun ) whole = std::move( begun.mapped() );
   whole += in.rest();
   if( whole.size() > maxValue ) throw AttrLogRecordException( "a value that is too long" );
   if( isFull_ ) ( *pieces_ )[ item ] = std::move( whole );
   else in = In( whole, self_.out_->demuxer() );
   return !isFull_;
}

} // namespace Kiv::NboAttrLog
