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

// The peer has gone. The socket stays until the program has been told.
void Demuxer::close() {
   if( std::exchange( closed_, true ) ) return;
   out_->demuxerDel();
   // Entities may end with their adapters; none of the others is to hear of that.
   std::vector< Ptr< Entity > > entities;
   auto leave = [ & ]( Ptr< Adapter > const & adapter ) {
      if( !adapter ) return;
      entities.push_back( adapter->notifier() );
      adapter->detach();
   };
   auto present = std::exchange( adapters_, {} );
   auto absent = std::exchange( absent_, {} );
   for( auto const & [ id, adapter ] : present ) leave( adapter );
   for( auto const & [ key, adapter ] : absent ) leave( adapter );
   queue_.clear();
   unowned_.clear();
   unsettled_.clear();
   copies_.clear();
}

// --- the entities on the stream

Ptr< Adapter > Demuxer::mount( Ptr< Entity > const & entity ) {
   if( !entity ) throwNullValidPtr();
   if( closed_ ) return {};
   TypeInfo const & type = entity->info();
   if( KivType::typeNode( type.name ) != type.type() )
      throw AttrLogEntityException( "no peer can know the type " + std::string( type.name ) +
                                    ": its module does not list it" );
   Adapter & adapter = adapterOf( *entity );
   if( !adapter.id_ ||
       ( !adapter.sender_.isMounted() && !entity->parent() && !( adapter.id_ & ofPeer ) ) )
      adapter.sender_.offer( true );
   return &adapter;
}

void Demuxer::unmount( Ptr< Entity > const & entity ) {
   if( Ptr adapter = entity ? Adapter::find( *entity, *out_ ) : nullptr ) leave( *adapter, true );
}

void Demuxer::takeUp( Ptr< Entity > const & copy ) {
   if( !copy ) throwNullValidPtr();
   if( !closed_ ) copies_.emplace( describeArguments( *copy ), copy );
}

bool Demuxer::isExpected( Entity const & entity ) const {
   if( copies_.empty() ) return false;
   auto [ at, end ] = copies_.equal_range( describeArguments( entity ) );
   for( ; at != end; ++at )
      if( at->second.get() == &entity ) return true;
   Ptr owner = entity.parent();
   return owner && isExpected( *owner );
}

Ptr< Entity > Demuxer::entity( EntityId id ) const {
   auto found = adapters_.find( id );
   if( found != adapters_.end() ) return found->second ? found->second->notifier() : nullptr;
   if( id >= ( id & ofPeer ? nextOfPeer_ : nextId_ ) )
      throw AttrLogRecordException( "unknown entity identifier " + std::to_string( id ) );
   return {};
}

bool Demuxer::isPassedOver( EntityId id ) const {
   auto found = adapters_.find( id );
   return found != adapters_.end() && !found->second;
}

Adapter & Demuxer::adapterOf( Entity const & entity ) {
   if( Adapter * adapter = Adapter::find( entity, *out_ ) ) return *adapter;
   Ptr adapter = new Adapter( const_cast< Entity & >( entity ), *this, Adapter::defaultFlags );
   absent_[ adapter.get() ] = adapter;
   return *adapter;
}

void Demuxer::bind( Adapter & adapter, EntityId id ) {
   followReferences(); // to what it was before
   adapters_[ id ] = &adapter;
   absent_.erase( &adapter );
   ( id & ofPeer ? nextOfPeer_ : nextId_ ) += idStep;
   adapter.id_ = id;
   adapter.hasLeft_ = false;
   adapter.sender_.appeared();
}

Adapter & Demuxer::adopt( EntityId id, Entity & entity, U32 flags ) {
   Adapter & adapter = adapterOf( entity );
   adapter.flags_ = flags;
   adapter.isWeakReferenceIs( false ); // the peer may refer to it as long as its own one lives
   bind( adapter, id );
   return adapter;
}

