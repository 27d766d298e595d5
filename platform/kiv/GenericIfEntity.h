// The reflective interface of an entity. It keeps the entity alive and observes it: a class derived
// from it is called for each change, whatever the entity's type.
#pragma once

#include <kiv/Entity.h>

namespace Kiv {

class GenericIfEntity : public GenericIf {
public:
   // On the entity, with the attributes of that type; on no entity when it is not of that type.
   GenericIfEntity( Ptr< Entity > const &, TypeInfo const &, bool isConst );
   template< class X >
   GenericIfEntity( Ptr< X > const & entity, bool isConst )
      : GenericIfEntity( entity, X::typeInfo, isConst ) {}

   Ptr< Entity > obj() const { return notifier(); }

   void * voidPtrIs( Ptr< KivType const > const & ) const override;
   String8 strRep() const override;
   Ptr< GenericIf > clone() const override;

   // An attribute has changed as a whole; or the member of a collection at the key.
   virtual void onAttribute( AttributeId ) {}
   virtual void onAttribute( AttributeId, Ptr< GenericIf const > const & /*key*/ ) {}

   // Deferred, changes are gathered until handleNotification() reports them in the order of the
   // attributes: several changes of one collection as one change of the whole.
   void deliveryDeferredIs( bool on ) { deferred_ = on; }
   void handleNotification();

   void changed( Entity &, Attribute const &, void const * key ) override;

private:
   void * object() const override;
   void report( AttributeId, Ptr< GenericIf const > const & key );

   bool deferred_ = false;
   std::map< AttributeId, Ptr< GenericIf const > > pending_; // the key of a single member's change
};

} // namespace Kiv
