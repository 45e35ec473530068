/*
 * Times two things on one crowded made-up level: a step of running power plays, and the building
 * of a library from the level's files. busy_level puts together the models, a looping timeline
 * that shows them all, and the trigger boxes. One benchmark steps the finished level, the other
 * builds it again and again.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "../tests/test_level.hpp"
#include "qv-powerplay/effects.hpp"

namespace qv_powerplay {
namespace {

// With every model on show, a step poses 30 × 100 = 3000 bones.
constexpr int bones = 100, models = 30, boxes = 100, cars = 8;

// A model of which every bone moves and turns in each of 200 frames.
demo::AnimatedModel busy_model(const std::string& path) {
    // Each bone hangs on the one before it and the first gets parent -1, so the skeleton is a
    // single chain.
    demo::AnimatedModel model = {.path = path};
    for (int bone = 0; bone < bones; ++bone) {
        demo::Bone& moving = model.animation.bones.emplace_back("joint_" + std::to_string(bone), bone - 1);
        for (int frame = 0; frame < 200; ++frame) {
            const float angle = 0.01f * static_cast<float>(frame + bone);
            moving.poses.push_back({{angle, 1, -angle}, {0, 0, std::sin(angle), std::cos(angle)}});
        }
    }
    return model;
}

TestLevel busy_level() {
    TestLevel level = {.plays = {{.id = "all", .timelines = {"plays/all"}}},
                       .timelines = {{.id = "all", .seconds = 6.5f, .looping = true}}};
    for (int i = 0; i < models; ++i) {
        const std::string path = "props/model" + std::to_string(i);
        level.models.push_back(busy_model(path));
        level.timelines[0].effects.push_back({.name = path, .type = 5, .start = 0, .end = 6.5f});
    }
    // Boxes lie 50 apart and the cars 300 apart, so car 1 is at box 6 and car 7 at box 42.
    for (int i = 0; i < boxes; ++i) {
        const std::string id = "trigger" + std::to_string(i);
        level.triggers.push_back({.id = id, .powerplay = "all"});
        level.boxes.push_back({id, {50 * static_cast<float>(i), 0, 0}, {30, 10, 30}});
    }
    return level;
}

// What power plays take of a tick when a lot is going on.
void tick(benchmark::State& state) {
    Powerplays powerplays(busy_level().library());
    // Started before the timing, so that the loop measures a play that is already running.
    powerplays.runner.start(0);
    World world;
    std::vector<Racer> racers(cars);
    for (std::size_t i = 0; i < racers.size(); ++i)
        racers[i] = {.key = i, .position = {static_cast<float>(300 * i), 0, 0}, .is_player = i == 0};
    std::size_t posed = 0;
    for (auto _ : state) {
        // Set back in each pass, so the counter shows the bones of one step and not their sum.
        posed = 0;
        for (const Piece& piece : powerplays.step(world, racers, {}).pieces) posed += piece.pose->palette.size();
    }
    state.counters["bones"] = static_cast<double>(posed);
}
BENCHMARK(tick)->Unit(benchmark::kMicrosecond);

// What the start of a race takes for as much.
void load(benchmark::State& state) {
    const TestFiles files = busy_level().files();
    for (auto _ : state) benchmark::DoNotOptimize(files.build());
}
BENCHMARK(load)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace qv_powerplay
