// The life of an adapter, and what it sends. What it applies is in Input.cpp.
#include <kiv/Trace.h>
#include <kiv/attrlog/Demuxer.h>

namespace Kiv {

using Adapter = Entity::KivNboAttrLogSa;
using namespace NboAttrLog;

namespace {

TraceHandle const & trace() {
   static TraceHandle const handle( "AttrLog" );
   return handle;
}

} // namespace

Adapter::KivNboAttrLogSa( Entity & entity, Demuxer & demuxer, U32 flags )
   : entity_( entity ), out_( demuxer.out() ), flags_( flags ) {
   isWeakReferenceIs( true );
   notifierIs( &entity );
}

template< class F > void Adapter::eachMemberAdapter( F f ) const {
   for( Members * m = entity_.members_; m; m = m->nextOfOwner() ) {
      if( !m->attribute().owns() ) continue;
      for( LogKey key = m->after( {} ); key; key = m->after( key ) )
         if( Ptr adapter = m->entityAt( key )->kivNboAttrLogSa( out_ ) ) f( *adapter );
   }
}

void Adapter::notificationFlagsIs( U32 flags ) {
   flags_ = flags;
   if( !notifier() ) return;
   if( flow_ ) flow(); // on its way, if output is on now
   eachMemberAdapter( [ & ]( Adapter & member ) {
      member.notificationFlagsIs( ( member.flags_ & ~notificationBitMask() ) |
                                  ( flags & notificationBitMask() ) );
   } );
}

void Adapter::unmount() {
   eachMemberAdapter( []( Adapter & member ) { member.unmount(); } );
   out_->demuxer()->reactorDel( *this, true );
}

void Adapter::detach() {
   flow_.reset();
   flowIn_.reset();
   notifierIs( nullptr );
}

void Adapter::onZeroReferences() { out_->demuxer()->reactorDel( *this, true ); }

// A change that cannot be sent stays here all the same.
void Adapter::onNotificationException( AttributeId id ) {
   try {
      throw;
   } catch( std::exception const & e ) {
      trace()( 0, "changed", entity_.fullName(), '.', entity_.attributeString( id ), ": ",
               e.what() );
   } catch( ... ) {
   }
}

// --- initial values

// What a new entity of the type would send for the attribute; empty for no reference.
std::string const & Adapter::initial( Place p ) const {
   auto & all = entity_.info().type()->initialValues;
   if( all.empty() ) {
      Ptr< Entity > fresh = entity_.info().prototype();
      for( Attribute const * a : logged() ) {
         Out out;
         if( a->encode ) a->encode( *fresh, out );
         all.emplace_back( out.buffer().view() );
      }
   }
   return all[ p ];
}

bool Adapter::isInitial( Place p ) const {
   Attribute const & a = *logged()[ p ];
   if( a.reference ) return !a.reference( entity_ );
   if( entity_.info().arguments.has( a.name ) ) return true; // it has come with the announcement
   Out out;
   a.encode( entity_, out );
   return out.buffer().view() == initial( p );
}

// --- what is to be sent

Adapter::Place Adapter::place( Attribute const & attribute ) const {
   auto const & all = logged();
   return std::ranges::lower_bound( all, attribute.id, {}, &Attribute::id ) - all.begin();
}

Adapter::FlowOut & Adapter::flow() {
   if( !flow_ ) flow_ = std::make_unique< FlowOut >();
   if( !muted() || !id_ ) out_->demuxer()->schedule( *this );
   return *flow_;
}

void Adapter::mount() { flow().state = FlowOut::due; }

// Marks all that a new entity does not have by itself; with "whole", every collection. A single
// child, which has no key, may be made by the constructor.
void Adapter::markState( bool whole ) {
   for( Place p = 0; p < logged().size(); ++p ) {
      Attribute const & a = *logged()[ p ];
      if( !a.collection ) {
         if( !isInitial( p ) ) flow().dirty.set( p );
      } else if( whole || !a.key || entity_.members( a ).size() ) {
         flow().collections[ p ].transfer = true;
      }
   }
}

void Adapter::changed( Entity &, Attribute const & attribute, void const * key ) {
   if( !attribute.isLogged || flags_ & ignoring ) return;
   LogKey k;
   if( attribute.collection ) {
      Members const & members = entity_.members( attribute );
      k = members.logKey( key );
      if( attribute.owns() ) out_->demuxer()->retryWaiting();
   }
   if( echo_.attribute == attribute.id && echo_.key == k ) {
      echo_.attribute = 0;
      return;
   }
   if( flowIn_ ) {
      Place p = place( attribute );
      if( flowIn_->transfers[ p ] ) flowIn_->items[ { p, k } ] = FlowIn::changedHere;
   }
   sendChange( attribute, k );
}

void Adapter::sendChange( Attribute const & attribute, LogKey const & key ) {
   if( flags_ & readOnly && !attribute.isSetByReaders )
      throw ReadOnlyException( std::string( attribute.name ) + " is read-only on this stream" );
   bool isAnnounced = id_ && entity_.info().arguments.has( attribute.name );
   if( flow_ && flow_->state == FlowOut::due && !isAnnounced ) return; // it goes with the rest

   if( isMarked( attribute, key ) || muted() || flags_ & queueAlways ||
       !( flags_ & onDemand || out_->demuxer()->idle() ) ||
       send( attribute, key, false, false ) != Sent::written )
      mark( attribute, key );
}

// Whether it must wait for what is to be sent before it.
bool Adapter::isMarked( Attribute const & attribute, LogKey const & key ) const {
   if( !flow_ ) return false;
   Place p = place( attribute );
   return key ? flow_->collections.contains( p ) : flow_->dirty[ p ];
}

void Adapter::mark( Attribute const & attribute, LogKey const & key ) {
   Place p = place( attribute );
   if( !key ) flow().dirty.set( p );
   else flow().collections[ p ].dirty[ key ] |= !entity_.members( attribute ).has( key );
}

// The peer's entity had ended when the reference arrived. The one here has left the stream with it,
// or has been announced again by itself, for want of an owner.
void Adapter::sendLostReferences( In & in ) {
   Attribute const * attribute = entity_.info().attribute( in.nextint() );
   in.needEnd();
   if( !attribute || !attribute->isLogged )
      throw AttrLogRecordException( "no reference to be lost" );
   if( !attribute->collection ) {
      mark( *attribute, {} );
      return;
   }
   Members const & members = entity_.members( *attribute );
   for( LogKey key = members.after( {} ); key; key = members.after( key ) )
      if( Entity * e = members.entityAt( key );
          e && !( e->parent() && e->kivNboAttrLogSa( out_ ) ) )
         mark( *attribute, key );
}

// --- passes

Adapter::Sent Adapter::handleAttrFlowOut( bool last ) {
   if( !flow_ ) return Sent::written;
   if( !id_ )
      if( Sent s = sendOrphan( last ); s != Sent::written ) return s;
   if( muted() ) return Sent::written; // the rest stays until output is on again
   if( flow_->state == FlowOut::due ) {
      if( Sent s = sendSyncMode( 2 ); s != Sent::written ) return s;
      flow_->state = FlowOut::open;
      markState( true );
   }

   Sent result = Sent::written;
   for( Place p = 0; p < logged().size(); ++p ) {
      Sent s = Sent::written;
      if( flow_->dirty[ p ] ) {
         s = send( *logged()[ p ], {}, false, last );
         if( s == Sent::written ) flow_->dirty.reset( p );
      } else if( auto c = flow_->collections.find( p ); c != flow_->collections.end() ) {
         s = sendCollection( *logged()[ p ], c->second, last );
         if( s == Sent::written ) flow_->collections.erase( c );
      }
      if( s == Sent::noRoom ) return s;
      if( s == Sent::noEntity ) result = s; // the others go on
   }
   // What goes on waiting does not keep the transfer open.
   if( flow_->state == FlowOut::open && ( result == Sent::written || last ) ) {
      if( Sent s = sendSyncMode( 1 ); s != Sent::written ) return s;
      flow_->state = FlowOut::none;
   }
   if( result == Sent::written ) flow_.reset();
   return result;
}

Adapter::Sent Adapter::sendCollection( Attribute const & attribute, CollectionOut & c, bool last ) {
   Members const & members = entity_.members( attribute );
   if( c.transfer ) {
      if( !c.begun ) {
         if( Sent s = sendMarker( attribute, Marker::begin ); s != Sent::written ) return s;
         c.begun = true;
      }
      while( LogKey key = members.after( c.last ) ) {
         Sent s = send( attribute, key, true, last );
         if( s == Sent::noRoom ) return s;
         if( s == Sent::noEntity ) c.dirty.try_emplace( key );
         else c.dirty.erase( key );
         c.last = std::move( key );
      }
   }
   for( auto at = c.dirty.begin(); at != c.dirty.end(); ) {
      auto & [ key, removedFirst ] = *at;
      Sent s = removedFirst ? sendRemoval( attribute, key ) : Sent::written;
      if( s == Sent::written ) {
         removedFirst = false;
         if( members.has( key ) ) s = send( attribute, key, c.transfer, last );
      }
      if( s == Sent::noRoom ) return s;
      if( s == Sent::written ) at = c.dirty.erase( at );
      else ++at;
   }
   if( c.transfer && ( c.dirty.empty() || last ) ) {
      if( Sent s = sendMarker( attribute, Marker::commit ); s != Sent::written ) return s;
      c.transfer = false;
   }
   return c.dirty.empty() ? Sent::written : Sent::noEntity;
}

// --- records

template< class F >
Adapter::Sent Adapter::write( AttributeId attribute, F payload, U8 fixedLength,
                              U32 announcementWord ) {
   if( !out_->hasSufficientBuffer() ) return Sent::noRoom;
   Record record( *out_, id_, attribute, fixedLength, announcementWord );
   payload();
   record.commit();
   return Sent::written;
}

// No key stands for a single attribute. Of a "whole" member the peer may have an older copy.
Adapter::Sent Adapter::send( Attribute const & attribute, LogKey const & key, bool whole,
                             bool last ) {
   if( attribute.reference )
      return sendReference( attribute, key, attribute.reference( entity_ ), last );
   if( !key ) return sendValue( attribute, key );
   if( key.bytes.size() > maxPiece ) { // no record can carry it
      trace()( 0, "send", entity_.fullName(), '.', attribute.name, ": a key is too long" );
      return Sent::written;
   }
   Members const & members = entity_.members( attribute );
   if( !members.has( key ) ) return sendRemoval( attribute, key );
   if( attribute.holds == Holds::values ) return sendValue( attribute, key );
   Entity & member = *members.entityAt( key );
   return attribute.owns() ? sendOwned( attribute, member, whole, last )
                           : sendReference( attribute, key, &member, last );
}

Adapter::Sent Adapter::sendValue( Attribute const & attribute, LogKey const & key ) {
   if( !out_->hasSufficientBuffer() ) return Sent::noRoom;
   Buffer & buffer = out_->buffer();
   std::string rest; // of a long text: it travels in several records
   {
      Record record( *out_, id_, attribute.id, attribute.fixedLength );
      buffer.append( key.bytes );
      std::size_t start = buffer.size();
      if( attribute.collection ) entity_.members( attribute ).writeValue( key, *out_ );
      else attribute.encode( entity_, *out_ );
      std::size_t length = buffer.size() - start;
      if( length > maxText ) { // the peer would refuse it
         trace()( 0, "send", entity_.fullName(), '.', attribute.name, ": the text is too long" );
         return Sent::written;
      }
      if( length > maxPiece ) {
         rest = buffer.view().substr( start + maxPiece );
         buffer.truncate( start + maxPiece );
      }
      record.commit();
   }
   for( std::size_t at = 0; at < rest.size(); at += maxPiece ) {
      Record record( *out_, id_, attribute.id );
      buffer.append( key.bytes );
      buffer.append( std::string_view( rest ).substr( at, maxPiece ) );
      record.commit();
   }
   return Sent::written;
}

Adapter::Sent Adapter::sendReference( Attribute const & attribute, LogKey const & key,
                                      Entity const * entity, bool last ) {
   if( entity )
      if( Sent s = reach( *entity, last ); s != Sent::written ) return s;
   return write( attribute.id, [ & ] {
      if( attribute.holds == Holds::keyedReferences )
         out_->buffer().append( key.bytes ); // not the entity's own
      writeId( *out_, entity ? entity->kivNboAttrLogSa( out_ )->id_ : noId );
   } );
}

Adapter::Sent Adapter::sendOwned( Attribute const & attribute, Entity & member, bool whole,
                                  bool last ) {
   if( Sent s = reachArguments( member, last ); s != Sent::written ) return s;
   Demuxer & demuxer = *out_->demuxer();
   Ptr adapter = member.kivNboAttrLogSa( out_ );
   bool isNew = !adapter || !adapter->id_;
   EntityId id = isNew ? demuxer.nextId() : adapter->id_;
   Sent s = write(
      attribute.id,
      [ & ] {
         writeArguments( member );
         writeId( *out_, id );
      },
      0, announcement );
   if( s != Sent::written || !isNew ) return s;

   if( !adapter ) adapter = new Adapter( member, demuxer, flags_ & notificationBitMask() );
   demuxer.reactorIs( id, *adapter );
   // What is new to the peer has its initial values there.
   if( whole ) adapter->mount();
   else adapter->markState( false );
   return s;
}

Adapter::Sent Adapter::sendRemoval( Attribute const & attribute, LogKey const & key ) {
   return write( -attribute.id, [ & ] { out_->buffer().append( key.bytes ); } );
}

Adapter::Sent Adapter::sendMarker( Attribute const & attribute, Marker marker ) {
   return write( Control::marker, [ & ] {
      NboAttrLog::write( *out_, attribute.id );
      NboAttrLog::write( *out_, static_cast< U8 >( marker ) );
   } );
}

Adapter::Sent Adapter::sendSyncMode( U32 mode ) {
   return write(
      Control::syncMode, [ & ] { NboAttrLog::write( *out_, mode ); }, sizeof mode );
}

// An entity with an owner comes with it, when that is offered. One that a new entity is made from
// cannot wait for that, unless the peer is about to offer it.
Adapter::Sent Adapter::reach( Entity const & entity, bool last, bool isArgument ) {
   Ptr adapter = entity.kivNboAttrLogSa( out_ );
   if( adapter && adapter->id_ ) return Sent::written;
   if( !last ) return Sent::noEntity;
   if( entity.parent() && ( !isArgument || out_->demuxer()->isLeftBehind( entity ) ) )
      return Sent::noEntity;
   return out_->demuxer()->mount( const_cast< Entity * >( &entity ) )->sendOrphan( last );
}

Adapter::Sent Adapter::reachArguments( Entity const & entity, bool last ) {
   for( Argument const & argument : entity.info().arguments ) {
      Attribute const & a = *entity.info().attribute( argument.name );
      Entity const * needed = a.reference ? a.reference( entity ) : nullptr;
      if( !needed ) continue;
      if( Sent s = reach( *needed, last, true ); s != Sent::written ) return s;
   }
   return Sent::written;
}

void Adapter::writeArguments( Entity const & entity ) {
   for( Argument const & argument : entity.info().arguments ) {
      Attribute const & a = *entity.info().attribute( argument.name );
      if( !a.reference ) a.encode( entity, *out_ );
      else if( Entity * e = a.reference( entity ) )
         writeId( *out_, e->kivNboAttrLogSa( out_ )->id_ );
      else writeId( *out_, noId );
   }
}

// Announces the entity as one without an owner on the stream.
Adapter::Sent Adapter::sendOrphan( bool last ) {
   if( Sent s = reachArguments( entity_, last ); s != Sent::written ) return s;
   if( !out_->hasSufficientBuffer() ) return Sent::noRoom;
   Demuxer & demuxer = *out_->demuxer();
   Buffer & buffer = out_->buffer();
   EntityId id = demuxer.nextId();
   Record record( *out_, orphanId, Control::orphan );

   // section 1: its types, the most derived first, for a peer that knows only a base
   NboAttrLog::write( *out_, U8( 1 ) );
   for( TypeInfo const * type = &entity_.info(); type != &Entity::typeInfo; type = type->base )
      NboAttrLog::write( *out_, String8( type->name ) );
   NboAttrLog::write( *out_, String8() );

   NboAttrLog::write( *out_, U8( 3 ) ); // its constructor arguments, behind their length
   std::size_t start = buffer.size();
   NboAttrLog::write( *out_, U32( 0 ) );
   writeArguments( entity_ );
   U32 length = networkOrder( static_cast< U32 >( buffer.size() - start - sizeof( U32 ) ) );
   std::memcpy( buffer.data() + start, &length, sizeof length );

   NboAttrLog::write( *out_, U8( 4 ) );
   writeId( *out_, id );
   record.commit();
   demuxer.reactorIs( id, *this );
   return Sent::written;
}

} // namespace Kiv
