// A directory of entities by name. The global one is where programs leave what others find by path.
#pragma once

#include <kiv/EntityType.h>

namespace Kiv {

class Dir : public EntityType< Dir, Entity > {
public:
   class NotifieeConst : public ObserverOf< Dir, Entity > {
   public:
      virtual void onEntry( Name ) {}
   };
   using Notifiee = NotifieeConst;

   explicit Dir( Name name );

   using Entries = References< Entity, &Entity::name >;
   Entries const & entry() const { return entry_; }
   Ptr< Entity > entry( Name const & name ) const { return entry_[ name ]; }
   // Takes the entity in, as its parent unless another one owns it.
   void entryIs( Ptr< Entity > const & );
   Ptr< Entity > entryDel( Name const & name ) { return entry_.del( name ); }

   static TypeInfo const typeInfo;

private:
   Entries entry_;
};

// The root of all paths; its name is empty. Any thread may look up a path, unless another one adds
// or removes an entry here.
Ptr< Dir > const & globalDir();

} // namespace Kiv
