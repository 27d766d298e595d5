// Keeps the phyAutonegCapabilities of a port's status at what its PHY and its transceiver can both
// auto-negotiate.
#pragma once

#include <EthIntf/EthPhyIntfStatus.h>
#include <EthIntfCapabilities.h>
#include <kiv/Reactor.h>

void kivInitAnegCapsResolver();

namespace Interface {

// It resolves when it is made, when it gets other capabilities to watch, and with every change of
// these. While its notifications are off it misses the changes; marked for deletion, it resolves
// only when handleAnegCaps() is called. Without capabilities or a status it changes nothing.
class AnegCapsResolver : public Kiv::PtrInterface {
public:
   using GenericIf_ = Kiv::GenericIfPtrInterface;
   using _Type = Kiv::KivType;

   AnegCapsResolver( Kiv::Ptr< EthIntfCapabilities const > const & eicap,
                     Kiv::Ptr< EthPhyIntfStatus > const & epis );
   static Kiv::Ptr< AnegCapsResolver >
   AnegCapsResolverIs( Kiv::Ptr< EthIntfCapabilities const > const & eicap,
                       Kiv::Ptr< EthPhyIntfStatus > const & epis ) {
      return new AnegCapsResolver( eicap, epis );
   }

   // The capabilities that it watches, or null.
   Kiv::Ptr< EthIntfCapabilities const > eicap() const;
   void eicapIs( Kiv::Ptr< EthIntfCapabilities const > const & );
   // Watches none from now on, and hands back what it watched.
   Kiv::Ptr< EthIntfCapabilities const > eicapDel();

   Kiv::Ptr< EthPhyIntfStatus > epis() const { return epis_; }
   Ostel::IntfId intfId() const; // of the capabilities

   void handleAnegCaps();

   void kivDoZombieReactors( bool marked ) { kivMarkedForDeletionIs( marked ); }

   static Kiv::KivType * _fwkType() { return typeInfo.type(); }
   Kiv::KivType * fwkType() const override { return _fwkType(); }
   static Kiv::TypeInfo const typeInfo;

private:
   class KivEicap;

   ~AnegCapsResolver() override;

   Kiv::Ptr< KivEicap > const watcher_;
   Kiv::Ptr< EthPhyIntfStatus > const epis_;
};

inline Kiv::Ptr< AnegCapsResolver >
anegCapsResolverFactory( Kiv::Ptr< EthIntfCapabilities const > const & eicap,
                         Kiv::Ptr< EthPhyIntfStatus > const & epis ) {
   return AnegCapsResolver::AnegCapsResolverIs( eicap, epis );
}

} // namespace Interface
