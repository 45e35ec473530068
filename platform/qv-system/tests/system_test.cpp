/*
 * Asks the running test program about itself: its file name, its variables and its calls. On Linux
 * it also passes raw bytes through arguments() and prints to a full disk.
 */
#include "qv-system/system.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>

#ifndef _WIN32
#include <fcntl.h>
#include <unistd.h>
#endif

namespace qv_system {
namespace {

TEST(System, KnowsItsProgramAndItsEnvironment) {
    ASSERT_TRUE(executable_path());
    EXPECT_EQ(executable_path()->stem(), "qv-system-tests");
    const auto variables = environment_variables();
    ASSERT_FALSE(variables.empty());
    EXPECT_TRUE(std::ranges::any_of(variables, [](const auto& entry) { return entry.first == "PATH"; }));
    EXPECT_TRUE(environment("PATH"));
    EXPECT_FALSE(environment("QV_NOBODY_SETS_THIS"));
    EXPECT_FALSE(back_trace().empty());
}

#ifndef _WIN32
TEST(System, LeavesArgumentsAsTheyAreSinceAnyBytesNameAFile) {
    // E9 at the end of a text is no complete UTF-8 sequence, so a conversion on the way would
    // show.
    std::string program = "qv-native", folder = "/games/caf\xE9";
    std::array values{program.data(), folder.data()};
    EXPECT_EQ(arguments(2, values.data()), std::vector{folder});
    EXPECT_TRUE(arguments(0, nullptr).empty());
}

TEST(System, OutlivesItsConsole) {
    const auto print_on_a_full_disk = [] {
        // Each write to /dev/full fails for lack of space. The exit code is 0 only if fputs
        // doesn't notice. EXPECT_EXIT runs this in a child process, so the test program keeps its
        // own stderr.
        dup2(open("/dev/full", O_WRONLY), STDERR_FILENO);
        outlive_console();
        std::exit(std::fputs("lost", stderr) < 0 ? 1 : 0);
    };
    EXPECT_EXIT(print_on_a_full_disk(), testing::ExitedWithCode(0), "");
}
#endif

}  // namespace
}  // namespace qv_system
