// Who is who on a connection: which entity each identifier stands for at this end, and how each
// entity stands on the stream.
#pragma once

#include <kiv/attrlog/Adapter.h>

#include <array>
#include <unordered_map>
#include <unordered_set>

namespace Kiv::NboAttrLog {

class Roster {
public:
   explicit Roster( Demuxer & demuxer ) : demuxer_( demuxer ) {}
   Roster( Roster const & ) = delete;

   // Whether the entity can be sent: a module lists its type.
   static bool canBeSent( Entity const & );

   // --- identifiers of the peer's records

   // Null for none and for what is not here. An identifier never announced is an error.
   Ptr< Adapter > adapter( EntityId ) const;
   Ptr< Entity > entity( EntityId ) const;
   // Whether the identifier can be that of an entity that the peer announces now.
   bool isNew( EntityId id ) const { return id == nextOfPeer_; }
   // An entity that the peer has announced can't be made here: all records about it are skipped.
   void passOver( EntityId );
   bool isPassedOver( EntityId ) const;
   // It can't be made yet: the peer announces it once more, if it still offers or refers to it.
   void refuse( EntityId );

   // --- entities on the stream, and on the way to it

   // The entity's adapter, made if need be. The entity is on the stream once it has an identifier.
   Adapter & adapterOf( Entity const & );
   // The adapter of the entity's owner, and the item there that announces the entity. Null if the
   // owner is not on the stream, or does not announce it.
   std::pair< Adapter *, Item > membership( Entity const & ) const;
   // The identifier of what this end announces next.
   EntityId nextId() const { return nextId_; }
   // Gives the entity an identifier, which must be the next one of either end. That puts it on the
   // stream, as a copy or as offered; one that is there already has two identifiers from now on.
   void bind( Adapter &, EntityId, Standing::State );

   // Keeps a copy from an earlier connection until the peer offers it again. From now on, what
   // changes in it is newer than what the peer is about to send.
   void expect( Ptr< Entity > const & copy );
   // Whether the entity is such a copy, or owned by one.
   bool isExpected( Entity const & ) const;
   // Returns the copy that is kept for what the peer has announced, or null.
   Ptr< Entity > copyFor( Entity const & announced );

   // --- entities that leave

   // Takes the entity off the stream, with all that it owns. The peer keeps what it has.
   void leave( Adapter & );
   // The entity is being destroyed here.
   void end( Adapter & );
   // The entity has ended at the peer; or, if "refused", it could not be made there.
   void endedAtPeer( EntityId, bool refused = false );
   // The entity has been removed from what owned it.
   void lostOwner( Adapter & );
   // The entity here was taken for one of the peer's, but they are two: drops the peer's
   // identifier.
   void separate( Entity & );
   // Handles all entities that have left or were separated since the last call. References to what
   // has left are sent again. The peer is asked to send its references to what was separated.
   void followReferences();
   // The connection has gone.
   void clear();

   // --- constructor arguments

   void writeArguments( Entity const &, Out & into ) const;
   // Returns a new entity made from the same arguments.
   static Ptr< Entity > asNew( Entity const & );

private:
   // Why references to an entity are to be followed.
   enum class Moved : U8 { hasLeft, isAnother };

   void expectTree( Entity & );
   void dropIds( Adapter & );
   void reset( Adapter & );
   void renew( Adapter & );

   // Adapters by identifier, in blocks of 64: records about neighbours often follow each other.
   // These bits of an identifier are its place in the block.
   static constexpr EntityId inBlock = 63 * idStep;
   using Block = std::array< Adapter *, 64 >;
   static std::size_t placeInBlock( EntityId id ) { return ( id & inBlock ) / idStep; }
   Adapter * find( EntityId ) const;
   bool erase( EntityId ); // whether there was one

   Demuxer & demuxer_;
   std::vector< Ptr< Adapter > > all_; // each knows its place
   std::unordered_map< EntityId, Block > blocks_;
   std::unordered_set< EntityId > passedOver_;
   EntityId nextId_ = firstId;
   EntityId nextOfPeer_ = firstId | ofPeer;
   std::multimap< std::string, Ptr< Entity > >
      copies_; // to be taken up, by what they are made from
   std::unordered_map< Entity const *, Moved > moved_;
};

} // namespace Kiv::NboAttrLog
