// Two processes, connected by a socket. One configures ports, reports what their hardware can do,
// and counts traffic. The other has copies of all that: it prints changes and reads the counters.
#include <AnegCapsResolver.h>
#include <EthIntf.h>
#include <kiv/attrlog/Demuxer.h>

#include <iostream>
#include <map>
#include <poll.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace Interface;
using Kiv::Ptr;
using Connection = Kiv::NboAttrLog::Demuxer;

// Waits for the socket, then reads and writes. False when the other process has closed it. A
// program with more than one source of events adds link.socket() to its own poll().
bool step( Connection & link, int milliseconds = -1 ) {
   short events = link.outputPending() ? POLLIN | POLLOUT : POLLIN;
   pollfd ready{ link.socket(), events, 0 };
   poll( &ready, 1, milliseconds );
   link.handleWritable();
   try {
      return link.handleReadable();
   } catch( std::exception const & error ) { // something was refused, all else is applied
      std::cerr << error.what() << "\n";
      return true;
   }
}

void stepUntilSent( Connection & link ) {
   while( link.outputPending() && step( link ) ) {
   }
}

// --- the process that owns the ports

void configure( Ptr< Connection > const & link ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   link->mount( ports );
   stepUntilSent( *link );

   std::cout << "config:  Ethernet1 connects the server room at 10 Gbit/s, with large frames\n";
   Ptr uplink = ports->intfConfigIs( "Ethernet1" );
   uplink->descriptionIs( "server room" );
   uplink->linkModeLocalIs( linkModeForced10GbpsFull );
   uplink->l2MtuIs( 9214 );

   std::cout << "config:  Ethernet2 negotiates\n";
   ports->intfConfigIs( "Ethernet2" )->linkModeLocalIs( linkModeAutoneg );

   std::cout << "config:  Ethernet2 is removed\n";
   ports->intfConfigDel( "Ethernet2" );

   std::cout << std::flush;
   stepUntilSent( *link );
}

// What a driver does: it sets what the PHY and the transceiver of a port can negotiate. The
// resolver sets what both can in the port's status.
void reportHardware( Ptr< Connection > const & link ) {
   Ptr status = new EthPhyIntfStatus( "Ethernet1", nullptr, 1, {}, 0 );
   link->mount( status );
   stepUntilSent( *link );

   Ptr abilities = new EthIntfCapabilities( "Ethernet1" );
   Ptr resolver = new AnegCapsResolver( abilities, status );

   std::cout << "driver:  Ethernet1: the PHY can do 10 and 25 Gbit/s, the transceiver 25 and 40\n"
             << std::flush;
   EthLinkModeSetFields const phy{ .mode10GbpsFull = true, .mode25GbpsFull = true },
      xcvr{ .mode25GbpsFull = true, .mode40GbpsFull = true };
   abilities->phyAnegCapsIs( anegModeClause73, AutonegCapabilitiesFields{ anegModeClause73, phy } );
   abilities->xcvrAnegCapsIs( AutonegCapabilitiesFields{ anegModeClause73, xcvr } );
   stepUntilSent( *link );
}

// What a driver does all the time. The values are not sent: the processes share their memory.
void countTraffic( Ptr< Connection > const & link ) {
   Ptr counters = new AllEthIntfCounterDir( "example" );
   Ptr current = counters->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "current" );
   link->mount( counters );
   std::cout << "driver:  Ethernet1 sends\n" << std::flush;
   IntfStatistics statistics;
   for( int i = 0; i < 5; ++i ) {
      statistics.outOctets += 9000;
      current->statisticsIs( statistics );
      stepUntilSent( *link );
      usleep( 50000 );
   }
   shm_unlink( "/EthIntf:ethIntf:2048:example" ); // it would outlast the program
}

// --- the process that watches

// Prints the changes of one port.
class PortWatcher : public EthPhyIntfConfig::NotifieeConst {
public:
   explicit PortWatcher( Ptr< EthPhyIntfConfig > const & port ) { notifierIs( port ); }

   void onDescription() override { print( "description", notifier()->description() ); }
   void onLinkModeLocal() override { print( "link mode", notifier()->linkModeLocal() ); }
   void onL2Mtu() override { print( "MTU", notifier()->l2Mtu() ); }

private:
   void print( char const * what, auto const & value ) {
      std::cout << "watcher: " << name() << ": " << what << " is " << value << "\n";
   }
};

// Prints which ports are added and removed, and observes those that are there.
class DirWatcher : public EthPhyIntfConfigDir::NotifieeConst {
public:
   explicit DirWatcher( Ptr< EthPhyIntfConfigDir > const & dir ) { notifierIs( dir ); }

   void onIntfConfig( Ostel::IntfId id ) override {
      Ptr port = notifier()->intfConfig( id );
      std::cout << "watcher: " << id.stringValue() << ( port ? " is new\n" : " is gone\n" );
      if( port ) watchers_[ id ] = new PortWatcher( port );
      else watchers_.erase( id );
   }

private:
   std::map< Ostel::IntfId, Ptr< PortWatcher > > watchers_;
};

// Prints what both the PHY and the transceiver of one port can negotiate.
class StatusWatcher : public EthPhyIntfStatus::NotifieeConst {
public:
   explicit StatusWatcher( Ptr< EthPhyIntfStatus > const & port ) { notifierIs( port ); }

   void onPhyAutonegCapabilities() override {
      EthLinkModeSet agreed = notifier()->phyAutonegCapabilities().linkModes;
      std::cout << "watcher: " << name() << ": both can do"
                << ( agreed.mode10GbpsFull ? " 10" : "" ) << ( agreed.mode25GbpsFull ? " 25" : "" )
                << ( agreed.mode40GbpsFull ? " 40" : "" ) << " Gbit/s\n";
   }
};

void watch( Ptr< Connection > const & link ) {
   Ptr< DirWatcher > dirWatcher; // an observer is called as long as a Ptr holds it
   Ptr< StatusWatcher > statusWatcher;
   // Called while an object is still empty: so its first state is printed, too.
   link->onEntity = [ & ]( Ptr< Kiv::Entity > const & entity ) {
      if( Ptr dir = Kiv::ptrCast< EthPhyIntfConfigDir >( entity ) )
         dirWatcher = new DirWatcher( dir );
      if( Ptr port = Kiv::ptrCast< EthPhyIntfStatus >( entity ) )
         statusWatcher = new StatusWatcher( port );
   };
   Ptr< EthIntfCounter > counter;
   // Called when all state of an object is there.
   link->onComplete = [ & ]( Ptr< Kiv::Entity > const & entity ) {
      if( Ptr counters = Kiv::ptrCast< AllEthIntfCounterDir >( entity ) )
         counter = counters->intfCounterDir( "Ethernet1" )->intfCounter( "current" );
   };
   U64 sent = 0;
   while( step( *link, 10 ) ) // no observer is called for counters: read them now and then
      if( counter && counter->statistics().outOctets != sent ) {
         sent = counter->statistics().outOctets;
         std::cout << "watcher: Ethernet1: has sent " << sent << " bytes\n" << std::flush;
      }
}

int main() {
   int ends[ 2 ];
   if( socketpair( AF_UNIX, SOCK_STREAM, 0, ends ) ) return 1;
   if( fork() == 0 ) {
      close( ends[ 0 ] );
      watch( new Connection( ends[ 1 ] ) );
      return 0;
   }
   close( ends[ 1 ] );
   {
      Ptr link = new Connection( ends[ 0 ] );
      configure( link );
      reportHardware( link );
      countTraffic( link );
   }
   int watcher;
   wait( &watcher );
   return watcher != 0;
}
