#include <interface/IntfConfigDir.h>
#include <interface/IntfStatusDir.h>
#include <kiv/Module.h>
#include <vorpa/AllIntfCounterDir.h>

namespace {

using namespace Interface;

constinit Kiv::Module module{
   Kiv::typeList< IntfLoggingMode, IntfEnabledState, LoadInterval, IntfConfig, IntfConfigRequest,
                  IntfConfigDirBase, IntfStatistics, IntfRates, IntfCounter, IntfCounterDirBase,
                  IntfCounterDirDirBase, IntfForwardingModel, IntfOperStatus,
                  IntfStatus::OperStatusChange, IntfStatus, IntfStatusLocal, IntfStatusDirBase,
                  IntfStatusDir, IntfStatusLocalDirBase, Vorpa::Interface::AllIntfCounterDir > };
Kiv::ModuleStartup const startup( module );

} // namespace

void kivInitInterface() { module.registerTypes(); }
