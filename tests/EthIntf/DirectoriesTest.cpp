// The directories that hold interfaces by their identifiers. What they have in common is tried on
// all of them by reflection, the names of the operations on one for each template.
#include "../attrlog/Link.h"
#include "../kiv/Recorder.h"
#include "../kiv/Reflect.h"

#include <EthIntfCapabilities.h>

#include <gmock/gmock.h>

using namespace Interface;
using namespace Kiv;
using NboAttrLog::Link;
using Ostel::IntfId;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

auto directories( Holds holds ) {
   auto all = typesOfKind( TypeInfo::entity );
   std::erase_if( all, [ = ]( KivType * type ) {
      Attribute const * members = type->info.attribute( type->info.defaultCollection );
      return !members || members->holds != holds || members->keyName != "intfId";
   } );
   return testing::ValuesIn( all );
}

struct Directory : testing::TestWithParam< KivType * > {
   TypeInfo const & type = GetParam()->info;
   Attribute const & attribute = *type.attribute( type.defaultCollection );
   TypeInfo const & memberType = *attribute.type;
   bool const owns = attribute.owns();
   Ptr< Entity > dir = make( type, { wrap( Name( "dir" ) ) } );
   Ptr< GenericIf > reflected = wrap( dir );
   Ptr< Recorder > observer = new Recorder( dir );
   Ptr< GenericIf > const key = wrap( IntfId( "Ethernet7" ) );
   std::string const change = std::string( attribute.name ) + "['Ethernet7']";
   U64 next = 2;

   static Ptr< Entity > make( TypeInfo const & type, GenericIfList const & arguments ) {
      return valueOf< Ptr< Entity > >( *type.construct( arguments ) );
   }
   // The constructor arguments of a member, each with a value of its own.
   GenericIfList argumentsFor( Ptr< GenericIf > const & key ) {
      GenericIfList all{ key };
      while( all.size() < memberType.arguments.size() )
         all.push_back( filled( memberType.arguments[ all.size() ].type->type(), next ) );
      return all;
   }
   Ptr< GenericIf > op( unsigned op, Ptr< GenericIf const > const & key,
                        Ptr< GenericIf > const & value = {} ) {
      return reflected->attributeOp( { attribute.id, op }, key, value );
   }
   Ptr< Entity > member( Ptr< GenericIf const > const & key ) {
      Ptr found = op( Op::read, key );
      return found ? valueOf< Ptr< Entity > >( *found ) : nullptr;
   }
   void replicate();
   void insert( GenericIfList const & arguments ) {
      op( Op::write, {},
          owns ? GenericIf::List_( arguments ) : wrap( make( memberType, arguments ) ) );
   }
};

struct OwningDirectory : Directory {};
struct ReferringDirectory : Directory {};

TEST_P( OwningDirectory, findsOrMakesItsMembers ) {
   GenericIfList const arguments = argumentsFor( key );
   insert( arguments );
   Ptr made = member( key );
   ASSERT_TRUE( made );
   EXPECT_EQ( made->parent(), dir );
   EXPECT_EQ( made->parentAttrId(), attribute.id );
   insert( arguments );
   EXPECT_EQ( member( key ), made );

   // of all arguments that differ, the first is named
   GenericIfList other = argumentsFor( key );
   for( std::size_t i = arguments.size(); --i; ) {
      GenericIfList wanted = arguments;
      std::copy( other.begin() + i, other.end(), wanted.begin() + i );
      std::string name( memberType.arguments[ i ].name );
      EXPECT_THAT( errorOf< NameInUseException >( [ & ] { insert( wanted ); } ),
                   testing::HasSubstr( " attribute _" + name + " has a different value of " ) );
   }
   EXPECT_EQ( member( key ), made );
   EXPECT_THAT( observer->take(), ElementsAre( change ) );

   EXPECT_EQ( valueOf< Ptr< Entity > >( *op( Op::del, key ) ), made );
   EXPECT_EQ( made->parent(), nullptr );
   EXPECT_EQ( op( Op::del, key ), nullptr );
   EXPECT_THAT( observer->take(), ElementsAre( change ) );
}

TEST_P( ReferringDirectory, holdsMembersOfOthers ) {
   Ptr home = ethPhyIntfConfigDirFactory( "home" );
   Ptr first = make( memberType, argumentsFor( key ) ),
       second = make( memberType, argumentsFor( key ) );
   first->parentIs( home.get() );
   for( auto const & entity : { first, first, second, first } ) {
      EXPECT_EQ( op( Op::write, {}, wrap( entity ) ), nullptr );
      EXPECT_EQ( member( key ), entity );
   }
   EXPECT_THAT( observer->take(), ElementsAre( change, change, change ) );
   EXPECT_EQ( errorOf( [ & ] { op( Op::write, {}, {} ); } ),
              "null _" + std::string( attribute.name ) + " parameter to mutator for " +
                 std::string( type.name ) + "::" + std::string( attribute.name ) +
                 " not allowed\"" );
   EXPECT_EQ( valueOf< Ptr< Entity > >( *op( Op::del, key ) ), first );
   EXPECT_EQ( first->parent(), home );
   EXPECT_EQ( op( Op::del, key ), nullptr );
   EXPECT_THAT( observer->take(), ElementsAre( change ) );
   first->parentIs( nullptr );
}

