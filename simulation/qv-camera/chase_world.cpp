#include "qv-camera/chase_world.hpp"

namespace qv_camera::chase_world {

using qv_math::dot;

namespace {

// As wide as the near plane of a standing car's camera, and narrower the faster the car is: at speed a camera that
// jumps is worse than one that grazes a wall.
float width_share(const ChaseTarget& car) {
    constexpr float full_narrowing = 20;  // mph
    return 0.9f - 0.8f * std::min(1.0f, car.mph() / full_narrowing);
}

void set_cast_box(ChaseState& state, float width, float height) {
    state.cast_half_extents = {width, height, state.near_plane.z};
    state.cast_radius = length(state.cast_half_extents);
}

// How far the end of the sweep must move back to where the box meets something.
std::optional<V3> cast(CameraWorld& world, const ChaseState& state, const Camera& camera, const V3& end,
                       float end_ahead, const V3& start, float start_ahead) {
    constexpr float farthest = 10;  // m, on each axis
    const V3 from = start + camera.basis.forward * start_ahead, to = end + camera.basis.forward * end_ahead;
    const auto hit = world.cast_box(from, to, state.cast_half_extents, camera.basis);
    if (!hit || !(hit->fraction >= 0)) return std::nullopt;
    const V3 back = from + (to - from) * hit->fraction - to;
    return V3{math::limited(back.x, farthest), math::limited(back.y, farthest), math::limited(back.z, farthest)};
}

void pull_in(ChaseState& state, V3& place, const V3& way) {
    place += way;
    state.moved_by_world = 1;
}

// First up or down inside the car to the camera's height, then out to the camera.
void cast_from_car(ChaseState& state, Camera& camera, V3& previous, CameraWorld& world) {
    const V3 inside = state.chassis_centre + state.chassis_up * state.cast_half_extents.y;
    const V3 level =
        state.chassis_centre + state.chassis_up * dot(camera.position - state.chassis_centre, state.chassis_up);
    const V3 start = cast(world, state, camera, level, 0, inside, 0) ? inside : level;
    if (const auto way = cast(world, state, camera, camera.position, camera.near_clip, start, 0)) {
        pull_in(state, camera.position, *way);
        pull_in(state, previous, *way);
    }
}

// From above or below, for what the camera's own rise or fall has brought into its way.
void cast_from_last_height(ChaseState& state, Camera& camera, const V3& previous, CameraWorld& world) {
    const V3& up = camera.basis.up;
    const V3 moved = camera.position - previous;
    const float risen = dot(moved, up);
    const float reach = std::max(std::abs(up.y * risen), std::abs(moved.y));
    const float height = camera.position.y - (moved.y >= 0 ? reach : -reach);
    const V3 start = {camera.position.x - up.x * risen, std::max(height, state.chassis_centre.y),
                      camera.position.z - up.z * risen};
    if (const auto way = cast(world, state, camera, camera.position, camera.near_clip, start, camera.near_clip))
        pull_in(state, camera.position, *way);
}

}  // namespace

void chassis_box(ChaseState& state, const Chassis& chassis) {
    const V3 middle = (chassis.box_min + chassis.box_max) * 0.5f;
    state.chassis_centre = chassis.position + Basis{chassis.right, chassis.up, chassis.forward}.to_world(middle);
    state.chassis_right = chassis.right;
    state.chassis_up = chassis.up;
    state.chassis_forward = chassis.forward;
    state.chassis_half_extents = (chassis.box_max - chassis.box_min) * 0.5f;
}

void camera_collision(ChaseState& state, const ChaseTarget& car, Camera& camera, V3 previous, CameraWorld& world) {
    constexpr float in_air = 0.1f, after_landing = 2;  // s without the casts from the car
    constexpr float free_look_released = 1e-6f;
    constexpr float low = 0.7f;  // share of the height on the ground, so that the box does not touch it

    state.moved_by_world = 0;
    const V3 radius = V3{1, 1, 1} * state.cast_radius;
    world.set_region(min(car.position, min(camera.position, previous) - radius),
                     max(car.position, max(camera.position, previous) + radius));

    constexpr float widescreen = 1.7777778f, depth = 0.025f;
    const float height = math::tan_x(camera.fov_16_to_9 / 2) * camera.near_clip;
    state.near_plane = {widescreen * height, height, depth};
    const float width = width_share(car) * state.near_plane.x;
    const bool flies = car.air_time > in_air;

    if (state.free_look_active || (!flies && state.ground_time >= after_landing)) {
        set_cast_box(state, width, flies || state.free_look_active ? height : low * height);
        cast_from_car(state, camera, previous, world);
    }
    if (!state.moved_by_world && std::abs(state.free_look_time) <= free_look_released) {
        set_cast_box(state, width, height);
        cast_from_last_height(state, camera, previous, world);
    }
}

}  // namespace qv_camera::chase_world
