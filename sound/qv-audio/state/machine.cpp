/*
 * Simulates a car engine one tick at a time: revs, load, pitch, volume and the single sounds
 * around them. What the functions pass to each other lies in the slots of the Context, where
 * states that run later overwrite what earlier ones set. Machine::frame() clears the last tick's
 * sounds, enters the states that are due, updates the active ones in list order, and ends with
 * finish(), which works out the final mix. Several decisions read slots that the previous tick
 * wrote, so the order of these steps matters.
 */
#include "qv-audio/state/machine.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"

namespace qv_audio::state {

namespace {

using enum At;

constexpr float lowest_rpm = 1000, highest_rpm = 6000;

float share(float value) {
    return std::clamp(value, 0.0f, 1.0f);
}
float in_range_of_revs(float revs) {
    return std::clamp(revs, lowest_rpm, highest_rpm);
}
float mixed(float low, float high, float weight) {
    return high * weight + low * (1 - weight);
}

float fraction(qv_math::Random& random) {
    return static_cast<float>(random.next_bits() * 0x1p-30);
}
// The ends may come in either order. A number is drawn even when they are equal, so the settings
// do not change how far the random sequence advances.
float between(float a, float b, qv_math::Random& random) {
    const double range = std::max(a, b) - std::min(a, b);
    return std::min(a, b) + static_cast<float>(range * random.next_bits() * 0x1p-30);
}

void fire(Slot& s, Sound sound, float loudness) {
    s.set_flag(of_sound(sound_is_fired, sound), true);
    s[of_sound(sound_volume, sound)] = loudness;
}
void clear(Slot& s, Sound sound) {
    s.set_flag(of_sound(sound_is_fired, sound), false);
    s[of_sound(sound_volume, sound)] = 0;
}

// The gears' speeds are those of a car that reaches 150 mph.
float speed_scale(const Slot& s) {
    // 0.006666667 is 1/150: a top speed of 180 gives 1.2, and a gear listed up to 50 then ends at
    // 60.
    return s[top_speed] * 0.006666667f;
}

// The revs at which the wheels turn in this gear.
float revs_of_speed(const Slot& s) {
    // A straight line through two points: with 40 to 80 mph mapped to 3000 to 5000 rpm, 60 mph
    // gives 4000. Speeds outside the gear run past both ends, so callers limit the result.
    const float range = std::max(s[speed_high] - s[speed_low], 1e-6f);  // without settings both are 0
    return s[enter_rpm] + (s[leave_up_rpm] - s[enter_rpm]) * (s[slow_wheel_speed] - s[speed_low]) / range;
}

int gear_for_speed(const Slot& s) {
    // Scales the speed to the 150 mph table: at 80 with a top speed of 200 it looks for the first
    // gear that ends above 60. Gear 1 is also the answer when no gear qualifies.
    for (int g = 1; g <= s.integer(gear_count); ++g) {
        if (s[of_gear(gear_speed_high, g)] > s[raw_speed] * 150 / s[top_speed]) return g;
    }
    return 1;
}

// Takes over the settings of the gear that is in.
void set_up_gear(Context& context) {
    Slot& s = context.slots;
    const int g = std::max(std::min(s.integer(gear), s.integer(gear_count)), 1);
    const auto setting = [&](At of_first) { return s[of_gear(of_first, g)]; };
    const auto near = [&](At revs, At spread) {
        const float middle = setting(revs), reach = setting(spread);
        return in_range_of_revs(between(middle - reach, middle + reach, context.shifts));
    };
    s[wobble_scale] = setting(gear_up_wobble_scale);
    s[aggression_scale] = setting(gear_aggression_scale);
    // Each near() draws from context.shifts, so the order of these calls decides which random
    // number goes where. Revs of 3000 with a spread of 200 land between 2800 and 3200.
    s[leave_down_rpm] = near(gear_rpm_low_exit, gear_rpm_low_rnd);
    s[enter_rpm] = near(gear_rpm_low_entry, gear_rpm_low_rnd);
    s[leave_up_rpm] = std::min(near(gear_rpm_high_exit, gear_rpm_high_rnd), 5970.0f);
    s[speed_low] = setting(gear_speed_low) * speed_scale(s);
    s[speed_high] = setting(gear_speed_high) * speed_scale(s);
    s[pitch_low] = setting(gear_rpm_pitch_low);
    s[pitch_high] = setting(gear_rpm_pitch_high);
}

void enter_up_shift(Context& context) {
    Slot& s = context.slots;
    if (s.integer(gear) >= s.integer(gear_count)) {
        // Out of gears: the car goes through the last one again.
        const float above = s[slow_wheel_speed] - s[speed_low];
        // The four speeds drop by the same amount, so their differences stay and slow_wheel_speed
        // lands on speed_low: 155 in a gear that starts at 120 takes 35 off each.
        for (const At at : {slow_wheel_speed, fast_wheel_speed, speed, fake_speed}) s[at] -= above;
    } else {
        s.set_integer(gear, s.integer(gear) + 1);
    }
    s[shift_duration] = between(s[gear_up_time_min], s[gear_up_time_max], context.shifts);
    s[shift_elapsed] = 0;
    s[shift_start_rpm] = s[rpm];
    // Sets the enter_rpm that update_shift() heads for, so the gear must be chosen first.
    set_up_gear(context);
    s[since_gear_change] = 0;
    fire(s, Sound::UpGearExit, s[throttle]);
}

void enter_down_shift(Context& context) {
    Slot& s = context.slots;
    s[shift_elapsed] = 0;
    s[shift_duration] = between(s[gear_down_time_min], s[gear_down_time_max], context.shifts);
    s[shift_start_rpm] = s[rpm];
    s.set_integer(gear, gear_for_speed(s));
    set_up_gear(context);
    fire(s, Sound::DownGearExit, s[throttle] >= 0.5f ? 1 : 0.5f);
    s[since_gear_change] = 0;
}

void enter_wobble(Context& context) {
    Slot& s = context.slots;
    const auto draw = [&](At low, At high) { return between(s[low], s[high], context.shifts); };
    s[wobble_duration] = draw(gear_up_wobble_time_min, gear_up_wobble_time_max);
    s[wobble_load_scale] = draw(gear_up_wobble_scale_load_min, gear_up_wobble_scale_load_max);
    s[wobble_volume_scale] = draw(gear_up_wobble_scale_volume_min, gear_up_wobble_scale_volume_max);
    s[wobble_elapsed] = 0;
    s[wobble_pitch_scale] = draw(gear_up_wobble_scale_pitch_min, gear_up_wobble_scale_pitch_max) * s[wobble_scale];
}

// The throttle alone moves the revs, as in a car that stands.
void rev_freely(Slot& s) {
    constexpr float held = 0.2f;  // throttle above which they rise
    const float before = s[rpm], pedal = s[throttle];
    // At 0.2 the revs hold; a pedal of 0.6 raises them at 0.6 of blip_rpm_speed, and no pedal
    // lowers them at 0.5 of it.
    const float change = pedal > held ? pedal : (pedal - held) * 2.5f;
    s[rpm] = in_range_of_revs(before + s[time_step] * s[blip_rpm_speed] * change);
    s[volume] = 0.5f;
    s[load] = pedal;
    s[load_slew] = share((1 - s[load_slew]) * pedal * pedal + s[load_slew]);
    if (s[rpm] < before) {
        s[rpm_slew] = s[rpm] < 1500 ? 0.007f : 0.015f;
        s[wanted_aggression] = 0.5f;
    } else if (s[rpm] > before) {
        s[rpm_slew] = 0.1f;
        s[wanted_aggression] = pedal * pedal * 0.3f + 0.5f;
    }
    s[is_limiter_wanted] = 1;
    s[is_free_revving] = 1;
}

// The wheels move the revs, and the pedal says how hard the engine works for it.
void follow_wheels(Slot& s) {
    const float pedal = s[throttle], step = s[time_step];
    s[grain_window] = s[murel_grain_window];
    s[pitch_slew] = 0.2f;
    // This is where the time since a shift advances, so it stands still while the idling flag is
    // set.
    s[since_gear_change] += step;
    s[aggression_rate] = 0.1f;

    // last_throttle is the pedal of the previous tick, so a stab at it adds straight to power. The
    // decay then shrinks power: 0.25 with a step of 0.02 leaves 0.985 of it per tick.
    const float pressed = pedal - s[last_throttle] + s[power];
    s[power] = std::min(share(pressed + (pressed * s[power_load_decay] - pressed) * step), s[power_load_scale]);
    const float steady = mixed(s[off_power_load], s[steady_power_load], pedal), above = s[steady_power] - steady;
    s[steady_power] = steady + above + (above * s[steady_power_load_decay] - above) * step;
    s[wanted_aggression] = s[power] + s[steady_power];

    // `change` must be taken before rpm is overwritten, as it picks the slew rates below.
    const float wanted = revs_of_speed(s), change = wanted - s[rpm];
    s[rpm] = in_range_of_revs(wanted);
    s[rpm_slew] = change > 0 ? 0.05f : wanted < 1500 ? 0.01f : 0.025f;
    s[load_slew] = change > 0 ? 0.05f : 0.025f;
    s[load] = share(pedal - s[brake]);
    s[volume] = mixed(s[weight_volume_min], s[weight_volume_max], s[traction]);
    s[is_free_revving] = s[is_limiter_wanted] = 0;
}

// Sequences are played backwards, a beat in each tick, round and round.
float next_beat(Slot& s, At position, At count, At sequence) {
    // With a count of 4 the beats run 4, 3, 2, 1, 4. Beats outside the table are silent, which
    // covers a count of 0.
    s[position] -= 1;
    if (s[position] <= 0) s[position] = s[count];
    const int beat = qv_base::to_int<int>(s[position]);
    return beat >= 1 && beat <= sequence_length ? s[after(sequence, 4 * (beat - 1))] : 0;
}

void thump(Slot& s) {
    constexpr float starts_at = 2500, full_at = 4000;  // rpm
    if (s[thumper_volume] == 0) return;
    // Taken before the test of the revs, so the sequence moves on even while they are too low for
    // a thump. thumper_volume itself is only a switch here.
    float loudness = next_beat(s, thumper_position, thumper_sequence_count, thumper_sequence);
    if (loudness <= 0 || s[rpm] < starts_at) return;
    loudness *= mixed(s[thumper_volume_off_load], s[thumper_volume_on_load], s[throttle]);
    if (s[rpm] < full_at) loudness *= (s[rpm] - starts_at) / (full_at - starts_at);
    if (loudness > 0.01f) fire(s, Sound::Thumper, loudness);
}

void sound_boost(Slot& s) {
    const bool boosts = s[boost] != 0, boosted = s[last_boost] != 0;
    if (boosts && !boosted) fire(s, Sound::EnterBoost, 1);
    // Counted in ticks, not seconds: 10 to full, 20 back to silence. Beats go on while the level
    // falls.
    s[boost_level] = boosts ? std::min(s[boost_level] + 0.1f, 1.0f) : std::max(s[boost_level] - 0.05f, 0.0f);
    if (s[boost_level] > 0) {
        const float beat = next_beat(s, boost_position, boost_sequence_count, boost_sequence);
        if (beat > 0) fire(s, Sound::Boost, s[boost_level] * beat * s[throttle]);
    }
    if (boosted && !boosts) fire(s, Sound::ExitBoost, 1);
}

// Unburnt fuel, once the foot is off the pedal.
void pop(Context& context) {
    Slot& s = context.slots;
    const float above = s[rpm] - s[high_rpm_pop_cutoff];
    if (s[throttle] >= 0.2f || above <= 0) return;
    const float height = above / (highest_rpm - s[high_rpm_pop_cutoff]);
    const float chance = mixed(s[pop_chance_min_rpm], s[pop_chance_max_rpm], height);  // one in so many
    // A chance of 20 lets through fractions below 0.05, about one tick in 20.
    if (chance * fraction(context.pops) >= 1) return;
    const float loudness = mixed(s[pop_volume_min_rpm], s[pop_volume_max_rpm], height);
    if (loudness > 0) fire(s, Sound::Pop, loudness);
}

void update_drive(Context& context) {
    constexpr float no_traction = 0.05f;
    Slot& s = context.slots;
    if (s.flag(idling)) {
        rev_freely(s);
    } else {
        follow_wheels(s);
        thump(s);
        sound_boost(s);
        // Must come after follow_wheels(), which has just tied the revs to the wheels and cleared
        // both flags. Without grip the throttle raises the revs from there.
        if (s[traction] < no_traction) {
            s[rpm] = in_range_of_revs(s[rpm] + s[time_step] * s[blip_rpm_speed] * s[throttle]);
            s[rpm_slew] = share(0.07f * s[throttle] + 0.03f);
            s[load_slew] = 1;
            s[is_free_revving] = s[is_limiter_wanted] = 1;
        }
        s[is_shifting_up] = s[is_shifting_down] = 0;
    }
    pop(context);
}

void update_skid(Slot& s) {
    s[rpm_slew] = 0.1f;
    s[load_slew] = 0.3f;
    s[is_free_revving] = s[is_limiter_wanted] = 1;
}

// The limiter cuts the fuel until the revs have fallen far enough.
void limit(Slot& s) {
    s[limiter_timer] -= s[time_step];
    if (s[limiter_timer] >= 0) return;
    // From 5900 with a cut-off of 5600 and 200 rpm lost per tick, the revs go to 5700, then 5500,
    // and the next call ends the limiting.
    if (s[limiter_cut_off] > s[limiter_rpm]) {
        s[is_limiting] = 0;
        return;
    }
    s[limiter_rpm] = in_range_of_revs(s[limiter_rpm] - s[time_step] * s[rev_limiter_speed]);
    s[rpm] = s[limiter_rpm];
    s[rpm_slew] = 0.1f;
    s[load] = 0;
    s[load_slew] = 0.05f;
    // Drive sets the volume afresh in each tick, so this factor does not pile up.
    s[volume] *= s[rev_limiter_volume];
    s[wanted_aggression] = 0.8f;
    s[aggression_rate] = 0.1f;
}

void update_limiter(Context& context) {
    Slot& s = context.slots;
    if (s[is_limiting] == 1) {
        limit(s);
        return;
    }
    if (!s.flag(enable_rev_limiter) || s[rpm] < s[rev_limiter_activate_rpm]) return;

    // Now and then the engine holds its highest revs for a while before it is cut off.
    s[limiter_hold] -= s[time_step];
    if (s[limiter_hold] > 0) {
        s[wanted_aggression] = 0.8f;
        s[aggression_rate] = 0.005f;
        s[load] = 1;
        s[load_slew] = 0.2f;
        if (s[steering] >= 0) return;
        s[limiter_hold] = 0;
    }

    s[limiter_armed_rpm] = highest_rpm;
    s[limiter_rpm] = s[rpm];
    s[is_limiting] = 1;
    float cut_off = between(s[rev_limiter_rpm_low], s[rev_limiter_rpm_high], context.shifts);
    s[limiter_timer] = between(s[rev_limiter_min_repeat_time], s[rev_limiter_max_repeat_time], context.shifts);
    // At 10 a hold comes about one time in 10, and limiter_chance then becomes 15, which makes the
    // next one rarer. A miss takes 5 off again, down to 10. The hold is counted down only once
    // this limiting is over.
    if (s[limiter_chance] * fraction(context.limiter) < 1) {
        s[limiter_hold] = 0.5f + 0.5f * fraction(context.limiter);
        s[limiter_chance] += 10;
    }
    s[limiter_chance] = std::clamp(s[limiter_chance] - 5, 10.0f, 30.0f);
    // About one time in ten the revs fall up to 700 rpm deeper, after a wait of up to half a
    // second more.
    if (fraction(context.limiter) < 0.1f) {
        cut_off -= 700 * fraction(context.limiter);
        s[limiter_timer] += 0.5f * fraction(context.limiter);
    }
    s[limiter_cut_off] = in_range_of_revs(cut_off);
    s[wanted_aggression] = 0.85f;
    s[aggression_rate] = 0.05f;
}

// The new gear grips, and the engine swings until it runs with the wheels. The same shapes come upside down as well.
float wobble(float progress, int shape) {
    constexpr int points = 17;
    constexpr float curves[3][points] = {
        {0, -0.9f, -1.257f, -0.786f, 0.171f, 0.6f, 0.258f, -0.258f, -0.528f, -0.57f, -0.456f, -0.201f, 0.08f, 0.19f,
         0.19f, 0.05f, 0},
        {0, -0.6f, -1, -0.7f, 0.2f, 0.5f, 0.5f, 0.3f, 0, -0.2f, -0.3f, -0.25f, -0.1f, 0, 0.1f, 0.05f, 0},
        {0, -0.7f, -0.3f, 0.2f, 0.5f, 0.3f, -0.1f, -0.3f, -0.15f, 0.1f, 0.2f, 0.1f, -0.1f, -0.1f, 0.05f, 0.05f, 0}};
    const auto& curve = curves[shape % 3];
    const float place = progress * (points - 1);
    // The last tick may overshoot a progress of 1; both points are then the final one, which is 0.
    // A progress of 0.5 reads point 8, -0.528 in the first curve.
    const int i = std::min(static_cast<int>(place), points - 1);
    const float value = mixed(curve[i], curve[std::min(i, points - 2) + 1], place - static_cast<float>(i));
    return shape < 3 ? value : -value;
}

void update_wobble(Slot& s, int shape) {
    s[wobble_elapsed] += s[time_step];
    s[pitch] += wobble(s[wobble_elapsed] / s[wobble_duration], shape) * s[wobble_pitch_scale];
    s[rpm_slew] = 0.1f;
    s[load_slew] = 0.3f;
}

void update_shift(Slot& s, bool up) {
    s[shift_elapsed] += s[time_step];
    // A shift without duration goes to its end at once. The last step can pass 1, and
    // in_range_of_revs() keeps the result in bounds.
    const float progress = s[shift_duration] > 0 ? s[shift_elapsed] / s[shift_duration] : 1;
    s[rpm] = in_range_of_revs(mixed(s[shift_start_rpm], up ? s[enter_rpm] : revs_of_speed(s), progress));
    s[rpm_slew] = 0.1f;
    s[volume] = s[up ? gear_up_volume : gear_down_volume];
    s[load] = up ? 0 : 1;  // the clutch is open; before a lower gear the engine is revved up to it
    s[load_slew] = up ? 0.2f : 0.3f;
    s[wanted_aggression] = s[up ? gear_up_load : gear_down_load];
    s[aggression_rate] = 0.3f;
    s[up ? is_shifting_up : is_shifting_down] = 1;
    // Drive may have fired these earlier in the same tick; they are not to sound through a shift.
    for (const Sound sound : {Sound::Pop, Sound::Boost, Sound::Thumper}) clear(s, sound);
}

void set_pitch_and_volume(Slot& s) {
    const float height = share((s[rpm] - lowest_rpm) / (highest_rpm - lowest_rpm));
    s[normalized_rpm] = height;
    s[pitch] += mixed(s[low_rpm_pitch_up], s[high_rpm_pitch_up], height) +
                mixed(s[pitch_without_traction], s[pitch_with_traction], s[traction]) +
                share(s[speed] / 150) * s[speed_pitch_up];
    s[volume] *= s[master_volume];
}

// The loudest sound of this tick pushes the engine back for a while, unless a louder one still does.
void duck_engine(Context& context) {
    Slot& s = context.slots;
    float loudest = 0, release = 0;
    for (int i = 0; i < sound_count; ++i) {
        const auto sound = static_cast<Sound>(i);
        if (!s.flag(of_sound(sound_is_fired, sound))) continue;
        float& loudness = s[of_sound(sound_volume, sound)];
        loudness *= between(s[of_sound(sound_rand_volume_low, sound)], s[of_sound(sound_rand_volume_high, sound)],
                            context.volumes);
        const float push = share(loudness * s[of_sound(sound_ducker_gain, sound)]);
        if (push > loudest) {
            loudest = push;
            release = s[of_sound(sound_ducker_release, sound)];
        }
    }
    // s[duck] still holds the value of the last tick here. A louder push starts a new fall: 0.6
    // with a release of 0.5 s is down to 0.48 after 0.1 s.
    if (loudest > s[duck]) {
        s[duck_start] = loudest;
        s[duck_release] = release;
        s[duck_elapsed] = 0;
    }
    s[duck] = 0;
    if (s[duck_elapsed] < s[duck_release]) {
        s[duck_elapsed] += s[time_step];
        s[duck] = s[duck_start] * std::max(1 - s[duck_elapsed] / s[duck_release], 0.0f);
    }
}

void set_aggression(Slot& s, bool is_given) {
    const float change = s[wanted_aggression] * s[aggression_scale] - s[aggression];
    const float rate = s[aggression_rate];
    s[aggression] = is_given ? s[given_aggression] : share(s[aggression] + std::clamp(change, -rate, rate));
}

// Each band of aggression has a mix of its own; between two thresholds it lies between two bands. Beyond the last
// threshold it goes on changing as it did before it.
void mix_bands(Slot& s) {
    const int count = std::clamp(qv_base::to_int<int>(s[aggression_band_count]), 1, most_bands);
    const auto threshold = [&](int band) { return s[of_band(band_threshold, band)]; };
    int low = 1;
    for (int band = 2; band < count; ++band) {
        if (threshold(band) >= threshold(low) && threshold(band) <= s[aggression]) low = band;
    }
    const int high = std::min(low + 1, count);
    const float range = threshold(high) - threshold(low);
    // Thresholds of 0.2, 0.5 and 0.8 with an aggression of 0.9 pick bands 2 and 3 and a weight of
    // 1.33. Equal thresholds, or a single band, take the values of `high`.
    const float weight = range > 0 ? (s[aggression] - threshold(low)) / range : 1;
    const auto value = [&](At of_first) {
        return mixed(s[of_band(of_first, low)], s[of_band(of_first, high)], weight);
    };

    s[of_sound(sound_volume, Sound::Thumper)] *= value(band_thumper_volume);
    s[of_sound(sound_volume, Sound::Boost)] *= value(band_boost_volume);
    s[mixed_exhaust_volume] = value(band_exhaust_volume) * (1 - s[duck]) * s[exhaust_volume];
    s[mixed_engine_volume] = value(band_engine_volume) * (1 - s[duck]) * s[engine_volume];
    for (int i = 0; i < 8; ++i) s[after(low_pass_freq, 4 * i)] = value(after(band_low_pass_freq, 4 * i));
}

void finish(Context& context) {
    Slot& s = context.slots;
    s[last_speed] = s[speed];
    // follow_wheels() and sound_boost() compare with these in the next tick, so they are saved
    // after the states have run.
    s[last_throttle] = s[throttle];
    s[last_boost] = s[boost];
    set_pitch_and_volume(s);
    duck_engine(context);
    set_aggression(s, context.aggression_is_given);
    // Needs the duck and the aggression of this tick, so it comes after both.
    mix_bands(s);
    // follow_wheels() clears this slot, so it is set again after the states. The next tick then
    // sees it and does not shift up by wheel speed.
    if (s.flag(backwards)) s[is_free_revving] = 1;
}

}  // namespace

bool Machine::is_active(State state) const {
    return std::ranges::find(active_, state) != active_.end();
}

void Machine::enter(State state, Context& context) {
    const bool is_shift = state == State::UpShift || state == State::DownShift;
    // A refused shift leaves since_gear_change alone, so it is tried again in the next tick if its
    // conditions still hold.
    if (is_shift && is_active(State::Wobble)) return;
    // Skid and RevLimiter run beside the others, and the caller checks that they are not active
    // yet. Any other state removes itself and those from Wobble on, then joins the end of the
    // list, where it overrides what comes before it.
    if (state != State::Skid && state != State::RevLimiter)
        std::erase_if(active_, [&](State other) { return other == state || other >= State::Wobble; });
    active_.push_back(state);
    if (state == State::Wobble) enter_wobble(context);
    if (state == State::UpShift) enter_up_shift(context);
    if (state == State::DownShift) enter_down_shift(context);
}

void Machine::frame(Context& context) {
    Slot& s = context.slots;
    if (s[is_gear_ready] == 0) {
        s.set_integer(gear, gear_for_speed(s));
        set_up_gear(context);
        s[is_gear_ready] = 1;
    }
    s[pitch] = 0;
    // Must come before the states are entered, as shifts fire their exit sounds on entry.
    for (int i = 0; i < sound_count; ++i) clear(s, static_cast<Sound>(i));

    enter_what_is_due(context);
    for (std::size_t i = 0; i < active_.size();) {
        const State state = active_[i];
        if (update(state, context)) {
            ++i;
            continue;
        }
        active_.erase(active_.begin() + static_cast<std::ptrdiff_t>(i));
        leave(state, context);
        // leave() may have entered Wobble and rearranged the list, so the index no longer holds.
        // What was entered there gets its first update in the next tick.
        if (state >= State::Wobble) break;
    }
    finish(context);
}

void Machine::enter_what_is_due(Context& context) {
    Slot& s = context.slots;
    // Starts at more than 5 over the speed but ends in update() at less than 3 over it, so it does
    // not flicker: at 60, in above 65, out below 63.
    if (!is_active(State::Skid) && s[slow_wheel_speed] > s[speed] + 5) enter(State::Skid, context);
    if (!is_active(State::RevLimiter)) {
        if (s[is_limiter_wanted] == 1) {
            enter(State::RevLimiter, context);
        } else {
            s[is_limiting] = 0;
        }
    }
    const auto may_shift = [&](State shift) {
        return !is_active(shift) && s[since_gear_change] > s[gear_change_max_frequency];
    };
    // For a gear that ends at 50: wheels over 50 suffice if the engine is not revving freely;
    // otherwise the car itself must pass 60.
    if (may_shift(State::UpShift) && ((s[is_free_revving] != 1 && s[speed_high] < s[slow_wheel_speed]) ||
                                      (s[speed_high] * 1.2f < s[speed] && !s.flag(backwards)))) {
        enter(State::UpShift, context);
    }
    if (may_shift(State::DownShift) && s.integer(gear) > 1) {
        const float lower_gear = s[of_gear(gear_speed_high, s.integer(gear) - 1)] * speed_scale(s);
        const float first_gear = s[gear_speed_high] * speed_scale(s);
        // Lowers the limit while slow_wheel_speed is above fast_wheel_speed: 58 and 48 move a
        // limit of 60 down to 58.
        const float slowing = 0.2f * (s[slow_wheel_speed] - s[fast_wheel_speed]);
        if ((s[throttle] >= 0.9f && s[slow_wheel_speed] < lower_gear - slowing) || s[leave_down_rpm] > s[rpm] ||
            s[slow_wheel_speed] < first_gear * 0.5f) {
            enter(State::DownShift, context);
        }
    }
}

bool Machine::update(State state, Context& context) {
    Slot& s = context.slots;
    switch (state) {
        case State::Drive:
            update_drive(context);
            return true;
        case State::Skid:
            if (s[slow_wheel_speed] < s[speed] + 3) return false;
            update_skid(s);
            return true;
        case State::RevLimiter:
            if (s[is_limiter_wanted] != 1 && s[limiter_stays] == 0) return false;
            update_limiter(context);
            return true;
        case State::Wobble:
            if (s[wobble_elapsed] >= s[wobble_duration]) return false;
            // A shorter wobble is not worth dividing by; setting the elapsed time to the duration
            // ends it in the next tick.
            if (s[wobble_duration] > 0.001f) {
                update_wobble(s, wobbles_);
            } else {
                s[wobble_elapsed] = s[wobble_duration];
            }
            return true;
        case State::UpShift:
        case State::DownShift:
            // With > rather than >=, a shift of no duration still gets one update.
            if (s[shift_elapsed] > s[shift_duration]) return false;
            update_shift(s, state == State::UpShift);
            return true;
    }
    return false;
}

void Machine::leave(State state, Context& context) {
    Slot& s = context.slots;
    const float pedal = s[throttle];
    // Goes through the six shapes of wobble() in turn, 0 to 5.
    if (state == State::Wobble) wobbles_ = wobbles_ >= 5 ? 0 : wobbles_ + 1;
    if (state == State::UpShift) {
        fire(s, Sound::UpGearEngage, pedal);
        s[steady_power] += s[gear_up_exit_power_load] * pedal;
        enter(State::Wobble, context);
    }
    if (state == State::DownShift) {
        fire(s, Sound::DownGearEngage, pedal < 0.5f ? 0.5f : 1);
        // A pedal of 0.2 adds 0.8 of gear_down_exit_power_load; from half throttle on, the pedal's
        // share of gear_up_exit_power_load counts. follow_wheels() lets the surplus decay.
        s[steady_power] +=
            pedal < 0.5f ? (1 - pedal) * s[gear_down_exit_power_load] : pedal * s[gear_up_exit_power_load];
    }
}

}  // namespace qv_audio::state
