#include <kiv/Value.h>

namespace Kiv::Values {

namespace {

// Part of the value: a field, or a view of one that the text form shows as well.
bool inText( Attribute const & attribute ) {
   return attribute.at || ( attribute.read && attribute.write );
}

bool isSingle( TypeInfo const & type ) { return std::ranges::count_if( type.own(), inText ) == 1; }

void printAttribute( std::string & out, Attribute const & attribute, void const * value ) {
   if( attribute.at ) attribute.stored->print( out, attribute.at( const_cast< void * >( value ) ) );
   else out += attribute.read( value, true )->strRep();
}

void parseAttribute( String8::IteratorConst & at, String8::IteratorConst const & end,
                     Attribute const & attribute, void * value ) {
   deserializeAttr( attribute.name, [ & ] {
      if( attribute.at ) attribute.stored->parse( at, end, attribute.at( value ) );
      else { // a flag within another field
         bool flag;
         sequenceToValue( at, end, &flag );
         attribute.write( value, wrap( flag ).get() );
      }
   } );
}

} // namespace

void print( std::string & out, TypeInfo const & type, void const * value ) {
   bool single = isSingle( type );
   if( !single ) ( ( out += "Value('" ) += type.name ) += "', ** {";
   char const * separator = "'";
   for( Attribute const & attribute : type.own() ) {
      if( !inText( attribute ) ) continue;
      if( !single ) ( ( out += separator ) += attribute.name ) += "': ";
      printAttribute( out, attribute, value );
      separator = ", '";
   }
   if( !single ) out += "})";
}

void parse( String8::IteratorConst & at, String8::IteratorConst const & end, TypeInfo const & type,
            void * value ) {
   if( isSingle( type ) ) {
      parseAttribute( at, end, *std::ranges::find_if( type.own(), inText ), value );
      return;
   }
   parseFields( at, end, type, [ & ]( std::string_view name ) {
      for( Attribute const & attribute : type.own() )
         if( attribute.name == name && inText( attribute ) ) {
            parseAttribute( at, end, attribute, value );
            return true;
         }
      return false;
   } );
}

void write( NboAttrLog::Out & out, TypeInfo const & type, void const * value ) {
   for( Attribute const & attribute : type.own() )
      if( attribute.at )
         attribute.stored->write( out, attribute.at( const_cast< void * >( value ) ) );
}

void read( NboAttrLog::In & in, TypeInfo const & type, void * value ) {
   for( Attribute const & attribute : type.own() )
      if( attribute.at ) attribute.stored->read( in, attribute.at( value ) );
}

} // namespace Kiv::Values
