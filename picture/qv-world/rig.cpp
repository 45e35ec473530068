/*
 * Turns the game's parameter files into the values that light a level, and reads the colours of
 * car paint and surface damage. One text file lists the rigs of all levels; it is narrowed to one
 * level, a rig is chosen by subtrack letter and name, and its parameter table goes to from_params,
 * where a helper builds each part. On the way, the angles of the sun and the kicker become
 * directions of travel, and colours meant for a screen become light. A file that can't be read
 * ends in an empty optional, a lacking number in 0. Nothing is kept here between calls.
 */
#include "qv-world/rig.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "qv-base/debug.hpp"
#include "qv-base/text.hpp"
#include "qv-level/names.hpp"
#include "qv-system/system.hpp"

namespace qv_world {
namespace {

using qv_math::V3;
using qv_math::V4;
using tuning::Table;

// ---- What the game's files leave open, to be tuned on their values

// These groups give colours as they look on a screen; all others give light.
constexpr std::string_view screen_colours[] = {"Lighting/sun", "Lighting/sun/diffuse", "Lighting/ambience",
                                               "Lighting/ambience_vehicle", "Lighting/kicker"};
// A plain power curve: 0.5 on the screen becomes 0.5^2.2, about 0.22, as light.
constexpr float screen_gamma = 2.2f;

// Of the compared depths, for each shadow cascade.
constexpr std::array<float, qv_scene::cascade_count> shadow_bias = {0, 0.00003f, 0.0001f};
constexpr float shortest_fadeout = 0.001f;  // m; shaders divide by it

// How the haze reaches the lighting shader: what is left of a colour after a metre, the haze's own colours towards the
// sun and away from it, and how it grows.
std::array<V4, 4> scatter(const Table& params) {
    // This group is not among screen_colours, so its colours are read straight from the table and
    // stay as they are.
    constexpr std::string_view group = "Lighting/ATV_LS";
    constexpr float per_kilometre = 0.001f;
    const auto number = [&](std::string_view key) { return tuning::number(params, group, key).value_or(0); };
    const auto vector = [](const Rgb& rgb) { return V4{rgb[0], rgb[1], rgb[2], 1}; };

    // The file counts per kilometre, the shader per metre.
    const float extinction = number("Extinction Rate") * per_kilometre;
    Rgb left = tuning::colour(params, group, "Extinction Tone");
    // The tone says how much of each channel is spared. With a rate of 2 the extinction is 0.002,
    // so a tone of 0.5 leaves 1 - 0.002 * 0.5 = 0.999 after a metre, and a tone of 1 leaves
    // everything.
    for (float& channel : left) channel = 1 - extinction * (1 - channel);
    return {vector(left), vector(tuning::colour(params, group, "Inscattering Colour To")),
            vector(tuning::colour(params, group, "Inscattering Colour From")),
            V4{number("Inscattering Rate") * per_kilometre, number("Inscattering Intensity"),
               number("Inscattering Focus"), number("Start Distance")}};
}

// ----

constexpr float full_turn = 2 * std::numbers::pi_v<float>;
// Elevations are given in quarter turns: 0 is level with the horizon, 1 straight overhead.
constexpr float quarter_turn = std::numbers::pi_v<float> / 2;

// Negative channels are raised to 0 first, because a negative base with a broken exponent gives
// NaN. Channels above 1 are not cut off.
Rgb linear(Rgb colour) {
    for (float& channel : colour) channel = std::pow(std::max(channel, 0.0f), screen_gamma);
    return colour;
}

// A group of the rig's parameters.
struct Group {
    // Only a reference and a view are held, so a group must not outlive its table or the text of
    // its name.
    const Table& params;
    std::string_view name;

