/*
 * Reads a car's handling text into a table whose groups no longer name the car, then answers
 * lookups from it. Values that consist of several entries, such as vectors and the numbers per
 * surface, are put together here from single numbers.
 */
#include "qv-driving/params_text.hpp"

namespace qv_driving {

namespace {

// "Vehicles/Config/<car>/Suspension/FrontAxle" is the group "Suspension/FrontAxle".
std::string_view group_of(std::string_view path) {
    // A path that ends with the car's folder, without a further slash, gives the empty group.
    constexpr std::string_view folder = "Vehicles/Config/";
    if (path.starts_with(folder)) path.remove_prefix(folder.size());
    const auto slash = path.find('/');
    return slash == path.npos ? "" : path.substr(slash + 1);
}

}  // namespace

std::optional<TextParams> TextParams::parse(std::string_view text) {
    if (!text.starts_with("!directory: /Vehicles/Config")) return {};
    auto params = qv_assets::params::parse(text, qv_assets::params::Reading::AsMeant);
    qv_base::SharedText path, group;  // of the entry before
    for (auto& entry : params.entries) {
        // Runs of entries with the same path share one group text. The path is compared before the
        // entry's own is replaced by the group.
        if (entry.dir != path) group = std::string(group_of(path = entry.dir));
        entry.dir = group;
    }
    return TextParams(qv_assets::params::Table(std::move(params)));
}

std::optional<qv_math::V3> TextParams::vec3(std::string_view group, std::string_view key) const {
    const std::string name(key);
    const auto x = float_(group, name + ".x");
    const auto y = float_(group, name + ".y");
    const auto z = float_(group, name + ".z");
    // A vector with a part missing counts as absent, not as zero there.
    if (!x || !y || !z) return {};
    return qv_math::V3{*x, *y, *z};
}

std::optional<std::array<float, qv_vehicle::surface_count>> TextParams::materials(std::string_view key) const {
    std::array<float, qv_vehicle::surface_count> values{};
    for (int surface = 0; surface < qv_vehicle::surface_count; ++surface) {
        const auto value =
            float_("HandlingModifiers/SurfaceMaterials/" + qv_vehicle::params::surface_section(surface), key);
        // One surface without a number voids the whole set.
        if (!value) return {};
        values[static_cast<std::size_t>(surface)] = *value;
    }
    return values;
}

}  // namespace qv_driving
