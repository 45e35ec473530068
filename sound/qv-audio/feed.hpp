#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "qv-audio/spatial.hpp"

// All that the sound knows of a race, once per tick. A feed as it is made stands for a race in which nothing happens.
namespace qv_audio {

enum class ImpactKind : std::uint8_t { Hit, Landing, CarHit, ObjectHit };

struct Impact {
    float strength = 0;    // m/s, by which it changed the car's speed
    float tangential = 0;  // m/s, along what was hit
    float side = 0;        // where it came from, in the picture: -1 left, 1 right
    ImpactKind kind = ImpactKind::Hit;
};

// Something that the player's car slides along.
struct Rub {
    float speed = 0;  // m/s, along it
    float side = 0;   // where it is, in the picture: -1 left, 1 right
};

// A sound of a power play.
struct Cue {
    std::uint32_t sound = 0;  // feed::name_id of its name
    V3 position;
    Distances distances;
};

// An event of the game's projects that something in the level sets off.
struct EventCue {
    std::uint32_t event = 0;  // feed::name_id of its path
    float value = 0;          // for the event's first parameter
    float volume = 1;
    V3 position;
    Distances distances;
};

// A computer driver's car.
struct AiCarState {
    V3 position;
    float speed_sum = 0;  // m/s, of the speeds along the three axes
    float mph = 0;
    bool tilted = false;  // on its side, or further over
    bool taken_down = false;
};

enum class Surface : std::uint8_t { None, Tarmac, Gravel, Sand, Water };

// The wheels of one side of the player's car.
struct TyreSide {
    float peel = 0;  // 0 to 1, how close they are to sliding
    float skid = 0;  // 0 to 1, how much they slide
    float wheel_spin = 0;
    float lockup = 0;
    float car_speed = 0;  // mph, up to 150
    float load = 0.5f;    // what they carry of the car; 0 in the air
    Surface surface = Surface::None;
};

struct Feed {
    std::vector<Impact> impacts;
    std::optional<Rub> rub;  // the fastest
    std::vector<Cue> cues;
    std::vector<EventCue> event_cues;
    std::vector<AiCarState> ai_cars;

    float dt = 1.0f / 60;  // s
    Listener camera;
    std::uint8_t camera_kind = 0;  // 0 chase, 1 bumper, 2 bonnet

    // The player's car.
    V3 car_position;
    float rpm = 0;
    float load = 0;  // 0 to 1, of its engine
    float speed_mph = 0;
    float slide = 0;  // 0 to 1, how fast it goes sideways
    float throttle = 0, brake = 0;
    float steering = 0;             // -1 to 1
    float slowest_wheel_mph = 200;  // 200 at most
    float fastest_wheel_mph = 0;
    bool reversing = false;
    std::uint8_t wheels_down = 4;
    TyreSide left, right;

    // The race.
    std::optional<std::uint8_t> countdown;  // 3, 2, 1
    bool race_running = false;
    bool finished = false;
    std::uint32_t lap = 1, laps = 3;
    float lap_progress = 0;  // 0 to 1
    std::uint32_t place = 1;
};

namespace feed {

// The number under which files and events know a name, whatever the case of its ASCII letters.
std::uint32_t name_id(std::string_view name);

}  // namespace feed
}  // namespace qv_audio
