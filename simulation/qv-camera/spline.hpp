#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "qv-camera/math.hpp"

namespace qv_camera {

// A path for a camera, drawn by hand: a smooth curve through control points, each with a view of its own.
struct Spline {
    struct ControlPoint {
        Pose local;                // in the spline's frame
        float segment_length = 0;  // m along the curve, to the next point
    };

    std::int32_t id = 0;
    float length = 0;  // m, as the file states it; fractions are taken of it
    Pose transform;    // the spline's frame in the world; it may be stretched
    std::vector<ControlPoint> points;

    // So many metres from the start. Beyond the end it stays at the last point.
    Pose sample(float distance) const;

    // A share of the length, at an even speed. Before the start it goes on backwards, at most a segment's curve.
    Pose sample_fraction(float fraction) const;
    V3 position(float distance) const { return sample_fraction(distance / length).position; }

private:
    struct Segment;
    Segment segment(std::size_t index) const;
    Pose placed(std::size_t point) const;
};

namespace spline {

// All splines of a text. What is not whole is left out: a spline without id or length, a point without a place.
std::vector<Spline> parse(std::string_view text);

// Between the second and the third of four points, for t from 0 to 1.
V3 catmull_rom(std::span<const V3, 4> points, float t);
Quat squad(std::span<const Quat, 4> orientations, float t);

// What the orientations before and after pull an orientation to.
Quat ctrl(const Quat& previous, const Quat& current, const Quat& next);

}  // namespace spline
}  // namespace qv_camera
