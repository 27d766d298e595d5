// What the hardware of the switch can do.
#pragma once

#include <EthIntf/LinkEnumerations.h>
#include <kiv/EntityType.h>

namespace Interface {

class HwStatus : public Kiv::EntityType< HwStatus, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< HwStatus, Kiv::Entity > {
   public:
      virtual void onTimestampSupported() {}
      virtual void onDropsLogDirectionSupport() {}
   };
   using Notifiee = NotifieeConst;

   explicit HwStatus( Kiv::Name name ) : EntityType( name ) {}

   // Whether it can timestamp packets.
   bool timestampSupported() const { return timestampSupported_; }
   void timestampSupportedIs( bool );

   // For which directions it can log packets dropped by congestion.
   CongestionDropsLogDirection dropsLogDirectionSupport() const {
      return dropsLogDirectionSupport_;
   }
   void dropsLogDirectionSupportIs( CongestionDropsLogDirection );

   static Kiv::TypeInfo const typeInfo;

private:
   bool timestampSupported_ = false;
   CongestionDropsLogDirection dropsLogDirectionSupport_ = directionNone;
};

Kiv::Ptr< HwStatus > hwStatusFactory( Kiv::Name );

} // namespace Interface
