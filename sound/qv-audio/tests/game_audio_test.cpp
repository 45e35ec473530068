#include "qv-audio/game_audio.hpp"

#include <gmock/gmock.h>

#include <cmath>

#include "qv-audio/ai_engine.hpp"
#include "qv-audio/swoosh.hpp"
#include "qv-audio/test_drive.hpp"
#include "qv-audio/tyre.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/event_project.hpp"
#include "writers/sound_bank.hpp"

namespace qv_audio {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::SizeIs;

constexpr std::uint32_t rate = 8000;

struct Loudness {
    float left = 0, right = 0;
};
// Renders the next stretch and adds up the size of its samples for each side. It is a sum and not
// a mean, so only stretches of equal length compare directly. The samples alternate between left
// and right, and 800 frames are a tenth of a second.
Loudness render(GameAudio& audio, std::size_t frames = 800) {
    std::vector<float> block(2 * frames);
    audio.mixer()->mixer.render(block);
    Loudness loudness;
    for (std::size_t i = 0; i < block.size(); i += 2) {
        loudness.left += std::abs(block[i]);
        loudness.right += std::abs(block[i + 1]);
    }
    return loudness;
}

// Stopped loops still fade, so a tenth of a second is rendered before the audio counts as silent.
GameAudio silent_audio() {
    GameAudio audio(rate, SoundSet::stand_ins(rate), {});
    audio.stop_loops();
    render(audio);
    return audio;
}

// A bank whose events are the given ones, all of one project with one looping hum. One that the bank does not mark as a
// loop may end anywhere in a frame.
EventBank events_of(const std::string& project, const std::string& group, std::vector<demo::SoundEvent> events,
                    bool bank_loops = true) {
    // The hum has 20 waves in a frame, so a quarter of a frame is five whole ones. Leaving it off
    // ends the sound in the middle of a frame while the wave still closes.
    constexpr std::size_t frame = demo::mpeg_audio::frame, quarter = frame / 4;  // five waves
    demo::Sound hum{
        .name = "hum", .samples = std::vector<float>(2 * frame - (bank_loops ? 0 : quarter)), .loops = bank_loops};
    for (std::size_t i = 0; i < hum.samples.size(); ++i)
        hum.samples[i] = 0.4f * std::sin(2 * 3.14159265f * 20 * static_cast<float>(i) / frame);
    EventBank bank;
    EXPECT_TRUE(bank.add_project(demo::event_project::write({.name = project,
                                                             .folders = {{.name = group, .events = std::move(events)}},
                                                             .choices = {{"hum", {{"hum", "hum.wav", 0}}}}})));
    EXPECT_TRUE(bank.add_bank("hum", demo::sound_bank::write({hum})));
    return bank;
}
// The fade in is as long as the whole range, so the volume follows the parameter: half of the
// greatest value sounds half as loud.
demo::SoundEvent sized(const std::string& name, const std::string& parameter, float greatest = 1) {
    return {.name = name,
            .layers = {{.parameter = 0, .sounds = {{.choice = 0, .loops = true, .length = 1, .fade_in = 1}}}},
            .parameters = {{parameter, 0, greatest}}};
}

// Where one tyre skids over tarmac, with the sound that these events have for it.
GameAudio skidding_audio(EventBank events) {
    GameAudio audio = silent_audio();
    audio.use_event_bank(std::move(events));
    Feed feed;
    feed.left = {.skid = 1, .surface = Surface::Tarmac};
    audio.update(feed);
    render(audio);  // glides there
    return audio;
}

TEST(GameAudio, PlaysTheTestDrive) {
    GameAudio audio(rate, SoundSet::stand_ins(rate), {});
    // 450 ticks are 7.5 seconds, enough to include the landing at 7 s. Rendering a tick's worth
    // each time keeps sound and feed in step, and something has to be audible in each tick.
    for (std::uint64_t tick = 0; tick < 450; ++tick) {
        audio.update(test_drive::at(tick));
        EXPECT_GT(render(audio, rate / 60).left, 0) << tick;
    }
    EXPECT_THAT(audio.plays(), ElementsAre(Pair("countdown_beep", 3), Pair("go_beep", 1), Pair("impact_large", 1),
                                           Pair("landing", 1)));
}

TEST(GameAudio, EventsLoopWithoutASeam) {
    for (const bool bank_loops : {true, false}) {
        GameAudio audio = skidding_audio(events_of("Surface", "Tarmac", {sized("Tyre_Left", "Skid")}, bank_loops));
        constexpr std::size_t moment = rate / 200;
        // The loudness of 800 frames is scaled down to a window of 40. A gap or a click at the
        // seam would stand out in one of the 40 short windows, whereas a long one would average it
        // away.
        const float usual = render(audio).left * moment / 800;
        for (int i = 0; i < 40; ++i)
            ASSERT_NEAR(render(audio, moment).left, usual, usual * 0.15f) << bank_loops << " " << i;
    }
}

TEST(GameAudio, HitsComeFromTheirSide) {
    GameAudio audio = silent_audio();
    Feed feed;
    feed.impacts = {{.strength = 12, .side = -1}};
    audio.update(feed);
    const Loudness substitute = render(audio);
    EXPECT_GT(substitute.left, 100 * substitute.right);

    audio = silent_audio();
    audio.use_event_bank(events_of("Collision", "Generic", {sized("Generic", "size")}));
    feed.camera.position = {0, 0, -5};
    audio.update(feed);
    const Loudness event = render(audio);
    EXPECT_GT(event.left, 2 * event.right);
    EXPECT_THAT(audio.plays(), ElementsAre(Pair("event_generic", 1)));
    // The same impact stays in the feed for ten more ticks and must not start the sound again.
    for (int i = 0; i < 10; ++i) audio.update(feed);
    EXPECT_EQ(audio.plays().at("event_generic"), 1u) << "a crash is one hit, not one in every tick";
}

// The events differ only in how far their parameter goes. Handed over as it is, a strength of 15
// would be far past the end of a range to 1 but only 0.15 of a range to 100, and so much quieter.
TEST(GameAudio, StrengthIsAShareOfTheEventsRange) {
    const auto loudness = [](const Feed& feed, const char* project, const char* group, const demo::SoundEvent& event) {
        GameAudio audio = silent_audio();
        audio.use_event_bank(events_of(project, group, {event}));
        for (int i = 0; i < 40; ++i) audio.update(feed);
        return render(audio, 1600).left;
    };
    Feed crash, scrape;
    crash.impacts = {{.strength = 15}};
    scrape.rub = {.speed = 20};
    for (const float greatest : {1.0f, 100.0f}) {
        EXPECT_GT(loudness(crash, "Collision", "Generic", sized("Generic", "size", greatest)), 20) << greatest;
        EXPECT_GT(loudness(scrape, "Scrapes", "Looping", sized("Sparks", "Scrape", greatest)), 20) << greatest;
    }
}

TEST(GameAudio, ASoundThatALoopPlaysTwiceIsHeardOnce) {
    const auto loudness = [](std::vector<float> volumes) {
        demo::SoundEvent event = sized("Tyre_Left", "Skid");
        // The layer from sized goes, but its parameter stays, because the new layers refer to it
        // by index 0.
        event.layers.clear();
        for (const float volume : volumes)
            event.layers.push_back({.parameter = 0, .sounds = {{.choice = 0, .volume = volume, .loops = true}}});
        GameAudio audio = skidding_audio(events_of("Surface", "Tarmac", {event}));
        return render(audio).left;
    };
    EXPECT_GT(loudness({0.5f}), 10);
    // Two layers with the same sound do not add up to 1.5, nor does the louder one win: the volume
    // of the last layer holds.
    EXPECT_FLOAT_EQ(loudness({1, 0.5f}), loudness({0.5f})) << "as loud as the last one";
}

TEST(GameAudio, LoopsFollowTheirParametersAndEnd) {
    GameAudio audio = silent_audio();
    audio.use_event_bank(events_of("Surface", "Tarmac", {sized("Tyre_Left", "Skid"), sized("Tyre_Right", "Skid")}));
    audio.log_events();
    Feed feed;
    // Feed and audio are shared by all calls, so each one continues the same loop. The first
    // render takes the glide, and the second is measured.
    const auto loudness = [&](float skid, Surface surface) {
        feed.left.skid = skid;
        feed.left.surface = surface;
        audio.update(feed);
        render(audio);  // glides there
        return render(audio).left;
    };
    const float loud = loudness(1, Surface::Tarmac);
    EXPECT_GT(loud, 1);
    EXPECT_NEAR(loudness(0.5f, Surface::Tarmac) / loud, 0.5f, 0.02f);
    // Exactly 0, and the next line brings the sound back: a loop that has fallen silent has to be
    // able to return.
    EXPECT_EQ(loudness(0, Surface::Tarmac), 0);
    EXPECT_NEAR(loudness(1, Surface::Tarmac) / loud, 1, 0.02f);
    EXPECT_EQ(loudness(1, Surface::None), 0);
    ASSERT_THAT(*audio.event_log(), SizeIs(4));
    EXPECT_EQ(audio.event_log()->front().path, "Surface/Tarmac/Tyre_Left#tick");
    // Loops are not counted among the plays.
    EXPECT_THAT(audio.plays(), IsEmpty());
}

// A voice has to end both when its engine is taken away and when its car leaves the feed;
// otherwise it would hum on with nothing left to stop it. In the first case that happens without
// another update.
TEST(GameAudio, ForgetsNoVoice) {
    GameAudio audio = silent_audio();
    // Project, group and event form the path Muscle_05/Murel/Muscle_05, under which the engine's
    // sound is looked up.
    audio.use_event_bank(
        events_of("Muscle_05", "Murel",
                  {{.name = "Muscle_05", .layers = {{.parameter = {}, .sounds = {{.choice = 0, .loops = true}}}}}}));
    audio.use_ai_engines({"Muscle_05"});
    Feed feed;
    feed.ai_cars = {{.mph = 60}};
    audio.update(feed);
    EXPECT_GT(render(audio).left, 0);
    audio.use_ai_engines({});
    render(audio);
    EXPECT_EQ(render(audio).left, 0);

    audio.use_ai_engines({"Muscle_05"});
    audio.update(feed);
    feed.ai_cars.clear();
    audio.update(feed);
    render(audio);
    EXPECT_EQ(render(audio).left, 0) << "the car is no longer there";
}

TEST(Music, FollowsTheRace) {
    struct Case {
        Feed feed;
        std::optional<MusicCue> wanted;
    };
    const auto racing = [](std::uint32_t lap, std::uint32_t laps, float progress) {
        Feed feed;
        feed.race_running = true;
        feed.lap = lap, feed.laps = laps, feed.lap_progress = progress;
        return feed;
    };
    Feed second;
    second.finished = true;
    second.place = 2;
    // The dash needs the last lap and most of it driven: 0.9 of lap 2 of 3 is still Race2. A race
    // of a single lap begins with Race1 although that lap is also the last.
    for (const auto& [feed, wanted] :
         {Case{{}, {}}, Case{racing(1, 3, 0.9f), MusicCue::Race1}, Case{racing(2, 3, 0.9f), MusicCue::Race2},
          Case{racing(3, 3, 0.5f), MusicCue::Race3}, Case{racing(3, 3, 0.9f), MusicCue::Dash},
          Case{racing(1, 1, 0.5f), MusicCue::Race1}, Case{second, MusicCue::Win2}})
        EXPECT_EQ(music_cue::wanted(feed), wanted);

    Mixer mixer(rate);
    Music music;
    // The clips are constant, so the last sample of a block shows the sum of the gains of all that
    // plays.
    for (const MusicCue cue : {MusicCue::Race1, MusicCue::Win2, MusicCue::Result})
        music.clips[cue] = Clip(std::vector<float>(2 * rate, 0.1f), 1, rate);
    std::vector<float> block(2 * rate / 60);
    const auto play = [&](const Feed& feed, int ticks) {
        for (int i = 0; i < ticks; ++i) {
            music.update(mixer, feed);
            mixer.render(block);
        }
        // Divides by what one clip gives at full gain: its 0.1, times 0.8, times the root of one
        // half for a sound in the middle. Two clips at full loudness would read 2.
        return block.back() / (0.8f * std::sqrt(0.5f) * 0.1f);  // in clips at full loudness
    };
    EXPECT_NEAR(play(racing(1, 1, 0), 30), 0.5f, 0.02f) << "fades in within a second";
    EXPECT_NEAR(play(racing(1, 1, 0), 60), 1, 0.001f);
    // After one of its three seconds the race's music is at 2/3, and the stinger adds its full 1.
    EXPECT_NEAR(play(second, 60), 1 + 2.0f / 3, 0.02f) << "the stinger at once, the race's music leaves in 3 s";
    // In these five seconds the race's music fades out and the stinger of two seconds ends, so
    // that the result can follow.
    play(second, 300);
    EXPECT_NEAR(play(second, 60), 1, 0.001f) << "the result, alone";
    // Asking for the same cue in each tick must not start it again.
    EXPECT_THAT(music.starts(),
                ElementsAre(Pair(MusicCue::Race1, 1), Pair(MusicCue::Win2, 1), Pair(MusicCue::Result, 1)));
}

TEST(Swoosh, SoundsOnceWhenTheCarComesThrough) {
    constexpr const char* file = R"(<AudioSwooshes> <!-- <AudioSwoosh transform="1" -->
        <AudioSwoosh transform="10,0,0, 0,2,0, 0,0,2, 0,5,100" fmod_event_name="Swooshes/Swooshes/OVERHEAD_GANTRY"
            inner_radius="8" outer_radius="40" volume="0.8" trigger_fmod_event="true"/>
        <AudioSwoosh transform="1,2,3" fmod_event_name="x" inner_radius="8" outer_radius="40" volume="1"/>
        <AudioSwoosh transform="0,0,0,0,0,0,0,0,0,0,0,100" fmod_event_name="Other" inner_radius="8" outer_radius="9"
            volume="1" trigger_fmod_event="true"/></AudioSwooshes>)";
    // Of the four elements, neither the one inside the XML comment nor the one with three numbers
    // for its transform becomes a box.
    const auto boxes = swoosh::parse_swooshes(file);
    ASSERT_THAT(boxes, SizeIs(2));
    SwooshTracker tracker(boxes);
    std::vector<float> heard_at;
    // At 95 the car is about 7 from the centre at (0, 5, 100), inside the inner radius of 8. At
    // 130 it is still within the outer 40, so the return to 95 is no new pass. Only 200 lies
    // outside, and the next 95 sounds again.
    for (const float z : {0, 80, 95, 100, 130, 95, 200, 95}) {
        for (const EventCue& cue : tracker.update({0, 0, z}, 34.85f)) {
            heard_at.push_back(z);
            // All cues are of one event. The box whose axes are all 0 stays silent, although the
            // car drives right through its position.
            EXPECT_EQ(cue.event, 0xF98258CDu);
            EXPECT_NEAR(cue.value, 0.5f, 1e-4f);
        }
    }
    EXPECT_THAT(heard_at, ElementsAre(95, 95));
}

