#pragma once

#include <cstddef>
#include <source_location>
#include <stdexcept>
#include <string_view>

namespace qv_base {

// Ends the program because it broke one of its own rules; never the answer to bad input. The text goes to the handler
// and to standard error, and the exit status is 3. Destructors do not run: the state they would tidy up is in doubt.
[[noreturn]] void fatal(std::string_view text, std::source_location where = std::source_location::current());

// Is called with the message before the program ends, on the thread that failed. The session log installs one. A
// failure inside the handler ends the program at once.
using FatalHandler = void (*)(std::string_view message);
void set_fatal_handler(FatalHandler handler);

// From then on an exception that nobody catches ends the program as fatal() does, with its own words as the message.
void end_on_uncaught_exceptions();

// While one of these lives, fatal() throws FatalError instead, on every thread: a test can look at a broken invariant.
class FatalThrows {
public:
    FatalThrows();
    ~FatalThrows();
    FatalThrows(const FatalThrows&) = delete;
    FatalThrows& operator=(const FatalThrows&) = delete;
};

struct FatalError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

[[noreturn]] void fatal_index(std::string_view what, std::size_t index, std::size_t size, std::source_location where);

// container[index], checked. `what` names the elements in the message: "gear 9 of 6".
template <typename Container>
decltype(auto) at(Container&& container, std::size_t index, std::string_view what,
                  std::source_location where = std::source_location::current()) {
    if (index >= container.size()) fatal_index(what, index, container.size(), where);
    return container[index];
}

}  // namespace qv_base
