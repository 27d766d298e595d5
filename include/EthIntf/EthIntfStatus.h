// What the hardware reports of an Ethernet interface.
#pragma once

#include <EthIntf/LinkEnumerations.h>
#include <EthIntf/Numbers.h>
#include <interface/IntfStatus.h>
#include <ostel/EthAddr.h>

namespace Interface {

// Setting linkStatus does not update linkStatusChanges or lastLinkStatusChangeTime: set them, too.
// The same goes for the faults.
class EthIntfStatus : public Kiv::EntityType< EthIntfStatus, IntfStatus > {
public:
   class NotifieeConst : public Kiv::ObserverOf< EthIntfStatus, IntfStatus > {
   public:
      virtual void onAddr() {}
      virtual void onRoutedAddr() {}
      virtual void onRawLinkStatus() {}
      virtual void onLinkStatus() {}
      virtual void onLastLinkStatusChangeTime() {}
      virtual void onLinkStatusChanges() {}
      virtual void onPortId() {}
      virtual void onL2Mtu() {}
      virtual void onMacRxRemoteFault() {}
      virtual void onMacRxRemoteFaultChanges() {}
      virtual void onLastMacRxRemoteFaultChange() {}
      virtual void onMacRxLocalFault() {}
      virtual void onMacRxLocalFaultChanges() {}
      virtual void onLastMacRxLocalFaultChange() {}
      virtual void onMacLayerAdditionalStatus( Kiv::String8 ) {}
      virtual void onMacLayerAdditionalStatuskivImmediate() {}
      virtual void onMacLayerAdditionalStatus() {}
   };
   using Notifiee = NotifieeConst;
   using MacLayerAdditionalStatus = Kiv::ValueMap< Kiv::String8, Kiv::String8 >;

   // Neither the configuration nor the generation has a field in this class, and neither has a
   // default argument: whoever makes a status must supply both.
   EthIntfStatus( Ostel::IntfId, Kiv::Ptr< IntfConfig const > const & defaultConfig, U32 genId );

   Ostel::EthAddr addr() const { return addr_; }
   Ostel::EthAddr routedAddr() const { return routedAddr_; }
   // Is stored apart from linkStatus(), with its own setter and callback, so the two can differ.
   // Choose deliberately which one to read.
   LinkStatus rawLinkStatus() const { return rawLinkStatus_; }
   LinkStatus linkStatus() const { return linkStatus_; }
   // Reads 0 until a time is set, so 0 means that no change has been recorded.
   double lastLinkStatusChangeTime() const { return lastLinkStatusChangeTime_; }
   U32 linkStatusChanges() const { return linkStatusChanges_; }
   EthPortId portId() const { return portId_; }
   static EthPortId portIdMin() { return 0; }
   // Both limits are themselves valid, which makes 4095 identifiers. They are static, so that a
   // number can be checked without a status at hand.
   static EthPortId portIdMax() { return 4094; }
   U32 l2Mtu() const { return l2Mtu_; }
   bool macRxRemoteFault() const { return macRxRemoteFault_; }
   U32 macRxRemoteFaultChanges() const { return macRxRemoteFaultChanges_; }
   double lastMacRxRemoteFaultChange() const { return lastMacRxRemoteFaultChange_; }
   bool macRxLocalFault() const { return macRxLocalFault_; }
   U32 macRxLocalFaultChanges() const { return macRxLocalFaultChanges_; }
   double lastMacRxLocalFaultChange() const { return lastMacRxLocalFaultChange_; }
   // Returns a reference to the live map: it shows later changes, and must not be used after the
   // status is gone. Copy the map to keep a snapshot.
   MacLayerAdditionalStatus const & macLayerAdditionalStatus() const {
      return macLayerAdditionalStatus_;
   }
   Kiv::String8 macLayerAdditionalStatus( Kiv::String8 key ) const {
      return macLayerAdditionalStatus_[ key ];
   }

   virtual void addrIs( Ostel::EthAddr const & );
   virtual void routedAddrIs( Ostel::EthAddr const & );
   virtual void rawLinkStatusIs( LinkStatus );
   // For a link that changes at time 120.5 after 3 earlier changes, call this, then
   // linkStatusChangesIs( 4 ) and lastLinkStatusChangeTimeIs( 120.5 ). Between these calls a
   // reader can see the new status with the old count and time.
   virtual void linkStatusIs( LinkStatus );
   virtual void lastLinkStatusChangeTimeIs( double const & );
   virtual void linkStatusChangesIs( U32 );
   virtual void portIdIs( EthPortId );
   virtual void l2MtuIs( U32 );
   virtual void macRxRemoteFaultIs( bool );
   virtual void macRxRemoteFaultChangesIs( U32 );
   virtual void lastMacRxRemoteFaultChangeIs( double const & );
   virtual void macRxLocalFaultIs( bool );
   virtual void macRxLocalFaultChangesIs( U32 );
   virtual void lastMacRxLocalFaultChangeIs( double const & );
   virtual void macLayerAdditionalStatusIs( Kiv::String8 key, Kiv::String8 value );
   // Inserts, but calls no observer and sends nothing. It is not virtual and writes to the map
   // directly, so an override of macLayerAdditionalStatusIs() does not see the entry.
   void newMacLayerAdditionalStatus( Kiv::String8 key, Kiv::String8 value ) {
      macLayerAdditionalStatus_.make( key, value );
   }
   virtual Kiv::String8 macLayerAdditionalStatusDel( Kiv::String8 key );
   // Overloads the deletion by key. A class that overrides one should deal with the other too, or
   // entries can be removed without passing through its code.
   virtual Kiv::String8 macLayerAdditionalStatusDel( MacLayerAdditionalStatus::Iterator const & );
   // Is not virtual, unlike the deletions of one entry, so a derived class cannot replace it.
   void macLayerAdditionalStatusDelAll();
   virtual void macLayerAdditionalStatusNotify( Kiv::String8 key ) const;
   // Add to the count, and return the new one.
   virtual U32 macRxRemoteFaultChangesInc( U32 by );
   // With the count at 5, a call with 2 returns 7.
   virtual U32 macRxLocalFaultChangesInc( U32 by );

   static Kiv::TypeInfo const typeInfo;

private:
   Ostel::EthAddr addr_;
   Ostel::EthAddr routedAddr_;
   // Both link states start as unknown and not as down, so a reader can tell a link that has not
   // been reported on from one that has failed.
   LinkStatus rawLinkStatus_ = linkUnknown;
   LinkStatus linkStatus_ = linkUnknown;
   double lastLinkStatusChangeTime_ = 0;
   U32 linkStatusChanges_ = 0;
   // Has no initial value here. Do not take 0 to mean that no identifier was given, since 0 is
   // portIdMin() and thus valid.
   EthPortId portId_;
   U32 l2Mtu_ = 0;
   // Also reads false before anything has been reported, so false alone does not show that the
   // hardware was asked. The same is true of the local fault.
   bool macRxRemoteFault_ = false;
   U32 macRxRemoteFaultChanges_ = 0;
   double lastMacRxRemoteFaultChange_ = 0;
   bool macRxLocalFault_ = false;
   U32 macRxLocalFaultChanges_ = 0;
   double lastMacRxLocalFaultChange_ = 0;
   MacLayerAdditionalStatus macLayerAdditionalStatus_;
};

} // namespace Interface
