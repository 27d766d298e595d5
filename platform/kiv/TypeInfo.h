// The tables that every engine reads: one TypeInfo for each C++ type that attributes can have, and
// one Attribute for each attribute of a type. Templates fill them in with plain functions; the
// engines (text, attribute log, reflection, registration) are ordinary code over them.
#pragma once

#include <kiv/GenericIf.h>
#include <kiv/KivType.h>
#include <kiv/Text.h>
#include <kiv/attrlog/Stream.h>

#include <algorithm>
#include <array>
#include <span>

// Outside of the namespace: g++ leaves out of a name the namespace that the function is in.
template< class T > constexpr std::string_view kivPrettyNameOf() { return __PRETTY_FUNCTION__; }

namespace Kiv {

class Entity;

// An argument of a constructor or an operation.
struct Argument {
   std::string_view name;
   TypeInfo const * type = nullptr;
   std::string_view typeName = {}; // in the registry, if it is not that of the type
};

// A few arguments, in order.
struct Arguments {
   std::array< Argument, 5 > all{};

   constexpr std::size_t size() const {
      return std::ranges::find( all, std::string_view(), &Argument::name ) - all.begin();
   }
   constexpr bool empty() const { return !size(); }
   constexpr bool has( std::string_view name ) const {
      return std::ranges::count( all, name, &Argument::name );
   }
   constexpr Argument const * begin() const { return all.data(); }
   constexpr Argument const * end() const { return all.data() + size(); }
   constexpr Argument const & operator[]( std::size_t i ) const { return all[ i ]; }
};

// How reflective callers reach the members of a keyed attribute. A single owned child is a
// collection without a key.
struct Collection {
   U32 ( *count )( Attribute const &, void const * self );
   U32 ( *version )( Attribute const &, void const * self );
   // The member at the key, or null.
   Ptr< GenericIf > ( *member )( Attribute const &, void const * self, GenericIf const & key,
                                 bool isConst );
   Ptr< GenericIf > ( *insert )( Attribute const &, void * self, GenericIf const * key,
                                 GenericIf const * value );
   // The member that was there, or null.
   Ptr< GenericIf > ( *remove )( Attribute const &, void * self, GenericIf const * key );
   // The first key, or the one that follows; null at the end.
   Ptr< GenericIf const > ( *next )( Attribute const &, void const * self, GenericIf const * key );
};

// What an entity has in an attribute.
enum class Holds : U8 {
   value,
   reference, // to an entity that lives elsewhere
   child, // made and owned by the entity; all that follow are collections
   values, // under keys
   references, // to entities that live elsewhere, each under the key that it carries itself
   keyedReferences, // each under a key of the caller's choice
   members, // made from their keys and owned by the entity
};

struct Attribute {
   // What the registry records of an attribute, by its kind.
   struct Kind {
      U32 flags0, flags1, introspection;
      bool operator==( Kind const & ) const = default;
   };

   std::string_view name;
   Kind kind;
   TypeInfo const * type = nullptr; // of the value, or of a member; null for no value
   AttributeId id = next;
   TypeInfo const * key = nullptr;
   std::string_view keyName = {};
   Holds holds = Holds::value;

   // A child is a collection without a key.
   constexpr bool isCollection() const { return holds >= Holds::child; }
   constexpr bool owns() const { return holds == Holds::child || holds == Holds::members; }
   // Whether an entity there brings its key along.
   constexpr bool holdsByOwnKey() const {
      return holds == Holds::references || holds == Holds::members;
   }

   // Each of the following is null where the attribute does not have it.

   void * ( *at )( void * self ) = nullptr; // where a value type keeps the field,
   TypeInfo const * stored = nullptr; // what is there,
   U8 fieldCount = 0; // and how many fields there are, if that is known

   // Reflection.
   Ptr< GenericIf > ( *read )( void const * self, bool isConst ) = nullptr;
   void ( *write )( void * self, GenericIf const * value ) = nullptr;
   Ptr< GenericIf > ( *call )( Attribute const &, void * self, GenericIfList const &,
                               bool isConst ) = nullptr;
   Arguments arguments = {}; // of an operation
   Collection const * collection = nullptr;

   // Of the attributes of entities: the type that declares it, its typed observers' operation,
   TypeInfo const * owner = nullptr;
   void ( *tell )( PtrInterface::NotifieeConst &, void const * key ) = nullptr;
   // the check of its setter, which raises the range error,
   void ( *check )( Attribute const &, void const * value ) = nullptr;
   // whether two entities have the same there,
   bool ( *same )( Entity const &, Entity const & ) = nullptr;
   // and how its value is sent on the attribute log: through getter and setter, or as a reference.
   void ( *encode )( Entity const &, NboAttrLog::Out & ) = nullptr;
   bool ( *apply )( Entity &, NboAttrLog::In & ) = nullptr; // whether it has that value now
   Entity * ( *reference )( Entity const & ) = nullptr;
   void ( *referenceIs )( Entity &, Entity * ) = nullptr;
   // A member of a collection of values is set and removed by the entity's own operations.
   void ( *valueIs )( Entity &, void const * key, void const * value ) = nullptr;
   void ( *valueDel )( Entity &, void const * key ) = nullptr;
   // Notifies of such a member, where a derived type may do it differently.
   void ( *valueNotify )( Entity const &, void const * key ) = nullptr;
   U8 fixedLength = 0; // of the value on the log; 0 when it varies
   bool isLogged = false;
   bool isSetByReaders = false; // read-only copies pass their changes on all the same

