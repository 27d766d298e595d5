// How a port finds its counter, and what the lookup says on the way.
#include "../kiv/TraceLines.h"

#include <EthIntf.h>
#include <interface/IntfStatusDir.h>
#include <kiv/Dir.h>
#include <vorpa/AllIntfCounterDir.h>

#include <gmock/gmock.h>

using namespace Interface;
using Kiv::Ptr;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;

namespace {

// /sys holds the states under interface/status/, the counters under counter/.
class CounterLookup : public testing::Test {
protected:
   // What the lookup has said since the last call, each line as "level text".
   std::vector< std::string > said() {
      std::vector< std::string > lines = trace.take();
      for( std::string & line : lines )
         if( line.substr( 1, 15 ) == " counterCommon:" ) line.erase( 1, 15 );
      return lines;
   }

   static Ptr< Kiv::Dir > dirIn( Kiv::Dir & parent, Kiv::Name name ) {
      if( Ptr present = Kiv::ptrCast< Kiv::Dir >( parent.entry( name ) ) ) return present;
      Ptr dir = new Kiv::Dir( name );
      parent.entryIs( dir );
      return dir;
   }
   // A port whose state stands in a directory of that name.
   Ptr< EthPhyIntfStatus > portIn( Kiv::Name dirName, Ostel::IntfId id = "Ethernet3" ) {
      if( !states ) {
         states = new IntfStatusDirBase( dirName );
         dirIn( *dirIn( *root, "interface" ), "eth" )->entryIs( states );
      }
      Ptr port = new EthPhyIntfStatus( id, nullptr, 1, {}, 3 );
      port->parentIs( states.get() );
      return port;
   }
   // Counters of those interfaces, in the directory at counter/<kind>.
   Ptr< AllEthIntfCounterDir > countersIn( Kiv::Dir & dir, Kiv::Name name,
                                           std::initializer_list< char const * > interfaces ) {
      Ptr all = new AllEthIntfCounterDir( name );
      for( char const * id : interfaces )
         all->intfCounterDirIs( Ostel::IntfId( id ) )->intfCounterIs( "current" );
      dir.entryIs( all );
      return all;
   }
   Kiv::Dir & counterRoot() { return *dirIn( *dirIn( *root, "counter" ), "eth" ); }
   Kiv::Dir & slices() { return *dirIn( *dirIn( counterRoot(), "slice" ), "phy" ); }

