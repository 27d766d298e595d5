// An entity on one stream: observes it like any other observer, so that its changes are sent, and
// applies through the entity's own operations what the peer sends.
//
// The contract: between two moments at which both directions are drained, one side writes a given
// attribute or collection, and who removes entities also changes the references to them. Then, in
// whatever order and with however little room, both sides agree in every logged attribute once all
// is drained again; each change has gone out at most once, with its latest value; and nothing was
// echoed. Where an entity's own operation makes something else of a value that arrives, or refuses
// it, the other side gets what is kept.
//
// Looking a member up, which makes it, is free to both sides: they have the same one then, each its
// own object. And if both write all the same, they agree in the end: the side that offers an entity
// takes what comes, while a copy keeps what it has changed until the other side has read that.
//
// Demuxer.h tells how a change and a whole state travel.
#pragma once

#include <kiv/attrlog/Receiver.h>

namespace Kiv {

struct ReadOnlyException : Exception {
   using Exception::Exception;
};

namespace NboAttrLog {

// How an entity stands on a stream. Only the roster changes it.
struct Standing {
   enum State : U8 {
      absent, // the peer does not know it, or has made it its own
      expected, // the peer is about to offer it: it is the copy from before
      copy, // the peer offers it, or what owns it
      offered // this end does
   } state = absent;
   EntityId id = noId; // while it is a copy or offered
   // What both ends have made has two identifiers until one of them ends. This end writes the
   // first, and reads both.
   EntityId secondId = noId;

   bool isCopy() const { return state == copy || state == expected; }
   bool isNamedByPeer() const { return ( id | secondId ) & ofPeer; }
};

} // namespace NboAttrLog

class Entity::KivNboAttrLogSa final : public PtrInterface::NotifieeConst {
public:
   enum Flag : U32 {
      readOnly = 0x4, // what is changed here is not sent, but set back to what the peer has
      readOnlyProxy = 0x8, // the same for what the peer changes
      held = 0x20 | 0x100, // either: nothing is sent
      ignoring = 0x2000, // notifications are ignored
      onDemand = 0x100000, // sends at once whenever there is room; else in turn with the others
      outputEnabled = 0x4000000,
      queueAlways = 0x8000000, // changes wait for the next pass, room or not
   };
   // What an owner's adapter hands down to those of its members.
   static constexpr U32 notificationBitMask() {
      return readOnly | readOnlyProxy | onDemand | outputEnabled | queueAlways;
   }
   static constexpr U32 defaultFlags = onDemand | outputEnabled;

   KivNboAttrLogSa( Entity &, NboAttrLog::Demuxer & );

   Ptr< NboAttrLog::Out > const & out() const { return out_; }
   U32 flags() const { return flags_; }
   // What has changed while output was off follows when it is on again.
   void notificationFlagsIs( U32 );
   NboAttrLog::EntityId entityId() const { return standing_.id; }
   // Whether something is due to be sent. What waits for an entity that is not on the stream is
   // not.
   bool hasDirtyAttributes() const { return sender_.isDue() && !isMuted(); }

   // Applies a record of that attribute; with "answer", applies nothing and sends what the entity
   // holds instead.
   void handleAttrDeserialization( AttributeId, NboAttrLog::In &, bool answer = false );

   // --- for the classes of this folder

   // The entity's adapter on that stream, whatever its standing; or null.
   static KivNboAttrLogSa * find( Entity const &, NboAttrLog::Out const & );

   Entity & entity() const { return entity_; } // while there is a notifier
   KivType const & type() const { return type_; }
   NboAttrLog::Demuxer & demuxer() const { return *out_->demuxer(); }
   NboAttrLog::Sender & sender() { return sender_; }
   NboAttrLog::Receiver & receiver() { return receiver_; }
   NboAttrLog::Standing const & standing() const { return standing_; }
   void standingIs( NboAttrLog::Standing const & );
   // Or about to be.
   bool isOnStream() const { return standing_.id || sender_.isMounted(); }
   bool isMuted() const { return flags_ & held || !( flags_ & outputEnabled ); }
   void inheritFlags( KivNboAttrLogSa const & owner );

   // Calls the function with all that the entity owns,
   static void eachOwned( Entity const &, std::function< void( Entity & ) > const & );
   // and with the adapters of that.
   void eachMember( std::function< void( KivNboAttrLogSa & ) > const & ) const;
   // This stream has brought what the entity has already, so no observer is called. But another
   // stream on which older state is on its way has to know.
   void confirm( NboAttrLog::Item const & ) const;
   // The entity has left the stream,
   void reset();
   // or ended.
   void detach();

private:
   void changed( Entity &, Attribute const &, void const * key ) override;
   void onZeroReferences() override;
   void onNotificationException( AttributeId ) override;
   bool isStreamAdapter() const override { return true; }
   void onParentLost() override;

   Entity & entity_;
   Ptr< NboAttrLog::Out > const out_;
   KivType const & type_;
   U32 flags_ = defaultFlags;
   NboAttrLog::Standing standing_;
   NboAttrLog::Sender sender_;
   NboAttrLog::Receiver receiver_;
};

} // namespace Kiv
