// Replicates one entity over one stream: observes it like any other observer, sends its changes,
// and applies those that arrive through the entity's own operations.
//
// The contract: between two moments at which both directions are drained, one side writes a given
// attribute or collection, and who removes entities also changes the references to them. Then, in
// whatever order and with however little room, both sides agree in every logged attribute once all
// is drained again; each change has gone out at most once, with its latest value; and nothing was
// echoed.
//
// A transfer of whole state (of what is new on the stream) may reach an older copy, which an
// earlier connection has left behind. What it does not name is set back there; what has been
// changed there since it began is newer, and stays. Only a reference to what the other side offers
// itself comes later, when that is there: changed on both sides of a reconnection, it may end up
// different.
#pragma once

#include <kiv/attrlog/Record.h>
#include <kiv/Collections.h>

#include <bitset>

namespace Kiv {

struct ReadOnlyException : Exception {
   using Exception::Exception;
};

class Entity::KivNboAttrLogSa final : public PtrInterface::NotifieeConst {
public:
   enum Flag : U32 {
      readOnly = 0x4, // a local change is refused
      readOnlyProxy = 0x8, // a change by the peer is refused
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
   // Whether something is due to be sent.
   bool hasDirtyAttributes() const { return flow_ && !muted(); }

   // Applies a record of that attribute; with "answer", applies nothing and sends what the entity
   // holds instead.
   void handleAttrDeserialization( AttributeId, NboAttrLog::In &, bool answer = false );

   void changed( Entity &, Attribute const &, void const * key ) override;
   void onZeroReferences() override;
   void onNotificationException( AttributeId ) override;
   bool isStreamAdapter() const override { return true; }

   // --- for the demultiplexer

   enum class Sent {
      written, // or nothing to write
      noRoom,
      noEntity // on this stream that a record must name
   };

   // Sends what is due, as far as it goes. An entity that a record must name may be on its way with
   // others; on the last turn, after them, it is announced by itself if it can be.
   Sent handleAttrFlowOut( bool last );
   // The whole state is due.
   void mount();
   // The peer's whole state is on its way, perhaps to an older copy of it.
   void expectState( bool olderCopy );
   void bind( NboAttrLog::EntityId id ) { id_ = id; }
   // Takes the entity and all that it owns off the stream.
   void unmount();
   // Follows the entity no longer.
   void detach();

   bool queued = false; // its pass is due
   bool waiting = false; // for an entity to appear on the stream
   bool knowsBaseOnly = false; // the peer's entity is of a type derived from the one known here

private:
   using Place = unsigned; // among the logged attributes
   static constexpr std::size_t maxAttributes = 128;
   // A single attribute, without a key; or the member of a collection.
   using Item = std::pair< Place, LogKey >;

   // What is still to be sent of a collection.
   struct CollectionOut {
      bool transfer = false; // of the whole of it
      bool begun = false;
      LogKey last; // that the transfer has passed
      std::map< LogKey, bool > dirty; // whether the peer's member goes first
   };
   // All that is still to be sent; gone when nothing is.
   struct FlowOut {
      enum { none, due, open } state = none; // of the transfer of the whole state
      std::bitset< maxAttributes > dirty; // single attributes
      std::map< Place, CollectionOut > collections;
   };
   // What the peer has begun to send.
   struct FlowIn {
      std::bitset< maxAttributes > transfers;
      // Of the attributes in transfer: what an older copy holds and the peer has not named, and
      // what has changed here meanwhile, so that the value on its way is out of date.
      enum Origin { olderCopy, changedHere };
      std::map< Item, Origin > items;
      std::map< Item, std::string > texts; // that have come in part
   };
   // The one change that is being applied: its own notification is not sent back.
   struct Echo {
      AttributeId attribute = 0;
      LogKey key;
   };

   std::vector< Attribute const * > const & logged() const { return entity_.info().type()->logged; }
   Place place( Attribute const & ) const;
   bool muted() const { return flags_ & held || !( flags_ & outputEnabled ); }
   template< class F > void eachMemberAdapter( F ) const;
   std::string const & initial( Place ) const;
   bool isInitial( Place ) const;

   FlowOut & flow();
   void markState( bool whole );
   bool isMarked( Attribute const &, LogKey const & ) const;
   void mark( Attribute const &, LogKey const & );
   void sendChange( Attribute const &, LogKey const & );
   template< class F >
   Sent write( AttributeId, F payload, U8 fixedLength = 0, U32 announcementWord = 0 );
   Sent send( Attribute const &, LogKey const &, bool whole, bool last );
   Sent sendCollection( Attribute const &, CollectionOut &, bool last );
   Sent sendValue( Attribute const &, LogKey const & );
   Sent sendReference( Attribute const &, LogKey const &, Entity const *, bool last );
   Sent sendOwned( Attribute const &, Entity & member, bool whole, bool last );
   Sent sendRemoval( Attribute const &, LogKey const & );
   Sent sendMarker( Attribute const &, NboAttrLog::Marker );
   Sent sendSyncMode( U32 );
   Sent sendOrphan( bool last );
   Sent reach( Entity const &, bool last, bool isArgument = false );
   Sent reachArguments( Entity const &, bool last );
   void writeArguments( Entity const & );

   void needWritable() const;
   AttributeId unwrap( AttributeId, NboAttrLog::In &, std::size_t & behindKey );
   void releaseFlowIn();
   LogKey keyIn( Attribute const &, NboAttrLog::In &, bool removed ) const;
   void applyValue( Attribute const &, NboAttrLog::In & );
   void applyReference( Attribute const &, NboAttrLog::In & );
   void applyRemoval( Attribute const &, NboAttrLog::In &, std::size_t behindKey );
   void applyValueMember( Attribute const &, NboAttrLog::In &, std::size_t behindKey );
   void applyReferenceMember( Attribute const &, NboAttrLog::In &, std::size_t behindKey );
   void applyOwnedMember( Attribute const &, NboAttrLog::In &, std::size_t behindKey );
   void applyMarker( NboAttrLog::In & );
   void applySyncMode( NboAttrLog::In & );
   Ptr< Entity > referredIn( Attribute const &, NboAttrLog::In &, NboAttrLog::EntityId & );
   void sendLostReferences( NboAttrLog::In & );
   template< class F > void applying( Attribute const &, LogKey const &, F change );
   FlowIn & flowIn();
   void openTransfer( Place, bool olderCopy );
   void closeTransfer( Place );
   void dropTransfer( Place );
   bool accepts( Item const & );
   bool isComplete( Item const &, NboAttrLog::In &, std::string & whole );

   Entity & entity_; // while there is a notifier
   Ptr< NboAttrLog::Out > const out_;
   NboAttrLog::EntityId id_ = NboAttrLog::noId;
   U32 flags_;
   bool receiving_ = false;
   Echo echo_;
   std::unique_ptr< FlowOut > flow_;
   std::unique_ptr< FlowIn > flowIn_;
};

} // namespace Kiv
