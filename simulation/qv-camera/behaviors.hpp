#pragma once

#include <memory>
#include <vector>

#include "qv-camera/camera.hpp"
#include "qv-camera/data_record.hpp"
#include "qv-camera/spline.hpp"
#include "qv-camera/subject.hpp"

namespace qv_camera {

// Something that a cinematic camera does. Its behaviours run one after the other in each tick: the first one places the
// camera, the others change what they find. They begin anew with every shot.
class Behavior {
public:
    virtual ~Behavior() = default;
    virtual void update(float dt, Camera& camera, const Subjects& subjects) = 0;
};

using Behaviors = std::vector<std::unique_ptr<Behavior>>;

// Those that need no car. Each is made from the data of its type; angles are in degrees there.
namespace behaviors {

// Stands still.
class FixedToWorld final : public Behavior {
public:
    // Data may ask for the view of the shot before, `previous`. One without a field of view is none.
    FixedToWorld(const DataRecord& data, const Camera& previous);
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    Camera view_;
};

class ZoomLinear final : public Behavior {
public:
    explicit ZoomLinear(const DataRecord& data);
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    float start_time_, end_time_, start_fov_, end_fov_;
    float elapsed_ = 0;
};

class ClipPlane final : public Behavior {
public:
    explicit ClipPlane(const DataRecord& data) : near_(data.number("Near")), far_(data.number("Far")) {}
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    float near_, far_;
};

class Roll final : public Behavior {
public:
    explicit Roll(const DataRecord& data) : angle_(data.number("RollAngle") * radians_per_degree) {}
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    float angle_;
};

// Noise that goes to and fro.
struct Tremor {
    float amplitude, frequency, persistence;
    std::int32_t octaves;
    float phase = 0, direction = 1;

    explicit Tremor(const DataRecord& data);  // of a "ShakeBehavior"
    void advance(float dt);
};

// Turns the view by noise, in radians.
class Shake final : public Behavior {
public:
    explicit Shake(const DataRecord& data) : tremor_(data) {}
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    Tremor tremor_;
};

// Noise that goes on and on.
struct Drifting {
    V3 amplitude;
    float frequency, lacunarity, persistence;
    std::int32_t octaves, seed;

    explicit Drifting(const DataRecord& data);
    V3 at(float phase) const;
};

class NoisePosition final : public Behavior {
public:
    explicit NoisePosition(const DataRecord& data) : noise_(data) {}
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    Drifting noise_;
    float phase_ = 0;
};

class NoiseRotation final : public Behavior {
public:
    explicit NoiseRotation(const DataRecord& data) : noise_(data), zoom_corrected_(data.flag("ZoomCorrected")) {}
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    Drifting noise_;
    bool zoom_corrected_;  // weaker the narrower the view
    float phase_ = 0;
};

// Moves away from wherever the camera is placed, at a steady speed.
class Drift final : public Behavior {
public:
    explicit Drift(const DataRecord& data);
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    V3 direction_;
    float speed_, max_distance_;  // a distance of 0 is no limit
    bool relative_;               // to the camera's axes
    float elapsed_ = 0;
};

// Takes the camera along a spline, or holds it at a place of one.
class FollowSpline final : public Behavior {
public:
    FollowSpline(const DataRecord& data, Spline spline);
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    Spline spline_;
    qv_math::Curve place_by_progress_;
    float progress_, traverse_time_;
    bool animated_, held_;
    float elapsed_ = 0;
};

// No camera of the game's data has one of the following. They are for cameras put together in code.

// Turns at a steady rate.
class Spin final : public Behavior {
public:
    float rate = 0;  // radians per second
    bool about_side = false, about_up = false, about_forward = false;

    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    float elapsed_ = 0;
};

// Asks for slower or faster game time, by a curve from the share of the shot's time to seconds of the game's.
class TimeWarp final : public Behavior {
public:
    explicit TimeWarp(const DataRecord& data);  // "DeltaTimeBehaviorData"
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    qv_math::Curve game_time_;
    float multiplier_, duration_;
    bool continues_;
    float elapsed_ = 0;
    bool first_update_ = true;
};

class RandomZoom final : public Behavior {
public:
    explicit RandomZoom(const DataRecord& data) : tremor_(data) {}
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    Tremor tremor_;
};

// Is pulled by springs to `target`, and its view to `look_target`.
class SpringToLocation final : public Behavior {
public:
    V3 target, look_target;

    explicit SpringToLocation(const DataRecord& data);
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    struct Point {
        V3 position, velocity;
    };
    void pull(Point& point, const V3& to, float dt) const;

    float damping_, mass_, stiffness_;
    bool starts_there_;
    bool running_ = false;
    Point eye_, look_;
};

// Noise that grows or fades between two times.
struct Swelling {
    Drifting noise;
    float start_scale, end_scale, start_time, end_time;
    bool scales_frequency;
    float elapsed = 0;

    struct Moment {
        float scale;
        V3 noise;
    };
    explicit Swelling(const DataRecord& data);
    Moment advance(float dt);
};

class NoisePositionTimeBased final : public Behavior {
public:
    explicit NoisePositionTimeBased(const DataRecord& data) : noise_(data) {}
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    Swelling noise_;
};

class NoiseRotationTimeBased final : public Behavior {
public:
    explicit NoiseRotationTimeBased(const DataRecord& data)
        : noise_(data), zoom_corrected_(data.flag("ZoomCorrected")) {}
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    Swelling noise_;
    bool zoom_corrected_;
};

// Runs a list of behaviours by itself.
struct Tripod {
    Behaviors behaviors;
    Subjects subjects;
    Camera camera;

    void update(float dt) {
        for (const auto& behavior : behaviors) behavior->update(dt, camera, subjects);
    }
};

}  // namespace behaviors
}  // namespace qv_camera
