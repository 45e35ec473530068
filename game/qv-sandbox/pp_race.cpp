/*
 * Turns the cars of a simulation into racers for the power plays and keeps a power bar for each
 * driver. In a tick the bars are filled from how the cars drive, the power plays step with those
 * levels, and the costs are then taken off again. Drivers are known by number throughout: 0 is the
 * player and n is AI car n - 1, so racers, bodies and bars must keep the same order. The AI's
 * random generator is lent to the decider for the step and handed back afterwards. The rules come
 * from texts in the resident archive that are recognised by their contents.
 */
#include "qv-sandbox/pp_race.hpp"

#include <algorithm>
#include <cmath>
#include <set>
#include <string_view>

#include "qv-ai/difficulty.hpp"
#include "qv-ai/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-math/units.hpp"

namespace qv_sandbox {

using qv_math::mix;
using qv_math::V3;
using qv_powerplay::Output;
using qv_powerplay::Powerplays;

namespace {

// For a number above 0 the simulation must have AI cars, since this is not checked here.
const qv_driving::Car& car_of(const Sim& sim, std::size_t driver) {
    return driver == 0 ? sim.car : sim.ai->cars[driver - 1].car;
}

// What is seen from above. The nose counts as at least so long that it can be divided by.
V3 flat_nose(const qv_physics::Body& body) {
    const V3 nose = qv_ai::level(body.transform.q.rotate({0, 0, 1}));
    constexpr float shortest = 1e-6f;
    // The result has length 1 unless the car points almost straight up or down. Then it is
    // shorter, down to zero, where a plain division would give infinite or undefined numbers.
    return nose * (1 / std::max(length(nose), shortest));
}

// Degrees between where a car points and where it goes. One that hardly moves or goes backwards does not drift.
float drift_angle(const qv_physics::Body& body) {
    const V3 way = qv_ai::level(body.linear_velocity);
    constexpr float slowest = 1;  // m/s
    // This also keeps the division below away from zero.
    if (length(way) <= slowest) return 0;
    // A car that points along z and moves by (3, 0, 4) has a cosine of 4 / 5 = 0.8, which is a
    // drift of about 37 degrees.
    const float cosine = dot(way, flat_nose(body)) / length(way);
    // Rounding can lift the cosine a little above 1, where the arc cosine is not defined.
    return cosine <= 0 ? 0 : static_cast<float>(std::acos(std::min<double>(cosine, 1))) * qv_math::degrees_per_radian;
}

// How far away the nearest car is in whose slipstream this one drives.
std::optional<float> draft_distance(const qv_physics::Body& body, const std::vector<Racer>& racers, std::size_t driver,
                                    const qv_powerplay::Scoring& scoring) {
    const Racer& own = racers[driver];
    const V3 nose = flat_nose(body);
    const float cone = qv_math::cosine(scoring.draft.half_cone * qv_math::radians_per_degree);
    std::optional<float> nearest;
    for (const Racer& other : racers) {
        // Only cars that are further on in the race count. Without a track all have the same
        // progress, so nobody drafts.
        if (other.key == own.key || !(other.progress > own.progress)) continue;
        const V3 way = qv_ai::level(other.position - own.position);
        const float distance = length(way);
        // The cosine is compared without dividing by the distance, so a car at distance 0 does no
        // harm and counts as in the cone. With a half cone of 60 degrees, a car 10 m away must lie
        // at least 5 m ahead along the nose.
        if (distance > scoring.draft.distance_max || dot(way, nose) < cone * distance) continue;
        nearest = std::min(nearest.value_or(distance), distance);
    }
    return nearest;
}

// How many of the level's power plays a text of chances names, less those that are another level's.
int matches(std::string_view text, const std::set<std::string>& names) {
    constexpr std::string_view group = "/RaceSetupOverlay/AI/PowerplayChances/";
    int score = 0;
    for (std::string_view line : qv_base::lines(text)) {
        // Blanks at the end would hide the colon by which a heading is known.
        line = qv_base::trim_end(line);
        if (!line.starts_with(group) || !line.ends_with(':')) continue;
        line = line.substr(group.size(), line.size() - group.size() - 1);
        // A text that names five of this level's power plays and two foreign ones scores 3. The
        // score is below zero when the foreign ones prevail.
        score += names.contains(qv_base::ascii_lower(line)) ? 1 : -1;
    }
    return score;
}

}  // namespace

// ---- Rules

pp_race::Texts pp_race::setup_texts(const ArkSource& archive, const qv_powerplay::Library& library) {
    constexpr std::uint32_t smallest = 3000, largest = 94999;  // bytes
    constexpr std::string_view start = "!directory: /";
    std::set<std::string> names;
    for (const auto& definition : library.definitions)
        names.insert(qv_base::ascii_lower(qv_powerplay::library::short_name(definition)));

    Texts texts;
    int best_score = 0;
    for (const auto& entry : archive.entries()) {
        if (entry.size < smallest || entry.size > largest) continue;
        // Looking at the first bytes spares reading entries of another kind as a whole.
        const auto head = archive.head(entry, start.size());
        if (!head || !std::ranges::equal(*head, start)) continue;
        const auto contents = archive.read(entry);
        if (!contents) continue;
        std::string text = qv_base::from_latin1({reinterpret_cast<const char*>(contents->data()), contents->size()});
        if (text.contains("/RaceSetupOverlay/AI/PowerplayChances")) {
            const int score = matches(text, names);
            // The first text of chances is taken whatever its score, even below zero; a later one
            // must beat it. Of the scores -3, 2 and 2 the second text wins, as a tie keeps the
            // earlier one.
            if (texts.chances && score <= best_score) continue;
            texts.chances = std::move(text);
            best_score = score;
        } else if (!texts.scoring && text.contains("/RaceSetup/Scoring/Drifting") && text.contains("Type = Race;")) {
            texts.scoring = std::move(text);
        }
    }
    return texts;
}

std::expected<PowerplayRules, std::string> PowerplayRules::load(const ArkSource& resident,
                                                                const qv_powerplay::Library& library,
                                                                std::size_t difficulty) {
    const auto settings = qv_ai::difficulty::load_numbered(resident, difficulty);
    if (!settings) return std::unexpected(settings.error());
    const auto [chances, scoring] = pp_race::setup_texts(resident, library);
    using qv_powerplay::Chances, qv_powerplay::Scoring;
    // Only a missing difficulty is an error. If a text was not found, default chances or default
    // scoring stand in for it.
    return PowerplayRules{.ai = {*settings, chances ? Chances::parse(*chances) : Chances{}},
                          .scoring = scoring ? Scoring::from_params(*scoring) : Scoring{},
                          .difficulty = *settings};
}

// ---- Cars

std::vector<Racer> pp_race::racers(const Sim& sim) {
    std::vector<Racer> racers;
    // The reference that this returns points into the vector, so it must be used before the next
    // car is added, which may move the racers.
    const auto add = [&](const qv_driving::Car& car, const std::optional<Race>& race) -> Racer& {
        Racer& racer = racers.emplace_back();
        // The key is the racer's place in the list. `prepare` uses it to find the bar.
        racer.key = racers.size() - 1;
        racer.racing = race && sim.track;
        if (racer.racing) {
            racer.progress = race->score(*sim.track);
            racer.has_finished = race->phase == Race::Phase::Finished;
            const float way = static_cast<float>(race->laps) * sim.track->length();
            // With 3 laps of 1000 m and a progress of 1500 m the share is 0.5. Progress can be
            // negative behind the start line, hence the lower bound, and a race without length
            // gives 0.
            racer.race_share = way > 0 ? std::clamp(racer.progress / way, 0.0f, 1.0f) : 0;
        }
        racer.position = car.origin(sim.level.world);
        racer.speed = racer.target_speed = length(sim.level.world.body(car.body()).linear_velocity);
        return racer;
    };
    add(sim.car, sim.race).is_player = true;
    if (!sim.ai) return racers;
    for (const AiCar& opponent : sim.ai->cars) add(opponent.car, opponent.race).skill = opponent.pilot.skill();
    return racers;
}

std::vector<qv_physics::BodyId> pp_race::bodies(const Sim& sim) {
    std::vector<qv_physics::BodyId> bodies = {sim.car.body()};
    if (!sim.ai) return bodies;
    for (const AiCar& opponent : sim.ai->cars) bodies.push_back(opponent.car.body());
    return bodies;
}

void pp_race::take_road(const Sim& sim, qv_powerplay::Decider& decider) {
    // The lane is made once, at the first tick with AI cars; later ticks keep it.
    if (!decider.lane && sim.ai) decider.lane = std::make_shared<const qv_ai::Lane>(sim.ai->shared.lane);
    // Without a lap limit the decider's lap rules stay as they are.
    if (!sim.race || sim.race->laps == Options::no_lap_limit) return;
    decider.rules.lap = sim.race->laps_done;
    decider.rules.laps = sim.race->laps;
}

void pp_race::release_rest(Sim& sim, const Output& output) {
    if (!sim.rest) return;
    for (const qv_powerplay::Piece& piece : output.pieces) sim.rest->release(sim.level.world, piece.effect->model_path);
}

// ---- A race

std::expected<PpRace, std::string> PpRace::create(const Archives& archives, const Options& options,
                                                  std::size_t difficulty, const Sim& sim) {
    if (!sim.ai) return std::unexpected("the sim has no AI");
    auto library = qv_powerplay::Library::build(archives::level_archives(archives, options.level), options.subtrack);
    if (!library) return std::unexpected(library.error());
    auto rules = PowerplayRules::load(*archives.resident, **library, difficulty);
    if (!rules) return std::unexpected(rules.error());
    // The library is given away only here, after the rules have been read with its help.
    PpRace race{Powerplays(std::move(*library)),
                PowerplayDrivers(rules->scoring, rules->difficulty, sim.ai->cars.size() + 1)};
    race.powerplays.decider.ai = std::move(rules->ai);
    return race;
}

Output PowerplayDrivers::tick(Sim& sim, Powerplays& powerplays) {
    // The lap and the lane must be known before the step, in which the decider works with them.
    pp_race::take_road(sim, powerplays.decider);
    const std::vector<Racer> racers = prepare(sim, powerplays);
    // Without AI cars, a track or a race the power plays do not step either, so those already
    // running stand still.
    if (racers.empty()) return {};
    Output output = powerplays.step(sim.level.world, racers, pp_race::bodies(sim));
    finish(sim, powerplays, output);
    return output;
}

std::vector<Racer> PowerplayDrivers::prepare(const Sim& sim, Powerplays& powerplays) {
    if (!sim.ai || !sim.track || !sim.race) return {};
    std::vector<Racer> racers = pp_race::racers(sim);
    // All bars are filled before the old positions are thrown away, because `fill` measures how
    // far each car has moved since then.
    for (std::size_t driver = 0; driver < racers.size(); ++driver) fill(sim, racers, driver);
    previous_.clear();
    for (Racer& racer : racers) {
        previous_.push_back(racer.position);
        // The racers get their levels after the filling, so what was gained in this tick can be
        // spent in it.
        racer.bar = bars_[racer.key].level;
    }
    // All of a race's drivers draw from one generator, whatever they decide.
    if (powerplays.decider.ai) powerplays.decider.ai->random = sim.ai->shared.random;
    return racers;
}

void PowerplayDrivers::fill(const Sim& sim, std::vector<Racer>& racers, std::size_t driver) {
    const Racer& racer = racers[driver];
    const qv_driving::Car& car = car_of(sim, driver);
    const qv_physics::Body& body = sim.level.world.body(car.body());
    const qv_powerplay::BarInput input = {
        .draft = draft_distance(body, racers, driver, scoring_),
        .dt = qv_physics::World::dt,
        .speed = racer.speed * qv_math::mph_per_mps,
        .drift_angle = drift_angle(body),
        .moved = driver < previous_.size() ? length(racer.position - previous_[driver]) : 0,
        .airborne = car.sim().suspension.grounded == 0};

    qv_powerplay::Bar& bar = bars_[driver];
    // The step only tells the gain; the level itself is changed at the end, after the factors for
    // AI cars.
    float gain = bar.step(scoring_, input);
    // The player's gain is taken as it is. That of an AI car is scaled by its skill and by its
    // share of the race: with factors of 0.8 and 1.2 at the two ends, a skill of 0.5 gives 1.
    if (driver > 0) {
        gain *=
            mix(difficulty_.power_gain_skill_0, difficulty_.power_gain_skill_1, std::clamp(racer.skill, 0.0f, 1.0f)) *
            mix(difficulty_.power_gain_at_start, difficulty_.power_gain_at_end, racer.race_share);
    }
    // An undefined gain would pass through the clamp and spoil the level for good, so it is
    // dropped and the bar keeps what it had.
    if (std::isfinite(gain)) bar.level = std::clamp(bar.level + gain, 0.0f, 100.0f);
}

void PowerplayDrivers::finish(Sim& sim, Powerplays& powerplays, const Output& output) {
    // The generator goes back with the draws made in the step; otherwise the next tick would
    // repeat the same ones.
    if (const auto& ai = powerplays.decider.ai; ai && sim.ai) sim.ai->shared.random = ai->random;
    pay(0, output.player_cost);
    for (const auto& [car, cost] : powerplays.decider.charges) pay(car, cost);
    for (const qv_powerplay::Started& started : output.started) {
        const auto& definition = powerplays.library().definitions[started.definition];
        // A power play for which the decider knows no owner is written down as the player's.
        fired_.push_back({.name = std::string(qv_powerplay::library::short_name(definition)),
                          .tick = sim.ticks(),
                          .owner = powerplays.decider.owner_of(started.definition).value_or(0),
                          .definition = started.definition});
    }
    pp_race::release_rest(sim, output);
}

void PowerplayDrivers::pay(std::uint64_t driver, float cost) {
    // A cost above the level empties the bar and leaves no debt: 30 less 50 is 0.
    bars_[driver].level = std::max(0.0f, bars_[driver].level - cost);
}

}  // namespace qv_sandbox
