/*
 * Runs Scene on the GPU with tiny models and checks reports, counts of draws and the exact colours
 * of a few pixels. The usual path is to fill the library, add parts to a scene, call finish, draw
 * into targets of the test's own and read g_color_0 back. Colours are bytes, so 0.2 shows up as
 * 0.2 * 255 = 51. Where squares lie beside each other, the left of the picture is the side of
 * larger x. The subjects are what blends, what is shared, what is left out, and how damaged
 * models, missing textures and engine constants are treated.
 */
#include <gmock/gmock.h>

#include "qv-base/fatal.hpp"
#include "qv-materials/passes.hpp"
#include "qv-scene/tests/scene_fixture.hpp"

using namespace qv_scene;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr std::uint32_t side = 64;
// The same level in all eight places, so a test need not care which of them applies.
constexpr SectorTag in_sector(std::uint32_t sector, std::uint8_t level) {
    return {sector, {level, level, level, level, level, level, level, level}};
}

}  // namespace

TEST_F(SceneTest, DecalBlendsIntoTheTargetsThatItsPassMayWrite) {
    add_shaders({{"0tinted", plain_vertices, tinted}});
    add_materials({tinted_material("road", {0.2f, 0.4f, 0.8f, 0.8f}), tinted_material("stain", {1, 0, 0, 0.5f})});
    Scene scene(device);
    // The stain is listed first, but Opaque comes before DecalAlphaBlend in the order of passes,
    // so the road is there to blend with. Both lie at the same depth, which the decal has to pass.
    const Report report = add(scene, {square("stain", "decal_alphablend", 0.5f), square("road", "opaque", 0.5f)});
    EXPECT_EQ(report.drawn, 2);
    EXPECT_THAT(report.failures, ElementsAre());
    scene.finish();

    const Targets targets(device, side, side);
    EXPECT_EQ(draw(scene, targets), 2);
    const Texel road = {51, 102, 204, 204};
    // Red is 0.5 * 1 + 0.5 * 0.2 = 0.6, which is 153.
    const Texel stained = {153, 51, 102, 204};  // half of each; alpha belongs to the road
    EXPECT_THAT(texels_of(targets.g_color_0), testing::Each(stained));
    EXPECT_THAT(texels_of(targets.g_color_1), testing::Each(road));
    EXPECT_THAT(texels_of(targets.g_color_2), testing::Each(stained));
}

TEST_F(SceneTest, OneDamagedThingCostsOnlyItself) {
    add_shaders({{"0tinted", plain_vertices, tinted},
                 {"0textured", plain_vertices, textured},
                 {"0lit", plain_vertices, {.assembly = "ps_3_0\ndcl_texcoord v0\nlit r0, v0\nmov oC0, r0"}}});
    add_materials({tinted_material("good", {0, 1, 0, 1}),
                   {.name = "no shader", .shader = "0gone"},
                   {.name = "unknown instruction", .shader = "0lit"},
                   {.name = "broken texture", .shader = "0textured", .textures = {{"tex", "broken"}}}});
    // The header promises 64 by 64 pixels, but only 3 bytes follow.
    loader.files[demo::models::material_hash("broken")] = demo::textures::dds({.width = 64, .height = 64}, {1, 2, 3});

    demo::ModelPart outside = square("good", "opaque", 0.1f);
    outside.indices.back() = 4;  // of vertices 0 to 3
    demo::ModelPart no_triangle = square("good", "opaque", 0.1f);
    no_triangle.indices.pop_back();

    Scene scene(device);
    // What must be left out lies at 0.1, in front of everything, and would cover the picture if it
    // were drawn. The eight parts fall into the counts below: two drawn, two without material or
    // shader, two with bad indices, one without a pass and one whose shader fails.
    const Report report = add(
        scene, {square("good", "opaque", 0.5f, {1, 0, 0}), square("no shader", "opaque", 0.1f),
                square("nowhere", "opaque", 0.1f), square("unknown instruction", "opaque", 0.1f),
                square("broken texture", "opaque", 0.6f), square("good", "no such pass", 0.1f), outside, no_triangle});
    EXPECT_EQ(report.drawn, 2);
    EXPECT_EQ(report.missing_material, 2);
    EXPECT_EQ(report.skipped, 2);
    EXPECT_EQ(report.no_pass, 1);
    EXPECT_THAT(report.failures, ElementsAre("opaque: op:lit"));
    EXPECT_EQ(scene.texture_counts().asked_for, 1);
    EXPECT_EQ(scene.texture_counts().loaded, 0);
    scene.finish();

    const Targets targets(device, 2, 1);
    draw(scene, targets);
    // The good square reaches from x = 0 to 2 and takes the left pixel. Behind it the one with the
    // broken texture is drawn all the same, with white in the texture's place.
    const Texel green = {0, 255, 0, 255}, white = {255, 255, 255, 255};
    EXPECT_THAT(texels_of(targets.g_color_0), ElementsAre(green, white));
}

