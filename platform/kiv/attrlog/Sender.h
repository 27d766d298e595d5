// What an adapter has to send of its entity: each change at once if that may be, else as soon as
// there is room; and the whole state, when the peer does not know the entity yet.
#pragma once

#include <kiv/Collections.h>
#include <kiv/attrlog/Record.h>

#include <bitset>
#include <functional>
#include <set>

namespace Kiv::NboAttrLog {

using Adapter = Entity::KivNboAttrLogSa;
class Roster;
class Schedule;

// Among the logged attributes of a type.
using Place = unsigned;

// A single attribute, without a key; or the member of a collection.
struct Item {
   Place place;
   LogKey key;
   auto operator<=>( Item const & ) const = default;
};

class Sender {
public:
   explicit Sender( Adapter & adapter ) : self_( adapter ) {}
   Sender( Sender const & ) = delete;

   // --- changes

   // The item has changed here.
   void changed( Item const & );
   // The peer does not have the item as it is here.
   void due( Item const & );
   // It has the member after all.
   void isKnown( Item const & );
   // The peer has sent an item that is not accepted here: it gets that back.
   void setBack( Item const & );
   // What the peer may not have, after all, is due again.
   void repeat();

   // --- the whole state

   // It is due, in a transfer. Of what is "mounted", the peer's program is told.
   void offer( bool mounted );
   bool isMounted() const { return isMounted_; }
   // The entity is on the stream from now on, under that identifier, as part of what its owner
   // sends. What the peer does not know of it follows at once.
   void announced( EntityId, Sender const & owner );

   // --- turns

   // Whether something is to be sent as soon as there is room.
   bool isDue() const { return flow_ || offer_ != Offer::none; }
   // Whether there are changes that no pass has come to.
   bool hasChanges() const { return flow_ && flow_->due.any(); }
   // Sends what is due, once through; false when there is no room for the rest.
   bool pass();
   // Whether the next pass belongs to a transfer.
   bool isInTransfer() const { return isInTransfer_; }
   // Ends the transfers of the entity and of its collections, when all that belongs to them has
   // been sent; false when there is no room.
   bool endTransfer();
   // For the schedule: what it has noted.
   struct {
      bool isDue = false;
      bool isEnding = false;
   } turn;

   // --- crossing changes

   // Of a copy: whether it has the item from this end, which the peer had not read when it sent
   // what arrives now. The end that offers an entity takes what comes.
   bool isNewer( Item const & ) const;
   // The same of a member's removal.
   bool hasRemoved( Item const & ) const;

   // --- references

   void eachReference( std::function< void( Item const &, Entity const & ) > const & ) const;
   // Records wait for this entity to appear on the stream.
   bool isAwaited() const { return !awaitedBy_.empty(); }
   void appeared();

   // The entity has left the stream,
   void clear();
   // or ended.
   void end();

private:
   enum class Sent {
      written, // or nothing to write
      noRoom,
      awaits, // an entity that the record must name: due when that is on the stream
      never // too long for any record, or of a type that no peer can know
   };
   // The transfer of the whole state.
   enum class Offer : U8 { none, due, open };
   // What is still to be sent of a collection. A pass goes through it in the order of the keys.
   struct CollectionOut {
      // Of all members; when the pass is through, the transfer is to be committed.
      enum : U8 { none, due, open, passed } transfer = none;
      bool isNew = false; // to the peer, which has nothing there that might have to go
      LogKey last; // where the pass stands
      std::map< LogKey, bool > changes; // whether the peer's member goes first
   };
   struct Flow {
      std::bitset< KivType::maxLogged > due;
      Place next = 0; // where the pass stands
      std::map< Place, CollectionOut > collections;
   };
   // The last records about an item.
   struct Written {
      U64 change = 0, removal = 0;
   };

   Roster & roster() const;
   Schedule & schedule() const;
   Out & out() const;
   Attribute const & attribute( Place ) const;
   Members const & members( Place ) const;

   Flow & flow();
   CollectionOut const * collection( Place ) const;
   void tidy();
   bool isMarked( Place p ) const { return flow_ && flow_->due[ p ]; }
   void markState( bool whole );
   void joinTransfers();

   Sent reach( Item const &, Entity const & );
   Sent reachArguments( Item const &, Entity const & );
   void await( Item const &, Sender & );
   void stopWaiting( Item const & );

   bool comesWithOwner();
   Sent announce();
   Sent send( Item const & );
   bool sendChanges();
   Sent sendCollection( Place, CollectionOut & );
   LogKey next( Place, CollectionOut const & ) const;
   Sent sendMember( Item const &, CollectionOut & );
   bool prepare();
   template< class F >
   Sent write( AttributeId, F payload, U8 fixedLength = 0, U32 announcementWord = 0 );
   void wrote( Item const &, bool isRemoval = false );
   Sent sendValue( Item const & );
   Sent sendInPieces( Item const &, std::string_view value );
   Sent sendReference( Item const &, Entity const * );
   Sent sendOwned( Item const &, Entity & member );
   Sent sendRemoval( Item const & );
   // These do not ask for room.
   void commit( Place, CollectionOut & );
   void tellMarker( Place, Marker );
   void tellSyncMode( SyncMode );
   void tellLater( Item const & );
   Sent tooLong( AttributeId ) const;

   Adapter & self_;
   Offer offer_ = Offer::none;
   bool isMounted_ = false;
   bool isInTransfer_ = false;
   std::unique_ptr< Flow > flow_; // while something is due
   std::map< Item, Written > written_; // of a copy, as long as the peer may not have read it
   std::size_t enoughWritten_ = 8;
   std::map< Item, Sender * > awaits_;
   std::set< std::pair< Sender *, Item > > awaitedBy_;
};

} // namespace Kiv::NboAttrLog
