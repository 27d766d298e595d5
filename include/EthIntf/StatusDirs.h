// Directories of the states of ports, by interface identifier.
#pragma once

#include <EthIntf/EthPhyIntfStatus.h>
#include <EthIntf/PeerIntfStatus.h>
#include <EthIntf/StatusLocal.h>
#include <interface/IntfStatusDir.h>
#include <kiv/Directory.h>

namespace Interface {

// A directory whose collection is called intfStatus.
template< class X, class B, class M, class = typename M::Arguments > class IntfStatusDirOf;
template< class X, class B, class M, class... A >
class IntfStatusDirOf< X, B, M, void( A... ) > : public Kiv::DirectoryOf< X, B, M > {
public:
   class NotifieeConst : public Kiv::ObserverOf< X, B > {
   public:
      virtual void onIntfStatus( Ostel::IntfId ) {}
      virtual void onIntfStatuskivImmediate() {}
      virtual void onIntfStatus() {}
   };
   using Notifiee = NotifieeConst;
   using Dir = Kiv::DirectoryOf< X, B, M >;
   using Dir::Dir;
   using typename Dir::Iterator, typename Dir::Member, typename Dir::ConstMember;

   M const & intfStatus() { return members_; }
   Kiv::ConstMembers< M > intfStatus() const { return members_; }
   Member intfStatus( Ostel::IntfId key ) { return members_[ key ]; }
   ConstMember intfStatus( Ostel::IntfId key ) const { return members_[ key ]; }
   // In a directory that owns its members: finds the member, or makes it. In one that refers to
   // them: adds the reference.
   auto intfStatusIs( A... member ) { return members_.is( member... ); }
   // The same, but calls no observer and sends nothing.
   auto newIntfStatus( A... member ) { return members_.make( member... ); }
   // Throws if the key is there.
   auto intfStatusNew( A... member ) { return members_.insertNew( member... ); }
   Member intfStatusDel( Ostel::IntfId key ) { return members_.del( key ); }
   Member intfStatusDel( Iterator const & at ) { return members_.del( at ); }
   void intfStatusDelAll() { members_.delAll(); }
   void intfStatusNotify( Ostel::IntfId key ) const { members_.notify( key ); }

protected:
   using Dir::members_;
};

// A directory whose collection is called intfStatusLocal.
template< class X, class B, class M, class = typename M::Arguments > class IntfStatusLocalDirOf;
template< class X, class B, class M, class... A >
class IntfStatusLocalDirOf< X, B, M, void( A... ) > : public Kiv::DirectoryOf< X, B, M > {
public:
   class NotifieeConst : public Kiv::ObserverOf< X, B > {
   public:
      virtual void onIntfStatusLocal( Ostel::IntfId ) {}
      virtual void onIntfStatusLocalkivImmediate() {}
      virtual void onIntfStatusLocal() {}
   };
   using Notifiee = NotifieeConst;
   using Dir = Kiv::DirectoryOf< X, B, M >;
   using Dir::Dir;
   using typename Dir::Iterator, typename Dir::Member, typename Dir::ConstMember;