// The address checks see what is read outside of the model.
TEST_F(SceneTest, ModelsMayBeDamagedAnywhere) {
    add_shaders({{"0tinted", plain_vertices, tinted}});
    add_materials({tinted_material("wall", {1, 1, 1, 1})});
    Scene scene(device);
    demo::Bytes entry = demo::models::write({square("wall", "opaque", 0.5f), square("wall", "shadow_opaque", 0.5f)});
    for (std::uint8_t& byte : entry) {
        const std::uint8_t original = byte;
        // Each byte becomes the least, the greatest and a middle value and one more than it was.
        // The cast lets 0xFF + 1 wrap to 0.
        for (const int value : {0x00, 0x7F, 0xFF, original + 1}) {
            byte = static_cast<std::uint8_t>(value);
            // add_entry throws on what parse refuses, so only entries that pass it go on.
            if (qv_assets::model::Model::parse(entry)) add_entry(scene, entry, in_sector(0, 3));
        }
        byte = original;
    }
    // Shows that many of the damaged entries did get into the scene and that the test does not
    // pass by refusing them all.
    EXPECT_GT(scene.draw_count(), entry.size());
    scene.finish();
    const Targets targets(device, 1, 1);
    draw(scene, targets);
}

// Each of many pieces may say that its indices go on to the end of the data.
TEST_F(SceneTest, BrokenIndicesTakeNoMemory) {
    add_shaders({{"0tinted", plain_vertices, tinted}});
    add_materials({tinted_material("wall", {1, 1, 1, 1})});
    const std::vector<demo::ModelPart> wall = {square("wall", "opaque", 0.5f)};
    const demo::Bytes entry = demo::models::write(std::vector(800, wall.front()));
    auto broken = qv_assets::model::Model::parse(entry).value();
    const auto data = std::span(entry).subspan(broken.stream_loc(entry).offset);
    for (auto& record : broken.index_records) {
        // Three indices of 4 bytes make 12, so this is the largest whole number of triangles in
        // the data. 800 pieces that each took it all would need 800 times the data.
        record = {.count = static_cast<std::uint32_t>(data.size() / 12 * 3), .packed = 2};
    }

    Scene scene(device);
    add(scene, wall);
    const qv_materials::Library* libraries[] = {&library};
    EXPECT_EQ(scene.add_model_textured({.model = broken, .data = data, .libraries = libraries}).skipped, 800);
    // The sound walls before and after the broken model share a buffer only if the skipped pieces
    // have used no space in it.
    add(scene, wall);
    scene.finish();
    const Targets targets(device, 1, 1);
    EXPECT_EQ(draw(scene, targets), 2);
    EXPECT_EQ(scene.stats.vertex_buffers, 1) << "after 64 MB of indices the next buffer begins";
}

// Only then do models need indices of 32 bits.
TEST_F(SceneTest, ModelsMayHaveMoreVerticesThan16BitsCanCount) {
    add_shaders({{"0tinted", plain_vertices, tinted}});
    add_materials({tinted_material("wall", {1, 1, 1, 1})});
    constexpr std::uint32_t vertices = 70000, stride = 12;
    qv_assets::model::Model model = {
        .decls = {{.stride = stride, .elements = {{.type = 2}}}},
        .node_positions = {0},
        .nodes = {{.index_record = 0, .stream_record = 0, .box = {{-1, -1, 0}, {1, 1, 1}}}},
        .index_records = {{.count = 3, .packed = 2}},
        .stream_records = {{.offset = 12, .stride = stride, .vertex_count = vertices}}};
    model.bounds = {{.passes = {{.members = {{.material = demo::models::material_hash("wall")}},
                                 .pass = qv_materials::passes::pass_key("opaque")}}}};
    // Cut to 16 bits, 69998 would be 4462, a vertex left at zero, and the triangle would vanish.
    const std::uint32_t indices[] = {0, vertices - 2, vertices - 1};
    const float first_corner[] = {-1, -1, 0.5f}, last_corners[] = {3, -1, 0.5f, -1, 3, 0.5f};
    // First the three indices in 12 bytes, then the vertices, as the offsets in the records say.
    // Only the first and the last two are filled in; the others stay zero.
    std::vector<std::uint8_t> data(12 + vertices * stride);
    std::memcpy(data.data(), indices, sizeof indices);
    std::memcpy(data.data() + 12, first_corner, sizeof first_corner);
    std::memcpy(data.data() + data.size() - sizeof last_corners, last_corners, sizeof last_corners);

    Scene scene(device);
    const qv_materials::Library* libraries[] = {&library};
    scene.add_model_textured({.model = model, .data = data, .libraries = libraries});
    scene.finish();
    const Targets targets(device, 1, 1);
    EXPECT_EQ(draw(scene, targets), 1);
    EXPECT_THAT(texels_of(targets.g_color_0), ElementsAre(Texel{255, 255, 255, 255}));
}

