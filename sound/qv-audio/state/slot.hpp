#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "qv-audio-formats/engine_states.hpp"

// What the engine-sound state machine is tuned with, and all that it keeps in mind between two ticks. Both lie in one
// block of slots: cars' settings files reach into it by name, and every state reads and writes the same values.
namespace qv_audio::state {

// A slot's place, in bytes.
enum class At : int {
    // Settings under the names that the files give them.
    aggression_band_count = 4,
    lost_gear_min_speed = 372,
    lost_gear_rpm_down_speed = 376,
    lost_gear_fall_rpm_low = 380,
    lost_gear_fall_rpm_high = 384,
    lost_gear_rpm_up_speed = 388,
    lost_gear_rise_rpm_low = 392,
    lost_gear_rise_rpm_high = 396,
    lost_gear_new_gear_rpm_boost_low = 400,
    lost_gear_new_gear_rpm_boost_high = 404,
    skid_threshold = 408,
    skid_rpm_speed = 412,
    thumper_volume = 416,
    thumper_volume_on_load = 420,
    thumper_volume_off_load = 424,
    thumper_sequence_count = 428,
    boost_volume = 496,
    enter_boost_volume = 500,
    exit_boost_volume = 504,
    boost_sequence_count = 508,
    low_speed_blips = 576,
    blip_rpm_speed = 580,
    rev_limiter_activate_rpm = 588,
    rev_limiter_rpm_low = 592,
    rev_limiter_rpm_high = 596,
    rev_limiter_speed = 600,
    rev_limiter_volume = 604,
    rev_limiter_min_repeat_time = 608,
    rev_limiter_max_repeat_time = 612,
    use_murel_input = 616,
    murel_grain_window = 620,
    power_load_scale = 624,
    power_load_decay = 628,
    steady_power_load = 632,
    off_power_load = 636,
    steady_power_load_decay = 640,
    weight_volume_min = 644,
    weight_volume_max = 648,
    high_rpm_pop_cutoff = 660,
    pop_chance_min_rpm = 664,
    pop_chance_max_rpm = 668,
    pop_volume_min_rpm = 672,
    pop_volume_max_rpm = 676,
    speed_pitch_up = 680,
    low_rpm_pitch_up = 684,
    high_rpm_pitch_up = 688,
    deceleration_rpm_boost_scale = 692,
    deceleration_rpm_boost_max = 696,
    low_speed_rpm_drop = 700,
    low_speed_rpm_drop_scale = 704,
    idle_exhaust_volume = 708,
    idle_engine_volume = 712,
    overrun_exhaust_volume = 716,
    overrun_engine_volume = 720,
    accel_exhaust_volume = 724,
    accel_engine_volume = 728,
    exhaust_volume = 732,
    engine_volume = 736,
    one_shot_volume = 740,
    master_volume = 744,
    master_volume_post_dsp = 748,
    gear_up_time_min = 752,
    gear_up_time_max = 756,
    gear_up_volume = 760,
    gear_up_load = 764,
    gear_up_exit_power_load = 768,
    gear_down_time_min = 776,
    gear_down_time_max = 780,
    gear_down_volume = 784,
    gear_down_load = 788,
    gear_down_exit_power_load = 792,
    gear_up_wobble_time_min = 796,
    gear_up_wobble_time_max = 800,
    gear_up_wobble_scale_load_min = 804,
    gear_up_wobble_scale_load_max = 808,
    gear_up_wobble_scale_volume_min = 812,
    gear_up_wobble_scale_volume_max = 816,
    gear_up_wobble_scale_pitch_min = 820,
    gear_up_wobble_scale_pitch_max = 824,
    limiter_pitch_min = 1940,
    limiter_pitch_max = 1944,
    skidding_pitch_max = 1948,
    fake_speed_max = 1968,
    dampen_speed_count = 1972,
    dampen_speed_count_skidding = 1976,
    gear_change_max_frequency = 1980,

    // Settings that come several times. These are the first ones; the functions below lead to the others.
    band_threshold = 8,  // a band of aggression begins here
    band_exhaust_volume = 12,
    band_engine_volume = 16,
    band_thumper_volume = 20,
    band_boost_volume = 24,
    band_low_pass_freq = 28,  // from here on as the working values that are mixed from the bands
    camera_weight = 216,      // no file names it
    camera_exhaust_volume = 220,
    camera_engine_volume = 224,
    camera_one_shot_volume = 228,
    camera_rear_volume = 232,
    camera_low_pass_scaler = 236,
    camera_low_pass_adder = 240,
    camera_band_pass_scaler = 244,
    camera_band_pass_adder = 248,
    camera_saturation_scaler = 252,
    camera_saturation_adder = 256,
    camera_thumper_volume = 260,
    camera_master_volume = 264,
    thumper_sequence = 432,
    boost_sequence = 512,
    gear_rpm_low_exit = 832,
    gear_rpm_high_exit = 836,
    gear_rpm_low_entry = 840,
    gear_rpm_low_rnd = 844,
    gear_rpm_high_rnd = 848,
    gear_up_wobble_scale = 852,
    gear_aggression_scale = 856,
    gear_speed_low = 860,
    gear_speed_high = 864,
    gear_rpm_pitch_low = 868,
    gear_rpm_pitch_high = 872,
    sound_engine_mix_send = 1200,
    sound_lfe_send = 1204,
    sound_front_send = 1208,
    sound_rear_send = 1212,
    sound_rand_volume_low = 1216,
    sound_rand_volume_high = 1220,
    sound_ducker_gain = 1224,
    sound_ducker_release = 1228,

