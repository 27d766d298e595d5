// Entities as code sees them that knows nothing of their types.
#include "Reflect.h"

#include <EthIntf.h>
#include <kiv/Dir.h>

#include <gmock/gmock.h>

#include <map>
#include <set>
#include <thread>

using namespace Interface;
using namespace Kiv;
using Ostel::IntfId;
using testing::ElementsAre, testing::IsEmpty, testing::UnorderedElementsAre;

namespace {

// Hears of an entity's changes as "id" or "id[key]".
struct Listener : GenericIfEntity {
   explicit Listener( Ptr< Entity > const & entity, bool isConst = false )
      : GenericIfEntity( entity, entity->info(), isConst ) {}
   void onAttribute( AttributeId id ) override {
      heard.push_back( std::to_string( id ) );
      if( fails ) throw 1;
   }
   void onAttribute( AttributeId id, Ptr< GenericIf const > const & key ) override {
      heard.push_back( std::to_string( id ) + "[" + std::string( key->strRep() ) + "]" );
      EXPECT_EQ( key->isConst(), isConst() );
   }
   void onNotificationException( AttributeId id ) override { failed = id; }

   std::vector< std::string > heard;
   bool fails = false;
   AttributeId failed = 0;
};

// --- what holds for every attribute of every type

struct EntityTest : testing::TestWithParam< KivType * > {
   KivType * type = GetParam();
   Ptr< Entity > entity = newEntity( type->info );
   Ptr< GenericIf > mutableOne = wrap( entity ), constOne = type->genericIf_( entity.get(), true );
   U64 next = 2;
};

TEST_P( EntityTest, namesItsAttributes ) {
   EXPECT_EQ( entity->fwkType(), type );
   for( Attribute const * a : type->attributes ) {
      EXPECT_EQ( entity->attributeString( a->id ), a->name );
      EXPECT_EQ( mutableOne->attributeString( a->id ), a->name );
      AttributeId id = mutableOne->attributeId( String8( a->name ) );
      EXPECT_EQ( type->info.attribute( id )->name, a->name );
      EXPECT_EQ( type->attr( a->name )->id, id ) << a->name;
   }
   EXPECT_EQ( entity->attributeString( 9999 ), "unknown" );
   EXPECT_EQ( mutableOne->attributeId( "kivHasAttrLogInterface" ), 154 );
   EXPECT_THROW( mutableOne->attributeId( "none" ), UnknownAttrException );
}

TEST_P( EntityTest, refusesWhatAnAttributeHasNot ) {
   for( Attribute const * a : type->attributes ) {
      auto op = [ & ]( unsigned o, Ptr< GenericIf const > const & index = {},
                       Ptr< GenericIf > const & v = {} ) {
         return [ =, this ] { mutableOne->attributeOp( { a->id, o }, index, v ); };
      };
      EXPECT_EQ( errorOf< ConstException >( [ & ] {
                    constOne->attributeOp( { a->id, 255 }, mutableOne, mutableOne );
                 } ),
                 "attempting to modify a const instance" );
      EXPECT_EQ( refused< OpNotSupportedException >( op( 127 ) ), a->name );
      if( a->collection || a->call ) continue;
      EXPECT_EQ( refused< BadIndexAttrException >( op( Op::count, mutableOne ) ), a->name );
      if( !a->write ) {
         EXPECT_EQ( refused< OpNotSupportedException >( op( Op::write, {}, mutableOne ) ),
                    a->name );
      } else if( a->type->kind != TypeInfo::entity ) {
         EXPECT_EQ( refused< TypeException >( op( Op::write ) ), a->name );
         EXPECT_EQ( refused< TypeException >( op( Op::write, {}, mutableOne ) ), type->name() );
      }
   }
   EXPECT_THROW( mutableOne->attributeOp( { 9999, Op::read } ), UnknownAttrException );
}

TEST_P( EntityTest, changesAndTellsOnlyWhatIsWritten ) {
   Ptr listener = new Listener( entity );
   auto all = [ & ] {
      std::map< std::string_view, String8 > texts;
      for( Attribute const * a : type->attributes ) {
         if( !a->write || !a->tell ) continue; // nothing of its own
         Ptr value = constOne->attributeOp( { a->id, Op::read } );
         texts[ a->name ] = value ? value->strRep() : "None";
      }
      return texts;
   };
   for( Attribute const * a : type->attributes ) {
      bool isAbstract = a->type && a->type->kind == TypeInfo::entity && !a->type->create;
      if( !a->write || !a->tell || a->id == 6 || isAbstract ) continue;
      Ptr value = filled( a->type->type(), next );
      auto expected = all();
      std::size_t changes = expected[ a->name ] == value->strRep() ? 0 : 1;
      expected[ a->name ] = value->strRep();
      for( int i = 0; i < 2; ++i ) mutableOne->attributeOp( { a->id, Op::write }, {}, value );
      EXPECT_EQ( all(), expected ) << a->name;
      EXPECT_EQ( listener->heard, std::vector( changes, std::to_string( a->id ) ) ) << a->name;
      listener->heard.clear();
   }
}

TEST_P( EntityTest, isSeenAsItselfAndItsBases ) {
   for( KivType * t = type; t; t = t->base )
      EXPECT_EQ( constOne->voidPtrIs( t ), static_cast< PtrInterface * >( entity.get() ) );
   KivType * foreign = typeOf< Dir >();
   EXPECT_EQ( refused< TypeException >( [ & ] { constOne->voidPtrIs( foreign ); } ), type->name() );
   EXPECT_TRUE( constOne->clone()->isConst() );
   EXPECT_EQ( constOne->clone()->voidPtrIs( type ), constOne->voidPtrIs( type ) );

   for( Ptr< Entity > const & none : { Ptr< Entity >(), Ptr< Entity >( new Dir( "d" ) ) } ) {
      Ptr nothing = type->genericIf_( none.get(), false );
      EXPECT_EQ( nothing->strRep(), "None" );
      EXPECT_THROW( nothing->attributeOp( { 6, Op::read } ), TypeException );
   }
}

INSTANTIATE_TEST_SUITE_P( all, EntityTest, testing::ValuesIn( typesOfKind( TypeInfo::entity ) ),
                          TypeName() );

// --- notifications

TEST( Reflection, deliversChangesAtOnceOrLater ) {
   Ptr dir = new EthPhyIntfGlobalDefaultConfigDir( "d" );
   Ptr port = new EthIntfConfig( "Ethernet1" );
   Ptr ofDir = new Listener( dir ), ofPort = new Listener( port, true );
   auto change = [ & ] {
      port->l2MtuIs( port->l2Mtu() + 1 );
      port->requestorIs( "a", !port->requestor( "a" ) );
      dir->xcvrModeConfigIs( qsfp );
      port->isNondestructingIs( !port->isNondestructing() ); // not reported
   };
   change();
   EXPECT_THAT( ofPort->heard, ElementsAre( "391", "272['a']" ) );
   EXPECT_THAT( ofDir->heard, ElementsAre( "259['qsfp']" ) );

   ofPort->heard.clear();
   ofPort->deliveryDeferredIs( true );
   change();
   EXPECT_THAT( ofPort->heard, IsEmpty() );
   ofPort->handleNotification();
   EXPECT_THAT( ofPort->heard, ElementsAre( "272['a']", "391" ) );

   ofPort->heard.clear();
   ofPort->fails = true;
   for( int i = 0; i < 256; ++i ) change(); // however many, one change of the whole
   ofPort->handleNotification();
   ofPort->handleNotification();
   EXPECT_THAT( ofPort->heard, ElementsAre( "272", "391" ) );
   EXPECT_EQ( ofPort->failed, 391 );
}

TEST( Reflection, movesToAnotherEntity ) {
   Ptr a = new EthIntfConfig( "Ethernet1" ), b = new EthIntfConfig( "Ethernet2" );
   Ptr listener = new Listener( a );
   listener->notifierIs( b );
   a->l2MtuIs( 1 );
   EXPECT_THAT( listener->heard, IsEmpty() );
   b->l2MtuIs( 2 );
   EXPECT_EQ( listener->obj(), b );
   EXPECT_EQ( valueOf< U32 >( *read( *listener, "l2Mtu" ) ), 2 );
   EXPECT_EQ( a->references(), 1 );
}

// --- collections

// Each operation on the collection of a directory, with what it answers or refuses.
TEST( Reflection, reachesTheMembersOfCollections ) {
   Ptr port = new EthPhyIntfConfig( "Ethernet1" ), other = new EthPhyIntfConfig( "Ethernet2" );
   auto one = wrap( port->intfId() ), two = wrap( other->intfId() );
   auto list = []( GenericIfList elements ) { return GenericIf::List_( elements ); };
   struct {
      Ptr< Entity > dir;
      char const * collection;
      char const * key;
      Ptr< GenericIf > first, second, noList;
      Ptr< GenericIf const > at1, at2;
   } const cases[]{ { new EthPhyIntfConfigDir( "d" ), "intfConfig", "intfId", list( { one } ),
                      list( { two } ), one, one, two },
                    { new EthPhyIntfDefaultConfigDir( "d" ), "defaultIntfConfig", "intfId",
                      list( { one } ), list( { two } ), one, one, two },
                    { new AllEthPhyIntfConfigDir( "d" ), "intfConfig", "intfId", wrap( port ),
                      wrap( other ), one, one, two } };
   for( auto const & c : cases ) {
      Ptr dir = new Listener( c.dir );
      AttributeId id = dir->attributeId( c.collection );
      auto op = [ & ]( unsigned o, Ptr< GenericIf const > index = {},
                       Ptr< GenericIf > value = {} ) {
         return dir->attributeOp( { id, o }, index, value );
      };
      auto number = [ & ]( unsigned o ) { return valueOf< U32 >( *op( o ) ); };

      for( int twice : { 1, 2 } ) {
         op( Op::write, {}, c.first );
         EXPECT_EQ( dir->heard.size(), 1 ) << twice;
      }
      op( Op::write, {}, c.second );
      EXPECT_TRUE( dir->attributeIteratorKeyConst( id, c.at1 ).key()->isConst() );
      EXPECT_EQ( number( Op::count ), 2 );
      U32 version = number( Op::version );
      EXPECT_EQ( valueOf< IntfId >( *read( *op( Op::read, c.at2 ), "intfId" ) ), other->intfId() );

      Ptr< GenericIf const > last;
      int walked = 0;
      for( auto i = dir->attributeIteratorConst( id ); i; ++i, ++walked ) {
         last = i.key();
         op( Op::del, last ); // held all the same
         EXPECT_EQ( valueOf< IntfId >( *read( *i.object(), "intfId" ) ),
                    valueOf< IntfId >( *last ) );
         EXPECT_TRUE( last->isConst() );
      }
      EXPECT_EQ( walked, 2 );
      EXPECT_EQ( dir->heard.size(), 4 );
      EXPECT_EQ( op( Op::del, last ), nullptr );
      EXPECT_EQ( op( Op::read, last ), nullptr );
      EXPECT_FALSE( valueOf< bool >( *op( Op::contains, last ) ) );
      EXPECT_NE( number( Op::version ), version );
      EXPECT_FALSE( dir->attributeIteratorKeyConst( id, c.at1 ) );
      EXPECT_EQ( dir->heard.size(), 4 );

      for( unsigned needsKey : { Op::read, Op::contains, Op::del } )
         EXPECT_EQ( refused< TypeException >( [ & ] { op( needsKey ); } ), c.key );
      EXPECT_EQ( errorOf< TypeException >( [ & ] { op( Op::read ); } ),
                 c.collection + std::string( " wants a key: " ) + c.key );
      EXPECT_EQ( refused< TypeException >( [ & ] { dir->attributeIteratorKeyConst( id, {} ); } ),
                 c.key );
      EXPECT_EQ( refused< BadIndexAttrException >( [ & ] { op( Op::write, c.at1, c.first ); } ),
                 c.collection );
      EXPECT_THROW( op( Op::write, {}, c.noList ), TypeException );
   }
}

TEST( Reflection, makesMembersFromTheirArguments ) {
   Ptr dir = wrap( Ptr( new EthPhyIntfGlobalDefaultConfigDir( "d" ) ) );
   auto insert = [ & ]( Ptr< GenericIf > arguments ) {
      return [ =, id = dir->attributeId( "xcvrModeConfig" ) ] {
         return dir->attributeOp( { id, Op::write }, {}, arguments );
      };
   };
   Ptr key = wrap( qsfp );
   EXPECT_EQ( refused< TypeException >( insert( {} ) ), "Kiv::GenericIf::List_" );
   EXPECT_EQ( refused< TypeException >( insert( key ) ), "Kiv::GenericIf::List_" );
   EXPECT_EQ( refused< TypeException >( insert( GenericIf::List_( {} ) ) ), "xcvrType" );
   EXPECT_EQ( refused< TypeException >( insert( GenericIf::List_( { nullptr } ) ) ), "xcvrType" );
   EXPECT_EQ( refused< UnknownArgException >( insert( GenericIf::List_( { key, key } ) ) ),
              "xcvrModeConfig" );
   EXPECT_EQ( errorOf( insert( GenericIf::List_( { wrap( XcvrType( 7 ) ) } ) ) ), "XcvrType" );
   EXPECT_EQ( valueOf< U32 >( *dir->attributeOp( { 259, Op::count } ) ), 0 );
   EXPECT_EQ( read( *insert( GenericIf::List_( { key } ) )(), "globalModeStr" )->strRep(),
              "'4x10G'" );
}

// --- descriptors

TEST( Reflection, constructsByArgumentsNameOrFullName ) {
   KivType * type = EthIntfConfig::_fwkType();
   Ptr id = wrap( IntfId( "Ethernet1" ) );
   EXPECT_EQ( refused< TypeException >( [ & ] { construct( type ); } ), "intfId" );
   EXPECT_EQ( refused< UnknownArgException >( [ & ] {
                 construct( type, { id, id } );
              } ),
              "EthIntfConfig" );
   EXPECT_FALSE( construct( type, { id } )->isConst() );

   KivType * dirType = AllEthPhyIntfConfigDir::_fwkType();
   EXPECT_EQ( refused< TypeException >( [ & ] { construct( dirType ); } ), "name" );
   Ptr dir = dirType->newEntity( "made", nullptr );
   EXPECT_EQ( dir->fwkType(), dirType );
   EXPECT_EQ( dir->name(), "made" );
   EXPECT_EQ( type->newEntity( "made", nullptr ), nullptr );

   globalDir()->entryIs( dir );
   Ptr found = dirType->genericIf( wrap( dir )->strRep(), true );
   EXPECT_EQ( found->voidPtrIs( dirType ), static_cast< PtrInterface * >( dir.get() ) );
   EXPECT_TRUE( found->isConst() );
   EXPECT_EQ( type->genericIf( "'none'", false )->strRep(), "None" );
   EXPECT_EQ( errorOf( [ & ] { type->genericIf( "'made'", false ); } ),
              "cannot convert 'made' to EthIntfConfig" );
   EXPECT_EQ( errorOf( [ & ] { dirType->genericIf( "'made' x", false ); } ),
              "junk at column 6 deserializing 'made' x" );
   globalDir()->entryDel( "made" );

   EXPECT_EQ( typeOf< void >()->genericIf( static_cast< void * >( nullptr ), false ), nullptr );
}

TEST( Reflection, setsAttributesFromTexts ) {
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   Ptr any = wrap( port );
   auto set = [ & ]( char const * name, char const * text ) {
      write( *any, name, any->type()->attr( name )->type->genericIf( text, false ) );
   };
   set( "l2Mtu", "9214" );
   set( "linkModeLocal", "'linkModeForced10GbpsFull'" );
   EXPECT_EQ( port->l2Mtu(), 9214 );
   EXPECT_EQ( port->linkModeLocal(), linkModeForced10GbpsFull );
   EXPECT_EQ( errorOf( [ & ] { set( "linkModeLocal", "'fast'" ); } ), "EthLinkMode" );
   EXPECT_EQ( errorOf< TypeException >( [ & ] { write( *any, "l2Mtu", wrap( true ) ); } ),
              "l2Mtu takes a U32, not a bool" );
}

// What threads have in common all the same are the descriptors of types and attributes, with their
// names, and the global directory, in which each has a tree of its own.
TEST( Reflection, worksInThreadsThatShareNoObject ) {
   static constinit KivType * descriptor = nullptr;
   TypeInfo const unlisted{
      .name = "Unlisted", .kind = TypeInfo::builtin, .size = 0, .descriptor = &descriptor };
   auto setAndRead = [ & ]( U32 mtu, Ptr< AllEthIntfCounterDir > const & counters ) {
      EXPECT_EQ( unlisted.type()->name(), "Unlisted" ); // described at its first use
      Ptr status = new EthPhyIntfStatus( "Ethernet1", nullptr, 1, {}, 0 );
      status->counterIs( counters->intfCounterDirIs( "Ethernet1" )->intfCounterIs( "current" ) );
      for( int i = 0; i < 5000; ++i ) {
         Ptr port = new EthPhyIntfConfig( "Ethernet1" );
         Ptr any = wrap( port );
         Ptr type = any->type()->attr( "l2Mtu" )->type;
         write( *any, "l2Mtu", type->genericIf( std::to_string( mtu + i ), false ) );
         EXPECT_EQ( port->l2Mtu(), mtu + i );
         for( auto const & attribute : any->type()->attributeQ ) Name name = attribute->name;
         typeOf< Ptr< EthPhyIntfConfig > >()->genericIf( "'none'", false );
         EXPECT_TRUE( status->counter() );
      }
   };
   std::map< U32, Ptr< AllEthIntfCounterDir > > trees;
   for( U32 mtu : { 1000, 2000, 3000, 4000 } ) {
      trees[ mtu ] = new AllEthIntfCounterDir( std::to_string( mtu ) );
      globalDir()->entryIs( trees[ mtu ] );
   }
   U32 const references = globalDir()->references();
   std::vector< std::jthread > threads;
   for( auto const & [ mtu, counters ] : trees )
      threads.emplace_back( setAndRead, mtu, std::cref( counters ) );
   threads.clear();
   EXPECT_EQ( globalDir()->references(), references );
   for( auto const & [ mtu, counters ] : trees ) globalDir()->entryDel( counters->name() );
}

// Fails where data races are looked for, when a read of the count is one.
TEST( Ptr, isCountedByManyThreadsWhileItsObjectIsReadAndMarked ) {
   VFPtrInterface::enableThreadSafePointers = true;
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   {
      std::vector< std::jthread > threads;
      for( int i = 0; i < 3; ++i )
         threads.emplace_back( [ port ] {
            for( int n = 0; n < 10'000; ++n ) Ptr another = port;
         } );
      for( int n = 0; n < 10'000; ++n ) {
         EXPECT_GE( port->references(), 1 );
         port->kivMarkedForDeletionIs( n % 2 == 0 );
         EXPECT_EQ( port->kivMarkedForDeletion(), n % 2 == 0 );
      }
   }
   EXPECT_EQ( port->references(), 1 );
   VFPtrInterface::enableThreadSafePointers = false;
}

// Some are only made by what owns them, some not from a name alone.
TEST( Reflection, constructsWhatCallersMayMake ) {
   std::set< std::string_view > notFromArguments, notFromNames;
   for( KivType * type : typesOfKind( TypeInfo::entity ) ) {
      GenericIfList arguments;
      for( Argument const & a : type->info.arguments ) {
         if( *a.type == typeInfo< Name > ) arguments.push_back( wrap( Name( "made" ) ) );
         else if( a.type->kind == TypeInfo::entity ) arguments.push_back( nullptr );
         else arguments.push_back( defaultOf( a.type->type() ) );
      }
      if( !construct( type, arguments ) ) notFromArguments.insert( type->info.name );
      bool isNamed = *type->info.arguments[ 0 ].type == typeInfo< Name > && arguments.size() == 1;
      if( isNamed && !type->newEntity( "made" ) ) notFromNames.insert( type->info.name );
   }
   EXPECT_THAT( notFromArguments,
                UnorderedElementsAre( "Interface::EthIntfStatus", "Interface::EthIntfStatusLocal",
                                      "Interface::EthPhyIntfStatusLocal",
                                      "Interface::EthPhyIntfConfig", "Interface::XcvrModeConfig",
                                      "Interface::PeerIntfStatus", "Interface::EthIntfCapabilities",
                                      "Errdisable::CauseIntfStatus", "LinkFlap::ProfileConfig",
                                      "LinkFlap::IntfConfig" ) );
   EXPECT_THAT( notFromNames, UnorderedElementsAre( "Interface::EthIntfCounter",
                                                    "Interface::ManagedIntfStatusDir" ) );
}

TEST( Reflection, runsOperationsAlsoOnConstEntities ) {
   Ptr port = new EthPhyIntfConfig( "Ethernet1" );
   Ptr constPort = port->fwkType()->genericIf_( port.get(), true );
   port->advertisedModesConfiguredLocalIs( true );
   auto clear = [ & ]( Ptr< GenericIf > arguments, unsigned op = Op::read ) {
      return [ =, id = constPort->attributeId( "doClearAdvertisedModes" ) ] {
         return constPort->attributeOp( { id, op }, arguments );
      };
   };
   EXPECT_EQ( refused< TypeException >( clear( {} ) ), "Kiv::GenericIf::List_" );
   EXPECT_EQ( refused< TypeException >( clear( constPort ) ), "Kiv::GenericIf::List_" );
   EXPECT_EQ( refused< UnknownArgException >( clear( GenericIf::List_( { constPort } ) ) ),
              "doClearAdvertisedModes" );
   EXPECT_EQ( refused< OpNotSupportedException >( clear( GenericIf::List_( {} ), Op::count ) ),
              "doClearAdvertisedModes" );
   EXPECT_TRUE( port->advertisedModesConfiguredLocal() );
   EXPECT_EQ( clear( GenericIf::List_( {} ) )(), nullptr );
   EXPECT_FALSE( port->advertisedModesConfiguredLocal() );
}

} // namespace
