/*
 * Plays the program on a virtual screen and checks its output, exit status and picture. play()
 * runs an App in an event loop for a limited number of frames; Hands sits between the two and lets
 * a test press keys, resize or break something before a frame is drawn. Two library functions are
 * replaced here, so that tests can reach the graphics device and pretend another refresh rate. The
 * suite shares one demo game folder, so what a test changes there can reach later ones.
 */
#include <SDL.h>
#include <dlfcn.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <fstream>
#include <functional>
#include <optional>
#include <set>

#include "qv-base/fatal.hpp"
#include "qv-base/testing/program.hpp"
#include "qv-gpu/webgpu_abi.hpp"
#include "qv-native/app.hpp"
#include "qv-window/testing/virtual_screen.hpp"

// Somebody plays: the program in its window, with hands on the keys.

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

qv_gpu::native::Device* gpu = nullptr;  // that draws the window
std::optional<int> screen_hz;           // instead of what the screen tells

}  // namespace

// The program's own calls arrive here first.
extern "C" qv_gpu::native::Queue* wgpuDeviceGetQueue(qv_gpu::native::Device* device) {
    // Kept so that a test can later force the loss of the very device that the program uses.
    gpu = device;
    using Call = qv_gpu::native::Queue*(qv_gpu::native::Device*);
    // RTLD_NEXT finds the library's own function, the next one after this definition. A call by
    // name would come back here without end.
    return reinterpret_cast<Call*>(dlsym(RTLD_NEXT, "wgpuDeviceGetQueue"))(device);
}
extern "C" int SDL_GetCurrentDisplayMode(int display, SDL_DisplayMode* mode) {
    using Call = int(int, SDL_DisplayMode*);
    const int result = reinterpret_cast<Call*>(dlsym(RTLD_NEXT, "SDL_GetCurrentDisplayMode"))(display, mode);
    // While screen_hz is empty, the screen's own rate stays.
    mode->refresh_rate = screen_hz.value_or(mode->refresh_rate);
    return result;
}
extern "C" void wgpuDeviceForceLoss(qv_gpu::native::Device*, std::uint32_t reason, qv_gpu::abi::StringView message);

namespace qv_native {
namespace {

using qv_window::Key;
namespace fs = std::filesystem;

// Lets the program run and does something before each of its frames.
class Hands final : public qv_window::Handler {
public:
    using Act = std::function<void(App& app, int frame)>;  // frames count from 1
    Hands(App& app, Act act) : app_(app), act_(std::move(act)) {}

    void resumed(qv_window::EventLoop& loop) override { app_.resumed(loop); }
    void resized(qv_window::Size inner_size) override { app_.resized(inner_size); }
    void close_requested(qv_window::EventLoop& loop) override { app_.close_requested(loop); }
    void key_changed(Key, bool) override {}  // nobody else is at the keyboard
    void redraw_requested(qv_window::EventLoop& loop) override {
        // The act comes first, so a key it presses can count for the frame of that number, while a
        // picture it takes shows only the frames before.
        act_(app_, ++frame_);
        app_.redraw_requested(loop);
    }

private:
    App& app_;
    Act act_;
    int frame_ = 0;
};

class Play : public testing::Test {
protected:
    static void SetUpTestSuite() {
        // The process id keeps test programs that run at the same time out of each other's folder.
        game = testing::TempDir() + "play-" + std::to_string(getpid());
        ASSERT_EQ(qv_base::run_program(MAKE_DEMO_GAME " " + game).status, 0);
    }
    static void TearDownTestSuite() { fs::remove_all(game); }

    void SetUp() override {
        ASSERT_TRUE(screen_.runs());
        setenv("DISPLAY", screen_.display().c_str(), 1);
        // With a Wayland session at hand, the window could open there instead of on the virtual X
        // screen. The environment must be complete before play() opens the event loop.
        unsetenv("WAYLAND_DISPLAY");
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        setenv("QV_CONFIG", (game + "/settings.ini").c_str(), 1);
        setenv("QV_FE_FLAT", "1", 1);
    }

