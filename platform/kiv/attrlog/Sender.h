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

   // The item has changed here.
   void changed( Item const & );
   // The peer does not have the item as it is here.
   void due( Item const & );
   // It has the member after all.
   void isKnown( Item const & );
   // The same, because what it has sent was not accepted.
   void restore( Item const & );

   // The whole state is due, in a transfer of its own. Of what is "mounted", the peer's program
   // hears.
   void offer( bool mounted );
   bool isMounted() const { return offer_.state && offer_.mounted; }

   // The entity is on the stream from now on, under that identifier. What the peer does not know of
   // it follows at once.
   void announced( EntityId );

   // Output is on again.
   void resume();
   // Whether something is to be sent as soon as there is room.
   bool isDue() const { return flow_ || offer_.state == Offer::due || offer_.state == Offer::open; }
   // Sends what is due; false when there is no room for the rest.
   bool pass();
   // Ends the transfers, when all that belongs to them has been sent; false when there is no room.
   bool settle();

   // Of a copy: whether it has the item from this end, which the peer had not read when it sent
   // what arrives now. The end that offers an entity takes what comes.
   bool isNewer( Item const & ) const;
   // The same of a member's removal.
   bool hasRemoved( Item const & ) const;
   // The peer has read that record about the item.
   void wasRead( Item const &, U64 record );
   // What the peer may not have, after all, is due again.
   void repeat();
   // The references that the entity has.
   void eachReference( std::function< void( Item const &, Entity const & ) > const & ) const;

   // Records wait for this entity to appear on the stream.
   bool isAwaited() const { return !awaitedBy_.empty(); }
   void appeared();
   // References to entities that have left the stream are due when these are back.
   void followReferences();

   // The entity has left the stream.
   void clear();
   // It has ended.
   void end();

private:
   enum class Sent {
      written, // or nothing to write
      noRoom,
      awaits, // an entity that the record must name: due when that is on the stream
      never // too long for any record, or of a type that no peer can know
   };
   struct Offer {
      enum State : U8 { none, due, open, sent } state = none;
      bool mounted = false;
   };
   // What is still to be sent of a collection.
   struct CollectionOut {
      enum : U8 { none, due, open, passed } transfer = none; // of the whole of it
      bool isNew = false; // to the peer, which has nothing there that might have to go
      LogKey last; // that the transfer has passed
      std::map< LogKey, bool > dirty; // whether the peer's member goes first
   };
   struct Flow {
      std::bitset< KivType::maxLogged > due;
      std::map< Place, CollectionOut > collections;
   };

   Demuxer & demuxer() const;
   Out & out() const;
   Attribute const & attribute( Place ) const;

   Flow & flow();
   bool isMarked( Place p ) const { return flow_ && flow_->due[ p ]; }
   void markState( bool whole );

   Sent reach( Item const &, Entity const & );
   Sent reachArguments( Item const &, Entity const & );
   void await( Item const &, Sender & );
   void forget( Item const & );
   bool awaits( Place ) const;

   bool comesWithOwner();
   Sent announce();
   Sent send( Item const & );
   Sent sendCollection( Place, CollectionOut & );
   bool prepare();
   template< class F >
   Sent write( AttributeId, F payload, U8 fixedLength = 0, U32 announcementWord = 0 );
   void wrote( Item const &, bool isRemoval = false );
   Sent sendValue( Item const & );
   Sent sendReference( Item const &, Entity const * );
   Sent sendOwned( Item const &, Entity & member );
   Sent sendRemoval( Item const & );
   // These do not ask for room.
   void tellMarker( Place, Marker );
   void tellSyncMode( SyncMode );
   void tellLater( Item const & );
   Sent tooLong( AttributeId ) const;

   Adapter & self_;
   Offer offer_;
   std::unique_ptr< Flow > flow_; // while something is due
   // The last records about items of a copy, until the peer has read them.
   struct Unread {
      U64 change = 0, removal = 0;
   };
   std::map< Item, Unread > unread_;
   std::map< Item, Sender * > awaits_;
   std::set< std::pair< Sender *, Item > > awaitedBy_;
};

} // namespace Kiv::NboAttrLog
