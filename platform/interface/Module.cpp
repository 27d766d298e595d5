/*
 * Lists the module's types for Kiv, hands the list to a startup object, and offers a function that
 * registers them.
 */
#include <interface/IntfConfigDir.h>
#include <interface/IntfStatusDir.h>
#include <kiv/Module.h>

namespace {

using namespace Interface;

// Constant initialisation makes it ready before startup, whose constructor takes it, is run.
constinit Kiv::Module module{
   Kiv::typeList< IntfLoggingMode, IntfEnabledState, LoadInterval, IntfConfig, IntfConfigRequest,
                  IntfConfigDirBase, IntfStatistics, IntfRates, IntfCounter, IntfCounterDirBase,
                  IntfCounterDirDirBase, IntfForwardingModel, IntfOperStatus,
                  IntfStatus::OperStatusChange, IntfStatus, IntfStatusLocal, IntfStatusDirBase,
                  IntfStatusDir, IntfStatusLocalDirBase > };
Kiv::ModuleStartup const startup( module );

} // namespace

void kivInitInterface() { module.registerTypes(); }
