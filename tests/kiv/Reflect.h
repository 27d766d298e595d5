// For tests that go through every registered type and know none of them.
#pragma once

#include <kiv/Entity.h>
#include <kiv/Module.h>

#include <gtest/gtest.h>

namespace Kiv {

using Op = GenericIf::AttributeOp;

// The registered types of a kind, those that come with the platform included.
inline std::vector< KivType * > typesOfKind( TypeInfo::Kind kind ) {
   std::vector< KivType * > types;
   for( KivType * type : IntrospectionReactor::global()->types )
      if( type->info.kind == kind ) types.push_back( type );
   return types;
}
struct TypeName {
   std::string operator()( testing::TestParamInfo< KivType * > const & type ) const {
      std::string name( type.param->info.name );
      std::ranges::replace( name, ':', '_' );
      return name;
   }
};

inline Ptr< GenericIf > defaultOf( KivType const * type, bool isConst = false ) {
   return type->genericIf( static_cast< void const * >( nullptr ), isConst );
}
inline Ptr< GenericIf > construct( KivType const * type, GenericIfList arguments = {} ) {
   return type->genericIf( GenericIf::List_( std::move( arguments ) ).get(), false );
}
inline Ptr< GenericIf > read( GenericIf & value, char const * name ) {
   return value.attributeOp( { value.attributeId( name ), Op::read } );
}
inline void write( GenericIf & value, char const * name, Ptr< GenericIf > const & wanted ) {
   value.attributeOp( { value.attributeId( name ), Op::write }, {}, wanted );
}
inline bool equal( GenericIf & a, Ptr< GenericIf const > const & b ) {
   return valueOf< bool >( *a.attributeOp( { 0, Op::equal }, b ) );
}

// An entity whose constructor arguments are zeros, empty texts and no entities.
inline Ptr< Entity > newEntity( TypeInfo const & type ) {
   std::string const zeros( 64, 0 );
   NboAttrLog::In in( zeros );
   return type.create( in );
}

// A value in which every field differs from its default and numbers differ from each other.
inline Ptr< GenericIf > filled( KivType const * type, U64 & next ) {
   if( type == typeOf< bool >() ) return wrap( true );
   if( type == typeOf< U64 >() ) return wrap( ( 1ull << 62 ) + next++ );
   if( type == typeOf< String8 >() ) // addresses are made from text as well
      return wrap( String8( "02:00:00:00:00:" + std::to_string( 10 + next++ % 90 ) ) );
   if( type->info.kind == TypeInfo::builtin )
      return type->genericIf( String8( std::to_string( next++ ) ), false );
   if( type->info.kind == TypeInfo::entity ) return wrap( newEntity( type->info ) );
   if( type->info.kind == TypeInfo::enumeration ) {
      U32 last = type->info.enumerators.size() - 1;
      return type->genericIf( &last, false );
   }
   GenericIfList arguments;
   for( Argument const & a : type->info.arguments )
      arguments.push_back( filled( a.type->type(), next ) );
   Ptr value = construct( type, arguments );
   for( Attribute const & a : type->info.own() ) {
      if( a.write ) value->attributeOp( { a.id, Op::write }, {}, filled( a.type->type(), next ) );
      if( a.collection )
         for( auto member = value->attributeIteratorConst( a.id ); member; ++member )
            value->attributeOp( { a.id, Op::write }, member.key(), filled( a.type->type(), next ) );
   }
   return value;
}

inline std::string logged( GenericIf const & value ) {
   Ptr< NboAttrLog::Out > out = new NboAttrLog::Out;
   value.type()->info.write( *out, value.voidPtrIs( value.type() ) );
   return std::string( out->buffer().view() );
}
inline Ptr< GenericIf > fromLog( KivType const * type, std::string_view bytes ) {
   Ptr< GenericIf > value = defaultOf( type );
   NboAttrLog::In in( bytes );
   type->info.read( in, value->voidPtrIs( type ) );
   EXPECT_EQ( in.rest(), "" );
   return value;
}

// The text of the error that the call ends with.
template< class Error = RangeException > std::string errorOf( auto call ) {
   try {
      call();
   } catch( Error const & e ) {
      return e.what();
   }
   return "no error";
}
// What an error of reflective access complains about.
template< class Error > std::string refused( auto call ) {
   try {
      call();
   } catch( Error const & e ) {
      return e.name();
   }
   return "no error";
}

} // namespace Kiv
