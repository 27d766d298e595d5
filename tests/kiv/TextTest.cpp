#include "Reflect.h"

#include <EthIntf.h>

#include <cmath>

using namespace Kiv;
using namespace Interface;

namespace {

template< class T > void expectRoundTrip( std::initializer_list< T > values ) {
   for( T const & value : values )
      EXPECT_EQ( strepToValue< T >( valueToStrep( value ) ), value ) << valueToStrep( value );
}

TEST( Text, everyValueReadsBackAsPrinted ) {
   expectRoundTrip< bool >( { false, true } );
   expectRoundTrip< U8 >( { 0, 255 } );
   expectRoundTrip< U64 >( { 0, 1ull << 63, ~0ull } );
   expectRoundTrip< double >( { 0, -0.1, 1e300, 5e-324, 65535.5, INFINITY } );
   expectRoundTrip< String8 >( { "", "plain", "it's", "back\\slash", "'", "\\'", "a\nb", "\xc3\xa9",
                                 std::string_view( "\0x", 2 ) } );
   expectRoundTrip< EthSpeed >( { speedUnknown, speed10Gbps } );
   Array< EthSpeed, Dot1pIndex, 2 > speeds;
   speeds.elementIs( 1, speed10Gbps );
   expectRoundTrip( { speeds } );
   expectRoundTrip( { EthFecAdvertisement( { true, false } ) } );
}

TEST( Text, numbersKeepTheLowBitsThatFit ) {
   struct {
      char const * text;
      U64 all;
      U16 low;
   } const cases[] = { { "65536", 65536, 0 },
                       { " \t\n65535", 65535, 65535 },
                       { "-1", ~0ull, 65535 },
                       { "-9223372036854775808", 1ull << 63, 0 } };
   for( auto const & c : cases ) {
      EXPECT_EQ( strepToValue< U64 >( c.text ), c.all ) << c.text;
      EXPECT_EQ( strepToValue< U16 >( c.text ), c.low ) << c.text;
   }
}

TEST( Text, refusesWhatIsNoSuchToken ) {
   for( char const * text : { "", " ", "x", "-", "--1", "+1", "18446744073709551616",
                              "-9223372036854775809", "1 ", "1x" } )
      EXPECT_THROW( strepToValue< U64 >( text ), RangeException ) << text;
   for( char const * text : { "", "true", "Fals", "1", "Truer" } )
      EXPECT_THROW( strepToValue< bool >( text ), RangeException ) << text;
   for( char const * text : { "", "bare", "'open", "'open\\'", "'open\\", "'a'b" } )
      EXPECT_THROW( strepToValue< String8 >( text ), RangeException ) << text;
   for( char const * text : { "", "x", "1.5s" } )
      EXPECT_THROW( strepToValue< double >( text ), RangeException ) << text;
}

TEST( Text, isTakenAsPeopleTypeIt ) {
   struct {
      KivType * type;
      char const *input, *read; // as it prints, or the error
   } const cases[] = { { typeOf< U32 >(), "9214", "9214" },
                       { typeOf< U32 >(), "many", "no U32: many; expected a number" },
                       { typeOf< U32 >(), "4294967296", "no U32: 4294967296; it does not fit" },
                       { typeOf< U8 >(), "-1", "no U8: -1; it does not fit" },
                       { typeOf< EthPortId >(), "65536", "no EthPortId: 65536; it does not fit" },
                       { typeOf< U64 >(), "18446744073709551615", "18446744073709551615" },
                       { typeOf< U64 >(), "-1", "no U64: -1; it does not fit" },
                       { typeOf< double >(), "0.5", "0.5" },
                       { typeOf< double >(), "9007199254740993", "9007199254740992" },
                       { typeOf< String8 >(), "007", "'007'" },
                       { typeOf< bool >(), "True", "True" },
                       { typeOf< String8 >(), "server room", "'server room'" },
                       { typeOf< String8 >(), "it's", "'it\\'s'" },
                       { typeOf< String8 >(), "'quoted'", "'quoted'" },
                       { typeOf< String8 >(), "", "''" },
                       { typeOf< Ostel::IntfId >(), "Ethernet3/1", "'Ethernet3/1'" },
                       { typeOf< Ostel::EthAddr >(), "02:00:00:00:00:01", "02:00:00:00:00:01" },
                       { typeOf< EthDuplex >(), "duplexFull", "'duplexFull'" },
                       { typeOf< EthDuplex >(), "'duplexFull'", "'duplexFull'" },
                       { typeOf< EthPhyIntfConfig >(), "ports/Ethernet1",
                         "no EthPhyIntfConfig: ports/Ethernet1; "
                         "the global directory has no such entity" },
                       { typeOf< EthPhyIntfConfig >(), "None",
                         "no EthPhyIntfConfig: None; the global directory has no such entity" },
                       { typeOf< EthDuplex >(), "full",
                         "no EthDuplex: full; there are duplexUnknown duplexHalf duplexFull" } };
   for( auto const & c : cases ) {
      String8 read;
      std::string error = errorOf( [ & ] { read = c.type->fromInput( c.input )->strRep(); } );
      EXPECT_EQ( error == "no error" ? std::string( read ) : error, c.read ) << c.input;
   }
}

TEST( Text, patternsTakeAnyBlanksWhereTheyHaveOne ) {
   struct {
      char const *text, *pattern;
      int consumed; // or -1, when refused
   } const cases[] = { { "a b", "a b", 3 }, { "ab", "a b", 2 }, { "a \t\r\n b", "a b", 7 },
                       { " a", "a", -1 },   { "  ", " ", 2 },   { "", " ", 0 },
                       { "a", "ab", -1 },   { "a b", "ab", -1 } };
   for( auto const & c : cases ) {
      String8 text( c.text );
      auto at = text.begin();
      int consumed = -1;
      try {
         needString( at, text.end(), c.pattern );
         consumed = at - text.begin();
      } catch( RangeException const & ) {
      }
      EXPECT_EQ( consumed, c.consumed ) << '"' << c.text << "\" by \"" << c.pattern << '"';
   }
}

TEST( Text, formatHasNoLimit ) {
   std::string longText( 100000, 'x' );
   EXPECT_EQ( format( "%s%d", longText.c_str(), 7 ), longText + '7' );
}

} // namespace
