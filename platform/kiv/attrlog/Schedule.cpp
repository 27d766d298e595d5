#include <kiv/attrlog/Demuxer.h>

namespace Kiv::NboAttrLog {

void Schedule::add( Adapter & adapter ) {
   Standing const & standing = adapter.standing();
   if( adapter.sender().scheduled.pass || standing.state == Standing::expected ||
       ( standing.id && adapter.isMuted() ) )
      return;
   adapter.sender().scheduled.pass = true;
   queue_.push_back( &adapter );
   if( adapter.sender().isInTransfer() ) prolongTransfers();
}

// While the peer does not read, many may end before their turn: they must not cost memory.
void Schedule::announceLater( Adapter & adapter ) {
   referred_.push_back( &adapter );
   if( referred_.size() < enoughReferred_ ) return;
   std::erase_if( referred_, []( auto const & a ) { return !a->notifier(); } );
   enoughReferred_ = 2 * referred_.size() + 8;
}

void Schedule::endTransferLater( Adapter & adapter ) {
   if( !std::exchange( adapter.sender().scheduled.end, true ) ) transfers_.push_back( &adapter );
}

void Schedule::notice( EntityId id, AttributeId control, std::optional< U32 > number,
                       std::string const & key ) {
   // A peer that does not read must not cost memory without end: it is asked for whole collections.
   constexpr std::size_t enough = 1 << 15;
   bool const isCrowded = control == Control::due && notices_.size() > enough;
   if( !id || !out_.demuxer() || ( isCrowded && notices_.size() > 2 * enough ) ) return;
   Out payload;
   if( number ) write( payload, *number );
   if( !isCrowded ) payload.buffer().append( key );
   Notice notice{ id, control, std::string( payload.buffer().view() ), passes_ + queue_.size() };
   if( notices_.empty() || !notices_.back().isSameAs( notice ) )
      notices_.push_back( std::move( notice ) );
}

void Schedule::run() {
   while( out_.hasSufficientBuffer() ) {
      bool const isStateSent = passes_ >= endOfTransfers_;
      if( !notices_.empty() && notices_.front().afterPasses <= passes_ ) sendNotice();
      else if( isStateSent && !referred_.empty() ) announceReferred();
      else if( isStateSent && !transfers_.empty() ) endTransfer();
      else if( queue_.empty() || !runPass() ) return;
   }
}

void Schedule::sendNotice() {
   Notice const & notice = notices_.front();
   Record record( out_, notice.id, notice.control );
   out_.buffer().append( notice.payload );
   record.commit();
   notices_.pop_front();
}

// They may have come with their owners meanwhile, or because they are mounted.
void Schedule::announceReferred() {
   for( Ptr< Adapter > const & adapter : std::exchange( referred_, {} ) )
      if( !adapter->entityId() && adapter->notifier() && adapter->sender().isAwaited() )
         add( *adapter );
}

void Schedule::endTransfer() {
   Ptr< Adapter > adapter = transfers_.front();
   if( adapter->notifier() ) adapter->sender().endTransfer();
   adapter->sender().scheduled.end = false;
   transfers_.pop_front();
}

bool Schedule::runPass() {
   Ptr< Adapter > adapter = queue_.front();
   if( adapter->notifier() && !adapter->sender().pass() ) return false;
   queue_.pop_front();
   ++passes_;
   adapter->sender().scheduled.pass = false;
   // What has changed behind the pass waits until all others have had theirs.
   if( adapter->entityId() && adapter->sender().hasChanges() ) add( *adapter );
   return true;
}

void Schedule::clear() {
   queue_.clear();
   referred_.clear();
   transfers_.clear();
}

} // namespace Kiv::NboAttrLog
