/*
 * Runs one windowless job: a sound test, a replay written as text, a camera trace, or pictures.
 * headless() goes through a table of modes and calls the first one whose option is set. The race
 * jobs share a pattern: open the files, build the options with the rest filter, read the script,
 * run the ticks and write the result. The first failure travels up as text, and headless() hands
 * it to the caller.
 */
#include "qv-native/headless.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <initializer_list>
#include <limits>
#include <optional>
#include <utility>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-native/game_files.hpp"
#include "qv-native/gpu_choice.hpp"
#include "qv-native/menu_pictures.hpp"
#include "qv-native/output.hpp"
#include "qv-race-sound/race_sound.hpp"
#include "qv-sandbox/replay.hpp"
#include "qv-sandbox/session.hpp"
#include "qv-system/system.hpp"
#include "qv-visual/offscreen.hpp"

namespace qv_native::sandbox {
namespace {

namespace fs = std::filesystem;
using qv_sandbox::Script;
using Failure = std::unexpected<std::string>;

// Length of a replay or trace when no tick count is given: 12 s at the replay's 60 ticks a second.
constexpr std::uint64_t usual_ticks = 720;

// A script that can't be parsed is an error here; only a missing one is replaced by the first lap.
std::expected<Script, std::string> script(const Args& args) {
    return args.script ? Script::parse(*args.script) : Script::first_lap();
}

// Applies the same rest filter as load_game(), so that a race without a window runs under the same
// rule as one in it.
qv_sandbox::Options race_options(const Args& args) {
    qv_sandbox::Options options = args.options();
    options.rest = rest_filter(options.level, qv_system::environment("QV_REST"));
    return options;
}

// Needs the game's folder but opens no archives here. Like the other modes it dereferences its own
// option, which the table in headless() has checked.
std::expected<void, std::string> audio_test(const Args& args, const qv_display::Pref&) {
    auto folder = game_folder(args);
    if (!folder) return Failure(folder.error());
    qv_race_sound::Request request{.game_folder = std::move(*folder), .limiter = args.audio_limiter};
    request.level = args.options().level;
    // The request's own track stays unless the arguments name one.
    request.track = args.music_track.value_or(request.track);
    return qv_race_sound::self_test(std::move(request), *args.audio_test);
}

// Runs the bare simulation, without session, camera or graphics card, and writes its report as
// text.
std::expected<void, std::string> scripted_drive(const Args& args, const qv_display::Pref&) {
    const auto files = race_files(args);
    if (!files) return Failure(files.error());
    const qv_sandbox::Options options = race_options(args);
    auto sim = qv_sandbox::Sim::create(files->archives(), options);
    if (!sim) return Failure(sim.error());
    tell_what_is_missing(*files);
    const auto controls = script(args);
    if (!controls) return Failure(controls.error());

    const std::uint64_t ticks = args.ticks.value_or(usual_ticks);
    // The whole run is collected in memory first, so a job that fails earlier leaves the output
    // file untouched.
    const std::string text = qv_sandbox::replay::run(*sim, *controls, ticks, qv_game::LoopKind::Hz60, 60);
    if (auto written = write_output(*args.replay, qv_base::bytes_of(text)); !written) return written;
    fmt::print("{} ticks written to {}\n", ticks, qv_base::utf8_from_path(*args.replay));
    return {};
}

// Where the car and the camera are, on which side of the start line, and how the camera looks at the car.
std::string trace_row(std::uint64_t tick, const std::optional<qv_sandbox::Track>& track, float mph,
                      const qv_sandbox::FrameView& frame) {
    // Distance from the start line as the track measures it. Without a track it is NaN, so the row
    // keeps its number of columns.
    const auto side = [&](const qv_math::V3& position) {
        return track ? track->line_side(position).distance : std::numeric_limits<float>::quiet_NaN();
    };
    // The car's position is its transform applied to the origin; cars[0] must exist.
    const qv_math::V3 car = frame.placement.cars[0].transform.point({});
    const qv_camera::Camera& camera = frame.camera;

    std::string row = fmt::format("{}", tick);
    // Puts a tab before each value, so the tick that starts the row needs none and the row has no
    // trailing tab.
    const auto add = [&](int decimals, std::initializer_list<float> values) {
        for (const float value : values) row += "\t" + qv_base::fixed(value, decimals);
    };
    const auto add_vector = [&](int decimals, const qv_math::V3& v) { add(decimals, {v.x, v.y, v.z}); };
    // The order of these calls must match the header line in camera_trace(): 1 tick, 3 single
    // values, 4 vectors of 3 and the field of view make 17 columns.
    add(3, {side(car), side(camera.position), mph});
    add_vector(4, car);
    add_vector(4, camera.position);
    add_vector(5, camera.basis.forward);
    add_vector(5, camera.basis.up);
    add(4, {camera.fov_16_to_9 * qv_camera::degrees_per_radian});
    return row + "\n";
}

std::expected<void, std::string> camera_trace(const Args& args, const qv_display::Pref&) {
    const auto files = race_files(args);
    if (!files) return Failure(files.error());
    const qv_sandbox::Options options = race_options(args);
    auto session = qv_sandbox::Session::create(files->archives(), options);
    if (!session) return Failure(session.error());
    const auto controls = script(args);
    if (!controls) return Failure(controls.error());
    // The track serves only the two line columns, so a failure to load it doesn't stop the trace.
    std::optional<qv_sandbox::Track> track;
    if (auto loaded = qv_sandbox::Track::load(files->archives(), options.level, options.subtrack)) track = *loaded;

    std::string text =
        "tick\tline_car\tline_cam\tmph\tcar_x\tcar_y\tcar_z\tcam_x\tcam_y\tcam_z\tfwd_x\tfwd_y\tfwd_z\tup_x\tup_y\tup_"
        "z\t"
        "fov_deg\n";
    for (std::uint64_t tick = 0; tick < args.ticks.value_or(usual_ticks); ++tick) {
        // The tick runs before the frame is taken, so row 0 shows the state after the first tick,
        // not the starting grid.
        const float mph = session->tick(controls->at(tick)).car.mph;
        text += trace_row(tick, track, mph, session->frame(1));
    }
    if (auto written = write_output(*args.camtrace, qv_base::bytes_of(text)); !written) return written;
    fmt::print("camera trace written to {}\n", qv_base::utf8_from_path(*args.camtrace));
    return {};
}

// ---- Pictures of a race

std::expected<qv_visual::offscreen::Request, std::string> picture_request(const Args& args,
                                                                          const qv_gpu::Limits& limits) {
    const auto size = picture_size(args, limits);
    if (!size) return Failure(size.error());
    const std::uint32_t frames = *args.png;
    std::optional<qv_visual::offscreen::PowerplayRequest> powerplay;
    // A power play race may be asked for without a name; the name is then empty, and start and
    // camera keep their defaults.
    if (args.powerplay || args.pp_race) powerplay = {.name = args.powerplay.value_or(""), .race = args.pp_race};
    if (args.powerplay) {  // who names one wants to see it
        constexpr std::uint64_t usual_start = 30;
        powerplay->start = args.pp_at.value_or(usual_start);
        const OrbitCamera camera = args.pp_cam.value_or(OrbitCamera{});
        // A camera distance of zero or less leaves the request's own camera in place.
        if (camera.distance > 0) powerplay->camera = {camera.yaw, camera.distance, camera.height};
    }
    // With no interval given, every takes the number of frames, but at least 1: 24 frames give 24,
    // and 0 frames give 1 rather than a step of zero.
    return qv_visual::offscreen::Request{.width = size->width,
                                         .height = size->height,
                                         .frames = frames,
                                         .every = args.every.value_or(std::max(frames, 1u)),
                                         .from = args.from.value_or(0),
                                         .view = args.view.value_or(0),
                                         .powerplay = std::move(powerplay),
                                         .hud = args.hud};
}

std::expected<void, std::string> offscreen_png(const Args& args, const qv_display::Pref& adapter) {
    const auto files = race_files(args);
    if (!files) return Failure(files.error());
    const auto gpu = gpu_choice::open(adapter);
    if (!gpu) return Failure(gpu.error());
    const auto request = picture_request(args, gpu->device.limits());
    if (!request) return Failure(request.error());
    // The time printed at the end starts here, after the files and the graphics card have been
    // opened.
    const auto start = std::chrono::steady_clock::now();
    const qv_sandbox::Options options = race_options(args);
    const auto controls = script(args);
    if (!controls) return Failure(controls.error());

    const fs::path folder = args.out.value_or("out/first-lap");
    // The folder is made before the run, so one that can't be created costs no rendering time.
    if (auto created = create_folder(folder); !created) return created;

    std::string taken;  // a line for each picture; they come last
    // Called by the run for a finished picture: frame 7 goes to frame_0007.png, and a lit share of
    // 0.25 is noted as 25.0 %. A failed write is returned to the run.
    const auto keep = [&](const qv_visual::offscreen::Shot& shot) {
        const fs::path path = folder / fmt::format("frame_{:04}.png", shot.frame);
        taken += fmt::format("{}: tick {}, {:.1f} % lit, mean change {:.2f}\n", qv_base::utf8_from_path(path),
                             shot.tick, shot.lit * 100, shot.mean_change);
        return write_output(path, shot.png);
    };
    const auto stats =
        qv_visual::offscreen::run(gpu->device, gpu->caps, files->archives(), options, *controls, *request, keep);
    // Device errors are printed before the result is checked, so they are seen even when the run
    // failed; they may explain why.
    for (const qv_gpu::Error& error : gpu->device.take_errors()) fmt::print(stderr, "GPU error: {}\n", error.text);
    if (!stats) return Failure(stats.error());
    fmt::print("loaded {} models, {} draws, {} pipelines, {} build errors, {} meshes skipped; {:.1f} s in all\n",
               stats->models, stats->draws, stats->pipelines, stats->build_errors, stats->meshes_skipped,
               std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    if (stats->first_error) fmt::print("first error: {}\n", *stats->first_error);
    // Waits until after the run, because only its statistics know what was left out.
    tell_what_is_missing(*files, stats->left_out);
    fmt::print("{}", taken);
    return {};
}

}  // namespace

std::expected<bool, std::string> headless(const Args& args, const qv_display::Pref& adapter) {
    using Mode = std::function<std::expected<void, std::string>(const Args&, const qv_display::Pref&)>;
    // The order is the priority: with both a replay and pictures asked for, only the replay runs.
    const std::pair<bool, Mode> modes[] = {
        {args.audio_test.has_value(), audio_test}, {args.replay.has_value(), scripted_drive},
        {args.camtrace.has_value(), camera_trace}, {args.menu_shots.has_value(), menu_shots},
        {args.fe_layer.has_value(), scene_shot},   {args.png.has_value(), offscreen_png},
    };
    for (const auto& [is_asked_for, run] : modes) {
        if (!is_asked_for) continue;
        // A failed mode ends the search; the next one is not tried in its place.
        if (const auto done = run(args, adapter); !done) return Failure(done.error());
        return true;
    }
    return false;
}

}  // namespace qv_native::sandbox