TEST(Swoosh, SurvivesDamagedFiles) {
    constexpr std::string_view file =
        "<AudioSwoosh transform=\"1,0,0,0,2,0,0,0,2,0,5,1\" fmod_event_name=\"a\" inner_radius=\"8\" "
        "outer_radius=\"4\" volume=\"1\"/>";
    qv_base::expect_survives_damage(qv_base::bytes_of(file), [](std::span<const std::uint8_t> bytes) {
        return !swoosh::parse_swooshes(qv_base::text_of(bytes)).empty();
    });
}

TEST(AiEngine, PicksEachEngineOnce) {
    qv_math::Random random;
    EXPECT_THAT(ai_engine::pick_names(random, {}, 5),
                ElementsAre("Muscle_05", "Muscle_25", "Muscle_24", "Supercar_10", "Hypercar_03"));
    const std::vector<std::string> excluded = {"Truck_03"};
    // 30 are asked for and 21 come back: the list ends when the names run out, rather than
    // repeating some.
    auto names = ai_engine::pick_names(random, excluded, 30);
    // Equal names have to stand side by side for adjacent_find to see them.
    std::ranges::sort(names);
    EXPECT_THAT(names, SizeIs(21));
    EXPECT_EQ(std::ranges::adjacent_find(names), names.end());
    EXPECT_EQ(std::ranges::find(names, "Truck_03"), names.end());
    EXPECT_EQ(ai_engine::event_path("Muscle_05"), "Muscle_05/Murel/Muscle_05");
}

