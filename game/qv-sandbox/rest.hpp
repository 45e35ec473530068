#pragma once

#include <expected>
#include <string>

#include "qv-powerplay/rest.hpp"
#include "qv-sandbox/archives.hpp"
#include "qv-sandbox/options.hpp"

namespace qv_sandbox::rest {

// Puts what the level's power plays leave behind into the race's world, before anything else moves in it. The error is
// for people.
std::expected<qv_powerplay::Rest, std::string> bind(qv_physics::World& world, const Archives& archives,
                                                    const Options& options, const RestFilter& filter);

}  // namespace qv_sandbox::rest
