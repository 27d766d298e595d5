// How values are encoded on an attribute log: in network byte order, each in its own width, with
// nothing between them. A type adds an overload of write() and of read(); the rest follows.
#pragma once

#include <kiv/Exception.h>
#include <kiv/Ptr.h>
#include <kiv/String8.h>
#include <kiv/attrlog/Buffer.h>

#include <algorithm>
#include <bit>
#include <concepts>
#include <cstring>
#include <optional>

namespace Kiv {

// Marks the constructors that read a value from an attribute log.
struct StreamBogon {};

// A record that does not hold what it should.
struct AttrLogRecordException : Exception {
   using Exception::Exception;
};
// A reference to an entity of another type.
struct AttrLogEntityException : Exception {
   using Exception::Exception;
};

class Entity;

namespace NboAttrLog {

template< class T >
concept Number = std::integral< T > && !std::same_as< T, bool >;

template< Number T > constexpr T networkOrder( T number ) {
   if constexpr( std::endian::native == std::endian::big || sizeof( T ) == 1 ) return number;
   else if constexpr( sizeof( T ) == 2 ) return __builtin_bswap16( number );
   else if constexpr( sizeof( T ) == 4 ) return __builtin_bswap32( number );
   else return __builtin_bswap64( number );
}

class Demuxer;

// Where records are written, for the demultiplexer to send.
class Out : public PtrInterface {
public:
   explicit Out( Demuxer * demuxer = nullptr ) : demuxer_( demuxer ) {}
   ~Out() override = default;

   Buffer & buffer() { return buffer_; }
   Demuxer * demuxer() const { return demuxer_; } // null when its connection has gone
   void demuxerDel() { demuxer_ = nullptr; }

   // Whether it takes another record now: not within a record. Else an empty buffer takes any.
   bool hasSufficientBuffer() const { return !isInRecord_ && buffer_.size() < limit_; }
   // While a record is made, getters and receivers of trace lines may change what is sent.
   bool isInRecord() const { return isInRecord_; }
   void isInRecordIs( bool on ) { isInRecord_ = on; }
   void limitIs( std::size_t bytes ) { limit_ = std::max< std::size_t >( bytes, 1 ); }

   // How many records have been written.
   U64 records() const { return records_; }
   void recordsInc() { ++records_; }
   // Whether the peer may not have read that record yet. An older peer never says what it has read:
   // then nothing counts as unread.
   bool isUnread( U64 record ) const { return readByPeer_ && record > *readByPeer_; }
   void readByPeerIs( U64 records );

private:
   Buffer buffer_;
   Demuxer * demuxer_;
   std::size_t limit_ = 1 << 16;
   bool isInRecord_ = false;
   U64 records_ = 0;
   std::optional< U64 > readByPeer_;
};

// Reads one record or less; running past its end is an error.
class In {
public:
   explicit In( std::string_view bytes, Demuxer * demuxer = nullptr )
      : rest_( bytes ), demuxer_( demuxer ) {}

   std::string_view rest() const { return rest_; }
   // Throws if something is left to read. Call it before anything is changed.
   void needEnd() {
      if( !rest_.empty() ) throwLeftOver();
      isRead_ = true;
   }
   // Whether needEnd() has succeeded: the record is not at fault for what is wrong from then on.
   bool isRead() const { return isRead_; }
   std::string_view nextBytes( std::size_t n ) {
      if( n > rest_.size() ) throwPrematureEnd();
      std::string_view bytes = rest_.substr( 0, n );
      rest_.remove_prefix( n );
      return bytes;
   }
   template< Number T > T next() {
      T number;
      std::memcpy( &number, nextBytes( sizeof number ).data(), sizeof number );
      return networkOrder( number );
   }
   U8 nextU8() { return next< U8 >(); }
   U16 nextU16() { return next< U16 >(); }
   U32 nextU32() { return next< U32 >(); }
   U64 nextU64() { return next< U64 >(); }
   int nextint() { return next< int >(); }
   bool nextbool() { return next< U8 >() != 0; }
   double nextSeconds() { return std::bit_cast< double >( nextU64() ); }
   String8 nextString() { return nextBytes( nextU32() ); }
   // The entity that an identifier stands for; null for none and for one that has ended.
   Ptr< Entity > nextEntity();
   // Whether nextEntity() has met one that has ended here, though the peer has it.
   bool lacksEntity() const { return lacksEntity_; }

   // Counts numbers that no enumerator has.
   void unknownEnumsInc( U32 by );

private:
   [[noreturn]] static void throwPrematureEnd();
   [[noreturn]] static void throwLeftOver();

   std::string_view rest_;
   Demuxer * demuxer_;
   bool isRead_ = false;
   bool lacksEntity_ = false;
};

template< Number... T > void write( Out & out, T... numbers ) {
   char * at = out.buffer().claim( ( sizeof numbers + ... ) );
   auto put = [ &at ]( auto number ) {
      number = networkOrder( number );
      std::memcpy( at, &number, sizeof number );
      at += sizeof number;
   };
   ( put( numbers ), ... );
}
template< std::same_as< bool > T > void write( Out & out, T value ) {
   write( out, static_cast< U8 >( value ) );
}
inline void write( Out & out, double value ) { write( out, std::bit_cast< U64 >( value ) ); }
inline void write( Out & out, String8 const & text ) {
   write( out, text.size() );
   out.buffer().append( text );
}

template< Number T > void read( In & in, T & number ) { number = in.next< T >(); }
inline void read( In & in, bool & value ) { value = in.nextbool(); }
inline void read( In & in, double & value ) { value = in.nextSeconds(); }
inline void read( In & in, String8 & text ) { text = in.nextString(); }

template< class T >
   requires requires( Out & out, T const & value ) { write( out, value ); }
Ptr< Out > const & operator<<( Ptr< Out > const & out, T const & value ) {
   write( *out, value );
   return out;
}

} // namespace NboAttrLog
} // namespace Kiv
