// What a type of entities is made of: the class, its observer class, and one table.
//
//    class EthIntfConfig : public Kiv::EntityType< EthIntfConfig, IntfConfig > {
//    public:
//       class NotifieeConst : public Kiv::ObserverOf< EthIntfConfig, IntfConfig > {
//       public:
//          virtual void onL2Mtu() {}
//       };
//       using Notifiee = NotifieeConst;
//
//       explicit EthIntfConfig( Ostel::IntfId );
//       U32 l2Mtu() const { return l2Mtu_; }
//       virtual void l2MtuIs( U32 );
//
//       static Kiv::TypeInfo const typeInfo;
//       ...
//    };
//
// and in its source file
//
//    using X = EthIntfConfig; // short names for the rows
//    using N = X::NotifieeConst;
//    constexpr Kiv::Rows rows{
//       Kiv::stored< &X::l2Mtu, &X::l2MtuIs, &N::onL2Mtu >( 391 ), ... };
//    constinit Kiv::TypeInfo const EthIntfConfig::typeInfo =
//       Kiv::entityInfo< EthIntfConfig, Ostel::IntfId >( rows, kivInitEthIntf, { "intfId" } );
//    void EthIntfConfig::l2MtuIs( U32 v ) { set( rows, l2Mtu_, v ); } // its row goes by this name
//
// The numbers are positive and no base has them; those below 258 are taken. The names at the end
// are those of the constructor's arguments. Each is an attribute too, with a row
// fixed< &X::intfId > unless a base has it. The type stands in the list of its module (Module.h).
// What the compiler can't see of this is checked when the type is first used, mostly when the
// library is loaded.
//
// Replication sends what differs from a new entity, and makes one with the same arguments to
// compare with. If the constructor throws the second time, its members are not sent.
//
// A collection is made with its row. One that owns its members, with onPort( Ostel::IntfId ) among
// the observer's operations:
//
//    using Ports = Kiv::Owned< Port, &Port::intfId >; // each is made from its key
//    Ports const & port() const { return port_; }
//    Kiv::Ptr< Port > port( Ostel::IntfId id ) const { return port_[ id ]; }
//    Kiv::Ptr< Port > portIs( Ostel::IntfId id ) { return port_.is( id ); }
//    Kiv::Ptr< Port > portDel( Ostel::IntfId id ) { return port_.del( id ); }
//
//    Kiv::entities< &X::port, &N::onPort >( 392 ) // its row
//    Switch::Switch( Ostel::IntfId id ) : EntityType( id ), port_( *this, rows[ "port" ] ) {}
//
// An observer overrides onPort( Ostel::IntfId ). The model's types have operations without a key
// beside it, onPort() and onPortkivImmediate(). These are never called, but they stay: observers in
// programs name them.
//
// Where that is all that a type has, kiv/Directory.h does the most of it.
#pragma once

#include <kiv/Collections.h>
#include <kiv/Enumeration.h>
#include <kiv/GenericIfEntity.h>
#include <kiv/Rows.h>

