/*
 * Finds names for archive entries, which carry only hashes. They come from a list inside the
 * archive, through name_table and then names_by_hash, or from a text of known hashes through
 * load_names; both ways end in the same kind of map. For contents that stay nameless, ext_for
 * picks a file extension.
 */
#include "qvark/names.hpp"

#include <algorithm>
#include <utility>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/hashes.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qvark {

std::optional<std::vector<std::string>> name_table(std::span<const std::uint8_t> archive,
                                                   std::span<const ArkEntry> entries) {
    const ArkEntry* first = nullptr;
    for (const ArkEntry& entry : entries) {
        // Goes by the place of the bytes, since the table's own order is that of the hashes. An
        // entry without bytes has no place that counts.
        if (entry.stored != 0 && (!first || entry.offset < first->offset)) first = &entry;
    }
    if (!first) return std::nullopt;
    // Whatever lies first is taken for the list; its lines are not checked to be paths.
    const auto contents = read_entry(archive, *first);
    if (!contents) return std::nullopt;

    const std::string text = qv_base::repair_utf8(qv_base::text_of(*contents));
    std::vector<std::string> names;
    for (const std::string_view line : qv_base::lines(text)) {
        if (!line.empty()) names.emplace_back(line);
    }
    return names;
}

NamesByHash names_by_hash(std::span<const std::string> names) {
    NamesByHash by_hash;
    for (const std::string& name : names) by_hash[qv_base::path_hash(name)] = name;
    return by_hash;
}

NamesByHash load_names(std::string_view text) {
    NamesByHash by_hash;
    for (const std::string_view line : qv_base::lines(text)) {
        const std::size_t tab = line.find('\t');
        if (tab == line.npos) continue;
        // Only the first tab splits the line, so a name may contain more of them.
        if (const auto hash = qv_base::parse_hex_u32(line.substr(0, tab))) by_hash[*hash] = line.substr(tab + 1);
    }
    return by_hash;
}

std::string_view ext_for(std::span<const std::uint8_t> contents) {
    using namespace std::string_view_literals;
    // The suffix sv keeps zero bytes; without it "\1\0\b\0" would shrink to its first byte and
    // match far too much.
    constexpr std::pair<std::string_view, std::string_view> beginnings[] = {
        {"IRDS"sv, "irds"},      {"RDHS"sv, "rdhs"}, {"CXF\0"sv, "cxf"},
        {"SXET"sv, "sxet"},      {"GFX"sv, "gfx"},   {"\x57\xE0\xE0\x57"sv, "w57"},
        {"\1\0\b\0"sv, "r0108"},
    };
    const std::string_view text = qv_base::text_of(contents);
    // Holds for the three letters of GFX as well: alone they are "bin".
    if (text.size() < 4) return "bin";
    for (const auto& [beginning, extension] : beginnings) {
        if (text.starts_with(beginning)) return extension;
    }
    const auto is_text = [](char c) { return (c >= ' ' && c <= '~') || c == '\t' || c == '\n' || c == '\r'; };
    return std::ranges::all_of(text.substr(0, 4), is_text) ? "txt" : "bin";
}

}  // namespace qvark
