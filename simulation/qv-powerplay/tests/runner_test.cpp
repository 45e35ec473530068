/*
 * Runs power plays tick by tick and checks the events and model pieces that each tick returns. A
 * tick is a sixtieth of a second, so an effect that starts at 0.25 s is expected in tick 15 after
 * its power play was started. The first tests cover times, poses and visibility; the later ones
 * cover timelines that play others or themselves, where the number of instances has to stay
 * bounded. Each test starts its power plays first and then counts ticks from 1.
 */
#include "qv-powerplay/runner.hpp"

#include <gmock/gmock.h>

#include "qv-powerplay/rest.hpp"
#include "qv-powerplay/zones.hpp"
#include "test_level.hpp"

namespace qv_powerplay {
namespace {

using demo::powerplay::event;
using testing::ElementsAre;
using testing::IsEmpty;

// One power play with one timeline, which may play the others.
Runner playing(std::vector<demo::powerplay::Timeline> timelines) {
    // The first timeline is the only one that the power play names. The others play only if an
    // effect of type 4 leads to them.
    const std::string first = "plays/" + timelines.front().id;
    return Runner(TestLevel{.plays = {{.id = "play", .timelines = {first}}},
                            .timelines = std::move(timelines),
                            .models = {lift("props/lift")}}
                      .library());
}

// What happened, tick by tick.
struct Log {
    // A tick is noted once per event or piece, so a number that occurs twice means two events in
    // that tick.
    std::vector<int> starts, told, ends, pieces;  // ticks
    std::size_t running = 0;                      // ticks in which the first instance played

