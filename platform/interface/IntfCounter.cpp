/*
 * Gives the attribute tables and type descriptions of the counter types, and the setters that work
 * through them. A setter hands its field to set() together with the table in which getter, setter
 * and observer method are tied to a number. The two directory bases hold no counters themselves:
 * their lookups store null, and a derived directory overrides them to find something.
 */
#include <interface/IntfCounter.h>

namespace Interface {

using namespace Kiv;

using S = IntfStatisticsFields;
constinit Attributes const IntfStatisticsFields::attributes =
   fields< &S::inOctets, &S::inUcastPkts, &S::inMulticastPkts, &S::inBroadcastPkts, &S::inDiscards,
           &S::inErrors, &S::outOctets, &S::outUcastPkts, &S::outMulticastPkts,
           &S::outBroadcastPkts, &S::outDiscards, &S::outErrors, &S::lastUpdate >;
using R = IntfRatesFields;
constinit Attributes const IntfRatesFields::attributes =
   fields< &R::inBitsPerSecond, &R::inPktsPerSecond, &R::outBitsPerSecond, &R::outPktsPerSecond,
           &R::lastUpdate >;

namespace {

using X = IntfCounter;
using N = X::NotifieeConst;
// The numbers are distinct within the table but not consecutive: 258 is followed by 272. They
// count per type, so dirRows can use 258 again.
constexpr Rows rows{ overridable(
   stored< &X::statistics, &X::statisticsIs, &N::onStatistics >( 258 ),
   stored< &X::rates, &X::ratesIs, &N::onRates >( 272 ),
   stored< &X::counterUpdateReqTime, &X::counterUpdateReqTimeIs, &N::onCounterUpdateReqTime >(
      278 ),
   stored< &X::counterRefreshTime, &X::counterRefreshTimeIs, &N::onCounterRefreshTime >( 279 ),
   stored< &X::genId, &X::genIdIs, &N::onGenId >( 280 ),
   stored< &X::linkStatusChanges, &X::linkStatusChangesIs, &N::onLinkStatusChanges >( 281 ) ) };
// A fixed row names no setter and no observer method, because intfId_ is const and comes from the
// constructor.
constexpr Rows dirRows{ fixed< &IntfCounterDirBase::intfId >( 258 ) };

} // namespace

constinit TypeInfo const IntfCounter::typeInfo =
   entityInfo< IntfCounter, Name >( rows, kivInitInterface, { "name" } );
constinit TypeInfo const IntfCounterDirBase::typeInfo =
   entityInfo< IntfCounterDirBase, Ostel::IntfId >( dirRows, kivInitInterface, { "intfId" } );
constinit TypeInfo const IntfCounterDirDirBase::typeInfo =
   entityInfo< IntfCounterDirDirBase, Name >( noRows, kivInitInterface, { "name" } );

// The setters do not assign the field themselves: the table passed to set() is what names the
// observer method for it.
void IntfCounter::statisticsIs( IntfStatistics const & v ) { set( rows, statistics_, v ); }
void IntfCounter::ratesIs( IntfRates const & v ) { set( rows, rates_, v ); }
void IntfCounter::counterUpdateReqTimeIs( double const & v ) {
   set( rows, counterUpdateReqTime_, v );
}
void IntfCounter::counterRefreshTimeIs( double const & v ) { set( rows, counterRefreshTime_, v ); }
void IntfCounter::genIdIs( U32 v ) { set( rows, genId_, v ); }
void IntfCounter::linkStatusChangesIs( U32 v ) { set( rows, linkStatusChanges_, v ); }

// The entity is named by the text of the id, while the id itself is kept for intfId().
IntfCounterDirBase::IntfCounterDirBase( Ostel::IntfId intfId )
   : EntityType( intfId.stringValue() ), intfId_( intfId ) {}

// Writing null gives the caller a defined result even when a derived type overrides nothing; out
// itself must point to a pointer, since it is dereferenced.
void IntfCounterDirBase::doGetIntfCounter( String8, IntfCounter ** const & out ) const {
   *out = nullptr;
}

void IntfCounterDirDirBase::doGetIntfCounterDir( Ostel::IntfId,
                                                 IntfCounterDirBase ** const & out ) const {
   *out = nullptr;
}

} // namespace Interface
