// Ports that have been disabled because of an error: the causes, which ports each cause has
// disabled and since when, and whether a port is enabled again after a while. The library only
// holds these data: your programs disable the ports and enable them again.
#pragma once

#include <kiv/EntityType.h>
#include <ostel/IntfId.h>

// Keeps its data in entities that programs change through setters and follow through observers.
// Config stands alone, with the recovery interval and two maps of flags. A CauseStatus owns one
// CauseIntfStatus for each port, found by the port's identifier. A CauseGroup only refers to
// CauseStatus objects, found by their names, while a cause names its group by a string. Nothing in
// these classes links the flags of Config to the causes: programs have to keep them consistent.
void kivInitErrdisable();

namespace Errdisable {

class Config : public Kiv::EntityType< Config, Kiv::Entity > {
public:
   // The handlers do nothing by default, so an observer overrides only those it needs. Each
   // collection has three: one that is told the key and two that are not.
   class NotifieeConst : public Kiv::ObserverOf< Config, Kiv::Entity > {
   public:
      virtual void onRecoveryInterval() {}
      virtual void onTimerRecoveryEnabled( Kiv::String8 ) {}
      virtual void onTimerRecoveryEnabledkivImmediate() {}
      virtual void onTimerRecoveryEnabled() {}
      virtual void onDisabled( Kiv::String8 ) {}
      virtual void onDisabledkivImmediate() {}
      virtual void onDisabled() {}
   };
   using Notifiee = NotifieeConst;
   using Flags = Kiv::ValueMap< Kiv::String8, bool >;

   explicit Config( Kiv::Name );

   // Seconds until a port is enabled again.
   double recoveryInterval() const { return recoveryInterval_; }
   void recoveryIntervalIs( double const & );
   // Five minutes. A new Config starts with this value, because the initializer of
   // recoveryInterval_ calls this function.
   static double defaultRecoveryInterval() { return 300; }

   // Programs decide what the keys and the flags of timerRecoveryEnabled and disabled mean. A flag
   // that is set to false stays in the collection.
   Flags const & timerRecoveryEnabled() const { return timerRecoveryEnabled_; }
   bool timerRecoveryEnabled( Kiv::String8 key ) const { return timerRecoveryEnabled_[ key ]; }
   // This and the methods around it hand the work to the map, so what happens to keys that are
   // there or missing is decided by Kiv::ValueMap.
   void timerRecoveryEnabledIs( Kiv::String8 key, bool v ) { timerRecoveryEnabled_.is( key, v ); }
   void newTimerRecoveryEnabled( Kiv::String8 key, bool v ) {
      timerRecoveryEnabled_.make( key, v );
   }
   bool timerRecoveryEnabledDel( Kiv::String8 key ) { return timerRecoveryEnabled_.del( key ); }
   bool timerRecoveryEnabledDel( Flags::Iterator const & at ) {
      return timerRecoveryEnabled_.del( at );
   }
   void timerRecoveryEnabledDelAll() { timerRecoveryEnabled_.delAll(); }
   // Can be const, since it changes no flag.
   void timerRecoveryEnabledNotify( Kiv::String8 key ) const {
      timerRecoveryEnabled_.notify( key );
   }

   // The same operations as for timerRecoveryEnabled, on a map of its own: changing a flag here
   // leaves the other map as it is.
   Flags const & disabled() const { return disabled_; }
   bool disabled( Kiv::String8 key ) const { return disabled_[ key ]; }
   void disabledIs( Kiv::String8 key, bool v ) { disabled_.is( key, v ); }
   void newDisabled( Kiv::String8 key, bool v ) { disabled_.make( key, v ); }
   bool disabledDel( Kiv::String8 key ) { return disabled_.del( key ); }
   bool disabledDel( Flags::Iterator const & at ) { return disabled_.del( at ); }
   void disabledDelAll() { disabled_.delAll(); }
   void disabledNotify( Kiv::String8 key ) const { disabled_.notify( key ); }

   static Kiv::TypeInfo const typeInfo;

private:
   double recoveryInterval_ = defaultRecoveryInterval();
   Flags timerRecoveryEnabled_;
   Flags disabled_;
};

// A port that a cause has disabled.
class CauseIntfStatus : public Kiv::EntityType< CauseIntfStatus, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< CauseIntfStatus, Kiv::Entity > {
   public:
      virtual void onErrdisabledTime() {}
   };
   using Notifiee = NotifieeConst;

