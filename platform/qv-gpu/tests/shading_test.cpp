// What shaders can be given, and where they can write.

#include <gmock/gmock.h>

#include "qv-gpu/tests/gpu_fixture.hpp"

using namespace qv_gpu;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

// Feeds one value of each vertex format to the same vec4f input and reads it back from a float
// target. The value passes through the fragment stage with flat interpolation, so that nothing is
// mixed on the way.
TEST_F(GpuTest, VertexFormatsArriveAsTheirNamesSay) {
    struct Case {
        VertexFormat format;
        std::vector<std::uint16_t> words;  // as they lie in the buffer
        std::array<float, 4> seen;         // channels that the format lacks are 0, 0, 0, 1
    };
    // The words are little-endian, low word first. 0x6633 lies in memory as 0x33, 0x66, and over
    // 255 these give 0.2 and 0.4; the Bgra format swaps the first and third channel. For Float32
    // the words 0 and 0x3fc0 join to 0x3fc00000, which is 1.5.
    const Case cases[] = {
        {VertexFormat::Unorm8x4, {0x6633, 0x00ff}, {0.2f, 0.4f, 1, 0}},
        {VertexFormat::Unorm8x4Bgra, {0x6633, 0x00ff}, {1, 0.4f, 0.2f, 0}},
        {VertexFormat::Unorm16x2, {0x3333, 0xffff}, {0.2f, 1, 0, 1}},
        {VertexFormat::Unorm16x4, {0x3333, 0xffff, 0, 0x6666}, {0.2f, 1, 0, 0.4f}},
        {VertexFormat::Snorm16x2, {0x8001, 0x7fff}, {-1, 1, 0, 1}},
        {VertexFormat::Snorm16x4, {0x8001, 0x7fff, 0, 0x7fff}, {-1, 1, 0, 1}},
        {VertexFormat::Float16x2, {0x3c00, 0xc100}, {1, -2.5f, 0, 1}},
        {VertexFormat::Float16x4, {0x3c00, 0xc100, 0, 0x4200}, {1, -2.5f, 0, 3}},
        {VertexFormat::Float32, {0, 0x3fc0}, {1.5f, 0, 0, 1}},
        {VertexFormat::Float32x2, {0, 0x3fc0, 0, 0xc020}, {1.5f, -2.5f, 0, 1}},
        {VertexFormat::Float32x3, {0, 0x3fc0, 0, 0xc020, 0, 0x4040}, {1.5f, -2.5f, 3, 1}},
        {VertexFormat::Float32x4, {0, 0x3fc0, 0, 0xc020, 0, 0x4040, 0, 0x4080}, {1.5f, -2.5f, 3, 4}},
    };
    using enum TextureUsage;
    // A float target keeps negative values and values above 1, which a Unorm target would clamp.
    const Texture target = device.create_texture(
        {.label = "target", .format = TextureFormat::Rgba32Float, .usage = RenderTarget | CopySource});
    for (const Case& test : cases) {
        // The buffer holds one element, while the draw has three vertices. Stepping per instance
        // gives all three the same element; stepping per vertex would run past the end of the
        // buffer. The stride is that one element, at two bytes a word.
        const RenderPipeline pipeline = create_pipeline(
            R"(
            struct Corner { @builtin(position) place: vec4f, @location(0) @interpolate(flat) value: vec4f }
            @vertex fn vs(@builtin(vertex_index) i: u32, @location(5) value: vec4f) -> Corner {
                return Corner(vec4f(f32(i & 1) * 4 - 1, f32(i >> 1) * 4 - 1, 0, 1), value);
            }
            @fragment fn fs(corner: Corner) -> @location(0) vec4f { return corner.value; })",
            {.vertex_buffers = {{.stride = test.words.size() * 2,
                                 .per_instance = true,
                                 .attributes = {{.location = 5, .format = test.format}}}},
             .targets = {{.format = TextureFormat::Rgba32Float}}});
        const Buffer vertices =
            device.create_buffer({.label = "values", .usage = BufferUsage::Vertex, .contents = bytes_of(test.words)});
        // Recorded by hand because the fixture's draw sets no vertex buffer.
        CommandEncoder encoder = device.create_encoder("draw");
        {
            RenderPass pass = encoder.begin_pass({.colors = {{&target.view(), Color{}}}});
            pass.set_pipeline(pipeline);
            pass.set_vertex_buffer(0, vertices);
            pass.draw(3);
        }
        device.submit(std::move(encoder));
        // Pointwise also compares the lengths, so the target must have exactly one texel of four
        // floats. The tolerance leaves room for the rounding of the normalized formats.
        EXPECT_THAT(floats_of(target), Pointwise(FloatNear(1e-4f), test.seen))
            << "format " << std::to_underlying(test.format);
    }
}

