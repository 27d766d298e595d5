// Details of an interface that only its own kind can tell. Each kind registers one provider for its
// type of status; who knows no kind asks the provider.
#pragma once

#include <interface/IntfStatus.h>
#include <ostel/EthAddr.h>
#include <ostel/IpGenAddr.h>

namespace Intf {

// For no status, or one of another type, the answers are neutral ones.
class IntfDetailsProvider {
public:
   using Status = Kiv::Ptr< Interface::IntfStatus const >;

   virtual ~IntfDetailsProvider() = default;

   // The type of status that it knows.
   virtual Kiv::String8 intfStatusTypeName() const = 0;

   virtual int ifIndex( Status ) const = 0; // negative: none
   virtual int ianaType( Status ) const = 0; // as IANA numbers the types of interfaces
   virtual double speed( Status ) const = 0; // in bits per second
   virtual Kiv::String8 physAddr( Status ) const = 0; // as raw bytes
   virtual bool connectorPresent( Status ) const = 0;
   virtual Ostel::Eui64 eui64( Status ) const = 0;
   virtual Ostel::IpGenAddr remoteTunnelEndpoint( Status ) const { return {}; } // none: no tunnel
};

// The provider must exist as long as anybody may ask; a later one of the same type replaces it.
void registerIntfDetailsProvider( IntfDetailsProvider const * );
// The provider for that type of status, as "Interface::EthPhyIntfStatus", or null.
IntfDetailsProvider const * intfDetailsProvider( std::string_view intfStatusTypeName );

} // namespace Intf
