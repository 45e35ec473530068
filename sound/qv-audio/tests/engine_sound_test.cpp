/*
 * Checks the engine sound from single grains up to the settings that steer it, with banks and
 * settings made up in memory. The demo banks are written to bytes and read back by the engine, so
 * the reader is tested along with the player. Sound is judged by its waves a second, its loudest
 * sample or its exact samples. The state engine is stepped 60 times a second, and tests that need
 * revs to build up feed those of one tick into the next. Settings are lists of names and numbers,
 * in which the last of a name counts.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "qv-audio/engine.hpp"
#include "qv-audio/grain_control.hpp"
#include "qv-audio/state/update.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/engine_bank.hpp"

namespace qv_audio {
namespace {

using demo::EngineBank;
using qv_audio_formats::FloatParameter;
using testing::Each;
using testing::ElementsAre;

constexpr double pi = std::numbers::pi;
constexpr std::uint32_t output_rate = 44100;

// An engine that hums one wave in each cycle, from 10 cycles a second to 50.
EngineBank humming_engine(int grains = 300) {
    EngineBank bank;
    for (int i = 0; i < grains; ++i) {
        // Spreads the grains evenly: of 300, grain 0 gets 10 and grain 299 gets 50. It takes at
        // least two grains, since a single one would divide 0 by 0.
        const double frequency = 10 + 40.0 * i / (grains - 1);
        // The length is rounded to whole samples and the sine is then fitted to that length, so
        // each grain holds exactly one wave and joins the next one near 0.
        std::vector<float> cycle(std::lround(EngineBank::sample_rate / frequency));
        for (std::size_t k = 0; k < cycle.size(); ++k)
            cycle[k] = static_cast<float>(0.5 * std::sin(2 * pi * static_cast<double>(k) / cycle.size()));
        bank.under_load.push_back({cycle, cycle});
        bank.without_load.push_back({cycle, cycle});
    }
    // The reference stays valid because nothing is added to under_load after this. Idling
    // therefore hums at 10 waves a second.
    const auto& lowest = bank.under_load.front();
    bank.idling_exhaust = lowest.exhaust;
    bank.idling_engine = lowest.engine;
    // Kind 2 is the only shot in this bank; the test of the shots relies on kind 3 being absent.
    bank.shots = {{2, std::vector<float>(5000, 0.25f)}};
    return bank;
}

// Takes the result without asking whether there is one, so it is only for banks that the reader
// accepts.
GrainEngine engine_of(const EngineBank& bank) {
    return *GrainEngine::from_murel_bytes(demo::engine_bank::write(bank), output_rate);
}

// Waves a second, by where they rise through 0.
double frequency_of(std::span<const float> samples) {
    // Eleven rises that span 44100 samples enclose ten waves, which gives 10 a second. Measuring
    // from first to last rise keeps the cut-off waves at both ends out of the count.
    std::vector<std::size_t> rises;
    for (std::size_t i = 1; i < samples.size(); ++i)
        if (samples[i - 1] < 0 && samples[i] >= 0) rises.push_back(i);
    // Silence or less than one full wave has no distance to divide by, so it counts as 0.
    if (rises.size() < 2) return 0;
    return static_cast<double>(rises.size() - 1) * output_rate / static_cast<double>(rises.back() - rises.front());
}

// Revs from 0 to 1 run along the bank's 10 to 50 waves a second, so 0.5 means 10 + 40 * 0.5 = 30.
// At revs 0, half load turns a little faster than either no load or full load.
TEST(GrainEngine, TurnsAsFastAsItIsAskedTo) {
    struct Case {
        float rpm, load;
        double waves;  // a second
    };
    for (const auto& [rpm, load, waves] : {Case{0, 0, 10}, Case{0, 0.5f, 13.3}, Case{0, 1, 10}, Case{0.5f, 0.5f, 30},
                                           Case{0.5f, 1, 30}, Case{1, 0, 50}}) {
        GrainEngine engine = engine_of(humming_engine());
        std::vector<float> sound(4 * output_rate);
        engine.render(rpm, load, sound);
        // The first of the four seconds is left out, so that starting up does not count. Dividing
        // by the expected waves makes the tolerance 5 percent of each case: 0.5 waves at 10, but
        // 2.5 at 50.
        EXPECT_NEAR(frequency_of(std::span(sound).last(3 * output_rate)) / waves, 1, 0.05)
            << "at revs " << rpm << " and load " << load;
        EXPECT_FLOAT_EQ(engine.rpm(), rpm);
    }
}

// The grains hold a constant 0.5, so each sample of the block shows the gain directly: sample 25
// of 50 has to be 0.25.
TEST(GrainEngine, FadesInOverItsFirstCycle) {
    std::vector<Grain> grains(3, {.channels = {Samples(100, 0.5f)}, .length = 100});
    std::vector<Sweep> sweeps;
    sweeps.emplace_back(0, grains);
    auto engine = GrainEngine::from_sweeps(sweeps, output_rate, output_rate);
    const auto block = engine->next_block(0.5f, 0);
    // Only the mean of the old and the new gain counts for the length, and the old one is 0.
    ASSERT_EQ(block.size(), 50u);
    for (std::size_t i = 0; i < block.size(); ++i) EXPECT_NEAR(block[i], 0.5f * i / 50, 1e-6);
}

// A bank that can be read but has no usable grains still gives an engine, and that engine is
// silent. Only a bank without any sweeps, or without any bytes, gives no engine at all.
TEST(GrainEngine, KeepsQuietWhenItsBankHasNothingToPlay) {
    std::vector<Sweep> unknown;
    unknown.emplace_back(7, std::vector<Grain>{{.channels = {Samples(100, 0.5f)}, .length = 100}});
    // A grain of length 0 brings no samples, yet the render has to come to an end with its 1000
    // samples filled.
    std::vector<Sweep> empty;
    empty.emplace_back(0, std::vector<Grain>{{.channels = {Samples{}}, .length = 0}});
    for (const auto& sweeps : {unknown, empty}) {
        std::vector<float> sound(1000);
        GrainEngine::from_sweeps(sweeps, output_rate, output_rate)->render(0.5f, 0.5f, sound);
        EXPECT_THAT(sound, Each(0.0f));
    }
    EXPECT_FALSE(GrainEngine::from_sweeps({}, output_rate, output_rate));
    EXPECT_FALSE(GrainEngine::from_murel_bytes({}, output_rate));
}

TEST(GrainEngine, PlaysShotsOfTheKindsThatItHas) {
    GrainEngine engine = engine_of(humming_engine());
    EXPECT_FALSE(engine.trigger(3, true, 0, 1));
    // These start in the same moment without a render between them, so none can end and all 16
    // places are taken.
    for (int i = 0; i < 16; ++i) EXPECT_TRUE(engine.trigger(2, true, 0, 1));
    EXPECT_FALSE(engine.trigger(2, true, 0, 1)) << "16 are playing";
    std::vector<float> sound(output_rate);
    // Shots end only as sound is rendered. This second lets them run out, which frees a place for
    // the next trigger.
    engine.render(0, 0, sound);
    EXPECT_TRUE(engine.trigger(2, true, 0, 1));
    // 16 and then one more: the two refused triggers do not count as started.
    EXPECT_EQ(engine.voices_started(), 17u);
}

// After use_drives, what set asks for is not heard; the sound begins with the first drive. This
// keeps an engine from humming at some default before its state machine has spoken.
TEST(GrainControl, IsSilentUntilItsStateMachineDrivesIt) {
    GrainEngine engine = engine_of(humming_engine());
    GrainControl control;
    control.use_drives();
    std::vector<float> sound(output_rate);
    control.set(0.5f, 0.5f);
    control.render(engine, sound);
    EXPECT_THAT(sound, Each(0.0f));
    control.drive({.rpm = 0.5f, .load = 0.5f});
    control.render(engine, sound);
    EXPECT_GT(std::ranges::max(sound), 0.1f);
    EXPECT_FLOAT_EQ(control.rpm(), 0.5f);
}

// The first render only has to come through, and its samples are not checked. The second one shows
// that nothing of the bad values has stayed behind: a NaN kept in a filter or in the position
// would spoil all later sound.
TEST(GrainEngine, SurvivesSettingsThatAreNoNumbers) {
    GrainEngine engine = engine_of(humming_engine());
    GrainDrive drive;
    drive.rpm = drive.load = drive.tuning.pitch_offset = NAN;
    drive.dsp = {.low_pass_wet = 0.5f, .low_pass_q = 0, .low_pass_hz = NAN, .band_pass_wet = 0.5f, .band_pass_q = 0};
    engine.drive(drive);
    std::vector<float> sound(output_rate);
    engine.render_driven(sound);

    // The same engine goes on with sensible revs and load; a new one would not show whether it
    // recovers.
    drive.rpm = drive.load = 0.5f;
    drive.tuning.pitch_offset = -200;  // would ask for blocks of 100 million samples
    drive.tuning.pitch_slew = 1000;
    drive.dsp = {};
    engine.drive(drive);
    engine.render_driven(sound);
    for (const float sample : sound) ASSERT_TRUE(std::isfinite(sample));
    EXPECT_GT(*std::ranges::max_element(sound), 0.1f) << "the engine has fallen silent for good";
}

// Small grains keep the bytes few. A damaged bank may be refused, but one that is accepted is also
// rendered, because a bad length or offset may do harm only when it is played.
TEST(GrainEngine, SurvivesADamagedBank) {
    EngineBank bank;
    const std::vector<float> cycle(50, 0.5f);
    bank.under_load = bank.without_load = {{cycle, cycle}, {cycle, cycle}};
    bank.idling_exhaust = bank.idling_engine = cycle;
    bank.shots = {{2, cycle}};
    qv_base::expect_survives_damage(demo::engine_bank::write(bank), [](auto bytes) {
        auto engine = GrainEngine::from_murel_bytes(bytes, output_rate);
        std::vector<float> sound(500);
        if (engine) engine->render(0.05f, 0.5f, sound);
        return engine;
    });
}

TEST(EngineDsp, FollowsTheRevsWithItsFilters) {
    EngineDsp dsp;
    // These are the usual second-order low-pass coefficients for 1000 Hz at 44100, divided by a0.
    dsp.configure({.low_pass_q = 0.7071f, .low_pass_hz = 1000}, 500, 500, 44100);
    EXPECT_NEAR(dsp.low_pass.b0, 0.00460399, 1e-8);
    EXPECT_NEAR(dsp.low_pass.a1, -1.7990948, 1e-6);
    EXPECT_NEAR(dsp.low_pass.a2, 0.8175108, 1e-6);
    const float b0 = dsp.low_pass.b0;
    // The cutoff is scaled by 500 / 250, so 500 Hz becomes 1000 Hz and b0 comes out as before.
    // Unscaled, b0 would be near 0.0012, about a quarter of it.
    dsp.configure({.low_pass_q = 0.7071f, .low_pass_hz = 500}, 500, 250, 44100);
    EXPECT_FLOAT_EQ(dsp.low_pass.b0, b0) << "twice the revs, twice the frequency";
}

// The curve keeps -1, 0 and 1 in place but lifts what is quiet: 0.01 comes out nearly twice as
// large, even with a drive of 0.
TEST(Saturator, LeavesFullScaleWhereItIs) {
    for (const float drive : {0.0f, 0.5f, 1.0f}) {
        Saturator saturator{.drive = drive, .mix = {0, 1}};
        std::vector<float> samples = {1, -1, 0, 0.01f};
        saturator.process(samples);
        EXPECT_THAT(samples, ElementsAre(testing::FloatEq(1), testing::FloatEq(-1), 0, testing::Gt(0.0197f)));
    }
}

// The levels are -4 dB and -7 dB, and a step moves the gain by at most 0.05. From 0.631 the fourth
// step would reach 0.431, below the goal, so the glide has to stop at 0.447 and stay there for the
// remaining steps.
TEST(Speakers, GlideToANewCamera) {
    Speakers speakers(false);
    EXPECT_FLOAT_EQ(speakers.step()[0], 0.6309574f);
    speakers.set_camera(true);
    EXPECT_FLOAT_EQ(speakers.step()[0], 0.5809574f);
    for (int i = 0; i < 5; ++i) speakers.step();
    EXPECT_FLOAT_EQ(speakers.step()[0], 0.4466836f);
}

// Two gears whose speeds overlap between 30 and 40. The least and the greatest time of a change
// are equal, which leaves no room for chance in how long it takes.
std::vector<FloatParameter> two_gears() {
    std::vector<FloatParameter> settings = {{"SettingGearCount", 2},
                                            {"SettingsBlipRpmSpeed", 3000},
                                            {"SettingsRevLimiterActivateRpm", 6000},
                                            {"SettingGearChangeMaxFrequency", 0.5f},
                                            {"SettingGearUpTimeMin", 0.3f},
                                            {"SettingGearUpTimeMax", 0.3f},
                                            {"SettingGearUpWobbleTimeMin", 0.5f},
                                            {"SettingGearUpWobbleTimeMax", 0.5f},
                                            {"SettingMasterVolume", 1},
                                            {"SettingWeightVolumeMin", 1}};
    const float highest[] = {40, 150};
    for (int gear = 1; gear <= 2; ++gear) {
        const std::string name = "SettingGear_" + std::to_string(gear) + "_";
        settings.push_back({name + "SpeedLow", gear == 1 ? 0.0f : 30.0f});
        settings.push_back({name + "SpeedHigh", highest[gear - 1]});
        settings.push_back({name + "RpmLowEntry", gear == 1 ? 1000.0f : 3500.0f});
        settings.push_back({name + "RpmHighExit", 5800});
    }
    return settings;
}

TEST(StateEngine, ChangesUpWhereItsSettingsSay) {
    using state::State;
    state::Engine engine(state::Slot::parse(two_gears()));
    std::vector<std::vector<State>> history;  // each change of the active states
    std::vector<std::uint32_t> sounds;        // of the bank, by their kinds
    float shift_speed = 0, rpm = 0;
    for (int tick = 0; tick < 60 * 12; ++tick) {
        const float speed = static_cast<float>(tick) / 12;  // 5 mph more each second, up to 60
        // Last tick's revs go back in, as the engine does not get them from anywhere else here.
        const GrainDrive drive =
            engine.update({.throttle = 1, .speed = speed, .slow_wheel = speed, .fast_wheel = speed}, 1 / 60.0f, rpm);
        rpm = drive.rpm;
        for (const ShotTrigger& shot : drive.shots)
            if (shot.enabled) sounds.push_back(shot.kind);
        // Notes the active states only when they differ from the last note, so the history shows
        // their order and not their duration.
        if (history.empty() || history.back() != engine.machine().active()) {
            history.push_back(engine.machine().active());
            if (engine.machine().is_active(State::UpShift)) shift_speed = engine.slots()[state::At::slow_wheel_speed];
        }
        ASSERT_TRUE(std::isfinite(drive.tuning.pitch_offset));
    }
    EXPECT_THAT(history, ElementsAre(ElementsAre(State::Drive), ElementsAre(State::Drive, State::UpShift),
                                     ElementsAre(State::Drive, State::Wobble), ElementsAre(State::Drive)));
    EXPECT_THAT(sounds, ElementsAre(0, 1)) << "a gear that is left, and one that engages";
    // The first gear's 40 shrinks by 130 / 150 to 34.67, which is reached near tick 416 of 720.
    // That leaves about five seconds for the shift and the wobble to end.
    EXPECT_NEAR(shift_speed, 40 * 130 / 150.0, 0.2);
    EXPECT_EQ(engine.slots().integer(state::At::gear), 2);
}

TEST(StateEngine, TakesTheBrakeForTheThrottleInReverseOnly) {
    auto settings = two_gears();
    settings.push_back({"SettingsFakeSpeedMax", 1});
    state::Engine engine(state::Slot::parse(settings));
    // Two seconds let the throttle arrive at its final value, which is then compared exactly. All
    // three calls use the same engine, so each starts from where the one before left it.
    const auto pedal_after = [&](const state::Input& input) {
        for (int tick = 0; tick < 120; ++tick) engine.update(input, 1 / 60.0f, 0);
        return engine.slots()[state::At::throttle];
    };
    EXPECT_EQ(pedal_after({.throttle = 1, .speed = 135, .slow_wheel = 135, .fast_wheel = 135}), 1) << "out of gears";
    EXPECT_EQ(pedal_after({.brake = 1, .speed = 100, .slow_wheel = 0.5f, .fast_wheel = 100}), 0) << "a locked wheel";
    // The slow wheel turns backwards, and that makes the brake count as throttle. In the case
    // before it was nearly still but turned forwards, which is not enough.
    EXPECT_EQ(pedal_after({.brake = 1, .speed = 10, .slow_wheel = -10}), 1);
}

TEST(StateEngine, RevsWithTheThrottleWhileTheCarStands) {
    state::Engine engine(state::Slot::parse(two_gears()));
    float rpm = 0;
    // Holds the pedal for one second. The revs live outside, so the second call starts from the
    // 0.3 that the first one reached and has to bring them down to 0.
    const auto hold = [&](float throttle) {
        for (int tick = 0; tick < 60; ++tick)
            rpm = engine.update({.throttle = throttle, .idling = true}, 1 / 60.0f, rpm).rpm;
        return rpm;
    };
    EXPECT_NEAR(hold(0.5f), 1500 / 5000.0, 0.01) << "half of 3000 rpm, after a second";
    EXPECT_FLOAT_EQ(hold(0), 0);
}

// The first band starts at 0 and the second at 0.5, so 0.25 gives 1.25. Past the last band the
// line goes on with the same slope: an aggression of 1 gives 2, not 1.5.
TEST(StateEngine, MixesTheBandsOfItsAggression) {
    const FloatParameter settings[] = {{"SettingsAggressionBandCount", 2},
                                       {"SettingsAggressionBand_2", 0.5f},
                                       {"SettingsLowPassWet_1", 1},
                                       {"SettingsLowPassWet_2", 1.5f},
                                       {"SettingLPFScaler_Camera_1", 1}};
    state::Engine engine(state::Slot::parse(settings));
    for (const float aggression : {0.0f, 0.25f, 0.5f, 1.0f})
        EXPECT_FLOAT_EQ(engine.update({.aggression = aggression}, 1 / 60.0f, 0).dsp.low_pass_wet, 1 + aggression);
}

TEST(StateEngine, GivesNumbersForACarWithoutSettings) {
    state::Engine engine(state::Slot::parse({}));
    for (int tick = 0; tick < 600; ++tick) {
        // Climbs to 149.5 in five seconds and then drops to 0 at once, twice. Absent settings read
        // as 0, so any division by a range of them could give something that is no number.
        const float speed = static_cast<float>(tick % 300) / 2;
        const GrainDrive drive =
            engine.update({.throttle = 1, .speed = speed, .slow_wheel = speed, .fast_wheel = speed}, 1 / 60.0f, 0);
        for (const float value : {drive.rpm, drive.load, drive.tuning.exhaust, drive.tuning.master,
                                  drive.tuning.pitch_offset, drive.output_gain, drive.dsp.band_pass_hz})
            ASSERT_TRUE(std::isfinite(value)) << "tick " << tick;
    }
}

TEST(Slot, TakesSettingsByTheirNames) {
    const FloatParameter settings[] = {{"SettingGearCount", 9},           {"SettingGear_7_SpeedHigh", 120},
                                       {"SettingsBackfireLFESend", 0.5f}, {"SettingsLowPassQ_3", 1},
                                       {"SettingsLowPassQ_3", 2},         {"SettingRearVolume_Camera_2", 0.25f},
                                       {"SettingsRevLimiterRpmLow", 200}, {"SettingsEnableRevLimiter", 1}};
    const state::Slot slots = state::Slot::parse(settings);
    using state::At;
    EXPECT_EQ(slots.integer(At::gear_count), 7);
    // The gears follow each other at a distance of 44, so the seventh lies six of them behind the
    // first, at 832 + 264 + 32 = 1128.
    EXPECT_EQ(slots[At{832 + 44 * 6 + 32}], 120);
    EXPECT_EQ(slots[At{1404}], 0.5f);
    EXPECT_EQ(slots[At{112 + 28}], 2) << "the last of a name holds";
    EXPECT_EQ(slots[At{272 + 12}], 0.25f);
    // Revs below 1000 are raised to 1000, and so is the upper limit, which is not set at all.
    EXPECT_EQ(slots[At::rev_limiter_rpm_low], 1000);
    EXPECT_EQ(slots[At::rev_limiter_rpm_high], 1000);
    EXPECT_TRUE(slots.flag(At::enable_rev_limiter));
    EXPECT_EQ(slots[At::master_volume], 0) << "absent";
    // A slot that was never parsed has defaults of its own, unlike one parsed from a list in which
    // the name is absent.
    EXPECT_EQ(state::Slot{}[At::master_volume], 1);

    // Too many gears are cut to 7, but a negative count is kept as it is, so code that reads it
    // must not take it for a size.
    const FloatParameter no_gears[] = {{"SettingGearCount", -2}, {"SettingMasterVolume", 0.5f}};
    EXPECT_EQ(state::Slot::parse(no_gears).integer(At::gear_count), -2);
    EXPECT_EQ(state::Slot::parse(no_gears)[At::master_volume], 0.5f);
}

TEST(EngineModel, FollowsTheSpeedThroughItsGears) {
    EngineModel model;
    int ticks = 0;
    // The revs climb at a limited rate: 50 ticks are 5/6 of a second. The loop ends only if the
    // target at this speed is at least 5949.
    for (; model.rpm < 5949; ++ticks) model.update(39.999f, 1, 1 / 60.0f);
    EXPECT_EQ(ticks, 50);
    model.update(-60, 1, 1 / 60.0f);
    EXPECT_EQ(model.gear, 1u);
    EXPECT_FLOAT_EQ(model.table.target_rpm(60), 5000);
    EXPECT_FLOAT_EQ(model.table.target_rpm(500), 5900);
}

TEST(GearTable, NeedsAllValuesOfItsGears) {
    std::vector<FloatParameter> settings = two_gears();
    const auto table = GearTable::from_settings(settings);
    ASSERT_TRUE(table);
    EXPECT_EQ(table->gears.size(), 2u);
    EXPECT_EQ(table->rpm_rate, 3000);
    for (const float senseless : {-1.0f, NAN}) {
        // The new value goes behind the earlier ones and wins as the last of its name. Both -1 and
        // NaN give way to the default of 6000.
        settings.push_back({"SettingsBlipRpmSpeed", senseless});
        EXPECT_EQ(GearTable::from_settings(settings)->rpm_rate, 6000) << "an engine can always change its revs";
    }
    // One missing value of one gear costs the whole table; there is no table with only the
    // complete gears.
    std::erase_if(settings, [](const FloatParameter& setting) { return setting.name == "SettingGear_2_SpeedHigh"; });
    EXPECT_FALSE(GearTable::from_settings(settings));
    EXPECT_FALSE(GearTable::from_settings({}));
}

// A fraction is cut off and not rounded, so 7.9 becomes 7. What is absent keeps its default of 1
// here, whereas a parsed slot reads it as 0.
TEST(Tuning, KeepsDefaultsForWhatIsNotSet) {
    const FloatParameter settings[] = {{"SettingsMurelGrainWindow", 7.9f}, {"SettingExhaustVolume", 0.5f}};
    const Tuning tuning = Tuning::from_settings(settings);
    EXPECT_EQ(tuning.grain_window, 7);
    EXPECT_EQ(tuning.exhaust, 0.5f);
    EXPECT_EQ(tuning.engine, 1);
}

}  // namespace
}  // namespace qv_audio
