#include <ostel/NamespaceName.h>

namespace Ostel {

constinit Kiv::Attributes const NamespaceNameFields::attributes =
   Kiv::fields< &NamespaceNameFields::bytes >;

void NamespaceNameFields::check() const {
   if( bytes.size() > 150 ) Kiv::throwRangeException( "NamespaceName::bytes > 150 not allowed" );
}

} // namespace Ostel
