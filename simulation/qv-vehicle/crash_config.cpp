/*
 * Fills a crash configuration with defaults and lays the values of a source over them. The
 * constructor first gives each cause the modes that may follow it, then flags the modes, then
 * tunes the manoeuvres. Loading starts from such a configuration and writes through a list of
 * pointers into it, so whatever the source lacks keeps its default.
 */
#include "qv-vehicle/crash_config.hpp"

#include "qv-base/numbers.hpp"

namespace qv_vehicle {

namespace {

// None is not counted: it has no row in the selection table, which holds two blocks of this size.
constexpr int cause_count = 6;

// Which crashes may follow a cause.
bool follows(CrashCause cause, int mode) {
    using namespace crash_mode;
    // The end is excluded: first 5 with 3 variants accepts modes 5, 6 and 7.
    const auto one_of = [mode](int first, int variants) { return mode >= first && mode < first + variants; };
    switch (cause) {
        case CrashCause::Simple:
            return mode == simple;
        case CrashCause::Explosion:
            return one_of(yaw_and_slide + 3, 3) || one_of(yaw_then_roll + 3, 3) || one_of(forward_flip, 2) ||
                   one_of(roll + 3, 3);
        case CrashCause::Collision:
            return mode == head_on || one_of(yaw_and_slide, 3) || one_of(yaw_then_roll, 3) || one_of(roll, 3) ||
                   one_of(corner_roll, 3);
        case CrashCause::Crushed:
            return mode == crushed;
        case CrashCause::DroneTakedown:
            return mode == drone_takedown;
        case CrashCause::Remote:
            return mode == remote;
        case CrashCause::None:
            break;
    }
    return false;
}

Ramp3 same(const Ramp& ramp) {
    return {ramp, ramp, ramp};
}

void store(float number, float& value) {
    value = number;
}
void store(float number, bool& value) {
    // The source gives every value as a float; anything but 0 counts as true, so 0.5 does too.
    value = number != 0;
}
void store(float number, std::int32_t& value) {
    value = qv_base::to_int<std::int32_t>(number);
}

}  // namespace

float Ramp::at(float time) const {
    const float changing = time - hold_time;
    if (changing <= 0) return initial_value;
    // Together with the return above, this keeps a change time of 0 from reaching the division:
    // such a ramp jumps straight to its final value.
    if (changing >= change_time) return final_value;
    const float share = changing / change_time;
    return initial_value * (1 - share) + final_value * share;
}

CrashConfig::CrashConfig() {
    for (int cause = 0; cause < cause_count; ++cause) {
        for (std::size_t mode = 0; mode < modes.size(); ++mode) {
            const bool possible = follows(static_cast<CrashCause>(cause), static_cast<int>(mode));
            // Human and AI drivers start with equal weights, 1 for each possible mode, so no
            // variant is preferred until a source says otherwise.
            selection[cause][mode] = selection[cause + cause_count][mode] = possible ? 1 : 0;
        }
    }

    for (crash::Mode& mode : modes) mode.angular_damping = same({0.001f, 0.001f});
    modes[crash_mode::head_on].head_on = true;
    // Only the first three variants of yaw_and_slide, those that follow a collision, get these
    // flags; modes 5 to 7 stay without.
    for (int variant = 0; variant < 3; ++variant) {
        crash::Mode& slide = modes[crash_mode::yaw_and_slide + variant];
        slide.glancing = slide.corner = true;
        crash::Mode& over_corner = modes[crash_mode::corner_roll + variant];
        over_corner.head_on = over_corner.corner = true;
    }
    for (int variant = 0; variant < 6; ++variant) {
        modes[crash_mode::yaw_then_roll + variant].glancing = true;
        modes[crash_mode::roll + variant].glancing = true;
    }
    crash::Mode& takedown = modes[crash_mode::drone_takedown];
    takedown.glancing = takedown.head_on = true;

    const Ramp calm{0.08f, 0.08f, 2, 1};
    head_on.revs_limits = crushed.revs_limits = same(calm);
    for (auto& slide : yaw_and_slide) slide.revs_limits = same(calm);
    // About z the limit is 2.07 for 2 s, passes 1.075 at 2.5 s and reaches 0.08 at 3 s; about x
    // and y it stays at 0.08.
    for (auto& roll : yaw_then_roll) roll.rolling_revs_limits = {calm, calm, {2.07f, 0.08f, 2, 1}};
    for (auto& flip : flips) {
        flip.revs_limits = same(calm);
        flip.launch_angle = 45;
        flip.launch_speed = 40;
    }
    for (auto& roll : rolls) {
        roll.revs_limits = same(calm);
        roll.launch_angle = 30;
        roll.launch_speed = 20;
        roll.flip_damping_delay = 0.05f;
        roll.flip_damping_max_time = 1;
        roll.flip_damping_off_revs = 0.01f;
    }
    for (auto& roll : corner_rolls) roll.revs_limits = {{0.5f, 0.1f, 3, 1}, {1, 0.1f, 3, 1}, {1, 0.1f, 3, 1}};
}

CrashConfig::Loaded CrashConfig::load(const CrashParams& source) {
    Loaded result;
    // The pointers lead into result.config, so it must stay in place while the list is in use.
    for (const CrashParameter& parameter : crash_parameters(result.config)) {
        if (const auto number = source.value(parameter.section, parameter.key)) {
            std::visit([&](auto* value) { store(*number, *value); }, parameter.value);
        } else {
            result.missing.push_back(parameter.section + "/" + parameter.key);
        }
    }
    return result;
}

}  // namespace qv_vehicle
