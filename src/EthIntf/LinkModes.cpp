#include <EthIntf/LinkModes.h>

namespace Interface {

namespace {

using namespace Kiv;

constexpr std::array linkModeSet = [] {
   using F = EthLinkModeSetFields;
   return numbered(
      2, field< &F::mode10MbpsHalf >(), field< &F::mode10MbpsFull >(),
      field< &F::mode100MbpsHalf >(), field< &F::mode100MbpsFull >(), field< &F::mode1GbpsHalf >(),
      field< &F::mode1GbpsFull >(), field< &F::mode10GbpsFull >(), field< &F::mode25GbpsFull >(),
      field< &F::mode40GbpsFull >(), field< &F::mode50GbpsFull >(), field< &F::mode100GbpsFull >(),
      derived< &F::exclusive1GbpsFull >(), readOnly< &F::allCapsSet >( { 0x20001, 0x410, 0 } ) );
}();

// --- the technology bits, by their masks' names

constexpr std::array< std::string_view, 23 > bits{
   "bOther_",       "b10baseT_",    "b10baseTFD_",   "b100baseT4_",   "b100baseTX_",
   "b100baseTXFD_", "b100baseT2_",  "b100baseT2FD_", "bFdxPause_",    "bFdxAPause_",
   "bFdxSPause_",   "bFdxBPause_",  "b1000baseX_",   "b1000baseXFD_", "b1000baseT_",
   "b1000baseTFD_", "b10GbaseT_",   "b1000baseKX_",  "b10GbaseKX4_",  "b10GbaseKR_",
   "b40GbaseKR4_",  "b40GbaseCR4_", "b100GbaseCR10_" };
constexpr U32 allBits = ( 1u << bits.size() ) - 1;

U32 & word( void const * self ) {
   return static_cast< AutoNegCapBitsFields * >( const_cast< void * >( self ) )->value;
}

// A flag that shows one bit of the word.
template< unsigned n > constexpr Attribute bit() {
   return { .name = bits[ n ].substr( 0, bits[ n ].size() - 1 ),
            .kind = { 0x220007, 0x400400, 2 },
            .type = &typeInfo< bool >,
            .read = []( void const * self,
                        bool isConst ) { return wrap( ( word( self ) >> n & 1 ) != 0, isConst ); },
            .write =
               []( void * self, GenericIf const * value ) {
                  if( valueOf< bool >( *value ) ) word( self ) |= 1u << n;
                  else word( self ) &= ~( 1u << n );
               } };
}
template< U32 value > constexpr Attribute mask( std::string_view name, Attribute::Kind kind ) {
   return { .name = name,
            .kind = kind,
            .type = &typeInfo< AutoNegCapBits >,
            .read = []( void const *, bool isConst ) {
               return wrap( AutoNegCapBits( value ), isConst );
            } };
}
constexpr std::array capBits = []< unsigned... n >( std::integer_sequence< unsigned, n... > ) {
   constexpr Attribute::Kind wordKind{ 0x220105, 0x400, 2 }, hashKind{ 0x200001, 0x400, 0 };
   constexpr Attribute::Kind maskKind{ 0x1, 0x40400010, 0 }, setKind{ 0x1, 0x400010, 0 };
   return numbered(
      2, bit< n >()..., fixedField< &AutoNegCapBitsFields::value >().with( wordKind ),
      Attribute{ .name = "hash", .kind = hashKind, .type = &typeInfo< U32 >, .id = 0 },
      mask< 1u << n >( bits[ n ], maskKind )..., mask< allBits >( "kivUniversal", setKind ),
      mask< 0 >( "kivEmpty", setKind ) );
}
( std::make_integer_sequence< unsigned, bits.size() >() );

} // namespace

constinit Attributes const EthLinkModeSetFields::attributes = linkModeSet;
constinit Attributes const AutoNegCapBitsFields::attributes = capBits;

constinit Attributes const EthFecCapabilitySetFields::attributes =
   fields< &EthFecCapabilitySetFields::fecEncodingReedSolomon,
           &EthFecCapabilitySetFields::fecEncodingFireCode >;
constinit Attributes const EthFecEncodingConfigSetFields::attributes =
   fields< &EthFecEncodingConfigSetFields::fecEncodingDisabled,
           &EthFecEncodingConfigSetFields::fecEncodingReedSolomon,
           &EthFecEncodingConfigSetFields::fecEncodingFireCode >;
constinit Attributes const EthFecBypassCapabilitySetFields::attributes =
   fields< &EthFecBypassCapabilitySetFields::fecBypassCorrection,
           &EthFecBypassCapabilitySetFields::fecBypassIndication >;
constinit Attributes const EthFecAdvertisementFields::attributes =
   fields< &EthFecAdvertisementFields::ability, &EthFecAdvertisementFields::request >;

EthLinkModeSet EthLinkModeSetFields::allCapsSet() {
   return EthLinkModeSetFields{ true, true, true, true, true, true, true, true, true, true, true };
}

EthLinkModeSet operator&( EthLinkModeSet const & a, EthLinkModeSet const & b ) {
   return EthLinkModeSetFields{
      a.mode10MbpsHalf && b.mode10MbpsHalf,   a.mode10MbpsFull && b.mode10MbpsFull,
      a.mode100MbpsHalf && b.mode100MbpsHalf, a.mode100MbpsFull && b.mode100MbpsFull,
      a.mode1GbpsHalf && b.mode1GbpsHalf,     a.mode1GbpsFull && b.mode1GbpsFull,
      a.mode10GbpsFull && b.mode10GbpsFull,   a.mode25GbpsFull && b.mode25GbpsFull,
      a.mode40GbpsFull && b.mode40GbpsFull,   a.mode50GbpsFull && b.mode50GbpsFull,
      a.mode100GbpsFull && b.mode100GbpsFull };
}

bool EthLinkModeSetFields::exclusive1GbpsFull() const {
   EthLinkModeSetFields others = *this;
   others.mode1GbpsFull = others.mode25GbpsFull = others.mode50GbpsFull = false;
   return mode1GbpsFull && !others;
}

void AutoNegCapBitsFields::check() const {
   if( value > allBits ) throwRangeException( "AutoNegCapBits::value > 0x7fffff not allowed" );
}

} // namespace Interface
