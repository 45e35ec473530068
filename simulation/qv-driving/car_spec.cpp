/*
 * Turns a car's handling parameters, and the optional file of its wheel centres, into a CarSpec
 * whose inertia and hull size are worked out from the chassis settings. from_params() accepts
 * whatever the text gives, and fault() decides afterwards whether the result can drive. The
 * settings are completed while they are still local and then moved into a shared constant object,
 * which copies of the spec hold in common.
 */
#include "qv-driving/car_spec.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "qv-base/byte_cursor.hpp"

namespace qv_driving {

using qv_math::V3;

std::optional<WheelCentres> wheel_centres(std::span<const std::uint8_t> file) {
    constexpr std::uint32_t version = 1, count = 4;
    qv_base::ByteCursor in(file);
    if (in.u32() != version || in.u32() != count) return {};
    const auto values = in.f32s<12>();
    constexpr float farthest = 100;  // m; not-a-number is none of a car's places either
    // Asked as "all are nearer" because every comparison with not-a-number is false and so fails
    // here. The limit itself is refused too: -99.9 passes, 100 does not.
    if (!values || !std::ranges::all_of(*values, [](float place) { return std::abs(place) < farthest; })) return {};

    WheelCentres centres;
    for (std::size_t i = 0; i < centres.size(); ++i)
        centres[i] = {(*values)[3 * i], (*values)[3 * i + 1], (*values)[3 * i + 2]};
    return centres;
}

namespace {

// Some texts give this curve without a scale of its own.
qv_vehicle::Curve unscaled_sensitivity(const qv_vehicle::Params& params) {
    const auto samples = params.array("Steering", "TimeSteeringToSensitivity");
    const auto time_max = params.float_("Steering", "TimeSteeringToSensitivity_TimeMax");
    if (!samples || !time_max) return {};
    return {*samples, *time_max, 1};
}

}  // namespace

CarSpec CarSpec::from_params(const qv_vehicle::Params& params, std::span<const std::uint8_t> wheels) {
    auto settings = qv_vehicle::VehicleSettings::load(params);
    qv_vehicle::Curve& sensitivity = settings.steering.time_steering_to_sensitivity;
    // Only a curve that load() left empty is replaced. When the text has no samples or no time for
    // it, it stays empty.
    if (sensitivity.samples.empty()) sensitivity = unscaled_sensitivity(params);

    const qv_vehicle::settings::Chassis& chassis = settings.chassis;
    const float width = chassis.chassis_width_for_inertia;
    const float height = chassis.chassis_height_for_inertia;
    const float length = chassis.chassis_length_for_inertia;
    const V3 squares{width * width, height * height, length * length};
    // A solid box has m/12 times the squares of the two sides across each axis. Width 2, height 1
    // and length 4 give squares 4, 1 and 16, so the sums are 17, 20 and 5; with mass 1200 and
    // scale 1 the inertia is 1700, 2000 and 500.
    const V3 box_inertia{squares.z + squares.y, squares.z + squares.x, squares.x + squares.y};

    CarSpec spec;
    spec.wheel_centres = qv_driving::wheel_centres(wheels);
    spec.mass = chassis.mass;
    spec.center_of_mass = chassis.com;
    spec.inertia = box_inertia * (chassis.mass * chassis.inertia_scale / 12);
    spec.hull_half_extents = V3{width, height, length} * 0.5f;
    // Has to come after the last use of `chassis`, which refers into the settings that are moved
    // away here.
    spec.settings = std::make_shared<const qv_vehicle::VehicleSettings>(std::move(settings));
    return spec;
}

std::string CarSpec::fault() const {
    if (const auto* value = qv_vehicle::settings::absurd(*settings))
        return fmt::format("{}/{} is no sensible number", value->group, value->key);
    const auto& [x, y, z] = inertia;
    constexpr float lightest = 1;  // kg
    // Two missing sides leave one axis without inertia: with only a length of 4 the sums are 16,
    // 16 and 0, and z fails. A mass that is not a number fails as well.
    return mass >= lightest && x > 0 && y > 0 && z > 0 ? "" : "no mass or inertia";
}

}  // namespace qv_driving
