#include <kiv/HashMap.h>

namespace Kiv {

HashOrder::Node * HashOrder::notBefore( U64 place ) const {
   Node * at = &end_;
   // While members come in their order, most of one side is empty: so the search goes both ways at
   // once.
   std::size_t up = bucket( place ), down = up;
   for( ; up < firsts_.size() && at == &end_; ++up ) {
      at = firsts_[ up ];
      if( at == &end_ && down ) at = firsts_[ --down ];
   }
   while( at->place < place ) at = at->next;
   return at;
}

void HashOrder::link( Node & node, Node & next ) {
   if( size_ == firsts_.size() ) resizeTable( size_ ? 2 * size_ : 1 );
   node.next = &next;
   node.previous = std::exchange( next.previous, &node );
   node.previous->next = &node;
   Node *& first = firsts_[ bucket( node.place ) ];
   if( first == &next || first == &end_ ) first = &node;
   ++size_;
   ++version_;
}

void HashOrder::unlink( Node & node ) {
   U64 const b = bucket( node.place );
   if( firsts_[ b ] == &node ) firsts_[ b ] = bucket( node.next->place ) == b ? node.next : &end_;
   node.previous->next = node.next;
   node.next->previous = node.previous;
   if( --size_ < firsts_.size() / 4 ) resizeTable( firsts_.size() / 2 );
   ++version_;
}

void HashOrder::resizeTable( std::size_t buckets ) {
   firsts_.assign( buckets, &end_ );
   for( Node * at = end_.next; at != &end_; at = at->next )
      if( Node *& first = firsts_[ bucket( at->place ) ]; first == &end_ ) first = at;
}

} // namespace Kiv
