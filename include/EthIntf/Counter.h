// The counters of an Ethernet interface.
#pragma once

#include <EthIntf/Statistics.h>
#include <interface/IntfCounter.h>

namespace Selvo {
class ShmemMan;
}

namespace Interface {

// Reads the fields of the counter's ethStatistics one by one.
template< class X > class EthStatisticsGetters {
public:
   U64 singleCollisionFrames() const { return all().singleCollisionFrames; }
   U64 multipleCollisionFrames() const { return all().multipleCollisionFrames; }
   U64 fcsErrors() const { return all().fcsErrors; }
   U64 alignmentErrors() const { return all().alignmentErrors; }
   U64 deferredTransmissions() const { return all().deferredTransmissions; }
   U64 lateCollisions() const { return all().lateCollisions; }
   U64 excessiveCollisions() const { return all().excessiveCollisions; }
   U64 internalMacTransmitErrors() const { return all().internalMacTransmitErrors; }
   U64 carrierSenseErrors() const { return all().carrierSenseErrors; }
   U64 internalMacReceiveErrors() const { return all().internalMacReceiveErrors; }
   U64 frameTooShorts() const { return all().frameTooShorts; }
   U64 frameTooLongs() const { return all().frameTooLongs; }
   U64 sqeTestErrors() const { return all().sqeTestErrors; }
   U64 symbolErrors() const { return all().symbolErrors; }
   U64 inUnknownOpcodes() const { return all().inUnknownOpcodes; }
   U64 outPauseFrames() const { return all().outPauseFrames; }
   U64 inPauseFrames() const { return all().inPauseFrames; }
   U64 fragments() const { return all().fragments; }
   U64 jabbers() const { return all().jabbers; }
   U64 in64OctetFrames() const { return all().in64OctetFrames; }
   U64 in65To127OctetFrames() const { return all().in65To127OctetFrames; }
   U64 in128To255OctetFrames() const { return all().in128To255OctetFrames; }
   U64 in256To511OctetFrames() const { return all().in256To511OctetFrames; }
   U64 in512To1023OctetFrames() const { return all().in512To1023OctetFrames; }
   U64 in1024To1522OctetFrames() const { return all().in1024To1522OctetFrames; }
   U64 in1523ToMaxOctetFrames() const { return all().in1523ToMaxOctetFrames; }
   Yem::MaybeU63 out64OctetFrames() const { return all().out64OctetFrames; }
   Yem::MaybeU63 out65To127OctetFrames() const { return all().out65To127OctetFrames; }
   Yem::MaybeU63 out128To255OctetFrames() const { return all().out128To255OctetFrames; }
   Yem::MaybeU63 out256To511OctetFrames() const { return all().out256To511OctetFrames; }
   Yem::MaybeU63 out512To1023OctetFrames() const { return all().out512To1023OctetFrames; }
   Yem::MaybeU63 out1024To1522OctetFrames() const { return all().out1024To1522OctetFrames; }
   Yem::MaybeU63 out1523ToMaxOctetFrames() const { return all().out1523ToMaxOctetFrames; }
   Yem::MaybeU63 outPfcFrames() const { return all().outPfcFrames; }
   Yem::MaybeU63 inPfcFrames() const { return all().inPfcFrames; }
   EthPerPrioStatistics outPfcClassFrames() const { return all().outPfcClassFrames; }
   EthPerPrioStatistics inPfcClassFrames() const { return all().inPfcClassFrames; }

private:
   decltype( auto ) all() const { return static_cast< X const & >( *this ).ethStatistics(); }
};

// Holds its values itself. Observers are called when they change.
class EthIntfCounterBase : public Kiv::EntityType< EthIntfCounterBase, IntfCounter >,
                           public EthStatisticsGetters< EthIntfCounterBase > {
public:
   class NotifieeConst : public Kiv::ObserverOf< EthIntfCounterBase, IntfCounter > {
   public:
      virtual void onEthStatistics() {}
   };
   using Notifiee = NotifieeConst;

   explicit EthIntfCounterBase( Kiv::Name name ) : EntityType( name ) {}

   EthStatistics const & ethStatistics() const { return ethStatistics_; }
   void ethStatisticsIs( EthStatistics const & );

   static Kiv::TypeInfo const typeInfo;

private:
   EthStatistics ethStatistics_;
};

// Has its values in memory that processes share, in a record that is made when one of them is first
// set. The counter must be in an AllEthIntfCounterDir: elsewhere it reads 0, and what is set is
// lost. No observer is called when a value changes.
//
// After a restart a counter reads 0, for all readers, until its writer sets a value or calls
// counterAddr( false ). From then on it has the values of the last run again.
class EthIntfCounter : public Kiv::EntityType< EthIntfCounter, IntfCounter >,
                       public EthStatisticsGetters< EthIntfCounter > {
public:
   class NotifieeConst : public Kiv::ObserverOf< EthIntfCounter, IntfCounter > {
   public:
      virtual void onCounterGenId() {}
   };
   using Notifiee = NotifieeConst;

   explicit EthIntfCounter( Kiv::Name name ) : EntityType( name ) {}

   // The generation of the counter: a record of another generation reads 0. This and the address of
   // the record are set when the record is found, also on a const counter.
   U32 counterGenId() const { return counterGenId_; }
   void counterGenIdIs( U32 ) const;
   U64 shmemAddr() const { return shmemAddr_; }
   void shmemAddrIs( U64 const & address ) const {
      shmemAddr_ = address;
      manager_ = nullptr;
   }
   // The address of the record, or 0. With readFlag false, as in the setters below, the record can
   // be written: it is made if it is missing, and gets a generation. It keeps what an earlier
   // process has counted, but nothing of a counter that this process has removed.
   U64 counterAddr( bool readFlag ) const;

   IntfStatistics statistics() const override;
   IntfRates rates() const override;
   U32 linkStatusChanges() const override;
   EthStatistics ethStatistics() const;
   void statisticsIs( IntfStatistics const & ) override;
   void ratesIs( IntfRates const & ) override;
   void linkStatusChangesIs( U32 ) override;
   void ethStatisticsIs( EthStatistics const & );

   static Kiv::TypeInfo const typeInfo;

private:
   // Whether the address is still valid. Call it again after anything that can run observers.
   bool hasRecord() const;
   bool findRecord( bool readFlag ) const;

   mutable U32 counterGenId_ = 0;
   mutable U64 shmemAddr_ = 0;
   // Has given the address. Null after shmemAddrIs(): the record is looked up again then.
   mutable Selvo::ShmemMan * manager_ = nullptr;
   mutable U64 foundAt_ = 0; // when the tree had this version
};

Kiv::Ptr< EthIntfCounterBase > ethIntfCounterBaseFactory( Kiv::Name );
Kiv::Ptr< EthIntfCounter > ethIntfCounterFactory( Kiv::Name );

} // namespace Interface
