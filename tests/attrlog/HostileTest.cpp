// What a peer must not be able to do: bad records are refused, change nothing, and leave the next
// one and the connection alone.
#include "Link.h"

#include <gmock/gmock.h>

#include <random>

using namespace Interface;
using namespace Kiv;
using namespace NboAttrLog;
using testing::HasSubstr;

namespace {

using Bytes = std::string;

// The type of each argument picks its write overload and so its encoding, which makes casts such
// as U8( 1 ) part of the format.
Bytes join( auto const &... values ) {
   Out out;
   ( write( out, values ), ... );
   return Bytes( out.buffer().view() );
}
Bytes id( EntityId id ) {
   Out out;
   writeId( out, id );
   return Bytes( out.buffer().view() );
}
// The length counts only what follows it, not its own four bytes.
Bytes framed( Bytes const & rest ) { return join( U32( rest.size() ) ) + rest; }
// The defaults build an acceptable record, so a test spoils one thing at a time. With varies 0 the
// length must equal the payload size: a four-byte number declared as 5 is refused.
Bytes record( EntityId entity, AttributeId attribute, Bytes const & payload, U8 varies = 1,
              U32 length = 0, U8 token = 1, U8 end = 3 ) {
   return framed( id( entity ) + join( attribute, varies, length, U32( 0 ), U8( 0 ), token ) +
                  payload + join( end ) );
}
// The arguments carry their own size ahead of them, and the new entity's identifier comes last,
// after the closing U8( 4 ).
Bytes orphan( char const * type, Bytes const & arguments, EntityId entity ) {
   return record( orphanId, Control::orphan,
                  join( U8( 1 ), String8( type ), String8(), U8( 3 ), U32( arguments.size() ) ) +
                     arguments + join( U8( 4 ) ) + id( entity ) );
}

class AttrLogHostile : public testing::Test {
protected:
   AttrLogHostile() {
      // Must be set before the first mount, because the tests find the copies by the order of
      // arrival: refs at 0, global at 1, ports at 2.
      link[ Link::b ].onEntity = [ this ]( auto const & e ) { offered.push_back( e ); };
      // Differs from the 1500 that the tests write to attribute 391, so a refused record that was
      // applied after all would show up in the comparison.
      port->l2MtuIs( 9000 );
      link[ Link::a ].mount( refs ); // 5
      link[ Link::a ].mount( global ); // 9
      link[ Link::a ].mount( ports ); // 13, and its member 17
      link.drain();
      copy = ptrCast< EthPhyIntfConfigDir >( offered[ 2 ] );
   }
   // Delivers the bytes as though side a had sent them, so what they change shows in the copies
   // and not in the originals.
   void inject( Bytes const & bytes ) { link.inject( Link::a, bytes ); }
   std::string errorOf( Bytes const & bytes ) {
      try {
         inject( bytes );
      } catch( std::exception const & e ) {
         return e.what();
      }
      return "none";
   }
   // The next record applies, and all is as before.
   void expectUnharmed() {
      // Raising the value by one makes every call a real change, so there is a new record to carry
      // over the same connection. The comparisons then also catch anything an earlier bad record
      // left behind.
      port->mtuIs( port->mtu() + 1 );
      link.drain();
      Comparison differ;
      EXPECT_EQ( differ( *refs, *offered[ 0 ] ), "" );
      EXPECT_EQ( differ( *global, *offered[ 1 ] ), "" );
      EXPECT_EQ( differ( *ports, *offered[ 2 ] ), "" );
   }

