#pragma once

#include <expected>
#include <optional>
#include <string>

#include "qv-powerplay/rest.hpp"
#include "qv-sandbox/archives.hpp"
#include "qv-sandbox/options.hpp"

namespace qv_sandbox::rest {

// Puts what the level's power plays leave behind into a race's world, in place of what lies there. The error is for
// people, and then nothing has changed.
std::expected<void, std::string> bind(std::optional<qv_powerplay::Rest>& remains, qv_physics::World& world,
                                      const Archives& archives, const Options& options, const RestFilter& filter);

}  // namespace qv_sandbox::rest
