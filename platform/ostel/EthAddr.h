// An Ethernet (MAC) address. Its text is "00:1c:73:00:00:01".
#pragma once

#include <kiv/ValueClass.h>
#include <ostel/Module.h>

namespace Ostel {

using Eui64 = std::array< U8, 8 >;

class EthAddr : public Kiv::ValueClass< EthAddr, kivInitOstel > {
public:
   using Argument = Kiv::String8;
   static constexpr std::string_view argumentName = "stringValue";

   constexpr EthAddr() = default;
   constexpr explicit EthAddr( std::array< U8, 6 > const & b ) : bytes( b ) {}
   EthAddr( Kiv::String8 const & text );

   U8 byte( U8 index ) const { return bytes[ index ]; }
   // The same address with eight bytes: ff:fe is inserted in the middle.
   Eui64 eui64() const;

   friend constexpr bool operator==( EthAddr const & a, EthAddr const & b ) {
      return a.bytes == b.bytes;
   }

   std::array< U8, 6 > bytes{};
};

void appendStrep( std::string &, EthAddr const & );
void sequenceToValue( Kiv::String8::IteratorConst & at, Kiv::String8::IteratorConst const & end,
                      EthAddr * );
void write( Kiv::NboAttrLog::Out &, EthAddr const & );
void read( Kiv::NboAttrLog::In &, EthAddr & );
using Kiv::valueToStrep, Kiv::operator<<, Kiv::NboAttrLog::operator<<;

} // namespace Ostel
