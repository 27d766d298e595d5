#include <EthIntf/Autoneg.h>

namespace Interface {

using Capabilities = AutonegCapabilitiesFields;
constinit Kiv::Attributes const AutonegCapabilitiesFields::attributes =
   Kiv::fields< &Capabilities::mode, &Capabilities::linkModes, &Capabilities::rxPause,
                &Capabilities::txPause >;

using Advertisement = AutonegAdvertisementFields;
constinit Kiv::Attributes const AutonegAdvertisementFields::attributes =
   Kiv::fields< &Advertisement::linkModes, &Advertisement::pause >;

using Status = AutonegStatusFields;
constinit Kiv::Attributes const AutonegStatusFields::attributes =
   Kiv::fields< &Status::mode, &Status::state, &Status::speed, &Status::duplex,
                &Status::fecEncoding, &Status::advertisement, &Status::partnerAdvertisement >;

} // namespace Interface
