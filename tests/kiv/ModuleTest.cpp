/*
 * Sets up small types in Toy with four modules for them, then checks how types get registered and
 * how slips in their tables are reported. Each type names an init function, which calls
 * registerTypes on a module with a list of types. A field of another module's type brings that
 * module in as well. Registered types end up in the list of the global IntrospectionReactor, so
 * the tests that register modules save that list and put it back. Other tests build TypeInfo or
 * KivType objects by hand.
 */
#include "Reflect.h"

#include <kiv/EntityType.h>

using namespace Kiv;

// Two modules; a field of Paint makes the first one use the second.
void initPaints();
void initColours();

namespace Toy {

enum Colour : U32 { red, green };
KIV_ENUMERATION( Colour, initColours );

struct PaintFields {
   Colour colour = red;
   U16 litres = 0;
   bool operator==( PaintFields const & ) const = default;
   static Attributes const attributes;
};
using Paint = Value< PaintFields, initPaints >;
// Its init function registers colours, whose list holds only Colour, so the first use of this type
// throws an InternalException.
enum Forgotten : U32 { inTheList };
KIV_ENUMERATION( Forgotten, initColours );

constinit Attributes const PaintFields::attributes =
   fields< &PaintFields::colour, &PaintFields::litres >;

// Bases that are listed behind what is derived from them, or whose own attributes bring in a module
// with a type derived from them.
void initVehicles();
void initFuels();
enum Fuel : U32 { petrol, hay };
KIV_ENUMERATION( Fuel, initFuels );

struct Vehicle : EntityType< Vehicle, Entity > {
   using EntityType::EntityType;
   Fuel fuel() const { return petrol; }
   static TypeInfo const typeInfo;
};
struct Car : EntityType< Car, Vehicle > {
   using EntityType::EntityType;
   static TypeInfo const typeInfo;
};
struct Horse : EntityType< Horse, Vehicle > {
   using EntityType::EntityType;
   static TypeInfo const typeInfo;
};

constexpr Rows vehicleRows{ fixed< &Vehicle::fuel >( 258 ) };
constinit TypeInfo const Vehicle::typeInfo =
   entityInfo< Vehicle, Name >( vehicleRows, initVehicles, { "name" } );
constinit TypeInfo const Car::typeInfo =
   entityInfo< Car, Name >( noRows, initVehicles, { "name" } );
// Horse is registered with fuels although its base belongs to vehicles. Vehicle has an attribute
// of type Fuel, so registering Vehicle brings in the very module that holds a type derived from
// it.
constinit TypeInfo const Horse::typeInfo =
   entityInfo< Horse, Name >( noRows, initFuels, { "name" } );

// Car stands ahead of its base Vehicle, so registration can't rely on the order of the list.
constinit Module vehicles{ typeList< Car, Vehicle > };
constinit Module fuels{ typeList< Horse, Fuel > };
void initVehicles() { vehicles.registerTypes(); }
void initFuels() { fuels.registerTypes(); }

} // namespace Toy

namespace {
constinit Module paints{ typeList< Toy::Paint > };
constinit Module colours{ typeList< Toy::Colour > };
} // namespace

void initPaints() { paints.registerTypes(); }
void initColours() { colours.registerTypes(); }

