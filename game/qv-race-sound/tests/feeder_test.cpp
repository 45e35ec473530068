/*
 * Checks what the Feeder tells the sound about a car, and how engines and event banks are found in
 * a game built in memory. The driving tests go through Drive, which ticks a session and then asks
 * its feeder for the Feed of that tick. Asking again without a tick lets a test change the
 * velocity or the view by hand and see just that change. Some tests pass the feeds on to CarAudio
 * or GameAudio, to check what is heard and not only what is told. Others need no drive and query
 * or damage the archives directly.
 */
#include "qv-race-sound/feeder.hpp"

#include <gmock/gmock.h>

#include "qv-audio/car_effects.hpp"
#include "qv-audio/game_audio.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-sandbox/testing/demo_race.hpp"

namespace qv_race_sound {
namespace {

using qv_audio::Feed;
using qv_audio::ImpactKind;
using qv_math::V3;
using namespace qv_sandbox;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// Built on the first call and kept until the program ends, so the reference stays good for all
// tests.
const ArkSource& resident_sounds() {
    static const GameInMemory game = [] {
        demo::Game content;
        for (const auto add : {demo::add_season, demo::add_sounds, demo::add_engine_sounds, demo::add_menu_sounds})
            add(content);
        return GameInMemory(content.archives.at(demo::resident_archive), {});
    }();
    return *game.archives.resident;
}

// A drive on one's own, and what the sound is told of it.
struct Drive {
    explicit Drive(const Options& options = {}) : session(Session::create(demo_game().archives, options).value()) {}

    Session session;
    Feeder feeder{resident_sounds(), "musclecar_12", "downtown"};

