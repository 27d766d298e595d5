#include <interface/IntfConfigDir.h>
#include <kiv/Module.h>

namespace {

using namespace Interface;

constinit Kiv::Module module{
   Kiv::typeList< IntfLoggingMode, IntfEnabledState, LoadInterval, IntfConfig, IntfConfigRequest,
                  IntfConfigDirBase > };
Kiv::ModuleStartup const startup( module );

} // namespace

void kivInitInterface() {
   module.registerTypes();
}
