// Details of an interface that depend on its kind. Each kind registers one provider for its type of
// status, so that programs can get the details without knowing the kind.
#pragma once

#include <interface/IntfStatus.h>
#include <ostel/EthAddr.h>
#include <ostel/IpGenAddr.h>

namespace Intf {

// For null, or a status of another type, the operations return neutral values, such as an empty
// text.
class IntfDetailsProvider {
public:
   using Status = Kiv::Ptr< Interface::IntfStatus const >;

   virtual ~IntfDetailsProvider() = default;

   // The type of status that it is for.
   virtual Kiv::String8 intfStatusTypeName() const = 0;

   virtual int ifIndex( Status ) const = 0; // negative: none
   virtual int ianaType( Status ) const = 0; // IANA's number for the type of interface
   virtual double speed( Status ) const = 0; // in bits per second
   virtual Kiv::String8 physAddr( Status ) const = 0; // as raw bytes
   virtual bool connectorPresent( Status ) const = 0;
   virtual Ostel::Eui64 eui64( Status ) const = 0;
   virtual Ostel::IpGenAddr remoteTunnelEndpoint( Status ) const { return {}; } // none: no tunnel
};

// The provider must exist as long as it can be looked up. A later one for the same type replaces
// it.
void registerIntfDetailsProvider( IntfDetailsProvider const * );
// The provider for that type of status, as "Interface::EthPhyIntfStatus", or null.
IntfDetailsProvider const * intfDetailsProvider( std::string_view intfStatusTypeName );

} // namespace Intf