   Link link;
   Ptr< EthIntfConfigDir > refs = new EthIntfConfigDir( "refs" );
   Ptr< EthPhyIntfGlobalDefaultConfigDir > global =
      new EthPhyIntfGlobalDefaultConfigDir( "global" );
   Ptr< EthPhyIntfConfigDir > ports = new EthPhyIntfConfigDir( "ports" );
   // Built from ports, so it has to stay declared after it.
   Ptr< EthPhyIntfConfig > port = ports->intfConfigIs( "Ethernet1" );
   std::vector< Ptr< Entity > > offered;
   Ptr< EthPhyIntfConfigDir > copy;
};

TEST_F( AttrLogHostile, refusesBadRecords ) {
   // Ethernet1 is already a member of ports and Ethernet2 is not, so a record with the second key
   // would add a member if it were accepted.
   Bytes const one = join( Ostel::IntfId( "Ethernet1" ) ),
               two = join( Ostel::IntfId( "Ethernet2" ) );
   Bytes const number = join( U32( 1500 ) );
   // Each error is a part of the expected message. For the string attribute 260 the payload starts
   // with a four-byte length: 0xffffffff before "text" runs out of bytes, 1 leaves three over, and
   // "abc" cannot even hold the length. A negative attribute asks for a removal, which the plain
   // number 391 does not have; INT32_MIN is there because its negation does not fit in 32 bits.
   // Identifiers so far are 5, 9, 13 and 17, so 17 is taken and 20 and 23 are out of step.
   struct {
      char const * error;
      Bytes bytes;
   } const table[] = {
      { "premature end", framed( "" ) },
      { "premature end", framed( id( 17 ) ) },
      { "without its token", record( 17, 391, number, 0, 4, 2 ) },
      { "without its end", record( 17, 391, number, 0, 4, 1, 1 ) },
      { "another length than it says", record( 17, 391, number, 0, 5 ) },
      { "premature end", record( 17, 391, "abc" ) },
      { "longer than its content", record( 17, 391, number + "x" ) },
      { "unknown entity identifier", record( 1001, 391, number ) },
      { "unknown entity identifier", record( 1003, 391, number ) },
      { "no attribute 999", record( 17, 999, number ) },
      { "no attribute -391", record( 17, -391, number ) },
      { "no attribute -2147483648", record( 17, INT32_MIN, number ) },
      { "premature end", record( 17, 260, join( U32( 0xffffffff ) ) + "text" ) },
      { "longer than its content", record( 17, 260, join( U32( 1 ) ) + "text" ) },
      { "premature end", record( 17, 260, "abc" ) },
      { "not allowed", record( 9, 258, join( 65536.0 ) ) },
      { "SyncMode", record( 17, Control::syncMode, join( U32( 4 ) ) ) },
      { "marker", record( 13, Control::marker, join( 999, U8( 0 ) ) ) },
      { "marker", record( 13, Control::marker, join( 386, U8( 3 ) ) ) },
      { "premature end", record( 13, Control::marker, "" ) },
      { "no attribute 999", record( 13, Control::due, join( 999 ) ) },
      { "Entity is the wrong type", record( 17, 259, id( 13 ) ) },
      { "Entity is the wrong type", record( 5, 386, id( 13 ) ) },
      { "null _intfConfig", record( 5, 386, id( 0 ) ) },
      { "unknown entity identifier", record( 5, 386, id( 1001 ) ) },
      { "XcvrType", record( 9, 259, join( U32( 1 ) ) + id( 21 ) ) },
      { "XcvrType", record( 9, -259, join( U32( 1 ) ) ) },
      { "Entity is the wrong type", record( 13, 386, one + id( 5 ) ) },
      { "Entity is the wrong type", record( 13, 386, two + id( 17 ) ) },
      { "unknown entity identifier", record( 13, 386, two + id( 1003 ) ) },
      { "longer than its content", record( 13, 386, two + id( 21 ) + "x" ) },
      { "offsets", record( 13, Control::wrapped, join( U16( 100 ), U16( 0 ) ) ) },
      { "offsets", record( 13, Control::wrapped, join( U16( 4 ), U16( 100 ) ) ) },
      { "no attribute 144",
        record( 13, Control::wrapped, join( U16( 8 ), U16( 0 ), 999, U32( 0 ) ) ) },
      { "sections", record( orphanId, Control::orphan, join( U8( 2 ) ) ) },
      { "unknown type", orphan( "Interface::Nothing", "", 21 ) },
      { "unknown type", orphan( "Interface::EthLinkMode", join( U32( 0 ) ), 25 ) },
      { "cannot be new", orphan( "Interface::EthIntfConfig", two, 17 ) },
      { "cannot be new", orphan( "Interface::EthIntfConfig", two, 23 ) },
      { "cannot be new", orphan( "Interface::EthIntfConfig", two, 20 ) },
      { "premature end", orphan( "Interface::EthIntfConfig", "", 29 ) },
      { "longer than its content", orphan( "Interface::EthIntfConfig", two + "x", 33 ) },
   };
   // All rows share one connection, so each also runs on what the rows before it left. The trace
   // gives the row's index from zero, and the count of 3 shows that no refused record brought in
   // an entity.
   for( auto const & row : table ) {
      SCOPED_TRACE( testing::Message() << "row " << &row - table );
      EXPECT_THAT( errorOf( row.bytes ), HasSubstr( row.error ) );
      EXPECT_EQ( offered.size(), 3 );
      expectUnharmed();
   }
}

TEST_F( AttrLogHostile, handlesTheOthersOfABatch ) {
   Bytes good = record( 17, 391, join( U32( 1500 ) ) ), worse = record( 17, 998, "" );
   // Both bad records come first, yet only the first error is reported and the good record behind
   // them still takes effect.
   EXPECT_THAT( errorOf( record( 17, 999, "" ) + worse + good ), HasSubstr( "no attribute 999" ) );
   EXPECT_EQ( copy->intfConfig( "Ethernet1" )->l2Mtu(), 1500 );
}

TEST_F( AttrLogHostile, passesOverAnOversizedFrame ) {
   Bytes huge( 1'000'000, 'x' );
   // The length alone is enough for the refusal. The body then arrives in twenty pieces through
   // plain inject, where an exception would fail the test, and the next real record must be found
   // right after the last piece.
   EXPECT_THAT( errorOf( join( U32( huge.size() ) ) ), HasSubstr( "oversized" ) );
   for( std::size_t at = 0; at < huge.size(); at += 50'000 ) inject( huge.substr( at, 50'000 ) );
   expectUnharmed();
}

