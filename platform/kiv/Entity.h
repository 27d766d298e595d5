// Entities: counted objects with a name, a parent and attributes that observers follow. A type of
// entities is a plain class with one table; what the table needs stands in EntityType.h.
#pragma once

#include <kiv/Notifiee.h>
#include <kiv/TypeInfo.h>

#include <atomic>
#include <type_traits>

namespace Kiv {

class GenericIfEntity;
class Members;
template< std::size_t n > class Rows;

// The row of the attribute that a setter sets: of all rows of the type, the compiler takes the one
// that the calling operation is named after, speed in speedIs and speedInc.
struct RowToSet {
   constexpr RowToSet( Attribute const & row ) : row( row ) {} // by an operation of another name
   template< std::size_t n >
   consteval RowToSet( Rows< n > const & rows, std::string_view caller = __builtin_FUNCTION() )
      : row( rows[ caller.substr( 0, caller.rfind( 'I' ) ) ] ) {}

   Attribute const & row;
};

class Entity : public PtrInterface {
public:
   class NotifieeConst;
   class KivNboAttrLogSa;
   using GenericIf_ = GenericIfEntity;

   explicit Entity( Name name ) : name_( std::move( name ) ) {}

   Name name() const { return name_; }
   // The entity that owns or lists this one, and which of its attributes holds it.
   Ptr< Entity > parent() const { return parent_; }
   AttributeId parentAttrId() const { return parentAttrId_; }
   // The parent, if it has made this one and does not merely list it; else null.
   Entity * owner() const;
   // The topmost entity above this one, or this one. It is not counted on the way: threads have the
   // global directory in common.
   Entity const & top() const { return parent_ ? parent_->top() : *this; }
   // For collections. Other callers keep the parent alive themselves: it is not counted.
   void parentIs( Entity * parent ) {
      Entity * before = std::exchange( parent_, parent );
      if( before && before != parent ) leftParent();
   }
   void parentAttrIdIs( AttributeId id ) { parentAttrId_ = id; }

   // Moves whenever an entity leaves its parent: as long as it stays the same, what was found along
   // parents is there.
   static U64 treeVersion() { return treeVersion_.load( std::memory_order_relaxed ); }

   // The names from the topmost parent down, separated by "/"; members of collections go by their
   // keys. That parent finds the entity by it.
   String8 fullName() const;
   // The entity at a path of names below this one, or null.
   Ptr< Entity > entity( std::string_view path ) const;

   // The name of an attribute, or "unknown".
   String8 attributeString( AttributeId ) const;

   static KivType * _fwkType();
   KivType * fwkType() const override { return info().type(); }
   virtual TypeInfo const & info() const { return typeInfo; }

   void isNondestructingIs( bool ) override;
   void zeroReferencesIs( bool ) override;

   // Notifies the observers that an attribute has changed; of a collection, the member at the key.
   void notify( Attribute const &, void const * key = nullptr ) const;

   bool kivHasAttrLogInterface() const { return true; }
   // The entity's adapter on that stream, or null.
   Ptr< KivNboAttrLogSa > kivNboAttrLogSa( Ptr< NboAttrLog::Out > const & ) const;

   // The collection that the attribute names.
   Members & members( Attribute const & ) const;

   static TypeInfo const typeInfo;

protected:
   // Every setter: compare, check the bounds, store, notify.
   template< class T >
   void set( RowToSet toSet, T & field, std::type_identity_t< T > const & value ) const {
      if( field == value ) return;
      Attribute const & attribute = toSet.row;
      if( attribute.check ) attribute.check( attribute, &value );
      field = value;
      if( !observers_.empty() ) notify( attribute );
   }
   // Adds to a count, which may wrap around, and returns the sum.
   U32 increase( RowToSet toSet, U32 & count, U32 by ) {
      U32 const sum = count + by;
      set( toSet, count, sum );
      return sum;
   }

   static void treeHasChanged() { treeVersion_.fetch_add( 1, std::memory_order_relaxed ); }
   void leftParent() const;

   void handleZeroRef() const override;

   // What is directly below this, by name.
   virtual Ptr< Entity > child( std::string_view name ) const;

private:
   friend class PtrInterface::NotifieeConst;
   friend class ObserverList;
   friend class Members;

   template< class Tell > void tellAll( AttributeId about, Tell ) const;
   std::string nameOfMember( Members const &, Entity const & member ) const;

   inline static std::atomic< U64 > treeVersion_ = 1; // of all trees, in whatever thread

   Name const name_;
   Entity * parent_ = nullptr;
   AttributeId parentAttrId_ = 0;
   ObserverList observers_;
   ObserverList idleObservers_; // they observe this, but are not notified
   Members * members_ = nullptr; // linked, in the order of their declaration; so they end
};

// A type of observers: those of X, derived from those of its base.
template< class X, class Base > class ObserverOf : public Base::NotifieeConst {
public:
   using Observed = X;

   ObserverOf() { this->level_ = &X::typeInfo; }

   Ptr< X > notifier() const {
      return static_cast< X * >( PtrInterface::NotifieeConst::notifier().get() );
   }
};

class Entity::NotifieeConst : public PtrInterface::NotifieeConst {
public:
   using Observed = Entity;

   virtual void onIsNondestructing() {}

protected:
   NotifieeConst() { level_ = &Entity::typeInfo; }
};

template< std::derived_from< PtrInterface > X > struct TypeInfoOf< X > {
   static constexpr TypeInfo const & info = X::typeInfo;
};
template< class X > struct TypeInfoOf< Ptr< X > > : TypeInfoOf< std::remove_const_t< X > > {};

} // namespace Kiv
