#include "Reflect.h"

using namespace Kiv;

namespace {

bool isField( Attribute const & a ) { return a.read && ( a.at || a.write ); }

struct ValueTest : testing::TestWithParam< KivType * > {
   KivType * type = GetParam();
   std::string name{ type->name() };
   U64 next = 2;
   Ptr< GenericIf > initial = defaultOf( type ), full = filled( type, next );
   std::string text{ full->strRep() };

   Ptr< GenericIf > parse( String8 const & t ) { return type->genericIf( t, false ); }

   std::string field( Attribute const & a, GenericIf & of, char const * colon = ": " ) {
      std::string text( of.attributeOp( { a.id, Op::read } )->strRep() );
      return "'" + std::string( a.name ) + "'" + colon + text;
   }
};

TEST_P( ValueTest, textAndLogGiveTheValueBack ) {
   EXPECT_FALSE( equal( *initial, full ) );
   for( auto const & value : { initial, full } ) {
      EXPECT_TRUE( equal( *parse( value->strRep() ), value ) ) << value->strRep();
      std::string bytes = logged( *value );
      EXPECT_TRUE( equal( *fromLog( type, bytes ), value ) );
      bytes.pop_back();
      EXPECT_THROW( fromLog( type, bytes ), AttrLogRecordException );
   }
   EXPECT_EQ( errorOf( [ & ] { parse( text + "x" ); } ),
              "junk at column " + std::to_string( text.size() ) + " deserializing " + text + "x" );
}

TEST_P( ValueTest, fieldsStandInAnyOrder ) {
   std::string open = "Value('" + std::string( type->info.name ) + "', ** {";
   if( !text.starts_with( "Value(" ) ) return; // prints as its one field

   std::string inOrder, reversed, initialOnes;
   for( Attribute const & a : type->info.own() )
      if( isField( a ) ) {
         inOrder += ( inOrder.empty() ? "" : ", " ) + field( a, *full );
         reversed = field( a, *full, " \t:\n" ) + ( reversed.empty() ? " " : " ,  " ) + reversed;
         initialOnes += field( a, *initial ) + ", ";
      }
   EXPECT_EQ( text, open + inOrder + "})" );
   std::string blanks = " Value ( '" + std::string( type->info.name ) + "' ,  ** { ";
   EXPECT_TRUE( equal( *parse( blanks + reversed + " } ) " ), full ) );
   EXPECT_TRUE(
      equal( *parse( open + initialOnes + inOrder + "})" ), full ) ); // the last one counts
   EXPECT_TRUE( equal( *parse( open + "})" ), initial ) );

   for( std::string const & cut : { open, open + inOrder, open + inOrder + " " } )
      EXPECT_EQ( errorOf( [ & ] { parse( cut ); } ), "premature end of value type " + name );
   EXPECT_EQ( errorOf( [ & ] { parse( open + "'Mode': 1})" ); } ),
              name + " has no such attribute: Mode" );
   for( std::string const & none : { std::string(), name, "Value('" + name + "', ** {})" } )
      EXPECT_EQ( errorOf( [ & ] { parse( none ); } ),
                 "expected " + std::string( initial->strRep() ) );
   for( std::string const & wrong : { open + inOrder + ",})", open + inOrder + " " + inOrder + "})",
                                      open + inOrder + "}", "value" + text.substr( 5 ) } )
      EXPECT_THROW( parse( wrong ), RangeException ) << wrong;
}

TEST_P( ValueTest, constValueIsOnlyRead ) {
   Ptr constant = type->genericIf( full->voidPtrIs( type ), true );
   for( Attribute const & a : type->info.own() ) {
      if( !a.read || !a.id ) continue;
      EXPECT_TRUE( constant->attributeOp( { a.id, Op::read } )->isConst() ) << a.name;
   }
   for( AttributeId id : { 0, 2, 999 } )
      EXPECT_EQ( errorOf< ConstException >( [ & ] {
                    constant->attributeOp( { id, Op::write } );
                 } ),
                 "attempting to modify a const instance" );
   EXPECT_TRUE( equal( *constant->clone(), full ) );
   EXPECT_TRUE( constant->clone()->isConst() );
}

TEST_P( ValueTest, refusedOperationsNameTheirAttribute ) {
   Ptr value = full->clone();
   for( Attribute const & a : type->info.own() ) {
      if( !a.read || !a.id ) continue;
      auto op = [ & ]( unsigned o, Ptr< GenericIf const > const & index = {},
                       Ptr< GenericIf > const & v = {} ) {
         return [ =, &a ] { value->attributeOp( { a.id, o }, index, v ); };
      };
      EXPECT_EQ( refused< BadIndexAttrException >( op( Op::read, value ) ), a.name );
      EXPECT_EQ( refused< OpNotSupportedException >( op( Op::count ) ), a.name );
      if( !a.write ) {
         EXPECT_EQ( refused< OpNotSupportedException >( op( Op::write, {}, value ) ), a.name );
         continue;
      }
      EXPECT_EQ( refused< TypeException >( op( Op::write ) ), a.name );
      EXPECT_EQ( refused< TypeException >( op( Op::write, {}, value ) ), name );
   }
   EXPECT_TRUE( equal( *value, full ) );
   EXPECT_EQ( refused< TypeException >( [ & ] {
                 value->attributeOp( { 0, Op::equal } );
              } ),
              "kivOpArg" );
   EXPECT_EQ( refused< TypeException >( [ & ] { equal( *value, wrap( 1.5 ) ); } ), "double" );
   EXPECT_THROW( value->attributeOp( { 999, Op::read } ), UnknownAttrException );
   EXPECT_THROW( value->attributeId( "noSuchName" ), UnknownAttrException );
}

TEST_P( ValueTest, isBuiltFromItsArguments ) {
   EXPECT_TRUE( equal( *construct( type ), initial ) );
   EXPECT_TRUE( valueOf< bool >( *initial->attributeOp( { 0, Op::isDefault } ) ) );
   EXPECT_FALSE( valueOf< bool >( *full->attributeOp( { 0, Op::isDefault } ) ) );
   EXPECT_TRUE( valueOf< bool >( *full->attributeOp( { 0, Op::notEqual }, initial ) ) );

   auto const & arguments = type->info.arguments;
   if( !arguments.empty() ) {
      EXPECT_EQ( refused< TypeException >( [ & ] { construct( type, { nullptr } ); } ),
                 arguments[ 0 ].name );
   }
   EXPECT_EQ( refused< UnknownArgException >(
                 [ & ] { construct( type, GenericIfList( arguments.size() + 1, full ) ); } ),
              name );
   for( auto const & noList : { Ptr< GenericIf >(), full } )
      EXPECT_EQ( refused< TypeException >( [ & ] { type->genericIf( noList.get(), false ); } ),
                 "Kiv::GenericIf::List_" );
}

// Identifiers and addresses are made from a text and print as one.
std::vector< KivType * > typesMadeOfNumbers() {
   std::vector< KivType * > types = typesOfKind( TypeInfo::value );
   std::erase_if( types, []( KivType const * type ) {
      auto isText = []( auto const & of ) { return *of.type == typeInfo< String8 >; };
      return std::ranges::any_of( type->info.arguments, isText ) ||
             std::ranges::any_of( type->info.own(), isText );
   } );
   return types;
}
INSTANTIATE_TEST_SUITE_P( all, ValueTest, testing::ValuesIn( typesMadeOfNumbers() ), TypeName() );

} // namespace