TEST_F(SceneTest, MaterialsShareWhatTheyHaveInCommon) {
    add_shaders({{"0tinted", plain_vertices, tinted}, {"0textured", plain_vertices, textured}});
    std::vector<demo::Material> materials;
    std::vector<demo::ModelPart> parts;
    for (int i = 0; i < 3; ++i) {
        const std::string name = "painted " + std::to_string(i);
        materials.push_back(tinted_material(name, {static_cast<float>(i), 0, 0, 1}));
        parts.push_back(square(name, "opaque", 0.5f));
        parts.push_back(square(name, "opaque", 0.6f));
        materials.push_back(
            {.name = "sign " + std::to_string(i), .shader = "0textured", .textures = {{"tex", "sign"}}});
        parts.push_back(square(materials.back().name, "opaque", 0.7f));
    }
    add_materials(materials);
    loader.files[demo::models::material_hash("sign")] =
        demo::textures::dds(demo::Picture::paint(4, 4,
                                                 [](auto, auto) {
                                                     return demo::Colour{255, 0, 0, 255};
                                                 }),
                            demo::Pixels::bc1);
    Scene scene(device);
    EXPECT_EQ(add(scene, parts).drawn, 9);
    EXPECT_EQ(scene.pipeline_count(), 2);
    EXPECT_EQ(loader.asked, 1);
    scene.finish();

    const Targets targets(device, 1, 1);
    EXPECT_EQ(draw(scene, targets), 9);
    EXPECT_EQ(scene.stats.draws, 9);
    // The parts alternate between two shaders, so the scene has to sort them: in the order of
    // adding it would change the pipeline six times.
    EXPECT_EQ(scene.stats.pipelines, 2);
    // One for each of the six materials; two squares in the same paint share theirs.
    EXPECT_EQ(scene.stats.bind_groups, 6);
}

TEST_F(SceneTest, NothingIsBuiltForPassesThatAreNeverDrawn) {
    add_shaders({{"0tinted", plain_vertices, tinted}});
    add_materials({tinted_material("road", {1, 1, 1, 1})});
    const auto pipelines = [&](bool draw_pre_zed, bool has_mirrors) {
        Scene scene(device, {.draw_pre_zed = draw_pre_zed});
        // Set before the model is added, since adding decides which pipelines are built.
        scene.has_mirrors = has_mirrors;
        add(scene, {square("road", "opaque", 0.5f), square("road", "pre_zed", 0.5f),
                    square("road", "opaque_reflection", 0.5f), square("road", "alphatest_reflection", 0.5f)});
        return scene.pipeline_count();
    };
    // Of the four parts only the opaque one counts at first, mirrors add the two reflection
    // passes, and draw_pre_zed the last.
    EXPECT_EQ(pipelines(false, false), 1);
    EXPECT_EQ(pipelines(false, true), 3);
    EXPECT_EQ(pipelines(true, true), 4);
}

