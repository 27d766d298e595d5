/*
 * Makes a six-byte address and a name of at most 150 bytes from text and from the log that an Out
 * writes and an In reads, and expects a Kiv::RangeException for what has the wrong form or length.
 */
#include <ostel/EthAddr.h>
#include <ostel/NamespaceName.h>

#include <gmock/gmock.h>

using namespace Ostel;

namespace {

TEST( EthAddr, HasSixBytes ) {
   EthAddr address( "00:1C:73:00:ab:01" );
   EXPECT_EQ( address, EthAddr( { 0, 0x1c, 0x73, 0, 0xab, 1 } ) );
   EXPECT_EQ( address.byte( 1 ), 0x1c );
   EXPECT_EQ( valueToStrep( address ), "00:1c:73:00:ab:01" );
   EXPECT_EQ( valueToStrep( EthAddr() ), "00:00:00:00:00:00" );
   // The bytes ff fe go in after the third one. The first byte stays 0, without the bit that IPv6
   // interface identifiers invert.
   EXPECT_THAT( address.eui64(), testing::ElementsAre( 0, 0x1c, 0x73, 0xff, 0xfe, 0, 0xab, 1 ) );

   Kiv::Ptr out = new Kiv::NboAttrLog::Out;
   out << address;
   // The view holds chars: where they are signed, the byte ab is -85 and would not equal the int
   // 171.
   EXPECT_THAT( out->buffer().view(), testing::ElementsAre( 0, 0x1c, 0x73, 0, char( 0xab ), 1 ) );
   Kiv::NboAttrLog::In in( out->buffer().view() );
   EthAddr received;
   read( in, received );
   EXPECT_EQ( received, address );

   for( char const * text :
        { "", "00", "00:1c:73:00:ab", "00:1c:73:00:ab:", "00:1c:73:00:ab:1", "0:1c:73:00:ab:01",
          "00:1c:73:00:ab:01:02", "00:1c:73:00:ab:0g", "00-1c-73-00-ab-01", "00:-c:73:00:ab:01" } )
      EXPECT_THROW( EthAddr{ text }, Kiv::RangeException ) << text;
}

TEST( NamespaceName, HasAtMost150Bytes ) {
   std::string const longest( 150, 'n' );
   EXPECT_EQ( NamespaceName( longest ).bytes, longest );

   auto message = [] {
      return testing::Property( &std::exception::what,
                                testing::StrEq( "NamespaceName::bytes > 150 not allowed" ) );
   };
   EXPECT_THAT( [ & ] { NamespaceName{ longest + 'n' }; },
                testing::Throws< Kiv::RangeException >( message() ) );

   Kiv::Ptr out = new Kiv::NboAttrLog::Out;
   // A String8 takes the 151 bytes that a NamespaceName refuses, so here the reading end has to
   // stop them.
   out << Kiv::String8( longest + 'n' );
   Kiv::NboAttrLog::In in( out->buffer().view() );
   NamespaceName received( "old" );
   EXPECT_THAT( [ & ] { read( in, received ); },
                testing::Throws< Kiv::RangeException >( message() ) );
   // A read that throws leaves the old value as it was.
   EXPECT_EQ( received, NamespaceName( "old" ) );
}

} // namespace
