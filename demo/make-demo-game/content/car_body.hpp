#pragma once

#include <initializer_list>
#include <vector>

#include "make-demo-game/content/cars.hpp"
#include "writers/models.hpp"

// How a car's body is described, and the model that comes of it. A body stands on the ground with its nose along z; x
// is to the driver's left.
namespace demo {

// A size that changes smoothly along the car.
class Curve {
public:
    using Knot = std::array<float, 2>;                           // z, size
    Curve(std::initializer_list<Knot> knots) : knots_(knots) {}  // from the tail to the nose
    float at(float z) const;

private:
    std::vector<Knot> knots_;
};

struct Span {
    float from, to;  // z
};

// The nose or the tail.
struct End {
    float z;
    float bow;   // m that its corners lie farther back than its middle
    float lean;  // how far it leans back, in m for each of height
};

// The glasshouse. Its foot is hidden in the body.
struct Cabin {
    Curve roof;
    float foot_half_width, roof_half_width;
    std::vector<Span> side_windows;
    std::vector<Span> screens;  // the rear one and the windscreen
    float bow;                  // of both screens
};

// A round or oval lamp, on both sides of the car.
struct CarLamp {
    float x, y, half_width, half_height;
};

// A bumper or a lip: a bar across the nose or the tail.
struct Bar {
    float y, half_height, half_width, depth;
    bool is_chrome;
};

struct BodyShape {
    const CarFrame& frame;
    End nose, tail;
    // The outline across the car, from below.
    Curve sill, half_width;
    Curve shoulder;  // where a side turns into the top
    Curve fender;    // the top above the wheels
    Curve ridge;     // the top in the middle
    Cabin cabin;
    std::array<float, 3> face, back;  // the textured panels on nose and tail: y, half height, half width
    std::vector<CarLamp> headlamps, tail_lamps;
    std::vector<Bar> front_bars, rear_bars;
    float exhaust;             // how far from the middle
    float wing, bonnet_scoop;  // m of height; 0 for none
};

// Places in the texture "car_parts", which has all that is not paint. Its alpha says how much that mirrors.
struct Piece {
    float left, top, width, height;
};
inline constexpr Piece glass = {0, 0, 0.25f, 0.25f}, black = {0.25f, 0, 0.25f, 0.25f};
inline constexpr Piece chrome = {0.5f, 0, 0.25f, 0.25f}, red_lamp = {0.75f, 0, 0.125f, 0.25f};
inline constexpr Piece headlamp = {0.875f, 0, 0.125f, 0.25f};
inline constexpr Piece face = {0, 0.25f, 1, 0.375f}, back = {0, 0.625f, 1, 0.375f};

std::vector<ModelPart> body_model(const BodyShape& body);

const std::vector<BodyShape>& car_bodies();  // of both cars; car_looks.cpp describes them

// The places where a hit may push the skin in.
std::vector<std::array<float, 4>> deform_points(const BodyShape& body);

}  // namespace demo
