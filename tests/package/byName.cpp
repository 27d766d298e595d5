// Uses types by their names only: nothing here needs the library that has them.
#include <kiv/KivType.h>

#include <iostream>

int main() {
   Kiv::KivType * type = Kiv::KivType::typeNode( "LinkFlap::Config" );
   if( !type ) {
      std::cout << "no such type\n";
      return 1;
   }
}
