// What is configured on an Ethernet interface.
#pragma once

#include <EthIntf/LinkEnumerations.h>
#include <interface/IntfConfig.h>
#include <ostel/EthAddr.h>

namespace Interface {

// Holds the settings that are not specific to physical ports; EthPhyIntfConfig derives from it and
// adds those that are. The setters are virtual, so a derived class can replace them, and the
// observer class has a callback for each setting.
class EthIntfConfig : public Kiv::EntityType< EthIntfConfig, IntfConfig > {
public:
   class NotifieeConst : public Kiv::ObserverOf< EthIntfConfig, IntfConfig > {
   public:
      virtual void onAddr() {}
      virtual void onLinkUpDebouncePeriod() {}
      virtual void onLinkDownDebouncePeriod() {}
      virtual void onL2Mtu() {}
   };
   using Notifiee = NotifieeConst;

   explicit EthIntfConfig( Ostel::IntfId intfId ) : EntityType( intfId ) {}

   Ostel::EthAddr addr() const { return addr_; }
   U32 linkUpDebouncePeriod() const { return linkUpDebouncePeriod_; }
   U32 linkDownDebouncePeriod() const { return linkDownDebouncePeriod_; }
   // Is the same 0 that both debounce fields start with. The fields do not call this function, so
   // change all three together.
   static U32 defaultDebouncePeriod() { return 0; }
   // Has to match the initial value of l2Mtu_ in the same way.
   static U32 defaultL2Mtu() { return 0; }
   U32 l2Mtu() const { return l2Mtu_; }

   virtual void addrIs( Ostel::EthAddr const & );
   virtual void linkUpDebouncePeriodIs( U32 );
   virtual void linkDownDebouncePeriodIs( U32 );
   virtual void l2MtuIs( U32 );

   static Kiv::TypeInfo const typeInfo;

private:
   Ostel::EthAddr addr_;
   U32 linkUpDebouncePeriod_ = 0;
   U32 linkDownDebouncePeriod_ = 0;
   U32 l2Mtu_ = 0;
};

Kiv::Ptr< EthIntfConfig > ethIntfConfigFactory( Ostel::IntfId );

} // namespace Interface
