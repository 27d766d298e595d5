// The values of counters in memory that processes share: the format, the way to a record, and what
// writers leave that die.
#include "../kiv/Recorder.h"
#include "../kiv/Reflect.h"
#include "../kiv/TraceLines.h"
#include "../selvo/Processes.h"
#include "../selvo/SharedName.h"

#include <EthIntf.h>
#include <selvo/ShmemMan.h>

#include <cstring>
#include <gmock/gmock.h>
#include <random>
#include <sys/stat.h>
#include <thread>

using namespace Interface;
using Kiv::Ptr;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// What one process has of a counter.
struct Side {
   explicit Side( Selvo::SharedName const & name, U32 generation = 0 ) {
      all = new AllEthIntfCounterDir( "phy" );
      all->shmemManIs( name.text, "ethIntf", 4 );
      counter = all->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "current" );
      counter->counterGenIdIs( generation );
   }
   Ptr< AllEthIntfCounterDir > all;
   Ptr< EthIntfCounter > counter;
};

// All counts in the order of their declaration.
template< class Count > EthStatistics ethStatisticsWith( Count count ) {
   Kiv::NboAttrLog::Out out;
   for( U64 i = 0; i < 26 + 9 + 8 + 8; ++i ) write( out, U64( count( i ) ) );
   Kiv::NboAttrLog::In in( out.buffer().view() );
   return EthStatistics( &in, Kiv::StreamBogon() );
}
EthStatistics allEthStatistics( U64 n ) {
   return ethStatisticsWith( [ n ]( U64 ) { return n; } );
}
IntfStatistics allStatistics( U64 n ) {
   return IntfStatisticsFields{ n, n, n, n, n, n, n, n, n, n, n, n, double( n ) };
}
IntfRates allRates( U64 n ) {
   double const r = double( n );
   return IntfRatesFields{ r, r, r, r, r };
}

// The bytes of a record.
constexpr U32 firstBank = 8, secondBank = 664;
struct Image : std::array< char, 1320 > {
   explicit Image( EthIntfCounter const & counter ) {
      std::memcpy( data(), Selvo::ShmemMan::recordAt( counter.shmemAddr() ), size() );
   }
   template< class T > T at( U32 offset ) const {
      T value;
      std::memcpy( &value, data() + offset, sizeof( T ) );
      return value;
   }
   template< class T > void put( U32 offset, T value ) {
      std::memcpy( data() + offset, &value, sizeof( T ) );
   }
   void putInBanks( U32 offset, auto value ) {
      for( U32 bank : { firstBank, secondBank } ) put( bank + offset, value );
   }
   void restore( EthIntfCounter const & counter ) const {
      std::memcpy( Selvo::ShmemMan::recordAt( counter.shmemAddr() ), data(), size() );
   }
};

