// What programs that know nothing of Ethernet learn about a port.
#include <EthIntfDetailsProvider.h>

#include <gmock/gmock.h>

using namespace Interface;
using Kiv::Ptr;

namespace {

Ptr< EthPhyIntfStatus > port( Ostel::IntfId id, U16 relativeIfindex = 0 ) {
   return new EthPhyIntfStatus( id, nullptr, 1, {}, relativeIfindex );
}

Intf::IntfDetailsProvider const & provider() {
   return *Intf::intfDetailsProvider( "Interface::EthPhyIntfStatus" );
}

TEST( DetailsProvider, isRegisteredForPorts ) {
   ASSERT_TRUE( Intf::intfDetailsProvider( "Interface::EthPhyIntfStatus" ) );
   EXPECT_EQ( provider().intfStatusTypeName(), "Interface::EthPhyIntfStatus" );
   EXPECT_EQ( Intf::intfDetailsProvider( "Interface::EthIntfStatus" ), nullptr );
}

TEST( DetailsProvider, numbersInterfaces ) {
   struct {
      char const * name;
      U16 relative;
      int ifIndex;
   } const cases[] = {
      { "Ethernet3/5", 0, 3005 }, { "Ethernet3/5/2", 0, 3062 },   { "Ethernet4/83/12", 0, 5008 },
      { "Ethernet5", 0, 5 },      { "Ethernet3/5", 7, 3007 },     { "Ethernet3/5/2", 7, 3007 },
      { "Ethernet5", 9, 9 },      { "Management1/1", 0, 999011 }, { "Management2", 0, 999002 },
      { "Unconnected5", 7, -2 },  { "Internal1/4", 0, -2 },       { "", 0, -1 },
   };
   for( auto const & c : cases ) {
      Ptr status = port( Ostel::IntfId( c.name ), c.relative );
      EXPECT_EQ( provider().ifIndex( status ), c.ifIndex ) << c.name;
      EXPECT_EQ( EthIntf::ifIndex( status, 100000 ),
                 c.ifIndex < 0 ? c.ifIndex : 100000 + c.ifIndex )
         << c.name;
   }
}

// No name gives such an identifier, but a peer can.
TEST( DetailsProvider, hasNoNumberForAnIdentifierWithoutNumbers ) {
   for( U16 relative : { 0, 7 } )
      EXPECT_EQ( provider().ifIndex( port( Ostel::IntfId( U64( 0 ) ), relative ) ), -1 );
}

TEST( DetailsProvider, tellsTheSpeed ) {
   Ptr status = port( "Ethernet1" );
   double const mbps[] = { 0, 10, 100, 1000, 10000, 25000, 40000, 50000, 100000, 0 };
   for( unsigned speed = 0; speed < std::size( mbps ); ++speed ) {
      status->speedIs( EthSpeed( speed ) );
      EXPECT_EQ( provider().speed( status ), mbps[ speed ] * 1000000 ) << speed;
   }
}

TEST( DetailsProvider, tellsTheAddressInUse ) {
   // also of an Ethernet interface that is no port
   Ptr status = new EthIntfStatus( "Ethernet1", nullptr, 1 );
   status->addrIs( Ostel::EthAddr( "02:00:00:ab:cd:ef" ) );
   EXPECT_EQ( provider().physAddr( status ),
              Kiv::String8( std::string( "\2\0\0\xab\xcd\xef", 6 ) ) );
   EXPECT_EQ( provider().eui64( status ),
              ( Ostel::Eui64{ 2, 0, 0, 0xff, 0xfe, 0xab, 0xcd, 0xef } ) );
   status->forwardingModelIs( forwardingModelRouted );
   EXPECT_EQ( provider().physAddr( status ), Kiv::String8( std::string( 6, '\0' ) ) );
}

TEST( DetailsProvider, tellsWhetherAConnectorIsThere ) {
   Ptr status = port( "Ethernet1" );
   for( XcvrPresence p : { xcvrPresenceUnknown, xcvrNotApplicable, xcvrNotPresent, xcvrPresent } ) {
      status->xcvrPresenceIs( p );
      EXPECT_EQ( provider().connectorPresent( status ), p == xcvrPresent ) << p;
   }
}

TEST( DetailsProvider, isNeutralAboutOthers ) {
   Ptr< IntfStatus > const others[] = { nullptr, new IntfStatus( "Ethernet1", nullptr, 1 ) };
   for( Ptr< IntfStatus const > status : others ) {
      EXPECT_EQ( provider().ifIndex( status ), -1 );
      EXPECT_EQ( provider().ianaType( status ), 6 );
      EXPECT_EQ( provider().speed( status ), 0 );
      EXPECT_EQ( provider().physAddr( status ), "" );
      EXPECT_EQ( provider().eui64( status ), Ostel::Eui64() );
      EXPECT_FALSE( provider().connectorPresent( status ) );
      EXPECT_EQ( provider().remoteTunnelEndpoint( status ), Ostel::IpGenAddr() );
   }
}

} // namespace
