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
   auto unread = std::exchange( unread_, {} );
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
   if( !canTravel( *entity ) )
      throw AttrLogEntityException( "entities of type " + std::string( entity->info().name ) +
                                    " stay in their process: " +
                                    ( entity->info().registerModule ? "its module does not list it"
                                                                    : "mount what they hold" ) );
   Adapter & adapter = adapterOf( *entity );
   bool comesAnyway = ownerOf( *entity ) || ( adapter.id_ && !adapter.isOffered_ );
   if( !comesAnyway && !adapter.sender_.isMounted() ) adapter.sender_.offer( true );
   return &adapter;
}

void Demuxer::unmount( Ptr< Entity > const & entity ) {
   if( Ptr adapter = entity ? Adapter::find( *entity, *out_ ) : nullptr ) leave( *adapter, true );
}

void Demuxer::takeUp( Ptr< Entity > const & copy ) {
   if( !copy ) throwNullValidPtr();
   if( closed_ ) return;
   copies_.emplace( describeArguments( *copy ), copy );
   expect( *copy );
}

// From now on, what changes in the copy is newer than what the peer is about to send.
void Demuxer::expect( Entity & copy ) {
   Adapter & adapter = adapterOf( copy );
   if( adapter.isOnStream() ) return;
   adapter.isExpected_ = true;
   adapter.isOffered_ = false;
   Adapter::eachOwned( copy, [ this ]( Entity & member ) { expect( member ); } );
}

bool Demuxer::isExpected( Entity const & entity ) const {
   Adapter const * adapter = Adapter::find( entity, *out_ );
   if( adapter && ( adapter->id_ || adapter->isExpected_ ) ) return !adapter->id_;
   return entity.owner() && isExpected( *entity.owner() );
}