TEST( CounterRecord, hasItsFormat ) {
   Selvo::SharedName name;
   Side writer( name );
   Ptr const counter = writer.counter;
   counter->linkStatusChangesIs( 1 );
   Image expected( *counter );
   std::fill( expected.begin() + firstBank, expected.end(), '\x5a' );
   expected.restore( *counter );

   auto expectWritten = [ & ]( char const * what, auto put ) {
      expected.put( 4, expected.at< U32 >( 4 ) + 1 );
      put();
      EXPECT_EQ( Image( *counter ), expected ) << what;
   };
   counter->linkStatusChangesIs( 1234567 );
   expectWritten( "linkStatusChanges", [ & ] { expected.putInBanks( 188, U32( 1234567 ) ); } );
   counter->ratesIs( IntfRatesFields{ 0.5, 1.5, 2.5, 3.5, 4.5 } );
   expectWritten( "rates", [ & ] {
      for( U32 i = 0; i < 5; ++i ) expected.putInBanks( 128 + 8 * i, 0.5 + i );
   } );
   counter->statisticsIs( IntfStatisticsFields{ 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13.5 } );
   expectWritten( "statistics", [ & ] {
      for( U32 i = 0; i < 12; ++i ) expected.putInBanks( 24 + 8 * i, U64( i + 1 ) );
      expected.putInBanks( 120, 13.5 );
   } );
   EthStatistics const all = ethStatisticsWith( []( U64 i ) { return 100 + i; } );
   counter->ethStatisticsIs( all );
   expectWritten( "ethStatistics", [ & ] {
      for( U32 i = 0; i < 35; ++i ) expected.putInBanks( 232 + 8 * i, U64( 100 + i ) );
      for( U32 i = 0; i < 8; ++i ) {
         expected.putInBanks( 516 + 8 * i, U64( 135 + i ) );
         expected.putInBanks( 588 + 8 * i, U64( 143 + i ) );
      }
   } );

   Ptr const reader = Side( name, 1 ).all->intfCounterDir( "Ethernet1" );
   Side other( name, 1 );
   EXPECT_EQ( other.counter->linkStatusChanges(), 1234567 );
   EXPECT_EQ( other.counter->rates().lastUpdate, 4.5 );
   EXPECT_EQ( other.counter->statistics().outErrors, 12 );
   EXPECT_EQ( other.counter->ethStatistics(), all );
}

TEST( CounterRecord, belongsToOneGeneration ) {
   Selvo::SharedName name;
   Side writer( name ), reader( name );
   Ptr observer = new Kiv::Recorder( writer.counter ),
       readerObserver( new Kiv::Recorder( reader.counter ) );
   writer.counter->linkStatusChangesIs( 7 );
   EXPECT_THAT( observer->take(), ElementsAre( "counterGenId" ) );
   EXPECT_EQ( writer.counter->counterGenId(), 1 );
   EXPECT_EQ( Image( *writer.counter ).at< U32 >( 0 ), 1 );

   // a reader waits until it hears of the generation, and changes nothing
   EXPECT_EQ( reader.counter->linkStatusChanges(), 0 );
   EXPECT_EQ( reader.counter->shmemAddr(), 0 );
   EXPECT_THAT( readerObserver->take(), IsEmpty() );
   reader.counter->counterGenIdIs( 1 );
   EXPECT_EQ( reader.counter->linkStatusChanges(), 7 );
   EXPECT_NE( reader.counter->shmemAddr(), 0 );

   // another writer takes the record, what is in it included; no generation is 0
   Side next( name, ~0u );
   next.counter->ratesIs( {} );
   EXPECT_EQ( next.counter->counterGenId(), 1 );
   next.counter->counterGenIdIs( 5 );
   next.counter->ratesIs( {} );
   EXPECT_EQ( next.counter->counterGenId(), 6 );
   EXPECT_EQ( next.counter->linkStatusChanges(), 7 );
   EXPECT_EQ( reader.counter->linkStatusChanges(), 0 );
   reader.counter->counterGenIdIs( 6 );
   EXPECT_EQ( reader.counter->linkStatusChanges(), 7 );
}

TEST( CounterRecord, isReachedByReflection ) {
   Selvo::SharedName name;
   Side writer( name );
   writer.counter->ethStatisticsIs( allEthStatistics( 7 ) );
   Ptr observer = new Kiv::Recorder( writer.counter );
   Ptr reflected = Kiv::KivType::genericIf( writer.counter, false );
   write( *reflected, "fcsErrors", Kiv::wrap( U64( 8 ) ) );
   write( *reflected, "linkStatusChanges", Kiv::wrap( U32( 9 ) ) );
   EXPECT_THAT( observer->take(), IsEmpty() );

   Side reader( name, 1 );
   EthStatistics expected = allEthStatistics( 7 );
   expected.fcsErrors = 8;
   EXPECT_EQ( reader.counter->ethStatistics(), expected );
   EXPECT_EQ( reader.counter->linkStatusChanges(), 9 );
   Ptr address = Kiv::KivType::genericIf( reader.counter, true )
                    ->attributeOp( { reflected->attributeId( "counterAddr" ), Kiv::Op::read },
                                   Kiv::GenericIf::List_( { Kiv::wrap( true ) } ) );
   EXPECT_EQ( Kiv::valueOf< U64 >( *address ), reader.counter->shmemAddr() );
}