    enable_rev_limiter = 584,  // a flag
    gear_count = 828,          // an integer

    // The car, as the machine sees it. Speeds are in mph.
    speed = 1140,
    throttle = 1144,
    brake = 1148,
    steering = 1152,
    wheel_spin = 1156,
    traction = 1160,
    boost = 1168,
    reversing = 1172,
    given_aggression = 1176,
    idling = 1180,     // a flag: the car stands, and the throttle alone moves the revs
    backwards = 1181,  // a flag
    last_speed = 1672,
    last_throttle = 1676,
    last_boost = 1700,
    slow_wheel_speed = 1868,  // this one chooses the gear
    fast_wheel_speed = 1872,
    top_speed = 1876,
    raw_speed = 1880,
    fake_speed = 1964,  // what is added to all speeds, so that a car at its limit still goes through its gears
    time_step = 1756,   // s

    // The engine.
    rpm = 1668,  // 1000 to 6000
    normalized_rpm = 1184,
    rpm_slew = 1188,
    load = 1192,
    load_slew = 1196,
    volume = 1600,
    pitch = 1604,  // semitones
    pitch_slew = 1608,
    grain_window = 1612,
    is_free_revving = 1780,
    steady_power = 1680,
    power = 1684,
    aggression = 1624,
    wanted_aggression = 1760,
    aggression_rate = 1764,

    // What the bands give for this aggression.
    mixed_exhaust_volume = 1628,
    mixed_engine_volume = 1632,
    low_pass_freq = 1636,
    low_pass_wet = 1640,
    low_pass_q = 1644,
    band_pass_freq = 1648,
    band_pass_wet = 1652,
    band_pass_q = 1656,
    saturation_amount = 1660,
    saturation_mix = 1664,

    // The gearbox.
    gear = 1688,  // an integer, from 1 on
    is_gear_ready = 1776,
    since_gear_change = 1860,  // s
    shift_start_rpm = 1696,
    shift_elapsed = 1704,
    shift_duration = 1708,
    is_shifting_up = 1616,
    is_shifting_down = 1620,
    leave_down_rpm = 1712,
    leave_up_rpm = 1716,
    enter_rpm = 1720,
    wobble_scale = 1724,
    aggression_scale = 1728,
    speed_low = 1732,
    speed_high = 1736,
    pitch_low = 1740,
    pitch_high = 1744,
    pitch_without_traction = 652,
    pitch_with_traction = 656,
    wobble_elapsed = 1824,
    wobble_duration = 1828,
    wobble_load_scale = 1832,
    wobble_volume_scale = 1836,
    wobble_pitch_scale = 1840,

    // The rev limiter.
    limiter_hold = 1748,
    limiter_chance = 1752,
    is_limiter_wanted = 1784,
    limiter_cut_off = 1788,
    limiter_rpm = 1792,
    is_limiting = 1796,
    limiter_timer = 1800,
    limiter_stays = 1804,
    limiter_armed_rpm = 1864,

    // Single sounds, and how far they push the engine back.
    sound_is_fired = 1232,  // a flag
    sound_volume = 1236,
    boost_level = 1812,
    boost_position = 1816,
    thumper_position = 1820,
    duck = 1844,
    duck_start = 1848,
    duck_release = 1852,
    duck_elapsed = 1856,

    // What the mix of all sounds would change. Nothing does so far.
    mix_weight = 1888,
    mix_exhaust = 1892,
    mix_engine = 1896,
    mix_low_pass_scaler = 1908,
    mix_low_pass_adder = 1912,
    mix_band_pass_scaler = 1916,
    mix_band_pass_adder = 1920,
    mix_saturation_scaler = 1924,
    mix_saturation_adder = 1928,
    mix_thumper = 1932,
    mix_master = 1936,
};

enum class Sound : int {
    Pop,
    UpGearExit,
    UpGearEngage,
    DownGearExit,
    DownGearEngage,
    Backfire,
    EnterBoost,
    Boost,
    ExitBoost,
    Thumper,
};
inline constexpr int sound_count = 10;
inline constexpr int most_gears = 7, most_bands = 4, camera_count = 3, sequence_length = 16;

// Slots of one of several: the second gear's highest speed is of_gear(At::gear_speed_high, 2).
constexpr At after(At first, int bytes) {
    return static_cast<At>(static_cast<int>(first) + bytes);
}
constexpr At of_band(At first, int band) {  // from 1
    return after(first, 52 * (band - 1));
}
constexpr At of_camera(At first, int camera) {  // from 0
    return after(first, 52 * camera);
}
constexpr At of_gear(At first, int gear) {  // from 1
    return after(first, 44 * (gear - 1));
}
constexpr At of_sound(At first, Sound sound) {
    return after(first, 40 * static_cast<int>(sound));
}

class Slot {
public:
    Slot();  // an engine of no particular car

    // A car's engine. A setting that the car lacks counts as 0.
    static Slot parse(std::span<const qv_audio_formats::FloatParameter> settings);

    float& operator[](At at) { return words_[static_cast<std::size_t>(at) / 4]; }
    float operator[](At at) const { return words_[static_cast<std::size_t>(at) / 4]; }

    // Those slots that hold no float.
    std::int32_t integer(At at) const;
    void set_integer(At at, std::int32_t value);
    bool flag(At at) const;  // one byte of a word
    void set_flag(At at, bool value);

private:
    std::array<float, 498> words_{};
};

}  // namespace qv_audio::state
