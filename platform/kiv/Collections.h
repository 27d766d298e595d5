// The collections of entities. There are three kinds: values under a key; references to entities
// that live elsewhere, each under its own key; and members that the collection makes from their keys
// and owns. The entity that has one declares the operations that its callers use by name.
#pragma once

#include <kiv/Entity.h>
#include <kiv/HashMap.h>
#include <kiv/Rows.h>

namespace Kiv {

// An unknown number is legal where it is the whole value: it is counted, and kept.
template< class T > void readTolerant( NboAttrLog::In & in, T & value ) {
   if constexpr( std::is_enum_v< T > ) {
      U32 number = in.nextU32();
      if( number >= typeInfo< T >.enumerators.size() ) in.unknownEnumsInc( 1 );
      value = static_cast< T >( number );
   } else {
      typeInfo< T >.read( in, &value );
   }
}

// A key as the attribute log sees it: the bytes that it travels as, in the order of the members.
struct LogKey {
   U32 place = 0;
   std::string bytes; // empty for no key
   explicit operator bool() const { return !bytes.empty(); }
   auto operator<=>( LogKey const & ) const = default;
};

// The row of every collection of an entity names this.
extern Collection const entityCollection;

// What the engines ask of any collection.
class Members {
public:
   Members( Entity & owner, Attribute const & );
   Members( Members const & ) = delete;
   Members & operator=( Members const & ) = delete;

   Attribute const & attribute() const { return attribute_; }
   Members * nextOfOwner() const { return next_; }

   virtual U32 size() const = 0;
   virtual U32 version() const = 0;

   // Reflection: keys and members as reflective values.
   virtual Ptr< GenericIf > member( GenericIf const & key, bool isConst ) const = 0;
   virtual Ptr< GenericIf > insert( GenericIf const * key, GenericIf const * value ) = 0;
   virtual Ptr< GenericIf > remove( GenericIf const & key ) = 0;
   virtual Ptr< GenericIf const > next( GenericIf const * key ) const = 0;

   // The attribute log.
   virtual LogKey logKey( void const * key ) const = 0;
   virtual LogKey readKey( NboAttrLog::In & ) const = 0;
   virtual bool has( LogKey const & ) const = 0;
   // The first member, or the one behind the key; no key at the end.
   virtual LogKey after( LogKey const & ) const = 0;
   virtual void erase( LogKey const & ) = 0;
   // of values
   virtual void writeValue( LogKey const &, NboAttrLog::Out & ) const {}
   virtual void readValue( LogKey const &, NboAttrLog::In & ) {}
   // of entities
   virtual Entity * entityAt( LogKey const & ) const { return nullptr; }
   virtual LogKey keyOf( Entity const & ) const { return {}; }
   virtual void entityIs( Entity & ) {} // stores a reference, or a member without telling anybody
   void announce( LogKey const & key ) const { tellKey( key ); }

   // Whether its members live and die with it.
   virtual bool owns() const { return false; }
   // The member entity of that name, or null.
   virtual Ptr< Entity > named( std::string_view ) const { return {}; }
   // The owner has lost its last reference.
   virtual void ownerEnds() {}

protected:
   ~Members() = default;
   virtual void tellKey( LogKey const & ) const = 0;

