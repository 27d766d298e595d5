#include <interface/IntfConfigDir.h>

namespace Interface {

constinit Kiv::Attributes const IntfConfigRequestFields::attributes =
   Kiv::fields< &IntfConfigRequestFields::intfId, &IntfConfigRequestFields::requestor >;

using namespace Kiv;

namespace {

using X = IntfConfigDirBase;
constexpr Rows rows{
   values< &X::intfConfigRequestIs, &X::intfConfigRequestDel,
           &X::NotifieeConst::onIntfConfigRequest, &X::intfConfigRequestNotify >( 258 ) };

} // namespace

constinit TypeInfo const IntfConfigDirBase::typeInfo =
   entityInfo< IntfConfigDirBase, Name >( rows, kivInitInterface, { "name" } );

IntfConfigDirBase::IntfConfigDirBase( Name name )
   : EntityType( name ), intfConfigRequest_( *this, rows[ "intfConfigRequest" ] ) {}

void IntfConfigDirBase::intfConfigRequestIs( IntfConfigRequest const & request, bool v ) {
   intfConfigRequest_.is( request, v );
}
bool IntfConfigDirBase::intfConfigRequestDel( IntfConfigRequest const & request ) {
   return intfConfigRequest_.del( request );
}

} // namespace Interface
