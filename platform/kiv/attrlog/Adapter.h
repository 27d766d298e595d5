// Replicates one entity over one stream: observes it like any other observer, sends its changes,
// and applies those that arrive through the entity's own operations.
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
#pragma once

#include <kiv/attrlog/Receiver.h>

namespace Kiv {

struct ReadOnlyException : Exception {
   using Exception::Exception;
};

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

   KivNboAttrLogSa( Entity &, NboAttrLog::Demuxer &, U32 flags );

   Ptr< NboAttrLog::Out > const & out() const { return out_; }
   U32 flags() const { return flags_; }
   // What has changed while output was off follows when it is on again.
   void notificationFlagsIs( U32 );
   NboAttrLog::EntityId entityId() const { return id_; }
   // Whether something is due to be sent. What waits for an entity that is not on the stream is
   // not.
   bool hasDirtyAttributes() const { return sender_.isDue() && !muted(); }

   // Applies a record of that attribute; with "answer", applies nothing and sends what the entity
   // holds instead.
   void handleAttrDeserialization( AttributeId, NboAttrLog::In &, bool answer = false );

   void changed( Entity &, Attribute const &, void const * key ) override;
   void onZeroReferences() override;
   void onNotificationException( AttributeId ) override;
   bool isStreamAdapter() const override { return true; }
   void onParentLost() override;

private:
   friend class Entity;
   friend class NboAttrLog::Demuxer;
   friend class NboAttrLog::Sender;
   friend class NboAttrLog::Receiver;

   // The entity's adapter on that stream, be the entity announced there or not.
   static KivNboAttrLogSa * find( Entity const &, NboAttrLog::Out const & );
   bool isOnStream() const { return id_ || sender_.isMounted(); }
   bool isNamedByPeer() const { return ( id_ | otherId_ ) & NboAttrLog::ofPeer; }
   bool muted() const { return flags_ & held || !( flags_ & outputEnabled ); }
   static void eachOwned( Entity const &, std::function< void( Entity & ) > const & );
   // The adapters of the members that the entity owns.
   void eachMember( std::function< void( KivNboAttrLogSa & ) > const & ) const;
   // This stream has brought what the entity has already. Nobody hears of that; but a stream on
   // which state is on its way takes it for older than that.
   void confirm( NboAttrLog::Item const & ) const;
   // Follows the entity no longer.
   void detach();

   Entity & entity_; // while there is a notifier
   Ptr< NboAttrLog::Out > const out_;
   KivType const & type_;
   NboAttrLog::EntityId id_ = NboAttrLog::noId;
   NboAttrLog::EntityId otherId_ = NboAttrLog::noId; // that the peer may know it by as well
   U32 flags_;
   U32 transfer_ = 0; // the one that its first state belongs to
   U32 queuedFor_ = 0; // the transfer that its pass was due for
   bool isOffered_ = true; // by this end, or what owns it is; else it is a copy
   bool isExpected_ = false; // the peer is about to offer it: it is the copy from before
   bool queued_ = false; // its pass is due
   bool unsettled_ = false; // its transfers are to be ended
   bool hasLeft_ = false; // the peer may have kept a copy
   bool knowsBaseOnly_ = false; // the peer's entity is of a type derived from the one known here
   NboAttrLog::Sender sender_;
   NboAttrLog::Receiver receiver_;
};

} // namespace Kiv
