#pragma once

#include <expected>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-sandbox/archives.hpp"
#include "qvark/storage.hpp"

// The game's folder on disk and the archives in it. The engine brings no data of its own. Errors are texts for people.
namespace qv_sandbox {

using qv_assets::ark::ArkEntry;

// Where the game folder may be named or found, from the first choice to the last.
struct GameFolderHints {
    std::optional<std::filesystem::path> option;             // --game-dir
    std::optional<std::filesystem::path> variable;           // QV_GAME_DIR
    std::optional<std::filesystem::path> executable_folder;  // only counts when the game lies there
    std::optional<std::filesystem::path> current_folder;     // likewise
};
std::expected<std::filesystem::path, std::string> find_game_folder(const GameFolderHints& hints);

struct OpenFile {
    std::ifstream stream;
    std::uint64_t size = 0;
};

// A folder whose files are read piece by piece.
class FileStorage final : public qvark::Storage {
public:
    explicit FileStorage(std::filesystem::path folder) : folder_(std::move(folder)) {}
    std::expected<std::vector<std::uint8_t>, std::string> read_range(std::string_view name, std::uint64_t start,
                                                                     std::uint64_t end) const override;

private:
    std::filesystem::path folder_;
};

// An archive on disk. It holds the table in memory and reads entries when they are asked for. Any thread may read; they
// take turns.
class FileArk final : public ArkSource {
public:
    static std::expected<FileArk, std::string> open(const std::filesystem::path& path);

    std::span<const ArkEntry> entries() const override { return entries_; }
    std::optional<std::vector<std::uint8_t>> read(const ArkEntry& entry) const override;
    std::optional<std::vector<std::uint8_t>> head(const ArkEntry& entry, std::uint32_t count) const override;

    // What is wrong with it, for people: it ends too early, or entries could not be read so far.
    std::optional<std::string> fault() const;

private:
    struct File {
        std::mutex mutex;  // for all below
        OpenFile contents;
        std::string name;
        std::set<std::uint32_t> damaged;                            // hashes of the entries that could not be read
        std::map<std::uint32_t, std::vector<std::uint8_t>> starts;  // of all entries, by their offsets
    };

    FileArk(std::vector<ArkEntry> entries, std::unique_ptr<File> file)
        : entries_(std::move(entries)), file_(std::move(file)) {}

    std::optional<std::vector<std::uint8_t>> stored(const ArkEntry& entry, std::uint64_t most) const;
    void read_starts() const;

    std::vector<ArkEntry> entries_;
    std::unique_ptr<File> file_;
};

std::expected<FileArk, std::string> open_resident(const std::filesystem::path& game_folder);

std::string level_archive(std::string_view level);  // where it lies below the game's folder

// All archives of one race.
struct Files {
    FileArk resident;
    FileArk level;
    FileArk static_sectors;
    FileArk stream_sectors;
    std::vector<FileArk> powerplays;  // by file name

    static std::expected<Files, std::string> open(const std::filesystem::path& game_folder, std::string_view level);

    // Views for the loaders; the files must outlive them.
    Archives archives() const;

    // What is wrong with them, a line for each archive.
    std::vector<std::string> faults() const;
};

// An archive's table as text, a line for each entry.
std::expected<std::string, std::string> list_archive(const std::filesystem::path& path);

}  // namespace qv_sandbox
