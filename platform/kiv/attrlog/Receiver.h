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

   // The peer's state of this entity is on its way, with all that belongs to "root". If this is an
   // older copy, "fresh" is what the peer has announced: the arguments that can be set are taken
   // from there, and what else the copy holds and the peer does not name is set back in the end.
   // What is changed here meanwhile is newer than the value on its way, and stays.
   void expect( Adapter & root, Ptr< Entity > const & fresh );
   // The entity has left the stream.
   void clear();

private:
   struct Transfer {
      Adapter * root = nullptr; // none when only a collection is in transfer
      bool mounted = false;
      std::vector< Ptr< Adapter > > below; // of a root: whose state comes with it
      enum Origin { olderCopy, changedHere };
      std::map< Item, Origin > items;
   };
   // The one change that is being applied.
   struct Echo {
      enum { none, expected, heard, changedAgain } state = none;
      Item item{};
   };

   Attribute const & attribute( Place ) const;
   Members & members( Place ) const;
   AttributeId unwrap( AttributeId, In &, std::size_t & behindKey ) const;
   Item itemIn( Place, In &, bool removed ) const;
   void needWritable() const;

   template< class F > void applying( Item const &, F change );
   void applyValue( Item const &, In & );
   void applyReference( Item const &, In & );
   void applyRemoval( Item const &, In & );
   void applyOwnedMember( Place, In &, std::size_t behindKey );
   void applyMarker( In & );
   void applySyncMode( In & );
   void applyDue( In & );
   bool setBack( Item const &, Entity const & fresh );

   Transfer & transfer();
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
   Echo echo_;
   std::unique_ptr< Transfer > transfer_;
   std::map< Item, std::string > pieces_; // of values that have come in part
};

} // namespace Kiv::NboAttrLog
