// A keyed collection whose order is the same on every machine: ascending by the bit-reversed hash
// of the key, then by the key.
#pragma once

#include <kiv/Ptr.h>
#include <kiv/String8.h>

#include <map>
#include <optional>

namespace Kiv {

template< class K > U32 hashOf( K const & key ) {
   if constexpr( requires { key.hash(); } ) return key.hash();
   else return static_cast< U32 >( key );
}

constexpr U32 bitReversed( U32 n ) {
   n = ( n >> 1 & 0x55555555 ) | ( ( n & 0x55555555 ) << 1 );
   n = ( n >> 2 & 0x33333333 ) | ( ( n & 0x33333333 ) << 2 );
   n = ( n >> 4 & 0x0f0f0f0f ) | ( ( n & 0x0f0f0f0f ) << 4 );
   return __builtin_bswap32( n );
}

// Holds members by value, or entities by counted pointer.
template< class M, class K > class HashMap {
public:
   using Member = std::conditional_t< std::is_base_of_v< PtrInterface, M >, Ptr< M >, M >;

private:
   struct Place {
      explicit Place( K const & k ) : hash( bitReversed( hashOf( k ) ) ), key( k ) {}
      bool operator<( Place const & other ) const {
         return hash != other.hash ? hash < other.hash : key < other.key;
      }
      U32 hash;
      K key;
   };
   using Members = std::map< Place, Member >;

public:
   // Stands on a member and holds it. Members may come and go, this one too: it goes on from the
   // key where it stands.
   class Iterator {
   public:
      Iterator() = default;
      explicit operator bool() const { return map_; }
      K const & key() const { return here_->first.key; }
      Member const & operator*() const { return here_->second; }
      Member const * operator->() const { return &**this; }
      Iterator & operator++() {
         *this = Iterator( map_, map_->version_ == version_
                                    ? std::next( at_ )
                                    : map_->members_.upper_bound( here_->first ) );
         return *this;
      }
      bool operator==( Iterator const & other ) const { return !map_ && !other.map_; }

   private:
      friend class HashMap;
      Iterator( HashMap const * map, typename Members::const_iterator at ) {
         if( at == map->members_.end() ) return;
         map_ = map;
         version_ = map->version_;
         at_ = at;
         here_ = *at;
      }
      HashMap const * map_ = nullptr; // null at the end
      U32 version_ = 0; // as long as it is the map's,
      typename Members::const_iterator at_; // this is good
      std::optional< std::pair< Place, Member > > here_;
   };

   U32 size() const { return static_cast< U32 >( members_.size() ); }
   // Moves with every insertion and removal.
   U32 version() const { return version_; }

   Iterator begin() const { return { this, members_.begin() }; }
   Iterator end() const { return {}; }
   // The first member behind the key's place.
   Iterator after( K const & key ) const { return { this, members_.upper_bound( Place( key ) ) }; }

   Member * find( K const & key ) {
      auto found = members_.find( Place( key ) );
      return found == members_.end() ? nullptr : &found->second;
   }
   Member const * find( K const & key ) const {
      return const_cast< HashMap * >( this )->find( key );
   }
   // The key must not be present.
   void insert( K const & key, Member member ) {
      members_.emplace( key, std::move( member ) );
      ++version_;
   }
   // The member that was there.
   std::optional< Member > remove( K const & key ) {
      auto found = members_.find( Place( key ) );
      if( found == members_.end() ) return {};
      std::optional< Member > removed = std::move( found->second );
      members_.erase( found );
      ++version_;
      return removed;
   }

private:
   Members members_;
   U32 version_ = 0;
};

} // namespace Kiv
