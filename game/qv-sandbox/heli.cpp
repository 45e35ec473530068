/*
 * Runs a race against a helicopter tick by tick: it reads the tuning, flies the helicopter,
 * launches and explodes missiles, and scores the waves. tick() passes the player's state to
 * update(), which advances the clocks and phases, then the helicopter, the missiles, the waves and
 * the shot back, and hands the result to the session last. Once the session is finished, update()
 * only lets the helicopter fly off. The phases run from Approach over Attack and Leave to Gone and
 * never go back. Hit state, level, combo and power are shared by the missile and wave steps, so
 * their order within a tick matters.
 */
#include "qv-sandbox/heli.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <string>

#include "qv-base/numbers.hpp"
#include "qv-sandbox/sim.hpp"

namespace qv_sandbox::heli {

using qv_modes::setup::Setup;

qv_math::Curve curve(const Setup& setup, std::string_view section, std::string_view key, std::string_view maximum) {
    return setup.curve(section, key, maximum).value_or(qv_math::Curve({0, 0}, 1, 1));
}

// The helicopter's setup gives flight, missiles and difficulty, below a root that depends on
// `revenge`; the mode's setup gives scores and the power bar.
Cfg::Cfg(const Setup& mode, const Setup& helicopter, bool revenge) {
    const std::string root = revenge ? "GameLogic/Nemesis/HelicopterRevenge" : "GameLogic/Nemesis/HelicopterSurvival";
    const auto number = [&](const std::string& section, std::string_view key, float fallback) {
        return helicopter.num(root + section, key, fallback);
    };

    const std::string missile = "/cNemesisThrowDebrisComponent/Release Mechanics/ReleaseMechanicMissile";
    const std::string difficulty = root + missile + "/Difficulty";
    // A missing graph reads as 0 and still works: start_wave() raises the number of missiles to 1,
    // and a time of 0 makes the next wave due as soon as the last one is over.
    missiles_per_wave = curve(helicopter, difficulty, "NumberToThrowGraph", "NumToThrowMax");
    time_between_waves = curve(helicopter, difficulty, "TimingBetweenSalvosGraph", "TimeMax");
    hit_radius = number(missile + "/Collisions", "Radius", 10);
    minor_hit_radius = number(missile + "/Collisions", "Radius for Minor", 4);
    fuse_time = number(missile, "Seconds for the Missile to Explode infront of player", 1);
    reaction_time = number(missile, "Reaction Time", 1.5f);
    player_may_attack = helicopter.flag(root + missile, "Player Attacking Chopper Enabled");
    ahead_ratio = number(missile + "/BeforePlayer", "Number of Missiles Before Player as Ratio", 0.3f);
    // launch_missiles() adds a share of this to the fuse time, so a negative range would shorten
    // the lead instead of lengthening it.
    ahead_time_range = std::abs(number(missile + "/BeforePlayer", "Range of Time Before Player", 1.25f));
    auto radii =
        helicopter.list(root + "/cNemesisThrowDebrisComponent/MissileDamageVsSpeed", "RadiusVsSpeed Multiplier");
    // With fewer than two samples there is no curve, and explode_missiles() uses a factor of 1.
    if (radii.size() >= 2) radius_by_speed = qv_math::Curve(std::move(radii), 1, 1);

    const std::string level = "/cNemesisLevelComponent";
    if (helicopter.flag(root + level + "/Helicopter Wave", "Enabled"))
        waves_per_level = number(level + "/Helicopter Wave", "Waves per Level", 1);
    if (helicopter.flag(root + level + "/LinearTime", "Enabled")) {
        linear_level = LinearLevel{.max_level = number(level + "/LinearTime", "Max Level", 20),
                                   .time_until_max = number(level + "/LinearTime", "Time Until Max Level", 180)};
    }
    levels_lost_when_hit = number(level + "/Player Wrecked", "Levels To Lose When Player Wrecked", 2);

    const std::string ai = "/cNemesisHelicopterAIComponent";
    min_target_distance = number(ai + "/States/Raining Death", "Minimum Target Distance", 50);
    max_target_distance = number(ai + "/States/Raining Death", "Maximum Target Distance", 100);
    flying_height = number(ai + "/Height", "Vehicle Height", 6);
    distance_smoothing = number(ai, "Target Distance Interpolation", 0.07f);
    const std::string velocity = "/cNemesisAirEngineComponent/Movement/Velocity";
    catch_up_time = number(velocity, "Time To Get To Target", 0.35f);
    // Must not be negative: move_helicopter() clamps between -max_speed and max_speed, and
    // std::clamp needs its lower bound first.
    max_speed = std::max(number(velocity, "Max Velocity", 150), 0.0f);
    const std::string minimum_time = "/cNemesisTriggerableComponent/Minimum Time";
    first_attack_time = number(minimum_time, "Min Time Before Triggerable", 5);
    pause_after_respot = number(minimum_time, "Wait Time After Respots", 4);

    const std::string_view wave = "Scoring/MissileWave", combo = "Scoring/Combo";
    // Without scoring, waves are worth 0, but the two speeds below are still read, as they also
    // decide on the combo and on perfect waves.
    const bool scores = mode.flag(wave, "Enabled");
    survived_score = scores ? mode.num(wave, "Score for SURVIVED", 0) : 0;
    good_score = scores ? mode.num(wave, "Score for GOOD", 0) : 0;
    perfect_score = scores ? mode.num(wave, "Score for PERFECT", 0) : 0;
    bad_speed = mode.num(wave, "Average speed (bad)", 60);
    good_speed = mode.num(wave, "Average speed (good)", 100);
    for (std::size_t i = 0; i < combo_multipliers.size(); ++i)
        combo_multipliers[i] = mode.num(combo, "multiplier - level " + std::to_string(i + 1), 1);
    // At least 1, because end_wave() divides by it.
    waves_per_combo_level = std::max(mode.whole<std::uint32_t>(combo, "Actions per level", 3), 1u);

    const std::string_view dodging = "Logic/PowerBar/MissileWave";
    // Both switches are needed. Without them gain_power() adds nothing and shoot_back() does not
    // fire.
    has_power_bar = mode.flag("Logic/PowerBar", "Enabled") && mode.flag(dodging, "Enabled");
    power_for_dodge = mode.num(dodging, "Missile Dodge", 0);
    power_for_perfect_wave = mode.num(dodging, "Perfect Wave Bonus", 0);
    loses_power_when_hit = mode.flag("Logic/PowerBar/Wrecked", "Lose All Power if Wrecked");
}

// `cfg_` is declared before `target_offset_`, which is worked out from it: distances of 50 and 100
// m start it at 75 m. The two timers start at the largest float so that neither the pause after a
// respawn nor the pause between shots holds up the first wave or shot.
Run::Run(bool revenge, const Setup& mode, const Setup& helicopter, const PlaceTable& table)
    : cfg_(mode, helicopter, revenge),
      session_(revenge, mode, helicopter),
      table_(table),
      target_offset_((cfg_.min_target_distance + cfg_.max_target_distance) / 2),
      since_respot_(std::numeric_limits<float>::max()),
      since_shot_(std::numeric_limits<float>::max()) {}

// ---- In the race

void Run::tick(Sim& race) {
    update({.race_distance = race.player_score(),
            .position = race.car.origin(race.level.world),
            .velocity = race.level.world.body(race.car.body()).linear_velocity,
            .mph = race.car_status().mph,
            .dt = qv_physics::World::dt});
    if (player_out()) race.take_out(0);
    if (respawn_request_) race.respawn();
}

// After a hit that was the respawn.
void Run::player_freed(Sim&) {
    // After recover() has moved on to Recovering, this does nothing. A player who is freed sooner
    // goes to Recovering from here, and recover() then makes no request of its own.
    if (hit_state_ != Hit) return;
    hit_state_ = Recovering;
    since_hit_ = 0;
}

std::vector<qv_math::M4> Run::vehicles(const Sim& race) const {
    const auto helicopter = pose(*race.track);
    return helicopter ? std::vector{*helicopter} : std::vector<qv_math::M4>();
}

EventHud Run::hud(const Sim&) const {
    const bool is_critical = session_.lives.damage_critical && !session_.destroyed;
    if (session_.revenge) return {.target_time = table_[1], .power = power_, .damage_critical = is_critical};
    return {.score = session_.score, .damage_critical = is_critical};
}

// ---- The rules

void Run::update(const TickInput& player) {
    // Cleared before the early return, so that a request lasts one tick even if the race ends
    // right after it.
    respawn_request_ = false;
    if (player_out()) {
        fly_off(player);
        return;
    }
    // These run before anything below compares them. `attack_time_` and `since_wave_` are left out
    // because they only count while the helicopter attacks.
    for (float* time : {&clock_, &since_respot_, &since_shot_, &since_hit_}) *time += player.dt;
    recover();
    run_phase(player);
    move_helicopter(player);
    if (attacking()) attack_time_ += player.dt;
    // Comes before the waves: a hit in this tick already stops the launches below, and a missile
    // launched in this tick starts to age in the next one.
    explode_missiles(player);
    if (attacking()) run_waves(player);
    const int shots = shoot_back(player);
    // Last, so that the session learns of a hit or a shot in the tick in which it happens.
    session_.update({.dt = player.dt, .wreck_state = hit_state_, .hits = shots});
}

void Run::enter(Phase phase, float time) {
    phase_ = phase;
    phase_time_ = time;
}

constexpr float leaving_time = 2;  // s

// The race is over for the player: the helicopter is done with him.
void Run::fly_off(const TickInput& player) {
    // A helicopter that is still approaching spends one tick in Attack, so that the next call
    // finds it attacking and sends it off. A destroyed one does not count as attacking: it keeps
    // its phase, and move_helicopter() goes on with its fall.
    if (attacking()) {
        enter(Phase::Leave, player.dt);
    } else {
        phase_time_ += player.dt;
        if (phase_ == Phase::Approach) enter(Phase::Attack);
    }
    if (phase_ == Phase::Leave && phase_time_ >= leaving_time) enter(Phase::Gone);
    move_helicopter(player);
}

// From a hit over the respawn until he can be hit again.
void Run::recover() {
    // Each step restarts `since_hit_`, so the times add up: respawn 0.5 s after the hit, open to
    // hits again 1.5 s later. Only then does the pause after a respawn begin; with its default of
    // 4 s, a new wave starts 6 s after the hit at the earliest, unless player_freed() cut the
    // first step short.
    constexpr float until_respawn = 0.5f, until_recovered = 1.5f;  // s
    if (hit_state_ == Hit && since_hit_ >= until_respawn) {
        hit_state_ = Recovering;
        since_hit_ = 0;
        respawn_request_ = true;
    } else if (hit_state_ == Recovering && since_hit_ >= until_recovered) {
        hit_state_ = NotHit;
        since_respot_ = 0;
    }
}

void Run::run_phase(const TickInput& player) {
    constexpr float first_lead = 10;  // m
    phase_time_ += player.dt;
    if (phase_ == Phase::Approach && clock_ >= cfg_.first_attack_time) {
        enter(Phase::Attack);
        // The helicopter jumps from 50 m behind the player to 10 m ahead of him. As `since_wave_`
        // restarts too, the first wave waits for the full time that the curve gives at 0 s.
        distance_ = player.race_distance + first_lead;
        attack_time_ = 0;
        since_wave_ = 0;
    }
}

void Run::move_helicopter(const TickInput& player) {
    if (session_.destroyed) {
        // The first tick sets the fall time to 0, later ones add to it. Distance and height stay
        // as they were at the destruction; pose() works out the fall from the time alone.
        fall_time_ = fall_time_ ? *fall_time_ + player.dt : 0;
        return;
    }
    switch (phase_) {
        case Phase::Approach: {
            constexpr float behind = 50, low = 4;  // m
            distance_ = player.race_distance - behind;
            height_ = low;
            break;
        }
        case Phase::Attack: {
            constexpr float fast = 160;       // mph
            constexpr float climbing = 0.1f;  // share per tick
            // With distances of 50 and 100 m, a player at 80 mph has a haste of 0.5 and a wanted
            // lead of 75 m; from 160 mph on it is 100 m. The lead and the height close a fixed
            // share of their gap in each tick, so their pace depends on the tick's length.
            const float haste = std::clamp(player.mph / fast, 0.0f, 1.0f);
            const float wanted =
                cfg_.min_target_distance + haste * (cfg_.max_target_distance - cfg_.min_target_distance);
            target_offset_ += cfg_.distance_smoothing * (wanted - target_offset_);
            const float way = target_offset_ + player.race_distance - distance_;
            // A gap of 7 m with a catch-up time of 0.35 s asks for 20 m/s. Using at least `dt`
            // keeps one step from overshooting the gap when the catch-up time is very short or 0.
            const float speed = way / std::max(cfg_.catch_up_time, player.dt);
            distance_ += std::clamp(speed, -cfg_.max_speed, cfg_.max_speed) * player.dt;
            height_ += climbing * (cfg_.flying_height - height_);
            break;
        }
        case Phase::Leave: {
            constexpr float climbing = 20;  // m/s
            // At the default 150 m/s, the 2 s of leaving take it about 300 m along the road and 40
            // m up.
            distance_ += cfg_.max_speed * player.dt;
            height_ += climbing * player.dt;
            break;
        }
        case Phase::Gone:
            break;
    }
}

void Run::explode_missiles(const TickInput& player) {
    constexpr float full_speed = 200;  // mph, at the end of the radius curve
    const float factor =
        cfg_.radius_by_speed ? cfg_.radius_by_speed->eval(std::clamp(player.mph / full_speed, 0.0f, 1.0f)) : 1;
    std::erase_if(missiles_, [&](Missile& missile) {
        missile.age += player.dt;
        // Nothing is checked on the way: only the player's distance from the target when the fuse
        // runs out counts. At 50 m/s with a fuse of 1 s, the target lies 50 m ahead; a player who
        // brakes and covers only 38 m is 12 m off and escapes a radius of 10 m.
        if (missile.age < missile.fuse_time) return false;
        const float radius = factor * (missile.ahead ? cfg_.minor_hit_radius : cfg_.hit_radius);
        if (hit_state_ == NotHit && length(missile.target - player.position) < radius) {
            // This changes `hit_state_` at once, so a second missile that goes off in the same
            // tick cannot hit again.
            take_hit();
        } else {
            ++counters_.dodged;
            gain_power(cfg_.power_for_dodge);
        }
        return true;
    });
}

void Run::take_hit() {
    hit_state_ = Hit;
    since_hit_ = 0;
    ++counters_.hits;
    combo_ = 0;
    if (cfg_.loses_power_when_hit) power_ = 0;
    level_ = std::max(level_ - cfg_.levels_lost_when_hit, 0.0f);
    // The wave goes on after a hit, but end_wave() gives nothing for it.
    if (wave_) wave_->hit = true;
}

void Run::run_waves(const TickInput& player) {
    if (wave_is_due()) start_wave();
    // Counted from the start of a wave, not from its end. A wave that outlasts the time between
    // waves can be followed by the next one at once.
    since_wave_ += player.dt;
    if (!wave_) return;
    wave_->time += player.dt;
    wave_->speed_integral += player.mph * player.dt;
    wave_->countdown -= player.dt;
    launch_missiles(player);
    // A wave lasts until its last missile has exploded, so a late hit still spoils it.
    if (wave_->to_launch == 0 && missiles_.empty()) end_wave();
}

bool Run::wave_is_due() const {
    return !wave_ && hit_state_ == NotHit && since_respot_ >= cfg_.pause_after_respot &&
           clock_ >= cfg_.first_attack_time && since_wave_ >= cfg_.time_between_waves.eval(attack_time_);
}

void Run::start_wave() {
    constexpr float most_missiles = 1000;  // whatever the data says
    float level = level_;
    if (cfg_.linear_level) {
        const auto& [max_level, time_until_max] = *cfg_.linear_level;
        // The level from the clock is a lower bound for the earned one. With a maximum of 20 after
        // 180 s, it is 10 after 90 s; an earned level of 12 would then win.
        const float passed = time_until_max > 0 ? std::min(clock_ / time_until_max, 1.0f) : 1;
        level = std::fmax(level, passed * max_level);
    }
    // At least one missile, as the next line divides by the number. std::fmax and std::fmin also
    // turn a NaN from the curve into a number that can be converted.
    const float missiles = std::fmin(std::fmax(std::round(cfg_.missiles_per_wave.eval(level)), 1.0f), most_missiles);
    // Spreads the missiles over the time between waves, within limits: 10 missiles in 2 s come
    // every 0.2 s, but 10 in 6 s come every 0.4 s rather than 0.6 s.
    salvo_interval_ = std::clamp(cfg_.time_between_waves.eval(attack_time_) / missiles, 0.12f, 0.4f);
    wave_ = Wave{.to_launch = qv_base::to_int<std::uint32_t>(missiles), .countdown = cfg_.reaction_time};
    since_wave_ = 0;
}

void Run::launch_missiles(const TickInput& player) {
    while (wave_->to_launch > 0 && wave_->countdown <= 0 && hit_state_ == NotHit) {
        const bool ahead = cfg_.ahead_ratio > random_.next();
        const float lead = ahead ? random_.next() * cfg_.ahead_time_range : 0;
        // Where the player will be when the fuse runs out if he keeps his velocity. A missile
        // aimed ahead adds up to `ahead_time_range` seconds of travel and gets the smaller radius
        // in explode_missiles().
        missiles_.push_back({.target = player.position + player.velocity * (cfg_.fuse_time + lead),
                             .fuse_time = cfg_.fuse_time,
                             .ahead = ahead});
        ++counters_.launched;
        --wave_->to_launch;
        // Added rather than set, so that the time by which a tick overshot is not lost and the
        // average rate stays right.
        wave_->countdown += salvo_interval_;
    }
}

// Only a clean wave counts.
void Run::end_wave() {
    // Copied because `wave_` must be empty on both ways out; wave_is_due() refuses a new wave
    // while there is one.
    const Wave wave = *wave_;
    wave_.reset();
    if (wave.hit) return;
    const float speed = wave.speed_integral / std::max(wave.time, 0.001f);
    const float score = speed >= cfg_.good_speed  ? cfg_.perfect_score
                        : speed >= cfg_.bad_speed ? cfg_.good_score
                                                  : cfg_.survived_score;
    // Uses the combo before this wave. With 3 waves per level, combos of 0 to 2 take the first
    // multiplier, 3 to 5 the second, and 9 or more stay at the last.
    const std::size_t combo_level = std::min<std::size_t>(combo_ / cfg_.waves_per_combo_level, 3);
    session_.score += std::floor(score * cfg_.combo_multipliers[combo_level]);
    ++counters_.waves;
    // A clean wave below the bad speed still scores, but leaves the combo as it is; only a hit
    // resets it.
    if (speed >= cfg_.bad_speed) counters_.best_combo = std::max(counters_.best_combo, ++combo_);
    if (speed >= cfg_.good_speed) {
        ++counters_.perfect_waves;
        gain_power(cfg_.power_for_perfect_wave);
    }
    // Levels grow in fractions: 4 waves per level add 0.25 each. The lower bound of 1 limits the
    // gain to one level per wave and rules out a division by 0.
    if (cfg_.waves_per_level) level_ += 1 / std::max(*cfg_.waves_per_level, 1.0f);
}

void Run::gain_power(float power) {
    if (cfg_.has_power_bar) power_ = std::min(power_ + power, 100.0f);
}

// The number of shots in this tick.
int Run::shoot_back(const TickInput& player) {
    constexpr float range = 150;  // m
    constexpr float pause = 1;    // s
    constexpr float cost = 66;    // of the power bar
    // The shot needs no input from the player; it goes off in the first tick that meets all
    // conditions. From a full bar of 100 it leaves 34, so the next one needs 32 more.
    if (std::abs(distance_ - player.race_distance) > range || !cfg_.player_may_attack || phase_ != Phase::Attack ||
        !cfg_.has_power_bar || since_shot_ < pause || power_ < cost)
        return 0;
    power_ -= cost;
    since_shot_ = 0;
    session_.mark_level_two();
    return 1;
}

std::optional<qv_math::M4> Run::pose(const Track& track) const {
    constexpr float longest_fall = 4;                       // s
    constexpr float sway = 0.4f, sway_rate = 1.7f;          // m, radians per second
    constexpr float half_gravity = 4.9f, spin_rate = 2.5f;  // m/s2, radians per second
    // Once the helicopter falls, the fall time alone decides how long it is seen, whatever its
    // phase.
    if (fall_time_ ? *fall_time_ >= longest_fall : phase_ == Phase::Gone) return {};
    const auto place = track.at(distance_);
    if (!place) return {};

    float above = height_ + sway * qv_math::sine(sway_rate * clock_);
    V3 nose = place->direction;
    if (fall_time_) {
        // After 2 s it has dropped 19.6 m. Meanwhile the nose turns about the vertical axis, once
        // in about 2.5 s.
        above -= half_gravity * *fall_time_ * *fall_time_;
        const float sine = qv_math::sine(spin_rate * *fall_time_), cosine = qv_math::cosine(spin_rate * *fall_time_);
        nose = {sine * nose.z + cosine * nose.x, nose.y, cosine * nose.z - sine * nose.x};
    }
    // Level and at right angles to the nose, so the helicopter does not roll with the road. The x
    // axis stands in when the nose points straight up or down and leaves no direction.
    const V3 across = qv_math::direction_or({-nose.z, 0, nose.x}, {1, 0, 0});
    return qv_math::M4::from_axes(across, cross(across, nose), -nose, place->position + V3{0, above, 0});
}

std::size_t Run::place() const {
    if (!session_.revenge) return qv_modes::survival::place_of(session_.score, table_);
    // Whoever is out without having destroyed the helicopter gets the table's last place, however
    // short his time was.
    const bool is_lost = player_out() && !session_.destroyed;
    return is_lost ? table_.size() - 1 : qv_modes::timetrial::place(session_.elapsed, table_);
}

std::optional<qv_career::career::Outcome> Run::outcome() const {
    if (!session_.finished()) return {};
    return session_.finish(table_);
}

}  // namespace qv_sandbox::heli
