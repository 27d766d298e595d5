#include <kiv/AttrLogStream.h>

namespace Kiv::NboAttrLog {

void In::throwPrematureEnd() {
   throw AttrLogRecordException( "premature end of an attribute-log record" );
}

} // namespace Kiv::NboAttrLog
