/*
 * Checks the way from an event's path to the sound that it plays. Projects and sound banks are
 * written to bytes in memory and loaded into an EventBank; a plan is looked up by path and then
 * started with parameter values, which yields shots with their clip, volume and pitch. The catalog
 * answers only which wave an event would use. The tests of the sound bank go below that, to its
 * loops, its decoded samples and its damaged bytes.
 */
#include "qv-audio/events.hpp"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

#include "qv-audio/mixer.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/event_project.hpp"
#include "writers/sound_bank.hpp"

namespace qv_audio {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// Nine whole waves fit into each codec frame, so a loop that is cut at frame borders joins without
// a jump.
demo::Sound tone(const std::string& name, std::size_t frames = demo::mpeg_audio::frame, bool loops = false) {
    demo::Sound sound{.name = name, .samples = std::vector<float>(frames), .loops = loops};
    for (std::size_t i = 0; i < frames; ++i)
        sound.samples[i] = 0.5f * std::sin(2 * 3.14159265f * 9 * static_cast<float>(i) / demo::mpeg_audio::frame);
    return sound;
}

// An event with two sounds along "size", and one that chooses between two waves.
demo::EventProject project() {
    // Bank and wave are written with capitals, an ending and a folder on purpose: they have to
    // match a bank that is loaded as HITS, and the log shows them as hits and hit.wav.
    const auto wave = [](std::uint32_t index) { return demo::SoundChoice::Wave{"Hits.FSB", "dir\\hit", index}; };
    // Positions are shares of the parameter's range. With Size from 0 to 10, the sound covers 2 to
    // 6, fades in from 2 to 3 and fades out from 5 to 6.
    const demo::EventLayer fading{
        .parameter = 0,
        .sounds = {{.choice = 0, .loops = true, .start = 0.2f, .length = 0.4f, .fade_in = 0.1f, .fade_out = 0.1f}},
        .curves = {{demo::LayerCurve::pitch, 0, {{0, 0.5f}, {0.5f, 0.75f}, {1, 0.75f}}}}};
    // The path drops the _Debug_ in front of the project's name. InnerRadiusOf is there to show
    // that a property is found by its whole name: a search by its beginning might return 99.
    return {.name = "_Debug_Proj",
            .folders = {{.name = "Group",
                         .events = {{.name = "Sized",
                                     .layers = {fading},
                                     .parameters = {{"Size", 0, 10}},
                                     .properties = {{"InnerRadius", 10}, {"InnerRadiusOf", 99}},
                                     .volume = 0.5f,
                                     .nearest = 3,
                                     .farthest = 70},
                                    {.name = "Either", .layers = {{.parameter = {}, .sounds = {{.choice = 1}}}}}}}},
            .choices = {{"one", {wave(0)}}, {"two", {wave(0), wave(1)}}}};
}

// The bank holds two tones because the project refers to the waves 0 and 1. Their names differ
// from those in the project, so the index has to find them.
EventBank bank_of(const demo::EventProject& project) {
    EventBank events;
    EXPECT_TRUE(events.add_project(demo::event_project::write(project)));
    EXPECT_TRUE(events.add_bank("HITS", demo::sound_bank::write({tone("a"), tone("b")})));
    return events;
}

TEST(EventPlan, FadesAlongItsParameter) {
    EventBank events = bank_of(project());
    const auto plan = events.plan("proj/group/SIZED");
    ASSERT_TRUE(plan);
    EXPECT_EQ(plan, events.plan("Proj/Group/Sized")) << "one plan, however the path is written";
    EXPECT_EQ(plan->distances.greatest, 70);
    EXPECT_EQ(plan->law.inner_radius, 10);
    // The project does not set an outer radius, so this is the default.
    EXPECT_EQ(plan->law.outer_radius, 300);

    struct Case {
        float size, volume, pitch;  // volume 0: nothing plays
    };
    // A size of 2.5 is halfway through the fade in, so the event's volume of 0.5 becomes 0.25. The
    // curve gives 0.625 there, and each 0.25 above 0.5 is an octave, hence half an octave. At 4
    // the curve gives 0.7, which is 0.8 octaves.
    for (const auto& [size, volume, pitch] : {Case{1, 0, 0}, Case{2.5f, 0.25f, std::exp2(0.5f)},
                                              Case{4, 0.5f, std::exp2(0.8f)}, Case{5.5f, 0.25f, 2}, Case{99, 0, 0}}) {
        const NamedValue value{"SIZE", size};
        const auto shots = events.start_fixed(*plan, {&value, 1});
        // Outside the sound's stretch no shot is started at all, rather than one with volume 0.
        ASSERT_THAT(shots, SizeIs(volume > 0 ? 1 : 0)) << size;
        if (shots.empty()) continue;
        EXPECT_NEAR(shots[0].shot.volume, volume, 1e-5f) << size;
        EXPECT_NEAR(shots[0].shot.pitch, pitch, 1e-4f) << size;
        EXPECT_TRUE(shots[0].shot.loops);
    }
}

TEST(EventBank, ChoosesWavesBySeed) {
    EventBank events = bank_of(project());
    const auto plan = events.plan("Proj/Group/Either");
    std::uint32_t seed = 1;
    const auto shots = events.start_seeded(*plan, {}, seed);
    // The caller's seed moves on by one step for the one choice: 1 * 1664525 + 1013904223. Whoever
    // keeps the seed can repeat the choice.
    EXPECT_EQ(seed, 1015568748u);
    ASSERT_THAT(shots, SizeIs(1));
    EXPECT_EQ(shots[0].shot.wave->index, 1u);
    EXPECT_EQ(shots[0].clip.sample_rate, 44100u);
}

// A project without its bank still gives plans; the lack shows only at the start, as an empty
// list. Two starts leave one line in the log, so an event that is started again and again does not
// flood it.
TEST(EventBank, LeavesOutWhatItCannotPlayAndTellsItOnce) {
    EventBank events;
    ASSERT_TRUE(events.add_project(demo::event_project::write(project())));
    const auto plan = events.plan("Proj/Group/Either");
    for (int i = 0; i < 2; ++i) EXPECT_THAT(events.start_fixed(*plan, {}), IsEmpty());
    EXPECT_THAT(events.log(), ElementsAre("hits#1 hit.wav: bank hits not loaded"));
    EXPECT_FALSE(events.plan("Proj/Group/Missing"));
    EXPECT_FALSE(events.add_project(std::vector<std::uint8_t>{1, 2, 3}));
    EXPECT_FALSE(events.add_bank("short", std::vector<std::uint8_t>(12)));
}

TEST(Catalog, FindsTheWaveOfAnEvent) {
    Catalog catalog;
    catalog.projects.push_back(*qv_audio_formats::Fev::parse(demo::event_project::write(project())));
    const auto found = catalog.locate("DEBUG_PROJ/group/either");
    ASSERT_TRUE(found);
    EXPECT_EQ(found->bank, "hits");
    EXPECT_EQ(found->name, "hit");
    EXPECT_EQ(found->index, 0u);
    // For an unknown event of a known project the catalog guesses: the project's name as the bank
    // and the last part of the path as the sound. The index stays empty, which tells a guess from
    // a find.
    const auto guess = catalog.locate("Proj/Group/Other");
    ASSERT_TRUE(guess);
    EXPECT_EQ(guess->bank, "debug_proj");
    EXPECT_EQ(guess->name, "Other");
    EXPECT_FALSE(guess->index);
    EXPECT_FALSE(catalog.locate("Unknown/Group/Either"));

    // Only debug with its underscore is dropped, so debugger stays whole. Names made of nothing
    // else end up empty.
    const std::pair<const char*, const char*> bare[] = {
        {"__debug_Music", "music"}, {"debug_", ""}, {"debugger", "debugger"}, {"___", ""}};
    for (const auto& [name, expected] : bare) EXPECT_EQ(bank::bare(name), expected);
}

TEST(FsbFile, KeepsALoopInsideTheSound) {
    auto sound = tone("loop", 2 * demo::mpeg_audio::frame, true);
    auto bytes = demo::sound_bank::write({sound, tone("once")});
    constexpr std::size_t loop_end = 48 + 2 + 30 + 4 + 4 + 4;  // in the first sample's header
    // This is the third byte of a little-endian number, so the loop's end becomes at least 255 *
    // 65536 = 16711680.
    bytes[loop_end + 2] = 0xFF;                                // far behind the end
    auto file = FsbFile::open(bytes);
    ASSERT_TRUE(file) << file.error();
    const auto clip = file->clip(0);
    ASSERT_TRUE(clip) << clip.error();
    ASSERT_TRUE(clip->loop);
    EXPECT_LT(clip->loop->end, clip->frames());
    // The second sound is not marked as a loop, yet its clip names one that covers the whole
    // sound. Whether it repeats is decided by whoever plays it. The end is the last frame played,
    // hence the 1 that is added.
    const auto whole = file->clip(1)->loop;
    ASSERT_TRUE(whole);
    EXPECT_EQ(whole->end + 1 - whole->start, demo::mpeg_audio::frame) << "without what the codec adds";
    EXPECT_EQ(file->clip(2).error(), "sample index out of range");
    EXPECT_EQ(file->find([](std::string_view name) { return name.starts_with("on"); }), 1u);
}

// The second half of the sound is silent. The first render is as long as the whole sound, so
// anything heard in the second one would come from what decoding leaves behind the end.
TEST(FsbFile, PlaysASoundOnceWithoutATickAtItsEnd) {
    constexpr std::size_t length = 4 * demo::mpeg_audio::frame;
    demo::Sound clank{.name = "clank", .samples = std::vector<float>(length)};
    for (std::size_t i = 0; i < length / 2; ++i) clank.samples[i] = 0.5f * std::cos(0.2f * static_cast<float>(i));
    const auto clip = FsbFile::open(demo::sound_bank::write({clank}))->clip(0);
    ASSERT_TRUE(clip) << clip.error();

    Mixer mixer(clip->sample_rate);
    mixer.play(*clip, {}, false);
    std::vector<float> played(2 * length), rest(2 * length);
    mixer.render(played);
    mixer.render(rest);
    EXPECT_GT(std::ranges::max(played), 0.2f);
    EXPECT_THAT(rest, Each(FloatNear(0, 1e-4f)));
}

TEST(FsbFile, SurvivesDamage) {
    qv_base::expect_survives_damage(demo::sound_bank::write({tone("a")}), [](std::span<const std::uint8_t> bytes) {
        // The bytes are copied because the file keeps its own. Decoding a clip is part of the
        // test, as damage in the sound data need not show on opening.
        auto file = FsbFile::open({bytes.begin(), bytes.end()});
        return file && file->clip(0);
    });
}

}  // namespace
}  // namespace qv_audio
