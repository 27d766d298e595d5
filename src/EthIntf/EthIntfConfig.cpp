#include <EthIntf/EthIntfConfig.h>

namespace Interface {

using namespace Kiv;

namespace {

using X = EthIntfConfig;
using N = X::NotifieeConst;
constexpr Rows rows{ overridable(
   stored< &X::addr, &X::addrIs, &N::onAddr >( 386 ),
   stored< &X::linkUpDebouncePeriod, &X::linkUpDebouncePeriodIs, &N::onLinkUpDebouncePeriod >(
      387 ),
   stored< &X::linkDownDebouncePeriod, &X::linkDownDebouncePeriodIs, &N::onLinkDownDebouncePeriod >(
      388 ),
   constant< &X::defaultDebouncePeriod >().with( 389 ), constant< &X::defaultL2Mtu >().with( 390 ),
   stored< &X::l2Mtu, &X::l2MtuIs, &N::onL2Mtu >( 391 ) ) };

} // namespace

constinit TypeInfo const EthIntfConfig::typeInfo =
   entityInfo< EthIntfConfig, Ostel::IntfId >( rows, kivInitEthIntf, { "intfId" } );

Ptr< EthIntfConfig > ethIntfConfigFactory( Ostel::IntfId intfId ) {
   return new EthIntfConfig( intfId );
}

void EthIntfConfig::addrIs( Ostel::EthAddr const & v ) { set( rows, addr_, v ); }
void EthIntfConfig::linkUpDebouncePeriodIs( U32 v ) { set( rows, linkUpDebouncePeriod_, v ); }
void EthIntfConfig::linkDownDebouncePeriodIs( U32 v ) { set( rows, linkDownDebouncePeriod_, v ); }
void EthIntfConfig::l2MtuIs( U32 v ) { set( rows, l2Mtu_, v ); }

} // namespace Interface
