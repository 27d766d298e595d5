// The reflective interface of an entity. It keeps the entity alive and hears of its changes; a
// class derived from it can react to them without knowing the entity's type.
#pragma once

#include <kiv/Entity.h>

namespace Kiv {

class GenericIfEntity : public GenericIf {
public:
   // On the entity as that type sees it; on no entity when it is not of that type.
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
