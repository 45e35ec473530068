/*
 * Finds the game's folder, opens the archives that a level needs and reads entries out of them.
 * Opening an archive reads its table alone; its stream then stays open, shared under one mutex
 * with the starts and the damage noted so far. Failures to open come back as text at once, whereas
 * an entry that cannot be read gives nothing and is counted for the faults that are asked for
 * later.
 */
#include "qv-sandbox/game_files.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <system_error>

#include "qv-base/files.hpp"
#include "qv-base/text.hpp"
#include "qvark/archive.hpp"

namespace qv_sandbox {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view resident_archive = "data/resident.ark";

bool holds_the_game(const fs::path& folder) {
    const auto resident = qv_base::find_ignoring_case(folder, resident_archive);
    // With an error code the check does not throw, and a file that cannot be examined counts as
    // absent.
    std::error_code ignored;
    return resident && fs::is_regular_file(*resident, ignored);
}

}  // namespace

std::expected<fs::path, std::string> find_game_folder(const GameFolderHints& hints) {
    // A folder that was named outright is not checked here, so a wrong one shows when its archives
    // are opened.
    if (hints.option) return *hints.option;
    if (hints.variable) return *hints.variable;
    for (const auto& folder : {hints.executable_folder, hints.current_folder}) {
        if (folder && holds_the_game(*folder)) return *folder;
    }
    return std::unexpected(
        "the game folder is needed: --game-dir <path>, QV_GAME_DIR, or put the executable next to the game's data "
        "folder");
}

namespace {

std::expected<OpenFile, std::string> open_file(const fs::path& path) {
    std::error_code error;
    const std::uint64_t size = fs::file_size(path, error);
    if (error) return std::unexpected(error.message());
    // A stream tells that it failed but not why. The reason is taken from errno, which is cleared
    // first so that no older error is reported.
    errno = 0;
    std::ifstream stream(path, std::ios::binary);
    if (!stream) return std::unexpected(qv_base::last_error().message());
    return OpenFile{std::move(stream), size};
}

// Exactly these bytes, or the system's reason why they cannot be had.
std::expected<std::vector<std::uint8_t>, std::string> read_piece(OpenFile& file, std::uint64_t start,
                                                                 std::uint64_t end) {
    // Checked before the allocation, so that a range from a broken table cannot ask for more
    // memory than the file has bytes. An empty range is allowed and gives no bytes.
    if (start > end || end > file.size) return std::unexpected("unexpected end of file");
    std::vector<std::uint8_t> bytes(end - start);
    errno = 0;
    // A failed read leaves its flag on the stream, and every later read of this shared stream
    // would fail with it.
    file.stream.clear();
    file.stream.seekg(static_cast<std::streamoff>(start));
    if (!file.stream.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(bytes.size())))
        return std::unexpected(qv_base::last_error().message());
    return bytes;
}

}  // namespace

std::expected<std::vector<std::uint8_t>, std::string> FileStorage::read_range(std::string_view name,
                                                                              std::uint64_t start,
                                                                              std::uint64_t end) const {
    const auto failure = [&](std::string_view why) { return std::unexpected(fmt::format("{}: {}", name, why)); };
    // Opened anew for each range, unlike a FileArk, which keeps its stream.
    auto file = open_file(folder_ / qv_base::path_from_utf8(name));
    if (!file) return failure(file.error());
    auto bytes = read_piece(*file, start, end);
    if (!bytes) return failure(bytes.error());
    return bytes;
}

constexpr std::uint64_t start_size = 96;  // stored bytes, enough to tell what an entry is

std::expected<FileArk, std::string> FileArk::open(const fs::path& path) {
    const auto failure = [&](std::string_view why) {
        return std::unexpected(fmt::format("{}: {}", qv_base::utf8_from_path(path), why));
    };
    auto file = open_file(path);
    if (!file) return failure(file.error());
    const auto start = read_piece(*file, 0, qvark::entry_count_end);
    if (!start) return failure(start.error());
    // The table's length follows from the entry count, so the count is read first and then the
    // whole table, again from byte 0.
    const auto table = read_piece(*file, 0, qvark::table_size(std::span(*start).first<qvark::entry_count_end>()));
    if (!table) return failure(table.error());
    auto entries = qvark::parse_table(*table);
    if (!entries) return failure("bad table");

    // A mutex cannot be moved. Held by pointer, it lets the FileArk itself be moved into Files or
    // a vector.
    auto shared = std::make_unique<File>();
    shared->contents = std::move(*file);
    shared->name = qv_base::utf8_from_path(path.filename());
    return FileArk(std::move(*entries), std::move(shared));
}

