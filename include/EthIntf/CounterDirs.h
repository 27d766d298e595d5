// The tree of counters: AllEthIntfCounterDir has a directory for each interface, and each of these
// has the counters of that interface by name.
#pragma once

#include <EthIntf/Counter.h>
#include <selvo/ShmemMan.h>

namespace Interface {

// Owns the counters of one interface. C is their type.
template< class X, class C >
class EthIntfCounterDirOf : public Kiv::EntityType< X, IntfCounterDirBase > {
public:
   class NotifieeConst : public Kiv::ObserverOf< X, IntfCounterDirBase > {
   public:
      virtual void onIntfCounter( Kiv::Name ) {}
      virtual void onIntfCounterkivImmediate() {}
      virtual void onIntfCounter() {}
   };
   using Notifiee = NotifieeConst;
   using Counters = Kiv::Owned< C, &Kiv::Entity::name >;

   explicit EthIntfCounterDirOf( Ostel::IntfId intfId )
      : EthIntfCounterDirOf::EntityType( intfId ),
        intfCounter_( *this, *X::typeInfo.attribute( "intfCounter" ) ) {}

   Counters const & intfCounter() { return intfCounter_; }
   Kiv::ConstMembers< Counters > intfCounter() const { return intfCounter_; }
   Kiv::Ptr< C > intfCounter( Kiv::Name name ) { return intfCounter_[ name ]; }
   Kiv::Ptr< C const > intfCounter( Kiv::Name name ) const { return intfCounter_[ name ]; }
   // Finds the counter of that name, or makes it.
   Kiv::ValidPtr< C > intfCounterIs( Kiv::Name name ) { return intfCounter_.is( name ); }
   // The same, but calls no observer and sends nothing.
   Kiv::Ptr< C > newIntfCounter( Kiv::Name name ) { return intfCounter_.make( name ); }
   // Throws if the name is there.
   Kiv::ValidPtr< C > intfCounterNew( Kiv::Name name ) { return intfCounter_.insertNew( name ); }
   Kiv::Ptr< C > intfCounterDel( Kiv::Name name ) { return intfCounter_.del( name ); }
   Kiv::Ptr< C > intfCounterDel( typename Counters::Iterator const & at ) {
      return intfCounter_.del( at );
   }
   void intfCounterDelAll() { intfCounter_.delAll(); }
   void intfCounterNotify( Kiv::Name name ) const { intfCounter_.notify( name ); }

   void doGetIntfCounter( Kiv::String8 name, IntfCounter ** const & out ) const override {
      *out = intfCounter_[ name ].get();
   }

private:
   Counters intfCounter_;
};

class EthIntfCounterBaseDir
   : public EthIntfCounterDirOf< EthIntfCounterBaseDir, EthIntfCounterBase > {
public:
   using EthIntfCounterDirOf::EthIntfCounterDirOf;
   static Kiv::TypeInfo const typeInfo;
};

class EthIntfCounterDir : public EthIntfCounterDirOf< EthIntfCounterDir, EthIntfCounter > {
public:
   using EthIntfCounterDirOf::EthIntfCounterDirOf;
   static Kiv::TypeInfo const typeInfo;
};

// The root of the counters: owns the directories of all interfaces, and the manager of the shared
// memory that has the values of the counters.
//
// The first use of that memory installs a handler for SIGBUS, which is raised if another process
// truncates the memory. A program that installs its own handler later has to call this one from it.
class AllEthIntfCounterDir : public Kiv::EntityType< AllEthIntfCounterDir, IntfCounterDirDirBase > {
public:
   class NotifieeConst : public Kiv::ObserverOf< AllEthIntfCounterDir, IntfCounterDirDirBase > {
   public:
      virtual void onShmemMan() {}
      virtual void onIntfCounterDir( Ostel::IntfId ) {}
      virtual void onIntfCounterDirkivImmediate() {}
      virtual void onIntfCounterDir() {}
   };
   using Notifiee = NotifieeConst;
   using Dirs = Kiv::Owned< EthIntfCounterDir, &IntfCounterDirBase::intfId >;

   // Makes a manager of the same name, with room for 2048 counters.
   explicit AllEthIntfCounterDir( Kiv::Name );

   Kiv::Ptr< Selvo::ShmemMan > shmemMan() const { return shmemMan_.get(); }
   // Replaces the manager, unless it was made with the same arguments. For more counters call,
   // before any is set, shmemManIs( name(), "ethIntf", 8192 ). Copies in other processes follow.
   Kiv::ValidPtr< Selvo::ShmemMan > shmemManIs( Kiv::Name name, Kiv::String8 baseName,
                                                U32 maxCounters ) {
      return shmemMan_.is( name, baseName, maxCounters );
   }
   // Makes a manager, but does not use it yet.
   Kiv::Ptr< Selvo::ShmemMan > newShmemMan( Kiv::Name name, Kiv::String8 baseName,
                                            U32 maxCounters ) {
      return shmemMan_.make( name, baseName, maxCounters );
   }
   Kiv::Ptr< Selvo::ShmemMan > shmemManDel() { return shmemMan_.del(); }

