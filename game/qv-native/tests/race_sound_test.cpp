/*
 * Has a separate program render races to sound files and checks the samples and the list of sound
 * events. record() runs it in a folder that the suite shares, read() fetches a file as bytes, and
 * samples() turns a recording into numbers. Recordings need names of their own, or one would
 * replace another.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

#include "qv-base/testing/program.hpp"

// A race, as it is heard.
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

class RaceSound : public testing::Test {
protected:
    static void SetUpTestSuite() {
        fs::create_directories(folder());
        ASSERT_EQ(qv_base::run_program(MAKE_DEMO_GAME " " + folder() + "/game").status, 0);
    }
    static void TearDownTestSuite() { fs::remove_all(folder()); }
    static std::string folder() { return testing::TempDir() + "race-sound-" + std::to_string(getpid()); }

    static std::string read(const std::string& name) {
        std::ifstream in(folder() + "/" + name);
        return {std::istreambuf_iterator<char>(in), {}};
    }
    static std::string record(const std::string& name, const std::string& options) {
        // These variables are removed so that the caller's environment cannot change the sound.
        const auto result =
            qv_base::run_program("env -u QV_AUDIO_OFF -u QV_AUDIO_LIMITER -u QV_AI_ENGINES " RACE_SOUND " " + folder() +
                                 "/" + name + ".wav --game-dir " + folder() + "/game " + options);
        EXPECT_EQ(result.status, 0) << result.errors;
        return result.output;
    }

    // Left and right in turns, 48000 frames a second.
    static std::vector<float> samples(const std::string& name) {
        constexpr std::size_t header = 44;
        const std::string file = read(name + ".wav");
        // The first 44 bytes are the header, the rest is read as floats. They are copied because
        // the bytes of a string need not be aligned for float.
        std::vector<float> values((file.size() - header) / sizeof(float));
        std::memcpy(values.data(), file.data() + header, values.size() * sizeof(float));
        return values;
    }
    static double loudness(const std::vector<float>& sound, double from, double to) {  // s
        double sum = 0;
        // 48000 frames of two channels make 96000 values a second, so 0.5 to 0.9 s is values 48000
        // to 86400. The result is the root mean square; the span must not be empty and must lie
        // within the sound.
        const auto first = static_cast<std::size_t>(from * 96000), last = static_cast<std::size_t>(to * 96000);
        for (std::size_t i = first; i < last; ++i) sum += double{sound[i]} * sound[i];
        return std::sqrt(sum / static_cast<double>(last - first));
    }
};

TEST_F(RaceSound, IsTheSameEveryTime) {
    for (const char* name : {"a", "b"}) record(name, "--ticks 600 --ai 3");
    EXPECT_EQ(read("a.wav"), read("b.wav"));
    EXPECT_EQ(read("a.events.tsv"), read("b.events.tsv"));

    float peak = 0;
    const std::vector<float> sound = samples("a");
    for (const float value : sound) peak = std::max(peak, std::abs(value));
    EXPECT_LT(peak, 0.95f);
    EXPECT_GT(loudness(sound, 0.5, 0.9), 0.01) << "the engine idles";
    // 600 ticks at 60 a second are ten seconds, so second 5 lies well inside the recording.
    EXPECT_GT(loudness(sound, 4, 5), 1.2 * loudness(sound, 0.5, 0.9)) << "the car drives off";
}

// He drives straight on into the first wall.
TEST_F(RaceSound, TellsACrash) {
    const std::string notes = record("crash", "--ticks 900 --script '0:0,1,0'");
    EXPECT_THAT(notes, HasSubstr("engine: Murel bank audio/murel/_outputfiles/musclecar_12.murel (48000 Hz)"));
    EXPECT_THAT(read("crash.events.tsv"), HasSubstr("Collision/Generic/Generic"));
}

}  // namespace
