// A keyed collection whose order is the same on every machine: ascending by the bit-reversed hash
// of the key, then by the key. The members stand in one list of that order, and a table leads into
// it by the top bits of their places: when its size changes, no member moves.
#pragma once

#include <kiv/Ptr.h>
#include <kiv/String8.h>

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

// The list and the table, which are the same for all types of members.
class HashOrder {
public:
   HashOrder() = default;
   HashOrder( HashOrder const & ) = delete;
   HashOrder & operator=( HashOrder const & ) = delete;

   U32 size() const { return size_; }
   // Moves with every insertion and removal.
   U32 version() const { return version_; }

protected:
   struct Node {
      U64 place;
      Node *next = nullptr, *previous = nullptr;
   };

   // Where the search for a place begins: at the first node with its top bits, if there is one.
   Node * near( U64 place ) const { return size_ ? firsts_[ bucket( place ) ] : &end_; }
   // The first node that is not before the place.
   Node * notBefore( U64 place ) const;
   void link( Node &, Node & next );
   void unlink( Node & );

   mutable Node end_{ 1ull << 32, &end_, &end_ }; // closes the ring, behind all places

private:
   // The top bits of the place: the size of the table is a power of two.
   U64 bucket( U64 place ) const { return place * firsts_.size() >> 32; }
   void resizeTable( std::size_t buckets );

   std::vector< Node * > firsts_; // the first node of each bucket; the end, if there is none
   U32 size_ = 0;
   U32 version_ = 0;
};

// Holds members by value, or entities by counted pointer.
template< class M, class K > class HashMap : public HashOrder {
public:
   using Member = std::conditional_t< std::is_base_of_v< PtrInterface, M >, Ptr< M >, M >;

private:
   struct MemberNode : Node {
      MemberNode( K const & k, Member m )
         : Node{ placeOf( k ) }, key( k ), member( std::move( m ) ) {}
      K const key;
      Member member;
   };

public:
   // Stands on a member and holds it. Members may come and go, this one too: it goes on from the
   // key where it stands.
   class Iterator {
   public:
      using iterator_category = std::input_iterator_tag;
      using value_type = Member;
      using difference_type = std::ptrdiff_t;
      using pointer = Member const *;
      using reference = Member const &;

      Iterator() = default;
      explicit operator bool() const { return map_; }
      K const & key() const { return key_; }
      Member const & operator*() const { return member_; }
      Member const * operator->() const { return &member_; }
      Iterator & operator++() {
         return *this =
                   Iterator( map_, map_->version() == version_ ? at_->next : map_->behind( key_ ) );
      }
      void operator++( int ) { ++*this; }
      bool operator==( Iterator const & other ) const {
         return map_ == other.map_ && ( !map_ || key_ == other.key_ );
      }

   private:
      friend class HashMap;
      Iterator( HashMap const * map, Node const * at ) {
         if( at == &map->end_ ) return;
         __builtin_prefetch( at->next ); // it stands anywhere in memory, and is needed soon
         map_ = map;
         version_ = map->version();
         at_ = at;
         key_ = static_cast< MemberNode const * >( at )->key;
         member_ = static_cast< MemberNode const * >( at )->member;
      }
      HashMap const * map_ = nullptr; // null at the end
      U32 version_ = 0; // as long as it is the map's,
      Node const * at_ = nullptr; // this is good
      K key_{};
      Member member_{};
   };

   ~HashMap() {
      for( Node * at = end_.next; at != &end_; )
         delete static_cast< MemberNode * >( std::exchange( at, at->next ) );
   }

   Iterator begin() const { return { this, end_.next }; }
   Iterator end() const { return {}; }
   // The first member behind the key's place.
   Iterator after( K const & key ) const { return { this, behind( key ) }; }

   Member const * find( K const & key ) const {
      MemberNode const * found = at( key );
      return found ? &found->member : nullptr;
   }
   Member * find( K const & key ) {
      MemberNode * found = at( key );
      return found ? &found->member : nullptr;
   }
   // The key must not be present.
   void insert( K const & key, Member member ) {
      link( *new MemberNode( key, std::move( member ) ), *behind( key ) );
   }
   // Moves what was there to "removed"; false if there was nothing.
   bool remove( K const & key, Member & removed ) {
      MemberNode * found = at( key );
      if( !found ) return false;
      removed = std::move( found->member );
      unlink( *found );
      delete found;
      return true;
   }

private:
   static U64 placeOf( K const & key ) { return bitReversed( hashOf( key ) ); }

   MemberNode * at( K const & key ) const {
      U64 const place = placeOf( key );
      Node * n = near( place );
      for( ; n->place <= place; n = n->next )
         if( auto found = static_cast< MemberNode * >( n ); n->place == place && found->key == key )
            return found;
      return nullptr;
   }
   Node * behind( K const & key ) const {
      U64 const place = placeOf( key );
      Node * n = notBefore( place );
      while( n->place == place && !( key < static_cast< MemberNode * >( n )->key ) ) n = n->next;
      return n;
   }
};

} // namespace Kiv
