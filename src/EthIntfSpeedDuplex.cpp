#include <EthIntfSpeedDuplex.h>
#include <kiv/Module.h>

namespace {

using Types = Kiv::TypeList< Interface::EthSpeed, Interface::EthDuplex >;
KIV_TYPE_NAMES( Types );

constinit Kiv::Module module{ Types::infos };
Kiv::ModuleStartup const startup( module );

} // namespace

void kivInitEthIntfSpeedDuplex() { module.registerTypes(); }