// The entity leaves the stream; if the peer is to know, all that it owns does so too. Else the peer
// has said so, and sees to the references itself.
void Demuxer::leave( Adapter & adapter, bool tellPeer ) {
   Ptr< Adapter > self = &adapter;
   Ptr< Entity > entity = adapter.notifier();
   if( tellPeer ) adapter.eachMember( [ & ]( Adapter & member ) { leave( member, true ); } );
   if( EntityId id = std::exchange( adapter.id_, noId ) ) {
      absent_[ &adapter ] = &adapter;
      adapters_.erase( id );
      if( tellPeer ) {
         tell( id, Control::ended );
         adapter.hasLeft_ = hasLeft_ = true;
      }
   }
   adapter.sender_.clear();
   adapter.receiver_.clear();
   adapter.isWeakReferenceIs( true );
}

void Demuxer::end( Adapter & adapter ) {
   Ptr< Adapter > self = &adapter;
   absent_.erase( &adapter );
   if( adapters_.erase( adapter.id_ ) ) tell( adapter.id_, Control::ended );
   adapter.detach();
}

// References to what has left the stream go out again when that is back.
void Demuxer::followReferences() {
   if( !std::exchange( hasLeft_, false ) ) return;
   for( auto const & [ id, adapter ] : adapters_ )
      if( adapter ) adapter->sender_.followReferences();
}

void Demuxer::writeArguments( Entity const & entity, Out & into, bool forPeer ) const {
   for( Attribute const * a : entity.info().type()->madeFrom ) {
      if( !a->reference ) {
         a->encode( entity, into );
         continue;
      }
      Entity const * referred = a->reference( entity );
      Adapter const * adapter = referred ? Adapter::find( *referred, *out_ ) : nullptr;
      EntityId id = adapter ? adapter->id_ : noId;
      writeId( into, forPeer || !id ? id : id ^ ofPeer );
   }
}

Ptr< Entity > Demuxer::asNew( Entity const & entity ) {
   Out arguments;
   writeArguments( entity, arguments, false );
   In in( arguments.buffer().view(), this );
   return entity.info().create( in );
}

// --- sending

void Demuxer::tell( EntityId id, AttributeId control, std::optional< U32 > about,
                    std::string const & key ) {
   constexpr std::size_t enough = 1 << 16; // of what a peer asks for that does not read
   if( !id || closed_ || ( control == Control::due && notices_.size() > enough ) ) return;
   Out payload;
   if( about ) write( payload, *about );
   payload.buffer().append( key );
   notices_.push_back(
      { id, control, std::string( payload.buffer().view() ), passes_ + queue_.size() } );
}

void Demuxer::sendNotice() {
   Notice const & notice = notices_.front();
   Record record( *out_, notice.id, notice.control );
   out_->buffer().append( notice.payload );
   record.commit();
   notices_.pop_front();
}

void Demuxer::schedule( Adapter & adapter ) {
   if( adapter.queued_ || ( adapter.id_ && adapter.muted() ) ) return;
   adapter.queued_ = true;
   adapter.queuedFor_ = adapter.transfer_;
   transfersDue_ += adapter.transfer_ == transfer_;
   queue_.push_back( &adapter );
}

void Demuxer::settleLater( Adapter & adapter ) {
   if( !std::exchange( adapter.unsettled_, true ) ) unsettled_.push_back( &adapter );
}

bool Demuxer::outputPending() const {
   return !closed_ && !isDeaf_ && ( out_->buffer().size() || !idle() || !notices_.empty() );
}

// An entity that records must name may still come with its owner, or because it is mounted.
void Demuxer::announceUnowned() {
   for( Ptr< Adapter > const & adapter : std::exchange( unowned_, {} ) )
      if( !adapter->id_ && adapter->notifier() && adapter->sender_.isAwaited() )
         schedule( *adapter );
}

void Demuxer::runPasses() {
   followReferences();
   while( out_->hasSufficientBuffer() ) {
      if( !notices_.empty() && notices_.front().place <= passes_ ) {
         sendNotice();
      } else if( !transfersDue_ && !unowned_.empty() ) {
         announceUnowned();
      } else if( !transfersDue_ && !unsettled_.empty() ) {
         Ptr< Adapter > adapter = unsettled_.front();
         if( adapter->notifier() && !adapter->sender_.settle() ) return;
         adapter->unsettled_ = false;
         unsettled_.pop_front();
         if( unsettled_.empty() && !transfersDue_ ) ++transfer_;
      } else if( !queue_.empty() ) {
         Ptr< Adapter > adapter = queue_.front();
         if( adapter->notifier() && !adapter->sender_.pass() ) return;
         queue_.pop_front();
         ++passes_;
         adapter->queued_ = false;
         transfersDue_ -= adapter->queuedFor_ == transfer_;
      } else {
         return;
      }
   }
}

