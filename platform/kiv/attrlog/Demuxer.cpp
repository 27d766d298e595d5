#include <kiv/OnExit.h>
#include <kiv/attrlog/Demuxer.h>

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

// An entity that a peer has offered. It can be taken up again when that connection has gone.
struct Offered : PtrInterface::NotifieeConst {
   Offered( Ptr< Entity > const & entity, Ptr< Out > const & from ) : from( from ) {
      isRegisteredNotifieeIs( false );
      isWeakReferenceIs( true );
      notifierIs( entity );
   }
   Ptr< Out > const from;
};

// By peer, type and constructor arguments.
std::map< std::string, Ptr< Offered > > & offered() {
   static auto & all = *new std::map< std::string, Ptr< Offered > >;
   return all;
}

bool isFree( Offered const & earlier ) { return earlier.notifier() && !earlier.from->demuxer(); }

void purgeOffered() {
   static std::size_t due = 64; // not every time: peers may offer very many
   if( offered().size() < due ) return;
   std::erase_if( offered(), []( auto const & o ) { return !o.second->notifier(); } );
   due = std::max< std::size_t >( 64, 2 * offered().size() );
}

} // namespace

Demuxer::Demuxer( int socket, String8 peerName )
   : socket_( socket ), peerName_( peerName ), out_( new Out( this ) ) {
   int flags = ::fcntl( socket, F_GETFL );
   if( flags < 0 || ::fcntl( socket, F_SETFL, flags | O_NONBLOCK ) < 0 )
      throwSystemError( "attribute-log socket" );
}

Demuxer::~Demuxer() { close(); }

void Demuxer::close() {
   if( socket_ < 0 ) return;
   ::close( std::exchange( socket_, -1 ) );
   out_->demuxerDel();
   // Entities may end with their adapters; none of the others is to hear of that.
   std::vector< Ptr< Entity > > entities;
   auto leave = [ & ]( Ptr< Adapter > const & adapter ) {
      entities.push_back( adapter->notifier() );
      adapter->detach();
   };
   for( auto const & [ id, adapter ] : std::exchange( adapters_, {} ) ) leave( adapter );
   for( auto const & adapter : std::exchange( queue_, {} ) ) leave( adapter );
   for( auto const & adapter : std::exchange( waiting_, {} ) ) leave( adapter );
}

// --- the entities on the stream

Ptr< Demuxer::Adapter > Demuxer::mount( Ptr< Entity > const & entity ) {
   if( !entity ) throwNullValidPtr();
   if( socket_ < 0 ) return {};
   Ptr adapter = entity->kivNboAttrLogSa( out_ );
   if( !adapter ) {
      adapter = new Adapter( *entity, *this, Adapter::defaultFlags );
      adapter->mount();
   }
   return adapter;
}

void Demuxer::unmount( Ptr< Entity > const & entity ) {
   if( Ptr adapter = entity->kivNboAttrLogSa( out_ ) ) adapter->unmount();
}

Ptr< Demuxer::Adapter > Demuxer::adapter( EntityId id ) const {
   auto found = adapters_.find( id );
   if( found != adapters_.end() ) return found->second;
   if( id > ( id & ofPeer ? newestOfPeer_ : nextId_ - idStep ) )
      throw AttrLogRecordException( "unknown entity identifier " + std::to_string( id ) );
   return {};
}

Ptr< Entity > Demuxer::entity( EntityId id ) const {
   Ptr adapter = this->adapter( id );
   return adapter ? adapter->notifier() : nullptr;
}

std::string Demuxer::offerName( Entity const & entity ) const {
   return std::string( peerName_ ) + ' ' + describeArguments( entity );
}

bool Demuxer::isLeftBehind( Entity const & entity ) const {
   auto found = offered().find( offerName( entity ) );
   if( found != offered().end() && found->second->notifier().get() == &entity )
      return isFree( *found->second );
   Ptr owner = entity.parent();
   return owner && isLeftBehind( *owner );
}

