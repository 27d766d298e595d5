// The name of a network namespace: at most 150 bytes.
#pragma once

#include <kiv/Value.h>
#include <ostel/Module.h>

namespace Ostel {

struct NamespaceNameFields {
   using Argument = Kiv::String8;
   static constexpr bool checkedOnLog = true;

   Kiv::String8 bytes;

   void check() const;

   bool operator==( NamespaceNameFields const & ) const = default;
   static Kiv::Attributes const attributes;
};
using NamespaceName = Kiv::Value< NamespaceNameFields, kivInitOstel >;

} // namespace Ostel
