#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "qv-vehicle/chassis_contact.hpp"
#include "qv-vehicle/hull_response.hpp"
#include "qv-vehicle/interface.hpp"
#include "qv-vehicle/settings.hpp"
#include "qv-vehicle/snapshot.hpp"

// How a car takes its collisions: which of them wreck it, and how it drives on after the others.
namespace qv_vehicle {

enum class CrashReason : std::uint8_t { Object = 1, Environment = 2, Body = 3 };

struct CrashSignal {
    CrashReason reason{};
    ContactEvent event;
    int part = -1;  // of the hull that was hit; -1 when that is not certain
};

// Something that the car drives along or has run into with its side.
struct Obstacle {
    float side = 1;  // 1 on the car's +x side, -1 on its -x side
    bool is_vehicle = false;
};

struct ContactInput {
    V3 velocity_before;  // of the body, as the last tick left it to the physics world
    AirState air_state = AirState::Placed;
    bool can_crash = true;  // whether this race plays crashes at all
    bool crashing = false;
    bool vulnerable = false;  // an area effect makes smaller hits wreck the car
    bool one_impact = false;  // the tick has a single one, and a hard one: it is certain what it hit
    bool from_below = false;  // hits from underneath count like all others
    float wall_restitution = HullSurfaces().level.wall.restitution;
    float dt = 0;
};

struct ContactResult {
    std::optional<CrashSignal> crash;
    std::optional<Obstacle> obstacle;
};

namespace contact {

// Whether a hit is hard enough, for what was hit, to wreck the car. Gives the reason.
std::optional<CrashReason> is_crash(const settings::Collision& section, const ContactInput& input,
                                    const ContactEvent& event, const Axes& car);

// Tells what the contacts of a tick mean, and changes the car's speed and spin: one that is not wrecked by them slides
// on along a wall, and is thrown neither up nor round. To be called right after the world's step; goes from the newest
// contact to the oldest.
ContactResult process_events(const settings::Collision& section, const ContactInput& input,
                             std::span<const ContactEvent> events, CarBody& body);

}  // namespace contact

struct CollisionInput {
    std::optional<Obstacle> obstacle;  // of this tick
    bool nemesis = false;              // the driver's nemesis has just hit the car
    bool full_stop = false;            // the car has to come to rest
    float dt = 0;
};

// What the collisions of a tick did to a car that drives on.
struct CollisionReport {
    bool vehicle_on_left = false, vehicle_on_right = false;  // another car is touched there: +x is the driver's left
    float speed_lost = 0;                                    // m/s
    float spin_taken = 0;                // rad/s, which would have turned the car into what it had hit
    std::optional<float> nemesis_timer;  // s, since a hit by the nemesis that still counts
};

// What collisions cost a car that drives on.
struct CollisionState {
    // Loose objects that were hit since the last update, by weight class. A race that weighs them adds to `effect`.
    struct Objects {
        float effect = 0;
        float ratio = 0;  // 0 to 1: how much of the full deceleration the last ones cost
    };
    Objects light, medium, heavy;

    std::optional<Obstacle> obstacle;    // away from which the car still turns
    float since_obstacle = 0;            // s
    std::optional<float> nemesis_timer;  // s, since a hit by the nemesis that still counts

    CollisionReport update(const settings::Collision& section, const CollisionInput& input, CarBody& body);

private:
    void turn_away(const settings::Collision& section, const CollisionInput& input, CarBody& body);
    void slow_down(const settings::Collision& section, CarBody& body);
};

}  // namespace qv_vehicle