   static constexpr AttributeId next = -1; // numbered by its place

   constexpr Attribute with( AttributeId i ) const {
      Attribute a = *this;
      a.id = i;
      return a;
   }
   constexpr Attribute with( Kind k ) const {
      Attribute a = *this;
      a.kind = k;
      return a;
   }
};

// Numbers the attributes that carry no identifier of their own, upward from the first. A table that
// leaves out a field does not compile: it would be neither printed nor sent.
template< std::same_as< Attribute >... Row >
constexpr auto numbered( AttributeId first, Row const &... row ) {
   std::array rows{ row... };
   auto isField = []( Attribute const & row ) { return row.fieldCount != 0; };
   for( Attribute & row : rows ) {
      if( row.id == Attribute::next ) row.id = first++;
      if( isField( row ) && std::ranges::count_if( rows, isField ) != row.fieldCount )
         throw "a field has no row";
      if( std::ranges::count( rows, row.name, &Attribute::name ) > 1 )
         throw "two attributes have the same name";
   }
   return rows;
}

struct TypeInfo {
   enum Kind { builtin, enumeration, value, entity, reactor };

   std::string_view name; // qualified
   Kind kind;
   U32 size;
   KivType ** descriptor; // built on first use
   void ( *registerModule )() = nullptr; // describes the types of the module
   TypeInfo const * base = nullptr;
   std::span< Attribute const > const * attributes = nullptr; // the type's own
   std::span< std::string_view const > enumerators = {};
   Arguments arguments = {}; // of the constructor
   std::string_view defaultCollection = {};

   // Of types whose instances are values; "value" is the address of one.
   void ( *print )( std::string &, void const * value ) = nullptr;
   void ( *parse )( String8::IteratorConst &, String8::IteratorConst const &,
                    void * value ) = nullptr;
   void ( *write )( NboAttrLog::Out &, void const * value ) = nullptr;
   void ( *read )( NboAttrLog::In &, void * value ) = nullptr;
   // A reflective interface over a copy; over the default value for null.
   Ptr< GenericIf > ( *wrap )( void const * value, bool isConst ) = nullptr;
   Ptr< GenericIf > ( *wrapText )( String8 const &, bool isConst ) = nullptr;
   Ptr< GenericIf > ( *construct )( GenericIfList const & ) = nullptr;
   // Of types of entities: a new one, from the constructor arguments on an attribute log. Null if
   // one of these has ended here.
   Ptr< Entity > ( *create )( NboAttrLog::In & ) = nullptr;
   TypeInfo const * memberKey = nullptr; // under which owning collections hold it
   // How they can be made by reflection: from a name or from arguments, from arguments only, or
   // only by the collections that own them.
   enum Maker { anybody, byArguments, owners } maker = anybody;

   // An operation on the value as a whole; null when the type does not have it.
   Ptr< GenericIf > ( *operate )( GenericIf::AttributeOp::OpId, void const * value,
                                  GenericIf const * operand, bool isConst ) = nullptr;

   KivType * type() const;
   // Without namespaces and template arguments.
   std::string_view shortName() const {
      std::string_view const plain = name.substr( 0, name.find( '<' ) );
      return plain.substr( plain.rfind( ':' ) + 1 );
   }
   // In a namespace without a name: other source files may have another type of that name.
   bool isLocal() const { return name.find_first_of( "({" ) != name.npos; }
   // A program and a library may each have a table of one type: with -fvisibility=hidden they do.
   bool operator==( TypeInfo const & other ) const {
      return this == &other || ( name == other.name && !isLocal() );
   }
   // Whether it is that type or derived from it.
   bool is( TypeInfo const & other ) const {
      for( TypeInfo const * type = this; type; type = type->base )
         if( *type == other ) return true;
      return false;
   }

   // Copies with one more field set.
   constexpr TypeInfo heldUnder( TypeInfo const & key ) const {
      TypeInfo info = *this;
      info.memberKey = &key;
      return info;
   }
   constexpr TypeInfo madeBy( Maker m ) const {
      TypeInfo info = *this;
      info.maker = m;
      return info;
   }
   // The registry has the constructor's argument under the name of another type.
   constexpr TypeInfo withArgumentType( std::string_view argument, std::string_view type ) const {
      TypeInfo info = *this;
      std::ranges::find( info.arguments.all, argument, &Argument::name )->typeName = type;
      return info;
   }
   constexpr TypeInfo withDefaultCollection( std::string_view attribute ) const {
      TypeInfo info = *this;
      info.defaultCollection = attribute;
      return info;
   }