TEST_F(SceneTest, ScenesShareWhatTheyBuild) {
    add_shaders({{"0tinted", plain_vertices, tinted}});
    add_materials({tinted_material("red", {1, 0, 0, 1})});
    const auto pipelines_built = [] {
        return pipeline::timings()[static_cast<std::size_t>(pipeline::Cost::PipelineCount)];
    };
    const auto built = std::make_shared<PipelineCache>(device);
    // The timings run on from one scene to the next, so only the difference counts.
    const double before = pipelines_built();
    for (int i = 0; i < 2; ++i) {
        // The first scene is gone when the second is made, so the cache alone keeps the pipeline.
        Scene scene(device, {}, built);
        EXPECT_EQ(add(scene, {square("red", "opaque", 0.5f)}).drawn, 1);
        scene.finish();
        const Targets targets(device, 1, 1);
        EXPECT_EQ(draw(scene, targets), 1);
        EXPECT_EQ(texels_of(targets.g_color_0)[0], (Texel{255, 0, 0, 255}));
    }
    EXPECT_EQ(pipelines_built(), before + 1);
}

TEST_F(SceneTest, TexturesComeFromTheMaterialThenFromTheEngine) {
    // One column for each sampler: the material's own texture, one that the engine has by name, one by register, none.
    add_shaders({{"0four",
                  plain_vertices,
                  {.assembly = R"(ps_3_0
        def c0, 4, 1, 2, 3
        dcl_texcoord v0
        dcl_2d s0
        dcl_2d s1
        dcl_2d s2
        dcl_2d s3
        texld r0, v0, s0
        texld r1, v0, s1
        texld r2, v0, s2
        texld r3, v0, s3
        mul r4.x, v0.x, c0.x
        if_ge r4.x, c0.y
         mov r0, r1
        endif
        if_ge r4.x, c0.z
         mov r0, r2
        endif
        if_ge r4.x, c0.w
         mov r0, r3
        endif
        mov oC0, r0)",
                   .constants = {{"own", "s0", 1}, {"named", "s1", 1}, {"other", "s2", 1}, {"nothing", "s3", 1}}}}});
    // The second material names a file that the loader lacks; it must get the engine's texture,
    // like the first one, which names none.
    add_materials({{.name = "four", .shader = "0four", .textures = {{"own", "red"}}},
                   {.name = "missing", .shader = "0four", .textures = {{"own", "red"}, {"named", "gone"}}}});
    loader.files[demo::models::material_hash("red")] =
        demo::textures::dds(demo::Picture::paint(4, 4,
                                                 [](auto, auto) {
                                                     return demo::Colour{255, 0, 0, 255};
                                                 }),
                            demo::Pixels::plain);
    const auto one_texel = [&](std::array<std::uint8_t, 4> colour) {
        const auto texture = device.create_texture({.label = "one texel"});
        device.write_texture(texture, qv_gpu::bytes_of(colour));
        return texture.create_view({});
    };
    Scene scene(device);
    scene.set_named_view("named", one_texel({9, 9, 9, 9}));
    scene.set_named_view("named", one_texel({0, 255, 0, 255}));  // the later one counts
    scene.set_missing_texture(0, {9, 9, 9, 9}, false);
    scene.set_missing_texture(2, {0, 0, 255, 255}, false);
    add(scene, {square("four", "opaque", 0.5f, {1, 0, 0}), square("missing", "opaque", 0.5f, {-1, 0, 0})});
    scene.finish();

    // The square's texture coordinates run up the picture: u grows with y.
    const Targets targets(device, 2, 4);
    draw(scene, targets);
    const Texel red = {255, 0, 0, 255}, green = {0, 255, 0, 255}, blue = {0, 0, 255, 255}, white = {255, 255, 255, 255};
    // The shader takes 4 * u, which from the bottom row up is 0.5, 1.5, 2.5 and 3.5, and so picks
    // s0 to s3. The list begins at the top, where the sampler without any source gives white.
    EXPECT_THAT(texels_of(targets.g_color_0), ElementsAre(white, white, blue, blue, green, green, red, red));

    const std::vector<std::uint8_t> texels(4 * 4 * 4, 128);
    const std::uint32_t key = demo::models::material_hash("red");
    EXPECT_FALSE(scene.overwrite_texture(key, 4, 4, texels)) << "it has mip levels";
    EXPECT_FALSE(scene.overwrite_texture(key + 1, 4, 4, texels));
}

