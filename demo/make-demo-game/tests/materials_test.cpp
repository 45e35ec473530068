/*
 * Proves on a real GPU device that the demo's materials and lights can be used by the engine's
 * renderer. The first test writes a material and a small model to bytes, reads both back and adds
 * them to a scene, once for each look and range. The second takes the light records, translates
 * the shaders of each block and makes a light pass from them. Both get the device from GpuTest.
 */
#include "make-demo-game/content/materials.hpp"

#include <gmock/gmock.h>

#include "make-demo-game/content/content.hpp"
#include "qv-base/hashes.hpp"
#include "qv-gpu/tests/gpu_fixture.hpp"
#include "qv-scene/lighting.hpp"
#include "qv-scene/scene.hpp"

namespace demo {
namespace {

// Goes through a written archive instead of handing over the entries, so the library is read the
// way the engine reads it. An archive that cannot be opened throws from value().
qv_materials::Library library_of(const std::vector<ArchiveEntry>& entries) {
    const Bytes archive = archive::write(entries);
    return qv_materials::Library::from_ark(qv_assets::ark::MemArk::create(archive).value());
}

using DemoMaterials = GpuTest;

// Every look at every distance: its shaders are translated, the GPU takes them, and its passes are known.
TEST_F(DemoMaterials, AreDrawnInEveryLook) {
    // Counts on sun_glare being the last look and on values without gaps; a look added after it
    // would not be drawn here.
    for (int look = 0; look <= static_cast<int>(Look::sun_glare); ++look) {
        for (const auto range : {shaders::Range::always, shaders::Range::middle, shaders::Range::near}) {
            const SceneMaterial material = {"thing", static_cast<Look>(look), range};
            const auto library = library_of(material_records({material}));
            EXPECT_TRUE(library.errors.empty());
            ModelPart part = part_in(material);
            // Gives the part some geometry, since a part starts here with none added by the test.
            part.patch({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
            const Bytes entry = models::write({part});
            const auto model = qv_assets::model::Model::parse(entry).value();

            qv_scene::Scene scene(device);
            // The comparison uses the order of the enum: reflected_place and the looks after it
            // are drawn with the scene's reflection on.
            scene.reflection = material.look >= Look::reflected_place;
            const qv_materials::Library* const libraries[] = {&library};
            const auto report =
                scene.add_model_textured({.model = model,
                                          .data = std::span(entry).subspan(model.stream_loc(entry).offset),
                                          .libraries = libraries});
            // One draw for the material itself and one for each further pass, so a part with two
            // further passes must report 3.
            EXPECT_EQ(report.drawn, 1 + part.further_passes.size()) << "look " << look;
            EXPECT_THAT(report.failures, testing::IsEmpty()) << "look " << look;
            EXPECT_EQ(report.inputs, 0u) << "look " << look;
        }
    }
}

TEST_F(DemoMaterials, AreLitByEachFormOfTheLight) {
    const ArchiveEntry record = light_records();
    // Entries are found by the hash of their path, so a renamed record would no longer be found
    // under this number.
    EXPECT_EQ(archive::path_hash(record.path), 0x26F00709u);
    const auto lights = qv_materials::cxf::Cxf::parse(record.contents).value();
    std::vector<std::string> names;
    qv_scene::ShaderCache shaders;
    for (const auto& block : lights.blocks) {
        names.push_back(block.name);
        const auto vertex = shaders.vertex(device, lights.code(block.vertex));
        const auto pixel = shaders.pixel(device, lights.code(block.pixel), {});
        ASSERT_TRUE(vertex) << vertex.error().message;
        ASSERT_TRUE(pixel) << pixel.error().message;
        EXPECT_TRUE((*pixel)->info().writes_depth);  // what is drawn after the light needs it
        const auto light = qv_scene::LightPass::create(device, *vertex, *pixel);
        EXPECT_TRUE(light) << light.error().message;
    }
    // The blocks may come in another order, but a missing, additional or repeated name fails.
    EXPECT_THAT(names, testing::UnorderedElementsAre("0x83866436", "0xf7902e33", "0xff0e4b65", "0x6ad80284"));
}

}  // namespace
}  // namespace demo