TEST_F(GpuTest, ThreeTargetsTakeTheirOwnChannelsAndBlends) {
    using enum TextureUsage;
    const auto create = [&](TextureFormat format) {
        return device.create_texture({.label = "target", .format = format, .usage = RenderTarget | CopySource});
    };
    const Texture light = create(TextureFormat::Rgba16Float);
    const Texture distance = create(TextureFormat::R32Float);
    const Texture normal = create(TextureFormat::Rgba8Unorm);
    // Colour is source plus target. Alpha takes nothing from the source and all of the target, so
    // it stays as it was cleared.
    const Blend add_color_keep_alpha = {.color = {BlendFactor::One, BlendFactor::One},
                                        .alpha = {BlendFactor::Zero, BlendFactor::One}};
    const RenderPipeline pipeline =
        create_pipeline(full_screen + R"(
        struct Pixel { @location(0) light: vec4f, @location(1) distance: f32, @location(2) normal: vec4f }
        @fragment fn fs() -> Pixel { return Pixel(vec4f(2, 4, 8, 16), 1234.5, vec4f(1)); })",
                        {.targets = {{.format = TextureFormat::Rgba16Float, .blend = add_color_keep_alpha},
                                     {.format = TextureFormat::R32Float},
                                     {.format = TextureFormat::Rgba8Unorm, .write = Channels::Red | Channels::Alpha}}});
    // The light target starts at 1, 1, 1, 0.5 and the shader adds 2, 4, 8, which gives 3, 5, 9;
    // the shader's alpha of 16 is dropped and 0.5 stays. The normal target receives 1 in all
    // channels but may write red and alpha alone, so green and blue keep the 0 they were cleared
    // to.
    draw({.colors = {{&light.view(), Color{1, 1, 1, 0.5}}, {&distance.view(), Color{}}, {&normal.view(), Color{}}}},
         pipeline);

    const std::array<std::uint16_t, 4> half_floats = {0x4200, 0x4500, 0x4880, 0x3800};  // 3, 5, 9, 0.5
    // Compared as raw bytes, with no tolerance: all four results can be held exactly in 16-bit
    // floats.
    EXPECT_THAT(device.read_texture(light).value(), testing::ElementsAreArray(bytes_of(half_floats)));
    EXPECT_THAT(floats_of(distance), ElementsAre(1234.5f));
    EXPECT_EQ(texels_of(normal), (std::vector<Texel>{{255, 0, 0, 255}}));
}

