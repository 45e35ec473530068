/*
 * Holds the run's log and the frame statistics to exact texts and file names. The first case goes
 * through the log of the test process itself: the environment is set before init, since that is
 * when the log tells of it, and the file is read back afterwards. The others hand over their own
 * folders or made-up times, so no clock or earlier run decides what comes out.
 */
#include "qv-native/telemetry.hpp"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <set>

#include "qv-native/frame_record.hpp"
#include "qv-system/testing/environment.hpp"

namespace qv_native {
namespace {

namespace fs = std::filesystem;

TEST(SessionLog, SaysWhoRanWithWhatButNotWhereTheGameLies) {
    qv_system::set_environment("QV_GAME_DIR", "/secret/place");
    qv_system::set_environment("QV_FRAMES", "60");
    const auto path = telemetry::init(std::vector<std::string>{"--game-dir", "/secret/game", "--level", "downtown"});
    ASSERT_TRUE(path);
    telemetry::line("two\nlines");
    EXPECT_FALSE(telemetry::init({}));  // one log for each run

    std::ifstream file(*path);
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    file.close();
    std::error_code still_open;  // Windows removes no file that is
    fs::remove(*path, still_open);
    EXPECT_TRUE(text.starts_with("[    0.00] qv-native 0.1.0 build unknown | ")) << text;
    EXPECT_TRUE(text.contains("] args: --game-dir <game folder> --level downtown\n")) << text;
    EXPECT_TRUE(text.contains("] env QV_FRAMES=60\n")) << text;
    EXPECT_FALSE(text.contains("secret")) << text;
    EXPECT_TRUE(text.ends_with("] two\nlines\n")) << text;
}

TEST(SessionLog, KeepsTheLastTwenty) {
    const auto folder = fs::path(testing::TempDir()) / "qv-log-test";
    fs::remove_all(folder);
    fs::create_directories(folder);
    // Makes 25 logs, 10 to 34. Pruning leaves 19, which are 16 to 34, so that the log opened next
    // is the twentieth. Two digits throughout keep the order by name the same as the order by
    // number.
    for (int i = 10; i < 35; ++i) std::ofstream(folder / ("qv-native-" + std::to_string(i) + ".log"));
    std::ofstream(folder / "notes.txt");
    telemetry::prune(folder);
    std::set<std::string> left;
    for (const auto& entry : fs::directory_iterator(folder)) left.insert(entry.path().filename().string());
    fs::remove_all(folder);
    EXPECT_EQ(left.size(), 20u);  // 19 logs and the notes
    EXPECT_TRUE(left.contains("notes.txt"));
    EXPECT_FALSE(left.contains("qv-native-15.log"));
    EXPECT_TRUE(left.contains("qv-native-16.log"));
}

#ifdef __linux__
TEST(SessionLog, TakesTheNextFolderWhenOneCannotBeWritten) {
    const auto folder = fs::path(testing::TempDir()) / "qv-log-next";
    const fs::path folders[] = {"/proc", "/proc/missing", folder};  // nobody can write there, not even root
    std::ofstream file;
    EXPECT_EQ(telemetry::create(folders, 7, file), folder / "qv-native-7.log");
    EXPECT_TRUE(file.is_open());
    std::ofstream nowhere;
    EXPECT_FALSE(telemetry::create(std::span(folders).first(2), 7, nowhere));
    fs::remove_all(folder);
}
#endif

TEST(SessionLog, TellsHowTheFramesWent) {
    telemetry::FrameStatistics statistics;
    // 1801 frames from second 100 to 120, 90 a second, are too short a time for a report. The
    // frame at 131 completes it: 1802 frames in 31 s are 58.1 fps, and the gap from 120 to 131 is
    // 11000 ms.
    for (int i = 0; i <= 1800; ++i) ASSERT_FALSE(statistics.add(100 + i / 90.0));
    EXPECT_EQ(statistics.add(131), "frames: 1802 in 31 s = 58.1 fps, worst gap 11000.0 ms");
    EXPECT_FALSE(statistics.add(132));
}

TEST(FrameStatistics, LeaveOutTheFirstFramesOfALongRun) {
    std::vector<FrameRecord> frames;
    // Ten slow frames half a second apart, then ten at 30 fps. The last ten have nine intervals
    // between them, 9 / 30 = 0.30 s, and two ticks a frame make 60 ticks/s.
    for (int i = 0; i < 20; ++i) frames.push_back({i < 10 ? i * 0.5 : 5 + (i - 10) / 30.0, 2u * i});
    EXPECT_EQ(frame_statistics(frames), "20 frames; 30.00 fps, 60.00 ticks/s over 0.30 s (intervals 33.33..33.33 ms)");
    EXPECT_EQ(frame_statistics(std::span(frames).first(1)),
              "1 frames; 0.00 fps, 0.00 ticks/s over 0.00 s (intervals 0.00..0.00 ms)");
}

}  // namespace
}  // namespace qv_native
