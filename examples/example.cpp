// Two processes joined by a socket. One owns the configuration of some ports and changes it; the
// other has a replica of it, and its observers hear of each change.
#include <EthIntf.h>
#include <kiv/AttrLogDemuxer.h>

#include <iostream>
#include <map>
#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace Interface;
using Kiv::Ptr;
using Connection = Kiv::NboAttrLog::Demuxer;

// Waits for the socket and lets the library work; false when the other process has left. A program
// with more than one source of events adds link.socket() to its own poll().
bool step( Connection & link ) {
   short events = link.outputPending() ? POLLIN | POLLOUT : POLLIN;
   pollfd ready{ link.socket(), events, 0 };
   poll( &ready, 1, -1 );
   link.handleWritable();
   return link.handleReadable();
}

// --- the process that configures

void configure( Ptr< Connection > const & link ) {
   Ptr ports = new EthPhyIntfConfigDir( "ports" );
   link->mount( ports );
   while( link->outputPending() ) step( *link );

   std::cout << "config:  Ethernet1 connects the server room at 10 Gbit/s, with large frames\n";
   Ptr uplink = ports->intfConfigIs( "Ethernet1" );
   uplink->descriptionIs( "server room" );
   uplink->linkModeLocalIs( linkModeForced10GbpsFull );
   uplink->l2MtuIs( 9214 );

   std::cout << "config:  Ethernet2 negotiates\n";
   ports->intfConfigIs( "Ethernet2" )->linkModeLocalIs( linkModeAutoneg );

   std::cout << "config:  Ethernet2 goes again\n";
   ports->intfConfigDel( "Ethernet2" );

   std::cout << std::flush;
   while( link->outputPending() ) step( *link );
}

// --- the process that watches

// Hears of the changes of one port.
class PortWatcher : public EthPhyIntfConfig::NotifieeConst {
public:
   explicit PortWatcher( Ptr< EthPhyIntfConfig > const & port ) { notifierIs( port ); }

   void onDescription() override { say( "description", notifier()->description() ); }
   void onLinkModeLocal() override { say( "link mode", notifier()->linkModeLocal() ); }
   void onL2Mtu() override { say( "MTU", notifier()->l2Mtu() ); }

private:
   void say( char const * what, auto const & value ) {
      std::cout << "watcher: " << name() << ": " << what << " is " << value << "\n";
   }
};

// Hears of ports that come and go.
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

void watch( Ptr< Connection > const & link ) {
   Ptr< DirWatcher > watcher; // observes as long as somebody holds it
   link->onEntity = [ & ]( Ptr< Kiv::Entity > const & entity ) {
      if( Ptr dir = Kiv::ptrCast< EthPhyIntfConfigDir >( entity ) ) watcher = new DirWatcher( dir );
   };
   while( step( *link ) ) {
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
   configure( new Connection( ends[ 0 ] ) );
   int watcher;
   wait( &watcher );
   return watcher != 0;
}
