#include <EthIntf/CounterDirs.h>

namespace Interface {

using namespace Kiv;

namespace {

// The directory of one interface's counters.
template< class X >
constexpr Rows counters{
   entities< X, typename X::Counters, &X::NotifieeConst::onIntfCounter >( 386 ) };
template< class X > constexpr TypeInfo dirInfo() {
   return entityInfo< X, Ostel::IntfId >( counters< X >, kivInitEthIntf, { "intfId" } )
      .withDefaultCollection( "intfCounter" );
}

using All = AllEthIntfCounterDir;
constexpr Rows allRows{
   ownedChild< &All::shmemMan, &All::NotifieeConst::onShmemMan >( 386 ),
   entities< &All::intfCounterDir, &All::NotifieeConst::onIntfCounterDir >( 387 ) };

using Pointers = AllEthIntfCounterPtrDir;
constexpr Rows pointerRows{ values< &Pointers::intfCounterDirIs, &Pointers::intfCounterDirDel,
                                    &Pointers::NotifieeConst::onIntfCounterDir >( 258 ) };

} // namespace

constinit TypeInfo const EthIntfCounterBaseDir::typeInfo = dirInfo< EthIntfCounterBaseDir >();
constinit TypeInfo const EthIntfCounterDir::typeInfo =
   dirInfo< EthIntfCounterDir >().heldUnder( Kiv::typeInfo< Ostel::IntfId > );
constinit TypeInfo const AllEthIntfCounterDir::typeInfo =
   entityInfo< AllEthIntfCounterDir, Name >( allRows, kivInitEthIntf, { "name" } )
      .withDefaultCollection( "intfCounterDir" );
constinit TypeInfo const AllEthIntfCounterPtrDir::typeInfo =
   entityInfo< AllEthIntfCounterPtrDir, Name >( pointerRows, kivInitEthIntf, { "name" } )
      .withDefaultCollection( "intfCounterDir" );

AllEthIntfCounterDir::AllEthIntfCounterDir( Name name )
   : EntityType( name ), shmemMan_( *this, allRows[ "shmemMan" ] ),
     intfCounterDir_( *this, allRows[ "intfCounterDir" ] ) {
   shmemManIs( name, "ethIntf", 2048 );
}

AllEthIntfCounterPtrDir::AllEthIntfCounterPtrDir( Name name )
   : EntityType( name ), intfCounterDir_( *this, pointerRows[ "intfCounterDir" ] ) {}

void AllEthIntfCounterPtrDir::intfCounterDirIs( Ostel::IntfId id, Dir dir ) {
   if( dir ) intfCounterDir_.is( id, dir );
   else intfCounterDirDel( id );
}

Ptr< EthIntfCounterBaseDir > ethIntfCounterBaseDirFactory( Ostel::IntfId id ) {
   return new EthIntfCounterBaseDir( id );
}
Ptr< EthIntfCounterDir > ethIntfCounterDirFactory( Ostel::IntfId id ) {
   return new EthIntfCounterDir( id );
}
Ptr< AllEthIntfCounterDir > allEthIntfCounterDirFactory( Name name ) {
   return new AllEthIntfCounterDir( name );
}
Ptr< AllEthIntfCounterPtrDir > allEthIntfCounterPtrDirFactory( Name name ) {
   return new AllEthIntfCounterPtrDir( name );
}

} // namespace Interface
