/*
 * Looks up archive entries by hash, decodes them whole or only from their start, and tells from
 * such a start what an entry holds. MemArk parses the table once in create and afterwards cuts
 * entries out of the archive; its head takes only a few stored bytes and leaves the decoding to
 * decode_head.
 */
#include "qv-assets/ark.hpp"

#include <algorithm>
#include <string_view>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/hashes.hpp"
#include "qvark/lzss.hpp"

namespace qv_assets::ark {

const ArkEntry* find(std::span<const ArkEntry> entries, std::uint32_t hash) {
    const auto entry = std::ranges::lower_bound(entries, hash, {}, &ArkEntry::hash);
    return entry != entries.end() && entry->hash == hash ? &*entry : nullptr;
}

std::uint32_t stream_hash(std::uint32_t hash) {
    constexpr std::string_view ending = ".stream";
    // In a hash that multiplies by 31 for each character, appending text multiplies the old hash
    // by 31 once for each new character and adds the new text's own hash. Here that is seven
    // times, modulo 2^32, so the name itself is not needed.
    for (std::size_t i = 0; i < ending.size(); ++i) hash *= 31;
    return hash + qv_base::path_hash(ending);
}

std::optional<std::vector<std::uint8_t>> decode_head(const ArkEntry& entry, std::span<const std::uint8_t> stored_start,
                                                     std::uint32_t count) {
    if (entry.flag == 0) {
        const auto contents = stored_start.first(std::min<std::size_t>(count, stored_start.size()));
        return std::vector<std::uint8_t>(contents.begin(), contents.end());
    }
    if (stored_start.size() < 4) return std::nullopt;
    // The first four bytes hold the size of the contents. The lesser of it and count is asked for,
    // so a short entry gives no more than it has.
    return qvark::lzss(stored_start.subspan(4), std::min(count, qv_base::load_u32(stored_start.data())));
}

Kind sniff(std::span<const std::uint8_t> contents) {
    using namespace std::string_view_literals;
    // The sv suffix keeps the zero bytes inside these strings; a plain literal would end at the
    // first one.
    constexpr std::pair<std::string_view, Kind> beginnings[] = {
        {"IRDS"sv, Kind::Irds},      {"RDHS"sv, Kind::Rdhs}, {"CXF\0"sv, Kind::Cxf},
        {"SXET"sv, Kind::Sxet},      {"GFX"sv, Kind::Gfx},   {"\x57\xE0\xE0\x57\x10\xC0\xC0\x10"sv, Kind::Havok},
        {"\1\0\b\0"sv, Kind::Model},
    };
    const std::string_view text = qv_base::text_of(contents);
    for (const auto& [beginning, kind] : beginnings) {
        if (text.starts_with(beginning)) return kind;
    }
    const auto is_text = [](char c) { return (c >= ' ' && c <= '~') || c == '\t' || c == '\n' || c == '\r'; };
    // Empty contents pass this test and count as text.
    if (!std::ranges::all_of(text.substr(0, 16), is_text)) return Kind::Binary;
    return text.starts_with("!directory: /") ? Kind::Params : Kind::Text;
}

std::optional<MemArk> MemArk::create(std::span<const std::uint8_t> archive) {
    auto entries = qvark::parse_table(archive);
    if (!entries) return std::nullopt;
    return MemArk(archive, std::move(*entries));
}

std::optional<std::vector<std::uint8_t>> MemArk::read(const ArkEntry& entry) const {
    return qvark::read_entry(archive_, entry);
}

std::optional<std::vector<std::uint8_t>> MemArk::head(const ArkEntry& entry, std::uint32_t count) const {
    // For a count of 16 this is at most 16 + 2 + 20 = 38 bytes.
    const auto stored =
        qv_base::sub_range(archive_, entry.offset, std::min<std::uint64_t>(entry.stored, head_size(count)));
    if (!stored) return std::nullopt;
    return decode_head(entry, *stored, count);
}

}  // namespace qv_assets::ark