TEST(Tyre, TellsSlidingFromRolling) {
    struct Case {
        tyre::Wheel wheel;
        float level, wheel_spin, lockup, load;
    };
    const tyre::Step step{.dt = 1.0f / 60, .mph = 60};
    // Each case is one step of a new tyre, so the level shows how fast it rises. A skid gains 0.1
    // in 1/60 s, or 6 a second; slipping without a skid gains 1 a second; a locked wheel is at 1
    // at once. Off the ground even the load is 0.
    for (const auto& [wheel, level, wheel_spin, lockup, load] :
         {Case{{.spin = 20, .grounded = true}, 0, 0, 0, 1},
          Case{{.spin = 20, .lateral_speed = 8, .skidding = true, .grounded = true}, 0.1f, 0, 0, 1},
          Case{{.spin = 20, .lateral_speed = 8, .grounded = true}, 1.0f / 60, 0, 0, 1},
          Case{{.spin = 25, .slip_ratio = 0.6f, .slip_speed = 5, .grounded = true}, 1.0f / 60, 0.6f, 0, 1},
          Case{{.spin = 0, .slip_speed = -20, .skidding = true, .grounded = true}, 1, 0, 1, 1},
          Case{{.spin = 20}, 0, 0, 0, 0}}) {
        tyre::Rec tyre;
        tyre.update(wheel, step);
        EXPECT_NEAR(tyre.level, level, 1e-5f);
        EXPECT_NEAR(tyre.wheel_spin, wheel_spin, 1e-5f);
        EXPECT_EQ(tyre.lockup, lockup);
        EXPECT_EQ(tyre.load, load);
    }
}