   Ptr< Kiv::Dir > root = new Kiv::Dir( "sys" );
   Ptr< IntfStatusDirBase > states;
   Kiv::TraceLines trace{ "Counter" };
};

TEST_F( CounterLookup, byConstructedPathOnce ) {
   Ptr all = countersIn( counterRoot(), "lag", { "Ethernet3", "Ethernet4" } );
   Ptr port = portIn( "lag" ), other = portIn( "lag", "Ethernet4" );
   Ptr wanted = all->intfCounterDir( "Ethernet3" )->intfCounter( "current" );
   Ptr< EthPhyIntfStatus const > readOnly = port;

   EXPECT_EQ( readOnly->counter(), wanted );
   EXPECT_EQ( port->IntfStatus::counter(), nullptr ); // reading keeps nothing in the port
   EXPECT_EQ( states->counterDir(), all ); // but in the directory, for all its ports
   EXPECT_THAT( said(), ElementsAre( "2 Constructed counterDir path counter/eth/lag for sys" ) );
   EXPECT_EQ( port->counter(), wanted );
   EXPECT_EQ( other->counter(), all->intfCounterDir( "Ethernet4" )->intfCounter( "current" ) );
   EXPECT_EQ( port->counter(), wanted ); // kept
   port->counterIs( nullptr );
   EXPECT_EQ( port->IntfStatus::counter(), nullptr );
   EXPECT_THAT( said(), IsEmpty() );
}

// Whatever is taken out of the tree and made anew, however long somebody holds the old one.
TEST_F( CounterLookup, findsWhatIsMadeAnew ) {
   struct Case {
      char const * states;
      Kiv::Dir & place;
   };
   for( Case const & c : { Case{ "lag", counterRoot() }, Case{ "phy", slices() } } ) {
      char const * const name = c.states;
      Kiv::Dir & place = c.place;
      Ptr all = countersIn( place, name, { "Ethernet3" } );
      states = nullptr;
      Ptr port = portIn( name );
      Ptr< EthPhyIntfStatus const > readOnly = port;
      auto expectFound = [ & ]( Ptr< EthIntfCounter > const & wanted ) {
         EXPECT_EQ( readOnly->counter(), wanted ) << name;
         EXPECT_EQ( port->counter(), wanted ) << name;
         EXPECT_EQ( port->IntfStatus::counter(), wanted ) << name;
      };
      auto current = [ & ] {
         return all->intfCounterDirIs( "Ethernet3" )->intfCounterIs( "current" );
      };
      expectFound( current() );
      Ptr counter = all->intfCounterDir( "Ethernet3" )->intfCounterDel( "current" );
      expectFound( current() );
      Ptr dir = all->intfCounterDirDel( "Ethernet3" );
      EXPECT_EQ( port->counter(), nullptr ) << name;
      expectFound( current() );
      Ptr before = all; // a new connection brings another one
      all = countersIn( place, name, { "Ethernet3" } );
      expectFound( current() );
      place.entryDel( name );
      EXPECT_EQ( port->counter(), nullptr ) << name;
   }
}

TEST_F( CounterLookup, physicalPortsSearchTheSlices ) {
   Ptr port = portIn( "phy" );
   std::vector< Ptr< AllEthIntfCounterDir > > all;
   for( char const * name : { "a", "b", "c" } ) all.push_back( countersIn( slices(), name, {} ) );
   // as the directory has them
   std::vector< Ptr< Kiv::Entity > > order;
   for( auto const & slice : slices().entry() ) order.push_back( slice );
   Ptr second = Kiv::ptrCast< AllEthIntfCounterDir >( order[ 1 ] );
   Ptr wanted = second->intfCounterDirIs( "Ethernet3" )->intfCounterIs( "current" );

   EXPECT_EQ( port->counter(), wanted );
   std::string searching = "2 Searching counter slice ";
   std::string const names[]{ std::string( order[ 0 ]->name() ),
                              std::string( order[ 1 ]->name() ) };
   EXPECT_THAT( said(), ElementsAre( searching + names[ 0 ], searching + names[ 1 ],
                                     "2 Found 'Ethernet3' in slice " + names[ 1 ] ) );

   // something else among them ends the search, whatever comes behind it
   slices().entryIs( new Kiv::Dir( order[ 0 ]->name() ) );
   EXPECT_EQ( portIn( "phy" )->counter(), nullptr );
   EXPECT_THAT( said(), ElementsAre( searching + names[ 0 ],
                                     "0 dynamic_cast to Interface::IntfCounterDirDirBase "
                                     "failed; typeid is Kiv::Dir" ) );
}

TEST_F( CounterLookup, subInterfacesOnlyFindTheirTable ) {
   Ptr port = portIn( "subintf" );
   EXPECT_EQ( port->counter(), nullptr );
   states->counterDirPathIs( "lookupTest" );
   EXPECT_EQ( port->counter(), nullptr );
   Kiv::globalDir()->entryIs( new Kiv::Dir( "lookupTest" ) );
   EXPECT_EQ( port->counter(), nullptr );
   EXPECT_EQ( states->counterDir(), nullptr );
   Ptr table = new Vorpa::Interface::AllIntfCounterDir( "lookupTest" );
   Kiv::globalDir()->entryIs( table );
   EXPECT_EQ( port->counter(), nullptr );
   EXPECT_EQ( states->counterDir(), table );
   EXPECT_EQ( port->counter(), nullptr );
   Kiv::globalDir()->entryDel( "lookupTest" );
   EXPECT_THAT( said(), ElementsAre( "1 SubIntf Vorpa counterDir path not found",
                                     "0 SubIntf Vorpa counterDir is null",
                                     "0 SubIntf Vorpa counterDir is null" ) );
}

TEST_F( CounterLookup, givenPathStartsAtTheStates ) {
   Ptr port = portIn( "lag" );
   struct StatesWithChild : IntfStatusDirBase {
      using IntfStatusDirBase::IntfStatusDirBase;
      Ptr< Entity > child( std::string_view name ) const override {
         return name == "own" ? all : nullptr;
      }
      Ptr< AllEthIntfCounterDir > all = new AllEthIntfCounterDir( "own" );
   };
   Ptr own = new StatesWithChild( "lag" );
   Ptr wanted = own->all->intfCounterDirIs( "Ethernet3" )->intfCounterIs( "current" );
   own->counterDirPathIs( "own" );
   port->parentIs( own.get() );
   EXPECT_EQ( port->counter(), wanted );
   EXPECT_THAT( said(), ElementsAre( "2 lag has counterDirPath own" ) );
}

// What is missing or of another kind; no case has a counter.
struct Failure {
   char const * name;
   char const * dirName;
   void ( *change )( Kiv::Dir & root, EthPhyIntfStatus & port, IntfStatusDirBase & states );
   std::vector< std::string > lines;
};
class FailingLookup : public CounterLookup, public testing::WithParamInterface< Failure > {};

TEST_P( FailingLookup, saysWhy ) {
   Ptr port = portIn( GetParam().dirName );
   GetParam().change( *root, *port, *states );
   EXPECT_EQ( port->counter(), nullptr );
   EXPECT_THAT( said(), ElementsAreArray( GetParam().lines ) );
}

constexpr auto unchanged = []( Kiv::Dir &, EthPhyIntfStatus &, IntfStatusDirBase & ) {};
constexpr auto cutAbove = []( Kiv::Dir &, EthPhyIntfStatus &, IntfStatusDirBase & states ) {
   states.parent()->parentIs( nullptr );
};
INSTANTIATE_TEST_SUITE_P(
   , FailingLookup,
   testing::Values(
      Failure{ "noParent",
               "lag",
               []( Kiv::Dir &, EthPhyIntfStatus & port, IntfStatusDirBase & ) {
                  port.parentIs( nullptr );
               },
               { "0 Ethernet3: ->parent() is null" } },
      Failure{ "otherParent",
               "lag",
               []( Kiv::Dir & root, EthPhyIntfStatus & port, IntfStatusDirBase & ) {
                  port.parentIs( &root );
               },
               {} },
      Failure{
         "noRootForTheSlices", "phy", cutAbove, { "0 eth/phy: ->parent() at level 1 is null" } },
      Failure{
         "noRootForThePath", "lag", cutAbove, { "0 eth/lag: ->parent() at level 1 is null" } },
      Failure{ "nothingUpwards",
               "phy",
               []( Kiv::Dir &, EthPhyIntfStatus &, IntfStatusDirBase & states ) {
                  states.parentIs( nullptr );
               },
               { "0 phy: ->parent() at level 0 is null" } },
      Failure{
         "noSlices", "phy", unchanged, { "0 counter slice dir is null: counter/eth/slice/phy" } },
      Failure{ "noDirectory",
               "lag",
               unchanged,
               { "2 Constructed counterDir path counter/eth/lag for sys",
                 "0 sys/interface/eth/lag: ->counterDir() is null" } },
      Failure{ "otherDirectory",
               "lag",
               []( Kiv::Dir &, EthPhyIntfStatus &, IntfStatusDirBase & states ) {
                  states.counterDirIs( new Kiv::Dir( "other" ) );
               },
               { "0 other: dynamic_cast to Interface::IntfCounterDirDirBase failed; typeid is "
                 "Kiv::Dir" } },
      Failure{ "unknownInterface",
               "lag",
               []( Kiv::Dir &, EthPhyIntfStatus &, IntfStatusDirBase & states ) {
                  states.counterDirIs( new AllEthIntfCounterDir( "all" ) );
               },
               { "0 all: ->doGetIntfCounterDir('Ethernet3') returned null" } },
      Failure{ "noCurrentCounter",
               "lag",
               []( Kiv::Dir &, EthPhyIntfStatus &, IntfStatusDirBase & states ) {
                  Ptr all = new AllEthIntfCounterDir( "all" );
                  all->intfCounterDirIs( "Ethernet3" )->intfCounterIs( "previous" );
                  states.counterDirIs( all );
               },
               {} } ),
   []( auto const & failure ) { return failure.param.name; } );

} // namespace
