// The bases of all directories of states.
#pragma once

#include <interface/IntfStatus.h>

namespace Interface {

class IntfStatusDirBase : public Kiv::EntityType< IntfStatusDirBase, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< IntfStatusDirBase, Kiv::Entity > {
   public:
      virtual void onGenIdMarker() {}
      virtual void onCounterDirPath() {}
   };
   using Notifiee = NotifieeConst;

   explicit IntfStatusDirBase( Kiv::Name name ) : EntityType( name ) {}

   U32 genIdMarker() const { return genIdMarker_; }
   virtual void genIdMarkerIs( U32 );
   // The directory with the counters of these interfaces. It is looked up on first use; no observer
   // is called when it is set. A directory named "phy" does not use it.
   Kiv::Ptr< Kiv::Entity > counterDir() const { return counterDir_; }
   virtual void counterDirIs( Kiv::Ptr< Kiv::Entity > const & dir ) { counterDir_ = dir; }
   // The path at which it is looked up; if empty, that is the usual place.
   Kiv::String8 counterDirPath() const { return counterDirPath_; }
   virtual void counterDirPathIs( Kiv::String8 );

   static Kiv::TypeInfo const typeInfo;

private:
   U32 genIdMarker_ = 0;
   Kiv::Ptr< Kiv::Entity > counterDir_;
   Kiv::String8 counterDirPath_;
};

class IntfStatusDir : public Kiv::EntityType< IntfStatusDir, IntfStatusDirBase > {
public:
   explicit IntfStatusDir( Kiv::Name name ) : EntityType( name ) {}

   static Kiv::TypeInfo const typeInfo;
};

// Of IntfStatusLocal.
class IntfStatusLocalDirBase : public Kiv::EntityType< IntfStatusLocalDirBase, Kiv::Entity > {
public:
   explicit IntfStatusLocalDirBase( Kiv::Name name ) : EntityType( name ) {}

   static Kiv::TypeInfo const typeInfo;
};

} // namespace Interface
