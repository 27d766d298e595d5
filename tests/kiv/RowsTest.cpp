#include <kiv/EntityType.h>

using namespace Kiv;

namespace {

constexpr auto table( AttributeId first, AttributeId second ) {
   return std::array{ Attribute{ .name = "first", .kind = {}, .type = nullptr, .id = first },
                      Attribute{ .name = "second", .kind = {}, .type = nullptr, .id = second } };
}
constexpr bool compiles( auto const & ) { return true; }

constexpr Rows rows{ table( 258, 259 ) };
constexpr std::string_view names[]{ "first", "second", "third" };

template< int i >
concept IsRow = requires {
   typename std::bool_constant< compiles( rows[ names[ i ] ] ) >;
};
template< AttributeId... ids >
concept AreRows = requires {
   typename std::bool_constant< compiles( Rows( table( ids... ) ) ) >;
};

// Slips that would read beyond the table, or mix up two attributes on the stream.
static_assert( IsRow< 0 > && IsRow< 1 > && !IsRow< 2 > );
static_assert( AreRows< 258, 259 > && !AreRows< 258, 258 > );

} // namespace
