#include <ostel/EthAddr.h>

#include <charconv>

namespace Ostel {

EthAddr::EthAddr( Kiv::String8 const & text ) : EthAddr( Kiv::strepToValue< EthAddr >( text ) ) {}

Eui64 EthAddr::eui64() const {
   auto const & b = bytes;
   return { b[ 0 ], b[ 1 ], b[ 2 ], 0xff, 0xfe, b[ 3 ], b[ 4 ], b[ 5 ] };
}

void appendStrep( std::string & out, EthAddr const & address ) {
   constexpr char digits[] = "0123456789abcdef";
   for( U8 byte : address.bytes ) {
      out += digits[ byte >> 4 ];
      out += digits[ byte & 15 ];
      out += ':';
   }
   out.pop_back();
}

void sequenceToValue( Kiv::String8::IteratorConst & at, Kiv::String8::IteratorConst const & end,
                      EthAddr * address ) {
   Kiv::needString( at, end, " " );
   EthAddr read;
   for( U8 & byte : read.bytes ) {
      if( &byte != read.bytes.data() ) Kiv::needString( at, end, ":" );
      if( end - at < 2 || std::from_chars( at, at + 2, byte, 16 ).ptr != at + 2 )
         Kiv::throwRangeException( "expected an Ethernet address" );
      at += 2;
   }
   *address = read;
}

void write( Kiv::NboAttrLog::Out & out, EthAddr const & address ) {
   std::ranges::copy( address.bytes, out.buffer().claim( address.bytes.size() ) );
}

void read( Kiv::NboAttrLog::In & in, EthAddr & address ) {
   std::ranges::copy( in.nextBytes( address.bytes.size() ), address.bytes.begin() );
}

} // namespace Ostel
