/*
 * Runs the sound without a sound card, from the loading of loose files to the blocks that a device
 * receives. The Audio fixture gives a test a folder to fill with sound banks, and unsets the
 * environment variables that would otherwise reach the next test. Some tests open NativeAudio on a
 * silent device; where the test must decide when a block is asked for or when the device fails,
 * ScriptedDevice hands it the output's callbacks. Captures and reports come out when the audio is
 * destroyed, so the tests destroy it before they look at them.
 */
#include "qv-race-sound/race_sound.hpp"

#include <gmock/gmock.h>

#include <thread>

#include "qv-audio/test_drive.hpp"
#include "qv-base/files.hpp"
#include "qv-base/text.hpp"
#include "qv-race-sound/loose_sounds.hpp"
#include "qv-sound/silent.hpp"
#include "qv-system/testing/environment.hpp"
#include "writers/event_project.hpp"
#include "writers/sound_bank.hpp"

namespace qv_race_sound {
namespace {

namespace fs = std::filesystem;
using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// A folder of its own for each test.
class Audio : public testing::Test {
protected:
    Audio() {
        fs::remove_all(folder_);
        fs::create_directories(folder_);
    }
    ~Audio() override {
        fs::remove_all(folder_);
        qv_system::unset_environment("QV_AUDIO_CAPTURE");
        qv_system::unset_environment("QV_AUDIO_OFF");
    }

    void write(const std::string& name, std::span<const std::uint8_t> bytes) {
        const fs::path path = folder_ / "data/audio/release" / name;
        fs::create_directories(path.parent_path());
        ASSERT_TRUE(qv_base::write_file(path, bytes));
    }
    std::string read(const std::string& name) const {
        const auto bytes = qv_base::read_file(folder_ / name);
        return bytes ? std::string(bytes->begin(), bytes->end()) : "";
    }
    std::unique_ptr<NativeAudio> open() {
        auto audio = NativeAudio::open({.game_folder = folder_}, std::make_unique<qv_sound::SilentOutputDevice>());
        EXPECT_TRUE(audio) << audio.error();
        return std::move(*audio);
    }