    static Log of(Runner& runner, int ticks) {
        Log log;
        // Counts from 1 in every call, whatever the runner has played before.
        for (int tick = 1; tick <= ticks; ++tick) {
            const auto [events, pieces] = runner.tick();
            // Whatever is neither a start nor something told counts as an end.
            for (const Event& event : events) {
                (event.kind == Event::Kind::Start  ? log.starts
                 : event.kind == Event::Kind::Told ? log.told
                                                   : log.ends)
                    .push_back(tick);
            }
            for (const Piece& piece : pieces) {
                EXPECT_TRUE(piece.pose);
                log.pieces.push_back(tick);
            }
            // Asked after the tick, so the tick in which the instance finishes is not counted.
            log.running += runner.is_running(0);
        }
        return log;
    }
};

TEST(Runner, PlaysEffectsAtTheirTimes) {
    Runner runner =
        playing({{.id = "a",
                  .seconds = 1,
                  .effects = {{.name = "props/lift", .type = 5, .start = 0, .end = 0.5f},
                              {.name = "bang", .type = 8, .start = 0.25f, .end = 9, .more = {event("Bang")}}}}});
    // Ticks before the start must not shift anything: the times count from the start of the power
    // play.
    for (int n = 0; n < 7; ++n) runner.tick();
    ASSERT_EQ(runner.start(0), 0u);
    const Log log = Log::of(runner, 60);
    // The lift starts in the first tick, and the bang at 0.25 s, which is tick 15.
    EXPECT_THAT(log.starts, ElementsAre(1, 15));
    EXPECT_THAT(log.told, ElementsAre(15));
    // Only the lift ends, at 0.5 s in tick 30. The effect of type 8 reports no end and does not
    // keep the instance running until its own end at 9 s.
    EXPECT_THAT(log.ends, ElementsAre(30));
    // A piece is there in ticks 1 to 29; the tick that brings the end has none.
    EXPECT_EQ(log.pieces.size(), 29u);
    EXPECT_EQ(log.pieces.back(), 29);
    EXPECT_EQ(log.running, 29u);
    // There is only definition 0, so nothing starts.
    EXPECT_EQ(runner.start(1), std::nullopt);
}

TEST(Runner, StartsTheTimelinesThatAreAskedFor) {
    const auto library = TestLevel{.plays = {{.id = "play", .timelines = {"plays/a", "plays/b", "plays/gone"}}},
                                   .timelines = {{.id = "a", .effects = {{.name = "x", .type = 8, .end = 1}}},
                                                 {.id = "b", .effects = {{.name = "x", .type = 8, .end = 1}}}}}
                             .library();
    const std::uint32_t b = library->definitions[0].timelines[1].id_crc;
    const std::uint32_t nobody = 1;
    Runner runner(library);
    runner.start(0);
    // Of the power play's timelines only "b" is asked for, whereas the call above, without ids,
    // starts all that exist.
    runner.start(0, std::span(&b, 1));
    // An id that no timeline has still takes instance number 2, but that instance has nothing to
    // play.
    runner.start(0, std::span(&nobody, 1));
    std::vector<std::pair<std::size_t, std::size_t>> started;  // instance and timeline
    for (const Event& event : runner.tick().events) started.emplace_back(event.id.instance, event.id.timeline);
    EXPECT_THAT(started, ElementsAre(std::pair(0, 0), std::pair(0, 1), std::pair(1, 1)));
    EXPECT_FALSE(runner.is_running(2));
}

TEST(Runner, PosesModelsByTheirAnimation) {
    Runner runner =
        playing({{.id = "a",
                  .seconds = 9,
                  .effects = {{.name = "Props\\Lift", .type = 5, .start = 0, .end = 5, .position = {0, 0, 7}}}}});
    runner.start(0);
    Piece piece;
    // at(0) throws if a tick brings no piece, so this also checks that the lift is there in every
    // tick.
    for (int tick = 0; tick < 30; ++tick) piece = runner.tick().pieces.at(0);
    EXPECT_EQ(piece.transform.t, (V3{0, 0, 7}));
    // After 30 ticks, half a second, the cabin has risen by 1.5 m. The palette adds the 1 m at
    // which the root bone stands; the skin holds only the movement away from the rest pose.
    EXPECT_NEAR(piece.pose->palette.at(1).t.y, 1 + 1.5f, 1e-3f);
    EXPECT_NEAR(piece.pose->skin.at(1).t.y, 1.5f, 1e-3f);
    // 70 ticks are about 1.17 s, past the animation's one second but well before the effect's end
    // at 5 s.
    for (int tick = 0; tick < 40; ++tick) piece = runner.tick().pieces.at(0);
    EXPECT_NEAR(piece.pose->palette.at(1).t.y, 1 + 3, 1e-3f);  // the end is held
}

TEST(Runner, ShowsAndHidesModels) {
    const auto model = [](const char* name, const char* event_name) {
        return demo::powerplay::Effect{.name = name, .type = 5, .start = 0, .end = 0.5f, .event = event_name};
    };
    Runner runner =
        playing({{.id = "a",
                  .seconds = 1,
                  .effects = {model("x/pre/tower", "old"),
                              model("x/tower", "tower"),
                              model("x/post/tower", "ruin"),
                              {.name = "hide",
                               .type = 0,
                               .start = 0,
                               .end = 1,
                               .more = {event("HidePreTimelineModels", {{"Model0", "old"}})}},
                              {.name = "show",
                               .type = 0,
                               .start = 0.25f,
                               .end = 1,
                               .more = {event("ShowPostTimelineModels", {{"Model0", "ruin"}, {"Other", "old"}})}}}}});
    runner.start(0);
    // Each call plays a tick too. The three calls below therefore see ticks 1, 22 and 123.
    const auto visible = [&] {
        std::vector<std::string> names;
        for (const Piece& piece : runner.tick().pieces) {
            if (piece.visible) names.push_back(piece.effect->event_name);
        }
        return names;
    };
    // "old" is hidden by the event of the first tick, and "ruin" stays hidden until an event shows
    // it.
    EXPECT_THAT(visible(), ElementsAre("tower"));
    for (int tick = 0; tick < 20; ++tick) runner.tick();
    // The show event came in tick 15. Its parameter "Other" names "old" as well but must have no
    // effect, as it is not one of the "Model" parameters.
    EXPECT_THAT(visible(), ElementsAre("tower", "ruin"));
    for (int tick = 0; tick < 100; ++tick) runner.tick();
    EXPECT_THAT(visible(), ElementsAre("ruin"));  // stays for the rest of the race
}

TEST(Runner, CountsAnEffectAsDoneWhoseTimeFellBetweenTwoTicks) {
    // The first tick is at about 0.017 s, when the effect is already over. It must not start late,
    // nor keep the instance waiting for it.
    Runner runner = playing({{.id = "a", .effects = {{.name = "x", .type = 8, .start = 0.001f, .end = 0.01f}}}});
    runner.start(0);
    const Log log = Log::of(runner, 3);
    EXPECT_THAT(log.starts, IsEmpty());
    EXPECT_EQ(log.running, 0u);
}

TEST(Runner, EndsParticlesThatTellSomething) {
    const auto fire = [](float end) {
        return demo::powerplay::Effect{
            .name = "fire", .type = 0, .start = 0.1f, .end = end, .more = {event("EnableTrigger")}};
    };
    Runner runner = playing({{.id = "a", .effects = {fire(0.1f), fire(0.25f)}}});
    runner.start(0);
    const Log log = Log::of(runner, 30);
    // Both start at 0.1 s, tick 6, and tell their event at once, even the one whose start and end
    // are the same.
    EXPECT_THAT(log.starts, ElementsAre(6, 6));
    EXPECT_THAT(log.told, ElementsAre(6, 6));
    // The second one ends at 0.25 s, which is tick 15.
    EXPECT_THAT(log.ends, ElementsAre(15));  // the first one has no time of its own
}

TEST(Runner, EndsNestedTimelinesThatStartThemselves) {
    // The timeline plays itself from its first moment, so without a limit to the nesting each
    // generation would start another one and the instance would never finish.
    Runner runner = playing({{.id = "a", .effects = {{.name = "plays/a", .type = 4, .start = 0, .end = 0.1f}}}});
    runner.start(0);
    const Log log = Log::of(runner, 20);
    EXPECT_EQ(log.starts.size(), 9u);  // the timeline, and eight generations
    EXPECT_LT(log.running, 10u);
}

TEST(Runner, ATimelineThatStartsItselfManyTimesStaysSmall) {
    const demo::powerplay::Effect itself = {.name = "plays/a", .type = 4, .start = 0, .end = 1};
    // With a hundred copies of itself the timeline would be played 100^7 times on the eighth level
    // alone. A limit to the depth is therefore not enough; the number of effects must be limited
    // as well.
    std::vector effects(100, itself);
    effects.push_back({.name = "box", .type = 13, .end = 1});
    const auto library =
        TestLevel{.plays = {{.id = "play", .timelines = {"plays/a"}}}, .timelines = {{.id = "a", .effects = effects}}}
            .library();
    // The box comes last in the timeline, behind all the effects that nest, so the walk is deep in
    // copies before it meets one.
    EXPECT_LE(zones::zones(*library, 0, {}).size(), 10'000u);
    EXPECT_TRUE(Rest::pieces_of(*library, [](std::size_t) { return true; }).pieces().empty()) << "at once";
    Runner runner(library);
    runner.start(0);
    // That is at most 101,000 events, for 101 effects in the timeline.
    EXPECT_LE(runner.tick().events.size(), 1000 * effects.size());
}

TEST(Runner, ALoopStartsALoopAnewInsteadOfAddingOne) {
    const demo::powerplay::Effect sound = {.name = "x", .type = 8, .start = 0, .end = 0.05f};
    // Both timelines last 15 ticks and loop, and "a" starts "b" in every round.
    Runner runner = playing({{.id = "a",
                              .seconds = 0.25f,
                              .effects = {{.name = "plays/b", .type = 4, .start = 0, .end = 0.2f}},
                              .looping = true},
                             {.id = "b", .seconds = 0.25f, .effects = {sound}, .looping = true}});
    runner.start(0);
    // Twenty rounds pass first. If each of them added another "b", the round that is measured
    // would show about twenty times as many starts.
    Log::of(runner, 15 * 20);
    const Log log = Log::of(runner, 15);
    EXPECT_LE(log.starts.size(), 3u);  // in each round both timelines start once
    // A looping timeline does not finish by itself.
    EXPECT_EQ(log.running, 15u);
}

TEST(Runner, NestedTimelinesPlayAtTheirPlaceAndSpeed) {
    const auto library =
        TestLevel{
            .plays = {{.id = "play", .position = {100, 0, 0}, .timelines = {"plays/a"}}},
            .timelines =
                {{.id = "a",
                  .effects =
                      {{.name = "plays/b", .type = 4, .start = 0.5f, .end = 1, .position = {0, 5, 0}, .stretch = 2}}},
                 {.id = "b", .effects = {{.name = "x", .type = 8, .start = 0.25f, .end = 1}}}}}
            .library();
    Runner runner(library);
    runner.start(0);
    std::vector<std::pair<int, V3>> starts;
    for (int tick = 1; tick <= 90; ++tick) {
        for (const Event& event : runner.tick().events) {
            if (event.kind == Event::Kind::Start) starts.emplace_back(tick, event.transform.t);
        }
    }
    // "b" starts at 0.5 s, tick 30. The stretch of 2 turns its effect's 0.25 s into 0.5 s, so that
    // one starts at 1 s, tick 60, the very moment at which the effect that plays "b" ends. The
    // place is the sum of the power play's x = 100 and the effect's y = 5.
    EXPECT_THAT(starts, ElementsAre(std::pair(30, V3{100, 5, 0}), std::pair(60, V3{100, 5, 0})));
}

TEST(Runner, TellsApartWhereOneTimelinePlaysTwice) {
    const auto fire_at = [](float x) {
        return demo::powerplay::Effect{.name = "plays/fire", .type = 4, .start = 0, .end = 1, .position = {x, 0, 0}};
    };
    Runner runner = playing({{.id = "a", .effects = {fire_at(5), fire_at(6)}},
                             {.id = "fire", .effects = {{.name = "x", .type = 0, .start = 0.1f, .end = 0.2f}}}});
    runner.start(0);
    std::vector<std::pair<float, std::size_t>> fires;
    std::vector<std::size_t> ends;
    for (int tick = 1; tick <= 20; ++tick) {
        for (const Event& event : runner.tick().events) {
            // Leaves only the events of "fire", which is timeline 1 of the library.
            if (event.id.timeline != 1) continue;
            if (event.kind == Event::Kind::Start) fires.emplace_back(event.transform.t.x, event.copy);
            if (event.kind == Event::Kind::End) ends.push_back(event.copy);
        }
    }
    EXPECT_THAT(fires, ElementsAre(std::pair(5, 0), std::pair(6, 1)));
    // Both copies share the same timeline and effect, so `copy` alone tells which of the two fires
    // an end belongs to.
    EXPECT_THAT(ends, ElementsAre(0, 1));
}

}  // namespace
}  // namespace qv_powerplay
