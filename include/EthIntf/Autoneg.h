// Auto-negotiation on a port: what it can negotiate, what each end of the link advertises, and the
// state of the negotiation.
#pragma once

#include <EthIntf/LinkModes.h>

namespace Interface {

struct AutonegCapabilitiesFields {
   AutonegMode mode = anegModeUnknown; // the clause that the other fields are for
   EthLinkModeSet linkModes;
   bool rxPause = false;
   bool txPause = false;

   bool operator==( AutonegCapabilitiesFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using AutonegCapabilities = ValueType< AutonegCapabilitiesFields >;

struct AutonegAdvertisementFields {
   EthLinkModeSet linkModes;
   AutonegPause pause = pauseUnknown;

   bool operator==( AutonegAdvertisementFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using AutonegAdvertisement = ValueType< AutonegAdvertisementFields >;

struct AutonegStatusFields {
   AutonegMode mode = anegModeUnknown;
   AutonegState state = anegStateUnknown;
   EthSpeed speed = speedUnknown;
   EthDuplex duplex = duplexUnknown;
   EthFecEncoding fecEncoding = fecEncodingUnknown;
   AutonegAdvertisement advertisement;
   AutonegAdvertisement partnerAdvertisement;

   bool operator==( AutonegStatusFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using AutonegStatus = ValueType< AutonegStatusFields >;

} // namespace Interface
