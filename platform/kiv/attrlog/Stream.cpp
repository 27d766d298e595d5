#include <kiv/attrlog/Demuxer.h>

namespace Kiv::NboAttrLog {

void Out::readByPeerIs( U64 records ) {
   if( records > records_ )
      throw AttrLogRecordException( "the peer has read " + std::to_string( records ) + " of " +
                                    std::to_string( records_ ) + " records" );
   readByPeer_ = std::max( readByPeer_.value_or( 0 ), records );
}

void In::throwPrematureEnd() {
   throw AttrLogRecordException( "premature end of an attribute-log record" );
}

void In::throwLeftOver() {
   throw AttrLogRecordException( "an attribute-log record is longer than its content" );
}

Ptr< Entity > In::nextEntity() {
   EntityId id = readId( *this );
   if( !demuxer_ ) return {};
   Ptr< Entity > entity = demuxer_->roster().entity( id );
   lacksEntity_ |= id && !entity && !demuxer_->roster().isPassedOver( id );
   return entity;
}

void In::unknownEnumsInc( U32 by ) {
   if( demuxer_ ) demuxer_->unknownEnumsInc( by );
}

} // namespace Kiv::NboAttrLog
