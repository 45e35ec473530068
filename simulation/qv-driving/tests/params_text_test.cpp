/*
 * Checks the reading of handling texts and the car settings that are filled from them.
 * TextParams::parse turns a text into values that are looked up by group and name, and
 * VehicleSettings::load takes its settings from such an object. The demo game's car supplies a
 * full text, from which demo_car can drop lines to show what a gap does. One test goes the other
 * way and looks up the keys of the demo texts in the table of settings.
 */
#include "qv-driving/params_text.hpp"

#include <gmock/gmock.h>

#include <set>

#include "make-demo-game/content/content.hpp"
#include "qv-assets/params.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-vehicle/settings.hpp"

namespace qv_driving {
namespace {

using testing::ElementsAre;
using testing::Optional;

// Puts the directory line, which parse insists on, in front of the lines. Meant for texts that
// parse, since the result is unwrapped without a check.
TextParams parsed(const std::string& lines) {
    return TextParams::parse("!directory: /Vehicles/Config\n" + lines).value();
}

TEST(TextParams, IsOnlyReadFromHandlingTexts) {
    // The first directory stops short of Config, and the second text has no directory line at all.
    EXPECT_FALSE(TextParams::parse("!directory: /Vehicles/Conf"));
    EXPECT_FALSE(TextParams::parse("\t'Mass' = 1500;\n"));
}

TEST(TextParams, FindsValuesByGroupAndName) {
    // The car's own directory is not part of a group: /Vehicles/Config/car/Brake is asked for as
    // Brake. Lines ahead of the first group belong to the empty group. A group may come twice, and
    // 'Later' is found although it stands in the second part.
    const TextParams params = parsed(
        "\t'Loose' = 1;\n"
        "/Vehicles/Config/car/Engine/HammerOn:\r\n"
        "\t'003;Grip' = 0.5 (0, 400);\r\n"
        "\t'Grip' = 7;\r\n"
        "\tPlain = -20;\n"
        "\t'Typed' (float) = 3;\n"
        "\t'On' = true;\n"
        "/Vehicles/Config/car/Brake:\n"
        "\t'Grip' = 9;\n"
        "/Vehicles/Config/car/Engine/HammerOn:\n"
        "\t'Later' = 4;\n");
    struct Case {
        const char *group, *key;
        std::optional<float> value;
    };
    // A number in front of a name may be left out of the query, but has to match if it is given:
    // 'Grip' and '003;Grip' both find 0.5, '004;Grip' nothing. A name followed by a type in
    // brackets is not found, true reads as 1, and Engine does not reach into Engine/HammerOn.
    for (const auto& [group, key, value] : {
             Case{"", "Loose", 1},
             Case{"Engine/HammerOn", "Grip", 0.5f},  // the first that fits
             Case{"Engine/HammerOn", "003;Grip", 0.5f},
             Case{"Engine/HammerOn", "004;Grip", {}},
             Case{"Engine/HammerOn", "Plain", -20},
             Case{"Engine/HammerOn", "Typed", {}},
             Case{"Engine/HammerOn", "On", 1},
             Case{"Engine/HammerOn", "Later", 4},
             Case{"Brake", "Grip", 9},
             Case{"Engine", "Grip", {}},
         }) {
        EXPECT_EQ(params.float_(group, key), value) << group << " " << key;
    }
}

TEST(TextParams, ReadsListsVectorsAndCurvesWholeOrNotAtAll) {
    const TextParams params = parsed(
        "\t'List' = [1  2.5 -3];\n"
        "\t'Empty' = [ ];\n"
        "\t'Place.x' = 1;\n\t'Place.y' = 2;\n\t'Place.z' = 3;\n"
        "\t'Flat.x' = 1;\n\t'Flat.y' = 2;\n"
        "\t'Pull' = [0 10];\n\t'Pull_SpeedMax' = 100;\n\t'Pull_ForceScale' = 2;\n");
    EXPECT_THAT(params.array("", "List"), Optional(ElementsAre(1, 2.5f, -3)));
    // An empty list is a value of its own, not a missing one.
    EXPECT_THAT(params.array("", "Empty"), Optional(ElementsAre()));
    EXPECT_EQ(params.vec3("", "Place"), (qv_math::V3{1, 2, 3}));
    // With z missing there is no vector at all, rather than one with a 0 in it.
    EXPECT_EQ(params.vec3("", "Flat"), std::nullopt);
    // A speed of 50 is half of the maximum of 100, which lies halfway between the points 0 and 10.
    // That 5 times the force scale of 2 gives 10.
    EXPECT_EQ(params.curve("", "Pull", "Speed", "Force").value().eval(50), 10);
    // The last two arguments complete the names of the maximum and the scale. The text has no
    // 'Pull_GripScale', so there is no curve.
    EXPECT_FALSE(params.curve("", "Pull", "Speed", "Grip"));
}

// The text of the demo game's car, less the lines that contain `left_out`.
TextParams demo_car(std::string_view left_out = {}) {
    demo::Game game;
    demo::add_car(game);
    // Relies on the car's text being the first file of the archive. It is copied into a string
    // below so that lines can be cut from it.
    const demo::Bytes& bytes = game.archives.at(demo::resident_archive).front().contents;
    std::string text(bytes.begin(), bytes.end());
    // Each erase moves the text behind it, so the search starts over. An empty left_out has to
    // skip the loop, because find would match it at the start every time.
    for (auto at = left_out.empty() ? text.npos : text.find(left_out); at != text.npos; at = text.find(left_out)) {
        // On the first line rfind gives npos, and adding 1 wraps that to 0, the start of the text.
        const auto begin = text.rfind('\n', at) + 1;
        text.erase(begin, text.find('\n', at) + 1 - begin);
    }
    return TextParams::parse(text).value();
}

TEST(Settings, LoadTheDemoCar) {
    const auto car = qv_vehicle::VehicleSettings::load(demo_car());

    EXPECT_EQ(car.chassis.mass, 1500);
    EXPECT_EQ(car.chassis.com, (qv_math::V3{0, 0.5f, 0}));
    EXPECT_EQ(car.chassis.angular_damping, 0.05f);
    EXPECT_EQ(car.chassis.chassis_length_for_inertia, 4);
    EXPECT_EQ(car.chassis.chassis_width_for_inertia, 1.8f);
    EXPECT_EQ(car.chassis.chassis_height_for_inertia, 1.2f);
    EXPECT_EQ(car.chassis.inertia_scale, 1);

    EXPECT_EQ(car.suspension.wheel_ray_cast_disallow_cos_angle, 0.3f);
    for (const auto& axle : {car.suspension.front_axle, car.suspension.rear_axle}) {
        EXPECT_EQ(axle.suspension_spring_length, 0.4f);
        EXPECT_EQ(axle.wheel_radius, 0.35f);
        EXPECT_EQ(axle.raycast_normal_clipping_angle, 0.1f);
        EXPECT_EQ(axle.max_suspension_velocity, 5);
        EXPECT_EQ(axle.max_suspension_length, 0.4f);
        EXPECT_EQ(axle.max_graphical_suspension_lengths, 0.35f);
        EXPECT_EQ(axle.suspension_force_vs_extension.eval(0.5f), 100);
        EXPECT_EQ(axle.suspension_relax_vs_susp_velocity.eval(0.5f), 5);
    }
    EXPECT_EQ(car.engine.acceleration_vs_speed.eval(125), 7.5f);
    EXPECT_EQ(car.engine.engine_braking_vs_speed.eval(25), 1.5f);
    EXPECT_EQ(car.engine.reversing_vs_speed.eval(15), 4);
    EXPECT_EQ(car.engine.standard_driving_wheel_spin_traction_control_curve.eval(50), 1);
    EXPECT_EQ(car.engine.stabalise_wheel_spin_traction_control_curve.eval(50), 1);

    EXPECT_EQ(car.steering.max_steering_angle, 30);
    EXPECT_EQ(car.steering.max_steering_rate, 120);
    EXPECT_EQ(car.steering.max_counter_steering_rate, 200);
    EXPECT_EQ(car.steering.skid_angle_ratio_to_steering_in_factor.eval(0.5f), 1);
    EXPECT_EQ(car.steering.skid_angle_ratio_to_counter_steering_factor.eval(0.5f), 1);

    // Two surfaces with different values show that each index gets its own friction.
    EXPECT_EQ(car.handling_modifiers.friction[0], 1) << "track";
    EXPECT_EQ(car.handling_modifiers.friction[4], 0.5f) << "dirt";
    EXPECT_EQ(car.high_speed_effects.high_speed_mph, 100);
    EXPECT_EQ(car.high_speed_effects.time_for_full_scale, 1);

    EXPECT_EQ(car.collision.area_of_effect_vulnerability, 1);
    for (const float change :
         {car.collision.keyframed_forward_speed_change, car.collision.keyframed_lateral_speed_change,
          car.collision.custom_forward_speed_change, car.collision.custom_lateral_speed_change,
          car.collision.environment_forward_speed_change, car.collision.environment_lateral_speed_change}) {
        EXPECT_EQ(change, 30);
    }
}

// A misspelt key would leave its value at 0, and nobody would notice.
TEST(Settings, KnowEveryKeyOfTheDemoCars) {
    std::set<std::string> known;
    // Adds the spellings that a setting may have in a text: the plain key, the three parts of a
    // vector, and the maximum and scale of a curve. The kind of value is not looked at, so a plain
    // number gets the others too.
    for (const auto& value : qv_vehicle::settings::table()) {
        const std::string name = std::string(value.group) + "/" + std::string(value.key);
        known.insert({name, name + ".x", name + ".y", name + ".z", name + "_" + std::string(value.x_label) + "Max",
                      name + "_" + std::string(value.y_label) + "Scale"});
    }
    // The surface frictions take their group from surface_section, so their names are put together
    // here.
    for (int i = 0; i < qv_vehicle::surface_count; ++i)
        known.insert("HandlingModifiers/SurfaceMaterials/" + qv_vehicle::params::surface_section(i) + "/Friction");

    demo::Game game;
    demo::add_car(game);
    demo::add_second_car(game);
    int texts = 0;
    for (const auto& file : game.archives.at(demo::resident_archive)) {
        if (!file.path.ends_with(".params")) continue;
        ++texts;
        for (const auto& entry : qv_assets::params::parse(qv_base::text_of(file.contents)).entries) {
            const std::string path(entry.dir);
            // Drops the car's name by cutting after the first slash behind the prefix:
            // Vehicles/Config/car/Brake leaves Brake.
            const std::string group = path.substr(path.find('/', std::string("Vehicles/Config/").size()) + 1);
            EXPECT_TRUE(known.contains(group + "/" + entry.name)) << file.path << ": " << group << "/" << entry.name;
        }
    }
    // Without this the test would pass even if no text had been found and no key compared.
    EXPECT_EQ(texts, 2);
}

TEST(Settings, HaveNoPartOfAVectorOrOfTheSurfaces) {
    // Removing the z line also discards the y of 0.5 that is still in the text, so the whole
    // centre of mass falls back to zero.
    EXPECT_EQ(qv_vehicle::VehicleSettings::load(demo_car("COM.z")).chassis.com, qv_math::V3());
}

}  // namespace
}  // namespace qv_driving