    // One tick of the race and the feed that belongs to it. If the feeder has nothing to tell,
    // value() throws and the test fails.
    Feed tick(const CarControls& controls = {}, const Buttons& buttons = {}) {
        session.tick_with(controls, buttons);
        return feeder.feed(session).value();
    }
    void stand(int ticks) {
        for (int i = 0; i < ticks; ++i) tick({.handbrake = true});
    }
    qv_physics::World& world() { return session.sim.level.world; }
    qv_physics::BodyId body() const { return session.sim.car.body(); }
};

TEST(Feeder, TellsFromWhichSideAHitCame) {
    for (const float side : {-1.0f, 1.0f}) {
        Drive drive;
        drive.stand(60);
        // A blow from the left throws the car to the right.
        const V3 right = drive.world().body(drive.body()).transform.q.rotate({-1, 0, 0});
        // With side -1 the blow comes from the left and the car gets a speed of 12 to the right;
        // with side 1 the sign turns round. The feed is asked for without another tick, so the
        // strength shows the whole change of speed, close to 12.
        drive.world().set_velocity(drive.body(), right * (-12 * side), {});
        const auto feed = drive.feeder.feed(drive.session);
        ASSERT_THAT(feed->impacts, SizeIs(1));
        EXPECT_EQ(feed->impacts[0].kind, ImpactKind::Hit);
        EXPECT_NEAR(feed->impacts[0].strength, 12, 0.5f);
        EXPECT_NEAR(feed->impacts[0].side, side, 0.05f);
    }
}

// It leans on the wall to its left, which is seen on the right then.
TEST(Feeder, WhoLooksBackHearsAWallWhereItIsSeen) {
    Drive drive;
    Feed feed;
    // Full throttle straight ahead at first, then half throttle and a light steer until the car
    // rubs faster than 10. The limit of 1200 ticks, 20 seconds, ends the loop if the wall is never
    // reached.
    while (drive.session.sim.ticks() < 1200 && !(feed.rub && feed.rub->speed > 10)) {
        const bool is_fast = drive.session.sim.ticks() > 240;
        feed = drive.tick({.steer = is_fast ? -0.1f : 0, .throttle = is_fast ? 0.5f : 1});
    }
    ASSERT_TRUE(feed.rub);
    EXPECT_LT(feed.rub->side, -0.5f);
    drive.session.look_back(true);
    // No tick lies between the two feeds, so only the view has changed when the side turns from
    // left to right.
    feed = drive.feeder.feed(drive.session).value();
    ASSERT_TRUE(feed.rub);
    EXPECT_GT(feed.rub->side, 0.5f);
}

TEST(Feeder, ALandingIsNoCrash) {
    Drive drive;
    drive.stand(60);
    const auto pose = drive.world().body(drive.body()).transform;
    // Dropped from 3 above where it stood, turned the same way. The 120 ticks that follow must
    // bring exactly one impact, so a second bump would fail the test just as a hit would.
    drive.session.sim.car.respawn(drive.world(), drive.session.sim.car.origin(drive.world()) + V3{0, 3, 0}, pose.q);
    std::vector<ImpactKind> impacts;
    for (int i = 0; i < 120; ++i)
        for (const qv_audio::Impact& impact : drive.tick().impacts) impacts.push_back(impact.kind);
    EXPECT_THAT(impacts, ElementsAre(ImpactKind::Landing));
}

// It leans on the wall beside the road, without a blow.
TEST(Feeder, ACarThatRubsAlongAWallKeepsScraping) {
    Drive drive;
    qv_audio::CarAudio audio;
    int rubbing = 0, silent = 0;
    while (drive.session.sim.ticks() < 1200) {
        const bool is_fast = drive.session.sim.ticks() > 240;
        const Feed feed = drive.tick({.steer = is_fast ? -0.1f : 0, .throttle = is_fast ? 0.5f : 1});
        audio.update(feed);
        if (!feed.rub || feed.rub->speed < 10) continue;
        ++rubbing;
        // Counts the ticks on which the car rubs fast but nothing scrapes. The number of rubbing
        // ticks is checked too, or a car that never reached the wall would pass.
        silent += !audio.scrape();
    }
    EXPECT_GT(rubbing, 30) << "half a second";
    EXPECT_EQ(silent, 0);
}

TEST(Feeder, ARespawnIsNoCrash) {
    Drive drive({.race_logic = true});
    qv_audio::CarAudio audio;
    const auto hits = [&](const Buttons& buttons) { return audio.update(drive.tick({}, buttons)).size(); };
    // Blows before the respawn are not counted; those on the respawn's own tick and in the second
    // after it are.
    for (int i = 0; i < 260; ++i) hits({});
    std::size_t heard = hits({.respawn = true});
    for (int i = 0; i < 60; ++i) heard += hits({});
    EXPECT_EQ(heard, 0u);
}

TEST(Feeder, ACarThatIsPutElsewhereHitsNothing) {
    Drive drive;
    for (int i = 0; i < 240; ++i) drive.tick({.throttle = 1});
    // The car must be moving fast, or the rewind would hardly displace it and the test would prove
    // little.
    ASSERT_GT(drive.tick().speed_mph, 30);
    EXPECT_THAT(drive.tick({}, {.rewind = true}).impacts, IsEmpty());
    for (int i = 0; i < 30; ++i) EXPECT_THAT(drive.tick().impacts, IsEmpty()) << i;
}

TEST(Feeder, FollowsTheCar) {
    Drive drive;
    EXPECT_FALSE(drive.feeder.feed(drive.session)) << "before the first tick";
    drive.stand(30);
    const Feed standing = drive.tick();
    EXPECT_NEAR(standing.rpm, 1000, 50);
    EXPECT_EQ(standing.wheels_down, 4);
    EXPECT_FLOAT_EQ(standing.left.load, 0.5f);

    std::size_t swooshes = 0;
    for (int i = 0; i < 180; ++i) swooshes += drive.tick({.steer = 0.1f, .throttle = 1}).event_cues.size();
    const Feed driving = drive.tick({.steer = 0.1f, .throttle = 1});
    EXPECT_EQ(swooshes, 1u) << "the gate over the start line";
    EXPECT_GT(driving.rpm, 3000);
    EXPECT_GT(driving.load, 0.9f);
    EXPECT_NEAR(driving.slowest_wheel_mph, driving.speed_mph, 5);
    EXPECT_NEAR(length(driving.camera.velocity) * 2.237f, driving.speed_mph, 10);
    // The car's +x axis points to its left, so a camera that looks ahead has its own right nearly
    // opposite to it.
    const V3 left = drive.world().body(drive.body()).transform.q.rotate({1, 0, 0});
    EXPECT_LT(dot(driving.camera.right, left), -0.8f) << "what is on the right is heard there";
}

// The car of somebody whose race is over. The brake pedal alone would drive it backwards.
TEST(Feeder, AnEngineIdlesWhileTheHandbrakeHoldsTheCar) {
    constexpr std::uint32_t rate = 48000;
    Drive drive({.race_logic = true});
    qv_audio::GameAudio audio(rate, {}, {});
    audio.use_grain_engine(drive.feeder.grain_engine(rate).value(), "");
    audio.use_state_engine(drive.feeder.state_engine());
    // Returns the greatest level of the last second.
    const auto hear = [&](int seconds, const CarControls& controls) {
        // One tick of stereo sound: 2 * 48000 / 60 = 1600 samples.
        std::vector<float> block(2 * rate / 60);
        for (int i = 0; i < 60 * seconds; ++i) {
            // The levels are cleared as the last second begins, for three seconds at i = 120 of
            // 180, so what happens while the car settles does not count.
            if (i == 60 * (seconds - 1)) audio.mixer()->mixer.levels = {};
            audio.update(drive.tick(controls));
            audio.mixer()->mixer.render(block);
        }
        return audio.mixer()->mixer.levels.peak;
    };
    const float idling = hear(3, {});
    EXPECT_GT(hear(3, {.throttle = 1}), 1.5f * idling);
    // This follows the full throttle in the same drive, so the car gets ten seconds to stop and is
    // measured in the last of them.
    EXPECT_NEAR(hear(10, {.brake = 1, .handbrake = true}), idling, 0.3f * idling);
}

TEST(RaceAudio, FindsACarsFiles) {
    const ArkSource& resident = resident_sounds();
    EXPECT_EQ(engine_settings(resident, "musclecar_12").files,
              std::vector<std::string>{"audio/murel/_cartypespecific/engine_states.xml"});
    const auto bank = murel_file(resident, "MuscleCar_12");
    ASSERT_TRUE(bank);
    EXPECT_EQ(bank->first, "audio/murel/_outputfiles/musclecar_12.murel");
    EXPECT_FALSE(murel_file(resident, "musclecar_12", true));
    EXPECT_FALSE(murel_file(resident, "tractor"));

    // The type does not follow from how the name begins: "Muscle_03" is a supercar, "musclecar_12"
    // a muscle car.
    const std::pair<const char*, const char*> types[] = {
        {"hypercar2_07", "hypercar"}, {"Muscle_03", "supercar"}, {"truck", "truck"}, {"musclecar_12", "muscle"}};
    for (const auto& [car, type] : types) EXPECT_EQ(car_type(car), type);
}

TEST(RaceAudio, EnginesAreHeardWithoutTheirSettings) {
    demo::Game content;
    demo::add_engine_sounds(content);
    // Cut to 100 bytes, the settings can no longer be read. That must give one problem, and the
    // engine must still have some output.
    for (demo::ArchiveEntry& entry : content.archives.at(demo::resident_archive))
        if (entry.path.ends_with("engine_states.xml")) entry.contents.resize(100);
    const GameInMemory game(content.archives.at(demo::resident_archive));
    const Feeder feeder(*game.archives.resident, "musclecar_12", "downtown");
    EXPECT_THAT(feeder.problems(),
                ElementsAre(testing::StartsWith("audio/murel/_cartypespecific/engine_states.xml: ")));
    EXPECT_GT(feeder.state_engine().update({.throttle = 1}, 1 / 60.0f, 0).output_gain, 0);
}

TEST(RaceAudio, TellsWhichSoundsAreDamaged) {
    demo::Game content;
    demo::add_menu_sounds(content);
    for (demo::ArchiveEntry& entry : content.archives.at(demo::resident_archive)) {
        if (!entry.path.ends_with("menu.fsb")) continue;
        // The sound data begins 48 bytes plus the number stored at offset 8 into the bank.
        // Clearing its first byte spoils the start of the first MPEG frame.
        const std::size_t first_sound = 48 + qv_base::load_u32(&entry.contents[8]);  // behind the headers
        entry.contents[first_sound] = 0;
    }
    const GameInMemory game(content.archives.at(demo::resident_archive));
    const Events events = event_bank(*game.archives.resident);
    ASSERT_THAT(events.problems, SizeIs(8)) << "seven banks are missing";
    EXPECT_EQ(
        events.problems.back(),
        "1 of the events' sounds cannot be played, such as menu#0 tick.wav: tick: FormatError(\"no MPEG frame\")");
}

TEST(RaceAudio, MenusHaveTheirEvents) {
    Events events = menu_event_bank(resident_sounds());
    EXPECT_THAT(events.problems, IsEmpty());
    EXPECT_THAT(events.bank.projects(), SizeIs(1));
    for (const char* event : {"Menu/Menu/Menu_up", "Menu/Menu/PromptConfirm", "Menu/Menu/PromptBack"})
        EXPECT_TRUE(events.bank.has_event(event)) << event;
}

TEST(RaceAudio, GivesDriversEnginesOfTheirOwn) {
    const ArkSource& resident = resident_sounds();
    Events events = event_bank(resident);
    EXPECT_THAT(events.problems, IsEmpty());
    EXPECT_THAT(events.bank.projects(), SizeIs(8));
    // The generator starts in its default state, so the draw is the same in each run and one
    // engine can be expected by name.
    qv_math::Random random;
    const AiEngines engines = add_ai_engines(events.bank, resident, "musclecar_12", 7, random);
    EXPECT_THAT(engines.problems, IsEmpty());
    EXPECT_THAT(engines.names, SizeIs(7));
    EXPECT_TRUE(events.bank.has_event("Muscle_05/Murel/Muscle_05"));
    EXPECT_THAT(events.bank.log(), IsEmpty());
}

}  // namespace
}  // namespace qv_race_sound
