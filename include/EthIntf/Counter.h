// The counters of an Ethernet interface.
#pragma once

#include <EthIntf/Statistics.h>
#include <interface/IntfCounter.h>

namespace Interface {

class EthIntfCounter : public Kiv::EntityType< EthIntfCounter, IntfCounter > {
public:
   class NotifieeConst : public Kiv::ObserverOf< EthIntfCounter, IntfCounter > {
   public:
      virtual void onCounterGenId() {}
   };
   using Notifiee = NotifieeConst;

   explicit EthIntfCounter( Kiv::Name name ) : EntityType( name ) {}

   static Kiv::TypeInfo const typeInfo;
};

} // namespace Interface
