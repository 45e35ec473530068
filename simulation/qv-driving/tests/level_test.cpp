/*
 * Builds levels from files that the demo game's writers make in memory, and checks the meshes,
 * props, materials and statistics that come out. Mesh files go through mesh::parse and then
 * to_surface, which can keep just a region; files of bodies go through props::parse_bodies.
 * level::build accepts both kinds and makes the world that the tests cast rays into or step.
 * Helpers write small files with chosen faults, for which the tests expect an error or a body
 * without a shape.
 */
#include "qv-driving/level.hpp"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/ground.hpp"
#include "make-demo-game/content/town.hpp"
#include "qv-base/testing/damage.hpp"
#include "qv-driving/mesh.hpp"
#include "qv-driving/props.hpp"
#include "writers/havok.hpp"
#include "writers/level_collision.hpp"

namespace qv_driving {
namespace {

using demo::Bytes;
using demo::CollisionSubpart;
using demo::Havok;
using demo::HavokValue;
using demo::Struct;
using qv_math::Aabb;
using qv_math::V3;
using testing::ElementsAre;
using testing::Pair;

// Looks the path up in the first level's archive. A missing path marks the test as failed but does
// not stop it: the caller goes on with an empty file.
Bytes demo_file(const std::string& path) {
    demo::Game game;
    demo::add_collision(game);
    for (const demo::ArchiveEntry& entry : game.archives[demo::level_archive(demo::first_level)]) {
        if (entry.path == path) return entry.contents;
    }
    ADD_FAILURE() << "the demo game has no " << path;
    return {};
}

TEST(Level, IsBuiltFromTheDemoGame) {
    const std::string name = demo::first_level;
    const Bytes ground = demo_file("physics/" + name + ".hkcoll");
    const Bytes obstacles = demo_file("subtracks/a/tl.hkcoll");
    const Bytes bodies = demo_file("subtracks/a/" + name + ".hkrbs");
    const auto level = level::build({.meshes = {ground, obstacles}, .props = {bodies}});
    ASSERT_TRUE(level) << level.error();
    EXPECT_EQ(level->meshes.size(), 2u);
    EXPECT_GT(level->stats.triangles, demo::ground().pieces.size());
    EXPECT_EQ(level->props.size(), 5u);
    EXPECT_EQ(level->stats.dynamic_props, 3u);  // not the gate, which nothing can push
    // A shape of an unknown class does not fail the build. It is counted under its class name.
    EXPECT_THAT(level->stats.skipped_shapes, ElementsAre(Pair("demoClothShape", 1)));

    const auto material_at = [&](float x, float z) {
        // The ray drops from 10 to -10 at the given x and z, and the body and shape key of the hit
        // select the material. A miss gives 0, which differs from each type expected below.
        const auto hit = level->world.cast_ray({x, 10, z}, {x, -10, z}, qv_physics::layer::ground_probe);
        return hit ? level->materials.material_type(hit->body, hit->key) : 0;
    };
    const demo::Point start = demo::near_start(0, 0);
    EXPECT_EQ(material_at(start[0], start[2]), 1u) << "road";
    EXPECT_EQ(material_at(290, 290), 10u) << "earth";
    EXPECT_EQ(material_at(-10, 60), 25u) << "the bollard";
    const demo::Point house = demo::buildings().front().foot;
    // The ray runs level, 2 above the house's foot, and ends right over the foot after 50 along z,
    // so it has to meet the wall on that side.
    const auto wall =
        level->world.cast_ray({house[0], house[1] + 2, house[2] - 50}, {house[0], house[1] + 2, house[2]}, 8);
    EXPECT_TRUE(wall) << "a house";
}

// Two squares of 20 m side by side along x, one of road and one of verge.
std::vector<CollisionSubpart> two_squares() {
    // The road keeps the defaults of CollisionSubpart, which come back below as material 1 and
    // filter 9.
    CollisionSubpart road, verge = {.material = 13, .filter_info = 12};
    // A corner, two sides and the number of cells along each side. Each square gets 2 by 2 cells
    // of 10 m with two triangles each, which makes 8 triangles on 9 vertices.
    road.grid({0, 0, 0}, {0, 0, 20}, {20, 0, 0}, 2);
    verge.grid({20, 0, 0}, {0, 0, 20}, {20, 0, 0}, 2);
    return {road, verge};
}

TEST(LevelMesh, LeavesOutWhatLiesOutsideARegion) {
    const auto pack = mesh::parse(demo::level_collision(two_squares()));
    ASSERT_TRUE(pack && *pack);
    EXPECT_EQ((*pack)->name, "level");
    EXPECT_EQ((*pack)->friction, 0.5f);
    EXPECT_EQ((*pack)->subparts[0].listed.triangles, 8);
    EXPECT_EQ((*pack)->subparts[0].listed.vertices, 9);

    // The region touches the road cell from x = 10 to 20 and the verge cell from 20 to 30, both
    // from z = 0 to 10. Triangles are kept whole and not clipped, so the box of the result is
    // larger than the region.
    const auto surface = (*pack)->to_surface(Aabb{{15, -1, 1}, {25, 1, 9}});
    ASSERT_TRUE(surface);  // one cell of each square, without the vertices of the others
    EXPECT_THAT(surface->materials, ElementsAre(1, 1, 13, 13));
    EXPECT_THAT(surface->mesh->tri_filter, ElementsAre(9, 9, 12, 12));
    // Four corners for each cell. The two at x = 20 are there twice, because the subparts do not
    // share vertices.
    EXPECT_EQ(surface->mesh->vertices.size(), 8u);
    EXPECT_EQ(surface->mesh->bvh.nodes.front().box, (Aabb{{10, 0, 0}, {30, 0, 10}}));

    EXPECT_FALSE((*pack)->to_surface(Aabb{{0, 1, 0}, {40, 2, 20}})) << "above everything";
    const Bytes file = demo::level_collision(two_squares());
    // The region begins at x = 50 and the squares end at 40. A mesh with nothing left is dropped,
    // and the build still succeeds.
    const auto level = level::build({.meshes = {file}}, Aabb{{50, 0, 0}, {60, 0, 0}});
    ASSERT_TRUE(level);
    EXPECT_TRUE(level->meshes.empty());
}

// The number of subparts and the exports are written just as given, with no check that they agree,
// so that a test can make them contradict each other.
Bytes mesh_file(std::size_t subparts, const std::vector<Struct>& exports, bool with_classes = true) {
    Havok pack(demo::havok_physics_classes());
    pack.add("hkpExtendedMeshShape", {{"trianglesSubparts", HavokValue::List(subparts, Struct())}});
    for (const Struct& values : exports) pack.add("HavokMaterialExport", values);
    return pack.write({.with_classes = with_classes});
}

// Each vertex takes four floats, so the twelve make three: the origin, one at z = size and one at
// x = size. Valid indices therefore run from 0 to 2, but any others are written too.
Struct triangle_export(int subpart, std::vector<std::uint32_t> indices, float size = 1) {
    const std::vector<float> vertices = {0, 0, 0, 0, 0, 0, size, 0, size, 0, 0, 0};
    return {{"SubpartIndex", subpart}, {"Vertices", vertices}, {"Indices", std::move(indices)}};
}

TEST(LevelMesh, SaysWhatIsWrongWithAFile) {
    struct Case {
        const char* error;
        Bytes file;
    };
    const float infinity = std::numeric_limits<float>::infinity();
    // Two subparts with an export for index 1 leave subpart 0 without one. With a single subpart,
    // both 1 and -1 are out of range. Index 3 is past the three vertices, and two indices do not
    // fill a triangle. An infinite coordinate is refused as well.
    const Case cases[] = {
        {"not a Havok packfile", {1, 2, 3}},
        {"no reflection data", mesh_file(1, {triangle_export(0, {0, 1, 2})}, false)},
        {"subpart without material export", mesh_file(2, {triangle_export(1, {0, 1, 2})})},
        {"subpart index out of range", mesh_file(1, {triangle_export(1, {0, 1, 2})})},
        {"subpart index out of range", mesh_file(1, {triangle_export(-1, {0, 1, 2})})},
        {"indices do not describe triangles of the vertex list", mesh_file(1, {triangle_export(0, {0, 1, 3})})},
        {"indices do not describe triangles of the vertex list", mesh_file(1, {triangle_export(0, {0, 1})})},
        {"vertex is not a vector4", mesh_file(1, {triangle_export(0, {0, 1, 2}, infinity)})},
    };
    for (const Case& c : cases) {
        const auto level = level::build({.meshes = {c.file}});
        ASSERT_FALSE(level) << c.error;
        EXPECT_EQ(level.error(), c.error);
    }
}

TEST(LevelMesh, TakesTheLastExportOfASubpart) {
    // Both exports name subpart 0 and the first has no triangles, so a count of 1 shows that the
    // second took its place.
    const auto pack = mesh::parse(mesh_file(1, {triangle_export(0, {}), triangle_export(0, {0, 1, 2})}));
    ASSERT_TRUE(pack && *pack);
    EXPECT_EQ((*pack)->subparts.at(0).triangles.size(), 1u);
}

TEST(LevelMesh, MayBeManySmallSubpartsOfOneBody) {
    constexpr std::size_t subparts = 1000;
    Havok pack(demo::havok_physics_classes(200));
    pack.add("hkpExtendedMeshShape", {{"trianglesSubparts", HavokValue::List(subparts, Struct())}});
    const auto body = pack.add("hkpRigidBody", {{"material", Struct{{"friction", 0.75f}}}});
    for (std::size_t i = 0; i < subparts; ++i) {
        Struct values = triangle_export(static_cast<int>(i), {0, 1, 2});
        // triangle_export names no body, so the link is added here. All the exports point to the
        // one body, whose material gives the mesh its friction.
        values.fields.push_back({"rigidBody", body});
        pack.add("HavokMaterialExport", values);
    }
    const auto mesh = mesh::parse(pack.write());
    ASSERT_TRUE(mesh) << mesh.error();
    EXPECT_EQ((*mesh)->friction, 0.75f);
}

TEST(LevelProps, StandWhereTheFilePutsThem) {
    const demo::Prop turned = {.name = "crate",
                               .shape = demo::BoxProp{{1, 2, 3}},
                               .position = {4, 5, 6},
                               .motion = demo::PropMotion::loose,
                               .mass = 20,
                               .axes = {{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}}};
    const auto bodies = props::parse_bodies(demo::rigid_bodies({turned}));
    ASSERT_TRUE(bodies) << bodies.error();
    const PropBody& crate = bodies->at(0);
    EXPECT_EQ(crate.name, "crate");
    EXPECT_NEAR(crate.mass, 20, 1e-4f);
    // The axes send x to -z and z to x, so (1, 2, 3) turns into (3, 2, -1). Adding the position
    // (4, 5, 6) gives (7, 7, 5).
    const V3 corner = crate.transform.apply({1, 2, 3});
    EXPECT_NEAR(corner.x, 4 + 3, 1e-5f);
    EXPECT_NEAR(corner.y, 5 + 2, 1e-5f);
    EXPECT_NEAR(corner.z, 6 - 1, 1e-5f);
}

TEST(LevelProps, HaveTheShapeOfTheFile) {
    struct Case {
        const char* name;
        decltype(demo::Prop::shape) shape;
        // Left empty where the body is expected to end up without a shape.
        std::optional<V3> half_extents;  // of the box round the shape
    };
    const std::vector<demo::Point> tetrahedron = {{0, 0, 0}, {2, 0, 0}, {0, 4, 0}, {0, 0, 6}};
    std::vector<demo::Point> lattice;
    // Fills a lattice of 10 by 10 by 10 points: i = 123 gives (3, 2, 1). Coordinates run from 0 to
    // 9, hence the half extents of 4.5 below.
    for (int i = 0; i < 1000; ++i)
        lattice.push_back({static_cast<float>(i % 10), static_cast<float>(i / 10 % 10), static_cast<float>(i / 100)});
    // A box may be flat in one direction but not in two, while a convex shape whose points all lie
    // in one plane is dropped. The tetrahedron spans 2, 4 and 6, which halves to 1, 2 and 3.
    const Case cases[] = {
        {"box", demo::BoxProp{{1, 2, 3}}, V3{1, 2, 3}},
        {"cylinder", demo::CylinderProp{2, 0.5f}, V3{0.5f, 2, 0.5f}},
        {"convex", demo::ConvexProp{tetrahedron}, V3{1, 2, 3}},
        {"convex of 1,000 points", demo::ConvexProp{lattice}, V3{4.5f, 4.5f, 4.5f}},
        {"flat convex", demo::ConvexProp{{{0, 0, 0}, {2, 0, 0}, {0, 4, 0}, {2, 4, 0}}}, {}},
        {"box without depth", demo::BoxProp{{1, 2, 0}}, V3{1, 2, 0}},
        {"box that is a line", demo::BoxProp{{0, 2, 0}}, {}},
        {"unknown", demo::UnknownProp{"demoClothShape"}, {}},
    };
    for (const Case& c : cases) {
        const auto bodies = props::parse_bodies(demo::rigid_bodies({{.name = c.name, .shape = c.shape}}));
        ASSERT_TRUE(bodies) << c.name << ": " << bodies.error();
        const auto& shape = bodies->at(0).shape;
        // A shape that cannot be used does not fail the file: the body is still listed, with no
        // shape.
        ASSERT_EQ(shape.has_value(), c.half_extents.has_value()) << c.name;
        if (!shape) continue;
        EXPECT_EQ(shape->local_aabb().half_extents(), *c.half_extents) << c.name;
    }
}

// Each edge of one is held against each of another that it touches: a heap of them would stop the race for seconds.
TEST(LevelProps, RoundOnesKeepFewEdges) {
    for (const int corners : {120, 600}) {
        std::vector<demo::Point> ball;
        // Winds the points round a unit sphere, 2.4 radians apart, with heights in even steps. For
        // 120 corners they go from 119/120 down to -119/120; the half step at each end keeps the
        // radius above 0, so no point sits on a pole.
        for (int i = 0; i < corners; ++i) {
            const float angle = 2.4f * static_cast<float>(i);
            const float height = 1 - (2 * static_cast<float>(i) + 1) / static_cast<float>(corners);
            const float radius = std::sqrt(1 - height * height);
            ball.push_back({radius * std::cos(angle), height, radius * std::sin(angle)});
        }
        const auto bodies =
            props::parse_bodies(demo::rigid_bodies({{.name = "ball", .shape = demo::ConvexProp{ball}}}));
        ASSERT_TRUE(bodies && bodies->at(0).shape) << corners;
        const auto& shape = std::get<qv_physics::Convex>(bodies->at(0).shape->form);
        EXPECT_LE(shape->unlike_edges.size(), 96u) << corners;
        const V3 half = shape->aabb().half_extents();
        // The few edges must not come from a shrunken ball: its half extents have to stay near the
        // sphere's 1.
        EXPECT_GT(std::min({half.x, half.y, half.z}), 0.9f) << corners;
    }
}

// Bodies that share one shape, which carries its triangles itself.
Bytes storage_mesh_file(std::vector<std::uint32_t> indices, std::size_t triangle_count, int bodies = 1) {
    Havok pack(demo::havok_physics_classes());
    // Three vertices of four floats each: the origin, one at z = 2 and one at x = 2.
    const std::vector<float> vertices = {0, 0, 0, 0, 0, 0, 2, 0, 2, 0, 0, 0};
    // Each triangle takes four entries of indices16, its three corners and a 0. The number of
    // triangles is stored apart from them, so a test can claim more than the indices hold.
    const auto storage =
        pack.add("hkpStorageExtendedMeshShapeMeshSubpartStorage", {{"vertices", vertices}, {"indices16", indices}});
    // The scaling stretches x alone, so the vertex at x = 2 ends up at 6.
    const auto mesh = pack.add("hkpStorageExtendedMeshShape",
                               {{"scaling", {3.f, 1.f, 1.f}},
                                {"trianglesSubparts", HavokValue::List{Struct{{"numTriangleShapes", triangle_count}}}},
                                {"meshstorage", HavokValue::List{storage}}});
    // A body points to the tree, the tree to the mesh and the mesh to its storage. They are added
    // from the inside out, because each needs what add returned for the one before.
    const auto tree = pack.add(props::mesh_class, {{"child", Struct{{"childShape", mesh}}}});
    const HavokValue unturned = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    for (int i = 0; i < bodies; ++i) {
        pack.add("hkpRigidBody", {{"collidable", Struct{{"shape", tree}}},
                                  {"motion", Struct{{"motionState", Struct{{"transform", unturned}}}}}});
    }
    return pack.write();
}

TEST(LevelProps, HaveTrianglesOnlyWhereTheyAreWanted) {
    const Bytes file = storage_mesh_file({0, 1, 2, 0}, 1);
    const auto with_mesh = props::parse_bodies_meshes(file);
    ASSERT_TRUE(with_mesh) << with_mesh.error();
    ASSERT_TRUE(with_mesh->at(0).shape);
    EXPECT_EQ(with_mesh->at(0).shape->local_aabb().max, (V3{6, 0, 2}));

    // The level's own meshes hold its triangles.
    const auto level = level::build({.props = {file}});
    ASSERT_TRUE(level) << level.error();
    // The body is left out without being counted as a skipped shape, unlike one of an unknown
    // class.
    EXPECT_TRUE(level->props.empty());
    EXPECT_TRUE(level->stats.skipped_shapes.empty());

    // Two triangles would need eight indices and there are four. The file is still read, and just
    // the shape is missing.
    EXPECT_FALSE(props::parse_bodies_meshes(storage_mesh_file({0, 1, 2, 0}, 2))->at(0).shape) << "too few indices";
    // Index 3 is one past the last of the three vertices.
    EXPECT_FALSE(props::parse_bodies_meshes(storage_mesh_file({0, 1, 3, 0}, 1))->at(0).shape) << "no such vertex";
}

TEST(LevelProps, MayAllShareOneLargeShape) {
    // The file holds 5,000 triangles once, but counting them anew for each of the 100 bodies would
    // make 500,000. Sharing must not cost any body its shape.
    constexpr std::size_t triangles = 5000;
    std::vector<std::uint32_t> indices;
    for (std::size_t i = 0; i < triangles; ++i) indices.insert(indices.end(), {0, 1, 2, 0});
    const auto bodies = props::parse_bodies_meshes(storage_mesh_file(indices, triangles, 100));
    ASSERT_TRUE(bodies) << bodies.error();
    for (const PropBody& body : *bodies) ASSERT_TRUE(body.shape);
}

// Whatever a file says, the world that is built from it can be stepped.
TEST(Level, SurvivesDamagedFiles) {
    // A damaged value may get past the parser and show only when bodies move, so a level that was
    // built is also stepped. A refused file gives false and is not stepped.
    const auto builds = [](const LevelFiles& files) {
        auto level = level::build(files);
        if (level) level->world.step();
        return level.has_value();
    };
    qv_base::expect_survives_damage(demo::level_collision(two_squares()),
                                    [&](auto file) { return builds({.meshes = {file}}); });
    const demo::ConvexProp cone = {{{-1, 0, -1}, {1, 0, -1}, {1, 0, 1}, {-1, 0, 1}, {0, 2, 0}}};
    // The cone's base is at its own y = 0, and its position lifts it by 1, the half height of the
    // crate.
    const std::vector<demo::Prop> bodies = {
        {.name = "crate", .shape = demo::BoxProp{{1, 1, 1}}, .motion = demo::PropMotion::loose, .mass = 20},
        {.name = "cone", .shape = cone, .position = {0, 1, 0}, .motion = demo::PropMotion::loose, .mass = 3}};
    qv_base::expect_survives_damage(demo::rigid_bodies(bodies), [&](auto file) { return builds({.props = {file}}); });
    // This file is only parsed, because level::build leaves such meshes out and its triangles
    // would not reach the world.
    qv_base::expect_survives_damage(storage_mesh_file({0, 1, 2, 0}, 1),
                                    [](auto file) { return props::parse_bodies_meshes(file).has_value(); });
}

}  // namespace
}  // namespace qv_driving