TEST_F(GpuTest, DepthThatAShaderWroteIsLoadedByTheNext) {
    using enum TextureUsage;
    const Texture depth = device.create_texture(
        {.label = "depth", .format = TextureFormat::Depth24PlusStencil8, .usage = RenderTarget | Sampled, .width = 2});
    // The left pixel has its centre at x = 0.5 and writes 0.2. The right one, at 1.5, is discarded
    // and so keeps the depth that the pass was cleared to, which tells a written value from a kept
    // one.
    const RenderPipeline write = create_pipeline(full_screen + R"(
        @fragment fn fs(@builtin(position) pixel: vec4f) -> @builtin(frag_depth) f32 {
            if (pixel.x > 1) { discard; }
            return 0.2;
        })",
                                                 {.depth = DepthState{.format = depth.format()}});
    // The pass has a depth target and no colour targets, matching a pipeline that lists none.
    draw({.depth = DepthTarget{.view = &depth.view(), .clear = 0.6f, .has_stencil = true, .clear_stencil = 0}}, write);

    // The format holds depth and stencil together, and a texture binding can show just one of
    // them, so the view has to pick the depth aspect.
    const TextureView depth_only = depth.create_view({.label = "depth", .aspect = TextureAspect::DepthOnly});
    const Texture target = create_target(2, 1);
    // WGSL wants directives before all declarations, so this one has to go in front of full_screen
    // and cannot stand in the text that follows it.
    const RenderPipeline read = create_pipeline("diagnostic(off, derivative_uniformity);" + full_screen + R"(
        @group(0) @binding(0) var depth: texture_depth_2d;
        @fragment fn fs(@builtin(position) pixel: vec4f) -> @location(0) vec4f {
            return vec4f(textureLoad(depth, vec2i(pixel.xy), 0), 0, 0, 1);
        })",
                                                {.targets = {{}}});
    draw({.colors = {{&target.view(), Color{}}}}, read, {{0, &depth_only}});
    // The depths 0.2 and 0.6 appear in red as 51 and 153.
    EXPECT_EQ(texels_of(target), (std::vector<Texel>{{51, 0, 0, 255}, {153, 0, 0, 255}}));
}

TEST_F(GpuTest, CubesAndVolumesAreSampledByDirectionAndLevel) {
    // Each block-compressed face is filled with one colour: the first of its two, in 5, 6 and 5 bits.
    std::vector<std::uint16_t> faces;
    // The faces follow the order +x, -x, +y, -y, +z, -z, so the second one, 0x07e0, is seen
    // towards -x and the fifth, 0xf81f, towards +z.
    for (const std::uint16_t color : {0xf800, 0x07e0, 0x001f, 0xffe0, 0xf81f, 0x07ff}) {
        // One face is one block of 8 bytes, here four 16-bit words. The zeros after the colour
        // make every texel choose the first of the block's two colours.
        faces.insert(faces.end(), {color, 0, 0, 0});
    }
    const auto cube = device.create_texture(
        {.label = "sky", .format = TextureFormat::Bc1RgbaUnorm, .width = 4, .height = 4, .shape = TextureShape::Cube},
        bytes_of(faces));
    ASSERT_TRUE(cube) << cube.error().text;

    // The contents hold the levels one after another, largest first: 2 * 2 * 2 = 8 texels for the
    // first level and a single one for the second.
    std::vector<std::array<std::uint8_t, 4>> slices(8 + 1, {0, 0, 0, 255});
    slices.back() = {10, 20, 30, 40};  // the second level
    const auto volume = device.create_texture(
        {.label = "grading", .width = 2, .height = 2, .depth = 2, .shape = TextureShape::Volume, .mip_levels = 2},
        bytes_of(slices));
    ASSERT_TRUE(volume) << volume.error().text;

    const Sampler sampler = device.create_sampler({.label = "linear"});
    const Texture target = create_target(3, 1);
    // Each pixel runs one of the three lookups, chosen by its x. They name their level because
    // textureSample needs derivatives, which WGSL does not allow in branches that differ from
    // pixel to pixel.
    const RenderPipeline pipeline = create_pipeline(full_screen + R"(
        @group(0) @binding(0) var sky: texture_cube<f32>;
        @group(0) @binding(1) var grading: texture_3d<f32>;
        @group(0) @binding(2) var linear: sampler;
        @fragment fn fs(@builtin(position) pixel: vec4f) -> @location(0) vec4f {
            if (pixel.x < 1) { return textureSampleLevel(sky, linear, vec3f(-1, 0, 0), 0); }
            if (pixel.x < 2) { return textureSampleLevel(sky, linear, vec3f(0, 0, 1), 0); }
            return textureSampleLevel(grading, linear, vec3f(0.5), 1);
        })",
                                                    {.targets = {{}}});
    draw({.colors = {{&target.view(), Color{}}}}, pipeline, {{0, &cube->view()}, {1, &volume->view()}, {2, &sampler}});
    // Towards -x lies the green face and towards +z the magenta one. The volume's second level is
    // a single texel, so its middle gives that texel unmixed, while the first level would have
    // given black.
    EXPECT_EQ(texels_of(target), (std::vector<Texel>{{0, 255, 0, 255}, {255, 0, 255, 255}, {10, 20, 30, 40}}));
}

