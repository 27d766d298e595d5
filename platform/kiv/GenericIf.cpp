#include <kiv/Builtin.h>
#include <kiv/GenericIf.h>
#include <kiv/TypeInfo.h>

namespace Kiv {

KivType * GenericIf::List::_fwkType() { return typeOf< List >(); }

Ptr< GenericIf > GenericIf::List_( GenericIfList elements ) {
   return new ValueIf< List >( { std::move( elements ) } );
}

void TypeInfoOf< GenericIf::List >::print( std::string & out, void const * list ) {
   char const * separator = "[";
   for( auto const & element : static_cast< GenericIf::List const * >( list )->elements ) {
      out += separator;
      out += element ? element->strRep() : "None";
      separator = ", ";
   }
   out += *separator == '[' ? "[]" : "]";
}

KivType * GenericIf::type() const { return info_.type(); }

String8 GenericIf::attributeString( AttributeId id ) const {
   if( info_.kind == TypeInfo::enumeration && id == 1 ) return "value";
   Attribute const * attribute = info_.attribute( id );
   return attribute ? String8( attribute->name ) : String8( "unknown" );
}

GenericIfList const & elementsOf( GenericIf const * list, Arguments const & declared,
                                  std::string_view what ) {
   if( !list || list->type() != GenericIf::List::_fwkType() )
      GenericIf::throwTypeException( "Kiv::GenericIf::List_" );
   auto const & elements = valueOf< GenericIf::List >( *list ).elements;
   if( elements.size() > declared.size() ) GenericIf::throwUnknownArgException( what );
   return elements;
}

void needType( GenericIf const & offered, TypeInfo const & wanted, std::string_view name ) {
   TypeInfo const & is = offered.type()->info;
   if( is.is( wanted ) ) return;
   throw TypeException( std::string( name ) + " takes a " + std::string( wanted.shortName() ) +
                           ", not a " + std::string( is.shortName() ),
                        is.shortName() );
}

AttributeId GenericIf::attributeId( String8 name ) const {
   if( info_.kind == TypeInfo::enumeration && name == "value" ) return 1;
   if( Attribute const * attribute = info_.attribute( name ) ) return attribute->id;
   // what the registry adds to every type of objects, but no enumerator
   if( Ptr added = type()->attr( name ); added && info_.enumerators.empty() ) return added->id;
   throwUnknownAttrException( name );
}

namespace {

using Op = GenericIf::AttributeOp;

void needKey( GenericIf const * key, Attribute const & attribute ) {
   if( !key )
      throw TypeException( std::string( attribute.name ) +
                              " wants a key: " + std::string( attribute.keyName ),
                           attribute.keyName );
}

Ptr< GenericIf > callAttribute( Attribute const & attribute, void * self, bool isConst,
                                Op const & op, GenericIf const * index ) {
   if( op.opId != Op::read )
      GenericIf::throwOpNotSupportedException( attribute.name, op.opId, false );
   if( attribute.key ) { // its one argument is the index
      needKey( index, attribute );
      return attribute.call( attribute, self, { index }, isConst );
   }
   return attribute.call( attribute, self, elementsOf( index, attribute.arguments, attribute.name ),
                          isConst );
}

Ptr< GenericIf > memberOp( Attribute const & attribute, void * self, bool isConst, Op const & op,
                           GenericIf const * index, GenericIf const * value ) {
   Collection const & members = *attribute.collection;
   auto key = [ & ]() -> GenericIf const & {
      needKey( index, attribute );
      needType( *index, *attribute.key, attribute.keyName );
      return *index;
   };
   // No entity is there, or a value as good as new.
   auto orNew = [ & ]( Ptr< GenericIf > const & found ) {
      return found || attribute.type->kind == TypeInfo::entity
                ? found
                : attribute.type->wrap( nullptr, isConst );
   };
   switch( op.opId ) {
      case Op::read: return orNew( members.member( attribute, self, key(), isConst ) );
      case Op::count: return wrap( members.count( attribute, self ), isConst );
      case Op::version: return wrap( members.version( attribute, self ), isConst );
      case Op::contains:
         return wrap( bool( members.member( attribute, self, key(), isConst ) ), isConst );
      case Op::write:
         if( attribute.holdsByOwnKey() ) { // it brings its key
            if( index ) GenericIf::throwBadIndexAttrException( attribute.name );
         } else {
            key();
            if( !value && attribute.type->kind != TypeInfo::entity )
               GenericIf::throwTypeException( attribute.name );
            if( value ) needType( *value, *attribute.type, attribute.name );
         }
         return members.insert( attribute, self, index, value );
      case Op::del: return orNew( members.remove( attribute, self, &key() ) );
      default: GenericIf::throwOpNotSupportedException( attribute.name, op.opId, false );
   }
}

} // namespace

Ptr< GenericIf > GenericIf::attributeOp( AttributeOp const & op,
                                         Ptr< GenericIf const > const & index,
                                         Ptr< GenericIf > const & value ) {
   if( info_.kind == TypeInfo::enumeration ) {
      // its one attribute returns a copy, whatever the operation
      if( op.attributeId != 1 ) throwUnknownAttrException( info_.shortName() );
      return info_.wrap( object(), false );
   }
   if( op.modifies() && isConst_ ) throwConstException( "attempting to modify a const instance" );
   if( op.attributeId == 0 ) return wholeOp( op, index );

   Attribute const * attribute = info_.attribute( op.attributeId );
   if( !attribute ) throwUnknownAttrException( info_.shortName() );
   void * self = object();
   if( attribute->key && attribute->collection )
      return memberOp( *attribute, self, isConst_, op, index.get(), value.get() );
   if( attribute->call ) return callAttribute( *attribute, self, isConst_, op, index.get() );

   if( index ) throwBadIndexAttrException( attribute->name );
   if( op.opId == AttributeOp::read && attribute->read ) return attribute->read( self, isConst_ );
   if( Collection const * child = attribute->collection ) {
      if( op.opId == AttributeOp::write )
         return child->insert( *attribute, self, nullptr, value.get() );
      if( op.opId == AttributeOp::del ) return child->remove( *attribute, self, nullptr );
   }
   if( op.opId == AttributeOp::write && attribute->write ) {
      // only a reference can be set to nothing
      if( !value && attribute->type->kind != TypeInfo::entity )
         throwTypeException( attribute->name );
      if( value ) needType( *value, *attribute->type, attribute->name );
      attribute->write( self, value.get() );
      return {};
   }
   throwOpNotSupportedException( attribute->name, op.opId, false );
}

Ptr< GenericIf > GenericIf::wholeOp( AttributeOp const & op,
                                     Ptr< GenericIf const > const & operand ) {
   Ptr< GenericIf > result;
   if( info_.operate ) result = info_.operate( op.opId, object(), operand.get(), isConst_ );
   if( !result ) throwOpNotSupportedException( info_.shortName(), op.opId, false );
   return result;
}

Attribute const & GenericIf::collection( AttributeId id ) const {
   Attribute const * attribute = info_.attribute( id );
   if( !attribute || !attribute->key || !attribute->collection )
      throwUnknownAttrException( info_.shortName() );
   return *attribute;
}

GenericIf::AttributeIteratorConst GenericIf::attributeIteratorConst( AttributeId id ) const {
   AttributeIteratorConst first( this, collection( id ) );
   return ++first;
}

GenericIf::AttributeIteratorConst
GenericIf::attributeIteratorKeyConst( AttributeId id, Ptr< GenericIf const > const & key ) const {
   Attribute const & attribute = collection( id );
   needKey( key.get(), attribute );
   AttributeIteratorConst at( this, attribute );
   KivType * keyType = attribute.key->type();
   at.keyIs( keyType->genericIf( key->voidPtrIs( keyType ), true ) ); // the caller may change his
   return at;
}

void GenericIf::AttributeIteratorConst::keyIs( Ptr< GenericIf const > const & key ) {
   object_ =
      key ? attribute_->collection->member( *attribute_, owner_->object(), *key, owner_->isConst() )
          : nullptr;
   key_ = object_ ? key : nullptr;
}

GenericIf::AttributeIteratorConst & GenericIf::AttributeIteratorConst::operator++() {
   keyIs( attribute_->collection->next( *attribute_, owner_->object(), key_.get() ) );
   return *this;
}

void GenericIf::throwConstException( std::string_view text ) {
   throw ConstException( std::string( text ), text );
}

void GenericIf::throwTypeException( std::string_view name ) {
   throw TypeException( "missing or of another type: " + std::string( name ), name );
}

void GenericIf::throwBadIndexAttrException( std::string_view name ) {
   throw BadIndexAttrException( "takes no index: " + std::string( name ), name );
}

void GenericIf::throwOpNotSupportedException( std::string_view name, AttributeOp::OpId op, bool ) {
   std::string const operation =
      op == AttributeOp::write ? "writing" : "operation " + std::to_string( op );
   throw OpNotSupportedException( operation + " not supported: " + std::string( name ), name );
}

void GenericIf::throwUnknownArgException( std::string_view name ) {
   throw UnknownArgException( "too many arguments: " + std::string( name ), name );
}

void GenericIf::throwUnknownAttrException( std::string_view name ) {
   throw UnknownAttrException( "no such attribute: " + std::string( name ), name );
}

} // namespace Kiv
