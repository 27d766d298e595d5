/*
 * Ties the attributes of a directory of states to their setters and observer methods, and
 * describes the directory types to Kiv. IntfStatusDirBase holds the values; the other two types
 * add no rows of their own.
 */
#include <interface/IntfStatusDir.h>

namespace Interface {

using namespace Kiv;

namespace {

using X = IntfStatusDirBase;
using N = X::NotifieeConst;
// counterDir is delegated and names no observer method, as its setter is a plain assignment.
constexpr Rows rows{
   overridable( stored< &X::genIdMarker, &X::genIdMarkerIs, &N::onGenIdMarker >( 258 ),
                delegated< &X::counterDir, &X::counterDirIs >( 259 ),
                stored< &X::counterDirPath, &X::counterDirPathIs, &N::onCounterDirPath >( 260 ) ) };

} // namespace

constinit TypeInfo const IntfStatusDirBase::typeInfo =
   entityInfo< IntfStatusDirBase, Name >( rows, kivInitInterface, { "name" } );
constinit TypeInfo const IntfStatusDir::typeInfo =
   entityInfo< IntfStatusDir, Name >( noRows, kivInitInterface, { "name" } );
constinit TypeInfo const IntfStatusLocalDirBase::typeInfo =
   entityInfo< IntfStatusLocalDirBase, Name >( noRows, kivInitInterface, { "name" } );

// Set through the table, unlike counterDir, so the row's observer method applies.
void IntfStatusDirBase::genIdMarkerIs( U32 v ) { set( rows, genIdMarker_, v ); }
void IntfStatusDirBase::counterDirPathIs( String8 v ) { set( rows, counterDirPath_, v ); }

} // namespace Interface