TEST_F(GpuTest, EachMipLevelIsDrawnFromTheOneAboveIt) {
    using enum TextureUsage;
    const Texture chain = device.create_texture({.label = "bloom",
                                                 .format = TextureFormat::R16Float,
                                                 .usage = RenderTarget | Sampled | CopySource,
                                                 .width = 4,
                                                 .height = 4,
                                                 .mip_levels = 3});
    const RenderPipeline pipeline = create_pipeline(full_screen + R"(
        @group(0) @binding(0) var above: texture_2d<f32>;
        @fragment fn fs() -> @location(0) vec4f { return 2 * textureLoad(above, vec2i(0), 0); })",
                                                    {.targets = {{.format = TextureFormat::R16Float}}});
    // A view of a single level lets one level be read while the next is drawn to. A view of the
    // whole chain would make the same level both source and target in one pass, which WebGPU
    // rejects.
    const auto level = [&](std::uint32_t mip) {
        return chain.create_view({.label = "level", .first_mip = mip, .mip_count = 1});
    };
    const TextureView levels[] = {level(0), level(1), level(2)};
    CommandEncoder encoder = device.create_encoder("clear");
    // The returned pass is dropped at the end of this statement, which ends it. It draws nothing;
    // the clear alone puts 1.5 into the largest level.
    encoder.begin_pass({.colors = {{&levels[0], Color{1.5, 0, 0, 0}}}});
    device.submit(std::move(encoder));
    // Each level is a draw and a submit of its own, and the order matters, as level 2 reads what
    // was drawn into level 1. Doubling takes 1.5 to 3 and then to 6. Level 0 in the shader means
    // the first level of the bound view, not of the texture.
    for (int mip : {1, 2}) draw({.colors = {{&levels[mip], Color{}}}}, pipeline, {{0, &levels[mip - 1]}});
    const std::uint16_t six = 0x4600;
    EXPECT_THAT(device.read_texture(chain, {.mip = 2}).value(), testing::ElementsAreArray(bytes_of(six)));
}

TEST_F(GpuTest, StripsHaveClockwiseFrontsOnAllTheirTriangles) {
    // Vertices 0 to 3 are lower left, upper left, lower right and upper right. The first triangle,
    // 0, 1, 2, is clockwise. Taken plainly, 1, 2, 3 would be counterclockwise, but a strip swaps
    // two vertices of every second triangle, so that all of them wind the same way.
    const char* const strip = R"(
        @vertex fn vs(@builtin(vertex_index) i: u32) -> @builtin(position) vec4f {
            return vec4f(f32(i >> 1) * 2 - 1, f32(i & 1) * 2 - 1, 0, 1);
        }
        @fragment fn fs() -> @location(0) vec4f { return vec4f(1); })";
    for (const CullMode cull : {CullMode::Back, CullMode::Front}) {
        // The strip's diagonal runs from the upper left to the lower right, between the two pixel
        // centres. The left texel therefore shows the first triangle and the right one the second,
        // and a wrong winding of either would show by itself.
        const Texture target = create_target(2, 1);
        const RenderPipeline pipeline = create_pipeline(
            strip,
            {.topology = Topology::TriangleStrip, .front_face = FrontFace::Clockwise, .cull = cull, .targets = {{}}});
        draw({.colors = {{&target.view(), Color{}}}}, pipeline, {}, 4);
        // With its front faces culled the strip vanishes and the clear colour, opaque black,
        // remains.
        const int seen = cull == CullMode::Back ? 255 : 0;
        EXPECT_EQ(texels_of(target), (std::vector<Texel>{{seen, seen, seen, 255}, {seen, seen, seen, 255}}));
    }
}

