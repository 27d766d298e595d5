// A counter that not every device has: a number below 2^63, or none.
#pragma once

#include <kiv/ValueClass.h>

void kivInitYem();

namespace Yem {

class MaybeU63 : public Kiv::ValueClass< MaybeU63, kivInitYem > {
public:
   using Argument = U64;
   static constexpr std::string_view argumentName = "value";

   constexpr MaybeU63() = default;
   // Has no value if the number is 2^63 or more.
   constexpr MaybeU63( U64 number ) : word( number ) {}
   static constexpr MaybeU63 none() { return noValue; }

   constexpr bool hasValue() const { return !( word & noValue ); }
   U64 value() const {
      if( !hasValue() ) Kiv::assertionFailed( "hasValue()", "Yem::MaybeU63::value" );
      return word;
   }

   friend constexpr bool operator==( MaybeU63 a, MaybeU63 b ) {
      return a.word == b.word || !( a.hasValue() || b.hasValue() );
   }

   U64 word = 0; // as it is sent; without a value only the top bit matters

private:
   static constexpr U64 noValue = 1ull << 63;
};

void appendStrep( std::string &, MaybeU63 );
void sequenceToValue( Kiv::String8::IteratorConst & at, Kiv::String8::IteratorConst const & end,
                      MaybeU63 * );
inline void write( Kiv::NboAttrLog::Out & out, MaybeU63 counter ) { write( out, counter.word ); }
inline void read( Kiv::NboAttrLog::In & in, MaybeU63 & counter ) { counter.word = in.nextU64(); }
using Kiv::valueToStrep, Kiv::operator<<, Kiv::NboAttrLog::operator<<;

} // namespace Yem