   M const & intfStatusLocal() { return members_; }
   Kiv::ConstMembers< M > intfStatusLocal() const { return members_; }
   Member intfStatusLocal( Ostel::IntfId key ) { return members_[ key ]; }
   ConstMember intfStatusLocal( Ostel::IntfId key ) const { return members_[ key ]; }
   auto intfStatusLocalIs( A... member ) { return members_.is( member... ); }
   auto newIntfStatusLocal( A... member ) { return members_.make( member... ); }
   Member intfStatusLocalDel( Ostel::IntfId key ) { return members_.del( key ); }
   Member intfStatusLocalDel( Iterator const & at ) { return members_.del( at ); }
   void intfStatusLocalDelAll() { members_.delAll(); }
   void intfStatusLocalNotify( Ostel::IntfId key ) const { members_.notify( key ); }

protected:
   using Dir::members_;
};

// Own the states of the physical ports, and those of the interfaces at the other end of the links.
class EthPhyIntfStatusDir
   : public IntfStatusDirOf<
        EthPhyIntfStatusDir, IntfStatusDirBase,
        Kiv::Owned< EthPhyIntfStatus, &IntfStatus::intfId, Kiv::Ptr< IntfConfig const > const &,
                    U32, Ostel::EthAddr const &, EthPhyRelativeIfindex > > {
public:
   using IntfStatusDirOf::IntfStatusDirOf;
   static Kiv::TypeInfo const typeInfo;
};
class PeerIntfStatusDir
   : public IntfStatusDirOf< PeerIntfStatusDir, IntfStatusDir,
                             Kiv::Owned< PeerIntfStatus, &IntfStatus::intfId,
                                         Kiv::Ptr< IntfConfig const > const &, U32 > > {
public:
   using IntfStatusDirOf::IntfStatusDirOf;
   static Kiv::TypeInfo const typeInfo;
};

// Refer to states that other directories own: of all physical ports, of all Ethernet interfaces,
// and of those that are managed.
class AllEthPhyIntfStatusDir
   : public IntfStatusDirOf< AllEthPhyIntfStatusDir, IntfStatusDirBase,
                             Kiv::References< EthPhyIntfStatus, &IntfStatus::intfId > > {
public:
   using IntfStatusDirOf::IntfStatusDirOf;
   static Kiv::TypeInfo const typeInfo;
};
class EthIntfStatusDir
   : public IntfStatusDirOf< EthIntfStatusDir, IntfStatusDir,
                             Kiv::References< EthIntfStatus, &IntfStatus::intfId > > {
public:
   using IntfStatusDirOf::IntfStatusDirOf;
   static Kiv::TypeInfo const typeInfo;
};
class ManagedIntfStatusDir
   : public IntfStatusDirOf< ManagedIntfStatusDir, Kiv::Entity,
                             Kiv::References< EthIntfStatus, &IntfStatus::intfId > > {
public:
   using IntfStatusDirOf::IntfStatusDirOf;
   static Kiv::TypeInfo const typeInfo;
};

// Directories of local states (StatusLocal.h). The first owns those of the physical ports, the
// second refers to those of all Ethernet interfaces.
class EthPhyIntfStatusLocalDir
   : public IntfStatusLocalDirOf< EthPhyIntfStatusLocalDir, IntfStatusLocalDirBase,
                                  Kiv::Owned< EthPhyIntfStatusLocal, &IntfStatusLocal::intfId > > {
public:
   using IntfStatusLocalDirOf::IntfStatusLocalDirOf;
   static Kiv::TypeInfo const typeInfo;
};
class EthIntfStatusLocalDir : public IntfStatusLocalDirOf<
                                 EthIntfStatusLocalDir, IntfStatusDir,
                                 Kiv::References< EthIntfStatusLocal, &IntfStatusLocal::intfId > > {
public:
   using IntfStatusLocalDirOf::IntfStatusLocalDirOf;
   // Throws if the key is there.
   void intfStatusLocalNew( Kiv::Ptr< EthIntfStatusLocal > const & member ) {
      members_.insertNew( member );
   }
   static Kiv::TypeInfo const typeInfo;
};

Kiv::Ptr< EthPhyIntfStatusDir > ethPhyIntfStatusDirFactory( Kiv::Name );
Kiv::Ptr< PeerIntfStatusDir > peerIntfStatusDirFactory( Kiv::Name );
Kiv::Ptr< AllEthPhyIntfStatusDir > allEthPhyIntfStatusDirFactory( Kiv::Name );
Kiv::Ptr< EthIntfStatusDir > ethIntfStatusDirFactory( Kiv::Name );
Kiv::Ptr< ManagedIntfStatusDir > managedIntfStatusDirFactory( Kiv::Name );
Kiv::Ptr< EthPhyIntfStatusLocalDir > ethPhyIntfStatusLocalDirFactory( Kiv::Name );
Kiv::Ptr< EthIntfStatusLocalDir > ethIntfStatusLocalDirFactory( Kiv::Name );

} // namespace Interface
