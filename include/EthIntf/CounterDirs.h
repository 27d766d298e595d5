// The tree of counters: one directory holds those of one interface by name, and above these stands
// a directory of all interfaces.
#pragma once

#include <EthIntf/Counter.h>
#include <selvo/ShmemMan.h>

namespace Interface {

// Owns the counters of one interface, each a C.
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
   // The counter of that name, made if need be.
   Kiv::ValidPtr< C > intfCounterIs( Kiv::Name name ) { return intfCounter_.is( name ); }
   // The same without telling anybody.
   Kiv::Ptr< C > newIntfCounter( Kiv::Name name ) { return intfCounter_.make( name ); }
   // Refuses a name that is there.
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

// The root of the counters: owns the directories of all interfaces, and the manager of the records
// where the counters have their values.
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

   // Begins with a manager of its own name.
   explicit AllEthIntfCounterDir( Kiv::Name );

   Kiv::Ptr< Selvo::ShmemMan > shmemMan() const { return shmemMan_.get(); }
   // Keeps a manager made alike, else replaces it.
   Kiv::ValidPtr< Selvo::ShmemMan > shmemManIs( Kiv::Name name, Kiv::String8 baseName,
                                                U32 maxCounters ) {
      return shmemMan_.is( name, baseName, maxCounters );
   }
   // Makes a manager for this directory that it does not use yet.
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
   // The directory of that interface, made if need be.
   Kiv::ValidPtr< EthIntfCounterDir > intfCounterDirIs( Ostel::IntfId id ) {
      return intfCounterDir_.is( id );
   }
   // The same without telling anybody.
   Kiv::Ptr< EthIntfCounterDir > newIntfCounterDir( Ostel::IntfId id ) {
      return intfCounterDir_.make( id );
   }
   // Refuses an interface that is there.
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

// Refers to directories that live elsewhere, each under an interface of the caller's choice.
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
   // Inserts without telling anybody.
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
