#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "qv-vehicle/crash_config.hpp"

namespace qv_driving {

// The crash tuning text that all cars share. CrashConfig::load() makes a configuration of it.
class CrashText final : public qv_vehicle::CrashParams {
public:
    // Nothing if this is no crash text, or if any of its values cannot be read.
    static std::optional<CrashText> parse(std::string_view text);

    std::optional<float> value(std::string_view section, std::string_view key) const override;

private:
    std::map<std::pair<std::string, std::string>, float> values_;  // by section and key
};

}  // namespace qv_driving
