/*
 * Runs the real program as a child process against a demo game and judges it by exit status,
 * console text and the files it leaves. The suite builds the game once in a temporary folder,
 * which all tests share for their output, and removes it at the end. run() puts together the
 * command line and environment, and read() fetches a written file. The order matters: the last
 * test damages the shared game.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <string>
#include <vector>

#include "qv-base/testing/program.hpp"

// What the program does with a game but without a window.
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

class Headless : public testing::Test {
protected:
    static void SetUpTestSuite() {
        fs::create_directories(folder());
        ASSERT_EQ(qv_base::run_program(MAKE_DEMO_GAME " " + game()).status, 0);
    }
    static void TearDownTestSuite() { fs::remove_all(folder()); }
    // The process id keeps two runs of the suite at the same time out of each other's folders.
    static std::string folder() { return testing::TempDir() + "headless-" + std::to_string(getpid()); }
    static std::string game() { return folder() + "/game"; }
    static std::string file(const std::string& name) { return folder() + "/" + name; }

    // Without display variables no window can open, and the settings path leads nowhere, so the
    // player's own settings stay out of it. The text in `sound` comes later in the env command, so
    // an assignment there replaces an earlier one of the same name, such as QV_CONFIG.
    static qv_base::ProgramRun run(const std::string& arguments, const std::string& sound = "SDL_AUDIODRIVER=none") {
        return qv_base::run_program(
            "env -u DISPLAY -u WAYLAND_DISPLAY -u QV_REST QV_LOG=0 QV_CONFIG=/nowhere/settings.ini " + sound +
            " " QV_NATIVE_PROGRAM " --game-dir " + game() + " " + arguments);
    }

    // A file that is missing reads as an empty text, which then fails the checks on size or
    // content.
    static std::string read(const std::string& name) {
        std::ifstream in(file(name));
        return {std::istreambuf_iterator<char>(in), {}};
    }
};

TEST_F(Headless, WritesTheTelemetryOfAScriptedDrive) {
    const auto drive = [&](const std::string& name, const std::string& arguments) {
        const auto result = run("--replay " + file(name) + " " + arguments);
        EXPECT_EQ(result.status, 0) << result.errors;
        return result.output;
    };
    // The script's one segment starts at time 0 with steer 0, throttle 1 and brake 0: straight
    // ahead at full throttle.
    EXPECT_EQ(drive("a.tsv", "--ticks 300 --script '0:0,1,0' --ai 3 --laps 1"),
              "300 ticks written to " + file("a.tsv") + "\n");
    drive("b.tsv", "--ticks 300 --script '0:0,1,0' --ai 3 --laps 1");
    const std::string rows = read("a.tsv");
    // One heading and 300 rows make 301 lines. The second drive has the same arguments and must
    // match byte for byte, so anything random or tied to the clock in the simulation would show
    // here.
    EXPECT_EQ(std::ranges::count(rows, '\n'), 301);
    EXPECT_THAT(rows, HasSubstr("\n300\t"));
    EXPECT_EQ(read("b.tsv"), rows);

    // With no ticks only the heading is left.
    drive("c.tsv", "--ticks 0");
    EXPECT_EQ(std::ranges::count(read("c.tsv"), '\n'), 1);
}

TEST_F(Headless, TracesTheCamera) {
    const auto result = run("--camtrace " + file("camera.tsv") + " --ticks 200 --camera bumper");
    EXPECT_EQ(result.output, "camera trace written to " + file("camera.tsv") + "\n") << result.errors;
    std::istringstream rows(read("camera.tsv"));
    std::string line;
    std::getline(rows, line);
    EXPECT_EQ(
        line,
        "tick\tline_car\tline_cam\tmph\tcar_x\tcar_y\tcar_z\tcam_x\tcam_y\tcam_z\tfwd_x\tfwd_y\tfwd_z\tup_x\tup_y\t"
        "up_z\tfov_deg");
    float tick = 0, car_side = 0, camera_side = 0, mph = 0;
    int count = 0;
    // Only the first four columns are read. The rows count from 0 here, so 200 of them end at tick
    // 199.
    for (; std::getline(rows, line); ++count) std::istringstream(line) >> tick >> car_side >> camera_side >> mph;
    EXPECT_EQ(count, 200);
    EXPECT_EQ(tick, 199);
    EXPECT_GT(car_side, 0);  // past the start line
    EXPECT_NEAR(camera_side, car_side, 3);
    EXPECT_GT(mph, 40);
}

TEST_F(Headless, PlaysAMadeUpRaceAndKeepsItsSound) {
    // The limiter is switched on by this file, which the run below names in QV_CONFIG. SDL's dummy
    // driver stands for a sound card there, since with the driver "none" the program finds no
    // output device.
    std::ofstream(file("settings.ini")) << "[audio]\nlimiter = true\n";
    const auto result =
        run("--audio-test 2.2 --music-track 1",
            "SDL_AUDIODRIVER=dummy QV_CONFIG=" + file("settings.ini") + " QV_AUDIO_CAPTURE=" + file("take.wav"));
    EXPECT_EQ(result.status, 0) << result.errors;
    EXPECT_THAT(result.output,
                HasSubstr("limiter: on (ceiling 0.9, look-ahead 2 ms, release 120 ms, DC high-pass true)"));
    EXPECT_THAT(result.output, HasSubstr("music Race1 = InGame_Track_01/RaceSection01: RaceSection01"));
    EXPECT_THAT(result.output, HasSubstr("audio: wrote " + file("take.wav") + "\n"));
    EXPECT_THAT(result.output, HasSubstr("cues {\"countdown_beep\": 3}"));
    // That is 705600 bytes, or 2 s at 44100 frames of 8 bytes, a little below the 2.2 s asked for.
    EXPECT_GT(read("take.wav").size(), 2u * 44100 * 8);
    EXPECT_THAT(read("take.events.tsv"), HasSubstr("\tcue\tcues=0\tcountdown=Some(1)\n"));
}

TEST_F(Headless, TakesPicturesOfTheMenus) {
    const auto shots = [&](const std::string& arguments) {
        return run("--menu-shots " + file("menus") + " --size 320x180 --fe-frame 1 " + arguments,
                   "QV_FE_FLAT=1 SDL_AUDIODRIVER=none");
    };
    // The outcome reads place, seconds, then episode and event: second after 95.5 s in event 1 of
    // episode 0, which the summary below repeats as (0, 1).
    const auto result = shots("--menu-keys enter,enter,enter --menu-outcome 2:95.5:0,1");
    EXPECT_EQ(result.status, 0) << result.errors;
    const char* const stages[] = {"Title", "MainMenu", "Episode", "Event"};
    // Three keys give four pictures, one of the title before any key and one after each press.
    for (int i = 0; i < 4; ++i) {
        const std::string picture = "menus/menu_0" + std::to_string(i) + ".png";
        EXPECT_THAT(result.output, HasSubstr(file(picture) + " stage " + stages[i] + " ("));
        // The bare pixels take 320 x 180 x 4 = 230400 bytes. The file has to be larger than that,
        // so a PNG writer that packs them tightly would fail here.
        EXPECT_GT(read(picture).size(), 320u * 180 * 4);
    }
    EXPECT_THAT(result.output, HasSubstr("Summary { event: Some((0, 1)), "));
    EXPECT_THAT(result.output, HasSubstr("\n" + file("menus/menu_result.png") + "\n"));

    const std::pair<const char*, const char*> refused[] = {{"--menu-outcome 9:60", "--menu-outcome: place 1..8\n"},
                                                           {"--menu-outcome 1:abc", "--menu-outcome: seconds\n"},
                                                           {"--menu-outcome 1:60:2", "--menu-outcome: episode,event\n"},
                                                           {"--menu-keys jump", "--menu-keys: unknown key jump\n"}};
    // Each of these spoils one part of an option, and the error must be all that the program
    // writes to standard error.
    for (const auto& [arguments, error] : refused) {
        const auto failed = shots(arguments);
        EXPECT_EQ(failed.status, 1);
        EXPECT_EQ(failed.errors, error);
    }
}

// This test cuts archives of the game that the whole suite shares, so tests that need them whole
// have to run before it.
TEST_F(Headless, NamesWhatIsMissing) {
    const struct {
        std::string arguments, error;
    } cases[] = {
        {"--replay x --level nowhere",
         game() + "/data/environments/levels/nowhere/nowhere.ark: No such file or directory"},
        {"--replay x --car tractor", "no car tractor"},
        {"--replay x --slot 99", "slot out of range"},
        {"--replay x --script 0:0,1", "--script: expected t:steer,throttle,brake segments, got \"0:0,1\""},
        {"--camtrace /nowhere/x --ticks 1", "/nowhere/x: No such file or directory"},
        {"--replay x --audio-test 1", "no output device"},
    };
    for (const auto& [arguments, error] : cases) {
        const auto result = run(arguments);
        EXPECT_EQ(result.status, 1) << arguments;
        EXPECT_EQ(result.errors, error + "\n");
    }

    // All but the end of an archive. The menus do without the rest.
    const std::string resident = game() + "/data/resident.ark";
    // One byte less is enough for the warning, which counts what is cut off, yet the menus still
    // exit with status 0.
    fs::resize_file(resident, fs::file_size(resident) - 1);
    const auto menus = run("--menu-shots " + file("menus") + " --size 160x90 --fe-frame 1", "QV_FE_FLAT=1");
    EXPECT_EQ(menus.status, 0);
    EXPECT_THAT(menus.errors, HasSubstr("the game's files are incomplete: resident.ark is cut off: 1 of its "));

    // The beginning of an archive.
    const std::string archive = game() + "/data/environments/levels/downtown/downtown.ark";
    fs::resize_file(archive, 100);
    // No level is named, so the default, downtown, is loaded from the archive that now ends after
    // 100 bytes. Unlike the menus, a race cannot do without it.
    const auto damaged = run("--replay x");
    EXPECT_EQ(damaged.status, 1);
    EXPECT_EQ(damaged.errors, archive + ": unexpected end of file\n");
}

}  // namespace
