/*
 * Writes power play definitions, timelines, triggers, placed models and collision timelines with
 * the demo writers and reads them back through their parsers. The tests first check a good file
 * field by field and run expect_survives_damage on it, then swap one piece of its text or one of
 * its words and compare the error. All formats but the placed models are XML here, and their
 * parsers differ in what they forgive: a wrong flag may be an error in one and plain false in
 * another.
 */
#include "writers/powerplay.hpp"

#include <gmock/gmock.h>

#include "files.hpp"
#include "qv-base/hashes.hpp"
#include "qv-base/testing/damage.hpp"
#include "qv-level/powerplay.hpp"
#include "qv-level/triggers.hpp"

namespace qv_level {
namespace {

using demo::XmlElement;
using qv_base::crc32_register;
using testing::ElementsAre;
using testing::Pair;

// A pure translation, so a transform that is read back can be compared with == as long as its
// numbers are exact in float, as the small whole numbers here are.
qv_math::M4 moved_to(float x, float y, float z) {
    return qv_math::M4::translation({x, y, z});
}

TEST(PowerplayDefinitions, AreReadFieldByField) {
    // The quotes in the title have to survive escaping by the writer and decoding by the reader.
    // The first timeline has capitals so that the test can tell which fields change the case.
    const auto file = demo::powerplay::definitions({{.id = "crane",
                                                     .title = "The \"Crane\"",
                                                     .position = {1, 2, 3},
                                                     .timelines = {"Powerplays\\Crane", "dust"},
                                                     .power_level = 3,
                                                     .changes_route = true}});
    const auto read = powerplay::parse_definitions(file);
    ASSERT_EQ(error_of(read), "no error");
    ASSERT_EQ(read->size(), 1u);
    const powerplay::PowerplayDef& crane = read->front();
    // The name is the first timeline's path in lower case, while timelines[0].name below keeps its
    // capitals. Code that compares the two has to allow for that.
    EXPECT_EQ(crane.name, "powerplays\\crane");
    EXPECT_EQ(crane.nice_name, "The \"Crane\"");
    EXPECT_EQ(crane.id_crc, crc32_register("crane"));
    EXPECT_TRUE(crane.ai_can_trigger);
    EXPECT_TRUE(crane.route_changing);
    EXPECT_FALSE(crane.repeatable);
    EXPECT_EQ(crane.power_level, 3);
    EXPECT_EQ(crane.world, moved_to(1, 2, 3));
    ASSERT_EQ(crane.timelines.size(), 2u);
    EXPECT_EQ(crane.timelines[0].name, "Powerplays\\Crane");
    EXPECT_EQ(crane.timelines[1].id_crc, crc32_register("dust"));
    // The timelines were given no position, so the transform is the identity.
    EXPECT_EQ(crane.timelines[1].transform, moved_to(0, 0, 0));
    qv_base::expect_survives_damage(file, powerplay::parse_definitions);

    // Each case is the piece to replace, its replacement and the start of the expected error.
    // Booleans are matched by case and the number may not have a leading space; a value that
    // cannot be read counts as missing. Renaming worldmtx must change only the opening tag, or the
    // two tags would match again. The last case adds an attribute that the parser has to accept.
    const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
        {"Repeatable=\"false\"", "Repeatable=\"False\"", "missing boolean attribute @0x0"},
        {" id=\"crane\"", "", "no id @0x0"},
        {"PowerLevel=\"3\"", "PowerLevel=\" 3\"", "missing integer attribute @0x0"},
        {"worldmtx", "other", "mismatched closing tag @0x"},
        {"contextual=\"0\"", "RouteChangerIconType=\"x\" contextual=\"0\"", "no error"},
    };
    for (const auto& [piece, by, error] : cases) {
        // Only the start is compared because the place of the mismatched closing tag depends on
        // the length of the whole file.
        EXPECT_THAT(error_of(powerplay::parse_definitions(changed(file, piece, by))), testing::StartsWith(error));
    }
}

TEST(PowerplayDefinitions, EventParametersHaveTheValueOfTheirType) {
    // Splices an event with one parameter into a good file. The new text replaces the <worldmtx>
    // tag, so it has to end with that tag to keep the XML well formed. An empty EventParams
    // follows the full one, and the event must still be found.
    const auto read_param = [](std::string_view type, std::string_view value) {
        demo::Bytes file = demo::powerplay::definitions({{.id = "a"}});
        std::string events = "<EventParams><Event id='1'><Param Name='n' Type='";
        events.append(type)
            .append("' Value='")
            .append(value)
            .append("'/></Event></EventParams><EventParams/><worldmtx>");
        return powerplay::parse_definitions(changed(file, "<worldmtx>", events));
    };
    // Returns a copy, since the parsed file is a temporary that is gone when the lambda returns.
    // The at() calls make a missing definition, event or parameter end the test instead of reading
    // out of bounds.
    const auto value = [&](std::string_view type, std::string_view text) {
        return read_param(type, text).value().at(0).events.at(0).params.at(0).value;
    };
    // The literals show which kind of number a type gives: type 1 a signed integer, type 2 a
    // float, and type 6 an unsigned number written in hexadecimal. Unlike PowerLevel above, an
    // integer parameter may have spaces around it.
    EXPECT_EQ(value("1", " -5 "), decltype(powerplay::EventParam::value)(-5));
    EXPECT_EQ(value("2", "0.5"), decltype(powerplay::EventParam::value)(0.5f));
    EXPECT_EQ(value("6", "0xFF"), decltype(powerplay::EventParam::value)(255u));
    EXPECT_EQ(error_of(read_param("1", "x")), "bad integer Param @0x0");
    EXPECT_EQ(error_of(read_param("2", "x")), "bad float Param @0x0");
    EXPECT_EQ(error_of(read_param("5", "x")), "bad hash Param @0x0");
    // A type that is a number but not a known one and a type that is no number at all give
    // different errors.
    EXPECT_EQ(error_of(read_param("3", "1")), "unknown Param type @0x0");
    EXPECT_EQ(error_of(read_param("", "1")), "bad Param Type @0x0");
}

TEST(PowerplayTimeline, KeepsTheEffectsAndTheirElements) {
    // The two effects differ on purpose: type 5 has a model path and type 4 has none. The second
    // also carries an extra Audio element, which the parser has to keep although it has no field
    // for it.
    const auto file = demo::powerplay::timeline(
        {.id = "crane",
         .seconds = 12.5f,
         .effects = {{.name = "Props\\Crane", .type = 5, .start = 1, .end = 2.5f, .position = {4, 5, 6}},
                     {.name = "dust",
                      .type = 4,
                      .start = 0,
                      .end = 1,
                      .more = {XmlElement("Audio", {{"sound_name", "bang"}})}}},
         .looping = true});
    const auto timeline = powerplay::parse_timeline(file);
    ASSERT_EQ(error_of(timeline), "no error");
    EXPECT_EQ(timeline->id, "crane");
    EXPECT_EQ(timeline->total_time, 12.5f);
    EXPECT_TRUE(timeline->looping);
    EXPECT_EQ(timeline->effect_count, 2u);
    ASSERT_EQ(timeline->effects.size(), 2u);
    const powerplay::Effect& model = timeline->effects[0];
    // The path comes from the effect's name: Props\Crane is put in lower case, its backslash
    // becomes a slash, and .model is added.
    EXPECT_EQ(model.model_path(), "props/crane.model");
    EXPECT_EQ(model.start, 1);
    EXPECT_EQ(model.end, 2.5f);
    EXPECT_EQ(model.stretch, 1);
    EXPECT_EQ(model.event_id, 0u);
    EXPECT_EQ(model.transform, moved_to(4, 5, 6));
    const powerplay::Effect& dust = timeline->effects[1];
    EXPECT_EQ(dust.model_path(), std::nullopt);
    // The list is exact, so the start and end times must not show up among these attributes.
    EXPECT_THAT(dust.attributes, ElementsAre(Pair("Effect_Name", "dust"), Pair("Effect_Type", "4")));
    // The element from the writer's extra list comes last, hence back().
    EXPECT_EQ(*dust.elements.back().attr("sound_name"), "bang");
    qv_base::expect_survives_damage(file, powerplay::parse_timeline);

    EXPECT_EQ(error_of(powerplay::parse_timeline(demo::to_bytes("<t/>"))), "no TimeLine element @0x0");
    EXPECT_EQ(error_of(powerplay::parse_timeline(changed(file, "Timer_End", "End"))), "no Timer_End @0x0");
    // Only the word true switches looping on. The value 1 is read as false without an error,
    // unlike the flags of the triggers and the collision timelines.
    EXPECT_FALSE(powerplay::parse_timeline(changed(file, "Looping=\"true\"", "Looping=\"1\""))->looping);
}

TEST(Triggers, AreReadFieldByField) {
    const auto file = demo::powerplay::triggers({{.id = "crane_trigger",
                                                  .powerplay = "crane",
                                                  .timelines = {"one", "two"},
                                                  .position = {1, 2, 3},
                                                  .scale = 1.5f,
                                                  .enabled = false}});
    const auto read = triggers::parse(file);
    ASSERT_EQ(error_of(read), "no error");
    ASSERT_EQ(read->size(), 1u);
    const triggers::Trigger& trigger = read->front();
    EXPECT_EQ(trigger.id, "crane_trigger");
    // The name's hash and the id's hash are stored apart, but the writer fills both from the id.
    EXPECT_EQ(trigger.name_crc, crc32_register("crane_trigger"));
    EXPECT_EQ(trigger.id_crc, crc32_register("crane_trigger"));
    EXPECT_EQ(trigger.position, (qv_math::V3{1, 2, 3}));
    EXPECT_EQ(trigger.scale, 1.5f);
    EXPECT_EQ(trigger.trigger_type, "Box");
    EXPECT_FALSE(trigger.enabled);
    EXPECT_TRUE(trigger.enable_for_opponents);
    EXPECT_FALSE(trigger.dont_set_owner);
    EXPECT_EQ(trigger.powerplay_id, "crane");
    EXPECT_EQ(trigger.powerplay_id_crc, crc32_register("crane"));
    EXPECT_EQ(trigger.timelines.at(1).id_crc, crc32_register("two"));
    qv_base::expect_survives_damage(file, triggers::parse);

    // An element that is there but lacks a part is "bad", as posAndScale is without its W, which
    // holds the scale. If the element itself is not found, it is "missing". A flag in capitals
    // also counts as missing.
    const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
        {" W=\"1.5\"", "", "bad posAndScale @0x0"},
        {"posAndScale", "pos", "missing posAndScale @0x0"},
        {"enabled=\"false\"", "enabled=\"FALSE\"", "missing boolean @0x0"},
        {"nameCRC", "name", "missing nameCRC @0x0"},
        {"triggerType", "type", "missing attribute @0x0"},
    };
    for (const auto& [piece, by, error] : cases) {
        EXPECT_EQ(error_of(triggers::parse(changed(file, piece, by))), error);
    }
    // A timeline without an id is left out and is not an error, so one of the two remains.
    const auto one_timeline = triggers::parse(changed(file, "<Timeline id=\"one\"", "<Timeline"));
    EXPECT_EQ(one_timeline->front().timelines.size(), 1u);
}