    float number(std::string_view key) const { return tuning::number(params, name, key).value_or(0); }
    std::string text(std::string_view key) const { return std::string(tuning::text(params, name, key)); }
    // The path must equal a listed one in full and in case. A subgroup does not inherit from its
    // parent, which is why "Lighting/sun" and "Lighting/sun/diffuse" are both in the list.
    Rgb colour(std::string_view key) const {
        const Rgb colour = tuning::colour(params, name, key);
        return std::ranges::find(screen_colours, name) != std::end(screen_colours) ? linear(colour) : colour;
    }
};

// Six colours whose keys differ from rig to rig: their channels count in the order of the file. Where that is sorted by
// the keys, blue comes first.
std::array<Rgb, 6> diffuse_of(const Table& params) {
    const auto& entries = params.entries("Lighting/sun/diffuse");
    // Sorted keys put the endings in the order b, g, r, so the ending of the first key tells which
    // way round each group of three runs.
    const bool is_blue_first = !entries.empty() && entries.front().name.ends_with('b');
    std::array<Rgb, 6> colours = {};
    std::size_t next = 0;
    for (const auto& entry : entries) {
        const auto number = qv_assets::params::number(entry.value);
        // An entry that is no number takes up no place, and whatever follows the eighteenth number
        // is ignored. With fewer numbers the remaining channels stay 0.
        if (!number || next == 3 * colours.size()) continue;
        // The fourth number has next = 3, so it belongs to colour 1: as channel 2, blue, when blue
        // comes first, otherwise as channel 0, red.
        colours[next / 3][is_blue_first ? 2 - next % 3 : next % 3] = *number;
        ++next;
    }
    // These numbers bypass Group::colour, so the conversion that it makes for this group has to be
    // done here.
    for (Rgb& colour : colours) colour = linear(colour);
    return colours;
}

std::array<float, 3> array_of(const V3& v) {
    return {v.x, v.y, v.z};
}

// Gathers what the lighting shaders need of the sun, the glowing surfaces and the haze.
qv_scene::LightRig light_of(const Table& params) {
    const Group sun = {params, "Lighting/sun"}, emissive = {params, "Lighting/Emissive"};
    // Offsets are added before scaling, so they count in turns and quarter turns like the values
    // they shift. A rotation of 0.25 and an elevation of 0.5 become 90 and 45 degrees, and light
    // that travels along (0.71, -0.71, 0).
    const auto travel = [&](float rotation_offset, float elevation_offset) {
        return array_of(rig::direction((sun.number("rotation") + rotation_offset) * full_turn,
                                       (sun.number("elevation") + elevation_offset) * quarter_turn));
    };
    // An offset that is lacking, 0 or negative is replaced by 1 further down. reflection_of reads
    // the same key but passes on the bare number.
    const float packing = Group{params, "Lighting/Unlit"}.number("Sigmoid offset");
    return {.travel = travel(0, 0),
            .travel_spec = travel(sun.number("rotation spec offset"), sun.number("elevation spec offset")),
            .specular = sun.colour("specular"),
            .diffuse = diffuse_of(params),
            .unlit_scale = emissive.number("Sky Emissive Scale"),
            .emissive_scale = emissive.number("Emissive Scale"),
            .packing = packing > 0 ? packing : 1,
            .scatter = scatter(params)};
}

// The fadeout is held at 0.001 or more, so a rig that lacks it does not bring a 0 into the
// shaders' division. The biases are the same for every rig.
qv_scene::ShadowRig shadow_of(const Group& group) {
    return {.range = group.number("range"),
            .split_weight = group.number("split weight"),
            .fadeout = std::max(group.number("fadeout range"), shortest_fadeout),
            .filter_scale = group.number("filter scale"),
            .bias = shadow_bias};
}

// Both groups handed in by from_params are in screen_colours, so all three colours come out as
// light.
Ambience ambience_of(const Group& group) {
    return {group.colour("ambient"), group.colour("sky"), group.colour("ground")};
}

// The first group below "Lighting/ReflectionMap" whose path ends so, however deep it lies.
std::string_view reflection_group(const Table& params, std::string_view ending) {
    // The two tests may share a slash: "Lighting/ReflectionMap/Sun" fits the ending "/Sun" just as
    // "Lighting/ReflectionMap/Low/Sun" does. "Lighting/Sun" lacks the beginning and does not.
    for (const std::string_view group : params.groups())
        if (group.starts_with("Lighting/ReflectionMap/") && group.ends_with(ending)) return group;
    return {};
}

// The sun's angles stay in the file's units here, whereas light_of turns its own into directions.
// The sun's colour is not converted either, since no group below "Lighting/ReflectionMap" is in
// screen_colours.
ReflectionRig reflection_of(const Table& params) {
    const Group files = {params, "Lighting/ReflectionMap/Files"},
                emissive = {params, "Lighting/ReflectionMap/Emissive"},
                sun = {params, reflection_group(params, "/Sun")};
    const std::string_view debug_group = reflection_group(params, "/Debug");
    return {.environment = files.text("Env"),
            .sky_dome = files.text("Skydome"),
            .sun_light = files.text("SunLight"),
            .emissive_scale = emissive.number("Emissive scale"),
            .contributions = {emissive.number("Sun contrib"), emissive.number("Lights contrib"),
                              emissive.number("Skydome contrib"), emissive.number("Environment contrib")},
            .sun_diffuse = sun.colour("Diffuse"),
            .sun_elevation = sun.number("Elevation"),
            .sun_rotation = sun.number("Rotation"),
            .sun_scale = sun.number("Scale"),
            .sigmoid_offset = Group{params, "Lighting/Unlit"}.number("Sigmoid offset"),
            .vehicle_paint = params.boolean(debug_group, "Render vehicle paint").value_or(false)};
}

// The level's rigs in the order of the file.
std::vector<qv_level::names::SubtrackRig> rigs_of(const RaceArchives& archives, std::string_view level) {
    // A missing file and a level without rigs look the same to the callers: both give an empty
    // list.
    const auto file = qv_level::archives::entry(archives, "environments/subtracklightrigs.txt");
    if (!file) return {};
    auto rigs = qv_level::names::parse_subtrack_rigs(
        qv_base::repair_utf8({reinterpret_cast<const char*>(file->data()), file->size()}));
    // Removing the other levels keeps the order of the rest, on which the indices from choose
    // depend.
    std::erase_if(rigs, [&](const auto& rig) { return !qv_base::equal_ignoring_case(rig.level, level); });
    return rigs;
}

// The list must not be empty: the last resort is index 0, which the callers use as a valid place.
std::size_t choose(const std::vector<qv_level::names::SubtrackRig>& rigs, char32_t subtrack,
                   const std::optional<std::string>& wanted) {
    // QV_RIG beats the wanted name, which beats "default". The result is put in lower case because
    // it is compared exactly with rig.rig below.
    const std::string name =
        qv_base::ascii_lower(qv_system::environment("QV_RIG").value_or(wanted.value_or("default")));
    // Only A to Z are changed, so 'B' finds the rigs of 'b', and other characters are compared as
    // they are.
    const char32_t letter = subtrack >= U'A' && subtrack <= U'Z' ? subtrack + (U'a' - U'A') : subtrack;
    const auto has_letter = [&](const auto& rig) { return rig.subtrack == letter; };
    auto found = std::ranges::find_if(rigs, [&](const auto& rig) { return has_letter(rig) && rig.rig == name; });
    // Here the name is given up but the letter is kept. Should no rig have the letter either, the
    // first of the level is taken.
    if (found == rigs.end()) found = std::ranges::find_if(rigs, has_letter);
    return found == rigs.end() ? 0 : static_cast<std::size_t>(found - rigs.begin());
}

}  // namespace

// The index counts the rigs of this level alone, not all those in the file. It comes from the same
// choice as in load_requested, so equal arguments and an unchanged QV_RIG lead to the same rig.
std::optional<std::size_t> Rig::index_requested(const RaceArchives& archives, std::string_view level, char32_t subtrack,
                                                const std::optional<std::string>& wanted) {
    const auto rigs = rigs_of(archives, level);
    // choose relies on this check.
    if (rigs.empty()) return std::nullopt;
    return choose(rigs, subtrack, wanted);
}

std::optional<Rig> Rig::load_requested(const RaceArchives& archives, std::string_view level, char32_t subtrack,
                                       const std::optional<std::string>& wanted) {
    const auto rigs = rigs_of(archives, level);
    if (rigs.empty()) return std::nullopt;
    // The reference points into rigs, which lives until the function returns. A rig called "noon"
    // is read from "lightrigs/noon/noon.params".
    const std::string& name = rigs[choose(rigs, subtrack, wanted)].rig;
    const auto params = tuning::read(qv_level::archives::entry(archives, "lightrigs/" + name + "/" + name + ".params"));
    // The choice looked at the list only, so a chosen rig may turn out to have no readable
    // parameters. No other rig is tried then.
    if (!params) return std::nullopt;
    return from_params(name, *params);
}

// Cannot report a lack: a table without a group still gives a rig, with zeros and empty texts in
// its place. The sky's rotation is passed on in degrees, while that of the kicker is in turns and
// becomes a direction.
Rig Rig::from_params(std::string name, const Table& params) {
    const Group sky = {params, "Lighting/Sky"}, radiosity = {params, "Lighting/Radiosity"},
                kicker = {params, "Lighting/kicker"};
    // The colour fills the first three components of radiosity and its strength the fourth.
    const Rgb tweak = radiosity.colour("Tweak Color");
    return {.name = std::move(name),
            .light = light_of(params),
            .sky = sky.text("Filename"),
            .sky_rotation = sky.number("Rotation"),
            .sky_height = sky.number("Height"),
            .radiosity = {tweak[0], tweak[1], tweak[2], radiosity.number("Tweak")},
            .shadow = shadow_of({params, "Lighting/sun shadow/single player"}),
            .cube_set = Group{params, "Lighting/ColorCube"}.text("Set Name"),
            .post_file = Group{params, "Lighting/Params"}.text("Post Process"),
            .ambience_vehicle = ambience_of({params, "Lighting/ambience_vehicle"}),
            .ambience = ambience_of({params, "Lighting/ambience"}),
            .kicker = {kicker.colour("diffuse"), rig::direction(kicker.number("rotation") * full_turn,
                                                                kicker.number("elevation") * quarter_turn)},
            .reflection = reflection_of(params)};
}

// Fields are written by hand in the order of the structs, so one added to Rig, Ambience, Kicker or
// ReflectionRig stays out of the text until it is added here too.
std::string debug(const Rig& rig) {
    using qv_base::debug, qv_base::debug_record;
    // Vectors are written as arrays of their components.
    const auto vector = [](const auto& v) { return debug(std::array{v.x, v.y, v.z}); };
    const auto vector_4 = [](const qv_math::V4& v) { return debug(std::array{v.x, v.y, v.z, v.w}); };
    const auto ambience = [](const Ambience& light) {
        return debug_record(
            "Ambience",
            {{"ambient", debug(light.ambient)}, {"sky", debug(light.sky)}, {"ground", debug(light.ground)}});
    };
    const ReflectionRig& mirrored = rig.reflection;
    return debug_record(
        "Rig", {{"name", debug(rig.name)},
                {"light", debug(rig.light)},
                {"sky", debug(rig.sky)},
                {"sky_rotation", debug(rig.sky_rotation)},
                {"sky_height", debug(rig.sky_height)},
                {"radiosity", vector_4(rig.radiosity)},
                {"shadow", debug(rig.shadow)},
                {"cube_set", debug(rig.cube_set)},
                {"post_file", debug(rig.post_file)},
                {"ambience_vehicle", ambience(rig.ambience_vehicle)},
                {"ambience", ambience(rig.ambience)},
                {"kicker", debug_record("Kicker", {{"diffuse", debug(rig.kicker.diffuse)},
                                                   {"travel", vector(rig.kicker.travel)}})},
                {"reflection", debug_record("ReflectionRig", {{"environment", debug(mirrored.environment)},
                                                              {"sky_dome", debug(mirrored.sky_dome)},
                                                              {"sun_light", debug(mirrored.sun_light)},
                                                              {"emissive_scale", debug(mirrored.emissive_scale)},
                                                              {"contributions", vector_4(mirrored.contributions)},
                                                              {"sun_diffuse", debug(mirrored.sun_diffuse)},
                                                              {"sun_elevation", debug(mirrored.sun_elevation)},
                                                              {"sun_rotation", debug(mirrored.sun_rotation)},
                                                              {"sun_scale", debug(mirrored.sun_scale)},
                                                              {"sigmoid_offset", debug(mirrored.sigmoid_offset)},
                                                              {"vehicle_paint", debug(mirrored.vehicle_paint)}})}});
}

// The result has length 1, with y pointing up. Both angles at 0 give light along +z, a rotation of
// a quarter turn gives +x, and an elevation of a quarter turn gives (0, -1, 0): light from
// overhead travels down, hence the minus.
V3 rig::direction(float rotation, float elevation) {
    using qv_math::cosine, qv_math::sine;
    return {sine(rotation) * cosine(elevation), -sine(elevation), cosine(rotation) * cosine(elevation)};
}

std::optional<PaintColours> rig::palette(const RaceArchives& archives, std::string_view car,
                                         std::optional<std::size_t> number) {
    const auto params = tuning::read(qv_level::archives::entry(archives, "vehicles/vehiclecolors.params"));
    if (!params) return std::nullopt;
    // The closing slash keeps a car from matching another whose name merely begins with its own.
    const std::string of_car = "Vehicles/ColorPalettes/" + std::string(car) + "/";
    for (const std::string_view group : params->groups()) {
        // With a number the whole path must fit, so 1 does not find palette 10. Without one the
        // beginning is enough, and the first such group in the table's order wins. A group shorter
        // than the prefix is simply unequal, as substr stops at its end.
        const bool is_wanted = number ? qv_base::equal_ignoring_case(group, of_car + std::to_string(*number))
                                      : qv_base::equal_ignoring_case(group.substr(0, of_car.size()), of_car);
        if (!is_wanted) continue;
        return PaintColours{tuning::colour(*params, group, "Paint Color"),
                            tuning::colour(*params, group, "Lacquer Color"),
                            tuning::colour(*params, group, "Flake Color")};
    }
    return std::nullopt;
}

std::optional<SurfaceColours> rig::surface_colours(const RaceArchives& archives) {
    const auto params =
        tuning::read(qv_level::archives::entry(archives, "vehicles/generic/surfacedamagecommon.params"));
    constexpr std::string_view group = "Vehicles/SurfaceDamage/Common";
    // The group is asked for by name because reading colours gives a result even where keys are
    // lacking; without this check a file without the group would pass for one with colours.
    if (!params || !params->has_group(group)) return std::nullopt;
    return SurfaceColours{tuning::colour(*params, group, "Dirt color"),
                          tuning::colour(*params, group, "Undercoat color"),
                          tuning::colour(*params, group, "Base metal color")};
}

}  // namespace qv_world
