// The attribute log: replicates entities over a connected stream socket. A program hands over the
// socket, mounts the entities that it offers, hears of those that the peer offers, and calls
// handleReadable() and handleWritable() when its event loop says so. Nothing here blocks.
#pragma once

#include <kiv/AttrLogAdapter.h>

#include <deque>
#include <functional>
#include <unordered_map>

namespace Kiv::NboAttrLog {

class Demuxer : public PtrInterface {
public:
   // Owns the socket from now on and makes it non-blocking.
   explicit Demuxer( int socket, String8 peerName = {} );

   int socket() const { return socket_; }
   String8 peerName() const { return peerName_; }
   Ptr< Out > const & out() const { return out_; }

   // Offers an entity to the peer, with all that it owns.
   Ptr< Entity::KivNboAttrLogSa > mount( Ptr< Entity > const & );
   // Called with each entity that the peer offers. After a reconnection that is the one that an
   // earlier connection has left behind, if it was made from the same arguments and still lives.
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
   Ptr< Entity > entity( EntityId ) const;
   Ptr< Entity > entityIfKnown( EntityId ) const;
   // The adapter leaves; the peer is told, unless it knows.
   void reactorDel( Adapter &, bool tellPeer );
   EntityId nextId() const { return nextId_; }
   // Binds the adapter to the identifier that its announcement carries.
   void reactorIs( EntityId, Ptr< Adapter > const & );
   // Runs the adapter's pass when there is room.
   void schedule( Adapter & );
   bool idle() const { return queue_.empty() && waiting_.empty(); }

protected:
   ~Demuxer() override;

private:
   void close();
   void runPasses();
   void handleFrame( std::string_view frame );
   void handleOrphan( In & );

   int socket_;
   String8 const peerName_;
   Ptr< Out > const out_;
   Buffer in_;
   std::size_t skip_ = 0; // what is still to come of an oversized frame
   U32 unknownEnums_ = 0;

   std::unordered_map< EntityId, Ptr< Adapter > > adapters_;
   EntityId nextId_ = firstId;
   EntityId newestOfPeer_ = 0;
   std::vector< EntityId > ended_;       // the peer is to be told
   std::deque< Ptr< Adapter > > queue_;    // their passes are due
   std::vector< Ptr< Adapter > > waiting_; // for an entity to appear on the stream
};

} // namespace Kiv::NboAttrLog
