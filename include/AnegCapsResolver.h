// Sets phyAutonegCapabilities of a port's status to what both its PHY and its transceiver can
// auto-negotiate.
#pragma once

#include <EthIntf/EthPhyIntfStatus.h>
#include <EthIntfCapabilities.h>
#include <kiv/Reactor.h>

void kivInitAnegCapsResolver();

namespace Interface {

// It does so when it is constructed, when eicapIs() sets other capabilities, and whenever these
// change. While its notifications are off, changes are ignored; while it is marked for deletion,
// only handleAnegCaps() sets the attribute. Without capabilities or a status nothing is set. If the
// PHY has no capabilities, those of the transceiver are taken. The trace lines of
// "EthIntfCapabilities", at level 5, show the results.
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

   // The capabilities that it observes, or null.
   Kiv::Ptr< EthIntfCapabilities const > eicap() const;
   void eicapIs( Kiv::Ptr< EthIntfCapabilities const > const & );
   // Stops observing, and returns what was observed.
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
