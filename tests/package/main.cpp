/*
 * Sets the link mode of a port and returns 0 only if its watcher has heard the new mode, by name,
 * before the assignment returns.
 */
#include <EthIntf.h>
#include <iostream>

using namespace Interface;

struct Watcher : EthPhyIntfConfig::NotifieeConst {
   void onLinkModeLocal() override {
      heard = stringValue( notifier()->linkModeLocal() );
      std::cout << name() << ": " << heard << "\n";
   }
   Kiv::String8 heard;
};

int main() {
   Kiv::Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   Kiv::Ptr watcher = new Watcher;
   watcher->notifierIs( port );
   port->linkModeLocalIs( linkModeForced10GbpsFull );
   return watcher->heard == "linkModeForced10GbpsFull" ? 0 : 1;
}
