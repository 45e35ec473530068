/*
 * Opens the demo game's archives as the engine would and checks that what they hold fits together:
 * models find their materials, materials their shaders and textures, and collision covers the
 * ground. The DemoGame helper writes the archives once when it is constructed, and its two readers
 * give out a whole archive or the bytes of one file. The tests parse those bytes with the engine's
 * own readers, so they cover the written formats as well as the content. Each test makes its own
 * DemoGame and shares nothing with the others but the level's name.
 */
#include <gmock/gmock.h>

#include "hkx/reflect.hpp"
#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/track.hpp"
#include "qv-assets/bcdecode.hpp"
#include "qv-assets/level.hpp"
#include "qv-assets/mesh.hpp"
#include "qv-level/collision.hpp"
#include "qv-materials/library.hpp"
#include "writers/archive.hpp"
#include "writers/models.hpp"

namespace {

using demo::Bytes;
using qv_assets::ark::MemArk;
using qv_assets::level::Manifest;

// The demo game's archives, as the engine opens them.
class DemoGame {
public:
    DemoGame() {
        demo::Game game;
        // Writing waits until the last function has run, because an archive's bytes are fixed once
        // written and several functions may add to the same one.
        for (const auto add :
             {demo::add_collision, demo::add_textures, demo::add_materials, demo::add_models, demo::add_car_looks,
              demo::add_liveries, demo::add_trucks, demo::add_sky, demo::add_scenery})
            add(game);
        for (const auto& [path, entries] : game.archives) archives_[path] = demo::archive::write(entries);
    }

    // Opens the archive afresh on each call. A path that the game does not have throws
    // std::out_of_range from at().
    MemArk archive(const std::string& path) const { return *MemArk::create(archives_.at(path)); }