TEST_F(GpuTest, ConstantsRewrittenAfterASubmitLeaveItsDrawsAlone) {
    using enum BufferUsage;
    const Buffer shade = device.create_buffer({.label = "shade", .usage = Uniform | CopyTarget, .size = 16});
    const RenderPipeline pipeline = create_pipeline(full_screen + R"(
        @group(0) @binding(0) var<uniform> shade: vec4f;
        @fragment fn fs() -> @location(0) vec4f { return shade; })",
                                                    {.targets = {{}}});
    const Texture first = create_target(1, 1);
    const Texture second = create_target(1, 1);
    // Each write must take its place in the queue between the submits around it. If the second one
    // reached the buffer before the first draw had run, the first target would turn green.
    device.write_buffer(shade, bytes_of(std::array{1.0f, 0.0f, 0.0f, 1.0f}));
    draw({.colors = {{&first.view(), Color{}}}}, pipeline, {{0, &shade}});
    device.write_buffer(shade, bytes_of(std::array{0.0f, 1.0f, 0.0f, 1.0f}));
    draw({.colors = {{&second.view(), Color{}}}}, pipeline, {{0, &shade}});
    // Both targets are read after the second submit. Reading the first one earlier would wait for
    // its draw and hide a write that came too soon.
    EXPECT_EQ(texels_of(first), (std::vector<Texel>{{255, 0, 0, 255}}));
    EXPECT_EQ(texels_of(second), (std::vector<Texel>{{0, 255, 0, 255}}));
}

