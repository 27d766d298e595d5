#include <EthIntf.h>
#include <kiv/Module.h>

using namespace Interface;

namespace {

using Types = Kiv::TypeList<
   AutoNegCapBits, EthTimestampMode, EthLinkMode, EthLinkModeSet, EthFlowControlConfig,
   EthFlowControlStatus, EthFlowControlCapability, EthFecEncoding, EthFecCapabilitySet,
   EthFecEncodingConfigSet, EthFecBypassMode, EthFecBypassCapabilitySet, EthFecAdvertisement,
   Autonegotiating, AutonegState, AutonegMode, AutonegCapabilities, AutonegPause,
   UnidirectionalLinkMode, AutonegAdvertisement, AutonegStatus, LoopbackMode, EthIntfConfig,
   EthPhyIntfConfig, CollCount, Dot1pIndex, EthPerPrioStatistics, EthStatistics, LinkStatus,
   EthPortId, EthIntfStatus, EthIntfStatusLocal, XcvrPresence, LocalFaultStatus, TxFaultStatus,
   CongestionDropsLogDirection, PhySignalStatus, EthPhyRelativeIfindex, EthPhyIntfStatus,
   EthPhyIntfStatusLocal, XcvrType, XcvrMode, XcvrModeConfig, EthPhyIntfConfigDir,
   EthPhyIntfStatusDir, EthPhyIntfGlobalDefaultConfigDir, EthPhyIntfDefaultConfigDir,
   AllEthPhyIntfConfigDir, AllEthPhyIntfStatusDir, EthPhyIntfStatusLocalDir, EthIntfConfigDir,
   ManagedIntfStatusDir, EthIntfStatusDir, EthIntfStatusLocalDir, EthIntfCounterBase,
   EthIntfCounter, EthIntfCounterBaseDir, EthIntfCounterDir, AllEthIntfCounterDir,
   AllEthIntfCounterPtrDir, HwStatus, PeerIntfStatus, PeerIntfStatusDir >;
KIV_TYPE_NAMES( Types );

constinit Kiv::Module module{ Types::infos };
Kiv::ModuleStartup const startup( module );

} // namespace

void kivInitEthIntf() { module.registerTypes(); }
