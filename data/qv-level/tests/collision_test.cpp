/*
 * Checks the collision readers against Havok files and level meshes that are built in memory. The
 * object that one add returns is what a later add refers to, so a shape has to be added before its
 * body, and a body before the trigger or area that names it. Two builders put the same pair of
 * triggers into different layouts, which lets one test make the same checks on both.
 */
#include "qv-level/collision.hpp"

#include <gmock/gmock.h>

#include "qv-base/testing/damage.hpp"
#include "writers/havok.hpp"
#include "writers/level_collision.hpp"

namespace {

using demo::Bytes;
using demo::Havok;
using demo::HavokObject;
using demo::Struct;
using testing::ElementsAre;
namespace collision = qv_level::collision;

// A body that stands at `position`, turned by a quarter round the y axis.
HavokObject add_body(Havok& pack, const char* name, demo::Point position, HavokObject shape) {
    // The transform is written as four rows of four numbers. The first three rows, (0, 0, -1), (0,
    // 1, 0) and (1, 0, 0), are the rotation with a 0 behind each; the last is the position with a
    // 1 behind it.
    const auto [x, y, z] = position;
    return pack.add("hkpRigidBody",
                    {{"name", name},
                     {"collidable", Struct{{"shape", shape}}},
                     {"motion", Struct{{"motionState",
                                        Struct{{"transform", {0, 0, -1, 0, 0, 1, 0, 0, 1, 0, 0, 0, x, y, z, 1}}}}}}});
}

// The box is one step away from the body: the body's shape is the hkpBvShape, and only its
// boundingVolumeShape leads to the half extents.
HavokObject add_wrapped_box(Havok& pack) {
    const auto box = pack.add("hkpBoxShape", {{"halfExtents", {1.f, 2.f, 3.f}}});
    return pack.add("hkpBvShape", {{"boundingVolumeShape", box}});
}

TEST(LevelCollision, FindsTheBoxOfABodyInsideItsWrapper) {
    Havok writer(demo::havok_physics_classes());
    const auto body = add_body(writer, "crate", {10, 20, 30}, add_wrapped_box(writer));
    writer.add("HavokRespotBoxExportUserData", {{"rigidBody", body}, {"forceCrash", 1}});
    const auto boxes = collision::respot_boxes(writer.write());
    ASSERT_TRUE(boxes) << boxes.error().text();
    ASSERT_EQ(boxes->size(), 1u);
    const auto& [pose, force_crash] = boxes->front();
    EXPECT_TRUE(force_crash);
    EXPECT_EQ(pose.name, "crate");
    // The class of the inner shape is expected here, not hkpBvShape, so the reader must have
    // followed the wrapper.
    EXPECT_EQ(pose.shape_class, "hkpBoxShape");
    EXPECT_EQ(pose.box_half_extents, (collision::V3{1, 2, 3}));
    EXPECT_EQ(pose.position, (collision::V3{10, 20, 30}));
    // This matrix differs from its transpose, which would have 1 in the first row and -1 in the
    // last, so a mix-up of rows and columns fails here.
    EXPECT_THAT(pose.rotation, ElementsAre(collision::V3{0, 0, -1}, collision::V3{0, 1, 0}, collision::V3{1, 0, 0}));
}

TEST(LevelCollision, RefusesARespotBoxWithoutBody) {
    Havok writer(demo::havok_physics_classes());
    // Added without fields, so there is no rigidBody to follow. The whole read must fail; leaving
    // the box out of the list is not enough.
    writer.add("HavokRespotBoxExportUserData");
    const auto boxes = collision::respot_boxes(writer.write());
    ASSERT_FALSE(boxes);
    EXPECT_EQ(boxes.error().text(), "respot box without body @0x0");
}

// One file for the parts that powerplay_parts gathers. Some objects leave fields out on purpose:
// the second trigger has no body, and the second animated body does not set AvoidedByAI.
Bytes powerplay_file() {
    Havok writer(demo::havok_physics_classes());
    const auto body = add_body(writer, "zone", {1, 2, 3}, add_wrapped_box(writer));
    writer.add("HavokTriggerPhantomExportUserData",
               {{"eventName", "crane"}, {"triggeredByDelay", 1.5}, {"trigger", body}});
    writer.add("HavokTriggerPhantomExportUserData", {{"eventName", "bridge"}});
    writer.add("HavokAreaOfEffectExportUserData",
               {{"eventName", "blast"}, {"centerImpulse", 5.0}, {"looped", 1}, {"duration", 2.5}});
    writer.add("HavokAnimatedSystemExportUserData", {{"fileName", "crane.hkx"}, {"eventName", "crane"}, {"id", -3}});
    writer.add("HavokAnimatedRigidBodyExportUserData", {{"AvoidedByAI", 1}});
    writer.add("HavokAnimatedRigidBodyExportUserData");
    return writer.write();
}

// The same triggers, but inside the list of a container instead of alone in the file.
Bytes container_file(const std::string& ending) {
    const std::string trigger = "HavokTriggerPhantomExportUserData";
    // The container is a class of its own, named after the trigger plus the ending, with an array
    // of trigger structures as its one member. It has to be in the class list before the writer is
    // made from that list.
    auto classes = demo::havok_physics_classes();
    classes.push_back(
        {trigger + ending, "", {{"userDatas", demo::HavokType::array, demo::HavokType::structure, trigger}}});
    Havok writer(classes);
    const auto body = add_body(writer, "zone", {1, 2, 3}, add_wrapped_box(writer));
    writer.add(trigger + ending, {{"userDatas",
                                   {Struct{{"eventName", "crane"}, {"triggeredByDelay", 1.5}, {"trigger", body}},
                                    Struct{{"eventName", "bridge"}}}}});
    return writer.write();
}

// The container's name is tried with a space before "Container" and without one. All three files
// must give the same two triggers in the same order.
TEST(LevelCollision, FindsTheEditorsDataAloneAndInContainers) {
    for (const Bytes& file : {powerplay_file(), container_file(" Container"), container_file("Container")}) {
        const auto parts = collision::powerplay_parts(file);
        ASSERT_TRUE(parts) << parts.error().text();
        ASSERT_EQ(parts->triggers.size(), 2u);
        EXPECT_EQ(parts->triggers[0].event_name, "crane");
        EXPECT_EQ(parts->triggers[0].triggered_by_delay, 1.5f);
        ASSERT_TRUE(parts->triggers[0].trigger);
        EXPECT_EQ(parts->triggers[0].trigger->name, "zone");
        EXPECT_EQ(parts->triggers[1].event_name, "bridge");
        // A trigger without a body is no error, unlike a respot box without one; its trigger just
        // stays empty.
        EXPECT_FALSE(parts->triggers[1].trigger);
    }
}

TEST(LevelCollision, ReadsThePartsOfPowerPlays) {
    const auto parts = collision::powerplay_parts(powerplay_file());
    ASSERT_TRUE(parts);
    ASSERT_EQ(parts->areas.size(), 1u);
    EXPECT_EQ(parts->areas[0].center_impulse, 5);
    EXPECT_TRUE(parts->areas[0].looped);
    EXPECT_EQ(parts->areas[0].duration, 2.5f);
    ASSERT_EQ(parts->systems.size(), 1u);
    EXPECT_EQ(parts->systems[0].file_name, "crane.hkx");
    EXPECT_EQ(parts->systems[0].id, -3);
    // Animated bodies are only counted: two were added, and one of them sets AvoidedByAI to 1.
    EXPECT_EQ(parts->animated_bodies, 2u);
    EXPECT_EQ(parts->avoided_by_ai, 1u);
}

TEST(LevelCollision, SumsUpMeshesPropsAndFiles) {
    demo::CollisionSubpart floor;
    // With 2 steps along each side the grid has 4 cells, so 8 triangles on 3 x 3 = 9 points. It
    // spans x from -10 to 10 and z from -20 to 20, hence half extents of 10, 0 and 20.
    floor.grid({-10, 0, -20}, {0, 0, 40}, {20, 0, 0}, 2);
    const Bytes level = demo::level_collision({floor, floor});
    const auto mesh = collision::world_mesh(level);
    // There are two things to test: that the file could be read, and that it holds a mesh.
    ASSERT_TRUE(mesh && *mesh);
    EXPECT_EQ((*mesh)->subparts, 2u);
    EXPECT_EQ((*mesh)->triangles, 16u);
    // The two subparts lie on top of each other, yet their points are not merged: 2 x 9 = 18.
    EXPECT_EQ((*mesh)->vertices, 18u);
    EXPECT_EQ((*mesh)->materials, 2u);
    EXPECT_EQ((*mesh)->half_extents, (collision::V3{10, 0, 20}));

    Havok writer(demo::havok_physics_classes());
    writer.add("CompoundBody_UD", {{"instanceName", "fence"}, {"bodyIds", {1, 2, 3}}});
    writer.add("SingleBody_UD", {{"instanceName", "cone"}, {"bodyIds", {4}}});
    const Bytes prop_file = writer.write({.user_tag = 5});
    const auto props = collision::props(prop_file);
    ASSERT_TRUE(props);
    ASSERT_EQ(props->size(), 2u);
    // The cone was added after the fence but is expected first, so the props do not come in the
    // order of the file.
    EXPECT_EQ((*props)[0].instance_name, "cone");
    EXPECT_EQ((*props)[1].body_count, 3u);
    EXPECT_TRUE((*props)[1].compound);
    EXPECT_EQ(collision::world_mesh(prop_file).value(), std::nullopt) << "a file without a mesh is no error";

    const auto summary = collision::summarize(prop_file);
    ASSERT_TRUE(summary);
    EXPECT_EQ(summary->user_tag, 5u);
    EXPECT_EQ(summary->contents_class, "CompoundBody_UD");
    EXPECT_THAT(summary->class_counts, ElementsAre(std::pair("CompoundBody_UD", 1u), std::pair("SingleBody_UD", 1u)));
}

// Sharing alone must not count as too much: 2,000 areas point to one body with a short name, and
// the file is still accepted. The next test keeps the number of users and makes the name long.
TEST(LevelCollision, LetsManyEventsShareABody) {
    Havok writer(demo::havok_physics_classes(200));
    const auto body = add_body(writer, "tank", {1, 2, 3}, add_wrapped_box(writer));
    for (int i = 0; i < 2000; ++i) writer.add("HavokAreaOfEffectExportUserData", {{"area", body}});
    const auto parts = collision::powerplay_parts(writer.write());
    ASSERT_TRUE(parts) << parts.error().text();
    EXPECT_EQ(parts->areas.back().area->position, (collision::V3{1, 2, 3}));
}

// 2,000 triggers name the one body, which has a name of 20,000 letters: each of them would get a copy.
TEST(LevelCollision, EndsWhereObjectsShareMoreThanTheirFileHolds) {
    Havok writer(demo::havok_physics_classes());
    // The file holds the name once, but 2,000 copies of 20,000 letters would come to 40 million
    // bytes.
    const auto body = writer.add("hkpRigidBody", {{"name", std::string(20'000, 'x')}});
    for (int i = 0; i < 2000; ++i) writer.add("HavokTriggerPhantomExportUserData", {{"trigger", body}});
    const auto parts = collision::powerplay_parts(writer.write());
    ASSERT_FALSE(parts);
    EXPECT_EQ(parts.error().text(), "contents too large for the file @0x0");
}

TEST(LevelCollision, SurvivesDamage) {
    qv_base::expect_survives_damage(powerplay_file(), [](auto bytes) { return collision::powerplay_parts(bytes); });
}

}  // namespace
