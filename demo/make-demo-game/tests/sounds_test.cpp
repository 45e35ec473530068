/*
 * Checks that the demo's sound events lead to samples that exist, that loops close without a click
 * and that both cars have an engine sound. The sound_files function gathers projects, sample banks
 * and engine banks once, and the three tests share the result. The first test follows the whole
 * chain from a project's event through its sounds and waves to a sample in a bank. The other two
 * decode the looping samples and parse the engine banks.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <map>

#include "make-demo-game/content/content.hpp"
#include "qv-audio-formats/decode.hpp"
#include "qv-audio-formats/engine_states.hpp"
#include "qv-audio-formats/fev.hpp"
#include "qv-audio-formats/fsb.hpp"
#include "qv-audio-formats/murel.hpp"
#include "qv-base/text.hpp"

namespace demo {
namespace {

using namespace qv_audio_formats;

struct SoundFiles {
    // Kept by whole path, unlike the two maps below, so projects with the same name in different
    // folders stay apart.
    std::map<std::string, Fev> projects;
    std::map<std::string, Bytes> banks;  // by their names, without the ending
    std::map<std::string, Bytes> engines;
};

// Built on the first call and kept for the rest of the run. A project that cannot be parsed is
// therefore reported once, in whichever test asks first.
const SoundFiles& sound_files() {
    static const SoundFiles files = [] {
        Game game;
        for (const auto add : {add_sounds, add_engine_sounds, add_menu_sounds, add_music}) add(game);
        // Loose files and those of the resident archive are put into one map. Where both have the
        // same path, the archive's contents replace the loose file.
        std::map<std::string, Bytes> all = game.files;
        for (const ArchiveEntry& entry : game.archives.at(resident_archive)) all[entry.path] = entry.contents;

        SoundFiles found;
        for (const auto& [path, bytes] : all) {
            // Without a slash, rfind gives npos, and adding 1 wraps to 0, so the whole path is
            // taken as the name.
            const std::string name = path.substr(path.rfind('/') + 1);
            // Cut at the first dot, not the last: "a.b.fsb" would be kept as "a".
            const std::string stem = name.substr(0, name.find('.'));
            if (name.ends_with(".fsb")) found.banks[stem] = bytes;
            if (name.ends_with(".murel")) found.engines[stem] = bytes;
            if (!name.ends_with(".fev")) continue;
            auto project = Fev::parse(bytes);
            if (!project) {
                ADD_FAILURE() << path << ": " << project.error().message;
                continue;
            }
            found.projects[path] = *std::move(project);
        }
        return found;
    }();
    return files;
}

TEST(DemoSounds, HasEverySoundThatItsEventsPlay) {
    // 8 + 22 + 2 = 32. A project that was left out because it could not be parsed also shows up
    // here as a wrong count.
    EXPECT_EQ(sound_files().projects.size(), 8u + 22 + 2)
        << "for races and menus, the drivers' engines, music and power plays";
    for (const auto& [path, project] : sound_files().projects) {
        for (const auto& [event_path, event] : project.events()) {
            EXPECT_GT(event->props.volume(), 0) << event_path;
            for (const SoundInstance* sound : event->sounds()) {
                EXPECT_GT(sound->volume(), 0) << event_path;
                // Both indices come from the project file, so each is checked against its list
                // before it is used.
                ASSERT_LT(sound->sound_def, project.sound_defs.size()) << path << ": " << event_path;
                for (const Wave& wave : project.sound_defs[sound->sound_def].waves) {
                    // The wave names its bank with an ending and the map has none, so the name is
                    // cut at the first dot here too.
                    const auto bank = sound_files().banks.find(wave.bank.substr(0, wave.bank.find('.')));
                    ASSERT_NE(bank, sound_files().banks.end()) << path << " wants " << wave.bank;
                    // The list is taken by value, because the parsed bank is a temporary that is
                    // gone after this line.
                    const auto samples = Fsb::parse(bank->second)->samples;
                    ASSERT_LT(wave.index, samples.size()) << path << ": " << event_path;
                    EXPECT_EQ(samples[wave.index].name + ".wav", wave.file);
                    // A loop mode of 0 is the one that repeats. It must go with a sample that has
                    // the loop flag, and any other mode with a sample that has not.
                    EXPECT_EQ(sound->loop_mode() == 0, (samples[wave.index].mode & FsbSample::loops) != 0)
                        << event_path << " and its sound " << wave.file << " must both loop, or both end";
                }
            }
        }
    }
}

// A loop that does not close clicks in every round.
TEST(DemoSounds, LoopsWithoutASeam) {
    for (const auto& [name, file] : sound_files().banks) {
        const auto bank = Fsb::parse(file);
        ASSERT_TRUE(bank) << name;
        for (std::size_t i = 0; i < bank->samples.size(); ++i) {
            const FsbSample& sample = bank->samples[i];
            // Samples that play once have no seam, and those with more than one channel are left
            // out.
            if ((sample.mode & FsbSample::loops) == 0 || sample.channels != 1) continue;
            const auto bytes = std::span(file).subspan(bank->position(i), sample.compressed_size);
            const auto sound = decode::decode_mpeg(bytes, true);
            ASSERT_TRUE(sound) << sample.name;
            // Leaves out the first mpeg_delay samples of the decoded sound, so that front() is the
            // sample to which the loop returns.
            const auto samples = std::span(sound->samples).subspan(decode::mpeg_delay);
            // The step from the last sample back to the first may be no greater than the greatest
            // one inside the sound. If that is 0.1, an end at 0.25 and a start at 0.2 pass with
            // 0.05, while a start at 0 fails.
            float greatest_step = 0;
            for (std::size_t k = 1; k < samples.size(); ++k)
                greatest_step = std::max(greatest_step, std::abs(samples[k] - samples[k - 1]));
            EXPECT_LE(std::abs(samples.front() - samples.back()), greatest_step) << name << ": " << sample.name;
        }
    }
}

TEST(DemoSounds, HasAnEngineForEachOfItsCars) {
    for (const std::string car : {first_car, second_car}) {
        // Engine banks are kept by the stem of their file name, so that name has to be the car's
        // identifier.
        const auto file = sound_files().engines.find(car);
        ASSERT_NE(file, sound_files().engines.end()) << car;
        const auto bank = MurelBank::parse(file->second);
        ASSERT_TRUE(bank) << bank.error().message;
        EXPECT_TRUE(bank->sweep(MurelBank::Sweep::under_load));
        EXPECT_TRUE(bank->sweep(MurelBank::Sweep::without_load));
        EXPECT_EQ(bank->loops.size(), 2u);
    }
}

}  // namespace
}  // namespace demo
