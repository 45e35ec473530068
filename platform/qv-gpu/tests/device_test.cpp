/*
 * Checks which adapters are listed and where a device's errors end up: in the result of the call
 * that failed, in an open error scope, in the callback given at creation, or in the list that
 * take_errors hands out. The tests without the fixture create their own instance and device. Those
 * built on GpuTest share its rule that an error still waiting at the end fails the test in
 * TearDown, so a test that provokes one on purpose has to collect it itself.
 */
#include <gmock/gmock.h>

#include "qv-gpu/tests/gpu_fixture.hpp"
#include "qv-gpu/webgpu_abi.hpp"

// What a driver does that crashed, or whose card was unplugged.
extern "C" void wgpuDeviceForceLoss(qv_gpu::native::Device*, std::uint32_t reason, qv_gpu::abi::StringView message);

using namespace qv_gpu;
using testing::AllOf;
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;

TEST(Adapters, AreListedOnceWithNameTypeAndBackEnd) {
    const Instance instance;
    const auto adapters = instance.adapters();
    ASSERT_FALSE(adapters.empty()) << "this machine has no usable Vulkan device";
    for (std::size_t i = 0; i < adapters.size(); ++i) {
        const AdapterInfo& info = adapters[i].info();
        EXPECT_NE(info.name, "");
        EXPECT_THAT(describe(info),
                    AllOf(HasSubstr(info.name), HasSubstr(name(info.type)), HasSubstr(name(info.back_end))));
        // Comparing with the earlier adapters alone covers every pair once; the first adapter has
        // nothing to be compared with.
        for (std::size_t other = 0; other < i; ++other) EXPECT_NE(adapters[other].info(), info);
    }
}

TEST(Adapters, ModestDeviceStillHasTheLargestTextures) {
    const Instance instance;
    const auto adapters = instance.adapters();
    ASSERT_FALSE(adapters.empty());
    // Neither features nor limits are asked for here, unlike the fixture, which asks for
    // WantedLimits::Adapter. The texture side must match the adapter's all the same.
    const Device device = adapters.front().create_device({.label = "modest"}).value();
    EXPECT_EQ(device.limits().texture_2d_side, adapters.front().limits().texture_2d_side);
}

TEST(Device, HandsItsErrorsToTheCallbackWhereThereIsOne) {
    const Instance instance;
    const auto adapters = instance.adapters();
    ASSERT_FALSE(adapters.empty());
    // Declared before the device, and so destroyed after it: the callback holds a reference to
    // this string for as long as the device lives.
    std::string reported;
    const Device device =
        adapters.front().create_device({.on_error = [&](const Error& error) { reported = error.text; }}).value();
    // The buffer is no copy target, so the write is invalid. The text is checked right afterwards
    // without waiting, so the callback must have run by the time the call returns.
    device.write_buffer(device.create_buffer({.label = "gear ratios", .usage = BufferUsage::Vertex}), bytes_of(1.0f));
    EXPECT_THAT(reported, HasSubstr("gear ratios"));
    EXPECT_TRUE(device.take_errors().empty());
}

TEST_F(GpuTest, BrokenShaderGivesTheCompilersMessageAndTheLabel) {
    const auto shader = device.create_shader_module("tarmac",
                                                    "@fragment fn fs() -> @location(0) vec4f {\n"
                                                    "  return colour;\n"
                                                    "}");
    ASSERT_FALSE(shader);
    // Line and column count from 1 within the given text: in "  return colour;" on the second
    // line, two spaces, "return" and one more space put the unknown name at column 10.
    EXPECT_THAT(shader.error().text, AllOf(HasSubstr("tarmac"), HasSubstr("2:10"), HasSubstr("'colour'")));
}

