// The fixed-width numbers of the model and the identifiers that count on their width.
#pragma once

using U8 = unsigned char;
using U16 = unsigned short;
using U32 = unsigned int;
using U64 = unsigned long long;

namespace Kiv {

// Names an attribute within its type; negated, the removal of one of its members.
using AttributeId = int;

} // namespace Kiv
