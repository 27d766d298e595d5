// The base of all directories of configurations.
#pragma once

#include <interface/IntfConfig.h>

namespace Interface {

// A request for the configuration of an interface.
struct IntfConfigRequestFields {
   // Together with requestor this forms the key of a request, so several requestors can each have
   // an entry for the same interface.
   Ostel::IntfId intfId;
   Kiv::String8 requestor;

   // Equal requests hash alike, but unequal ones may collide: whenever both fields have the same
   // hash the result is 0. Equality must therefore decide in the end.
   U32 hash() const { return intfId.hash() ^ requestor.hash(); }

   // Orders by intfId first and by requestor only among equal ids; the defaulted form also
   // supplies operator==.
   auto operator<=>( IntfConfigRequestFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using IntfConfigRequest = Kiv::Value< IntfConfigRequestFields, kivInitInterface >;

class IntfConfigDirBase : public Kiv::EntityType< IntfConfigDirBase, Kiv::Entity > {
public:
   class NotifieeConst : public Kiv::ObserverOf< IntfConfigDirBase, Kiv::Entity > {
   public:
      virtual void onIntfConfigRequest( IntfConfigRequest const & ) {}
      virtual void onIntfConfigRequestkivImmediate() {}
      virtual void onIntfConfigRequest() {}
   };
   using Notifiee = NotifieeConst;

   explicit IntfConfigDirBase( Kiv::Name );

   using Requests = Kiv::ValueMap< IntfConfigRequest, bool >;
   Requests const & intfConfigRequest() const { return intfConfigRequest_; }
   bool intfConfigRequest( IntfConfigRequest const & request ) const {
      return intfConfigRequest_[ request ];
   }
   virtual void intfConfigRequestIs( IntfConfigRequest const &, bool );
   // Not virtual, unlike intfConfigRequestIs(): it goes straight to the map, so an override in a
   // derived directory does not see entries made here.
   void newIntfConfigRequest( IntfConfigRequest const & request, bool v ) {
      intfConfigRequest_.make( request, v );
   }
   virtual bool intfConfigRequestDel( IntfConfigRequest const & );
   virtual bool intfConfigRequestDel( Requests::Iterator const & at ) {
      return intfConfigRequest_.del( at );
   }
   // Goes straight to the map as well; an override of intfConfigRequestDel() is not called for the
   // entries it removes.
   void intfConfigRequestDelAll() { intfConfigRequest_.delAll(); }
   virtual void intfConfigRequestNotify( IntfConfigRequest const & request ) const {
      intfConfigRequest_.notify( request );
   }

   static Kiv::TypeInfo const typeInfo;

private:
   Requests intfConfigRequest_;
};

} // namespace Interface
