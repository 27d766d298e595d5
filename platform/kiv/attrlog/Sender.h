// Sends what an adapter has to send of its entity: each change at once if that may be, else as soon
// as there is room; and the whole state, when the peer does not have the entity yet.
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

// A container that most adapters never need: it costs them a pointer. It is made when something is
// put into it, with * or ->.
template< class C > class Seldom {
public:
   bool empty() const { return !all_ || all_->empty(); }
   auto begin() const { return all_ ? all_->begin() : typename C::iterator(); }
   auto end() const { return all_ ? all_->end() : typename C::iterator(); }
   // Of a map: the value under the key, or null.
   template< class M = C > typename M::mapped_type * at( typename M::key_type const & key ) const {
      if( empty() ) return nullptr;
      auto found = all_->find( key );
      return found != all_->end() ? &found->second : nullptr;
   }

   C & operator*() { return all_ ? *all_ : *( all_ = std::make_unique< C >() ); }
   C * operator->() { return &**this; }

private:
   std::unique_ptr< C > all_;
};

class Sender {
public:
   explicit Sender( Adapter & adapter ) : self_( adapter ) {}
   Sender( Sender const & ) = delete;

   // --- changes

   // The item has changed here.
   void changed( Item const & );
   // Has a pass send the item, with its value at that time. With "hasChanged", it was changed here,
   // not only asked for.
   void markDue( Item const &, bool hasChanged = false );
   // The peer has the member already. If it has to remove another one, this writes that first, even
   // while output is off: behind the acknowledgement of its own member, the peer would take it for
   // the removal of that.
   void markKnown( Item const & );
   // Sends what stands here in place of what the peer has sent.
   void sendBack( Item const & );
   // The peer has dropped records about the entity: sends their items again.
   void repeat();

   // --- the whole state

   // Has a pass send it. If "mounted", the peer calls onEntity and onComplete.
   void offer( bool mounted );
   bool isMounted() const { return isMounted_; }
   // Has the owner announce the entity; false if that is not on the stream.
   bool comesWithOwner();
   // A record of the owner, from here or from the peer, has announced the entity under that
   // identifier. Sends what the peer does not have with that.
   void announced( EntityId, Sender const & owner );

   // --- turns

   // Whether something is to be sent as soon as there is room.
   bool isDue() const { return hasChanges() || !collections_.empty() || offer_ != Offer::none; }
   // Whether something has become due behind the last pass.
   bool hasChanges() const { return due_.any(); }
   // Sends what is due, once through; false when there is no room for the rest.
   bool pass();
   // Whether the next pass belongs to the transfers under way: they end after it.
   bool isInTransfer() const { return passesInTransfer_; }
   // Ends the transfers of the entity and of its collections. There must be room.
   void endTransfer();
   // What the schedule has queued; only the schedule changes it.
   struct {
      bool pass = false;
      bool end = false;
   } scheduled;

   // --- crossing changes

   // Whether this is a copy, and the peer has not acknowledged its last change of the item. False
   // for what this end offers.
   bool isNewer( Item const & ) const;
   // The same for a member's removal.
   bool hasRemoved( Item const & ) const;

   // --- references

   void eachReference( std::function< void( Item const &, Entity const & ) > const & ) const;
   // Whether records wait until this entity is on the stream.
   bool isAwaited() const { return !awaitedBy_.empty(); }
   void appeared();

   // The entity has left the stream.
   void clear();
   // The entity has ended.
   void end();

private:
   enum class Sent {
      written, // or there is nothing to write
      noRoom,
      awaits, // the record must name an entity that is not on the stream yet
      never // too long for any record, or of a type that cannot be sent
   };
   // The transfer of the whole state.
   enum class Offer : U8 { none, due, open };
   // What is still to be sent of a collection. A pass goes through it in the order of the keys.
   struct CollectionOut {
      // Of all members.
      enum : U8 {
         none,
         due,
         open, // the pass goes through all members, not only through the changes
         passed // all are written; at the commit marker, the peer removes the others that it has
      } transfer = none;
      bool isNew = false; // the peer has nothing there: no markers are needed
      LogKey last; // where the pass stands
      std::map< LogKey, bool > changes; // whether the peer has to remove its member first
   };
   // The numbers of the last records about an item.
   struct Written {
      U64 change = 0, removal = 0;
   };

   Roster & roster() const;
   Schedule & schedule() const;
   Out & out() const;
   Attribute const & attribute( Place ) const;
   Members const & members( Place ) const;

   void tidy();
   void markState( bool whole );
   void joinTransfers();

   Sent reach( Item const &, Entity const & );
   bool reachArguments( Item const &, Entity const & );
   void await( Item const &, Sender & );
   void stopWaiting( Item const & );

   Sent announce();
   Sent send( Item const & );
   bool sendChanges();
   Sent sendCollection( Place, CollectionOut & );
   LogKey next( Place, CollectionOut const & ) const;
   Sent sendMember( Item const &, CollectionOut & );
   bool prepare();
   template< class F > Sent write( AttributeId, F payload, U32 announcementWord = 0 );
   void wrote( Item const &, bool isRemoval = false );
   Sent sendValue( Item const & );
   Sent sendInPieces( Item const &, std::string_view value );
   Sent sendReference( Item const &, Entity const * );
   Sent sendOwned( Item const &, Entity & member );
   Sent sendRemoval( Item const & );
   // These do not ask for room.
   void commit( Place, CollectionOut & );
   void writeMarker( Place, Marker );
   void writeSyncMode( SyncMode );
   void writeLater( Item const & );
   Sent tooLong( AttributeId ) const;

   Adapter & self_;
   Offer offer_ = Offer::none;
   bool isMounted_ = false;
   U8 passesInTransfer_ = 0; // how many of the next ones
   Place next_ = 0; // where the pass stands
   std::bitset< KivType::maxLogged > due_;
   Seldom< std::map< Place, CollectionOut > > collections_; // with members that are due
   // Of a copy, at least while the peer may not have read it.
   Seldom< std::map< Item, Written > > written_;
   std::size_t enoughWritten_ = 8;
   Seldom< std::map< Item, Sender * > > awaits_;
   Seldom< std::set< std::pair< Sender *, Item > > > awaitedBy_;
};

} // namespace Kiv::NboAttrLog
