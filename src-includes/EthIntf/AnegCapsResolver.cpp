// What both the PHY and the transceiver of a port can negotiate.
#include <AnegCapsResolver.h>
#include <kiv/Trace.h>

namespace Interface {

void AnegCapsResolver::handleAnegCaps() {
   static Kiv::TraceHandle const trace( "EthIntfCapabilities" );
   trace( 1, __func__, __func__, " for intf ", intfId() );
   Kiv::Ptr const eicap = this->eicap();
   if( !eicap || !epis_ ) return;

   AutonegCapabilities const xcvr = eicap->xcvrAnegCaps(), phy = eicap->phyAnegCaps( xcvr.mode );
   AutonegCapabilities agreed;
   if( !eicap->phyAnegCaps().size() ) { // the transceiver decides alone
      trace( 5, __func__, __func__, " PHY has no votes on intf ", intfId() );
      agreed = xcvr;
   } else if( phy == agreed ) {
      trace( 5, __func__, __func__, " PHY and Xcvr do not have common mode: ", xcvr.mode );
   } else {
      agreed.linkModes = xcvr.linkModes & phy.linkModes;
      if( !!agreed.linkModes ) agreed.mode = xcvr.mode;
      agreed.rxPause = xcvr.rxPause && phy.rxPause;
      agreed.txPause = xcvr.txPause && phy.txPause;
      trace( 5, __func__, __func__, " newAnegCaps is ", agreed );
   }
   epis_->phyAutonegCapabilitiesIs( agreed );
}

} // namespace Interface
