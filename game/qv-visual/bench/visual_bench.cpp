#include <benchmark/benchmark.h>

#include "../tests/demo_game.hpp"
#include "qv-visual/visual.hpp"

// What a frame of a race costs the processor. The graphics card's own work is not counted: what it still has to do is
// waited for between the frames.

namespace {

constexpr std::uint32_t width = 640, height = 360;

struct Race {
    DemoGame game{{demo::add_car, demo::add_cameras, demo::add_drivers, demo::add_level, demo::add_collision,
                   demo::add_textures, demo::add_materials, demo::add_models, demo::add_car_looks, demo::add_liveries,
                   demo::add_sky, demo::add_lighting, demo::add_scenery, demo::add_modes, demo::add_season}};
    std::vector<qv_gpu::Adapter> adapters = qv_gpu::Instance().adapters();
    qv_gpu::Device device =
        adapters.front()
            .create_device(
                {.label = "bench", .features = adapters.front().features(), .limits = qv_gpu::WantedLimits::Adapter})
            .value();
    qv_sandbox::Options options = {.ai = qv_sandbox::AiOptions{.count = 7}};
    qv_sandbox::Session session = game.start(options);
    qv_gpu::Texture target = device.create_texture(
        {.label = "target", .usage = qv_gpu::TextureUsage::RenderTarget, .width = width, .height = height});
    qv_visual::Visual visual = load();

    qv_visual::Visual load() {
        return {device,
                {target.format(), width, height, qv_render::Caps::probe(adapters.front())},
                game.archives,
                options,
                session.frame(1).placement.cars.size()};
    }

    void draw() { visual.render(target.view(), session.frame(1)); }
};

Race& race() {
    static Race race;
    return race;
}

void load(benchmark::State& state) {
    Race& r = race();
    for (auto _ : state) benchmark::DoNotOptimize(r.load());
}
BENCHMARK(load)->Unit(benchmark::kMillisecond);

// One tick and one picture of a race of eight cars.
void frame(benchmark::State& state) {
    Race& r = race();
    for (int warm_up = 0; warm_up < 400; ++warm_up) r.session.tick({});  // past the start
    r.draw();
    r.device.wait_idle();
    for (auto _ : state) {
        r.session.tick({});
        r.draw();
        state.PauseTiming();
        r.device.wait_idle();
        state.ResumeTiming();
    }
}
BENCHMARK(frame)->Unit(benchmark::kMillisecond);

}  // namespace