// A writer may stop anywhere; here between the banks, and before it gets there.
TEST( CounterRecord, isRepairedByTheNextWriter ) {
   Selvo::SharedName name;
   Side first( name );
   first.counter->linkStatusChangesIs( 7 );
   first.counter->ethStatisticsIs( allEthStatistics( 7 ) );
   Side second( name, 1 ), reader( name, 1 );
   auto expectValue = [ & ]( U64 n ) {
      for( auto * side : { &second, &first, &second } )
         for( int twice : { 0, 1 } ) {
            side->counter->linkStatusChangesIs( 8 + twice );
            EXPECT_EQ( reader.counter->ethStatistics(), allEthStatistics( n ) );
         }
   };
   second.counter->ratesIs( {} );
   Image half( *first.counter );
   U32 const sequence = half.at< U32 >( 4 );
   U32 const inactive = sequence & 1 ? firstBank : secondBank;
   half.put( inactive + 232, U64( 666 ) ); // begun
   half.restore( *first.counter );
   first.counter->ratesIs( {} ); // not the last writer, although it has written before
   EXPECT_EQ( reader.counter->ethStatistics(), allEthStatistics( 7 ) );
   expectValue( 7 );
}

TEST( CounterRecord, isFoundAnewWhenTheTreeChanges ) {
   Selvo::SharedName name, otherName;
   Side writer( name ), reader( name, 1 );
   writer.counter->linkStatusChangesIs( 7 );
   ASSERT_EQ( reader.counter->linkStatusChanges(), 7 );

   reader.all->shmemManDel();
   EXPECT_EQ( reader.counter->linkStatusChanges(), 0 );
   reader.counter->linkStatusChangesIs( 8 );
   reader.all->shmemManIs( otherName.text, "ethIntf", 4 );
   EXPECT_EQ( reader.counter->linkStatusChanges(), 0 );
   reader.all->shmemManIs( name.text, "ethIntf", 4 );
   EXPECT_EQ( reader.counter->linkStatusChanges(), 7 );

   reader.counter->shmemAddrIs( 12345 ); // anybody may set it: nobody follows it
   EXPECT_EQ( reader.counter->linkStatusChanges(), 7 );
   EXPECT_NE( reader.counter->shmemAddr(), 12345 );

   Ptr dir = reader.all->intfCounterDirDel( "Ethernet1" );
   EXPECT_EQ( reader.counter->linkStatusChanges(), 0 );
   dir->intfCounterDel( "current" );
   reader.counter->linkStatusChangesIs( 8 );
   EXPECT_EQ( reader.counter->linkStatusChanges(), 0 );
   EXPECT_EQ( writer.counter->linkStatusChanges(), 7 );
}

// While the first write is under way, observers of the generation may do anything to the tree.
TEST( CounterRecord, isFoundAnewAfterItsObservers ) {
   struct Changer : EthIntfCounter::NotifieeConst {
      void onCounterGenId() override {
         change( *side );
         notifierIs( nullptr );
      }
      Side * side = nullptr;
      void ( *change )( Side & ) = nullptr;
   };
   struct Case {
      void ( *change )( Side & );
      U32 read; // what is there afterwards
   };
   for( auto const & [ change, read ] :
        { Case{ []( Side & side ) { side.all = nullptr; }, 0 },
          Case{ []( Side & side ) { side.all = nullptr, side.counter = nullptr; }, 0 },
          Case{ []( Side & side ) { side.all->shmemManDel(); }, 0 },
          Case{ []( Side & side ) { side.all->intfCounterDirDelAll(); }, 0 },
          Case{ []( Side & side ) {
                  std::string const name( side.all->shmemMan()->name() );
                  side.all->shmemManDel();
                  side.all->shmemManIs( name, "ethIntf", 4 );
               },
                7 } } ) {
      Selvo::SharedName name;
      Side side( name );
      Ptr changer = new Changer;
      changer->side = &side;
      changer->change = change;
      changer->notifierIs( side.counter );
      side.counter.get()->linkStatusChangesIs( 7 );
      if( side.counter ) {
         EXPECT_EQ( side.counter->linkStatusChanges(), read );
      }
   }
}

