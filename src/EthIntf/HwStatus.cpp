#include <EthIntf/HwStatus.h>

namespace Interface {

using namespace Kiv;

namespace {

using X = HwStatus;
using N = X::NotifieeConst;
constexpr Rows rows{
   stored< &X::timestampSupported, &X::timestampSupportedIs, &N::onTimestampSupported >( 258 ),
   stored< &X::dropsLogDirectionSupport, &X::dropsLogDirectionSupportIs,
           &N::onDropsLogDirectionSupport >( 259 ) };

} // namespace

constinit TypeInfo const HwStatus::typeInfo =
   entityInfo< HwStatus, Name >( rows, kivInitEthIntf, { "name" } );

void HwStatus::timestampSupportedIs( bool v ) { set( rows, timestampSupported_, v ); }
void HwStatus::dropsLogDirectionSupportIs( CongestionDropsLogDirection v ) {
   set( rows, dropsLogDirectionSupport_, v );
}

Ptr< HwStatus > hwStatusFactory( Name name ) { return new HwStatus( name ); }

} // namespace Interface
