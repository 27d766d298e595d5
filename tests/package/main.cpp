#include <EthIntf.h>
#include <iostream>

int main() {
   auto text = Interface::stringValue( Interface::speed10Gbps );
   std::cout << text << "\n";
   return text == "speed10Gbps" ? 0 : 1;
}
