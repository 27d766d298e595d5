// Decides what is written next on a connection, whenever there is room.
//
// Each adapter that has something to send waits in a queue for its pass. Notices, which are short
// records about one entity, are written behind the passes that were due before them. The transfers
// of whole states end together, when all passes that belong to them have been run.
#pragma once

#include <kiv/attrlog/Adapter.h>

#include <deque>

namespace Kiv::NboAttrLog {

class Schedule {
public:
   explicit Schedule( Out & out ) : out_( out ) {}
   Schedule( Schedule const & ) = delete;

   // Queues the adapter for a pass.
   void add( Adapter & );
   // Delays the end of the transfers until all passes have been run that are queued now.
   void prolongTransfers() { endOfTransfers_ = passes_ + queue_.size(); }
   // Queues an entity that has to be announced before a waiting reference can be sent. Its turn
   // comes behind the passes of the transfers: one of these may announce it as a member.
   void announceLater( Adapter & );
   // Ends the adapter's transfer with the others.
   void endTransferLater( Adapter & );
   // Queues a notice about the entity of that identifier.
   void notice( EntityId, AttributeId control, std::optional< U32 > number = {},
                std::string const & key = {} );

   // Whether a change may be written at once.
   bool isIdle() const { return queue_.empty() && referred_.empty() && transfers_.empty(); }
   bool isEmpty() const { return isIdle() && notices_.empty(); }
   // Writes while there is room.
   void run();
   void clear();

private:
   struct Notice {
      EntityId id;
      AttributeId control;
      std::string payload;
      U64 afterPasses;

      bool isSameAs( Notice const & other ) const {
         return id == other.id && control == other.control && payload == other.payload;
      }
   };

   void sendNotice();
   void announceReferred();
   void endTransfer();
   bool runPass();

   Out & out_;
   std::deque< Ptr< Adapter > > queue_; // their passes are due
   U64 passes_ = 0; // how many have been run to their end
   U64 endOfTransfers_ = 0; // after how many passes
   std::vector< Ptr< Adapter > > referred_; // records wait for them
   std::size_t enoughReferred_ = 8;
   std::deque< Ptr< Adapter > > transfers_; // that have to be ended
   std::deque< Notice > notices_;
};

} // namespace Kiv::NboAttrLog
