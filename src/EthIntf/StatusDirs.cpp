#include <EthIntf/StatusDirs.h>

namespace Interface {

using namespace Kiv;

namespace {

template< class X, AttributeId id >
constexpr TypeInfo dir = directoryInfo< X, id, &X::NotifieeConst::onIntfStatus >( kivInitEthIntf );
template< class X, AttributeId id >
constexpr TypeInfo
   localDir = directoryInfo< X, id, &X::NotifieeConst::onIntfStatusLocal >( kivInitEthIntf );

} // namespace

constinit TypeInfo const EthPhyIntfStatusDir::typeInfo = dir< EthPhyIntfStatusDir, 386 >;
constinit TypeInfo const PeerIntfStatusDir::typeInfo = dir< PeerIntfStatusDir, 386 >;
constinit TypeInfo const AllEthPhyIntfStatusDir::typeInfo = dir< AllEthPhyIntfStatusDir, 386 >;
constinit TypeInfo const EthIntfStatusDir::typeInfo = dir< EthIntfStatusDir, 386 >;
constinit TypeInfo const ManagedIntfStatusDir::typeInfo =
   dir< ManagedIntfStatusDir, 258 >.madeBy( TypeInfo::byArguments );
constinit TypeInfo const EthPhyIntfStatusLocalDir::typeInfo =
   localDir< EthPhyIntfStatusLocalDir, 258 >;
constinit TypeInfo const EthIntfStatusLocalDir::typeInfo = localDir< EthIntfStatusLocalDir, 386 >;

Ptr< EthPhyIntfStatusDir > ethPhyIntfStatusDirFactory( Name name ) {
   return new EthPhyIntfStatusDir( name );
}
Ptr< PeerIntfStatusDir > peerIntfStatusDirFactory( Name name ) {
   return new PeerIntfStatusDir( name );
}
Ptr< AllEthPhyIntfStatusDir > allEthPhyIntfStatusDirFactory( Name name ) {
   return new AllEthPhyIntfStatusDir( name );
}
Ptr< EthIntfStatusDir > ethIntfStatusDirFactory( Name name ) {
   return new EthIntfStatusDir( name );
}
Ptr< ManagedIntfStatusDir > managedIntfStatusDirFactory( Name name ) {
   return new ManagedIntfStatusDir( name );
}
Ptr< EthPhyIntfStatusLocalDir > ethPhyIntfStatusLocalDirFactory( Name name ) {
   return new EthPhyIntfStatusLocalDir( name );
}
Ptr< EthIntfStatusLocalDir > ethIntfStatusLocalDirFactory( Name name ) {
   return new EthIntfStatusLocalDir( name );
}

} // namespace Interface
