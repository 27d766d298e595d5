// What is written next on a connection, whenever there is room: the passes of the adapters that
// have something to send, in turn; between them, what the peer is told about single entities; and
// behind the last pass of the transfers under way, their ends.
#pragma once

#include <kiv/attrlog/Adapter.h>

#include <deque>

namespace Kiv::NboAttrLog {

class Schedule {
public:
   explicit Schedule( Out & out ) : out_( out ) {}
   Schedule( Schedule const & ) = delete;

   // The adapter gets a pass.
   void add( Adapter & );
   // The transfers under way end behind all passes that are due now.
   void prolongTransfers() { endOfTransfers_ = passes_ + queue_.size(); }
   // Announces an entity that records must name, unless another one brings it before: behind the
   // passes of the transfers.
   void announceLater( Adapter & adapter ) { referred_.push_back( &adapter ); }
   // Ends the adapter's transfer, when all that belongs to it has been sent.
   void endTransferLater( Adapter & );
   // Tells the peer something about the entity of that identifier, behind the passes that are due
   // now.
   void tell( EntityId, AttributeId control, std::optional< U32 > about = {},
              std::string const & key = {} );

   // Whether nothing else is to be written before a change.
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
      U64 place; // behind so many passes

      bool saysTheSame( Notice const & other ) const {
         return id == other.id && control == other.control && payload == other.payload;
      }
   };

   void sendNotice();
   void announceReferred();
   bool endTransfer();
   bool runPass();

   Out & out_;
   std::deque< Ptr< Adapter > > queue_; // their passes are due
   U64 passes_ = 0; // that have been run to their end
   U64 endOfTransfers_ = 0; // behind so many passes
   std::vector< Ptr< Adapter > > referred_; // to be announced
   std::deque< Ptr< Adapter > > transfers_; // to be ended
   std::deque< Notice > notices_;
};

} // namespace Kiv::NboAttrLog
