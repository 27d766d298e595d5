// What the directories of reported states have in common.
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
   // What holds the counters of the directory's interfaces; found on first use, and setting it
   // tells nobody.
   Kiv::Ptr< Kiv::Entity > counterDir() const { return counterDir_; }
   virtual void counterDirIs( Kiv::Ptr< Kiv::Entity > const & dir ) { counterDir_ = dir; }
   // Where it is to be found; when empty, in its usual place.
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

// Of states that only this process knows.
class IntfStatusLocalDirBase : public Kiv::EntityType< IntfStatusLocalDirBase, Kiv::Entity > {
public:
   explicit IntfStatusLocalDirBase( Kiv::Name name ) : EntityType( name ) {}

   static Kiv::TypeInfo const typeInfo;
};

} // namespace Interface
