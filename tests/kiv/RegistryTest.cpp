// Compares what the library registers with registry.txt, which describes all its types as tools see
// them: a block for each, in the order of the modules. A type that is not described fails with the
// lines to add.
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
   std::ostringstream content;
   content << in.rdbuf();
   return content.str();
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
   std::erase_if( types, []( Described const & d ) {
      EXPECT_TRUE( d.type ) << "No module registers " << d.name;
      return !d.type;
   } );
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
   for( Described const & d : describedTypes() ) {
      EXPECT_EQ( d.text, describe( *d.type ) ); // in this order, a "+" marks what to add
      EXPECT_EQ( d.type->info.type(), d.type );
      EXPECT_EQ( d.type->size, d.type->info.size );
      EXPECT_EQ( std::ranges::count( IntrospectionReactor::global()->types, d.type ), 1 ) << d.name;
      std::set< Name > names;
      for( auto const & a : d.type->attributeQ )
         EXPECT_TRUE( names.insert( a->name ).second ) << d.name << "::" << a->name;
      if( KivType * base = d.type->base ) {
         for( auto const & a : base->attributeQ )
            EXPECT_TRUE( names.contains( a->name ) ) << d.name << "::" << a->name;
      }
   }
   EXPECT_EQ( KivType::typeNode( "Interface::EthLinkMode" ), Interface::_fwkType_EthLinkMode() );
   EXPECT_EQ( KivType::typeNode( "Interface::EthStatistics" ),
              Interface::EthStatistics::_fwkType() );
}

TEST( Registry, aBaseHasTheTypesOfEachModuleByName ) {
   auto const & derived = Entity::_fwkType()->derivedTypes;
   auto wrongWay = std::ranges::adjacent_find( derived, []( KivType * a, KivType * b ) {
      return a->info.registerModule == b->info.registerModule && a->info.name > b->info.name;
   } );
   EXPECT_EQ( wrongWay, derived.end() ) << ( *wrongWay )->info.name;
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
std::string expectedNames( std::vector< Described > const & types ) {
   std::string all;
   auto align = [ & ]( std::string const & name ) {
      std::size_t n = name.size() >= 31 ? 32 : name.size() == 30 ? 4 : 1;
      all.resize( ( all.size() + n - 1 ) / n * n );
   };
   for( auto first = types.begin(); first != types.end(); ) {
      auto last = std::find_if( first, types.end(), [ & ]( Described const & d ) {
         return d.type->info.registerModule != first->type->info.registerModule;
      } );
      for( auto d = last; d != first; ) align( ( --d )->name );
      for( auto d = last; d != first; ) {
         align( ( --d )->name );
         all += d->name + '\0';
      }
      first = last;
   }
   return all;
}

TEST( Registry, libraryFileListsTheDescribedTypes ) {
   Section section = typeNames();
   EXPECT_EQ( section.header.sh_addralign, 32 );
   EXPECT_TRUE( section.header.sh_flags & SHF_WRITE );

   std::vector< Described > const types = describedTypes();
   std::istringstream names( section.bytes );
   for( std::string name; std::getline( names, name, '\0' ); )
      if( !name.empty() && !std::ranges::count( types, name, &Described::name ) )
         ADD_FAILURE() << "Add these lines to tests/registry.txt:\n\n"
                       << describe( *KivType::typeNode( name ) );
   if( HasFailure() ) return;
   EXPECT_EQ( section.bytes, expectedNames( types ) )
      << "Does registry.txt have the types in the order of their modules' lists?";
}

} // namespace
