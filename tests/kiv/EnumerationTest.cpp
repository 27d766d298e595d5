/*
 * Takes enumeration types through their text, number and log forms and back. typesOfKind supplies
 * the types, and the fixture reads the name and the enumerator count of the one under test. parse
 * makes a value from quoted text, number from a U32, and the tests compare the results through
 * strRep, logged and fromLog. Where a value must be refused, the text of the exception is
 * compared.
 */
#include "Reflect.h"

using namespace Kiv;

namespace {

struct EnumerationTest : testing::TestWithParam< KivType * > {
   KivType * type = GetParam();
   // Members are initialised in the order of their declaration, so type has to stay ahead of name
   // and count, which read it.
   std::string name{ type->name() };
   U32 count = type->attributeQ.size();

   Ptr< GenericIf > parse( String8 const & text ) { return type->genericIf( text, false ); }
   Ptr< GenericIf > number( U32 n ) { return type->genericIf( &n, false ); }
};

TEST_P( EnumerationTest, namesAndNumbersBelongTogether ) {
   ASSERT_GT( count, 0 );
   for( U32 n = 0; n < count; ++n ) {
      KivAttr const & enumerator = *type->attributeQ[ n ];
      EXPECT_EQ( enumerator.id, static_cast< int >( n ) );
      String8 text = "'" + enumerator.name + "'";
      EXPECT_EQ( number( n )->strRep(), text );
      for( auto const & same : { parse( text ), fromLog( type, logged( *number( n ) ) ) } )
         EXPECT_EQ( *static_cast< U32 * >( same->voidPtrIs( type ) ), n ) << text;
   }
   EXPECT_EQ( logged( *number( 0 ) ), std::string( 4, '\0' ) );
}

TEST_P( EnumerationTest, numberWithoutNamePrintsButIsNotRead ) {
   for( U32 n : { count, ~0u } ) {
      // The cast makes the printed number signed: ~0u appears as -1.
      std::string text = "'" + name + "(" + std::to_string( static_cast< int >( n ) ) + ")'";
      EXPECT_EQ( number( n )->strRep(), text );
      EXPECT_EQ( errorOf( [ & ] { parse( text ); } ), name );
      EXPECT_EQ( errorOf( [ & ] { fromLog( type, logged( *number( n ) ) ); } ), name );
   }
}

TEST_P( EnumerationTest, onlyTheExactNameCounts ) {
   std::string first( type->attributeQ[ 0 ]->name );
   std::string upper = first;
   upper[ 0 ] = std::toupper( upper[ 0 ] );
   for( std::string const & wrong : { std::string(), name, upper, ' ' + first, first + ' ' } )
      EXPECT_EQ( errorOf( [ & ] { parse( "'" + wrong + "'" ); } ), name ) << wrong;
   // Columns count from 0 and include the opening quote: with a name of 3 letters the closing
   // quote is at 4 and the x at 3 + 2 = 5.
   EXPECT_EQ( errorOf( [ & ] { parse( "'" + first + "'x" ); } ),
              "junk at column " + std::to_string( first.size() + 2 ) + " deserializing '" + first +
                 "'x" );
}

TEST_P( EnumerationTest, oneAttributeAnswersACopy ) {
   Ptr value = defaultOf( type, true );
   EXPECT_EQ( value->strRep(), number( 0 )->strRep() );
   EXPECT_TRUE( value->clone()->isConst() );

   EXPECT_EQ( value->attributeId( "value" ), 1 );
   for( unsigned op : { Op::read, Op::write, Op::equal } ) {
      // Even a write with number( 1 ) leaves value at enumerator 0, and the answer matches it.
      Ptr copy = value->attributeOp( { 1, op }, {}, number( 1 ) );
      EXPECT_FALSE( copy->isConst() );
      EXPECT_EQ( copy->strRep(), value->strRep() );
   }
   for( AttributeId id : { 0, 2 } )
      EXPECT_EQ( refused< UnknownAttrException >( [ & ] {
                    value->attributeOp( { id, Op::read } );
                 } ),
                 name );
   EXPECT_EQ( refused< TypeException >( [ & ] { value->voidPtrIs( typeOf< U32 >() ); } ), name );
}

INSTANTIATE_TEST_SUITE_P( all, EnumerationTest,
                          testing::ValuesIn( typesOfKind( TypeInfo::enumeration ) ), TypeName() );

} // namespace
