// The attribute log: replicates entities over a connected stream socket. A program hands over the
// socket, mounts the entities that it offers, is called with those that the peer offers, and calls
// handleReadable() and handleWritable() when its event loop says so. Nothing here blocks.
//
// How it works inside:
//
// Each entity on the stream has an Adapter, which observes it. The adapter's Sender notes what the
// peer does not have yet, and writes it; its Receiver applies what arrives. The Schedule decides
// what is written next. The Roster maps identifiers to entities.
//
// A change. A setter notifies the adapter, and the sender writes a record with the new value to
// memory: at once, if there is room. Else the attribute is marked as due, and the schedule gives
// the adapter a pass, which writes the latest value of all that is due. handleWritable() runs the
// passes and sends what has been written. At the other end the receiver calls the same setter. Its
// notification reaches the adapter there, too, but is not sent back on this connection.
//
// An entity gets on the stream by a record with its type, its constructor arguments and its
// identifier. For a member, that is a record of its owner's collection. A reference is sent when
// its target is on the stream; other attributes do not wait for that.
//
// A whole state. mount() schedules a pass that announces the entity and writes "mounted", then each
// attribute that differs from that of a new entity, and the members with theirs. What these refer
// to is announced behind that, with its own state. When all this has been written, "complete" is.
// The other end calls onEntity at "mounted" and onComplete at "complete". If it has a copy from
// before, it lists what that holds. An attribute or member is taken off this list when it arrives
// or is changed there. What is still listed at "complete" is reset.
#pragma once

#include <kiv/attrlog/Roster.h>
#include <kiv/attrlog/Schedule.h>

namespace Kiv {
class TraceHandle;
}

namespace Kiv::NboAttrLog {

// What cannot be sent is traced there, at level 0, which is on from the start.
extern TraceHandle const trace;

class Demuxer : public PtrInterface {
public:
   // Owns the socket from now on, makes it non-blocking, and keeps it from child processes.
   explicit Demuxer( int socket, String8 peerName = {} );

   // Readable when the peer has closed, too; -1 once handleReadable() has returned false.
   int socket() const { return socket_; }
   String8 peerName() const { return peerName_; }
   Ptr< Out > const & out() const { return out_; }

   // Offers an entity to the peer, with all that it owns and refers to, whoever owns that. The
   // caller must keep it alive. Returns its adapter, or null when the connection has gone.
   Ptr< Adapter > mount( Ptr< Entity > const & );
   // Takes it off the stream again, with all that it owns. The peer keeps what it has, as its own.
   // If it is mounted again, the peer makes a new object. References there are set to that, but not
   // constructor arguments.
   void unmount( Ptr< Entity > const & );

   // Called with each entity that the peer mounts, before its state arrives. It lives at least as
   // long as the peer's own.
   std::function< void( Ptr< Entity > const & ) > onEntity;
   // Called when all its state is there, with all that it owns and refers to. Only references into
   // what this end offers may still be missing, while that is on its way to the peer.
   std::function< void( Ptr< Entity > const & ) > onComplete;

   // Hands over a copy from an earlier connection, with all that it owns: before anything is read
   // from this one. When the peer offers an entity of the same type, made from the same arguments,
   // the copy is used for it: it gets the peer's state, and its observers are called for what
   // differs. What is changed in it from now on is sent, except in members that the peer has
   // removed. An entity that it refers to, and that has no owner, is replaced by a new object,
   // unless it is handed over, too.
   void takeUp( Ptr< Entity > const & );

   // Reads and applies what has arrived. Returns false when the peer has closed. A bad record does
   // not keep back the others: all are handled, then the first error is thrown.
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
   // Writes how many of the peer's records have been read: the first time in any case, then if
   // changes of what is offered here were among them.
   void acknowledge() {
      if( owesAcknowledgement_ ) writeAcknowledgement();
   }
   // Has handleReadable() throw the exception that is being handled, unless there was one before.
   void noteError();

protected:
   ~Demuxer() override;

private:
   // A record with its header taken apart.
   struct Frame {
      Frame( std::string_view bytes, Demuxer * );
      EntityId id;
      AttributeId attribute;
      In payload;
      EntityId announced = noId; // what it announces, if it does
   };

   void close();
   bool isClosed() const { return !out_->demuxer(); }
   // If so, a getter or a receiver of trace lines is calling: nothing may be read or sent now.
   bool isWriting() const { return isWriting_ || out_->isInRecord(); }
   void handleFrames();
   void handleFrame( std::string_view frame );
   void handleOrphan( In & );
   void writeAcknowledgement();

   int socket_;
   String8 const peerName_;
   Ptr< Out > const out_;
   Roster roster_{ *this };
   Schedule schedule_{ *out_ };

   Buffer in_;
   U64 skip_ = 0; // what is still to come of an oversized frame
   bool isReading_ = false;
   bool isWriting_ = false;
   bool isBroken_ = false; // nothing more can be sent
   std::exception_ptr firstError_;
   U32 unknownEnums_ = 0;

   U64 read_ = 0; // records of the peer
   U64 acknowledged_ = 0; // the number in the last acknowledgement
   bool owesAcknowledgement_ = true; // at first, so that the peer counts on it
};

} // namespace Kiv::NboAttrLog
