#include <EthIntfDetailsProvider.h>
#include <EthIntfId.h>

#include <optional>

namespace EthIntf {

using namespace Interface;

int ifIndex( Kiv::Ptr< EthPhyIntfStatus const > status, int base ) {
   Ostel::IntfId const id = status->intfId();
   if( Ostel::EthIntfId::isUnconnected( id ) || Ostel::InternalIntfId::isInternalIntfId( id ) )
      return -2;
   if( Ostel::MgmtIntfId::isMgmtIntfId( id ) )
      return base + 999000 + Ostel::MgmtIntfId::module( id ) * 10 + Ostel::MgmtIntfId::port( id );
   // another process may send an identifier that no name has
   if( !Ostel::EthIntfId::isEthIntfId( id ) || !Ostel::GenericIntfId::parts( id ) ) return -1;

   int const port = Ostel::EthIntfId::port( id ), module = Ostel::EthIntfId::module( id ),
             lane = Ostel::EthIntfId::lane( id ), relative = status->relativeIfindex().value;
   if( relative ) return module * 1000 + base + relative;
   if( !lane ) return module * 1000 + base + port;
   if( module ) return module * 1000 + base + port * 12 + lane;
   return base + port * 1000 + lane;
}

double ethSpeedToBitsPerSecond( EthSpeed speed ) {
   constexpr double mbps[] = { 0, 10, 100, 1000, 10000, 25000, 40000, 50000, 100000 };
   return speed < std::size( mbps ) ? mbps[ speed ] * 1e6 : 0;
}

Kiv::String8 ethAddrToBytesString( Ostel::EthAddr const & address ) {
   return std::string( address.bytes.begin(), address.bytes.end() );
}

namespace {

std::optional< Ostel::EthAddr > addressOf( Intf::IntfDetailsProvider::Status const & status ) {
   auto ethernet = Kiv::ptrCast< EthIntfStatus const >( status );
   if( !ethernet ) return {};
   return ethernet->forwardingModel() == forwardingModelRouted ? ethernet->routedAddr()
                                                               : ethernet->addr();
}

} // namespace

Kiv::String8 EthIntfDetailsProvider::physAddr( Status status ) const {
   auto address = addressOf( status );
   return address ? ethAddrToBytesString( *address ) : Kiv::String8();
}

Ostel::Eui64 EthIntfDetailsProvider::eui64( Status status ) const {
   auto address = addressOf( status );
   return address ? address->eui64() : Ostel::Eui64();
}

namespace {

class EthPhyIntfDetailsProvider final : public EthIntfDetailsProvider {
public:
   EthPhyIntfDetailsProvider() { Intf::registerIntfDetailsProvider( this ); }

   Kiv::String8 intfStatusTypeName() const override { return EthPhyIntfStatus::typeInfo.name; }
   int ifIndex( Status status ) const override {
      auto port = portOf( status );
      return port ? EthIntf::ifIndex( port, 0 ) : -1;
   }
   int ianaType( Status ) const override { return 6; } // ethernetCsmacd
   double speed( Status status ) const override {
      auto port = portOf( status );
      return port ? ethSpeedToBitsPerSecond( port->speed() ) : 0;
   }
   bool connectorPresent( Status status ) const override {
      auto port = portOf( status );
      return port && port->xcvrPresence() == xcvrPresent;
   }

private:
   static Kiv::Ptr< EthPhyIntfStatus const > portOf( Status const & status ) {
      return Kiv::ptrCast< EthPhyIntfStatus const >( status );
   }
};

EthPhyIntfDetailsProvider const provider;

} // namespace

} // namespace EthIntf
