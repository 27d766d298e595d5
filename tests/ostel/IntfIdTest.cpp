/*
 * Checks ids that hold a whole interface name in one 64-bit number. The table of names gives the
 * fields expected of each id, and its ids are later the seeds from which other numbers are made by
 * flipping bits. Names must come back letter for letter, and a number must come back through text
 * and log even if it was not made from a name.
 */
#include <ostel/IntfId.h>

#include <gmock/gmock.h>

#include <map>
#include <set>

using namespace Ostel;

namespace {

struct Named {
   char const * name;
   char const * shortName;
   U8 typeId, subType;
   // Part 0 is what follows the dot, or 0 without a dot, and the last number before the dot is
   // part 1: "Ethernet3/5/7" gives 0, 7, 5, 3. Internal names have no dot, so their last number is
   // part 0 itself.
   std::vector< U32 > parts; // from part 0 upward
   // How many numbers the name shows. "Ethernet3/1" has three parts but a count of 2, as its part
   // 0 only says that there is no dot.
   U8 count;
};
Named const named[] = {
   { "Ethernet1", "Et1", 0, 0, { 0, 1 }, 1 },
   { "Ethernet0", "Et0", 0, 0, { 0, 0 }, 1 },
   { "Ethernet65535", "Et65535", 0, 0, { 0, 65535 }, 1 },
   { "Ethernet3/1", "Et3/1", 0, 0, { 0, 1, 3 }, 2 },
   { "Ethernet8191/8191", "Et8191/8191", 0, 0, { 0, 8191, 8191 }, 2 },
   { "Ethernet3/5/7", "Et3/5/7", 0, 0, { 0, 7, 5, 3 }, 3 },
   { "Ethernet255/255/255.4294967295",
     "Et255/255/255.4294967295",
     0,
     0,
     { 4294967295, 255, 255, 255 },
     4 },
   { "Ethernet3.7", "Et3.7", 0, 0, { 7, 3 }, 2 },
   { "Unconnected3/1", "Un3/1", 0, 1, { 0, 1, 3 }, 2 },
   { "Management1", "Ma1", 1, 0, { 0, 1 }, 1 },
   { "Management1/2.3", "Ma1/2.3", 1, 0, { 3, 2, 1 }, 3 },
   { "Internal4", "In4", 5, 0, { 4 }, 1 },
   { "Internal3/0", "In3/0", 5, 0, { 0, 3 }, 2 },
};

TEST( IntfId, TakesNamesApartAndGivesThemAgain ) {
   std::set< IntfId > all;
   for( Named const & n : named ) {
      SCOPED_TRACE( n.name );
      IntfId id( n.name );
      // The insertion fails if an earlier name gave an equal id. Ethernet3/1 and Unconnected3/1,
      // for instance, differ in nothing but the subtype.
      EXPECT_TRUE( all.insert( id ).second );
      EXPECT_EQ( id.stringValue(), n.name );
      EXPECT_EQ( id.shortName(), n.shortName );
      EXPECT_EQ( GenericIntfId::typeId( id ), n.typeId );
      EXPECT_EQ( GenericIntfId::subType( id ), n.subType );
      EXPECT_EQ( GenericIntfId::parts( id ), n.count );
      // Goes on past the four parts of the longest name: a part that an id does not have reads as
      // 0.
      for( U8 i = 0; i < 5; ++i )
         EXPECT_EQ( GenericIntfId::part( id, i ), i < n.parts.size() ? n.parts[ i ] : 0 ) << +i;
      EXPECT_EQ( MgmtIntfId::isMgmtIntfId( id ), n.typeId == 1 );
   }
}

static_assert( sizeof( IntfId ) == 8 && std::is_trivially_copyable_v< IntfId > );

TEST( IntfId, OfTheEmptyNameIsEmpty ) {
   IntfId id( "Ethernet1" );
   EXPECT_FALSE( !id );
   id.handleInitialized( "" );
   EXPECT_TRUE( !id );
   EXPECT_EQ( id, IntfId() );
   // The empty id is not the number 0, so zeroed memory does not hold an empty id.
   EXPECT_EQ( id.intfId, 4294967295 );
   EXPECT_NE( GenericIntfId::typeId( id ), 0 );
   EXPECT_EQ( id.stringValue(), "" );
   EXPECT_EQ( id.shortName(), "" );
}

TEST( IntfId, RefusesWhatIsNoName ) {
   IntfId id( "Ethernet1" );
   // Every attempt goes to the same id, so that the last line of the test can show that a refused
   // name changes nothing.
   auto expectRefused = [ & ]( std::string const & name ) {
      EXPECT_THROW( id.handleInitialized( name ), Kiv::RangeException ) << name;
   };
   for( char const * name : { "1", "ethernet1", "Et1", "Vlan1", " Ethernet1", "Internal",
                              "Internal1/2/3", "Internal1.2", "Internal65536", "Internal65536/1" } )
      expectRefused( name );
   // A number has just one spelling, without sign, blank or leading zero. Otherwise two names
   // would share an id and only one of them could come back from it.
   for( char const * numbers : { "", " 1", "1 ", "-1", "01", "00", "1/", "/1", "1//2", "1/02" } )
      expectRefused( std::string( "Ethernet" ) + numbers );
   // "1.0" is refused because a part 0 of 0 already stands for the name without a dot.
   for( char const * numbers : { "1.", ".1", "1.0", "1.01", "1.2.3", "1.2/3", "1/2/3/4" } )
      expectRefused( std::string( "Ethernet" ) + numbers );
   // The limit falls as the numbers before the dot grow in count: 65535 for one, 8191 for two, 255
   // for three. 4294967297 is 2^32 + 1, which would pass for 1 if it were cut to 32 bits.
   for( char const * tooLarge :
        { "65536", "8192/1", "1/8192", "1/256/1", "1.4294967296", "4294967297" } )
      expectRefused( std::string( "Ethernet" ) + tooLarge );
   EXPECT_EQ( id, IntfId( "Ethernet1" ) );
}

TEST( IntfId, AnyNumberReadsBack ) {
   EXPECT_EQ( valueToStrep( IntfId( "Ethernet3/1" ) ), "'Ethernet3/1'" );
   EXPECT_EQ( valueToStrep( IntfId() ), "''" );

   std::vector< IntfId > ids{ IntfId(), IntfId( 0 ), IntfId( ~0ull ) };
   // Bit -1 keeps the number of the name, and 0 to 63 flip one bit each: 13 names give 845 ids,
   // besides the three above.
   for( Named const & n : named )
      for( int bit = -1; bit < 64; ++bit )
         ids.push_back( IntfId( IntfId( n.name ).intfId ^ ( bit < 0 ? 0 : 1ull << bit ) ) );
   for( IntfId id : ids ) {
      EXPECT_EQ( Kiv::strepToValue< IntfId >( valueToStrep( id ) ), id ) << id.intfId;

      Kiv::Ptr out = new Kiv::NboAttrLog::Out;
      out << id;
      EXPECT_EQ( out->buffer().size(), 8 );
      Kiv::NboAttrLog::In in( out->buffer().view() );
      IntfId received;
      read( in, received );
      EXPECT_EQ( received, id );
   }
}

// Collections look at the last bits of the hash first.
TEST( IntfId, HashSpreadsTheNamesOfASystem ) {
   // With 256 values of the low eight bits for at most 256 names, an even spread would give each
   // value about one name; up to four are allowed. The numbers end at 255 because that is the
   // largest that fits between two slashes.
   for( std::string const pattern : { "Ethernet#", "Ethernet#/1", "Ethernet1/#", "Ethernet#/1/1",
                                      "Ethernet1/#/1", "Ethernet1/1/#", "Ethernet1.#" } ) {
      std::map< U32, int > sharing;
      for( int i = 0; i < 256; ++i ) {
         std::string name = pattern;
         name.replace( name.find( '#' ), 1, std::to_string( i ) );
         // Only "Ethernet1.0" is left out, which is no name. "Ethernet1.10" ends with "10" and
         // stays in.
         if( !name.ends_with( ".0" ) ) ++sharing[ IntfId( name ).hash() % 256 ];
      }
      for( auto const & [ bits, count ] : sharing ) EXPECT_LE( count, 4 ) << pattern;
   }
}

TEST( GenericIntfId, ReplacesOneField ) {
   IntfId id( "Ethernet3/1" );
   // The result is a changed copy: the next line still starts from Ethernet3/1.
   EXPECT_EQ( GenericIntfId::partIs( id, 1, 9 ), IntfId( "Ethernet3/9" ) );
   EXPECT_EQ( GenericIntfId::partIs( id, 2, 9 ), IntfId( "Ethernet9/1" ) );
   EXPECT_EQ( GenericIntfId::partIs( id, 0, 9 ), IntfId( "Ethernet3/1.9" ) );
   EXPECT_EQ( GenericIntfId::typeIdIs( id, 1 ), IntfId( "Management3/1" ) );
   // The limits are those of the names: 8192 is too large beside another number. Part 3 can be
   // read as 0 here, but not set, as the name has only two numbers before the dot.
   EXPECT_THROW( GenericIntfId::partIs( id, 1, 8192 ), Kiv::RangeException );
   EXPECT_THROW( GenericIntfId::partIs( id, 3, 1 ), Kiv::RangeException );
   EXPECT_THROW( GenericIntfId::typeIdIs( id, 8 ), Kiv::RangeException );
}

} // namespace
