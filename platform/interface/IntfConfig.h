// What is configured on any interface.
#pragma once

#include <interface/Module.h>
#include <kiv/EntityType.h>
#include <ostel/IntfId.h>

namespace Interface {

enum IntfLoggingMode : U32 { loggingOff, loggingOn, loggingUseGlobal };
KIV_ENUMERATION( IntfLoggingMode, kivInitInterface );

enum IntfEnabledState : U32 { unknownEnabledState, enabled, disabled };
KIV_ENUMERATION( IntfEnabledState, kivInitInterface );

// Over how many seconds rates are averaged; 0 leaves it to the system.
struct LoadIntervalFields {
   using Argument = U32;

   U32 value = 0;

   bool operator==( LoadIntervalFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using LoadInterval = Kiv::Value< LoadIntervalFields, kivInitInterface >;

class IntfConfig : public Kiv::EntityType< IntfConfig, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< IntfConfig, Kiv::Entity > {
   public:
      virtual void onDefaultConfig() {}
      virtual void onDescription() {}
      virtual void onLinkStatusLogging() {}
      virtual void onAdminEnabledStateLocal() {}
      virtual void onEnabledStateLocal() {}
      virtual void onEnabledStateReason() {}
      virtual void onLoadInterval() {}
      virtual void onRequestor( Kiv::String8 ) {}
      virtual void onRequestorkivImmediate() {}
      virtual void onRequestor() {}
      virtual void onMtu() {}
   };
   using Notifiee = NotifieeConst;

   explicit IntfConfig( Ostel::IntfId );

   Ostel::IntfId intfId() const { return intfId_; }
   // Has the values for what is not set here, or null. Few getters use it: here adminEnabled() and
   // enabled().
   Kiv::Ptr< IntfConfig const > defaultConfig() const { return defaultConfig_; }
   Kiv::String8 description() const { return description_; }
   IntfLoggingMode linkStatusLogging() const { return linkStatusLogging_; }
   IntfEnabledState adminEnabledStateLocal() const { return adminEnabledStateLocal_; }
   IntfEnabledState enabledStateLocal() const { return enabledStateLocal_; }
   Kiv::String8 enabledStateReason() const { return enabledStateReason_; }
   LoadInterval loadInterval() const { return loadInterval_; }
   U32 mtu() const { return mtu_; }

   virtual void defaultConfigIs( Kiv::Ptr< IntfConfig const > const & );
   virtual void descriptionIs( Kiv::String8 );
   virtual void linkStatusLoggingIs( IntfLoggingMode );
   virtual void adminEnabledStateLocalIs( IntfEnabledState );
   virtual void enabledStateLocalIs( IntfEnabledState );
   virtual void enabledStateReasonIs( Kiv::String8 );
   virtual void loadIntervalIs( LoadInterval );
   virtual void mtuIs( U32 );

   // adminEnabled() is what the operator configures. enabled() is for programs that disable the
   // interface for another reason, such as an error. Neither changes the other. Each depends on its
   // ...StateLocal() if that is set, else on that of the default configuration; if neither is set,
   // it is true.
   bool adminEnabled() const;
   virtual void adminEnabledIs( bool );
   bool enabled() const;
   virtual void enabledIs( bool );

   // The programs that have requested this interface.
   using Requestors = Kiv::ValueMap< Kiv::String8, bool >;
   Requestors const & requestor() const { return requestor_; }
   bool requestor( Kiv::String8 const & name ) const { return requestor_[ name ]; }
   virtual void requestorIs( Kiv::String8 name, bool );
   void newRequestor( Kiv::String8 name, bool v ) { requestor_.make( name, v ); }
   virtual bool requestorDel( Kiv::String8 name );
   virtual bool requestorDel( Requestors::Iterator const & at ) { return requestor_.del( at ); }
   void requestorDelAll() { requestor_.delAll(); }
   virtual void requestorNotify( Kiv::String8 name ) const { requestor_.notify( name ); }

   static Kiv::TypeInfo const typeInfo;

protected:
   // The value of this configuration if it is set, that is, differs from a new value of its type;
   // else that of the default configuration, if it is of the type X. The default configuration's
   // own default is ignored.
   template< class X, class T > T effective( T ( X::*local )() const ) const {
      T own = ( static_cast< X const * >( this )->*local )();
      if( own != T{} ) return own;
      Kiv::Ptr byDefault = Kiv::ptrCast< X const >( defaultConfig_ );
      return byDefault ? ( *byDefault.*local )() : own;
   }

private:
   Ostel::IntfId const intfId_;
   Kiv::Ptr< IntfConfig const > defaultConfig_;
   Kiv::String8 description_;
   IntfLoggingMode linkStatusLogging_ = loggingUseGlobal;
   IntfEnabledState adminEnabledStateLocal_ = unknownEnabledState;
   IntfEnabledState enabledStateLocal_ = unknownEnabledState;
   Kiv::String8 enabledStateReason_;
   LoadInterval loadInterval_;
   U32 mtu_ = 0;
   Requestors requestor_;
};

} // namespace Interface
