#pragma once

#include "qv-level/archives.hpp"

// A race's archives under the names by which the race calls them.
namespace qv_sandbox {

using qv_assets::ark::ArkSource;
using Archives = qv_level::RaceArchives;
namespace archives = qv_level::archives;

}  // namespace qv_sandbox
