#include <AnegCapsResolver.h>
#include <kiv/Module.h>

namespace Interface {

using namespace Kiv;

// Observes the capabilities for the resolver.
class AnegCapsResolver::KivEicap : public EthIntfCapabilities::NotifieeConst {
public:
   explicit KivEicap( AnegCapsResolver & resolver ) : resolver_( resolver ) {}

   void onXcvrAnegCaps() override { resolve(); }
   void onPhyAnegCaps( AutonegMode ) override { resolve(); }

private:
   void resolve() {
      if( resolver_.hasNotificationActive() && !resolver_.kivMarkedForDeletion() )
         resolver_.handleAnegCaps();
   }

   AnegCapsResolver & resolver_;
};

AnegCapsResolver::AnegCapsResolver( Ptr< EthIntfCapabilities const > const & eicap,
                                    Ptr< EthPhyIntfStatus > const & epis )
   : watcher_( new KivEicap( *this ) ), epis_( epis ) {
   watcher_->notifierIs( eicap );
   handleAnegCaps();
}

AnegCapsResolver::~AnegCapsResolver() { watcher_->notifierIs( nullptr ); }

Ptr< EthIntfCapabilities const > AnegCapsResolver::eicap() const { return watcher_->notifier(); }

void AnegCapsResolver::eicapIs( Ptr< EthIntfCapabilities const > const & eicap ) {
   if( eicap == this->eicap() ) return;
   watcher_->notifierIs( eicap );
   if( eicap && !kivMarkedForDeletion() ) handleAnegCaps();
}

Ptr< EthIntfCapabilities const > AnegCapsResolver::eicapDel() {
   Ptr watched = eicap();
   eicapIs( nullptr );
   return watched;
}

Ostel::IntfId AnegCapsResolver::intfId() const {
   Ptr watched = eicap();
   return watched ? watched->intfId() : Ostel::IntfId();
}

namespace {

using X = AnegCapsResolver;
constexpr std::array rows =
   numbered( 130, readOnly< &X::eicap >( { 0x220101, 0x400, 2 } ),
             readOnly< &X::epis >( AttributeKind::fixedField ), derived< &X::intfId >(),
             operation< &X::handleAnegCaps >( AttributeKind::operation ) );
constexpr Attributes attributes = rows;

using Types = TypeList< X >;
KIV_TYPE_NAMES( Types );

constinit Module module{ Types::infos };
ModuleStartup const startup( module );

} // namespace

constinit TypeInfo const AnegCapsResolver::typeInfo =
   objectInfo< AnegCapsResolver, Ptr< EthIntfCapabilities const >, Ptr< EthPhyIntfStatus > >(
      TypeInfo::reactor, &attributes, kivInitAnegCapsResolver, { "eicap", "epis" } );

} // namespace Interface

void kivInitAnegCapsResolver() { Interface::module.registerTypes(); }
