/*
 * Puts the computer-driven cars on the start grid and drives them through the race. create() reads
 * difficulty, grid and road from the archives, gathers in AiShared what the drivers have in
 * common, and spawns the cars. After that, update() ranks the racers into standings_, lets the
 * drivers think, moves the cars, and last notes in racers_ what the drivers will know of each
 * other next time. Racers go by number, 0 for the player and index + 1 for an entry of cars, and
 * racers_ is indexed by that number. The autopilot thinks with the same shared data, but its
 * caller applies the results.
 */
#include "qv-sandbox/ai.hpp"

#include <algorithm>
#include <compare>

#include "qv-ai/difficulty.hpp"
#include "qv-ai/percar.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-base/text.hpp"
#include "qv-level/track_logic.hpp"
#include "qv-sandbox/lane.hpp"
#include "qv-sandbox/loading.hpp"

namespace qv_sandbox {

using qv_ai::Index;
using qv_ai::Lane;
using qv_level::names::LevelFile;

namespace {

// A car that the file does not know takes bends as most cars do.
qv_ai::CornerSpeeds load_corner_speeds(const Archives& archives, std::string_view car) {
    // A missing file is read as empty text and does not stop the race from loading.
    const auto text = archives::entry(archives, "qvai/percarinfo.params").value_or(archives::Bytes{});
    const auto table = qv_ai::PerCarTable::parse(qv_base::from_latin1(qv_base::text_of(text)));
    const qv_ai::PerCarInfo* info = table.get(car);
    if (!info) return {};
    return {info->max_mph_radius_20, info->max_mph_radius_40, info->max_mph_radius_60};
}

// The number counts opponents, not grid places. One beyond the end of initial_distance gets no
// script. final_distance is read at the same index, so it must be at least as long.
std::optional<qv_ai::DriverScript> script_for(const qv_ai::DifficultySetting& difficulty, std::size_t number,
                                              float skill) {
    if (number >= difficulty.initial_distance.size()) return {};
    return qv_ai::DriverScript{.initial_gap = difficulty.initial_distance[number],
                               .final_gap = difficulty.final_distance[number],
                               .base_skill = skill};
}

}  // namespace

std::expected<Ai, std::string> Ai::create(const Archives& archives, const AiOptions& options, const Grid& grid,
                                          const Model& car, std::uint32_t laps, const Track& track,
                                          qv_physics::World& world) {
    auto difficulty = qv_ai::difficulty::load_numbered(*archives.resident, options.difficulty);
    if (!difficulty) return std::unexpected(difficulty.error());
    const auto places = start_grid(archives, grid.level, grid.subtrack);
    if (!places) return std::unexpected(places.error());
    auto lane = load_lane(archives, grid.level, grid.subtrack);
    if (!lane) return std::unexpected(lane.error());

    AiShared shared = {.lane = std::move(*lane),
                       .skill_settings = {.difficulty = std::move(*difficulty)},
                       .start_distance = options.start_distance,
                       .scripts_on = options.skill_scripts,
                       .no_speed_multiplier = options.no_speed_multiplier};
    // Holds only until shared is moved into the Ai below. The loop there asks ai.shared for the
    // difficulty again.
    const qv_ai::DifficultySetting& tuning = shared.difficulty();
    shared.follow_params.band = {tuning.line_distance_skill_0, tuning.line_distance_skill_1};
    shared.follow_params.corner_speeds = load_corner_speeds(archives, car.name);
    if (options.close_groundless_branches) shared.closed_sections = close_groundless_branches(shared.lane, world);

    Ai ai(std::move(shared));
    // Turns the slot counted from 1 into a place counted from 0: slot 3 is place 2, so three
    // opponents take places 0, 1 and 3. The max() keeps slot 0 from wrapping around to a huge
    // number. If the grid runs out of places, there are fewer opponents than asked for.
    const std::uint64_t player_place = std::max<std::uint64_t>(grid.player_slot, 1) - 1;
    for (std::size_t place = 0; place < places->size() && ai.cars.size() < options.count; ++place) {
        if (place == player_place) continue;
        const auto& [position, forward, orientation] = (*places)[place];
        // cars.size() is the number of opponents placed so far, so the player's place leaves no
        // gap in the scripts.
        const auto script = script_for(ai.shared.difficulty(), ai.cars.size(), options.skill);
        ai.cars.push_back({.car = qv_driving::Car::spawn(world, car.spec, position, orientation),
                           .pilot = Pilot(options.skill, script),
                           .race = {.laps = laps},
                           .slot = place});
        ai.cars.back().car.sim().influence.human = false;
    }
    if (options.autopilot) ai.autopilot.emplace(options.skill);
    // Comes after the cars and the autopilot are in place, because it makes one entry for each
    // racer. The first drivers to think already read racers_, and the sizes reserved below come
    // from it.
    ai.note_racers(track, {});
    ai.standings_.reserve(ai.racers_.size());
    ai.others_.reserve(ai.racers_.size());
    return ai;
}

std::expected<Lane, std::string> Ai::load_lane(const Archives& archives, std::string_view level, char32_t subtrack) {
    using namespace qv_level::track;
    const LevelFile roads{LevelFile::TrackLip, subtrack};
    const auto network = read_level_file(archives, level, roads, "lip", parse_lip);
    if (!network) return std::unexpected(network.error());
    auto lane = lane::lane_from_lip(*network);
    if (!lane) return std::unexpected(fault_of(level, roads, "lip: " + lane.error()));

    const auto switches = read_level_file(archives, level, {LevelFile::TrackNis, subtrack}, "nis", parse_nis);
    if (!switches) return std::unexpected(switches.error());
    // Each section starts open with weight 1, and the list of switches then sets those it names to
    // 1 or 0. Ids beyond the road's sections are skipped, and if an id is listed twice, the last
    // entry holds.
    for (qv_ai::Section& section : lane->sections) section.weight = 1;
    for (const Route& section : *switches) {
        if (section.id < lane->sections.size()) lane->sections[section.id].weight = section.flag ? 1 : 0;
    }
    return lane;
}

// Casts a ray down through the start of each link, from 6 m above to 12 m below, and counts by
// section how many find no ground. Sections with too many misses get weight 0, but only where the
// road offers another usable way.
std::vector<Index> Ai::close_groundless_branches(Lane& lane, const qv_physics::World& world) {
    constexpr float above = 6, below = 12;  // m
    struct Ground {
        std::size_t links = 0, missing = 0;
        // At least three misses, and at least 30 % of the links. 3 of 10 is enough (30 >= 30), 3
        // of 11 is not (30 < 33), and a short section with 2 of 2 stays open.
        bool is_missing() const { return missing >= 3 && missing * 10 >= links * 3; }
    };
    std::vector<Ground> ground(lane.sections.size());
    for (Index link = 0; link < lane.links.size(); ++link) {
        const qv_math::V3 place = lane.start(link).position;
        const auto hit = world.cast_ray(place + qv_math::V3{0, above, 0}, place - qv_math::V3{0, below, 0},
                                        qv_physics::layer::ground_probe);
        Ground& section = ground[lane.links[link].section];
        ++section.links;
        if (!hit) ++section.missing;
    }

    const auto is_usable = [&](Index i) { return !ground[i].is_missing() && lane.sections[i].weight == 1; };
    std::vector<Index> closed;
    for (Index i = 0; i < lane.sections.size(); ++i) {
        if (!ground[i].is_missing() || lane.sections[i].weight != 1) continue;
        // Looks for a sibling: another section that can follow one of those before this one, is
        // open and has ground. If both branches of a fork lack ground, neither counts as usable
        // for the other and both stay open, so the road is not cut.
        const bool has_alternative = std::ranges::any_of(lane.sections[i].prev, [&](Index before) {
            return std::ranges::any_of(lane.sections[before].next,
                                       [&](Index other) { return other != i && is_usable(other); });
        });
        if (has_alternative) closed.push_back(i);
    }
    // The weights change only after all sections are judged, so the result does not depend on
    // their order.
    for (const Index i : closed) lane.sections[i].weight = 0;
    return closed;
}

void Ai::update(qv_physics::World& world, const qv_driving::MaterialMap& materials, const Track& track, bool started,
                std::uint64_t tick, const Standing& player, const qv_driving::Car& player_car) {
    const bool thinks = started && tick % 2 == 0;
    // Must come before the drivers think, since progress_of() reads their places from standings_.
    if (thinks) rank(track, player, standings_);
    for (std::size_t i = 0; i < cars.size(); ++i) {
        auto& [car, pilot, race, slot, finish, eliminated] = cars[i];
        if (thinks && !eliminated) think(world, track, player, player_car, i);

        // Set on each tick from the pilot's skill at that moment, before the car is updated with
        // it.
        car.sim().engine.speed_divisor = shared.difficulty().engine_speed_factor(pilot.skill());
        CarControls controls;
        // A car that is out is still updated, as otherwise it would not brake. Before the start
        // the controls keep their defaults. On ticks without thinking, the pilot's controls are
        // used without a new decision.
        if (eliminated) {
            controls = out_of_race;
        } else if (started) {
            controls = pilot.controls();
        }
        car.update(world, controls, materials);

        race.update(track, car.origin(world));
        // Keeps the first tick on which the race counts as finished; later ticks must not
        // overwrite it, since rank() orders by it.
        if (race.phase == Race::Phase::Finished && !finish) finish = tick;
    }
    // Done after the loop, so that all drivers of one tick see the same distances and offsets of
    // their rivals, whatever their order in cars.
    if (thinks) note_racers(track, player);
}

void Ai::think(qv_physics::World& world, const Track& track, const Standing& player, const qv_driving::Car& player_car,
               std::size_t i) {
    AiCar& car = cars[i];
    // Comes first, so that the motion and progress read below are those of the car in its new
    // place. The side noted before the jump is cleared with it.
    if (const auto order = car.pilot.unstick(shared, car.car.origin(world))) {
        car.car.respawn(world, order->position, order->orientation);
        car.race.side.reset();
    }
    const std::size_t racer = i + 1;
    const qv_ai::RaceProgress progress = progress_of(car, racer, track, player);
    car.pilot.think(shared, pilot::motion_of(world, car.car), progress, traffic_around(world, player_car, racer),
                    progress.own_distance);
}

// Needs standings_ as ranked on this tick; a place is the index there plus 1. A racer that is not
// listed counts as first. With a lap of 2000 m, 2 laps done and a score of 4500 m, lap_fraction is
// 500 / 2000 = 0.25. A score short of the laps done gives 0, not a negative fraction.
qv_ai::RaceProgress Ai::progress_of(const AiCar& car, std::uint64_t racer, const Track& track,
                                    const Standing& player) const {
    const auto place_of = [&](std::uint64_t number) {
        const auto standing = std::ranges::find(standings_, number, &Standing::racer);
        return standing == standings_.end() ? 1 : static_cast<std::int32_t>(standing - standings_.begin()) + 1;
    };
    const float score = car.race.score(track), lap = track.length();
    const auto laps_done = static_cast<float>(car.race.laps_done);
    return {.own_place = place_of(racer),
            .player_place = place_of(0),
            .own_distance = score,
            .player_distance = player.score,
            .laps_done = static_cast<std::int32_t>(car.race.laps_done),
            .lap_fraction = std::max(0.0f, (score - laps_done * lap) / lap),
            .lap_count = static_cast<std::int32_t>(car.race.laps),
            .lap_length = lap,
            .race_time = car.race.race_time()};
}

// What the driver with that number must look out for; the player is number 0.
qv_ai::Traffic Ai::traffic_around(const qv_physics::World& world, const qv_driving::Car& player_car,
                                  std::size_t racer) {
    // Refilled for each driver, so use the result before the next call. The bodies are read from
    // the world now, while racers_ dates from the last thinking tick. A driver's own body is left
    // out, or he would try to avoid himself.
    others_.clear();
    if (racer != 0) others_.push_back(pilot::body_of(world, player_car, 0));
    for (std::size_t i = 0; i < cars.size(); ++i) {
        if (i + 1 != racer) others_.push_back(pilot::body_of(world, cars[i].car, static_cast<std::uint32_t>(i + 1)));
    }
    return {others_, racers_, racer};
}

std::vector<Standing> Ai::standings(const Track& track, const Standing& player) const {
    std::vector<Standing> standings;
    rank(track, player, standings);
    return standings;
}

// Who has finished comes first, in that order; then who has raced farthest. Equals stand by their number.
void Ai::rank(const Track& track, const Standing& player, std::vector<Standing>& standings) const {
    // The player goes in first, so the size of the list before each push is the number of the car
    // being added: 1 for the first.
    standings.assign(1, {player.finish, 0, player.score});
    for (const AiCar& car : cars) standings.push_back({car.finish, standings.size(), car.race.score(track)});
    std::ranges::sort(standings, [](const Standing& a, const Standing& b) {
        if (a.finish.has_value() != b.finish.has_value()) return a.finish.has_value();
        if (a.finish != b.finish) return a.finish < b.finish;
        // Two that finish on the same tick are equal here whatever their scores, and their numbers
        // decide. strong_order() also gives NaN a fixed place, where a plain comparison could
        // break the order that sort() relies on.
        const auto order = a.finish ? std::strong_ordering::equal : std::strong_order(b.score, a.score);
        return order == 0 ? a.racer < b.racer : order < 0;
    });
}

void Ai::note_racers(const Track& track, const Standing& player) {
    racers_.clear();
    // The player must be entry 0, with the cars after him in order, because drivers look each
    // other up by number. Without an autopilot his wanted offset is not known and 0 stands for it.
    racers_.push_back(qv_ai::Rival{player.score, autopilot ? autopilot->desired_offset() : 0});
    for (const AiCar& car : cars) racers_.push_back(qv_ai::Rival{car.race.score(track), car.pilot.desired_offset()});
}

std::optional<CarControls> Ai::player_controls(const qv_physics::World& world, const qv_driving::Car& car,
                                               std::uint64_t tick, float score) {
    if (!autopilot) return {};
    // Keeps the rhythm of the opponents: new decisions on even ticks, the pilot's present controls
    // on odd ones. Whether the race has started is not checked here. The autopilot gets an empty
    // progress, so it knows no places or laps, only the score as its distance.
    if (tick % 2 != 0) return autopilot->controls();
    return autopilot->think(shared, pilot::motion_of(world, car), {}, traffic_around(world, car, 0), score);
}

// Only reports the order. Unlike think(), it does not move the car, so the caller has to respawn
// it.
std::optional<RespawnOrder> Ai::player_unstick(const qv_physics::World& world, const qv_driving::Car& car) {
    return autopilot ? autopilot->unstick(shared, car.origin(world)) : std::nullopt;
}

}  // namespace qv_sandbox
