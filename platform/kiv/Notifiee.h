// placeholder until entities exist
#pragma once
#include <kiv/Ptr.h>
namespace Kiv {
class PtrInterface::NotifieeConst : public PtrInterface {};
} // namespace Kiv
