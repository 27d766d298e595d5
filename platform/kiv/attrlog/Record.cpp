#include <kiv/attrlog/Record.h>

namespace Kiv::NboAttrLog {

Record::Record( Out & out, EntityId entity, AttributeId attribute, U8 fixedLength,
                U32 announcementWord )
   : out_( out ), start_( out.buffer().size() ) {
   out.isInRecordIs( true );
   U32 const length = 0; // known at the end
   write( out, length, lowWordFirst( entity ), attribute, U8( !fixedLength ), U32( fixedLength ),
          announcementWord, U8( 0 ), U8( 1 ) );
}

bool Record::commit() {
   write( out_, U8( 3 ) );
   std::size_t size = out_.buffer().size() - start_;
   committed_ = size <= maxRecord;
   if( committed_ ) out_.recordsInc();
   U32 length = networkOrder( static_cast< U32 >( size - sizeof( U32 ) ) );
   std::memcpy( out_.buffer().data() + start_, &length, sizeof length );
   return committed_;
}

} // namespace Kiv::NboAttrLog