TEST_F(GpuTest, FragmentInputWithoutVertexOutputIsAPipelineError) {
    // Both entry points are valid by themselves, so the module is accepted. The gap shows only
    // when the pipeline pairs them, as the vertex stage outputs a position and nothing at location
    // 3.
    const auto shader = device.create_shader_module("unmatched", R"(
        @vertex fn vs() -> @builtin(position) vec4f { return vec4f(); }
        @fragment fn fs(@location(3) light: vec4f) -> @location(0) vec4f { return light; })");
    ASSERT_TRUE(shader);
    const auto pipeline = device.create_render_pipeline(
        {.label = "car paint", .vertex = {&*shader}, .fragment = ShaderEntry{&*shader}, .targets = {{}}});
    ASSERT_FALSE(pipeline);
    EXPECT_THAT(pipeline.error().text, AllOf(HasSubstr("car paint"), HasSubstr("location 3")));
}

TEST_F(GpuTest, MisuseIsReportedWithTheObjectsLabel) {
    const Buffer buffer = device.create_buffer({.label = "lap times", .usage = BufferUsage::Uniform, .size = 16});
    device.write_buffer(buffer, bytes_of(1.0f));  // not a copy target
    // ElementsAre with one matcher demands exactly one error, so a misuse that is reported twice
    // fails as well.
    EXPECT_THAT(device.take_errors(), ElementsAre(Field(&Error::text, HasSubstr("lap times"))));
}

TEST_F(GpuTest, ErrorScopeCatchesWhatHappensInsideItOnly) {
    const Buffer before = device.create_buffer({.label = "before", .usage = BufferUsage::Uniform, .size = 4});
    const Buffer inside = device.create_buffer({.label = "inside", .usage = BufferUsage::Uniform, .size = 4});
    device.write_buffer(before, bytes_of(1.0f));
    // Scopes nest and are closed innermost first. The error goes to the inner scope alone, the
    // outer one stays empty, and the write made before either was opened goes to the device's
    // list.
    ErrorScope outer = device.open_error_scope();
    ErrorScope inner = device.open_error_scope();
    device.write_buffer(inside, bytes_of(1.0f));
    EXPECT_THAT(inner.close().value_or(Error{}).text, HasSubstr("inside"));
    EXPECT_FALSE(outer.close());
    EXPECT_THAT(device.take_errors(), ElementsAre(Field(&Error::text, HasSubstr("before"))));
}

TEST_F(GpuTest, BuffersOfAnySizeKeepTheirBytes) {
    const auto usage = BufferUsage::ReadBack | BufferUsage::CopyTarget;
    // WebGPU writes and copies buffers in units of 4 bytes, so 1 and 6 test that the rounding
    // stays hidden from the caller, and 0 tests the empty buffer.
    for (const std::size_t size : {0, 1, 4, 6}) {
        std::vector<std::uint8_t> bytes(size);
        // Counting from 1 keeps every byte different from the zeros that a buffer without contents
        // must read as.
        for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i + 1);
        const auto expected = std::vector(bytes_of(bytes).begin(), bytes_of(bytes).end());

        const Buffer created = device.create_buffer({.label = "created", .usage = usage, .contents = bytes_of(bytes)});
        EXPECT_EQ(device.read_buffer(created).value(), expected) << size;
        const Buffer written = device.create_buffer({.label = "written", .usage = usage, .size = size});
        EXPECT_EQ(device.read_buffer(written).value(), std::vector<std::byte>(size)) << size;
        device.write_buffer(written, bytes_of(bytes));
        EXPECT_EQ(device.read_buffer(written).value(), expected) << size;
    }
}

TEST_F(GpuTest, ALostDeviceSaysSoOnceAndWaitsForNothing) {
    EXPECT_FALSE(device.is_lost());
    wgpuDeviceForceLoss(device.get(), std::to_underlying(qv_gpu::abi::DeviceLostReason::Unknown), {"unplugged"});
    EXPECT_TRUE(device.is_lost());
    // One error and no more; TearDown then takes the list again and expects it to be empty.
    EXPECT_THAT(device.take_errors(), ElementsAre(Field(&Error::text, HasSubstr("unplugged"))));
    device.wait_idle();
}
