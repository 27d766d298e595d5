#include <EthIntf.h>
#include <kiv/Module.h>

using namespace Interface;

namespace {

constexpr auto & types = Kiv::typeList<
   AutoNegCapBits, EthTimestampMode, EthLinkMode, EthLinkModeSet, EthFlowControlConfig,
   EthFlowControlStatus, EthFlowControlCapability, EthFecEncoding, EthFecCapabilitySet,
   EthFecEncodingConfigSet, EthFecBypassMode, EthFecBypassCapabilitySet, EthFecAdvertisement,
   Autonegotiating, AutonegState, AutonegMode, AutonegCapabilities, AutonegPause,
   UnidirectionalLinkMode, AutonegAdvertisement, AutonegStatus, LoopbackMode, CollCount, Dot1pIndex,
   EthPerPrioStatistics, EthStatistics, LinkStatus, EthPortId, XcvrPresence, LocalFaultStatus,
   TxFaultStatus, CongestionDropsLogDirection, PhySignalStatus, EthPhyRelativeIfindex, XcvrType,
   XcvrMode >;
using Names = Kiv::TypeNames< types >;
KIV_TYPE_SECTION alignas( Names::alignment ) constinit auto typeNames = Names::text;

constinit Kiv::Module module{ types };
Kiv::ModuleStartup const startup( module );

} // namespace

void kivInitEthIntf() {
   module.registerTypes();
}
