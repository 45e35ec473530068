// A frame of a full level: 5,000 pieces in 1,500 materials, drawn for the camera and for three shadow cascades. The
// times are those of the main thread; the GPU is idle whenever it is given something.

#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <stdexcept>

#include "qv-assets/model.hpp"
#include "qv-scene/scene.hpp"
#include "qv-scene/shadow.hpp"
#include "writers/materials.hpp"
#include "writers/models.hpp"

namespace {

using namespace qv_scene;

constexpr int model_count = 100, pieces_per_model = 50, material_count = 1500;

// The constants tables give name, first register and number of registers, and must agree with the
// assembly: TransViewProj fills c0 to c3, which is why scale starts at c4. Vertex and pixel shader
// count their registers separately. The materials set scale and tint by these names.
const demo::ShaderPair solid = {
    .name = "0solid",
    .vertex = {.assembly = R"(vs_3_0
                                    dcl_position v0
                                    dcl_normal v1
                                    dcl_texcoord v2
                                    dcl_position o0
                                    dcl_texcoord o1
                                    dp4 o0.x, v0, c0
                                    dp4 o0.y, v0, c1
                                    dp4 o0.z, v0, c2
                                    dp4 o0.w, v0, c3
                                    mul o1, v2, c4)",
               .constants = {{"TransViewProj", "c0", 4}, {"scale", "c4", 1}}},
    .pixel = {.assembly = R"(ps_3_0
                                    dcl_texcoord v0
                                    dcl_2d s0
                                    texld r0, v0, s0
                                    mul oC0, r0, c0
                                    mov oC1, c1
                                    mov oC2, c1)",
              .constants = {{"tint", "c0", 1}, {"WorldCameraPos", "c1", 1}, {"tex", "s0", 1}}}};

