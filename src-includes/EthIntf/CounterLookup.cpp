// Finds the counter of a port. The states and the counters of interfaces are below a common root:
// for the states in A/<kind>/<directory> the counters are in counter/<kind>/<directory>, unless the
// state directory has a counterDirPath. Those of physical ports are spread over slices.
#include "CounterTrace.h"

#include <EthIntf/Counter.h>
#include <EthIntf/EthPhyIntfStatus.h>
#include <interface/IntfStatusDir.h>
#include <kiv/Dir.h>
#include <vorpa/AllIntfCounterDir.h>

namespace Interface {

using Kiv::Entity;
using Kiv::Ptr;

namespace {

constexpr std::string_view slicePath = "counter/eth/slice/phy";

template< class... Part > void trace( int level, Part const &... parts ) {
   _defaultTraceHandle()( level, "counterCommon", parts... );
}

// Whether a kept entity is still valid: neither it nor one above it has been removed from its
// parent. One that never had a parent was set by a program, and is valid, too.
bool isInPlace( Ptr< Entity const > const & kept ) { return kept && !kept->top().parentAttrId(); }

// Three levels above the state directory; null when the tree ends before.
Ptr< Entity > rootAbove( IntfStatusDirBase const & dir ) {
   Ptr< Entity > at = dir.parent();
   for( int level = 0;; ++level ) {
      if( !at ) {
         trace( 0, pathOf( dir ), ": ->parent() at level ", level, " is null" );
         return {};
      }
      if( level == 2 ) return at;
      at = at->parent();
   }
}

// The pieces of the line about an entity that does not hold directories of counters.
template< class... Part > void traceWrongType( Entity const & found, Part const &... before ) {
   trace( 0, before..., "dynamic_cast to ", IntfCounterDirDirBase::typeInfo.name,
          " failed; typeid is ", found.info().name );
}

IntfCounterDirBase * directoryOf( IntfCounterDirDirBase const & all, Ostel::IntfId intfId ) {
   IntfCounterDirBase * found = nullptr;
   all.doGetIntfCounterDir( intfId, &found );
   return found;
}

IntfCounterDirBase * findInSlices( IntfStatusDirBase const & dir, Ostel::IntfId intfId ) {
   Ptr< Entity > root = rootAbove( dir );
   if( !root ) return nullptr;
   Ptr< Entity > found = root->entity( slicePath );
   if( !found ) trace( 0, "counter slice dir is null: ", slicePath );
   Ptr slices = Kiv::ptrCast< Kiv::Dir >( found );
   if( !slices ) return nullptr;
   for( Ptr< Entity > const & entry : slices->entry() ) {
      trace( 2, "Searching counter slice ", entry->name() );
      Ptr slice = Kiv::ptrCast< IntfCounterDirDirBase >( entry );
      if( !slice ) {
         traceWrongType( *entry );
         return nullptr;
      }
      if( IntfCounterDirBase * counters = directoryOf( *slice, intfId ) ) {
         trace( 2, "Found ", intfId, " in slice ", slice->name() );
         return counters;
      }
   }
   return nullptr;
}

// A sub-interface has no Ethernet counter, but programs that read its counters need the table.
void findSubIntfTable( IntfStatusDirBase & dir ) {
   if( isInPlace( dir.counterDir() ) ) return;
   if( dir.counterDirPath().empty() ) {
      trace( 1, "SubIntf Vorpa counterDir path not found" );
      return;
   }
   Ptr table = Kiv::ptrCast< Vorpa::Interface::AllIntfCounterDir >(
      Kiv::globalDir()->entity( dir.counterDirPath() ) );
   if( table ) dir.counterDirIs( table );
   else trace( 0, "SubIntf Vorpa counterDir is null" );
}

// False when there is no place to look in.
bool findCounterDir( IntfStatusDirBase & dir ) {
   Kiv::String8 path = dir.counterDirPath();
   if( !path.empty() ) {
      trace( 2, pathOf( dir ), " has counterDirPath ", path );
      dir.counterDirIs( dir.entity( path ) );
   } else if( Ptr< Entity > root = rootAbove( dir ) ) {
      path = "counter/" + std::string( dir.parent()->name() ) + "/" + std::string( dir.name() );
      trace( 2, "Constructed counterDir path ", path, " for ", pathOf( *root ) );
      dir.counterDirIs( root->entity( path ) );
   } else {
      return false;
   }
   return true;
}

IntfCounterDirBase * findInCounterDir( IntfStatusDirBase & dir, Ostel::IntfId intfId ) {
   if( !isInPlace( dir.counterDir() ) && !findCounterDir( dir ) ) return nullptr;
   Ptr< Entity > found = dir.counterDir();
   if( !found ) {
      trace( 0, pathOf( dir ), ": ->counterDir() is null" );
      return nullptr;
   }
   Ptr all = Kiv::ptrCast< IntfCounterDirDirBase >( found );
   if( !all ) {
      traceWrongType( *found, pathOf( *found ), ": " );
      return nullptr;
   }
   IntfCounterDirBase * counters = directoryOf( *all, intfId );
   if( !counters )
      trace( 0, pathOf( *all ), ": ->doGetIntfCounterDir(", intfId, ") returned null" );
   return counters;
}

Ptr< EthIntfCounter > counterCommon( IntfStatus const & status ) {
   if( !status.parent() ) trace( 0, pathOf( status ), ": ->parent() is null" );
   Ptr dir = Kiv::ptrCast< IntfStatusDirBase >( status.parent() );
   if( !dir ) return {};
   if( dir->name() == "subintf" ) {
      findSubIntfTable( *dir );
      return {};
   }
   IntfCounterDirBase * counters = dir->name() == "phy" ? findInSlices( *dir, status.intfId() )
                                                        : findInCounterDir( *dir, status.intfId() );
   IntfCounter * counter = nullptr;
   if( counters ) counters->doGetIntfCounter( "current", &counter );
   return dynamic_cast< EthIntfCounter * >( counter );
}

} // namespace

Ptr< EthIntfCounter > EthPhyIntfStatus::counter() const {
   Ptr< IntfCounter > kept = IntfStatus::counter();
   return isInPlace( kept ) ? Kiv::ptrCast< EthIntfCounter >( kept ) : counterCommon( *this );
}

Ptr< EthIntfCounter > EthPhyIntfStatus::counter() {
   if( !isInPlace( IntfStatus::counter() ) ) counterIs( counterCommon( *this ) );
   return Kiv::ptrCast< EthIntfCounter >( IntfStatus::counter() );
}

void EthPhyIntfStatus::counterIs( Ptr< EthIntfCounter > const & counter ) {
   IntfStatus::counterIs( counter );
}
void EthPhyIntfStatus::counterIs( EthIntfCounter * counter ) { counterIs( Ptr( counter ) ); }

} // namespace Interface
