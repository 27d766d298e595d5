#include <kiv/Module.h>
#include <yem/MaybeU63.h>

namespace {

constinit Kiv::Module module{ Kiv::typeList< Yem::MaybeU63 > };
Kiv::ModuleStartup const startup( module );

} // namespace

void kivInitYem() { module.registerTypes(); }

namespace Yem {

void appendStrep( std::string & out, MaybeU63 counter ) {
   if( counter.hasValue() ) Kiv::appendStrep( out, counter.word );
   else out += "None";
}

void sequenceToValue( Kiv::String8::IteratorConst & at, Kiv::String8::IteratorConst const & end,
                      MaybeU63 * counter ) {
   Kiv::needString( at, end, " " );
   if( at != end && *at == 'N' ) {
      Kiv::needString( at, end, "None" );
      *counter = MaybeU63::none();
   } else {
      Kiv::sequenceToValue( at, end, &counter->word );
   }
}

} // namespace Yem
