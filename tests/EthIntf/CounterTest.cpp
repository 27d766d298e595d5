// The counters of interfaces and the tree that holds them.
#include "../attrlog/Link.h"
#include "../kiv/Recorder.h"
#include "../kiv/Reflect.h"

#include <gmock/gmock.h>

using namespace Interface;
using namespace Kiv;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

TEST( Counter, showsEachStatisticAsAnAttribute ) {
   Ptr counter = ethIntfCounterBaseFactory( "current" );
   Ptr observer = new Recorder( counter );
   Ptr reflected = KivType::genericIf( counter, false );
   int fields = 0;
   for( Attribute const & field : EthStatistics::_fwkType()->info.own() ) {
      ++fields;
      std::string name( field.name );
      EthStatistics other; // with another value of the field
      Ptr all = wrap( other );
      if( field.type->kind == TypeInfo::value && *field.type != typeInfo< Yem::MaybeU63 > ) {
         EthPerPrioStatistics counts;
         counts.countIs( 3, 7 );
         write( *all, name.c_str(), wrap( counts ) );
      } else if( *field.type == typeInfo< Yem::MaybeU63 > ) {
         write( *all, name.c_str(), wrap( Yem::MaybeU63( 7 ) ) );
      } else {
         write( *all, name.c_str(), wrap( U64( 7 ) ) );
      }
      Ptr wanted = read( *all, name.c_str() );

      counter->ethStatisticsIs( {} );
      observer->take();
      write( *reflected, name.c_str(), wanted );
      write( *reflected, name.c_str(), wanted );
      EXPECT_THAT( observer->take(), ElementsAre( "ethStatistics" ) ) << name;
      EXPECT_EQ( counter->ethStatistics(), valueOf< EthStatistics >( *all ) ) << name;
      EXPECT_TRUE( equal( *read( *reflected, name.c_str() ), wanted ) ) << name;
   }
   EXPECT_EQ( fields, 37 );
   EXPECT_EQ( counter->inPfcClassFrames().count( 3 ), 7 );
   EXPECT_EQ( counter->jabbers(), 0 );
}

TEST( Counter, withoutARecordReadsZerosAndLosesWhatIsWritten ) {
   Ptr counter = ethIntfCounterFactory( "current" );
   Ptr observer = new Recorder( counter );
   Ptr reflected = KivType::genericIf( counter, false );
   EthStatistics some;
   some.jabbers = 7;
   counter->ethStatisticsIs( some );
   write( *reflected, "jabbers", wrap( U64( 7 ) ) );
   IntfCounter & base = *counter;
   base.linkStatusChangesIs( 7 );
   base.statisticsIs( IntfStatisticsFields{ 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7 } );
   base.ratesIs( IntfRatesFields{ 7, 7, 7, 7, 7 } );

   EXPECT_EQ( counter->jabbers(), 0 );
   EXPECT_FALSE( !!counter->ethStatistics() );
   EXPECT_EQ( base.linkStatusChanges(), 0 );
   EXPECT_EQ( base.statistics(), IntfStatistics() );
   EXPECT_EQ( base.rates(), IntfRates() );
   EXPECT_EQ( valueOf< U64 >(
                 *reflected->attributeOp( { reflected->attributeId( "counterAddr" ), Op::read },
                                          GenericIf::List_( { wrap( true ) } ) ) ),
              0 );
   EXPECT_THAT( observer->take(), IsEmpty() );

   Ptr< EthIntfCounter const > reader = counter; // finds the record, and may say so
   reader->shmemAddrIs( 1ull << 40 );
   reader->counterGenIdIs( 2 );
   reader->counterGenIdIs( 2 );
   EXPECT_EQ( counter->shmemAddr(), 1ull << 40 );
   EXPECT_THAT( observer->take(), ElementsAre( "counterGenId" ) );
}

TEST( CounterDirs, ownTheirCounters ) {
   Ptr all = allEthIntfCounterDirFactory( "phy" );
   Ptr dir = all->intfCounterDirIs( "Ethernet1" );
   Ptr observer = new Recorder( dir );
   Ptr counter = dir->intfCounterIs( "current" );
   EXPECT_EQ( dir->intfCounterIs( "current" ), counter );
   EXPECT_EQ( counter->fullName(), "phy/Ethernet1/current" );
   EXPECT_EQ( counter->parentAttrId(), 386 );
   EXPECT_EQ( dir->parentAttrId(), 387 );
   EXPECT_EQ( errorOf< NameInUseException >( [ & ] { dir->intfCounterNew( "current" ); } ),
              "'current'" );

   IntfCounterDirBase * foundDir = nullptr;
   IntfCounter * found = nullptr;
   all->doGetIntfCounterDir( "Ethernet1", &foundDir );
   ASSERT_EQ( foundDir, dir.get() );
   foundDir->doGetIntfCounter( "current", &found );
   EXPECT_EQ( found, counter.get() );
   foundDir->doGetIntfCounter( "other", &found );
   all->doGetIntfCounterDir( "Ethernet2", &foundDir );
   EXPECT_EQ( found, nullptr );
   EXPECT_EQ( foundDir, nullptr );
   EXPECT_EQ( all->intfCounterDir().size(), 1 );

   EXPECT_EQ( dir->intfCounterDel( "current" ), counter );
   EXPECT_EQ( counter->parent(), nullptr );
   EXPECT_THAT( observer->take(),
                ElementsAre( "intfCounter['current']", "intfCounter['current']" ) );
}

