/*
 * Paints textures texel by texel from plain formulas and writes the parameter files that go with
 * them, all into the resident archive. The livery painters take x and y from 0 to 1 and return a
 * colour whose alpha says how far it hides the car's paint; body_paint() runs them over a whole
 * picture. Stickers and the achievements that use them lie in separate files and are tied by names
 * alone, so a name changed in one has to change in the other. add_liveries() gathers what the
 * builders return and files each under its path.
 */
#include <cmath>

#include "make-demo-game/content/cars.hpp"
#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/paint.hpp"
#include "writers/functions.hpp"
#include "writers/params.hpp"
#include "writers/textures.hpp"

// What is painted on the cars: colours, stripes, and numbers. See on_livery in car_body.cpp for where a livery lies on
// a car.
namespace demo {

namespace {

// Opaque where the stripes are; elsewhere the paint is seen.
Colour muscle_stripes(float x, float) {
    // The distance from the centre line, so one test paints both halves alike. At x = 0.55 out is
    // 0.05 and falls in the wide band; at x = 0.5 it is 0, which leaves a bare strip 0.036 wide
    // between the two bands.
    const float out = std::abs(x - 0.5f);
    const bool is_wide = out > 0.018f && out<0.07f, is_fine = out> 0.08f && out < 0.087f;
    const bool is_on_side = (x < 0.07f || x > 0.93f) && x > 0.045f && x < 0.955f;
    // The colour is the same everywhere and only alpha switches between 1 and 0.
    return to_colour({0.93f, 0.92f, 0.88f}, is_wide || is_fine || is_on_side ? 1 : 0);
}

Colour coupe_stripes(float x, float y) {
    // A broad stripe and a fine one on the left, and a wedge on each side that grows towards the tail.
    const bool is_stripe = (x > 0.35f && x < 0.42f) || (x > 0.43f && x < 0.438f);
    // up runs from 0 at the outer edge of the livery to 1 a quarter of the way in, on both sides.
    const float out = std::abs(x - 0.5f), up = (0.5f - out) / 0.25f;
    // Both bounds climb with y, the upper one faster. At y = 1 the wedge spans up from 0.48 to
    // 0.75; at y = 0.2 it spans 0 to 0.15; at y = 0 the upper bound is 0 and nothing is painted.
    const bool is_wedge = out > 0.25f && up < 0.75f * y && up > 0.6f * y - 0.12f;
    return to_colour({0.95f, 0.93f, 0.88f}, is_stripe || is_wedge ? 1 : 0);
}

// The gaps round the doors, the bonnet and the boot.
bool is_gap(float x, float y) {
    // The gaps are about two texels wide on the 512 by 1024 picture of body_paint(): 0.0035 * 512
    // is 1.8 and 0.002 * 1024 is 2. Much thinner ones could fall between the texel centres and
    // break up.
    constexpr float width = 0.0035f, height = 0.002f, door_front = 0.355f, door_rear = 0.655f;
    const float out = std::abs(x - 0.5f);
    const auto lies_at = [&](float place) { return std::abs(y - place) < height / 2; };
    const auto runs_at = [&](float place) { return std::abs(out - place) < width / 2; };
    // The outer quarters are the sides of the car, with the doors; the middle half holds the lids.
    // The cuts across a door end at 0.47, where the line along its lower edge closes them.
    if (out > 0.25f) {
        const bool is_beside = y > door_front && y < door_rear;
        return out < 0.47f && (lies_at(door_front) || lies_at(door_rear) || (is_beside && out > 0.466f));
    }
    // The first range is the bonnet, the second the boot. No line is drawn across at y = 0.3, so
    // the bonnet's long gaps simply end there.
    const bool is_lid = (y > 0.09f && y < 0.3f) || y > 0.93f;
    return (is_lid && runs_at(0.17f)) || (out < 0.17f && (lies_at(0.09f) || lies_at(0.93f)));
}

// Samples at texel centres, hence the added half. The picture must keep its alpha, as that is what
// lets the paint show between the stripes.
Picture body_paint(Colour (*stripes)(float, float)) {
    constexpr std::uint32_t width = 512, height = 1024;
    return Picture::paint(width, height, [&](std::uint32_t column, std::uint32_t row) {
        const float x = (static_cast<float>(column) + 0.5f) / width, y = (static_cast<float>(row) + 0.5f) / height;
        // A gap is tested first, so it cuts through stripes as well. At 0.8 it lets a little of
        // the paint through.
        return is_gap(x, y) ? to_colour({0.05f, 0.05f, 0.05f}, 0.8f) : stripes(x, y);
    });
}

// ---- Stickers

// Digits from seven bars: top, upper left, upper right, middle, lower left, lower right, bottom.
constexpr const char* bars_of_digit[] = {"1110111", "1010011", "1011101", "1011011", "0111010",
                                         "1101011", "1101111", "1010010", "1111111", "1111011"};

// The number indexes bars_of_digit and is not checked, so it has to be from 0 to 9.
Picture digit(std::size_t number) {
    constexpr std::uint32_t width = 64, height = 128;
    constexpr float left = 12, right = 52, top = 12, middle = 64, bottom = 116, half_bar = 8;
    const float stem = number == 1 ? 32 : right;  // a one stands in the middle, on a foot
    return Picture::paint(width, height, [&](std::uint32_t column, std::uint32_t row) {
        const float x = static_cast<float>(column) + 0.5f, y = static_cast<float>(row) + 0.5f;
        const auto has = [&](std::size_t bar) { return bars_of_digit[number][bar] == '1'; };
        // A bar reaches half its thickness past both ends, so that a lying and a standing bar fill
        // the corner where they meet. The ink thus spans 4 to 60 across and 4 to 124 down, with a
        // margin of 4 texels.
        const auto lies = [&](float from, float to, float level) {
            return std::abs(y - level) < half_bar && x > from - half_bar && x < to + half_bar;
        };
        const auto stands = [&](float from, float to, float column_at) {
            return std::abs(x - column_at) < half_bar && y > from - half_bar && y < to + half_bar;
        };
        const bool is_ink = (has(0) && lies(left, stem, top)) || (has(3) && lies(left, right, middle)) ||
                            (has(6) && lies(left, right, bottom)) || (has(1) && stands(top, middle, left)) ||
                            (has(2) && stands(top, middle, stem)) || (has(4) && stands(middle, bottom, left)) ||
                            (has(5) && stands(middle, bottom, stem));
        // Both colours are opaque: a number brings its own light plate and hides the livery
        // beneath it.
        return is_ink ? Colour{15, 15, 18, 255} : Colour{242, 240, 232, 255};
    });
}

// A round badge with so many stars for an achievement, or a question mark's worth of nothing for one to come.
Picture badge(int stars, const Shade& colour) {
    constexpr std::uint32_t size = 64;
    return Picture::paint(size, size, [&](std::uint32_t column, std::uint32_t row) {
        const float x = (static_cast<float>(column) + 0.5f) / size - 0.5f,
                    y = (static_cast<float>(row) + 0.5f) / size - 0.5f;
        const float radius = std::hypot(x, y);
        // The tests run from the outside in: clear corners, a pale rim, then stars on the coloured
        // disc. Without stars the loop is skipped and the plain disc remains.
        if (radius > 0.48f) return Colour{0, 0, 0, 0};
        if (radius > 0.4f) return to_colour({0.95f, 0.94f, 0.9f});
        for (int star = 0; star < stars; ++star) {
            // Centres the row of stars: two stand at -0.11 and 0.11, three at -0.22, 0 and 0.22. A
            // fourth would push the outer ones to 0.33, where their points could run under the
            // rim.
            const float off_x = x - 0.22f * (static_cast<float>(star) - 0.5f * static_cast<float>(stars - 1));
            // The edge of a star swings between 0.04 and 0.1 from its middle, five times round.
            // Rows count downwards, so -y turns the angle to start at the top and puts a point
            // there.
            const float ray = 0.07f + 0.03f * cos(5 * atan2(off_x, -y));
            if (std::hypot(off_x, y) < ray) return to_colour({0.98f, 0.85f, 0.3f});
        }
        return to_colour(colour);
    });
}

textures::Texture sticker(const std::string& name, const Picture& picture) {
    // The format has to carry alpha, or the clear corners of the badges would be lost.
    return texture(name, picture, Pixels::bc3);
}

// The names Winner_1 to Winner_3 are the ones that achievements() refers to.
Bytes stickers() {
    std::vector<textures::Texture> all;
    for (std::size_t number = 0; number < std::size(bars_of_digit); ++number)
        all.push_back(sticker("Number_" + std::to_string(number), digit(number)));
    for (int stage = 1; stage <= 3; ++stage)
        all.push_back(sticker("Winner_" + std::to_string(stage), badge(stage, {0.15f, 0.3f, 0.6f})));
    all.push_back(sticker("placeholder", badge(0, {0.5f, 0.5f, 0.5f})));
    return textures::container(all);
}

// ---- Where they go

struct Slot {
    std::string achievement;  // or "number", or "generic"
    // The painters above count from 0 to 1 and downwards instead: x becomes (x + 1) / 2 and y
    // becomes (1 - y) / 2.
    float x, y;               // the middle on the livery, from -1 to 1: right and up
    float half_width, half_height;
    float rotation;  // degrees, anti-clockwise
};

// The number stands on both doors and on the roof. A sticker on a side lies on the livery, its top towards the roof.
std::vector<Slot> slots_of(const CarFrame& car) {
    const bool is_muscle_car = car.name == first_car;
    const float door = is_muscle_car ? -0.06f : -0.02f, roof = is_muscle_car ? -0.26f : -0.11f;
    // The first slot of the muscle car, at -0.76 and -0.06, is 0.12 and 0.53 in the painters'
    // measure, which lies inside the door drawn by is_gap(). The last slot, at 0.65 and 0.15, has
    // its middle on the bonnet.
    return {{"number", -0.76f, door, 0.13f, 0.2f, -90},
            {"number", 0.76f, door, 0.13f, 0.2f, 90},
            {"number", 0, roof, 0.17f, 0.11f, 0},
            {"generic", 0.3f, 0.7f, 0.09f, 0.07f, 0}};
}

Bytes compositing() {
    std::vector<ParameterGroup> groups;
    for (const CarFrame* car : {&muscle_car, &coupe}) {
        int number = 0;
        for (const Slot& slot : slots_of(*car)) {
            // The count starts again for each car and gives Slot_00 to Slot_03. The zero is part
            // of the text, so two digits hold only up to nine.
            groups.push_back({"GameCompositingInfo/" + car->name + "/StickerSlots/Slot_0" + std::to_string(number++),
                              {{"Achievement", slot.achievement},
                               {"Being Used", true},
                               {"Force Placeholder", false},
                               {"Position X", slot.x},
                               {"Position Y", slot.y},
                               {"Size X", slot.half_width},
                               {"Size Y", slot.half_height},
                               {"Rotation (in degrees)", slot.rotation}}});
        }
    }
    return params::write("/VehicleCompositor", groups);
}

Bytes achievements() {
    return params::write("/VehicleCompositor", {{"Achievements/Achievement_00",
                                                 {{"a;Valid", true},
                                                  {"b;Name", "winner"},
                                                  {"c;Generic Achievement", true},
                                                  {"d;Texture for Stage 1", "Winner_1"},
                                                  {"e;Texture for Stage 2", "Winner_2"},
                                                  {"f;Texture for Stage 3", "Winner_3"}}}});
}

// ---- Colours. Each car of a race takes its own.

constexpr Shade paints[] = {{0.8f, 0.12f, 0.1f},   {0.12f, 0.3f, 0.68f},  {0.92f, 0.64f, 0.12f}, {0.1f, 0.46f, 0.28f},
                            {0.86f, 0.86f, 0.83f}, {0.12f, 0.12f, 0.14f}, {0.9f, 0.4f, 0.08f},   {0.46f, 0.2f, 0.54f}};

void add_colour(std::vector<ParameterEntry>& entries, const std::string& name, const Shade& colour) {
    entries.push_back({name + "_r", colour.red});
    entries.push_back({name + "_g", colour.green});
    entries.push_back({name + "_b", colour.blue});
}

Bytes car_colours() {
    std::vector<ParameterGroup> groups;
    for (const CarFrame* car : {&muscle_car, &coupe}) {
        for (std::size_t i = 0; i < std::size(paints); ++i) {
            // The index in paints names the palette, so reordering the shades renumbers them for
            // both cars. Lacquer and flake are mixed from the same shade and follow it when it
            // changes.
            ParameterGroup palette = {"ColorPalettes/" + car->name + "/" + std::to_string(i), {}};
            add_colour(palette.entries, "Paint Color", paints[i]);
            add_colour(palette.entries, "Lacquer Color", mix(paints[i], {1, 1, 1}, 0.2f));
            add_colour(palette.entries, "Flake Color", mix(paints[i], {1, 0.95f, 0.85f}, 0.5f));
            groups.push_back(std::move(palette));
        }
    }
    return params::write("/Vehicles", groups);
}

// Shares the root "/Vehicles" with car_colours() but is stored as a file of its own.
Bytes damage_colours() {
    ParameterGroup common = {"SurfaceDamage/Common", {}};
    add_colour(common.entries, "Dirt color", {0.2f, 0.16f, 0.1f});
    add_colour(common.entries, "Undercoat color", {0.3f, 0.3f, 0.3f});
    add_colour(common.entries, "Base metal color", {0.5f, 0.5f, 0.52f});
    return params::write("/Vehicles", {common});
}

}  // namespace

void add_liveries(Game& game) {
    // A reference, so that the entries land in the game's own archive, after whatever it already
    // holds.
    auto& resident = game.archives[resident_archive];
    const auto add = [&](const std::string& path, Bytes contents) {
        resident.push_back({path, std::move(contents), Packing::lzss});
    };
    // The texture is called "bodypaint" for both cars; the path tells them apart. A further car
    // also has to join the loops in compositing() and car_colours(), which name the cars
    // themselves.
    for (const auto& [car, stripes] : {std::pair{&muscle_car, &muscle_stripes}, {&coupe, &coupe_stripes}}) {
        add("vehicles/bodies/" + car->name + "/" + car->name + "_bodypaint.textures",
            textures::container({texture("bodypaint", body_paint(stripes), Pixels::bc3)}));
    }
    add("vehicles/compositing/stickers.textures", stickers());
    add("vehicles/compositing/gamecompositinginfo.params", compositing());
    add("vehicles/compositing/achievementsdatabase.params", achievements());
    add("vehicles/vehiclecolors.params", car_colours());
    add("vehicles/generic/surfacedamagecommon.params", damage_colours());
}

}  // namespace demo