void Demuxer::handleWritable() {
   Buffer & buffer = out_->buffer();
   while( !closed_ && !isDeaf_ ) {
      runPasses();
      if( !buffer.size() ) return;
      ssize_t n = ::send( socket_, buffer.data(), buffer.size(), MSG_NOSIGNAL );
      if( n >= 0 ) buffer.dropFront( n );
      else if( errno == EAGAIN || errno == EWOULDBLOCK || errno == ENOBUFS || errno == ENOMEM )
         return;
      else if( errno != EINTR ) {
         // What the peer has sent before can still be read, then its end.
         isDeaf_ = true;
         ::shutdown( socket_, SHUT_RDWR );
      }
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
   for( int chunks = 64; chunks-- && !closed_; ) {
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
   if( closed_ && socket_ >= 0 ) ::close( std::exchange( socket_, -1 ) );
   return !closed_;
}

void Demuxer::handleFrames() {
   for( ;; ) {
      // An oversized frame is passed over as it arrives.
      std::size_t skipped = std::min< U64 >( skip_, in_.size() );
      in_.dropFront( skipped );
      skip_ -= skipped;
      if( in_.size() < sizeof( U32 ) ) return;
      U64 size = sizeof( U32 ) + U64( In( in_.view() ).nextU32() );
      if( size > maxRecord ) {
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
   bool announces = in.nextU32() == announcement || id == orphanId;
   in.nextU8();
   if( in.nextU8() != 1 )
      throw AttrLogRecordException( "an attribute-log record without its token" );
   if( in.rest().empty() || in.rest().back() != 3 )
      throw AttrLogRecordException( "an attribute-log record without its end" );
   In payload( in.nextBytes( in.rest().size() - 1 ), this );
   if( !varies && payload.rest().size() != fixedLength )
      throw AttrLogRecordException( "an attribute-log record of another length than it says" );

   // An announcement ends with the identifier. Whatever becomes of it, records for that follow.
   EntityId announced = noId;
   if( std::string_view all = payload.rest(); announces && all.size() >= sizeof announced ) {
      In last( all.substr( all.size() - sizeof announced ) );
      announced = readId( last );
   }
   OnExit passOver{ [ & ] {
      if( !isNew( announced ) ) return;
      adapters_[ announced ] = nullptr;
      nextOfPeer_ += idStep;
   } };

   if( id == orphanId && attribute == Control::orphan ) return handleOrphan( payload );
   Ptr< Entity > entity = this->entity( id );
   Ptr adapter = entity ? adapters_[ id ] : nullptr;
   if( !adapter ) {
      if( attribute == Control::ended ) adapters_.erase( id );
      else if( !isPassedOver( id ) && isNew( announced ) ) {
         // Its owner has just ended here. The peer may have announced that once more already.
         nextOfPeer_ += idStep;
         tell( announced, Control::unmade );
      }
   } else if( attribute == Control::ended ) {
      leave( *adapter, false );
   } else if( attribute == Control::unmade ) {
      leave( *adapter, false );
      adapter->sender_.comesWithOwner();
   } else {
      adapter->handleAttrDeserialization( attribute, payload );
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

   // One that the program has handed over, if it is not on the stream for another reason.
   Ptr< Entity > fresh;
   if( auto copy = copies_.empty() ? copies_.end() : copies_.find( describeArguments( *entity ) );
       copy != copies_.end() ) {
      if( !copy->second->kivNboAttrLogSa( out_ ) ) fresh = std::exchange( entity, copy->second );
      copies_.erase( copy );
   }
   Adapter & adapter = adopt( id, *entity, Adapter::defaultFlags );
   adapter.knowsBaseOnly_ = isBase;
   adapter.receiver_.expect( adapter, fresh );
}

} // namespace Kiv::NboAttrLog
