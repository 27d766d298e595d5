// Directories of the configurations of ports, by interface identifier.
#pragma once

#include <EthIntf/EthPhyIntfConfig.h>
#include <interface/IntfConfigDir.h>
#include <kiv/Directory.h>

namespace Interface {

// A directory whose collection is called intfConfig.
template< class X, class M, class = typename M::Arguments > class IntfConfigDirOf;
template< class X, class M, class... A >
class IntfConfigDirOf< X, M, void( A... ) > : public Kiv::DirectoryOf< X, IntfConfigDirBase, M > {
public:
   class NotifieeConst : public Kiv::ObserverOf< X, IntfConfigDirBase > {
   public:
      virtual void onIntfConfig( Ostel::IntfId ) {}
      virtual void onIntfConfigkivImmediate() {}
      virtual void onIntfConfig() {}
   };
   using Notifiee = NotifieeConst;
   using Dir = Kiv::DirectoryOf< X, IntfConfigDirBase, M >;
   using Dir::Dir;
   using typename Dir::Iterator, typename Dir::Member, typename Dir::ConstMember;

   M const & intfConfig() { return members_; }
   Kiv::ConstMembers< M > intfConfig() const { return members_; }
   Member intfConfig( Ostel::IntfId key ) { return members_[ key ]; }
   ConstMember intfConfig( Ostel::IntfId key ) const { return members_[ key ]; }
   // In a directory that owns its members: finds the member, or makes it. In one that refers to
   // them: adds the reference.
   auto intfConfigIs( A... member ) { return members_.is( member... ); }
   // The same, but calls no observer and sends nothing.
   auto newIntfConfig( A... member ) { return members_.make( member... ); }
   Member intfConfigDel( Ostel::IntfId key ) { return members_.del( key ); }
   Member intfConfigDel( Iterator const & at ) { return members_.del( at ); }
   void intfConfigDelAll() { members_.delAll(); }
   void intfConfigNotify( Ostel::IntfId key ) const { members_.notify( key ); }

protected:
   using Dir::members_;
};

// Owns the configurations of the physical ports.
class EthPhyIntfConfigDir
   : public IntfConfigDirOf< EthPhyIntfConfigDir,
                             Kiv::Owned< EthPhyIntfConfig, &IntfConfig::intfId > > {
public:
   using IntfConfigDirOf::IntfConfigDirOf;
   static Kiv::TypeInfo const typeInfo;
};

// Refer to configurations that other directories own: of all Ethernet interfaces, and of all
// physical ports.
class EthIntfConfigDir
   : public IntfConfigDirOf< EthIntfConfigDir,
                             Kiv::References< EthIntfConfig, &IntfConfig::intfId > > {
public:
   using IntfConfigDirOf::IntfConfigDirOf;
   // Throws if the key is there.
   void intfConfigNew( Kiv::Ptr< EthIntfConfig > const & member ) { members_.insertNew( member ); }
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
