// Identifiers of Ethernet and of internal interfaces: their kind, and the numbers in their names.
// If an identifier may be of another kind, test that first: the wrong kind stops the process.
#pragma once

#include <ostel/IntfId.h>

void kivInitEthIntfId();

namespace Ostel {

class EthIntfId : public Kiv::ValueClass< EthIntfId, kivInitEthIntfId, GenericIntfId > {
public:
   using ValueClass::ValueClass;
   EthIntfId( Kiv::String8::IteratorConst & at, Kiv::String8::IteratorConst const & end );

   static constexpr U8 ethIntfIdType() { return ethernet; }
   static constexpr U8 unconnectedSubType() { return 1; }

   static constexpr bool isEthIntfId( IntfId id ) { return typeId( id ) == ethIntfIdType(); }
   static constexpr bool isUnconnected( IntfId id ) {
      return isEthIntfId( id ) && subType( id ) == unconnectedSubType();
   }

   // All of these are for Ethernet identifiers only.
   static U32 subIntf( IntfId ); // 0: not a sub-interface
   static IntfId parentIntfIdFromSubIntf( IntfId );
   static U16 port( IntfId );
   static U16 module( IntfId ); // also for management and internal identifiers
   static U16 lane( IntfId ); // 0: the port is not split

   // What the three above return. A fixed system has no modules, so the same name has another
   // meaning there. They read Cell::cellType() at the first call only.
   struct Place {
      U16 module, port, lane;
      bool operator==( Place const & ) const = default;
   };
   static Place place( IntfId, bool fixed );

   static Kiv::Attributes const attributes;
};

class InternalIntfId : public Kiv::ValueClass< InternalIntfId, kivInitEthIntfId, GenericIntfId > {
public:
   using ValueClass::ValueClass;
   InternalIntfId( Kiv::String8::IteratorConst & at, Kiv::String8::IteratorConst const & end );

   static constexpr U8 internalIntfIdType() { return internal; }

   static constexpr bool isInternalIntfId( IntfId id ) {
      return typeId( id ) == internalIntfIdType();
   }

   // For internal identifiers only.
   static U16 module( IntfId ); // 0: none
   static U16 port( IntfId );

   static Kiv::Attributes const attributes;
};

// Both print as the bare number. The text that is read has the type's name, and the number as
// 'intfId'.
template< class T >
concept NumberedIntfId = std::same_as< T, EthIntfId > || std::same_as< T, InternalIntfId >;

template< NumberedIntfId T > void appendStrep( std::string & out, T id ) {
   Kiv::appendStrep( out, id.intfId );
}
template< NumberedIntfId T >
void sequenceToValue( Kiv::String8::IteratorConst & at, Kiv::String8::IteratorConst const & end,
                      T * id ) {
   *id = T( at, end );
}

} // namespace Ostel
