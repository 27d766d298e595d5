// Applies what the peer sends of an entity, through the entity's own operations.
#pragma once

#include <kiv/attrlog/Sender.h>

namespace Kiv::NboAttrLog {

class Receiver {
public:
   explicit Receiver( Adapter & );
   Receiver( Receiver const & ) = delete;
   ~Receiver();

   // Applies a record; with "answer", applies nothing and sends what the entity holds instead.
   void handle( AttributeId, In &, bool answer );
   // Of a change here: whether it is the one that is being applied, which does not go back.
   bool isEcho( Item const & );
   // The peer's entity is of a type derived from the one that is known here.
   void knowsBaseOnlyIs( bool on ) { knowsBaseOnly_ = on; }

   // --- the whole state

   // It is on its way, with all that belongs to "root". What an older copy holds is set back in the
   // end, unless the peer names it or it has changed here.
   void beginTransfer( Adapter & root, bool isOlder );
   // What the item has here is not to be set back.
   void keep( Item const & item ) {
      if( transfer_ ) transfer_->unnamed.erase( item );
   }
   // Null when no state is on its way.
   Adapter * transferRoot() const { return transfer_ ? transfer_->root : nullptr; }
   // Takes over those arguments that can be set, from what the peer has announced.
   void takeArguments( Entity const & announced );

   // --- what the peer is to send again

   void ask( Item const & ) const;
   // All that it may have otherwise.
   void askForAll() const;

   // The entity has left the stream.
   void clear();

private:
   // The record at hand.
   struct Arrival {
      In & in;
      AttributeId id;
      bool isFull; // its value goes on in the next one
      std::size_t behindKey; // how much at most follows the key of a member
      bool isFinal = false; // it is not to be answered
      std::string whole = {}; // the value, if it has come in several records
   };
   struct Transfer {
      Adapter * root = nullptr; // none when only a collection is in transfer
      bool isMounted = false;
      std::vector< Ptr< Adapter > > below; // of a root: whose state comes with it
      std::set< Item > unnamed; // to be set back
   };
   enum class Echo : U8 { expected, heard, changedAgain };

   Attribute const & attribute( Place ) const;
   Members & members( Place ) const;
   Roster & roster() const;

   bool handleControl( AttributeId, In & );
   void handleAttribute( Arrival &, bool answer );
   void unwrap( Arrival & ) const;
   Place placeOf( AttributeId ) const;
   Item itemIn( Place, In &, bool removed ) const;
   bool isReadOnly( Attribute const & ) const;
   [[noreturn]] void refuse( Item const & );
   [[noreturn]] void throwReadOnly() const;
   void needWritable() const;

   template< class F > void applying( Item const &, Arrival const *, F change );
   void applyValue( Item const &, Arrival & );
   void applyReference( Item const &, Arrival & );
   void applyRemoval( Item const &, Arrival const & );
   void erase( Item const &, Arrival const & );
   void applyOwnedMember( Place, Arrival & );
   void place( Item const &, EntityId, Ptr< Entity > const & announced, Arrival const & );
   void adopt( EntityId, Entity &, Entity const & announced );
   void applyMarker( In & );
   void applySyncMode( In & );
   void applyDue( In & );
   void applyLater( In & );
   bool takeOver( Item const &, Entity const & from );

   Transfer & transfer();
   // What is not as in a new entity, nor newer than what the peer can have sent.
   std::vector< Item > inherited() const;
   std::vector< Item > inherited( Place collection ) const;
   void sweep( Place first, Place last );
   void endTransfer();
   void sweepAll( std::vector< Ptr< Adapter > > const & );
   bool accepts( Item const & );
   bool isWhole( Item const &, Arrival & );

   Adapter & self_;
   bool knowsBaseOnly_ = false;
   bool isActive_ = false;
   AttributeId kept_ = 0; // whose next record is not to be answered
   Item const * applied_ = nullptr; // the one change that is being applied,
   Echo echo_ = Echo::expected; // and what has been heard of it
   std::unique_ptr< Transfer > transfer_;
   std::unique_ptr< std::map< Item, std::string > > pieces_; // of values that have come in part
};

} // namespace Kiv::NboAttrLog
