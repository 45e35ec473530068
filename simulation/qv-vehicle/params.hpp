#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-math/curve.hpp"
#include "qv-math/math.hpp"

namespace qv_vehicle {

using qv_math::Curve;

inline constexpr int surface_count = 12;

// Where a car's tuning values come from. A value that is absent or unreadable gives nothing.
class Params {
public:
    virtual ~Params() = default;
    virtual std::optional<float> float_(std::string_view group, std::string_view key) const = 0;
    virtual std::optional<std::vector<float>> array(std::string_view group, std::string_view key) const = 0;
    virtual std::optional<qv_math::V3> vec3(std::string_view group, std::string_view key) const = 0;
    virtual std::optional<std::array<float, surface_count>> materials(std::string_view key) const = 0;  // by surface

    std::optional<Curve> curve(std::string_view group, std::string_view key, std::string_view x_label,
                               std::string_view y_label) const;
};

namespace params {

// The group of surface `index` (0 to 11) in the handling text, such as "handling wet metal".
std::string surface_section(int index);

}  // namespace params

}  // namespace qv_vehicle