Ptr< Demuxer::Adapter > Demuxer::adopt( EntityId id, Entity & entity, U32 flags ) {
   Ptr adapter = new Adapter( entity, *this, flags );
   adapter->isWeakReferenceIs( false ); // the peer may refer to it as long as its own one lives
   newestOfPeer_ = id;
   reactorIs( id, *adapter );
   return adapter;
}

void Demuxer::reactorIs( EntityId id, Adapter & adapter ) {
   if( id == nextId_ ) nextId_ += idStep;
   adapter.bind( id );
   adapters_[ id ] = &adapter;
   retryWaiting();
}

void Demuxer::reactorDel( Adapter & adapter, bool tellPeer ) {
   Ptr< Adapter > self = &adapter;
   if( adapters_.erase( adapter.entityId() ) && tellPeer ) tell( adapter.entityId() );
   adapter.detach();
}

// --- sending

void Demuxer::tell( EntityId id, AttributeId lostReference ) {
   constexpr std::size_t enough = 1 << 16; // of references, for a peer that does not read
   if( !lostReference || notices_.size() < enough ) notices_.push_back( { id, lostReference } );
}

void Demuxer::schedule( Adapter & adapter ) {
   if( !std::exchange( adapter.queued, true ) ) queue_.push_back( &adapter );
}

bool Demuxer::outputPending() const {
   return socket_ >= 0 && peerReads_ && ( out_->buffer().size() || !idle() || !notices_.empty() );
}

void Demuxer::runPasses() {
   while( out_->hasSufficientBuffer() ) {
      if( !notices_.empty() ) {
         auto [ id, lostReference ] = notices_.front();
         Record record( *out_, id, lostReference ? Control::lost : Control::ended );
         if( lostReference ) write( *out_, lostReference );
         record.commit();
         notices_.pop_front();
      } else if( !queue_.empty() ) {
         Ptr< Adapter > adapter = queue_.front();
         Adapter::Sent sent = adapter->handleAttrFlowOut( last_ );
         if( sent == Adapter::Sent::noRoom ) return;
         queue_.pop_front();
         adapter->queued = false;
         if( sent == Adapter::Sent::noEntity && !std::exchange( adapter->waiting, true ) )
            waiting_.push_back( adapter );
         retry_ |= sent == Adapter::Sent::noEntity && !last_;
      } else {
         last_ = std::exchange( retry_, false );
         if( !last_ ) return;
         for( auto const & adapter : std::exchange( waiting_, {} ) ) {
            adapter->waiting = false;
            schedule( *adapter );
         }
      }
   }
}

void Demuxer::handleWritable() {
   Buffer & buffer = out_->buffer();
   while( socket_ >= 0 && peerReads_ ) {
      runPasses();
      if( !buffer.size() ) return;
      ssize_t n = ::send( socket_, buffer.data(), buffer.size(), MSG_NOSIGNAL );
      if( n >= 0 ) buffer.dropFront( n );
      else if( errno == EAGAIN || errno == EWOULDBLOCK ) return;
      else if( errno != EINTR ) peerReads_ = false; // reading will tell that it has gone
   }
}

// --- receiving

template< class F > void Demuxer::guarded( F handle ) {
   try {
      handle();
   } catch( ... ) {
      if( !firstError_ ) firstError_ = std::current_exception();
   }
}

bool Demuxer::handleReadable() {
   if( reading_ ) return true; // an observer asks; the call that has told it goes on reading
   Ptr< Demuxer > self = this;
   reading_ = true;
   OnExit done{ [ this ] { reading_ = false; } };
   // As much as a socket holds; a peer that never pauses does not keep the program here.
   for( int chunks = 64; chunks-- && socket_ >= 0; ) {
      constexpr std::size_t chunk = 1 << 16;
      std::size_t before = in_.size();
      ssize_t n = ::recv( socket_, in_.claim( chunk ), chunk, 0 );
      int error = errno;
      in_.truncate( before + std::max< ssize_t >( n, 0 ) );
      if( n > 0 ) handleFrames();
      else if( n < 0 && error == EINTR ) continue;
      else if( n < 0 && ( error == EAGAIN || error == EWOULDBLOCK ) ) break;
      else close();
   }
   if( firstError_ ) std::rethrow_exception( std::exchange( firstError_, nullptr ) );
   return socket_ >= 0;
}

