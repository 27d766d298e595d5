// What single types of the link vocabulary do beyond what all values do.
#include "../kiv/Reflect.h"

#include <EthIntf.h>

#include <set>

using namespace Interface;
using Kiv::Op, Kiv::errorOf, Kiv::refused, Kiv::valueOf, Kiv::strepToValue, Kiv::wrap;

namespace {

// Builds T through its log-reading constructor, chosen by the StreamBogon tag. Nothing here checks
// that the log was used up, so a test that cares about length has to compare the bytes itself.
template< class T > T readBack( std::string_view log ) {
   Kiv::NboAttrLog::In in( log );
   return T( &in, Kiv::StreamBogon() );
}
// Gives the bytes a value puts in the log. They are copied into a string because the buffer goes
// away with out at the return.
template< class T > std::string log( T const & value ) {
   Kiv::Ptr< Kiv::NboAttrLog::Out > out = new Kiv::NboAttrLog::Out;
   EXPECT_EQ( &( out << value ), &out );
   return std::string( out->buffer().view() );
}
// Lays out each number as eight bytes, highest first: 26 becomes seven zero bytes and then 0x1a.
std::string words( std::initializer_list< U64 > numbers ) { // as they travel
   std::string bytes;
   for( U64 n : numbers )
      for( int shift = 56; shift >= 0; shift -= 8 ) bytes += static_cast< char >( n >> shift );
   return bytes;
}

TEST( Enumerations, haveTheirCompanions ) {
   EXPECT_EQ( EthSpeedInstance( 8 ), speed100Gbps );
   EXPECT_EQ( EthSpeedInstance( "speed10Gbps" ), speed10Gbps );
   EXPECT_EQ( errorOf( [] { EthSpeedInstance( 9 ); } ), "EthSpeed" );
   EXPECT_EQ( errorOf( [] { XcvrTypeInstance( 1 ); } ), "XcvrType" );
   // A number without an enumerator still prints, as the type's name with the number in
   // parentheses. Streaming does the same and leaves out the quotes that valueToStrep puts around
   // a name.
   EXPECT_EQ( Interface::stringValue( static_cast< EthSpeed >( 9 ) ), "EthSpeed(9)" );
   EXPECT_EQ( Interface::valueToStrep( linkUp ), "'linkUp'" );
   std::ostringstream out;
   out << xlge << static_cast< XcvrMode >( 2 );
   EXPECT_EQ( out.str(), "xlgeXcvrMode(2)" );
   Kiv::String8 text = "'directionNone' rest";
   // The parser takes the iterator by reference and stops right behind the closing quote: 13
   // letters and two quotes make 15, so " rest" is left for the caller. The null pointer only
   // selects the overload for the enumeration.
   auto at = text.begin();
   EXPECT_EQ( Interface::sequenceToValue( at, text.end(),
                                          static_cast< CongestionDropsLogDirection * >( nullptr ) ),
              2 );
   EXPECT_EQ( at - text.begin(), 15 );

   Kiv::Ptr value = EthDuplex_GenericIf_Is( duplexHalf, false );
   value->valIs( duplexFull );
   EXPECT_EQ( value->strRep(), "'duplexFull'" );
}

TEST( AutonegStatus, nestsItsAdvertisements ) {
   std::string const modes =
      "Value('Interface::EthLinkModeSet', ** {'mode10MbpsHalf': False, 'mode10MbpsFull': False, "
      "'mode100MbpsHalf': False, 'mode100MbpsFull': False, 'mode1GbpsHalf': False, "
      "'mode1GbpsFull': False, 'mode10GbpsFull': False, 'mode25GbpsFull': False, "
      "'mode40GbpsFull': False, 'mode50GbpsFull': False, 'mode100GbpsFull': False})";
   std::string const advertisement =
      "Value('Interface::AutonegAdvertisement', ** {'linkModes': " + modes +
      ", 'pause': 'pauseUnknown'})";
   std::string const text =
      "Value('Interface::AutonegStatus', ** {'mode': 'anegModeUnknown', 'state': "
      "'anegStateUnknown', 'speed': 'speedUnknown', 'duplex': 'duplexUnknown', 'fecEncoding': "
      "'fecEncodingUnknown', 'advertisement': " +
      advertisement + ", 'partnerAdvertisement': " + advertisement + "})";
   EXPECT_EQ( Interface::valueToStrep( AutonegStatus() ), text );
   std::ostringstream out;
   out << AutonegStatus();
   EXPECT_EQ( out.str(), text );

   std::string wrong = text;
   // The last "pauseUnknown" belongs to partnerAdvertisement, which is printed last; 12 is the
   // length of the replaced word. The error must then name the outer attribute, the inner one and
   // the enumeration, so that the place can be found in a nested text.
   wrong.replace( text.rfind( "pauseUnknown" ), 12, "pauseNever" );
   std::string error = errorOf( [ & ] { strepToValue< AutonegStatus >( wrong ); } );
   for( char const * part : { "partnerAdvertisement", "pause", "AutonegPause" } )
      EXPECT_NE( error.find( part ), std::string::npos ) << error;

   AutonegStatus status;
   status.mode = static_cast< AutonegMode >( 5 );
   std::string bytes = log( status );
   // Five enumerations of four bytes, then two advertisements of eleven one-byte flags and a
   // four-byte pause: 20 + 30 = 50. The bad mode is written without complaint and is refused only
   // when read back.
   EXPECT_EQ( bytes.size(), 5 * 4 + 2 * ( 11 + 4 ) );
   EXPECT_EQ( errorOf( [ & ] { readBack< AutonegStatus >( bytes ); } ), "AutonegMode" );
}

TEST( AutonegStatus, readingGivesACopy ) {
   Kiv::Ptr status = new AutonegStatus::GenericIf_( AutonegStatus(), false );
   Kiv::Ptr partner = read( *status, "partnerAdvertisement" );
   write( *partner, "pause", wrap( pauseTxOnly ) );
   // A reference into the value that status holds, so the later checks see the write-back without
   // fetching it again.
   AutonegStatus const & held = valueOf< AutonegStatus >( *status );
   EXPECT_EQ( held, AutonegStatus() );
   // Changing partner did not reach status; only writing the whole advertisement back does, and it
   // leaves the other advertisement alone.
   write( *status, "partnerAdvertisement", partner );
   EXPECT_EQ( held.partnerAdvertisement.pause, pauseTxOnly );
   EXPECT_EQ( held.advertisement.pause, pauseUnknown );
   EXPECT_NE( held, AutonegStatus() );
}

TEST( EthLinkModeSet, exclusive1GbpsFullLeavesOutTwoModes ) {
   using F = EthLinkModeSet;
   // Each row sets one other mode beside mode1GbpsFull. The 25 and 50 Gbps modes do not spoil
   // exclusiveness, all the others do. The first row names mode1GbpsFull itself and so tests it
   // alone.
   struct {
      bool F::*other;
      bool exclusive;
   } const cases[] = {
      { &F::mode1GbpsFull, true },    { &F::mode25GbpsFull, true },  { &F::mode50GbpsFull, true },
      { &F::mode10MbpsHalf, false },  { &F::mode10MbpsFull, false }, { &F::mode100MbpsHalf, false },
      { &F::mode100MbpsFull, false }, { &F::mode1GbpsHalf, false },  { &F::mode10GbpsFull, false },
      { &F::mode40GbpsFull, false },  { &F::mode100GbpsFull, false } };
   for( auto const & c : cases ) {
      EthLinkModeSet set;
      EXPECT_TRUE( !set );
      set.*c.other = true;
      EXPECT_FALSE( !set );
      set.mode1GbpsFull = true;
      EXPECT_EQ( set.exclusive1GbpsFull(), c.exclusive ) << set;
      // Without mode1GbpsFull the answer is false whatever else is set, including for 25 and 50
      // Gbps, which were tolerated a moment ago.
      set.mode1GbpsFull = false;
      EXPECT_FALSE( set.exclusive1GbpsFull() ) << set;
   }
   EXPECT_EQ( log( EthLinkModeSet::allCapsSet() ), std::string( 11, '\1' ) );
}

TEST( AutoNegCapBits, isOneWordWithNamedBits ) {
   auto parse = []( char const * fields ) {
      std::string text = std::string( "Value('Interface::AutoNegCapBits', ** {" ) + fields + "})";
      return strepToValue< AutoNegCapBits >( text ).value;
   };
   // Fields take effect in the order of the text: value 0 and then bOther gives 1, while the
   // reverse order lets value overwrite the bit and gives 0.
   EXPECT_EQ( parse( "'value': 0, 'bOther': True" ), 1 );
   EXPECT_EQ( parse( "'bOther': True, 'value': 0" ), 0 );
   // The bound is applied to the finished word, not to each field: 8388608 (0x800000) passes in
   // the middle because 0x7fffff replaces it. Clearing b100GbaseCR10, 0x400000, then leaves
   // 0x3fffff.
   EXPECT_EQ( parse( "'value': 8388608, 'value': 8388607, 'b100GbaseCR10': False" ), 0x3fffff );

   std::string const refusal = "AutoNegCapBits::value > 0x7fffff not allowed";
   EXPECT_EQ( errorOf( [ & ] { parse( "'value': 8388608" ); } ), refusal );
   EXPECT_EQ( errorOf( [] { AutoNegCapBits( 0x800000 ); } ), refusal );
   // Reading from the log does not apply the bound, so all 32 bits survive and go out again
   // unchanged. The text such a value prints is refused when parsed, and so is the result of
   // combining it with an empty one.
   auto unchecked = readBack< AutoNegCapBits >( std::string( 4, '\xff' ) );
   EXPECT_EQ( log( unchecked ), std::string( 4, '\xff' ) );
   std::string text( Interface::valueToStrep( unchecked ) );
   EXPECT_TRUE( text.ends_with( "'b100GbaseCR10': True, 'value': 4294967295})" ) ) << text;
   EXPECT_EQ( errorOf( [ & ] { strepToValue< AutoNegCapBits >( text ); } ), refusal );
   EXPECT_EQ( errorOf( [ & ] { unchecked | AutoNegCapBits(); } ), refusal );
}

TEST( AutoNegCapBits, reflectsMasksAndOperators ) {
   // 0x8001 is b1000baseTFD and bOther together, the left operand of every case below.
   Kiv::Ptr bits = new AutoNegCapBits::GenericIf_( 0x8001, false );
   auto constant = [ & ]( char const * name ) { return read( *bits, name ); };
   auto word = []( Kiv::Ptr< Kiv::GenericIf > const & v ) {
      return valueOf< AutoNegCapBits >( *v ).value;
   };
   EXPECT_EQ( word( constant( "bOther_" ) ), 1 );
   EXPECT_EQ( word( constant( "b1000baseTFD_" ) ), 0x8000 );
   EXPECT_EQ( word( constant( "b100GbaseCR10_" ) ), 0x400000 );
   EXPECT_EQ( word( constant( "kivUniversal" ) ), 0x7fffff );
   EXPECT_EQ( word( constant( "kivEmpty" ) ), 0 );

   // With 3 as operand only bit 0 is shared: exclusive or gives 0x8002, inclusive or 0x8003,
   // intersection 1 and difference 0x8000. The orderings are tried on both sides of their limit.
   struct {
      Op::OpId op;
      U32 operand, result;
   } const cases[] = { { Op::equal, 0x8001, 1 },          { Op::notEqual, 0x8001, 0 },
                       { Op::greater, 0x8000, 1 },        { Op::greater, 0x8001, 0 },
                       { Op::less, 0x8002, 1 },           { Op::less, 0x8001, 0 },
                       { Op::greaterOrEqual, 0x8001, 1 }, { Op::greaterOrEqual, 0x8002, 0 },
                       { Op::lessOrEqual, 0x8001, 1 },    { Op::lessOrEqual, 0x8000, 0 },
                       { Op::exclusiveOr, 3, 0x8002 },    { Op::inclusiveOr, 3, 0x8003 },
                       { Op::intersection, 3, 1 },        { Op::difference, 3, 0x8000 } };
   for( auto const & c : cases ) {
      Kiv::Ptr answer = bits->attributeOp( { 0, c.op }, wrap( AutoNegCapBits( c.operand ) ) );
      // Comparisons answer with a bool, the set operations with another AutoNegCapBits, so the
      // answer's type decides how it is unpacked.
      bool isFlag = answer->type() == Kiv::typeOf< bool >();
      EXPECT_EQ( isFlag ? valueOf< bool >( *answer ) : word( answer ), c.result ) << c.op;
      // The name reported for a missing operand differs by operator. The test leans on the
      // numbering of OpId: the four set operations lie at or above exclusiveOr, the comparisons
      // below it.
      bool onWord = c.op == Op::less || c.op >= Op::exclusiveOr;
      EXPECT_EQ( refused< Kiv::TypeException >( [ & ] {
                    bits->attributeOp( { 0, c.op } );
                 } ),
                 onWord ? "kivOpArgConst" : "kivOpArg" );
   }

   write( *bits, "b10GbaseT", wrap( true ) );
   write( *bits, "bOther", wrap( false ) );
   // Named bits write through to the one word: 0x8001 plus 0x10000 less 1 is 0x18000.
   EXPECT_EQ( valueOf< U32 >( *read( *bits, "value" ) ), 0x18000 );
}

struct NumberCase {
   char const * text;
   int value; // -1: refused
};
// A refused text throws before the assignment, so value keeps its -1; an accepted one must leave
// errorOf with "no error".
template< class T >
void expectNumbers( std::initializer_list< NumberCase > cases, std::string const & refusal = {} ) {
   for( auto const & c : cases ) {
      int value = -1;
      std::string error = errorOf( [ & ] { value = strepToValue< T >( c.text ).value; } );
      EXPECT_EQ( value, c.value ) << c.text;
      EXPECT_EQ( error, c.value < 0 ? refusal : "no error" ) << c.text;
   }
}

TEST( Numbers, keepTheirBounds ) {
   std::string const count = "CollCount::value < 1 or > 16 not allowed";
   std::string const priority =
      "Dot1pIndex::value < Dot1pIndex::min or > Dot1pIndex::max not allowed";
   expectNumbers< CollCount >( { { "0", -1 }, { "1", 1 }, { "16", 16 }, { "17", -1 } }, count );
   // Text is cut to the width of the type before the bounds are checked: 263 is 0x107 and becomes
   // 7, 264 becomes 8 and is refused. In the same way 65536 turns into port 0 below.
   expectNumbers< Dot1pIndex >( { { "7", 7 }, { "8", -1 }, { "263", 7 }, { "264", -1 } },
                                priority );
   expectNumbers< EthPortId >( { { "65535", 65535 }, { "65536", 0 } } );
   std::string error = errorOf( [] { strepToValue< EthPortId >( "x" ); } );
   EXPECT_TRUE( error.starts_with( "value" ) ) << error;

   EXPECT_EQ( errorOf( [] { CollCount( 17 ); } ), count );
   Kiv::Ptr zero = Kiv::GenericIf::List_( { wrap( 0u ) } );
   EXPECT_EQ( errorOf( [ & ] { CollCount::GenericIf_::genericIfListConstructor( zero ); } ),
              count );
   // The two types differ here: CollCount takes an out-of-range 0 from the log, Dot1pIndex checks
   // what it reads.
   EXPECT_EQ( readBack< CollCount >( std::string( 4, '\0' ) ).value, 0 );
   EXPECT_EQ( errorOf( [] { readBack< Dot1pIndex >( "\x08" ); } ), priority );

   Kiv::Ptr four = new CollCount::GenericIf_( 4, false );
   // A refused write must leave the old value in place.
   EXPECT_EQ( errorOf( [ & ] { write( *four, "value", wrap( 17u ) ); } ), count );
   EXPECT_EQ( four->strRep(), "4" );
   write( *four, "value", wrap( 16u ) );
   EXPECT_EQ( four->strRep(), "16" );
}

TEST( Numbers, refuseWhatDoesNotFit ) {
   // Collects the messages in a set, so a single expected entry means that every number gave that
   // same outcome.
   auto refusals = []< class T >( std::type_identity< T >, auto... numbers ) {
      return std::set{ errorOf( [ & ] { T{ numbers }; } )... };
   };
   using Errors = std::set< std::string >;
   // Unlike parsing, construction judges the number before narrowing it. Cut to eight bits, 263
   // and -249 would both pass as 7 and 256 as 0.
   EXPECT_EQ( refusals( std::type_identity< Dot1pIndex >(), 8, 263, 256ull, -1, -249 ),
              Errors{ "Dot1pIndex::value < Dot1pIndex::min or > Dot1pIndex::max not allowed" } );
   // Both numbers have 5 in their low 32 bits, which would be in range if the rest were dropped.
   EXPECT_EQ( refusals( std::type_identity< CollCount >(), 0x100000005, -0xfffffffbll ),
              Errors{ "CollCount::value < 1 or > 16 not allowed" } );
   EXPECT_EQ(
      refusals( std::type_identity< EthPortId >(), 65536, -1 ),
      ( Errors{ "EthPortId::value does not fit: 65536", "EthPortId::value does not fit: -1" } ) );
   EXPECT_EQ( refusals( std::type_identity< EthPortId >(), 65535, 0ull, '\1', true, speed1Gbps ),
              Errors{ "no error" } );

   Kiv::Ptr port = new EthPhyIntfStatus( "Ethernet1", nullptr, 1, {}, 1 );
   port->portIdIs( 7 );
   EXPECT_THROW( port->portIdIs( 65536 ), Kiv::RangeException );
   EXPECT_EQ( port->portId(), 7 );
}

TEST( Numbers, portNumbersCompareUnsignedAndHash ) {
   // As a signed 16-bit number 65535 would be -1 and sort below 1.
   EXPECT_GT( EthPortId( 65535 ), EthPortId( 1 ) );
   EXPECT_EQ( EthPortId( 5 ), 5 );
   EXPECT_NE( EthPortId( 5 ), 65541 ); // not cut to its width
   Kiv::Ptr port = new EthPortId::GenericIf_( 65535, false );
   EXPECT_EQ( valueOf< U32 >( *read( *port, "hash" ) ), 65535 );
   Kiv::Ptr index = new EthPhyRelativeIfindex::GenericIf_( 65535, false );
   EXPECT_EQ( valueOf< U16 >( *read( *index, "hash" ) ), 65535 );
}

TEST( EthPerPrioStatistics, countsItsChanges ) {
   Kiv::Ptr statistics = new EthPerPrioStatistics::GenericIf_( {}, false );
   Kiv::AttributeId const count = statistics->attributeId( "count" );
   auto at = []( U8 priority ) { return wrap( Dot1pIndex( priority ) ); };
   // Leaving out index or value passes a null pointer, which the refusals further down rely on.
   auto op = [ & ]( unsigned o, Kiv::Ptr< Kiv::GenericIf const > const & index = {},
                    Kiv::Ptr< Kiv::GenericIf > const & value = {} ) {
      return statistics->attributeOp( { count, o }, index, value );
   };
   auto version = [ & ] { return valueOf< U32 >( *op( Op::version ) ); };
   EXPECT_EQ( valueOf< U32 >( *op( Op::count ) ), 8 );
   EXPECT_EQ( version(), 1 );

   // Only a real change moves the version: the first write takes it to 2, while repeating 5 or
   // writing 0 over 0 does not. The first delete resets the slot and makes it 3; the second finds
   // 0 and changes nothing.
   op( Op::write, at( 7 ), wrap( 5ull ) );
   op( Op::write, at( 7 ), wrap( 5ull ) );
   op( Op::write, at( 0 ), wrap( 0ull ) );
   EXPECT_EQ( version(), 2 );
   EXPECT_EQ( statistics->strRep(), "[0, 0, 0, 0, 0, 0, 0, 5]" );
   EXPECT_EQ( valueOf< U64 >( *op( Op::del, at( 7 ) ) ), 5 );
   EXPECT_EQ( valueOf< U64 >( *op( Op::del, at( 7 ) ) ), 0 );
   EXPECT_EQ( version(), 3 );
   // All eight priorities exist from the start, so even an untouched one is contained.
   EXPECT_TRUE( valueOf< bool >( *op( Op::contains, at( 3 ) ) ) );

   std::string keys;
   // Iteration begins at the given key and runs to the last priority, zero counts included.
   for( auto i = statistics->attributeIteratorKeyConst( count, at( 4 ) ); i; ++i )
      keys += std::string( i.key()->strRep() ) + ':' + i.object()->strRep().c_str() + ' ';
   EXPECT_EQ( keys, "4:0 5:0 6:0 7:0 " );

   for( unsigned o : { Op::read, Op::contains, Op::write, Op::del } )
      EXPECT_EQ( refused< Kiv::TypeException >( [ & ] { op( o ); } ), "kivIndex1" );
   EXPECT_EQ( refused< Kiv::TypeException >( [ & ] { op( Op::write, at( 1 ) ); } ), "count" );
   EXPECT_EQ( refused< Kiv::OpNotSupportedException >( [ & ] { op( 4 ); } ), "count" );

   EthPerPrioStatistics all;
   all.countDelAll();
   EXPECT_EQ( all.counts.version(), 1 );
   all.countIs( 2, 9 );
   all.countDelAll();
   EXPECT_EQ( all.counts.version(), 3 );
   // Equality looks at the counts alone: this one is at version 3, a fresh one at 1.
   EXPECT_EQ( all, EthPerPrioStatistics() );
   Dot1pIndex outside;
   // Assigning the field goes around the constructor's bound, so countIs has to refuse the index
   // itself.
   outside.value = 8;
   EXPECT_ANY_THROW( all.countIs( outside, 1 ) );

   // One number too many, a non-number, a missing end and a missing bracket.
   for( char const * text : { "[1, 2, 3, 4, 5, 6, 7, 8, 9]", "[1, x]", "[1", "1" } )
      EXPECT_TRUE(
         errorOf( [ & ] { strepToValue< EthPerPrioStatistics >( text ); } ).starts_with( "count" ) )
         << text;
}

TEST( EthStatistics, travelsAs51Numbers ) {
   EthStatistics statistics;
   EXPECT_TRUE( !statistics );
   EXPECT_EQ( log( statistics ), std::string( 51 * 8, '\0' ) );

   // Most of the numbers are their own position, counted from 1, so the checks below show that
   // field order and byte order agree: 26 is found at offset 25 * 8. The outgoing class counts
   // take places 36 to 43, the incoming ones 44 to 51.
   statistics.singleCollisionFrames = ~0ull;
   statistics.in1523ToMaxOctetFrames = 26;
   statistics.out64OctetFrames = 27;
   statistics.inPfcFrames.word = 1ull << 63 | 35; // no value
   statistics.outPfcClassFrames.countIs( 0, 36 );
   statistics.inPfcClassFrames.countIs( 7, 51 );
   std::string bytes = log( statistics );
   EXPECT_EQ( bytes.substr( 0, 16 ), words( { ~0ull, 0 } ) );
   EXPECT_EQ( bytes.substr( 25 * 8, 16 ), words( { 26, 27 } ) );
   EXPECT_EQ( bytes.substr( 34 * 8, 16 ), words( { 1ull << 63 | 35, 36 } ) );
   EXPECT_EQ( bytes.substr( 50 * 8 ), words( { 51 } ) );
   // Compares bytes because equality would not notice a loss in the low bits of inPfcFrames.
   EXPECT_EQ( log( readBack< EthStatistics >( bytes ) ), bytes );
   EXPECT_EQ( strepToValue< EthStatistics >( valueToStrep( statistics ) ), statistics );

   EthStatistics same = statistics;
   // With the top bit set there is no value, and the remaining bits do not count in a comparison.
   // A plain 0 is a value and so differs.
   same.inPfcFrames.word = 1ull << 63;
   EXPECT_EQ( same, statistics );
   same.inPfcFrames = 0;
   EXPECT_NE( same, statistics );

   EthStatistics absent;
   absent.inPfcFrames = Yem::MaybeU63::none();
   // Having no value is not the same as being zero, so these statistics do not count as empty.
   EXPECT_FALSE( !absent );
}

} // namespace
