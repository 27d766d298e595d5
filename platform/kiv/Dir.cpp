#include <kiv/Dir.h>

namespace Kiv {

namespace {

constexpr Rows rows{ entities< &Dir::entry, &Dir::NotifieeConst::onEntry >( 258 ) };

} // namespace

constinit TypeInfo const Dir::typeInfo = entityInfo< Dir, Name >( rows, nullptr, { "name" } );

Dir::Dir( Name name ) : EntityType( name ), entry_( *this, rows[ "entry" ] ) {}

void Dir::entryIs( Ptr< Entity > const & entity ) {
   if( entity && !entity->owner() ) {
      entity->parentAttrIdIs( rows[ "entry" ].id );
      entity->parentIs( this );
   }
   entry_.is( entity );
}

Ptr< Dir > const & globalDir() {
   static auto & root = *new Ptr( new Dir( Name() ) ); // outlives whatever still uses it at exit
   return root;
}

} // namespace Kiv
