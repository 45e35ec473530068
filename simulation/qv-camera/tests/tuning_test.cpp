/*
 * Checks the way from a camera's text to its tuning records, from single lines up to whole
 * parameter sets. The first tests look at the parser alone: which kind a value gets, and what
 * becomes of stray or repeated lines. The later ones read whole texts, made by writers and then
 * changed in one place, and compare fields, counts and messages. Chase cameras demand each key,
 * while bonnet and bumper cameras keep defaults for absent ones, so the two are tested for
 * opposite behaviour.
 */
#include <gmock/gmock.h>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/debug.hpp"
#include "qv-base/testing/damage.hpp"
#include "qv-camera/chase_params.hpp"
#include "qv-camera/in_car_params.hpp"
#include "qv-camera/params_text.hpp"
#include "writers/cameras.hpp"

namespace {

using namespace qv_camera;
using testing::ElementsAre;

std::string chase_text(const demo::cameras::Values& values = {}) {
    return std::string(qv_base::text_of(demo::cameras::chase("test", values)));
}

std::string replaced(std::string text, std::string_view from, std::string_view to) {
    const auto place = text.find(from);
    // Without this a case whose text no longer occurs would run on the unchanged text and test
    // nothing. Only the first occurrence is replaced.
    if (place == text.npos) throw std::invalid_argument("not in the text: " + std::string(from));
    return text.replace(place, from.size(), to);
}

// "x = Int 7"
std::vector<std::string> entries(std::string_view text) {
    // Indexed by the variant's alternative, so the order here must be that of the types in Value.
    // "List" has no space because the printed list brings its own bracket.
    constexpr const char* kinds[] = {"Float ", "Int ", "Bool ", "Str ", "List"};
    std::vector<std::string> list;
    for (const Group& group : params_text::parse(text)) {
        for (const auto& [name, value] : group.entries) {
            list.push_back(name + " = " + kinds[value.index()] +
                           std::visit([](const auto& v) { return qv_base::debug(v); }, value));
        }
    }
    return list;
}

TEST(CameraText, TypesItsValues) {
    // A value is typed only once the semicolons at its very end are gone, so "7; " with a space
    // behind stays a string. Whole numbers beyond 64 bits become floats. Lists are split at spaces
    // and drop what is no number, which is why "[1, 2]" loses "1,". A prefix of digits such as
    // "01; " is cut from the key, but "zb; " stays.
    const std::pair<const char*, const char*> cases[] = {
        {"'Speed' = 1.5 (0, 10);", "Speed = Float 1.5"},
        {"'Speed' = 1.5 (low);", "Speed = Float 1.5"},
        {"'Speed' = ;", "Speed = Str \"\""},
        {"'Count' = 7;;;", "Count = Int 7"},
        {"'Count' = +7;", "Count = Int 7"},
        {"'Count' = 7; ", "Count = Str \"7;\""},
        {"'Count' = -;", "Count = Str \"-\""},
        {"'Count' = 12345678901234567890;", "Count = Float 1.2345678901234567e19"},
        {"'Range' = 3.40282347e+38;", "Range = Float 3.40282347e38"},
        {"'Points' = [1 2.5 x 4];", "Points = List[1.0, 2.5, 4.0]"},
        {"'Points' = [1, 2];", "Points = List[2.0]"},
        {"'Points' = [;", "Points = Str \"[\""},
        {"'Label' = 'it's';", "Label = Str \"it's\""},
        {"'On' = true;", "On = Bool true"},
        {"'On' = TRUE;", "On = Str \"TRUE\""},
        {"'01; Range Min' = 2;", "Range Min = Int 2"},
        {"'zb; Use Friendly Name' = false;", "zb; Use Friendly Name = Bool false"},
        {"'Speed' (float) = 1.0;", "Speed' (float) = Float 1.0"},
    };
    for (const auto& [line, entry] : cases)
        EXPECT_THAT(entries("/G:\r\n\t" + std::string(line) + "\r\n"), ElementsAre(entry)) << line;
    // Only the last line yields an entry: 'early' stands before the first group, "stray" has no
    // tab, and 'Speed' lacks the space between "=" and ";". Quotes round the key are not required.
    EXPECT_THAT(entries("\t'early' = 1;\n!directory: /G/:\n/G:\nstray\n\t'Speed' =;\n\tlate = 2;\n"),
                ElementsAre("late = Int 2"));
}

TEST(CameraText, KeepsGroupsAndEntriesThatRepeat) {
    const auto groups = params_text::parse("/G:\n\t'a' = 1;\n\t'a' = 2;\n/G:\n\t'a' = 3;\n");
    ASSERT_EQ(groups.size(), 2u);
    EXPECT_EQ(groups[0].name, "/G");
    EXPECT_EQ(groups[0].entries.size(), 2u);
    // The first of two equal keys wins, and equal group names stay separate groups rather than
    // being merged.
    EXPECT_EQ(*groups[0].get("a"), Value(std::int64_t{1}));
    EXPECT_EQ(groups[0].get("A"), nullptr);
}

TEST(ChaseParams, AreAllReadFromTheText) {
    // The count -2.9 is cut towards zero and gives -2. The curve runs from 0.5 to 0.7 over 200
    // with a factor of 100, so at 100 it gives 0.6 * 100 = 60.
    const auto params = ChaseParams::from_text(chase_text({
        {"BasicPosition/Distance", 3},
        {"Shake/SpeedShake/NumberOfOctaves", -2.9},
        {"VerticalFov/SpeedToFOVCurve", demo::cameras::curve({0.5, 0.7}, 200, 100)},
        {"Collision/Bump/Furniture/SpringStrengthY", 4.5},
        {"LandingSpring/RestLengthToPitch", 0.25},
    }));
    ASSERT_TRUE(params) << params.error();
    EXPECT_EQ(params->basic_position.distance, 3);
    EXPECT_EQ(params->speed_shake.number_of_octaves, -2);
    EXPECT_FLOAT_EQ(params->vertical_fov.speed_to_fov_curve.eval(100), 60);
    EXPECT_EQ(params->bump_springs[2].spring_strength_y, 4.5f);
    EXPECT_EQ(params->landing_spring.rest_length_to_pitch, 0.25f);
}

TEST(ChaseParams, TellWhatIsWrongFirst) {
    const std::string text = chase_text();
    const struct {
        const char* from;
        const char* to;
        const char* error;
    } cases[] = {
        {"'Pitch' = 0.0", "", "LookBack/Pitch: float expected"},
        {".params/Roll:", ".params/roll:", "group Roll missing"},
        {"'AutoCorrectFov' = false", "'AutoCorrectFov' = 1", "VerticalFov/AutoCorrectFov: bool expected"},
        {"'NumberOfOctaves' = 0", "'NumberOfOctaves' = true", "Shake/SpeedShake/NumberOfOctaves: float expected"},
        {"'SpeedToFOVCurve' = [60.0]", "'SpeedToFOVCurve' = 60", "VerticalFov/SpeedToFOVCurve: list expected"},
        {"'SpeedToFOVCurve_AbscissaMax'", "'SpeedToFOVCurve_MaxSpeed'",
         "VerticalFov/SpeedToFOVCurve: companion *Max missing"},
        {"'SpeedToFOVCurve_OrdinateScale' = 1.0", "'SpeedToFOVCurve_Scale' = true",
         "VerticalFov/SpeedToFOVCurve: companion *Scale missing"},
    };
    for (const auto& [from, to, error] : cases) {
        const auto params = ChaseParams::from_text(replaced(text, from, to));
        EXPECT_EQ(params ? "no error" : params.error(), error);
    }
    EXPECT_EQ(ChaseParams::from_text("").error(), "group BasicPosition missing");
}

TEST(InCarParams, KeepTheirDefaultsForWhatIsMissing) {
    const auto none = BonnetParams::from_text_counted("");
    ASSERT_TRUE(none);
    EXPECT_EQ(none->second, 0u);
    EXPECT_EQ(none->first.basic_position.height, 1.7f);
    // The last default sample, 0.64, belongs to 160 and is multiplied by 100.
    EXPECT_FLOAT_EQ(none->first.vertical_fov.speed_to_fov_curve.eval(160), 64);

    const auto text = demo::cameras::bumper(
        "test", {{"BasicPosition/Additional Pitch", 3}, {"VerticalFov/SpeedToFOVCurve", demo::cameras::curve({50})}});
    const auto some = BumperParams::from_text_counted(qv_base::text_of(text));
    ASSERT_TRUE(some);
    EXPECT_EQ(some->second, 2u);  // a curve counts once
    EXPECT_EQ(some->first.basic_position.additional_pitch, 3);
    EXPECT_EQ(some->first.basic_position.min_height_above_ground, 0.6f);
    EXPECT_EQ(some->first.vertical_fov.speed_to_fov_curve.eval(0), 50);
}

TEST(InCarParams, SurviveDamage) {
    const auto text = demo::cameras::bonnet(
        "test", {{"Roll/RollVsSideSpeed", demo::cameras::curve({0, 5})}, {"Shake/SpeedShake/NumberOfOctaves", 3}});
    qv_base::expect_survives_damage(text, [](auto bytes) { return BonnetParams::from_text(qv_base::text_of(bytes)); });
}

TEST(InCarParams, RefuseWrongKinds) {
    // Here the message shows the whole group name from the text, not the short one that the chase
    // camera's errors use.
    const std::pair<const char*, const char*> cases[] = {
        {"'FlipDirection' = 1", "/V/t.params/Roll/FlipDirection: bool expected"},
        {"'ChangeFractionRate' = true", "/V/t.params/Roll/ChangeFractionRate: float expected"},
        {"'RollVsSideSpeed' = 3", "/V/t.params/Roll/RollVsSideSpeed: list expected"},
        {"'RollVsSideSpeed' = [3];\n\t'RollVsSideSpeed_SideMax' = 3",
         "/V/t.params/Roll/RollVsSideSpeed: companion missing"},
    };
    for (const auto& [entry, error] : cases) {
        const auto params = BonnetParams::from_text("/V/t.params/Roll:\n\t" + std::string(entry) + ";\n");
        EXPECT_EQ(params ? "no error" : params.error(), error);
    }
}

}  // namespace
