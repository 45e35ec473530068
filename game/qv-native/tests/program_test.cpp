/*
 * Runs the built program as a separate process and checks its exit status, output and error text.
 * run() builds the command with a cleaned environment, to which a test adds what it needs. Without
 * a display the program ends early, which gives quick failing runs; the last test adds a virtual
 * screen and a demo game to get real frames.
 */
#include "qv-base/testing/program.hpp"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <string>
#include <string_view>

#include "qv-window/testing/virtual_screen.hpp"

// The program from outside: what it prints and how it ends.
namespace {

qv_base::ProgramRun run(const std::string& environment, const std::string& arguments) {
    // env applies assignments from left to right, so a test's own QV_LOG or QV_CONFIG replaces the
    // default before it. Display and game folder are removed so that the caller's own cannot
    // change the result.
    return qv_base::run_program(
        "env -u DISPLAY -u WAYLAND_DISPLAY -u QV_GAME_DIR QV_LOG=0 QV_CONFIG=/nowhere/settings.ini " + environment +
        " " QV_NATIVE_PROGRAM " " + arguments);
}

TEST(Program, EndsWithAMessageWhenItIsMisused) {
    const struct {
        const char* arguments;
        int status;
        const char* error;
    } cases[] = {
        {"--laps", 2, "--laps needs a value\n"},
        {"--speed=9", 2, "unknown option --speed=9\n"},
        {"--display-rate fast", 2,
         "invalid display rate \"fast\" (original, match, uncapped or a positive number of Hz)\n"},
    };
    for (const auto& [arguments, status, error] : cases) {
        const auto result = run("", arguments);
        EXPECT_EQ(result.status, status) << arguments;
        EXPECT_EQ(result.errors, error);
    }
    // Failing to start gives 1, while the wrong usage above gives 2.
    const auto without_screen = run("", "");
    EXPECT_EQ(without_screen.status, 1);
    EXPECT_TRUE(without_screen.errors.contains("no window can be opened: ")) << without_screen.errors;
}

// Two runs that begin in the same second, each with a failure that its log must tell.
TEST(Program, EveryRunLeavesALogOfItsOwn) {
    std::set<std::string> logs;
    for (int i = 0; i < 2; ++i) {
        const auto result = run("QV_LOG=1", "");
        constexpr std::string_view announcement = "session log: ";
        ASSERT_TRUE(result.output.starts_with(announcement)) << result.output;
        // The announcement is 13 characters long. find counts from the start of the text, so 13 is
        // taken off again to get the length of the path alone.
        const auto path =
            result.output.substr(announcement.size(), result.output.find(" (local only") - announcement.size());
        std::ifstream file(path);
        const std::string log{std::istreambuf_iterator<char>(file), {}};
        EXPECT_TRUE(log.contains("] no window can be opened: ")) << log;
        // A path that occurred before is not inserted, and second is then false.
        EXPECT_TRUE(logs.insert(path).second) << path;
    }
    for (const auto& path : logs) std::filesystem::remove(path);
}

TEST(Program, ShowsFramesInItsWindow) {
    const qv_window::VirtualScreen screen;
    ASSERT_TRUE(screen.runs());
    const std::string game = testing::TempDir() + "shown-" + std::to_string(getpid());
    ASSERT_EQ(qv_base::run_program(MAKE_DEMO_GAME " " + game).status, 0);
    std::ofstream(game + "/settings.ini") << "[display]\nwidth = 320\nheight = 180\n";
    // QV_FRAMES lets the program end by itself after 13 frames. The file missing.ark does not
    // exist, which must cost an error message but not the run.
    const auto result = run(
        "QV_FRAMES=13 DISPLAY=" + screen.display() + " QV_GAME_DIR=" + game + " QV_CONFIG=" + game + "/settings.ini",
        "missing.ark --display-rate=original");
    std::filesystem::remove_all(game);
    EXPECT_EQ(result.status, 0) << result.errors;
    EXPECT_TRUE(result.errors.starts_with("missing.ark: ")) << result.errors;  // and the window opens all the same
    for (const auto* part :
         {"[0] ", "adapter [", "offered rates [", "display: target 30.00 Hz, present Fifo, pacing Timer",
          "GPU initialisé : ", "13 frames; "}) {
        EXPECT_TRUE(result.output.contains(part)) << part << "\n" << result.output;
    }
    const auto without_game = run("DISPLAY=" + screen.display(), "");
    EXPECT_EQ(without_game.status, 1);
    EXPECT_TRUE(without_game.errors.starts_with("the game folder is needed: ")) << without_game.errors;
}

}  // namespace