   Entity & owner_;
   Attribute const & attribute_;

private:
   Members * next_;
};

// What the three kinds share: M is what is found under a key K.
template< class M, class K > class MembersOf : public Members {
public:
   using Map = HashMap< M, K >;
   using Iterator = typename Map::Iterator;
   using Member = M;
   using Stored = typename Map::Member;
   using Members::Members;

   Iterator begin() const { return map_.begin(); }
   Iterator end() const { return map_.end(); }

   // The member, or an empty one.
   Stored operator[]( K const & key ) const {
      Stored const * found = map_.find( key );
      return found ? *found : Stored();
   }
   // Removes and tells; hands back what was there, or an empty one.
   Stored del( K key ) {
      std::optional< Stored > removed = map_.remove( key );
      if( !removed ) return Stored();
      if constexpr( isPtr< Stored > )
         if( ( *removed )->parent().get() == &owner_ ) ( *removed )->parentIs( nullptr );
      notify( key );
      return std::move( *removed );
   }
   Stored del( Iterator const & at ) { return at ? del( at.key() ) : Stored(); }
   // One by one, once through: what observers insert on the way behind the walk stays.
   void delAll() {
      Ptr owner = &owner_;
      for( Iterator at = map_.begin(); at; ++at ) del( at );
   }
   void notify( K const & key ) const { owner_.notify( attribute_, &key ); }

   U32 size() const final { return map_.size(); }
   U32 version() const final { return map_.version(); }

   Ptr< GenericIf > member( GenericIf const & key, bool isConst ) const final {
      Stored const * found = map_.find( valueOf< K >( key ) );
      return found ? wrap( *found, isConst ) : nullptr;
   }
   Ptr< GenericIf const > next( GenericIf const * key ) const final {
      Iterator at = key ? map_.after( valueOf< K >( *key ) ) : map_.begin();
      return at ? wrap( at.key(), true ) : nullptr;
   }

   LogKey logKey( void const * key ) const final {
      return logKeyOf( *static_cast< K const * >( key ) );
   }
   LogKey readKey( NboAttrLog::In & in ) const final {
      K key{};
      typeInfo< K >.read( in, &key );
      return logKeyOf( key );
   }
   bool has( LogKey const & key ) const final { return map_.find( keyFrom( key ) ); }
   LogKey after( LogKey const & key ) const final {
      Iterator at = key ? map_.after( keyFrom( key ) ) : map_.begin();
      return at ? logKeyOf( at.key() ) : LogKey();
   }

protected:
   ~MembersOf() = default;

   static LogKey logKeyOf( K const & key ) {
      NboAttrLog::Out out;
      typeInfo< K >.write( out, &key );
      return { bitReversed( hashOf( key ) ), std::string( out.buffer().view() ) };
   }
   static K keyFrom( LogKey const & key ) {
      NboAttrLog::In in( key.bytes );
      K k{};
      typeInfo< K >.read( in, &k );
      return k;
   }
   void tellKey( LogKey const & key ) const final { notify( keyFrom( key ) ); }

   Map map_;
};

// Values under keys. The owner's operations may be overridden, so the engines go through them.
template< class V, class K > class ValueMap final : public MembersOf< V, K > {
public:
   using MembersOf< V, K >::MembersOf;

   void is( K key, V value ) {
      if( V * present = this->map_.find( key ) ) {
         if( *present == value ) return;
         *present = value;
      } else {
         make( key, value );
      }
      this->notify( key );
   }
   void make( K key, V value ) {
      if( !this->map_.find( key ) ) this->map_.insert( key, value );
   }

   Ptr< GenericIf > insert( GenericIf const * key, GenericIf const * value ) override {
      set( valueOf< K >( *key ), valueOf< V >( *value ) );
      return {};
   }
   Ptr< GenericIf > remove( GenericIf const & key ) override {
      K k = valueOf< K >( key );
      V const * present = this->map_.find( k );
      Ptr< GenericIf > removed = present ? wrap( *present ) : nullptr;
      this->attribute_.valueDel( this->owner_, &k );
      return removed;
   }
   void erase( LogKey const & key ) override {
      K k = this->keyFrom( key );
      this->attribute_.valueDel( this->owner_, &k );
   }
   void writeValue( LogKey const & key, NboAttrLog::Out & out ) const override {
      typeInfo< V >.write( out, this->map_.find( this->keyFrom( key ) ) );
   }
   void readValue( LogKey const & key, NboAttrLog::In & in ) override {
      V value{};
      readTolerant( in, value );
      in.needEnd();
      set( this->keyFrom( key ), value );
   }

private:
   void set( K key, V value ) { this->attribute_.valueIs( this->owner_, &key, &value ); }
};

template< class M, auto key > using KeyOf = typename Member< decltype( key ) >::Type;

// Entities, each found under the key that it carries itself.
template< class M, auto key > class EntitiesOf : public MembersOf< M, KeyOf< M, key > > {
public:
   using K = KeyOf< M, key >;
   using MembersOf< M, K >::MembersOf;

   Ptr< GenericIf > remove( GenericIf const & k ) final {
      return wrap( this->del( valueOf< K >( k ) ) );
   }
   void erase( LogKey const & k ) final { this->del( this->keyFrom( k ) ); }
   Entity * entityAt( LogKey const & k ) const final { return ( *this )[ this->keyFrom( k ) ].get(); }
   LogKey keyOf( Entity const & e ) const final {
      auto member = dynamic_cast< M const * >( &e );
      return member ? this->logKeyOf( ( member->*key )() ) : LogKey();
   }
   Ptr< Entity > named( std::string_view name ) const final {
      if constexpr( std::is_constructible_v< K, String8 > ) {
         try {
            return ( *this )[ K( String8( name ) ) ];
         } catch( RangeException const & ) {} // no name of such a key
      }
      return {};
   }

protected:
   ~EntitiesOf() = default;
};

// Refuses a null reference in the words that callers know.
[[noreturn]] void throwNullReference( Attribute const & );

// References to entities that live elsewhere.
template< class M, auto key > class References final : public EntitiesOf< M, key > {
public:
   using typename EntitiesOf< M, key >::K;
   using Argument = Ptr< M > const &;
   using EntitiesOf< M, key >::EntitiesOf;

   void is( Ptr< M > const & member ) {
      if( !member ) throwNullReference( this->attribute_ );
      K k = ( *member.*key )();
      if( Ptr< M > * present = this->map_.find( k ) ) {
         if( *present == member ) return;
         *present = member;
      } else {
         this->map_.insert( k, member );
      }
      this->notify( k );
   }
   // Inserts without telling anybody.
   void make( Ptr< M > const & member ) {
      if( !member ) throwNullReference( this->attribute_ );
      K k = ( *member.*key )();
      if( !this->map_.find( k ) ) this->map_.insert( k, member );
   }
   // Inserts what must not be there yet.
   void insertNew( Ptr< M > const & member ) {
      if( !member ) throwNullReference( this->attribute_ );
      K k = ( *member.*key )();
      if( this->map_.find( k ) ) throw NameInUseException( std::string( valueToStrep( k ) ) );
      is( member );
   }

   Ptr< GenericIf > insert( GenericIf const *, GenericIf const * value ) override {
      is( value ? valueOf< Ptr< M > >( *value ) : nullptr );
      return {};
   }
   void entityIs( Entity & entity ) override { is( static_cast< M * >( &entity ) ); }
};

// Members that the owner makes from their constructor arguments, of which the key is the first.
template< class M, auto key > class Owned final : public EntitiesOf< M, key > {
public:
   using typename EntitiesOf< M, key >::K;
   using Argument = K;
   using EntitiesOf< M, key >::EntitiesOf;

   // Finds or makes the member, and tells only when it is new.
   template< class... A > ValidPtr< M > is( K k, A const &... rest ) {
      if( Ptr< M > const * present = this->map_.find( k ) ) {
         if constexpr( sizeof...( A ) > 0 ) checkSameArguments( **present, *Ptr( new M( k, rest... ) ) );
         return *present;
      }
      Ptr< M > member = make( k, rest... );
      this->notify( k );
      return member;
   }
   // Makes what must not be there yet.
   template< class... A > ValidPtr< M > insertNew( K k, A const &... rest ) {
      if( this->map_.find( k ) ) throw NameInUseException( std::string( valueToStrep( k ) ) );
      return is( k, rest... );
   }
   // Finds or makes it without telling anybody.
   template< class... A > Ptr< M > make( K k, A const &... rest ) {
      if( Ptr< M > const * present = this->map_.find( k ) ) return *present;
      Ptr member = new M( k, rest... );
      own( member );
      return member;
   }

   Ptr< GenericIf > insert( GenericIf const *, GenericIf const * value ) override {
      Ptr member = ptrCast< M >( entityFrom( this->attribute_, value ) );
      K k = ( *member.*key )();
      if( Ptr< M > const * present = this->map_.find( k ) ) {
         checkSameArguments( **present, *member );
         return wrap( *present );
      }
      own( member );
      this->notify( k );
      return wrap( member );
   }
   void entityIs( Entity & entity ) override { own( static_cast< M * >( &entity ) ); }
   bool owns() const override { return true; }
   void ownerEnds() override { this->delAll(); }

private:
   void own( Ptr< M > const & member ) {
      member->parentAttrIdIs( this->attribute_.id );
      member->parentIs( &this->owner_ );
      this->map_.insert( ( *member.*key )(), member );
   }
};

// The type and the constructor arguments as text: the same for entities made alike.
std::string describeArguments( Entity const & );
// A name-in-use error when the two were made from different constructor arguments.
void checkSameArguments( Entity const & present, Entity const & wanted );
// Makes a member from a reflective list of its constructor arguments.
Ptr< Entity > entityFrom( Attribute const &, GenericIf const * list );

} // namespace Kiv
