// Reflective access: attributes are read, written and called by identifier or name, without the
// header of their type. A GenericIf over a value holds a copy; one over an entity holds the entity.
#pragma once

#include <kiv/Exception.h>
#include <kiv/Notifiee.h>
#include <kiv/String8.h>

#include <vector>

namespace Kiv {

struct Attribute;
struct TypeInfo;
template< class T > struct TypeInfoOf;

class GenericIf : public PtrInterface::NotifieeConst {
public:
   struct AttributeOp {
      enum OpId : unsigned {
         read = 0,
         count = 1,
         version = 2, // moves with every change of the members
         contains = 3,
         write = 128, // 128 to 255 modify
         del = 129,
         // on the value as a whole, attribute 0
         equal = 256,
         notEqual = 257,
         greater = 258,
         less = 259,
         greaterOrEqual = 260,
         lessOrEqual = 261,
         isDefault = 262,
         exclusiveOr = 264,
         inclusiveOr = 265,
         intersection = 266,
         difference = 268,
      };
      AttributeOp( AttributeId attribute, unsigned operation )
         : attributeId( attribute ), opId( static_cast< OpId >( operation ) ) {}

      bool modifies() const { return opId >= 128 && opId < 256; }

      AttributeId attributeId;
      OpId opId;
   };

   // The arguments of a constructor or an operation.
   struct List {
      std::vector< Ptr< GenericIf const > > elements;
      static KivType * _fwkType();
   };

   // An argument list as it is handed over; null elements stand for missing arguments.
   static Ptr< GenericIf > List_( std::vector< Ptr< GenericIf const > > elements );

   class AttributeIteratorConst;

   bool isConst() const { return isConst_; }

   KivType * type() const;
   KivType * fwkType() const override { return type(); }
   // The address of what this stands for, if it is of the given type; else a type error.
   virtual void * voidPtrIs( Ptr< KivType const > const & ) const = 0;
   virtual String8 strRep() const = 0;
   virtual Ptr< GenericIf > clone() const = 0;

   String8 attributeString( AttributeId ) const;
   AttributeId attributeId( String8 name ) const;

   // Reads, writes or calls an attribute; attribute 0 is the value as a whole. The index is the
   // key of a member, the arguments of an operation or the operand of a comparison.
   Ptr< GenericIf > attributeOp( AttributeOp const &, Ptr< GenericIf const > const & index = {},
                                 Ptr< GenericIf > const & value = {} );

   // Walks the members of a collection, from the first or from the given key.
   AttributeIteratorConst attributeIteratorConst( AttributeId ) const;
   AttributeIteratorConst attributeIteratorKeyConst( AttributeId,
                                                     Ptr< GenericIf const > const & key ) const;

   [[noreturn]] static void throwConstException( std::string_view text );
   [[noreturn]] static void throwTypeException( std::string_view name );
   [[noreturn]] static void throwBadIndexAttrException( std::string_view name );
   [[noreturn]] static void throwOpNotSupportedException( std::string_view name, AttributeOp::OpId,
                                                          bool );
   [[noreturn]] static void throwUnknownArgException( std::string_view name );
   [[noreturn]] static void throwUnknownAttrException( std::string_view name );

protected:
   GenericIf( TypeInfo const & info, bool isConst ) : info_( info ), isConst_( isConst ) {}

   TypeInfo const & info_;

private:
   // What the attributes' functions take as the object; an error when there is none.
   virtual void * object() const = 0;
   Ptr< GenericIf > wholeOp( AttributeOp const &, Ptr< GenericIf const > const & operand );
   Attribute const & collection( AttributeId ) const;

   bool isConst_;
};

using GenericIfList = std::vector< Ptr< GenericIf const > >;

// A place in a collection. It holds the member there and goes on by its key, so members may come
// and go meanwhile, this one too. Behind the last it is at its end, and from there begins again.
class GenericIf::AttributeIteratorConst {
public:
   explicit operator bool() const { return static_cast< bool >( key_ ); }
   Ptr< GenericIf const > key() const { return key_; }
   Ptr< GenericIf > object() const { return object_; }
   AttributeIteratorConst & operator++();

private:
   friend class GenericIf;
   AttributeIteratorConst( Ptr< GenericIf const > const & owner, Attribute const & attribute )
      : owner_( owner ), attribute_( &attribute ) {}
   // Stands on the member at the key; at the end, if there is none.
   void keyIs( Ptr< GenericIf const > const & key );

   Ptr< GenericIf const > owner_;
   Attribute const * attribute_;
   Ptr< GenericIf const > key_;
   Ptr< GenericIf > object_;
};

// The errors of reflective access; name() is the attribute, argument or type at fault.
class GenericIfException : public Exception {
public:
   GenericIfException( std::string text, std::string_view name )
      : Exception( std::move( text ) ), name_( name ) {}
   std::string const & name() const { return name_; }

private:
   std::string name_;
};
struct ConstException : GenericIfException {
   using GenericIfException::GenericIfException;
};
struct TypeException : GenericIfException {
   using GenericIfException::GenericIfException;
};
struct BadIndexAttrException : GenericIfException {
   using GenericIfException::GenericIfException;
};
struct OpNotSupportedException : GenericIfException {
   using GenericIfException::GenericIfException;
};
struct UnknownArgException : GenericIfException {
   using GenericIfException::GenericIfException;
};
struct UnknownAttrException : GenericIfException {
   using GenericIfException::GenericIfException;
};

} // namespace Kiv
