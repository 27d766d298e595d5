#include <kiv/Exception.h>
#include <kiv/Ptr.h>

namespace Kiv {

bool VFPtrInterface::enableThreadSafePointers = false;

void PtrInterface::hasNotificationActiveIs( bool on ) { bitsIs( notificationActive, on ); }

void PtrInterface::isNondestructingIs( bool on ) {
   // The mark lies in the upper bits of the count, out of reach of any number of pointers.
   bitsIs( nondestructing, on );
}

KivType * PtrInterface::fwkType() const { return nullptr; }

void PtrInterface::kivMarkedForDeletionIs( bool on ) const { bitsIs( markedForDeletion, on ); }

void throwNullValidPtr() { throwRangeException( "null ValidPtr" ); }

} // namespace Kiv
