#include <EthIntfSpeedDuplex.h>
#include <kiv/Module.h>

namespace {

constexpr auto & types = Kiv::typeList< Interface::EthSpeed, Interface::EthDuplex >;
using Names = Kiv::TypeNames< types >;
KIV_TYPE_SECTION alignas( Names::alignment ) constinit auto typeNames = Names::text;

constinit Kiv::Module module{ types };
Kiv::ModuleStartup const startup( module );

} // namespace

void kivInitEthIntfSpeedDuplex() {
   module.registerTypes();
}
