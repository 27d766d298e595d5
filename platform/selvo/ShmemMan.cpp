#include <kiv/Module.h>
#include <selvo/ShmemMan.h>

namespace Selvo {

using X = ShmemMan;
using namespace Kiv;

namespace {

constexpr Rows rows{ std::array{ fixed< &X::baseName >( 258 ), fixed< &X::maxCounters >( 259 ) } };

constinit Module module{ typeList< X > };
ModuleStartup const startup( module );

} // namespace

constinit TypeInfo const X::typeInfo =
   entityInfo< X, Name, String8, U32 >( rows, kivInitSelvo, { "name", "baseName", "maxCounters" } );

X::ShmemMan( Name name, String8 baseName, U32 maxCounters )
   : EntityType( name ), baseName_( baseName ), maxCounters_( maxCounters ) {}

} // namespace Selvo

void kivInitSelvo() { Selvo::module.registerTypes(); }
