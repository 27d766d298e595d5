// Error-disabled ports and the damping of links that flap: plain models, told apart by what they
// hold.
#include "attrlog/Link.h"
#include "kiv/Recorder.h"
#include "kiv/Reflect.h"

#include <Errdisable.h>
#include <LinkFlap.h>

#include <gmock/gmock.h>

#include <cmath>

using namespace Kiv;
using NboAttrLog::Comparison, NboAttrLog::Link;
using Ostel::IntfId;
using testing::ElementsAre, testing::IsEmpty, testing::UnorderedElementsAre;

namespace {

// Renders an entity as one line of "name value; " pairs in the order in which own() lists the
// attributes. The tables below compare that line whole, so a renamed, reordered or added readable
// attribute changes it just as a changed default does.
std::string own( Ptr< GenericIf > const & object ) {
   std::string text;
   // Attributes without a read operation are skipped, since there is no value to print for them.
   for( Attribute const & a : object->type()->info.own() )
      if( a.read )
         text += std::string( a.name ) + ' ' +
                 std::string( object->attributeOp( { a.id, Op::read } )->strRep() ) + "; ";
   return text;
}

// Each row makes a fresh entity and compares its text and its name. Entities from a factory carry
// the name they were given, while those built by a constructor have an empty name and show their
// argument as an attribute, such as profileName 'x'.
TEST( ErrdisableLinkFlap, newOnesHoldTheDefaults ) {
   struct {
      Ptr< Entity > entity;
      char const * name;
      char const * values;
   } const cases[]{
      { Errdisable::configFactory( "x" ), "x",
        "recoveryInterval 300; defaultRecoveryInterval 300; " },
      { Errdisable::causeGroupFactory( "x" ), "x",
        "installCauseEnableCliCmd True; installCauseRecoveryCliCmd True; description ''; "
        "hiddenCause False; singleCause False; syslogEnabled False; type 'errdisable'; "
        "priority 'low'; enabledStateReason ''; " },
      { Errdisable::causeStatusFactory( "x" ), "x", "causeGroup ''; " },
      { new Errdisable::CauseIntfStatus( "Ethernet1", 2.5 ), "",
        "intfId 'Ethernet1'; errdisabledTime 2.5; " },
      { LinkFlap::configFactory( "x" ), "x",
        "maxFlaps 5; maxFlapsDefault 5; interval 10; intervalDefault 10; " },
      { new LinkFlap::ProfileConfig( "x" ), "",
        "profileName 'x'; maxFlaps 5; maxFlapsDefault 5; interval 10; intervalDefault 10; "
        "violations 1; violationsDefault 1; trackedIntervals 1; trackedIntervalsDefault 1; " },
      { new LinkFlap::IntfConfig( "Ethernet1" ), "", "intfId 'Ethernet1'; enabled True; " } };
   for( auto const & c : cases ) {
      EXPECT_EQ( own( wrap( c.entity ) ), c.values );
      // The name is checked apart from the text because it does not occur in the expected strings
      // above.
      EXPECT_EQ( c.entity->name(), c.name );
   }
}

// Drives each bounded attribute through reflection to its limits and beyond. The lower bound is 1
// in all rows, so the table holds just the upper one.
TEST( ErrdisableLinkFlap, thresholdsHaveBounds ) {
   Ptr< Entity > const config = LinkFlap::configFactory( "x" );
   Ptr< Entity > const profile = new LinkFlap::ProfileConfig( "x" );
   struct {
      // Rows share the two entities. That is harmless because a row touches one attribute and gets
      // a recorder of its own.
      Ptr< Entity > entity;
      char const * attribute;
      // A double, so that one table serves both the U32 attributes and those that hold a double.
      double most;
      char const * refusal;
   } const cases[]{
      { config, "maxFlaps", 100, "Config::maxFlaps < 1 or > 100 not allowed" },
      { config, "interval", 1800, "Config::interval < 1 or > 1800 not allowed" },
      { profile, "maxFlaps", 100, "ProfileConfig::maxFlaps < 1 or > 100 not allowed" },
      { profile, "interval", 1800, "ProfileConfig::interval < 1 or > 1800 not allowed" },
      { profile, "violations", 1000, "ProfileConfig::violations < 1 or > 1000 not allowed" },
      { profile, "trackedIntervals", 1000,
        "ProfileConfig::trackedIntervals < 1 or > 1000 not allowed" } };
   for( auto const & c : cases ) {
      Ptr object = wrap( c.entity );
      Ptr recorder = new Recorder( c.entity );
      // The type of the present value decides how the test values are wrapped and which of them
      // make sense for the attribute.
      bool isNumber = read( *object, c.attribute )->type() == typeOf< U32 >();
      auto wrapped = [ & ]( double v ) { return isNumber ? wrap( U32( v ) ) : wrap( v ); };
      std::string const byDefault( read( *object, c.attribute )->strRep() );
      // Reads the companion attribute whose name has "Default" appended, such as maxFlapsDefault
      // for maxFlaps.
      auto constant = [ & ] {
         return read( *object, ( std::string( c.attribute ) + "Default" ).c_str() )->strRep();
      };
      std::string const constantBefore( constant() );

      // Each value must differ from the one before it, or nothing would be recorded. The largest
      // comes first because violations and trackedIntervals start at 1: they go 1, 1000, 2, 1,
      // which is three changes.
      for( double v : { c.most, 2., 1. } ) {
         // The second write repeats the value and must stay silent, so the recorder holds the
         // attribute once and not twice.
         for( int twice = 2; twice--; ) write( *object, c.attribute, wrapped( v ) );
         EXPECT_THAT( recorder->take(), ElementsAre( c.attribute ) );
      }
      // Just below the range, just above it, and the largest U32.
      std::vector refused{ 0., c.most + 1, 4294967295. };
      // These are for doubles only. Converted to U32, 100.5 would become 100, which is allowed,
      // and converting NAN or -1. is undefined in C++. NAN matters because it compares false with
      // both bounds, so a plain check for too small or too large would let it pass.
      if( !isNumber ) refused.insert( refused.end(), { NAN, .999, c.most + .5, -1. } );
      for( double v : refused )
         EXPECT_EQ( errorOf( [ & ] { write( *object, c.attribute, wrapped( v ) ); } ), c.refusal )
            << v;
      // A refused write tells nobody and leaves the last accepted value, 1. The expected text
      // comes from wrapped() so that it is formatted as the attribute's own type is.
      EXPECT_THAT( recorder->take(), IsEmpty() );
      EXPECT_EQ( read( *object, c.attribute )->strRep(), wrapped( 1 )->strRep() );
      // Writing the attribute must leave its companion default as it was.
      EXPECT_EQ( constant(), constantBefore );
   }
}

// Every operation that callers have of a collection; behind its two keys, what else a member is
// given.
#define EXPECT_COLLECTION( X, name, Name, one, two, ... )                                          \
   {                                                                                               \
      Ptr entity = new X( "Ethernet1" );                                                           \
      Ptr recorder = new Recorder( entity );                                                       \
      auto heard = []( auto const &... key ) {                                                     \
         return std::vector{ #name "[" + std::string( valueToStrep( key ) ) + "]" ... };           \
      };                                                                                           \
      decltype( entity->name().begin().key() ) a = one, b = two;                                   \
      entity->new##Name( a __VA_OPT__(, ) __VA_ARGS__ );                                           \
      EXPECT_THAT( recorder->take(), IsEmpty() );                                                  \
      EXPECT_EQ( entity->name().begin().key(), a );                                                \
      EXPECT_TRUE( entity->name( a ) );                                                            \
      EXPECT_FALSE( entity->name( b ) );                                                           \
      entity->name##Notify( b );                                                                   \
      EXPECT_EQ( recorder->take(), heard( b ) );                                                   \
      for( int twice = 2; twice--; ) entity->name##Is( b __VA_OPT__(, ) __VA_ARGS__ );             \
      EXPECT_EQ( recorder->take(), heard( b ) );                                                   \
      EXPECT_TRUE( entity->name##Del( b ) );                                                       \
      EXPECT_FALSE( entity->name##Del( b ) );                                                      \
      EXPECT_EQ( recorder->take(), heard( b ) );                                                   \
      EXPECT_TRUE( entity->name##Del( entity->name().begin() ) );                                  \
      EXPECT_FALSE( entity->name##Del( entity->name().begin() ) );                                 \
      EXPECT_EQ( recorder->take(), heard( a ) );                                                   \
      entity->new##Name( a __VA_OPT__(, ) __VA_ARGS__ );                                           \
      entity->new##Name( b __VA_OPT__(, ) __VA_ARGS__ );                                           \
      entity->name##DelAll();                                                                      \
      EXPECT_EQ( recorder->take().size(), 2 );                                                     \
      EXPECT_EQ( entity->name().size(), 0 );                                                       \
   }

// The macro walks one entity through a fixed sequence. Adding with new tells nothing, Notify tells
// without a change, two equal Is calls tell once, and a second Del of the same key returns false
// and is silent. At the end both keys are added silently again, so the two records that follow
// come from DelAll alone.
TEST( ErrdisableLinkFlap, collectionsTellOfTheirMembers ) {
   // The value behind the keys is passed to both new and Is. The keys are first converted to the
   // key type of the collection, so plain literals will do here.
   EXPECT_COLLECTION( Errdisable::Config, timerRecoveryEnabled, TimerRecoveryEnabled, "a", "b",
                      true );
   EXPECT_COLLECTION( Errdisable::Config, disabled, Disabled, "a", "b", true );
   // Here the last argument is the time of the new port. The repeated Is passes the same time,
   // which is why it adds no second record.
   EXPECT_COLLECTION( Errdisable::CauseStatus, intfStatus, IntfStatus, "Ethernet1", "Ethernet2",
                      1. );
   EXPECT_COLLECTION( LinkFlap::IntfConfig, profileList, ProfileList, "a", "b", true );
   // These members are made from their key alone. The macro's __VA_OPT__ then drops the comma that
   // would otherwise be left behind the key.
   EXPECT_COLLECTION( LinkFlap::Config, intfConfig, IntfConfig, "Ethernet1", "Ethernet2" );
   EXPECT_COLLECTION( LinkFlap::Config, profileConfig, ProfileConfig, "a", "b" );
   EXPECT_COLLECTION( LinkFlap::Config, defaultProfileList, DefaultProfileList, "a", "b", true );
}

// --- ports that a cause has disabled

struct CauseStatusTest : testing::Test {
   // The members are initialised in the order they are declared: the wrapper needs the entity, and
   // the attribute id is looked up through the wrapper.
   Ptr< Errdisable::CauseStatus > cause = Errdisable::causeStatusFactory( "link-flap" );
   Ptr< GenericIf > object = wrap( cause );
   AttributeId const ports = object->attributeId( "intfStatus" );
   IntfId const key = "Ethernet1";

   // Adds a port as a reflective caller does. The index stays empty and the list carries what the
   // port is made from, first its name and then its time. The answer is the member, wrapped.
   Ptr< GenericIf > insert( GenericIfList arguments ) {
      return object->attributeOp( { ports, Op::write }, {},
                                  GenericIf::List_( std::move( arguments ) ) );
   }
};

// Writing a key that is already present must update the existing port and not replace it. The port
// then tells of the new time, and the cause stays silent.
TEST_F( CauseStatusTest, aPortThatIsThereGetsItsNewTime ) {
   Ptr ofCause = new Recorder( cause );
   Ptr< Errdisable::CauseIntfStatus > port = cause->intfStatusIs( key, 0 );
   EXPECT_EQ( port->parent(), cause );
   // The id under which the cause holds its ports, the same one that the stream tests below see
   // when a port is sent.
   EXPECT_EQ( port->parentAttrId(), 258 );
   EXPECT_THAT( ofCause->take(), ElementsAre( "intfStatus['Ethernet1']" ) );

   Ptr ofPort = new Recorder( port );
   // Three routes to the same time: on the port itself, through the cause by key, and through
   // reflection. The last two also check that they hand back the port that was there.
   std::function< void( double ) > const ways[]{
      [ & ]( double time ) { port->errdisabledTimeIs( time ); },
      [ & ]( double time ) { EXPECT_EQ( cause->intfStatusIs( key, time ), port ); },
      [ & ]( double time ) {
         Ptr member = insert( { wrap( key ), wrap( time ) } );
         EXPECT_EQ( valueOf< Ptr< Errdisable::CauseIntfStatus > >( *member ), port );
      } };
   // Each route starts from a time equal to 0. 7.5 is a change and its repeat is not; NAN is told
   // both times because it is unequal even to itself; 0 is a change again; and -0. equals 0, so it
   // is silent. That ends at a zero, ready for the next route.
   for( auto const & setTime : ways )
      for( auto [ time, tells ] : { std::pair( 7.5, true ),
                                    { 7.5, false },
                                    { NAN, true },
                                    { NAN, true },
                                    { 0., true },
                                    { -0., false } } ) {
         setTime( time );
         // The flag is compared with the number of records, so true stands for exactly one
         // notification and false for none.
         EXPECT_EQ( ofPort->take().size(), tells ) << time;
         // A stored NAN would not equal the written one, so the comparison is waived for it.
         EXPECT_TRUE( port->errdisabledTime() == time || std::isnan( time ) );
      }
   EXPECT_THAT( ofCause->take(), IsEmpty() );
   // Removal returns the port and clears its parent, although the test still holds the port.
   EXPECT_EQ( cause->intfStatusDel( key ), port );
   EXPECT_EQ( port->parent(), nullptr );
}

// Arguments are matched by position. The exception names the first one that is missing, or the
// collection if there is one too many.
TEST_F( CauseStatusTest, aPortIsMadeFromItsNameAndTheTime ) {
   Ptr const id = wrap( key ), time = wrap( 1. );
   EXPECT_EQ( refused< TypeException >( [ & ] { insert( {} ); } ), "intfId" );
   EXPECT_EQ( refused< TypeException >( [ & ] { insert( { id } ); } ), "errdisabledTime" );
   EXPECT_EQ( refused< UnknownArgException >( [ & ] {
                 insert( { id, time, time } );
              } ),
              "intfStatus" );
   // None of the three refused calls may leave a half-made port behind.
   EXPECT_EQ( cause->intfStatus().size(), 0 );
   insert( { id, time } );
   EXPECT_EQ( cause->intfStatus( key )->errdisabledTime(), 1 );
}

// The group files a cause under the cause's own name, so two causes of the same name compete for
// one entry.
TEST( CauseGroupTest, refersToCausesByName ) {
   Ptr group = Errdisable::causeGroupFactory( "group" );
   Ptr recorder = new Recorder( group );
   Ptr one = Errdisable::causeStatusFactory( "cause" ),
       two = Errdisable::causeStatusFactory( "cause" );
   // Adding one is told, adding it again is not, and two then takes its place under the same key
   // and is told. That makes two records for three calls.
   for( auto const & status : { one, one, two } ) group->causeStatusIs( status );
   EXPECT_THAT( recorder->take(), ElementsAre( "causeStatus['cause']", "causeStatus['cause']" ) );
   EXPECT_EQ( group->causeStatus( "cause" ), two );
   EXPECT_EQ( group->causeStatus().version(), 1 );
   // The text is compared whole, including the quotation mark at its end.
   EXPECT_EQ( errorOf( [ & ] { group->causeStatusIs( nullptr ); } ),
              "null _causeStatus parameter to mutator for Errdisable::CauseGroup::causeStatus not "
              "allowed\"" );
   EXPECT_EQ( group->causeStatusDel( "cause" ), two );
   group->newCauseStatus( one );
   EXPECT_EQ( group->causeStatusDel( group->causeStatus().begin() ), one );
   // The number 7 is accepted without an error and is shown as the type's name with the number in
   // brackets.
   group->typeIs( Errdisable::CauseGroupType( 7 ) );
   EXPECT_EQ( read( *wrap( group ), "type" )->strRep(), "'CauseGroupType(7)'" );
}

// What a recorder hears when the last reference to a configuration goes away.
TEST( DampingConfig, endsWithItsPortsThenItsProfiles ) {
   Ptr config = LinkFlap::configFactory( "x" );
   // Kept in a variable so that the profile outlives its configuration and can be asked for its
   // parent afterwards.
   Ptr profile = config->profileConfigIs( "p" );
   config->intfConfigIs( "Ethernet1" );
   // This entry is there to show that it is not reported at the end: the list below has no record
   // for it.
   config->defaultProfileListIs( "p", true );
   Ptr recorder = new Recorder( config );
   // The recorder must not keep the configuration alive, or dropping the last other reference on
   // the next line would end nothing.
   recorder->isWeakReferenceIs( true );
   config = nullptr;
   EXPECT_THAT( recorder->take(), ElementsAre( "intfConfig['Ethernet1']", "profileConfig['p']" ) );
   EXPECT_EQ( profile->parent(), nullptr );
}

// --- in another process

struct CausesOnStream : testing::Test {
   // The default initialisers of the members run before this body, so the cause exists by the time
   // it is mounted.
   CausesOnStream() { connect(); }
   // Builds a fresh link with the cause on side a and the copy on side b, and returns the
   // attributes sent to bring the copy up to date. It serves for the first connection and for
   // later ones.
   std::vector< AttributeId > connect() {
      // Ends the old link before the new one is made. With the assignment alone the new link would
      // be built while the old one was still there.
      link.reset();
      link = std::make_unique< Link >();
      ( *link )[ Link::b ].onEntity = [ this ]( auto const & entity ) {
         copy = ptrCast< Errdisable::CauseStatus >( entity );
      };
      // On the first connection there is no copy yet, and side b makes one. Later the old copy is
      // offered before the cause is mounted, so that its objects are reused.
      if( copy ) ( *link )[ Link::b ].takeUp( copy );
      ( *link )[ Link::a ].mount( cause );
      return sent();
   }
   // The attributes that have been sent, when all has arrived.
   std::vector< AttributeId > sent( Link::Side side = Link::a ) {
      // Must come first: on a first connection the copy is only set while the link drains, and the
      // next line dereferences it. The tests rely on each call yielding what that side sent since
      // it was last asked.
      link->drain();
      EXPECT_EQ( Comparison()( *cause, *copy ), "" );
      std::vector< AttributeId > all;
      // Control records belong to the link itself and carry no attribute that a test would expect.
      for( auto const & record : link->records( side ) )
         if( !record.isControl() ) all.push_back( record.attribute );
      return all;
   }

   Ptr< Errdisable::CauseStatus > cause = Errdisable::causeStatusFactory( "link-flap" ), copy;
   // Declared last and so destroyed first, while the cause and its copy still exist.
   std::unique_ptr< Link > link;
};

// A new port crosses as a single record, 258, that already holds its time; sent() would find a
// difference otherwise. A later change of time sends just the port's own attribute, 259.
TEST_F( CausesOnStream, theTimeComesWithThePort ) {
   cause->intfStatusIs( "Ethernet1", 5 );
   EXPECT_THAT( sent(), ElementsAre( 258 ) );
   Ptr port = copy->intfStatus( "Ethernet1" );
   cause->intfStatusIs( "Ethernet1", 6 );
   EXPECT_THAT( sent(), ElementsAre( 259 ) );
   // Changes also flow back. This one is written on the copy, sent by side b, and must have
   // reached the cause when sent() compares the two.
   copy->intfStatusIs( "Ethernet1", 7 );
   EXPECT_THAT( sent( Link::b ), ElementsAre( 259 ) );
   EXPECT_EQ( copy->intfStatus( "Ethernet1" ), port );
}

// After a break, both ports are sent again in full, but the copy should only notice what really
// differs.
TEST_F( CausesOnStream, aReconnectedPeerKeepsItsPorts ) {
   cause->intfStatusIs( "Ethernet1", 5 );
   cause->intfStatusIs( "Ethernet2", 5 );
   // Lets both ports arrive, so that the copy has them when it is read on the next line, and uses
   // up their records.
   sent();
   Ptr port = copy->intfStatus( "Ethernet1" );
   // Both recorders listen on the copy's side.
   Ptr ofCause = new Recorder( copy ), ofPort = new Recorder( port );
   link.reset();
   // Happens while there is no link, so the copy can learn of it only when it is connected again.
   cause->intfStatusIs( "Ethernet1", 6 );
   EXPECT_THAT( connect(), ElementsAre( 258, 258 ) );
   EXPECT_EQ( copy->intfStatus( "Ethernet1" ), port );
   // Both keys were already known, so the collection has nothing to tell. Ethernet1 went from 5 to
   // 6, and only that port's time is reported.
   EXPECT_THAT( ofCause->take(), IsEmpty() );
   EXPECT_THAT( ofPort->take(), ElementsAre( "errdisabledTime" ) );
   // Taking in the resent ports must not echo them back to the sender.
   EXPECT_THAT( sent( Link::b ), IsEmpty() );
}

} // namespace
