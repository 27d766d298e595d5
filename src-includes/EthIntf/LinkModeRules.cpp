// The link modes that a port can run in, and its default.
#include <EthIntf/CounterTrace.h>
#include <EthIntf/EthPhyIntfConfig.h>
#include <EthIntf/EthPhyIntfStatus.h>

namespace Interface {

namespace {

using Flag = bool EthLinkModeSetFields::*;
using Set = EthLinkModeSetFields;

struct ForcedMode {
   EthLinkMode mode;
   Flag flag;
};
// In the order in which a port prefers them: 40 Gbit/s comes after 10, half duplex last.
constexpr ForcedMode preferred[] = { { linkModeForced100GbpsFull, &Set::mode100GbpsFull },
                                     { linkModeForced50GbpsFull, &Set::mode50GbpsFull },
                                     { linkModeForced25GbpsFull, &Set::mode25GbpsFull },
                                     { linkModeForced10GbpsFull, &Set::mode10GbpsFull },
                                     { linkModeForced40GbpsFull, &Set::mode40GbpsFull },
                                     { linkModeForced1GbpsFull, &Set::mode1GbpsFull },
                                     { linkModeForced100MbpsFull, &Set::mode100MbpsFull },
                                     { linkModeForced10MbpsFull, &Set::mode10MbpsFull },
                                     { linkModeForced1GbpsHalf, &Set::mode1GbpsHalf },
                                     { linkModeForced100MbpsHalf, &Set::mode100MbpsHalf },
                                     { linkModeForced10MbpsHalf, &Set::mode10MbpsHalf } };

Kiv::Ptr< EthPhyIntfConfig const > configOf( EthPhyIntfStatus const & status ) {
   return Kiv::ptrCast< EthPhyIntfConfig const >( status.intfConfig() );
}

} // namespace

bool linkModeSupportedByCapabilities( EthLinkMode mode, EthLinkModeSet linkModeCaps,
                                      EthLinkModeSet forcedLinkModeCaps,
                                      AutonegCapabilities autonegCaps,
                                      AutonegCapabilities phyAutonegCaps ) {
   switch( mode ) {
      case linkModeAutoneg:
         return autonegCaps.mode != anegModeUnknown &&
                ( phyAutonegCaps.mode != anegModeClause73 || linkModeCaps.mode100GbpsFull ||
                  linkModeCaps.mode50GbpsFull || linkModeCaps.mode25GbpsFull );
      case linkModeAuto40GbpsFull: return phyAutonegCaps.mode == anegModeClause73;
      case linkMode10MbpsFull: return forcedLinkModeCaps.mode10MbpsFull;
      case linkMode100MbpsFull: return forcedLinkModeCaps.mode100MbpsFull;
      default:
         for( auto [ forced, flag ] : preferred )
            if( forced == mode ) return linkModeCaps.*flag;
         return true;
   }
}

bool EthPhyIntfStatus::linkModeSupported( EthLinkMode mode ) const {
   return linkModeSupportedByCapabilities( mode, linkModeCapabilities_, forcedLinkModeCapabilities_,
                                           autonegCapabilities_, phyAutonegCapabilities_ );
}

bool EthPhyIntfStatus::phyLinkModeSupported( EthLinkMode mode ) const {
   return linkModeSupportedByCapabilities( mode, phyLinkModeCapabilities_,
                                           forcedLinkModeCapabilities_, autonegCapabilities_,
                                           phyAutonegCapabilities_ );
}

bool EthPhyIntfStatus::advertisedModesSupported( EthLinkModeSet desired ) const {
   return ( desired & autonegCapabilities_.linkModes ) == desired;
}

bool EthPhyIntfStatus::autonegActive() const {
   Kiv::Ptr< EthPhyIntfConfig const > config = configOf( *this );
   if( !config ) return false;
   AutonegMode mode = autonegStatus_.mode;
   switch( config->linkModeLocal() ) {
      case linkModeAutoneg: return true;
      case linkModeUnknown:
         return mode == anegModeClause28 || mode == anegModeClause37 || mode == anegModeClause73;
      case linkModeAuto40GbpsFull: return mode == anegModeClause73;
      default: return false;
   }
}

EthLinkMode EthPhyIntfStatus::defaultLinkMode() const {
   auto const & trace = _defaultTraceHandle();
   trace( 1, __func__,
          "Interface::EthLinkMode Interface::EthPhyIntfStatus::defaultLinkMode() const called for ",
          intfId() );

   EthLinkModeSet caps = linkModeCapabilities_;
   if( !!phyLinkModeCapabilities_ ) caps = caps & phyLinkModeCapabilities_;

   EthLinkMode configured = linkModeUnknown;
   if( Kiv::Ptr< EthPhyIntfConfig const > config = configOf( *this ) ) {
      if( auto byDefault = config->ethDefaultConfig() ) configured = byDefault->linkModeLocal();
      trace( 2, __func__, "DefaultLinkMode for ", config->intfId(), " is ", configured );
   }

   EthLinkMode result = configured;
   if( configured == linkModeUnknown || !linkModeSupported( configured ) ) {
      for( auto [ mode, flag ] : preferred )
         if( caps.*flag ) {
            result = mode;
            break;
         }
      if( result == linkModeUnknown ) result = linkModeForced10GbpsFull;
   }
   trace( 2, __func__, "defaultLinkMode ", intfId(), " returning ", result );
   return result;
}

} // namespace Interface
