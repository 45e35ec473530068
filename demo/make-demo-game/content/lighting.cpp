#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/daytime.hpp"
#include "make-demo-game/content/paint.hpp"
#include "writers/functions.hpp"
#include "writers/params.hpp"
#include "writers/textures.hpp"

// How the level is lit and how its picture is finished, at each time of day.
namespace demo {

namespace {

using Entries = std::vector<ParameterEntry>;

// A colour takes three entries.
void add_colour(Entries& entries, const std::string& name, const Shade& colour) {
    entries.push_back({name + "_r", colour.red});
    entries.push_back({name + "_g", colour.green});
    entries.push_back({name + "_b", colour.blue});
}

Entries colours(const std::vector<std::pair<std::string, Shade>>& all) {
    Entries entries;
    for (const auto& [name, colour] : all) add_colour(entries, name, colour);
    return entries;
}

// Some groups want their light as a screen would show it.
Shade on_screen(const Shade& light) {
    constexpr float gamma = 1 / 2.2f;
    return {pow(light.red, gamma), pow(light.green, gamma), pow(light.blue, gamma)};
}

Entries operator+(Entries entries, const Entries& more) {
    entries.insert(entries.end(), more.begin(), more.end());
    return entries;
}

struct Light {
    // On a surface that looks away from the sun, and so on until one that looks at it. In the shadow it is the mean of
    // the third and the fourth.
    std::array<Shade, 6> surfaces;
    Shade sun;                    // as what shines shows it
    Shade haze_at_sun, haze;      // the air's own light
    Shade ambience, sky, ground;  // round the cars
    double town_in_paint;         // how bright car paint shows the town
    double exposure;
    double shining = 1.5;  // how bright the sky is, and all that shines by itself
};
constexpr Light afternoon_light = {.surfaces = {{{0.16f, 0.2f, 0.29f},
                                                 {0.18f, 0.23f, 0.32f},
                                                 {0.21f, 0.26f, 0.36f},
                                                 {0.33f, 0.36f, 0.42f},
                                                 {1.2f, 1.13f, 1},
                                                 {2, 1.85f, 1.58f}}},
                                   .sun = {1.6f, 1.45f, 1.2f},
                                   .haze_at_sun = {1.1f, 1, 0.85f},
                                   .haze = {0.62f, 0.74f, 0.9f},
                                   .ambience = {0.58f, 0.6f, 0.64f},
                                   .sky = {0.76f, 0.83f, 0.9f},
                                   .ground = {0.6f, 0.58f, 0.54f},
                                   .town_in_paint = 1,
                                   .exposure = 0.27};
constexpr Light evening_light = {.surfaces = {{{0.2f, 0.2f, 0.28f},
                                               {0.23f, 0.23f, 0.32f},
                                               {0.27f, 0.27f, 0.37f},
                                               {0.38f, 0.35f, 0.43f},
                                               {1.3f, 0.85f, 0.52f},
                                               {2.3f, 1.4f, 0.78f}}},
                                 .sun = {1.7f, 0.95f, 0.5f},
                                 .haze_at_sun = {1.2f, 0.62f, 0.32f},
                                 .haze = {0.4f, 0.34f, 0.44f},
                                 .ambience = {0.5f, 0.45f, 0.5f},
                                 .sky = {0.6f, 0.52f, 0.6f},
                                 .ground = {0.45f, 0.4f, 0.4f},
                                 .town_in_paint = 0.45,
                                 .exposure = 0.24};

const Light& light_at(Daytime time) {
    return time == Daytime::afternoon ? afternoon_light : evening_light;
}

// Menus show the lit scene at half its brightness.
Light menu_light() {
    constexpr float factor = 1.7f;
    Light light = evening_light;
    for (Shade& surface : light.surfaces) surface = surface * factor;
    for (Shade* shade : {&light.sun, &light.haze_at_sun, &light.haze}) *shade = *shade * factor;
    light.shining *= factor;
    return light;
}

std::string level_look_file(Daytime time) {
    return std::string(first_level) + (time == Daytime::afternoon ? "" : "_" + name_of(time)) + ".params";
}

Bytes light_rig(const Light& light, Daytime time, float sun_rotation) {
    Entries ramp;
    for (std::size_t i = 0; i < light.surfaces.size(); ++i)
        add_colour(ramp, "Colour " + std::to_string(i + 1), on_screen(light.surfaces[i]));
    const Entries ambience = colours({{"ambient", light.ambience}, {"sky", light.sky}, {"ground", light.ground}});
    return params::write(
        "/Lighting",
        {{"sun", Entries{{"rotation", sun_rotation},
                         {"elevation", sun::elevation(time)},
                         {"rotation spec offset", 0.0},
                         {"elevation spec offset", 0.0}} +
                     colours({{"specular", on_screen(light.sun)}})},
         {"sun/diffuse", ramp},
         {"sun shadow/single player",
          {{"range", 220.0}, {"split weight", 0.7}, {"fadeout range", 40.0}, {"filter scale", 0.7}}},
         {"Sky", {{"Filename", name_of(time)}, {"Rotation", 0.0}, {"Height", 0.0}}},
         {"Emissive", {{"Sky Emissive Scale", light.shining}, {"Emissive Scale", 1.5}}},
         {"Unlit", {{"Sigmoid offset", 1.0}}},
         {"Radiosity", colours({{"Tweak Color", {1, 1, 1}}}) + Entries{{"Tweak", 1.0}}},
         {"ATV_LS", colours({{"Extinction Tone", {0.55f, 0.65f, 0.8f}},
                             {"Inscattering Colour To", light.haze_at_sun},
                             {"Inscattering Colour From", light.haze}}) +
                        Entries{{"Extinction Rate", 1.2},
                                {"Inscattering Rate", 0.9},
                                {"Inscattering Intensity", 0.75},
                                {"Inscattering Focus", 6.0},
                                {"Start Distance", 40.0}}},
         {"ambience", ambience},
         {"ambience_vehicle", ambience},
         {"kicker", colours({{"diffuse", {0.48f, 0.5f, 0.54f}}}) + Entries{{"rotation", 0.64}, {"elevation", 0.3}}},
         {"ColorCube", {{"Set Name", name_of(time)}}},
         {"Params", {{"Post Process", level_look_file(time)}}},
         {"ReflectionMap/Files", {{"Env", "town"}, {"Skydome", name_of(time)}, {"SunLight", "sun"}}},
         {"ReflectionMap/Emissive",
          {{"Emissive scale", 1.0},
           {"Sun contrib", 1.0},
           {"Lights contrib", 1.0},
           {"Skydome contrib", 1.0},
           {"Environment contrib", light.town_in_paint}}},
         {"ReflectionMap/Emissive/Sun",
          colours({{"Diffuse", light.sun}}) +
              Entries{{"Elevation", sun::elevation(time)}, {"Rotation", sun_rotation}, {"Scale", 160.0}}},
         {"ReflectionMap/Emissive/Debug", {{"Render vehicle paint", true}}}});
}

// ---- Post-processing: the level's own look, and what the moments of a race change in it

// What the sun raises in the lens: seven pale spots, where the engine's own would be coloured. They lie on a line from
// the sun through the middle of the picture. A second spread would draw them out into stripes.
Entries ghosts() {
    constexpr const char* names[] = {"a1; Mir", "b1; R", "c1; Y", "d1; G", "e1; C", "f1; B", "g1; Muv"};
    Entries entries;
    for (const char* name : names) add_colour(entries, name + std::string(" RGB"), {0.3f, 0.26f, 0.2f});
    return entries;
}

// The eye gets used to the light, but never takes it for darker or brighter than this.
struct Luminance {
    double least, most;
};

Bytes level_look(Daytime time, const Luminance& average) {
    constexpr float quarter_turns = 4;  // the lens counts the sun's rotation in them
    return params::write(
        "/PostProcess",
        {{"QVToneMapper",
          {{"b; White Luminance", 5.0},
           {"c; Exposure Key", light_at(time).exposure},
           {"d; Exposure Speed", 0.04},
           {"e; Exposure Scale", 1.0},
           {"f; Min Average Luminance", average.least},
           {"g; Max Average Luminance", average.most},
           {"h; Average Luminance Blur Passes", 2},
           {"j; Filmic Toe", 1.25},
           {"k; Filmic Shoulder", 0.75}}},
         {"QVBloom", Entries{{"b; Threshold", 1.1},
                             {"d; Blur Passes", 2},
                             {"e; Blur Amount", 2.0},
                             {"f; Curve", 1.0},
                             {"g; Exposure Scale", 1.0}} +
                         colours({{"c; Tone", {0.5f, 0.47f, 0.42f}}})},
         {"ColorCube", {{"b; Color Cube Blending", 0.0}, {"c; Color Cube Input Blending", 1.0}}},
         {"Vignette", Entries{{"a; Vignette U Scale", 1.0},
                              {"a; Vignette V Scale", 0.8},
                              {"a; Vignette Inner Distance", 0.42},
                              {"a; Vignette Outer Distance", 1.3}} +
                          colours({{"f; Vignette Colour", {0, 0, 0}}})},
         {"QVLensFlare",
          {{"a4; a_SepU2", 0.0}, {"a5; a_SepV2", 0.0}, {"a7; f_Exposure", 1.2}, {"a8; Blur Amount", 2.0}}},
         {"QVLensFlare/Pass1", ghosts()},
         {"QVLensFlare/Pass2", ghosts()},
         {"QVLensFlare/Sun",
          {{"a1; Sun Flare Scale", 420.0},
           {"a2; Sun Flare Dist", 1500.0},
           {"a3; Sun Flare Elevation", sun::elevation(time)},
           {"a4; Sun Flare Rotation", quarter_turns * sun::rotation}}}});
}

// A moment of the race with the seconds in which its look comes and goes.
ParameterGroup moment(const std::string& name, double comes, double goes, const std::string& overwritten) {
    return {name,
            {{"b; Fade In Time", comes},
             {"c; Fade Out Time", goes},
             {"ca; Wait In Time", 0.0},
             {"ca; Wait Out Time", 0.0},
             {"d; Overwrite " + overwritten, true}}};
}

Bytes moments() {
    const auto vignette = [](const Shade& colour, double inner, double outer) {
        return Entries{{"a; Vignette U Scale", 1.0},
                       {"a; Vignette V Scale", 0.8},
                       {"a; Vignette Inner Distance", inner},
                       {"a; Vignette Outer Distance", outer}} +
               colours({{"f; Vignette Colour", colour}});
    };
    ParameterGroup crash = moment("Crash", 0.05, 1, "Color Cube Configuration");
    crash.entries.push_back({"d; Overwrite Vignette Configuration", true});
    return params::write("/PostProcessDatabase",
                         {crash,
                          {"Crash/ColorCube", {{"b; Color Cube Blending", 1.0}, {"c; Color Cube Input Blending", 1.0}}},
                          {"Crash/Vignette", vignette({0.15f, 0, 0}, 0.3, 1.3)},
                          moment("Start Grid", 0, 1, "Tone Mapping Configuration"),
                          {"Start Grid/QVToneMapper", {{"c; Exposure Key", 0.33}}},
                          moment("High_Speed", 0.5, 0.5, "Vignette Configuration"),
                          {"High_Speed/Vignette", vignette({0, 0, 0}, 0.3, 1.05)},
                          moment("Explosion Flash", 0, 0.4, "Tone Mapping Configuration"),
                          {"Explosion Flash/QVToneMapper", {{"c; Exposure Key", 0.9}}},
                          moment("Pause Menu", 0.2, 0.2, "Vignette Configuration"),
                          {"Pause Menu/Vignette", vignette({0, 0, 0}, 0, 0.7)},
                          moment("Race Finished", 0.5, 0.5, "Bloom Configuration"),
                          {"Race Finished/QVBloom", {{"b; Threshold", 0.8}}}});
}

// A colour cube says which colour takes the place of each: 32 slices from no blue to full blue, in each of them red
// from left to right and green from top to bottom.
template <typename Grade>
Bytes colour_cube(const std::string& name, Grade grade) {
    constexpr std::uint32_t size = 32;
    const Picture cube = Picture::paint(size * size, size, [&](std::uint32_t column, std::uint32_t row) {
        const auto share = [](std::uint32_t step) { return static_cast<float>(step) / (size - 1); };
        return to_colour(grade(Shade{share(column % size), share(row), share(column / size)}));
    });
    return textures::container({{models::material_hash(name), name, textures::dds(cube, Pixels::plain)}});
}

// Warm highlights and cool shadows.
Shade afternoon(const Shade& colour) {
    const float light = 0.3f * colour.red + 0.59f * colour.green + 0.11f * colour.blue;
    return {colour.red * (0.99f + 0.02f * light), colour.green, colour.blue * (1.02f - 0.03f * light)};
}

// Everything a little warmer, and shadows towards violet.
Shade evening(const Shade& colour) {
    const float light = 0.3f * colour.red + 0.59f * colour.green + 0.11f * colour.blue;
    return {colour.red * (1 + 0.04f * light), colour.green * (0.96f + 0.03f * light),
            colour.blue * (1.04f - 0.1f * light)};
}

Shade wrecked(const Shade& colour) {
    const float light = 0.3f * colour.red + 0.59f * colour.green + 0.11f * colour.blue;
    return mix(colour, {1.2f * light, 0.6f * light, 0.5f * light}, 0.7f);
}

// ---- The menus

std::vector<ArchiveEntry> menu_lighting() {
    // The sun stands behind the camera's left shoulder, so that car and houses have colour.
    constexpr float sun_rotation = 0.34f;
    // The eye does not get used to the light: cards and lists would change their brightness with what surrounds them.
    constexpr Luminance average = {0.35, 0.35};
    Entries looks;
    for (const char* screen :
         {"title_screen", "main_menu", "episode_select", "event_select", "quick_play", "vehicle_select", "options"})
        looks.push_back({"FE_" + std::string(screen), 1});  // "Frontend 01", which changes nothing
    return {{"ui/frontend/models/lightrigs/timeofday_01/timeofday_01.params",
             light_rig(menu_light(), Daytime::evening, sun_rotation), Packing::lzss},
            {"ui/frontend/params/postprocess.params", level_look(Daytime::evening, average), Packing::lzss},
            {"ui/frontend/params/postprocessdb.params",
             params::write("/UI/Frontend", {{"PostProcessingDatabase", looks}}), Packing::lzss}};
}

}  // namespace

void add_lighting(Game& game) {
    const std::string level = first_level;
    auto& resident = game.archives[resident_archive];
    const auto add = [&](const std::string& path, Bytes contents) {
        resident.push_back({path, std::move(contents), Packing::lzss});
    };
    std::string rigs;
    for (const Daytime time : daytimes) {
        const std::string name = name_of(time);
        rigs += level + ":a:" + name + "\n";
        add("lightrigs/" + name + "/" + name + ".params", light_rig(light_at(time), time, sun::rotation));
        add("colorcubes/" + name + "/default.textures",
            colour_cube("default", time == Daytime::afternoon ? afternoon : evening));
        add("colorcubes/" + name + "/crash.textures", colour_cube("crash", wrecked));
        game.archives[level_archive(level)].push_back(
            {"params/" + level_look_file(time), level_look(time, {0.15, 2.5}), Packing::lzss});
    }
    std::ranges::move(menu_lighting(), std::back_inserter(resident));
    add("environments/subtracklightrigs.txt", to_bytes(rigs));
    add("postprocessdatabase/postprocessdatabase.params", moments());
    add("colorcubes/default.textures", colour_cube("default", [](const Shade& colour) { return colour; }));
}

}  // namespace demo
