// Default configurations of the physical ports, and defaults that are the same for all of them.
#pragma once

#include <EthIntf/EthPhyIntfConfig.h>
#include <kiv/Directory.h>

namespace Interface {

// Owns a default configuration for each port. It applies once defaultConfigIs() has set it on the
// port's own configuration.
class EthPhyIntfDefaultConfigDir
   : public Kiv::DirectoryOf< EthPhyIntfDefaultConfigDir, Kiv::Entity,
                              Kiv::Owned< EthPhyIntfConfig, &IntfConfig::intfId > > {
public:
   class NotifieeConst : public Kiv::ObserverOf< EthPhyIntfDefaultConfigDir, Kiv::Entity > {
   public:
      // Overloads the onDefaultIntfConfig() without arguments below. A derived observer that
      // declares only one of the two hides the other in its own scope, though calls through this
      // class still reach both.
      virtual void onDefaultIntfConfig( Ostel::IntfId ) {}
      virtual void onDefaultIntfConfigkivImmediate() {}
      virtual void onDefaultIntfConfig() {}
   };
   using Notifiee = NotifieeConst;
   using DirectoryOf::DirectoryOf;

   // Even on a non-const directory the collection is handed out as const, so members are added and
   // removed through the methods below. The const overload wraps it in ConstMembers instead.
   Members const & defaultIntfConfig() { return members_; }
   Kiv::ConstMembers< Members > defaultIntfConfig() const { return members_; }
   Member defaultIntfConfig( Ostel::IntfId key ) { return members_[ key ]; }
   ConstMember defaultIntfConfig( Ostel::IntfId key ) const { return members_[ key ]; }
   // Finds the default configuration of that port, or makes it. A second call with the same
   // identifier gives back the object of the first, with whatever has been set on it since, and
   // not a fresh one.
   Kiv::ValidPtr< EthPhyIntfConfig > defaultIntfConfigIs( Ostel::IntfId key ) {
      return members_.is( key );
   }
   // The same, but calls no observer and sends nothing.
   Member newDefaultIntfConfig( Ostel::IntfId key ) { return members_.make( key ); }
   Member defaultIntfConfigDel( Ostel::IntfId key ) { return members_.del( key ); }
   Member defaultIntfConfigDel( Iterator const & at ) { return members_.del( at ); }
   void defaultIntfConfigDelAll() { members_.delAll(); }
   void defaultIntfConfigNotify( Ostel::IntfId key ) const { members_.notify( key ); }

   static Kiv::TypeInfo const typeInfo;
};

Kiv::Ptr< EthPhyIntfDefaultConfigDir > ethPhyIntfDefaultConfigDirFactory( Kiv::Name );

// "4x10G" or "40G".
Kiv::String xcvrModeToStr( XcvrMode );

// The mode of all transceivers of one type. It is not sent to other processes.
class XcvrModeConfig : public Kiv::EntityType< XcvrModeConfig, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< XcvrModeConfig, Kiv::Entity > {
   public:
      virtual void onGlobalMode() {}
   };
   using Notifiee = NotifieeConst;

   explicit XcvrModeConfig( XcvrType );

   XcvrType xcvrType() const { return xcvrType_; }
   // Has neither a field nor a setter in this class: callers can change globalMode(), but not the
   // default that it is compared with or put back to.
   XcvrMode defaultGlobalMode() const;
   // The text is formed from the mode on each call and stored nowhere, so the two cannot disagree.
   Kiv::String defaultGlobalModeStr() const { return xcvrModeToStr( defaultGlobalMode() ); }
   XcvrMode globalMode() const { return globalMode_; }
   Kiv::String globalModeStr() const { return xcvrModeToStr( globalMode() ); }

   // Throw a range error for anything that is not a mode.
   void globalModeIs( XcvrMode );
   void globalModeStrIs( Kiv::String );

   static Kiv::TypeInfo const typeInfo;

private:
   // Must stay const: the directory below files each entry under this value, and a change would
   // leave the entry under its old type.
   XcvrType const xcvrType_;
   // Has no initial value here, so the mode that a new entry starts with is up to the constructor.
   XcvrMode globalMode_;
};

// Holds the defaults that belong to no single port: one logging interval, and an entry with a mode
// for each transceiver type that has been added. It owns these entries and takes the key of each
// from its xcvrType().
class EthPhyIntfGlobalDefaultConfigDir
   : public Kiv::EntityType< EthPhyIntfGlobalDefaultConfigDir, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< EthPhyIntfGlobalDefaultConfigDir, Kiv::Entity > {
   public:
      virtual void onCongestionDropsLogInterval() {}
      virtual void onXcvrModeConfig( XcvrType ) {}
      virtual void onXcvrModeConfigkivImmediate() {}
      virtual void onXcvrModeConfig() {}
   };
   using Notifiee = NotifieeConst;
   using Members = Kiv::Owned< XcvrModeConfig, &XcvrModeConfig::xcvrType >;
   using Member = Kiv::Ptr< XcvrModeConfig >;

   explicit EthPhyIntfGlobalDefaultConfigDir( Kiv::Name );

   double congestionDropsLogInterval() const { return congestionDropsLogInterval_; }
   void congestionDropsLogIntervalIs( double const & ); // 0 to 65535

   Members const & xcvrModeConfig() { return xcvrModeConfig_; }
   Kiv::ConstMembers< Members > xcvrModeConfig() const { return xcvrModeConfig_; }
   Member xcvrModeConfig( XcvrType key ) { return xcvrModeConfig_[ key ]; }
   Kiv::Ptr< XcvrModeConfig const > xcvrModeConfig( XcvrType key ) const {
      return xcvrModeConfig_[ key ];
   }
   // Finds the entry for that type, or makes it from the type alone. An entry that is there keeps
   // its mode.
   Kiv::ValidPtr< XcvrModeConfig > xcvrModeConfigIs( XcvrType key ) {
      return xcvrModeConfig_.is( key );
   }
   // The same, but calls no observer and sends nothing.
   Member newXcvrModeConfig( XcvrType key ) { return xcvrModeConfig_.make( key ); }
   Member xcvrModeConfigDel( XcvrType key ) { return xcvrModeConfig_.del( key ); }
   Member xcvrModeConfigDel( Members::Iterator const & at ) { return xcvrModeConfig_.del( at ); }
   void xcvrModeConfigDelAll() { xcvrModeConfig_.delAll(); }
   void xcvrModeConfigNotify( XcvrType key ) const { xcvrModeConfig_.notify( key ); }

   static Kiv::TypeInfo const typeInfo;

private:
   // Starts at the lower end of the range that the setter takes.
   double congestionDropsLogInterval_ = 0;
   Members xcvrModeConfig_;
};

Kiv::Ptr< EthPhyIntfGlobalDefaultConfigDir > ethPhyIntfGlobalDefaultConfigDirFactory( Kiv::Name );

} // namespace Interface
