#include <interface/IntfConfigDir.h>

namespace Interface {

constinit Kiv::Attributes const IntfConfigRequestFields::attributes =
   Kiv::fields< &IntfConfigRequestFields::intfId, &IntfConfigRequestFields::requestor >;

using X = IntfConfigDirBase;
using namespace Kiv;

namespace {

constexpr Rows rows{ std::array{
   values< X, IntfConfigRequest const &, bool, &X::intfConfigRequestIs, &X::intfConfigRequestDel,
           &X::NotifieeConst::onIntfConfigRequest, &X::intfConfigRequestNotify >(
      258, "intfConfigRequest" ) } };

} // namespace

constinit TypeInfo const X::typeInfo = entityInfo< X, Name >( rows, kivInitInterface, { "name" } );

X::IntfConfigDirBase( Name name )
   : EntityType( name ), intfConfigRequest_( *this, rows[ "intfConfigRequest" ] ) {}

void X::intfConfigRequestIs( IntfConfigRequest const & request, bool v ) {
   intfConfigRequest_.is( request, v );
}
bool X::intfConfigRequestDel( IntfConfigRequest const & request ) {
   return intfConfigRequest_.del( request );
}

} // namespace Interface
