// Compares what the library registers with registry.txt, which describes the finished model: a
// block for each type, in the order of the library's modules. Types that do not exist yet are
// passed over.
#include "Reflect.h"

#include <EthIntf.h>

#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <link.h>
#include <set>
#include <sstream>

using namespace Kiv;

namespace {

std::string contentOf( std::filesystem::path const & file ) {
   std::ifstream in( file, std::ios::binary );
   EXPECT_TRUE( in ) << file;
   return { std::istreambuf_iterator( in ), {} };
}

struct Described {
   std::string name, text;
   KivType * type = KivType::typeNode( name );
};

std::vector< Described > describedTypes() {
   std::vector< Described > types;
   std::istringstream lines(
      contentOf( std::filesystem::path( __FILE__ ).parent_path().parent_path() / "registry.txt" ) );
   for( std::string line; std::getline( lines, line ); ) {
      if( line.empty() ) continue;
      if( line[ 0 ] != ' ' ) types.push_back( { line.substr( 0, line.find( ' ' ) ), "" } );
      types.back().text += line + '\n';
   }
   return types;
}

void printArguments( std::ostream & out, std::vector< KivAttr::ArgumentText > const & arguments ) {
   char const * separator = " ( ";
   for( auto const & a : arguments ) {
      out << separator << a.name << ' ' << a.type;
      separator = ", ";
   }
   if( !arguments.empty() ) out << " )";
}

char const * kindOf( U64 flags ) {
   switch( flags ) {
      case KivType::isValue | KivType::isEnumType | KivType::hasGenericIfSupport:
         return "enumeration";
      case KivType::isValue | KivType::hasGenericIfSupport: return "value";
      case KivType::isEntity | KivType::hasGenericIfSupport: return "entity";
      case KivType::hasGenericIfSupport: return "reactor";
   }
   return "unknown";
}

std::string describe( KivType const & type ) {
   std::ostringstream out;
   out << type.info.name << ' ' << kindOf( type.flags );
   if( type.base ) out << " : " << type.base->info.name;
   printArguments( out, type.constructorArguments );
   if( type.defaultCollection ) out << " default " << type.defaultCollection->name;
   if( type.valAttr ) out << " value " << type.valAttr->name;
   out << '\n';
   for( auto const & a : type.attributeQ ) {
      if( type.base && std::ranges::count( type.base->attributeQ, a ) ) continue;
      out << "   " << a->name << ' ' << a->id << ' ' << a->type->info.name;
      if( a->keyType ) out << "[ " << a->keyType->info.name << " ]";
      out << std::hex << " 0x" << a->flags.word0 << "/0x" << a->flags.word1 << std::dec << ' '
          << a->introspectionFlags.value;
      printArguments( out, a->arguments );
      if( !a->keyName.empty() ) out << " key " << a->keyName;
      out << '\n';
   }
   return out.str();
}

TEST( Registry, typesAreAsDescribed ) {
   int found = 0;
   for( Described const & d : describedTypes() ) {
      if( !d.type ) continue;
      ++found;
      EXPECT_EQ( describe( *d.type ), d.text );
      EXPECT_EQ( d.type->info.type(), d.type );
      EXPECT_EQ( d.type->size, d.type->info.size );
      EXPECT_EQ( std::ranges::count( IntrospectionReactor::global()->types, d.type ), 1 ) << d.name;
      std::set< Name > names;
      for( auto const & a : d.type->attributeQ )
         EXPECT_TRUE( names.insert( a->name ).second ) << d.name << "::" << a->name;
   }
   EXPECT_GE( found, 38 );
   EXPECT_EQ( KivType::typeNode( "Interface::EthLinkMode" ), Interface::_fwkType_EthLinkMode() );
   EXPECT_EQ( KivType::typeNode( "Interface::EthStatistics" ),
              Interface::EthStatistics::_fwkType() );
}

// --- the names that tools read off the library file

struct Section {
   std::string bytes;
   ElfW( Shdr ) header;
};

Section typeNames() {
   Dl_info library;
   EXPECT_TRUE( dladdr( reinterpret_cast< void * >( kivInitEthIntf ), &library ) );
   std::string file = contentOf( library.dli_fname );
   auto at = [ & ]< class T >( std::size_t offset, T * ) {
      T value;
      std::memcpy( &value, file.data() + offset, sizeof value );
      return value;
   };
   auto elf = at( 0, static_cast< ElfW( Ehdr ) * >( nullptr ) );
   auto header = [ & ]( unsigned i ) {
      return at( elf.e_shoff + i * elf.e_shentsize, static_cast< ElfW( Shdr ) * >( nullptr ) );
   };
   auto names = header( elf.e_shstrndx ).sh_offset;
   for( unsigned i = 0; i < elf.e_shnum; ++i )
      if( auto h = header( i ); file.c_str() + names + h.sh_name == std::string( ".kiv.type" ) )
         return { file.substr( h.sh_offset, h.sh_size ), h };
   ADD_FAILURE() << "no section .kiv.type in " << library.dli_fname;
   return {};
}

// Zero-terminated, the types of a module from the last to the first. A stored size from 32 bytes
// starts on a multiple of 32, one of 31 on a multiple of 4, and each module on the largest of
// these.
std::string expectedNames( std::vector< std::string > const & types ) {
   std::set< std::string > const lastOfModule{ "Interface::PeerIntfStatusDir",
                                               "Errdisable::CauseGroup",
                                               "LinkFlap::Config",
                                               "Ostel::InternalIntfId",
                                               "Interface::EthIntfCapabilitiesDir",
                                               "Interface::AnegCapsResolver",
                                               "Interface::EthDuplex" };
   std::string all;
   auto align = [ & ]( std::size_t n ) { all.resize( ( all.size() + n - 1 ) / n * n ); };
   std::vector< std::string > module;
   for( std::string const & type : types ) {
      if( KivType::typeNode( type ) ) module.insert( module.begin(), type );
      if( !lastOfModule.contains( type ) ) continue;
      auto alignment = []( std::string const & n ) {
         return n.size() >= 31 ? 32 : n.size() == 30 ? 4 : 1;
      };
      for( std::string const & name : module ) align( alignment( name ) );
      for( std::string const & name : module ) {
         align( alignment( name ) );
         all += name + '\0';
      }
      module.clear();
   }
   return all;
}

TEST( Registry, libraryFileListsItsTypes ) {
   std::vector< std::string > types;
   for( Described const & d : describedTypes() ) types.push_back( d.name );
   Section section = typeNames();
   EXPECT_EQ( section.bytes, expectedNames( types ) );
   EXPECT_EQ( section.header.sh_addralign, 32 );
   EXPECT_TRUE( section.header.sh_flags & SHF_WRITE );
}

} // namespace