std::optional<std::vector<std::uint8_t>> FileArk::read(const ArkEntry& entry) const {
    const auto bytes = stored(entry, entry.stored);
    auto contents = bytes ? qvark::decode(entry, *bytes) : std::nullopt;
    if (!contents) {
        // Taken only now, because stored() locks the same mutex for itself.
        const std::lock_guard lock(file_->mutex);
        file_->damaged.insert(entry.hash);
    }
    return contents;
}

std::optional<std::vector<std::uint8_t>> FileArk::head(const ArkEntry& entry, std::uint32_t count) const {
    const std::uint64_t most = qv_assets::ark::head_size(count);
    // A longer head would not fit into the kept starts, so it is read from the file by itself.
    // This call must stay outside any lock, as it takes the mutex too.
    if (most <= start_size) read_starts();
    const auto bytes = stored(entry, most);
    return bytes ? qv_assets::ark::decode_head(entry, *bytes, count) : std::nullopt;
}

// Loaders look at one entry after the other in the order of the table, which may jump about in the file. On a hard disk
// that would take a minute, so the starts of all are read in the order of the file as soon as one is asked for.
void FileArk::read_starts() const {
    const std::lock_guard lock(file_->mutex);
    // Filled by the first caller, while others wait at the lock and then find the work done.
    if (!file_->starts.empty()) return;
    // Makes an empty place for each offset first, so that the loop below can go through them by
    // offset. Entries that share an offset are read once.
    for (const ArkEntry& entry : entries_) file_->starts[entry.offset];
    OpenFile& contents = file_->contents;
    // The last start may be short: at offset 1000 in a file of 1050 bytes it has 50. One that
    // cannot be read stays empty, and stored() then goes to the file for it.
    for (auto& [offset, start] : file_->starts)
        start = read_piece(contents, offset, std::min(offset + start_size, contents.size)).value_or(start);
}

std::optional<std::string> FileArk::fault() const {
    // A cut-off file is reported before any damage, since entries beyond its end fail to read as
    // well. The size needs no lock, as it does not change after opening.
    if (const std::size_t missing = qvark::count_cut_off(entries_, file_->contents.size); missing > 0)
        return fmt::format("{} is cut off: {} of its {} files are missing", file_->name, missing, entries_.size());
    const std::lock_guard lock(file_->mutex);
    // Holds just the entries that read() has failed on, so the answer can change as loading goes
    // on.
    if (file_->damaged.empty()) return std::nullopt;
    return fmt::format("{} is damaged: {} of its {} files cannot be read", file_->name, file_->damaged.size(),
                       entries_.size());
}

// The entry's bytes as they lie in the archive, at most so many.
std::optional<std::vector<std::uint8_t>> FileArk::stored(const ArkEntry& entry, std::uint64_t most) const {
    const std::uint64_t start = entry.offset, count = std::min<std::uint64_t>(entry.stored, most);
    // The whole entry must lie in the file even if a few bytes are asked for, so the head of a
    // cut-off entry fails like the rest of it.
    if (start + entry.stored > file_->contents.size) return std::nullopt;
    // Held over the read below as well: seeking and reading share one stream position.
    const std::lock_guard lock(file_->mutex);
    const auto known = file_->starts.find(entry.offset);
    // A kept start may run on into the next entry, so only the first bytes are copied. An entry of
    // 60 stored bytes is served whole from here.
    if (known != file_->starts.end() && count <= known->second.size())
        return std::vector(known->second.begin(), known->second.begin() + static_cast<std::ptrdiff_t>(count));
    auto bytes = read_piece(file_->contents, start, start + count);
    return bytes ? std::optional(*std::move(bytes)) : std::nullopt;
}

