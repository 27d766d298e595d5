// The memory that managers share, and what may happen to it.
#include "../kiv/TraceLines.h"
#include "Processes.h"
#include "SharedName.h"

#include <selvo/ShmemMan.h>

#include <fstream>
#include <gmock/gmock.h>
#include <sched.h>
#include <set>
#include <sys/mount.h>
#include <sys/stat.h>

using namespace Selvo;
using Kiv::Ptr;

namespace {

// Bytes in a record: 330 words of four bytes, the last with index 329.
constexpr U32 size = 1320;

// Each for itself, as in another process.
Ptr< ShmemMan > manager( SharedName const & name, U32 maxCounters = 4 ) {
   // Base name, limit and text all go into the name of the file, so they must agree with
   // SharedName::path(), which the tests use to reach the file behind the manager's back.
   return new ShmemMan( name.text, "ethIntf", maxCounters );
}
// Takes what counterAddr() gave, which must not be 0, and counts the index in words of four bytes.
std::atomic_ref< U32 > word( U64 address, U32 index = 0 ) {
   return sharedWord( ShmemMan::recordAt( address ) + 4 * index );
}

TEST( ShmemMan, managersMadeAlikeShareRecords ) {
   SharedName name;
   Ptr writer = manager( name ), reader = manager( name );
   // The last argument says whether the caller only reads. A reader gets 0 for what is not there
   // yet.
   EXPECT_EQ( reader->counterAddr( "a", size, true ), 0 ); // who reads makes nothing
   EXPECT_FALSE( std::filesystem::exists( name.path( 4 ) ) );

   U64 a = writer->counterAddr( "a", size, false ), b = writer->counterAddr( "b", size, false );
   ASSERT_TRUE( a && b );
   EXPECT_NE( a, b );
   EXPECT_EQ( writer->counterAddr( "a", size, true ), a );
   for( U32 i = 0; i < size / 4; ++i ) ASSERT_EQ( word( a, i ), 0 );
   // The generation goes into the first word of the record, where the reader finds the 7 below.
   writer->shmemGenIdIs( "a", size, 7 );
   word( a, size / 4 - 1 ) = 8;

   // Compares contents and not addresses, since each manager may have the same memory mapped
   // elsewhere.
   U64 seen = reader->counterAddr( "a", size, true );
   ASSERT_TRUE( seen );
   EXPECT_EQ( word( seen ), 7 );
   EXPECT_EQ( word( seen, size / 4 - 1 ), 8 );
   EXPECT_EQ( reader->counterAddr( "c", size, true ), 0 );
   // The limit is a part of the file's name, so a manager for 5 looks for another file, which does
   // not exist.
   EXPECT_EQ( manager( name, 5 )->counterAddr( "a", size, true ), 0 );

   writer = reader = nullptr; // the records stay
   EXPECT_EQ( word( manager( name )->counterAddr( "a", size, true ) ), 7 );
}

TEST( ShmemMan, refusesWhatCannotBe ) {
   SharedName name;
   std::string const & text = name.text;
   auto address = []( std::string const & name, std::string const & baseName, U32 maxCounters ) {
      Ptr man = new ShmemMan( Kiv::Name( name ), baseName, maxCounters );
      return man->counterAddr( "a", size, false );
   };
   EXPECT_EQ( address( "../" + text, "ethIntf", 4 ), 0 );
   EXPECT_EQ( address( "x/" + text, "ethIntf", 4 ), 0 );
   EXPECT_EQ( address( text, "../ethIntf", 4 ), 0 );
   EXPECT_EQ( address( text, "ethIntf:4", 4 ), 0 );
   // A zero byte would end the path early for the system calls, and the file would get a name
   // other than the one asked for.
   EXPECT_EQ( address( "x" + std::string( 1, '\0' ) + text, "ethIntf", 4 ), 0 );
   EXPECT_EQ( address( std::string( 300, 'x' ) + text, "ethIntf", 4 ), 0 );
   EXPECT_EQ( address( text, "ethIntf", 0 ), 0 );
   // So many records of 1320 bytes would take more than 5 TB. The refusal must also leave no file
   // behind.
   EXPECT_EQ( address( text, "ethIntf", ~0u ), 0 );
   EXPECT_FALSE( std::filesystem::exists( name.path( ~0u ) ) );

   Ptr man = manager( name );
   EXPECT_EQ( man->counterAddr( "", size, false ), 0 );
   EXPECT_EQ( man->counterAddr( std::string( "a\0b", 3 ), size, false ), 0 );
   EXPECT_EQ( man->counterAddr( std::string( 125, 'x' ), size, false ), 0 );
   EXPECT_EQ( man->counterAddr( "a", size + 1, false ), 0 );
   // 124 bytes are the longest key. That it still gets a record shows that the refusals before it
   // have not spoiled the manager.
   EXPECT_NE( man->counterAddr( std::string( 124, 'x' ), size, false ), 0 );
}

TEST( ShmemMan, holdsAsManyRecordsAsItSays ) {
   SharedName name;
   constexpr U32 count = 500;
   Ptr man = manager( name, count );
   std::set< U64 > addresses;
   auto key = []( U32 i ) { return "Ethernet" + std::to_string( i ) + "-current"; };
   for( U32 i = 0; i < count; ++i ) addresses.insert( man->counterAddr( key( i ), size, false ) );
   // The set drops duplicates, so 500 entries mean 500 different addresses. A single 0 would count
   // as one of them, hence the next check.
   EXPECT_EQ( addresses.size(), count );
   EXPECT_FALSE( addresses.contains( 0 ) );
   EXPECT_EQ( man->counterAddr( key( count ), size, false ), 0 );
   EXPECT_EQ( man->counterAddr( key( count ), size, true ), 0 );
   // Each key must lead to its first address again, or something would be left in the set.
   for( U32 i = 0; i < count; ++i ) addresses.erase( man->counterAddr( key( i ), size, true ) );
   EXPECT_TRUE( addresses.empty() );
}

TEST( ShmemMan, refusesWhatSomebodyElseHasPutThere ) {
   SharedName name;
   std::string const path = name.path( 4 );
   // Asks with a new manager each time, so that no memory mapped earlier can answer in place of
   // the file. The writer must not put the file right either.
   auto expectRefused = [ & ]( char const * what ) {
      EXPECT_EQ( manager( name )->counterAddr( "a", size, true ), 0 ) << what;
      EXPECT_EQ( manager( name )->counterAddr( "a", size, false ), 0 ) << what;
   };
   // Makes a proper file first, whose size is the measure for the wrong ones.
   manager( name )->counterAddr( "a", size, false );
   auto const whole = std::filesystem::file_size( path );
   for( auto wrong : { whole - 1, whole + 1, std::uintmax_t( 1 ) } ) {
      std::filesystem::resize_file( path, wrong );
      expectRefused( "another size" );
   }
   // The size is right this time, so that only the contents can give the file away.
   std::ofstream( path ) << std::string( whole, '\xa5' );
   expectRefused( "garbage" );
   std::filesystem::remove( path );
   // Opening a pipe to read normally waits until somebody writes, so a manager must not hang here.
   mkfifo( path.c_str(), 0666 );
   expectRefused( "a pipe" );
   std::filesystem::remove( path );
   std::filesystem::create_symlink( "/dev/null", path );
   expectRefused( "a link" );
}

// What a process leaves that has died while it made the memory.
TEST( ShmemMan, completesWhatIsHalfMade ) {
   SharedName name;
   // An empty file is what remains if the process dies before it gives the file its size. A reader
   // leaves it so; a writer completes it.
   std::ofstream( name.path( 4 ) ).flush();
   EXPECT_EQ( manager( name )->counterAddr( "a", size, true ), 0 );
   Ptr man = manager( name );
   EXPECT_NE( man->counterAddr( "a", size, false ), 0 );
   auto const whole = std::filesystem::file_size( name.path( 4 ) );

   // a key without its end
   std::string const key = "Ethernet1-current";
   // The key stands in the file as plain bytes and can be found and cut there while the manager
   // has the file in use.
   U64 const address = man->counterAddr( key, size, false );
   std::string bytes( whole, '\0' );
   std::fstream file( name.path( 4 ), file.binary | file.in | file.out );
   file.read( bytes.data(), whole );
   auto const at = bytes.find( key );
   ASSERT_NE( at, bytes.npos );
   // The key has 17 bytes, so 0, 4, 8, 12 and 16 of them are kept in turn and the rest is zeroed:
   // at 4 it reads "Ethe". The writer must finish the key in the same record, at the same address,
   // and not take a new one.
   for( std::size_t written = 0; written < key.size(); written += 4 ) {
      file.seekp( at + written )
         .write( std::string( key.size() - written, '\0' ).data(), key.size() - written );
      // Without this the zeros could wait in the stream's buffer, and the manager would still find
      // the whole key.
      file.flush();
      EXPECT_EQ( man->counterAddr( key, size, true ), 0 );
      EXPECT_EQ( man->counterAddr( key, size, false ), address );
      EXPECT_EQ( man->counterAddr( key, size, true ), address );
   }

   // Cutting and growing the file leaves the right size with nothing but zeros, as if the process
   // had died just after setting the size.
   std::filesystem::resize_file( name.path( 4 ), 0 );
   std::filesystem::resize_file( name.path( 4 ), whole );
   EXPECT_EQ( manager( name )->counterAddr( "a", size, true ), 0 );
   EXPECT_NE( manager( name )->counterAddr( "a", size, false ), 0 );
}

TEST( ShmemMan, survivesThatItsMemoryIsCutOrRemoved ) {
   SharedName name;
   Ptr writer = manager( name ), reader = manager( name );
   auto write = [ & ]( U32 generation ) {
      writer->shmemGenIdIs( "a", size, generation );
      return word( reader->counterAddr( "a", size, true ) ).load();
   };
   ASSERT_EQ( write( 7 ), 7 );
   U64 const written = writer->counterAddr( "a", size, false ),
             read = reader->counterAddr( "a", size, true );

   // Touching a mapped page beyond the end of its file raises SIGBUS, which ends a process by
   // default. The old addresses must outlast this: reading gives 0, and writing does no harm to
   // the process.
   std::filesystem::resize_file( name.path( 4 ), 0 );
   EXPECT_EQ( word( read ), 0 );
   word( written ) = 1;
   EXPECT_EQ( reader->counterAddr( "a", size, true ), 0 );
   // The writer makes the memory anew, and the reader finds it at its next question.
   EXPECT_EQ( write( 8 ), 8 );
   EXPECT_EQ( word( read ), 8 ); // what has an address keeps it

   // A removed file lives on while it is mapped, so the reader keeps seeing 8 until the writer has
   // made a new file.
   std::filesystem::remove( name.path( 4 ) );
   EXPECT_EQ( word( reader->counterAddr( "a", size, true ) ), 8 ); // its writer may not know yet
   EXPECT_EQ( write( 9 ), 9 );
   // A new manager can only go by the path, so its 9 shows that there is a file of that name
   // again.
   EXPECT_EQ( word( manager( name )->counterAddr( "a", size, true ) ), 9 );
}

// Each cause once, however much is lost by it.
TEST( ShmemMan, saysWhyCountersAreLost ) {
   EXPECT_EQ( Kiv::TraceHandle::levelIs( "CounterMemory", 0 ), 0 ); // without being asked
   SharedName name;
   std::string const path = name.path( 4 ), longKey( 125, 'x' );
   Kiv::TraceLines trace( "CounterMemory" );
   Ptr man = manager( name );
   // Six failing calls must give exactly one line, which names both the place and the cause. Lines
   // left over from an earlier step would fail this too.
   auto expectSaid = [ & ]( ShmemMan & man, std::string const & where, std::string const & why,
                            std::string const & key = "a" ) {
      for( int i = 0; i < 3; ++i ) {
         EXPECT_EQ( man.counterAddr( key, size, true ), 0 );
         EXPECT_EQ( man.counterAddr( key, size, false ), 0 );
      }
      EXPECT_THAT( trace.take(), testing::ElementsAre( testing::AllOf(
                                    testing::HasSubstr( where ), testing::HasSubstr( why ) ) ) );
   };
   // Takes all four records, so that "e" is one too many.
   for( char const * key : { "a", "b", "c", "d" } )
      ASSERT_TRUE( man->counterAddr( key, size, false ) );
   expectSaid( *man, path, "no room for more than 4", "e" );
   expectSaid( *man, path, "name is too long", longKey );
   ASSERT_TRUE( man->counterAddr( "a", size, false ) );
   // What has been said is remembered by each manager for itself: a new one says it again.
   expectSaid( *manager( name ), path, "no room for more than 4", "e" );

   auto const whole = std::filesystem::file_size( path );
   std::filesystem::resize_file( path, whole - 1 );
   expectSaid( *man, path, "another size" );
   std::ofstream( path ) << std::string( whole, '\xa5' );
   expectSaid( *man, path, "another format" );
   std::filesystem::remove( path );
   ASSERT_TRUE( man->counterAddr( "a", size, false ) );
   // The success in between ends the first trouble, so the same cause is worth a new line.
   std::filesystem::resize_file( path, whole - 1 ); // again, after it was well
   expectSaid( *man, path, "another size" );
   expectSaid( *manager( name, ~0u ), "/dev/shm", "that name or size" );
}

TEST( ShmemMan, saysOnceThatTheMemoryIsFull ) {
   if( sizeof( void * ) < 8 ) GTEST_SKIP() << "the emulator gives another address of the fault";
   SharedName name;
   // The mounts need a process of their own. It leaves the mount namespace of the test and makes
   // its mounts private, so that the small /dev/shm is seen by nobody else.
   int const lines = Process( [ & ] {
                        if( unshare( CLONE_NEWNS ) ||
                            mount( nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr ) ||
                            mount( "tmpfs", "/dev/shm", "tmpfs", 0, "size=16k" ) )
                           return 99;
                        Kiv::TraceLines trace( "CounterMemory" );
                        Ptr man = manager( name, 100 );
                        // 50 records of 1320 bytes are 66000 bytes, far more than the 16 KiB there
                        // are, while the manager's own limit of 100 is not reached. Each key is
                        // asked for twice, but the cause may be told only once.
                        for( int i = 0; i < 100; ++i )
                           man->counterAddr( std::to_string( i % 50 ), size, false );
                        // The cast gives both returns of the lambda the same type, int, without
                        // which its return type could not be deduced.
                        return static_cast< int >( trace.take().size() );
                     } ).status();
   if( lines == 99 ) GTEST_SKIP() << "needs the right to mount";
   EXPECT_EQ( lines, 1 );
}

TEST( ShmemMan, obeysFilePermissions ) {
   if( getuid() ) GTEST_SKIP() << "needs another user";
   SharedName name;
   Ptr man = manager( name );
   man->shmemGenIdIs( "a", size, 7 );
   auto asOther = [ & ]( mode_t mode ) {
      chmod( name.path( 4 ).c_str(), mode );
      // The change of user cannot be undone by the process that makes it, so it is left to a
      // child.
      return Process( [ & ] {
                if( setuid( 65534 ) ) return 1;
                Kiv::TraceLines trace( "CounterMemory" );
                Ptr other = manager( name );
                U64 const read = other->counterAddr( "a", size, true );
                bool const canWrite = other->counterAddr( "a", size, false );
                std::vector< std::string > const said = trace.take();
                bool const saysWhy = said.size() == 1 && said[ 0 ].ends_with( "Permission denied" );
                // The status is a sum: 2 for having read the 7, 4 for being able to write, 8 for
                // one line with the reason. A 1 means that the user could not be changed.
                return ( read && word( read ) == 7 ? 2 : 0 ) + ( canWrite ? 4 : 0 ) +
                       ( saysWhy ? 8 : 0 );
             } )
         .status();
   };
   EXPECT_EQ( asOther( 0600 ), 8 );
   // Others may read but not write: the 7 arrives, and the refused writing is explained, 10 in
   // all. With 0666 both work and nothing is said, which gives 6.
   EXPECT_EQ( asOther( 0644 ), 2 + 8 );
   EXPECT_EQ( asOther( 0666 ), 6 );
}

} // namespace
