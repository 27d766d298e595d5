// Finds the record of a counter, and reads and writes its values there. Tools search for the trace
// lines: their texts stay as they are, with "EthIntfCounteDir" and the signatures of functions.
#include "CounterRecord.h"

#include <EthIntf/CounterDirs.h>

namespace Interface {

using Kiv::Ptr;
namespace Record = CounterRecord;

namespace {

constexpr std::string_view counterAddrName =
   "U64 Interface::EthIntfCounter::counterAddr(bool) const";

template< class... Part > void trace( Part const &... parts ) {
   Record::trace( "counterAddr", counterAddrName, parts... );
}

U32 generationAt( U64 address ) {
   return Selvo::sharedWord( Selvo::ShmemMan::recordAt( address ) );
}

// The entity's parent, which must be a D for the record to be found.
template< class D >
Ptr< D > above( Kiv::Entity const & entity, EthIntfCounter const & counter, char const * missing,
                char const * wrong, char const * condition ) {
   Ptr< Kiv::Entity > const found = entity.parent();
   if( !found ) {
      trace( missing, pathOf( counter ) );
      return {};
   }
   Ptr const dir = Kiv::ptrCast< D >( found );
   if( !dir ) {
      trace( wrong, pathOf( counter ) );
      Kiv::assertionFailed( condition, counterAddrName.data() );
   }
   return dir;
}

// Completes a write that the last writer may have left incomplete. False if that was this manager.
bool takeOver( Selvo::ShmemMan const & manager, U64 address ) {
   if( !manager.takeOver( address ) ) return false;
   char * const record = manager.recordAt( address );
   Record::repair< IntfStatistics >( record, Record::statisticsAt );
   Record::repair< IntfRates >( record, Record::ratesAt );
   Record::repair< U32 >( record, Record::linkStatusChangesAt );
   Record::repair< EthStatistics >( record, Record::ethStatisticsAt );
   return true;
}

} // namespace

bool EthIntfCounter::hasRecord() const {
   return manager_ && foundAt_ == treeVersion() && manager_->isCurrent();
}

U64 EthIntfCounter::counterAddr( bool readFlag ) const {
   trace( " readFlag: ", readFlag );
   if( hasRecord() ) {
      _defaultTraceHandle()( 9, "counterAddr", "counterAddr pid:", getpid, " hits cache" );
      U32 const generation = generationAt( shmemAddr_ );
      if( generation == counterGenId_ && readFlag ) return shmemAddr_;
      if( generation == counterGenId_ && manager_->isWritable() ) {
         takeOver( *manager_, shmemAddr_ );
         return shmemAddr_;
      }
      if( readFlag ) {
         _defaultTraceHandle()( 9, "counterAddr", "counterAddr pid:", getpid,
                                " genId mismatched! shmemGenId=", generation,
                                " counterGenId()=", counterGenId_ );
         manager_->doubt();
         return 0;
      }
   }
   // Observers of the generation may change the tree, or release this.
   Ptr const self = references() ? this : nullptr;
   while( findRecord( readFlag ) )
      if( hasRecord() ) return shmemAddr_;
   return 0;
}

// False if there is none. The record is valid only while hasRecord() returns true.
bool EthIntfCounter::findRecord( bool readFlag ) const {
   Ptr const dir =
      above< EthIntfCounterDir >( *this, *this, " counter is orphaned! Counter path: ",
                                  " parent is not EthIntfCounteDir! Counter path: ", "eicd" );
   if( !dir ) return false;
   Kiv::String8 const key = dir->intfId().stringValue() + "-" + name();
   trace( " key: ", key );
   Ptr const all = above< AllEthIntfCounterDir >(
      *dir, *this, " grandparent is null. Counter path: ",
      " grandparent is not AllEthIntfCounterDir! Counter path: ", "counterDirCollection" );
   Ptr const manager = all ? all->shmemMan() : nullptr;
   if( !manager ) return false;

   U64 const address = manager->counterAddr( key, Record::size, readFlag );
   if( !address ) {
      shmemAddrIs( 0 );
      return false;
   }
   U32 const generation = generationAt( address );
   bool const isOwn = generation && generation == counterGenId_;
   if( !isOwn && readFlag ) return false;
   // What this process has written for a removed counter does not belong to the new one.
   bool const isNew = !isOwn && !shmemAddr_;
   if( !readFlag && !takeOver( *manager, address ) && isNew )
      Record::writeValue( manager->recordAt( address ), std::array< char, Record::bankSize >(), 0 );
   shmemAddr_ = address;
   manager_ = manager.get();
   foundAt_ = treeVersion();
   if( !isOwn ) {
      U32 const next = counterGenId_ + 1 ? counterGenId_ + 1 : 1;
      manager->shmemGenIdIs( key, Record::size, next );
      counterGenIdIs( next );
      trace( " sync counterGenId to be ", counterGenId_ );
   }
   return true;
}

IntfStatistics EthIntfCounter::statistics() const {
   Record::trace( "statistics", "virtual const Interface::IntfStatistics "
                                "Interface::EthIntfCounter::statistics() const" );
   return Yem::shmemCounterVal< IntfStatistics >( this, Record::statisticsAt );
}
void EthIntfCounter::statisticsIs( IntfStatistics const & v ) {
   Record::trace( "statisticsIs", "virtual void Interface::EthIntfCounter::statisticsIs("
                                  "const Interface::IntfStatistics&)" );
   Yem::shmemCounterValIs( this, v, Record::statisticsAt );
}

IntfRates EthIntfCounter::rates() const {
   Record::trace( "rates",
                  "virtual const Interface::IntfRates Interface::EthIntfCounter::rates() const" );
   return Yem::shmemCounterVal< IntfRates >( this, Record::ratesAt );
}
void EthIntfCounter::ratesIs( IntfRates const & v ) {
   Record::trace( "ratesIs",
                  "virtual void Interface::EthIntfCounter::ratesIs(const Interface::IntfRates&)" );
   Yem::shmemCounterValIs( this, v, Record::ratesAt );
}

U32 EthIntfCounter::linkStatusChanges() const {
   Record::trace( "linkStatusChanges",
                  "virtual U32 Interface::EthIntfCounter::linkStatusChanges() const" );
   return Yem::shmemCounterVal< U32 >( this, Record::linkStatusChangesAt );
}
void EthIntfCounter::linkStatusChangesIs( U32 v ) {
   Record::trace( "linkStatusChangesIs",
                  "virtual void Interface::EthIntfCounter::linkStatusChangesIs(U32)" );
   Yem::shmemCounterValIs( this, v, Record::linkStatusChangesAt );
}

EthStatistics EthIntfCounter::ethStatistics() const {
   Record::trace( "ethStatistics", "const Interface::EthStatistics "
                                   "Interface::EthIntfCounter::ethStatistics() const" );
   return Yem::shmemCounterVal< EthStatistics >( this, Record::ethStatisticsAt );
}
void EthIntfCounter::ethStatisticsIs( EthStatistics const & v ) {
   Record::trace( "ethStatisticsIs", "void Interface::EthIntfCounter::ethStatisticsIs("
                                     "const Interface::EthStatistics&)" );
   Yem::shmemCounterValIs( this, v, Record::ethStatisticsAt );
}

} // namespace Interface