   // The entity gets a default Name, as it is identified by its port. The time has no default, so
   // a status can't be made without one.
   CauseIntfStatus( Ostel::IntfId intfId, double const & errdisabledTime )
      : EntityType( Kiv::Name() ), intfId_( intfId ), errdisabledTime_( errdisabledTime ) {}

   Ostel::IntfId intfId() const { return intfId_; }
   double errdisabledTime() const { return errdisabledTime_; } // in seconds, by the callers' clock
   void errdisabledTimeIs( double const & );

   static Kiv::TypeInfo const typeInfo;

private:
   // Constant because CauseStatus uses it as the key of its collection: if it could change, the
   // port would be filed under the wrong key.
   Ostel::IntfId const intfId_;
   double errdisabledTime_;
};

// One cause: it owns the status of each port that it has disabled.
class CauseStatus : public Kiv::EntityType< CauseStatus, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< CauseStatus, Kiv::Entity > {
   public:
      virtual void onIntfStatus( Ostel::IntfId ) {}
      virtual void onIntfStatuskivImmediate() {}
      virtual void onIntfStatus() {}
      virtual void onCauseGroup() {}
   };
   using Notifiee = NotifieeConst;
   using Members = Kiv::Owned< CauseIntfStatus, &CauseIntfStatus::intfId, double >;
   using Member = Kiv::Ptr< CauseIntfStatus >;

   explicit CauseStatus( Kiv::Name );

   // Callers with a const CauseStatus get the overload below, whose members are const, too. So
   // read access to a cause does not give write access to its ports.
   Members const & intfStatus() { return intfStatus_; }
   Kiv::ConstMembers< Members > intfStatus() const { return intfStatus_; }
   Member intfStatus( Ostel::IntfId key ) { return intfStatus_[ key ]; }
   Kiv::Ptr< CauseIntfStatus const > intfStatus( Ostel::IntfId key ) const {
      return intfStatus_[ key ];
   }
   // Adds the port. If it is there, sets its time: only observers of its CauseIntfStatus are
   // called.
   Kiv::ValidPtr< CauseIntfStatus > intfStatusIs( Ostel::IntfId key,
                                                  double const & errdisabledTime ) {
      // The key and the time are what the constructor of CauseIntfStatus takes. Calling this for a
      // port with 100 and then with 250 leaves one entry, with the time 250. The result is a
      // ValidPtr, unlike the plain Ptr of the lookups.
      return intfStatus_.is( key, errdisabledTime );
   }
   Member newIntfStatus( Ostel::IntfId key, double const & errdisabledTime ) {
      return intfStatus_.make( key, errdisabledTime );
   }
   // Returns a Ptr where the deletions of Config return a bool, so a caller can hold on to the
   // status after it has left the collection.
   Member intfStatusDel( Ostel::IntfId key ) { return intfStatus_.del( key ); }
   Member intfStatusDel( Members::Iterator const & at ) { return intfStatus_.del( at ); }
   void intfStatusDelAll() { intfStatus_.delAll(); }
   void intfStatusNotify( Ostel::IntfId key ) const { intfStatus_.notify( key ); }

   // The name of the cause's group, which need not exist.
   Kiv::String8 causeGroup() const { return causeGroup_; }
   void causeGroupIs( Kiv::String8 );

   static Kiv::TypeInfo const typeInfo;

private:
   Members intfStatus_;
   // Just a string, which keeps nothing alive. As the group holds Ptrs to its causes, a Ptr back
   // would make a cycle in which neither is released.
   Kiv::String8 causeGroup_;
};

// The values are 0 and 1 by position, so a new enumerator belongs at the end if the old numbers
// are to stay. The enumerators are unscoped: their names are visible in the whole namespace and
// must differ from those of the other enumeration.
enum CauseGroupType : U32 { errdisable, maintdisable };
KIV_ENUMERATION( CauseGroupType, kivInitErrdisable );
// low is 0 and high is 1, so comparing the numbers puts high above low.
enum CauseGroupPriority : U32 { low, high };
KIV_ENUMERATION( CauseGroupPriority, kivInitErrdisable );

