/*
 * Builds engine sounds as sums of sine waves. `run` gives one cycle at given revs and load;
 * `rev_up` lines up 300 of them for a player's car, while `loop_of` repeats a single one for
 * idling and for the cars of computer drivers. A player's grains and single sounds go into an
 * engine bank, a driver's loop into an event project of its own. The settings written beside them
 * hold gears, volumes and limits, whose revs have to fit the 1000 to 6000 rpm that the grains
 * cover.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/sounds.hpp"
#include "qv-base/text.hpp"
#include "writers/engine_bank.hpp"
#include "writers/functions.hpp"
#include "writers/xml.hpp"

// Engines, computed from what makes them sound as they do: cylinders that fire one after the other, and a body and an
// exhaust that carry some frequencies better than others.
namespace demo {

namespace {

using namespace sounds;

// A cycle is two turns of the crank, in which each cylinder fires once. Were all alike, only every so many waves of the
// cycle would be heard; the others are what an engine burbles with.
struct Engine {
    // The first number is wave 1, so an index is one less than its wave. From wave 17 on the list
    // starts over.
    std::array<float, 16> waves;  // how loud 1, 2, 3 … waves in a cycle are
    float boom;                   // Hz, up to which the exhaust carries well
    float bark;                   // Hz, where it shouts under load
};
// Wave 4 is the strongest, which is 100 Hz at 3000 rpm. The waves between the strong ones are
// louder than with four cylinders, 0.18 against 0.03 for the first, and that is the burble.
constexpr Engine eight_cylinders = {
    {0.18f, 0.35f, 0.12f, 1, 0.1f, 0.3f, 0.08f, 0.7f, 0.08f, 0.2f, 0.06f, 0.45f, 0.05f, 0.1f, 0.04f, 0.3f}, 400, 900};
constexpr Engine four_cylinders = {
    {0.03f, 0.16f, 0.03f, 1, 0.03f, 0.12f, 0.03f, 0.6f, 0.03f, 0.1f, 0.02f, 0.5f, 0.02f, 0.08f, 0.02f, 0.35f},
    520,
    1250};
// Here wave 6 leads, 150 Hz at 3000 rpm, so at the same revs it sounds higher than the two above.
constexpr Engine twelve_cylinders = {
    {0.03f, 0.05f, 0.3f, 0.06f, 0.04f, 1, 0.03f, 0.05f, 0.18f, 0.05f, 0.03f, 0.8f, 0.02f, 0.04f, 0.1f, 0.04f},
    700,
    1600};
// Wave 3 is nearly as strong as wave 6, and the low `boom` and `bark` hold the high waves back: a
// deep, rough sound.
constexpr Engine diesel = {
    {0.12f, 0.18f, 0.9f, 0.12f, 0.1f, 1, 0.1f, 0.12f, 0.5f, 0.1f, 0.08f, 0.5f, 0.08f, 0.1f, 0.35f, 0.08f}, 260, 600};

// The same waves in two mixes of equal length, one as the exhaust gives them and one as the engine
// itself does.
struct Cycle {
    std::vector<float> exhaust, engine;
};

// One cycle, which joins any other without a seam, also one of other revs: only the place in the cycle counts.
Cycle run(const Engine& engine, float rpm, std::size_t samples, float load) {
    // Up to 6750 rpm this count ends the sum, since 160 * 6750 / 120 is 9000. Above that `highest`
    // ends it.
    constexpr int most_waves = 160;
    constexpr float highest = 9000;  // Hz
    // Gives 1 at the middle, 0.37 at one width off and 0.02 at two.
    const auto bell = [](float hz, float middle, float width) {
        const float off = (hz - middle) / width;
        return exp(-off * off);
    };
    Cycle cycle{std::vector<float>(samples), std::vector<float>(samples)};
    for (int wave = 1; wave <= most_waves; ++wave) {
        // With two turns to a cycle there are rpm / 120 cycles a second: 25 at 3000 rpm, which
        // puts wave 4 at 100 Hz.
        const float hz = rpm / 120 * static_cast<float>(wave);
        if (hz > highest) break;
        // Waves up to 12 keep their strength and later ones fall off, so wave 24 has half of it.
        // From no load to full load the whole doubles, from 0.1 to 0.2.
        const float loudness =
            engine.waves[(wave - 1) % 16] * std::min(12 / static_cast<float>(wave), 1.0f) * (0.1f + 0.1f * load);
        const float boom = 1 / (1 + pow(hz / engine.boom, 1.6f));
        // Load counts twice: it is in `loudness`, and it also brings in the bark. An engine that
        // works hard is therefore brighter, not just louder.
        const float exhaust = loudness * (boom + 0.3f * load * bell(hz, engine.bark, 0.4f * engine.bark));
        const float mechanics = loudness * (0.5f * bell(hz, 1900, 1000) + 0.2f * bell(hz, 4200, 1800) + 0.15f * boom);
        // The waves meet at each firing, the high ones a little earlier: a knock instead of a crack.
        const double start = 0.25 + 0.001 * wave * wave,
                     turns = static_cast<double>(wave) / static_cast<double>(samples);
        // `wave` is whole, so after `samples` steps the sine is back where it began. The start
        // does not depend on the revs either, which lets cycles of different lengths follow each
        // other.
        for (std::size_t i = 0; i < samples; ++i) {
            const float value = sine(start + turns * static_cast<double>(i));
            cycle.exhaust[i] += exhaust * value;
            cycle.engine[i] += mechanics * value;
        }
    }
    return cycle;
}

// Each grain of a bank is found by the mean of its 60 neighbours, so there have to be many.
std::vector<EngineBank::Grain> rev_up(const Engine& engine, float load) {
    constexpr int grains = 300;
    constexpr float lowest = 1000, highest = 6000;  // rpm
    std::vector<EngineBank::Grain> sweep;
    float carry = 0;  // what rounding has left over
    for (int i = 0; i < grains; ++i) {
        // Dividing by `grains - 1` lets the last grain reach 6000 rpm. One step is about 16.7 rpm.
        const float rpm = lowest + (highest - lowest) * static_cast<float>(i) / (grains - 1);
        // A cycle seldom takes a whole number of samples, so what rounding leaves goes on to the
        // next. Lengths of 100.4 become 100, 101, 100, and the sum stays within half a sample.
        // Rounded one by one, the errors would add up.
        carry += 120 * EngineBank::sample_rate / rpm;
        const float samples = std::round(carry);
        carry -= samples;
        Cycle cycle = run(engine, rpm, static_cast<std::size_t>(samples), load);
        sweep.push_back({std::move(cycle.exhaust), std::move(cycle.engine)});
    }
    return sweep;
}

// The engine's single sounds, by the numbers that banks give them.
enum Shot : std::uint32_t {
    // The order gives the numbers, from 0 for `up_exit` to 9 for `thumper`. A new name in the
    // middle would renumber those behind it.
    up_exit,
    up_engage,
    down_exit,
    down_engage,
    backfire,
    pop,
    enter_boost,
    boost,
    exit_boost,
    thumper
};

// Computes the sound at the usual rate, then takes the mean of each pair, which halves the number
// of samples: 5292 become 2646. An odd one at the end is dropped.
EngineBank::Shot shot(Shot kind, float seconds, float peak, const Formula& formula) {
    const std::vector<float> fine = single("", seconds, peak, formula).samples;
    std::vector<float> samples(fine.size() / 2);
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = (fine[2 * i] + fine[2 * i + 1]) / 2;
    return {kind, samples};
}

// A knock: a tone with noise six times as high, both down to exp(-6), about 0.0025, at the end,
// whatever the length.
EngineBank::Shot crack(Shot kind, float hz, float seconds, float peak, std::uint32_t seed) {
    return shot(kind, seconds, peak, [=, noise = Noise{seed}, band = Filter()](float t) mutable {
        return (sine(hz * t) + 1.5f * band.band(noise.next(), 6 * hz, 1)) * exp(-6 * t / seconds);
    });
}

// Air that slides from one pitch to another. The half turn of the sine is 0 at both ends, so it
// neither starts nor stops with a click. The number of the kind serves as the seed.
EngineBank::Shot hiss(Shot kind, float from_hz, float to_hz, float seconds, float peak) {
    return shot(kind, seconds, peak, [=, noise = Noise{kind}, band = Filter()](float t) mutable {
        const float way = t / seconds;
        return band.band(noise.next(), from_hz + (to_hz - from_hz) * way, 3) * sine(way / 2);
    });
}

std::vector<EngineBank::Shot> shots() {
    // Three shots share the kind `pop`, with pitch, length and seed of their own; the other kinds
    // have one each.
    return {crack(pop, 95, 0.12f, 0.6f, 1),           crack(pop, 120, 0.09f, 0.5f, 2),
            crack(pop, 80, 0.16f, 0.7f, 3),           crack(up_exit, 210, 0.05f, 0.25f, 4),
            crack(up_engage, 130, 0.08f, 0.4f, 5),    crack(down_exit, 190, 0.05f, 0.25f, 6),
            crack(down_engage, 115, 0.08f, 0.4f, 7),  crack(backfire, 70, 0.25f, 0.8f, 8),
            hiss(enter_boost, 700, 2600, 0.5f, 0.3f), hiss(boost, 2400, 2600, 0.05f, 0.1f),
            hiss(exit_boost, 3000, 900, 0.35f, 0.3f), crack(thumper, 60, 0.045f, 0.3f, 9)};
}

// A loop of one cycle over and over. They are not all equally strong, or so short a loop would rattle.
std::vector<float> loop_of(const std::vector<float>& cycle, std::uint32_t cycles, std::size_t samples,
                           std::uint32_t seed) {
    // From 1 to 1.25 for a cycle. The remainder makes the first cycle follow the last, so the
    // loudness also fits where the loop starts over.
    const auto strength = [&](std::uint32_t which) { return 1 + 0.25f * scatter(which % cycles, seed); };
    std::vector<float> loop(samples);
    for (std::size_t i = 0; i < samples; ++i) {
        // Counted in cycles. With a cycle of 2048 samples, 3.25 is sample 512 of cycle 3, and the
        // strength is a quarter of the way from cycle 3 to cycle 4. In this way a cycle can be
        // stretched to other lengths.
        const double place = static_cast<double>(i) * cycles / static_cast<double>(samples);
        const auto which = static_cast<std::uint32_t>(place);
        const double in_cycle = (place - which) * static_cast<double>(cycle.size());
        // Behind the last sample comes the first again, as the cycle repeats. The cycle must not
        // be empty.
        const auto left = static_cast<std::size_t>(in_cycle), right = (left + 1) % cycle.size();
        loop[i] = std::lerp(cycle[left], cycle[right], static_cast<float>(in_cycle - static_cast<double>(left))) *
                  std::lerp(strength(which), strength(which + 1), static_cast<float>(place - which));
    }
    return loop;
}

void add_player_engine(Game& game, const std::string& name, const Engine& engine) {
    constexpr float idling_rpm = 1000;
    constexpr std::uint32_t idling_cycles = 12;
    // These are the revs of the lowest grain in `rev_up`. A cycle takes 0.12 s at 1000 rpm, so the
    // loop of 12 lasts 1.44 s.
    const Cycle idling =
        run(engine, idling_rpm, static_cast<std::size_t>(120 * EngineBank::sample_rate / idling_rpm), 0.25f);
    const auto idle_loop = [&](const std::vector<float>& cycle) {
        // The length is a whole number of cycles of the same size, so nothing is stretched. Both
        // loops use seed 1, which makes exhaust and engine swell together.
        return loop_of(cycle, idling_cycles, idling_cycles * cycle.size(), 1);
    };
    // Both sweeps pass through the same revs, so grain by grain they have the same length and
    // differ in load alone.
    game.archives[resident_archive].push_back({"audio/murel/_outputfiles/" + name + ".murel",
                                               engine_bank::write({.under_load = rev_up(engine, 1),
                                                                   .without_load = rev_up(engine, 0.3f),
                                                                   .shots = shots(),
                                                                   .idling_exhaust = idle_loop(idling.exhaust),
                                                                   .idling_engine = idle_loop(idling.engine)})});
}

// Names that fit no case, such as the `Supercar` ones, get four cylinders. The result refers to
// one of the constants above, and `add_driver_engine` tells the diesel by its address, so a copy
// would not do.
const Engine& engine_of(const std::string& name) {
    if (name.starts_with("Truck")) return diesel;
    if (name.starts_with("Muscle")) return eight_cylinders;
    return name.starts_with("Hypercar") ? twelve_cylinders : four_cylinders;
}

// A computer driver's car has one loop, at cruising speed.
void add_driver_engine(Game& game, const std::string& name, std::uint32_t number) {
    const Engine& engine = engine_of(name);
    // The number spreads the revs over seven steps of 170, so neighbours in the list do not hum on
    // one note: number 1 runs at 4270 rpm, number 7 at 4100.
    const float rpm = (&engine == &diesel ? 1900.0f : 4100.0f) + 170 * static_cast<float>(number % 7);
    Cycle cycle = run(engine, rpm, 2048, 0.8f);
    for (std::size_t i = 0; i < cycle.exhaust.size(); ++i) cycle.exhaust[i] += 0.5f * cycle.engine[i];

    const std::size_t samples = loop_length(1.4f);
    // The loop must hold whole cycles, or it would jump at its end. At 4100 rpm 1.4 s hold 47.8
    // cycles, so it gets 48 and sounds like about 4110 rpm.
    const auto cycles = static_cast<std::uint32_t>(std::lround(rpm / 120 * static_cast<float>(samples) / rate));
    Sound sound{.name = name, .samples = loop_of(cycle.exhaust, cycles, samples, number), .loops = true};
    set_peak(sound.samples, 0.2f);  // there are seven of them on the grid

    const SoundEvent event = {.name = name,
                              .layers = {{.parameter = {}, .sounds = {{.choice = 0, .loops = true}}}},
                              .properties = {{"InnerRadius", 8}, {"OuterRadius", 120}}};
    add_project(game, "vehicles/cpu/" + qv_base::ascii_lower(name),
                {.name = name, .folders = {{.name = "Murel", .events = {event}}}, .choices = {}}, {sound});
}

// The engine's settings. What is not set counts as 0, so there is a value for everything that is heard.
struct Gear {
    float lowest, highest;  // mph, of a car that reaches 150
    float enter_rpm, leave_down_rpm;
};
// Neighbouring gears overlap: 32 to 40 mph belong to the first and the second. The last one goes
// to 200, beyond what the car reaches.
constexpr Gear gears[] = {
    {0, 40, 1000, 1000}, {32, 70, 3800, 2500}, {56, 100, 3800, 2500}, {80, 130, 3800, 2500}, {104, 200, 3800, 2500}};

// How the sound grows rougher as the engine works harder.
struct Band {
    float from, exhaust, engine, low_pass_wet, saturation;
};
constexpr Band bands[] = {{0, 0.3f, 0.5f, 1, 0.05f}, {0.45f, 0.35f, 0.55f, 1.5f, 0.1f}, {0.9f, 0.4f, 0.6f, 2, 0.15f}};

// The first two values follow the tables above, so a new gear or band needs no change here. The
// limiter sets in at 6000 rpm, the highest grain, and a gear's upper end of 5800 lies below it.
const std::vector<std::pair<const char*, float>> engine_settings = {
    {"SettingGearCount", std::size(gears)},
    {"SettingsAggressionBandCount", std::size(bands)},
    {"SettingGearChangeMaxFrequency", 1},
    {"SettingGearUpTimeMin", 0.3f},
    {"SettingGearUpTimeMax", 0.4f},
    {"SettingGearUpVolume", 0.9f},
    {"SettingGearUpExitPowerLoad", 1},
    {"SettingGearUpWobbleTimeMin", 0.4f},
    {"SettingGearUpWobbleTimeMax", 0.6f},
    {"SettingGearUpWobbleScalePitchMin", 1.5f},
    {"SettingGearUpWobbleScalePitchMax", 2.5f},
    {"SettingGearDownTimeMin", 0.2f},
    {"SettingGearDownTimeMax", 0.25f},
    {"SettingGearDownVolume", 0.6f},
    {"SettingGearDownLoad", 0.5f},
    {"SettingGearDownExitPowerLoad", 1},
    {"SettingsBlipRpmSpeed", 3000},
    {"SettingsEnableRevLimiter", 1},
    {"SettingsRevLimiterActivateRpm", 6000},
    {"SettingsRevLimiterRpmLow", 5850},
    {"SettingsRevLimiterRpmHigh", 5900},
    {"SettingsRevLimiterSpeed", 4150},
    {"SettingsRevLimiterVolume", 0.5f},
    {"SettingsRevLimiterMinRepeatTime", 0.05f},
    {"SettingsRevLimiterMaxRepeatTime", 0.1f},
    {"SettingsMurelGrainWindow", 5},
    {"SettingsDampenSpeedCount", 4},
    {"SettingsDampenSpeedCountSkidding", 10},
    {"SettingsFakeSpeedMax", 0.3f},
    {"SettingPowerLoadScale", 0.3f},
    {"SettingPowerLoadDecay", 0.01f},
    {"SettingSteadyPowerLoad", 0.6f},
    {"SettingSteadyPowerLoadDecay", 0.01f},
    {"SettingOffPowerLoad", 0.3f},
    {"SettingWeightVolumeMin", 0.6f},
    {"SettingWeightVolumeMax", 0.8f},
    {"SettingHighRpmPopCutoff", 2500},
    {"SettingPopChanceMinRpm", 40},
    {"SettingPopChanceMaxRpm", 15},
    {"SettingPopVolumeMinRpm", 0.2f},
    {"SettingPopVolumeMaxRpm", 0.6f},
    {"SettingHighRpmPitchUp", 0.5f},
    {"SettingSpeedPitchUp", 0.5f},
    {"SettingAccelExhaustVolume", 0.8f},
    {"SettingAccelEngineVolume", 1},
    {"SettingOverRunExhaustVolume", 0.7f},
    {"SettingOverRunEngineVolume", 0.7f},
    {"SettingIdleExhaustVolume", 0.8f},
    {"SettingIdleEngineVolume", 0.5f},
    {"SettingExhaustVolume", 1},
    {"SettingEngineVolume", 1},
    {"SettingOneShotVolume", 0.3f},
    {"SettingMasterVolume", 1},
    {"SettingMasterVolumePostDSP", 1.6f},
};

XmlElement settings_file() {
    XmlElement parameters("FloatParameters");
    const auto set = [&](const std::string& name, float value) {
        parameters.children.push_back(XmlElement(name, {{"Value", xml::number(value)}}));
    };
    for (const auto& [name, value] : engine_settings) set(name, value);
    // The names count from 1 and the table from 0, so the first gear begins with
    // `SettingGear_1_SpeedLow`.
    for (std::size_t i = 0; i < std::size(gears); ++i) {
        const std::string gear = "SettingGear_" + std::to_string(i + 1) + "_";
        set(gear + "SpeedLow", gears[i].lowest);
        set(gear + "SpeedHigh", gears[i].highest);
        set(gear + "RpmLowEntry", gears[i].enter_rpm);
        set(gear + "RpmLowExit", gears[i].leave_down_rpm);
        set(gear + "RpmHighExit", 5800);
        set(gear + "RpmLowRnd", 150);
        set(gear + "RpmHighRnd", 100);
        set(gear + "UpWobbleScale", 0.5f);
        set(gear + "AggressionScale", 1);
    }
    for (std::size_t i = 0; i < std::size(bands); ++i) {
        const std::string number = std::to_string(i + 1);
        set("SettingsAggressionBand_" + number, bands[i].from);
        set("SettingsExhaustVolume_" + number, bands[i].exhaust);
        set("SettingsEngineVolume_" + number, bands[i].engine);
        set("SettingsLowPassFreq_" + number, 200);
        set("SettingsLowPassWet_" + number, bands[i].low_pass_wet);
        set("SettingsLowPassQ_" + number, 0.4f);
        set("SettingsBandPassFreq_" + number, 1500);
        set("SettingsBandPassWet_" + number, 2);
        set("SettingsBandPassQ_" + number, 0.5f);
        set("SettingsSaturationAmount_" + number, bands[i].saturation);
        set("SettingsSaturationMix_" + number, bands[i].saturation);
    }
    // All of these are 1, which is not the same as leaving them out: they would then count as 0.
    for (const std::string camera : {"1", "2", "3"})
        for (const std::string of : {"ExhaustVolume", "EngineVolume", "OneShotVolume", "RearVolume", "LPFScaler",
                                     "BandPassScaler", "SaturationScaler", "ThumperVolume", "MasterVolume"})
            set("Setting" + of + "_Camera_" + camera, 1);
    for (const std::string sound : {"Pop", "UpGearExit", "UpGearEngage", "DownGearExit", "DownGearEngage", "Backfire",
                                    "EnterBoost", "Boost", "ExitBoost", "Thumper"}) {
        set("Settings" + sound + "FrontSend", 1);
        set("Settings" + sound + "RandVolumeLow", 0.7f);
        set("Settings" + sound + "RandVolumeHigh", 1);
    }
    // The parameters are put into the tree here, so every call of `set` has to come before.
    return XmlElement("AudioStates", {{"FileVersion", "1"}}, {XmlElement("Base", {{"Priority", "0"}}, {parameters})});
}

// The engines that computer drivers may get.
const std::vector<std::string> driver_engines = {
    "Hypercar_03", "Hypercar_04", "Hypercar_06", "Hypercar_07", "Muscle_03",   "Muscle_05",
    "Muscle_08",   "Muscle_14",   "Muscle_22",   "Muscle_24",   "Muscle_25",   "Supercar_04",
    "Supercar_07", "Supercar_08", "Supercar_09", "Supercar_10", "Supercar_11", "Truck_03",
    "Truck_06",    "Truck_07",    "Truck_08",    "Truck_09"};

}  // namespace

void add_engine_sounds(Game& game) {
    add_player_engine(game, first_car, eight_cylinders);
    add_player_engine(game, second_car, four_cylinders);
    game.archives[resident_archive].push_back(
        {"audio/murel/_cartypespecific/engine_states.xml", xml::write(settings_file())});
    // The place in the list decides an engine's revs and the seed of its loop. A new name in the
    // middle changes how those behind it sound.
    for (std::size_t i = 0; i < driver_engines.size(); ++i)
        add_driver_engine(game, driver_engines[i], static_cast<std::uint32_t>(i + 1));
}

}  // namespace demo
