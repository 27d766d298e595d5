// The collections of entities. There are three kinds: values under a key; references to entities
// that live elsewhere, each under its own key; and members that the collection makes from their
// keys and owns. The entity that has one declares the operations that its callers use by name.
#pragma once

#include <kiv/Entity.h>
#include <kiv/HashMap.h>
#include <kiv/Rows.h>

#include <vector>

namespace Kiv {

// An unknown number is legal where it is the whole value: it is kept.
template< class T > void readTolerant( NboAttrLog::In & in, T & value ) {
   if constexpr( std::is_enum_v< T > ) value = static_cast< T >( in.nextU32() );
   else typeInfo< T >.read( in, &value );
}
// Whether a value that has arrived is what is held now; if so, an unknown number is counted.
template< class T > bool isHeld( NboAttrLog::In & in, T const & arrived, T const & held ) {
   // what is not a number equals nothing, not even itself
   if( !( held == arrived || ( held != held && arrived != arrived ) ) ) return false;
   if constexpr( std::is_enum_v< T > )
      if( static_cast< U32 >( held ) >= typeInfo< T >.enumerators.size() ) in.unknownEnumsInc( 1 );
   return true;
}

// A key on the attribute log: the bytes that are sent for it, in the order of the members. No
// key has neither bytes nor place.
struct LogKey {
   U32 place = 0;
   std::string bytes;
   explicit operator bool() const { return place || !bytes.empty(); }
   auto operator<=>( LogKey const & ) const = default;
};

// The row of every collection of an entity names this.
extern Collection const entityCollection;

// What the engines call on any collection.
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
   virtual Ptr< GenericIf > remove( GenericIf const * key ) = 0;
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
   // Returns whether that is the value now.
   virtual bool readValue( LogKey const &, NboAttrLog::In & ) { return true; }
   // of entities
   virtual Entity * entityAt( LogKey const & ) const { return nullptr; }
   virtual LogKey keyOf( Entity const & ) const { return {}; }
   // In place of what is there, stores a reference, or a member without notifying observers.
   virtual void entityIs( LogKey const &, Entity & ) {}
   // Notifies observers of that member.
   virtual void notifyAt( LogKey const & ) const = 0;

   // A member's name within its parent, by which it is found: its key, if it has one.
   virtual std::string nameOf( Entity const & member ) const {
      return std::string( member.name() );
   }
   // The member entity of that name, or null.
   virtual Ptr< Entity > named( std::string_view ) const { return {}; }
   // The owner has lost its last reference.
   virtual void ownerEnds() {}

protected:
   ~Members() = default;
   void adopt( Entity & member ) const {
      member.parentAttrIdIs( attribute_.id );
      member.parentIs( &owner_ );
   }
   // A member that leaves its parent has none. It may also be referred to by others, and by other
   // attributes of its parent.
   void leave( Entity & member ) const {
      if( member.parent_ == &owner_ && member.parentAttrId_ == attribute_.id )
         member.parentIs( nullptr );
   }

   Entity & owner_;
   Attribute const & attribute_;

private:
   Members * next_ = nullptr;
};

