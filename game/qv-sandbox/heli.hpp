#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "qv-math/curve.hpp"
#include "qv-math/matrix.hpp"
#include "qv-math/random.hpp"
#include "qv-modes/heli.hpp"
#include "qv-sandbox/event_rules.hpp"

// Races against a helicopter. It flies ahead of the player and fires waves of missiles at where the player's car will
// be. Waves that it gets through clean and fast give points; in an air revenge the player can also shoot back.
namespace qv_sandbox::heli {

// A difficulty curve of the helicopter; 0 everywhere when the setup has none. How far its samples reach stands beside
// them under "KEY_MAXIMUM".
qv_math::Curve curve(const qv_modes::setup::Setup& setup, std::string_view section, std::string_view key,
                     std::string_view maximum);

struct Cfg {
    qv_math::Curve missiles_per_wave;               // by level
    qv_math::Curve time_between_waves;              // s, by the seconds of the attack
    std::optional<qv_math::Curve> radius_by_speed;  // a factor, by speed: 1 stands for 200 mph

    std::optional<float> waves_per_level;  // without a value, waves raise no level
    struct LinearLevel {
        float max_level;
        float time_until_max;  // s
    };
    std::optional<LinearLevel> linear_level;  // the least level at a time of the race
    float levels_lost_when_hit;

    float min_target_distance, max_target_distance;  // m ahead of a slow and of a fast player
    float distance_smoothing;                        // share per tick
    float flying_height;                             // m
    float catch_up_time;                             // s
    float max_speed;                                 // m/s

    float first_attack_time;             // s
    float pause_after_respot;            // s
    float hit_radius, minor_hit_radius;  // m, of missiles aimed at the player and ahead of him
    float fuse_time;                     // s
    float reaction_time;                 // s, from the warning to the first missile
    float ahead_ratio;                   // share of missiles that are aimed further ahead
    float ahead_time_range;              // s, by which at most

    float survived_score, good_score, perfect_score;  // of a wave
    float bad_speed, good_speed;                      // mph, its average
    std::array<float, 4> combo_multipliers;
    std::uint32_t waves_per_combo_level;

    bool player_may_attack, has_power_bar, loses_power_when_hit;
    float power_for_dodge, power_for_perfect_wave;  // of 100

    Cfg(const qv_modes::setup::Setup& mode, const qv_modes::setup::Setup& helicopter, bool revenge);
};

struct Missile {
    V3 target;
    float age = 0;       // s
    float fuse_time;     // s
    bool ahead = false;  // aimed further ahead of the player
};

// What the run learns of the player in a tick.
struct TickInput {
    float race_distance;  // m
    V3 position, velocity;
    float mph;
    float dt;  // s
};

class Run final : public EventRules {
public:
    Run(bool revenge, const qv_modes::setup::Setup& mode, const qv_modes::setup::Setup& helicopter,
        const PlaceTable& table);

    void tick(Sim& race) override;
    void player_freed(Sim& race) override;
    Placing placing(const Sim&) const override { return Placing::in_table(place()); }
    std::optional<qv_career::career::Outcome> outcome(const Sim&) const override { return outcome(); }
    std::vector<qv_math::M4> vehicles(const Sim& race) const override;
    EventHud hud(const Sim& race) const override;

    void update(const TickInput& player);

    // The player is to be put back on the road: he was hit. For one tick.
    bool respawn_request() const { return respawn_request_; }
    bool player_out() const { return session_.finished(); }

    std::optional<qv_math::M4> pose(const Track& track) const;  // of the helicopter, while it is to be seen
    std::size_t place() const;                                  // of the player, 0 is the leader's
    std::optional<qv_career::career::Outcome> outcome() const;  // once the race is over

    const std::vector<Missile>& missiles() const { return missiles_; }
    const qv_modes::heli::Session& session() const { return session_; }
    float power() const { return power_; }  // 0 to 100, for shooting back
    float distance() const { return distance_; }

    struct Counters {
        std::uint32_t waves = 0, perfect_waves = 0, best_combo = 0, hits = 0, dodged = 0, launched = 0;
    };
    const Counters& counters() const { return counters_; }

private:
    enum class Phase : std::uint8_t { Approach, Attack, Leave, Gone };
    enum HitState : std::uint8_t { NotHit = 0, Hit = 2, Recovering = 3 };  // as the rules number them

    struct Wave {
        std::uint32_t to_launch;
        float countdown;           // s, to the next missile
        float time = 0;            // s
        float speed_integral = 0;  // mph s
        bool hit = false;
    };

    bool attacking() const { return phase_ == Phase::Attack && !session_.destroyed; }
    void enter(Phase phase, float time = 0);
    void fly_off(const TickInput& player);
    void recover();
    void run_phase(const TickInput& player);
    void move_helicopter(const TickInput& player);
    void explode_missiles(const TickInput& player);
    void take_hit();
    void run_waves(const TickInput& player);
    bool wave_is_due() const;
    void start_wave();
    void launch_missiles(const TickInput& player);
    void end_wave();
    int shoot_back(const TickInput& player);
    void gain_power(float power);

    Cfg cfg_;
    std::vector<Missile> missiles_;
    qv_modes::heli::Session session_;
    PlaceTable table_;

    Phase phase_ = Phase::Approach;
    float phase_time_ = 0;            // s
    std::optional<float> fall_time_;  // s, since the helicopter was destroyed
    std::optional<Wave> wave_;

    float distance_ = 0;   // m, as racers' distances are measured
    float height_ = 4;     // m above the road
    float target_offset_;  // m ahead of the player, smoothed

    // s
    float clock_ = 0, attack_time_ = 0, since_wave_ = 0, since_hit_ = 0;
    float since_respot_, since_shot_;
    float salvo_interval_ = 0.4f;  // between two missiles

    float level_ = 0;  // of difficulty
    float power_ = 0;
    std::uint32_t combo_ = 0;  // clean waves in a row
    HitState hit_state_ = NotHit;
    Counters counters_;
    qv_math::ModeRandom random_{0x2545F491};
    bool respawn_request_ = false;
};

}  // namespace qv_sandbox::heli
