#include "qv-base/files.hpp"

#include <fcntl.h>
#include <fmt/format.h>

#ifdef _WIN32
#include <io.h>
#else
#include <unistd.h>
#endif

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <fstream>
#include <random>
#include <ranges>
#include <thread>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_base {

namespace fs = std::filesystem;

fs::path path_from_utf8(std::string_view text) {
    // Where paths are bytes, any bytes name a file. Elsewhere only valid text can be converted.
    if constexpr (std::is_same_v<fs::path::value_type, char>) {
        return fs::path(text);
    } else {
        const std::string valid = repair_utf8(text);
        return fs::path(std::u8string(valid.begin(), valid.end()));
    }
}

std::string utf8_from_path(const fs::path& path) {
    const std::u8string text = path.u8string();
    return {text.begin(), text.end()};
}

std::string describe(const fs::path& path, const std::error_code& error) {
    return utf8_from_path(path) + ": " + error.message();
}

std::error_code last_error() {
    return errno != 0 ? std::error_code(errno, std::generic_category()) : std::make_error_code(std::errc::io_error);
}

namespace {

// Repeats what fails, for a second. Windows refuses a file for a moment while another program reads or replaces it, be
// it a virus scanner; elsewhere an error is final.
template <typename Action>
std::error_code patiently(const Action& action) {
#ifdef _WIN32
    constexpr int most_repeats = 200;
#else
    constexpr int most_repeats = 0;
#endif
    constexpr std::chrono::milliseconds pause(5);
    std::error_code error = action();
    for (int i = 0; i < most_repeats && error && error != std::errc::no_such_file_or_directory; ++i) {
        std::this_thread::sleep_for(pause);
        error = action();
    }
    return error;
}

}  // namespace

std::expected<std::vector<std::uint8_t>, std::error_code> read_file(const fs::path& path) {
    std::error_code ignored;
    if (fs::is_directory(path, ignored)) return std::unexpected(std::make_error_code(std::errc::is_a_directory));

    std::ifstream file;
    const std::error_code refusal = patiently([&] {
        errno = 0;
        file.open(path, std::ios::binary | std::ios::ate);
        return file ? std::error_code() : last_error();
    });
    if (refusal) return std::unexpected(refusal);
    // Asked of the open file: another one may take its name at any moment.
    const std::streamoff size = file.tellg();
    if (size < 0) return std::unexpected(last_error());
    std::vector<std::uint8_t> bytes(static_cast<std::size_t>(size));
    file.seekg(0);
    if (!file.read(reinterpret_cast<char*>(bytes.data()), size)) return std::unexpected(last_error());
    return bytes;
}

fs::path behind_links(fs::path path) {
    std::error_code error;
    constexpr int longest_chain = 40;  // what the system itself follows
    for (int i = 0; i < longest_chain && fs::is_symlink(fs::symlink_status(path, error)); ++i) {
        const fs::path target = fs::read_symlink(path, error);
        if (error) break;
        path = path.parent_path() / target;
    }
    return path;
}

namespace {

// The standard library cannot wait until a file's content is on the disk.
#ifdef _WIN32
int open_again(const fs::path& path) {
    return _wopen(path.c_str(), _O_RDWR);
}
int flush(int file) {
    return _commit(file);
}
#else
int open_again(const fs::path& path) {
    return open(path.c_str(), O_RDONLY | O_CLOEXEC);
}
int flush(int file) {
    return fsync(file);
}
#endif

std::error_code flush_to_disk(const fs::path& path) {
    errno = 0;
    const int file = open_again(path);
    if (file < 0) return last_error();
    const std::error_code error = flush(file) == 0 ? std::error_code() : last_error();
    close(file);
    const bool is_unknown_here = error == std::errc::invalid_argument || error == std::errc::function_not_supported;
    return is_unknown_here ? std::error_code() : error;  // some file systems have no such wait
}

std::error_code write_directly(const fs::path& path, std::span<const std::uint8_t> bytes) {
    errno = 0;
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    file.close();
    return file ? std::error_code() : last_error();
}

// Until all is written, files are called "career.ini.0123abcd.part".
constexpr std::string_view unfinished = ".part";
constexpr std::size_t number_digits = 8;

// Programs that were killed while they wrote this file have left theirs behind. A young one may still be written.
void remove_abandoned(const fs::path& path) {
    constexpr auto longest_write = std::chrono::hours(1);
    const std::string start = utf8_from_path(path.filename()) + '.';
    const fs::path folder = path.has_parent_path() ? path.parent_path() : ".";
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        const std::string name = utf8_from_path(entry->path().filename());
        const bool has_its_length = name.size() == start.size() + number_digits + unfinished.size();
        if (!has_its_length || !name.starts_with(start) || !name.ends_with(unfinished)) continue;
        if (!parse_hex_u32(std::string_view(name).substr(start.size(), number_digits))) continue;  // somebody else's
        std::error_code failure;
        const auto begun = entry->last_write_time(failure);
        if (!failure && fs::file_time_type::clock::now() - begun > longest_write) fs::remove(entry->path(), failure);
    }
}

std::error_code replace_file(const fs::path& path, std::span<const std::uint8_t> bytes) {
    remove_abandoned(path);
    // A name of its own for each write: another program may store the same file at this moment.
    fs::path written = path;
    written += fmt::format(".{:0{}x}{}", std::random_device()(), number_digits, unfinished);

    std::error_code error = write_directly(written, bytes);
    // First, else a power cut could leave the name without the content.
    if (!error) error = patiently([&] { return flush_to_disk(written); });
    if (!error) {
        error = patiently([&] {
            std::error_code refusal;
            fs::rename(written, path, refusal);
            return refusal;
        });
    }
    std::error_code ignored;
    if (error) fs::remove(written, ignored);
    return error;
}

}  // namespace

std::expected<void, std::error_code> write_file(const fs::path& path, std::span<const std::uint8_t> bytes) {
    // A pipe or a device (/dev/stdout) has no content to keep and must stay what it is. Its link may name no real path.
    std::error_code ignored;
    const fs::file_status existing = fs::status(path, ignored);
    const bool is_kept = fs::exists(existing) && !fs::is_regular_file(existing);
    if (const auto error = is_kept ? write_directly(path, bytes) : replace_file(behind_links(path), bytes)) {
        return std::unexpected(error);
    }
    return {};
}

namespace {

// Only names that the folder lists are found, so ".." or a drive letter leads nowhere. Of several that differ in case
// alone, the first in alphabetical order counts: the order of a listing is left to chance.
std::optional<fs::path> find_entry(const fs::path& folder, std::string_view name) {
    std::optional<fs::path> found;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        const std::string candidate = utf8_from_path(entry->path().filename());
        if (candidate == name) return entry->path();
        if (equal_ignoring_case(candidate, name) && (!found || entry->path() < *found)) found = entry->path();
    }
    return found;
}

}  // namespace

std::optional<fs::path> find_ignoring_case(const fs::path& folder, std::string_view name) {
    std::string slashed(name);
    std::ranges::replace(slashed, '\\', '/');
    if (slashed.empty() || slashed.starts_with('/')) return std::nullopt;

    fs::path place = folder;
    for (const auto part : std::views::split(slashed, '/')) {
        if (part.empty()) continue;
        const auto entry = find_entry(place, std::string_view(part.begin(), part.end()));
        if (!entry) return std::nullopt;
        place = *entry;
    }
    return place;
}

}  // namespace qv_base
