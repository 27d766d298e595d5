#include <kiv/attrlog/Demuxer.h>

namespace Kiv::NboAttrLog {

void In::throwPrematureEnd() {
   throw AttrLogRecordException( "premature end of an attribute-log record" );
}

void In::throwLeftOver() {
   throw AttrLogRecordException( "an attribute-log record is longer than its content" );
}

Ptr< Entity > In::nextEntity() {
   EntityId id = readId( *this );
   return demuxer_ ? demuxer_->entity( id ) : nullptr;
}

void In::unknownEnumsInc( U32 by ) {
   if( demuxer_ ) demuxer_->unknownEnumsInc( by );
}

} // namespace Kiv::NboAttrLog