   Dirs const & intfCounterDir() { return intfCounterDir_; }
   Kiv::ConstMembers< Dirs > intfCounterDir() const { return intfCounterDir_; }
   Kiv::Ptr< EthIntfCounterDir > intfCounterDir( Ostel::IntfId id ) {
      return intfCounterDir_[ id ];
   }
   Kiv::Ptr< EthIntfCounterDir const > intfCounterDir( Ostel::IntfId id ) const {
      return intfCounterDir_[ id ];
   }
   // Finds the directory of that interface, or makes it.
   Kiv::ValidPtr< EthIntfCounterDir > intfCounterDirIs( Ostel::IntfId id ) {
      return intfCounterDir_.is( id );
   }
   // The same, but calls no observer and sends nothing.
   Kiv::Ptr< EthIntfCounterDir > newIntfCounterDir( Ostel::IntfId id ) {
      return intfCounterDir_.make( id );
   }
   // Throws if the interface is there.
   Kiv::ValidPtr< EthIntfCounterDir > intfCounterDirNew( Ostel::IntfId id ) {
      return intfCounterDir_.insertNew( id );
   }
   Kiv::Ptr< EthIntfCounterDir > intfCounterDirDel( Ostel::IntfId id ) {
      return intfCounterDir_.del( id );
   }
   Kiv::Ptr< EthIntfCounterDir > intfCounterDirDel( Dirs::Iterator const & at ) {
      return intfCounterDir_.del( at );
   }
   void intfCounterDirDelAll() { intfCounterDir_.delAll(); }
   void intfCounterDirNotify( Ostel::IntfId id ) const { intfCounterDir_.notify( id ); }

   void doGetIntfCounterDir( Ostel::IntfId id, IntfCounterDirBase ** const & out ) const override {
      *out = intfCounterDir_[ id ].get();
   }

   static Kiv::TypeInfo const typeInfo;

private:
   Kiv::Child< Selvo::ShmemMan > shmemMan_;
   Dirs intfCounterDir_;
};

// Refers to directories that others own, each under an interface of the caller's choice.
class AllEthIntfCounterPtrDir : public Kiv::EntityType< AllEthIntfCounterPtrDir, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< AllEthIntfCounterPtrDir, Kiv::Entity > {
   public:
      virtual void onIntfCounterDir( Ostel::IntfId ) {}
      virtual void onIntfCounterDirkivImmediate() {}
      virtual void onIntfCounterDir() {}
   };
   using Notifiee = NotifieeConst;
   using Dir = Kiv::Ptr< EthIntfCounterDir >;
   using Dirs = Kiv::ValueMap< Ostel::IntfId, Dir >;

   explicit AllEthIntfCounterPtrDir( Kiv::Name );

   Dirs const & intfCounterDir() { return intfCounterDir_; }
   Kiv::ConstMembers< Dirs > intfCounterDir() const { return intfCounterDir_; }
   Dir intfCounterDir( Ostel::IntfId id ) { return intfCounterDir_[ id ]; }
   Kiv::Ptr< EthIntfCounterDir const > intfCounterDir( Ostel::IntfId id ) const {
      return intfCounterDir_[ id ];
   }
   // Null removes what is there.
   void intfCounterDirIs( Ostel::IntfId, Dir );
   // Inserts, but calls no observer and sends nothing.
   void newIntfCounterDir( Ostel::IntfId id, Dir const & dir ) { intfCounterDir_.make( id, dir ); }
   Dir intfCounterDirDel( Ostel::IntfId id ) { return intfCounterDir_.del( id ); }
   Dir intfCounterDirDel( Dirs::Iterator const & at ) { return intfCounterDir_.del( at ); }
   void intfCounterDirDelAll() { intfCounterDir_.delAll(); }
   void intfCounterDirNotify( Ostel::IntfId id ) const { intfCounterDir_.notify( id ); }

   static Kiv::TypeInfo const typeInfo;

private:
   Dirs intfCounterDir_;
};

Kiv::Ptr< EthIntfCounterBaseDir > ethIntfCounterBaseDirFactory( Ostel::IntfId );
Kiv::Ptr< EthIntfCounterDir > ethIntfCounterDirFactory( Ostel::IntfId );
Kiv::Ptr< AllEthIntfCounterDir > allEthIntfCounterDirFactory( Kiv::Name );
Kiv::Ptr< AllEthIntfCounterPtrDir > allEthIntfCounterPtrDirFactory( Kiv::Name );

} // namespace Interface
