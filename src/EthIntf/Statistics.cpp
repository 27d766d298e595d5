#include "StatisticsFields.h"

namespace Interface {

constexpr std::array perPriority =
   Kiv::numbered( 2, Kiv::arrayField< &EthPerPrioStatisticsFields::counts >( "count" ) );
constinit Kiv::Attributes const EthPerPrioStatisticsFields::attributes = perPriority;

constinit Kiv::Attributes const EthStatisticsFields::attributes =
   []< auto... field >( FieldList< field... > ) -> Kiv::Attributes {
   return Kiv::fields< field... >;
}
( StatisticsFields() );

void EthPerPrioStatisticsFields::countDelAll() {
   for( U8 priority = Dot1pIndex::min(); priority <= Dot1pIndex::max(); ++priority )
      countDel( priority );
}

} // namespace Interface
