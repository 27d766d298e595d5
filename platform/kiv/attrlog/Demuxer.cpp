#include <kiv/OnExit.h>
#include <kiv/Trace.h>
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

} // namespace

TraceHandle const trace( "AttrLog", 0 );

Demuxer::Demuxer( int socket, String8 peerName )
   : socket_( socket ), peerName_( peerName ), out_( new Out( this ) ) {
   int flags = ::fcntl( socket, F_GETFL );
   if( flags < 0 || ::fcntl( socket, F_SETFL, flags | O_NONBLOCK ) < 0 ||
       ::fcntl( socket, F_SETFD, FD_CLOEXEC ) < 0 )
      throwSystemError( "attribute-log socket" );
}

Demuxer::~Demuxer() {
   close();
   if( socket_ >= 0 ) ::close( socket_ );
}

// The peer has gone. The socket stays until handleReadable() returns that.
void Demuxer::close() {
   if( isClosed() ) return;
   out_->demuxerDel();
   schedule_.clear();
   roster_.clear();
}

// --- what is offered

Ptr< Adapter > Demuxer::mount( Ptr< Entity > const & entity ) {
   if( !entity ) throwNullValidPtr();
   if( isClosed() ) return {};
   if( !Roster::canBeSent( *entity ) )
      throw AttrLogEntityException( "entities of type " + std::string( entity->info().name ) +
                                    " stay in their process: " +
                                    ( entity->info().registerModule ? "its module does not list it"
                                                                    : "mount what they hold" ) );
   Adapter & adapter = roster_.adapterOf( *entity );
   // What is not on the stream comes with its owner, if that is there.
   bool comesAnyway = adapter.entityId()
                         ? roster_.membership( *entity ).first || adapter.standing().isCopy()
                         : adapter.sender().comesWithOwner();
   if( !comesAnyway && !adapter.sender().isMounted() ) adapter.sender().offer( true );
   return &adapter;
}

void Demuxer::unmount( Ptr< Entity > const & entity ) {
   Ptr< Demuxer > self = this;
   if( Ptr adapter = entity ? Adapter::find( *entity, *out_ ) : nullptr ) roster_.leave( *adapter );
}

void Demuxer::takeUp( Ptr< Entity > const & copy ) {
   if( !copy ) throwNullValidPtr();
   if( !isClosed() ) roster_.expect( copy );
}

// --- sending

bool Demuxer::outputPending() const {
   return !isClosed() && !isBroken_ && ( out_->buffer().size() || !schedule_.isEmpty() );
}

void Demuxer::handleWritable() {
   if( isWriting() ) return;
   Ptr< Demuxer > self = this;
   isWriting_ = true;
   OnExit done{ [ this ] { isWriting_ = false; } };
   Buffer & buffer = out_->buffer();
   while( !isClosed() && !isBroken_ ) {
      roster_.followReferences();
      schedule_.run();
      if( !buffer.size() ) return;
      ssize_t n = ::send( socket_, buffer.data(), buffer.size(), MSG_NOSIGNAL );
      if( n >= 0 ) buffer.dropFront( n );
      else if( errno == EAGAIN || errno == EWOULDBLOCK || errno == ENOBUFS || errno == ENOMEM )
         return;
      else if( errno != EINTR ) {
         // What the peer has sent before can still be read, then its end.
         isBroken_ = true;
         ::shutdown( socket_, SHUT_RDWR );
      }
   }
}

void Demuxer::writeAcknowledgement() {
   owesAcknowledgement_ = false;
   acknowledged_ = read_;
   Record record( *out_, orphanId, Control::read );
   write( *out_, read_ );
   record.commit();
}

// --- receiving

void Demuxer::noteError() {
   if( !firstError_ ) firstError_ = std::current_exception();
}

