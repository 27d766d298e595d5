#include <EthIntf/Numbers.h>

namespace Interface {

namespace {

using namespace Kiv;

constexpr std::array priority =
   numbered( 2, field< &Dot1pIndexFields::value >(), constant< &Dot1pIndexFields::min >(),
             constant< &Dot1pIndexFields::max >() );
constexpr std::array portId =
   numbered( 2, fixedField< &EthPortIdFields::value >(),
             readOnly< &EthPortIdFields::hash >( AttributeKind::computed ),
             constant< &EthPortIdFields::invalid >() );
constexpr std::array relativeIfindex =
   numbered( 2, fixedField< &EthPhyRelativeIfindexFields::value >(),
             readOnly< &EthPhyRelativeIfindexFields::hash >( { 0x220001, 0x40000400, 0 } ),
             constant< &EthPhyRelativeIfindexFields::invalid >() );

} // namespace

constinit Attributes const CollCountFields::attributes = fields< &CollCountFields::value >;
constinit Attributes const Dot1pIndexFields::attributes = priority;
constinit Attributes const EthPortIdFields::attributes = portId;
constinit Attributes const EthPhyRelativeIfindexFields::attributes = relativeIfindex;

void CollCountFields::check() const {
   if( value < 1 || value > 16 ) throwRangeException( "CollCount::value < 1 or > 16 not allowed" );
}

void Dot1pIndexFields::check() const {
   if( value > max() )
      throwRangeException( "Dot1pIndex::value < Dot1pIndex::min or > Dot1pIndex::max not allowed" );
}

} // namespace Interface
