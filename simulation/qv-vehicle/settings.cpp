#include "qv-vehicle/settings.hpp"

#include <algorithm>
#include <cmath>

namespace qv_vehicle {

namespace settings {

namespace {

template <class Value>
bool take(std::optional<Value> found, Value& field) {
    if (found) field = *std::move(found);
    return found.has_value();
}

// Each fills the field if the source has the value, and says whether it does.

bool read(const Params& params, const Description& value, float& field) {
    return take(params.float_(value.group, value.key), field);
}

bool read(const Params& params, const Description& value, bool& field) {
    const auto number = params.float_(value.group, value.key);
    field = number && *number != 0;
    return number.has_value();
}

bool read(const Params& params, const Description& value, V3& field) {
    return take(params.vec3(value.group, value.key), field);
}

bool read(const Params& params, const Description& value, std::array<float, surface_count>& field) {
    return take(params.materials(value.key), field);
}

// Samples without their scales are no usable curve, yet the value is not missing.
bool read(const Params& params, const Description& value, Curve& field) {
    return take(params.curve(value.group, value.key, value.x_label, value.y_label), field) ||
           params.array(value.group, value.key);
}

bool read(const Params& params, const Description& value, VehicleSettings& into) {
    return std::visit([&](auto* field) { return read(params, value, *field); }, value.field(into));
}

}  // namespace

std::vector<const Description*> missing(const Params& params) {
    VehicleSettings scratch;
    std::vector<const Description*> result;
    for (const Description& value : table()) {
        if (!read(params, value, scratch)) result.push_back(&value);
    }
    return result;
}

namespace {

// Far above every tuning value, and low enough that no product of a few of them leaves the range of a float.
bool is_sane(float value) {
    return std::abs(value) < 1e7f;  // not-a-number fails as well
}

bool is_sane(bool) {
    return true;
}

bool is_sane(const V3& value) {
    return is_sane(value.x) && is_sane(value.y) && is_sane(value.z);
}

bool is_sane(const std::array<float, surface_count>& values) {
    return std::ranges::all_of(values, [](float value) { return is_sane(value); });
}

bool is_sane(const Curve& curve) {
    return is_sane(curve.x_max) &&
           std::ranges::all_of(curve.samples, [&](float sample) { return is_sane(sample * curve.y_scale); });
}

}  // namespace

const Description* absurd(VehicleSettings settings) {
    const auto is_fine = [&](const Description& value) {
        return std::visit([](const auto* field) { return is_sane(*field); }, value.field(settings));
    };
    const auto first = std::ranges::find_if_not(table(), is_fine);
    return first != table().end() ? &*first : nullptr;
}

}  // namespace settings

VehicleSettings VehicleSettings::load(const Params& params) {
    VehicleSettings loaded;
    for (const settings::Description& value : settings::table()) settings::read(params, value, loaded);
    return loaded;
}

}  // namespace qv_vehicle
