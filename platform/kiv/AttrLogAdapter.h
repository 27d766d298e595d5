// Replicates one entity over one stream: observes it like any other observer, sends its changes, and
// applies those that arrive through the entity's own operations.
#pragma once

#include <kiv/AttrLogRecord.h>
#include <kiv/Collections.h>

#include <bitset>
#include <set>

namespace Kiv {

struct ReadOnlyException : Exception {
   using Exception::Exception;
};

class Entity::KivNboAttrLogSa final : public PtrInterface::NotifieeConst {
public:
   enum Flag : U32 {
      readOnly = 0x4,           // a local change is refused
      readOnlyProxy = 0x8,      // a change by the peer is refused
      muted = 0x20 | 0x100,     // either: nothing is sent
      ignoring = 0x2000,        // notifications are ignored
      onDemand = 0x100000,      // sends at once whenever there is room; else in turn with the others
      outputEnabled = 0x4000000,
      queueAlways = 0x8000000,  // changes wait for the next pass, room or not
   };
   // What an owner's adapter hands down to those of its members.
   static constexpr U32 notificationBitMask() {
      return readOnly | readOnlyProxy | onDemand | outputEnabled | queueAlways;
   }
   static constexpr U32 defaultFlags = onDemand | outputEnabled;

   KivNboAttrLogSa( Entity &, NboAttrLog::Demuxer &, U32 flags );

   Ptr< NboAttrLog::Out > const & out() const { return out_; }
   U32 flags() const { return flags_; }
   // Output that was muted begins again with the entity's whole state.
   void notificationFlagsIs( U32 );
   NboAttrLog::EntityId entityId() const { return id_; }
   // Whether something is still to be sent.
   bool hasDirtyAttributes() const { return static_cast< bool >( flow_ ); }

   // Applies a record of that attribute; with "answer", applies nothing and sends what the entity
   // holds instead.
   void handleAttrDeserialization( AttributeId, NboAttrLog::In &, bool answer = false );

   void changed( Entity &, Attribute const &, void const * key ) override;
   void onZeroReferences() override;
   bool isStreamAdapter() const override { return true; }

   // --- for the demultiplexer

   enum class Sent { written, noRoom, noEntity };

   // Sends what is due, as far as it goes.
   Sent handleAttrFlowOut();
   // Announces the entity as one without a parent on the stream.
   void announceOrphan();
   void bind( NboAttrLog::EntityId id ) { id_ = id; }
   // The whole state follows; the peer may hold an older one.
   void resync();
   // The peer has lost its copy of that entity: references to it wait until it is back.
   void referenceLost( Entity const & );
   bool queued = false;

private:
   using Place = unsigned; // among the logged attributes
   static constexpr std::size_t maxAttributes = 128;

   // What is still to be sent of a collection.
   struct CollectionOut {
      bool transfer = false; // the whole of it is due
      bool begun = false;
      LogKey last;                    // that has been sent of it
      std::map< LogKey, bool > dirty; // whether the peer's member goes first
   };
   struct Piece {
      std::size_t sent = 0;
      bool aborted = false;
   };
   // All that is still to be sent; gone when nothing is.
   struct FlowOut {
      bool orphan = false;                                   // the entity is to be announced
      enum { none, begin, sending } state = none;            // of the transfer of its whole state
      std::bitset< maxAttributes > dirty;                    // single values and references
      std::map< Place, CollectionOut > collections;
      std::map< std::pair< Place, LogKey >, Piece > pieces;  // texts that are half sent
   };
   // What is expected of the peer.
   struct FlowIn {
      std::bitset< maxAttributes > unseen;           // in an open transfer of the whole state
      std::map< Place, std::set< LogKey > > sweeps;  // members that an open transfer has not named
      std::map< std::pair< Place, LogKey >, std::string > pieces;
   };
   // The one change that is being applied: its own notification is not sent back.
   struct Echo {
      Attribute const * attribute = nullptr;
      LogKey key;
   };

   std::vector< Attribute const * > const & logged() const { return entity_.info().type()->logged; }
   Place place( Attribute const & ) const;
   bool sends() const { return !( flags_ & muted ) && flags_ & outputEnabled && id_; }
   FlowOut & flow();
   std::string const & initial( Place ) const;
   bool isInitial( Place ) const;
   void resetToInitial( Place );
   void mark( Place, LogKey const &, bool removed );
   void markState( bool whole );

   // No key stands for a single attribute.
   void sendChange( Attribute const &, LogKey const & );
   Sent send( Place, LogKey const & = {}, bool whole = false );
   Sent sendValue( Place, LogKey const & );
   Sent sendReference( Attribute const &, LogKey const &, Entity const * );
   Sent sendOwned( Attribute const &, LogKey const &, bool whole );
   Sent sendRemoval( Attribute const &, LogKey const & );
   Sent sendCollection( Place, CollectionOut & );
   Sent sendMarker( Attribute const &, NboAttrLog::Marker, LogKey const & = {} );
   Sent sendSyncMode( U32 );
   Sent sendOrphan();
   bool announceArguments( Entity const & );
   void writeArguments( Entity const & );

   AttributeId unwrap( AttributeId, NboAttrLog::In & );
   void applyValue( Attribute const &, NboAttrLog::In &, bool answer );
   void applyMember( Attribute const &, NboAttrLog::In &, bool removed, bool answer );
   LogKey applyOwned( Attribute const &, Members &, NboAttrLog::In &, bool answer );
   void applyMarker( NboAttrLog::In & );
   void applySyncMode( U32 );
   std::optional< std::string > assemble( Place, LogKey const &, std::string_view piece );
   template< class F > void applying( Attribute const &, LogKey const &, F change );
   void seen( Place, LogKey const & );

   Entity & entity_;
   Ptr< NboAttrLog::Out > const out_;
   NboAttrLog::EntityId id_ = NboAttrLog::noId;
   U32 flags_;
   bool receiving_ = false;
   Echo echo_;
   std::unique_ptr< FlowOut > flow_;
   std::unique_ptr< FlowIn > flowIn_;
};

} // namespace Kiv
