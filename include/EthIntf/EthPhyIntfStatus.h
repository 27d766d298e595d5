// What the hardware reports of a physical port.
#pragma once

#include <EthIntf/Autoneg.h>
#include <EthIntf/EthIntfStatus.h>

namespace Interface {

class EthIntfCounter;

class EthPhyIntfStatus : public Kiv::EntityType< EthPhyIntfStatus, EthIntfStatus > {
public:
   class NotifieeConst : public Kiv::ObserverOf< EthPhyIntfStatus, EthIntfStatus > {
   public:
      virtual void onDuplex() {}
      virtual void onSpeed() {}
      virtual void onLinkMode() {}
      virtual void onRxFlowcontrol() {}
      virtual void onTxFlowcontrol() {}
      virtual void onFecStatus() {}
      virtual void onFecBypassStatus() {}
      virtual void onPhyFecCapabilities( EthSpeed ) {}
      virtual void onPhyFecCapabilitieskivImmediate() {}
      virtual void onPhyFecCapabilities() {}
      virtual void onFecBypassCapabilities() {}
      virtual void onMediaFecStandard( EthSpeed ) {}
      virtual void onMediaFecStandardkivImmediate() {}
      virtual void onMediaFecStandard() {}
      virtual void onRawPhyLinkStatus() {}
      virtual void onLoopbackModeSupported( LoopbackMode ) {}
      virtual void onLoopbackModeSupportedkivImmediate() {}
      virtual void onLoopbackModeSupported() {}
      virtual void onLoopbackMode() {}
      virtual void onAutonegCapabilities() {}
      virtual void onAutonegStatus() {}
      virtual void onPhyAutonegCapabilities() {}
      virtual void onPhyAutonegStatus() {}
      virtual void onLinkModeCapabilities() {}
      virtual void onPhyLinkModeCapabilities() {}
      virtual void onForcedLinkModeCapabilities() {}
      virtual void onRxFlowcontrolCapabilities() {}
      virtual void onTxFlowcontrolCapabilities() {}
      virtual void onPhySignalStatus() {}
      virtual void onExtPhySignalStatus() {}
      virtual void onExtPhyPresent() {}
      virtual void onXcvrPresence() {}
      virtual void onLocalFaultStatus() {}
      virtual void onLocalFaultStatusChangeTime() {}
      virtual void onLocalFaultStatusChanges() {}
      virtual void onTxFaultStatus() {}
      virtual void onTxFaultStatusChangeTime() {}
      virtual void onTxFaultStatusChanges() {}
      virtual void onTimestampMode() {}
      virtual void onXcvrType() {}
      virtual void onUnidirectionalLinkSupported() {}
      virtual void onUnidirectionalLinkMode() {}
   };
   using Notifiee = NotifieeConst;
   using PhyFecCapabilities = Kiv::ValueMap< EthSpeed, EthFecCapabilitySet >;
   using MediaFecStandards = Kiv::ValueMap< EthSpeed, EthFecEncoding >;
   using LoopbackModes = Kiv::ValueMap< LoopbackMode, bool >;

   EthPhyIntfStatus( Ostel::IntfId, Kiv::Ptr< IntfConfig const > const & defaultConfig, U32 genId,
                     Ostel::EthAddr const & burnedInAddr, EthPhyRelativeIfindex relativeIfindex );

