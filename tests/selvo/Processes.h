// Runs a part of a test in a process of its own, which ends with this at the latest.
#pragma once

#include <csignal>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

namespace Selvo {

class Process {
public:
   // What the function returns is the status.
   template< class F > explicit Process( F function ) : id_( fork() ) {
      if( id_ ) return;
      prctl( PR_SET_PDEATHSIG, SIGKILL );
      _exit( function() );
   }
   ~Process() { kill(); }
   Process( Process const & ) = delete;

   // Waits for its end.
   int status() {
      int status = 0;
      waitpid( std::exchange( id_, 0 ), &status, 0 );
      return WIFEXITED( status ) ? WEXITSTATUS( status ) : -WTERMSIG( status );
   }
   void kill() {
      if( !id_ ) return;
      ::kill( id_, SIGKILL );
      status();
   }

private:
   pid_t id_;
};

} // namespace Selvo