    // Plays so many frames, and tells how it ended.
    struct End {
        int status;
        std::string output, errors;
    };
    End play(
        sandbox::Args args, std::uint32_t frames, const Hands::Act& act = [](App&, int) {}) {
        args.game_dir = game;
        const qv_base::FatalThrows fatal_errors_are_told;
        testing::internal::CaptureStdout();
        testing::internal::CaptureStderr();
        int status = -1;
        {
            // Loop and App live only in this block: they are gone before the captured text is
            // fetched, so what their destructors print is caught too. The status has to be read
            // while the App still exists.
            const auto loop = qv_window::open_event_loop().value();
            App app({.args = args,
                     .rate = {},
                     .adapter = {},
                     .frame_limit = frames,
                     .settings = {.width = 320, .height = 180}});
            Hands hands(app, act);
            loop->run(hands);
            status = app.exit_status();
        }
        return {status, testing::internal::GetCapturedStdout(), testing::internal::GetCapturedStderr()};
    }

    static inline std::string game;
    qv_window::VirtualScreen screen_;
};

TEST_F(Play, TheKeysDriveTheCar) {
    const End end = play({.level = "DownTown", .pad_debug = true}, 100, [](App& app, int frame) {
        if (frame == 1) app.key_changed(Key::KeyW, true);
    });
    EXPECT_EQ(end.status, 0) << end.errors;
    EXPECT_THAT(end.output, HasSubstr("level loaded in "));
    EXPECT_THAT(end.output, HasSubstr("engine: Murel bank audio/murel/_outputfiles/musclecar_12.murel"));
    EXPECT_THAT(end.output, HasSubstr("Ambience: downtown_streamed/"));
    // The speed must begin with a digit from 1 to 9, so a car at 0.0 or 0.9 mph fails.
    EXPECT_THAT(end.output, ContainsRegex("throttle 1.00 brake 0.00 \\| [1-9][0-9.]* mph"));
    EXPECT_EQ(end.errors, "");
}

TEST_F(Play, RacesFromTheMenusCanBeLeftForOthers) {
    constexpr Key enter = Key::Enter, down = Key::ArrowDown, escape = Key::Escape;
    const std::vector<Key> keys{enter,  down,  enter, enter, enter, enter,  // quick play: mode, track, car, race
                                escape, enter, enter, enter, enter,         // the same race again
                                escape, down,  down,  enter};               // and out of the program
    const End end = play({}, 500, [&](App& app, int frame) {
        // One key every third frame: frame 3 presses keys[0], frame 6 keys[1], and so on to
        // keys[14] at frame 45. The frames in between let the program react.
        const std::size_t next = static_cast<std::size_t>(frame) / 3;
        if (frame % 3 != 0 || next > keys.size()) return;
        for (const bool pressed : {true, false}) app.key_changed(keys[next - 1], pressed);
    });
    EXPECT_EQ(end.status, 0);
    EXPECT_EQ(end.errors, "");
    std::size_t races = 0;
    // The search goes on one character past the last hit, or it would find the same one again.
    for (std::size_t at = 0; (at = end.output.find("engine: Murel bank", at)) != end.output.npos; ++at) ++races;
    EXPECT_EQ(races, 2u) << end.output;
    // The last keys leave the program, so it must end by itself before the frame limit.
    EXPECT_THAT(end.output, Not(HasSubstr("500 frames")));
}

TEST_F(Play, TheMenusStayWhenARaceCannotBeLoaded) {
    const std::string sectors = game + "/data/environments/levels/downtown/sectors";
    fs::rename(sectors, sectors + "-away");
    const End end = play({}, 30, [&](App& app, int frame) {
        constexpr std::array keys{Key::Enter, Key::ArrowDown, Key::Enter, Key::Enter, Key::Enter, Key::Enter};
        if (static_cast<std::size_t>(frame) > keys.size()) return;
        for (const bool pressed : {true, false}) app.key_changed(keys[frame - 1], pressed);
    });
    // Put back before the checks, because other tests load the same folder.
    fs::rename(sectors + "-away", sectors);
    EXPECT_EQ(end.errors, sectors + "/downtown.static.ark: No such file or directory\n");
    // The keys are done by frame 6. Reaching the limit of 30 shows that the failed load did not
    // end the program.
    EXPECT_THAT(end.output, HasSubstr("30 frames; "));
}

TEST_F(Play, TellsWhyASaveIsNotRead) {
    const std::string save = game + "/a.save";
    setenv("QV_IMPORT_SAVE", save.c_str(), 1);
    const End missing = play({}, 1);
    std::ofstream(save) << "a save\n";
    // Now the file exists, but an earlier run in this folder has begun a career, which an import
    // must not replace. The test writes no profile itself.
    const End too_late = play({}, 1);
    unsetenv("QV_IMPORT_SAVE");
    EXPECT_EQ(missing.errors, "the save was not read: " + save + ": No such file or directory\n");
    EXPECT_EQ(too_late.errors,
              "the save was not read: a career has begun already, in " + game + "/quorzen-port-profile.ini\n");
}

TEST_F(Play, TheWindowShowsTheRace) {
    std::vector<std::uint32_t> shown;
    const End end = play({.level = "downtown"}, 20, [&](App&, int frame) {
        if (frame == 20) shown = screen_.pixels();
    });
    EXPECT_EQ(end.status, 0);
    // A pixel of 0 counts as unlit. The window has 320 * 180 = 57600 pixels: more than 51840 must
    // be lit, but no more than 57600, or something shows outside the window.
    const std::size_t lit = shown.size() - static_cast<std::size_t>(std::ranges::count(shown, 0u));
    EXPECT_GT(lit, 320 * 180 * 0.9);  // nearly all of the window
    EXPECT_LE(lit, 320 * 180);
    EXPECT_GT(std::set(shown.begin(), shown.end()).size(), 1000u);  // colours
}

TEST_F(Play, TheRaceGoesOnWhileTheWindowChanges) {
    const End end = play({.level = "downtown"}, 12, [](App& app, int frame) {
        if (frame == 3) app.resized({200, 300});
        // From here to frame 7 there is no area to draw on, yet these frames must count towards
        // the 12.
        if (frame == 5) app.resized({0, 0});  // minimised
        if (frame == 8) app.resized({320, 180});
    });
    EXPECT_EQ(end.status, 0);
    EXPECT_THAT(end.output, HasSubstr("12 frames; "));
    EXPECT_EQ(end.errors, "");
}

TEST_F(Play, TimeNeverRunsFasterThanOnTheClock) {
    // The program believes in 30 Hz, but frames come as fast as they are drawn. Were each taken
    // for 1/30 s, the game would run too fast.
    screen_hz = 30;  // but this one waits for nothing
    const End end = play({}, 300);
    // This is a global, so it is reset before a failed check can leave the test.
    screen_hz.reset();
    EXPECT_THAT(end.output, HasSubstr("display: target 30.00 Hz, present Fifo, pacing VsyncLocked"));
    const std::size_t rate = end.output.find(" fps, ");
    ASSERT_NE(rate, end.output.npos) << end.output;
    // Adding 6 skips the characters of " fps, ", and stod stops after the number. The game is made
    // for 60 ticks a second, so 80 leaves room for uneven timing.
    EXPECT_LT(std::stod(end.output.substr(rate + 6)), 80) << end.output;  // ticks a second
}

TEST_F(Play, ALostGraphicsCardEndsItWithAMessage) {
    const End end = play({.level = "downtown"}, 100, [](App&, int frame) {
        if (frame == 3) wgpuDeviceForceLoss(gpu, 1, {"unplugged"});
    });
    EXPECT_EQ(end.status, 1);
    EXPECT_THAT(end.errors, HasSubstr("unplugged"));
    EXPECT_THAT(end.errors, HasSubstr("The graphics card has stopped working for this program."));
    EXPECT_THAT(end.output, Not(HasSubstr("100 frames")));
}

TEST_F(Play, ARaceThatCannotBeLoadedEndsItWithOneMessage) {
    const struct {
        sandbox::Args args;
        std::string error;
    } cases[] = {
        {{.level = "nowhere"}, game + "/data/environments/levels/nowhere/nowhere.ark: No such file or directory\n"},
        {{.level = "downtown", .car = "tractor"}, "no car tractor\n"},
        {{.level = "downtown", .powerplay = "tower"}, "no powerplay named like \"tower\" in downtown a\n"},
    };
    // The whole error text is compared, so a second message would fail too. Unlike a failed load
    // from the menus, these end the program with status 1.
    for (const auto& [args, error] : cases) {
        const End end = play(args, 5);
        EXPECT_EQ(end.status, 1);
        EXPECT_EQ(end.errors, error);
    }
}

}  // namespace
}  // namespace qv_native
