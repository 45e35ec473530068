/*
 * Ends the process with a message, whether through fatal() or through an exception that nobody
 * caught. Both ways meet in tell_and_exit, which calls the installed handler, if there is one, and
 * then prints to standard error. While a FatalThrows lives, fatal() throws before it gets there.
 */
#include "qv-base/fatal.hpp"

#include <fmt/format.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <mutex>
#include <string>

namespace qv_base {
namespace {

constexpr int exit_status = 3;

std::atomic<FatalHandler> installed_handler = nullptr;
// A count, not a flag, so that overlapping FatalThrows objects work: throwing stops when the last
// one is gone.
std::atomic<int> throwing = 0;
thread_local std::string message_in_handling;  // empty until this thread fails

[[noreturn]] void print_and_exit(const std::string& message) {
    std::fflush(stdout);
    std::fprintf(stderr, "%s\n", message.c_str());
    std::fflush(stderr);
    // Skips destructors and atexit handlers, and need not write out buffered streams, hence the
    // flushes above.
    std::_Exit(exit_status);
}

[[noreturn]] void tell_and_exit(const std::string& message) {
    // Must come before the lock: a failure inside the handler would otherwise wait for a mutex
    // that its own thread holds.
    if (!message_in_handling.empty()) {
        print_and_exit(message_in_handling + "\nwhile this was being handled: " + message);
    }
    message_in_handling = message;

    // The first thread to fail ends the program; others that fail meanwhile wait here for that end.
    static std::mutex first_failure;
    // Never unlocked, so a second failing thread cannot get past it.
    first_failure.lock();
    if (const FatalHandler handler = installed_handler) {
        try {
            handler(message);
        } catch (...) {
            std::fputs("a failure could not be handled:\n", stderr);
        }
    }
    print_and_exit(message);
}

[[noreturn]] void end_after_exception() {
    try {
        // Rethrowing gives access to the exception's type and words. std::terminate can also be
        // called with no exception active.
        if (const auto exception = std::current_exception()) std::rethrow_exception(exception);
    } catch (const std::exception& exception) {
        tell_and_exit(std::string("uncaught exception: ") + exception.what());
    } catch (...) {
        tell_and_exit("uncaught exception without a message");
    }
    tell_and_exit("the program was terminated");
}

}  // namespace

void fatal(std::string_view text, std::source_location where) {
    if (throwing > 0) throw FatalError(std::string(text));
    const std::string_view path = where.file_name();
    // Keeps the file name alone: "base/x.cpp" gives "x.cpp". Without a separator npos + 1 wraps to
    // 0, which keeps the whole path.
    tell_and_exit(fmt::format("{} ({}:{})", text, path.substr(path.find_last_of("/\\") + 1), where.line()));
}

void end_on_uncaught_exceptions() {
    std::set_terminate(end_after_exception);
}

void set_fatal_handler(FatalHandler handler) {
    installed_handler = handler;
}

FatalThrows::FatalThrows() {
    ++throwing;
}
FatalThrows::~FatalThrows() {
    --throwing;
}

void fatal_index(std::string_view what, std::size_t index, std::size_t size, std::source_location where) {
    fatal(fmt::format("{} {} of {}", what, index, size), where);
}

}  // namespace qv_base
