#include "qv-base/files.hpp"

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <ranges>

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

namespace {

// Streams do not say why they failed; the C library below them does.
std::error_code last_error() {
    return errno != 0 ? std::error_code(errno, std::generic_category()) : std::make_error_code(std::errc::io_error);
}

}  // namespace

std::expected<std::vector<std::uint8_t>, std::error_code> read_file(const fs::path& path) {
    std::error_code error;
    const std::uintmax_t size = fs::file_size(path, error);
    if (error) return std::unexpected(error);

    errno = 0;
    std::ifstream file(path, std::ios::binary);
    std::vector<std::uint8_t> bytes(size);
    if (!file.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(size))) {
        return std::unexpected(last_error());
    }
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

std::expected<void, std::error_code> write_file(const fs::path& named, std::span<const std::uint8_t> bytes) {
    const fs::path path = behind_links(named);
    // A pipe or a device (/dev/stdout) has no content to keep and must stay what it is.
    std::error_code ignored;
    const fs::file_status existing = fs::status(path, ignored);
    const bool in_place = fs::exists(existing) && !fs::is_regular_file(existing);
    fs::path written = path;
    if (!in_place) written += ".new";

    errno = 0;
    std::ofstream file(written, std::ios::binary);
    if (!file) return std::unexpected(last_error());
    file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    file.close();

    std::error_code error;
    if (!file) {
        error = last_error();
    } else if (!in_place) {
        fs::rename(written, path, error);
    }
    if (error) {
        if (!in_place) fs::remove(written, ignored);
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
