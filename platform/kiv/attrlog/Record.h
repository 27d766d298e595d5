// The records of the attribute log.
//
// A frame is the length of what follows (32 bits) and one record: a header, the token 1, the
// payload, the token 3. The header: the entity identifier (64 bits, low word first), the attribute
// identifier (signed 32, negated for a removed member), whether the payload's length varies (8),
// its length if not (32), the announcement word (32), and a zero byte.
//
// Identifiers are odd; 0 stands for no entity, and 1 for the connection itself. Each end numbers
// the entities that it announces. Bit 1 is clear in its own identifiers and set in the peer's; on
// the stream it is as the writer has it, and readId() turns it.
#pragma once

#include <kiv/attrlog/Stream.h>

namespace Kiv::NboAttrLog {

using EntityId = U64;

inline constexpr EntityId noId = 0;
inline constexpr EntityId orphanId = 1;
inline constexpr EntityId firstId = 5;
inline constexpr EntityId idStep = 4;
inline constexpr EntityId ofPeer = 2;

// The attribute identifiers of the log's own records.
namespace Control {
inline constexpr AttributeId ended = 5; // of an entity; with a payload, it could not be made
inline constexpr AttributeId syncMode = 135; // of an entity's whole state: see SyncMode
inline constexpr AttributeId orphan = 136; // announces an entity without a parent on the stream
inline constexpr AttributeId marker = 137; // of a collection's transfer
inline constexpr AttributeId due = 138; // an attribute, or its member, is to be sent once more
inline constexpr AttributeId noReply = 140; // to the next record of the attribute
inline constexpr AttributeId read = 141; // how many of the peer's records had been read by then
inline constexpr AttributeId later = 142; // an attribute, or its member, follows when it can
inline constexpr AttributeId wrapped = 144; // a member record behind a prefix to pass over
} // namespace Control

enum class SyncMode : U32 {
   present, // the peer's program has mounted an entity that is on the stream already
   complete, // all of the entity's state has been sent
   mounted, // it follows, for an entity that the peer's program has mounted,
   referred // or for one that others refer to
};

enum class Marker : U8 { begin, abort, commit };

// In the record that announces an owned member.
inline constexpr U32 announcement = 151;

// No frame is longer. The payload of one that is as long ends in the middle of a value, which goes
// on in the next record of the same attribute and key.
inline constexpr std::size_t maxRecord = 1 << 15;
inline constexpr std::size_t maxPayload = maxRecord - 28;
// The longest value, and the longest key.
inline constexpr std::size_t maxValue = 1 << 24;
inline constexpr std::size_t maxKey = maxPayload - 1024;

constexpr U64 lowWordFirst( EntityId id ) { return std::rotl( id, 32 ); }
inline void writeId( Out & out, EntityId id ) { write( out, lowWordFirst( id ) ); }
inline EntityId readId( In & in ) {
   EntityId id = lowWordFirst( in.nextU64() );
   return id > orphanId ? id ^ ofPeer : id;
}

// A record under construction, in place at the end of the stream. Unless it is committed, nothing
// of it remains.
class Record {
public:
   Record( Out &, EntityId, AttributeId, U8 fixedLength = 0, U32 announcementWord = 0 );
   ~Record() {
      if( !committed_ ) out_.buffer().truncate( start_ );
      out_.isInRecordIs( false );
   }
   Record( Record const & ) = delete;

   // False for one that is too long, of which nothing remains either.
   bool commit();

private:
   Out & out_;
   std::size_t const start_;
   bool committed_ = false;
};

} // namespace Kiv::NboAttrLog
