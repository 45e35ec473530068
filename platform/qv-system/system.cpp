/*
 * Answers questions about the process with the Windows API or with POSIX and glibc calls, behind
 * the same functions. On Windows, arguments and variables pass through narrow() from UTF-16 to
 * UTF-8, and the lookup of one variable searches the full list. On Linux their bytes stay as they
 * are. There, arguments() and outlive_console() also change the standard streams: the first must
 * run before other files are opened, and after the second a saved copy of the old stdout or stderr
 * pointer still leads to the old stream.
 */
#include "qv-system/system.hpp"

#include <immintrin.h>

#include <array>
#include <cstdlib>

#include "qv-base/text.hpp"

#ifdef _WIN32
#include <windows.h>
// Needs the definitions of windows.h.
#include <shellapi.h>
#else
#include <execinfo.h>
#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#endif

namespace qv_system {

void pause_hint() {
    _mm_pause();
}

#ifdef _WIN32

static std::string narrow(const wchar_t* text) {
    const int size = WideCharToMultiByte(CP_UTF8, 0, text, -1, nullptr, 0, nullptr, nullptr);
    if (size <= 0) return {};
    std::string narrowed(static_cast<std::size_t>(size - 1), '\0');  // the size counts the closing zero
    // Writes one byte more than the string's length: for "abc" the size is 4, and the fourth byte,
    // a zero, falls on the string's own closing zero.
    WideCharToMultiByte(CP_UTF8, 0, text, -1, narrowed.data(), size, nullptr, nullptr);
    return narrowed;
}

std::vector<std::string> arguments(int, char**) {
    SetConsoleOutputCP(CP_UTF8);
    int count = 0;
    wchar_t** wide = CommandLineToArgvW(GetCommandLineW(), &count);
    std::vector<std::string> texts;
    for (int i = 1; i < count; ++i) texts.push_back(narrow(wide[i]));
    LocalFree(wide);
    return texts;
}

void outlive_console() {}  // the system ends the program with its console

std::optional<std::filesystem::path> executable_path() {
    std::wstring path(32768, L'\0');  // the longest that the system knows
    const auto size = GetModuleFileNameW(nullptr, path.data(), static_cast<DWORD>(path.size()));
    // A full buffer means that the path was cut off, which is as useless as a failure.
    if (size == 0 || size == path.size()) return {};
    path.resize(size);
    return path;
}

std::vector<std::pair<std::string, std::string>> environment_variables() {
    std::vector<std::pair<std::string, std::string>> variables;
    wchar_t* block = GetEnvironmentStringsW();
    // The entries follow each other, each closed by a zero, and an empty one ends the block.
    for (const wchar_t* entry = block; entry && *entry; entry += std::wcslen(entry) + 1) {
        const auto text = narrow(entry);
        // The search skips the first character, so "=C:=C:\games" gives the name "=C:" and the
        // value "C:\games".
        const auto equals = text.find('=', 1);  // the system's own entries begin with "="
        if (equals != text.npos) variables.emplace_back(text.substr(0, equals), text.substr(equals + 1));
    }
    if (block) FreeEnvironmentStringsW(block);
    return variables;
}

std::optional<std::string> environment(const std::string& name) {
    for (auto& [key, value] : environment_variables()) {
        // Windows ignores case in these names: "Path" answers for "PATH". The list is a copy made
        // for this call, so the value can be moved out of it.
        if (qv_base::equal_ignoring_case(key, name)) return std::move(value);
    }
    return {};
}

const char* operating_system() {
    return "windows";
}

std::string back_trace() {
    std::array<void*, 64> calls{};
    const auto count = CaptureStackBackTrace(1, static_cast<DWORD>(calls.size()), calls.data(), nullptr);
    const auto base = reinterpret_cast<std::uintptr_t>(GetModuleHandleW(nullptr));
    std::string trace;
    for (unsigned i = 0; i < count; ++i) {
        std::array<char, 40> line{};
        std::snprintf(line.data(), line.size(), "%2u: program + %#llx\n", i,
                      static_cast<unsigned long long>(reinterpret_cast<std::uintptr_t>(calls[i]) - base));
        trace += line.data();
    }
    return trace;
}

#else

// Else the first files that the program opens would take the places of closed streams, and get what it prints.
static void fill_closed_streams() {
    // open() takes the lowest free number, so each turn fills one gap. With only 1 closed, the
    // first turn gets 1 and the second gets 3, which ends the loop and is closed again.
    int file = 0;
    while (file >= 0 && file <= STDERR_FILENO) file = open("/dev/null", O_RDWR);
    if (file >= 0) close(file);
}

std::vector<std::string> arguments(int count, char** values) {
    fill_closed_streams();
    return count > 0 ? std::vector<std::string>(values + 1, values + count) : std::vector<std::string>();
}

// A stream on the same file whose writing never fails, as far as the program can tell.
template <int file>
static FILE* lossy_stream(int buffering) {
    // It captures nothing, so it converts to the plain function pointer that fopencookie takes.
    // That is why the file is a template parameter. A short write goes on from the byte it
    // reached; a failed one drops the rest, yet the full size is returned, so stdio sees no error.
    const auto write_what_goes = [](void*, const char* bytes, std::size_t size) {
        for (std::size_t done = 0; done < size;) {
            const auto written = write(file, bytes + done, size - done);
            if (written <= 0) break;
            done += static_cast<std::size_t>(written);
        }
        return static_cast<ssize_t>(size);
    };
    FILE* stream =
        fopencookie(nullptr, "w", {.read = nullptr, .write = write_what_goes, .seek = nullptr, .close = nullptr});
    if (stream) std::setvbuf(stream, nullptr, buffering, BUFSIZ);
    return stream;
}

void outlive_console() {
    // Else a write to a closed pipe would end the program before the lossy stream could ignore the
    // error.
    std::signal(SIGPIPE, SIG_IGN);
    // What the old streams still hold has to go out before the new ones print, or the order would
    // be lost.
    std::fflush(nullptr);
    if (FILE* stream = lossy_stream<STDOUT_FILENO>(isatty(STDOUT_FILENO) ? _IOLBF : _IOFBF)) stdout = stream;
    if (FILE* stream = lossy_stream<STDERR_FILENO>(_IONBF)) stderr = stream;
}

std::optional<std::filesystem::path> executable_path() {
    std::error_code error;
    auto path = std::filesystem::read_symlink("/proc/self/exe", error);
    if (error) return {};
    return path;
}

std::vector<std::pair<std::string, std::string>> environment_variables() {
    std::vector<std::pair<std::string, std::string>> variables;
    for (char** entry = environ; entry && *entry; ++entry) {
        const std::string_view text = *entry;
        const auto equals = text.find('=');
        if (equals != text.npos) variables.emplace_back(text.substr(0, equals), text.substr(equals + 1));
    }
    return variables;
}

std::optional<std::string> environment(const std::string& name) {
    const char* value = std::getenv(name.c_str());
    if (!value) return {};
    return value;
}

const char* operating_system() {
    return "linux";
}

std::string back_trace() {
    std::array<void*, 64> calls{};
    const int count = backtrace(calls.data(), static_cast<int>(calls.size()));
    char** names = backtrace_symbols(calls.data(), count);
    std::string trace;
    // Starts at 1 to leave out this function. The names are one allocation, so a single free
    // releases them all.
    for (int i = 1; names && i < count; ++i) trace += std::string(names[i]) + "\n";
    std::free(names);
    return trace;
}

#endif

}  // namespace qv_system
