/*
 * Turns the data of a shot into changes of one shared camera, tick by tick. Some behaviours
 * overwrite the position, axes or lens, while others add noise, roll or an offset to what they
 * find. The adding ones count on an earlier one to write the camera afresh in each tick, or their
 * changes pile up. Time is kept in each object as elapsed seconds or a noise phase, so a new shot
 * needs new objects.
 */
#include "qv-camera/behaviors.hpp"

#include "qv-camera/noise.hpp"

namespace qv_camera::behaviors {

namespace {

// About its side, then its up, then its forward axis, each as the turn before has left it.
void turn(Camera& camera, const V3& angles) {
    camera.rotate_about(camera.basis.side, angles.x);
    camera.rotate_about(camera.basis.up, angles.y);
    camera.rotate_about(camera.basis.forward, angles.z);
}

// How much the same shake shows, against a lens of 1.15 radians.
float zoom_correction(const Camera& camera) {
    constexpr double reference = 0.6480454776690726;  // tan(1.15 / 2)
    // Gives 1 at 1.15 radians and less for a narrower lens: at 0.6 radians it is 0.309 / 0.648,
    // about 0.48, so that a shake covers about the same share of the picture.
    return static_cast<float>(std::tan(0.5 * static_cast<double>(camera.fov_16_to_9)) / reference);
}

}  // namespace

FixedToWorld::FixedToWorld(const DataRecord& data, const Camera& previous) {
    const bool takes_over = data.flag("InitFromPreviousCam") && previous.fov_16_to_9 > 0;
    if (takes_over) {
        view_ = previous;
    } else {
        // With either flag set, the data's value is not read and view_ keeps what a new Camera
        // holds.
        if (!data.flag("UseSetPosition")) view_.position = data.vector("Position");
        if (!data.flag("UseSetOrientation")) view_.basis = math::basis_of(data.quaternion("Orientation"));
        view_.fov_16_to_9 = data.number("FieldOfView16To9") * radians_per_degree;
    }
    // These two come from the data even when the rest is taken over from the shot before.
    view_.fov_4_to_3 = data.number("FieldOfView4To3") * radians_per_degree;
    view_.range = data.number("Range");
}

// view_ may be a copy of a whole earlier camera, so only these fields are written; clip planes and
// time step are left to others.
void FixedToWorld::update(float, Camera& camera, const Subjects&) {
    camera.position = view_.position;
    camera.basis = view_.basis;
    camera.fov_16_to_9 = view_.fov_16_to_9;
    camera.fov_4_to_3 = view_.fov_4_to_3;
    camera.range = view_.range;
}

ZoomLinear::ZoomLinear(const DataRecord& data)
    : start_time_(data.number("StartTime")),
      end_time_(data.number("EndTime")),
      start_fov_(data.number("FoVStart")),
      end_fov_(data.number("FoVEnd")) {}

void ZoomLinear::update(float dt, Camera& camera, const Subjects&) {
    elapsed_ += dt;
    // Equal times would divide by zero, so they make a jump at that moment instead. Otherwise,
    // from 2 s to 4 s and from 60 to 40 degrees, 3 s gives a share of 0.5 and 50 degrees.
    const float share = start_time_ == end_time_ ? (elapsed_ < start_time_ ? 0.0f : 1.0f)
                                                 : math::unit((elapsed_ - start_time_) / (end_time_ - start_time_));
    camera.fov_16_to_9 = (start_fov_ + (end_fov_ - start_fov_) * share) * radians_per_degree;
    camera.fov_4_to_3 = 0.75f * camera.fov_16_to_9;
}

void ClipPlane::update(float, Camera& camera, const Subjects&) {
    constexpr float nearest = 0.2f;
    // A nearer plane in the data is moved out to 0.2, while the far one is taken as it is.
    camera.near_clip = std::max(near_, nearest);
    camera.far_clip = far_;
    camera.clip_set = true;
}

// Adds the whole angle in every tick, so the axes must have been set anew before it.
void Roll::update(float, Camera& camera, const Subjects&) {
    camera.rotate_about(camera.basis.forward, angle_);
}

Tremor::Tremor(const DataRecord& data)
    : amplitude(data.number("Amplitude")),
      frequency(data.number("Frequency")),
      persistence(data.number("Persistence")),
      octaves(data.integer("NumberOfOctaves")) {}

void Tremor::advance(float dt) {
    noise::advance(phase, direction, dt, frequency);
}

void Shake::update(float dt, Camera& camera, const Subjects&) {
    tremor_.advance(dt);
    turn(camera, noise::fbm3_plain(tremor_.phase, tremor_.persistence, tremor_.octaves) * tremor_.amplitude);
}

Drifting::Drifting(const DataRecord& data)
    : amplitude(data.vector("Amplitude")),
      frequency(data.number("Frequency")),
      lacunarity(data.number("Lacunarity")),
      persistence(data.number("Roughness")),
      octaves(data.integer("Octaves")),
      seed(data.integer("Seed")) {}

// The frequency is not applied here; callers must work it into the phase.
V3 Drifting::at(float phase) const {
    return noise::fbm3(phase, persistence, octaves, lacunarity, seed);
}

void NoisePosition::update(float dt, Camera& camera, const Subjects&) {
    phase_ += dt * noise_.frequency;
    // The offset is along the world's axes, however the camera is turned.
    camera.position += multiply(noise_.amplitude, noise_.at(phase_));
}

void NoiseRotation::update(float dt, Camera& camera, const Subjects&) {
    phase_ += dt * noise_.frequency;
    // The correction reads the lens as it is now, so a zoom counts only if it runs earlier in the
    // list.
    const float scale = (zoom_corrected_ ? zoom_correction(camera) : 1) * radians_per_degree;
    turn(camera, multiply(noise_.amplitude * scale, noise_.at(phase_)));
}

Drift::Drift(const DataRecord& data)
    : direction_(data.vector("Direction")),
      speed_(data.number("Speed")),
      max_distance_(data.number("MaxDistance")),
      relative_(data.flag("Relative")) {}

void Drift::update(float dt, Camera& camera, const Subjects&) {
    elapsed_ += dt;
    float distance = elapsed_ * speed_;
    if (max_distance_ != 0) distance = std::min(distance, max_distance_);
    // The direction is not normalised, so its length scales both speed and limit. With (0, 0, 2),
    // speed 3 and limit 12, the distance after 5 s is 12 and the offset 24.
    const V3 offset = direction_ * distance;
    camera.position += relative_ ? camera.basis.to_world(offset) : offset;
}

FollowSpline::FollowSpline(const DataRecord& data, Spline spline)
    : spline_(std::move(spline)),
      place_by_progress_(data.curve("PositionAlongSpline")),
      progress_(data.number("PosOnSpline")),
      traverse_time_(data.number("TimeToTraverse")),
      animated_(data.flag("Animate")),
      held_(data.flag("UsePosOnSpline")) {}

void FollowSpline::update(float dt, Camera& camera, const Subjects&) {
    constexpr float before_start = -0.1f;
    // Written as negations so that NaN is turned away too; a traverse time of 0 would divide by
    // zero below. The camera stays as it was found.
    if (!(spline_.length > 0) || !(traverse_time_ > 0)) return;
    camera.spline_duration = traverse_time_;
    if (!held_ && !animated_) return;

    // Three cases: a held camera keeps the progress from the data, a running one takes its share
    // of the traverse time, and one past the end stops at 1. At 2 s of 8 the progress is 0.25, and
    // the curve turns that into a place on the spline.
    float place = 0;
    if (!held_) elapsed_ += dt;
    if (!held_ && elapsed_ < 0) {
        progress_ = before_start;
    } else if (!held_ && elapsed_ >= traverse_time_) {
        progress_ = place = 1;  // whatever the curve says
    } else {
        if (!held_) progress_ = elapsed_ / traverse_time_;
        place = place_by_progress_.eval(progress_);
    }
    const auto [position, basis] = spline_.sample_fraction(place);
    camera.position = position;
    camera.basis = basis;
    // Reports the share of time, not the place that the curve made of it.
    camera.spline_progress = progress_;
}

void Spin::update(float dt, Camera& camera, const Subjects&) {
    elapsed_ += dt;
    // This is the angle since the start, not that of one tick, so it too needs axes that are set
    // anew each time.
    const float angle = elapsed_ * rate;
    turn(camera, {about_side ? angle : 0, about_up ? angle : 0, about_forward ? angle : 0});
}

TimeWarp::TimeWarp(const DataRecord& data)
    : game_time_(data.curve("GameVsCameraTime")),
      multiplier_(data.number("CameraTimeMultiplier")),
      duration_(data.number("GameTimeDuration")),
      continues_(data.flag("ContinueAfterGameDuration")) {}

// The curve gives game seconds reached, so a step is the difference between two readings. If it
// climbs evenly from 0 to 2 over a duration of 4, a tick of 0.1 yields 0.05, which is half speed.
void TimeWarp::update(float dt, Camera& camera, const Subjects&) {
    // Once the duration is over, game time either runs on with the tick or stands still.
    float step = continues_ ? dt : 0;
    if (elapsed_ <= duration_) {
        // The first reading counts as 0 instead of the curve's own start, so a curve that begins
        // above 0 puts that amount into the first step.
        const float before = first_update_ ? 0 : game_time_.eval(math::unit(elapsed_ / duration_));
        first_update_ = false;
        elapsed_ += dt;
        step = game_time_.eval(elapsed_ / duration_) - before;
    }
    camera.time_step = step * multiplier_;
    camera.time_step_set = true;
}

void RandomZoom::update(float dt, Camera& camera, const Subjects&) {
    tremor_.advance(dt);
    const float zoom = tremor_.amplitude * noise::fbm_plain(tremor_.phase, tremor_.persistence, tremor_.octaves);
    camera.fov_16_to_9 += zoom;
    camera.fov_4_to_3 += zoom;
}

SpringToLocation::SpringToLocation(const DataRecord& data)
    : damping_(data.number("Damping")),
      mass_(data.number("Mass")),
      stiffness_(data.number("Stiffness")),
      starts_there_(data.flag("SnapToSubjectUponActivation")) {}

void SpringToLocation::update(float dt, Camera& camera, const Subjects&) {
    // Waits for the first update because only then is there a camera to start from. The point
    // looked at begins 2 units ahead, which keeps the view unchanged at the start.
    if (!running_) {
        eye_.position = starts_there_ ? target : camera.position;
        look_.position = starts_there_ ? look_target : camera.position + camera.basis.forward * 2;
        running_ = true;
    }
    pull(eye_, target, dt);
    pull(look_, look_target, dt);
    camera.position = eye_.position;
    camera.basis = math::looking(look_.position - eye_.position);
}

void SpringToLocation::pull(Point& point, const V3& to, float dt) const {
    const V3 force = (to - point.position) * stiffness_ - point.velocity * damping_;
    // Velocity is changed first and the position moves by the new one, which keeps the spring
    // steadier than the other order. From rest, 1 unit away with stiffness 10, mass 2 and a tick
    // of 0.1, velocity becomes 0.5 and the point moves 0.05. The mass must not be 0.
    point.velocity += force * (1 / mass_) * dt;
    point.position += point.velocity * dt;
}

Swelling::Swelling(const DataRecord& data)
    : noise(data),
      start_scale(data.number("StartScale")),
      end_scale(data.number("EndScale")),
      start_time(data.number("StartTime")),
      end_time(data.number("EndTime")),
      scales_frequency(data.flag("ScaleFrequency")) {}

Swelling::Moment Swelling::advance(float dt) {
    elapsed += dt;
    const float share = math::unit((elapsed - start_time) / (end_time - start_time));
    // There is no noise up to the start time; after it the scale begins at start_scale and stays
    // at end_scale once the end is past. From 0 to 2 between 1 s and 3 s, it is 1 at 2 s.
    const float scale = start_time < elapsed ? start_scale + (end_scale - start_scale) * share : 0;
    return {scale, noise.at(elapsed * noise.frequency * (scales_frequency ? scale : 1))};
}

void NoisePositionTimeBased::update(float dt, Camera& camera, const Subjects&) {
    const auto [scale, noise] = noise_.advance(dt);
    // The noise is turned into world axes before the amplitude is applied, so the amplitude weighs
    // the world's axes and not the camera's.
    camera.position += multiply(noise_.noise.amplitude, camera.basis.to_world(noise)) * scale;
}

void NoiseRotationTimeBased::update(float dt, Camera& camera, const Subjects&) {
    const auto [scale, noise] = noise_.advance(dt);
    const float strength = scale * (zoom_corrected_ ? zoom_correction(camera) : 1) * radians_per_degree;
    turn(camera, multiply(noise_.noise.amplitude * strength, noise));
}

}  // namespace qv_camera::behaviors
