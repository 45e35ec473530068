/*
 * Measures the processor time of recording and submitting post-processing and overlay frames. Each
 * benchmark sets up its own `Screen`, prepares its passes outside the timing and hands
 * `run_frames` a function that records one frame. The clock stops before the wait for the GPU, and
 * the result is reported as manual time.
 */
#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdlib>

#include "qv-render/overlay.hpp"
#include "qv-render/post.hpp"
#include "qv-render/targets.hpp"

// What the processor does for one frame of 1920 x 1080. The time of the GPU is left out.
namespace {

using namespace qv_render;

constexpr std::uint32_t width = 1920, height = 1080;
constexpr auto format = qv_gpu::TextureFormat::Bgra8Unorm;

struct Screen {
    // The members are initialised in this order, and each needs the one before it.
    qv_gpu::Adapter adapter = std::move(qv_gpu::Instance().adapters().at(0));
    qv_gpu::Device device = adapter.create_device({.label = "bench"}).value();
    qv_gpu::Texture picture =
        device.create_texture({.label = "picture",
                               .format = format,
                               .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::CopySource,
                               .width = width,
                               .height = height});
};

// Times how frames are recorded and submitted, each after the GPU has finished the one before. The first one is left
// out: it makes the pipelines.
template <typename Record>
void run_frames(benchmark::State& state, const Screen& screen, Record record) {
    const auto run_frame = [&] {
        const auto start = std::chrono::steady_clock::now();
        auto encoder = screen.device.create_encoder("frame");
        record(encoder);
        screen.device.submit(std::move(encoder));
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        // Reading back one pixel waits until the GPU is done, so that the next frame does not
        // queue behind this one. It comes after the time is taken and needs the `CopySource` usage
        // of the picture.
        benchmark::DoNotOptimize(screen.device.read_texture(screen.picture, {.width = 1, .height = 1}));
        return time.count();
    };
    run_frame();
    // The times set here count only because the benchmarks are registered with `UseManualTime`.
    for (auto _ : state) state.SetIterationTime(run_frame());
}

// All passes: colour cubes, and one blur round each for luminance and bloom.
void post_processing(benchmark::State& state) {
    const Screen screen;
    const auto targets = RenderTargets::create(screen.device, Caps::probe(screen.adapter), width, height).value();
    const auto cube = screen.device.create_texture({.label = "cube", .width = 1024, .height = 32});
    auto chain = PostChain::create(screen.device).value();
    chain.set_cubes(std::pair{cube.create_view({}), cube.create_view({})});
    // With a grade and cubes set, no stage is skipped: this makes 13 draws and one texture copy a
    // frame.
    const PostParams params{
        .luminance_blurs = 1, .bloom_blurs = 1, .bloom_sigma = 2, .tone = {.bloom_power = 1}, .grade = Grade{}};
    run_frames(state, screen, [&](qv_gpu::CommandEncoder& encoder) {
        // A refused frame records nothing, and its time would look like a very fast one.
        if (!chain.frame(screen.device, encoder, targets, params, screen.picture.view(), format)) std::abort();
    });
}
BENCHMARK(post_processing)->Unit(benchmark::kMicrosecond)->UseManualTime()->Iterations(200);

void overlay(benchmark::State& state) {
    const bool has_changed = state.range(0) != 0;
    const Screen screen;
    auto overlay = Overlay::create(screen.device, format).value();
    const std::vector<std::uint8_t> layer(std::size_t{width} * height * 4);
    // The whole picture counts as changed, the dearest case: 1920 x 1080 x 4 = 8,294,400 bytes for
    // each of the two layers.
    const qv_math::Area everything{0, 0, width, height};
    const Overlay::Picture picture{layer, {&everything, 1}};
    // Creates the layers before the timing starts. Later uploads have the same size and so take
    // the path by areas.
    overlay.upload(screen.device, width, height, picture, picture);
    run_frames(state, screen, [&](qv_gpu::CommandEncoder& encoder) {
        if (has_changed) overlay.upload(screen.device, width, height, picture, picture);
        overlay.draw(encoder, screen.picture.view());
    });
}
BENCHMARK(overlay)
    ->ArgName("new pictures")
    ->Arg(0)
    ->Arg(1)
    ->Unit(benchmark::kMicrosecond)
    ->UseManualTime()
    ->Iterations(200);

}  // namespace