// What a power play carries far away would shake if its place were rounded.
TEST_F(SceneTest, DeformPointsKeepTheirFractionsFarAway) {
    if (!has(device.features(), qv_gpu::Features::Float32Filterable)) GTEST_SKIP() << "this card rounds them";
    // The vertex shader is the plain one with lines added, and the last mov to o1 wins. It hands
    // the w of the only deform point to the pixels, which show its fraction.
    add_shaders({{"0shift",
                  {.assembly = plain_vertices.assembly + R"(
        dcl_2d s0
        def c4, 0.5, 0.5, 0, 0
        texldl r0, c4, s0
        mov o1, r0.w)",
                   .constants = {{"TransViewProj", "c0", 4}, {"bones", "s0", 1}}},
                  {.assembly = R"(ps_3_0
        dcl_texcoord v0
        frc r0, v0
        mov oC0, r0)"}}});
    add_materials({{.name = "shift", .shader = "0shift"}});
    Scene scene(device);
    scene.set_deform_points(std::array{qv_math::V4{}});
    add(scene, {square("shift", "opaque", 0.5f)});
    scene.finish();
    // A half float has steps of 0.25 between 256 and 512 and would make 300.5 of this, with the
    // fraction 0.5. The expected 102 is 0.4 * 255.
    scene.write_deform_points(std::array{qv_math::V4{1, 0, 0, 300.4f}});

    const Targets targets(device, 1, 1);
    draw(scene, targets);
    EXPECT_THAT(texels_of(targets.g_color_0), ElementsAre(Texel{102, 102, 102, 102}));
}

TEST_F(SceneTest, SectorsAreDrawnInTheirLevels) {
    add_shaders({{"0tinted", plain_vertices, tinted}});
    add_materials({tinted_material("wall", {1, 1, 1, 1})});
    Scene scene(device);
    const std::vector<demo::ModelPart> wall = {square("wall", "opaque", 0.5f)};
    add(scene, wall);
    for (const std::uint8_t level : {1, 2, 3}) add(scene, wall, in_sector(0, level));
    add(scene, wall, in_sector(5, 3));
    scene.finish();

    const Targets targets(device, 1, 1);
    EXPECT_EQ(draw(scene, targets), 5) << "without levels everything is drawn";
    // Pairs of level and draws. The level of a wall need not equal the one that is set: at 4 two
    // walls are drawn, though none was added with level 4.
    const std::pair<std::uint8_t, std::uint64_t> draws_by_level[] = {{0, 1}, {1, 2}, {2, 2}, {3, 3}, {4, 2}, {5, 1}};
    for (const auto& [level, draws] : draws_by_level) {
        scene.set_sector_levels({level});
        EXPECT_EQ(draw(scene, targets), draws) << "level " << int{level};
    }
}

TEST_F(SceneTest, OnlyWhatTheCameraSeesIsDrawn) {
    add_shaders({{"0tinted", plain_vertices, tinted}});
    add_materials({tinted_material("wall", {1, 1, 1, 1})});
    Scene scene(device);
    // Set before adding, because the names of passes are looked up among those of reflections,
    // where opaque_far is known.
    scene.reflection = true;
    for (const float x : {0.0f, 99.0f, 100.0f}) {
        add(scene, {square("wall", "opaque", 0.5f, {x, 0, 0}), square("wall", "opaque_far", 0.5f, {x, 0, 0})});
    }
    scene.finish();

    const Targets targets(device, 1, 1);
    const auto drawn = [&](const qv_math::M4& transform) {
        scene.set_camera_model(straight, transform);
        qv_gpu::CommandEncoder encoder = device.create_encoder("frame");
        std::uint64_t draws = 0;
        {
            qv_gpu::RenderPass pass = encoder.begin_pass(
                {.colors = {{&targets.g_color_0.view()}},
                 .depth = qv_gpu::DepthTarget{.view = &targets.g_depth.view(), .has_stencil = true}});
            draws = scene.draw_passes(pass, {Pass::ReflectedOpaque, Pass::ReflectedOpaqueFar}, straight);
        }
        device.submit(std::move(encoder));
        return draws;
    };
    // Only the square at x = 0, in its two passes.
    EXPECT_EQ(drawn({}), 2);
    EXPECT_EQ(drawn(qv_math::M4::translation({0, 5, 0})), 0);
    EXPECT_TRUE(scene.is_in_view(straight, {}));
    EXPECT_FALSE(scene.is_in_view(straight, qv_math::M4::translation({0, 5, 0})));
    // Moved by -99.5, the squares at 99 and 100 lie at -0.5 and 0.5, and each is half in view.
    EXPECT_EQ(drawn(qv_math::M4::translation({-99.5f, 0, 0})), 4);
    scene.no_cull = true;
    EXPECT_EQ(drawn({}), 6);
    // This limit works even with no_cull set. The squares at 99 are within the radius, the opaque
    // one at 100 is not below it, and opaque_far reaches to 400: 6 - 1 = 5.
    scene.distance_cull = {.enabled = true, .centre = {0, 0, 0.5f}, .opaque_radius = 100, .opaque_far_radius = 400};
    EXPECT_EQ(drawn({}), 5) << "at 100 m it is just too far";
}

TEST_F(SceneTest, VerticesMayLackWhatAShaderReads) {
    add_shaders({{"0normal",
                  {.assembly = R"(vs_3_0
        dcl_position v0
        dcl_color v3
        dcl_position o0
        dcl_color o1
        def c0, -1, 1, 1, 1
        mul o0, v0, c0
        mov o1, v3)"},
                  {.assembly = "ps_3_0\ndcl_color v0\nmov oC0, v0"}}});
    add_materials({{.name = "coloured", .shader = "0normal"}});
    Scene scene(device);
    const Report report = add(scene, {square("coloured", "opaque", 0.5f)});
    EXPECT_EQ(report.drawn, 1);
    // The square has no colour, which is counted here and does not stop the draw. The shader reads
    // 0, 0, 0, 1 in its place.
    EXPECT_EQ(report.inputs, 1);
    scene.finish();
    const Targets targets(device, 1, 1);
    draw(scene, targets);
    EXPECT_THAT(texels_of(targets.g_color_0), ElementsAre(Texel{0, 0, 0, 255}));
}

TEST_F(SceneTest, ConstantsOfTheEngineReachTheShadersByName) {
    add_shaders({{"0glow",
                  plain_vertices,
                  {.assembly = R"(ps_3_0
        dcl_texcoord v0
        add r0, c7, c9
        mov oC0, r0)",
                   .constants = {{"glow", "c7", 2}, {"WorldCameraPos", "c9", 1}}}}});
    add_materials({{.name = "lamp", .shader = "0glow"}});
    Scene scene(device);
    scene.set_engine_constant("glow", {{0.2f, 0, 0, 0}});
    add(scene, {square("lamp", "opaque", 0.5f)});
    // The number is not that of the registers, since TransViewProj takes four and has 1 here.
    EXPECT_THAT(scene.engine_constants(), ElementsAre(testing::Pair("TransViewProj", 1),
                                                      testing::Pair("WorldCameraPos", 1), testing::Pair("glow", 1)));
    scene.finish();

    const Targets targets(device, 1, 1);
    draw(scene, targets);
    // Alpha comes from WorldCameraPos, whose w is 1, as glow adds 0.
    EXPECT_THAT(texels_of(targets.g_color_0), ElementsAre(Texel{51, 0, 0, 255}));
    scene.set_engine_constant("glow", {{0, 0.4f, 0, 0}});
    draw(scene, targets);
    EXPECT_THAT(texels_of(targets.g_color_0), ElementsAre(Texel{0, 102, 0, 255}));
}

TEST_F(SceneTest, OfTwoConstantsInOneRegisterTheLastCounts) {
    // Both names lie on c0, and the one listed later has to win.
    const demo::ShaderStage pixels = {.assembly = tinted.assembly,
                                      .constants = {{"under", "c0", 1}, {"over", "c0", 1}}};
    add_shaders({{"0double", plain_vertices, pixels}});
    add_materials({{.name = "wall", .shader = "0double"}});
    Scene scene(device);
    add(scene, {square("wall", "opaque", 0.5f)});
    scene.finish();
    const Targets targets(device, 1, 1);
    scene.set_engine_constant("over", {{0, 1, 0, 1}});
    for (const float red : {1.0f, 0.5f}) {  // also when only the other one changes
        // A write of this value alone would leave red in c0 if the other were not put on top
        // again.
        scene.set_engine_constant("under", {{red, 0, 0, 1}});
        draw(scene, targets);
        EXPECT_THAT(texels_of(targets.g_color_0), ElementsAre(Texel{0, 255, 0, 255}));
    }
}

TEST_F(SceneTest, WindowsShowWhatOtherScenesHaveBehindThem) {
    add_shaders({{"0tinted", plain_vertices, tinted}});
    add_materials({tinted_material("window", {1, 0, 0, 0.2f}), tinted_material("sky", {0, 0, 1, 1})});
    Scene car(device), sky(device);
    add(car, {square("window", "posh_alpha", 0.5f)});
    add(sky, {square("sky", "skydome", 0.9f)});
    // The car comes first, but the passes run through all scenes in turn: Skydome before
    // PoshAlpha, so the sky is there when the window blends.
    const SceneView views[] = {{&car, &straight}, {&sky, &straight}};
    for (Scene* scene : {&car, &sky}) {
        scene->finish();
        scene->set_camera(straight);
    }

    const Targets targets(device, 1, 1);
    qv_gpu::CommandEncoder encoder = device.create_encoder("frame");
    EXPECT_EQ(Scene::render_gbuffer(encoder, targets, views), 2);
    device.submit(std::move(encoder));
    // Red is 0.2 * 255 = 51 and blue 0.8 * 255 = 204. Alpha is the window's own 0.2, not a mix
    // with the sky's 1.
    EXPECT_THAT(texels_of(targets.g_color_0), ElementsAre(Texel{51, 0, 204, 51}));
}

TEST_F(SceneTest, TwinsStandAtPlacesOfTheirOwnInTheirOwnColours) {
    add_shaders({{"0glow",
                  plain_vertices,
                  {.assembly = "ps_3_0\ndcl_texcoord v0\nmov oC0, c0", .constants = {{"glow", "c0", 1}}}}});
    add_materials({{.name = "lamp", .shader = "0glow"}});
    Scene original(device);
    original.set_engine_constant("glow", {{1, 0, 0, 1}});
    add(original, {square("lamp", "opaque", 0.5f)});
    original.finish();
    Scene twin = Scene::twin_of(original);
    twin.set_engine_constant("glow", {{0, 1, 0, 1}});
    twin.finish();

    const Targets targets(device, 2, 1);
    // Moved by 1 the original takes the left pixel, and the twin moved by -1 the right one.
    original.set_camera_model(straight, qv_math::M4::translation({1, 0, 0}));
    twin.set_camera_model(straight, qv_math::M4::translation({-1, 0, 0}));
    const SceneView views[] = {{&original, &straight}, {&twin, &straight}};
    qv_gpu::CommandEncoder encoder = device.create_encoder("frame");
    // Both are drawn by one submit, so a camera or constant shared between them would show as the
    // same place or colour twice.
    EXPECT_EQ(Scene::render_gbuffer(encoder, targets, views), 2);
    device.submit(std::move(encoder));
    EXPECT_THAT(texels_of(targets.g_color_0), ElementsAre(Texel{255, 0, 0, 255}, Texel{0, 255, 0, 255}));
}

TEST(EngineConstants, AreColumnsForTheRegistersThatTheShaderHas) {
    Camera camera;
    camera.position = {1, 2, 3};
    const qv_math::M4 moved = qv_math::M4::translation({5, 6, 7});
    const auto sizes = [&](std::string_view name, std::uint32_t count) {
        const auto value = scene::engine_constant_model(name, count, camera, moved);
        // -1 stands for no value at all, which differs from an empty one.
        return value ? static_cast<int>(value->size()) : -1;
    };
    // The registers hold the matrix by rows, as dp4 wants them: the second one ends with the move
    // along y.
    EXPECT_EQ(scene::engine_constant_model("Trans", 3, camera, moved)->at(1), (qv_math::V4{0, 1, 0, 6}));
    EXPECT_EQ(sizes("Trans", 3), 3);
    // A constant is refused when the shader's registers do not fit: Trans has no fifth, ViewProj
    // cannot do without its fourth, and a name that belongs to neither camera nor model gives
    // nothing.
    EXPECT_EQ(sizes("Trans", 5), -1);
    EXPECT_EQ(sizes("ViewProj", 4), 4);
    EXPECT_EQ(sizes("ViewProj", 3), -1);
    EXPECT_EQ(sizes("WorldCameraPos", 1), 1);
    EXPECT_EQ(sizes("WorldCameraPos", 2), -1);
    EXPECT_EQ(sizes("glow", 1), -1);
}

TEST_F(SceneTest, DrawingBeforeFinishingIsAMistake) {
    add_shaders({{"0tinted", plain_vertices, tinted}});
    add_materials({tinted_material("wall", {1, 1, 1, 1})});
    Scene scene(device);
    // While this object lives, fatal errors are thrown as FatalError, so the test can catch them.
    // It must stand before the call.
    const qv_base::FatalThrows throws;
    EXPECT_THROW(scene.set_camera(straight), qv_base::FatalError);
}
