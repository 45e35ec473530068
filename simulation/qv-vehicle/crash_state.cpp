/*
 * Chooses how a car crashes and restores a running crash from its stored bytes. The choice starts
 * from tuned weights for the cause and the kind of driver, strikes out the modes that do not suit
 * the car's speed or the collision, and draws among the rest. For a collision, the direction,
 * corner and speed of the hit are worked out first, because the filter reads them. The caller must
 * have filled in the start axes and the last velocity by then.
 */
#include "qv-vehicle/crash_state.hpp"

#include <algorithm>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/fatal.hpp"
#include "qv-vehicle/units.hpp"
#include "qv-vehicle/x87.hpp"

namespace qv_vehicle {

namespace {

// Whether the obstacle ends within the car's width: there is something ahead of the side that was hit, and nothing
// ahead of the middle nor across the nose from there.
bool hits_corner(const crash::CornerDetection& tuning, const Axes& axes, const CrashInput& input, const V3& origin,
                 const CornerWorld& world) {
    const float side = dot(input.point - origin, axes.x) < 0 ? -1.0f : 1.0f;
    const V3 height = axes.y * dot(input.point - origin, axes.y);
    // All rays start at the height of the hit, a little off the hull by the tuned offsets.
    const V3 middle = origin + height + axes.z * (input.half_length + tuning.forward_offset);
    const V3 hit_side = middle + axes.x * (side * (input.half_width + tuning.lateral_offset));

    const float azimuth = tuning.diagonal_azimuth * radians_per_degree;
    // An azimuth of 0 points straight ahead and 90 degrees straight across the nose, from the side
    // that was hit towards the other one.
    const V3 across = axes.z * x87::cos(azimuth) - axes.x * (side * x87::sin(azimuth));

    const auto blocked = [&](const crash::CornerDetection::Ray& ray, const V3& from, const V3& direction) {
        // A ray that runs nearly along the contact normal points away from the obstacle. It counts
        // as clear without a cast, so that it cannot find something else behind.
        const bool leaves_obstacle =
            x87::cos_lt(ray.min_angle_to_normal * radians_per_degree, dot(direction, input.push));
        return !leaves_obstacle && world.cast(from, from + direction * ray.length);
    };
    return blocked(tuning.off_center, hit_side, axes.z) && !blocked(tuning.center, middle, axes.z) &&
           !blocked(tuning.diagonal, hit_side, across);
}

// Whether a crash of this kind may follow a collision like the one in `state`.
bool fits_collision(const crash::Mode& mode, int number, const CrashState& state, bool head_on) {
    const bool over_corner = number >= crash_mode::corner_roll && number < crash_mode::corner_roll + 3;
    // Both speed bounds are exclusive. After a corner hit only modes marked for corners remain;
    // after any other hit just the three corner rolls are ruled out.
    return state.collision_speed > mode.min_collision_speed && state.collision_speed < mode.max_collision_speed &&
           (head_on ? mode.head_on : mode.glancing) && (state.corner ? mode.corner : !over_corner);
}

// The first mode whose share of the whole, added to those before it, exceeds a random number.
int draw(const CrashConfig::Weights& weights, float total, CrashRandom& random) {
    constexpr std::uint64_t just_below_one = 16'760'439;  // of 2^24: crashes are drawn from 0 to 0.999
    // The factor 2^-54 takes back the 2^24 of the constant and scales the random bits by 2^-30.
    const float drawn = static_cast<float>(random.next_bits() * just_below_one) * 0x1p-54f;
    float sum = 0;
    int last = crash_mode::none;
    for (int mode = 0; mode < crash_mode::count; ++mode) {
        // Modes without weight are passed over, so `last` can never name one that was struck out.
        if (weights[mode] <= 0) continue;
        // Weights 1, 0 and 3 with a total of 4 give sums of 0.25 and 1, so a draw of 0.5 picks the
        // third mode. The total must not be 0.
        sum = std::clamp(sum + weights[mode] / total, 0.0f, 1.0f);
        if (sum > drawn) return mode;
        last = mode;
    }
    return last;  // rounding may leave the sum a little below 1
}

}  // namespace

CrashState CrashState::from_image(std::span<const std::uint8_t> image) {
    std::array<std::uint8_t, 304> bytes{};
    // Has to come before the copy, which would otherwise run past the buffer.
    if (image.size() > bytes.size()) qv_base::fatal("the image of a crash is too long");
    std::ranges::copy(image, bytes.begin());
    const auto u32 = [&](std::size_t offset) { return qv_base::load_u32(&bytes[offset]); };
    const auto f32 = [&](std::size_t offset) { return qv_base::load_f32(&bytes[offset]); };
    const auto vector = [&](std::size_t offset) { return V3{f32(offset), f32(offset + 4), f32(offset + 8)}; };

    CrashState state;
    const std::uint32_t cause = u32(8), mode = u32(12);
    // Numbers out of range leave the cause and the mode at their defaults instead of becoming
    // invalid values.
    if (cause < static_cast<std::uint32_t>(CrashCause::None)) state.cause = static_cast<CrashCause>(cause);
    if (mode < crash_mode::count) state.mode = static_cast<int>(mode);
    state.start_push = vector(20);
    state.time = f32(44);
    state.wheel_friction_scale = f32(52);
    state.center_of_mass = vector(56);
    state.revs_limits = vector(72);
    state.friction = f32(88);
    // `given_at` is not restored and stays 0, so the hold time of a restored spin counts from
    // crash time 0.
    for (std::size_t axis = 0; axis < state.spins.size(); ++axis) {
        state.spins[axis].sign = f32(92 + 4 * axis);
        state.spins[axis].revs = f32(104 + 4 * axis);
    }
    state.too_fast = bytes[128] != 0;
    if (state.mode == crash_mode::forward_flip || state.mode == crash_mode::backward_flip) {
        const bool turned_over = bytes[129] != 0, thrown = bytes[131] != 0 || bytes[134] != 0;
        // Being thrown outranks having turned over, so with both flags set the flip resumes in
        // phase 2.
        state.phase = thrown ? 2 : turned_over ? 1 : 0;
        // One byte stands for both the flip and the roll spin; the yaw spin stays unmaintained.
        state.spins[0].maintained = state.spins[2].maintained = bytes[132] != 0;
    }
    state.corner = bytes[140] != 0;
    state.last_velocity = vector(160);
    state.start_velocity = vector(176);
    state.collision_speed = f32(288);
    state.balanced = bytes[292] != 0;
    return state;
}

int crash_classify::classify(CrashState& state, const CrashConfig& config, const CrashInput& input,
                             const RigidBodyView& body, const CornerWorld* world, CrashRandom& random) {
    const bool collided = input.cause == CrashCause::Collision;
    bool head_on = false;
    if (collided) {
        const Axes& axes = state.start_axes;
        const float glancing_angle = config.common.min_angle_for_glancing * radians_per_degree;
        // `push` points towards the car, so its negated share along the nose is 1 for a square
        // hit. With a limit of 30 degrees, a hit 20 degrees off is head-on and one 45 degrees off
        // is glancing.
        head_on = x87::cos_lt(glancing_angle, -dot(input.push, axes.z));
        state.corner = world && hits_corner(config.corner_detection, axes, input, body.origin(), *world);
        // Only the speed along the normal counts. It is negative while the car closes in, hence
        // the sign: 20 m/s straight into a wall gives about 45 mph.
        state.collision_speed = -mph_per_mps * dot(input.relative_velocity, input.push);
    }

    const float speed_fraction = ratio(length(state.last_velocity) * mph_per_mps, input.top_speed);
    // The first six rows are for human drivers and the next six for the others, so cause 2 without
    // a human reads row 8.
    const int group = static_cast<int>(input.cause) + (input.human ? 0 : 6);
    CrashConfig::Weights weights = config.selection[group];
    float total = 0;
    for (int number = 0; number < crash_mode::count; ++number) {
        const crash::Mode& mode = config.modes[number];
        const bool too_slow = speed_fraction < mode.min_speed_fraction;
        // A maximum of 0.99 or more means no upper limit, which keeps such modes open to a car
        // that exceeds its top speed.
        const bool too_fast = speed_fraction > mode.max_speed_fraction && mode.max_speed_fraction < 0.99f;
        if (too_slow || too_fast || (collided && !fits_collision(mode, number, state, head_on))) weights[number] = 0;
        total += weights[number];
    }
    // If nothing fits, the simple crash is taken without a division by 0 and without using up a
    // random number.
    return total == 0 ? crash_mode::simple : draw(weights, total, random);
}

}  // namespace qv_vehicle
