#pragma once

#include <array>
#include <cstddef>

#include "qv-camera/cam_common.hpp"

namespace qv_camera {

// All that a camera in the car remembers, word by word like the chase camera's state. Both have the same places; the
// bumper camera uses few of them.
struct InCarState {
    using Gap = std::uint32_t;
    using Flag = std::uint8_t;

    std::array<Gap, 77> gap_0{};
    float course_heading = 0;  // radians, where the bonnet camera faces
    float look_yaw = 0;        // radians, into a slide
    float roll = 0;            // radians
    float vertical_rate = 0;   // per second, at which the height follows
    std::array<Gap, 8> gap_324{};
    V3 eye;
    std::array<Gap, 2> gap_368{};
    Flag gap_376 = 0, split_screen = 0;
    std::array<Flag, 2> gap_378{};
    std::array<float, 2> stick{};  // looks around
    std::array<Gap, 2> gap_388{};
    Flag looking_back = 0;
    std::array<Flag, 3> gap_397{};
    float follow_yaw = 0;  // radians, turns after the course
    InAirCourse in_air;

    // Blows, as the chase camera keeps them. They do not move the cameras in the car.
    std::array<Gap, 9> gap_412{};
    CollisionKind bump_kind = CollisionKind::None;
    std::array<Gap, 8> gap_452{};
    std::array<float, 4> shake_directions = {1, 1, 1, 1};
    std::array<Gap, 18> gap_500{};
    float powerplay_direction = 1;
    std::array<Gap, 5> gap_576{};

    ShakePhase speed_shake;
    NemesisOffsets nemesis;
    std::array<Gap, 13> gap_620{};

    // Looks ahead again and forgets its motions. Where the camera is and how it is turned stays.
    void init_state() {
        const InCarState fresh;
        split_screen = fresh.split_screen;
        stick = fresh.stick;
        looking_back = fresh.looking_back;
        in_air = fresh.in_air;
        speed_shake = fresh.speed_shake;
        nemesis = fresh.nemesis;
    }
};

static_assert(sizeof(InCarState) == 672);
static_assert(offsetof(InCarState, course_heading) == 308 && offsetof(InCarState, eye) == 356);
static_assert(offsetof(InCarState, split_screen) == 377 && offsetof(InCarState, looking_back) == 396);
static_assert(offsetof(InCarState, bump_kind) == 448 && offsetof(InCarState, shake_directions) == 484);
static_assert(offsetof(InCarState, powerplay_direction) == 572 && offsetof(InCarState, speed_shake) == 596);

}  // namespace qv_camera
