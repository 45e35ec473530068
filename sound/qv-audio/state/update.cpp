/*
 * Turns one tick of what the car does into the settings that the grain engine plays by. The input
 * goes into the slots of the context, the machine runs one frame on it, and the output is read
 * from the same slots, so these steps depend on their order. Speeds are smoothed on the way in. On
 * the way out, camera and mix settings scale or shift volumes and filters.
 */
#include "qv-audio/state/update.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"

namespace qv_audio::state {

using enum At;

namespace {

// Engine banks keep their pops behind the gears' sounds and the backfires: the kind of each `Sound` there.
constexpr std::uint32_t bank_kinds[sound_count] = {5, 0, 1, 2, 3, 4, 6, 7, 8, 9};

}  // namespace

GrainDrive Engine::update(const Input& input, float dt, float rpm_heard) {
    take(input, dt, rpm_heard);
    machine_.frame(context_);
    return output(input);
}

void Engine::take(const Input& input, float dt, float rpm_heard) {
    constexpr float highest_speed = 150;  // mph
    Slot& s = context_.slots;
    s[time_step] = dt;
    // Maps 0 to 1 onto 1000 to 6000 revs: 0.5 gives 3500.
    s[rpm] = rpm_heard * 5000 + 1000;
    if (input.idling) {
        // This drops the history too: the smoothed speeds are 0 while idling, and the first tick
        // afterwards takes the whole speed as one change.
        owner_ = {};
        s[fake_speed] = 0;
    } else {
        // Reads the time step and writes the fake speed, so it must stand after the slot of the
        // one and before the sums with the other.
        owner_.intake(input, s);
    }
    const auto [car, slow_wheel, fast_wheel] = owner_.speeds();
    // Only the car's own share is held to 0 to 150 mph, so the sum may pass either end. The wheels
    // keep their sign for the test below.
    s[speed] = std::clamp(car, 0.0f, highest_speed) + s[fake_speed];
    s[raw_speed] = std::clamp(input.speed, 0.0f, highest_speed) + s[fake_speed];
    s[slow_wheel_speed] = slow_wheel + s[fake_speed];
    s[fast_wheel_speed] = fast_wheel + s[fake_speed];
    s[top_speed] = input.top_speed;

    s[throttle] = input.throttle;
    s[brake] = input.brake;
    s[steering] = input.steering;
    s[wheel_spin] = input.wheel_spin;
    s[traction] = input.traction;
    s[boost] = input.boost;
    s[reversing] = input.reversing;
    s[given_aggression] = input.aggression.value_or(0.5f);
    context_.aggression_is_given = input.aggression.has_value();
    s.set_flag(idling, input.idling);

    // In reverse the brake is the pedal that drives. What is added for the ear may be negative: a wheel that locks at
    // full speed does not turn backwards.
    const bool rolls_backwards = s[slow_wheel_speed] < 0 && input.slow_wheel < 0;
    s.set_flag(backwards, rolls_backwards);
    if (rolls_backwards) {
        s[slow_wheel_speed] = s[speed];
        std::swap(s[throttle], s[brake]);
    }
}

void Engine::Owner::intake(const Input& input, Slot& s) {
    const Speeds now = {input.speed, input.slow_wheel, input.fast_wheel};
    Speeds& newest = changes_[newest_];
    for (std::size_t i = 0; i < now.size(); ++i) newest[i] = now[i] - last_[i];

    const float skidding = (input.wheel_spin + (input.reversing ? 1.0f : 0.0f)) / 2;
    // Wheel spin and reversing each bring the delay half of the way from the first setting to the
    // second.
    const float delay = std::lerp(s[dampen_speed_count], s[dampen_speed_count_skidding], skidding);
    const auto ticks = static_cast<std::size_t>(std::clamp(qv_base::to_int<int>(delay), 0, 10));
    // Adding the size first keeps the unsigned index from falling below 0: with the newest at 2
    // and 5 ticks, (2 + 10 - 5) % 10 is 7.
    const Speeds& older = changes_[(newest_ + changes_.size() - ticks) % changes_.size()];
    for (std::size_t i = 0; i < now.size(); ++i) {
        // A tenth of the change comes late, the rest at once. Then a twentieth of the remaining
        // gap is closed, so that errors in the sum die away. A jump from 0 to 60 mph with an older
        // change of 0 gives 54, then 54.3.
        smoothed_[i] += (older[i] + 9 * newest[i]) / 10;
        smoothed_[i] += (now[i] - smoothed_[i]) * 0.05f;
    }

    // Wheels that are braked by a bend do not slow the engine down at once.
    const float drive = input.throttle - input.brake;
    const float turned = input.reversing ? 0 : std::abs(input.steering - last_steering_);
    cornering_ = std::clamp(cornering_ + turned * drive * 3, 0.0f, 1.0f);
    float& fake = s[fake_speed];
    // What the fastest wheel loses in a bend is added back, in the measure of the cornering.
    fake += std::max(-newest[2], 0.0f) * cornering_;
    if (input.speed < 50) {
        // At 25 mph this halves the extra speed in each tick. The factor reaches 1 at 50 mph, so
        // nothing jumps where the branches meet.
        fake *= input.speed * 0.02f;
    } else {
        // Stays at 1 up to 90 mph and is 2 at 130.
        const float haste = std::max((input.speed - 50) * 0.025f, 1.0f);
        fake += (1 - input.wheel_spin) * drive * s[fake_speed_max] * haste * s[time_step];
    }
    // May fall to -0.05 here; the clamp in the next tick brings it back before it is used.
    cornering_ = cornering_ * 0.9f - 0.05f;

    last_ = now;
    last_steering_ = input.steering;
    newest_ = (newest_ + 1) % changes_.size();
}

GrainDrive Engine::output(const Input& input) const {
    const Slot& s = context_.slots;
    // A weight of 0 leaves the factor at 1, and a weight of 1 applies it in full: 0.6 at half
    // weight gives 0.8.
    const auto toward_1 = [](float value, float weight) {
        return weight >= 1 ? value : std::lerp(1.0f, value, std::max(weight, 0.0f));
    };
    const auto camera = [&](At of_first) { return s[of_camera(of_first, static_cast<int>(input.camera))]; };
    const float weight = camera(camera_weight);
    const auto scaler = [&](At of_camera_1, At of_mix) {
        return toward_1(camera(of_camera_1), weight) * toward_1(s[of_mix], s[mix_weight]);
    };
    // In a sum, 0 is what changes nothing, so the weight simply multiplies the setting.
    const auto adder = [&](At of_camera_1, At of_mix) {
        return camera(of_camera_1) * weight + s[of_mix] * s[mix_weight];
    };
    constexpr float loudest = 2;

    GrainDrive drive;
    drive.rpm = s[normalized_rpm];
    drive.load = s[load];
    drive.near_camera = input.camera != Camera::Chase;
    drive.tuning = {
        .accel_exhaust = s[accel_exhaust_volume],
        .accel_engine = s[accel_engine_volume],
        .overrun_exhaust = s[overrun_exhaust_volume],
        .overrun_engine = s[overrun_engine_volume],
        .idle_exhaust = s[idle_exhaust_volume],
        .idle_engine = s[idle_engine_volume],
        .grain_window = qv_base::to_int<std::int32_t>(s[grain_window]),
        .rpm_slew = s[rpm_slew],
        .load_slew = s[load_slew],
        .exhaust = std::min(s[mixed_exhaust_volume], loudest) * scaler(camera_exhaust_volume, mix_exhaust),
        .engine = std::min(s[mixed_engine_volume], loudest) * scaler(camera_engine_volume, mix_engine),
        .master = std::min(s[volume], loudest),
        .pitch_offset = s[pitch],
        .pitch_slew = s[pitch_slew],
    };
    drive.dsp.low_pass_wet = s[low_pass_wet] * scaler(camera_low_pass_scaler, mix_low_pass_scaler);
    drive.dsp.low_pass_q = s[low_pass_q];
    drive.dsp.low_pass_hz = s[low_pass_freq] + adder(camera_low_pass_adder, mix_low_pass_adder);
    drive.dsp.band_pass_wet = s[band_pass_wet] * scaler(camera_band_pass_scaler, mix_band_pass_scaler);
    drive.dsp.band_pass_q = s[band_pass_q];
    drive.dsp.band_pass_hz = s[band_pass_freq] + adder(camera_band_pass_adder, mix_band_pass_adder);
    drive.dsp.saturation_wet = s[saturation_mix] * scaler(camera_saturation_scaler, mix_saturation_scaler);
    drive.dsp.saturation_drive =
        std::min(s[saturation_amount] + adder(camera_saturation_adder, mix_saturation_adder), 0.9f);
    drive.output_gain = scaler(camera_master_volume, mix_master) * s[master_volume_post_dsp] * (is_loud ? 1 : 0.5f) *
                        (input.camera == Camera::Bumper ? 1.2f : 1);

    const float shots = s[one_shot_volume] * s[master_volume] * toward_1(camera(camera_one_shot_volume), weight);
    // The share that the rear does not play goes to the direct sound instead: with a rear of 0, a
    // front send of 0.5 and a rear send of 0.4 give 0.5 + 0.3 = 0.8.
    const float rear = input.silent_rear ? 0 : toward_1(camera(camera_rear_volume), weight);
    for (int i = 0; i < sound_count; ++i) {
        const auto sound = static_cast<Sound>(i);
        const auto setting = [&](At of_first) { return s[of_sound(of_first, sound)]; };
        const float own = sound == Sound::Thumper ? scaler(camera_thumper_volume, mix_thumper) : 1;
        drive.shots[i] = {
            .gain = setting(sound_volume) * shots * own,
            .kind = bank_kinds[i],
            .direct_gain = setting(sound_front_send) + (1 - rear) * setting(sound_rear_send) * 0.75f,
            .dsp_gain = setting(sound_engine_mix_send),
            .enabled = s.flag(of_sound(sound_is_fired, sound)),
            .random = true,
        };
    }
    return drive;
}

}  // namespace qv_audio::state