bool Demuxer::canTravel( Entity const & entity ) {
   TypeInfo const & type = entity.info();
   return KivType::typeNode( type.name ) == type.type();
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

Adapter * Demuxer::ownerOf( Entity const & entity ) const {
   Adapter * owner = entity.owner() ? Adapter::find( *entity.owner(), *out_ ) : nullptr;
   return owner && owner->id_ ? owner : nullptr;
}

void Demuxer::bind( Adapter & adapter, EntityId id ) {
   followReferences(); // to what it was before
   adapters_[ id ] = &adapter;
   absent_.erase( &adapter );
   ( id & ofPeer ? nextOfPeer_ : nextId_ ) += idStep;
   // The end that offers an entity says how it is called.
   adapter.otherId_ = adapter.id_ && adapter.isOffered_ ? id : std::exchange( adapter.id_, id );
   // The peer may refer to its own one as long as that lives.
   adapter.isWeakReferenceIs( !( adapter.id_ & ofPeer ) );
   adapter.hasLeft_ = adapter.isExpected_ = false;
   adapter.sender_.appeared();
   if( adapter.sender_.isDue() ) schedule( adapter );
}

void Demuxer::adopt( EntityId id, Entity & entity, Entity const & announced, Adapter & owner ) {
   Adapter & adapter = adapterOf( entity );
   bool isKnown = adapter.id_;
   bool isOlder = adapter.isExpected_;
   bool isOwn = !isKnown && !isOlder && entity.owner(); // made here, too
   if( !isKnown ) {
      adapter.flags_ = owner.flags_ & Adapter::notificationBitMask();
      adapter.isOffered_ = owner.isOffered_;
   }
   bool isWritable = !( owner.flags_ & Adapter::readOnlyProxy );
   if( &entity != &announced && isWritable && ( !isOwn || owner.isOffered_ ) )
      adapter.receiver_.takeArguments( announced );
   if( isOwn ) adapter.sender_.announced( id );
   else bind( adapter, id );
   if( Adapter * root = owner.receiver_.transferRoot(); root && !isKnown )
      adapter.receiver_.expect( *root, isOlder );
   else if( isOlder ) adapter.receiver_.askForAll();
}

// The entity leaves the stream; if the peer is to know, all that it owns does so too. Else the peer
// has said so, and sees to the references itself.
void Demuxer::leave( Adapter & adapter, bool tellPeer ) {
   Ptr< Adapter > self = &adapter;
   Ptr< Entity > entity = adapter.notifier();
   if( tellPeer ) adapter.eachMember( [ & ]( Adapter & member ) { leave( member, true ); } );
   if( adapter.id_ ) {
      absent_[ &adapter ] = &adapter;
      forget( adapter, tellPeer );
      if( tellPeer ) adapter.hasLeft_ = hasLeft_ = true;
   }
   adapter.isExpected_ = false;
   adapter.sender_.clear();
   adapter.receiver_.clear();
   adapter.isWeakReferenceIs( true );
   if( adapter.sender_.isAwaited() ) announceLater( adapter );
}

void Demuxer::end( Adapter & adapter ) {
   Ptr< Adapter > self = &adapter;
   if( !adapter.id_ && adapter.sender_.isMounted() )
      trace( 0, "mount", adapter.entity_.fullName(),
             " has ended before it was offered: nobody holds it" );
   absent_.erase( &adapter );
   forget( adapter, true );
   adapter.detach();
}

// The peer goes by the identifier that it hears of last.
void Demuxer::forget( Adapter & adapter, bool tellPeer ) {
   for( EntityId id :
        { std::exchange( adapter.otherId_, noId ), std::exchange( adapter.id_, noId ) } )
      if( adapters_.erase( id ) && tellPeer ) tell( id, Control::ended );
}

// What both ends have made may have ended under one of its identifiers, and stand under the other.
// What was told under the first is void then: it is told again.
void Demuxer::endedAtPeer( EntityId id ) {
   auto found = adapters_.find( id );
   if( found == adapters_.end() ) return;
   Ptr< Adapter > adapter = found->second;
   if( !adapter || !adapter->otherId_ ) {
      if( adapter ) leave( *adapter, false );
      else adapters_.erase( found );
      return;
   }
   adapters_.erase( found );
   Ptr< Entity > held = adapter->notifier(); // perhaps by the peer alone
   EntityId other = std::exchange( adapter->otherId_, noId );
   if( id == adapter->id_ ) adapter->id_ = other;
   adapter->isWeakReferenceIs( !( adapter->id_ & ofPeer ) );
   adapter->sender_.repeat();
   if( !adapter->isOffered_ ) adapter->receiver_.askForAll();
}

void Demuxer::separate( Entity & entity ) {
   Adapter::eachOwned( entity, [ this ]( Entity & member ) { separate( member ); } );
   Adapter * adapter = Adapter::find( entity, *out_ );
   if( !adapter || !adapter->isNamedByPeer() ) return;
   EntityId id = adapter->id_ & ofPeer ? adapter->id_ : adapter->otherId_;
   endedAtPeer( id );
   tell( id, Control::ended );
   adapter->isExpected_ = !adapter->id_;
   if( entity.references() == 1 ) return; // its owner alone
   // The peer may refer to either.
   for( auto const & at : adapters_ ) {
      if( !at.second ) continue;
      Adapter const & referring = *at.second;
      referring.sender_.eachReference( [ & ]( Item const & item, Entity const & referred ) {
         if( &referred == &entity && !referring.sender_.isNewer( item ) )
            tell( at.first, Control::due, referring.type_.logged[ item.place ]->id,
                  item.key.bytes );
      } );
   }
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
   Notice notice{ id, control, std::string( payload.buffer().view() ), passes_ + queue_.size() };
   if( notices_.empty() || !notices_.back().saysTheSame( notice ) )
      notices_.push_back( std::move( notice ) );
}

void Demuxer::writeRead() {
   owesRead_ = false;
   toldRead_ = read_;
   Record record( *out_, orphanId, Control::read );
   write( *out_, read_ );
   record.commit();
}

void Demuxer::awaitReading( Adapter & adapter, Item const & item ) {
   unread_.push_back( { out_->records(), &adapter, item } );
}

void Demuxer::handleRead( In & in ) {
   readByPeer_ = std::max( readByPeer_.value_or( 0 ), in.nextU64() );
   in.needEnd();
   while( !unread_.empty() && !isUnread( unread_.front().record ) ) {
      Unread last = std::move( unread_.front() );
      unread_.pop_front();
      last.adapter->sender_.wasRead( last.item, last.record );
   }
}

void Demuxer::sendNotice() {
   Notice const & notice = notices_.front();
   Record record( *out_, notice.id, notice.control );
   out_->buffer().append( notice.payload );
   record.commit();
   notices_.pop_front();
}

void Demuxer::schedule( Adapter & adapter ) {
   if( adapter.queued_ || adapter.isExpected_ || ( adapter.id_ && adapter.muted() ) ) return;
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
      ++read_;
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
   if( id == orphanId && attribute == Control::read ) return handleRead( payload );
   if( attribute == Control::ended ) return endedAtPeer( id );
   Ptr< Entity > entity = this->entity( id );
   Ptr adapter = entity ? adapters_[ id ] : nullptr;
   if( adapter ) {
      owesRead_ |= adapter->isOffered_;
      adapter->handleAttrDeserialization( attribute, payload );
      // A peer keeps note of what has not been read, so it hears of that in any case.
      if( owesRead_ && read_ - toldRead_ > 1 << 12 ) writeRead();
   } else if( !isPassedOver( id ) && isNew( announced ) ) {
      // Its owner has just ended here, and so has it. The peer may announce both once more.
      nextOfPeer_ += idStep;
      tell( announced, Control::ended );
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
   Ptr< Entity > const announced = type->info.create( arguments );
   Ptr< Entity > entity = announced;
   if( !isBase ) arguments.needEnd();

   // One that the program has handed over, if it is not on the stream for another reason.
   bool isOlder = false;
   if( auto copy = copies_.empty() ? copies_.end() : copies_.find( describeArguments( *entity ) );
       copy != copies_.end() ) {
      isOlder = !copy->second->kivNboAttrLogSa( out_ );
      if( isOlder ) entity = copy->second;
      copies_.erase( copy );
   }
   Adapter & adapter = adapterOf( *entity );
   adapter.isOffered_ = false;
   adapter.knowsBaseOnly_ = isBase;
   bind( adapter, id );
   if( isOlder ) adapter.receiver_.takeArguments( *announced );
   adapter.receiver_.expect( adapter, isOlder );
}

} // namespace Kiv::NboAttrLog
