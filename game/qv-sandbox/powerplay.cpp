/*
 * Keeps the power plays of one level running beside a simulation and follows one of them, found by
 * a part of its name. The followed one can be started by hand, or racers near its triggers set it
 * off. A tick goes either through the drivers, once a race has been enabled, or straight to the
 * power plays' own step. Both ways end in `take`, which replaces the last output and the sound
 * cues, so a caller has to read these before the next tick.
 */
#include "qv-sandbox/powerplay.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <utility>

#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-system/system.hpp"

namespace qv_sandbox {

using qv_math::V3;
using qv_powerplay::EffectType;
using qv_powerplay::Library;

namespace {

// The first power play of that name which has anything to play.
std::optional<std::size_t> find(const Library& library, std::string_view name) {
    // Both names are put in lower case before the comparison, so "tower" finds "Big_Tower_01".
    // Definitions without timelines are passed over even when their name fits.
    const std::string part = qv_base::ascii_lower(name);
    const auto found = std::ranges::find_if(library.definitions, [&](const auto& definition) {
        return !definition.timelines.empty() && qv_base::ascii_lower(definition.name).contains(part);
    });
    if (found == library.definitions.end()) return std::nullopt;
    return static_cast<std::size_t>(found - library.definitions.begin());
}

// A variable that is not set and one that holds no number give the same result: nothing.
std::optional<std::uint64_t> tick_in(const std::optional<std::string>& variable) {
    return variable ? qv_base::parse_u64(*variable) : std::nullopt;
}

// "state,multiplier"
std::optional<qv_ai::Random> random_in(const std::optional<std::string>& variable) {
    const std::string text = variable.value_or("");
    const auto pieces = qv_base::split(text, ',');
    // "7, 9" gives state 7 and multiplier 9, since the pieces are trimmed. "7" and "7,9,1" have
    // the wrong number of pieces and give nothing.
    if (pieces.size() != 2) return std::nullopt;
    const auto state = qv_base::parse_u32(qv_base::trim(pieces[0]));
    const auto multiplier = qv_base::parse_u32(qv_base::trim(pieces[1]));
    return state && multiplier ? std::optional(qv_ai::Random{*state, *multiplier}) : std::nullopt;
}

// "x,y,z"
std::optional<V3> place_in(const std::optional<std::string>& variable) {
    const std::string text = variable.value_or("");
    const auto pieces = qv_base::split(text, ',');
    if (pieces.size() != 3) return std::nullopt;
    const auto x = qv_base::parse_f32(pieces[0]), y = qv_base::parse_f32(pieces[1]), z = qv_base::parse_f32(pieces[2]);
    // One coordinate that cannot be read discards the whole place, so the camera falls back to the
    // followed power play.
    return x && y && z ? std::optional(V3{*x, *y, *z}) : std::nullopt;
}

}  // namespace

std::expected<PowerplayLayer, std::string> PowerplayLayer::load(const Archives& archives, const Options& options,
                                                                std::string_view name) {
    auto library = Library::build(archives::level_archives(archives, options.level), options.subtrack);
    if (!library) return std::unexpected(library.error());
    const auto current = find(**library, name);
    if (!current) {
        std::string subtrack;
        qv_base::append_character(subtrack, options.subtrack);
        return std::unexpected(
            fmt::format("no powerplay named like {} in {} {}", qv_base::debug(name), options.level, subtrack));
    }
    // The index found above stays good, because moving the pointer hands on the same library.
    return PowerplayLayer(std::move(*library), *current);
}

std::expected<std::vector<std::string>, std::string> PowerplayLayer::names(const Archives& archives,
                                                                           const Options& options) {
    const auto library = Library::build(archives::level_archives(archives, options.level), options.subtrack);
    if (!library) return std::unexpected(library.error());
    std::vector<std::string> names;
    // Definitions without timelines are listed too, although `load` skips them when it looks for a
    // name.
    for (const auto& definition : (*library)->definitions) names.push_back(definition.name);
    return names;
}

// QV_PP_DRIVE is read once, here. QV_PP_LOG and QV_PP_AT are asked for again whenever they are
// needed, so those two can change while the program runs.
PowerplayLayer::PowerplayLayer(std::shared_ptr<const Library> library, std::size_t current)
    : powerplays_(std::move(library)), current_(current), drive_(tick_in(qv_system::environment("QV_PP_DRIVE"))) {}

V3 PowerplayLayer::focus() const {
    // The origin of the definition's own space, carried into the world.
    return library().definitions[current_].world.point({});
}

void PowerplayLayer::trigger() {
    // This is set only after the triggers have been found available, so a call that was refused
    // can be repeated later.
    if (triggered_) return;
    std::vector<std::size_t> triggers;
    // Several triggers may lead to the same definition, so all of them are gathered by their
    // index.
    for (std::size_t trigger = 0; trigger < library().triggers.size(); ++trigger) {
        if (library().definition_of[trigger] == current_) triggers.push_back(trigger);
    }
    qv_powerplay::Decider& decider = powerplays_.decider;
    // One trigger that is not available is enough to refuse. A definition without triggers passes
    // this test and starts.
    if (!std::ranges::all_of(triggers, [&](std::size_t trigger) { return decider.available(trigger); })) return;
    triggered_ = true;
    const auto instance = powerplays_.runner.start(current_);
    // Its triggers must know, or the next car would let it play once more at the same time.
    for (const std::size_t trigger : triggers) decider.started({0, trigger, current_}, *instance);
}

std::expected<void, std::string> PowerplayLayer::enable_race(const Archives& archives, std::size_t difficulty,
                                                             Sim& sim) {
    // Both checks that can fail come before the first change, so an error leaves the layer and the
    // simulation as they were.
    auto rules = PowerplayRules::load(*archives.resident, library(), difficulty);
    if (!rules) return std::unexpected(rules.error());
    if (!sim.ai) return std::unexpected("the sim has no AI cars");
    // The seed goes to the generator that the AI cars share and not to the decider:
    // `PowerplayDrivers::prepare` copies that one over the decider's before each step.
    if (const auto random = random_in(qv_system::environment("QV_PP_SEED"))) sim.ai->shared.random = *random;
    // One bar for each AI car and one for the player. A second call replaces the drivers, and with
    // them their bars and the list of what they fired.
    drivers_.emplace(rules->scoring, rules->difficulty, sim.ai->cars.size() + 1);
    powerplays_.decider.ai = std::move(rules->ai);
    return {};
}

void PowerplayLayer::tick(Sim& sim) {
    if (drivers_) {
        // The drivers release the remains themselves in `finish`, so this way does not go through
        // `step`.
        take(drivers_->tick(sim, powerplays_));
        // The layer now follows whatever started last, and `focus` and the camera go with it.
        if (!output_.started.empty()) current_ = output_.started.back().definition;
        return;
    }
    pp_race::take_road(sim, powerplays_.decider);
    std::vector<Racer> racers = pp_race::racers(sim);
    // The player is the first racer. The list is built anew in each tick, so his bar is full again
    // every time and nothing he sets off has to be paid for.
    racers[0].bar = 100;
    racers[0].wants_small = racers[0].wants_big = true;
    step(sim, racers);
}

void PowerplayLayer::tick_alone(Sim& sim) {
    const auto racer = driven_racer(sim.ticks());
    // The step also runs with no racers at all: what already plays must go on, and it still gets
    // the bodies of the cars.
    step(sim, racer ? std::vector{*racer} : std::vector<Racer>());
}

void PowerplayLayer::step(Sim& sim, const std::vector<Racer>& racers) {
    // `take` has to come first, because the remains are released by the pieces in the output that
    // it stores.
    take(powerplays_.step(sim.level.world, racers, pp_race::bodies(sim)));
    pp_race::release_rest(sim, output_);
}

void PowerplayLayer::take(qv_powerplay::Output output) {
    output_ = std::move(output);
    cues.clear();
    if (qv_system::environment("QV_PP_LOG")) log_starts();
    for (const qv_powerplay::Event& event : output_.events) {
        if (const auto cue = powerplay::audio_cue(library(), event)) cues.push_back(*cue);
    }
    // Paths are only added here, and the set keeps one of each however many ticks a model is
    // shown.
    for (const qv_powerplay::Piece& piece : output_.pieces) moved_.insert(piece.effect->model_path);
}

void PowerplayLayer::log_starts() const {
    for (const qv_powerplay::Started& started : output_.started) {
        const auto& trigger = library().triggers[started.trigger];
        fmt::print(stderr, "tick {}: trigger {} starts {} ({} timelines named)\n", powerplays_.runner.ticks(),
                   trigger.id, library().definitions[started.definition].name, trigger.timelines.size());
    }
}

// A player who comes to the trigger at that tick.
std::optional<Racer> PowerplayLayer::driven_racer(std::uint64_t tick) const {
    if (!drive_) return std::nullopt;
    const auto& boxes = powerplays_.triggers().phantoms();
    // The first box whose trigger belongs to the followed power play is used. If it has none,
    // nobody is driven.
    const auto box = std::ranges::find_if(boxes, [&](const qv_powerplay::Phantom& phantom) {
        return library().definition_of[phantom.trigger] == current_;
    });
    if (box == boxes.end()) return std::nullopt;
    // Until the tick of QV_PP_DRIVE the racer exists but stands 500 m aside. With 120 he is still
    // away at tick 119 and in the middle of the box at tick 120.
    constexpr V3 away = {500, 0, 0};  // m
    return Racer{.racing = false,
                 .position = box->centre + (tick < *drive_ ? away : V3{}),
                 .bar = 100,
                 .is_player = true,
                 .wants_small = true,
                 .wants_big = true};
}

qv_camera::Camera PowerplayLayer::camera(qv_camera::Camera view, float yaw, float distance, float height) const {
    constexpr V3 above = {0, 8, 0};  // m
    const V3 target = place_in(qv_system::environment("QV_PP_AT")).value_or(focus() + above);
    // Only position, basis, field of view and near plane are replaced; whatever else the caller's
    // view holds is kept.
    const qv_camera::Pose eye = qv_camera::from_aside({target, {}}, yaw, distance, height);
    view.position = eye.position;
    view.basis = eye.basis;
    view.fov_16_to_9 = 0.9f;
    view.near_clip = 0.5f;
    return view;
}

// ---- Sounds

std::optional<AudioCue> powerplay::audio_cue(const Library& library, const qv_powerplay::Event& event) {
    const qv_powerplay::Effect& effect = library.timelines[event.id.timeline].effects[event.id.effect];
    // Only the start of a sound effect gives a cue, and only its first sound is used.
    if (event.kind != qv_powerplay::Event::Kind::Start || effect.type != EffectType::sound || effect.sounds.empty())
        return std::nullopt;
    const qv_powerplay::Sound& sound = effect.sounds.front();
    if (!sound.name || !sound.inner_radius || !sound.outer_radius) return std::nullopt;
    // The name is a view into the library, so a cue must not outlive it.
    return AudioCue{*sound.name, event.transform.t, *sound.inner_radius, *sound.outer_radius};
}

std::vector<std::string> powerplay::sound_names(const Library& library) {
    std::vector<std::string> names;
    for (const qv_powerplay::Timeline& timeline : library.timelines) {
        for (const qv_powerplay::Effect& effect : timeline.effects) {
            if (effect.type != EffectType::sound) continue;
            for (const qv_powerplay::Sound& sound : effect.sounds) {
                // Sounds without radii are listed as well, although `audio_cue` gives nothing for
                // them.
                if (sound.name) names.push_back(*sound.name);
            }
        }
    }
    return names;
}

}  // namespace qv_sandbox
