/*
 * Puts a race together and answers how it stands. Creation goes from the car and its place on the
 * grid to the level, and only with race logic or opponents asked for on to the track, the mode's
 * rules, the race and the opponents, as the later parts are built from the earlier ones. Any step
 * that fails ends it with a text. Later, respawn and respot_on_route both lead through put_on_road
 * to put_car, which clears what must not outlast a jump. Place and outcome are the mode's to
 * decide if it has rules; a plain race goes by the standings and the player's finish.
 */
#include "qv-sandbox/sim.hpp"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <utility>

#include "qv-base/numbers.hpp"
#include "qv-driving/orientation.hpp"
#include "qv-level/names.hpp"
#include "qv-sandbox/lane.hpp"
#include "qv-sandbox/rest.hpp"
#include "qv-system/system.hpp"

namespace qv_sandbox {

using qv_math::V3;

namespace {

// For trying a place of the track: starts so many metres further on.
StartPlace moved_ahead(StartPlace place) {
    const auto metres = qv_system::environment("QV_SPAWN_AHEAD").and_then([](const std::string& text) {
        return qv_base::parse_f32(text);
    });
    // A variable that is unset or is no number counts as 0 and leaves the place as it was; 40
    // moves it 40 m along its forward direction.
    place.position += place.forward * metres.value_or(0);
    return place;
}

// Whether there is anything at all that cars could start on.
bool has_ground(const qv_physics::World& world, const std::vector<StartPlace>& grid) {
    constexpr V3 above{0, 4, 0}, below{0, -12, 0};  // m
    // One hit under any of the places is enough. The ray begins 4 m above the place, so a place
    // that lies a little below the surface still finds it. An empty grid has no ground.
    return std::ranges::any_of(grid, [&](const StartPlace& place) {
        return world.cast_ray(place.position + above, place.position + below, qv_physics::layer::ground_probe)
            .has_value();
    });
}

// Where a car goes back on the road. Some roads lead over gaps, which a power play may fill: who fell into one would
// fall again and again, so he goes on from the nearest place beside it that holds the whole car. A road that crosses
// below does not count.
const TrackPoint& firm_place(const qv_physics::World& world, const Track& track, const TrackPoint& wanted) {
    constexpr float window = 250;    // m along the lap, to either side
    constexpr float half_a_car = 2;  // m
    const auto is_firm = [&](const TrackPoint& point) {
        // The remainder takes the shorter way round the lap: on 5000 m, a point at 4950 and a
        // wanted one at 50 are 100 m apart, not 4900, so the window reaches across the start line.
        const float apart = std::remainder(point.distance - wanted.distance, track.length());
        const V3 reach = point.direction * half_a_car;
        // The distance is tested first, which spares the search for gaps at points far away. A
        // point is firm if the 4 m of road around it, 2 m to either side along its direction, have
        // no gap.
        return std::abs(apart) <= window &&
               lane::racing_line_gaps(world, {{point.position - reach, point.position + reach}}).empty();
    };
    const auto away = [&](const TrackPoint& point) { return length_squared(point.position - wanted.position); };
    auto firm = track.points() | std::views::filter(is_firm);
    // Nearest is meant in a straight line, not along the lap, so the place may lie ahead of the
    // wanted one or behind it.
    const auto nearest = std::ranges::min_element(firm, {}, away);
    // With no firm point in the window the wanted one has to do. Either way the result is a
    // reference to a point that someone else owns, valid as long as the track's points are.
    return nearest == firm.end() ? wanted : *nearest;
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
    if (!has_ground(level->world, *grid)) {
        using qv_level::names::LevelFile;
        const LevelFile ground{LevelFile::Collision};
        // A level may load without an error and still have nothing to stand on, so the text tells
        // an absent collision file from one without ground at the start.
        const bool is_there = archives::entry(archives, ground.path(options.level)).has_value();
        return std::unexpected(
            fault_of(options.level, ground, is_there ? "no ground below the start grid" : "no collision file"));
    }

    Sim sim(std::move(*level), std::move(*spec), moved_ahead(*place));
    // Done before a free drive returns below, so the rest lies there too.
    if (options.rest) {
        if (const auto attached = sim.attach_rest(archives, options, *options.rest); !attached)
            return std::unexpected(attached.error());
    }
    std::optional<AiOptions> opponents = options.ai;
    // One place is the player's: on a grid of 8, 20 opponents asked for become 7. The grid cannot
    // be empty here, as has_ground would have failed, so the subtraction does not wrap.
    if (opponents) opponents->count = std::min<std::uint64_t>(opponents->count, grid->size() - 1);
    // A free drive ends here, without track, race, rules or opponents. Past this line track and
    // race are both set, and opponents exist only together with them; the tick and the standings
    // read them on that understanding.
    if (!options.race_logic && !opponents) return sim;

    auto track = Track::load(archives, options.level, options.subtrack);
    if (!track) return std::unexpected(track.error());
    sim.track = std::move(*track);
    sim.rules = EventRules::load(archives, options, opponents);
    const bool ends_by_laps = !sim.rules || sim.rules->ends_by_laps();
    // A lap count of 0 becomes 1, while a mode that ends in another way gets no limit, so that
    // laps cannot finish it early.
    const std::uint32_t laps = ends_by_laps ? std::max(options.laps, 1u) : Options::no_lap_limit;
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

// Members are set up in the order of their declaration, so level has to stay declared before car,
// which is spawned into its world.
Sim::Sim(qv_driving::Level built_level, qv_driving::CarSpec spec, const StartPlace& place)
    : level(std::move(built_level)),
      car(qv_driving::Car::spawn(level.world, std::move(spec), place.position, place.orientation)),
      start(place) {}

// race->nearest is an index into the track's points. The distance handed on is that of the firm
// point, not of the nearest one, so that the race counts from where the car really stands.
bool Sim::respawn() {
    if (!race || !track || race->nearest >= track->points().size()) return false;
    const TrackPoint& point = firm_place(level.world, *track, track->points()[race->nearest]);
    put_on_road({point.position, point.direction}, point.distance);
    return true;
}

// Takes the place as asked, without looking for firm ground as respawn does. The speed is given
// along the road, once the car has been put there.
bool Sim::respot_on_route(float distance, float speed) {
    const auto place = track ? track->at(distance) : std::nullopt;
    if (!place) return false;
    put_on_road(*place, distance);
    level.world.set_velocity(car.body(), place->direction * speed, {});
    return true;
}

void Sim::put_on_road(const Track::Place& place, float distance) {
    // The car is set down half a metre above the road. Its up starts from the world's, not from a
    // bank of the road.
    constexpr V3 drop{0, 0.5f, 0};  // m
    put_car(place.position + drop, qv_driving::frame_from_forward_up(place.direction, {0, 1, 0}));
    race->put_at(*track, distance);
}

// Everything that must not look like driving there: the start line does not count it, and nobody winds back over it.
void Sim::put_car(const V3& position, const qv_math::Quat& orientation) {
    car.respawn(level.world, position, orientation);
    // Recorded states from before the jump are dropped here, so a rewind cannot lead back across
    // it.
    rewind_.restart();
    if (race) race->side.reset();
    // Stays set until the next tick's report takes it, so a jump made between two ticks is
    // reported too.
    respawned_ = true;
}

float Sim::player_score() const {
    return race && track ? race->score(*track) : 0;
}

std::expected<void, std::string> Sim::attach_rest(const Archives& archives, const Options& options,
                                                  const RestFilter& filter) {
    return rest::bind(rest, level.world, archives, options, filter);
}

// Racer 3 is ai->cars[2]. Any number above 0 needs opponents, and may be at most as high as their
// count.
void Sim::take_out(std::uint32_t racer) {
    (racer == 0 ? player_out_ : ai->cars[racer - 1].eliminated) = true;
}

std::vector<qv_math::M4> Sim::truck_poses() const {
    return rules ? rules->vehicles(*this) : std::vector<qv_math::M4>();
}

std::vector<std::uint32_t> Sim::finishing_order() const {
    // Without opponents the player, racer 0, is the whole order.
    if (!ai) return {0};
    std::vector<std::uint32_t> order;
    for (const Standing& standing : ai->standings(*track, player_standing()))
        order.push_back(static_cast<std::uint32_t>(standing.racer));
    return order;
}

std::optional<Hud> Sim::hud() const {
    if (!race || !track) return {};
    const auto [place, racers] = placing();
    // The race fills this in from its own laps and place; the lines below then put in what only
    // Sim knows, the end of the race, the rewind and the mode's own display.
    Hud hud = race->hud(racers - 1, place);
    hud.finished = outcome().has_value();                     // laps alone do not end every race
    hud.go = hud.go && !rewinding_ && rewind_cooldown_ == 0;  // who is wound back cannot go yet
    if (rules) hud.event = rules->hud(*this);
    return hud;
}

Placing Sim::placing() const {
    return rules ? rules->placing(*this) : Placing::in_order(finishing_order());
}

std::optional<qv_career::career::Outcome> Sim::outcome() const {
    // With rules the finish tick has no say, even if the laps are done. Without them the race is
    // over once the player has finished, and the order is worked out anew at each call, so it can
    // still change behind him.
    if (rules) return rules->outcome(*this);
    if (!finish_tick_) return {};
    return qv_career::career::Outcome{.order = finishing_order(), .time = race->race_time(), .score = -1};
}

}  // namespace qv_sandbox