TEST_F( AttrLogHostile, keepsToItsOwnEntities ) {
   // what has ended is passed over in silence, also as something to refer to
   port = nullptr;
   ports->intfConfigDel( "Ethernet1" );
   link.drain();
   // Plain inject again: identifier 17 was once known, so unlike 1001 it must raise no error. The
   // last of the three must not add a member to refs either, which the comparison would show.
   inject( record( 17, 391, join( U32( 1 ) ) ) );
   inject( record( 17, Control::ended, "" ) );
   inject( record( 5, 386, id( 17 ) ) );
   // expectUnharmed changes the mtu through port, so it needs a live one.
   port = ports->intfConfigIs( "Ethernet1" );
   expectUnharmed();
}

TEST_F( AttrLogHostile, transfersMustBegin ) {
   auto marker = [ & ]( Marker m ) { return record( 13, Control::marker, join( 386, U8( m ) ) ); };
   Bytes member = record( 13, 386, join( Ostel::IntfId( "Ethernet1" ) ) + id( 17 ) );
   ports->intfConfigIs( "Ethernet2" );
   link.drain();
   // The commit has no begin before it and must remove nothing. The begin leaves a transfer open
   // for the steps that follow.
   inject( marker( Marker::commit ) + marker( Marker::begin ) );
   expectUnharmed();
   copy->intfConfig( "Ethernet2" )->l2MtuIs( 5 ); // it is not muted meanwhile
   expectUnharmed();
   // Only Ethernet1 is named again after the begin, so the commit removes Ethernet2 from the copy
   // although an abort came between.
   inject( marker( Marker::abort ) + member +
           marker( Marker::commit ) ); // an abort forgives nothing
   EXPECT_TRUE( copy->intfConfig( "Ethernet1" ) );
   EXPECT_FALSE( copy->intfConfig( "Ethernet2" ) );
}

TEST_F( AttrLogHostile, aReadOnlyProxyIsNotSweptEither ) {
   Ptr adapter = copy->kivNboAttrLogSa( link[ Link::b ].out() );
   // The flag is set for the directory, yet sync modes sent to its member 17 are expected to be
   // refused as well.
   adapter->notificationFlagsIs( Adapter::defaultFlags | Adapter::readOnlyProxy );
   for( Marker m : { Marker::begin, Marker::commit } )
      EXPECT_THAT( errorOf( record( 13, Control::marker, join( 386, U8( m ) ) ) ),
                   HasSubstr( "proxy" ) );
   // Declared as U32 so that join writes the same type as for any other mode.
   for( U32 mode : { 2, 1 } )
      EXPECT_THAT( errorOf( record( 17, Control::syncMode, join( mode ) ) ), HasSubstr( "proxy" ) );
   adapter->notificationFlagsIs( Adapter::defaultFlags );
   expectUnharmed();
}

