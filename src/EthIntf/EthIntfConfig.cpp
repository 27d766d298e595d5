#include <EthIntf/Config.h>

namespace Interface {

using X = EthIntfConfig;
using N = X::NotifieeConst;
using namespace Kiv;

namespace {

constexpr Rows rows{ overridable( std::array{
   stored< &X::addr, &X::addrIs, &N::onAddr >( 386 ),
   stored< &X::linkUpDebouncePeriod, &X::linkUpDebouncePeriodIs, &N::onLinkUpDebouncePeriod >(
      387 ),
   stored< &X::linkDownDebouncePeriod, &X::linkDownDebouncePeriodIs, &N::onLinkDownDebouncePeriod >(
      388 ),
   constant< &X::defaultDebouncePeriod >().with( 389 ), constant< &X::defaultL2Mtu >().with( 390 ),
   stored< &X::l2Mtu, &X::l2MtuIs, &N::onL2Mtu >( 391 ) } ) };

} // namespace

constinit TypeInfo const X::typeInfo =
   entityInfo< X, Ostel::IntfId >( rows, kivInitEthIntf, { "intfId" } );

Ptr< X > ethIntfConfigFactory( Ostel::IntfId intfId ) { return new X( intfId ); }

void X::addrIs( Ostel::EthAddr const & v ) { set( rows[ "addr" ], addr_, v ); }
void X::linkUpDebouncePeriodIs( U32 v ) {
   set( rows[ "linkUpDebouncePeriod" ], linkUpDebouncePeriod_, v );
}
void X::linkDownDebouncePeriodIs( U32 v ) {
   set( rows[ "linkDownDebouncePeriod" ], linkDownDebouncePeriod_, v );
}
void X::l2MtuIs( U32 v ) { set( rows[ "l2Mtu" ], l2Mtu_, v ); }

} // namespace Interface
