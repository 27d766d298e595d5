#include <EthIntf/StatusLocal.h>

namespace Interface {

constinit Kiv::TypeInfo const EthIntfStatusLocal::typeInfo =
   Kiv::entityInfo< EthIntfStatusLocal, Ostel::IntfId >( Kiv::noRows, kivInitEthIntf, { "intfId" } )
      .madeBy( Kiv::TypeInfo::owners );
constinit Kiv::TypeInfo const EthPhyIntfStatusLocal::typeInfo =
   Kiv::entityInfo< EthPhyIntfStatusLocal, Ostel::IntfId >( Kiv::noRows, kivInitEthIntf,
                                                            { "intfId" } )
      .heldUnder( Kiv::typeInfo< Ostel::IntfId > )
      .madeBy( Kiv::TypeInfo::owners );

} // namespace Interface