TEST_F( AttrLogHostile, wrappedRecords ) {
   // Attribute 999 is refused when it stands alone, but here the list also holds 386, through
   // which the member is added.
   Bytes const two = join( Ostel::IntfId( "Ethernet2" ) );
   // the key may be longer than the one known here
   inject( record( 13, Control::wrapped,
                   join( U16( 18 ), U16( 32 ), 999, 258, 386, U16( 0 ), U32( 0 ) ) + two + "ab" +
                      id( 21 ) ) );
   EXPECT_TRUE( copy->intfConfig( "Ethernet2" ) );
   // The offset 8 covers the two U16 fields and one four-byte attribute; the key follows. The
   // removal is needed before the last check, since ports never had an Ethernet2.
   inject( record( 13, -Control::wrapped, join( U16( 8 ), U16( 0 ), -386 ) + two ) );
   EXPECT_FALSE( copy->intfConfig( "Ethernet2" ) );
   expectUnharmed();
}

// A record of the greatest length ends within its value.
TEST_F( AttrLogHostile, valuesMayComeInPiecesAndInTurns ) {
   // The encoded string is four bytes longer than its text. A text of maxPayload therefore leaves
   // four bytes for the next record, and one of maxPayload - 1 leaves three.
   auto begun = [ & ]( AttributeId id, std::size_t length ) {
      Bytes all = join( String8( Bytes( length, 'a' ) ) );
      return record( 17, id, all.substr( 0, maxPayload ) );
   };
   auto rest = [ & ]( AttributeId id, Bytes const & b ) { return record( 17, id, b ); };
   // Two values are under way at once, so the pieces must be kept apart by attribute. Only 260 is
   // completed here, and 268 keeps its old value until its last three bytes arrive.
   inject( begun( 260, maxPayload ) + begun( 268, maxPayload - 1 ) + rest( 260, "aaaa" ) );
   auto changed = copy->intfConfig( "Ethernet1" );
   EXPECT_EQ( changed->description(), Bytes( maxPayload, 'a' ) );
   EXPECT_EQ( changed->enabledStateReason(), "" );
   inject( rest( 268, "aaa" ) );
   EXPECT_EQ( changed->enabledStateReason(), Bytes( maxPayload - 1, 'a' ) );
   // The marker drops the begun value; otherwise the bytes of "new" would be taken as its
   // continuation.
   inject( begun( 260, maxPayload ) + record( 17, Control::marker, join( 260, U8( 1 ) ) ) +
           rest( 260, join( String8( "new" ) ) ) );
   EXPECT_EQ( changed->description(), "new" );
   // An empty payload is a complete value here and clears the string.
   inject( record( 17, 260, "" ) );
   EXPECT_EQ( changed->description(), "" );
   // Three bytes arrive where four are still due.
   EXPECT_THAT( errorOf( begun( 260, maxPayload ) + rest( 260, "aaa" ) ),
                HasSubstr( "premature" ) );
}

// Whatever one byte is changed to.
TEST_F( AttrLogHostile, survivesBrokenBytes ) {
   // The fixed seed gives the same damage every time, so a failure can be repeated.
   std::mt19937 random( 1 );
   port->requestorIs( "cli", true );
   refs->intfConfigIs( port );
   port->defaultConfigIs( new EthPhyIntfConfig( "Ethernet9" ) );
   Link source;
   // The list type is spelled out because the three pointers differ in type and none could be
   // deduced.
   for( Ptr< Entity > e : std::initializer_list< Ptr< Entity > >{ ports, refs, global } )
      source[ Link::a ].mount( e );
   source.drain();
   Bytes all;
   std::size_t last = 0; // a reference: an entity that came to refer to itself would not end
   // Ends as the offset where the final record starts, so the damage stays in front of it. There
   // must be at least two records, as a zero here would break the modulo below.
   for( auto const & r : source.records( Link::a ) ) last = all.size(), all += r.bytes;
   for( int run = 0; run < 300; ++run ) {
      // A new link for each run keeps damage from adding up.
      Link victim;
      Bytes broken = all;
      for( int i = 0; i < 3; ++i ) broken[ random() % last ] = random();
      // Refusal and acceptance are both fine, so nothing is compared. The test fails through a
      // crash, a hang or an exception of another kind.
      try {
         victim.inject( Link::a, broken );
         victim.pass( Link::b );
      } catch( std::exception const & ) {
      }
   }
}

} // namespace
