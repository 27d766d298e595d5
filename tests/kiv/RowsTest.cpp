// Slips in tables that must not compile.
#include <kiv/EntityType.h>
#include <kiv/Value.h>

using namespace Kiv;

namespace {

constexpr auto table( AttributeId first, AttributeId second ) {
   return std::array{ Attribute{ .name = "first", .kind = {}, .type = nullptr, .id = first },
                      Attribute{ .name = "second", .kind = {}, .type = nullptr, .id = second } };
}
constexpr bool compiles( auto const & ) { return true; }

constexpr Rows rows{ table( 258, 259 ) };
constexpr std::string_view names[]{ "first", "second", "third" };
constexpr std::string_view setters[]{ "firstIs", "secondInc", "thirdIs" };

template< int i >
concept IsRow = requires {
   typename std::bool_constant< compiles( rows[ names[ i ] ] ) >;
};
template< int i >
concept HasSetter = requires {
   typename std::bool_constant< compiles( RowToSet( rows, setters[ i ] ) ) >;
};
template< AttributeId... ids >
concept AreRows = requires {
   typename std::bool_constant< compiles( Rows( table( ids... ) ) ) >;
};
static_assert( IsRow< 0 > && IsRow< 1 > && !IsRow< 2 > );
static_assert( HasSetter< 0 > && HasSetter< 1 > && !HasSetter< 2 > );
static_assert( AreRows< 258, 259 > && !AreRows< 258, 258 > && !AreRows< 258, -259 > );

struct MixFields {
   bool flag = false;
   String8 text;
   U8 number = 0;
};
template< auto... members >
concept AreFields = requires {
   typename std::bool_constant< compiles( numbered( 2, field< members >()... ) ) >;
};
constexpr auto flag = &MixFields::flag;
constexpr auto text = &MixFields::text;
constexpr auto number = &MixFields::number;
static_assert( AreFields< flag, text, number > );
static_assert( !AreFields< flag, text > && !AreFields< flag, text, flag > );

} // namespace
