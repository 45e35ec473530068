/*
 * Draws pictures of a few texels off screen and compares the texels read back with values worked
 * out by hand. Each test builds a shader and pipeline, records a pass into an encoder, submits it
 * and reads the target through texels_of. The pass stands in a block of its own, because it has to
 * end before the encoder is moved into submit.
 */
#include "qv-gpu/tests/gpu_fixture.hpp"

using namespace qv_gpu;

TEST_F(GpuTest, TriangleCoversExactlyThePixelsInsideIt) {
    const auto shader = device.create_shader_module("triangle", R"(
        @group(0) @binding(0) var<uniform> colour: vec4f;
        @vertex fn vs(@location(0) corner: vec2f) -> @builtin(position) vec4f { return vec4f(corner, 0, 1); }
        @fragment fn fs() -> @location(0) vec4f { return colour; })");
    ASSERT_TRUE(shader) << shader.error().text;
    // No layout is given, so the bind group further down takes its layout from the pipeline
    // itself. The stride of 8 bytes is one corner of two floats.
    const auto pipeline = device.create_render_pipeline(
        {.label = "triangle",
         .vertex = {&*shader, "vs"},
         .vertex_buffers = {{.stride = 8, .attributes = {{.location = 0, .format = VertexFormat::Float32x2}}}},
         .front_face = FrontFace::Clockwise,
         .cull = CullMode::Back,
         .fragment = ShaderEntry{&*shader, "fs"},
         .targets = {{.format = TextureFormat::Rgba8Unorm}}});
    ASSERT_TRUE(pipeline) << pipeline.error().text;

    // The slanted edge runs half a pixel to the right of the diagonal's pixel centres.
    const float corners[][2] = {{-1, -1}, {-1, 1.25f}, {1.25f, -1}};
    // This order runs from the lower left corner to the upper left and then to the lower right,
    // which is clockwise with y pointing up. That makes it the front face; a mistaken winding
    // would be culled and leave the target blue.
    const std::uint16_t order[] = {0, 1, 2};
    const std::array<float, 4> orange = {1, 0.6f, 0.2f, 1};
    const Buffer vertices =
        device.create_buffer({.label = "corners", .usage = BufferUsage::Vertex, .contents = bytes_of(corners)});
    const Buffer indices =
        device.create_buffer({.label = "order", .usage = BufferUsage::Index, .contents = bytes_of(order)});
    const Buffer colour =
        device.create_buffer({.label = "colour", .usage = BufferUsage::Uniform, .contents = bytes_of(orange)});
    const BindGroup bindings = device.create_bind_group("colour", pipeline->bind_group_layout(0), {{0, &colour}});

    const Texture target = create_target(4, 4);
    CommandEncoder encoder = device.create_encoder("frame");
    {
        RenderPass pass = encoder.begin_pass({.label = "triangle", .colors = {{&target.view(), Color{0, 0, 1, 1}}}});
        pass.set_pipeline(*pipeline);
        pass.set_bind_group(0, bindings);
        pass.set_vertex_buffer(0, vertices);
        pass.set_index_buffer(indices);
        pass.draw_indexed(3);
    }
    device.submit(std::move(encoder));

    // The orange of 1, 0.6, 0.2 becomes 255, 153, 51. The slanted edge is x + y = 0.25: in the top
    // row, y = 0.75, the first centre at x = -0.75 gives 0 and is inside, while the next at x =
    // -0.25 gives 0.5 and is outside. Every row further down gains one pixel.
    const Texel O = {255, 153, 51, 255}, b = {0, 0, 255, 255};
    const std::vector<Texel> expected = {O, b, b, b,  //
                                         O, O, b, b,  //
                                         O, O, O, b,  //
                                         O, O, O, O};
    EXPECT_EQ(texels_of(target), expected);
}

TEST_F(GpuTest, CompressedTextureIsSampledThroughAnExplicitLayout) {
    // One block: red and blue as its two colours; the upper two rows take the first, the lower two the second.
    const std::array<std::uint8_t, 8> block = {0x00, 0xf8, 0x1f, 0x00, 0x00, 0x00, 0x55, 0x55};
    // A BC1 block covers 4 by 4 texels in 8 bytes, so this single block is the whole texture.
    const auto texture = device.create_texture(
        {.label = "kerb", .format = TextureFormat::Bc1RgbaUnorm, .width = 4, .height = 4}, bytes_of(block));
    ASSERT_TRUE(texture) << texture.error().text;
    const Sampler sampler = device.create_sampler({.label = "nearest", .magnify = Filter::Nearest});

    // The four pixel centres lie at y = 0.5 to 3.5, which divided by 4 gives 0.125, 0.375, 0.625
    // and 0.875: the centres of the texture's four rows. Across, 0.5 falls between two columns,
    // which hold the same colour.
    const auto shader = device.create_shader_module("full screen", full_screen + R"(
        @group(0) @binding(1) var picture: texture_2d<f32>;
        @group(0) @binding(2) var picture_sampler: sampler;
        @fragment fn fs(@builtin(position) pixel: vec4f) -> @location(0) vec4f {
            return textureSample(picture, picture_sampler, pixel.xy / vec2f(1, 4));
        })");
    ASSERT_TRUE(shader) << shader.error().text;
    // The slot numbers and kinds must agree with the shader's bindings 1 and 2. The same group
    // layout goes into the pipeline layout and the bind group, which is what makes the two
    // compatible.
    const BindGroupLayout group_layout = device.create_bind_group_layout(
        "picture", {{1, ShaderStages::Fragment, TextureSlot{}}, {2, ShaderStages::Fragment, SamplerSlot{}}});
    const PipelineLayout layout = device.create_pipeline_layout("picture", {&group_layout});
    const auto pipeline = device.create_render_pipeline({.label = "full screen",
                                                         .layout = &layout,
                                                         .vertex = {&*shader},
                                                         .fragment = ShaderEntry{&*shader},
                                                         .targets = {{.format = TextureFormat::Rgba8Unorm}}});
    ASSERT_TRUE(pipeline) << pipeline.error().text;
    const BindGroup bindings =
        device.create_bind_group("picture", group_layout, {{1, &texture->view()}, {2, &sampler}});

    const Texture target = create_target(1, 4);
    CommandEncoder encoder = device.create_encoder("frame");
    {
        RenderPass pass = encoder.begin_pass({.colors = {{&target.view(), Color{}}}});
        pass.set_pipeline(*pipeline);
        pass.set_bind_group(0, bindings);
        pass.draw(3);
    }
    device.submit(std::move(encoder));

    const Texel red = {255, 0, 0, 255}, blue = {0, 0, 255, 255};
    EXPECT_EQ(texels_of(target), (std::vector<Texel>{red, red, blue, blue}));
}

