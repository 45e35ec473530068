#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "qv-driving/car.hpp"
#include "qv-modes/run.hpp"
#include "qv-modes/wreck.hpp"
#include "qv-sandbox/event_rules.hpp"

// A survival race: the player overtakes a convoy of trucks, and after a wreck starts again behind the next one.
namespace qv_sandbox::survival {

// What the run learns of the player in a tick.
struct TickInput {
    float loop_length;    // m, of a lap
    float race_distance;  // m
    float mph;
    float height;  // m
    float dt;      // s
    bool crashing;
};

// Where a wrecked player goes on.
struct Respot {
    float distance;  // m, along the lap
    float speed;     // m/s
};

class Run final : public EventRules {
public:
    // Without a crash text that can be read, no hit wrecks the car.
    Run(qv_modes::setup::Setup mode, qv_modes::setup::Setup trucks, const PlaceTable& places,
        const std::optional<std::string>& crash_text);

    void before_step(Sim& race) override;
    void tick(Sim& race) override;
    void player_freed(Sim& race) override;
    Placing placing(const Sim&) const override { return Placing::in_table(place()); }
    std::optional<qv_career::career::Outcome> outcome(const Sim&) const override { return outcome(); }
    std::vector<qv_math::M4> vehicles(const Sim& race) const override;
    EventHud hud(const Sim& race) const override;

    // Lets hits wreck the car, to be called once. False when the game does not say how cars crash.
    bool attach(qv_driving::Car& car, qv_physics::World& world) const;

    void update(const TickInput& player);

    // The player is to be put back on the road now: on the route, if `respot` says where, else where he is.
    bool respot_request() const { return respot_request_; }
    const std::optional<Respot>& respot() const { return respot_; }

    bool finished() const { return rules_ && rules_->finished(); }
    std::size_t place() const;                                  // of the player, 0 is the leader's
    std::optional<qv_career::career::Outcome> outcome() const;  // once the race is over

    // Nothing until the race runs.
    const std::optional<qv_modes::run::Survival>& rules() const { return rules_; }

private:
    void create_rules(const TickInput& player);
    std::optional<Respot> behind_next_truck() const;

    qv_modes::setup::Setup mode_, trucks_;
    PlaceTable places_;
    std::shared_ptr<const qv_vehicle::CrashConfig> crash_;
    std::optional<qv_modes::run::Survival> rules_;
    qv_modes::wreck::Wreck wreck_;
    std::optional<Respot> respot_;
    bool respot_request_ = false;
};

}  // namespace qv_sandbox::survival
