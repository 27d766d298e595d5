// A keyed collection whose order is the same on every machine: ascending by the bit-reversed hash
// of the key, then by the key. The members stand in one list of that order, and a table leads into
// it by the top bits of their places: when its size changes, no member moves.
#pragma once

#include <kiv/Ptr.h>
#include <kiv/String8.h>

#include <algorithm>
#include <list>
#include <optional>
#include <vector>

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
      bool operator==( Place const & other ) const {
         return hash == other.hash && key == other.key;
      }
      U32 hash;
      K key;
   };
   using Members = std::list< std::pair< Place const, Member > >;
   using At = typename Members::const_iterator;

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
         *this = Iterator( map_, map_->version_ == version_ ? std::next( at_ )
                                                            : map_->behind( here_->first ) );
         return *this;
      }
      bool operator==( Iterator const & other ) const { return !map_ && !other.map_; }

   private:
      friend class HashMap;
      Iterator( HashMap const * map, At at ) {
         if( at == map->members_.end() ) return;
         map_ = map;
         version_ = map->version_;
         at_ = at;
         here_ = *at;
      }
      HashMap const * map_ = nullptr; // null at the end
      U32 version_ = 0; // as long as it is the map's,
      At at_; // this is good
      std::optional< std::pair< Place, Member > > here_;
   };

   HashMap() = default;
   HashMap( HashMap const & ) = delete;
   HashMap & operator=( HashMap const & ) = delete;

   U32 size() const { return static_cast< U32 >( members_.size() ); }
   // Moves with every insertion and removal.
   U32 version() const { return version_; }

   Iterator begin() const { return { this, members_.begin() }; }
   Iterator end() const { return {}; }
   // The first member behind the key's place.
   Iterator after( K const & key ) const { return { this, behind( Place( key ) ) }; }

   Member const * find( K const & key ) const {
      At const found = at( Place( key ) );
      return found == members_.end() ? nullptr : &found->second;
   }
   Member * find( K const & key ) {
      return const_cast< Member * >( std::as_const( *this ).find( key ) );
   }
   // The key must not be present.
   void insert( K const & key, Member member ) {
      if( size() == firsts_.size() ) resizeTable( std::max( 2 * size(), 1u ) );
      Place const place( key );
      At const next = notBefore( place );
      At const added = members_.emplace( next, place, std::move( member ) );
      At & first = firsts_[ bucket( place ) ];
      if( first == next || first == members_.end() ) first = added;
      ++version_;
   }
   // The member that was there.
   std::optional< Member > remove( K const & key ) {
      At const found = at( Place( key ) );
      if( found == members_.end() ) return {};
      U32 const b = bucket( found->first );
      if( firsts_[ b ] == found ) {
         At const next = std::next( found );
         bool const isLast = next == members_.end() || bucket( next->first ) != b;
         firsts_[ b ] = isLast ? members_.end() : next;
      }
      std::optional< Member > removed = std::move( const_cast< Member & >( found->second ) );
      members_.erase( found );
      if( size() < firsts_.size() / 4 ) resizeTable( firsts_.size() / 2 );
      ++version_;
      return removed;
   }

private:
   // The top bits of the place: the size of the table is a power of two.
   U32 bucket( Place const & place ) const { return U64( place.hash ) * firsts_.size() >> 32; }

   // The first member that is not before the place. While members come in their order, most of one
   // side is empty: so the search goes both ways at once.
   At notBefore( Place const & place ) const {
      At at = members_.end();
      std::size_t up = bucket( place ), down = up;
      for( ; up < firsts_.size() && at == members_.end(); ++up ) {
         at = firsts_[ up ];
         if( at == members_.end() && down ) at = firsts_[ --down ];
      }
      while( at != members_.end() && at->first < place ) ++at;
      return at;
   }
   At at( Place const & place ) const {
      At at = firsts_.empty() ? members_.end() : firsts_[ bucket( place ) ];
      while( at != members_.end() && at->first < place ) ++at;
      return at != members_.end() && at->first == place ? at : members_.end();
   }
   At behind( Place const & place ) const {
      At const found = notBefore( place );
      return found != members_.end() && found->first == place ? std::next( found ) : found;
   }
   void resizeTable( std::size_t buckets ) {
      firsts_.assign( buckets, members_.end() );
      for( At at = members_.begin(); at != members_.end(); ++at )
         if( At & first = firsts_[ bucket( at->first ) ]; first == members_.end() ) first = at;
   }

   Members members_;
   std::vector< At > firsts_; // the first member of each bucket; the end, if there is none
   U32 version_ = 0;
};

} // namespace Kiv
