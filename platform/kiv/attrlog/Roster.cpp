#include <kiv/Trace.h>
#include <kiv/attrlog/Demuxer.h>

namespace Kiv::NboAttrLog {

bool Roster::canBeSent( Entity const & entity ) {
   TypeInfo const & type = entity.info();
   return KivType::typeNode( type.name ) == type.type();
}

// --- identifiers of the peer's records

Adapter * Roster::find( EntityId id ) const {
   auto block = blocks_.find( id & ~inBlock );
   return block != blocks_.end() ? block->second[ placeInBlock( id ) ] : nullptr;
}

bool Roster::erase( EntityId id ) {
   auto block = blocks_.find( id & ~inBlock );
   if( block == blocks_.end() || !std::exchange( block->second[ placeInBlock( id ) ], nullptr ) )
      return false;
   if( block->second == Block() ) blocks_.erase( block );
   return true;
}

Ptr< Adapter > Roster::adapter( EntityId id ) const {
   if( Adapter * found = find( id ) ) return found;
   if( id >= ( id & ofPeer ? nextOfPeer_ : nextId_ ) )
      throw AttrLogRecordException( "unknown entity identifier " + std::to_string( id ) );
   return {};
}

Ptr< Entity > Roster::entity( EntityId id ) const {
   Ptr< Adapter > adapter = this->adapter( id );
   return adapter ? adapter->notifier() : nullptr;
}

void Roster::passOver( EntityId id ) {
   if( !isNew( id ) ) return;
   passedOver_.insert( id );
   nextOfPeer_ += idStep;
}

bool Roster::isPassedOver( EntityId id ) const { return passedOver_.contains( id ); }

void Roster::refuse( EntityId id ) {
   if( !isNew( id ) ) return;
   nextOfPeer_ += idStep;
   demuxer_.schedule().notice( id, Control::ended, 1 );
}

// --- entities on the stream, and on the way to it

Adapter & Roster::adapterOf( Entity const & entity ) {
   if( Adapter * adapter = Adapter::find( entity, *demuxer_.out() ) ) return *adapter;
   all_.push_back( new Adapter( const_cast< Entity & >( entity ), demuxer_ ) );
   all_.back()->placeInRoster = all_.size() - 1;
   return *all_.back();
}

std::pair< Adapter *, Item > Roster::membership( Entity const & entity ) const {
   Adapter * owner = entity.owner() ? Adapter::find( *entity.owner(), *demuxer_.out() ) : nullptr;
   if( !owner || !owner->entityId() ) return {};
   Place const p = owner->type().place( entity.parentAttrId() );
   if( p == KivType::notLogged ) return {};
   return { owner, { p, owner->entity().members( *owner->type().logged[ p ] ).keyOf( entity ) } };
}

void Roster::bind( Adapter & adapter, EntityId id, Standing::State state ) {
   blocks_[ id & ~inBlock ][ placeInBlock( id ) ] = &adapter;
   ( id & ofPeer ? nextOfPeer_ : nextId_ ) += idStep;
   Standing standing = adapter.standing();
   if( !standing.id ) {
      standing.state = state;
      standing.id = id;
   } else { // the first is that of the end that offers the entity
      standing.secondId = standing.isCopy() ? std::exchange( standing.id, id ) : id;
   }
   adapter.standingIs( standing );
   adapter.sender().appeared();
   if( adapter.sender().isDue() ) demuxer_.schedule().add( adapter );
}

void Roster::expect( Ptr< Entity > const & copy ) {
   copies_.emplace( describeArguments( *copy ), copy );
   expectTree( *copy );
}

void Roster::expectTree( Entity & copy ) {
   Adapter & adapter = adapterOf( copy );
   if( adapter.isOnStream() ) return;
   adapter.standingIs( { Standing::expected } );
   Adapter::eachOwned( copy, [ this ]( Entity & member ) { expectTree( member ); } );
}

bool Roster::isExpected( Entity const & entity ) const {
   Adapter const * adapter = Adapter::find( entity, *demuxer_.out() );
   if( adapter && adapter->standing().state != Standing::absent )
      return adapter->standing().state == Standing::expected;
   return entity.owner() && isExpected( *entity.owner() );
}

Ptr< Entity > Roster::copyFor( Entity const & announced ) {
   if( copies_.empty() ) return {};
   auto found = copies_.find( describeArguments( announced ) );
   if( found == copies_.end() ) return {};
   Ptr< Entity > copy = std::move( found->second );
   copies_.erase( found );
   // it may be on the stream already, for another reason
   return adapterOf( *copy ).entityId() ? nullptr : copy;
}

// --- entities that leave

void Roster::leave( Adapter & adapter ) {
   Ptr< Adapter > self = &adapter;
   Ptr< Entity > entity = adapter.notifier();
   adapter.eachMember( [ this ]( Adapter & member ) { leave( member ); } );
   if( adapter.entityId() ) moved_[ entity.get() ] = Moved::hasLeft;
   dropIds( adapter );
   reset( adapter );
}

void Roster::end( Adapter & adapter ) {
   Ptr< Adapter > self = &adapter;
   bool const isLost = !adapter.entityId() && adapter.sender().isMounted();
   all_.back()->placeInRoster = adapter.placeInRoster; // the last one takes its place
   std::swap( all_[ adapter.placeInRoster ], all_.back() );
   all_.pop_back();
   moved_.erase( &adapter.entity() );
   dropIds( adapter );
   adapter.detach();
   if( isLost ) // last: who receives the line may drop the connection
      trace( 0, "mount", adapter.entity().fullName(),
             " has ended before it was offered: nobody holds it" );
}

// The identifier that this end writes goes last.
void Roster::dropIds( Adapter & adapter ) {
   Standing const before = adapter.standing();
   for( EntityId id : { before.secondId, before.id } )
      if( erase( id ) ) demuxer_.schedule().notice( id, Control::ended );
}

void Roster::reset( Adapter & adapter ) {
   adapter.standingIs( {} );
   adapter.sender().clear();
   adapter.receiver().clear();
   if( adapter.sender().isAwaited() ) demuxer_.schedule().announceLater( adapter );
}

// What both ends have made may have ended under one of its identifiers, and stand under the other.
// What was sent under the first is void then: it is sent again.
void Roster::endedAtPeer( EntityId id, bool refused ) {
   passedOver_.erase( id );
   Ptr< Adapter > adapter = find( id );
   if( !adapter ) return;
   Ptr< Entity > held = adapter->notifier(); // perhaps by the peer alone
   erase( id );
   Standing standing = adapter->standing();
   if( !standing.secondId ) {
      bool isOffered = refused && adapter->sender().isMounted();
      reset( *adapter );
      if( refused ) moved_[ held.get() ] = Moved::hasLeft;
      if( isOffered ) adapter->sender().offer( true );
      return;
   }
   EntityId other = std::exchange( standing.secondId, noId );
   if( id == standing.id ) standing.id = other;
   adapter->standingIs( standing );
   adapter->sender().repeat();
   if( standing.isCopy() ) adapter->receiver().askForAll();
}

void Roster::lostOwner( Adapter & adapter ) {
   if( adapter.entityId() ) return;
   adapter.standingIs( {} );
   if( adapter.sender().isAwaited() ) demuxer_.schedule().announceLater( adapter );
}

void Roster::separate( Entity & entity ) {
   Adapter::eachOwned( entity, [ this ]( Entity & member ) { separate( member ); } );
   Adapter * adapter = Adapter::find( entity, *demuxer_.out() );
   if( !adapter || !adapter->standing().isNamedByPeer() ) return;
   Standing const & standing = adapter->standing();
   EntityId id = standing.id & ofPeer ? standing.id : standing.secondId;
   endedAtPeer( id );
   demuxer_.schedule().notice( id, Control::ended );
   // The peer offers a member again. What has no owner goes from here, if something refers to it.
   if( !standing.id && entity.owner() ) adapter->standingIs( { Standing::expected } );
   bool isReferredTo = entity.references() > 1; // not by its owner alone
   if( isReferredTo ) moved_[ &entity ] = Moved::isAnother;
}

void Roster::followReferences() {
   if( moved_.empty() ) return;
   auto const moved = std::exchange( moved_, {} );
   std::vector< Ptr< Adapter > > madeFromAnother;
   for( Ptr< Adapter > const & adapter : std::vector( all_ ) ) { // getters may change them
      if( !adapter->entityId() ) continue;
      Sender & sender = adapter->sender();
      Receiver const & receiver = adapter->receiver();
      sender.eachReference( [ & ]( Item const & item, Entity const & referred ) {
         auto found = moved.find( &referred );
         // Old state is replaced or reset by the transfer.
         if( found == moved.end() || receiver.isOldState( item ) ) return;
         if( found->second == Moved::hasLeft ) sender.markDue( item );
         else if( !sender.isNewer( item ) ) receiver.ask( item );
      } );
      Entity const & entity = adapter->entity();
      auto isAnother = [ & ]( Attribute const * a ) {
         if( !a->reference || a->write ) return false;
         auto found = moved.find( a->reference( entity ) );
         return found != moved.end() && found->second == Moved::isAnother;
      };
      if( std::ranges::any_of( adapter->type().madeFrom, isAnother ) )
         madeFromAnother.push_back( adapter );
   }
   for( Ptr< Adapter > const & adapter : madeFromAnother ) renew( *adapter );
}

// A constructor argument is another entity at the peer, and cannot be set. The end that offers the
// member announces it anew.
void Roster::renew( Adapter & adapter ) {
   Ptr< Entity > const member = adapter.notifier(); // null if it has ended with the one before
   if( !member ) return;
   auto const [ owner, item ] = membership( *member );
   if( !owner ) return;
   if( owner->standing().isCopy() ) {
      separate( *member );
      owner->receiver().ask( item );
   } else {
      leave( adapter );
      owner->sender().markDue( item );
   }
}

void Roster::clear() {
   // Entities may end with their adapters: when all of these have gone.
   std::vector< Ptr< Entity > > entities;
   blocks_.clear();
   passedOver_.clear();
   for( Ptr< Adapter > const & adapter : std::exchange( all_, {} ) ) {
      entities.push_back( adapter->notifier() );
      adapter->detach();
   }
   copies_.clear();
}

// --- constructor arguments

void Roster::writeArguments( Entity const & entity, Out & into ) const {
   for( Attribute const * a : entity.info().type()->madeFrom ) {
      if( !a->reference ) {
         a->encode( entity, into );
         continue;
      }
      Entity const * referred = a->reference( entity );
      Adapter const * adapter = referred ? Adapter::find( *referred, *demuxer_.out() ) : nullptr;
      writeId( into, adapter ? adapter->entityId() : noId );
   }
}

Ptr< Entity > Roster::asNew( Entity const & entity ) {
   TypeInfo const & type = entity.info();
   auto const & madeFrom = type.type()->madeFrom;
   // An entity among the arguments may have no identifier here.
   if( std::ranges::any_of( madeFrom,
                            []( Attribute const * a ) { return a->reference != nullptr; } ) )
      return valueOf< Ptr< Entity > >( *type.construct( argumentsOf( entity ) ) );
   Out arguments; // the fastest way
   for( Attribute const * a : madeFrom ) a->encode( entity, arguments );
   In in( arguments.buffer().view() );
   return type.create( in );
}

} // namespace Kiv::NboAttrLog
