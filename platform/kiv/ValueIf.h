// The reflective interface and the table of any type that is copied by value: what the type can do
// (print, read, compare, travel) is taken from its overloads.
#pragma once

#include <kiv/TypeInfo.h>

namespace Kiv {

// Holds a copy of the value; changing it changes nothing else.
template< class T > class ValueIf final : public GenericIf {
public:
   explicit ValueIf( T const & value, bool isConst = false )
      : GenericIf( typeInfo< T >, isConst ), value_( value ) {}

   static Ptr< ValueIf > GenericIf_Is( T const & value, bool isConst ) {
      return new ValueIf( value, isConst );
   }
   // Over what the type makes of an argument list.
   static Ptr< GenericIf > genericIfListConstructor( Ptr< GenericIf const > const & arguments ) {
      return typeOf< T >()->genericIf( arguments.get(), false );
   }

   void valIs( T const & value ) { value_ = value; }

   void * voidPtrIs( Ptr< KivType const > const & wanted ) const override {
      if( wanted.get() != type() ) throwTypeException( info_.shortName() );
      return &value_;
   }
   String8 strRep() const override {
      std::string text;
      info_.print( text, &value_ );
      return text;
   }
   Ptr< GenericIf > clone() const override { return new ValueIf( value_, isConst() ); }

private:
   void * object() const override { return &value_; }

   mutable T value_; // a const interface does not change it
};

// The operand of an operation on the value as a whole.
template< class T > T const & operandOf( GenericIf const * operand, std::string_view name ) {
   if( !operand ) GenericIf::throwTypeException( name );
   return valueOf< T >( *operand );
}

template< class T > struct ValueFunctions {
   static T const & at( void const * value ) { return *static_cast< T const * >( value ); }

   static void print( std::string & out, void const * value ) { appendStrep( out, at( value ) ); }
   static void parse( String8::IteratorConst & from, String8::IteratorConst const & end,
                      void * value ) {
      readToken( from, end, *static_cast< T * >( value ) );
   }
   static void write( NboAttrLog::Out & out, void const * value ) {
      using NboAttrLog::write;
      write( out, at( value ) );
   }
   static void read( NboAttrLog::In & in, void * value ) {
      using NboAttrLog::read;
      read( in, *static_cast< T * >( value ) );
   }
   static Ptr< GenericIf > wrap( void const * value, bool isConst ) {
      return new ValueIf< T >( value ? at( value ) : T{}, isConst );
   }
   static Ptr< GenericIf > wrapText( String8 const & text, bool isConst ) {
      T value{};
      strepTo( text, [ & ]( auto & from, auto end ) { parse( from, end, &value ); } );
      return new ValueIf< T >( value, isConst );
   }
   // A value is built from its one constructor argument, or empty.
   static Ptr< GenericIf > construct( GenericIfList const & list ) {
      if constexpr( requires { typename T::Argument; } )
         if( !list.empty() )
            return new ValueIf< T >( std::make_from_tuple< T >(
               argumentsFrom< typename T::Argument >( list, typeInfo< T >.arguments ) ) );
      return new ValueIf< T >( T{} );
   }

   static Ptr< GenericIf > operate( GenericIf::AttributeOp::OpId op, void const * value,
                                    GenericIf const * operand, bool isConst ) {
      using Op = GenericIf::AttributeOp;
      T const & a = at( value );
      constexpr bool isWord = requires { a ^ a; };
      auto b = [ & ]() -> T const & { return operandOf< T >( operand, "kivOpArg" ); };
      auto word = [ & ]() -> T const & { return operandOf< T >( operand, "kivOpArgConst" ); };
      auto flag = [ & ]( bool result ) { return Kiv::wrap( result, isConst ); };

      if( op == Op::isDefault ) {
         if constexpr( requires { !a; } ) return flag( !a );
         else return flag( a == T{} );
      }
      if( op == Op::equal ) return flag( a == b() );
      if( op == Op::notEqual ) return flag( a != b() );
      if constexpr( std::totally_ordered< T > ) {
         if( op == Op::greater ) return flag( a > b() );
         if( op == Op::less ) return flag( a < ( isWord ? word() : b() ) );
         if( op == Op::greaterOrEqual ) return flag( a >= b() );
         if( op == Op::lessOrEqual ) return flag( a <= b() );
      }
      if constexpr( isWord && std::is_class_v< T > ) {
         if( op == Op::exclusiveOr ) return Kiv::wrap( a ^ word(), isConst );
         if( op == Op::inclusiveOr ) return Kiv::wrap( a | word(), isConst );
         if( op == Op::intersection ) return Kiv::wrap( a & word(), isConst );
         if( op == Op::difference ) return Kiv::wrap( a - word(), isConst );
      }
      return {};
   }
};

// What is common to the tables of all values.
template< class T > constexpr TypeInfo valueInfo( std::string_view name, TypeInfo::Kind kind ) {
   using F = ValueFunctions< T >;
   TypeInfo info{ .name = name,
                  .kind = kind,
                  .size = sizeof( T ),
                  .descriptor = &descriptorOf< T >,
                  .print = F::print,
                  .parse = F::parse,
                  .write = F::write,
                  .read = F::read,
                  .wrap = F::wrap,
                  .wrapText = F::wrapText,
                  .construct = F::construct,
                  .operate = F::operate };
   return info;
}

} // namespace Kiv
