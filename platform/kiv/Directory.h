// Directories: entities whose one attribute of their own is a collection.
#pragma once

#include <kiv/EntityType.h>

namespace Kiv {

// What all directories share; M is the collection. Its operations carry its name, so they are
// declared in the class that derives from this: in the type X, or once in a template for all types
// whose collections have the same name.
template< class X, class B, class M > class DirectoryOf : public EntityType< X, B > {
public:
   using Members = M;
   using Member = Ptr< typename M::Element >;
   using ConstMember = Ptr< typename M::Element const >; // what a const directory returns
   using Iterator = typename M::Iterator;

   explicit DirectoryOf( Name name )
      : DirectoryOf::EntityType( name ), members_( *this, X::typeInfo.own().front() ) {}

protected:
   Members members_;
};

// The table of a directory, of one row; on is the observer's operation for a member.
template< class X, AttributeId id, void ( X::NotifieeConst::*on )( typename X::Members::K ) >
constexpr Rows directoryRows{ entities< X, typename X::Members, on >( id ) };

template< class X, AttributeId id, void ( X::NotifieeConst::*on )( typename X::Members::K ) >
constexpr TypeInfo directoryInfo( void ( *registerModule )() ) {
   return entityInfo< X, Name >( directoryRows< X, id, on >, registerModule, { "name" } )
      .withDefaultCollection( toldName< on >.data() );
}

} // namespace Kiv