// What the three kinds share: M is what is found under a key K.
template< class M, class K > class MembersOf : public Members {
public:
   using Map = HashMap< M, K >;
   using Iterator = typename Map::Iterator;
   using Element = M;
   using Key = K;
   using Stored = typename Map::Member;
   using Members::Members;

   Iterator begin() const { return map_.begin(); }
   Iterator end() const { return map_.end(); }

   // The member, or an empty one.
   Stored operator[]( K const & key ) const {
      Stored const * found = map_.find( key );
      return found ? *found : Stored();
   }
   // Removes the member and notifies; returns what was there, or an empty one.
   Stored del( K key ) {
      Stored removed{};
      if( !map_.remove( key, removed ) ) return removed;
      if constexpr( std::is_base_of_v< Entity, M > ) leave( *removed );
      tell( key );
      return removed;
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
   void notifyAt( LogKey const & key ) const final { notify( keyFrom( key ) ); }
   LogKey after( LogKey const & key ) const final {
      Iterator at = key ? map_.after( keyFrom( key ) ) : map_.begin();
      return at ? logKeyOf( at.key() ) : LogKey();
   }

protected:
   // By the owner's own operation, if it has one.
   void tell( K const & key ) const {
      if( attribute_.valueNotify ) attribute_.valueNotify( owner_, &key );
      else notify( key );
   }

   ~MembersOf() {
      if constexpr( std::is_base_of_v< Entity, M > )
         for( Stored const & member : *this ) leave( *member );
   }

   static LogKey logKeyOf( K const & key ) {
      NboAttrLog::Out out;
      typeInfo< K >.write( out, &key );
      return { bitReversed( hashOf( key ) ), std::string( out.buffer().view() ) };
   }
   static K keyFrom( LogKey const & key ) {
      NboAttrLog::In in( key.bytes );
      K k{};
      readTolerant( in, k ); // an unknown number too: a member may have it as its key
      return k;
   }

   Map map_;
};

// A collection of entities as a const entity shows it: its members are const as well.
template< class C > class ConstMembers {
public:
   using Member = Ptr< typename C::Stored::Pointee const >;
   struct Iterator : C::Iterator {
      using value_type = Member;
      using pointer = void;
      using reference = Member;

      Member operator*() const { return C::Iterator::operator*(); }
      void operator->() const = delete;
      Iterator & operator++() {
         C::Iterator::operator++();
         return *this;
      }
      void operator++( int ) { ++*this; }
   };

   ConstMembers( C const & all ) : all_( &all ) {}

   Iterator begin() const { return { all_->begin() }; }
   Iterator end() const { return {}; }
   Member operator[]( typename C::Key const & key ) const { return ( *all_ )[ key ]; }
   U32 size() const { return all_->size(); }
   U32 version() const { return all_->version(); }

private:
   C const * all_; // not a reference: views assign it
};

// Values under keys, references to entities among them. The owner's operations may be overridden,
// so the engines go through them.
template< class K, class V > class ValueMap final : public MembersOf< V, K > {
public:
   using MembersOf< V, K >::MembersOf;

   void is( K key, V value ) {
      if( V * present = this->map_.find( key ) ) {
         if( *present == value ) return;
         *present = value;
      } else {
         this->map_.insert( key, value );
      }
      this->tell( key );
   }
   void make( K key, V value ) {
      if( !this->map_.find( key ) ) this->map_.insert( key, value );
   }

   void delAll() {
      Ptr owner = &this->owner_;
      for( auto at = this->begin(); at; ++at ) unset( at.key() );
   }

   Ptr< GenericIf > insert( GenericIf const * key, GenericIf const * value ) override {
      set( valueOf< K >( *key ), value ? valueOf< V >( *value ) : V() );
      return {};
   }
   Ptr< GenericIf > remove( GenericIf const * key ) override {
      K k = valueOf< K >( *key );
      V const * present = this->map_.find( k );
      Ptr< GenericIf > removed = present ? wrap( *present ) : nullptr;
      unset( k );
      return removed;
   }
   void erase( LogKey const & key ) override { unset( this->keyFrom( key ) ); }
   void writeValue( LogKey const & key, NboAttrLog::Out & out ) const override {
      typeInfo< V >.write( out, this->map_.find( this->keyFrom( key ) ) );
   }
   bool readValue( LogKey const & key, NboAttrLog::In & in ) override {
      V value{};
      readTolerant( in, value );
      in.needEnd();
      K const k = this->keyFrom( key );
      set( k, value );
      V const * held = this->map_.find( k );
      return held && isHeld( in, value, *held );
   }
   Entity * entityAt( LogKey const & key ) const override {
      if constexpr( isPtr< V > ) return ( *this )[ this->keyFrom( key ) ].get();
      else return nullptr;
   }
   void entityIs( LogKey const & key, [[maybe_unused]] Entity & entity ) override {
      if constexpr( isPtr< V > )
         set( this->keyFrom( key ), static_cast< typename V::Pointee * >( &entity ) );
   }

private:
   void set( K key, V value ) { this->attribute_.valueIs( this->owner_, &key, &value ); }
   void unset( K key ) { this->attribute_.valueDel( this->owner_, &key ); }
};

// How a key stands in paths: its text without the quotes.
std::string nameOfKey( TypeInfo const &, void const * key );
// Reads the text of a whole key; false if it is none.
bool readKeyName( TypeInfo const &, std::string const & text, void * key );
std::string quoted( std::string_view );

template< class M, auto key > using KeyOf = typename MemberPointer< decltype( key ) >::Type;

// Entities, each found under the key that it carries itself.
template< class M, auto key > class EntitiesOf : public MembersOf< M, KeyOf< M, key > > {
public:
   using K = KeyOf< M, key >;
   using MembersOf< M, K >::MembersOf;
   static constexpr std::string_view keyName = nameOf< key >();

   Ptr< GenericIf > remove( GenericIf const * k ) final {
      return wrap( this->del( valueOf< K >( *k ) ) );
   }
   void erase( LogKey const & k ) final { this->del( this->keyFrom( k ) ); }
   Entity * entityAt( LogKey const & k ) const final {
      return ( *this )[ this->keyFrom( k ) ].get();
   }
   LogKey keyOf( Entity const & e ) const final {
      auto member = dynamic_cast< M const * >( &e );
      return member ? this->logKeyOf( ( member->*key )() ) : LogKey();
   }
   std::string nameOf( Entity const & e ) const final {
      K k = ( static_cast< M const & >( e ).*key )();
      return nameOfKey( typeInfo< K >, &k );
   }
   Ptr< Entity > named( std::string_view name ) const final {
      K k{};
      for( auto const & text : { quoted( name ), std::string( name ) } )
         if( readKeyName( typeInfo< K >, text, &k ) ) return ( *this )[ k ];
      return {};
   }

protected:
   ~EntitiesOf() = default;
};

// What an entity is made from, or has been given since. An argument that can be set later is no
// part of its identity.
GenericIfList argumentsOf( Entity const & );
// Whether both are of one type and have the same identity.
bool isMadeAlike( Entity const &, Entity const & );
// Gives an entity that is there the arguments that another one would be made from. A name-in-use
// error when they are not its identity.
void argumentsAre( Entity & present, GenericIfList const & wanted );
// The type and the identity as text: the same for entities made alike.
std::string describeArguments( Entity const & );
// Whether the entity has that value as its constructor argument at the place.
template< class T > bool hasArgument( Entity const & entity, std::size_t place, T const & value ) {
   Attribute const & argument = *entity.info().type()->madeFrom[ place ];
   if constexpr( isPtr< T > ) return argument.reference( entity ) == value.get();
   else
      return valueOf< T >(
                *argument.read( static_cast< PtrInterface const * >( &entity ), true ) ) == value;
}
// Makes a member from a reflective list of its constructor arguments.
Ptr< Entity > entityFrom( Attribute const &, GenericIf const * list );
// The range error for a null reference.
[[noreturn]] void throwNullReference( Attribute const & );

// References to entities that live elsewhere.
template< class M, auto key > class References final : public EntitiesOf< M, key > {
public:
   using typename EntitiesOf< M, key >::K;
   using Arguments = void( Ptr< M > const & ); // what a member is given by
   static constexpr Holds holds = Holds::references;
   using EntitiesOf< M, key >::EntitiesOf;

   void is( Ptr< M > const & member ) {
      K k = keyOfMember( member );
      if( Ptr< M > * present = this->map_.find( k ) ) {
         if( *present == member ) return;
         this->leave( **present );
         *present = member;
      } else {
         this->map_.insert( k, member );
      }
      this->notify( k );
   }
   // Inserts it without notifying observers.
   void make( Ptr< M > const & member ) {
      K k = keyOfMember( member );
      if( !this->map_.find( k ) ) this->map_.insert( k, member );
   }
   // Inserts it and notifies; a name-in-use error if the key is there.
   void insertNew( Ptr< M > const & member ) {
      K k = keyOfMember( member );
      if( this->map_.find( k ) ) throw NameInUseException( std::string( valueToStrep( k ) ) );
      is( member );
   }

   Ptr< GenericIf > insert( GenericIf const *, GenericIf const * value ) override {
      is( value ? valueOf< Ptr< M > >( *value ) : nullptr );
      return {};
   }
   void entityIs( LogKey const &, Entity & entity ) override {
      is( static_cast< M * >( &entity ) );
   }

private:
   K keyOfMember( Ptr< M > const & member ) const {
      if( !member ) throwNullReference( this->attribute_ );
      return ( *member.*key )();
   }
};

// Members that the owner makes from their constructor arguments: the key, and others of types A.
template< class M, auto key, class... A > class Owned final : public EntitiesOf< M, key > {
public:
   using typename EntitiesOf< M, key >::K;
   using Arguments = void( K, A... );
   static constexpr Holds holds = Holds::members;
   using EntitiesOf< M, key >::EntitiesOf;

   // Finds the member, or makes it and notifies.
   ValidPtr< M > is( K k, A... rest ) {
      Ptr< M > present = ( *this )[ k ];
      if( !present ) return add( new M( k, rest... ) );
      [[maybe_unused]] std::size_t place = 0; // of the key, which is the same
      if( !( hasArgument( *present, ++place, rest ) && ... ) )
         argumentsAre( *present, { wrap( k ), wrap( rest )... } );
      return present;
   }
   // Makes the member; a name-in-use error if the key is there.
   ValidPtr< M > insertNew( K k, A... rest ) {
      if( this->map_.find( k ) ) throw NameInUseException( std::string( valueToStrep( k ) ) );
      return is( k, rest... );
   }
   // Finds or makes it without notifying observers.
   Ptr< M > make( K k, A... rest ) {
      if( Ptr< M > const * present = this->map_.find( k ) ) return *present;
      Ptr member = new M( k, rest... );
      own( member );
      return member;
   }

   Ptr< GenericIf > insert( GenericIf const *, GenericIf const * value ) override {
      Ptr< M > made = ptrCast< M >( entityFrom( this->attribute_, value ) );
      if( Ptr< M > present = ( *this )[ ( *made.*key )() ] ) {
         argumentsAre( *present, argumentsOf( *made ) );
         return wrap( present );
      }
      return wrap( add( made ) );
   }
   void entityIs( LogKey const &, Entity & entity ) override {
      own( static_cast< M * >( &entity ) );
   }
   void ownerEnds() override { this->delAll(); }

private:
   Ptr< M > add( Ptr< M > const & made ) {
      own( made );
      this->notify( ( *made.*key )() );
      return made;
   }
   void own( Ptr< M > const & member ) {
      K k = ( *member.*key )();
      if( Ptr< M > * present = this->map_.find( k ) ) {
         Ptr< M > before = std::exchange( *present, member );
         this->leave( *before );
      } else {
         this->map_.insert( k, member );
      }
      this->adopt( *member );
   }
};

// A single child, or none, that the owner makes from constructor arguments.
template< class M > class Child final : public Members {
public:
   using Members::Members;
   ~Child() {
      if( child_ ) leave( *child_ );
      for( auto const & spare : spares_ ) leave( *spare );
   }

   Ptr< M > get() const { return child_; }
   // Keeps a child made from the same arguments; else replaces it and notifies.
   template< class... A > ValidPtr< M > is( A const &... arguments ) {
      return replace( new M( arguments... ) );
   }
   // Makes one that is not the child yet.
   template< class... A > Ptr< M > make( A const &... arguments ) {
      Ptr made = new M( arguments... );
      adopt( *made );
      std::erase_if( spares_, []( auto const & spare ) { return spare->references() == 1; } );
      spares_.push_back( made );
      return made;
   }
   // Removes the child and notifies; returns what was there.
   Ptr< M > del() {
      Ptr removed = std::exchange( child_, nullptr );
      if( !removed ) return {};
      leave( *removed );
      owner_.notify( attribute_ );
      return removed;
   }

   U32 size() const override { return child_ ? 1 : 0; }
   U32 version() const override { return 0; }
   Ptr< GenericIf > member( GenericIf const &, bool isConst ) const override {
      return wrap( child_, isConst );
   }
   Ptr< GenericIf > insert( GenericIf const *, GenericIf const * value ) override {
      return wrap( replace( ptrCast< M >( entityFrom( attribute_, value ) ) ) );
   }
   Ptr< GenericIf > remove( GenericIf const * ) override { return wrap( del() ); }
   Ptr< GenericIf const > next( GenericIf const * ) const override { return {}; }

   LogKey logKey( void const * ) const override { return only; }
   LogKey readKey( NboAttrLog::In & ) const override { return only; }
   bool has( LogKey const & ) const override { return bool( child_ ); }
   LogKey after( LogKey const & key ) const override { return key || !child_ ? LogKey() : only; }
   void erase( LogKey const & ) override { del(); }
   Entity * entityAt( LogKey const & ) const override { return child_.get(); }
   LogKey keyOf( Entity const & ) const override { return only; }
   void entityIs( LogKey const &, Entity & entity ) override {
      if( child_ ) leave( *child_ );
      child_ = static_cast< M * >( &entity );
      adopt( *child_ );
   }
   Ptr< Entity > named( std::string_view name ) const override {
      return child_ && std::string_view( child_->name() ) == name ? child_ : nullptr;
   }
   void notifyAt( LogKey const & ) const override { owner_.notify( attribute_ ); }
   void ownerEnds() override { del(); }

private:
   inline static LogKey const only{ 1, {} };

   Ptr< M > replace( Ptr< M > const & wanted ) {
      if( child_ && isMadeAlike( *child_, *wanted ) ) {
         argumentsAre( *child_, argumentsOf( *wanted ) );
         return child_;
      }
      entityIs( only, *wanted );
      owner_.notify( attribute_ );
      return wanted;
   }

   Ptr< M > child_;
   // Made but never the child; they leave their parent when this ends.
   std::vector< Ptr< M > > spares_;
};

} // namespace Kiv