TEST( CounterDirs, haveAManagerOfRecords ) {
   Ptr all = allEthIntfCounterDirFactory( "phy" );
   Ptr first = all->shmemMan();
   ASSERT_TRUE( first );
   EXPECT_EQ( describeArguments( *first ), "Selvo::ShmemMan 'phy' 'ethIntf' 2048" );
   EXPECT_EQ( first->parent(), all );

   Ptr observer = new Recorder( all );
   EXPECT_EQ( all->shmemManIs( "phy", "ethIntf", 2048 ), first );
   Ptr unused = all->newShmemMan( "phy", "ethIntf", 5 );
   EXPECT_EQ( unused->parent(), all );
   EXPECT_EQ( all->shmemMan(), first );
   EXPECT_THAT( observer->take(), IsEmpty() );

   Ptr second = all->shmemManIs( "phy", "ethIntf", 5 );
   EXPECT_EQ( all->shmemMan(), second );
   EXPECT_EQ( first->parent(), nullptr );
   EXPECT_THAT( observer->take(), ElementsAre( "shmemMan" ) );
   EXPECT_EQ( all->shmemManDel(), second );
   EXPECT_EQ( all->shmemManDel(), nullptr );
   EXPECT_EQ( second->parent(), nullptr );
   EXPECT_THAT( observer->take(), ElementsAre( "shmemMan" ) );

   observer->notifierIs( nullptr );
   all = nullptr;
   EXPECT_EQ( unused->parent(), nullptr );
}

TEST( CounterDirs, haveAManagerOfRecordsByReflection ) {
   Ptr all = allEthIntfCounterDirFactory( "phy" );
   all->shmemManDel();
   Ptr observer = new Recorder( all );
   Ptr reflected = KivType::genericIf( all, false );
   AttributeId id = reflected->attributeId( "shmemMan" );
   auto wanted = [] {
      return GenericIf::List_( { wrap( Name( "m" ) ), wrap( String8( "b" ) ), wrap( U32( 3 ) ) } );
   };
   EXPECT_EQ( read( *reflected, "shmemMan" ), nullptr );
   Ptr made = reflected->attributeOp( { id, Op::write }, {}, wanted() );
   ASSERT_TRUE( made );
   EXPECT_EQ( valueOf< Ptr< Selvo::ShmemMan > >( *made ), all->shmemMan() );
   reflected->attributeOp( { id, Op::write }, {}, wanted() );
   EXPECT_THAT( observer->take(), ElementsAre( "shmemMan" ) );
   EXPECT_EQ( refused< TypeException >( [ & ] {
                 reflected->attributeOp(
                    { id, Op::write }, {},
                    GenericIf::List_( { wrap( Name() ), wrap( String8() ) } ) );
              } ),
              "maxCounters" );
   EXPECT_EQ( refused< BadIndexAttrException >( [ & ] {
                 reflected->attributeOp( { id, Op::read }, wanted() );
              } ),
              "shmemMan" );
   EXPECT_EQ( refused< OpNotSupportedException >( [ & ] {
                 reflected->attributeOp( { id, Op::count } );
              } ),
              "shmemMan" );
   EXPECT_TRUE( reflected->attributeOp( { id, Op::del } ) );
   EXPECT_EQ( all->shmemMan(), nullptr );
}

TEST( CounterDirs, referUnderAnyKey ) {
   Ptr pointers = allEthIntfCounterPtrDirFactory( "all" );
   Ptr dir = ethIntfCounterDirFactory( "Ethernet1" );
   Ptr observer = new Recorder( pointers );
   pointers->intfCounterDirIs( "Ethernet2", nullptr );
   pointers->intfCounterDirIs( "Ethernet2", dir );
   pointers->intfCounterDirIs( "Ethernet2", dir );
   EXPECT_EQ( pointers->intfCounterDir( "Ethernet2" ), dir );
   EXPECT_EQ( dir->parent(), nullptr );
   pointers->intfCounterDirIs( "Ethernet2", nullptr );
   EXPECT_EQ( pointers->intfCounterDir().size(), 0 );
   EXPECT_EQ( observer->take(), std::vector< std::string >( 2, "intfCounterDir['Ethernet2']" ) );

   Ptr reflected = KivType::genericIf( pointers, false );
   AttributeId id = reflected->attributeId( "intfCounterDir" );
   Ptr key = wrap( Ostel::IntfId( "Ethernet3" ) );
   reflected->attributeOp( { id, Op::write }, key, wrap( dir ) );
   EXPECT_EQ( pointers->intfCounterDir( "Ethernet3" ), dir );
   EXPECT_TRUE( reflected->attributeOp( { id, Op::read }, key ) );
   EXPECT_EQ( refused< TypeException >( [ & ] {
                 reflected->attributeOp( { id, Op::write }, {}, wrap( dir ) );
              } ),
              "kiv_index" );
   EXPECT_EQ( refused< TypeException >( [ & ] {
                 reflected->attributeOp( { id, Op::write }, key, wrap( pointers ) );
              } ),
              "AllEthIntfCounterPtrDir" );
   reflected->attributeOp( { id, Op::write }, key, nullptr );
   EXPECT_EQ( pointers->intfCounterDir().size(), 0 );
}

