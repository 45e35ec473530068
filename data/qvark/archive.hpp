#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

// The game's archives. A file begins with a table that names its entries only by qv_base::path_hash of their
// lower-case paths; their bytes lie anywhere behind it, as they are or compressed.
namespace qvark {

struct ArkEntry {
    std::uint32_t flag = 0;    // 0 when the stored bytes are the contents, else they are compressed
    std::uint32_t offset = 0;  // of the stored bytes in the archive
    std::uint32_t stored = 0;  // number of stored bytes; an entry without any counts as absent
    std::uint32_t size = 0;    // as the archive lists it; what a compressed entry unpacks to says its own first word
    std::uint32_t hash = 0;    // the table is sorted by it

    friend bool operator==(const ArkEntry&, const ArkEntry&) = default;
};

// The table's length in bytes depends on the number of entries, which stands at the end of the archive's first 12.
inline constexpr std::size_t entry_count_end = 12;
std::uint64_t table_size(std::span<const std::uint8_t, entry_count_end> archive_start);

// Takes the whole archive or only its first table_size() bytes.
std::optional<std::vector<ArkEntry>> parse_table(std::span<const std::uint8_t> archive);

// How many entries lack bytes because the file ends before them, as after a download that broke off.
std::size_t count_cut_off(std::span<const ArkEntry> entries, std::uint64_t archive_size);

// An entry's contents from exactly its stored bytes.
std::optional<std::vector<std::uint8_t>> decode(const ArkEntry& entry, std::span<const std::uint8_t> stored);

// An entry's contents from the whole archive.
std::optional<std::vector<std::uint8_t>> read_entry(std::span<const std::uint8_t> archive, const ArkEntry& entry);

}  // namespace qvark
