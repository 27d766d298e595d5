#include <EthIntf/ConfigDirs.h>

namespace Interface {

using namespace Kiv;

namespace {

template< class X >
constexpr Rows rows{ std::array{
   entities< X, typename X::Members, &X::NotifieeConst::onIntfConfig >( 386, "intfConfig" ) } };
template< class X > constexpr TypeInfo dirInfo() {
   return entityInfo< X, Name >( rows< X >, kivInitEthIntf, { "name" } )
      .withDefaultCollection( "intfConfig" );
}

} // namespace

constinit TypeInfo const EthPhyIntfConfigDir::typeInfo = dirInfo< EthPhyIntfConfigDir >();
constinit TypeInfo const EthIntfConfigDir::typeInfo = dirInfo< EthIntfConfigDir >();
constinit TypeInfo const AllEthPhyIntfConfigDir::typeInfo = dirInfo< AllEthPhyIntfConfigDir >();

Ptr< EthPhyIntfConfigDir > ethPhyIntfConfigDirFactory( Name name ) {
   return new EthPhyIntfConfigDir( name );
}
Ptr< EthIntfConfigDir > ethIntfConfigDirFactory( Name name ) {
   return new EthIntfConfigDir( name );
}
Ptr< AllEthPhyIntfConfigDir > allEthPhyIntfConfigDirFactory( Name name ) {
   return new AllEthPhyIntfConfigDir( name );
}

} // namespace Interface
