#include "qv-sandbox/survival.hpp"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "qv-driving/crash_params.hpp"

namespace qv_sandbox::survival {

using qv_modes::setup::Setup;

Run::Run(Setup mode, Setup trucks, const PlaceTable& places, const std::optional<std::string>& crash_text)
    : mode_(std::move(mode)),
      trucks_(std::move(trucks)),
      places_(places),
      wreck_{.times = qv_modes::wreck::WreckTimes::from_setup(mode_)} {
    const auto crash = crash_text ? qv_driving::CrashText::parse(*crash_text) : std::nullopt;
    if (crash) crash_ = std::make_shared<const qv_vehicle::CrashConfig>(qv_vehicle::CrashConfig::load(*crash).config);
}

void Run::attach(qv_driving::Car& car, qv_physics::World& world) {
    if (!crash_ || crash_random_) return;
    car.enable_crash(crash_);
    car.enable_contacts(world);
    crash_random_.emplace();
}

void Run::update(const TickInput& player) {
    respot_request_ = false;
    if (!rules_) create_rules(player);
    if (!rules_ || rules_->finished()) return;

    // Without a life left, the wreck is the end.
    const bool is_last_wreck = rules_->lives.out;
    const auto wreck = wreck_.update({.dt = player.dt,
                                      .position = place(),
                                      .height = player.height,
                                      .wrecked = player.crashing,
                                      .human = true,
                                      .rider_in_zone = is_last_wreck,
                                      .rider_may_finish = is_last_wreck});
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
        const auto distance = mode_.num("Nemesis/Demolition", std::to_string(i) + " Initial distance from racing line");
        if (distance) distances.push_back(*distance);
    }
    rules_ = qv_modes::run::Survival::create(mode_, trucks_, player.loop_length, player.race_distance, distances);
}

std::optional<Respot> Run::behind_next_truck() const {
    constexpr float gap = 80;  // m
    constexpr float mps_per_mph = 0.44694445f;
    const qv_modes::convoy::Convoy& convoy = rules_->convoy;
    if (convoy.trucks.empty()) return {};
    const auto next = static_cast<std::size_t>(convoy.last + 1) % convoy.trucks.size();
    float distance = std::fmod(convoy.trucks[next].pos - gap, convoy.length);
    if (distance < 0) distance += std::abs(convoy.length);
    return Respot{.distance = distance, .speed = wreck_.times.rolling_start_speed * mps_per_mph};
}

std::size_t Run::place() const {
    constexpr std::size_t last_place = 7;
    return rules_ ? qv_modes::survival::place_of(rules_->score, places_) : last_place;
}

std::optional<qv_career::career::Outcome> Run::outcome() const {
    if (!finished()) return {};
    return rules_->outcome(places_);
}

}  // namespace qv_sandbox::survival