    const fs::path folder_ =
        fs::path(testing::TempDir()) /
        ("audio_test_" + std::string(testing::UnitTest::GetInstance()->current_test_info()->name()));
};

demo::Sound sound(const std::string& name) {
    return {.name = name, .samples = std::vector<float>(2 * demo::mpeg_audio::frame, 0.1f)};
}

TEST_F(Audio, FindsTheGamesOwnSounds) {
    // Neither the depth nor the case of the paths matters. The report puts large1 before Large2,
    // though the bank holds them the other way round.
    write("deep/down/Debug_Collision.FSB", demo::sound_bank::write({sound("Large2.wav"), sound("large1.wav")}));
    // A bank for "down" must not be taken for one of the level "downtown".
    write("locales/en/down_streamed.fsb", demo::sound_bank::write({sound("other")}));
    write("LOCALES/FR/DOWNTOWN_STREAMED.FSB",
          demo::sound_bank::write({sound("Wind Loop 01"), sound("LEVEL GENERAL AMBIENCE")}));
    write("music/music.fsb", demo::sound_bank::write({sound("ingame_track_07_racesection01")}));
    // The project ties the race section to its sample. The file name given here differs from the
    // name in the bank by its case and by "_Loop.wav", and the clip is found nonetheless.
    write("MUSIC/MUSIC.FEV", demo::event_project::write(
                                 {.name = "Music",
                                  .folders = {{.name = "InGame_Track_07",
                                               .events = {{.name = "RaceSection01",
                                                           .layers = {{.parameter = {}, .sounds = {{.choice = 0}}}}}}}},
                                  .choices = {{"first", {{"music", "InGame_Track_07_RaceSection01_Loop.wav", 0}}}}}));
    // Three bytes make neither a project nor a bank. Each of these two files costs a note, and the
    // rest still loads.
    write("broken/broken.fev", std::vector<std::uint8_t>(3));
    write("debug_surface.fsb", std::vector<std::uint8_t>(3));

    const SoundLoad loaded = load_loose_sounds(folder_, "downtown", 8000, 7, {});
    const auto report = loaded.sounds.report();
    EXPECT_THAT(report, Contains("ImpactLarge: debug_collision/large1.wav, debug_collision/Large2.wav"));
    EXPECT_THAT(report, Contains("Wind: downtown_streamed/Wind Loop 01"));
    EXPECT_THAT(report, Contains("Ambience: downtown_streamed/LEVEL GENERAL AMBIENCE"));
    EXPECT_THAT(report, Contains(HasSubstr("Skid: STAND-IN")));
    EXPECT_EQ(loaded.music.clips.size(), 1u);
    EXPECT_EQ(loaded.notes.front(), "music Race1 = InGame_Track_07/RaceSection01: ingame_track_07_racesection01");
    EXPECT_THAT(loaded.notes, Contains("debug_collision: no sample small1.wav"));
    EXPECT_THAT(loaded.notes, Contains(HasSubstr("broken.fev: FormatError(")));
    EXPECT_THAT(loaded.notes, Contains(HasSubstr("debug_surface.fsb: the bank ends at 3 bytes")));
}

TEST_F(Audio, DoesWithoutAnyFiles) {
    const SoundLoad loaded = load_loose_sounds(folder_, "downtown", 8000, 1, {});
    EXPECT_EQ(loaded.sounds.report().size(), 9u);
    EXPECT_THAT(loaded.music.clips, IsEmpty());
    EXPECT_EQ(std::ranges::count(loaded.notes, "bank debug_collision not found"), 10);
    EXPECT_THAT(loaded.notes, Contains("no streamed bank for level downtown"));
}

TEST_F(Audio, KeepsWhatItPlayed) {
    // Set before the audio is opened, which decides then whether to capture, and kept until it is
    // destroyed, which reads the path again.
    qv_system::set_environment("QV_AUDIO_CAPTURE", (folder_ / "take.wav").string().c_str());
    {
        const auto audio = open();
        // Updates 0 to 65. The engine is logged at 0, 6 and so on up to 60, which makes 11 lines,
        // and the countdown at 0 and 60, which makes the two cue lines.
        for (std::uint64_t tick = 0; tick < 66; ++tick) audio->update(qv_audio::test_drive::at(tick));
        audio->play_event("Menu/Menu/Donk");
        // The mix is made on the device's side and not by the updates, so it needs some real time
        // to fetch blocks before the audio ends.
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    std::map<std::string, int> kinds;
    const std::string events = read("take.events.tsv");
    for (const std::string_view line : qv_base::lines(events)) ++kinds[std::string(qv_base::split(line, '\t').at(1))];
    EXPECT_THAT(kinds,
                testing::ElementsAre(testing::Pair("cue", 2), testing::Pair("engine", 11), testing::Pair("menu", 1)));
    EXPECT_THAT(events, HasSubstr("\tcue\tcues=0\tcountdown=Some(3)\n"));
    EXPECT_THAT(events, HasSubstr("\tcue\tcues=0\tcountdown=Some(2)\n"));
    const std::string wav = read("take.wav");
    EXPECT_THAT(wav, StartsWith("RIFF"));
    // The header takes 44 bytes and a frame 8, for two floats, so a file of more than 16044 bytes
    // holds over 2000 frames.
    EXPECT_GT(wav.size(), 44u + 8 * 2000) << "a twentieth of a second at least";
    EXPECT_GT(qv_base::lines(read("take.mix.tsv")).size(), 5u);
}

TEST_F(Audio, LeavesOutWhatIsSwitchedOff) {
    qv_system::set_environment("QV_AUDIO_OFF", "loops,Music");
    const auto audio = open();
    // The first note tells of the loading, the second of the engine; this request comes without a
    // feeder.
    EXPECT_EQ(audio->notes()[1], "engine: no feeder, stand-in");
    std::vector<float> block(2000);
    // The device is running and uses the same mixer, so the test holds the lock while it renders
    // on its own.
    const std::scoped_lock lock(audio->game().mixer()->mutex);
    for (int i = 0; i < 2; ++i) audio->game().mixer()->mixer.render(block);
    EXPECT_THAT(block, testing::Each(0));
}

TEST_F(Audio, MenusAreSilentUntilSomethingHappens) {
    write("debug_surface.fsb", demo::sound_bank::write({sound("DryTarmac_Skid1")}));
    const Assembled menus =
        assemble({.game_folder = folder_, .only_events = true}, {.channels = 2, .sample_rate = 8000});
    EXPECT_THAT(menus.game.sounds().report(), Contains(HasSubstr("Skid: STAND-IN"))) << "read in vain";
    std::vector<float> block(2000);
    const std::scoped_lock lock(menus.game.mixer()->mutex);
    for (int i = 0; i < 2; ++i) menus.game.mixer()->mixer.render(block);
    EXPECT_THAT(block, testing::Each(0));
}

TEST(OutputBackend, TellsWhyThereIsNoSound) {
    EXPECT_EQ(OutputBackend::open(nullptr).error(), "no output device");
    const auto device = std::make_unique<qv_sound::SilentOutputDevice>(
        qv_sound::OutputConfig{.channels = 2, .sample_rate = 44100, .sample_format = "i16"});
    // The empty request does not matter, as open refuses the device before it assembles anything.
    EXPECT_EQ(NativeAudio::open({}, std::make_unique<qv_sound::SilentOutputDevice>(*device)).error(),
              "output format i16 is not f32");
}

// A device that does what a test says: it asks for sound when the test calls `data`, and fails when it calls `error`.
struct Callbacks {
    qv_sound::DataCallback data;
    qv_sound::ErrorCallback error;
    std::uint16_t channels = 0;  // of the blocks that it asks for
};
// A sound card without a thread of its own. Opening a stream moves the output's callbacks into the
// test's Callbacks, which are empty until then. The device keeps only a reference to them, so they
// must outlive it.
class ScriptedDevice final : public qv_sound::OutputDevice {
public:
    ScriptedDevice(std::uint16_t channels, Callbacks& callbacks) : channels_(channels), callbacks_(callbacks) {}

    std::expected<qv_sound::OutputConfig, qv_sound::Error> default_config() const override {
        return qv_sound::OutputConfig{.channels = channels_};
    }
    std::expected<std::unique_ptr<qv_sound::OutputStream>, qv_sound::Error> open_stream(
        std::uint16_t channels, std::uint32_t, qv_sound::DataCallback on_data,
        qv_sound::ErrorCallback on_error) override {
        struct Stream final : qv_sound::OutputStream {
            std::expected<void, qv_sound::Error> play() override { return {}; }
        };
        callbacks_ = {std::move(on_data), std::move(on_error), channels};
        return std::make_unique<Stream>();
    }

private:
    std::uint16_t channels_;
    Callbacks& callbacks_;
};

// The race neither waits for the device nor stops with it, and the next race is heard on another one.
TEST_F(Audio, SurvivesALostDevice) {
    // The second round opens everything anew, so it would show if the lost device of the first had
    // left something behind.
    for (const char* race : {"first", "second"}) {
        Callbacks device;
        auto audio = NativeAudio::open({.game_folder = folder_}, std::make_unique<ScriptedDevice>(2, device));
        ASSERT_TRUE(audio) << audio.error();
        std::vector<float> block(1600);
        for (std::uint64_t tick = 0; tick < 30; ++tick) {
            (*audio)->update(qv_audio::test_drive::at(tick));
            // Update and block take turns on one thread, so nothing here depends on timing. The
            // block is overwritten each time, and only the last one is looked at below.
            device.data(block, {});
        }
        EXPECT_GT(std::ranges::max(block), 0.01f) << "the countdown of the " << race << " race";

        testing::internal::CaptureStderr();
        // The error comes from another thread, as a real device's may. Joining that thread first
        // makes sure that the message is complete when it is read.
        std::thread([&] { device.error("the output device was removed"); }).join();
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "audio: the output device was removed\n");
        for (std::uint64_t tick = 30; tick < 600; ++tick) (*audio)->update(qv_audio::test_drive::at(tick));
        EXPECT_EQ((*audio)->game().ticks(), 600u);

        testing::internal::CaptureStdout();
        // Destroys the audio inside the expected, which prints the report; the output still counts
        // as running after the error.
        audio->reset();
        EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("; stream errors 1\n"));
    }
}

// What a device is given for its own number of speakers. The system mixes both sides together for a single one.
TEST(OutputBackend, PlaysOnTheFirstTwoSpeakers) {
    for (const std::uint16_t channels : {1, 2, 6}) {
        Callbacks device;
        auto output = OutputBackend::open(std::make_unique<ScriptedDevice>(channels, device));
        const auto mixer = std::make_shared<qv_audio::SharedMixer>(48000);
        // All ones, panned fully to the left, so only the first speaker may sound.
        mixer->mixer.play(qv_audio::Clip(std::vector<float>(100, 1), 1, 48000), {.pan = -1}, false);
        ASSERT_TRUE(output->start(mixer, nullptr));
        EXPECT_EQ(device.channels, std::max<int>(channels, 2));
        // Three frames filled with 9, so that a sample left unwritten would show. With six
        // speakers these are 18 samples, of which numbers 0, 6 and 12 must be 0.8 and the other 15
        // must be 0.
        std::vector<float> block(device.channels * 3u, 9);
        device.data(block, {});
        for (std::size_t i = 0; i < block.size(); ++i)
            EXPECT_NEAR(block[i], i % device.channels == 0 ? 0.8f : 0, 1e-6f) << channels << " speakers, sample " << i;
    }
}

}  // namespace
}  // namespace qv_race_sound
