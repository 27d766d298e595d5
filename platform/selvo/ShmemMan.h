// Manages the counter records that processes share in memory.
#pragma once

#include <kiv/EntityType.h>
#include <selvo/Segment.h>

void kivInitSelvo();

namespace Selvo {

// Managers made from the same arguments have the same records, in all processes. The records are in
// the shared memory "/EthIntf:<baseName>:<maxCounters>:<name>" until that is removed.
//
// There is no lock that a process could leave behind: if one dies while it adds a record, the next
// one that needs the record completes it.
class ShmemMan : public Kiv::EntityType< ShmemMan, Kiv::Entity > {
public:
   static constexpr U32 maxSize = 1320; // of a record

   ShmemMan( Kiv::Name, Kiv::String8 baseName, U32 maxCounters );

   Kiv::String8 baseName() const { return baseName_; }
   U32 maxCounters() const { return maxCounters_; }

   // The address of the key's record, or 0 if there is none. A new record is all zeros; it is made
   // only if readFlag is false. The address can be read as long as the manager exists. It is that
   // of the key as long as Entity::treeVersion() is the same and isCurrent() returns true.
   U64 counterAddr( Kiv::String8 key, U32 size, bool readFlag );
   // A record begins with its generation.
   void shmemGenIdIs( Kiv::String8 key, U32 size, U32 genId );

   // To be called at each use of a kept address. Every eighth of a second it checks whether the
   // shared memory has been replaced; after doubt() it does so at the next call.
   bool isCurrent();
   void doubt() { lookedAt_ = 0; }
   bool isWritable() const { return segment_.isWritable(); }
   // Makes this manager the record's writer. True if another one was: its last write may be
   // incomplete.
   bool takeOver( U64 address ) const {
      auto writer = sharedWord( recordAt( address ) + maxSize );
      if( writer.load( std::memory_order_relaxed ) == writer_ ) return false;
      writer.store( writer_, std::memory_order_relaxed );
      return true;
   }

   static char * recordAt( U64 address ) {
      return reinterpret_cast< char * >( static_cast< std::uintptr_t >( address ) );
   }

   static Kiv::TypeInfo const typeInfo;

private:
   bool open( bool toWrite );

   Kiv::String8 const baseName_;
   U32 const maxCounters_;
   Segment segment_;
   U64 lookedAt_ = 0; // in eighths of a second
   U32 writer_ = 0; // differs from that of every other manager that has written here
   U32 writerProcess_ = 0; // in which that is so
};

} // namespace Selvo
