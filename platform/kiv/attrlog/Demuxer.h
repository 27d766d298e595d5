// The attribute log: replicates entities over a connected stream socket. A program hands over the
// socket, mounts the entities that it offers, is called with those that the peer offers, and calls
// handleReadable() and handleWritable() when its event loop says so. Nothing here blocks.
//
// How it works inside:
//
// Each entity on the stream has an adapter (Adapter.h), which observes it. The adapter's Sender
// knows what the peer does not have yet; its Receiver applies what arrives. What is written next is
// up to the Schedule, and which entity an identifier stands for, to the Roster.
//
// A change. A setter notifies the adapter, and the sender writes a record with the new value: at
// once, if there is room and nothing is due before, else in a later pass. A pass writes the latest
// value of all that is due. At the other end the receiver calls the same setter. The notification
// that this causes is recognised, and goes back to nobody.
//
// An entity gets on the stream by a record that names its type, its constructor arguments and its
// identifier. For a member, that is a record of its owner's collection. What such a record or a
// reference has to name is announced first; the record waits for that.
//
// A whole state. mount() schedules a pass that announces the entity and sends "mounted", then each
// attribute, members with theirs included. What these refer to follows behind the passes that are
// due by then. When all this has been written comes "complete". The other end calls onEntity at
// "mounted". If it has an older copy, it notes what that holds, strikes off what arrives or is
// changed there meanwhile, and at "complete" sets back what is left. Then it calls onComplete.
#pragma once

#include <kiv/attrlog/Roster.h>
#include <kiv/attrlog/Schedule.h>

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
   // it takes on the peer's state, and its observers are called for what differs. What is changed
   // from now on counts, but for members that the peer has no more. What the copy refers to and
   // nobody owns is another object afterwards, unless it is handed over, too.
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

   // --- for the adapters

   Roster & roster() { return roster_; }
   Schedule & schedule() { return schedule_; }
   // Tells the peer how many of its records have been read, if some were changes of what is offered
   // here.
   void tellRead() {
      if( owesRead_ ) writeRead();
   }
   // handleReadable() raises the error that is being handled, unless there was one before.
   void noteError();

protected:
   ~Demuxer() override;

private:
   void close();
   void handleFrames();
   void handleFrame( std::string_view frame );
   bool handleOwn( AttributeId, In & );
   void handleOrphan( In & );
   void writeRead();

   int socket_;
   String8 const peerName_;
   Ptr< Out > const out_;
   Roster roster_{ *this };
   Schedule schedule_{ *out_ };

   Buffer in_;
   U64 skip_ = 0; // what is still to come of an oversized frame
   bool isReading_ = false;
   bool isDeaf_ = false; // the peer takes nothing more
   bool isClosed_ = false;
   std::exception_ptr firstError_;
   U32 unknownEnums_ = 0;

   U64 read_ = 0; // records of the peer
   U64 toldRead_ = 0; // of which it knows
   bool owesRead_ = true; // at first, so that the peer knows that it will be told
};

} // namespace Kiv::NboAttrLog
