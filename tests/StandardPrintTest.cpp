// An unqualified call of print() with a std::string finds C++23's std::print(), too. The
// declaration below stands for that: no header may make such a call.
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
