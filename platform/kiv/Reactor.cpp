#include <kiv/Reactor.h>

namespace Kiv {

void * GenericIfPtrInterface::object() const {
   if( !object_ ) throwTypeException( info_.shortName() );
   return object_.get();
}

void * GenericIfPtrInterface::voidPtrIs( Ptr< KivType const > const & wanted ) const {
   if( wanted.get() != type() ) throwTypeException( info_.shortName() );
   return object();
}

String8 GenericIfPtrInterface::strRep() const {
   return object_ ? info_.name : "None"; // nothing tells one reactor from another
}

Ptr< GenericIf > GenericIfPtrInterface::clone() const {
   return new GenericIfPtrInterface( object_, info_, isConst() );
}

} // namespace Kiv