// The game's translated shaders may need all of this at once.
TEST_F(GpuTest, TheLargestMaterialFits) {
    std::string bindings;
    std::string attributes;
    std::string varyings;
    std::string textures;
    std::vector<VertexAttribute> vertex_attributes;
    // Group 0 is laid out with uniforms at 0 and 63, textures from 16 to 31 and samplers from 32
    // to 47, all of them visible to both stages. The numbers in the shader text below are built
    // from the same sums and have to stay in step.
    std::vector<BindingSlot> slots = {{0, ShaderStages::Both, UniformSlot{}}, {63, ShaderStages::Both, UniformSlot{}}};
    for (std::uint32_t i = 0; i < 16; ++i) {
        const std::string n = std::to_string(i);
        const std::string texture = std::to_string(16 + i);
        const std::string sampler = std::to_string(32 + i);
        bindings += "@group(0) @binding(" + texture + ") var t" + n + ": texture_2d<f32>;\n";
        bindings += "@group(0) @binding(" + sampler + ") var s" + n + ": sampler;\n";
        attributes += "@location(" + n + ") a" + n + ": vec4f, ";
        varyings += "@location(" + n + ") v" + n + ": vec4f, ";
        // Each term starts with a plus sign, so that the sum can be appended to an expression in
        // either stage. The level is given because a vertex shader has no derivatives to choose
        // one from.
        textures += " + textureSampleLevel(t" + n + ", s" + n + ", vec2f(0.5), 0)";
        // Sixteen attributes of 4 bytes each fill the stride of 64 given to the pipeline.
        vertex_attributes.push_back({.location = i, .format = VertexFormat::Unorm8x4, .offset = 4 * i});
        slots.push_back({16 + i, ShaderStages::Both, TextureSlot{}});
        slots.push_back({32 + i, ShaderStages::Both, SamplerSlot{}});
    }
    // Each stage reads the far end of its constants: vertex indices 0 to 2 plus 253 reach entries
    // 253 to 255 of 256, and the single pixel at x = 0 reaches entry 223 of 224. An array bound
    // too short would therefore show in the result. Of the varyings only v15 is set; WGSL starts
    // the others at zero.
    const auto shader = device.create_shader_module("material", bindings + R"(
        @group(0) @binding(0) var<uniform> vertex_constants: array<vec4f, 256>;
        @group(0) @binding(63) var<uniform> pixel_constants: array<vec4f, 224>;
        @group(2) @binding(0) var<uniform> light: vec4f;
        struct Attributes { @builtin(vertex_index) index: u32, )" + attributes +
                                                                    R"( }
        struct Varyings { @builtin(position) place: vec4f, )" + varyings +
                                                                    R"( }
        @vertex fn vs(in: Attributes) -> Varyings {
            var out: Varyings;
            out.place = vec4f(f32(in.index & 1) * 4 - 1, f32(in.index >> 1) * 4 - 1, 0, 1);
            out.v15 = in.a15 + vertex_constants[in.index + 253])" + textures +
                                                                    R"(;
            return out;
        }
        @fragment fn fs(in: Varyings, @builtin(front_facing) is_front: bool) -> @location(0) vec4f {
            return in.v15 + pixel_constants[i32(in.place.x) + 223] + select(vec4f(), light, is_front))" +
                                                                    textures + R"(;
        })");
    ASSERT_TRUE(shader) << shader.error().text;
    const BindGroupLayout material_layout = device.create_bind_group_layout("material", slots);
    // The place in the pipeline layout's list is the group number. The shader uses groups 0 and 2,
    // so an empty layout has to hold place 1.
    const BindGroupLayout empty_layout = device.create_bind_group_layout("empty", {});
    const BindGroupLayout frame_layout =
        device.create_bind_group_layout("frame", {{0, ShaderStages::Fragment, UniformSlot{}}});
    const PipelineLayout layout =
        device.create_pipeline_layout("material", {&material_layout, &empty_layout, &frame_layout});
    const auto pipeline =
        device.create_render_pipeline({.label = "material",
                                       .layout = &layout,
                                       .vertex = {&*shader},
                                       .vertex_buffers = {{.stride = 64, .attributes = vertex_attributes}},
                                       .fragment = ShaderEntry{&*shader},
                                       .targets = {{}}});
    ASSERT_TRUE(pipeline) << pipeline.error().text;

    // The constants of both stages are windows of one buffer.
    std::vector<std::array<float, 4>> values(256 + 224);
    // This is entry 479 of the buffer, which is entry 223 of the fragment stage's window, the very
    // one that its shader reads. All others stay zero.
    values.back() = {0.2f, 0.4f, 0.6f, 1};
    const Buffer constants =
        device.create_buffer({.label = "constants", .usage = BufferUsage::Uniform, .contents = bytes_of(values)});
    const Buffer light = device.create_buffer(
        {.label = "light", .usage = BufferUsage::Uniform, .contents = bytes_of(std::array{0.6f, 0.f, 0.f, 0.f})});
    // Room for three vertices of 64 bytes. Without contents they read as zero, so the attributes
    // add nothing to the colour.
    const Buffer vertices = device.create_buffer({.label = "vertices", .usage = BufferUsage::Vertex, .size = 3 * 64});
    const Texture texture = device.create_texture({.label = "black"});
    const Sampler sampler = device.create_sampler({.label = "linear"});
    // Offsets and sizes are in bytes: 256 entries of 16 bytes take 4096, and the other 224 take
    // 3584. The second window starts at a multiple of 256, the alignment that WebGPU asks of
    // uniform offsets by default.
    std::vector<Binding> material = {{0, BufferRange{&constants, 0, 4096}}, {63, BufferRange{&constants, 4096, 3584}}};
    // One texture and one sampler serve all sixteen slots, as the test is about the number of
    // bindings and not of objects.
    for (std::uint32_t i = 0; i < 16; ++i) {
        material.push_back({16 + i, &texture.view()});
        material.push_back({32 + i, &sampler});
    }
    const Texture target = create_target(1, 1);
    CommandEncoder encoder = device.create_encoder("draw");
    {
        RenderPass pass = encoder.begin_pass({.colors = {{&target.view(), Color{}}}});
        pass.set_pipeline(*pipeline);
        pass.set_bind_group(0, device.create_bind_group("material", material_layout, material));
        // Group 1 is left unset, since its layout has no entries.
        pass.set_bind_group(2, device.create_bind_group("frame", frame_layout, {{0, &light}}));
        pass.set_vertex_buffer(0, vertices);
        pass.draw(3);
    }
    device.submit(std::move(encoder));
    // Red is 0.2 from the constants plus 0.6 from the light, so 204; the light is added only where
    // the triangle counts as front facing. Green and blue, 0.4 and 0.6, come from the constants
    // alone.
    EXPECT_EQ(texels_of(target), (std::vector<Texel>{{204, 102, 153, 255}}));
}