// Side a offers, side b receives.
struct Connection : NboAttrLog::Link {
   Connection() {
      ( *this )[ b ].onEntity = [ this ]( Ptr< Entity > const & e ) { offered.push_back( e ); };
   }
   std::vector< Ptr< Entity > > offered;
};

TEST( CounterDirs, replicate ) {
   Connection connection;
   Ptr all = allEthIntfCounterDirFactory( "phy" );
   Ptr pointers = allEthIntfCounterPtrDirFactory( "all" );
   Ptr counter = all->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "current" );
   counter->counterGenIdIs( 4 );
   counter->shmemAddrIs( 5 );
   counter->genIdIs( 6 );
   all->shmemManIs( "phy", "ethIntf", 7 );
   pointers->intfCounterDirIs( "Ethernet9", all->intfCounterDir( "Ethernet1" ) );
   connection[ Connection::a ].mount( pointers );
   connection[ Connection::a ].mount( all );
   connection.drain();

   ASSERT_EQ( connection.offered.size(), 2 );
   Ptr pointersCopy = ptrCast< AllEthIntfCounterPtrDir >( connection.offered[ 0 ] );
   Ptr copy = ptrCast< AllEthIntfCounterDir >( connection.offered[ 1 ] );
   ASSERT_TRUE( pointersCopy && copy );
   ASSERT_TRUE( copy->intfCounterDir( "Ethernet1" ) );
   EXPECT_EQ( pointersCopy->intfCounterDir( "Ethernet9" ), copy->intfCounterDir( "Ethernet1" ) );
   Ptr counterCopy = copy->intfCounterDir( "Ethernet1" )->intfCounter( "current" );
   ASSERT_TRUE( counterCopy );
   EXPECT_EQ( counterCopy->counterGenId(), 4 );
   EXPECT_EQ( counterCopy->shmemAddr(), 0 );
   EXPECT_EQ( counterCopy->genId(), 6 );
   ASSERT_TRUE( copy->shmemMan() );
   EXPECT_EQ( copy->shmemMan()->maxCounters(), 7 );

   // a reader that stamps another generation tells the owner
   Entity::KivNboAttrLogSa & adapter =
      *counterCopy->kivNboAttrLogSa( connection[ Connection::b ].out() );
   adapter.notificationFlagsIs( adapter.flags() | adapter.readOnly );
   static_cast< EthIntfCounter const & >( *counterCopy ).counterGenIdIs( 8 );
   connection.drain();
   EXPECT_EQ( counter->counterGenId(), 8 );

   all->shmemManDel();
   pointers->intfCounterDirIs( "Ethernet9", nullptr );
   connection.drain();
   EXPECT_EQ( copy->shmemMan(), nullptr );
   EXPECT_EQ( pointersCopy->intfCounterDir().size(), 0 );
   all->shmemManIs( "phy", "ethIntf", 9 );
   all->intfCounterDirDel( "Ethernet1" );
   connection.drain();
   EXPECT_EQ( copy->shmemMan()->maxCounters(), 9 );
   EXPECT_EQ( copy->intfCounterDir().size(), 0 );
}

// What a new directory begins with must go when the original has none.
TEST( CounterDirs, replicateTheAbsenceOfAManager ) {
   Connection connection;
   Ptr all = allEthIntfCounterDirFactory( "phy" );
   all->shmemManDel();
   connection[ Connection::a ].mount( all );
   connection.drain();
   EXPECT_EQ( ptrCast< AllEthIntfCounterDir >( connection.offered.at( 0 ) )->shmemMan(), nullptr );
}

TEST( Counter, replicatesItsStatistics ) {
   Connection connection;
   Ptr dir = ethIntfCounterBaseDirFactory( "Ethernet1" );
   connection[ Connection::a ].mount( dir );
   Ptr counter = dir->intfCounterIs( "current" );
   connection.drain();
   EthStatistics some;
   some.jabbers = 7;
   some.outPfcFrames = Yem::MaybeU63( 8 );
   counter->ethStatisticsIs( some );
   counter->linkStatusChangesIs( 9 );
   connection.drain();
   Ptr copy =
      ptrCast< EthIntfCounterBaseDir >( connection.offered.at( 0 ) )->intfCounter( "current" );
   ASSERT_TRUE( copy );
   EXPECT_EQ( copy->ethStatistics(), counter->ethStatistics() );
   EXPECT_EQ( copy->linkStatusChanges(), 9 );
}

} // namespace
