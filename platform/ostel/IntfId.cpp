#include <ostel/IntfId.h>

#include <charconv>
#include <optional>

namespace Ostel {

namespace {

using Generic = GenericIntfId;

struct Family {
   std::string_view name;
   U8 typeId, subType;
};
constexpr Family families[] = { { "Ethernet", Generic::ethernet, 0 },
                                { "Unconnected", Generic::ethernet, 1 },
                                { "Management", Generic::management, 0 },
                                { "Internal", Generic::internal, 0 } };

constexpr IntfId word( U32 upper, U32 typeId, U32 subType, U32 numbers, U32 parts ) {
   return IntfId( U64( upper ) << 32 | typeId << 29 | subType << 28 | numbers << 26 | parts );
}

// Takes a number, written without leading zeros, off the front.
std::optional< U32 > takeNumber( std::string_view & text ) {
   U32 number;
   auto [ end, error ] = std::from_chars( text.data(), text.data() + text.size(), number );
   std::size_t length = end - text.data();
   if( error != std::errc() || ( length > 1 && text[ 0 ] == '0' ) ) return {};
   text.remove_prefix( length );
   return number;
}

std::optional< IntfId > fromName( std::string_view name ) {
   if( name.empty() ) return IntfId();
   auto family =
      std::ranges::find_if( families, [ & ]( auto & f ) { return name.starts_with( f.name ); } );
   if( family == std::end( families ) ) return {};

   std::string_view rest = name.substr( family->name.size() );
   std::array< U32, 3 > parts; // in the order of the name
   U32 count = 0, upper = 0;
   do {
      if( count ) rest.remove_prefix( 1 );
      auto number = takeNumber( rest );
      if( !number || count == parts.size() ) return {};
      parts[ count++ ] = *number;
   } while( rest.starts_with( '/' ) );

   if( family->typeId == Generic::internal ) {
      upper = parts[ --count ];
      if( count > 1 || upper > 0xffff ) return {};
   } else if( rest.starts_with( '.' ) ) {
      rest.remove_prefix( 1 );
      upper = takeNumber( rest ).value_or( 0 );
      if( !upper ) return {};
   }
   if( !rest.empty() ) return {};

   U32 packed = 0;
   for( U32 i = 0; i < count; ++i ) {
      if( parts[ i ] >> Generic::widths[ count ] ) return {};
      packed = packed << Generic::widths[ count ] | parts[ i ];
   }
   return word( upper, family->typeId, family->subType, count, packed );
}

using Buffer = std::array< char, 48 >; // has room for every name

// Nothing for a number that no name gives.
std::optional< std::string_view > nameOf( IntfId id, Buffer & buffer ) {
   if( !id ) return "";
   auto family = std::ranges::find_if( families, [ & ]( auto & f ) {
      return f.typeId == Generic::typeId( id ) && f.subType == Generic::subType( id );
   } );
   if( family == std::end( families ) ) return {};

   char * end = std::ranges::copy( family->name, buffer.data() ).out;
   auto add = [ & ]( std::string_view separator, U32 number ) {
      end = std::ranges::copy( separator, end ).out;
      end = std::to_chars( end, buffer.data() + buffer.size(), number ).ptr;
   };
   U8 const numbers = Generic::numbers( id );
   U32 const upper = Generic::part( id, 0 );
   for( U8 i = numbers; i > 0; --i ) add( i == numbers ? "" : "/", Generic::part( id, i ) );
   if( family->typeId == Generic::internal ) add( numbers ? "/" : "", upper );
   else if( upper ) add( ".", upper );

   std::string_view name( buffer.data(), end );
   if( fromName( name ) != id ) return {};
   return name;
}

} // namespace

void IntfId::handleInitialized( Kiv::String8 const & name ) {
   auto id = fromName( name );
   if( !id ) Kiv::throwRangeException( "no interface name: " + std::string( name ) );
   *this = *id;
}

Kiv::String8 IntfId::stringValue() const {
   Buffer buffer;
   if( auto name = nameOf( *this, buffer ) ) return *name;
   return std::to_string( intfId );
}

Kiv::String8 IntfId::shortName() const {
   std::string name( stringValue() );
   auto isDigit = []( char c ) { return c >= '0' && c <= '9'; };
   std::size_t const letters = std::ranges::find_if( name, isDigit ) - name.begin();
   if( letters > 2 ) name.erase( 2, letters - 2 );
   return name;
}

void appendStrep( std::string & out, IntfId id ) {
   Buffer buffer;
   if( auto name = nameOf( id, buffer ) ) Kiv::appendStrep( out, Kiv::String8( *name ) );
   else Kiv::appendStrep( out, id.intfId );
}

void sequenceToValue( Kiv::String8::IteratorConst & at, Kiv::String8::IteratorConst const & end,
                      IntfId * id ) {
   Kiv::needString( at, end, " " );
   if( at != end && *at == '\'' ) {
      Kiv::String8 name;
      Kiv::sequenceToValue( at, end, &name );
      id->handleInitialized( name );
   } else {
      Kiv::sequenceToValue( at, end, &id->intfId );
   }
}

IntfId GenericIntfId::typeIdIs( IntfId id, U8 typeId ) {
   if( typeId > 7 ) Kiv::throwRangeException( "GenericIntfId::typeId > 7 not allowed" );
   return IntfId( ( id.intfId & ~( 7ull << 29 ) ) | U64( typeId ) << 29 );
}

IntfId GenericIntfId::partIs( IntfId id, U8 index, U32 part ) {
   if( index == 0 ) return IntfId( U64( part ) << 32 | static_cast< U32 >( id.intfId ) );
   unsigned width = widths[ numbers( id ) ];
   if( index > numbers( id ) || part >> width )
      Kiv::throwRangeException( "GenericIntfId::part does not fit" );
   unsigned shift = ( index - 1 ) * width;
   U64 mask = ( 1ull << width ) - 1;
   return IntfId( ( id.intfId & ~( mask << shift ) ) | U64( part ) << shift );
}

// --- attributes

namespace {

using namespace Kiv;

constexpr std::array identifier = numbered(
   2, derived< &IntfId::stringValue >(), derived< &IntfId::shortName >(),
   operation< &IntfId::handleInitialized >( AttributeKind::operation, "stringValue" ),
   constant< &IntfId::defaultAttribute >(), field< &IntfId::intfId >(),
   constant< &IntfId::emptyIntfId >(), operation< &IntfId::hash >( AttributeKind::operation ) );

constexpr auto function = AttributeKind::function;
constexpr std::array generic =
   numbered( 130, operation< &Generic::typeId >( function, "intfId" ),
             operation< &Generic::typeIdIs >( function, "intfId", "typeId" ),
             operation< &Generic::part >( function, "intfId", "index" ),
             operation< &Generic::partIs >( function, "intfId", "index", "part" ),
             operation< &Generic::parts >( function, "intfId" ),
             operation< &Generic::subType >( function, "intfId" ) );

} // namespace

constinit Attributes const IntfId::attributes = identifier;
constinit Attributes const GenericIntfId::attributes = generic;

} // namespace Ostel