// Counts from an arbitrary start, so only differences between two calls mean anything. The steady
// clock does not jump when the system time is set.
double milliseconds() {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

std::string material_name(int number) {
    // Wraps around, so any piece number leads to a material that exists: 1505 gives "material 5".
    return "material " + std::to_string(number % material_count);
}

struct Level {
    Level() : device(create_device()), scene(device), targets(device, 1280, 720), shadows(device) {
        std::vector<demo::Material> materials;
        for (int i = 0; i < material_count; ++i) {
            // Runs from 0 to just below 1, so no two materials have the same values.
            const auto shade = static_cast<float>(i) / material_count;
            materials.push_back({.name = material_name(i),
                                 .shader = "0solid",
                                 .vertex_values = {{"scale", 4, {{1 + shade, 1, 1, 1}}}},
                                 .pixel_values = {{"tint", 0, {{shade, 1, 1, 1}}}}});
        }
        library.add(qv_materials::Library::Kind::Cxf, 0, demo::materials::write_shaders({solid}));
        library.add(qv_materials::Library::Kind::Irds, 0, demo::materials::write(materials));
        for (int i = 0; i < model_count; ++i) add_model(i);
        scene.finish();
    }

    // Boxes in a fan in front of the camera, from near by to 900 m away.
    void add_model(int model) {
        std::vector<demo::ModelPart> parts;
        for (int i = 0; i < pieces_per_model; ++i) {
            const int number = model * pieces_per_model + i;
            // 7 and 1500 have no common factor, so any 1500 pieces in a row use every material
            // once and neighbours never share one.
            const auto material = material_name(number * 7);
            // The same material is named again for the shadow pass, so that a box can be drawn for
            // the camera and for the cascades.
            demo::ModelPart part = {.material = material, .further_passes = {{"shadow_opaque", material}}};
            const float distance = 10 + static_cast<float>(number) * 0.178f;
            // At most 0.4 of the distance to either side. The camera in frame sees tan(0.45) * 16
            // / 9 = 0.86 of it, so the boxes stay between the left and right edges of the view.
            const float side = std::sin(static_cast<float>(number)) * 0.4f * distance;
            parts.push_back(part.box({side, 1, distance}, {1, 1, 1}));
        }
        const demo::Bytes entry = demo::models::write(parts);
        const auto parsed = qv_assets::model::Model::parse(entry).value();
        const qv_materials::Library* libraries[] = {&library};
        // The entry and the parsed model end with this method, while the scene is drawn long after
        // it.
        scene.add_model_textured({.model = parsed,
                                  .data = std::span(entry).subspan(parsed.stream_loc(entry).offset),
                                  .libraries = libraries});
    }

    // Static because the constructor needs it before the members exist, and because
    // scene_of_one_box takes its device from here too.
    static qv_gpu::Device create_device() {
        const auto adapters = qv_gpu::Instance().adapters();
        if (adapters.empty()) throw std::runtime_error("no GPU");
        return adapters.front().create_device({.label = "bench", .limits = qv_gpu::WantedLimits::Adapter}).value();
    }

    qv_materials::Library library;
    // Has to stay ahead of scene, targets and shadows: members are built in this order, and those
    // three are built from the device. They are also destroyed before it.
    qv_gpu::Device device;
    Scene scene;
    Targets targets;
    ShadowTargets shadows;
};

// Sums in milliseconds over all passes and frames of a run; frame turns them into averages.
struct Times {
    double constants = 0, drawing = 0, submitting = 0;
};

// Draws the shadow cascades, then the camera's view, each with its own encoder and submission, and
// adds the time of the three steps to times.
void draw_frame(Level& level, const Camera& camera, Times& times) {
    const ShadowRig rig = {.range = 300};
    const auto cascades = shadow::fit(camera, {0.4f, -0.7f, 0.2f}, rig, 0.2f);
    const auto pass = [&](const Camera& from, ViewSlot slot, const auto& render) {
        // Waits before the clock is read, so that work left on the GPU by the pass before is not
        // counted.
        level.device.wait_idle();
        const double start = milliseconds();
        // The constants of a view are set before anything is recorded for it, and are timed apart
        // from the drawing.
        level.scene.set_camera_for(from, {}, slot);
        const double constants_end = milliseconds();
        qv_gpu::CommandEncoder encoder = level.device.create_encoder("frame");
        render(encoder, SceneView{&level.scene, &from});
        const double drawing_end = milliseconds();
        level.device.submit(std::move(encoder));
        times.constants += constants_end - start;
        times.drawing += drawing_end - constants_end;
        // Ends when submit returns: this is the cost of handing the work over, not of the GPU
        // doing it.
        times.submitting += milliseconds() - drawing_end;
    };
    for (std::size_t i = 0; i < cascades.size(); ++i) {
        // All cascades use the one Shadow slot. It is set anew for each, and the cascade is
        // submitted before the next one sets it.
        pass(cascades[i].camera, ViewSlot::Shadow, [&](qv_gpu::CommandEncoder& encoder, const SceneView& view) {
            level.shadows.render(encoder, {&view, 1}, i);
        });
    }
    pass(camera, ViewSlot::Main, [&](qv_gpu::CommandEncoder& encoder, const SceneView& view) {
        Scene::render_gbuffer(encoder, level.targets, {&view, 1});
    });
}

void frame(benchmark::State& state) {
    // The library calls this function several times while it looks for a good number of
    // iterations, and once more for the other argument. Static, the level is built only once.
    static Level level;
    const bool looks_away = state.range(0) != 0;  // nothing is drawn: what remains is the engine's own work
    Times times;
    // The level outlives a run, so its counts go on from the last one. The statistics are set
    // back; of the uploaded bytes the starting value is subtracted at the end.
    level.scene.stats = {};
    const std::uint64_t uploaded = level.scene.uploaded_constants();
    float turn = 0;
    for (auto _ : state) {
        // Eye and target move sideways together, so the direction stays the same but every frame
        // has a new camera matrix.
        turn += 0.001f;
        // The boxes lie towards positive z, so a target at z = -1 has all of them behind the
        // camera.
        const Camera camera =
            Camera::looking_at({turn, 8, 0}, {turn, 8, looks_away ? -1.0f : 1.0f}, 0.9f, 16.0f / 9, 0.2f, 1000);
        const Times before = times;
        draw_frame(level, camera, times);
        // The sums after the frame less those before it give the time of this frame without the
        // waiting. The library wants seconds, hence the division.
        state.SetIterationTime((times.constants + times.drawing + times.submitting - before.constants - before.drawing -
                                before.submitting) /
                               1e3);
    }
    const auto each = [](double sum) { return benchmark::Counter(sum, benchmark::Counter::kAvgIterations); };
    state.counters["constants_ms"] = each(times.constants);
    state.counters["drawing_ms"] = each(times.drawing);
    state.counters["submit_ms"] = each(times.submitting);
    state.counters["draws"] = each(level.scene.stats.draws);
    state.counters["bind_groups"] = each(level.scene.stats.bind_groups);
    state.counters["vertex_buffers"] = each(level.scene.stats.vertex_buffers);
    state.counters["uploaded_KB"] = each(static_cast<double>(level.scene.uploaded_constants() - uploaded) / 1024);
}
// A car has a scene for each wheel, and every car brings its own.
void scene_of_one_box(benchmark::State& state) {
    const qv_gpu::Device device = Level::create_device();
    qv_materials::Library library;
    library.add(qv_materials::Library::Kind::Cxf, 0, demo::materials::write_shaders({solid}));
    library.add(qv_materials::Library::Kind::Irds, 0,
                demo::materials::write({demo::Material{.name = "wheel", .shader = "0solid"}}));
    const qv_materials::Library* libraries[] = {&library};
    demo::ModelPart part = {.material = "wheel", .further_passes = {{"shadow_opaque", "wheel"}}};
    const demo::Bytes entry = demo::models::write({part.box({}, {1, 1, 1})});
    const auto model = qv_assets::model::Model::parse(entry).value();
    std::vector<Scene> scenes;  // the GPU library knows shaders and pipelines again while somebody has them
    // Each call appends a scene and keeps it. The vector may move its scenes when it grows, so the
    // reference is used only within this call.
    const auto add = [&] {
        Scene& scene = scenes.emplace_back(device);
        const auto report = scene.add_model_textured(
            {.model = model, .data = std::span(entry).subspan(model.stream_loc(entry).offset), .libraries = libraries});
        // The one box counts twice, once for its own pass and once for shadow_opaque.
        if (report.drawn != 2) state.SkipWithError("nothing drawn");
        scene.finish();
    };
    // The first scene has to make the shaders and pipelines and is not timed. The loop then
    // measures what a further scene costs while those are still held.
    add();
    for (auto _ : state) add();
}
BENCHMARK(scene_of_one_box)->Unit(benchmark::kMillisecond);

// Manual time makes the library use what SetIterationTime reports instead of its own clock, which
// would include the waiting for the GPU.
BENCHMARK(frame)->Arg(0)->Arg(1)->ArgName("looks_away")->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
