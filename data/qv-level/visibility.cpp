/*
 * Reads a visibility table from XML in which the element and attribute names are themselves data:
 * each child of the root is a row named after a sector, and each of its attributes is a column
 * with a level. Rows and cells keep the file's order, and repeated ones are not merged. One bad
 * name or level rejects the whole table.
 */
#include "qv-level/visibility.hpp"

#include <algorithm>
#include <array>

#include "qv-level/sectors.hpp"
#include "qv-level/xml.hpp"

namespace qv_level::visibility {

using read::Error;
using read::Result;

Result<std::vector<Row>> parse(std::span<const std::uint8_t> file) {
    // The order must match the enum Level, because a name's index is cast to it below: "mid" is at
    // index 2, which is Level::Mid.
    constexpr std::array<std::string_view, 3> level_names = {"off", "low", "mid"};
    const auto root = xml::parse(file);
    if (!root) return std::unexpected(root.error());

    std::vector<Row> rows;
    for (const xml::Node& element : root->children) {
        const auto from = sectors::number_of(element.name);
        if (!from) return std::unexpected(Error{"row name is not qNNN", 0});
        Row row{.sector = *from, .cells = {}};
        for (const auto& [name, value] : element.attributes) {
            const auto level = std::ranges::find(level_names, value);
            if (level == level_names.end()) return std::unexpected(Error{"unknown visibility level", 0});
            const auto sector = sectors::number_of(name);
            if (!sector) return std::unexpected(Error{"column name is not qNNN", 0});
            row.cells.push_back({*sector, static_cast<Level>(level - level_names.begin())});
        }
        rows.push_back(std::move(row));
    }
    return rows;
}

}  // namespace qv_level::visibility
