#pragma once

#include <array>
#include <string>
#include <vector>

#include "writers/havok.hpp"
#include "writers/point.hpp"

// Animated skeletons: bones that are told frame by frame where they are.
namespace demo {

// Seen from the bone's parent.
struct BonePose {
    Point position = {};
    std::array<float, 4> rotation = {0, 0, 0, 1};  // a quaternion: x, y, z, w
    Point scale = {1, 1, 1};

    bool operator==(const BonePose&) const = default;
};

// A turn about an axis of length 1: as poses hold it, and where it takes a point.
std::array<float, 4> turn_about(const Point& axis, float angle);
Point turned(const Point& point, const Point& axis, float angle);

struct Bone {
    std::string name;
    int parent = -1;              // an earlier bone; -1: none
    std::vector<BonePose> poses;  // one for each frame; the last one is held. The model was fitted to the first one.
};

struct Animation {
    std::vector<Bone> bones;
    float frame_rate = 30;  // frames in a second
};

// Adds the skeleton and its animation, and returns the container that holds both. An animation has at most 256 frames.
HavokObject add_animation(Havok& pack, const Animation& animation);

}  // namespace demo