void Directory::replicate() {
   Link link;
   Ptr< Entity > copy;
   link[ Link::b ].onEntity = [ & ]( Ptr< Entity > const & offered ) {
      if( &offered->info() == &type ) copy = offered;
   };
   auto difference = [ & ] {
      link.drain();
      return copy ? NboAttrLog::Comparison()( *dir, *copy ) : "nothing has arrived";
   };
   insert( argumentsFor( key ) );
   link[ Link::a ].mount( dir );
   EXPECT_EQ( difference(), "" );

   // in both directions
   insert( argumentsFor( wrap( IntfId( "Ethernet8" ) ) ) );
   op( Op::del, key );
   EXPECT_EQ( difference(), "" );
   Ptr last = member( wrap( IntfId( "Ethernet8" ) ) );
   last->isNondestructingIs( true );
   EXPECT_EQ( difference(), "" );
   last->isNondestructingIs( false );
   wrap( copy )->attributeOp( { attribute.id, Op::del }, wrap( IntfId( "Ethernet8" ) ) );
   EXPECT_EQ( difference(), "" );
   EXPECT_EQ( valueOf< U32 >( *op( Op::count, {} ) ), 0 );
}

TEST_P( OwningDirectory, replicates ) { replicate(); }
TEST_P( ReferringDirectory, replicates ) { replicate(); }

INSTANTIATE_TEST_SUITE_P( all, OwningDirectory, directories( Holds::members ), TypeName() );
INSTANTIATE_TEST_SUITE_P( all, ReferringDirectory, directories( Holds::references ), TypeName() );

// --- by name

TEST( Directories, ofPeersNameTheArgumentThatDiffers ) {
   Ptr dir = peerIntfStatusDirFactory( "peers" );
   Ptr observer = new Recorder( dir );
   Ptr config = ethIntfConfigFactory( "Ethernet1" );
   Ptr peer = dir->intfStatusIs( "Ethernet1", nullptr, 3 );
   EXPECT_EQ( dir->intfStatusIs( "Ethernet1", nullptr, 3 ), peer );
   EXPECT_EQ( errorOf< NameInUseException >( [ & ] { dir->intfStatusIs( "Ethernet1", {}, 4 ); } ),
              "Reinstantiating the entity with name 'Ethernet1' where constructor parameter "
              "attribute _genId has a different value of 4 than the current value of 3 not "
              "allowed" );
   EXPECT_THAT(
      errorOf< NameInUseException >( [ & ] { dir->intfStatusIs( "Ethernet1", config, 4 ); } ),
      testing::HasSubstr( "_defaultConfig" ) );
   EXPECT_EQ( errorOf< NameInUseException >( [ & ] { dir->intfStatusNew( "Ethernet1", {}, 3 ); } ),
              "'Ethernet1'" );
   EXPECT_EQ( dir->newIntfStatus( "Ethernet2", config, 5 )->defaultConfig(), config );
   EXPECT_THAT( observer->take(), ElementsAre( "intfStatus['Ethernet1']" ) );
   dir->intfStatusNew( "Ethernet3", nullptr, 0 );
   dir->intfStatusNotify( "Ethernet4" );
   EXPECT_THAT( observer->take(),
                ElementsAre( "intfStatus['Ethernet3']", "intfStatus['Ethernet4']" ) );
   EXPECT_EQ( dir->intfStatusDel( "Ethernet1" ), peer );
   dir->intfStatusDelAll();
   EXPECT_EQ( observer->take().size(), 3 );
   EXPECT_EQ( dir->intfStatus().size(), 0 );
}

TEST( Directories, ofLocalStatesOwnOrRefer ) {
   struct Watcher : EthPhyIntfStatusLocalDir::NotifieeConst {
      void onIntfStatusLocal( IntfId id ) override { heard.push_back( id ); }
      std::vector< IntfId > heard;
   };
   Ptr own = ethPhyIntfStatusLocalDirFactory( "own" );
   Ptr watcher = new Watcher;
   watcher->notifierIs( own );
   Ptr state = own->intfStatusLocalIs( "Ethernet1" );
   EXPECT_EQ( own->newIntfStatusLocal( "Ethernet1" ), state );
   EXPECT_THAT( watcher->heard, ElementsAre( IntfId( "Ethernet1" ) ) );

   Ptr all = ethIntfStatusLocalDirFactory( "all" );
   all->intfStatusLocalNew( state );
   EXPECT_EQ( errorOf< NameInUseException >( [ & ] { all->intfStatusLocalNew( state ); } ),
              "'Ethernet1'" );
   EXPECT_EQ( all->intfStatusLocal( "Ethernet1" ), state );
   EXPECT_EQ( state->parent(), own );
   EXPECT_EQ( all->intfStatusLocalDel( all->intfStatusLocal().begin() ), state );
   all->newIntfStatusLocal( state );
   all->intfStatusLocalDelAll();
   EXPECT_EQ( all->intfStatusLocal().size(), 0 );
}

} // namespace
