/*
 * Reads the table at the front of an archive and gives out the contents of single entries.
 * parse_table checks the header and copies the records; read_entry cuts an entry's stored bytes
 * out of the whole archive and passes them to decode, which copies them or unpacks them through
 * lzss. Nothing is kept between calls, and input that does not fit gives nullopt.
 */
#include "qvark/archive.hpp"

#include <algorithm>

#include "qv-base/byte_cursor.hpp"
#include "qvark/lzss.hpp"

namespace qvark {

using qv_base::load_u32;

namespace {

constexpr std::uint32_t format_word = 0x00010000;
constexpr std::size_t header_size = 24;
constexpr std::size_t record_size = 20;

}  // namespace

std::uint64_t table_size(std::span<const std::uint8_t, entry_count_end> archive_start) {
    // In 64 bits, as the largest count makes 24 + 20 * 4294967295 = 85899345924 bytes.
    return header_size + record_size * std::uint64_t{load_u32(archive_start.data() + 8)};
}

std::optional<std::vector<ArkEntry>> parse_table(std::span<const std::uint8_t> archive) {
    if (archive.size() < entry_count_end || load_u32(archive.data()) != format_word) return std::nullopt;
    const std::uint32_t count = load_u32(archive.data() + 8);
    if (count == 0) return std::vector<ArkEntry>();
    // Comes before the vector is made, so that a damaged count cannot claim more memory than the
    // archive has bytes for.
    if (archive.size() < table_size(archive.first<entry_count_end>())) return std::nullopt;

    std::vector<ArkEntry> entries(count);
    const std::uint8_t* record = archive.data() + header_size;
    for (ArkEntry& entry : entries) {
        entry = {load_u32(record), load_u32(record + 4), load_u32(record + 8), load_u32(record + 12),
                 load_u32(record + 16)};
        record += record_size;
    }
    return entries;
}

std::size_t count_cut_off(std::span<const ArkEntry> entries, std::uint64_t archive_size) {
    return static_cast<std::size_t>(std::ranges::count_if(entries, [&](const ArkEntry& entry) {
        // The sum is 64 bits wide too; in 32 it could wrap and look as if it lay inside.
        return entry.stored > 0 && std::uint64_t{entry.offset} + entry.stored > archive_size;
    }));
}

std::optional<std::vector<std::uint8_t>> decode(const ArkEntry& entry, std::span<const std::uint8_t> stored) {
    if (entry.flag == 0) return std::vector<std::uint8_t>(stored.begin(), stored.end());
    if (stored.size() < 4) return std::nullopt;
    const std::uint32_t size = load_u32(stored.data());
    const auto stream = stored.subspan(4);
    // Two bytes of stream can give 18 at most, so a larger size word is refused before any
    // unpacking.
    if (size > most_unpacked(stream.size())) return std::nullopt;
    auto contents = lzss(stream, size);
    // lzss returns less when the stream ends early, and contents cut short count as unreadable.
    if (contents.size() != size) return std::nullopt;
    return contents;
}

std::optional<std::vector<std::uint8_t>> read_entry(std::span<const std::uint8_t> archive, const ArkEntry& entry) {
    const auto stored = qv_base::sub_range(archive, entry.offset, entry.stored);
    if (!stored) return std::nullopt;
    return decode(entry, *stored);
}

}  // namespace qvark
