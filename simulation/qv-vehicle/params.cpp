/*
 * Assembles a curve from its samples and two companion values, and turns a surface index into the
 * name of its handling group.
 */
#include "qv-vehicle/params.hpp"

#include <utility>

#include "qv-base/fatal.hpp"

namespace qv_vehicle {

std::optional<Curve> Params::curve(std::string_view group, std::string_view key, std::string_view x_label,
                                   std::string_view y_label) const {
    // With key "Grip" and labels "Speed" and "Force" this looks up "Grip_SpeedMax" and
    // "Grip_ForceScale".
    const auto companion = [&](std::string_view label, std::string_view ending) {
        return float_(group, std::string(key) + "_" + std::string(label) + std::string(ending));
    };
    auto samples = array(group, key);
    const auto x_max = companion(x_label, "Max");
    const auto y_scale = companion(y_label, "Scale");
    if (!samples || !x_max || !y_scale) return {};
    return Curve(std::move(*samples), *x_max, *y_scale);
}

std::string params::surface_section(int index) {
    // The position is the surface index, and the spelling is part of the group name: "wet metal"
    // has a space, "wettrack" has none.
    static constexpr std::array<std::string_view, surface_count> names = {
        "track", "wettrack",  "concrete", "wetconcrete", "dirt",  "sand",
        "metal", "wet metal", "cobbles",  "wood",        "water", "not driveable"};
    return "handling " + std::string(qv_base::at(names, static_cast<std::size_t>(index), "surface"));
}

}  // namespace qv_vehicle
