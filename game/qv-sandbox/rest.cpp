/*
 * Fills a race's world with the remains of those power plays whose names match the filter. All
 * that can fail is loaded first, so an error returns before the world or the old remains are
 * touched.
 */
#include "qv-sandbox/rest.hpp"

#include <vector>

#include "qv-base/text.hpp"
#include "qv-sandbox/ai.hpp"
#include "qv-sandbox/lane.hpp"

namespace qv_sandbox {

using qv_powerplay::Rest;

std::expected<void, std::string> rest::bind(std::optional<Rest>& remains, qv_physics::World& world,
                                            const Archives& archives, const Options& options,
                                            const RestFilter& filter) {
    const auto library =
        qv_powerplay::Library::build(archives::level_archives(archives, options.level), options.subtrack);
    if (!library) return std::unexpected(library.error());
    std::optional<qv_ai::Lane> road;
    if (filter.frees_racing_line) {
        auto loaded = Ai::load_lane(archives, options.level, options.subtrack);
        if (!loaded) return std::unexpected(loaded.error());
        road = std::move(*loaded);
    }

    // The old remains go before the gaps are looked for, and the new ones come after, so neither
    // lot counts as ground under the racing line.
    if (remains) remains->clear(world);
    // Where the racing line leads over nothing, something is meant to open the way: it may not be blocked.
    std::vector<qv_math::V3> gaps;
    if (road) gaps = lane::racing_line_gaps(world, lane::open_racing_line(*road));
    // Any part of a name will do, in either case: "ridge" picks "Old_Bridge". An empty filter
    // picks every definition.
    const std::string part = qv_base::ascii_lower(filter.name);
    remains = Rest::bind(world, **library, [&](std::size_t definition) {
        return qv_base::ascii_lower((*library)->definitions[definition].name).contains(part);
    });
    constexpr float tolerance = 1.5f;  // m
    // Without a racing line to free, the list of gaps is empty here.
    remains->keep_carrying(world, gaps, tolerance);
    return {};
}

}  // namespace qv_sandbox