    // Looks the entry up by the hash of its path. A missing entry and a failed read both give
    // empty bytes, so it is the caller's parse that shows the fault. The bytes are returned by
    // value and outlive the temporary DemoGame on which some tests call this.
    Bytes file(const std::string& archive_path, const std::string& path) const {
        const MemArk ark = archive(archive_path);
        const auto* entry = qv_assets::ark::find(ark.entries(), demo::archive::path_hash(path));
        return entry ? ark.read(*entry).value_or(Bytes()) : Bytes();
    }

private:
    std::map<std::string, Bytes> archives_;
};

const std::string level = demo::first_level;

TEST(DemoGame, HasMaterialsAndTexturesForAllItsModels) {
    const DemoGame game;
    const MemArk level_archive = game.archive(demo::level_archive(level));
    const MemArk resident = game.archive(demo::resident_archive);
    // The sectors' manifest is built from three different archives, while the two after it pass
    // one archive for all three places.
    const auto sectors = Manifest::build(level_archive, game.archive(demo::static_sector_archive(level)),
                                         game.archive(demo::stream_sector_archive(level)));
    const auto other_models = Manifest::build(level_archive, level_archive, level_archive);
    const auto cars = Manifest::build(resident, resident, resident);
    const auto level_materials = qv_materials::Library::from_ark(level_archive);
    const auto car_materials = qv_materials::Library::from_ark(resident);
    // The cases hold references, so the manifests and libraries above have to live until the loop
    // ends. The numbers are lower bounds: 2 * 16 = 32 for the sectors and 2 * 5 + 4 = 14 for the
    // cars.
    const struct {
        const Manifest& manifest;
        const qv_materials::Library& materials;
        std::size_t models;
    } cases[] = {
        {sectors, level_materials, 2 * 16}, {other_models, level_materials, 6}, {cars, car_materials, 2 * 5 + 4}};
    for (const auto& [manifest, materials, model_count] : cases) {
        // Samplers name their textures by identifier, so the identifiers are gathered first and
        // each sampler below is a simple lookup.
        std::set<std::uint32_t> textures;
        for (const auto& texture : manifest.textures) textures.insert(texture.words.identifier);
        EXPECT_GE(manifest.models.size(), model_count);
        for (const auto& model : manifest.models) {
            EXPECT_NE(model.location.where, qv_assets::model::StreamLocation::Where::Unknown);
            for (const std::uint32_t hash : model.materials) {
                const auto* material = materials.record(hash);
                // Ends the test when the record is missing, since the lines below read through the
                // pointer.
                ASSERT_TRUE(material) << "model " << model.hash << " wants " << hash;
                EXPECT_TRUE(materials.shader(material->shader, 0)) << material->name;
                for (const auto& sampler : material->samplers)
                    EXPECT_TRUE(textures.contains(sampler.texture)) << material->name;
            }
        }
    }
    // These are asked of the sectors alone, the one manifest here whose parts come from separate
    // archives.
    EXPECT_TRUE(sectors.failures.empty());
    EXPECT_TRUE(sectors.stray.empty());
    EXPECT_FALSE(sectors.halves_mismatch);
}

// What is less than half covered is a hole: a thin trunk would leave the crown in the air.
TEST(DemoGame, HasTreesThatStandOnTheirTrunksFromAnyDistance) {
    const Bytes file = DemoGame().file(demo::level_archive(level), level + ".textures");
    const auto container = qv_assets::texture::Sxet::parse(file);
    ASSERT_TRUE(container);
    // The projection compares the second half of each pair, the name. The position found is also
    // the number of the picture that is passed to dds below.
    const auto tree = std::ranges::find(container->names, "tree", &std::pair<std::uint32_t, std::string>::second);
    ASSERT_NE(tree, container->names.end());
    const auto image = container->dds(file, static_cast<std::size_t>(tree - container->names.begin()));
    ASSERT_TRUE(image);
    // Counts along with the mips, so that each size is decoded from its own subresource.
    std::uint32_t number = 0;
    for (const auto& mip : image->mips()) {
        const auto pixels =
            qv_assets::bcdecode::decode(image->format, mip.width, mip.height, *image->subresource(0, number++));
        ASSERT_TRUE(pixels);
        // The first pixel of the bottom row. Pixels take four bytes with alpha as the last, so in
        // an 8 by 8 mip the row starts at pixel 56 and its first alpha is byte 227.
        const std::size_t lowest_row = std::size_t{mip.height - 1} * mip.width;
        std::uint32_t solid = 0;
        for (std::size_t x = 0; x < mip.width; ++x) solid += (*pixels)[(lowest_row + x) * 4 + 3] >= 128;
        EXPECT_GT(solid, 0u) << mip.width;
        // At most an eighth of the width may be solid, which is 8 pixels of 64. Below a width of 8
        // the division gives 0, and the maximum still allows the one pixel that the line above
        // demands.
        EXPECT_LE(solid, std::max(1u, mip.width / 8)) << mip.width;
    }
}

TEST(DemoGame, HasAFloorWithoutGaps) {
    const Bytes file = DemoGame().file(demo::level_archive(level), "physics/" + level + ".hkcoll");
    const auto pack = hkx::Packfile::parse(file);
    ASSERT_TRUE(pack) << pack.error().text();
    const auto reflection = hkx::reflect::Reflection::from_packfile(*pack);
    ASSERT_TRUE(reflection);
    double area = 0;  // m², as a map shows it
    for (const hkx::Object& object : pack->objects) {
        if (object.class_name != "HavokMaterialExport") continue;
        const auto part = reflection->decode_object(*pack, object);
        ASSERT_TRUE(part) << part.error().text();
        constexpr int floor_parts = 3;  // for its three materials; walls come behind them
        // A part without an index counts as 0 and so as floor. Parts from 3 on are walls and would
        // spoil the sum.
        if (part->integer("SubpartIndex").value_or(0) >= floor_parts) continue;
        const auto& vertices = *part->array("Vertices");
        const auto indices = part->array("Indices")->integers();
        // Three indices make a triangle; the bound stops before an incomplete one at the end.
        for (std::size_t i = 0; i + 2 < indices.size(); i += 3) {
            const auto corner = [&](std::size_t k) {
                return vertices.floats(static_cast<std::size_t>(indices[i + k]));
            };
            const auto a = corner(0), b = corner(1), c = corner(2);
            // The upward part of the cross product of two edges, which is twice the area seen from
            // above. With a at the origin, b one metre along z and c one metre along x it is 1 * 1
            // - 0 * 0 = 1, so the triangle has 0.5 m². Swapping b and c gives -1, a triangle that
            // faces down. Height does not enter, so a slope counts with its footprint.
            const double doubled = (b[2] - a[2]) * (c[0] - a[0]) - (b[0] - a[0]) * (c[2] - a[2]);
            EXPECT_GT(doubled, 0) << "triangle " << i / 3 << " faces down";
            area += doubled / 2;
        }
    }
    // A gap makes the sum smaller than the square of the ground and an overlap makes it larger;
    // half a square metre is left for rounding.
    EXPECT_NEAR(area, std::pow(demo::ground_size, 2), 0.5);
}

TEST(DemoGame, HasObstaclesPropsAndRespotBoxes) {
    const DemoGame game;
    const std::string archive = demo::level_archive(level);
    const auto obstacles = qv_level::collision::world_mesh(game.file(archive, "subtracks/a/tl.hkcoll"));
    // Two things are asked here: that the file could be read, and that there was a mesh in it.
    ASSERT_TRUE(obstacles && *obstacles);
    EXPECT_EQ((*obstacles)->subparts, 4u) << "the ramp and the wall on the yard, the barrier and the air above it";
    const auto boxes = qv_level::collision::respot_boxes(game.file(archive, "physics/" + level + ".hkrbxs"));
    ASSERT_TRUE(boxes) << boxes.error().text();
    EXPECT_EQ(boxes->size(), 4u);
    EXPECT_EQ(boxes->front().body.shape_class, "hkpBoxShape");
    const auto props = qv_level::collision::summarize(game.file(archive, "subtracks/a/" + level + ".hkrbs"));
    ASSERT_TRUE(props);
    EXPECT_EQ(props->class_counts.at("hkpRigidBody"), 6u);
}

}  // namespace
