// What a port's transceiver and its PHY can auto-negotiate. AnegCapsResolver.h computes what both
// can.
#pragma once

#include <EthIntf/Autoneg.h>
#include <kiv/Directory.h>
#include <ostel/IntfId.h>

void kivInitEthIntfCapabilities();

namespace Interface {

class EthIntfCapabilities : public Kiv::EntityType< EthIntfCapabilities, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< EthIntfCapabilities, Kiv::Entity > {
   public:
      virtual void onXcvrAnegCaps() {}
      virtual void onPhyAnegCaps( AutonegMode ) {}
      virtual void onPhyAnegCapskivImmediate() {}
      virtual void onPhyAnegCaps() {}
   };
   using Notifiee = NotifieeConst;
   using PhyAnegCaps = Kiv::ValueMap< AutonegMode, AutonegCapabilities >;

   explicit EthIntfCapabilities( Ostel::IntfId );

   Ostel::IntfId intfId() const { return intfId_; }

   AutonegCapabilities xcvrAnegCaps() const { return xcvrAnegCaps_; }
   void xcvrAnegCapsIs( AutonegCapabilities const & );

   // The PHY has capabilities for each clause that it supports.
   PhyAnegCaps const & phyAnegCaps() const { return phyAnegCaps_; }
   AutonegCapabilities phyAnegCaps( AutonegMode mode ) const { return phyAnegCaps_[ mode ]; }
   void phyAnegCapsIs( AutonegMode mode, AutonegCapabilities caps ) {
      phyAnegCaps_.is( mode, caps );
   }
   void newPhyAnegCaps( AutonegMode mode, AutonegCapabilities const & caps ) {
      phyAnegCaps_.make( mode, caps );
   }
   AutonegCapabilities phyAnegCapsDel( AutonegMode mode ) { return phyAnegCaps_.del( mode ); }
   AutonegCapabilities phyAnegCapsDel( PhyAnegCaps::Iterator const & at ) {
      return phyAnegCaps_.del( at );
   }
   void phyAnegCapsDelAll() { phyAnegCaps_.delAll(); }
   void phyAnegCapsNotify( AutonegMode mode ) const { phyAnegCaps_.notify( mode ); }

   static Kiv::TypeInfo const typeInfo;

private:
   Ostel::IntfId const intfId_;
   AutonegCapabilities xcvrAnegCaps_;
   PhyAnegCaps phyAnegCaps_;
};

// Owns the capabilities of all ports.
class EthIntfCapabilitiesDir
   : public Kiv::DirectoryOf< EthIntfCapabilitiesDir, Kiv::Entity,
                              Kiv::Owned< EthIntfCapabilities, &EthIntfCapabilities::intfId > > {
public:
   class NotifieeConst : public Kiv::ObserverOf< EthIntfCapabilitiesDir, Kiv::Entity > {
   public:
      virtual void onEthIntfCapabilities( Ostel::IntfId ) {}
      virtual void onEthIntfCapabilitieskivImmediate() {}
      virtual void onEthIntfCapabilities() {}
   };
   using Notifiee = NotifieeConst;
   using DirectoryOf::DirectoryOf;

   Members const & ethIntfCapabilities() { return members_; }
   Kiv::ConstMembers< Members > ethIntfCapabilities() const { return members_; }
   Member ethIntfCapabilities( Ostel::IntfId key ) { return members_[ key ]; }
   ConstMember ethIntfCapabilities( Ostel::IntfId key ) const { return members_[ key ]; }
   Kiv::ValidPtr< EthIntfCapabilities > ethIntfCapabilitiesIs( Ostel::IntfId key ) {
      return members_.is( key );
   }
   Member newEthIntfCapabilities( Ostel::IntfId key ) { return members_.make( key ); }
   Member ethIntfCapabilitiesDel( Ostel::IntfId key ) { return members_.del( key ); }
   Member ethIntfCapabilitiesDel( Iterator const & at ) { return members_.del( at ); }
   void ethIntfCapabilitiesDelAll() { members_.delAll(); }
   void ethIntfCapabilitiesNotify( Ostel::IntfId key ) const { members_.notify( key ); }

   static Kiv::TypeInfo const typeInfo;
};

Kiv::Ptr< EthIntfCapabilitiesDir > ethIntfCapabilitiesDirFactory( Kiv::Name );

} // namespace Interface