   Ostel::EthAddr burnedInAddr() const { return burnedInAddr_; }
   EthPhyRelativeIfindex relativeIfindex() const { return relativeIfindex_; }
   EthDuplex duplex() const { return duplex_; }
   EthSpeed speed() const { return speed_; }
   EthLinkMode linkMode() const { return linkMode_; }
   EthFlowControlStatus rxFlowcontrol() const { return rxFlowcontrol_; }
   EthFlowControlStatus txFlowcontrol() const { return txFlowcontrol_; }
   EthFecEncoding fecStatus() const { return fecStatus_; }
   EthFecBypassMode fecBypassStatus() const { return fecBypassStatus_; }
   PhyFecCapabilities const & phyFecCapabilities() const { return phyFecCapabilities_; }
   EthFecCapabilitySet phyFecCapabilities( EthSpeed key ) const {
      return phyFecCapabilities_[ key ];
   }
   EthFecBypassCapabilitySet fecBypassCapabilities() const { return fecBypassCapabilities_; }
   MediaFecStandards const & mediaFecStandard() const { return mediaFecStandard_; }
   EthFecEncoding mediaFecStandard( EthSpeed key ) const { return mediaFecStandard_[ key ]; }
   LinkStatus rawPhyLinkStatus() const { return rawPhyLinkStatus_; }
   LoopbackModes const & loopbackModeSupported() const { return loopbackModeSupported_; }
   bool loopbackModeSupported( LoopbackMode key ) const { return loopbackModeSupported_[ key ]; }
   LoopbackMode loopbackMode() const { return loopbackMode_; }
   AutonegCapabilities autonegCapabilities() const { return autonegCapabilities_; }
   AutonegStatus autonegStatus() const { return autonegStatus_; }
   AutonegCapabilities phyAutonegCapabilities() const { return phyAutonegCapabilities_; }
   AutonegStatus phyAutonegStatus() const { return phyAutonegStatus_; }
   EthLinkModeSet linkModeCapabilities() const { return linkModeCapabilities_; }
   EthLinkModeSet phyLinkModeCapabilities() const { return phyLinkModeCapabilities_; }
   EthLinkModeSet forcedLinkModeCapabilities() const { return forcedLinkModeCapabilities_; }
   EthFlowControlCapability rxFlowcontrolCapabilities() const { return rxFlowcontrolCapabilities_; }
   EthFlowControlCapability txFlowcontrolCapabilities() const { return txFlowcontrolCapabilities_; }
   PhySignalStatus phySignalStatus() const { return phySignalStatus_; }
   PhySignalStatus extPhySignalStatus() const { return extPhySignalStatus_; }
   bool extPhyPresent() const { return extPhyPresent_; }
   XcvrPresence xcvrPresence() const { return xcvrPresence_; }
   LocalFaultStatus localFaultStatus() const { return localFaultStatus_; }
   double localFaultStatusChangeTime() const { return localFaultStatusChangeTime_; }
   U32 localFaultStatusChanges() const { return localFaultStatusChanges_; }
   TxFaultStatus txFaultStatus() const { return txFaultStatus_; }
   double txFaultStatusChangeTime() const { return txFaultStatusChangeTime_; }
   U32 txFaultStatusChanges() const { return txFaultStatusChanges_; }
   EthTimestampMode timestampMode() const { return timestampMode_; }
   Kiv::String8 xcvrType() const { return xcvrType_; }
   bool unidirectionalLinkSupported() const { return unidirectionalLinkSupported_; }
   UnidirectionalLinkMode unidirectionalLinkMode() const { return unidirectionalLinkMode_; }