   std::span< Attribute const > own() const {
      return attributes ? *attributes : std::span< Attribute const >();
   }
   // Its own or an inherited one, or null.
   Attribute const * attribute( AttributeId ) const;
   Attribute const * attribute( std::string_view name ) const;
};

// --- reading names off the compiler

constexpr std::string_view nameIn( std::string_view pretty ) {
   auto begin = pretty.find( "= " ) + 2;
   return pretty.substr( begin, pretty.find_first_of( ";]", begin ) - begin );
}
template< class T > constexpr std::string_view qualifiedNameOf() {
   return nameIn( kivPrettyNameOf< T >() );
}
template< auto v > constexpr std::string_view nameOf() { // of an enumerator or a member
   constexpr std::string_view name = nameIn( __PRETTY_FUNCTION__ );
   return name.substr( name.rfind( ':' ) + 1 );
}

// --- the table of each type

template< class T > inline constinit KivType * descriptorOf = nullptr;

// Specialised by each family of types.
template< class T > struct TypeInfoOf {
   static_assert( !std::is_same_v< T, T >, "no attribute has this type: take U32( 5 ) for 5, and "
                                           "String8( text ) for a text" );
};
template< class T > inline constexpr TypeInfo const & typeInfo = TypeInfoOf< T >::info;

template< class T > KivType * typeOf() { return typeInfo< T >.type(); }

template< class > inline constexpr bool isPtr = false;
template< class X > inline constexpr bool isPtr< Ptr< X > > = true;
template< class X > inline constexpr bool isPtr< ValidPtr< X > > = true;

template< class T > T & valueOf( GenericIf const & value ) {
   return *static_cast< T * >( value.voidPtrIs( typeOf< T >() ) );
}
// An entity comes as its counted base.
template< class T >
   requires( isPtr< T > )
T valueOf( GenericIf const & value ) {
   void * entity = value.voidPtrIs( typeOf< T >() );
   return static_cast< typename T::Pointee * >( static_cast< PtrInterface * >( entity ) );
}

// A type error with the type that the attribute or argument of that name takes.
void needType( GenericIf const & offered, TypeInfo const & wanted, std::string_view name );

// The arguments, read in order. A type error names one that is missing; only an entity may be
// given as none.
template< class... A >
std::tuple< A... > argumentsFrom( GenericIfList const & list, Arguments const & declared ) {
   std::size_t place = 0;
   [[maybe_unused]] auto next = [ & ]< class T >( std::type_identity< T > ) -> T {
      std::size_t i = place++;
      if( i < list.size() && list[ i ] ) {
         needType( *list[ i ], *declared[ i ].type, declared[ i ].name );
         return valueOf< T >( *list[ i ] );
      }
      if constexpr( isPtr< T > )
         if( i < list.size() ) return {};
      GenericIf::throwTypeException( declared[ i ].name );
   };
   return std::tuple< A... >{ next( std::type_identity< A >() )... };
}

// The elements of an argument list, once it is one and not too long; "what" takes the arguments.
GenericIfList const & elementsOf( GenericIf const * list, Arguments const & declared,
                                  std::string_view what );

template< class T > Ptr< GenericIf > wrap( T const & value, bool isConst = false ) {
   return typeInfo< T >.wrap( &value, isConst );
}
// Null for no entity.
Ptr< GenericIf > wrapEntity( Entity const *, bool isConst );
template< class T >
   requires( isPtr< T > )
Ptr< GenericIf > wrap( T const & entity, bool isConst = false ) {
   return wrapEntity( entity.get(), isConst || std::is_const_v< typename T::Pointee > );
}

// No object is made from a number without a name.
template< class T > void needEnumerator( [[maybe_unused]] T const & argument ) {
   if constexpr( std::is_enum_v< T > )
      if( argument >= typeInfo< T >.enumerators.size() )
         throwRangeException( typeInfo< T >.shortName() );
}

// The table of a type of counted objects that are made from the named arguments.
template< class X, class... A >
constexpr TypeInfo objectInfo( TypeInfo::Kind kind, std::span< Attribute const > const * attributes,
                               void ( *registerModule )(),
                               std::array< std::string_view, sizeof...( A ) > const & names ) {
   TypeInfo info{
      .name = qualifiedNameOf< X >(),
      .kind = kind,
      .size = sizeof( X ),
      .descriptor = &descriptorOf< X >,
      .registerModule = registerModule,
      .attributes = attributes,
      // on the object, or on none when it is of another type
      .wrap = []( void const * object, bool isConst ) -> Ptr< GenericIf > {
         auto counted = static_cast< PtrInterface * >( const_cast< void * >( object ) );
         return new typename X::GenericIf_( Ptr( dynamic_cast< X * >( counted ) ), isConst );
      },
      .construct =
         []( GenericIfList const & list ) {
            auto make = []( auto const &... a ) {
               ( needEnumerator( a ), ... );
               return new X( a... );
            };
            Ptr made = std::apply( make, argumentsFrom< A... >( list, X::typeInfo.arguments ) );
            return X::typeInfo.wrap( static_cast< PtrInterface * >( made.get() ), false );
         } };
   std::size_t i = 0;
   for( TypeInfo const * type : { &typeInfo< A >... } ) {
      info.arguments.all[ i ] = { names[ i ], type };
      ++i;
   }
   return info;
}

} // namespace Kiv
