#include "kiv/Reflect.h"

#include <EthIntfId.h>
#include <cell/CellType.h>

using namespace Kiv;
using namespace Ostel;

namespace {

Ptr< GenericIf const > list( GenericIfList elements ) {
   return GenericIf::List_( std::move( elements ) );
}

// Calls or reads an attribute by its name.
std::string ask( Ptr< GenericIf > const & object, char const * name,
                 Ptr< GenericIf const > const & arguments = {} ) {
   auto answer = object->attributeOp( { object->attributeId( name ), 0 }, arguments );
   return answer ? std::string( answer->strRep() ) : "nothing";
}

TEST( EthIntfId, KnowsKinds ) {
   struct {
      char const * name;
      bool isEthernet, isUnconnected, isInternal;
   } const cases[] = { { "Ethernet1/2", true, false, false },
                       { "Unconnected1", true, true, false },
                       { "Management1", false, false, false },
                       { "Internal1", false, false, true },
                       { "", false, false, false } };
   for( auto const & c : cases ) {
      EXPECT_EQ( EthIntfId::isEthIntfId( IntfId( c.name ) ), c.isEthernet ) << c.name;
      EXPECT_EQ( EthIntfId::isUnconnected( IntfId( c.name ) ), c.isUnconnected ) << c.name;
      EXPECT_EQ( InternalIntfId::isInternalIntfId( IntfId( c.name ) ), c.isInternal ) << c.name;
   }
   // the sub-type of another kind says nothing
   EXPECT_FALSE(
      EthIntfId::isUnconnected( GenericIntfId::typeIdIs( IntfId( "Unconnected1" ), 5 ) ) );
}

TEST( EthIntfId, ReadsNamesByTheKindOfSystem ) {
   struct {
      char const * name;
      EthIntfId::Place modular, fixed; // module, port, lane
   } const cases[] = {
      { "Ethernet7", { 0, 7, 0 }, { 0, 7, 0 } },
      { "Ethernet7.9", { 0, 7, 0 }, { 0, 7, 0 } },
      { "Ethernet5/7", { 5, 7, 0 }, { 0, 5, 7 } },
      { "Ethernet5/7.9", { 5, 7, 0 }, { 0, 5, 7 } },
      { "Ethernet3/5/7", { 3, 5, 7 }, { 0, 5, 7 } },
      { "Ethernet3/5/7.9", { 3, 5, 7 }, { 0, 5, 7 } },
      { "Management1/2", { 1, 2, 0 }, { 0, 1, 2 } },
   };
   for( auto const & c : cases ) {
      EXPECT_EQ( EthIntfId::place( IntfId( c.name ), false ), c.modular ) << c.name;
      EXPECT_EQ( EthIntfId::place( IntfId( c.name ), true ), c.fixed ) << c.name;
   }
}

void expectPlace( char const * name, EthIntfId::Place const & expected ) {
   IntfId id( name );
   EXPECT_EQ( EthIntfId::module( id ), expected.module ) << name;
   EXPECT_EQ( EthIntfId::port( id ), expected.port ) << name;
   EXPECT_EQ( EthIntfId::lane( id ), expected.lane ) << name;
}

// Each kind of system needs a process of its own, since the first answer holds.
void runOn( char const * system, char const * another, EthIntfId::Place const & expected ) {
   Cell::cellTypeIs( system );
   expectPlace( "Ethernet3/5/7", expected );
   EXPECT_EQ( EthIntfId::module( IntfId( "Management1/2" ) ), expected.module ? 1 : 0 );
   EXPECT_EQ( EthIntfId::module( IntfId( "Internal4/5" ) ), expected.module ? 4 : 0 );
   Cell::cellTypeIs( another );
   expectPlace( "Ethernet3/5/7", expected );
   std::exit( testing::Test::HasFailure() );
}

TEST( EthIntfIdDeathTest, AsksForTheKindOfSystemOnce ) {
   testing::FLAGS_gtest_death_test_style = "threadsafe";
   EXPECT_EXIT( runOn( "modular", "fixed", { 3, 5, 7 } ), testing::ExitedWithCode( 0 ), "" );
   EXPECT_EXIT( runOn( "fixed", "modular", { 0, 5, 7 } ), testing::ExitedWithCode( 0 ), "" );
}

TEST( EthIntfId, ParentOfASubInterface ) {
   for( std::string name : { "Ethernet3", "Ethernet3/1", "Ethernet3/1/4", "Unconnected3" } ) {
      IntfId sub( name + ".7" );
      EXPECT_EQ( EthIntfId::subIntf( sub ), 7 );
      EXPECT_EQ( EthIntfId::parentIntfIdFromSubIntf( sub ), IntfId( name ) );
      EXPECT_EQ( EthIntfId::subIntf( IntfId( name ) ), 0 );
   }
}

TEST( InternalIntfId, HasAPortAndMaybeAModule ) {
   EXPECT_EQ( InternalIntfId::module( IntfId( "Internal5" ) ), 0 );
   EXPECT_EQ( InternalIntfId::port( IntfId( "Internal5" ) ), 5 );
   EXPECT_EQ( InternalIntfId::module( IntfId( "Internal4/5" ) ), 4 );
   EXPECT_EQ( InternalIntfId::port( IntfId( "Internal4/5" ) ), 5 );
}

TEST( EthIntfIdDeathTest, BrokenPreconditionsStopTheProcess ) {
   IntfId ethernet( "Ethernet1" ), management( "Management1" ), noParts( 0 );
   EXPECT_DEATH( EthIntfId::port( management ), "EthIntfId.*port.*`isEthIntfId\\( intfId \\)'" );
   EXPECT_DEATH( EthIntfId::lane( noParts ), "EthIntfId.*lane.*`0'" );
   EXPECT_DEATH( EthIntfId::module( IntfId() ),
                 "`isEthIntfId\\( intfId \\) \\|\\| Ostel::MgmtIntfId" );
   EXPECT_DEATH( EthIntfId::parentIntfIdFromSubIntf( ethernet ), "`subIntf\\( subIntfId \\)'" );
   EXPECT_DEATH( InternalIntfId::port( ethernet ), "`isInternalIntfId\\( intfId \\)'" );
}

TEST( EthIntfId, PrintsItsNumberAndReadsItsFrame ) {
   IntfId one( "Ethernet1" );
   EthIntfId id( one.intfId );
   std::string const number = std::to_string( one.intfId );
   EXPECT_EQ( valueToStrep( id ), number );
   EXPECT_EQ( testing::PrintToString( id ), number );

   auto read = []( std::string const & fields ) {
      return strepToValue< EthIntfId >( "Value('Ostel::EthIntfId', ** {" + fields + ")" );
   };
   EXPECT_EQ( read( "'intfId': " + number + "}" ), id );
   EXPECT_EQ( read( "'intfId': 5, 'intfId': 18446744073709551615}" ).intfId, ~0ull );
   EXPECT_EQ( read( "'stringValue': 'Ethernet1'}" ), EthIntfId() );
   EXPECT_EQ( read( "}" ), EthIntfId() );

   EXPECT_EQ( errorOf( [ & ] { strepToValue< EthIntfId >( number ); } ),
              "expected Value('Ostel::EthIntfId', ** {})" ); // which is taken
   EXPECT_THROW( strepToValue< InternalIntfId >( "Value('Ostel::EthIntfId', ** {})" ),
                 RangeException );
   EXPECT_EQ( errorOf( [ & ] { read( "'port': 1}" ); } ), "EthIntfId has no such attribute: port" );
   EXPECT_EQ(
      errorOf( [] { strepToValue< EthIntfId >( "Value('Ostel::EthIntfId', ** {'intfId': 1 " ); } ),
      "premature end of value type EthIntfId" );
}

TEST( EthIntfId, AnswersReflectiveCallers ) {
   IntfId sub( "Ethernet3/1.7" );
   Ptr< GenericIf > object = wrap( EthIntfId( sub.intfId ) );
   auto intfId = [ & ]( IntfId id ) { return list( { wrap( id ) } ); };

   EXPECT_EQ( ask( object, "stringValue" ), "'Ethernet3/1.7'" );
   EXPECT_EQ( ask( object, "shortName" ), "'Et3/1.7'" );
   EXPECT_EQ( ask( object, "defaultAttribute" ), "'stringValue'" );
   EXPECT_EQ( ask( object, "intfId" ), std::to_string( sub.intfId ) );
   EXPECT_EQ( ask( object, "emptyIntfId" ), "4294967295" );
   EXPECT_EQ( ask( object, "hash", list( {} ) ), std::to_string( sub.hash() ) );
   EXPECT_EQ( ask( object, "partIs", list( { wrap( sub ), wrap( U8( 2 ) ), wrap( U32( 4 ) ) } ) ),
              "'Ethernet4/1.7'" );
   EXPECT_EQ( ask( object, "parts", intfId( sub ) ), "3" );
   EXPECT_EQ( ask( object, "isEthIntfId", intfId( sub ) ), "True" );
   EXPECT_EQ( ask( object, "subIntf", intfId( sub ) ), "7" );
   EXPECT_EQ( ask( object, "parentIntfIdFromSubIntf", intfId( sub ) ), "'Ethernet3/1'" );
   EXPECT_EQ( ask( object, "port", intfId( IntfId( "Ethernet9" ) ) ), "9" );
   EXPECT_EQ( ask( object, "ethIntfIdType" ), "0" );
   EXPECT_EQ( ask( object, "unconnectedSubType" ), "1" );

   EXPECT_EQ( ask( object, "handleInitialized", list( { wrap( String8( "Internal4/5" ) ) } ) ),
              "nothing" );
   EXPECT_EQ( object->strRep(), std::to_string( IntfId( "Internal4/5" ).intfId ) );

   Ptr< GenericIf > internal = wrap( InternalIntfId() );
   EXPECT_EQ( ask( internal, "module", intfId( IntfId( "Internal4/5" ) ) ), "4" );
   EXPECT_EQ( ask( internal, "internalIntfIdType" ), "5" );
   EXPECT_EQ( internal->attributeOp( { 0, 262 } )->strRep(), "True" );
   EXPECT_EQ( internal->attributeOp( { 0, 258 }, wrap( InternalIntfId( 5 ) ) )->strRep(), "True" );
}

TEST( EthIntfId, RefusesReflectiveCallers ) {
   Ptr< GenericIf > object = wrap( EthIntfId() ), constant = wrap( EthIntfId(), true );
   Ptr< GenericIf const > ethernet = wrap( IntfId( "Ethernet1" ) ),
                          other = wrap( IntfId( "Management1" ) );
   auto asking = [ & ]( char const * name, Ptr< GenericIf const > const & arguments ) {
      return [ =, &object ] { ask( object, name, arguments ); };
   };
   // what stops a C++ caller is an error to these
   EXPECT_EQ( errorOf( asking( "port", list( { other } ) ) ), "isEthIntfId( intfId )" );
   EXPECT_EQ( errorOf( asking( "parentIntfIdFromSubIntf", list( { ethernet } ) ) ),
              "subIntf( subIntfId )" );

   EXPECT_EQ( refused< TypeException >( asking( "port", {} ) ), "Kiv::GenericIf::List_" );
   EXPECT_EQ( refused< TypeException >( asking( "port", list( {} ) ) ), "intfId" );
   EXPECT_EQ( refused< TypeException >( asking( "port", list( { wrap( 7u ) } ) ) ), "U32" );
   EXPECT_EQ( refused< UnknownArgException >( asking( "port", list( { ethernet, ethernet } ) ) ),
              "port" );

   Ptr< GenericIf > number = wrap( U64( 5 ) );
   EXPECT_THROW( write( *constant, "intfId", number ), ConstException );
   write( *object, "intfId", number );
   EXPECT_EQ( object->strRep(), "5" );
}

TEST( EthIntfId, IsMadeFromAName ) {
   KivType * type = KivType::typeNode( "Ostel::EthIntfId" );
   ASSERT_EQ( type, EthIntfId::_fwkType() );
   EXPECT_EQ( type->base, GenericIntfId::_fwkType() );
   // the kind is not checked
   auto made = construct( type, { wrap( String8( "Management1" ) ) } );
   EXPECT_EQ( valueOf< EthIntfId >( *made ), IntfId( "Management1" ) );
   EXPECT_EQ( valueOf< EthIntfId >( *construct( type ) ), IntfId() );
}

} // namespace
