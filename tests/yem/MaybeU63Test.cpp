/*
 * Checks a counter of 63 bits whose top bit says that there is no value. Each case goes through
 * text and through the log; then come equality, the death of a process that asks for a missing
 * value, and the type's use by name.
 */
#include <yem/MaybeU63.h>

#include <gtest/gtest.h>

using Yem::MaybeU63;

namespace {

TEST( MaybeU63, PrintsReadsAndTravels ) {
   struct {
      MaybeU63 counter;
      char const * text;
   } const cases[] = { { {}, "0" },
                       { 42, "42" },
                       { ( 1ull << 63 ) - 1, "9223372036854775807" },
                       { MaybeU63::none(), "None" },
                       { ~0ull, "None" } };
   for( auto const & [ counter, text ] : cases ) {
      SCOPED_TRACE( text );
      EXPECT_EQ( valueToStrep( counter ), text );
      EXPECT_EQ( Kiv::strepToValue< MaybeU63 >( text ), counter );
      EXPECT_EQ( counter.hasValue(), *text != 'N' );

      Kiv::Ptr out = new Kiv::NboAttrLog::Out;
      out << counter;
      Kiv::NboAttrLog::In in( out->buffer().view() );
      MaybeU63 received;
      read( in, received );
      // Compares the bits, since == takes all counters without a value for equal and would not
      // notice a change in them.
      EXPECT_EQ( received.word, counter.word );
      EXPECT_TRUE( in.rest().empty() );
   }
   // The last one is 2^64, one more than 64 bits can hold.
   for( char const * text : { "", "none", "Nonesuch", "-", "1.5", "18446744073709551616" } )
      EXPECT_THROW( Kiv::strepToValue< MaybeU63 >( text ), Kiv::RangeException ) << text;
}

TEST( MaybeU63, WithoutAValueEqualsOnlyItsLike ) {
   // The low bits are those of 5, but with the top bit set they count for nothing: it equals
   // none() and not 5.
   MaybeU63 none = MaybeU63::none(), otherBits = ( 1ull << 63 ) + 5;
   EXPECT_EQ( none, otherBits );
   EXPECT_NE( none, MaybeU63( 0 ) );
   EXPECT_NE( otherBits, MaybeU63( 5 ) );
   EXPECT_NE( MaybeU63( 4 ), MaybeU63( 5 ) );
   EXPECT_EQ( MaybeU63( 5 ).value(), 5 );
   EXPECT_DEATH( none.value(), "hasValue" );
}

TEST( MaybeU63, IsInTheRegistry ) {
   auto type = Kiv::KivType::typeNode( "Yem::MaybeU63" );
   ASSERT_EQ( type, MaybeU63::_fwkType() );
   EXPECT_EQ( type->genericIf( Kiv::String8( "None" ), true )->strRep(), "None" );
   // The registry also makes the value from a list that holds its number, not only from text.
   Kiv::GenericIfList seven{ Kiv::wrap( U64( 7 ) ) };
   EXPECT_EQ( type->genericIf( Kiv::GenericIf::List_( seven ).get(), false )->strRep(), "7" );
}

} // namespace
