// The errors of the framework. what() is the whole text; throwing leaves everything as it was.
#pragma once

#include <exception>
#include <string>
#include <string_view>

namespace Kiv {

class Exception : public std::exception {
public:
   explicit Exception( std::string text ) : text_( std::move( text ) ) {}
   char const * what() const noexcept override { return text_.c_str(); }
   // Adds where it has happened, for who only sees the text.
   void add( std::string_view more ) { text_ += more; }

private:
   std::string text_;
};

struct RangeException : Exception {
   using Exception::Exception;
};
struct NameInUseException : Exception {
   using Exception::Exception;
};
struct InternalException : Exception {
   using Exception::Exception;
};

[[noreturn]] void throwRangeException( std::string_view text );
[[noreturn]] void throwInternalException( std::string_view text );

// A precondition that the calling code has broken: prints its text and stops the process.
[[noreturn]] void assertionFailed( char const * condition, char const * where );

} // namespace Kiv
