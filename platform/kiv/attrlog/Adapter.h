// An entity on one stream: an observer that sends the entity's changes, and applies through the
// entity's own operations what the peer sends. This folder calls the class Adapter. Demuxer.h
// describes how a change and a whole state are sent.
//
// The contract: until both directions are drained, only one side writes a given attribute or
// collection, and the side that removes entities also changes the references to them. Then both
// sides agree in every logged attribute once all is drained, in whatever order things happen and
// with however little room. Each change is sent once at most, with its latest value, and not sent
// back. Where a setter makes another value of what arrives, or refuses it, the other side gets the
// value that is kept.
//
// Both sides may look up the same member, which makes it: it is one entity then, with an object at
// each side. If both write the same attribute, the copy's value wins: the side that offers the
// entity applies what arrives, while a copy ignores it until the other side has read its change.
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
      absent, // not there, or no more
      expected, // the peer is about to offer it: it is the copy from before
      copy, // the peer offers it, or what owns it
      offered // this end does
   } state = absent;
   EntityId id = noId; // in the states "copy" and "offered"
   // A member that both ends have made has an identifier of each. This end writes the first, and
   // accepts both.
   EntityId secondId = noId;

   bool isCopy() const { return state == copy || state == expected; }
   bool isNamedByPeer() const { return ( id | secondId ) & ofPeer; }
};

} // namespace NboAttrLog

class Entity::KivNboAttrLogSa final : public PtrInterface::NotifieeConst {
public:
   enum Flag : U32 {
      readOnly = 0x4, // changes here are not sent, and the peer's value is restored
      readOnlyProxy = 0x8, // the peer's changes are refused, and the value here is sent back
      held = 0x20 | 0x100, // either: nothing is sent
      ignoring = 0x2000, // notifications are ignored
      onDemand = 0x100000, // a change is written at once, if there is room; without this, only if
                           // nothing else is queued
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
   // Whether something is to be sent as soon as there is room.
   bool hasDirtyAttributes() const { return sender_.isDue() && !isMuted(); }

   // Applies a record of that attribute. With "reject", does not, but sends what the entity holds.
   void handleAttrDeserialization( AttributeId, NboAttrLog::In &, bool reject = false );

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
   // Also true of what is mounted and not announced yet.
   bool isOnStream() const { return standing_.id || sender_.isMounted(); }
   bool isMuted() const { return flags_ & held || !( flags_ & outputEnabled ); }
   void inheritFlags( KivNboAttrLogSa const & owner );

   // Calls the function with each entity that this one owns.
   static void eachOwned( Entity const &, std::function< void( Entity & ) > const & );
   // Calls the function with the adapter of each.
   void eachMember( std::function< void( KivNboAttrLogSa & ) > const & ) const;
   // The peer has sent what the entity has already. No observer is called, so this notes the value
   // as current for other streams on which older state is on its way.
   void confirm( NboAttrLog::Item const & ) const;
   // The entity has ended, or the connection has.
   void detach();
   U32 placeInRoster = 0; // only the roster uses it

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
