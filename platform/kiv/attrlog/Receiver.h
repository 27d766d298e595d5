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

   // The peer's state of this entity is on its way, with all that belongs to "root". What an older
   // copy holds is set back in the end, unless the peer names it or it has changed here.
   void expect( Adapter & root, bool isOlder );
   // Null when no state is on its way.
   Adapter * transferRoot() const { return transfer_ ? transfer_->root : nullptr; }
   // The entity has left the stream.
   void clear();

private:
   struct Transfer {
      Adapter * root = nullptr; // none when only a collection is in transfer
      bool mounted = false;
      std::vector< Ptr< Adapter > > below; // of a root: whose state comes with it
      std::set< Item > items; // that are to be set back
   };
   enum class Echo : U8 { expected, heard, changedAgain };
   using Pieces = std::map< Item, std::string >;

   Attribute const & attribute( Place ) const;
   Members & members( Place ) const;
   AttributeId unwrap( AttributeId, In &, std::size_t & behindKey ) const;
   Item itemIn( Place, In &, bool removed ) const;
   void needWritable() const;

   template< class F > void applying( Item const &, In const &, F change );
   void applyValue( Item const &, In & );
   void applyReference( Item const &, In & );
   void applyRemoval( Item const &, In & );
   void applyOwnedMember( Place, In &, std::size_t behindKey );
   void applyMarker( In & );
   void applySyncMode( In & );
   void applyDue( In &, bool fromPeer );
   bool setBack( Item const &, Entity const & fresh );

   Transfer & transfer();
   void note( Item const & );
   void noteMembers( Place );
   void sweep( Place first, Place last );
   void settle();
   bool accepts( Item const & );
   bool isComplete( Item const &, In &, std::string & whole );

   Adapter & self_;
   bool active_ = false;
   bool isFull_ = false; // the record at hand: its value goes on in the next one
   bool isFinal_ = false; // the record at hand: it is not to be answered
   AttributeId kept_ = 0; // whose next record is such a one
   Item const * applied_ = nullptr; // the one change that is being applied,
   Echo echo_ = Echo::expected; // and what has been heard of it
   std::unique_ptr< Transfer > transfer_;
   std::unique_ptr< Pieces > pieces_; // of values that have come in part
};

} // namespace Kiv::NboAttrLog
