/*
 * Reads an archive's table from a storage in two steps, as its length is known only from its
 * start. Errors of the storage pass through unchanged; a table that is too short or malformed
 * gives one with the archive's name.
 */
#include "qvark/storage.hpp"

#include <fmt/format.h>

namespace qvark {

std::expected<std::vector<ArkEntry>, std::string> read_table(const Storage& storage, std::string_view name) {
    constexpr std::uint64_t shortest_table = 24;  // one without entries
    const auto no_table = [&] { return std::unexpected(fmt::format("{}: table .ark invalide", name)); };

    const auto start = storage.read_range(name, 0, shortest_table);
    if (!start) return std::unexpected(start.error());
    if (start->size() < entry_count_end) return no_table();
    // Begins at 0 again, because parse_table wants the header and the records in one piece.
    const auto whole = storage.read_range(name, 0, table_size(std::span(*start).first<entry_count_end>()));
    if (!whole) return std::unexpected(whole.error());
    auto entries = parse_table(*whole);
    if (!entries) return no_table();
    return std::move(*entries);
}

}  // namespace qvark
