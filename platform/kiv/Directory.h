// Directories: entities whose one attribute of their own is a collection. Its operations carry its
// name, so they are written once for all directories that call their collection the same:
//
//    template< class X, class B, class M, class = typename M::Arguments > class PortDirOf;
//    template< class X, class B, class M, class... A >
//    class PortDirOf< X, B, M, void( A... ) > : public Kiv::DirectoryOf< X, B, M > {
//    public:
//       class NotifieeConst : public Kiv::ObserverOf< X, B > {
//       public:
//          virtual void onPort( typename M::K ) {}
//       };
//       using PortDirOf::DirectoryOf::DirectoryOf;
//       auto portIs( A... member ) { return this->members_.is( member... ); }
//       ...
//    };
//
// What is left for a type is to say what it holds, and its number on the stream:
//
//    class LanPortDir : public PortDirOf< LanPortDir, Kiv::Entity,
//                                         Kiv::Owned< Port, &Port::intfId > > {
//    public:
//       using PortDirOf::PortDirOf;
//       static Kiv::TypeInfo const typeInfo;
//    };
//    constinit Kiv::TypeInfo const LanPortDir::typeInfo =
//       Kiv::directoryInfo< LanPortDir, 258, &LanPortDir::NotifieeConst::onPort >( kivInitLan );
#pragma once

#include <kiv/EntityType.h>

namespace Kiv {

template< class X, class B, class M > class DirectoryOf : public EntityType< X, B > {
public:
   using Members = M;
   using Member = Ptr< typename M::Member >;
   using Iterator = typename M::Iterator;

   explicit DirectoryOf( Name name )
      : DirectoryOf::EntityType( name ), members_( *this, X::typeInfo.own().front() ) {}

protected:
   Members members_;
};

template< class X, AttributeId id, void ( X::NotifieeConst::*on )( typename X::Members::K ) >
constexpr Rows directoryRows{ std::array{ entities< X, typename X::Members, on >( id ) } };

template< class X, AttributeId id, void ( X::NotifieeConst::*on )( typename X::Members::K ) >
constexpr TypeInfo directoryInfo( void ( *registerModule )() ) {
   return entityInfo< X, Name >( directoryRows< X, id, on >, registerModule, { "name" } )
      .withDefaultCollection( toldName< on >.data() );
}

} // namespace Kiv
