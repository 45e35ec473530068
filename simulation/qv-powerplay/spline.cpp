/*
 * Unpacks blocks of compressed animation into tracks and evaluates them at a time. Spline::parse
 * checks the block tables and has read_block decode every block; there the mask bytes of each
 * track say which parts of position, rotation and scale are stored, fixed or moving.
 * Spline::sample picks a block and a frame and blends the points of each moving channel. Sampling
 * checks neither degrees nor counts again: it relies on reading having refused curves with a wrong
 * degree or too few points.
 */
#include "qv-powerplay/spline.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <optional>
#include <string_view>

#include "qv-base/numbers.hpp"

namespace qv_powerplay {

using spline::Knots;
using spline::RotationChannel;
using spline::VectorChannel;

namespace {

// ---- Reading

// Reads one block. The first failure is kept, and everything after it reads as 0.
class BlockReader {
public:
    // The limits are not compared with the data here. The caller must make sure that first and end
    // lie inside it.
    BlockReader(std::span<const std::uint8_t> data, std::size_t start, std::size_t first, std::size_t end)
        : data_(data), start_(start), at_(first), end_(end) {}

    // The lowest byte comes first: 0x01, 0x02 gives 0x0201. A failed read does not move the
    // position, so the error names the place where the read began.
    std::uint64_t integer(std::size_t bytes) {
        if (!has(bytes)) return 0;
        std::uint64_t value = 0;
        for (std::size_t i = 0; i < bytes; ++i) value |= std::uint64_t{data_[at_ + i]} << (8 * i);
        at_ += bytes;
        return value;
    }
    std::uint32_t u8() { return static_cast<std::uint32_t>(integer(1)); }
    std::uint32_t u16() { return static_cast<std::uint32_t>(integer(2)); }
    float f32() { return std::bit_cast<float>(static_cast<std::uint32_t>(integer(4))); }

    std::vector<std::uint8_t> bytes(std::size_t count) {
        if (!has(count)) return {};
        const auto first = data_.begin() + static_cast<std::ptrdiff_t>(at_);
        at_ += count;
        return {first, first + static_cast<std::ptrdiff_t>(count)};
    }

    // Counts from the start of the block, not of the data: in a block that starts at 2, position 9
    // aligned to 4 becomes 10. This may step past the end without failing; the next has notices
    // it, or else the last check in read_block.
    void align(std::size_t alignment) { at_ = start_ + (at_ - start_ + alignment - 1) / alignment * alignment; }

    // Whether so many bytes follow.
    bool has(std::size_t bytes) {
        // The position is compared first, because after an align beyond the end the subtraction
        // would wrap to a huge number. After an earlier failure the answer is false even if enough
        // bytes are left.
        if (at_ > end_ || bytes > end_ - at_) fail_at_end();
        return ok();
    }