TEST(PlacedModels, AreReadFieldByField) {
    const auto file = demo::powerplay::placed_models({{"Bridge.cat", {1, 2, 3}, false, 5}, {"Pole.CAT", {}, true}});
    const auto models = powerplay::parse_info(file);
    ASSERT_EQ(error_of(models), "no error");
    ASSERT_EQ(models->size(), 2u);
    const powerplay::PlacedModel& bridge = models->at(0);
    EXPECT_EQ(bridge.transform, moved_to(1, 2, 3));
    EXPECT_EQ(bridge.subtracks, 5u);
    EXPECT_FALSE(bridge.pre);
    // The candidates are an ordered list. The folder for pre or post comes first, here post as pre
    // is false, then the path without it. The file name loses .cat and is put in lower case, but
    // the folder F keeps its case.
    EXPECT_THAT(bridge.candidate_paths("F"),
                ElementsAre("powerplays/animations/F/post/bridge.model", "powerplays/animations/F/bridge.model"));
    EXPECT_TRUE(models->at(1).pre);
    // The ending is only cut off when it is written .cat in lower case, so this name stays whole.
    EXPECT_EQ(models->at(1).stem(), "Pole.CAT");
    qv_base::expect_survives_damage(file, powerplay::parse_info);

    // With an empty name the file has 68 bytes: 4 for the count and 64 for the one record. One
    // byte less and the count no longer fits.
    const demo::Bytes nameless = demo::powerplay::placed_models({{"", {}, true}});
    // The name's length is at 8 and its text would start at 12, where 56 bytes are left; a length
    // of 57 is therefore one too many. A length of 4 fits but pushes the fields behind it back by
    // 4 bytes, so the last read starts at the end, 0x44. The flag is at 60, though its error gives
    // the end of the record.
    const std::pair<demo::Bytes, std::string_view> cases[] = {
        {demo::Bytes(4), "no error"},
        {{}, "read past end @0x0"},
        {resized(nameless, -1), "count exceeds data @0x4"},
        {resized(nameless, 1), "trailing bytes after the placed models @0x44"},
        {with_word(nameless, 8, 57), "count exceeds data @0xc"},
        {with_word(nameless, 8, 4), "read past end @0x44"},
        {with_word(nameless, 60, 2), "pre flag is not 0 or 1 @0x44"},
    };
    for (const auto& [changed_file, error] : cases) EXPECT_EQ(error_of(powerplay::parse_info(changed_file)), error);
}