TEST_F(GpuTest, OneBindGroupShowsEveryPartOfItsBufferThroughOffsets) {
    const auto shader = device.create_shader_module("offsets", full_screen + R"(
        @group(0) @binding(3) var<uniform> colour: vec4f;
        @fragment fn fs() -> @location(0) vec4f { return colour; })");
    ASSERT_TRUE(shader) << shader.error().text;
    // The slot shows 16 bytes, and where they start is settled anew whenever the group is set. The
    // pipeline needs the explicit layout, as the shader text cannot say that a binding takes an
    // offset.
    const BindGroupLayout group_layout = device.create_bind_group_layout(
        "offsets", {{3, ShaderStages::Fragment, UniformSlot{.size = 16, .offset_by_draw = true}}});
    const PipelineLayout layout = device.create_pipeline_layout("offsets", {&group_layout});
    const auto pipeline = device.create_render_pipeline({.label = "offsets",
                                                         .layout = &layout,
                                                         .vertex = {&*shader},
                                                         .fragment = ShaderEntry{&*shader},
                                                         .targets = {{.format = TextureFormat::Rgba8Unorm}}});
    ASSERT_TRUE(pipeline) << pipeline.error().text;

    // The colours stand 256 bytes apart although each takes just 16, because WebGPU by default
    // wants such offsets to be multiples of 256.
    constexpr std::size_t step = 256 / 4;  // floats
    std::vector<float> colours(2 * step);
    // Index 0 is the red of the first colour and index 65 the green of the second. Both alphas
    // stay 0, which is why the expected texels end in 0.
    colours[0] = colours[step + 1] = 1;  // red, then green
    const Buffer buffer =
        device.create_buffer({.label = "colours", .usage = BufferUsage::Uniform, .contents = bytes_of(colours)});
    const BindGroup group = device.create_bind_group("colours", group_layout, {{3, BufferRange{&buffer, 0, 16}}});

    const Texture target = create_target(2, 1);
    CommandEncoder encoder = device.create_encoder("frame");
    {
        RenderPass pass = encoder.begin_pass({.colors = {{&target.view(), Color{}}}});
        pass.set_pipeline(*pipeline);
        for (const std::uint32_t i : {0u, 1u}) {
            // One offset for the group's one slot of this kind. It is added to the start of the
            // bound range, so the second draw reads bytes 256 to 271.
            const std::uint32_t offsets[] = {i * 256};
            pass.set_bind_group(0, group, offsets);
            // The triangle covers both texels, so without the scissor the second draw would paint
            // over the first.
            pass.set_scissor(i, 0, 1, 1);
            pass.draw(3);
        }
    }
    device.submit(std::move(encoder));
    EXPECT_EQ(texels_of(target), (std::vector<Texel>{{255, 0, 0, 0}, {0, 255, 0, 0}}));
}

TEST_F(GpuTest, ErrorsOfUncheckedObjectsComeThroughTheDevice) {
    // With Check::Later the call returns a module even for text that does not compile, and the
    // error goes to the device instead of the result.
    EXPECT_TRUE(device.create_shader_module("broken", "fn fs(", Check::Later));
    // The error need not have arrived when the call above returns, so the device is waited for
    // before the list is taken.
    device.wait_idle();
    const auto errors = device.take_errors();
    ASSERT_FALSE(errors.empty());
    // The message must quote the faulty source and not just name the label. Taking the errors
    // above also leaves none for TearDown to report.
    EXPECT_THAT(errors.front().text, testing::HasSubstr("fn fs("));
}
