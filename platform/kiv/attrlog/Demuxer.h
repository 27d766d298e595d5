// The attribute log: replicates entities over a connected stream socket. A program hands over the
// socket, mounts the entities that it offers, hears of those that the peer offers, and calls
// handleReadable() and handleWritable() when its event loop says so. Nothing here blocks.
#pragma once

#include <kiv/attrlog/Adapter.h>

#include <deque>
#include <functional>
#include <unordered_map>

namespace Kiv {
class TraceHandle;
}

namespace Kiv::NboAttrLog {

// What cannot be sent is told there; level 0 is on from the start.
extern TraceHandle const trace;

class Demuxer : public PtrInterface {
public:
   // Owns the socket from now on, makes it non-blocking, and keeps it from child processes.
   explicit Demuxer( int socket, String8 peerName = {} );

   // Readable as soon as the peer has closed, and -1 once handleReadable() has said so.
   int socket() const { return socket_; }
   String8 peerName() const { return peerName_; }
   Ptr< Out > const & out() const { return out_; }

   // Offers an entity to the peer, with all that it owns and refers to, whoever owns that; its
   // adapter, or null when the connection has gone. Who offers an entity keeps it alive.
   Ptr< Adapter > mount( Ptr< Entity > const & );
   // Takes it off the stream again, with all that it owns. The peer keeps what it has, as its own.
   void unmount( Ptr< Entity > const & );

   // Called with each entity that the peer mounts, as it was made: its state follows. It lives at
   // least as long as the peer's own.
   std::function< void( Ptr< Entity > const & ) > onEntity;
   // Called when all has arrived that the entity held, with all that it owns and refers to: nothing
   // older is on its way.
   std::function< void( Ptr< Entity > const & ) > onComplete;

   // Hands over a copy that an earlier connection has left behind, with all that it owns. When the
   // peer offers an entity of the same type, made from the same arguments, that is this one again:
   // it takes on the peer's state, and its observers hear of what differs. What is changed from now
   // on counts, but for members that the peer has no more. What the copy refers to and nobody owns
   // is another object afterwards, unless it is handed over, too.
   void takeUp( Ptr< Entity > const & );

   // Reads and applies what has arrived; false when the peer has closed. One bad record does not
   // keep the others back: all are handled, then the first error is raised.
   bool handleReadable();
   // Sends what the socket takes.
   void handleWritable();
   // Whether handleWritable() has something to do.
   bool outputPending() const;

   U32 unknownEnums() const { return unknownEnums_; }
   void unknownEnumsInc( U32 by ) { unknownEnums_ += by; }

protected:
   ~Demuxer() override;

private:
   // The adapters do the work.
   friend class Entity::KivNboAttrLogSa;
   friend class Sender;
   friend class Receiver;
   friend class In;

   // Whether any peer can know the entity: a module lists its type.
   static bool canTravel( Entity const & );
   // Null for none and for one that is not here; one never announced is an error.
   Ptr< Entity > entity( EntityId ) const;
   // Whether the identifier can be that of an entity that the peer announces now.
   bool isNew( EntityId id ) const { return id == nextOfPeer_; }
   // Whether the peer has announced an entity of that identifier that could not be made here.
   bool isPassedOver( EntityId ) const;

   // The entity's adapter, made if need be. It is on the stream once it has an identifier.
   Adapter & adapterOf( Entity const & );
   // That of what owns the entity, if it is on the stream; else null.
   Adapter * ownerOf( Entity const & ) const;
   EntityId nextId() const { return nextId_; }
   // Puts the entity on the stream, under this or the peer's next identifier. One that is there
   // already has two from then on.
   void bind( Adapter &, EntityId );
   // The same for a member that the peer has announced, or for what stands for it here.
   void adopt( EntityId, Entity &, Entity const & announced, Adapter & owner );
   // The entity is no longer the one that the peer knows under its own identifier.
   void separate( Entity & );
   // The entity has ended.
   void end( Adapter & );

   // Whether the peer is about to offer the entity, or what owns it.
   bool isExpected( Entity const & ) const;

   // Runs the adapter's pass when there is room.
   void schedule( Adapter & );
   // Announces an entity that records wait for, unless something else brings it first.
   void announceLater( Adapter & adapter ) { unowned_.push_back( &adapter ); }
   // Ends the adapter's transfers when all that belongs to them has been sent.
   void settleLater( Adapter & );
   // The transfers that begin now are ended together: their number.
   U32 transfer() const { return transfer_; }
   // Whether nothing else is to be sent before a change.
   bool idle() const { return queue_.empty() && unowned_.empty() && unsettled_.empty(); }

   // Tells the peer something about the entity of that identifier, behind what is due now.
   void tell( EntityId, AttributeId control, std::optional< U32 > about = {},
              std::string const & key = {} );

   // Tells the peer how many of its records have been read, if some were changes of what is offered
   // here.
   void tellRead() {
      if( owesRead_ ) writeRead();
   }
   void writeRead();
   // The adapter hears when the peer has read the record just written.
   void awaitReading( Adapter &, Item const & );
   bool isUnread( U64 record ) const { return readByPeer_ && record > *readByPeer_; }

   // The entity's constructor arguments, as the peer reads them or as this end does.
   void writeArguments( Entity const &, Out & into, bool forPeer ) const;
   // A new entity made from the same arguments.
   Ptr< Entity > asNew( Entity const & );

   struct Unread {
      U64 record;
      Ptr< Adapter > adapter;
      Item item;
   };
   struct Notice {
      EntityId id;
      AttributeId control;
      std::string payload;
      U64 place; // in the queue

      bool saysTheSame( Notice const & other ) const {
         return id == other.id && control == other.control && payload == other.payload;
      }
   };

   void expect( Entity & );
   void leave( Adapter &, bool tellPeer );
   void forget( Adapter &, bool tellPeer );
   void endedAtPeer( EntityId );
   void close();
   void runPasses();
   void announceUnowned();
   void sendNotice();
   void followReferences();
   void handleFrames();
   void handleFrame( std::string_view frame );
   void handleOrphan( In & );
   void handleRead( In & );
   template< class F > void guarded( F );

   int socket_;
   String8 const peerName_;
   Ptr< Out > const out_;
   Buffer in_;
   U64 skip_ = 0; // what is still to come of an oversized frame
   bool reading_ = false;
   bool isDeaf_ = false; // the peer takes nothing more
   bool closed_ = false;
   std::exception_ptr firstError_;
   U32 unknownEnums_ = 0;

   U64 read_ = 0; // records of the peer
   U64 toldRead_ = 0; // of which it knows
   bool owesRead_ = true; // at first, so that the peer knows that it will hear of them
   std::optional< U64 > readByPeer_; // none from an older peer, which never says so
   std::deque< Unread > unread_;

   std::unordered_map< EntityId, Ptr< Adapter > > adapters_; // null for what is passed over
   std::unordered_map< Adapter *, Ptr< Adapter > >
      absent_; // of entities that are not on the stream
   EntityId nextId_ = firstId;
   EntityId nextOfPeer_ = firstId | ofPeer;
   std::multimap< std::string, Ptr< Entity > > copies_; // to be taken up

   std::deque< Ptr< Adapter > > queue_; // their passes are due
   U64 passes_ = 0; // that have been run to their end
   U32 transfer_ = 1;
   U32 transfersDue_ = 0; // passes in the queue that belong to it
   std::vector< Ptr< Adapter > > unowned_;
   std::deque< Ptr< Adapter > > unsettled_;
   std::deque< Notice > notices_;
   bool hasLeft_ = false; // there may be references to entities that have left the stream
};

} // namespace Kiv::NboAttrLog