namespace Kiv {

template< class X, class B > class EntityType : public B {
public:
   using Base = B;
   using NotifieeConst = ObserverOf< X, B >; // unless the type has attributes to observe
   using Notifiee = NotifieeConst;
   using GenericIf_ = GenericIfEntity;
   using _Type = KivType;

   static KivType * _fwkType() { return typeOf< X >(); }
   TypeInfo const & info() const override { return X::typeInfo; }

protected:
   using B::B;
};

// The rows of one type. Neither a name that is not among them nor a name or number used twice
// compiles.
template< std::size_t n > class Rows {
public:
   template< std::same_as< Attribute >... Row >
   constexpr explicit Rows( Row const &... rows ) : Rows( std::array< Attribute, n >{ rows... } ) {}
   constexpr explicit Rows( std::array< Attribute, n > rows ) : rows_( rows ), all_( rows_ ) {
      for( Attribute const & row : rows_ ) {
         if( row.id <= 0 ) throw "the number of an attribute is not positive";
         if( std::ranges::count( rows_, row.id, &Attribute::id ) > 1 )
            throw "two attributes have the same number";
         if( std::ranges::count( rows_, row.name, &Attribute::name ) > 1 )
            throw "two attributes have the same name";
      }
   }
   Rows( Rows const & ) = delete;

   consteval Attribute const & operator[]( std::string_view name ) const {
      auto row = std::ranges::find( rows_, name, &Attribute::name );
      if( row == rows_.end() ) throw "no attribute has this name";
      return *row;
   }
   constexpr std::span< Attribute const > const * all() const { return &all_; }

private:
   std::array< Attribute, n > rows_;
   std::span< Attribute const > all_;
};

template< std::same_as< Attribute >... Row > Rows( Row const &... ) -> Rows< sizeof...( Row ) >;

// Of a type that adds no attribute.
inline constexpr Rows noRows{};

namespace AttributeKind {
inline constexpr Attribute::Kind setting{ 0x220143, 0x1000400, 2 };
inline constexpr Attribute::Kind delegated{ 0x220007, 0x400, 0 }; // set through others
} // namespace AttributeKind

// The registry marks the settings of types whose setters are there to be overridden.
template< std::same_as< Attribute >... Row > constexpr auto overridable( Row const &... rows ) {
   std::array all{ rows... };
   for( Attribute & row : all )
      if( row.kind == AttributeKind::setting ) row.kind.flags0 |= 0x2000;
   return all;
}

template< class X > X * typedEntity( Entity * entity ) {
   auto typed = dynamic_cast< X * >( entity );
   if( entity && !typed ) throw AttrLogEntityException( "Entity is the wrong type" );
   return typed;
}

template< class T > constexpr U8 fixedLengthOnLog() {
   if constexpr( std::is_same_v< T, bool > || std::is_same_v< T, U32 > || std::is_same_v< T, U64 > )
      return sizeof( T );
   else return 0;
}

template< auto getter > constexpr Attribute onLog( Attribute row ) {
   using M = MemberPointer< decltype( getter ) >;
   using T = typename M::Type;
   row.same = []( Entity const & a, Entity const & b ) {
      return callOn< getter >( a ) == callOn< getter >( b );
   };
   if constexpr( isPtr< T > ) {
      row.holds = Holds::reference;
      row.reference = []( Entity const & self ) -> Entity * {
         T referred = callOn< getter >( self );
         return const_cast< Entity * >( static_cast< Entity const * >( referred.get() ) );
      };
   } else {
      row.encode = []( Entity const & self, NboAttrLog::Out & out ) {
         T value = callOn< getter >( self );
         typeInfo< T >.write( out, &value );
      };
      row.fixedLength = fixedLengthOnLog< T >();
   }
   return row;
}

// Set by the constructor for life.
template< auto getter > constexpr Attribute fixed( AttributeId id ) {
   return onLog< getter >( readOnly< getter >( AttributeKind::fixedField ).with( id ) );
}

// The operations of a stored attribute speed are speedIs and onSpeed: a slip in a row does not
// compile.
constexpr bool isNamedAfter( std::string_view attribute, std::string_view operation,
                             std::string_view prefix, std::string_view suffix ) {
   return operation.size() == prefix.size() + attribute.size() + suffix.size() &&
          operation.starts_with( prefix ) && operation.ends_with( suffix ) &&
          operation.substr( prefix.size() + 1 ).starts_with( attribute.substr( 1 ) );
}

// Read and written, without observers and log of its own.
template< auto getter, auto setter > constexpr Attribute delegated( AttributeId id ) {
   using T = typename MemberPointer< decltype( getter ) >::Type;
   Attribute row = readOnly< getter >( AttributeKind::delegated ).with( id );
   row.write = []( void * self, GenericIf const * value ) {
      if constexpr( isPtr< T > ) callOn< setter >( self, value ? valueOf< T >( *value ) : T() );
      else callOn< setter >( self, valueOf< T >( *value ) );
   };
   return row;
}

template< auto on > void tellTyped( PtrInterface::NotifieeConst & observer, void const * ) {
   ( static_cast< typename MemberPointer< decltype( on ) >::Class & >( observer ).*on )();
}

// Stored, set, observed and replicated. What can be set on a const entity, a reader may set.
template< auto getter, auto setter, auto on > constexpr Attribute stored( AttributeId id ) {
   static_assert( isNamedAfter( nameOf< getter >(), nameOf< setter >(), "", "Is" ) &&
                     isNamedAfter( nameOf< getter >(), nameOf< on >(), "on", "" ),
                  "the operations of an attribute speed are speed, speedIs and onSpeed" );
   using T = typename MemberPointer< decltype( getter ) >::Type;
   using Observer = typename MemberPointer< decltype( on ) >::Class;
   Attribute row =
      onLog< getter >( delegated< getter, setter >( id ).with( AttributeKind::setting ) );
   row.owner = &Observer::Observed::typeInfo;
   row.tell = tellTyped< on >;
   row.isLogged = true;
   row.isSetByReaders = std::is_const_v< typename MemberPointer< decltype( setter ) >::Class >;
   if constexpr( isPtr< T > ) {
      row.referenceIs = []( Entity & self, Entity * referred ) {
         callOn< setter >( self, T( typedEntity< typename T::Pointee >( referred ) ) );
      };
   } else {
      row.apply = []( Entity & self, NboAttrLog::In & in ) {
         T value{};
         readTolerant( in, value );
         in.needEnd();
         callOn< setter >( self, value );
         return isHeld< T >( in, value, callOn< getter >( self ) );
      };
   }
   return row;
}

template< auto bound > constexpr auto valueOfBound() {
   if constexpr( requires { bound(); } ) return bound();
   else return bound;
}
// A range error with the names of the bounds.
[[noreturn]] void throwOutOfBounds( Attribute const &, std::string_view least,
                                    std::string_view most );

// The same with bounds, both allowed: numbers, or constants of the type.
template< auto getter, auto setter, auto on, auto least, auto most >
constexpr Attribute bounded( AttributeId id ) {
   using T = typename MemberPointer< decltype( getter ) >::Type;
   Attribute row = stored< getter, setter, on >( id );
   row.check = []( Attribute const & attribute, void const * value ) {
      T const & v = *static_cast< T const * >( value );
      bool isWithin = v >= T( valueOfBound< least >() ) && v <= T( valueOfBound< most >() );
      if( !isWithin ) // so is what is not a number
         throwOutOfBounds( attribute, nameOf< least >(), nameOf< most >() );
   };
   return row;
}

// --- collections

// K is the type by which the key is passed.
template< class K > std::remove_cvref_t< K > const & keyAs( void const * key ) {
   return *static_cast< std::remove_cvref_t< K > const * >( key );
}

// The name of the attribute that an observer's operation is called for: "port" for onPort.
template< auto on >
inline constexpr auto toldName = [] {
   constexpr std::string_view operation = nameOf< on >();
   std::array< char, operation.size() - 1 > name{}; // zero-terminated
   std::ranges::copy( operation.substr( 2 ), name.begin() );
   name[ 0 ] += 'a' - 'A';
   return name;
}();

template< class X, class K, void ( X::NotifieeConst::*on )( K ) >
constexpr Attribute keyed( AttributeId id, Holds holds, TypeInfo const & member,
                           std::string_view keyName ) {
   Attribute row{ .name = toldName< on >.data(),
                  .kind = AttributeKind::setting,
                  .type = &member,
                  .id = id,
                  .key = &typeInfo< std::remove_cvref_t< K > >,
                  .keyName = keyName,
                  .holds = holds,
                  .collection = &entityCollection,
                  .owner = &X::typeInfo,
                  .tell =
                     []( PtrInterface::NotifieeConst & observer, void const * key ) {
                        ( static_cast< typename X::NotifieeConst & >( observer ).*
                          on )( keyAs< K >( key ) );
                     },
                  .isLogged = true };
   return row;
}

// C is the type of the collection, one of owned members or of references.
template< class X, class C, void ( X::NotifieeConst::*on )( typename C::K ) >
constexpr Attribute entities( AttributeId id ) {
   return keyed< X, typename C::K, on >( id, C::holds, C::Element::typeInfo, C::keyName );
}
// The types follow from the getter: entities< &X::port, &N::onPort >. If the getter is
// also overloaded for const entities, the non-const one is taken.
template< class Get > struct CollectionGetter {
   using M = MemberPointer< Get >;
   using X = std::remove_const_t< typename M::Class >;
   using C = typename M::Type;
   using On = void ( X::NotifieeConst::* )( typename C::K );
   constexpr CollectionGetter( Get get ) : get( get ) {}
   Get get;
};
template< class X, class C >
CollectionGetter( C const & (X::*)() const ) -> CollectionGetter< C const & (X::*)() const >;
template< class X, class C >
CollectionGetter( C const & (X::*)() ) -> CollectionGetter< C const & (X::*)() >;

template< CollectionGetter getter, typename decltype( getter )::On on >
constexpr Attribute entities( AttributeId id ) {
   static_assert( nameOf< getter.get >() == toldName< on >.data(),
                  "the operations of a collection port are port and onPort" );
   using Getter = decltype( getter );
   return entities< typename Getter::X, typename Getter::C, on >( id );
}

// What the operations of a collection of values take and give, by its setter.
template< class > struct ValueSetter;
template< class Owner, class Key, class Value >
struct ValueSetter< void ( Owner::* )( Key, Value ) > {
   using X = Owner;
   using K = Key;
   using V = Value;
   using Del = V ( X::* )( K );
   using On = void ( X::NotifieeConst::* )( K );
   using Notify = void ( X::* )( K ) const;
};

template< auto is, typename ValueSetter< decltype( is ) >::Del del,
          typename ValueSetter< decltype( is ) >::On on,
          typename ValueSetter< decltype( is ) >::Notify notify = nullptr >
constexpr Attribute values( AttributeId id ) {
   static_assert( isNamedAfter( toldName< on >.data(), nameOf< is >(), "", "Is" ) &&
                     isNamedAfter( toldName< on >.data(), nameOf< del >(), "", "Del" ),
                  "the operations of a collection member are memberIs, memberDel and onMember" );
   using Types = ValueSetter< decltype( is ) >;
   using X = typename Types::X;
   using K = typename Types::K;
   using V = typename Types::V;
   Attribute row = keyed< X, K, on >( id, isPtr< V > ? Holds::keyedReferences : Holds::values,
                                      Kiv::typeInfo< V >, "kiv_index" );
   row.valueIs = []( Entity & self, void const * key, void const * value ) {
      ( static_cast< X & >( self ).*is )( keyAs< K >( key ), *static_cast< V const * >( value ) );
   };
   row.valueDel = []( Entity & self, void const * key ) {
      ( static_cast< X & >( self ).*del )( keyAs< K >( key ) );
   };
   if constexpr( notify != nullptr )
      row.valueNotify = []( Entity const & self, void const * key ) {
         ( static_cast< X const & >( self ).*notify )( keyAs< K >( key ) );
      };
   return row;
}

// The same with all types spelled out.
template< class X, class K, class V, void ( X::*is )( K, V ), V ( X::*del )( K ),
          void ( X::NotifieeConst::*on )( K ), void ( X::*notify )( K ) const = nullptr >
constexpr Attribute values( AttributeId id ) {
   return values< is, del, on, notify >( id );
}

// A single owned child.
template< auto getter, auto on > constexpr Attribute ownedChild( AttributeId id ) {
   static_assert( isNamedAfter( nameOf< getter >(), nameOf< on >(), "on", "" ) );
   using Observer = typename MemberPointer< decltype( on ) >::Class;
   Attribute row = readOnly< getter >( AttributeKind::setting ).with( id );
   row.holds = Holds::child;
   row.collection = &entityCollection;
   row.owner = &Observer::Observed::typeInfo;
   row.tell = tellTyped< on >;
   row.isLogged = true;
   return row;
}

// --- the table

template< class X, class... A > Ptr< Entity > createFrom( NboAttrLog::In & in ) {
   auto next = [ & ]< class T >( std::type_identity< T > ) -> T {
      if constexpr( isPtr< T > ) {
         return typedEntity< typename T::Pointee >( in.nextEntity().get() );
      } else {
         T value{};
         typeInfo< T >.read( in, &value );
         return value;
      }
   };
   std::tuple< A... > arguments{ next( std::type_identity< A >() )... }; // in order
   if( in.lacksEntity() ) return {};
   return std::apply( []( auto const &... a ) { return new X( a... ); }, arguments );
}

template< class X, class... A, std::size_t n >
constexpr TypeInfo entityInfo( Rows< n > const & rows, void ( *registerModule )(),
                               std::array< std::string_view, sizeof...( A ) > names ) {
   for( Attribute const & row : *rows.all() )
      if( row.id < 258 ) throw "the numbers below 258 are Entity's own and the stream's";
   static_assert( !std::is_same_v< typename X::Base, X >, "a type cannot be called Base" );
   TypeInfo info = objectInfo< X, A... >( TypeInfo::entity, rows.all(), registerModule, names );
   info.base = &X::Base::typeInfo;
   info.create = createFrom< X, A... >;
   return info;
}

} // namespace Kiv
