// Settings for the damping of links that flap: how often a link may go down within an interval, for
// all ports and in named profiles, and which profiles apply to which port. The library only holds
// these settings and checks their bounds. Your program does the damping, and decides what they
// mean: the unit of an interval, what a violation is and how tracked intervals count it, whether
// the last flap allowed damps already, and whether a profile overrides the values for all ports.
#pragma once

#include <kiv/EntityType.h>
#include <ostel/IntfId.h>

void kivInitLinkFlap();

namespace LinkFlap {

class ProfileConfig : public Kiv::EntityType< ProfileConfig, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< ProfileConfig, Kiv::Entity > {
   public:
      virtual void onMaxFlaps() {}
      virtual void onInterval() {}
      virtual void onViolations() {}
      virtual void onTrackedIntervals() {}
   };
   using Notifiee = NotifieeConst;

   explicit ProfileConfig( Kiv::String8 profileName )
      : EntityType( Kiv::Name() ), profileName_( profileName ) {}

   Kiv::String8 profileName() const { return profileName_; }
   U32 maxFlaps() const { return maxFlaps_; }
   static U32 maxFlapsDefault() { return 5; }
   double interval() const { return interval_; }
   static double intervalDefault() { return 10; }
   U32 violations() const { return violations_; }
   static U32 violationsDefault() { return 1; }
   U32 trackedIntervals() const { return trackedIntervals_; }
   static U32 trackedIntervalsDefault() { return 1; }

   void maxFlapsIs( U32 ); // 1 to 100
   void intervalIs( double const & ); // 1 to 1800
   void violationsIs( U32 ); // 1 to 1000
   void trackedIntervalsIs( U32 ); // 1 to 1000

   static Kiv::TypeInfo const typeInfo;

private:
   Kiv::String8 const profileName_;
   U32 maxFlaps_ = maxFlapsDefault();
   double interval_ = intervalDefault();
   U32 violations_ = violationsDefault();
   U32 trackedIntervals_ = trackedIntervalsDefault();
};

class IntfConfig : public Kiv::EntityType< IntfConfig, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< IntfConfig, Kiv::Entity > {
   public:
      virtual void onProfileList( Kiv::String8 ) {}
      virtual void onProfileListkivImmediate() {}
      virtual void onProfileList() {}
      virtual void onEnabled() {}
   };
   using Notifiee = NotifieeConst;
   using ProfileList = Kiv::ValueMap< Kiv::String8, bool >;

   explicit IntfConfig( Ostel::IntfId );

   Ostel::IntfId intfId() const { return intfId_; }

   // By the names of profiles, which need not exist. A profile that is set to false stays in the
   // collection.
   ProfileList const & profileList() const { return profileList_; }
   bool profileList( Kiv::String8 name ) const { return profileList_[ name ]; }
   void profileListIs( Kiv::String8 name, bool v ) { profileList_.is( name, v ); }
   void newProfileList( Kiv::String8 name, bool v ) { profileList_.make( name, v ); }
   bool profileListDel( Kiv::String8 name ) { return profileList_.del( name ); }
   bool profileListDel( ProfileList::Iterator const & at ) { return profileList_.del( at ); }
   void profileListDelAll() { profileList_.delAll(); }
   void profileListNotify( Kiv::String8 name ) const { profileList_.notify( name ); }

   bool enabled() const { return enabled_; } // whether the port is damped
   void enabledIs( bool );

   static Kiv::TypeInfo const typeInfo;

private:
   Ostel::IntfId const intfId_;
   ProfileList profileList_;
   bool enabled_ = true;
};

