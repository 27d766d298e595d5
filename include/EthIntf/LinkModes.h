// Sets of link modes and of forward-error-correction abilities, and the technology bits of
// auto-negotiation.
#pragma once

#include <EthIntf/LinkEnumerations.h>
#include <kiv/Value.h>

namespace Interface {

// A value type of this module.
template< class Fields > using ValueType = Kiv::Value< Fields, kivInitEthIntf >;

// One flag for each forced link mode, in the order of their numbers.
struct EthLinkModeSetFields {
   bool mode10MbpsHalf = false;
   bool mode10MbpsFull = false;
   bool mode100MbpsHalf = false;
   bool mode100MbpsFull = false;
   bool mode1GbpsHalf = false;
   bool mode1GbpsFull = false;
   bool mode10GbpsFull = false;
   bool mode25GbpsFull = false;
   bool mode40GbpsFull = false;
   bool mode50GbpsFull = false;
   bool mode100GbpsFull = false;

   static ValueType< EthLinkModeSetFields > allCapsSet();
   // Whether 1 Gbit/s full duplex is the only mode; 25 and 50 Gbit/s are ignored.
   bool exclusive1GbpsFull() const;

   bool operator==( EthLinkModeSetFields const & ) const = default;
   bool operator!() const { return *this == EthLinkModeSetFields(); }
   static Kiv::Attributes const attributes;
};
using EthLinkModeSet = ValueType< EthLinkModeSetFields >;

// The modes that are in both.
EthLinkModeSet operator&( EthLinkModeSet const &, EthLinkModeSet const & );

// What a PHY can do at one speed.
struct EthFecCapabilitySetFields {
   bool fecEncodingReedSolomon = false;
   bool fecEncodingFireCode = false;

   bool operator==( EthFecCapabilitySetFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using EthFecCapabilitySet = ValueType< EthFecCapabilitySetFields >;

struct EthFecEncodingConfigSetFields {
   bool fecEncodingDisabled = false;
   bool fecEncodingReedSolomon = false;
   bool fecEncodingFireCode = false;

   bool operator==( EthFecEncodingConfigSetFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using EthFecEncodingConfigSet = ValueType< EthFecEncodingConfigSetFields >;

struct EthFecBypassCapabilitySetFields {
   bool fecBypassCorrection = false;
   bool fecBypassIndication = false;

   bool operator==( EthFecBypassCapabilitySetFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using EthFecBypassCapabilitySet = ValueType< EthFecBypassCapabilitySetFields >;

struct EthFecAdvertisementFields {
   bool ability = false;
   bool request = false;

   bool operator==( EthFecAdvertisementFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using EthFecAdvertisement = ValueType< EthFecAdvertisementFields >;

// The technology bits that two ends exchange, 23 of them; the table names them.
struct AutoNegCapBitsFields {
   using Argument = U32;

   U32 value = 0;

   void check() const;

   std::strong_ordering operator<=>( AutoNegCapBitsFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using AutoNegCapBits = ValueType< AutoNegCapBitsFields >;

inline AutoNegCapBits operator^( AutoNegCapBits a, AutoNegCapBits b ) { return a.value ^ b.value; }
inline AutoNegCapBits operator|( AutoNegCapBits a, AutoNegCapBits b ) { return a.value | b.value; }
inline AutoNegCapBits operator&( AutoNegCapBits a, AutoNegCapBits b ) { return a.value & b.value; }
// In a, not in b.
inline AutoNegCapBits operator-( AutoNegCapBits a, AutoNegCapBits b ) { return a.value & ~b.value; }

} // namespace Interface