TEST(Laws, PlaceASound) {
    // 225 is halfway through the fall. The responses make of this 0.5 itself, its square 0.25, or
    // 1 - 0.25 = 0.75, and an unknown one counts as the first. The outer volume is the floor: 0.2
    // + 0.8 * 0.5 = 0.6.
    for (const auto& [response, gain] : {std::pair(0u, 0.5f), {1u, 0.25f}, {2u, 0.75f}, {9u, 0.5f}}) {
        VoiceLaw law;
        law.response = response;
        law.outer_volume = 0.2f;
        EXPECT_FLOAT_EQ(law.gain(225), 0.2f + 0.8f * gain);
    }
    constexpr FocusLaw focus{.near = 10, .far = 30, .inner_angle = 50, .outer_angle = 70, .outside_level = -3};
    // The outside level is in decibels: -3 dB is 10 to the power of -3/20, or 0.708. It holds here
    // because 40 lies beyond far; nearer than near, as in the next line, the direction does not
    // matter.
    EXPECT_NEAR(focus.gain(40, 0), 0.70794576f, 1e-6f);
    EXPECT_FLOAT_EQ(focus.gain(5, -1), 1);
    EXPECT_FLOAT_EQ(focus.gain(40, 1), 1);

    // The listener moves at a tenth of the speed of sound, 343, towards the source. That would
    // raise the pitch by 0.1, and the factor of 0.5 halves it to 1.05.
    const Listener towards{.velocity = {0, 0, 34.3f}};
    const VoiceParams ahead = spatialize(towards, {.position = {0, 0, 10}, .distances = {0, 20}}, 0.5f);
    EXPECT_NEAR(ahead.pitch, 1.05f, 1e-5f);
    EXPECT_FLOAT_EQ(ahead.gain, 0.5f);
    EXPECT_EQ(ahead.pan, 0);
    EXPECT_EQ(spatialize(towards, {.position = {3, 0, 0}}, 0).pan, 1);
    // The source is where the listener is, so there is no direction to move in; the pitch has to
    // stay 1 instead of coming from a division by 0.
    EXPECT_EQ(spatialize(towards, {}, 1).pitch, 1);
}

TEST(EngineEvent, FollowsRevsAndLoad) {
    EventInstance engine(engine_event({}));
    EXPECT_EQ(engine.get("rpm"), 1000);
    EXPECT_TRUE(engine.set("rpm", 3750));
    EXPECT_TRUE(engine.set("load", 0.5f));
    // A name that the event does not have is refused with false, so a caller can notice a
    // parameter that goes nowhere.
    EXPECT_FALSE(engine.set("speed", 1));
    EXPECT_NEAR(engine.pitch(), 3.8056f, 1e-4f);
    EXPECT_NEAR(engine.volume(), 0.62f, 1e-5f);
}

}  // namespace
}  // namespace qv_audio
