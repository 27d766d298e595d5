// Numbers with a meaning of their own: counts, priorities and port numbers. Each prints and reads
// as the bare number.
#pragma once

#include <EthIntf/LinkModes.h>

namespace Interface {

// 1 to 16.
struct CollCountFields {
   using Argument = U32;

   U32 value = 1;

   void check() const;

   bool operator==( CollCountFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using CollCount = ValueType< CollCountFields >;

// An 802.1p priority, 0 to 7. It is used as an index, so it is checked in replication, too.
struct Dot1pIndexFields {
   using Argument = U8;
   static constexpr bool checkedOnLog = true;

   U8 value = 0;

   static U8 min() { return 0; }
   static U8 max() { return 7; }
   void check() const;

   bool operator==( Dot1pIndexFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using Dot1pIndex = ValueType< Dot1pIndexFields >;

struct EthPortIdFields {
   using Argument = U16;

   U16 value = 0;

   U32 hash() const { return value; }
   static U16 invalid() { return 0; }

   std::strong_ordering operator<=>( EthPortIdFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using EthPortId = ValueType< EthPortIdFields >;

// The place of a physical port among those of its kind. Its ifIndex is computed from it.
struct EthPhyRelativeIfindexFields {
   using Argument = U16;

   U16 value = 0;

   U16 hash() const { return value; }
   static U16 invalid() { return 0; }

   std::strong_ordering operator<=>( EthPhyRelativeIfindexFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using EthPhyRelativeIfindex = ValueType< EthPhyRelativeIfindexFields >;

} // namespace Interface
