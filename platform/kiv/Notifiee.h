// Observers of entities. Each entity type has an observer class with one operation for each of its
// notifying attributes; below them all, one virtual operation tells everything.
#pragma once

#include <kiv/Ptr.h>
#include <kiv/String8.h>

#include <vector>

namespace Kiv {

struct Attribute;
class Entity;
struct TypeInfo;

// Hears of the changes of one entity. It keeps the entity alive, unless it is a weak reference.
class PtrInterface::NotifieeConst : public PtrInterface {
public:
   // Observes that entity from now on; null or one of another type: none.
   virtual void notifierIs( Ptr< PtrInterface const > const & );
   // Null as well when a weak observer's entity has ended.
   Ptr< Entity > notifier() const;

   // Whether it is told; a new observer is.
   void isRegisteredNotifieeIs( bool ) const;
   void isWeakReferenceIs( bool );
   // Off, it is not told; on again, it is told if it was before.
   void hasNotificationActiveIs( bool ) override;
   // Marks it for deletion, or takes the mark back. While it observes an entity, that switches its
   // notifications off, or on again.
   virtual void kivDoZombieReactors( bool marked );

   Name name() const; // of the entity

   // An attribute has changed; for a collection, its member at the key. The default tells the
   // operation of the typed observer.
   virtual void changed( Entity &, Attribute const &, void const * key );
   // The entity's last reference has gone; it lives until this returns.
   virtual void onZeroReferences() {}
   // One of this observer's own operations has thrown.
   virtual void onNotificationException( AttributeId ) {}

   // The entity has left its parent; only attribute-log adapters hear of it.
   virtual void onParentLost() {}

   // Attribute-log adapters are told before all others, the newest of them first.
   virtual bool isStreamAdapter() const { return false; }

protected:
   NotifieeConst() = default;
   ~NotifieeConst() override;
   void handleZeroRef() const override;

   // The entity type whose observer this is.
   TypeInfo const * level_ = nullptr;

private:
   friend class Entity;
   friend class ObserverList;

   void link();
   void unlink();
   void attach( Entity * );

   Entity * notifier_ = nullptr;
   NotifieeConst * next_ = nullptr;
   NotifieeConst * previous_ = nullptr;
   bool registered_ = true;
   bool weak_ = false;
   bool registeredBefore_ = false; // while notifications are off
};

// The observers of an entity, linked through themselves; it holds no reference to them.
class ObserverList {
public:
   using Observer = PtrInterface::NotifieeConst;

   // Goes once through those that are in the list when it begins, in order, whatever comes and goes
   // meanwhile. It holds none of them: who ends or leaves the entity is passed over.
   class Walk {
   public:
      explicit Walk( ObserverList & list )
         : list_( list ), outer_( list.walk_ ), next_( list.first_ ) {
         list.walk_ = this;
      }
      ~Walk() { list_.walk_ = outer_; }
      Walk( Walk const & ) = delete;

      Observer * next() { // null at the end
         if( isAside_ ) return nextAside();
         Observer * o = next_;
         if( o ) next_ = o->next_;
         return o;
      }

   private:
      friend class ObserverList;
      Observer * nextAside();

      ObserverList & list_;
      Walk * const outer_;
      Observer * next_;
      // The rest, noted aside before the list changes; null for who has left.
      bool isAside_ = false;
      std::size_t place_ = 0;
      std::vector< Observer * > aside_;
   };

   bool empty() const { return !first_; }
   Observer * first() const { return first_; }
   static Observer * next( Observer const * o ) { return o->next_; }
   void insert( Observer * );
   void remove( Observer * );
   // Walks under way will not come to it.
   void passOver( Observer const * );

private:
   void willChange();

   Observer * first_ = nullptr;
   Observer * last_ = nullptr;
   Walk * walk_ = nullptr; // the innermost under way
};

} // namespace Kiv
