// Reactors: counted objects that observe entities and act on their changes, without being entities
// themselves. They have no name, no observers and no attribute log, but a table like every other
// type.
#pragma once

#include <kiv/Rows.h>

namespace Kiv {

// The reflective interface of a reactor.
class GenericIfPtrInterface : public GenericIf {
public:
   GenericIfPtrInterface( Ptr< PtrInterface > const & object, TypeInfo const & type, bool isConst )
      : GenericIf( type, isConst ), object_( object ) {}
   template< class X >
   GenericIfPtrInterface( Ptr< X > const & object, bool isConst )
      : GenericIfPtrInterface( object, X::typeInfo, isConst ) {}

   Ptr< PtrInterface > obj() const { return object_; }

   void * voidPtrIs( Ptr< KivType const > const & ) const override;
   String8 strRep() const override;
   Ptr< GenericIf > clone() const override;

private:
   void * object() const override;

   Ptr< PtrInterface > const object_;
};

// The registry names it as the type of how a reactor's work is scheduled. Here it is always done at
// once, so there is no such object.
struct ActivityConfig;
template<> struct TypeInfoOf< ActivityConfig > {
   static constexpr TypeInfo info{ .name = "Kiv::ActivityConfig",
                                   .kind = TypeInfo::builtin,
                                   .size = 0,
                                   .descriptor = &descriptorOf< ActivityConfig > };
};

} // namespace Kiv
