#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <vector>

#include "qv-powerplay/affine.hpp"

// Compressed animations of skeletons: for each track, B-splines of low degree whose knots are whole frames. A long
// animation is cut into blocks.
namespace qv_powerplay {

namespace spline {

// An animation as its file stores it, under the file's names.
struct Raw {
    std::vector<std::uint32_t> block_offsets;        // where in `data` each block starts
    std::vector<std::uint32_t> float_block_offsets;  // from there, where what is read here ends
    std::vector<std::uint8_t> data;
    std::uint32_t number_of_transform_tracks = 0;
    std::uint32_t mask_and_quantization_size = 0;  // bytes at the start of each block
    std::uint32_t num_frames = 0;
    std::uint32_t max_frames_per_block = 0;
    float duration = 0;        // s
    float block_duration = 0;  // s
    float frame_duration = 0;  // s
};

// The knots of a channel, and the degree of its curve. There are as many points as knots, less degree + 1.
struct Knots {
    std::vector<std::uint8_t> frames;
    std::uint32_t degree = 0;  // 1 to 3
};

// A position or a scale.
struct VectorChannel {
    V3 constant;  // of the axes that do not move
    bool moves_x = false, moves_y = false, moves_z = false;
    Knots knots;             // when any axis moves
    std::vector<V3> points;  // likewise
};

struct RotationChannel {
    Quat constant;
    Knots knots;               // when it moves
    std::vector<Quat> points;  // likewise
};

struct Track {
    VectorChannel position;
    RotationChannel rotation;
    VectorChannel scale;
};

// What a channel gives at a time, in frames of its block.
V3 vec3(const VectorChannel& channel, float frame);
Quat rot(const RotationChannel& channel, float frame);

}  // namespace spline

struct Spline {
    std::vector<std::vector<spline::Track>> blocks;  // at least one, each with the same number of tracks
    float duration = 0;                              // s
    float block_duration = 0;                        // s
    float frame_duration = 0;                        // s

    static std::expected<Spline, std::string> parse(const spline::Raw& raw);

    std::size_t tracks() const { return blocks.front().size(); }

    // Where all tracks are at a time, held at both ends of the animation.
    std::vector<BoneTransform> sample(float time) const;
};

}  // namespace qv_powerplay
