// Applies what the peer sends of an entity, through the entity's own operations.
#pragma once

#include <kiv/attrlog/Sender.h>

namespace Kiv::NboAttrLog {

class Receiver {
public:
   explicit Receiver( Adapter & );
   Receiver( Receiver const & ) = delete;
   ~Receiver();

   // Applies a record. With "reject", does not, but sends what the entity holds.
   void handle( AttributeId, In &, bool reject );
   // Of a change here: whether it is the one that is being applied, and is not sent back.
   bool isEcho( Attribute const &, LogKey const & );
   // The peer's entity is of a type that is unknown here; this one is of a base.
   void isBaseOnlyIs( bool on ) { isBaseOnly_ = on; }

   // --- the whole state

   // It arrives from now on, as part of the transfer of "root". If the entity has old state, each
   // item that neither arrives nor is changed here is reset at the end.
   void beginTransfer( Adapter & root, bool hasOldState );
   // The item is not to be reset.
   void keep( Item const & item ) {
      if( transfer_ ) transfer_->unnamed.erase( item );
   }
   // Whether the item is to be reset unless the peer names it.
   bool isOldState( Item const & item ) const {
      return transfer_ && transfer_->unnamed.contains( item );
   }
   // Null when no state is on its way.
   Adapter * transferRoot() const { return root_; }
   // Sets those constructor arguments that can be set as in what the peer has announced.
   void takeArguments( Entity const & announced );

   // --- requests

   // Has the peer send the item once more.
   void ask( Item const & ) const;
   // The same for each item that may be different there.
   void askForAll() const;

   // The entity has left the stream.
   void clear();

private:
   // The record at hand.
   struct Arrival {
      In & in;
      AttributeId id;
      bool isFull; // the value goes on in the next one
      std::size_t behindKey; // how many bytes at most follow the key of a member
      bool isReplyDue = true; // if the entity does not take the value
      std::string whole = {}; // the value, if it has come in several records
   };
   struct Transfer {
      bool isMounted = false;
      std::vector< Ptr< Adapter > > below; // of a root: whose state comes with it
      std::set< Item > unnamed; // in no record yet: to be reset
   };
   enum class Echo : U8 { expected, notified, changedAgain };

   Attribute const & attribute( Place ) const;
   Members & members( Place ) const;
   Roster & roster() const;

   void handleAttribute( Arrival &, bool reject );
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
   bool isCounterpart( Ptr< Entity > const & present, Entity const & announced ) const;
   void insertMember( Item const &, EntityId, Ptr< Entity > const & known, Arrival const & );
   void adopt( EntityId, Entity &, Entity const & announced );
   void applyMarker( In & );
   void applySyncMode( In & );
   void report( std::function< void( Ptr< Entity > const & ) > ) const;
   void applyDue( In & );
   void applyLater( In & );
   bool takeOver( Item const &, Entity const & from );

   Transfer & transfer();
   // The items that are not as in a new entity, nor newer than what the peer can have sent.
   std::vector< Item > inherited() const;
   std::vector< Item > inherited( Place collection ) const;
   void sweep( Place first, Place last );
   void endTransfer();
   void sweepAll( std::vector< Ptr< Adapter > > const & );
   bool accepts( Item const & );
   bool isWhole( Item const &, Arrival & );

   Adapter & self_;
   bool isBaseOnly_ = false;
   bool isActive_ = false;
   Echo echo_ = Echo::expected; // whether the adapter has been notified of what is applied
   AttributeId noReplyTo_ = 0; // the next record of that attribute
   Item const * applied_ = nullptr; // the change that is being applied
   Adapter * root_ = nullptr; // whose transfer its state is part of
   std::unique_ptr< Transfer > transfer_; // if this is a root, or has old state
   Seldom< std::map< Item, std::string > > pieces_; // of values that have come in part
};

} // namespace Kiv::NboAttrLog
