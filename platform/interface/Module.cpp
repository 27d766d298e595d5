#include <interface/IntfConfigDir.h>
#include <interface/IntfStatus.h>
#include <kiv/Module.h>

namespace {

using namespace Interface;

constinit Kiv::Module module{
   Kiv::typeList< IntfLoggingMode, IntfEnabledState, LoadInterval, IntfConfig, IntfConfigRequest,
                  IntfConfigDirBase, IntfStatistics, IntfRates, IntfCounter, IntfCounterDirBase,
                  IntfCounterDirDirBase, IntfForwardingModel, IntfOperStatus,
                  IntfStatus::OperStatusChange, IntfStatus, IntfStatusLocal > };
Kiv::ModuleStartup const startup( module );

} // namespace

void kivInitInterface() {
   module.registerTypes();
}
