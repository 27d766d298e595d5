#include <kiv/Module.h>
#include <ostel/EthAddr.h>
#include <ostel/IntfId.h>
#include <ostel/NamespaceName.h>

namespace {

using namespace Ostel;

constinit Kiv::Module module{ Kiv::typeList< IntfId, GenericIntfId, EthAddr, NamespaceName > };
Kiv::ModuleStartup const startup( module );

} // namespace

void kivInitOstel() { module.registerTypes(); }