TEST(CollisionTimelines, BelongToTheirObjects) {
    // Only the object, the timeline and the magnitude are given. The other values checked below
    // are what the writer puts in by itself.
    const auto file = demo::powerplay::collision_timelines({{"barrel", "barrel_bursts", 2.5f}});
    const auto timelines = powerplay::parse_collision_timelines(file);
    ASSERT_EQ(error_of(timelines), "no error");
    ASSERT_EQ(timelines->size(), 1u);
    const powerplay::CollisionTimeline& burst = timelines->front();
    EXPECT_EQ(burst.object, "barrel");
    EXPECT_EQ(burst.name, "barrel_bursts");
    EXPECT_EQ(burst.collision_magnitude, 2.5f);
    // The field has to be signed, since -1 is a value that occurs here.
    EXPECT_EQ(burst.parent_component, -1);
    EXPECT_TRUE(burst.single_use);
    EXPECT_FALSE(burst.has_fixed_position);
    qv_base::expect_survives_damage(file, powerplay::parse_collision_timelines);
    // A flag with another word than true or false is refused here, not taken as false.
    EXPECT_EQ(error_of(powerplay::parse_collision_timelines(changed(file, "singleUse=\"true\"", "singleUse=\"yes\""))),
              "bad flag @0x0");
}

}  // namespace
}  // namespace qv_level
