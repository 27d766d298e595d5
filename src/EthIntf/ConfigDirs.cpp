#include <EthIntf/ConfigDirs.h>

namespace Interface {

using namespace Kiv;

namespace {

template< class X >
constexpr TypeInfo dir = directoryInfo< X, 386, &X::NotifieeConst::onIntfConfig >( kivInitEthIntf );

} // namespace

constinit TypeInfo const EthPhyIntfConfigDir::typeInfo = dir< EthPhyIntfConfigDir >;
constinit TypeInfo const EthIntfConfigDir::typeInfo = dir< EthIntfConfigDir >;
constinit TypeInfo const AllEthPhyIntfConfigDir::typeInfo = dir< AllEthPhyIntfConfigDir >;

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
