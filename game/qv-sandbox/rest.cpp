#include "qv-sandbox/rest.hpp"

#include <vector>

#include "qv-base/text.hpp"
#include "qv-sandbox/ai.hpp"
#include "qv-sandbox/lane.hpp"

namespace qv_sandbox {

std::expected<qv_powerplay::Rest, std::string> rest::bind(qv_physics::World& world, const Archives& archives,
                                                          const Options& options, const RestFilter& filter) {
    const auto library =
        qv_powerplay::Library::build(archives::level_archives(archives, options.level), options.subtrack);
    if (!library) return std::unexpected(library.error());

    // Where the racing line leads over nothing, something is meant to open the way: it may not be blocked.
    std::vector<qv_math::V3> gaps;
    if (filter.frees_racing_line) {
        const auto road = Ai::load_lane(archives, options.level, options.subtrack);
        if (!road) return std::unexpected(road.error());
        gaps = lane::racing_line_gaps(world, lane::open_racing_line(*road));
    }
    const std::string part = qv_base::ascii_lower(filter.name);
    auto remains = qv_powerplay::Rest::bind(world, **library, [&](std::size_t definition) {
        return qv_base::ascii_lower((*library)->definitions[definition].name).contains(part);
    });
    constexpr float tolerance = 1.5f;  // m
    remains.keep_carrying(world, gaps, tolerance);
    return remains;
}

}  // namespace qv_sandbox
