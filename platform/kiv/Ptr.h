// Counted objects and the pointers that keep them alive. An object is born unheld; the first Ptr to
// it begins its life and the last one ends it.
#pragma once

#include <kiv/Types.h>

#include <atomic>
#include <cstddef>
#include <type_traits>
#include <utility>

namespace Kiv {

class KivType;

struct VFPtrInterface {
   // Counts are atomic only while this is on; switch it before a second thread exists.
   static bool enableThreadSafePointers;
};

class PtrInterface {
public:
   class NotifieeConst;

   PtrInterface() = default;
   PtrInterface( PtrInterface const & ) = delete;
   PtrInterface & operator=( PtrInterface const & ) = delete;

   virtual void hasNotificationActiveIs( bool );
   bool hasNotificationActive() const { return word() & notificationActive; }

   // A non-destructing object outlives its last pointer.
   virtual void isNondestructingIs( bool );
   bool isNondestructing() const { return ( word() & nondestructing ) == nondestructing; }

   // Called once, when the last pointer has gone and before any destructor runs.
   virtual void zeroReferencesIs( bool ) {}

   virtual KivType * fwkType() const;

   void kivMarkedForDeletionIs( bool ) const;
   bool kivMarkedForDeletion() const { return word() & markedForDeletion; }

   void newRef() const { change( 1 ); }
   void deleteRef() const {
      if( !( change( -1U ) & referenceMask ) ) handleZeroRef();
   }
   U32 references() const { return word() & countMask; }

protected:
   virtual ~PtrInterface() = default;
   virtual void handleZeroRef() const { delete this; }

   static constexpr U32 countMask = 0x1fffffff;
   static constexpr U32 notificationActive = 0x20000000;
   static constexpr U32 markedForDeletion = 0x80000000;
   static constexpr U32 referenceMask = 0x5fffffff;
   static constexpr U32 nondestructing = 0x1f000000;

private:
   // Other threads may be counting in the same word.
   U32 word() const { return std::atomic_ref( word_ ).load( std::memory_order_relaxed ); }
   void bitsIs( U32 bits, bool on ) const {
      if( on != ( ( word() & bits ) == bits ) ) change( on ? bits : -bits );
   }
   U32 change( U32 by ) const {
      if( VFPtrInterface::enableThreadSafePointers ) [[unlikely]]
         return std::atomic_ref( word_ ).fetch_add( by, std::memory_order_acq_rel ) + by;
      return word_ += by;
   }

   mutable U32 word_ = notificationActive;
};

template< class T > class Ptr {
public:
   using Pointee = T;

   constexpr Ptr() = default;
   constexpr Ptr( std::nullptr_t ) {}
   Ptr( T * object ) : object_( object ) {
      if( object_ ) object_->newRef();
   }
   Ptr( Ptr const & other ) : Ptr( other.object_ ) {}
   Ptr( Ptr && other ) noexcept : object_( std::exchange( other.object_, nullptr ) ) {}
   template< class U >
      requires( std::is_convertible_v< U *, T * > )
   Ptr( Ptr< U > const & other ) : Ptr( other.get() ) {}
   ~Ptr() {
      if( object_ ) object_->deleteRef();
   }
   Ptr & operator=( Ptr other ) noexcept {
      std::swap( object_, other.object_ );
      return *this;
   }

   T * get() const { return object_; }
   T & operator*() const { return *object_; }
   T * operator->() const { return object_; }
   explicit operator bool() const { return object_; }

   template< class U > bool operator==( Ptr< U > const & other ) const {
      return object_ == other.get();
   }
   bool operator==( std::nullptr_t ) const { return !object_; }

private:
   T * object_ = nullptr;
};

template< class T > Ptr( T * ) -> Ptr< T >;

// The object seen as a T, or null when it is something else.
template< class T, class U > Ptr< T > ptrCast( Ptr< U > const & p ) {
   return dynamic_cast< T * >( p.get() );
}

[[noreturn]] void throwNullValidPtr();

// A pointer that is never null.
template< class T > class ValidPtr : public Ptr< T > {
public:
   ValidPtr( Ptr< T > p ) : Ptr< T >( std::move( p ) ) {
      if( !*this ) throwNullValidPtr();
   }
   ValidPtr( T * object ) : ValidPtr( Ptr< T >( object ) ) {}
};

} // namespace Kiv
