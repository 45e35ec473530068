#include <gmock/gmock.h>

#include "hkx/reflect.hpp"
#include "make-demo-game/content/content.hpp"
#include "qv-assets/level.hpp"
#include "qv-assets/mesh.hpp"
#include "qv-level/collision.hpp"
#include "writers/archive.hpp"
#include "writers/models.hpp"

namespace {

using demo::Bytes;
using qv_assets::ark::MemArk;

// The demo game's archives, as the engine opens them.
class DemoGame {
public:
    DemoGame() {
        demo::Game game;
        for (const auto add : {demo::add_collision, demo::add_textures, demo::add_models, demo::add_scenery}) add(game);
        for (const auto& [path, entries] : game.archives) archives_[path] = demo::archive::write(entries);
    }

    MemArk archive(const std::string& path) const { return *MemArk::create(archives_.at(path)); }

    Bytes file(const std::string& archive_path, const std::string& path) const {
        const MemArk ark = archive(archive_path);
        const auto* entry = qv_assets::ark::find(ark.entries(), demo::archive::path_hash(path));
        return entry ? ark.read(*entry).value_or(Bytes()) : Bytes();
    }

private:
    std::map<std::string, Bytes> archives_;
};

const std::string level = demo::first_level;

TEST(DemoGame, HasATextureForEveryMaterial) {
    const DemoGame game;
    const auto level_parts = qv_assets::level::Manifest::build(game.archive(demo::level_archive(level)),
                                                               game.archive(demo::static_sector_archive(level)),
                                                               game.archive(demo::stream_sector_archive(level)));
    const MemArk resident = game.archive(demo::resident_archive);
    const auto car_parts = qv_assets::level::Manifest::build(resident, resident, resident);
    for (const auto* parts : {&level_parts, &car_parts}) {
        std::set<std::uint32_t> painted;
        for (const auto& texture : parts->textures) painted.insert(texture.words.identifier);
        EXPECT_GE(parts->models.size(), 2u);
        for (const auto& model : parts->models) {
            EXPECT_NE(model.location.where, qv_assets::model::StreamLocation::Where::Unknown);
            EXPECT_TRUE(std::ranges::includes(painted, model.materials));
        }
    }
    EXPECT_TRUE(level_parts.failures.empty());
    EXPECT_TRUE(level_parts.stray.empty());
    EXPECT_FALSE(level_parts.halves_mismatch);
}

TEST(DemoGame, HasAFloorThatFacesUp) {
    const Bytes file = DemoGame().file(demo::level_archive(level), "physics/" + level + ".hkcoll");
    const auto pack = hkx::Packfile::parse(file);
    ASSERT_TRUE(pack) << pack.error().text();
    const auto reflection = hkx::reflect::Reflection::from_packfile(*pack);
    ASSERT_TRUE(reflection);
    std::size_t triangles = 0;
    for (const hkx::Object& object : pack->objects) {
        if (object.class_name != "HavokMaterialExport") continue;
        const auto part = reflection->decode_object(*pack, object);
        ASSERT_TRUE(part) << part.error().text();
        const auto& vertices = *part->array("Vertices");
        const auto indices = part->array("Indices")->integers();
        for (std::size_t i = 0; i + 2 < indices.size(); i += 3, ++triangles) {
            const auto corner = [&](std::size_t k) {
                return vertices.floats(static_cast<std::size_t>(indices[i + k]));
            };
            const auto a = corner(0), b = corner(1), c = corner(2);
            ASSERT_GT((b[2] - a[2]) * (c[0] - a[0]) - (b[0] - a[0]) * (c[2] - a[2]), 0) << "triangle " << i / 3;
        }
    }
    EXPECT_EQ(triangles, 2u * 30 * 30 + 2) << "30 cells in each direction, and the sheet on the start grid";
}

TEST(DemoGame, HasObstaclesPropsAndRespotBoxes) {
    const DemoGame game;
    const std::string archive = demo::level_archive(level);
    const auto obstacles = qv_level::collision::world_mesh(game.file(archive, "subtracks/a/tl.hkcoll"));
    ASSERT_TRUE(obstacles && *obstacles);
    EXPECT_EQ((*obstacles)->triangles, 12u);
    const auto boxes = qv_level::collision::respot_boxes(game.file(archive, "physics/" + level + ".hkrbxs"));
    ASSERT_TRUE(boxes) << boxes.error().text();
    EXPECT_EQ(boxes->size(), 4u);
    EXPECT_EQ(boxes->front().body.shape_class, "hkpBoxShape");
    const auto props = qv_level::collision::summarize(game.file(archive, "subtracks/a/" + level + ".hkrbs"));
    ASSERT_TRUE(props);
    EXPECT_EQ(props->class_counts.at("hkpRigidBody"), 6u);
}

}  // namespace
