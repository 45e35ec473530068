/*
 * These behaviours take turns on one Camera per update, each starting from what the ones before it
 * wrote. FixedToSubject and FixedToSpline place the camera anew, while OffsetToSubject, LookAt,
 * LookAtThirds and Damping alter the pose they are handed, so their order within a shot matters.
 * Those that need a car look it up by number on each update. Elapsed time and smoothing live in
 * the objects themselves, so a new object starts from the beginning.
 */
#include "qv-camera/seq.hpp"

namespace qv_camera::seq {

using qv_math::cosine;
using qv_math::dot;
using qv_math::sine;

FixedToSubject::FixedToSubject(const DataRecord& data, const Camera& previous)
    : subject_(data.integer("SubjectID")),
      frame_(frame_of(data)),
      offset_(data.vector("Offset")),
      local_{offset_ * data.number("OffsetScale"), math::basis_of(data.quaternion("Orientation"))},
      stays_(data.flag("FixToWorldOnInit")),
      fov_16_to_9_(data.number("FieldOfView16To9") * radians_per_degree),
      fov_4_to_3_(data.number("FieldOfView4To3") * radians_per_degree),
      range_(data.number("Range")) {
    // The negated comparison also counts a field of view that is NaN as none. The pose is only
    // stored here, because the car's own pose is not known before the first update.
    if (!data.flag("InitFromPreviousCam") || !(previous.fov_16_to_9 > 0)) return;
    previous_ = {previous.position, previous.basis};
    fov_16_to_9_ = previous.fov_16_to_9;
    fov_4_to_3_ = previous.fov_4_to_3;
}

FixedToSubject::Frame FixedToSubject::frame_of(const DataRecord& data) {
    // When several flags are set, the first one in this order decides.
    if (data.flag("IgnoreSubjectOrientation")) return Frame::World;
    if (data.flag("LockUpDirection")) return Frame::Heading;
    if (data.flag("UseSubjectVelocityForOrientation")) return Frame::Travel;
    return data.flag("JustUseSubjectOrientationAroundYAxis") ? Frame::Heading : Frame::Car;
}

Pose FixedToSubject::frame(const Subject& subject) const {
    const auto level = [&](const V3& direction) -> Pose {
        const V3 ahead = {direction.x, 0, direction.z};
        return {subject.position, math::looking(length_squared(ahead) > 0 ? ahead : V3{1, 0, 0})};
    };
    const V3& velocity = subject.velocity;
    if (frame_ == Frame::World) return {subject.position, {}};
    if (frame_ == Frame::Heading) return level(subject.basis.forward);
    // A car without horizontal speed has no direction of travel and falls through to its full
    // orientation, pitch and roll included.
    if (frame_ == Frame::Travel && (velocity.x != 0 || velocity.z != 0)) return level(velocity);
    return {subject.position, subject.basis};
}

void FixedToSubject::update(float, Camera& camera, const Subjects& subjects) {
    const Subject* subject = subjects.find(subject_);
    if (!subject) {
        // Without a car the unscaled offset serves as a place in the world, and the fields of view
        // stay as they were.
        camera.position = offset_;
        camera.basis = {};
        return;
    }
    const Pose car = frame(*subject);
    // Happens once, on the first update that finds the car: the earlier view, taken relative to
    // the car, replaces the pose from the data.
    if (previous_) local_ = car.to_local(*previous_);
    previous_.reset();
    const Pose pose = standing_.value_or(car.to_world(local_));
    if (stays_) standing_ = pose;
    camera.position = pose.position;
    camera.basis = pose.basis;
    camera.fov_16_to_9 = fov_16_to_9_;
    camera.fov_4_to_3 = fov_4_to_3_;
    camera.range = range_;

    // Where the view meets the plane on which the car stands.
    constexpr float farthest = 1000;
    const V3& up = subject->basis.up;
    const float height = dot(up, pose.position - subject->position);
    const float height_there = dot(up, pose.position + pose.basis.forward * farthest - subject->position);
    if (height == 0) {
        camera.focus_distance = 0;
    } else if (height_there == 0) {
        camera.focus_distance = farthest;
    } else if ((height > 0) != (height_there > 0)) {
        // Height changes evenly along the line of sight. From 2 m above the plane to 98 m below
        // it, the crossing is at 1000 * 2 / 100 = 20 m. With both ends on the same side nothing is
        // crossed, and the focus keeps its old value.
        camera.focus_distance = farthest * height / (height - height_there);
    }
}

FixedToSpline::FixedToSpline(const DataRecord& data, Spline spline)
    : spline_(std::move(spline)),
      fov_16_to_9_(data.number("FieldOfView16To9") * radians_per_degree),
      fov_4_to_3_(data.number("FieldOfView4To3") * radians_per_degree),
      range_(data.number("Range")),
      start_(data.number("PosOnSpline")),
      traverse_time_(data.number("TimeToTraverse")),
      animated_(data.flag("Animate")),
      loops_(data.flag("Loop")),
      starts_inside_(data.flag("UsePosOnSpline")) {}

void FixedToSpline::update(float dt, Camera& camera, const Subjects&) {
    camera.fov_16_to_9 = fov_16_to_9_;
    camera.fov_4_to_3 = fov_4_to_3_;
    camera.range = range_;
    camera.spline_duration = traverse_time_;

    float distance = 0;
    // elapsed_ is set to match the start: on 100 m in 8 s, a share of 0.25 means 25 m and 2 s. A
    // loop puts elapsed_ back to 0 and so comes through here again on the next update.
    if (starts_inside_ && (elapsed_ == 0 || !animated_)) {
        distance = spline_.length * start_;
        camera.spline_progress = start_;
        elapsed_ = start_ * traverse_time_;
    }
    if (animated_) {
        elapsed_ += dt;
        // A traverse time of 0 goes to the other branch, so nothing is divided by it.
        if (elapsed_ < traverse_time_) {
            distance = spline_.length / traverse_time_ * elapsed_;
            camera.spline_progress = elapsed_ / traverse_time_;
        } else {
            distance = loops_ ? 0 : spline_.length;
            if (loops_) elapsed_ = 0;
            camera.spline_progress = 1;
        }
    }
    const auto [position, basis] = spline_.sample(distance);
    camera.position = position;
    camera.basis = basis;
}

void OffsetToSubject::update(float, Camera& camera, const Subjects& subjects) {
    const Subject* subject = subjects.find(subject_);
    if (!subject) return;
    const Pose car = {subject->position, level_ ? Basis{} : subject->basis};
    // The camera must hold a relative pose again before each update, or the car's pose would be
    // applied on top of itself.
    const auto [position, basis] = car.to_world({camera.position, camera.basis});
    camera.position = position;
    camera.basis = basis;
}

LookAt::LookAt(const DataRecord& data)
    : subject_(data.integer("SubjectID")),
      delay_(data.number("Delay")),
      transition_(data.number("Transition")),
      offset_(data.number("Offset")) {}

void LookAt::update(float dt, Camera& camera, const Subjects& subjects) {
    // Time runs on while the car is missing, so the delay counts from the first update.
    elapsed_ += dt;
    const Subject* subject = subjects.find(subject_);
    if (!subject) return;
    Quat view = camera.orientation();
    if (!(elapsed_ < delay_)) {
        const float end = delay_ + transition_;
        // Holding elapsed_ at the end keeps the share at 1. With a delay of 1 s and a transition
        // of 2 s, an elapsed time of 2 s gives (2 - 1) / 2 = 0.5.
        elapsed_ = end > 0 ? std::clamp(elapsed_, 0.0f, end) : 0;
        const Quat look = math::from_basis(math::looking(subject->position - camera.position));
        view = transition_ > 0 ? math::slerp(view, look, (elapsed_ - delay_) / transition_) : look;
    }
    camera.basis = math::basis_of(view);
    // During the delay this moves along the view as it was given, not towards the car.
    camera.position += camera.basis.forward * offset_;
}

void LookAtThirds::update(float, Camera& camera, const Subjects& subjects) {
    const Subject* subject = subjects.find(subject_);
    if (!subject) return;
    constexpr float sixth = 0.16666667f, widescreen = 1.7777778f;
    const float half_width = math::tan_x(0.5f * camera.fov_16_to_9) * widescreen;
    const bool upper = crossing_ != 3 && crossing_ != 4;
    const bool first_side = crossing_ != 1 && crossing_ != 3;
    // A line of thirds lies a sixth of the picture from its middle, so the view turns by a sixth
    // of the whole angle: 60 degrees of height give 10. Looking lower puts the car higher. Numbers
    // other than 1, 3 and 4 all act as 2.
    const float down = (upper ? 1 : -1) * camera.fov_16_to_9 * sixth;
    const float aside = (first_side ? 1 : -1) * 2 * math::atan2_x(half_width, 1) * sixth;

    const auto [side, up, forward] = math::looking(subject->position - camera.position);
    const V3 level = forward * cosine(aside) + side * sine(aside);
    camera.basis = {side * cosine(aside) - forward * sine(aside), up * cosine(down) + level * sine(down),
                    level * cosine(down) - up * sine(down)};
}

Damping::Damping(const DataRecord& data)
    : subject_(data.integer("SubjectID")),
      position_on_(data.flag("Pos")),
      orientation_on_(data.flag("Orientation")),
      fov_on_(data.flag("FOV")),
      position_tau_(data.number("PosTau")),
      orientation_share_(data.number("OrientationTau")),
      fov_share_(data.number("FOVTau")) {}

void Damping::update(float dt, Camera& camera, const Subjects& subjects) {
    // Without the car the camera passes through unsmoothed, and the remembered state waits
    // unchanged.
    if (!subjects.find(subject_)) return;
    const bool smooths = !first_update_;
    first_update_ = false;

    if (smooths && position_on_ && position_tau_ > 0) {
        // The spring works on the gap to this update's target, so velocity_ is relative to the
        // target and not to the world.
        const auto [offset, velocity] = spring(position_ - camera.position, velocity_, dt, 1 / position_tau_);
        position_ = camera.position + offset;
        velocity_ = velocity;
    } else {
        position_ = camera.position;
        velocity_ = {};
    }
    const Quat target = camera.orientation();
    orientation_ =
        smooths && orientation_on_ ? math::slerp(math::normalised(orientation_), target, orientation_share_) : target;
    fov_ = smooths && fov_on_ ? fov_share_ * camera.fov_16_to_9 + (1 - fov_share_) * fov_ : camera.fov_16_to_9;

    camera.position = position_;
    camera.basis = math::basis_of(orientation_);
    camera.fov_16_to_9 = fov_;
}

Displacement spring(const V3& offset, const V3& velocity, float dt, float rate) {
    const float turn = rate * dt;
    const auto fade = static_cast<float>(std::exp(-static_cast<double>(turn)));
    // This is the exact solution for critical damping, so a long dt cannot make it unstable. An
    // offset of 1 at rest, with a rate of 2 and a dt of 0.5, becomes (1 + 2 * 0.5) * 0.368 = 0.74.
    const V3 push = velocity + offset * rate;
    return {(offset + push * dt) * fade, (velocity - push * turn) * fade};
}

}  // namespace qv_camera::seq
