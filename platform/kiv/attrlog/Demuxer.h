// The attribute log: replicates entities over a connected stream socket. A program hands over the
// socket, mounts the entities that it offers, hears of those that the peer offers, and calls
// handleReadable() and handleWritable() when its event loop says so. Nothing here blocks.
#pragma once

#include <kiv/attrlog/Adapter.h>

#include <deque>
#include <functional>
#include <unordered_map>

namespace Kiv::NboAttrLog {

class Demuxer : public PtrInterface {
public:
   // Owns the socket from now on and makes it non-blocking.
   explicit Demuxer( int socket, String8 peerName = {} );

   int socket() const { return socket_; } // -1 once the peer has closed
   String8 peerName() const { return peerName_; }
   Ptr< Out > const & out() const { return out_; }

   // Offers an entity to the peer, with all that it owns and refers to; its adapter, or null when
   // the connection has gone.
   Ptr< Entity::KivNboAttrLogSa > mount( Ptr< Entity > const & );
   // Takes it off the stream again, with all that it owns. The peer keeps what it has, as its own.
   void unmount( Ptr< Entity > const & );
   // Called with each entity that the peer offers, as it was made: its state follows. It lives at
   // least as long as the peer's own. After a reconnection it is the one that an earlier connection
   // to a peer of this name has left behind, if that was made from the same arguments and still
   // lives.
   std::function< void( Ptr< Entity > const & ) > onEntity;

   // Reads and applies what has arrived; false when the peer has closed. One bad record does not
   // keep the others back: all are handled, then the first error is raised.
   bool handleReadable();
   // Sends what the socket takes.
   void handleWritable();
   // Whether handleWritable() has something to do.
   bool outputPending() const;

   U32 unknownEnums() const { return unknownEnums_; }
   void unknownEnumsInc( U32 by ) { unknownEnums_ += by; }

   // --- for the adapters

   using Adapter = Entity::KivNboAttrLogSa;

   // Null for none and for one that has ended; one never seen is an error.
   Ptr< Entity > entity( EntityId id ) const;
   // Whether the identifier can be that of an entity that the peer announces now.
   bool isNew( EntityId id ) const { return id & 1 && id & ofPeer && id > newestOfPeer_; }
   // Binds an entity that the peer has announced to its new identifier.
   Ptr< Adapter > adopt( EntityId, Entity &, U32 flags );

   EntityId nextId() const { return nextId_; }
   // Binds the adapter to the identifier that its announcement carries.
   void reactorIs( EntityId, Adapter & );
   // The adapter leaves; the peer is told, unless it knows.
   void reactorDel( Adapter &, bool tellPeer );

   // Tells the peer that its entity has ended; or that a reference in the attribute was to one that
   // had.
   void tell( EntityId, AttributeId lostReference = 0 );

   // Runs the adapter's pass when there is room.
   void schedule( Adapter & );
   // References that wait for an entity are tried again: it has appeared, or lost its owner.
   void retryWaiting() { retry_ = true; }
   bool idle() const { return queue_.empty() && !( retry_ && waiting_.size() ); }
   // Whether an earlier connection to this peer has left the entity behind: it may be offered
   // again.
   bool isLeftBehind( Entity const & ) const;

protected:
   ~Demuxer() override;

private:
   void close();
   void runPasses();
   void handleFrames();
   void handleFrame( std::string_view frame );
   void handleOrphan( In & );
   Ptr< Adapter > adapter( EntityId ) const;
   std::string offerName( Entity const & ) const;
   template< class F > void guarded( F );

   int socket_;
   String8 const peerName_;
   Ptr< Out > const out_;
   Buffer in_;
   U64 skip_ = 0; // what is still to come of an oversized frame
   bool reading_ = false;
   bool peerReads_ = true;
   std::exception_ptr firstError_;
   U32 unknownEnums_ = 0;

   std::unordered_map< EntityId, Ptr< Adapter > > adapters_;
   EntityId nextId_ = firstId;
   EntityId newestOfPeer_ = 0;
   std::deque< std::pair< EntityId, AttributeId > > notices_; // to tell, in this order

   std::deque< Ptr< Adapter > > queue_; // their passes are due
   std::vector< Ptr< Adapter > > waiting_; // for entities to appear on the stream
   bool retry_ = false; // they have another turn when the queue is empty,
   bool last_ = false; // and this is it
};

} // namespace Kiv::NboAttrLog