// The root: owns the profiles and the configurations of single ports.
class Config : public Kiv::EntityType< Config, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< Config, Kiv::Entity > {
   public:
      virtual void onMaxFlaps() {}
      virtual void onInterval() {}
      virtual void onIntfConfig( Ostel::IntfId ) {}
      virtual void onIntfConfigkivImmediate() {}
      virtual void onIntfConfig() {}
      virtual void onProfileConfig( Kiv::String8 ) {}
      virtual void onProfileConfigkivImmediate() {}
      virtual void onProfileConfig() {}
      virtual void onDefaultProfileList( Kiv::String8 ) {}
      virtual void onDefaultProfileListkivImmediate() {}
      virtual void onDefaultProfileList() {}
   };
   using Notifiee = NotifieeConst;
   using Intfs = Kiv::Owned< IntfConfig, &IntfConfig::intfId >;
   using Profiles = Kiv::Owned< ProfileConfig, &ProfileConfig::profileName >;
   using ProfileList = IntfConfig::ProfileList;

   explicit Config( Kiv::Name );

   U32 maxFlaps() const { return maxFlaps_; }
   static U32 maxFlapsDefault() { return 5; }
   double interval() const { return interval_; }
   static U32 intervalDefault() { return 10; }

   void maxFlapsIs( U32 ); // 1 to 100
   void intervalIs( double const & ); // 1 to 1800

   Intfs const & intfConfig() { return intfConfig_; }
   Kiv::ConstMembers< Intfs > intfConfig() const { return intfConfig_; }
   Kiv::Ptr< IntfConfig > intfConfig( Ostel::IntfId key ) { return intfConfig_[ key ]; }
   Kiv::Ptr< IntfConfig const > intfConfig( Ostel::IntfId key ) const { return intfConfig_[ key ]; }
   Kiv::ValidPtr< IntfConfig > intfConfigIs( Ostel::IntfId key ) { return intfConfig_.is( key ); }
   Kiv::Ptr< IntfConfig > newIntfConfig( Ostel::IntfId key ) { return intfConfig_.make( key ); }
   Kiv::Ptr< IntfConfig > intfConfigDel( Ostel::IntfId key ) { return intfConfig_.del( key ); }
   Kiv::Ptr< IntfConfig > intfConfigDel( Intfs::Iterator const & at ) {
      return intfConfig_.del( at );
   }
   void intfConfigDelAll() { intfConfig_.delAll(); }
   void intfConfigNotify( Ostel::IntfId key ) const { intfConfig_.notify( key ); }

   Profiles const & profileConfig() { return profileConfig_; }
   Kiv::ConstMembers< Profiles > profileConfig() const { return profileConfig_; }
   Kiv::Ptr< ProfileConfig > profileConfig( Kiv::String8 name ) { return profileConfig_[ name ]; }
   Kiv::Ptr< ProfileConfig const > profileConfig( Kiv::String8 name ) const {
      return profileConfig_[ name ];
   }
   Kiv::ValidPtr< ProfileConfig > profileConfigIs( Kiv::String8 name ) {
      return profileConfig_.is( name );
   }
   Kiv::Ptr< ProfileConfig > newProfileConfig( Kiv::String8 name ) {
      return profileConfig_.make( name );
   }
   Kiv::Ptr< ProfileConfig > profileConfigDel( Kiv::String8 name ) {
      return profileConfig_.del( name );
   }
   Kiv::Ptr< ProfileConfig > profileConfigDel( Profiles::Iterator const & at ) {
      return profileConfig_.del( at );
   }
   void profileConfigDelAll() { profileConfig_.delAll(); }
   void profileConfigNotify( Kiv::String8 name ) const { profileConfig_.notify( name ); }

   // The profiles that apply by default, by name as in the list of a port.
   ProfileList const & defaultProfileList() const { return defaultProfileList_; }
   bool defaultProfileList( Kiv::String8 name ) const { return defaultProfileList_[ name ]; }
   void defaultProfileListIs( Kiv::String8 name, bool v ) { defaultProfileList_.is( name, v ); }
   void newDefaultProfileList( Kiv::String8 name, bool v ) { defaultProfileList_.make( name, v ); }
   bool defaultProfileListDel( Kiv::String8 name ) { return defaultProfileList_.del( name ); }
   bool defaultProfileListDel( ProfileList::Iterator const & at ) {
      return defaultProfileList_.del( at );
   }
   void defaultProfileListDelAll() { defaultProfileList_.delAll(); }
   void defaultProfileListNotify( Kiv::String8 name ) const { defaultProfileList_.notify( name ); }

   static Kiv::TypeInfo const typeInfo;

private:
   U32 maxFlaps_ = maxFlapsDefault();
   double interval_ = intervalDefault();
   Intfs intfConfig_;
   Profiles profileConfig_;
   ProfileList defaultProfileList_;
};

Kiv::Ptr< Config > configFactory( Kiv::Name );

} // namespace LinkFlap
