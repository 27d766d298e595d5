/*
 * Runs one end of an attribute-log connection over a non-blocking socket. Received bytes are cut
 * into length-prefixed frames, and each frame goes by its entity identifier to the adapter that
 * applies it; an orphan record instead creates or finds an entity and binds a new adapter to it.
 * In the other direction, adapters with something to send wait in a queue, write into one shared
 * output buffer in turn, and the buffer is sent as the socket takes it. Closing detaches the
 * adapters but leaves the entities to their other owners.
 */
#include <kiv/AttrLogDemuxer.h>

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace Kiv::NboAttrLog {

namespace {

[[noreturn]] void throwSystemError( char const * what ) {
   throw Exception( std::string( what ) + ": " + std::strerror( errno ) );
}

// The entities that peers have offered, weakly, by their types and constructor arguments: a peer that
// comes back finds its own again.
struct Replica : PtrInterface::NotifieeConst {
   Replica( Ptr< Entity > const & entity, Ptr< Out > const & from ) : from( from ) {
      // Both settings come before the entity is set, so that it is never held strongly, not even
      // briefly.
      isRegisteredNotifieeIs( false );
      isWeakReferenceIs( true );
      notifierIs( entity );
   }
   Ptr< Out > const from; // without a demultiplexer when that connection has gone
};
using Replicas = std::map< std::string, Ptr< Replica > >;

Replicas & replicas() {
   // Never destroyed, so it stays usable while other static objects are torn down at exit.
   static Replicas & all = *new Replicas;
   return all;
}

} // namespace

Demuxer::Demuxer( int socket, String8 peerName )
    : socket_( socket ), peerName_( peerName ), out_( new Out( this ) ) {
   int flags = ::fcntl( socket, F_GETFL );
   // If this throws, the destructor does not run and the socket remains the caller's to close.
   if( flags < 0 || ::fcntl( socket, F_SETFL, flags | O_NONBLOCK ) < 0 )
      throwSystemError( "attribute-log socket" );
}

Demuxer::~Demuxer() {
   close();
}

void Demuxer::close() {
   out_->demuxerDel();
   queue_.clear();
   waiting_.clear();
   // The map is emptied first, so whatever detaching an adapter sets off cannot disturb this loop.
   // A second call, as from the destructor, finds no adapters and a socket of -1.
   for( auto const & [ id, adapter ] : std::exchange( adapters_, {} ) ) adapter->notifierIs( nullptr );
   if( socket_ >= 0 ) ::close( std::exchange( socket_, -1 ) );
}

Ptr< Entity::KivNboAttrLogSa > Demuxer::mount( Ptr< Entity > const & entity ) {
   Ptr adapter = entity->kivNboAttrLogSa( out_ );
   if( !adapter ) {
      adapter = new Adapter( *entity, *this, Adapter::defaultFlags );
      adapter->announceOrphan();
   }
   return adapter;
}

Ptr< Entity > Demuxer::entityIfKnown( EntityId id ) const {
   auto found = adapters_.find( id );
   return found == adapters_.end() ? nullptr : found->second->notifier();
}

Ptr< Entity > Demuxer::entity( EntityId id ) const {
   if( Ptr< Entity > known = entityIfKnown( id ) ) return known;
   // An identifier no higher than the newest of its side was once in use, so its entity has ended
   // and the result is null; a higher one was never given out.
   if( id > ( id & ofPeer ? newestOfPeer_ : nextId_ - idStep ) )
      throw AttrLogRecordException( "unknown entity identifier " + std::to_string( id ) );
   return {};
}

void Demuxer::reactorIs( EntityId id, Ptr< Adapter > const & adapter ) {
   // Must precede bind(), which overwrites the old identifier that this entry is filed under.
   if( adapter->entityId() != id ) adapters_.erase( adapter->entityId() );
   if( id == nextId_ ) nextId_ += idStep;
   if( id & ofPeer ) newestOfPeer_ = std::max( newestOfPeer_, id );
   adapter->bind( id );
   adapters_[ id ] = adapter;
   // what has waited for an entity looks again
   for( auto const & waiting : std::exchange( waiting_, {} ) ) schedule( *waiting );
}

void Demuxer::reactorDel( Adapter & adapter, bool tellPeer ) {
   // Keeps the adapter alive when the map held the last reference to it.
   Ptr< Adapter > self = &adapter;
   if( tellPeer && adapter.entityId() ) ended_.push_back( adapter.entityId() );
   adapters_.erase( adapter.entityId() );
   std::erase( queue_, self );
   std::erase( waiting_, self );
   adapter.notifierIs( nullptr );
}

void Demuxer::schedule( Adapter & adapter ) {
   // The flag keeps an adapter in the queue at most once. It is cleared when its pass is over,
   // also for one that moves to waiting_, so a later change can queue that one again.
   if( std::exchange( adapter.queued, true ) ) return;
   queue_.push_back( &adapter );
}

bool Demuxer::outputPending() const {
   // Adapters in waiting_ do not count: they can send nothing until reactorIs() queues them again.
   return socket_ >= 0 && ( out_->buffer().size() || !queue_.empty() || !ended_.empty() );
}

void Demuxer::runPasses() {
   while( !ended_.empty() && out_->hasSufficientBuffer() ) {
      Record record( *out_, ended_.back(), Control::ended );
      record.commit();
      ended_.pop_back();
   }
   while( !queue_.empty() && out_->hasSufficientBuffer() ) {
      Ptr< Adapter > adapter = queue_.front();
      Adapter::Sent sent = adapter->handleAttrFlowOut();
      // The adapter stays at the front with its flag set, and goes on from there once the buffer
      // has drained.
      if( sent == Adapter::Sent::noRoom ) break;
      queue_.pop_front();
      adapter->queued = false;
      if( sent == Adapter::Sent::noEntity ) waiting_.push_back( adapter );
   }
}

void Demuxer::handleWritable() {
   Ptr< Demuxer > self = this;
   Buffer & buffer = out_->buffer();
   while( socket_ >= 0 ) {
      // Refills after every send, since a pass stops when the buffer is full; an empty buffer
      // after it means that nothing more can go now.
      runPasses();
      if( !buffer.size() ) return;
      ssize_t n = ::send( socket_, buffer.data(), buffer.size(), MSG_NOSIGNAL );
      if( n < 0 ) {
         if( errno == EINTR ) continue;
         if( errno == EAGAIN || errno == EWOULDBLOCK ) return;
         close(); // the peer has gone; reading says so too
         return;
      }
      buffer.dropFront( n );
   }
}

bool Demuxer::handleReadable() {
   Ptr< Demuxer > self = this;
   std::exception_ptr firstError;
   // One bad frame does not stop those behind it: the first exception is kept and thrown again
   // only when the socket has been read dry or closed.
   auto guarded = [ & ]( auto handle ) {
      try {
         handle();
      } catch( ... ) {
         if( !firstError ) firstError = std::current_exception();
      }
   };
   while( socket_ >= 0 ) {
      constexpr std::size_t chunk = 1 << 16;
      std::size_t before = in_.size();
      ssize_t n = ::recv( socket_, in_.claim( chunk ), chunk, 0 );
      // Gives back the unused part of the claimed chunk; a failed read counts as 0 bytes, so an
      // unfinished frame from before survives.
      in_.truncate( before + std::max< ssize_t >( n, 0 ) );
      if( n < 0 && errno == EINTR ) continue;
      if( n < 0 && ( errno == EAGAIN || errno == EWOULDBLOCK ) ) break;
      if( n <= 0 ) {
         close();
         break;
      }
      // An oversized frame is passed over as it arrives.
      for( ;; ) {
         std::size_t skipped = std::min( skip_, in_.size() );
         in_.dropFront( skipped );
         skip_ -= skipped;
         if( in_.size() < sizeof( U32 ) ) break;
         std::size_t length = In( in_.view() ).nextU32();
         if( length > maxFrame ) {
            // The prefix is still in the buffer and is skipped too. With 100 bytes buffered, the
            // next round drops those 100 and leaves the rest of skip_ for later reads.
            skip_ = sizeof( U32 ) + length;
            guarded( [] { throw AttrLogRecordException( "oversized attribute-log frame" ); } );
            continue;
         }
         // The length does not count its own prefix: a frame of length 10 waits until 14 bytes are
         // there.
         if( in_.size() < sizeof( U32 ) + length ) break;
         guarded( [ & ] { handleFrame( in_.view().substr( sizeof( U32 ), length ) ); } );
         in_.dropFront( sizeof( U32 ) + length );
      }
   }
   if( firstError ) std::rethrow_exception( firstError );
   return socket_ >= 0;
}

void Demuxer::handleFrame( std::string_view frame ) {
   In in( frame, this );
   EntityId id = readId( in );
   AttributeId attribute = in.nextint();
   bool varies = in.nextU8();
   U32 fixedLength = in.nextU32();
   in.nextU32(); // the announcement word
   in.nextU8();
   if( in.nextU8() != 1 ) throw AttrLogRecordException( "an attribute-log record without its token" );
   if( in.rest().empty() || in.rest().back() != 3 )
      throw AttrLogRecordException( "an attribute-log record without its end" );
   // The payload lies between the token and the end byte, neither of which the fixed length
   // counts.
   In payload( in.nextBytes( in.rest().size() - 1 ), this );
   if( !varies && payload.rest().size() != fixedLength )
      throw AttrLogRecordException( "an attribute-log record of another length than it says" );

   // Comes before the lookup because the new entity's identifier is inside the payload.
   if( id == orphanId && attribute == Control::orphan ) {
      handleOrphan( payload );
      return;
   }
   Ptr< Entity > entity = this->entity( id );
   if( !entity ) return; // it has ended
   Ptr< Adapter > adapter = adapters_.at( id );
   if( attribute == Control::ended ) {
      reactorDel( *adapter, false );
      // The local entity lives on through the pointer above, so the other adapters can still be
      // told which one was lost.
      for( auto const & [ otherId, other ] : adapters_ ) other->referenceLost( *entity );
   } else {
      adapter->handleAttrDeserialization( attribute, payload );
   }
}

void Demuxer::handleOrphan( In & in ) {
   auto section = [ & ]( U8 number ) {
      if( in.nextU8() != number ) throw AttrLogRecordException( "an orphan record's sections" );
   };
   section( 1 );
   KivType const * type = nullptr; // the most derived one known here
   // Names are read up to an empty one even after a match, to reach the next section. If the peer
   // sends C, B, A and only B and A are known here, B is taken.
   for( Name name = in.nextString(); !name.empty(); name = in.nextString() )
      if( !type ) type = KivType::typeNode( name );
   section( 3 );
   In arguments( in.nextBytes( in.nextU32() ), this );
   section( 4 );
   EntityId id = readId( in );
   in.needEnd();
   if( !type || !type->info.create ) throw AttrLogRecordException( "an entity of an unknown type" );
   // Identifiers of the peer must rise, which is what lets entity() tell an ended one from an
   // unknown one. All checks come before anything is created.
   if( !( id & 1 ) || !( id & ofPeer ) || id <= newestOfPeer_ )
      throw AttrLogRecordException( "an entity identifier that cannot be new" );

   // Created even if an earlier replica exists, because the key is made from the entity itself.
   // The new one is then dropped in favour of the earlier one, but only if the connection that
   // brought that one has closed; otherwise the new one takes over the entry.
   Ptr< Entity > entity = type->info.create( arguments );
   std::erase_if( replicas(), []( auto const & r ) { return !r.second->notifier(); } );
   Ptr< Replica > & replica = replicas()[ describeArguments( *entity ) ];
   if( replica && !replica->from->demuxer() ) entity = replica->notifier();
   replica = new Replica( entity, out_ );

   Ptr adapter = new Adapter( *entity, *this, Adapter::defaultFlags );
   // Bound before the callback, so that onEntity finds the entity already known under its
   // identifier.
   reactorIs( id, adapter );
   if( onEntity ) onEntity( entity );
}

} // namespace Kiv::NboAttrLog