namespace {

// An archive of the game, whatever the case of its name on this disk.
std::expected<FileArk, std::string> open_in(const fs::path& game_folder, std::string_view name) {
    const fs::path exact = game_folder / qv_base::path_from_utf8(name);  // can be opened where no folder can be listed
    return FileArk::open(qv_base::find_ignoring_case(game_folder, name).value_or(exact));
}

// Every file in the data folder whose name ends so. Macs leave a second file "._name" beside each that they copy.
std::expected<std::vector<FileArk>, std::string> open_powerplays(const fs::path& game_folder) {
    // If no such folder is found, the plain name is tried all the same, so that the error can name
    // it.
    const fs::path folder = qv_base::find_ignoring_case(game_folder, "data").value_or(game_folder / "data");
    std::error_code error;
    std::vector<fs::path> paths;
    // Stepping with increment() puts a failure into the error code, where ++ would throw. The
    // check after the loop tells a failure from the end.
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        const std::string name = qv_base::ascii_lower(qv_base::utf8_from_path(entry->path().filename()));
        if (name.ends_with("powerplays.ark") && !name.starts_with("._")) paths.push_back(entry->path());
    }
    if (error) return std::unexpected(qv_base::describe(folder, error));
    // A folder is listed in no set order; sorting gives the archives the same order on every run.
    std::ranges::sort(paths);

    std::vector<FileArk> archives;
    for (const fs::path& path : paths) {
        auto archive = FileArk::open(path);
        // One bad archive fails them all.
        if (!archive) return std::unexpected(archive.error());
        archives.push_back(std::move(*archive));
    }
    return archives;
}

}  // namespace

std::expected<FileArk, std::string> open_resident(const fs::path& game_folder) {
    return open_in(game_folder, resident_archive);
}

static std::string level_folder(std::string_view level) {
    return fmt::format("data/environments/levels/{}/", level);
}

std::string level_archive(std::string_view level) {
    // For a level "harbor" this is data/environments/levels/harbor/harbor.ark.
    return fmt::format("{}{}.ark", level_folder(level), level);
}

std::expected<Files, std::string> Files::open(const fs::path& game_folder, std::string_view level) {
    auto resident = open_resident(game_folder);
    if (!resident) return std::unexpected(resident.error());
    auto own_archive = open_in(game_folder, level_archive(level));
    if (!own_archive) return std::unexpected(own_archive.error());
    const std::string sectors = level_folder(level) + "sectors/";
    auto static_sectors = open_in(game_folder, fmt::format("{}{}.static.ark", sectors, level));
    if (!static_sectors) return std::unexpected(static_sectors.error());
    auto stream_sectors = open_in(game_folder, fmt::format("{}{}.stream.ark", sectors, level));
    if (!stream_sectors) return std::unexpected(stream_sectors.error());
    auto powerplays = open_powerplays(game_folder);
    if (!powerplays) return std::unexpected(powerplays.error());
    // In the order of the members, four of which have the same type: a swap would still compile.
    return Files{std::move(*resident), std::move(*own_archive), std::move(*static_sectors), std::move(*stream_sectors),
                 std::move(*powerplays)};
}

Archives Files::archives() const {
    // These point into this object, so it must outlive the result and not be moved meanwhile.
    Archives archives = {&resident, &level, &static_sectors, &stream_sectors};
    for (const FileArk& archive : powerplays) archives.powerplays.push_back(&archive);
    return archives;
}

// Worth asking after loading, since damage shows when entries are read.
std::vector<std::string> Files::faults() const {
    std::vector<std::string> faults;
    const auto ask = [&](const FileArk& archive) {
        if (auto fault = archive.fault()) faults.push_back(std::move(*fault));
    };
    for (const FileArk* archive : {&resident, &level, &static_sectors, &stream_sectors}) ask(*archive);
    for (const FileArk& archive : powerplays) ask(archive);
    return faults;
}

std::expected<std::string, std::string> list_archive(const fs::path& path) {
    // The storage joins folder and name again, so "a/b.ark" is split into "a" and "b.ark". A path
    // without a file name is passed whole as the name, so that the error shows it.
    const bool has_name = path.has_filename();  // "folder/" has none
    const FileStorage folder(has_name ? path.parent_path() : fs::path());
    const std::string name = qv_base::utf8_from_path(has_name ? path.filename() : path);
    const auto entries = qvark::read_table(folder, name);
    if (!entries) return std::unexpected(entries.error());

    std::string text = fmt::format("{}: {} entrées\n", name, entries->size());
    for (const ArkEntry& entry : *entries) {
        text += fmt::format("{:08x} flag={} offset={} stocké={} taille={}\n", entry.hash, entry.flag, entry.offset,
                            entry.stored, entry.size);
    }
    return text;
}

}  // namespace qv_sandbox
