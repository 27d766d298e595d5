#include <kiv/Enumeration.h>

namespace Kiv::Enumerators {

void print( std::string & out, TypeInfo const & type, unsigned number ) {
   if( number < type.enumerators.size() ) {
      out += type.enumerators[ number ];
   } else {
      out += type.shortName();
      out += '(' + std::to_string( static_cast< int >( number ) ) + ')';
   }
}

unsigned instance( TypeInfo const & type, unsigned number ) {
   if( number >= type.enumerators.size() ) throwRangeException( type.shortName() );
   return number;
}

unsigned instance( TypeInfo const & type, String8 const & name ) {
   auto found = std::ranges::find( type.enumerators, std::string_view( name ) );
   if( found == type.enumerators.end() ) throwRangeException( type.shortName() );
   return found - type.enumerators.begin();
}

} // namespace Kiv::Enumerators