TEST( CounterRecord, goesOnWithWhatAnEarlierProcessHasCounted ) {
   Selvo::SharedName name;
   Side( name ).counter->ethStatisticsIs( allEthStatistics( 7 ) );
   Side next( name );
   EXPECT_EQ( next.counter->jabbers(), 0 );
   EXPECT_TRUE( next.counter->counterAddr( false ) ); // who is to write takes it up
   EXPECT_EQ( next.counter->ethStatistics(), allEthStatistics( 7 ) );

   // but a port that is made anew begins with zeros
   Ptr< EthIntfCounterDir > removed = next.all->intfCounterDirDel( "Ethernet1" );
   Ptr anew = next.all->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "current" );
   anew->linkStatusChangesIs( 8 );
   EXPECT_EQ( anew->ethStatistics(), EthStatistics() );
   EXPECT_EQ( anew->linkStatusChanges(), 8 );
   Side reader( name, anew->counterGenId() );
   EXPECT_EQ( reader.counter->ethStatistics(), EthStatistics() );
   EXPECT_EQ( reader.counter->linkStatusChanges(), 8 );
}

// However seldom it is used.
TEST( CounterRecord, followsItsMemory ) {
   Selvo::SharedName name;
   Side writer( name ), reader( name, 1 );
   auto waitForALook = [] { usleep( 200'000 ); };
   auto writeAndRead = [ & ]( U32 value ) {
      waitForALook();
      writer.counter->linkStatusChangesIs( value );
      reader.counter->counterGenIdIs( writer.counter->counterGenId() );
      reader.counter->linkStatusChanges(); // it may still look at what was there before
      return reader.counter->linkStatusChanges();
   };
   EXPECT_EQ( writeAndRead( 7 ), 7 );
   std::filesystem::remove( name.path( 4 ) );
   EXPECT_EQ( writeAndRead( 8 ), 8 );
   std::filesystem::resize_file( name.path( 4 ), 0 );
   EXPECT_EQ( writeAndRead( 9 ), 9 );
   std::filesystem::resize_file( name.path( 4 ), 1 );
   EXPECT_EQ( writeAndRead( 10 ), 0 );

   // the next writer may come to the same generation
   std::filesystem::remove( name.path( 4 ) );
   writer.counter->counterGenIdIs( 0 );
   EXPECT_EQ( writeAndRead( 11 ), 11 );
   std::filesystem::remove( name.path( 4 ) );
   Side next( name );
   next.counter->linkStatusChangesIs( 12 );
   ASSERT_EQ( next.counter->counterGenId(), reader.counter->counterGenId() );
   waitForALook();
   EXPECT_EQ( reader.counter->linkStatusChanges(), 12 );
}

TEST( CounterRecord, canBeReadWithoutThePermissionToWrite ) {
   if( getuid() ) GTEST_SKIP() << "needs another user";
   Selvo::SharedName name;
   Side writer( name );
   writer.counter->linkStatusChangesIs( 7 );
   chmod( name.path( 4 ).c_str(), 0644 );
   auto reads = []( Side & side ) {
      for( int twice : { 0, 1 } ) {
         if( side.counter->linkStatusChanges() != 7 ) return 1 + twice;
         side.counter->linkStatusChangesIs( 8 );
      }
      return 0;
   };
   Selvo::Process other( [ & ] {
      Side reader( name, 1 );
      return setuid( 65534 ) ? 3 : reads( reader );
   } );
   EXPECT_EQ( other.status(), 0 );
   EXPECT_EQ( writer.counter->linkStatusChanges(), 7 );
}

// Lines of the facility "Counter", with the process at the places of %.
std::vector< std::string > linesOf( Kiv::TraceLines & trace ) {
   std::vector< std::string > lines = trace.take();
   for( std::string & line : lines ) {
      std::string const pid = "pid:" + std::to_string( getpid() ) + ' ';
      for( std::size_t at; ( at = line.find( pid ) ) != line.npos; )
         line.replace( at, pid.size(), "% " );
      for( std::string const known :
           { "U64 Interface::EthIntfCounter::counterAddr(bool) const",
             "R Yem::shmemCounterVal(const T*, U32) [with T = Interface::EthIntfCounter; R = ",
             "void Yem::shmemCounterValIs(T*, const V&, U32) [with T = Interface::EthIntfCounter; "
             "V = ",
             "; U32 = unsigned int]" } )
         if( std::size_t at = line.find( known ); at != line.npos )
            line.replace( at, known.size(), "~" );
   }
   return lines;
}

TEST( CounterRecord, traces ) {
   Selvo::SharedName name;
   Side writer( name ), reader( name );
   Kiv::TraceLines trace( "Counter" );
   EthIntfCounter & counter = *writer.counter;

   counter.linkStatusChangesIs( 7 );
   EXPECT_THAT( linesOf( trace ),
                ElementsAre( "9 linkStatusChangesIs: % virtual void "
                             "Interface::EthIntfCounter::linkStatusChangesIs(U32)",
                             "9 shmemCounterValIs: % ~unsigned int~",
                             "9 counterAddr: % ~ readFlag: 0",
                             "9 counterAddr: % ~ key: Ethernet1-current",
                             "9 counterAddr: % ~ sync counterGenId to be 1",
                             "9 shmemCounterValIs: % shmemCounterValIs - which=0" ) );
   counter.rates();
   EXPECT_THAT( linesOf( trace ), ElementsAre( "9 rates: % virtual const Interface::IntfRates "
                                               "Interface::EthIntfCounter::rates() const",
                                               "9 shmemCounterVal: % ~Interface::IntfRates~",
                                               "9 counterAddr: % ~ readFlag: 1",
                                               "9 counterAddr: counterAddr % hits cache" ) );
   counter.counterGenIdIs( 2 );
   counter.ethStatistics();
   EXPECT_THAT( linesOf( trace ),
                ElementsAre( "9 ethStatistics: % const Interface::EthStatistics "
                             "Interface::EthIntfCounter::ethStatistics() const",
                             "9 shmemCounterVal: % ~Interface::EthStatistics~",
                             "9 counterAddr: % ~ readFlag: 1",
                             "9 counterAddr: counterAddr % hits cache",
                             "9 counterAddr: counterAddr % genId mismatched! shmemGenId=1 "
                             "counterGenId()=2",
                             "9 shmemCounterVal: % ~Interface::EthStatistics~ null shmemPtr." ) );
   Ptr dir = writer.all->intfCounterDirDel( "Ethernet1" );
   counter.statisticsIs( {} );
   EXPECT_THAT(
      linesOf( trace ),
      ElementsAre( "9 statisticsIs: % virtual void Interface::EthIntfCounter::statisticsIs(const "
                   "Interface::IntfStatistics&)",
                   "9 shmemCounterValIs: % ~Interface::IntfStatistics~",
                   "9 counterAddr: % ~ readFlag: 0", "9 counterAddr: % ~ key: Ethernet1-current",
                   "9 counterAddr: % ~ grandparent is null. Counter path: Ethernet1/current",
                   "9 shmemCounterValIs: % ~Interface::IntfStatistics~ null shmemPtr." ) );
   dir->intfCounterDel( "current" );
   EXPECT_EQ( counter.counterAddr( true ), 0 );
   EXPECT_THAT( linesOf( trace ),
                ElementsAre( "9 counterAddr: % ~ readFlag: 1",
                             "9 counterAddr: % ~ counter is orphaned! Counter path: current" ) );
}

// What one process sees of a counter whose writers always write greater values than before.
class Watcher {
public:
   explicit Watcher( EthIntfCounter const & counter ) : counter_( counter ) {}

   // True while all values are whole and none goes back.
   bool look() {
      EthStatistics const eth = counter_.ethStatistics();
      IntfStatistics const statistics = counter_.statistics();
      IntfRates const rates = counter_.rates();
      std::array< U64, 4 > const now{ eth.jabbers, statistics.inOctets, U64( rates.lastUpdate ),
                                      counter_.linkStatusChanges() };
      bool isGood = eth == allEthStatistics( now[ 0 ] ) &&
                    statistics == allStatistics( now[ 1 ] ) && rates == allRates( now[ 2 ] );
      for( std::size_t i = 0; i < now.size(); ++i ) isGood &= now[ i ] >= seen_[ i ];
      seen_ = now;
      return isGood;
   }
   U64 greatest() const { return std::ranges::max( seen_ ); }

private:
   EthIntfCounter const & counter_;
   std::array< U64, 4 > seen_{};
};

void write( EthIntfCounter & counter, U32 value ) {
   switch( value % 4 ) {
      case 0: return counter.ethStatisticsIs( allEthStatistics( value ) );
      case 1: return counter.statisticsIs( allStatistics( value ) );
      case 2: return counter.ratesIs( allRates( value ) );
      case 3: return counter.linkStatusChangesIs( value );
   }
}

// COUNTER_KILLS in the environment sets how many writers die.
TEST( CounterRecord, isWholeWhereverItsWritersDie ) {
   Selvo::SharedName name;
   Side writer( name ), reader( name, 1 );
   writer.counter->linkStatusChangesIs( 3 );
   Watcher watcher( *reader.counter );
   std::mt19937 random( 1 );
   char const * kills = std::getenv( "COUNTER_KILLS" );
   for( int i = kills ? std::atoi( kills ) : 30; i > 0; --i ) {
      ASSERT_TRUE( watcher.look() );
      U32 value = static_cast< U32 >( watcher.greatest() );
      // one writer was there before and goes on, the others are new
      if( random() % 4 == 0 ) write( *writer.counter, ++value );
      Selvo::Process child( [ & ] {
         for( ;; ) write( *writer.counter, ++value );
         return 0;
      } );
      while( watcher.greatest() <= value + 4 ) ASSERT_TRUE( watcher.look() );
      for( auto more = random() % 100; more; --more ) ASSERT_TRUE( watcher.look() );
   }
}

TEST( CounterRecord, canBeSharedByThreads ) {
   Selvo::SharedName name;
   constexpr U32 last = 20000;
   std::vector< std::thread > threads;
   threads.emplace_back( [ & ] {
      Side writer( name );
      for( U32 value = 1; value <= last; ++value ) write( *writer.counter, value );
   } );
   for( int readers = 0; readers < 3; ++readers )
      threads.emplace_back( [ & ] {
         Side reader( name, 1 );
         Watcher watcher( *reader.counter );
         bool isGood = true;
         while( isGood && watcher.greatest() < last ) isGood = watcher.look();
         EXPECT_TRUE( isGood );
      } );
   for( auto & thread : threads ) thread.join();
}

TEST( CounterRecordDeathTest, needsTheRightTree ) {
   Ptr counter = new EthIntfCounter( "current" );
   Ptr dir = new EthIntfCounterDir( "Ethernet1" ), other = new EthIntfCounterDir( "Ethernet1" );
   dir->parentIs( other.get() );
   counter->parentIs( dir.get() );
   EXPECT_DEATH( counter->rates(), "counterDirCollection" );
   Ptr wrong = new EthIntfCounterBaseDir( "Ethernet1" );
   counter->parentIs( wrong.get() );
   EXPECT_DEATH( counter->rates(), "eicd" );
}

} // namespace
