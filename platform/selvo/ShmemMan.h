// Manages the counter records that processes share in memory.
#pragma once

#include <kiv/EntityType.h>
#include <selvo/Segment.h>

void kivInitSelvo();

namespace Selvo {

// Managers made alike, in whatever process, give the same records. They are in the shared memory
// "/EthIntf:<baseName>:<maxCounters>:<name>", where records stay until somebody removes it.
//
// There is no lock, so nobody can leave one behind: adding a record is a series of steps that the
// next one who wants it completes.
class ShmemMan : public Kiv::EntityType< ShmemMan, Kiv::Entity > {
public:
   static constexpr U32 maxSize = 1320; // of a record

   ShmemMan( Kiv::Name, Kiv::String8 baseName, U32 maxCounters );

   Kiv::String8 baseName() const { return baseName_; }
   U32 maxCounters() const { return maxCounters_; }

   // The address of the key's record, at first all zeros, or 0 when there is none to give. Only who
   // is to write makes a record. The address can be read for as long as the manager lives; it is
   // the key's while the tree stays as it is and isCurrent() says so.
   U64 counterAddr( Kiv::String8 key, U32 size, bool readFlag );
   // A record begins with its generation.
   void shmemGenIdIs( Kiv::String8 key, U32 size, U32 genId );

   // To be asked at each use of a kept address. Every eighth of a second it looks whether the
   // shared memory has been replaced; doubt() has it look at the next use.
   bool isCurrent();
   void doubt() { lookedAt_ = 0; }
   bool isWritable() const { return segment_.isWritable(); }
   // Makes this manager the record's writer. True if another was: it may have died half-way.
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
