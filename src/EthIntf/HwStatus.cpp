#include <EthIntf/HwStatus.h>

namespace Interface {

using X = HwStatus;
using N = X::NotifieeConst;
using namespace Kiv;

namespace {

constexpr Rows rows{ std::array{
   stored< &X::timestampSupported, &X::timestampSupportedIs, &N::onTimestampSupported >( 258 ),
   stored< &X::dropsLogDirectionSupport, &X::dropsLogDirectionSupportIs,
           &N::onDropsLogDirectionSupport >( 259 ) } };

} // namespace

constinit TypeInfo const X::typeInfo = entityInfo< X, Name >( rows, kivInitEthIntf, { "name" } );

void X::timestampSupportedIs( bool v ) {
   set( rows[ "timestampSupported" ], timestampSupported_, v );
}
void X::dropsLogDirectionSupportIs( CongestionDropsLogDirection v ) {
   set( rows[ "dropsLogDirectionSupport" ], dropsLogDirectionSupport_, v );
}

Ptr< X > hwStatusFactory( Name name ) { return new X( name ); }

} // namespace Interface