   void duplexIs( EthDuplex );
   void speedIs( EthSpeed );
   void linkModeIs( EthLinkMode );
   void rxFlowcontrolIs( EthFlowControlStatus );
   void txFlowcontrolIs( EthFlowControlStatus );
   void fecStatusIs( EthFecEncoding );
   void fecBypassStatusIs( EthFecBypassMode );
   void phyFecCapabilitiesIs( EthSpeed key, EthFecCapabilitySet value ) {
      phyFecCapabilities_.is( key, value );
   }
   void newPhyFecCapabilities( EthSpeed key, EthFecCapabilitySet value ) {
      phyFecCapabilities_.make( key, value );
   }
   EthFecCapabilitySet phyFecCapabilitiesDel( EthSpeed key ) {
      return phyFecCapabilities_.del( key );
   }
   EthFecCapabilitySet phyFecCapabilitiesDel( PhyFecCapabilities::Iterator const & at ) {
      return phyFecCapabilities_.del( at );
   }
   void phyFecCapabilitiesDelAll() { phyFecCapabilities_.delAll(); }
   void phyFecCapabilitiesNotify( EthSpeed key ) const { phyFecCapabilities_.notify( key ); }
   void fecBypassCapabilitiesIs( EthFecBypassCapabilitySet );
   void mediaFecStandardIs( EthSpeed key, EthFecEncoding value ) {
      mediaFecStandard_.is( key, value );
   }
   void newMediaFecStandard( EthSpeed key, EthFecEncoding value ) {
      mediaFecStandard_.make( key, value );
   }
   EthFecEncoding mediaFecStandardDel( EthSpeed key ) { return mediaFecStandard_.del( key ); }
   EthFecEncoding mediaFecStandardDel( MediaFecStandards::Iterator const & at ) {
      return mediaFecStandard_.del( at );
   }
   void mediaFecStandardDelAll() { mediaFecStandard_.delAll(); }
   void mediaFecStandardNotify( EthSpeed key ) const { mediaFecStandard_.notify( key ); }
   void rawPhyLinkStatusIs( LinkStatus );
   void loopbackModeSupportedIs( LoopbackMode key, bool value ) {
      loopbackModeSupported_.is( key, value );
   }
   void newLoopbackModeSupported( LoopbackMode key, bool value ) {
      loopbackModeSupported_.make( key, value );
   }
   bool loopbackModeSupportedDel( LoopbackMode key ) { return loopbackModeSupported_.del( key ); }
   bool loopbackModeSupportedDel( LoopbackModes::Iterator const & at ) {
      return loopbackModeSupported_.del( at );
   }
   void loopbackModeSupportedDelAll() { loopbackModeSupported_.delAll(); }
   void loopbackModeSupportedNotify( LoopbackMode key ) const {
      loopbackModeSupported_.notify( key );
   }
   void loopbackModeIs( LoopbackMode );
   void autonegCapabilitiesIs( AutonegCapabilities const & );
   void autonegStatusIs( AutonegStatus const & );
   void phyAutonegCapabilitiesIs( AutonegCapabilities const & );
   void phyAutonegStatusIs( AutonegStatus const & );
   void linkModeCapabilitiesIs( EthLinkModeSet );
   void phyLinkModeCapabilitiesIs( EthLinkModeSet );
   void forcedLinkModeCapabilitiesIs( EthLinkModeSet );
   void rxFlowcontrolCapabilitiesIs( EthFlowControlCapability );
   void txFlowcontrolCapabilitiesIs( EthFlowControlCapability );
   void phySignalStatusIs( PhySignalStatus );
   void extPhySignalStatusIs( PhySignalStatus );
   void extPhyPresentIs( bool );
   void xcvrPresenceIs( XcvrPresence );
   void localFaultStatusIs( LocalFaultStatus );
   void localFaultStatusChangeTimeIs( double const & );
   void localFaultStatusChangesIs( U32 );
   void txFaultStatusIs( TxFaultStatus );
   void txFaultStatusChangeTimeIs( double const & );
   void txFaultStatusChangesIs( U32 );
   void timestampModeIs( EthTimestampMode );
   void xcvrTypeIs( Kiv::String8 );
   void unidirectionalLinkSupportedIs( bool );
   void unidirectionalLinkModeIs( UnidirectionalLinkMode );
   U32 localFaultStatusChangesInc( U32 by );
   U32 txFaultStatusChangesInc( U32 by );

   // Whether the port, or its PHY, can run in that mode. Forced modes go by linkModeCapabilities()
   // or phyLinkModeCapabilities(), negotiated ones by autonegCapabilities() and
   // phyAutonegCapabilities().
   bool linkModeSupported( EthLinkMode ) const;
   bool phyLinkModeSupported( EthLinkMode ) const;
   // Whether all those modes can be advertised, by autonegCapabilities().
   bool advertisedModesSupported( EthLinkModeSet desired ) const;
   // Whether the port negotiates: by linkModeLocal() of intfConfig(), and if that is unknown or
   // linkModeAuto40GbpsFull, by the mode of autonegStatus(). The default configuration is ignored.
   // False if intfConfig() is null.
   bool autonegActive() const;
   // The mode of a port that has none configured: that of its default configuration, if the port
   // supports it, else the preferred one among its capabilities.
   EthLinkMode defaultLinkMode() const;

