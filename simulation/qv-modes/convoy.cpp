/*
 * Moves a convoy of trucks round a looped track and counts those the player overtakes, in or out
 * of order. Each update picks a mode per truck from where it is relative to the player and the
 * other trucks, turns it into a target speed, moves the truck towards that and then looks for
 * overtakes at the new positions. Positions are metres along the loop, and distances between them
 * go through wrap. Level, factor and boost come from the caller on each call; the from_template
 * functions read the tuning from a setup.
 */
#include "qv-modes/convoy.hpp"

#include <algorithm>
#include <cmath>
#include <string>

#include "qv-math/units.hpp"

namespace qv_modes::convoy {

LevelConfig LevelConfig::from_template(const setup::Setup& truck) {
    const std::string component = "GameLogic/Nemesis/TruckTemplate/cNemesisLevelComponent";
    LevelConfig config;
    config.level_increase =
        truck.num(component + "/Trucks Overtake", "Level Increase Per Overtake", config.level_increase);
    config.levels_to_lose =
        truck.whole(component + "/Player Wrecked", "Levels To Lose When Player Wrecked", config.levels_to_lose);
    config.pct80 = truck.num(component + "/Player Max Speed Adjust", "80 MPH Percentage", config.pct80);
    config.pct160 = truck.num(component + "/Player Max Speed Adjust", "160 MPH Percentage", config.pct160);
    return config;
}

// Each default of the struct is handed in as the fallback for its value. boost is not read here
// and keeps its default.
TruckSpeedConfig TruckSpeedConfig::from_template(const setup::Setup& truck) {
    constexpr std::string_view component = "GameLogic/Nemesis/TruckTemplate/cNemesisTruckAIComponent";
    TruckSpeedConfig config;
    config.drive = truck.num(component, "Drive Speed", config.drive);
    config.slowdown = truck.num(component, "Slowdown multiplier", config.slowdown);
    config.speedup = truck.num(component, "Initial Speedup multiplier", config.speedup);
    config.per_level = truck.num(component, "Per Level Speedup multiplier increase", config.per_level);
    config.max_speedup = truck.num(component, "Max Speedup multiplier", config.max_speedup);
    return config;
}

// The fallbacks are 0, and with a maximum of 0 number_to_throw gives 0.
Pool Pool::from_template(const setup::Setup& truck, std::string_view name) {
    const std::string component = "GameLogic/Nemesis/TruckTemplate/cNemesisThrowDebrisComponent/" + std::string(name);
    const std::string number = component + "/Number To Throw", fire = component + "/Fire Rate";
    return {
        .initial = truck.whole(number, "Initial Amount", 0),
        .rate = truck.num(number, "Increase Rate (per overtake)", 0),
        .maximum = truck.whole(number, "Maximum", 0),
        .fire_initial = truck.num(fire, "Initial Amount (smaller = faster release)", 0),
        .fire_rate = truck.num(fire, "Increase Rate (per overtake - this should be positive to get faster)", 0),
        .fire_minimum = truck.num(fire, "Minimum", 0),
    };
}

std::int32_t Pool::number_to_throw(std::uint32_t overtakes) const {
    const auto more = qv_base::to_int<std::int32_t>(static_cast<float>(overtakes) * rate);
    // Added in 64 bits, so a large initial amount cannot overflow. With initial 2, rate 0.5 and
    // maximum 3, four overtakes give 2 + 2 = 4, cut to 3.
    const std::int64_t number = std::int64_t{initial} + more;
    return static_cast<std::int32_t>(std::max<std::int64_t>(0, std::min<std::int64_t>(number, maximum)));
}

// The result is in mph. With drive 100, speedup 1, per_level 0.1 and max_speedup 1.2, level 3
// gives 1.3, cut to 1.2, so 120 before the factor. The factor comes after the cut and can exceed
// it; it does not touch the other modes.
float truck_speed(const TruckSpeedConfig& config, Mode mode, std::int32_t level, float factor, bool boosted) {
    float speed = config.drive;
    if (mode == Mode::SpeedUp) {
        const float speedup = static_cast<float>(std::max(level, 0)) * config.per_level + config.speedup;
        speed *= std::max(0.0f, std::min(speedup, config.max_speedup)) * factor;
    } else if (mode == Mode::SlowDown) {
        speed *= config.slowdown;
    }
    return boosted ? speed * config.boost : speed;
}

// Where a position lies on the loop. A track without a length has only its start.
static float along_loop(float position, float length) {
    // fmod keeps the sign, so -10 stays -10 and does not become length - 10.
    return length > 0 ? std::fmod(position, length) : 0;
}

Convoy::Convoy(float loop_length, float start_offset, std::span<const float> distances,
               const TruckSpeedConfig& truck_speeds)
    : speeds(truck_speeds), length(loop_length) {
    for (const float distance : distances) trucks.push_back({.pos = along_loop(distance + start_offset, length)});
}

// The short way round, above -length / 2 and up to length / 2, positive for ahead. On a loop of
// 1000 m, from 990 to 10 is -980, which becomes 20.
float Convoy::wrap(float difference) const {
    const float rest = along_loop(difference, length);
    if (rest > length / 2) return rest - length;
    if (rest <= -length / 2) return rest + length;
    return rest;
}

std::vector<Mode> Convoy::modes(float player) const {
    std::vector<Mode> modes;
    for (const Truck& truck : trucks) modes.push_back(mode_of(truck, player));
    return modes;
}

// A truck up to 150 m ahead of the player speeds away, unless another is less than 170 m in front
// of it. Any other truck slows down to be caught, unless one follows less than 170 m behind. This
// keeps the trucks apart.
Mode Convoy::mode_of(const Truck& truck, float player) const {
    constexpr float window = 150, gap = 170;  // m
    const auto any_between = [&](float nearest, float farthest) {
        return std::ranges::any_of(trucks, [&](const Truck& other) {
            const float ahead = wrap(other.pos - truck.pos);
            return &other != &truck && nearest < ahead && ahead < farthest;
        });
    };
    const float ahead = wrap(truck.pos - player);
    if (0 < ahead && ahead < window) return any_between(0, gap) ? Mode::SlowDown : Mode::SpeedUp;
    return any_between(-gap, 0) ? Mode::SpeedUp : Mode::SlowDown;
}

Convoy::Overtakes Convoy::update(float dt, float player, std::int32_t level, float factor, bool boosted) {
    // 50 mph per second; at 60 updates a second, speed changes by at most 0.37 m/s in each.
    constexpr float acceleration = 22.352f;  // m/s2

    // Every truck chooses before any of them moves.
    for (Truck& truck : trucks) truck.mode = mode_of(truck, player);
    for (Truck& truck : trucks) {
        const float target = truck_speed(speeds, truck.mode, level, factor, boosted) * qv_math::mps_per_mph;
        truck.speed += std::clamp(target - truck.speed, -acceleration * dt, acceleration * dt);
        truck.pos = along_loop(truck.speed * dt + truck.pos, length);
    }

    constexpr float near_distance = 20;  // m
    constexpr float cooldown = 1;        // s
    Overtakes overtakes;
    for (std::size_t i = 0; i < trucks.size(); ++i) {
        Truck& truck = trucks[i];
        truck.cooldown -= dt;
        // Skips near as well, which the overtake has already set to false, so a truck that falls
        // back and forth around the player is not counted twice within the second.
        if (truck.cooldown > 0) continue;

        const float ahead = wrap(truck.pos - player);
        // near comes from an earlier update and says the truck was just ahead. Without it, a truck
        // on the far side of the loop would count when wrap jumps from +length / 2 to -length / 2.
        if (truck.near && ahead <= 0) {
            // After the last truck the first is expected again: with 3 trucks and last = 2, it is
            // truck 0. An overtake out of order leaves last alone, so the same truck stays
            // expected.
            const std::size_t expected = static_cast<std::size_t>(last + 1) % trucks.size();
            if (i == expected) {
                last = static_cast<std::int32_t>(i);
                ++overtakes.in_order;
            } else {
                ++overtakes.out_of_order;
            }
            truck.cooldown = cooldown;
        }
        truck.near = 0 < ahead && ahead < near_distance;
    }
    return overtakes;
}

}  // namespace qv_modes::convoy
