// Loads the library while the introspection service is not ready.
#include <kiv/Entity.h>
#include <kiv/Module.h>

#include <dlfcn.h>
#include <iostream>

using namespace Kiv;

int main() {
   auto service = IntrospectionReactor::global();
   auto const before = service->types;
   service->ready = false;
   void * library = dlopen( LIBRARY, RTLD_NOW );
   service->ready = true;

   // Its types can be used by name all the same, but tools do not see them, whoever uses them
   // later.
   KivType * type = KivType::typeNode( "LinkFlap::Config" );
   bool isUsable = type && type->newEntity( "damping" );
   bool isUnknown = type && type->attributeQ.empty() && service->types == before;
   if( isUsable && isUnknown ) return 0;
   std::cout << ( library ? "loaded" : dlerror() ) << ", usable: " << isUsable
             << ", unknown: " << isUnknown << "\n";
   return 1;
}
