// The state of any interface, as its driver sets it.
#pragma once

#include <interface/IntfConfig.h>
#include <interface/IntfCounter.h>
#include <ostel/NamespaceName.h>

namespace Interface {

// How frames that an interface receives are forwarded.
enum IntfForwardingModel : U32 {
   // The value 0, which is also what a value-initialised variable holds. The others count up from
   // it, to 5 for forwardingModelRouted.
   forwardingModelUnknown,
   forwardingModelNone,
   forwardingModelBridged,
   forwardingModelAggregated,
   forwardingModelMirrored,
   forwardingModelRouted
};
KIV_ENUMERATION( IntfForwardingModel, kivInitInterface );

// Unknown is 0 here as well, and intfOperNotPresent is 3.
enum IntfOperStatus : U32 { intfOperUnknown, intfOperUp, intfOperDown, intfOperNotPresent };
KIV_ENUMERATION( IntfOperStatus, kivInitInterface );

// The latest change of operStatus.
struct OperStatusChangeFields {
   IntfOperStatus operStatus = intfOperUnknown;
   double time = 0;

   // Time counts too: up at 10 and up at 20 are different values, so a return to the same status
   // can still be told from no change.
   bool operator==( OperStatusChangeFields const & ) const = default;
   static Kiv::Attributes const attributes;
};

// The driver sets the fields one by one, and no setter here updates another field: operStatusIs()
// does not touch operStatusChange, so whoever sets the status also has to set the change.
class IntfStatus : public Kiv::EntityType< IntfStatus, Kiv::Entity > {
public:
   using OperStatusChange = Kiv::Value< OperStatusChangeFields, kivInitInterface >;

   class NotifieeConst : public Kiv::ObserverOf< IntfStatus, Kiv::Entity > {
   public:
      virtual void onIntfConfig() {}
      virtual void onDeviceName() {}
      virtual void onForwardingModel() {}
      // The two overloads share a name, so a class that overrides one hides the other for calls
      // through that class; calls through this base still reach both.
      virtual void onForwardingModelInputs( Kiv::String8 ) {}
      virtual void onForwardingModelInputskivImmediate() {}
      virtual void onForwardingModelInputs() {}
      virtual void onMtu() {}
      virtual void onMaxMtu() {}
      virtual void onOperStatus() {}
      virtual void onOperStatusChange() {}
      virtual void onOperStatusUpdatedByAgent() {}
      virtual void onActive() {}
   };
   using Notifiee = NotifieeConst;
   using ForwardingModelInputs = Kiv::ValueMap< Kiv::String8, IntfForwardingModel >;

   // genId differs between interfaces that have had the same name one after the other.
   IntfStatus( Ostel::IntfId, Kiv::Ptr< IntfConfig const > const & defaultConfig, U32 genId );

   // Id, default configuration and genId are neither virtual nor settable, so they stay the same
   // for the entity's whole life.
   Ostel::IntfId intfId() const { return intfId_; }
   Kiv::Ptr< IntfConfig const > defaultConfig() const { return defaultConfig_; }
   U32 genId() const { return genId_; }
   // The configuration in force.
   Kiv::Ptr< IntfConfig const > intfConfig() const { return intfConfig_; }
   // The default configuration is a separate field: setting this one leaves it alone, and until it
   // is set intfConfig() does not fall back on the default.
   virtual void intfConfigIs( Kiv::Ptr< IntfConfig const > const & );

   Kiv::String8 deviceName() const { return deviceName_; }
   IntfForwardingModel forwardingModel() const { return forwardingModel_; }
   ForwardingModelInputs const & forwardingModelInputs() const { return forwardingModelInputs_; }
   IntfForwardingModel forwardingModelInputs( Kiv::String8 key ) const {
      return forwardingModelInputs_[ key ];
   }
   // 0 until the driver sets it. mtu and maxMtu are independent: setting one does not adjust the
   // other.
   U32 mtu() const { return mtu_; }
   U32 maxMtu() const { return maxMtu_; }
   IntfOperStatus operStatus() const { return operStatus_; }
   OperStatusChange operStatusChange() const { return operStatusChange_; }
   bool operStatusUpdatedByAgent() const { return operStatusUpdatedByAgent_; }
   bool active() const { return active_; }

   virtual void deviceNameIs( Kiv::String8 );
   virtual void forwardingModelIs( IntfForwardingModel );
   virtual void forwardingModelInputsIs( Kiv::String8 key, IntfForwardingModel value );
   // Not virtual and straight to the map, so an override of forwardingModelInputsIs() is passed
   // by.
   void newForwardingModelInputs( Kiv::String8 key, IntfForwardingModel value ) {
      forwardingModelInputs_.make( key, value );
   }
   virtual IntfForwardingModel forwardingModelInputsDel( Kiv::String8 key );
   virtual IntfForwardingModel forwardingModelInputsDel( ForwardingModelInputs::Iterator const & );
   // Empties the map without calling the virtual forwardingModelInputsDel() for the entries.
   void forwardingModelInputsDelAll() { forwardingModelInputs_.delAll(); }
   virtual void forwardingModelInputsNotify( Kiv::String8 key ) const;
   virtual void mtuIs( U32 );
   virtual void maxMtuIs( U32 );
   virtual void operStatusIs( IntfOperStatus );
   virtual void operStatusChangeIs( OperStatusChange );
   virtual void operStatusUpdatedByAgentIs( bool );
   virtual void activeIs( bool );

   // No observer is called when it is set.
   Kiv::Ptr< IntfCounter > counter() const { return counter_; }
   // A plain assignment instead of set(), which is why nobody is notified. An override that does
   // not call this one must override more than the setter, as counter() is not virtual and reads
   // the private field.
   virtual void counterIs( Kiv::Ptr< IntfCounter > const & counter ) { counter_ = counter; }

   static Kiv::TypeInfo const typeInfo;

private:
   // The three const fields are the constructor arguments; together they tell one incarnation of
   // an interface from the next.
   Ostel::IntfId const intfId_;
   Kiv::Ptr< IntfConfig const > const defaultConfig_;
   U32 const genId_;
   Kiv::Ptr< IntfConfig const > intfConfig_;
   Kiv::String8 deviceName_;
   IntfForwardingModel forwardingModel_ = forwardingModelUnknown;
   // Constructed with a reference to this entity, so it has to stay a member of the entity that it
   // reports for.
   ForwardingModelInputs forwardingModelInputs_;
   U32 mtu_ = 0;
   U32 maxMtu_ = 0;
   IntfOperStatus operStatus_ = intfOperUnknown;
   OperStatusChange operStatusChange_;
   bool operStatusUpdatedByAgent_ = false;
   bool active_ = false;
   Kiv::Ptr< IntfCounter > counter_;
};

// The network namespace of an interface.
class IntfStatusLocal : public Kiv::EntityType< IntfStatusLocal, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< IntfStatusLocal, Kiv::Entity > {
   public:
      virtual void onNetNsName() {}
   };
   using Notifiee = NotifieeConst;

   // Takes the id alone; the namespace name follows later through netNsNameIs().
   explicit IntfStatusLocal( Ostel::IntfId );

   Ostel::IntfId intfId() const { return intfId_; }
   Ostel::NamespaceName netNsName() const { return netNsName_; }
   virtual void netNsNameIs( Ostel::NamespaceName const & );

   static Kiv::TypeInfo const typeInfo;

private:
   // Const, since the entity's name is made from it.
   Ostel::IntfId const intfId_;
   Ostel::NamespaceName netNsName_;
};

} // namespace Interface
