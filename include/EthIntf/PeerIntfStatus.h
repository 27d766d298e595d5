// What is known of the interface at the other end of a link.
#pragma once

#include <EthIntf/EthIntfStatus.h>
#include <EthIntfSpeedDuplex.h>

namespace Interface {

class PeerIntfStatus : public Kiv::EntityType< PeerIntfStatus, EthIntfStatus > {
public:
   class NotifieeConst : public Kiv::ObserverOf< PeerIntfStatus, EthIntfStatus > {
   public:
      virtual void onPeerPortId() {}
      virtual void onDuplex() {}
      virtual void onSpeed() {}
      virtual void onLagSpeed() {}
   };
   using Notifiee = NotifieeConst;

   PeerIntfStatus( Ostel::IntfId intfId, Kiv::Ptr< IntfConfig const > const & defaultConfig,
                   U32 genId )
      : EntityType( intfId, defaultConfig, genId ) {}

   EthPortId peerPortId() const { return peerPortId_; } // any number, unlike portId()
   EthDuplex duplex() const { return duplex_; }
   EthSpeed speed() const { return speed_; }
   U64 lagSpeed() const { return lagSpeed_; }

   void peerPortIdIs( EthPortId );
   void duplexIs( EthDuplex );
   void speedIs( EthSpeed );
   void lagSpeedIs( U64 const & );

   static Kiv::TypeInfo const typeInfo;

private:
   EthPortId peerPortId_;
   EthDuplex duplex_ = duplexUnknown;
   EthSpeed speed_ = speedUnknown;
   U64 lagSpeed_ = 0;
};

} // namespace Interface
