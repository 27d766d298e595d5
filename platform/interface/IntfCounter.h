// The counters of an interface, and the bases of the directories of counters.
#pragma once

#include <interface/Module.h>
#include <kiv/EntityType.h>
#include <ostel/IntfId.h>

namespace Interface {

// The counts and their time form one value that statisticsIs() replaces as a whole, so a reader
// gets counts and lastUpdate from the same call.
struct IntfStatisticsFields {
   U64 inOctets = 0;
   U64 inUcastPkts = 0;
   U64 inMulticastPkts = 0;
   U64 inBroadcastPkts = 0;
   U64 inDiscards = 0;
   U64 inErrors = 0;
   U64 outOctets = 0;
   U64 outUcastPkts = 0;
   U64 outMulticastPkts = 0;
   U64 outBroadcastPkts = 0;
   U64 outDiscards = 0;
   U64 outErrors = 0;
   double lastUpdate = 0;

   // The time takes part: two samples with the same counts but lastUpdate 10 and 20 are unequal.
   bool operator==( IntfStatisticsFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using IntfStatistics = Kiv::Value< IntfStatisticsFields, kivInitInterface >;

struct IntfRatesFields {
   double inBitsPerSecond = 0;
   double inPktsPerSecond = 0;
   double outBitsPerSecond = 0;
   double outPktsPerSecond = 0;
   double lastUpdate = 0;

   // As with the statistics, equal rates taken at different times are different values.
   bool operator==( IntfRatesFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using IntfRates = Kiv::Value< IntfRatesFields, kivInitInterface >;

// Derived types may hold the values elsewhere.
class IntfCounter : public Kiv::EntityType< IntfCounter, Kiv::Entity > {
public:
   // The methods carry no value; an observer reads the new one back through the getter. The empty
   // bodies let it override just what it needs.
   class NotifieeConst : public Kiv::ObserverOf< IntfCounter, Kiv::Entity > {
   public:
      virtual void onStatistics() {}
      virtual void onRates() {}
      virtual void onCounterUpdateReqTime() {}
      virtual void onCounterRefreshTime() {}
      virtual void onGenId() {}
      virtual void onLinkStatusChanges() {}
   };
   using Notifiee = NotifieeConst;

   explicit IntfCounter( Kiv::Name name ) : EntityType( name ) {}

   // A derived type that keeps the value elsewhere has to override getter and setter together,
   // since the setter here writes the private field that this getter reads. Returning by value
   // lets an override compose the result on the spot.
   virtual IntfStatistics statistics() const { return statistics_; }
   virtual IntfRates rates() const { return rates_; }
   // Not virtual, nor is counterRefreshTime(): both read the fields of this class. An override of
   // their setters must therefore still call the one here, or the getters keep the old time.
   double counterUpdateReqTime() const { return counterUpdateReqTime_; }
   double counterRefreshTime() const { return counterRefreshTime_; }
   // Virtual again, as is linkStatusChanges(), so both can come from wherever a derived type holds
   // them.
   virtual U32 genId() const { return genId_; }
   virtual U32 linkStatusChanges() const { return linkStatusChanges_; }

   virtual void statisticsIs( IntfStatistics const & );
   virtual void ratesIs( IntfRates const & );
   virtual void counterUpdateReqTimeIs( double const & );
   virtual void counterRefreshTimeIs( double const & );
   virtual void genIdIs( U32 );
   virtual void linkStatusChangesIs( U32 );

   static Kiv::TypeInfo const typeInfo;

private:
   IntfStatistics statistics_;
   IntfRates rates_;
   double counterUpdateReqTime_ = 0;
   double counterRefreshTime_ = 0;
   // Both numbers start at 0, so 0 does not tell whether a value has been set yet.
   U32 genId_ = 0;
   U32 linkStatusChanges_ = 0;
};

// Holds the counters of one interface by name.
class IntfCounterDirBase : public Kiv::EntityType< IntfCounterDirBase, Kiv::Entity > {
public:
   // The id is the only constructor argument; the name of the entity is derived from it.
   explicit IntfCounterDirBase( Ostel::IntfId );

   Ostel::IntfId intfId() const { return intfId_; }
   // Stores the counter of that name, or null.
   virtual void doGetIntfCounter( Kiv::String8 name, IntfCounter ** const & out ) const;

   static Kiv::TypeInfo const typeInfo;

private:
   // Const, because the entity's name was made from it and would no longer match if it changed.
   Ostel::IntfId const intfId_;
};

// Holds the directories of many interfaces.
class IntfCounterDirDirBase : public Kiv::EntityType< IntfCounterDirDirBase, Kiv::Entity > {
public:
   explicit IntfCounterDirDirBase( Kiv::Name name ) : EntityType( name ) {}

   // Stores the directory of that interface, or null if there is none.
   virtual void doGetIntfCounterDir( Ostel::IntfId, IntfCounterDirBase ** const & out ) const;

   static Kiv::TypeInfo const typeInfo;
};

} // namespace Interface
