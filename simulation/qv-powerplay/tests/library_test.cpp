/*
 * Builds small levels in memory and checks what the library makes of them: which timelines it
 * finds, which models it matches, and which definition each trigger starts. On top of such a
 * library the tests then drive the triggers' boxes and switches, the danger zones of nested
 * timelines, and the presence list that remembers triggers for a while. Libraries are not changed
 * once they are built, so a test that needs fresh trigger state makes a new Triggers from the same
 * library.
 */
#include "qv-powerplay/library.hpp"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <array>

#include "qv-powerplay/trigger.hpp"
#include "qv-powerplay/zones.hpp"
#include "test_level.hpp"

namespace qv_powerplay {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(Library, FollowsTimelinesOnceEach) {
    // Both spellings of "first" must end in one timeline: paths are compared in lower case, with
    // forward slashes and the extension added. Hence two timelines, although three names lead to
    // them.
    const auto library =
        TestLevel{.plays = {{.id = "a", .timelines = {"plays\\First.XML", "plays/gone"}},
                            {.id = "b", .timelines = {"plays/first"}}},
                  .timelines = {{.id = "first",
                                 .effects = {{.name = "plays/second", .type = 4}, {.name = "also_gone", .type = 4}}},
                                {.id = "second", .effects = {{.name = "Plays\\Second", .type = 4}}}}}
            .library();
    ASSERT_EQ(library->timelines.size(), 2u);
    EXPECT_EQ(library->timelines[0].path, "plays/first.xml");
    EXPECT_EQ(library->timelines[0].effects[0].timeline, 1u);
    EXPECT_EQ(library->timelines[1].effects[0].timeline, 1u);  // plays itself
    // Missing files are no error. They are listed by their normalised path, here in alphabetical
    // order rather than in the order of use.
    EXPECT_THAT(library->missing_timelines, ElementsAre("also_gone.xml", "plays/gone.xml"));
}

TEST(Library, FindsWhatAnimatesAModel) {
    const auto library = TestLevel{
        .plays = {{.id = "a", .timelines = {"plays/a"}}},
        .timelines = {{.id = "a",
                       .effects = {{.name = "Props\\Lift", .type = 5}, {.name = "props/post/x", .type = 5}}}},
        .models = {lift(
            "Props/Lift")}}.library();
    const std::vector<Effect>& effects = library->timelines.at(0).effects;
    // The effect and the model spell the path differently, yet they meet at system 0. The second
    // effect has no model; its "post" folder alone marks it as one of the time after.
    EXPECT_EQ(effects[0].system, 0u);
    EXPECT_EQ(effects[0].model_path, "props/lift.model");
    EXPECT_EQ(effects[1].system, std::nullopt);
    EXPECT_TRUE(effects[1].is_of_after);
    EXPECT_EQ(library->system_for_model("props/lift.model"), 0u);
    // The lookup itself does not normalise: callers must pass the path in lower case, as
    // `model_path` holds it.
    EXPECT_EQ(library->system_for_model("Props/Lift.model"), std::nullopt);
}

TEST(Library, NamesTheTimelineThatCannotBeRead) {
    TestFiles files = TestLevel{}.files();
    // Puts a document of triggers where a timeline is expected. The file exists and is well
    // formed, so this is an error that names the file, unlike a missing one.
    files.powerplays = demo::archive::write({{"environments/levels/docks/subtracks/a/docks.powerplays",
                                              demo::powerplay::definitions({{.id = "a", .timelines = {"plays/a"}}})},
                                             {"plays/a.xml", demo::powerplay::triggers({})}});
    const auto library = files.build();
    ASSERT_FALSE(library);
    EXPECT_EQ(library.error(), "plays/a.xml: no TimeLine element @0x0");
}

TEST(Library, OfALevelWithoutPowerPlaysIsEmpty) {
    const demo::Bytes nothing = demo::archive::write({});
    const auto library = TestFiles{nothing, nothing}.build();
    ASSERT_TRUE(library) << library.error();
    // Empty archives give a valid library, and Triggers must cope with one that has no triggers at
    // all.
    EXPECT_THAT((*library)->definitions, IsEmpty());
    EXPECT_THAT(Triggers(**library).phantoms(), IsEmpty());
}

// Two triggers; the box of the second one bears the hash of its name only.
std::shared_ptr<const Library> two_triggers() {
    // The boxes come in another order than the triggers, "left" has two of them that overlap, and
    // the big one of "nobody" belongs to no trigger. Only "left" is enabled at first.
    return TestLevel{
        .plays = {{.id = "a"}, {.id = "b"}},
        .triggers = {{.id = "left", .powerplay = "b"}, {.id = "right", .powerplay = "a", .enabled = false}},
        .boxes = {{"right", {10, 0, 0}, {1, 2, 3}},
                  {"left", {0, 0, 0}, {1, 2, 3}},
                  {"left", {0, 0, 2}, {1, 2, 3}},
                  {"nobody", {0, 0, 0}, {9, 9, 9}}}}
        .library();
}

TEST(Triggers, MayHaveTheHashOfTheirPowerPlay) {
    const auto library = TestLevel{.plays = {{.id = "a"}, {.id = "b"}}, .triggers = {{.id = "b"}}}.library();
    // The trigger names no power play, so its own id leads to definition 1, "b".
    EXPECT_THAT(library->definition_of, ElementsAre(1u));
}

TEST(Triggers, FeelWhatIsInTheirBoxes) {
    const auto library = two_triggers();
    EXPECT_THAT(library->definition_of, ElementsAre(1u, 0u));
    const Triggers triggers(*library);
    std::vector<std::size_t> found;
    triggers.overlapping({1, 2, 1}, found);  // on the sides of both boxes of "left"
    // The point is in both boxes of "left", centred at z = 0 and z = 2, but the trigger is
    // reported once.
    EXPECT_THAT(found, ElementsAre(0u));
    triggers.overlapping({10, -2, -3}, found);
    // "right" is disabled and is found nevertheless: whoever asks must check is_enabled as well.
    // `found` is not cleared here, since each call replaces its contents.
    EXPECT_THAT(found, ElementsAre(1u));
    triggers.overlapping({1.01f, 0, 0}, found);
    // The point is 1 cm outside "left" but well within the box of "nobody", which must have been
    // dropped.
    EXPECT_THAT(found, IsEmpty());
}

TEST(Triggers, AreSwitchedByEvents) {
    const auto library = two_triggers();
    // The doubled prefix is intended: both have to be stripped before the digits are read.
    const std::string right = fmt::format("0x0x{:x}", library->triggers[1].id_crc);
    // Each case has the event, the trigger that started the power play, and the switches of "left"
    // and "right" afterwards. Untouched they are {true, false}. A hash that nobody has changes
    // nothing, while a text that is no hash falls back to the starting trigger.
    const std::tuple<TimelineEvent, std::optional<std::size_t>, std::vector<bool>> cases[] = {
        {{"EnableTrigger", {{"Trigger", right}}}, std::nullopt, {true, true}},
        {{"EnableTrigger", {}}, 1, {true, true}},  // the one that started it
        {{"DisableTrigger", {{"Trigger", "0xFFFFFFFF"}}}, 0, {false, false}},
        {{"DisableTrigger", {{"Trigger", "left"}}}, 0, {false, false}},    // no hash
        {{"DisableTrigger", {{"Trigger", "0x12345"}}}, 0, {true, false}},  // nobody's hash
        {{"DisableTrigger", {}}, std::nullopt, {true, false}},
        {{"Explode", {}}, 1, {true, false}},
    };
    for (const auto& [told, started, expected] : cases) {
        // Made anew for each case, so that no case sees the switches of the one before.
        Triggers triggers(*library);
        triggers.apply(*library, told, started);
        EXPECT_EQ((std::vector{triggers.is_enabled(0), triggers.is_enabled(1)}), expected) << told.type;
    }
}

// X is a text so that a test can pass something that is no number.
demo::XmlElement half_extents(const char* x) {
    return demo::XmlElement("HalfExtents", {{"X", x}, {"Y", "2"}, {"Z", "3"}});
}

TEST(Zones, AreThoseOfAllTimelinesAtTheirTime) {
    const demo::powerplay::Effect danger = {
        .name = "danger",
        .type = 13,
        .start = 1,
        .end = 2,
        .position = {0, 0, 5},
        .more = {demo::powerplay::matrix("Transform", {0, 1, 0}), half_extents("1")}};
    // Its extents cannot be read, so it must not count among the danger zones; otherwise there
    // would be 14 below instead of 7.
    demo::powerplay::Effect broken = danger;
    broken.more.back() = half_extents("wide");
    const auto library = TestLevel{
        .plays = {{.id = "a", .position = {100, 0, 0}, .timelines = {"plays/outer", "plays/other"}}},
        .timelines = {
            {.id = "outer",
             .effects = {{.name = "plays/inner", .type = 4, .start = 10, .end = 11, .position = {0, 20, 0}},
                         {.name = "plays/outer", .type = 4}}},
            {.id = "inner", .effects = {danger, broken}},
            {.id = "other",
             .effects = {
                 danger}}}}.library();
    const std::uint32_t outer = library->definitions[0].timelines[0].id_crc;
    const auto zones = zones::danger_zones(*library, 0, std::array{outer});
    // "outer" is walked at depths 0 to 7 and plays "inner" one level deeper each time. The eighth
    // "inner" would be at depth 8, where the walk stops, which leaves seven.
    ASSERT_EQ(zones.size(), 7u);  // the timeline plays itself: that ends at some depth
    // "inner" starts 10 s into "outer" and the effect 1 s into "inner".
    EXPECT_EQ(zones[0].from, 11);
    EXPECT_EQ(zones[0].to, 12);
    // 100 from the power play, 20 from the nested timeline, 1 from the box's own matrix. The
    // effect's position, z = 5, plays no part.
    EXPECT_EQ(zones[0].transform.t, (V3{100, 21, 0}));
    EXPECT_EQ(zones[0].half_extents, (V3{1, 2, 3}));
    // Without ids "other" is walked too and adds its one box.
    EXPECT_EQ(zones::danger_zones(*library, 0, {}).size(), 8u);
    EXPECT_THAT(zones::danger_zones(*library, 1, {}), IsEmpty());

    // The rough zone does use the effect's position, which puts its centre at (100, 20, 5), and
    // its times stay those of "inner", so it starts at 1 and not at 11.
    const Zone rough = zones::zones(*library, 0, std::array{outer})[0];
    EXPECT_EQ(rough.from, 1);
    EXPECT_TRUE(rough.contains({101, 20, 4}));
    EXPECT_FALSE(rough.contains({101, 22, 4}));
    EXPECT_TRUE(rough.is_below({101, 22, 4}));
}

TEST(Presence, LingersForHalfASecond) {
    Presence presence;
    for (std::size_t trigger = 0; trigger < 25; ++trigger) presence.enter(trigger);
    // No more than 20 triggers are kept; those entered after that are dropped.
    EXPECT_EQ(presence.triggers().size(), 20u);
    presence.leave(3);
    // 29 steps leave a sixtieth of the half second, and the 30th uses it up.
    for (int step = 1; step < 30; ++step) presence.step(1.0f / 60);
    EXPECT_TRUE(presence.has(3));
    presence.step(1.0f / 60);
    EXPECT_FALSE(presence.has(3));
    EXPECT_EQ(presence.triggers().size(), 19u);
}

}  // namespace
}  // namespace qv_powerplay
