/*
 * Plays the survival mode on top of a race. While the race runs, each tick hands the player's
 * distance, speed and crash state to a wreck clock and then to the rules, and carries the result
 * back into the race: the player is taken out, or his car is put back on the road. The rules are
 * made at the first update, because they need the track's length and the player's distance; until
 * then the display and the trucks are empty.
 */
#include "qv-sandbox/survival.hpp"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "qv-driving/crash_params.hpp"
#include "qv-math/units.hpp"
#include "qv-sandbox/sim.hpp"

namespace qv_sandbox::survival {

using qv_modes::setup::Setup;

// The wreck times are read from the member mode_, since the parameter has been moved from by then;
// mode_ must therefore be declared before wreck_.
Run::Run(Setup mode, Setup trucks, const PlaceTable& places, const std::optional<std::string>& crash_text)
    : mode_(std::move(mode)),
      trucks_(std::move(trucks)),
      places_(places),
      wreck_{.times = qv_modes::wreck::WreckTimes::from_setup(mode_)} {
    // A text that is absent or cannot be parsed leaves crash_ null; attach then refuses, and the
    // race goes on without wrecks.
    const auto crash = crash_text ? qv_driving::CrashText::parse(*crash_text) : std::nullopt;
    if (crash) crash_ = std::make_shared<const qv_vehicle::CrashConfig>(qv_vehicle::CrashConfig::load(*crash).config);
}

// ---- In the race

void Run::before_step(Sim& race) {
    // crash_random doubles as the mark that the car is prepared, so attach succeeds only once. It
    // is set before the world's step, in time for the same tick to choose the update with crashes.
    if (!race.crash_random && attach(race.car, race.level.world)) race.crash_random.emplace();
}

bool Run::attach(qv_driving::Car& car, qv_physics::World& world) const {
    if (!crash_) return false;
    car.enable_crash(crash_);
    car.enable_contacts(world);
    return true;
}

void Run::tick(Sim& race) {
    update({.loop_length = race.track->length(),
            .race_distance = race.player_score(),
            .mph = race.car_status().mph,
            .height = race.car.origin(race.level.world).y,
            .dt = qv_physics::World::dt,
            .crashing = race.car.sim().crashing()});
    // From the next tick on the player's own controls no longer count.
    if (finished()) race.take_out(0);
    if (!respot_request_) return;
    // Without a truck to start behind, the car goes back to the road near where it is, and without
    // the rolling start.
    if (respot_) {
        race.respot_on_route(respot_->distance, respot_->speed);
    } else {
        race.respawn();
    }
}

// A car that is whole again is not taken away any more.
void Run::player_freed(Sim& race) {
    // All but the times returns to its defaults, so a wreck already counting cannot come due for a
    // car that was put back. A car that still crashes keeps its count.
    if (!race.car.sim().crashing()) wreck_ = {.times = wreck_.times};
}

std::vector<qv_math::M4> Run::vehicles(const Sim& race) const {
    std::vector<qv_math::M4> poses;
    if (!rules_) return poses;
    for (const qv_modes::convoy::Truck& truck : rules_->convoy.trucks) {
        const auto place = race.track->at(truck.pos);
        // A truck whose position has no place on the track is left out, so there may be fewer
        // poses than trucks.
        if (!place) continue;
        const V3& ahead = place->direction;
        // Level and at right angles to the road: ahead (0, 0, 1) gives across (1, 0, 0), and their
        // cross product is up, (0, 1, 0). A road straight up or down would leave no such
        // direction, hence the fallback.
        const V3 across = qv_math::direction_or({ahead.z, 0, -ahead.x}, {1, 0, 0});
        poses.push_back(qv_math::M4::from_axes(across, cross(ahead, across), ahead, place->position));
    }
    return poses;
}

EventHud Run::hud(const Sim&) const {
    if (!rules_) return {};
    return {.countdown = rules_->countdown.left,
            .score = rules_->score,
            .overtakes = static_cast<std::uint32_t>(rules_->overtakes_total),
            .last_award = rules_->last_award};
}

// ---- The rules

void Run::update(const TickInput& player) {
    // Cleared before any return, so a request lasts for one tick only.
    respot_request_ = false;
    if (!rules_) create_rules(player);
    if (!rules_ || rules_->finished()) return;

    // Without a life left, the wreck is the end.
    const bool is_last_wreck = rules_->lives.out;
    // The wreck goes before the rules, which need its state; whether a life is left is thus what
    // the tick before decided.
    const auto wreck = wreck_.update({.dt = player.dt,
                                      .position = place(),
                                      .height = player.height,
                                      .wrecked = player.crashing,
                                      .human = true,
                                      .rider_in_zone = is_last_wreck,
                                      .rider_may_finish = is_last_wreck});
    // Chosen only when the car is due. An older value may stay in respot_, but without a request
    // nobody reads it.
    if (wreck.due) respot_ = behind_next_truck();
    respot_request_ = wreck.due;
    rules_->update({.dt = player.dt,
                    .distance = player.race_distance,
                    .speed = player.mph,
                    .wreck_state = wreck.state,
                    .is_safe = wreck.in_restart});
}

void Run::create_rules(const TickInput& player) {
    std::vector<float> distances;
    for (int i = 0; i < 8; ++i) {
        // Entries that are absent are skipped and the rest close up: with only 0 and 2 given, the
        // list holds two distances.
        const auto distance = mode_.num("Nemesis/Demolition", std::to_string(i) + " Initial distance from racing line");
        if (distance) distances.push_back(*distance);
    }
    rules_ = qv_modes::run::Survival::create(mode_, trucks_, player.loop_length, player.race_distance, distances);
}

std::optional<Respot> Run::behind_next_truck() const {
    constexpr float gap = 80;  // m
    const qv_modes::convoy::Convoy& convoy = rules_->convoy;
    if (convoy.trucks.empty()) return {};
    // After the last truck comes the first again: of 5 trucks, 4 is followed by 0.
    const auto next = static_cast<std::size_t>(convoy.last + 1) % convoy.trucks.size();
    float distance = std::fmod(convoy.trucks[next].pos - gap, convoy.length);
    // fmod keeps the sign, so a truck just past the line needs the lap added: at 30 m on a lap of
    // 5000, 30 - 80 = -50 becomes 4950.
    if (distance < 0) distance += std::abs(convoy.length);
    return Respot{.distance = distance, .speed = wreck_.times.rolling_start_speed * qv_math::game_units::mps_per_mph};
}

std::size_t Run::place() const {
    constexpr std::size_t last_place = 7;
    return rules_ ? qv_modes::survival::place_of(rules_->score, places_) : last_place;
}

std::optional<qv_career::career::Outcome> Run::outcome() const {
    // The rules are read right after this, so finished() may be true only once they exist.
    if (!finished()) return {};
    return rules_->outcome(places_);
}

}  // namespace qv_sandbox::survival
