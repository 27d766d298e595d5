// What is configured on a physical port.
#pragma once

#include <EthIntf/EthIntfConfig.h>
#include <EthIntf/LinkModes.h>

namespace Interface {

// linkMode() returns linkModeLocal() if that is set, else that of the default configuration. The
// same goes for advertisedModes(), advertisedModesConfigured(), txFlowcontrol() and
// rxFlowcontrol().
class EthPhyIntfConfig : public Kiv::EntityType< EthPhyIntfConfig, EthIntfConfig > {
public:
   class NotifieeConst : public Kiv::ObserverOf< EthPhyIntfConfig, EthIntfConfig > {
   public:
      // The callbacks whose names end in Local are for the port's own values. linkMode() and the
      // other values with a fallback can also change through the default configuration, so whoever
      // follows the resulting value has to watch that object as well.
      virtual void onLinkModeLocal() {}
      virtual void onLoopbackMode() {}
      virtual void onTimestampMode() {}
      virtual void onCongestionDropsLoggingMode() {}
      virtual void onSnmpDefaultLinkMode() {}
      virtual void onUnidirectionalLinkMode() {}
      virtual void onAdvertisedModesLocal() {}
      virtual void onAdvertisedModesConfiguredLocal() {}
      virtual void onAdvertisedModesConfiguredForSfp1000BaseT() {}
      virtual void onTxFlowcontrolLocal() {}
      virtual void onRxFlowcontrolLocal() {}
      virtual void onFecEncodingConfig() {}
      virtual void onFecBypass() {}
   };
   using Notifiee = NotifieeConst;

   // Takes no default configuration: that is set afterwards with defaultConfigIs(). Until a local
   // value is set, the methods with a fallback depend on it.
   explicit EthPhyIntfConfig( Ostel::IntfId intfId ) : EntityType( intfId ) {}

   // defaultConfig(), if it is one of a physical port; else null.
   Kiv::Ptr< EthPhyIntfConfig const > ethDefaultConfig() const;

   EthLinkMode linkModeLocal() const { return linkModeLocal_; }
   EthLinkMode linkMode() const;
   // Has no fallback: this returns the port's own field, whatever the default configuration has.
   // The same goes for the other getters here that are defined inline.
   LoopbackMode loopbackMode() const { return loopbackMode_; }
   EthTimestampMode timestampMode() const { return timestampMode_; }
   IntfLoggingMode congestionDropsLoggingMode() const { return congestionDropsLoggingMode_; }
   EthLinkMode snmpDefaultLinkMode() const { return snmpDefaultLinkMode_; }
   UnidirectionalLinkMode unidirectionalLinkMode() const { return unidirectionalLinkMode_; }
   EthLinkModeSet advertisedModesLocal() const { return advertisedModesLocal_; }
   EthLinkModeSet advertisedModes() const;
   bool advertisedModesConfiguredLocal() const { return advertisedModesConfiguredLocal_; }
   bool advertisedModesConfigured() const;
   bool advertisedModesConfiguredForSfp1000BaseT() const {
      return advertisedModesConfiguredForSfp1000BaseT_;
   }
   EthFlowControlConfig txFlowcontrolLocal() const { return txFlowcontrolLocal_; }
   // Is resolved separately from rxFlowcontrol(). If only the receive side is set locally, that
   // side uses the port's value while this one still comes from the default configuration.
   EthFlowControlConfig txFlowcontrol() const;
   EthFlowControlConfig rxFlowcontrolLocal() const { return rxFlowcontrolLocal_; }
   EthFlowControlConfig rxFlowcontrol() const;
   EthFecEncodingConfigSet fecEncodingConfig() const { return fecEncodingConfig_; }
   EthFecBypassMode fecBypass() const { return fecBypass_; }

   // These setters change the port's own values and leave the default configuration as it is,
   // which is const when reached through ethDefaultConfig(). They are not declared virtual here,
   // unlike those of EthIntfConfig.
   void linkModeLocalIs( EthLinkMode );
   void loopbackModeIs( LoopbackMode );
   void timestampModeIs( EthTimestampMode );
   void congestionDropsLoggingModeIs( IntfLoggingMode );
   void snmpDefaultLinkModeIs( EthLinkMode );
   void unidirectionalLinkModeIs( UnidirectionalLinkMode );
   void advertisedModesLocalIs( EthLinkModeSet );
   void advertisedModesConfiguredLocalIs( bool );
   void advertisedModesConfiguredForSfp1000BaseTIs( bool );
   void txFlowcontrolLocalIs( EthFlowControlConfig );
   void rxFlowcontrolLocalIs( EthFlowControlConfig );
   void fecEncodingConfigIs( EthFecEncodingConfigSet );
   void fecBypassIs( EthFecBypassMode );

   // Resets the advertised modes: none are configured then.
   void doClearAdvertisedModes();

   static Kiv::TypeInfo const typeInfo;

private:
   // The unknown mode stands for not set: while it is here, linkMode() goes to the default
   // configuration.
   EthLinkMode linkModeLocal_ = linkModeUnknown;
   LoopbackMode loopbackMode_ = loopbackNone;
   EthTimestampMode timestampMode_ = timestampModeDisabled;
   IntfLoggingMode congestionDropsLoggingMode_ = loggingUseGlobal;
   EthLinkMode snmpDefaultLinkMode_ = linkModeUnknown;
   UnidirectionalLinkMode unidirectionalLinkMode_ = uniLinkModeDisabled;
   EthLinkModeSet advertisedModesLocal_;
   // Is needed beside the set of modes, which has a value from the start and so cannot show by
   // itself whether anyone configured it. Keep the two in step; doClearAdvertisedModes() resets
   // them.
   bool advertisedModesConfiguredLocal_ = false;
   bool advertisedModesConfiguredForSfp1000BaseT_ = false;
   // Unknown means not set, for both directions, and lets the default configuration decide. It
   // does not mean that flow control is off.
   EthFlowControlConfig txFlowcontrolLocal_ = flowControlConfigUnknown;
   EthFlowControlConfig rxFlowcontrolLocal_ = flowControlConfigUnknown;
   EthFecEncodingConfigSet fecEncodingConfig_;
   EthFecBypassMode fecBypass_ = fecBypassDisabled;
};

} // namespace Interface
