// Who is who on a connection: which entity each identifier stands for, at this end.
#pragma once

#include <kiv/attrlog/Adapter.h>

#include <unordered_map>

namespace Kiv::NboAttrLog {

class Roster {
public:
   explicit Roster( Demuxer & demuxer ) : demuxer_( demuxer ) {}
   Roster( Roster const & ) = delete;

   // Whether any peer can know the entity: a module lists its type.
   static bool canTravel( Entity const & );

   // --- identifiers of the peer's records

   // Null for none and for what is not here; one never announced is an error.
   Ptr< Adapter > adapter( EntityId ) const;
   Ptr< Entity > entity( EntityId ) const;
   // Whether the identifier can be that of an entity that the peer announces now.
   bool isNew( EntityId id ) const { return id == nextOfPeer_; }
   // What the peer has announced under it is not made here: its records are passed over,
   void passOver( EntityId );
   bool isPassedOver( EntityId ) const;
   // or the peer is to announce it once more, if it is still offered or referred to.
   void refuse( EntityId );

   // --- entities on the stream, and on the way to it

   // The entity's adapter, made if need be. The entity is on the stream once it has an identifier.
   Adapter & adapterOf( Entity const & );
   // That of what owns the entity, if it is on the stream; else null.
   Adapter * ownerOf( Entity const & ) const;
   // What this end announces next goes by it.
   EntityId nextId() const { return nextId_; }
   // Puts the entity on the stream, under this or the peer's next identifier: as a copy or as
   // offered, unless it is there already. Then it has two from now on.
   void bind( Adapter &, EntityId, Standing::State );

   // The copy from an earlier connection, with all that it owns, is to be taken up. From now on,
   // what changes in it is newer than what the peer is about to send.
   void expect( Ptr< Entity > const & copy );
   // Whether the peer is about to offer the entity, or what owns it.
   bool isExpected( Entity const & ) const;
   // The one that was to be taken up for what the peer has announced; else null.
   Ptr< Entity > takeUp( Entity const & announced );

   // --- entities that leave

   // Takes the entity off the stream, with all that it owns. The peer keeps what it has.
   void leave( Adapter & );
   // The entity has ended.
   void end( Adapter & );
   // The peer says so of its own one; or, "refused", that it could not make it.
   void endedAtPeer( EntityId, bool refused = false );
   // The entity has been removed from what owned it.
   void lostOwner( Adapter & );
   // The peer's entity is another one than this, after all.
   void separate( Entity & );
   // Sends the references again to what has left the stream since the last call, and has the peer
   // send its own to what is another one now.
   void followReferences();
   // The connection has gone.
   void clear();

   // --- constructor arguments

   // As the peer reads them, or as this end does.
   void writeArguments( Entity const &, Out & into, bool forPeer ) const;
   // A new entity made from the same ones.
   Ptr< Entity > asNew( Entity const & );

private:
   // Why references to an entity are to be followed.
   enum class Moved : U8 { hasLeft, isAnother };

   void expectTree( Entity & );
   void dropIds( Adapter &, bool tellPeer );
   void reset( Adapter & );

   Demuxer & demuxer_;
   std::unordered_map< EntityId, Ptr< Adapter > > adapters_; // null for what is passed over
   std::unordered_map< Adapter *, Ptr< Adapter > > absent_; // those without an identifier
   EntityId nextId_ = firstId;
   EntityId nextOfPeer_ = firstId | ofPeer;
   std::multimap< std::string, Ptr< Entity > >
      copies_; // to be taken up, by what they are made from
   std::unordered_map< Entity const *, Moved > moved_;
};

} // namespace Kiv::NboAttrLog
