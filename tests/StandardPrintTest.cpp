// C++23 has std::print(), which calls with a std::string find, too. What is declared here stands
// for it where the standard library lacks it: no header may call a print() of its own.
#include <concepts>
#include <string>
#include <string_view>
#include <type_traits>

namespace std {
template< class... A > struct FormatOf {
   template< class T >
      requires convertible_to< T const &, string_view >
   consteval FormatOf( T const & );
};
template< class... A > void print( FormatOf< type_identity_t< A >... >, A &&... );
} // namespace std

#include <Errdisable.h>
#include <EthIntf.h>
#include <LinkFlap.h>

#include <gtest/gtest.h>

TEST( StandardPrint, isNotTakenForATextForm ) {
   EXPECT_EQ( Kiv::valueToStrep( std::string( "a" ) ), "'a'" );
   EXPECT_EQ( Kiv::valueToStrep( Ostel::IntfId( "Ethernet1" ) ), "'Ethernet1'" );
}
