// Observers of entities. Each entity type has an observer class with one operation for each of its
// notifying attributes; below them all, one virtual operation is called for every change.
#pragma once

#include <kiv/Ptr.h>
#include <kiv/String8.h>

#include <vector>

namespace Kiv {

struct Attribute;
class Entity;
struct TypeInfo;

// Is called for the changes of one entity. It keeps the entity alive, unless it is a weak
// reference.
class PtrInterface::NotifieeConst : public PtrInterface {
public:
   // Observes that entity from now on; null or one of another type: none.
   virtual void notifierIs( Ptr< PtrInterface const > const & );
   // Null as well when a weak observer's entity has ended.
   Ptr< Entity > notifier() const;

   // Whether it is called; a new observer is.
   void isRegisteredNotifieeIs( bool ) const;
   void isWeakReferenceIs( bool );
   // Off, it is not called from the next change on; on again, it is called if it was before.
   void hasNotificationActiveIs( bool ) override;
   // Marks it for deletion, or takes the mark back. While it observes an entity, that switches its
   // notifications off, or on again.
   virtual void kivDoZombieReactors( bool marked );

   Name name() const; // of the entity

   // An attribute has changed; for a collection, its member at the key. The default calls the
   // operation of the typed observer.
   virtual void changed( Entity &, Attribute const &, void const * key );
   // The entity's last reference has gone; it lives until this returns.
   virtual void onZeroReferences() {}
   // One of this observer's own operations has thrown; called while that is handled. The default
   // traces it, as facility "Observer" at level 0, which is on.
   virtual void onNotificationException( AttributeId );

   // The entity has left its parent; only called on attribute-log adapters.
   virtual void onParentLost() {}

   // Attribute-log adapters are called before all others, the newest of them first.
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

   // Goes once through those that observe the entity when it begins, in order, whatever comes and
   // goes meanwhile. Passed over are those that end, or observe something else, before their turn.
   class Walk {
   public:
      Walk( ObserverList const & list, Entity const & entity )
         : outer_( innermost_ ), entity_( entity ), next_( list.first_ ) {
         innermost_ = this;
      }
      ~Walk() { innermost_ = outer_; }
      Walk( Walk const & ) = delete;

      Observer * next() { // null at the end
         if( isAside_ ) [[unlikely]]
            return nextAside();
         current_ = next_;
         if( current_ ) next_ = current_->next_;
         return current_;
      }

   private:
      friend class ObserverList;
      Observer * nextAside();

      // Of those under way, of any entity. Reached without a call, as in a program's own variables.
      [[gnu::tls_model( "initial-exec" )]] static constinit thread_local Walk * innermost_;

      Walk * const outer_;
      Entity const & entity_;
      Observer * current_ = nullptr;
      Observer * next_;
      // The rest, copied before the list changes; null for observers that have ended.
      bool isAside_ = false;
      std::size_t place_ = 0;
      std::vector< Observer * > aside_;
      Ptr< Observer > held_; // the current one, if it was let go in its turn: it ends with that
   };

   bool empty() const { return !first_; }
   Observer * first() const { return first_; }
   static Observer * next( Observer const * o ) { return o->next_; }
   void insert( Observer * );
   void remove( Observer * );
   // The observer's last reference has gone. If it is being called, it ends after that.
   static void letGo( Observer * );

private:
   void willChange() const;

   Observer * first_ = nullptr;
   Observer * last_ = nullptr;
};

} // namespace Kiv
