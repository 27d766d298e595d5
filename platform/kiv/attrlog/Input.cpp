// What an adapter applies.
#include <kiv/OnExit.h>
#include <kiv/attrlog/Demuxer.h>

namespace Kiv {

using Adapter = Entity::KivNboAttrLogSa;
using namespace NboAttrLog;

namespace {

// The identifier of a removed member is that of its collection, negated.
Attribute const * attributeOf( Entity const & entity, AttributeId id ) {
   return entity.info().attribute( static_cast< AttributeId >( id < 0 ? 0u - id : id ) );
}

} // namespace

void Adapter::handleAttrDeserialization( AttributeId id, In & in, bool answer ) {
   if( receiving_ ) throwInternalException( "entity reactor is already active" );
   Ptr< Adapter > self = this;
   Ptr< Entity > entity = notifier();
   if( !entity ) return;
   receiving_ = true;
   OnExit done{ [ this ] { receiving_ = false; } };

   if( id == Control::syncMode || id == Control::marker || id == Control::lost ) {
      if( id == Control::syncMode ) applySyncMode( in );
      else if( id == Control::marker ) applyMarker( in );
      else sendLostReferences( in );
      return;
   }
   std::size_t behindKey = in.rest().size(); // how much at most follows the key of a member
   if( id == Control::wrapped || id == -Control::wrapped ) id = unwrap( id, in, behindKey );

   Attribute const * attribute = attributeOf( entity_, id );
   if( !attribute && knowsBaseOnly ) return;
   if( !attribute || ( id < 0 && !attribute->collection ) )
      throw AttrLogRecordException( "no attribute " + std::to_string( id ) + " in " +
                                    std::string( entity_.info().name ) );
   if( !attribute->isLogged ) return; // a peer may send what this end does not take
   if( !attribute->isSetByReaders ) needWritable();

   if( answer )
      sendChange( *attribute, attribute->collection ? keyIn( *attribute, in, id < 0 ) : LogKey() );
   else if( id < 0 ) applyRemoval( *attribute, in, behindKey );
   else if( !attribute->collection ) applyValue( *attribute, in );
   else if( attribute->holds == Holds::values ) applyValueMember( *attribute, in, behindKey );
   else if( attribute->owns() ) applyOwnedMember( *attribute, in, behindKey );
   else applyReferenceMember( *attribute, in, behindKey );
}

void Adapter::needWritable() const {
   if( flags_ & readOnlyProxy )
      throwInternalException(
         "write-update from readonly proxy: " + std::string( entity_.fullName() ) +
         " peerName: " + std::string( out_->demuxer()->peerName() ) );
}

// A wrapped record begins with the length of its prefix and the place where its key ends, both from
// its start. Then come the identifiers that it may be taken for: the first that is a
// collection of this entity's own members counts.
AttributeId Adapter::unwrap( AttributeId id, In & in, std::size_t & behindKey ) {
   std::size_t const size = in.rest().size();
   auto read = [ & ] { return size - in.rest().size(); };
   U16 prefix = in.nextU16();
   U16 keyEnd = in.nextU16();
   if( prefix > size || keyEnd > size )
      throw AttrLogRecordException( "a wrapped record's offsets" );
   if( keyEnd ) behindKey = size - keyEnd;
   while( read() + sizeof( AttributeId ) <= prefix ) {
      AttributeId candidate = in.nextint();
      Attribute const * a = attributeOf( entity_, candidate );
      if( !a || !a->owns() ) continue;
      in.nextBytes( prefix - read() );
      id = candidate;
      break;
   }
   if( id > 0 ) in.nextU32();
   return id;
}

namespace {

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

// The key that a record of a collection is about.
LogKey Adapter::keyIn( Attribute const & attribute, In & in, bool removed ) const {
   Members const & members = entity_.members( attribute );
   if( removed || !attribute.holdsByOwnKey() ) return members.readKey( in );
   if( attribute.owns() ) return members.keyOf( *attribute.type->create( in ) );
   return members.keyOf( memberIn( attribute, in.nextEntity() ) );
}

// Runs a change that the peer has asked for; what observers change in reaction is their own.
template< class F >
void Adapter::applying( Attribute const & attribute, LogKey const & key, F change ) {
   echo_ = { attribute.id, key };
   OnExit done{ [ this ] { echo_.attribute = 0; } };
   change();
}

void Adapter::applyValue( Attribute const & attribute, In & in ) {
   Item item( place( attribute ), LogKey() );
   std::string text;
   if( attribute.isText && !isComplete( item, in, text ) ) return;
   if( !accepts( item ) ) return;
   if( attribute.reference ) applyReference( attribute, in );
   else applying( attribute, {}, [ & ] { attribute.apply( entity_, in ); } );
}

// The entity that the record refers to. Null for none, with an identifier of 0 then, and for one
// that has ended; the peer, which still has it, is told.
Ptr< Entity > Adapter::referredIn( Attribute const & attribute, In & in, EntityId & id ) {
   id = readId( in );
   in.needEnd();
   Ptr< Entity > referred = out_->demuxer()->entity( id );
   if( id && !referred ) out_->demuxer()->tell( id_, attribute.id );
   return referred;
}

void Adapter::applyReference( Attribute const & attribute, In & in ) {
   EntityId id;
   Ptr< Entity > referred = referredIn( attribute, in, id );
   if( id && !referred ) return;
   applying( attribute, {}, [ & ] { attribute.referenceIs( entity_, referred.get() ); } );
}

void Adapter::applyRemoval( Attribute const & attribute, In & in, std::size_t behindKey ) {
   Members & members = entity_.members( attribute );
   Item item( place( attribute ), members.readKey( in ) );
   passKey( in, behindKey );
   in.needEnd();
   if( accepts( item ) )
      applying( attribute, item.second, [ & ] { members.erase( item.second ); } );
}

void Adapter::applyValueMember( Attribute const & attribute, In & in, std::size_t behindKey ) {
   Members & members = entity_.members( attribute );
   Item item( place( attribute ), members.readKey( in ) );
   passKey( in, behindKey );
   std::string text;
   if( attribute.isText && !isComplete( item, in, text ) ) return;
   if( accepts( item ) )
      applying( attribute, item.second, [ & ] { members.readValue( item.second, in ); } );
}

void Adapter::applyReferenceMember( Attribute const & attribute, In & in, std::size_t behindKey ) {
   Members & members = entity_.members( attribute );
   LogKey key;
   if( attribute.holds == Holds::keyedReferences ) { // else it is the entity's own
      key = members.readKey( in );
      passKey( in, behindKey );
   }
   EntityId id;
   Ptr< Entity > referred = referredIn( attribute, in, id );
   if( id && !referred ) return;
   Entity & member = memberIn( attribute, referred );
   if( attribute.holds != Holds::keyedReferences ) key = members.keyOf( member );
   Item item( place( attribute ), key );
   if( accepts( item ) ) applying( attribute, key, [ & ] { members.entityIs( key, member ); } );
}

void Adapter::applyOwnedMember( Attribute const & attribute, In & in, std::size_t behindKey ) {
   Demuxer & demuxer = *out_->demuxer();
   Members & members = entity_.members( attribute );
   Ptr< Entity > member = attribute.type->create( in );
   passKey( in, behindKey );
   EntityId id = readId( in );
   in.needEnd();
   Item item( place( attribute ), members.keyOf( *member ) );
   LogKey const & key = item.second;
   bool isLatest = accepts( item ); // else it has gone again, or another one is here
   Ptr< Entity > present = members.entityAt( key );
   auto isAlike = [ & ]( Entity const & other ) {
      return describeArguments( other ) == describeArguments( *member );
   };

   if( !demuxer.isNew( id ) ) {
      Ptr< Entity > known = demuxer.entity( id );
      if( !known ) return; // it has ended
      if( !isAlike( *known ) ) throw AttrLogEntityException( "Entity is the wrong type" );
      member = known;
   } else {
      // In a transfer, one that an earlier connection has left behind is taken up again.
      bool inTransfer = flowIn_ && flowIn_->transfers[ item.first ];
      bool olderCopy = isLatest && inTransfer && present && !present->kivNboAttrLogSa( out_ ) &&
                       isAlike( *present );
      if( olderCopy ) {
         argumentsAre( *present, argumentsOf( *member ) );
         member = present;
      }
      // Its own records follow, so its adapter comes before anybody hears of the member.
      Ptr adapter = demuxer.adopt( id, *member, flags_ & notificationBitMask() );
      if( inTransfer ) adapter->expectState( olderCopy );
   }
   if( !isLatest || member == present ) return;
   if( present ) applying( attribute, key, [ & ] { members.erase( key ); } );
   if( members.has( key ) ) return; // an observer was faster
   members.entityIs( key, *member );
   applying( attribute, key, [ & ] { members.announce( key ); } );
}

// --- transfers

Adapter::FlowIn & Adapter::flowIn() {
   if( !flowIn_ ) flowIn_ = std::make_unique< FlowIn >();
   return *flowIn_;
}

void Adapter::expectState( bool olderCopy ) {
   for( Place p = 0; p < logged().size(); ++p ) openTransfer( p, olderCopy );
}

void Adapter::openTransfer( Place p, bool olderCopy ) {
   FlowIn & flow = flowIn();
   if( flow.transfers[ p ] ) return;
   flow.transfers.set( p );
   Attribute const & a = *logged()[ p ];
   bool isChild = a.collection && !a.key; // the constructor may have made it
   if( !olderCopy && !isChild ) return;
   if( a.collection ) {
      Members const & members = entity_.members( a );
      for( LogKey key = members.after( {} ); key; key = members.after( key ) )
         flow.items[ { p, key } ] = FlowIn::olderCopy;
   } else if( !isInitial( p ) ) {
      flow.items[ { p, {} } ] = FlowIn::olderCopy;
   }
}

// Sets back what the peer has not named.
void Adapter::closeTransfer( Place p ) {
   if( !flowIn_ || !flowIn_->transfers[ p ] ) return;
   Attribute const & a = *logged()[ p ];
   auto at = flowIn_->items.lower_bound( { p, {} } );
   while( at != flowIn_->items.end() && at->first.first == p ) {
      Item const item = at->first;
      if( at->second == FlowIn::olderCopy ) {
         flowIn_->items.erase( at );
         applying( a, item.second, [ & ] {
            In value( a.collection ? std::string_view() : initial( p ) );
            if( a.collection ) entity_.members( a ).erase( item.second );
            else if( a.reference ) a.referenceIs( entity_, nullptr );
            else a.apply( entity_, value );
         } );
         if( !flowIn_ ) return; // an observer has taken the entity off the stream
      }
      at = flowIn_->items.upper_bound( item ); // observers may have changed others
   }
   dropTransfer( p );
}

void Adapter::dropTransfer( Place p ) {
   std::erase_if( flowIn_->items, [ & ]( auto const & item ) { return item.first.first == p; } );
   flowIn_->transfers.reset( p );
   releaseFlowIn();
}

void Adapter::releaseFlowIn() {
   if( flowIn_ && flowIn_->transfers.none() && flowIn_->texts.empty() ) flowIn_.reset();
}

// Whether a value that arrives is the latest.
bool Adapter::accepts( Item const & item ) {
   if( !flowIn_ ) return true;
   auto found = flowIn_->items.find( item );
   if( found == flowIn_->items.end() ) return true;
   if( found->second == FlowIn::changedHere ) return false;
   flowIn_->items.erase( found );
   return true;
}

void Adapter::applyMarker( In & in ) {
   Attribute const * attribute = entity_.info().attribute( in.nextint() );
   U8 marker = in.nextU8();
   in.needEnd();
   if( !attribute || !attribute->isLogged || marker > static_cast< U8 >( Marker::commit ) )
      throw AttrLogRecordException( "a transaction marker for no attribute" );
   needWritable();
   Place p = place( *attribute );
   if( marker == static_cast< U8 >( Marker::begin ) ) {
      openTransfer( p, true );
   } else if( marker == static_cast< U8 >( Marker::commit ) ) {
      closeTransfer( p );
   } else if( flowIn_ ) {
      std::erase_if( flowIn_->texts, [ & ]( auto const & text ) { return text.first.first == p; } );
      dropTransfer( p );
   }
}

void Adapter::applySyncMode( In & in ) {
   U32 mode = in.nextU32();
   in.needEnd();
   if( mode > 3 ) throwRangeException( "SyncMode" );
   needWritable();
   for( Place p = 0; p < logged().size(); ++p ) {
      if( logged()[ p ]->collection ) continue; // these have their own markers
      if( mode == 2 ) openTransfer( p, true );
      if( mode == 1 ) closeTransfer( p );
   }
}

// --- texts

// A text may come in several records: false while more is to come. Of one that did, "whole" holds
// what "in" reads from then on.
bool Adapter::isComplete( Item const & item, In & in, std::string & whole ) {
   std::string_view piece = in.nextBytes( in.rest().size() );
   auto begun = flowIn_ ? flowIn_->texts.extract( item ) : decltype( FlowIn::texts )::node_type();
   if( begun ) whole = std::move( begun.mapped() );
   if( !begun && piece.empty() ) return false;

   std::string_view text = begun ? whole += piece : piece;
   U64 length = sizeof( U32 ) + U64( In( text ).nextU32() );
   if( length > maxText ) throw AttrLogRecordException( "a text that is too long" );
   in = In( text );
   if( length <= text.size() ) {
      releaseFlowIn();
      return true;
   }
   flowIn().texts[ item ] = begun ? std::move( whole ) : std::string( piece );
   return false;
}

} // namespace Kiv
