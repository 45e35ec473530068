#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "qv-modes/setup.hpp"

// The trucks of the survival mode. Each is a position along the looping route: fast ahead of the player, slow where the
// player should catch up.
namespace qv_modes::convoy {

struct LevelConfig {
    float level_increase = 1;         // per overtake
    std::int32_t levels_to_lose = 3;  // with a wreck
    float pct80 = 0.9f;               // factor on the trucks' speed for a slow player
    float pct160 = 1.3f;              // and for a fast one

    static LevelConfig from_template(const setup::Setup& truck);
};

struct TruckSpeedConfig {
    float drive = 60;  // mph
    float slowdown = 0.6f;
    float speedup = 1;
    float per_level = 0.075f;
    float max_speedup = 1.3f;
    float boost = 1.15f;

    static TruckSpeedConfig from_template(const setup::Setup& truck);
};

// One kind of debris that trucks throw.
struct Pool {
    std::int32_t initial = 0;
    float rate = 0;  // more per overtake
    std::int32_t maximum = 0;
    float fire_initial = 0;  // s between two throws
    float fire_rate = 0;     // s less per overtake
    float fire_minimum = 0;  // s

    static Pool from_template(const setup::Setup& truck, std::string_view name);
    std::int32_t number_to_throw(std::uint32_t overtakes) const;
};

enum class Mode : std::uint32_t { Drive = 0, SpeedUp = 1, SlowDown = 2 };

// mph; `factor` counts for SpeedUp only.
float truck_speed(const TruckSpeedConfig& config, Mode mode, std::int32_t level, float factor, bool boosted);

struct Truck {
    float pos = 0;    // m along the loop
    float speed = 0;  // m/s
    Mode mode = Mode::Drive;
    bool near = false;   // was close ahead of the player
    float cooldown = 0;  // s, in which it cannot be overtaken again
};

struct Convoy {
    std::vector<Truck> trucks;
    TruckSpeedConfig speeds;
    float length = 0;        // m, of the loop
    std::int32_t last = -1;  // the truck overtaken last in order

    Convoy(float length, float start_offset, std::span<const float> distances, const TruckSpeedConfig& speeds);

    std::vector<Mode> modes(float player) const;

    struct Overtakes {
        std::uint32_t in_order = 0, out_of_order = 0;
    };
    // Runs one tick with the player at `player` metres.
    Overtakes update(float dt, float player, std::int32_t level, float factor, bool boosted);

private:
    Mode mode_of(const Truck& truck, float player) const;
    float wrap(float difference) const;  // to the shorter way round
};

}  // namespace qv_modes::convoy
