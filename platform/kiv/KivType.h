// The type registry: a descriptor for each type, found by its qualified name, with what the
// registration of its module has set.
#pragma once

#include <kiv/GenericIf.h>

#include <map>

namespace Kiv {

class Dir;
class KivType;

// Lives for ever, so references to it are not counted: threads that share nothing else all use it.
class Descriptor : public PtrInterface {
public:
   void newRef() const {}
   void deleteRef() const {}

protected:
   void handleZeroRef() const override {} // a Ptr to its base still counts
};

class KivAttr : public Descriptor {
public:
   struct AttrFlags {
      U32 word0, word1;
   };
   struct KivAttrIntrospectionFlags {
      explicit KivAttrIntrospectionFlags( unsigned value );
      unsigned value;
   };
   struct ArgumentText {
      Name name;
      Name type;
   };

   KivAttr( Name name, AttributeId id, KivType * type, KivType * keyType, AttrFlags flags,
            KivAttrIntrospectionFlags introspectionFlags )
      : name( name ), id( id ), type( type ), keyType( keyType ), flags( flags ),
        introspectionFlags( introspectionFlags ) {}

   Name const name;
   AttributeId const id;
   KivType * const type;
   KivType * const keyType; // null for a single value
   AttrFlags const flags;
   KivAttrIntrospectionFlags const introspectionFlags;
   std::vector< ArgumentText > arguments;
   Name keyName;
};

class KivType : public Descriptor {
public:
   KivType( TypeInfo const & info, KivType * base );

   // The descriptor bound to a qualified name, or null.
   static KivType * typeNode( Name const & qualifiedName );
   static void typeNodeIs( KivType *, Name const & qualifiedName );

   Name name() const; // without the namespace

   // A reflective interface over a copy of the value at the address, or over the default value;
   // null for a type without values, such as void.
   Ptr< GenericIf > genericIf( void const * value, bool isConst ) const;
   // Of a type of counted objects: on the object, or on none when it is of another type.
   Ptr< GenericIf > genericIf_( PtrInterface *, bool isConst ) const;
   // Of an entity's own type; null for no entity.
   static Ptr< GenericIf > genericIf( Ptr< Entity > const &, bool isConst );
   // Over what the constructor makes of the arguments; null for a type that only its owners make.
   Ptr< GenericIf > genericIf( GenericIf const * arguments, bool isConst ) const;
   // An entity of that name, without a parent; null for a type that is not made in this way.
   Ptr< Entity > newEntity( Name const &, Dir * = nullptr ) const;
   // Over what the whole text stands for; an entity is given by its full name.
   Ptr< GenericIf > genericIf( String8 const & text, bool isConst ) const;
   Ptr< GenericIf > genericIf( char const * text, bool isConst ) const { // no address of a value
      return genericIf( String8( text ), isConst );
   }
   // Over what a user has typed: the quotes of a text or a name may be missing, and a number has to
   // fit. The range error can be shown to the user; it lists the names of an enumeration.
   Ptr< GenericIf > fromInput( String8 const & ) const;

   // The attribute of that name, its own or inherited, or null.
   Ptr< KivAttr const > attr( Name const & ) const;
   // Declares an attribute; one of the same name, inherited or not, gives way to it.
   void attributeQEnq( Ptr< KivAttr const > const & );

   TypeInfo const & info;
   KivType * const base;

   // All attributes, inherited ones included, in the order of their identifiers; and those of them
   // that are sent on attribute logs.
   std::vector< Attribute const * > attributes;
   std::vector< Attribute const * > logged;
   static constexpr std::size_t maxLogged = 128;
   std::vector< Attribute const * > madeFrom; // those that are an entity's constructor arguments
   // The place of an attribute among the logged ones.
   unsigned place( AttributeId ) const;
   static constexpr unsigned notLogged = -1;

   // Set by registration.
   U64 flags = 0;
   unsigned size = 0;
   std::vector< KivAttr::ArgumentText > constructorArguments;
   std::vector< Ptr< KivAttr const > > attributeQ; // inherited ones first, in declaration order
   std::vector< KivType * > derivedTypes;
   Ptr< KivAttr const > defaultCollection;
   Ptr< KivAttr const > valAttr;

   static constexpr U64 isValue = 1ull << 0;
   static constexpr U64 isEnumType = 1ull << 4;
   static constexpr U64 isEntity = 1ull << 59;
   static constexpr U64 hasGenericIfSupport = 1ull << 61;
};

} // namespace Kiv
