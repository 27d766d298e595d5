/*
 * Keeps one map for the whole process from the name of a status type to the provider for it,
 * filled by registration and read by lookup.
 */
#include <intf/IntfDetailsProvider.h>

#include <map>

namespace Intf {

namespace {

using Providers = std::map< std::string, IntfDetailsProvider const *, std::less<> >;

Providers & providers() { // built on first use, which may come before main
   // The map is never deleted, so destructors of static objects can still look things up.
   static Providers & all = *new Providers;
   return all;
}

} // namespace

void registerIntfDetailsProvider( IntfDetailsProvider const * provider ) {
   // Assigning through the index replaces an earlier provider; only the pointer is kept.
   providers()[ std::string( provider->intfStatusTypeName() ) ] = provider;
}

IntfDetailsProvider const * intfDetailsProvider( std::string_view intfStatusTypeName ) {
   // The transparent std::less<> lets find() take the string_view without building a string.
   auto found = providers().find( intfStatusTypeName );
   return found == providers().end() ? nullptr : found->second;
}

} // namespace Intf
