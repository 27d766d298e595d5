// Writes down all that it hears of an entity, each change as "attribute" or "attribute[key]".
#pragma once

#include <kiv/Entity.h>

#include <utility>
#include <vector>

namespace Kiv {

class Recorder : public PtrInterface::NotifieeConst {
public:
   explicit Recorder( Ptr< Entity > const & entity ) { notifierIs( entity ); }

   // Since the last call.
   std::vector< std::string > take() { return std::exchange( heard_, {} ); }

   void changed( Entity &, Attribute const & attribute, void const * key ) override {
      std::string text( attribute.name );
      if( key ) text += '[' + std::string( attribute.key->wrap( key, true )->strRep() ) + ']';
      heard_.push_back( text );
   }

private:
   std::vector< std::string > heard_;
};

} // namespace Kiv
