// The bytes of one record of each kind. In groups: the length of the rest; entity, attribute,
// whether the payload's length varies, its length if not, announcement word, 0; token 1, payload,
// token 3.
#include "Link.h"

using namespace Interface;
using namespace Kiv;
using NboAttrLog::Link;

namespace {

std::string hex( std::string_view bytes ) {
   std::set< std::size_t > const groups{ 4, 12, 16, 17, 21, 25, 26, 27, bytes.size() - 1 };
   std::string text;
   for( std::size_t i = 0; i < bytes.size(); ++i ) {
      char digits[ 3 ];
      std::snprintf( digits, sizeof digits, "%02x", static_cast< unsigned char >( bytes[ i ] ) );
      if( groups.contains( i ) ) text += ' ';
      text += digits;
   }
   return text;
}

TEST( AttrLogRecord, bytes ) {
   Link link;
   Ptr ports = new EthPhyIntfConfigDir( "p" );
   Ptr refs = new EthIntfConfigDir( "r" );
   Ptr global = new EthPhyIntfGlobalDefaultConfigDir( "g" );
   Ptr< EthPhyIntfConfig > port;
   link[ Link::a ].mount( refs );
   link[ Link::a ].mount( global );
   link.drain();
   link.records( Link::a );
   struct {
      char const * what;
      std::function< void() > act;
      std::vector< std::string > records;
   } const table[] = {
      { "a directory",
        [ & ] { link[ Link::a ].mount( ports ); },
        { "00000072 0000000100000000 00000088 01 00000000 00000000 00 01 "
          "01" // types, then an empty name
          "0000001e496e746572666163653a3a457468506879496e7466436f6e666967446972"
          "0000001c496e746572666163653a3a496e7466436f6e66696744697242617365"
          "00000000"
          "03"
          "000000050000000170" // constructor arguments
          "04"
          "0000000d00000000 03",
          "0000001c 0000000d00000000 00000087 00 00000004 00000000 00 01 00000002 03",
          "0000001d 0000000d00000000 00000089 01 00000000 00000000 00 01 0000010200 03",
          "0000001d 0000000d00000000 00000089 01 00000000 00000000 00 01 0000010202 03",
          "0000001d 0000000d00000000 00000089 01 00000000 00000000 00 01 0000018200 03",
          "0000001d 0000000d00000000 00000089 01 00000000 00000000 00 01 0000018202 03",
          "0000001c 0000000d00000000 00000087 00 00000004 00000000 00 01 00000001 03" } },
      { "a member",
        [ & ] { port = ports->intfConfigIs( "Ethernet1" ); },
        { "00000028 0000000d00000000 00000182 01 00000000 00000097 00 01 "
          "00000000040000010000001100000000 03" } },
      { "a flag",
        [ & ] { port->advertisedModesConfiguredLocalIs( true ); },
        { "00000019 0000001100000000 0000020c 00 00000001 00000000 00 01 01 03" } },
      { "a number",
        [ & ] { port->l2MtuIs( 9000 ); },
        { "0000001c 0000001100000000 00000187 00 00000004 00000000 00 01 00002328 03" } },
      { "an enumeration",
        [ & ] { port->linkModeLocalIs( linkModeForced10GbpsFull ); },
        { "0000001c 0000001100000000 00000203 01 00000000 00000000 00 01 00000009 03" } },
      { "a text",
        [ & ] { port->descriptionIs( "up" ); },
        { "0000001e 0000001100000000 00000104 01 00000000 00000000 00 01 000000027570 03" } },
      { "a value",
        [ & ] { port->addrIs( Ostel::EthAddr( "00:1c:73:00:00:01" ) ); },
        { "0000001e 0000001100000000 00000182 01 00000000 00000000 00 01 001c73000001 03" } },
      { "a member value",
        [ & ] { port->requestorIs( "cli", true ); },
        { "00000020 0000001100000000 00000110 01 00000000 00000000 00 01 00000003636c6901 03" } },
      { "its removal",
        [ & ] { port->requestorDel( "cli" ); },
        { "0000001f 0000001100000000 fffffef0 01 00000000 00000000 00 01 00000003636c69 03" } },
      { "a reference",
        [ & ] { port->defaultConfigIs( port ); },
        { "00000020 0000001100000000 00000103 01 00000000 00000000 00 01 0000001100000000 03" } },
      { "none",
        [ & ] { port->defaultConfigIs( nullptr ); },
        { "00000020 0000001100000000 00000103 01 00000000 00000000 00 01 0000000000000000 03" } },
      { "a reference as a member",
        [ & ] { refs->intfConfigIs( port ); },
        { "00000020 0000000500000000 00000182 01 00000000 00000000 00 01 0000001100000000 03" } },
      { "its removal",
        [ & ] { refs->intfConfigDel( "Ethernet1" ); },
        { "00000020 0000000500000000 fffffe7e 01 00000000 00000000 00 01 0000000004000001 03" } },
      { "a member's removal",
        [ & ] { ports->intfConfigDel( "Ethernet1" ); },
        { "00000020 0000000d00000000 fffffe7e 01 00000000 00000000 00 01 0000000004000001 03" } },
      { "its end",
        [ & ] { port = nullptr; },
        { "00000018 0000001100000000 00000005 01 00000000 00000000 00 01 03" } },
      { "a double",
        [ & ] { global->congestionDropsLogIntervalIs( 1.5 ); },
        { "00000020 0000000900000000 00000102 01 00000000 00000000 00 01 3ff8000000000000 03" } },
      { "a member by enumeration",
        [ & ] { global->xcvrModeConfigIs( qsfp ); },
        { "00000024 0000000900000000 00000103 01 00000000 00000097 00 01 000000000000001500000000 "
          "03" } },
   };
   for( auto const & row : table ) {
      row.act();
      link.drain();
      std::vector< std::string > records;
      for( auto const & record : link.records( Link::a ) ) records.push_back( hex( record.bytes ) );
      EXPECT_EQ( records, row.records ) << row.what;
   }
}

} // namespace