namespace {

TEST( Module, registersOnceAsSoonAsTheServiceIsReady ) {
   auto service = IntrospectionReactor::global();
   auto const before = service->types;

   // While ready is false, initPaints must leave the list as it was and attributeQ empty, yet a
   // default value already prints with its fields.
   service->ready = false;
   KivType * paint = Toy::Paint::_fwkType();
   initPaints();
   EXPECT_EQ( service->types, before );
   EXPECT_TRUE( paint->attributeQ.empty() );
   EXPECT_EQ( defaultOf( paint )->strRep(),
              "Value('Toy::Paint', ** {'colour': 'red', 'litres': 0})" );

   service->ready = true;
   // The call that came too early must not count as done: this one does the registration, and the
   // repeated calls further down change nothing.
   initPaints();
   // the module of the field's type came first
   std::vector expected = before;
   expected.insert( expected.end(), { Toy::_fwkType_Colour(), paint } );
   EXPECT_EQ( service->types, expected );
   EXPECT_EQ( Toy::Paint::_fwkType(), paint );
   ASSERT_EQ( paint->attributeQ.size(), 2 );
   EXPECT_EQ( paint->attr( "colour" )->type, Toy::_fwkType_Colour() );

   initPaints();
   initColours();
   EXPECT_EQ( service->types, expected );
   service->types = before; // the rest of the tests know nothing of paints
}

TEST( Module, typesInheritAttributesInWhateverOrderTheyAreListed ) {
   auto service = IntrospectionReactor::global();
   auto const before = service->types;
   for( KivType * type : { Toy::Car::_fwkType(), Toy::Horse::_fwkType() } )
      for( char const * inherited : { "name", "fuel" } )
         EXPECT_TRUE( type->attr( inherited ) ) << type->name() << "::" << inherited;
   // Asking for two types adds four: Car and Vehicle from one module, Horse and Fuel from the
   // other.
   EXPECT_EQ( service->types.size(), before.size() + 4 );
   service->types = before;
}

// What the compiler can't see in a table.
TEST( Module, slipsInTablesAreNamedWhenTheTypeIsFirstUsed ) {
   // A row made here has a same function, which lets it pass as fixed or stored. computed has
   // none, and is refused as an argument of the constructor.
   auto row = []( std::string_view name, AttributeId id, TypeInfo const & type ) {
      return Attribute{ .name = name,
                        .kind = {},
                        .type = &type,
                        .id = id,
                        .same = []( Entity const &, Entity const & ) { return true; },
                        .isLogged = true };
   };
   Attribute computed = row( "size", 258, typeInfo< U32 > );
   computed.same = nullptr;
   std::vector< std::string > names;
   // All names are in place before the first row is made: the rows take views of these strings,
   // and a growing vector could move them.
   for( int i = 0; i < 128; ++i ) names.push_back( "a" + std::to_string( i ) );
   std::vector< Attribute > many;
   // The ids run from 258 to 385. Together with the inherited name, a0 to a126 make 128
   // attributes, so a127 is the first one over the limit.
   for( int i = 0; i < 128; ++i ) many.push_back( row( names[ i ], 258 + i, typeInfo< bool > ) );

   // The first case is the valid one. In the second, 130 collides with the number of name, which
   // Slip inherits from Entity.
   struct {
      std::vector< Attribute > rows;
      Argument argument;
      char const * error;
   } const cases[]{
      { { row( "size", 258, typeInfo< U32 > ) }, { "size", &typeInfo< U32 > }, "no error" },
      { { row( "size", 130, typeInfo< U32 > ) }, {}, "Toy::Slip::size has the number of name" },
      { { row( "size", 258, typeInfo< U16 > ) },
        { "size", &typeInfo< U32 > },
        "Toy::Slip::size is an argument of the constructor, but no fixed or stored attribute of "
        "its type" },
      { { computed },
        { "size", &typeInfo< U32 > },
        "Toy::Slip::size is an argument of the constructor, but no fixed or stored attribute of "
        "its type" },
      { {},
        { "sise", &typeInfo< U32 > },
        "Toy::Slip::sise is an argument of the constructor, but no fixed or stored attribute of "
        "its type" },
      { many, {}, "Toy::Slip::a127 is one too many: 128 attributes of a type can be replicated" } };
   for( auto const & c : cases ) {
      // info keeps a pointer to this span, so the span has to live until the KivType is built.
      std::span< Attribute const > rows = c.rows;
      TypeInfo info{ .name = "Toy::Slip",
                     .kind = TypeInfo::entity,
                     .size = 0,
                     .descriptor = nullptr,
                     .base = &Entity::typeInfo,
                     .attributes = &rows,
                     .arguments = { { c.argument } } };
      EXPECT_EQ( errorOf< InternalException >( [ & ] { KivType( info, Entity::_fwkType() ); } ),
                 c.error );
   }
   EXPECT_EQ( errorOf< InternalException >( [] { Toy::_fwkType_Forgotten(); } ),
              "Toy::Forgotten is not in the list of its module" );
}

struct Local {};

// A program with hidden symbols has its own tables. But of a namespace without a name, each source
// file has types of its own.
TEST( Module, tablesOfOneTypeShareItsDescriptor ) {
   static constinit KivType * slots[ 4 ]{};
   // Each table gets a slot of its own, so the two of Toy::Shared can agree on a type only through
   // their name. Local lies in a namespace without a name, which keeps its tables apart.
   auto table = [ slot = slots ]( std::string_view name ) mutable {
      return new TypeInfo{
         .name = name, .kind = TypeInfo::builtin, .size = 0, .descriptor = slot++ };
   };
   static auto &shared = *table( "Toy::Shared" ), &sharedToo = *table( "Toy::Shared" ),
               &local = *table( qualifiedNameOf< Local >() ),
               &localToo = *table( qualifiedNameOf< Local >() );
   EXPECT_EQ( shared.type(), sharedToo.type() );
   EXPECT_EQ( shared, sharedToo );
   EXPECT_NE( local.type(), localToo.type() );
   EXPECT_NE( local, localToo );
}

TEST( Module, laterDeclarationReplacesTheInheritedOne ) {
   // Built directly, the type starts with an empty attributeQ although Paint has fields, so the
   // size of 2 below comes from a and b alone.
   KivType derived( typeInfo< Toy::Paint >, nullptr );
   auto declare = [ & ]( char const * name, AttributeId id ) {
      static auto & all = *new std::vector< Ptr< KivAttr > >; // they live for ever
      // 0x3f is the largest value accepted for the flags; 0x40 at the end of the test is already
      // refused.
      all.push_back( new KivAttr( name, id, typeOf< bool >(), nullptr, {},
                                  KivAttr::KivAttrIntrospectionFlags( 0x3f ) ) );
      derived.attributeQEnq( all.back() );
   };
   declare( "a", 1 );
   declare( "b", 2 );
   declare( "a", 3 );
   ASSERT_EQ( derived.attributeQ.size(), 2 );
   // The second a removes the first and joins at the end instead of taking over its place: the
   // queue is b (2), a (3).
   EXPECT_EQ( derived.attributeQ[ 1 ]->id, 3 );
   EXPECT_EQ( derived.attr( "a" )->id, 3 );
   EXPECT_EQ( errorOf( [] { KivAttr::KivAttrIntrospectionFlags( 0x40 ); } ),
              "KivAttrIntrospectionFlags::value > 0x3f not allowed" );
}

} // namespace
