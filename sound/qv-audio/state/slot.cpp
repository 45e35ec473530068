/*
 * Ties the setting names found in cars' files to places in the slot block, and fills that block.
 * Tables give names, defaults and limits; list_settings spreads them over bands, cameras, gears
 * and sounds into one flat list. The constructor writes the list's defaults first and then the
 * machine's starting state. parse begins from such a block and overwrites the named settings with
 * the file's values. The accessors at the end read and write integers and single-byte flags in
 * words that are declared as floats, so a slot has to be read in the same way as it was written.
 */
#include "qv-audio/state/slot.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <string>
#include <unordered_map>
#include <vector>

#include "qv-base/numbers.hpp"

namespace qv_audio::state {

namespace {

using enum At;

// The lowest finite float, so that clamping against it changes no finite value. It lets a setting
// have an upper limit alone, as the two dampen counts do with none and 10.
constexpr float none = -std::numeric_limits<float>::max();

// One named slot. The constructor uses only the initial value and does not clamp it; parse uses
// only the limits and the gear, because a name that the file lacks counts as 0 there and not as
// the initial value.
struct Setting {
    std::string name;
    At at;
    float initial;
    float lowest = none;
    float highest = std::numeric_limits<float>::max();
    int gear = 0;  // that it belongs to, or 0
};

// Those that stand for themselves.
const Setting single_settings[] = {
    {"SettingsAggressionBandCount", aggression_band_count, 3},
    {"SettingsLostGearMinSpeed", lost_gear_min_speed, 50},
    {"SettingsLostGearRpmDownSpeed", lost_gear_rpm_down_speed, 8000},
    {"SettingsLostGearFallRpmLow", lost_gear_fall_rpm_low, 3000},
    {"SettingsLostGearFallRpmHigh", lost_gear_fall_rpm_high, 3500},
    {"SettingsLostGearRpmUpSpeed", lost_gear_rpm_up_speed, 11000},
    {"SettingsLostGearRiseRpmLow", lost_gear_rise_rpm_low, 5700},
    {"SettingsLostGearRiseRpmHigh", lost_gear_rise_rpm_high, 6000},
    {"SettingsLostGearNewGearRpmBoostLow", lost_gear_new_gear_rpm_boost_low, 1000},
    {"SettingsLostGearNewGearRpmBoostHigh", lost_gear_new_gear_rpm_boost_high, 1500},
    {"SettingsSkidThreshold", skid_threshold, 0.2f},
    {"SettingsSkidRpmSpeed", skid_rpm_speed, 2000},
    {"SettingsThumperVolume", thumper_volume, 1},
    {"SettingsThumperVolumeOnLoad", thumper_volume_on_load, 1},
    {"SettingsThumperVolumeOffLoad", thumper_volume_off_load, 0.9f},
    {"SettingsThumperSequenceCount", thumper_sequence_count, 4},
    {"SettingsBoostVolume", boost_volume, 1},
    {"SettingsEnterBoostVolume", enter_boost_volume, 0.8f},
    {"SettingsExitBoostVolume", exit_boost_volume, 0.3f},
    {"SettingsBoostSequenceCount", boost_sequence_count, 4},
    {"SettingsLowSpeedBlips", low_speed_blips, 15},
    {"SettingsBlipRpmSpeed", blip_rpm_speed, 3000},
    {"SettingsRevLimiterActivateRpm", rev_limiter_activate_rpm, 6000, 1000, 6000},
    {"SettingsRevLimiterRpmLow", rev_limiter_rpm_low, 5850, 1000, 6000},
    {"SettingsRevLimiterRpmHigh", rev_limiter_rpm_high, 5900, 1000, 6000},
    {"SettingsRevLimiterSpeed", rev_limiter_speed, 4150},
    {"SettingsRevLimiterVolume", rev_limiter_volume, 0.5f},
    {"SettingsRevLimiterMinRepeatTime", rev_limiter_min_repeat_time, 0.05f},
    {"SettingsRevLimiterMaxRepeatTime", rev_limiter_max_repeat_time, 0.1f},
    {"SettingsUseMurelInput", use_murel_input, 1},
    {"SettingsMurelGrainWindow", murel_grain_window, 5},
    {"SettingPowerLoadScale", power_load_scale, 0.3f},
    {"SettingPowerLoadDecay", power_load_decay, 0.01f},
    {"SettingSteadyPowerLoad", steady_power_load, 0.6f},
    {"SettingOffPowerLoad", off_power_load, 0.3f},
    {"SettingSteadyPowerLoadDecay", steady_power_load_decay, 0.01f},
    {"SettingWeightVolumeMin", weight_volume_min, 0.6f},
    {"SettingWeightVolumeMax", weight_volume_max, 0.8f},
    {"SettingHighRpmPopCutoff", high_rpm_pop_cutoff, 1500},
    {"SettingPopChanceMinRpm", pop_chance_min_rpm, 30},
    {"SettingPopChanceMaxRpm", pop_chance_max_rpm, 30},
    {"SettingPopVolumeMinRpm", pop_volume_min_rpm, 0.3f},
    {"SettingPopVolumeMaxRpm", pop_volume_max_rpm, 1},
    {"SettingSpeedPitchUp", speed_pitch_up, 1},
    {"SettingLowRpmPitchUp", low_rpm_pitch_up, 1},
    {"SettingHighRpmPitchUp", high_rpm_pitch_up, 1.8f},
    {"SettingDecelerationRpmBoostScale", deceleration_rpm_boost_scale, 3},
    {"SettingDecelerationRpmBoostMax", deceleration_rpm_boost_max, 10},
    {"SettingLowSpeedRpmDrop", low_speed_rpm_drop, 15},
    {"SettingLowSpeedRpmDropScale", low_speed_rpm_drop_scale, 10},
    {"SettingIdleExhaustVolume", idle_exhaust_volume, 0.5f},
    {"SettingIdleEngineVolume", idle_engine_volume, 0.1f},
    {"SettingOverRunExhaustVolume", overrun_exhaust_volume, 0.7f},
    {"SettingOverRunEngineVolume", overrun_engine_volume, 0.7f},
    {"SettingAccelExhaustVolume", accel_exhaust_volume, 0.8f},
    {"SettingAccelEngineVolume", accel_engine_volume, 1},
    {"SettingExhaustVolume", exhaust_volume, 1},
    {"SettingEngineVolume", engine_volume, 1},
    {"SettingOneShotVolume", one_shot_volume, 0.3f},
    {"SettingMasterVolume", master_volume, 1},
    {"SettingMasterVolumePostDSP", master_volume_post_dsp, 1},
    {"SettingGearUpTimeMin", gear_up_time_min, 0.3f},
    {"SettingGearUpTimeMax", gear_up_time_max, 0.4f},
    {"SettingGearUpVolume", gear_up_volume, 1},
    {"SettingGearUpLoad", gear_up_load, 0},
    {"SettingGearUpExitPowerLoad", gear_up_exit_power_load, 1},
    {"SettingGearDownTimeMin", gear_down_time_min, 0.2f},
    {"SettingGearDownTimeMax", gear_down_time_max, 0.25f},
    {"SettingGearDownVolume", gear_down_volume, 0.5f},
    {"SettingGearDownLoad", gear_down_load, 0.5f},
    {"SettingGearDownExitPowerLoad", gear_down_exit_power_load, 1},
    {"SettingGearUpWobbleTimeMin", gear_up_wobble_time_min, 0.4f},
    {"SettingGearUpWobbleTimeMax", gear_up_wobble_time_max, 0.6f},
    {"SettingGearUpWobbleScaleLoadMin", gear_up_wobble_scale_load_min, 0.8f},
    {"SettingGearUpWobbleScaleLoadMax", gear_up_wobble_scale_load_max, 1},
    {"SettingGearUpWobbleScaleVolumeMin", gear_up_wobble_scale_volume_min, 0},
    {"SettingGearUpWobbleScaleVolumeMax", gear_up_wobble_scale_volume_max, 0},
    {"SettingGearUpWobbleScalePitchMin", gear_up_wobble_scale_pitch_min, 3},
    {"SettingGearUpWobbleScalePitchMax", gear_up_wobble_scale_pitch_max, 5},
    {"SettingsLimiterPitchMin", limiter_pitch_min, 0.1f},
    {"SettingsLimiterPitchMax", limiter_pitch_max, 0.2f},
    {"SettingsSkiddingPitchMax", skidding_pitch_max, 1},
    {"SettingsFakeSpeedMax", fake_speed_max, 1},
    {"SettingsDampenSpeedCount", dampen_speed_count, 4, none, 10},
    {"SettingsDampenSpeedCountSkidding", dampen_speed_count_skidding, 10, none, 10},
    {"SettingGearChangeMaxFrequency", gear_change_max_frequency, 0.5f},
};

// Those that come several times, with the name's part before or after the number, in the order of their slots.
struct Part {
    const char* name;
    float initial;
};
// The position in this table is the offset in words from band_threshold, so an entry can't be
// moved or inserted without moving its slot. 13 entries of 4 bytes fill the 52 bytes by which
// of_band steps.
constexpr Part band_parts[] = {
    {"SettingsAggressionBand_", 0},   {"SettingsExhaustVolume_", 0.3f}, {"SettingsEngineVolume_", 0.6f},
    {"SettingsThumperVolume_", 0.8f}, {"SettingsBoostVolume_", 0},      {"SettingsLowPassFreq_", 200},
    {"SettingsLowPassWet_", 2},       {"SettingsLowPassQ_", 0.4f},      {"SettingsBandPassFreq_", 1500},
    {"SettingsBandPassWet_", 3},      {"SettingsBandPassQ_", 0.5f},     {"SettingsSaturationAmount_", 0.1f},
    {"SettingsSaturationMix_", 0.1f},
};
// Starts at camera_exhaust_volume, one word into the camera's block, since the weight before it
// has no name. These 12 words and the weight make up the 52 bytes by which of_camera steps.
constexpr Part camera_parts[] = {
    {"SettingExhaustVolume_Camera_", 1},   {"SettingEngineVolume_Camera_", 1},  {"SettingOneShotVolume_Camera_", 1},
    {"SettingRearVolume_Camera_", 1},      {"SettingLPFScaler_Camera_", 1},     {"SettingLPFAdder_Camera_", 0},
    {"SettingBandPassScaler_Camera_", 1},  {"SettingBandPassAdder_Camera_", 0}, {"SettingSaturationScaler_Camera_", 1},
    {"SettingSaturationAdder_Camera_", 0}, {"SettingThumperVolume_Camera_", 1}, {"SettingMasterVolume_Camera_", 1},
};
// 11 words, which fill the 44 bytes by which of_gear steps. Seven gears from 832 on end at 1140,
// where the car's speed lies, so neither a further entry nor a further gear has room here.
constexpr Part gear_parts[] = {
    {"RpmLowExit", 2500}, {"RpmHighExit", 3800},   {"RpmLowEntry", 5600},  {"RpmLowRnd", 200},
    {"RpmHighRnd", 100},  {"UpWobbleScale", 0.5f}, {"AggressionScale", 1}, {"SpeedLow", 0},
    {"SpeedHigh", 30},    {"RpmPitchLow", 0},      {"RpmPitchHigh", 0},
};
// These 8 words take 32 of the 40 bytes by which of_sound steps. The other two words are the
// sound's fired flag and its volume, which no file names.
constexpr Part sound_parts[] = {
    {"EngineMixSend", 0}, {"LFESend", 0},        {"FrontSend", 0},  {"RearSend", 0},
    {"RandVolumeLow", 1}, {"RandVolumeHigh", 1}, {"DuckerGain", 0}, {"DuckerRelease", 0.5f},
};
// In the order of the enum Sound, because the index is cast to it to find the slots.
constexpr const char* sound_names[sound_count] = {
    "Pop",      "UpGearExit", "UpGearEngage", "DownGearExit", "DownGearEngage",
    "Backfire", "EnterBoost", "Boost",        "ExitBoost",    "Thumper"};
// Ten beats are written out; the other six of the sixteen are 0, as are the last three of the
// boost's below.
constexpr float thumper_beats[sequence_length] = {1, 0.5f, 1, 0.5f, 0, 0, 0.9f, 0, 0, 0.95f};
constexpr float boost_beats[sequence_length] = {1, 0.5f, 1, 0.5f, 0, 0, 1, 0, 0, 0.85f, 0, 0, 0.95f};

// Builds the flat list from the tables. The names must match those in the files to the letter,
// including whether they begin with Setting or Settings, which differs from group to group.
std::vector<Setting> list_settings() {
    std::vector<Setting> settings(std::begin(single_settings), std::end(single_settings));
    // Turns a table index into a slot, at 4 bytes a word. For SettingGear_2_SpeedHigh the block of
    // gear 2 starts at 832 + 44 = 876, and index 8 adds 32, which gives 908, the same as
    // of_gear(gear_speed_high, 2). Limits are left at their defaults, so repeated settings are
    // never clamped to a narrower range.
    const auto add = [&](std::string name, At first, std::size_t index, float initial, int gear = 0) {
        settings.push_back({.name = std::move(name),
                            .at = after(first, 4 * static_cast<int>(index)),
                            .initial = initial,
                            .gear = gear});
    };
    // Slots count from 0 but the names from 1: SettingsThumperSequence_1 is the word at 432.
    for (int i = 0; i < sequence_length; ++i) {
        add("SettingsThumperSequence_" + std::to_string(i + 1), thumper_sequence, i, thumper_beats[i]);
        add("SettingsBoostSequence_" + std::to_string(i + 1), boost_sequence, i, boost_beats[i]);
    }
    for (int band = 1; band <= most_bands; ++band)
        for (std::size_t i = 0; i < std::size(band_parts); ++i)
            add(band_parts[i].name + std::to_string(band), of_band(band_threshold, band), i, band_parts[i].initial);
    // Cameras count from 0 in the slots and from 1 in the names, unlike bands and gears, which
    // count from 1 in both.
    for (int camera = 0; camera < camera_count; ++camera)
        for (std::size_t i = 0; i < std::size(camera_parts); ++i)
            add(camera_parts[i].name + std::to_string(camera + 1), of_camera(camera_exhaust_volume, camera), i,
                camera_parts[i].initial);
    // The gear's number is also kept in the setting, so that parse can pass over gears that the
    // car does not have.
    for (int gear = 1; gear <= most_gears; ++gear)
        for (std::size_t i = 0; i < std::size(gear_parts); ++i)
            add("SettingGear_" + std::to_string(gear) + "_" + gear_parts[i].name, of_gear(gear_rpm_low_exit, gear), i,
                gear_parts[i].initial, gear);
    for (int sound = 0; sound < sound_count; ++sound)
        for (std::size_t i = 0; i < std::size(sound_parts); ++i)
            add(std::string("Settings") + sound_names[sound] + sound_parts[i].name,
                of_sound(sound_engine_mix_send, static_cast<Sound>(sound)), i, sound_parts[i].initial);
    return settings;
}

// The list is built at the first call and shared from then on, so that further slots don't put the
// names together again.
const std::vector<Setting>& all_settings() {
    static const std::vector<Setting> settings = list_settings();
    return settings;
}

// What the machine starts with, where it is not 0. Some slots without a name are kept as they were found.
constexpr std::pair<At, float> initial_state[] = {
    {pitch_without_traction, 1},
    {pitch_with_traction, -1},
    {volume, 0.5f},
    {pitch_slew, 0.1f},
    {band_pass_q, 1},
    {rpm, 1000},
    {At{1692}, 1},
    {leave_down_rpm, 1000},
    {leave_up_rpm, 6000},
    {enter_rpm, 1000},
    {aggression_scale, 1},
    {speed_high, 30},
    {limiter_chance, 10},
    {wanted_aggression, 0.5f},
    {aggression_rate, 1},
    {limiter_rpm, 6000},
    {limiter_armed_rpm, 6000},
    {top_speed, 120},
    {mix_weight, 1},
    {mix_exhaust, 1},
    {mix_engine, 1},
    {At{1900}, 1},
    {At{1904}, 1},
    {mix_low_pass_scaler, 1},
    {mix_low_pass_adder, 3},
    {mix_band_pass_scaler, 1},
    {mix_saturation_scaler, 1},
    {mix_thumper, 2},
    {mix_master, 1},
    {At{1956}, 0.06283186f},
    {At{1960}, 0.1f},
    {At{1984}, 1},
};

}  // namespace

// Words that neither the tables nor the lines below mention stay 0 from the array's own
// initialisation.
Slot::Slot() {
    for (const Setting& setting : all_settings()) (*this)[setting.at] = setting.initial;
    for (const auto& [at, value] : initial_state) (*this)[at] = value;
    for (int camera = 0; camera < camera_count; ++camera) (*this)[of_camera(camera_weight, camera)] = 1;
    for (int sound = 0; sound < sound_count; ++sound) (*this)[of_sound(sound_volume, static_cast<Sound>(sound))] = 1;
    // These two are integers, so they go in by their bits; assigning 5 through the index operator
    // would store the float 5, which integer() would not read back as 5.
    set_integer(gear_count, 5);
    set_integer(gear, 1);
}

// Starts from the constructor's defaults and replaces them by the file's values, so the machine's
// starting state is kept except where it is changed here.
Slot Slot::parse(std::span<const qv_audio_formats::FloatParameter> settings) {
    // The keys are views and not copies, so the names' text has to last until parse returns.
    std::unordered_map<std::string_view, float> values;
    for (const auto& [name, value] : settings) values[name] = value;  // the last of a name holds
    const auto value_of = [&](std::string_view name) {
        const auto found = values.find(name);
        return found == values.end() ? 0 : found->second;
    };

    Slot slot;
    // Cut off at 7, the number of gear blocks that there is room for. Without a count in the file
    // it is 0, and then the loop below reads no gear's settings.
    const int gears = std::min(qv_base::to_int<int>(value_of("SettingGearCount")), most_gears);
    slot.set_integer(gear_count, gears);
    slot.set_flag(enable_rev_limiter, value_of("SettingsEnableRevLimiter") != 0);
    // The constructor sets these to 1 and -1. No setting names them, so the loop below leaves them
    // at 0.
    slot[pitch_without_traction] = slot[pitch_with_traction] = 0;
    for (const Setting& setting : all_settings()) {
        // Gears above the count keep the constructor's defaults instead of falling to 0: with a
        // count of 5, the speed_high of gears 6 and 7 stays 30. The first test makes sure that
        // settings of no gear are read whatever the count is.
        if (setting.gear > 0 && setting.gear > gears) continue;
        const float value = value_of(setting.name);
        // Infinity and NaN count as 0 before the limits apply; clamp alone would let NaN through.
        // The limits hold for missing settings too: without SettingsRevLimiterActivateRpm the 0 is
        // raised to 1000.
        slot[setting.at] = std::clamp(std::isfinite(value) ? value : 0, setting.lowest, setting.highest);
    }
    return slot;
}

// Takes the word's bits as they are and converts nothing. A stored 5 comes back as 5 here, while
// the index operator would show it as a tiny float next to 0.
std::int32_t Slot::integer(At at) const {
    return std::bit_cast<std::int32_t>((*this)[at]);
}
void Slot::set_integer(At at, std::int32_t value) {
    (*this)[at] = std::bit_cast<float>(value);
}

// The place's remainder by 4 chooses the byte, counted from the lowest. idling at 1180 gets 0xFF
// and backwards at 1181 gets 0xFF00, both in word 295, since the index operator rounds the place
// down to a whole word.
static std::uint32_t byte_mask(At at) {
    return 0xFFu << (static_cast<unsigned>(at) % 4 * 8);
}
// Any bit set in the byte counts as true, not just the 1 that set_flag writes.
bool Slot::flag(At at) const {
    return (std::bit_cast<std::uint32_t>((*this)[at]) & byte_mask(at)) != 0;
}
// Changes one byte and keeps the other three, because flags can share a word. If idling is set,
// the word is 0x00000001, and setting backwards makes it 0x00000101. Assigning a float to either
// place would overwrite both.
void Slot::set_flag(At at, bool value) {
    // The old byte is cleared first, so that the new value replaces it instead of being merged
    // with it; otherwise a flag could never be switched off.
    const std::uint32_t others = std::bit_cast<std::uint32_t>((*this)[at]) & ~byte_mask(at);
    (*this)[at] = std::bit_cast<float>(others | (value ? 0x01010101u & byte_mask(at) : 0));
}

}  // namespace qv_audio::state