   // The port's counter, or null. It is looked up on first use and kept while it stays in the tree.
   // For a port in the directory root/A/B/phy it is the one named "current" in an
   // AllEthIntfCounterDir that is an entry of the Kiv::Dir root/counter/eth/slice/phy. If it is not
   // found, trace lines show why after Kiv::TraceHandle::levelIs( "Counter", 2 ).
   Kiv::Ptr< EthIntfCounter > counter();
   // The same, but looks it up each time unless it has been kept.
   Kiv::Ptr< EthIntfCounter > counter() const;
   // What is set here is not sent.
   using EthIntfStatus::counterIs;
   virtual void counterIs( Kiv::Ptr< EthIntfCounter > const & );
   void counterIs( EthIntfCounter * ); // also for nullptr, which fits both others

   static Kiv::TypeInfo const typeInfo;

private:
   Ostel::EthAddr const burnedInAddr_;
   EthPhyRelativeIfindex const relativeIfindex_;
   EthDuplex duplex_ = duplexUnknown;
   EthSpeed speed_ = speedUnknown;
   EthLinkMode linkMode_ = linkModeUnknown;
   EthFlowControlStatus rxFlowcontrol_ = flowControlStatusUnknown;
   EthFlowControlStatus txFlowcontrol_ = flowControlStatusUnknown;
   EthFecEncoding fecStatus_ = fecEncodingUnknown;
   EthFecBypassMode fecBypassStatus_ = fecBypassDisabled;
   PhyFecCapabilities phyFecCapabilities_;
   EthFecBypassCapabilitySet fecBypassCapabilities_;
   MediaFecStandards mediaFecStandard_;
   LinkStatus rawPhyLinkStatus_ = linkUnknown;
   LoopbackModes loopbackModeSupported_;
   LoopbackMode loopbackMode_ = loopbackNone;
   AutonegCapabilities autonegCapabilities_;
   AutonegStatus autonegStatus_;
   AutonegCapabilities phyAutonegCapabilities_;
   AutonegStatus phyAutonegStatus_;
   EthLinkModeSet linkModeCapabilities_;
   EthLinkModeSet phyLinkModeCapabilities_;
   EthLinkModeSet forcedLinkModeCapabilities_;
   EthFlowControlCapability rxFlowcontrolCapabilities_ = flowControlUnknown;
   EthFlowControlCapability txFlowcontrolCapabilities_ = flowControlUnknown;
   PhySignalStatus phySignalStatus_ = phySignalStatusUnknown;
   PhySignalStatus extPhySignalStatus_ = phySignalStatusNotReady;
   bool extPhyPresent_ = false;
   XcvrPresence xcvrPresence_ = xcvrPresenceUnknown;
   LocalFaultStatus localFaultStatus_ = localFaultUnknown;
   double localFaultStatusChangeTime_ = 0;
   U32 localFaultStatusChanges_ = 0;
   TxFaultStatus txFaultStatus_ = txFaultUnknown;
   double txFaultStatusChangeTime_ = 0;
   U32 txFaultStatusChanges_ = 0;
   EthTimestampMode timestampMode_ = timestampModeDisabled;
   Kiv::String8 xcvrType_ = "Unknown";
   bool unidirectionalLinkSupported_ = false;
   UnidirectionalLinkMode unidirectionalLinkMode_ = uniLinkModeDisabled;
};

// Whether a port with those capabilities can run in that mode.
bool linkModeSupportedByCapabilities( EthLinkMode, EthLinkModeSet linkModeCaps,
                                      EthLinkModeSet forcedLinkModeCaps,
                                      AutonegCapabilities autonegCaps,
                                      AutonegCapabilities phyAutonegCaps );

Kiv::Ptr< EthPhyIntfStatus >
ethPhyIntfStatusFactory( Ostel::IntfId, Kiv::Ptr< IntfConfig const > const & defaultConfig,
                         U32 genId, Ostel::EthAddr const & burnedInAddr,
                         EthPhyRelativeIfindex relativeIfindex );

} // namespace Interface
