/*
 * Turns bones with a pose for each frame into a spline-compressed Havok animation with its
 * skeleton and binding. For each bone a TrackWriter adds four mask bytes to one buffer and the
 * curves to another; add_animation then joins the two, masks first, and wraps them in Havok
 * objects. Masks and curves have to agree, so both ask the same moves() and has_scale() which
 * parts change and which are left out.
 */
#include "writers/animation.hpp"

#include <algorithm>
#include <stdexcept>

#include "writers/functions.hpp"

namespace demo {

// A quaternion holds the sine and cosine of half the angle: a quarter turn about {0, 1, 0} gives
// {0, 0.707, 0, 0.707}.
std::array<float, 4> turn_about(const Point& axis, float angle) {
    const Point part = sin(angle / 2) * axis;
    return {part[0], part[1], part[2], cos(angle / 2)};
}

// Rodrigues' formula: the part of the point along the axis stays, the rest turns. At a quarter
// turn the cosine is 0 and the sine 1, so a point at right angles to the axis becomes cross(axis,
// point).
Point turned(const Point& point, const Point& axis, float angle) {
    const float along = point[0] * axis[0] + point[1] * axis[1] + point[2] * axis[2];
    return cos(angle) * point + sin(angle) * cross(axis, point) + ((1 - cos(angle)) * along) * axis;
}

namespace {

constexpr std::size_t most_frames = 256;  // the number of a frame is a byte

// What of a bone moves is a curve through all frames, straight from one to the next.
class TrackWriter {
public:
    explicit TrackWriter(const std::vector<BonePose>& poses) : poses_(poses) {}

    void write_masks(ByteBuilder& masks) const {
        constexpr std::uint8_t steps_of_16_bits = 1, whole_floats = 5;
        // The first byte is 1 + (5 << 2) + (1 << 6) = 0x55. In the others the high half marks
        // components that move and the low half those that are held, one bit each: three for a
        // vector, four for a rotation. A 0 for the scale means that write() leaves it out.
        masks.u8(steps_of_16_bits | whole_floats << 2 | steps_of_16_bits << 6);
        masks.u8(moves(&BonePose::position) ? 0x70 : 0x07).u8(moves(&BonePose::rotation) ? 0xF0 : 0x0F);
        masks.u8(moves(&BonePose::scale) ? 0x70 : has_scale() ? 0x07 : 0);
    }

    // Everything starts at a whole number of four bytes.
    void write(ByteBuilder& out) const {
        write_vector(out, &BonePose::position);
        const bool turns = moves(&BonePose::rotation);
        if (turns) write_knots(out);
        // Rotations are stored as whole floats, so they need no box and no padding. One that never
        // changes is written once, without knots.
        for (std::size_t i = 0; i < (turns ? poses_.size() : 1); ++i) {
            for (const float component : poses_[i].rotation) out.f32(component);
        }
        if (has_scale()) write_vector(out, &BonePose::scale);
    }

private:
    template <typename T>
    bool moves(T BonePose::*part) const {
        // The comparison is exact, and a bone with a single pose never moves.
        return std::ranges::any_of(poses_, [&](const BonePose& pose) { return pose.*part != poses_.front().*part; });
    }
    bool has_scale() const { return moves(&BonePose::scale) || poses_.front().scale != BonePose{}.scale; }

    void write_vector(ByteBuilder& out, Point BonePose::*part) const {
        const Point& first = poses_.front().*part;
        if (!moves(part)) {
            append(out, first);
            return;
        }
        write_knots(out);
        Box box = {first, first};
        for (const BonePose& pose : poses_) box.include(pose.*part);
        for (std::size_t axis = 0; axis < 3; ++axis) out.f32(box.low[axis]).f32(box.high[axis]);
        for (const BonePose& pose : poses_) {
            for (std::size_t axis = 0; axis < 3; ++axis) {
                // Each axis is spread over its own range: with low 2 and high 6, a value of 3 has
                // the share 0.25 and is stored as 16384. An axis that stands still while another
                // moves has no room, and gets 0 instead of a division by zero.
                const float room = box.high[axis] - box.low[axis];
                const float share = room > 0 ? ((pose.*part)[axis] - box.low[axis]) / room : 0;
                out.u16(static_cast<std::uint16_t>(std::lround(share * 65535)));
            }
        }
        // A pose takes 6 bytes, so an odd number of them ends 2 bytes short of a multiple of four.
        out.align(4);
    }

