#include <EthIntfCapabilities.h>
#include <kiv/Module.h>

namespace Interface {

using namespace Kiv;

namespace {

using X = EthIntfCapabilities;
using Dir = EthIntfCapabilitiesDir;
constexpr Rows rows{
   fixed< &X::intfId >( 258 ),
   stored< &X::xcvrAnegCaps, &X::xcvrAnegCapsIs, &X::NotifieeConst::onXcvrAnegCaps >( 259 ),
   values< &X::phyAnegCapsIs, &X::phyAnegCapsDel, &X::NotifieeConst::onPhyAnegCaps >( 260 ) };

using Types = TypeList< X, Dir >;
KIV_TYPE_NAMES( Types );

constinit Module module{ Types::infos };
ModuleStartup const startup( module );

} // namespace

constinit TypeInfo const EthIntfCapabilities::typeInfo =
   entityInfo< EthIntfCapabilities, Ostel::IntfId >( rows, kivInitEthIntfCapabilities,
                                                     { "intfId" } )
      .heldUnder( Kiv::typeInfo< Ostel::IntfId > )
      .madeBy( TypeInfo::owners );
constinit TypeInfo const EthIntfCapabilitiesDir::typeInfo =
   directoryInfo< Dir, 258, &Dir::NotifieeConst::onEthIntfCapabilities >(
      kivInitEthIntfCapabilities );

EthIntfCapabilities::EthIntfCapabilities( Ostel::IntfId intfId )
   : EntityType( Name() ), intfId_( intfId ), phyAnegCaps_( *this, rows[ "phyAnegCaps" ] ) {}

void EthIntfCapabilities::xcvrAnegCapsIs( AutonegCapabilities const & caps ) {
   set( rows, xcvrAnegCaps_, caps );
}

Ptr< EthIntfCapabilitiesDir > ethIntfCapabilitiesDirFactory( Name name ) {
   return new EthIntfCapabilitiesDir( name );
}

} // namespace Interface

void kivInitEthIntfCapabilities() { Interface::module.registerTypes(); }
