#pragma once

#include "qv-camera/behaviors.hpp"

// Behaviours that frame the cars of a shot. Without a car to frame they leave the camera where it is.
namespace qv_camera::seq {

// Is carried along by a car.
class FixedToSubject final : public Behavior {
public:
    // Data may ask for the view of the shot before, `previous`. One without a field of view is none.
    FixedToSubject(const DataRecord& data, const Camera& previous);
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    // How much of the car's orientation the camera follows.
    enum class Frame { World, Heading, Travel, Car };

    static Frame frame_of(const DataRecord& data);
    Pose frame(const Subject& subject) const;

    std::int32_t subject_;
    Frame frame_;
    V3 offset_;
    Pose local_;                    // from the car, in the frame
    std::optional<Pose> previous_;  // the view from which `local_` is still to be taken
    std::optional<Pose> standing_;  // once it has a place in the world
    bool stays_;                    // where it is first placed
    float fov_16_to_9_, fov_4_to_3_, range_;
};

// Travels along a spline.
class FixedToSpline final : public Behavior {
public:
    FixedToSpline(const DataRecord& data, Spline spline);
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    Spline spline_;
    float fov_16_to_9_, fov_4_to_3_, range_;
    float start_, traverse_time_;  // as a share of the length; s
    bool animated_, loops_, starts_inside_;
    float elapsed_ = 0;
};

// Takes the camera's pose as one relative to a car.
class OffsetToSubject final : public Behavior {
public:
    explicit OffsetToSubject(const DataRecord& data)
        : subject_(data.integer("SubjectID")), level_(data.flag("IgnoreOrientation")) {}
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    std::int32_t subject_;
    bool level_;
};

// Turns to a car after a delay, and keeps looking at it.
class LookAt final : public Behavior {
public:
    explicit LookAt(const DataRecord& data);
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    std::int32_t subject_;
    float delay_, transition_;  // s
    float offset_;              // m, towards the car
    float elapsed_ = 0;
};

// Looks past a car, so that it stands where the lines that cut the picture into thirds cross.
class LookAtThirds final : public Behavior {
public:
    explicit LookAtThirds(const DataRecord& data)
        : subject_(data.integer("SubjectID")), crossing_(data.integer("ThirdIntersectNum")) {}
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    std::int32_t subject_, crossing_;
};

// Smooths what the behaviours before it do.
class Damping final : public Behavior {
public:
    explicit Damping(const DataRecord& data);
    void update(float dt, Camera& camera, const Subjects& subjects) override;

private:
    std::int32_t subject_;  // works only while there is such a car
    bool position_on_, orientation_on_, fov_on_;
    float position_tau_;                   // s
    float orientation_share_, fov_share_;  // of the way, per update
    bool first_update_ = true;
    V3 position_, velocity_;
    Quat orientation_;
    float fov_ = 0;
};

struct Displacement {
    V3 offset, velocity;
};
// A step of a spring that comes to rest as fast as it can without swinging. `rate` is per second.
Displacement spring(const V3& offset, const V3& velocity, float dt, float rate);

}  // namespace qv_camera::seq
