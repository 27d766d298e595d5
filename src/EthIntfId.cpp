#include <EthIntfId.h>
#include <cell/CellType.h>
#include <kiv/Module.h>

namespace Ostel {

// --- decomposition

namespace {

struct Indices { // of the part that has each number; 0 for none
   U8 module, port, lane;
};
// By how many numbers the name has, that of a sub-interface aside.
constexpr Indices onModularSystem[] = { { 0, 1, 0 }, { 0, 1, 0 }, { 2, 1, 0 }, { 3, 2, 1 } };
constexpr Indices onFixedSystem[] = { { 0, 1, 0 }, { 0, 1, 0 }, { 0, 2, 1 }, { 0, 2, 1 } };

U16 number( IntfId id, bool fixed, U8 Indices::*which ) {
   U8 index = ( fixed ? onFixedSystem : onModularSystem )[ GenericIntfId::numbers( id ) ].*which;
   return index ? GenericIntfId::part( id, index ) : 0;
}

// Each of port(), lane() and module() asks at its own first call.
bool isFixedSystem() { return Cell::cellType() == "fixed"; }

// A broken precondition is an error of the calling code and stops the process. A reflective call
// passes on what a user has typed, so there it is a range error: the functions throw it.
struct BrokenPrecondition : Kiv::RangeException {
   BrokenPrecondition( char const * condition, int line )
      : RangeException( condition ), line( line ) {}
   int line;
};

void need( bool holds, char const * condition, int line = __builtin_LINE() ) {
   if( !holds ) [[unlikely]]
      throw BrokenPrecondition( condition, line );
}

template< class Function > auto orStop( Function function, IntfId id, char const * signature ) {
   try {
      return function( id );
   } catch( BrokenPrecondition const & e ) {
      Kiv::assertionFailed( e.what(),
                            Kiv::format( "EthIntfId.cpp:%d: %s", e.line, signature ).c_str() );
   }
}

namespace Internal {

void check( IntfId intfId ) {
   need( InternalIntfId::isInternalIntfId( intfId ), "isInternalIntfId( intfId )" );
   need( GenericIntfId::parts( intfId ) <= 2, "0" );
}
U16 module( IntfId intfId ) {
   check( intfId );
   return GenericIntfId::part( intfId, 1 );
}
U16 port( IntfId intfId ) {
   check( intfId );
   return GenericIntfId::part( intfId, 0 );
}

} // namespace Internal

namespace Eth {

U32 subIntf( IntfId intfId ) {
   need( EthIntfId::isEthIntfId( intfId ), "isEthIntfId( intfId )" );
   return GenericIntfId::part( intfId, 0 );
}
IntfId parentIntfIdFromSubIntf( IntfId subIntfId ) {
   need( EthIntfId::isEthIntfId( subIntfId ), "isEthIntfId( subIntfId )" );
   need( subIntf( subIntfId ), "subIntf( subIntfId )" );
   return GenericIntfId::partIs( subIntfId, 0, 0 );
}

U16 port( IntfId intfId ) {
   need( EthIntfId::isEthIntfId( intfId ), "isEthIntfId( intfId )" );
   static bool const fixed = isFixedSystem();
   need( GenericIntfId::parts( intfId ), "0" );
   return number( intfId, fixed, &Indices::port );
}
U16 lane( IntfId intfId ) {
   need( EthIntfId::isEthIntfId( intfId ), "isEthIntfId( intfId )" );
   static bool const fixed = isFixedSystem();
   need( GenericIntfId::parts( intfId ), "0" );
   return number( intfId, fixed, &Indices::lane );
}
U16 module( IntfId intfId ) {
   bool isInternal = InternalIntfId::isInternalIntfId( intfId );
   need( EthIntfId::isEthIntfId( intfId ) || MgmtIntfId::isMgmtIntfId( intfId ) || isInternal,
         "isEthIntfId( intfId ) || Ostel::MgmtIntfId::isMgmtIntfId( intfId ) || "
         "InternalIntfId::isInternalIntfId( intfId )" );
   static bool const fixed = isFixedSystem();
   if( fixed ) return 0;
   if( isInternal ) return Internal::module( intfId );
   need( GenericIntfId::parts( intfId ), "0" );
   return number( intfId, fixed, &Indices::module );
}

} // namespace Eth
} // namespace

EthIntfId::Place EthIntfId::place( IntfId id, bool fixed ) {
   return { number( id, fixed, &Indices::module ), number( id, fixed, &Indices::port ),
            number( id, fixed, &Indices::lane ) };
}

U32 EthIntfId::subIntf( IntfId id ) { return orStop( Eth::subIntf, id, __PRETTY_FUNCTION__ ); }
IntfId EthIntfId::parentIntfIdFromSubIntf( IntfId id ) {
   return orStop( Eth::parentIntfIdFromSubIntf, id, __PRETTY_FUNCTION__ );
}
U16 EthIntfId::port( IntfId id ) { return orStop( Eth::port, id, __PRETTY_FUNCTION__ ); }
U16 EthIntfId::module( IntfId id ) { return orStop( Eth::module, id, __PRETTY_FUNCTION__ ); }
U16 EthIntfId::lane( IntfId id ) { return orStop( Eth::lane, id, __PRETTY_FUNCTION__ ); }
U16 InternalIntfId::module( IntfId id ) {
   return orStop( Internal::module, id, __PRETTY_FUNCTION__ );
}
U16 InternalIntfId::port( IntfId id ) { return orStop( Internal::port, id, __PRETTY_FUNCTION__ ); }

// --- text

namespace {

using At = Kiv::String8::IteratorConst;

U64 parse( At & at, At const & end, Kiv::TypeInfo const & type ) {
   U64 number = IntfId::emptyIntfId();
   Kiv::parseFields( at, end, type, [ & ]( Kiv::String8 const & field ) {
      Kiv::String8 name; // only for people who read the text
      bool isNumber = field == "intfId";
      if( !isNumber && !( field == "stringValue" ) ) return false;
      Kiv::deserializeAttr( field, [ & ] {
         if( isNumber ) Kiv::sequenceToValue( at, end, &number );
         else Kiv::sequenceToValue( at, end, &name );
      } );
      return true;
   } );
   return number;
}

} // namespace

EthIntfId::EthIntfId( At & at, At const & end )
   : EthIntfId( parse( at, end, Kiv::typeInfo< EthIntfId > ) ) {}
InternalIntfId::InternalIntfId( At & at, At const & end )
   : InternalIntfId( parse( at, end, Kiv::typeInfo< InternalIntfId > ) ) {}

// --- attributes

namespace {

// A function of an identifier that needs no instance.
template< auto f > constexpr Kiv::Attribute function() {
   return Kiv::operation< f >( Kiv::AttributeKind::function, "intfId" );
}

constexpr std::array ethernetRows = Kiv::numbered(
   258, function< &EthIntfId::isEthIntfId >(), function< &Eth::subIntf >(),
   function< &Eth::parentIntfIdFromSubIntf >(), function< &Eth::lane >(), function< &Eth::port >(),
   function< &Eth::module >(), function< &EthIntfId::isUnconnected >(),
   Kiv::constant< &EthIntfId::ethIntfIdType >(),
   Kiv::constant< &EthIntfId::unconnectedSubType >() );

constexpr std::array internalRows = Kiv::numbered(
   258, function< &InternalIntfId::isInternalIntfId >(), function< &Internal::port >(),
   function< &Internal::module >(), Kiv::constant< &InternalIntfId::internalIntfIdType >() );

using Types = Kiv::TypeList< EthIntfId, InternalIntfId >;
KIV_TYPE_NAMES( Types );

constinit Kiv::Module registration{ Types::infos };
Kiv::ModuleStartup const startup( registration );

} // namespace

constinit Kiv::Attributes const EthIntfId::attributes = ethernetRows;
constinit Kiv::Attributes const InternalIntfId::attributes = internalRows;

} // namespace Ostel

void kivInitEthIntfId() { Ostel::registration.registerTypes(); }