    void fail_at_end() { fail(fmt::format("block read past the end at {:#x}", at_)); }
    void fail(std::string text) {
        if (!error_) error_ = std::move(text);
    }
    bool ok() const { return !error_; }
    const std::string& error() const { return *error_; }
    std::size_t position() const { return at_; }

private:
    std::span<const std::uint8_t> data_;
    std::size_t start_, at_, end_;  // alignment counts from the start
    std::optional<std::string> error_;
};

// Returns the number of points that follow.
std::size_t read_knots(BlockReader& in, Knots& knots) {
    // The file stores the number of points less one, so 0 means one point.
    const std::size_t points = in.u16() + 1;
    knots.degree = in.u8();
    if (in.ok() && (knots.degree < 1 || knots.degree > 3)) in.fail(fmt::format("spline degree {}", knots.degree));
    // Three points of degree 1 take 5 knots. After a bad degree the reader has already failed, and
    // nothing is read here.
    knots.frames = in.bytes(points + knots.degree + 1);
    // weights_of subtracts the degree and 1 from the number of points without a sign, so fewer
    // points would wrap there.
    if (points <= knots.degree) in.fail_at_end();  // a curve takes a point more than its degree
    return in.ok() ? points : 0;
}

// Bit i of the mask: axis i has a value of its own; bit 4 + i: it moves.
VectorChannel read_vector(BlockReader& in, std::uint32_t mask, std::uint32_t quantization, float usual) {
    VectorChannel channel = {.constant = {usual, usual, usual}};
    if (mask == 0) return channel;
    // Knots are stored once for the channel and only if something moves. All moving axes share
    // them.
    const bool moves = mask > 15;
    std::size_t points = 0;
    if (moves) {
        points = read_knots(in, channel.knots);
        in.align(4);
    }

    struct Axis {
        float V3::*of;
        bool moves;
        float low = 0, high = 0;
    };
    std::array<Axis, 3> axes = {{{&V3::x, (mask & 16) != 0}, {&V3::y, (mask & 32) != 0}, {&V3::z, (mask & 64) != 0}}};
    std::size_t moving = 0;
    for (std::size_t i = 0; i < axes.size(); ++i) {
        // Ranges and fixed values follow each other in the order x, y, z. The bit for moving wins
        // over the bit for a fixed value; an axis with neither keeps the usual value.
        if (axes[i].moves) {
            axes[i].low = in.f32();
            axes[i].high = in.f32();
            ++moving;
        } else if (mask & (1u << i)) {
            channel.constant.*axes[i].of = in.f32();
        }
    }
    channel.moves_x = axes[0].moves;
    channel.moves_y = axes[1].moves;
    channel.moves_z = axes[2].moves;

    // Quantization 0 stores a byte in 255 steps, 1 stores two bytes in 65535 steps.
    const std::size_t width = quantization + 1;
    const float steps = quantization == 0 ? 255 : 65535;
    // Asked before the points are allocated, so a count that the block cannot hold costs no
    // memory.
    if (!in.has(points * moving * width)) return channel;
    channel.points.resize(points);
    for (V3& point : channel.points) {
        for (const auto& [of, axis_moves, low, high] : axes) {
            // Between -1 and 3, a byte of 51 is a fifth of the way: -1 + 0.2 * 4 = -0.2.
            if (axis_moves) point.*of = low + static_cast<float>(in.integer(width)) / steps * (high - low);
        }
    }
    in.align(4);
    return channel;
}

// ---- How quaternions are packed

// Three components; the fourth follows from the length of 1. `dropped` says which one, x to w.
Quat from_three(float a, float b, float c, std::uint64_t dropped, bool negative) {
    // Rounding can bring the three squares slightly above 1; without the 0 the root would be no
    // number.
    const float rest = std::sqrt(std::max(0.0f, 1 - a * a - b * b - c * c));
    const float d = negative ? -rest : rest;
    switch (dropped) {
        case 0:
            return {d, a, b, c};
        case 1:
            return {a, d, b, c};
        case 2:
            return {a, b, d, c};
        default:
            return {a, b, c, d};
    }
}

// From the lowest bit up: three components of the given width, two bits for the one left out, one
// for its sign. With 12 bits the middle is 2047, and 2047 steps of the scale reach 0.7071. No
// component needs more if the one left out is the largest.
Quat from_packed_three(std::uint64_t bits, unsigned width, float scale) {
    const std::uint64_t mask = (std::uint64_t{1} << width) - 1;
    const auto middle = static_cast<float>(mask / 2);
    const auto component = [&](unsigned i) {
        return (static_cast<float>(bits >> (i * width) & mask) - middle) * scale;
    };
    const std::uint64_t rest = bits >> (3 * width);
    return from_three(component(0), component(1), component(2), rest & 3, (rest & 4) != 0);
}

Quat from_three_words(std::uint64_t bits) {
    const auto word = [&](unsigned i) { return bits >> (16 * i) & 0xFFFF; };
    const auto component = [&](unsigned i) { return (static_cast<float>(word(i) & 0x7FFF) - 16383) * 0.000043161006f; };
    // The top bits of the first two words say which component is left out, the first word giving
    // the lower bit. The top bit of the third is its sign.
    return from_three(component(0), component(1), component(2), word(0) >> 15 | word(1) >> 15 << 1, word(2) >> 15);
}

// Angles of the axis, the length of the vector part, and four signs.
Quat from_polar(std::uint64_t bits) {
    const auto direction = static_cast<float>(bits & 0x3FFFF);
    // The directions are numbered ring by ring: ring r starts at r * r and has 2r + 1 places, over
    // which a runs from 0 to a quarter turn. Number 7 is in ring 2, three places on, so a is 3 *
    // 0.7854 / 2 = 1.178. Ring 0 is a single place, where dividing by the ring must be avoided.
    const float ring = std::floor(std::sqrt(direction));
    const float a = ring > 0 ? (direction - ring * ring) * 0.7853982f / ring : 0;
    const float b = ring > 0 ? ring * 1.5707964f / 511 : 0;
    // The square makes the steps finer towards a radius of 1: the raw values 0, 512 and 1023 give
    // about 0, 0.75 and 1.
    const float inward = 1 - static_cast<float>(bits >> 18 & 0x3FF) / 1023;
    const float radius = 1 - inward * inward;
    const auto with_sign = [&](float value, unsigned bit) { return bits >> bit & 1 ? -value : value; };
    return {with_sign(radius * qv_math::sine(b) * qv_math::cosine(a), 28),
            with_sign(radius * qv_math::sine(b) * qv_math::sine(a), 29), with_sign(radius * qv_math::cosine(b), 30),
            with_sign(std::sqrt(std::max(0.0f, 1 - radius * radius)), 31)};
}

// Unit length, or no turn at all for a sum of nothing.
Quat unit_or_identity(const Quat& q) {
    const float squared = q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w;
    // Written as a negation so that a sum that is no number also ends up as no turn.
    if (!(squared > 0)) return {};
    const float length = std::sqrt(squared);
    return {q.x / length, q.y / length, q.z / length, q.w / length};
}

// The words need not describe a unit length, so the result is scaled. Four words of 32767 are all
// 0 and give no turn.
Quat from_four_words(std::uint64_t bits) {
    const auto component = [&](unsigned i) { return (static_cast<float>(bits >> (16 * i) & 0xFFFF) - 32767) / 32767; };
    return unit_or_identity({component(0), component(1), component(2), component(3)});
}

struct QuatFormat {
    std::size_t size, alignment;  // bytes
};
// Indexed by the format. read_rotation uses the sizes to check that all points fit, so they must
// match what read_quat takes.
constexpr std::array<QuatFormat, 6> quat_formats = {{{4, 4}, {5, 1}, {6, 2}, {3, 1}, {8, 2}, {16, 4}}};

Quat read_quat(BlockReader& in, std::uint32_t format) {
    // These 16 bytes do not fit into one integer. The four floats are taken as they are, without
    // scaling to unit length.
    if (format == 5) {
        const float x = in.f32(), y = in.f32(), z = in.f32(), w = in.f32();
        return {x, y, z, w};
    }
    const std::uint64_t bits = in.integer(quat_formats[format].size);
    switch (format) {
        case 0:
            return from_polar(bits);
        case 1:
            return from_packed_three(bits, 12, 0.00034543563f);
        case 2:
            return from_three_words(bits);
        case 3:
            return from_packed_three(bits, 7, 0.011223917f);
        default:
            return from_four_words(bits);
    }
}

RotationChannel read_rotation(BlockReader& in, std::uint32_t mask, std::uint32_t format) {
    RotationChannel channel;
    if (mask == 0) return channel;
    // The format comes from four bits and can be up to 15, so it is checked before it indexes the
    // table.
    if (format >= quat_formats.size()) {
        in.fail(fmt::format("rotation quantization {}", format));
        return channel;
    }
    const auto [size, alignment] = quat_formats[format];
    if (mask >= 16) {
        const std::size_t points = read_knots(in, channel.knots);
        // The alignment depends on the format, unlike that of vectors, and applies once before the
        // first point, not between points.
        in.align(alignment);
        if (!in.has(points * size)) return channel;
        channel.points.resize(points);
        for (Quat& point : channel.points) point = read_quat(in, format);
    } else {
        in.align(alignment);
        channel.constant = read_quat(in, format);
    }
    in.align(4);
    return channel;
}

// ---- Sampling

// The points that a curve runs between at a time, and what each of them counts there. (De Boor's basis functions.)
struct Weights {
    // Only the first degree + 1 weights are used. The 1 at the front is the curve of degree 0 from
    // which weights_of builds up.
    std::size_t first = 0;
    std::array<float, 4> of = {1, 0, 0, 0};
};

template <std::size_t degree>
Weights weights_of(const Knots& knots, std::size_t points, float frame) {
    // The last knot that has been passed begins the span. Knots are whole numbers, and the search halves what is left
    // without a branch: there are thousands of curves in a tick.
    const auto whole_frame = qv_base::to_int<std::uint32_t>(frame);
    // The span can begin at any knot from number degree to number points - 1. The search stops
    // there, so on the last frame the last span still applies and its end gives the last point.
    const std::uint8_t* span = knots.frames.data() + degree;
    for (std::size_t left = points - 1 - degree; left > 0;) {
        const std::size_t half = (left + 1) / 2;
        span += whole_frame >= span[half] ? half : 0;
        left -= half;
    }

    // For knots 0, 0, 5, 10, 10 of degree 1 and frame 7.5, the span begins at knot 2, so points 1
    // and 2 count. Both distances are 2.5 and the width is 5, which gives each a weight of 0.5.
    Weights weights = {.first = static_cast<std::size_t>(span - knots.frames.data()) - degree};
    std::array<float, degree + 1> before, behind;
    // Each round raises the degree by one and spreads every weight over two neighbours. The knots
    // it touches, from span + 1 - degree to span + degree, exist because read_knots takes points +
    // degree + 1 of them.
    for (std::size_t j = 1; j <= degree; ++j) {
        before[j] = frame - static_cast<float>(*(span + 1 - j));
        behind[j] = static_cast<float>(span[j]) - frame;
        float saved = 0;
        for (std::size_t r = 0; r < j; ++r) {
            const float width = behind[r + 1] + before[j - r];
            // Knots may coincide, and then the width is 0. Such a part counts nothing instead of
            // dividing by 0.
            const float share = width == 0 ? 0 : weights.of[r] / width;
            weights.of[r] = saved + behind[r + 1] * share;
            saved = before[j - r] * share;
        }
        weights.of[j] = saved;
    }
    return weights;
}

template <std::size_t degree>
V3 blend(const VectorChannel& channel, float frame) {
    const Weights weights = weights_of<degree>(channel.knots, channel.points.size(), frame);
    const V3* points = channel.points.data() + weights.first;
    V3 sum = points[0] * weights.of[0];
    for (std::size_t j = 1; j <= degree; ++j) sum += points[j] * weights.of[j];
    return sum;
}

template <std::size_t degree>
Quat blend(const RotationChannel& channel, float frame) {
    const Weights weights = weights_of<degree>(channel.knots, channel.points.size(), frame);
    const Quat* points = channel.points.data() + weights.first;
    const Quat& first = points[0];
    Quat sum = {0, 0, 0, 0};
    for (std::size_t j = 0; j <= degree; ++j) {
        const auto& [x, y, z, w] = points[j];
        // Both signs are the same turn; the ones on the side of the first point go the short way.
        const bool is_far = first.x * x + first.y * y + first.z * z + first.w * w < 0;
        const float weight = is_far ? -weights.of[j] : weights.of[j];
        sum = {sum.x + x * weight, sum.y + y * weight, sum.z + z * weight, sum.w + w * weight};
    }
    // A weighted sum of unit quaternions is usually shorter than 1, so it is brought back to unit
    // length.
    return unit_or_identity(sum);
}

template <typename Channel>
auto blend(const Channel& channel, float frame) {
    // read_knots lets only degrees 1 to 3 through, so the default is degree 3.
    switch (channel.knots.degree) {
        case 1:
            return blend<1>(channel, frame);
        case 2:
            return blend<2>(channel, frame);
        default:
            return blend<3>(channel, frame);
    }
}

std::expected<std::vector<spline::Track>, std::string> read_block(const spline::Raw& raw, std::size_t block) {
    const std::size_t start = raw.block_offsets[block];
    const std::size_t end = start + raw.float_block_offsets[block];
    const std::size_t first = start + raw.mask_and_quantization_size;
    // Both readers depend on this: past it, every position up to their ends lies inside the data.
    if (end > raw.data.size() || first > end) return std::unexpected("block outside the data");

    constexpr std::size_t masks_of_track = 4;
    // The masks of all tracks stand together at the front of the block, the channels behind them.
    // Two readers advance side by side, and both align from the start of the block.
    BlockReader masks(raw.data, start, start, first), in(raw.data, start, first, end);
    // Checked for all tracks at once, before they are allocated, so the mask reads in the loop
    // cannot fail.
    if (!masks.has(masks_of_track * std::size_t{raw.number_of_transform_tracks})) return std::unexpected(masks.error());
    std::vector<spline::Track> tracks(raw.number_of_transform_tracks);
    for (std::size_t i = 0; i < tracks.size(); ++i) {
        // The four reads happen from left to right, in the order of the bytes. The first byte is
        // divided up: bits 0 and 1 for the position, 2 to 5 for the rotation, 6 and 7 for the
        // scale. So 0x08 means rotation format 2.
        const std::uint32_t quantization = masks.u8(), position = masks.u8(), rotation = masks.u8(), scale = masks.u8();
        std::string_view part = "position";
        tracks[i].position = read_vector(in, position, quantization & 3, 0);
        if (in.ok()) {
            part = "rotation";
            tracks[i].rotation = read_rotation(in, rotation, quantization >> 2 & 15);
        }
        if (in.ok()) {
            part = "scale";
            tracks[i].scale = read_vector(in, scale, quantization >> 6, 1);
        }
        if (!in.ok()) return std::unexpected(fmt::format("block {} track {} {}: {}", block, i, part, in.error()));
    }
    // The channels must use up the block exactly. This finds bytes left over as well as a final
    // align that went past the end.
    if (in.position() != end)
        return std::unexpected(fmt::format("block {} ends at {:#x}, expected {:#x}", block, in.position(), end));
    return tracks;
}

}  // namespace

V3 spline::vec3(const VectorChannel& channel, float frame) {
    if (channel.points.empty()) return channel.constant;
    const V3 moving = blend(channel, frame);
    // The points carry stored values only for the axes that move; the others come from the
    // constant.
    return {channel.moves_x ? moving.x : channel.constant.x, channel.moves_y ? moving.y : channel.constant.y,
            channel.moves_z ? moving.z : channel.constant.z};
}

Quat spline::rot(const RotationChannel& channel, float frame) {
    return channel.points.empty() ? channel.constant : blend(channel, frame);
}

std::expected<Spline, std::string> Spline::parse(const spline::Raw& raw) {
    // At least one block is required because sample and tracks use the blocks without asking
    // whether there are any.
    if (raw.block_offsets.empty() || raw.block_offsets.size() != raw.float_block_offsets.size())
        return std::unexpected("block tables differ");
    // Blocks that shared their bytes could fill the memory.
    std::size_t room = raw.data.size();
    Spline spline = {
        .duration = raw.duration, .block_duration = raw.block_duration, .frame_duration = raw.frame_duration};
    for (std::size_t block = 0; block < raw.block_offsets.size(); ++block) {
        // The sizes of all blocks together may not exceed the data. Comparing before subtracting
        // keeps room from wrapping.
        if (raw.float_block_offsets[block] > room) return std::unexpected("block outside the data");
        room -= raw.float_block_offsets[block];
        auto tracks = read_block(raw, block);
        if (!tracks) return std::unexpected(tracks.error());
        spline.blocks.push_back(std::move(*tracks));
    }
    return spline;
}

std::vector<BoneTransform> Spline::sample(float time) const {
    // What is divided by may be 0 or no number in a file; then the first block, or its first frame, stays.
    const auto ratio = [](float dividend, float divisor) { return divisor > 0 ? dividend / divisor : 0.0f; };
    // fmin and fmax pass over an argument that is no number, so such a time is held at the
    // duration.
    const float held = std::fmax(0.0f, std::fmin(time, duration));
    // At the very end the quotient is the number of blocks, one too many. The last block then
    // stays, and the frame below is its last. With blocks of 2 s and 30 frames a second, 3 s is
    // block 1, frame 30.
    const std::size_t block = std::min(blocks.size() - 1, qv_base::to_int<std::size_t>(ratio(held, block_duration)));
    const float frame = ratio(held - block_duration * static_cast<float>(block), frame_duration);

    std::vector<BoneTransform> transforms;
    transforms.reserve(blocks[block].size());
    for (const spline::Track& track : blocks[block]) {
        transforms.push_back({spline::rot(track.rotation, frame), spline::vec3(track.position, frame),
                              spline::vec3(track.scale, frame)});
    }
    return transforms;
}

}  // namespace qv_powerplay
