/*
 * Checks splines, poses, affine transforms and the reading of animated systems. The spline tests
 * wrap small hand-made blocks in a Raw with a single track and compare samples, or the full text
 * of errors, with numbers worked out by hand. The pose tests use an arm of two bones whose places
 * are easy to calculate. The last tests write whole files with the demo helpers and read them back
 * with anim::read, one of them also with damaged bytes.
 */
#include "writers/animation.hpp"

#include <gmock/gmock.h>

#include <array>
#include <cmath>
#include <numbers>

#include "qv-base/testing/damage.hpp"
#include "qv-powerplay/anim.hpp"
#include "qv-powerplay/pose.hpp"
#include "test_level.hpp"

namespace qv_powerplay {
namespace {

using Bytes = std::vector<std::uint8_t>;
using demo::ByteBuilder;

// The block fills all the data, and its first 4 bytes are the masks of the only track. Time runs
// at 30 frames a second, so sampling at frame / 30 hits that frame. The frame counts stay 0, since
// Spline::parse does not use them.
spline::Raw one_track(Bytes data, float frames = 10) {
    const auto size = static_cast<std::uint32_t>(data.size());
    return {.block_offsets = {0},
            .float_block_offsets = {size},
            .data = std::move(data),
            .number_of_transform_tracks = 1,
            .mask_and_quantization_size = 4,
            .duration = frames / 30,
            .block_duration = frames / 30,
            .frame_duration = 1.0f / 30};
}

void expect_near(const V3& found, const V3& expected, float tolerance = 1e-4f) {
    EXPECT_LT(length(found - expected), tolerance) << found.x << " " << found.y << " " << found.z;
}

// Compares each component, so the same turn with all signs reversed does not pass.
void expect_near(const Quat& found, const Quat& expected, float tolerance) {
    EXPECT_NEAR(found.x, expected.x, tolerance);
    EXPECT_NEAR(found.y, expected.y, tolerance);
    EXPECT_NEAR(found.z, expected.z, tolerance);
    EXPECT_NEAR(found.w, expected.w, tolerance);
}

// x runs from -1 over 3 to -0.2; y and the rotation stand still.
const Bytes block = {0x08, 0x12, 0x01, 0x00, 0x02, 0x00, 0x01, 0x00, 0x00, 0x05, 0x0a, 0x0a,
                     0x00, 0x00, 0x80, 0xbf, 0x00, 0x00, 0x40, 0x40, 0x00, 0x00, 0x20, 0x40,
                     0x00, 0xff, 0x33, 0x00, 0xff, 0xbf, 0xfe, 0xff, 0xff, 0x3f, 0x00, 0x00};

TEST(Spline, ReadsABlockAndSamplesIt) {
    const auto spline = Spline::parse(one_track(block));
    ASSERT_TRUE(spline) << spline.error();
    EXPECT_EQ(spline->tracks(), 1u);
    // Frames -3 and 99 lie outside the 10 frames and must give the values at the ends. Frames 2.5
    // and 7.5 are halfway between two points: (-1 + 3) / 2 = 1 and (3 - 0.2) / 2 = 1.4.
    const std::pair<float, float> places[] = {{-3, -1},     {0, -1},     {2.5f, 1},  {5, 3},
                                              {7.5f, 1.4f}, {10, -0.2f}, {99, -0.2f}};
    for (const auto& [frame, x] : places) {
        const BoneTransform bone = spline->sample(frame / 30).at(0);
        expect_near(bone.translation, {x, 2.5f, 0});
        expect_near(bone.rotation, {0, 0.70711f, 0, 0.70711f}, 1e-4f);
        expect_near(bone.scale, {1, 1, 1});
    }
}

TEST(Spline, RefusesWhatDoesNotFit) {
    // Changes a single byte of the good block, so the error can only come from that byte.
    const auto changed = [&](std::size_t at, std::uint8_t value) {
        Bytes bytes = block;
        bytes[at] = value;
        return one_track(std::move(bytes));
    };
    spline::Raw shorter = one_track(block), longer = one_track(block), unequal = one_track(block),
                outside = one_track(block), shared = one_track(block), few_masks = one_track(block);
    // One byte too short is not noticed by a read, because only the padding at the end is cut off.
    // The comparison of the final position with the end reports it.
    shorter.float_block_offsets = {35};
    longer.data.insert(longer.data.end(), 4, 0);
    longer.float_block_offsets = {40};
    unequal.float_block_offsets.push_back(0);
    // Starting at 1, the 36 bytes end at 37, one past the data.
    outside.block_offsets = {1};
    shared.block_offsets = {0, 0};  // two blocks that are the same bytes
    shared.float_block_offsets = {36, 36};
    // Two tracks need 8 bytes of masks and the block has 4. That is found before anything is read,
    // hence position 0 in the error.
    few_masks.number_of_transform_tracks = 2;
    // The positions in the errors follow from the layout: 4 bytes of masks, 2 for the number of
    // points less one, 1 for the degree, then the knots at 0x7. 200 asks for 203 knots, which do
    // not fit. 0 asks for 3 knots, which do, so the failure comes after them at 0xa. 0x18 has 6 in
    // its rotation bits, one more than the last format.
    const std::pair<spline::Raw, std::string_view> cases[] = {
        {unequal, "block tables differ"},
        {outside, "block outside the data"},
        {shared, "block outside the data"},
        {few_masks, "block read past the end at 0x0"},
        {shorter, "block 0 ends at 0x24, expected 0x23"},
        {longer, "block 0 ends at 0x24, expected 0x28"},
        {changed(6, 4), "block 0 track 0 position: spline degree 4"},
        {changed(4, 200), "block 0 track 0 position: block read past the end at 0x7"},
        {changed(4, 0), "block 0 track 0 position: block read past the end at 0xa"},  // a line through one point
        {changed(0, 0x18), "block 0 track 0 rotation: rotation quantization 6"},
    };
    for (const auto& [raw, error] : cases) {
        const auto spline = Spline::parse(raw);
        ASSERT_FALSE(spline) << error;
        EXPECT_EQ(spline.error(), error);
    }
}

TEST(Spline, UnpacksEveryKindOfQuaternion) {
    constexpr float half = std::numbers::sqrt2_v<float> / 2;
    // Each case has the format, the packed bytes, the result and a tolerance that is wider for
    // coarse formats. In the case with 42767, two components are 10000 / 32767 = 0.305 and become
    // 0.7071 at unit length. The floats of format 5 come back unscaled although their length is
    // not 1.
    const std::tuple<std::uint8_t, Bytes, Quat, float> cases[] = {
        // Polar: 511 rings lead from the pole, z, to the equator; the last step is the length of the vector part.
        {0, ByteBuilder().u32(0x3FFu << 18).bytes, {0, 0, 1, 0}, 1e-3f},
        {0, ByteBuilder().u32(0x3FFu << 18 | 511 * 511 | 1u << 28).bytes, {-1, 0, 0, 0}, 1e-3f},
        // Three components of 12 bits: the middle is 0. Then which one is left out, and its sign.
        {1, {0xFF, 0xF7, 0x7F, 0xFF, 0x37}, {0, 0, 0, 1}, 1e-3f},
        {1, {0xFF, 0xF7, 0x7F, 0xFF, 0x47}, {-1, 0, 0, 0}, 1e-3f},
        // Three words of 15 bits and a flag.
        {2, ByteBuilder().u16(0x3FFF + 0x4000).u16(0x3FFF | 0x8000).u16(0x3FFF).bytes, {half, 0, half, 0}, 1e-3f},
        // Three components of 7 bits.
        {3, {0xBF, 0xDF, 0x6F}, {0, 0, 0, 1}, 1e-2f},
        // Four words around 32767, of any length.
        {4, ByteBuilder().u16(32767).u16(42767).u16(32767).u16(42767).bytes, {0, half, 0, half}, 1e-4f},
        {4, ByteBuilder().u16(32767).u16(32767).u16(32767).u16(32767).bytes, {0, 0, 0, 1}, 0},
        {5, ByteBuilder().f32(0.1f).f32(0.2f).f32(0.3f).f32(0.4f).bytes, {0.1f, 0.2f, 0.3f, 0.4f}, 0},
    };
    for (const auto& [format, packed, expected, tolerance] : cases) {
        ByteBuilder data;
        // The format goes into bits 2 to 5 of the first byte. The 1 in the rotation mask means a
        // single fixed value, without knots. The padding at the end is needed because the block
        // must end where the reader stops.
        data.u8(static_cast<std::uint8_t>(format << 2)).u8(0).u8(1).u8(0).append(packed).align(4);
        const auto spline = Spline::parse(one_track(data.bytes));
        ASSERT_TRUE(spline) << int{format} << ": " << spline.error();
        SCOPED_TRACE(int{format});
        expect_near(spline->sample(0).at(0).rotation, expected, tolerance);
    }
}

// Curves of higher degree, where arithmetic knows the answer.
TEST(Spline, BlendsPointsByTheDegreeOfTheCurve) {
    const auto curve = [](std::uint8_t degree, const Bytes& knots, const std::vector<std::uint8_t>& points) {
        ByteBuilder data;
        data.u8(0).u8(0x10).u8(0).u8(0);  // x moves, in steps of a byte
        data.u16(static_cast<std::uint16_t>(points.size() - 1)).u8(degree).append(knots).align(4);
        // With a range from 0 to 255 a byte stands for its own value, so the points can be given
        // as plain numbers.
        data.f32(0).f32(255).append(points).align(4);
        const auto spline = Spline::parse(one_track(data.bytes));
        // ASSERT_TRUE cannot be used here, as it needs a function that returns nothing.
        EXPECT_TRUE(spline) << spline.error();
        return *spline;
    };
    // One span of degree 3 is a Bézier curve: in its middle the points count 1, 3, 3, 1 eighths.
    const Spline cubic = curve(3, {0, 0, 0, 0, 10, 10, 10, 10}, {8, 16, 24, 80});
    // (8 + 3 * 16 + 3 * 24 + 80) / 8 = 26.
    EXPECT_NEAR(cubic.sample(5 / 30.0f).at(0).translation.x, 1 + 6 + 9 + 10, 1e-3f);
    // At an inner knot of a curve of degree 2 the two points around it count alike; its ends are its first and last.
    const Spline quadratic = curve(2, {0, 0, 0, 5, 10, 10, 10}, {7, 100, 200, 30});
    EXPECT_NEAR(quadratic.sample(0).at(0).translation.x, 7, 1e-3f);
    // The points around the inner knot are 100 and 200, so their mean is 150.
    EXPECT_NEAR(quadratic.sample(5 / 30.0f).at(0).translation.x, 150, 1e-3f);
    EXPECT_NEAR(quadratic.sample(10 / 30.0f).at(0).translation.x, 30, 1e-3f);
}

TEST(Spline, TakesTheFirstValueWhereTimesAreZero) {
    spline::Raw raw = one_track(block);
    // Dividing by these would give no usable block or frame. Both must come out as 0, so x is -1
    // although 0.2 s would otherwise be frame 6.
    raw.block_duration = raw.frame_duration = 0;
    expect_near(Spline::parse(raw)->sample(0.2f).at(0).translation, {-1, 2.5f, 0});
}

// A joint that turns a quarter about z, and a bone 1 m along its x axis.
Skeleton arm() {
    const BoneTransform joint = {.translation = {5, 0, 0}}, tip = {.translation = {1, 0, 0}};
    return {.bones = {"joint", "tip"}, .parents = {-1, 0}, .reference_pose = {joint, tip}};
}
// A quaternion holds half the angle: the sine of 45 degrees in z and the cosine in w.
constexpr Quat quarter_about_z = {0, 0, std::numbers::sqrt2_v<float> / 2, std::numbers::sqrt2_v<float> / 2};

TEST(Pose, BonesMoveWithTheirParents) {
    const Skeleton skeleton = arm();
    const BoneTransform turned = {quarter_about_z, {5, 0, 0}};
    // Without a list of bones, the first track drives the first bone. The tip has no track and
    // keeps its reference pose: 1 m along x, turned to 1 m along y, from the joint at (5, 0, 0).
    const auto palette = pose::palette(skeleton, std::array{turned}, {});
    expect_near(palette.at(1).t, {5, 1, 0});

    // What lay on the tip in the reference pose lies there still.
    const auto skin = pose::skin(palette, pose::inverse_bind(skeleton), {});
    // (6, 0, 0) is where the tip is in the reference pose, so it must follow the tip to (5, 1, 0).
    expect_near(skin.at(1).apply({6, 0, 0}), {5, 1, 0});
    // The offset is added to the point before the bone moves it: (5, 0, 0) becomes (6, 0, 0),
    // which goes to the same place as above.
    const auto moved = pose::skin(palette, pose::inverse_bind(skeleton), {1, 0, 0});
    expect_near(moved.at(1).apply({5, 0, 0}), {5, 1, 0});
}

TEST(Pose, TracksFindTheirBones) {
    Skeleton skeleton = arm();
    const BoneTransform up = {.translation = {0, 9, 0}};
    const std::array<std::uint16_t, 2> to_tip = {1, 7};  // there is no bone 7
    // The first track goes to bone 1, so the joint stays in its reference pose. The track for bone
    // 7 must be ignored. The tip's own translation is replaced, not added to, which gives (5, 9,
    // 0) and not (6, 9, 0).
    const auto palette = pose::palette(skeleton, std::array{up, up}, to_tip);
    expect_near(palette.at(0).t, {5, 0, 0});
    expect_near(palette.at(1).t, {5, 9, 0});

    skeleton.parents = {1, 1};  // parents come first; these make both bones roots
    // As a root the tip is at its own (1, 0, 0), without the 5 m of the joint.
    expect_near(pose::world(skeleton, skeleton.reference_pose).at(1).t, {1, 0, 0});
}

TEST(Affine, InverseLeadsBack) {
    const Affine there = Affine::from_transform({quarter_about_z, {1, 2, 3}, {2, 3, 4}});
    // Scale comes first, then the turn, then the move: (1, 0, 0) becomes (2, 0, 0), then (0, 2,
    // 0), then (1, 4, 3).
    expect_near(there.apply({1, 0, 0}), {1, 4, 3});
    expect_near(there.inverse().apply({1, 4, 3}), {1, 0, 0});
    // A scale of 0 flattens an axis, and that cannot be undone. The inverse is then 0 throughout,
    // with no division by 0.
    EXPECT_EQ(Affine::from_transform({{}, {1, 2, 3}, {1, 0, 1}}).inverse(), (Affine{{}, {}, {}, {}}));
}

TEST(AnimatedSystems, AreReadWithTheirBodies) {
    demo::AnimatedModel model = lift("Props/Lift");
    model.bodies = {{"cabin", {2, 1, 0}, {1, 1, 1}}};
    const demo::Bytes file = demo::powerplay_bodies({}, {}, {model});
    const auto pack = anim::read(file);
    ASSERT_TRUE(pack) << pack.error();
    ASSERT_EQ(pack->systems.size(), 1u);
    const AnimatedSystem& system = pack->systems[0];
    EXPECT_EQ(system.key(), "props/lift");
    const auto& [skeleton, clips] = *system.animation;
    ASSERT_TRUE(skeleton);
    EXPECT_THAT(skeleton->bones, testing::ElementsAre("root", "joint_cabin"));
    EXPECT_THAT(skeleton->parents, testing::ElementsAre(-1, 0));
    expect_near(skeleton->reference_pose.at(1).translation, {2, 0, 0});

    const auto spline = clips.at(0).decode();
    ASSERT_TRUE(spline) << spline.error();
    EXPECT_EQ(spline->duration, 1);
    // Tracks need not be in the order of the bones, so the clip's own list is passed along.
    const auto palette = pose::palette(*skeleton, spline->sample(0.5f), clips[0].track_to_bone);
    expect_near(palette.at(1).t, {2, 1 + 1.5f, 0}, 1e-3f);

    ASSERT_EQ(pack->bodies.size(), 1u);
    EXPECT_EQ(pack->bodies[0].name, "body|cabin");
    // The body's system keeps its capitals and ends in "_animation", so it does not equal the key
    // of the system as it stands.
    EXPECT_EQ(pack->bodies[0].system, "Props/Lift_animation");
    EXPECT_EQ(pack->bodies[0].start.t, (V3{2, 1, 0}));
    EXPECT_TRUE(pack->bodies[0].avoided_by_ai);

    // A clip is decoded on request, so a successful read alone says nothing about its spline. The
    // callback therefore also decodes and samples the first clip of each system; whether decoding
    // succeeds does not matter.
    qv_base::expect_survives_damage(file, [](auto bytes) {
        auto read = anim::read(bytes);
        if (read) {
            for (const AnimatedSystem& damaged : read->systems) {
                if (damaged.animation->clips.empty()) continue;
                if (const auto clip = damaged.animation->clips[0].decode()) clip->sample(0.5f);
            }
        }
        return read;
    });
}

TEST(AnimatedSystems, MayAllShareOneAnimation) {
    demo::Animation animation = lift("").animation;
    // The last pose is repeated until each bone has 200, which makes the shared animation long
    // without changing its movement.
    for (demo::Bone& bone : animation.bones) bone.poses.resize(200, bone.poses.back());
    demo::Havok file(demo::havok_physics_classes());
    const auto shared = demo::add_animation(file, animation);
    // All 500 systems refer to the one animation added above, and each must still come out with
    // its clip.
    for (int i = 0; i < 500; ++i) file.add("HavokAnimatedSystemExportUserData", {{"animContainer", shared}});
    const auto pack = anim::read(file.write());
    ASSERT_TRUE(pack) << pack.error();
    for (const AnimatedSystem& system : pack->systems) ASSERT_EQ(system.animation->clips.size(), 1u);
}

TEST(AnimatedSystems, NeedABodyForEachAnimatedBody) {
    demo::Havok file(demo::havok_physics_classes());
    EXPECT_TRUE(anim::read(file.write())->bodies.empty());
    // Added without any fields, so it refers to no rigid body. The same file without it was read
    // without error just before.
    file.add("HavokAnimatedRigidBodyExportUserData");
    EXPECT_EQ(anim::read(file.write()).error(), "animated body without rigid body");
}

}  // namespace
}  // namespace qv_powerplay
