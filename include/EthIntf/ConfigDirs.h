// The directories that hold the configurations of ports by interface identifier.
#pragma once

#include <EthIntf/Config.h>
#include <interface/IntfConfigDir.h>

namespace Interface {

// A directory whose collection is called intfConfig; M says what it is a collection of, and
// whether it owns them.
template< class X, class M >
class IntfConfigDirOf : public Kiv::EntityType< X, IntfConfigDirBase > {
public:
   class NotifieeConst : public Kiv::ObserverOf< X, IntfConfigDirBase > {
   public:
      virtual void onIntfConfig( Ostel::IntfId ) {}
      virtual void onIntfConfigkivImmediate() {}
      virtual void onIntfConfig() {}
   };
   using Notifiee = NotifieeConst;
   using Members = M;
   using Member = Kiv::Ptr< typename Members::Member >;
   using Iterator = typename Members::Iterator;

   explicit IntfConfigDirOf( Kiv::Name name )
      : IntfConfigDirOf::EntityType( name ),
        intfConfig_( *this, *X::typeInfo.attribute( "intfConfig" ) ) {}

   Members const & intfConfig() const { return intfConfig_; }
   Member intfConfig( Ostel::IntfId key ) const { return intfConfig_[ key ]; }
   // Owned, the member of that key, made if need be; else stores the reference.
   auto intfConfigIs( typename Members::Argument what ) { return intfConfig_.is( what ); }
   // The same without telling anybody.
   auto newIntfConfig( typename Members::Argument what ) { return intfConfig_.make( what ); }
   // Refuses a key that is there.
   auto intfConfigNew( typename Members::Argument what ) { return intfConfig_.insertNew( what ); }
   Member intfConfigDel( Ostel::IntfId key ) { return intfConfig_.del( key ); }
   Member intfConfigDel( Iterator const & at ) { return intfConfig_.del( at ); }
   void intfConfigDelAll() { intfConfig_.delAll(); }
   void intfConfigNotify( Ostel::IntfId key ) const { intfConfig_.notify( key ); }

private:
   Members intfConfig_;
};

// Owns the configurations of the physical ports.
class EthPhyIntfConfigDir
   : public IntfConfigDirOf< EthPhyIntfConfigDir,
                             Kiv::Owned< EthPhyIntfConfig, &IntfConfig::intfId > > {
public:
   using IntfConfigDirOf::IntfConfigDirOf;
   static Kiv::TypeInfo const typeInfo;
};

// Refer to configurations that live elsewhere: of all Ethernet interfaces, and of all physical
// ports.
class EthIntfConfigDir
   : public IntfConfigDirOf< EthIntfConfigDir,
                             Kiv::References< EthIntfConfig, &IntfConfig::intfId > > {
public:
   using IntfConfigDirOf::IntfConfigDirOf;
   static Kiv::TypeInfo const typeInfo;
};
class AllEthPhyIntfConfigDir
   : public IntfConfigDirOf< AllEthPhyIntfConfigDir,
                             Kiv::References< EthPhyIntfConfig, &IntfConfig::intfId > > {
public:
   using IntfConfigDirOf::IntfConfigDirOf;
   static Kiv::TypeInfo const typeInfo;
};

Kiv::Ptr< EthPhyIntfConfigDir > ethPhyIntfConfigDirFactory( Kiv::Name );
Kiv::Ptr< EthIntfConfigDir > ethIntfConfigDirFactory( Kiv::Name );
Kiv::Ptr< AllEthPhyIntfConfigDir > allEthPhyIntfConfigDirFactory( Kiv::Name );

} // namespace Interface
