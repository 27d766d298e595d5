// Identifiers of interfaces: the interface's name as one 64-bit word, cheap to copy and to compare.
// A name is a kind, numbers separated by "/", and for a sub-interface "." and its number:
// "Ethernet3/1", "Ethernet3.7", "Unconnected5", "Management1", "Internal1/4".
#pragma once

#include <kiv/ValueClass.h>
#include <ostel/Module.h>

namespace Ostel {

class IntfId : public Kiv::ValueClass< IntfId, kivInitOstel > {
public:
   using Argument = Kiv::String8;
   static constexpr std::string_view argumentName = "stringValue";

   constexpr IntfId() = default; // the empty identifier, that of the empty name
   constexpr explicit IntfId( U64 number ) : intfId( number ) {}
   IntfId( Kiv::String8 const & name ) { handleInitialized( name ); }
   template< std::convertible_to< std::string_view > Text >
   IntfId( Text const & name ) : IntfId( Kiv::String8( std::string_view( name ) ) ) {}

   static constexpr U64 emptyIntfId() { return 0xffffffff; }
   static Kiv::String8 defaultAttribute() { return "stringValue"; }

   // Throws a range error, and changes nothing, if the text is not the name of an interface.
   void handleInitialized( Kiv::String8 const & name );
   // The name; the number's digits if no name has that number.
   Kiv::String8 stringValue() const;
   Kiv::String8 shortName() const; // as "Et3/1"

   // Also spreads names that differ in one number only, like "Ethernet1/1" and "Ethernet2/1".
   U32 hash() const { return static_cast< U32 >( intfId * 0x9e3779b97f4a7c15 >> 32 ); }

   constexpr bool operator!() const { return intfId == emptyIntfId(); }
   friend constexpr bool operator==( IntfId a, IntfId b ) { return a.intfId == b.intfId; }
   friend constexpr auto operator<=>( IntfId a, IntfId b ) { return a.intfId <=> b.intfId; }

   U64 intfId = emptyIntfId();

   static Kiv::Attributes const attributes;
};

// The text form is the quoted name, or the bare number when there is none.
void appendStrep( std::string &, IntfId );
void sequenceToValue( Kiv::String8::IteratorConst & at, Kiv::String8::IteratorConst const & end,
                      IntfId * );
inline void write( Kiv::NboAttrLog::Out & out, IntfId id ) { write( out, id.intfId ); }
inline void read( Kiv::NboAttrLog::In & in, IntfId & id ) { id.intfId = in.nextU64(); }
using Kiv::valueToStrep, Kiv::operator<<, Kiv::NboAttrLog::operator<<;

// The parts of identifiers. Part 0 is the upper half of the word: the number of a sub-interface, 0
// for none, or the port of an internal interface. Parts 1 to 3 are the other numbers of the name,
// the last of them first; a part that does not exist reads 0. The lower half of the word has
//
//    kind (3 bits), sub-type (1), count of parts 1 to 3 (2), those parts (26, shared evenly)
class GenericIntfId : public Kiv::ValueClass< GenericIntfId, kivInitOstel, IntfId > {
public:
   enum Kind : U8 { ethernet = 0, management = 1, internal = 5 };

   using ValueClass::ValueClass;

   static constexpr U8 typeId( IntfId id ) { return id.intfId >> 29 & 7; }
   static IntfId typeIdIs( IntfId, U8 typeId );
   static constexpr U8 subType( IntfId id ) { return id.intfId >> 28 & 1; }
   // A sub-interface's number counts as a part, so its parent has one part less.
   static constexpr U8 parts( IntfId id ) {
      return numbers( id ) + ( part( id, 0 ) || typeId( id ) == internal );
   }
   static constexpr U32 part( IntfId id, U8 index ) {
      if( index == 0 ) return id.intfId >> 32;
      if( index > numbers( id ) ) return 0;
      unsigned width = widths[ numbers( id ) ];
      return id.intfId >> ( index - 1 ) * width & ( ( 1u << width ) - 1 );
   }
   // Throws a range error if there is no such part, or the number is too large for it.
   static IntfId partIs( IntfId, U8 index, U32 part );

   // How many of parts 1 to 3 there are, and how many bits each has then.
   static constexpr U8 numbers( IntfId id ) { return id.intfId >> 26 & 3; }
   static constexpr U8 widths[] = { 0, 16, 13, 8 };

   static Kiv::Attributes const attributes;
};

struct MgmtIntfId {
   static constexpr bool isMgmtIntfId( IntfId id ) {
      return GenericIntfId::typeId( id ) == GenericIntfId::management;
   }
   // For management identifiers only.
   static constexpr U16 module( IntfId id ) { return GenericIntfId::part( id, 2 ); } // 0: none
   static constexpr U16 port( IntfId id ) { return GenericIntfId::part( id, 1 ); }
};

} // namespace Ostel