    // The last point but one, the degree, and the frames at which the curve bends.
    void write_knots(ByteBuilder& out) const {
        // The end knots stand twice, as degree 1 needs: three poses give the knots 0, 0, 1, 2, 2,
        // which is points + degree + 1. The u8(0) here is the first of them.
        out.u16(static_cast<std::uint16_t>(poses_.size() - 1)).u8(1).u8(0);
        for (std::size_t frame = 0; frame < poses_.size(); ++frame) out.u8(static_cast<std::uint8_t>(frame));
        out.u8(static_cast<std::uint8_t>(poses_.size() - 1)).align(4);
    }

    const std::vector<BonePose>& poses_;
};

HavokObject add_skeleton(Havok& pack, const std::vector<Bone>& bones) {
    HavokValue::List names, parents;
    std::vector<float> poses;
    for (const Bone& bone : bones) {
        names.push_back(pack.add("hkaBone", {{"name", bone.name}}));
        parents.push_back(bone.parent);
        const auto& [position, rotation, scale] = bone.poses.front();
        // Twelve floats for each bone: position and scale are padded to four, with the rotation
        // between them.
        poses.insert(poses.end(), {position[0], position[1], position[2], 0});
        poses.insert(poses.end(), rotation.begin(), rotation.end());
        poses.insert(poses.end(), {scale[0], scale[1], scale[2], 0});
    }
    return pack.add(
        "hkaSkeleton",
        {{"name", "skeleton"}, {"bones", names}, {"parentIndices", parents}, {"referencePose", std::move(poses)}});
}

}  // namespace

HavokObject add_animation(Havok& pack, const Animation& animation) {
    ByteBuilder masks, curves;
    std::size_t frames = 1;
    HavokValue::List tracks;
    for (const Bone& bone : animation.bones) {
        // An empty list has to be caught here, because TrackWriter reads the front pose without
        // asking.
        if (bone.poses.empty() || bone.poses.size() > most_frames)
            throw std::invalid_argument("bone '" + bone.name + "' needs 1 to 256 frames");
        const TrackWriter track(bone.poses);
        track.write_masks(masks);
        track.write(curves);
        frames = std::max(frames, bone.poses.size());
        // Tracks are numbered like the bones, 0, 1, 2 and so on, so the binding maps each track to
        // the bone of the same index.
        tracks.push_back(tracks.size());
    }
    // One element for each byte. The masks take four bytes for each bone, so the curves behind
    // them still start at a multiple of four.
    std::vector<std::uint32_t> data(masks.bytes.begin(), masks.bytes.end());
    data.insert(data.end(), curves.bytes.begin(), curves.bytes.end());
    const auto size = static_cast<std::uint32_t>(data.size());

    // Frames are the ends of the steps: 31 frames at 30 a second last 1 second. A single frame
    // lasts 0, which is why the block's duration below is at least one frame.
    const float duration = static_cast<float>(frames - 1) / animation.frame_rate;
    const HavokObject spline =
        pack.add("hkaSplineSkeletalAnimation", {{"duration", duration},
                                                {"numberOfTransformTracks", animation.bones.size()},
                                                {"numFrames", frames},
                                                {"maxFramesPerBlock", most_frames},
                                                {"maskAndQuantizationSize", masks.size()},
                                                {"blockDuration", std::max(duration, 1 / animation.frame_rate)},
                                                {"frameDuration", 1 / animation.frame_rate},
                                                {"blockOffsets", std::vector<std::uint32_t>{0}},
                                                {"floatBlockOffsets", std::vector<std::uint32_t>{size}},
                                                {"data", std::move(data)}});
    const HavokObject binding =
        pack.add("hkaAnimationBinding", {{"animation", spline}, {"transformTrackToBoneIndices", tracks}});
    return pack.add("hkaAnimationContainer", {{"skeletons", HavokValue::List{add_skeleton(pack, animation.bones)}},
                                              {"animations", HavokValue::List{spline}},
                                              {"bindings", HavokValue::List{binding}}});
}

}  // namespace demo