bool Demuxer::handleReadable() {
   if( isReading_ || isWriting() ) return true; // within an observer or a getter: read later
   Ptr< Demuxer > self = this;
   isReading_ = true;
   OnExit done{ [ this ] { isReading_ = false; } };
   // As much as a socket holds; a peer that never pauses does not keep the program here.
   for( int chunks = 64; chunks-- && !isClosed(); ) {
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
   if( isClosed() && socket_ >= 0 ) ::close( std::exchange( socket_, -1 ) );
   return !isClosed();
}

void Demuxer::handleFrames() {
   auto guarded = [ this ]( auto handle ) {
      try {
         handle();
      } catch( ... ) {
         noteError();
      }
   };
   for( ;; ) {
      // An oversized frame is passed over as it arrives.
      std::size_t skipped = std::min< U64 >( skip_, in_.size() );
      in_.dropFront( skipped );
      skip_ -= skipped;
      if( in_.size() < sizeof( U32 ) ) return;
      U64 size = sizeof( U32 ) + U64( In( in_.view() ).nextU32() );
      if( size > maxRecord ) {
         ++read_; // as the peer counts it
         skip_ = size;
         guarded( [] { throw AttrLogRecordException( "oversized attribute-log frame" ); } );
         continue;
      }
      if( in_.size() < size ) return;
      ++read_;
      guarded( [ & ] { handleFrame( in_.view().substr( sizeof( U32 ), size - sizeof( U32 ) ) ); } );
      in_.dropFront( size );
   }
}

Demuxer::Frame::Frame( std::string_view bytes, Demuxer * demuxer ) : payload( {}, demuxer ) {
   In in( bytes, demuxer );
   id = readId( in );
   attribute = in.nextint();
   bool varies = in.nextU8();
   U32 fixedLength = in.nextU32();
   bool announces = in.nextU32() == announcement || id == orphanId;
   in.nextU8();
   if( in.nextU8() != 1 )
      throw AttrLogRecordException( "an attribute-log record without its token" );
   if( in.rest().empty() || in.rest().back() != 3 )
      throw AttrLogRecordException( "an attribute-log record without its end" );
   std::string_view const all = in.nextBytes( in.rest().size() - 1 );
   if( !varies && all.size() != fixedLength )
      throw AttrLogRecordException( "an attribute-log record of another length than it says" );
   payload = In( all, demuxer );
   if( !announces || all.size() < sizeof announced ) return;
   In last( all.substr( all.size() - sizeof announced ) );
   announced = readId( last );
}

void Demuxer::handleFrame( std::string_view bytes ) {
   Frame frame( bytes, this );
   // Whatever becomes of an announcement, records for its identifier follow.
   OnExit passOver{ [ & ] { roster_.passOver( frame.announced ); } };
   In & in = frame.payload;
   if( frame.attribute == Control::ended )
      return roster_.endedAtPeer( frame.id, !in.rest().empty() );
   if( frame.id == orphanId && frame.attribute == Control::orphan ) return handleOrphan( in );
   if( frame.id == orphanId && frame.attribute == Control::read ) {
      U64 const records = in.nextU64();
      in.needEnd();
      return out_->readByPeerIs( records );
   }
   if( Ptr adapter = roster_.adapter( frame.id ); adapter && adapter->notifier() ) {
      owesAcknowledgement_ |= !adapter->standing().isCopy();
      adapter->handleAttrDeserialization( frame.attribute, in );
      // The peer keeps a note of each change until then, so this must not wait for ever.
      if( read_ - acknowledged_ > 1 << 12 ) acknowledge();
   } else if( !roster_.isPassedOver( frame.id ) ) {
      roster_.refuse( frame.announced ); // its owner has just ended here, and so has it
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
   if( !roster_.isNew( id ) )
      throw AttrLogRecordException( "an entity identifier that cannot be new" );
   Ptr< Entity > const announced = type->info.create( arguments );
   if( !isBase ) arguments.needEnd();
   if( !announced ) return roster_.refuse( id ); // an argument has ended here

   Ptr< Entity > const copy = roster_.copyFor( *announced );
   Adapter & adapter = roster_.adapterOf( copy ? *copy : *announced );
   adapter.receiver().isBaseOnlyIs( isBase );
   roster_.bind( adapter, id, Standing::copy );
   if( copy ) adapter.receiver().takeArguments( *announced );
   adapter.receiver().beginTransfer( adapter, copy != nullptr );
}

} // namespace Kiv::NboAttrLog
