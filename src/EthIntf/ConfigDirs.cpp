#include <EthIntf/ConfigDirs.h>

namespace Interface {

using namespace Kiv;

namespace {

constexpr auto key = &IntfConfig::intfId;
template< class X > using On = typename X::NotifieeConst;

constexpr Rows portConfigs{ std::array{
   owned< EthPhyIntfConfigDir, EthPhyIntfConfig, key, &On< EthPhyIntfConfigDir >::onIntfConfig >(
      386, "intfConfig" ) } };
constexpr Rows configs{ std::array{
   references< EthIntfConfigDir, EthIntfConfig, key, &On< EthIntfConfigDir >::onIntfConfig >(
      386, "intfConfig" ) } };
constexpr Rows allPortConfigs{
   std::array{ references< AllEthPhyIntfConfigDir, EthPhyIntfConfig, key,
                           &On< AllEthPhyIntfConfigDir >::onIntfConfig >( 386, "intfConfig" ) } };

template< class X, std::size_t n > constexpr TypeInfo dirInfo( Rows< n > const & rows ) {
   return entityInfo< X, Name >( rows, kivInitEthIntf, { "name" } )
      .withDefaultCollection( "intfConfig" );
}

} // namespace

constinit TypeInfo const EthPhyIntfConfigDir::typeInfo =
   dirInfo< EthPhyIntfConfigDir >( portConfigs );
constinit TypeInfo const EthIntfConfigDir::typeInfo = dirInfo< EthIntfConfigDir >( configs );
constinit TypeInfo const AllEthPhyIntfConfigDir::typeInfo =
   dirInfo< AllEthPhyIntfConfigDir >( allPortConfigs );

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