void Demuxer::handleFrames() {
   for( ;; ) {
      // An oversized frame is passed over as it arrives.
      std::size_t skipped = std::min< U64 >( skip_, in_.size() );
      in_.dropFront( skipped );
      skip_ -= skipped;
      if( in_.size() < sizeof( U32 ) ) return;
      U64 size = sizeof( U32 ) + U64( In( in_.view() ).nextU32() );
      if( size > maxFrame ) {
         skip_ = size;
         guarded( [] { throw AttrLogRecordException( "oversized attribute-log frame" ); } );
         continue;
      }
      if( in_.size() < size ) return;
      guarded( [ & ] { handleFrame( in_.view().substr( sizeof( U32 ), size - sizeof( U32 ) ) ); } );
      in_.dropFront( size );
   }
}

void Demuxer::handleFrame( std::string_view frame ) {
   In in( frame, this );
   EntityId id = readId( in );
   AttributeId attribute = in.nextint();
   bool varies = in.nextU8();
   U32 fixedLength = in.nextU32();
   in.nextU32(); // the announcement word
   in.nextU8();
   if( in.nextU8() != 1 )
      throw AttrLogRecordException( "an attribute-log record without its token" );
   if( in.rest().empty() || in.rest().back() != 3 )
      throw AttrLogRecordException( "an attribute-log record without its end" );
   In payload( in.nextBytes( in.rest().size() - 1 ), this );
   if( !varies && payload.rest().size() != fixedLength )
      throw AttrLogRecordException( "an attribute-log record of another length than it says" );

   if( id == orphanId && attribute == Control::orphan ) {
      handleOrphan( payload );
   } else if( Ptr adapter = this->adapter( id ) ) { // it may have ended
      if( attribute == Control::ended ) reactorDel( *adapter, false );
      else adapter->handleAttrDeserialization( attribute, payload );
   }
}

void Demuxer::handleOrphan( In & in ) {
   auto section = [ & ]( U8 number ) {
      if( in.nextU8() != number ) throw AttrLogRecordException( "an orphan record's sections" );
   };
   section( 1 );
   std::string const ownType( in.nextString() );
   KivType const * type = nullptr; // the most derived one known here
   for( Name name = ownType; !name.empty(); name = in.nextString() )
      if( !type ) type = KivType::typeNode( name );
   section( 3 );
   In arguments( in.nextBytes( in.nextU32() ), this );
   section( 4 );
   EntityId id = readId( in );
   in.needEnd();
   if( !type || !type->info.create )
      throw AttrLogRecordException( "an entity of an unknown type: " + ownType );
   bool isBase = type->info.name != ownType;
   if( !isNew( id ) ) throw AttrLogRecordException( "an entity identifier that cannot be new" );
   Ptr< Entity > entity = type->info.create( arguments );
   if( !isBase ) arguments.needEnd();

   purgeOffered();
   Ptr< Offered > & earlier = offered()[ offerName( *entity ) ];
   bool olderCopy = earlier && isFree( *earlier ) && !earlier->notifier()->kivNboAttrLogSa( out_ );
   if( olderCopy ) {
      argumentsAre( *earlier->notifier(), argumentsOf( *entity ) );
      entity = earlier->notifier();
   }
   Ptr adapter = adopt( id, *entity, Adapter::defaultFlags );
   adapter->knowsBaseOnly = isBase;
   adapter->expectState( olderCopy );
   earlier = new Offered( entity, out_ );
   if( onEntity ) onEntity( entity );
}

} // namespace Kiv::NboAttrLog
