#include "StatisticsFields.h"

#include <EthIntf/Counter.h>

namespace Interface {

using namespace Kiv;

namespace {

using B = EthIntfCounterBase;
constexpr Rows baseRows{ withStatistics< B >(
   StatisticsFields(),
   stored< &B::ethStatistics, &B::ethStatisticsIs, &B::NotifieeConst::onEthStatistics >( 386 ) ) };

using X = EthIntfCounter;
// What is in the record: these inherited attributes are not replicated.
constexpr Attribute::Kind inRecord{ 0x20043, 0x400, 0 };
constexpr Rows rows{ withStatistics< X >(
   StatisticsFields(), delegated< &X::statistics, &X::statisticsIs >( 258 ).with( inRecord ),
   delegated< &X::rates, &X::ratesIs >( 272 ).with( inRecord ),
   delegated< &X::linkStatusChanges, &X::linkStatusChangesIs >( 281 ).with( inRecord ),
   stored< &X::counterGenId, &X::counterGenIdIs, &X::NotifieeConst::onCounterGenId >( 386 ),
   delegated< &X::shmemAddr, &X::shmemAddrIs >( 387 ).with( Attribute::Kind{ 0x220103, 0x400, 2 } ),
   operation< &X::counterAddr >( AttributeKind::operation, "read" ).with( 388 ),
   delegated< &X::ethStatistics, &X::ethStatisticsIs >( 389 ).with(
      Attribute::Kind{ 0x20103, 0x400, 2 } ) ) };

} // namespace

constinit TypeInfo const EthIntfCounterBase::typeInfo =
   entityInfo< EthIntfCounterBase, Name >( baseRows, kivInitEthIntf, { "name" } );
constinit TypeInfo const EthIntfCounter::typeInfo =
   entityInfo< EthIntfCounter, Name >( rows, kivInitEthIntf, { "name" } )
      .madeBy( TypeInfo::byArguments );

void EthIntfCounterBase::ethStatisticsIs( EthStatistics const & v ) {
   set( baseRows, ethStatistics_, v );
}

void EthIntfCounter::counterGenIdIs( U32 v ) const { set( rows, counterGenId_, v ); }

Ptr< EthIntfCounterBase > ethIntfCounterBaseFactory( Name name ) {
   return new EthIntfCounterBase( name );
}
Ptr< EthIntfCounter > ethIntfCounterFactory( Name name ) { return new EthIntfCounter( name ); }

} // namespace Interface
