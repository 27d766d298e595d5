#include <kiv/attrlog/Record.h>

namespace Kiv::NboAttrLog {

Record::Record( Out & out, EntityId entity, AttributeId attribute, U8 fixedLength,
                U32 announcementWord )
   : out_( out ), start_( out.buffer().size() ) {
   out.isInRecordIs( true );
   write( out, U32( 0 ) ); // the length, known at the end
   writeId( out, entity );
   write( out, attribute );
   write( out, U8( !fixedLength ) );
   write( out, U32( fixedLength ) );
   write( out, announcementWord );
   write( out, U8( 0 ) );
   write( out, U8( 1 ) );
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
