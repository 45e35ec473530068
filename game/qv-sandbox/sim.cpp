#include "qv-sandbox/sim.hpp"

#include <algorithm>
#include <utility>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-driving/orientation.hpp"
#include "qv-modes/timetrial.hpp"
#include "qv-sandbox/rest.hpp"
#include "qv-system/system.hpp"

namespace qv_sandbox {

using qv_math::V3;
using qv_modes::setup::Kind;
using qv_modes::setup::Setup;

namespace {

constexpr std::uint64_t most_elimination_racers = 8;  // the rules know seven intervals

// For trying a place of the track: starts so many metres further on.
StartPlace moved_ahead(StartPlace place) {
    const auto metres = qv_system::environment("QV_SPAWN_AHEAD").and_then([](const std::string& text) {
        return qv_base::parse_f32(text);
    });
    place.position += place.forward * metres.value_or(0);
    return place;
}

std::optional<Setup> read_setup(const Archives& archives, const std::string& path) {
    return archives::text(archives, path).transform([](const std::string& text) { return Setup::parse(text); });
}

}  // namespace

std::expected<Sim, std::string> Sim::create(const Archives& archives, const Options& options) {
    auto spec = load_car(archives, options.car);
    if (!spec) return std::unexpected(spec.error());
    const auto grid = start_grid(archives, options.level, options.subtrack);
    if (!grid) return std::unexpected(grid.error());
    const auto place = start_place(*grid, options.slot);
    if (!place) return std::unexpected(place.error());

    std::optional<qv_math::Aabb> region;
    if (options.region) region = qv_math::Aabb{place->position, place->position}.widened(*options.region);
    auto level = load_level(archives, options.level, options.subtrack, region);
    if (!level) return std::unexpected(level.error());

    Sim sim(std::move(*level), std::move(*spec), moved_ahead(*place));
    if (options.rest) {
        auto remains = rest::bind(sim.level.world, archives, options, *options.rest);
        if (!remains) return std::unexpected(remains.error());
        sim.rest = std::move(*remains);
    }
    std::optional<AiOptions> opponents = options.ai;
    if (opponents) opponents->count = std::min<std::uint64_t>(opponents->count, grid->size() - 1);
    sim.build_mode(archives, options, opponents);
    if (!options.race_logic && !opponents) return sim;

    auto track = Track::load(archives, options.level, options.subtrack);
    if (!track) return std::unexpected(track.error());
    sim.track = std::move(*track);
    const bool ends_by_mode = sim.elimination || sim.survival || sim.heli;
    const std::uint32_t laps = ends_by_mode ? Options::no_lap_limit : options.laps;
    sim.race =
        Race{.laps = laps, .flying = options.flying_start, .wait = options.flying_start ? Race::flying_start_ticks : 0};
    if (opponents) {
        auto ai = Ai::create(archives, *opponents, {options.level, options.subtrack, options.slot},
                             {options.car, sim.car.spec()}, laps, *sim.track, sim.level.world);
        if (!ai) return std::unexpected(ai.error());
        sim.ai = std::move(*ai);
    }
    return sim;
}

Sim::Sim(qv_driving::Level built_level, qv_driving::CarSpec spec, const StartPlace& place)
    : level(std::move(built_level)),
      car(qv_driving::Car::spawn(level.world, std::move(spec), place.position, place.orientation)),
      start(place) {}

// The rules of an event. Without one of their files the race goes without them.
void Sim::build_mode(const Archives& archives, const Options& options, std::optional<AiOptions>& opponents) {
    time_trial_times_ = options.time_trial_times;
    if (!options.mode) return;
    const auto setup = read_setup(archives, qv_modes::setup::file_of(*options.mode));
    if (!setup) return;

    if (opponents) {
        const std::uint64_t racers = std::min(opponents->count + 1, most_elimination_racers);
        elimination = qv_modes::session::Session::create(*setup, racers);
        if (elimination) opponents->count = racers - 1;
    }
    if (options.survival_places) {
        if (auto trucks = read_setup(archives, "gamelogic/nemesis/trucktemplate.params")) {
            survival.emplace(*setup, std::move(*trucks), *options.survival_places,
                             archives::text(archives, "vehicles/crashstate/generic.params"));
        }
    }
    const auto kind = qv_modes::setup::kind_of_season_mode(*options.mode);
    if (options.heli_table && (kind == Kind::AirRevenge || kind == Kind::AirStrike)) {
        const auto name = setup->get("Nemesis", "Selection0");
        const auto helicopter =
            name ? read_setup(archives, "gamelogic/nemesis/" + qv_base::ascii_lower(*name)) : std::nullopt;
        if (helicopter) heli.emplace(kind == Kind::AirRevenge, *setup, *helicopter, *options.heli_table);
    }
}

bool Sim::respawn() {
    if (!race || !track || race->nearest >= track->points().size()) return false;
    const TrackPoint& point = track->points()[race->nearest];
    put_on_road({point.position, point.direction}, point.distance);
    return true;
}

bool Sim::respot_on_route(float distance, float speed) {
    const auto place = track ? track->at(distance) : std::nullopt;
    if (!place) return false;
    put_on_road(*place, distance);
    level.world.set_velocity(car.body(), place->direction * speed, {});
    return true;
}

void Sim::put_on_road(const Track::Place& place, float distance) {
    constexpr V3 drop{0, 0.5f, 0};  // m
    put_car(place.position + drop, qv_driving::frame_from_forward_up(place.direction, {0, 1, 0}));
    if (race) race->progress = distance;
}

// Everything that must not look like driving there: the start line does not count it, and nobody winds back over it.
void Sim::put_car(const V3& position, const qv_math::Quat& orientation) {
    car.respawn(level.world, position, orientation);
    rewind_.restart();
    if (race) race->side.reset();
    respawned_ = true;
}

float Sim::player_score() const {
    return race && track ? race->score(*track) : 0;
}

std::vector<qv_math::M4> Sim::truck_poses() const {
    std::vector<qv_math::M4> poses;
    if (!track) return poses;
    if (heli) {
        if (const auto pose = heli->pose(*track)) poses.push_back(*pose);
    } else if (survival && survival->rules()) {
        for (const qv_modes::convoy::Truck& truck : survival->rules()->convoy.trucks) {
            const auto place = track->at(truck.pos);
            if (!place) continue;
            const V3& ahead = place->direction;
            const V3 across = qv_math::direction_or({ahead.z, 0, -ahead.x}, {1, 0, 0});
            poses.push_back(qv_math::M4::from_axes(across, cross(ahead, across), ahead, place->position));
        }
    }
    return poses;
}

Sim::Placing Sim::placing() const {
    constexpr std::uint32_t event_racers = 8;
    const auto among = [](std::size_t place, std::size_t racers) {  // place 0 is the leader's
        return Placing{static_cast<std::uint32_t>(place) + 1, static_cast<std::uint32_t>(racers)};
    };
    if (survival) return among(survival->place(), event_racers);
    if (heli) return among(heli->place(), event_racers);
    if (time_trial_times_)
        return among(qv_modes::timetrial::place(race->race_time(), *time_trial_times_), event_racers);
    const std::vector<std::uint32_t> order = elimination ? elimination->order() : finishing_order();
    return among(static_cast<std::size_t>(std::ranges::find(order, 0u) - order.begin()), order.size());
}

std::vector<std::uint32_t> Sim::finishing_order() const {
    if (!ai) return {0};
    std::vector<std::uint32_t> order;
    for (const Standing& standing : ai->standings(*track, player_standing()))
        order.push_back(static_cast<std::uint32_t>(standing.racer));
    return order;
}

std::optional<Hud> Sim::hud() const {
    if (!race || !track) return {};
    const auto [place, racers] = placing();
    return race->hud(racers - 1, place);
}

std::optional<qv_career::career::Outcome> Sim::outcome() const {
    if (elimination) return elimination->finished(0) ? std::optional(elimination->outcome()) : std::nullopt;
    if (survival) return survival->outcome();
    if (heli) return heli->outcome();
    if (!finish_tick_) return {};
    const float time = race->race_time();
    return qv_career::career::Outcome{
        .order = time_trial_times_ ? qv_modes::timetrial::order(time, *time_trial_times_) : finishing_order(),
        .time = time,
        .score = -1};
}

}  // namespace qv_sandbox
