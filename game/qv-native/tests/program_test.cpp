#include "qv-base/testing/program.hpp"

#include <gtest/gtest.h>

#include <string>

#include "qv-window/testing/virtual_screen.hpp"

// The program from outside: what it prints and how it ends.
namespace {

qv_base::ProgramRun run(const std::string& environment, const std::string& arguments) {
    return qv_base::run_program("env -u DISPLAY -u WAYLAND_DISPLAY QV_LOG=0 QV_CONFIG=/nowhere/settings.ini " +
                                environment + " " QV_NATIVE_PROGRAM " " + arguments);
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
    const auto without_screen = run("", "");
    EXPECT_EQ(without_screen.status, 3);
    EXPECT_TRUE(without_screen.errors.contains("no window can be opened: ")) << without_screen.errors;
}

TEST(Program, ShowsFramesInItsWindow) {
    const qv_window::VirtualScreen screen;
    ASSERT_TRUE(screen.runs());
    const auto result = run("QV_FRAMES=13 DISPLAY=" + screen.display(), "missing.ark --display-rate=original");
    EXPECT_EQ(result.status, 0) << result.errors;
    EXPECT_TRUE(result.errors.starts_with("missing.ark: ")) << result.errors;  // and the window opens all the same
    for (const auto* part :
         {"[0] ", "adapter [", "offered rates [", "display: target 30.00 Hz, present Fifo, pacing Timer",
          "GPU initialisé : ", "13 frames; "}) {
        EXPECT_TRUE(result.output.contains(part)) << part << "\n" << result.output;
    }
    const auto refused = run("DISPLAY=" + screen.display(), "--adapter=nothing --level downtown");
    EXPECT_EQ(refused.status, 1);
}

}  // namespace