TEST_F(GpuTest, NearerDrawWinsAndBlendingAddsToWhatIsThere) {
    // Vertices 0, 1 and 2 land at (-1, -1), (3, -1) and (-1, 3), one triangle around the whole
    // target. `distance` has no default, so each stage that uses it must be given a value;
    // `highlight` falls back to false and is read by the fragment stage alone.
    const auto shader = device.create_shader_module("flat", R"(
        override distance: f32;
        override highlight: bool = false;
        @vertex fn vs(@builtin(vertex_index) i: u32) -> @builtin(position) vec4f {
            return vec4f(f32(i & 1) * 4 - 1, f32(i >> 1) * 4 - 1, distance, 1);
        }
        @fragment fn fs() -> @location(0) vec4f {
            if (highlight) { return vec4f(0.2, 0, 0, 0.2); }
            return vec4f(0, 1 - distance, 0, 1);
        })");
    ASSERT_TRUE(shader) << shader.error().text;
    const auto create_pipeline = [&](double distance, bool highlight) {
        const BlendEquation over = {.source = BlendFactor::One, .target = BlendFactor::OneMinusSourceAlpha};
        ColorTargetState color = {.format = TextureFormat::Rgba8Unorm};
        if (highlight) color.blend = Blend{.color = over, .alpha = over};
        // Override constants are passed as numbers whatever their type in the shader, so the bool
        // becomes 1 or 0.
        const std::vector<OverrideConstant> constants = {{"distance", distance}, {"highlight", highlight ? 1.0 : 0.0}};
        return device
            .create_render_pipeline({.label = "flat",
                                     .vertex = {&*shader, "vs", {{"distance", distance}}},
                                     .depth = DepthState{.format = TextureFormat::Depth24PlusStencil8},
                                     .fragment = ShaderEntry{&*shader, "fs", constants},
                                     .targets = {color}})
            .value();
    };
    const RenderPipeline near = create_pipeline(0.2, false);
    const RenderPipeline far = create_pipeline(0.6, false);
    const RenderPipeline highlight = create_pipeline(0.0, true);

    const Texture target = create_target(1, 1);
    // No size is given, yet it has to come out as the target's 1 by 1, since WebGPU wants all
    // attachments of a pass to be equally large.
    const Texture depth = device.create_texture(
        {.label = "depth", .format = TextureFormat::Depth24PlusStencil8, .usage = TextureUsage::RenderTarget});
    const auto draw = [&](const std::vector<const RenderPipeline*>& pipelines, bool first) {
        CommandEncoder encoder = device.create_encoder("frame");
        {
            DepthTarget depth_target{.view = &depth.view(), .has_stencil = true};
            ColorTarget color_target{.view = &target.view()};
            // Without clear values the pass loads what the attachments hold, so a later call goes
            // on with the colour and depth of the one before. The first call has to clear, with 1
            // as the farthest depth.
            if (first) {
                depth_target.clear = 1.0f;
                depth_target.clear_stencil = 0;
                color_target.clear = Color{};
            }
            RenderPass pass = encoder.begin_pass({.colors = {color_target}, .depth = depth_target});
            for (const RenderPipeline* pipeline : pipelines) {
                pass.set_pipeline(*pipeline);
                pass.draw(3);
            }
        }
        device.submit(std::move(encoder));
    };

    // The near one is drawn first, so that the far one has to lose by its depth and not by the
    // order. Green is 1 - 0.2 = 0.8, or 204; had the far one won, it would be 0.4, or 102.
    draw({&near, &far}, true);
    EXPECT_EQ(texels_of(target), (std::vector<Texel>{{0, 204, 0, 255}}));
    draw({&far, &highlight}, false);  // the far one still loses against the depth that was kept
    // The highlight at depth 0 passes and is blended over: red is 0.2, or 51, green is 0.8 * (1 -
    // 0.2) = 0.64, or 163, and alpha is 0.2 + 1 * 0.8 = 1.
    EXPECT_EQ(texels_of(target), (std::vector<Texel>{{51, 163, 0, 255}}));
}