// Causes that are configured and shown together. Refers to their CauseStatus objects.
class CauseGroup : public Kiv::EntityType< CauseGroup, Kiv::Entity > {
public:
   // One handler for each plain attribute, and three for the collection of causes.
   class NotifieeConst : public Kiv::ObserverOf< CauseGroup, Kiv::Entity > {
   public:
      virtual void onInstallCauseEnableCliCmd() {}
      virtual void onInstallCauseRecoveryCliCmd() {}
      virtual void onDescription() {}
      virtual void onHiddenCause() {}
      virtual void onSingleCause() {}
      virtual void onCauseStatus( Kiv::Name ) {}
      virtual void onCauseStatuskivImmediate() {}
      virtual void onCauseStatus() {}
      virtual void onSyslogEnabled() {}
      virtual void onType() {}
      virtual void onPriority() {}
      virtual void onEnabledStateReason() {}
   };
   using Notifiee = NotifieeConst;
   using Members = Kiv::References< CauseStatus, &Kiv::Entity::name >;
   using Member = Kiv::Ptr< CauseStatus >;

   explicit CauseGroup( Kiv::Name );

   bool installCauseEnableCliCmd() const { return installCauseEnableCliCmd_; }
   bool installCauseRecoveryCliCmd() const { return installCauseRecoveryCliCmd_; }
   Kiv::String8 description() const { return description_; }
   bool hiddenCause() const { return hiddenCause_; }
   bool singleCause() const { return singleCause_; }
   bool syslogEnabled() const { return syslogEnabled_; }
   CauseGroupType type() const { return type_; }
   CauseGroupPriority priority() const { return priority_; }
   Kiv::String8 enabledStateReason() const { return enabledStateReason_; }

   void installCauseEnableCliCmdIs( bool );
   void installCauseRecoveryCliCmdIs( bool );
   void descriptionIs( Kiv::String8 );
   void hiddenCauseIs( bool );
   void singleCauseIs( bool );
   void syslogEnabledIs( bool );
   void typeIs( CauseGroupType );
   void priorityIs( CauseGroupPriority );
   void enabledStateReasonIs( Kiv::String8 );

   // As in CauseStatus, a const group gives out only const causes.
   Members const & causeStatus() { return causeStatus_; }
   Kiv::ConstMembers< Members > causeStatus() const { return causeStatus_; }
   Member causeStatus( Kiv::Name key ) { return causeStatus_[ key ]; }
   Kiv::Ptr< CauseStatus const > causeStatus( Kiv::Name key ) const { return causeStatus_[ key ]; }
   // Takes no key, because the collection uses the name of the status itself. To look the cause up
   // or remove it later, pass that name.
   void causeStatusIs( Member const & status ) { causeStatus_.is( status ); }
   void newCauseStatus( Member const & status ) { causeStatus_.make( status ); }
   // Ends only the group's reference. A CauseStatus that is held elsewhere lives on with its
   // ports.
   Member causeStatusDel( Kiv::Name key ) { return causeStatus_.del( key ); }
   Member causeStatusDel( Members::Iterator const & at ) { return causeStatus_.del( at ); }
   // Clears the references, not the ports that the causes own.
   void causeStatusDelAll() { causeStatus_.delAll(); }
   void causeStatusNotify( Kiv::Name key ) const { causeStatus_.notify( key ); }

   static Kiv::TypeInfo const typeInfo;

private:
   // Both install flags start as true, while the other three flags start as false. A setting that
   // is left alone therefore installs both commands.
   bool installCauseEnableCliCmd_ = true;
   bool installCauseRecoveryCliCmd_ = true;
   Kiv::String8 description_;
   bool hiddenCause_ = false;
   bool singleCause_ = false;
   Members causeStatus_;
   bool syslogEnabled_ = false;
   // A new group is of type errdisable and of low priority, the enumerators with the value 0.
   CauseGroupType type_ = errdisable;
   CauseGroupPriority priority_ = low;
   Kiv::String8 enabledStateReason_;
};

// Each takes just a name, like the constructors. CauseIntfStatus has no such function here: it
// needs a port and a time, and is added through its CauseStatus.
Kiv::Ptr< Config > configFactory( Kiv::Name );
Kiv::Ptr< CauseStatus > causeStatusFactory( Kiv::Name );
Kiv::Ptr< CauseGroup > causeGroupFactory( Kiv::Name );

} // namespace Errdisable
