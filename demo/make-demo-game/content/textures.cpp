/*
 * Paints the demo's textures by formula and packs them into the level's archives. Most painters
 * take a place on the picture, x to the right and y downwards from 0 to 1, and give back a shade,
 * so they don't depend on the picture's size unless a line is about as thin as a pixel. Cells and
 * stains come from of_cell and dirt, where the salt keeps patterns apart. The facades' glow goes
 * through lit into the alpha channel, while the tree and the markings use alpha for transparency.
 * add_textures gathers the results; the road is painted once and stored both small and in full
 * size.
 */
#include "writers/textures.hpp"

#include <cmath>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/level_looks.hpp"
#include "make-demo-game/content/paint.hpp"
#include "writers/functions.hpp"

namespace demo {

namespace {

constexpr Shade white = {0.88f, 0.88f, 0.86f};
constexpr Shade red = {0.78f, 0.12f, 0.1f};

float whole(float value) {
    return std::floor(value);
}
float rest(float value) {
    return value - std::floor(value);
}

// A number from 0 to 1 for a cell of a grid.
float of_cell(float x, float y, std::uint32_t salt) {
    // The salt moves the cell to another part of the same noise: cell (0, 0) with salt 1 reads
    // scatter(131, 17). x and y must not be negative, since a negative float has no defined value
    // as an unsigned integer.
    return scatter(static_cast<std::uint32_t>(x) + 131 * salt, static_cast<std::uint32_t>(y) + 17 * salt);
}

// ---- The ground. The road's texture spans its whole width, and 20 m of its length.

Shade asphalt(float x, float y) {
    // The grain has 1024 cells each way, one for each pixel of the road's picture.
    const float grain = of_cell(whole(1024 * x), whole(1024 * y), 1), stains = dirt(x, y, 5, 2);
    Shade shade = Shade{0.33f, 0.33f, 0.345f} * (0.8f + 0.2f * grain + 0.16f * stains + 0.1f * dirt(x, y, 96, 3));
    // One lane was laid later than the rest, and a patch later still. Tar seals the seams and cracks.
    const bool is_newer = std::abs(x - 0.38f) < 0.12f;
    // With a width and length of 1 for 20 m of road, the patch runs from 0.55 to 0.85 in y, which
    // is 6 m.
    const bool is_patch = std::abs(x - 0.62f) < 0.06f && std::abs(y - 0.7f) < 0.15f;
    if (is_newer) shade = shade * 0.94f;
    if (is_patch) shade = shade * 0.87f;
    // The fixed second argument makes the wobble depend on x alone, so a crack has one height at
    // each x and stays an unbroken line. The second crack takes the same wobble with the opposite
    // sign and so mirrors the first.
    const float wobble = 0.07f * dirt(x, 0.3f, 6, 40);
    const bool is_crack =
        (std::abs(y - 0.36f - wobble) < 0.0012f && x < 0.74f) || (std::abs(y - 0.84f + wobble) < 0.0012f && x > 0.26f);
    // The stains are added to the distance, which makes the tar uneven: where they are 0 the seam
    // reaches 0.0022 to either side, where they are 1 just 0.0002.
    const float to_seam = std::min(std::abs(x - 0.26f), std::abs(x - 0.74f)) + 0.002f * stains;
    if (is_crack || to_seam < 0.0022f) shade = shade * 0.7f;
    // Tyres darken the lines that most drivers take.
    const float off_line = std::abs(std::abs(x - 0.5f) - 0.13f);
    // Darkest at x = 0.37 and 0.63, where off_line is 0 and the factor 0.8. At x = 0.46 off_line
    // is 0.09 and the factor is back at 1.
    shade = shade * (0.8f + 0.2f * std::clamp(off_line / 0.09f, 0.f, 1.f));
    // The paint comes after the tyre marks and cracks, so those don't darken it directly; they
    // show through where the mix below leaves some of the road's shade.
    const float edge = std::min(x, 1 - x);
    const bool is_edge_line = edge > 0.02f && edge < 0.03f;
    // The middle line covers 0.4 of the 20 m: a dash of 8 m, then a gap of 12 m.
    const bool is_middle_line = std::abs(x - 0.5f) < 0.004f && y < 0.4f;
    const bool is_lane_line = std::abs(std::abs(x - 0.5f) - 0.24f) < 0.003f && y > 0.5f && y < 0.65f;
    // The share of white starts at 0.4 and grows with grain and stains, so the lines look worn in
    // the same places as the asphalt.
    if (is_edge_line || is_middle_line || is_lane_line) shade = mix(shade, white, 0.4f + 0.3f * grain + 0.3f * stains);
    return edge < 0.02f ? mix(shade, {0.4f, 0.38f, 0.33f}, 0.5f * stains) : shade;  // dust beside the kerbs
}

// Red and white blocks of two metres, with a concrete edge on the outer side.
Shade kerb(float x, float y) {
    // One block of each colour fills the length, so the texture stands for 4 m of kerb and repeats
    // without a break in the order.
    const Shade block = y < 0.5f ? red : white;
    const float worn = dirt(x, y, 8, 3);
    return x > 0.9f ? Shade{0.5f, 0.5f, 0.48f} : block * (0.75f + 0.3f * worn);
}

Shade meadow(float x, float y) {
    // The same noise at two scales: fine for the blades, which set the brightness, and coarse for
    // the patches, which choose between two greens. Their salts differ so that the two don't
    // follow each other.
    const float blades = dirt(x, y, 48, 4), patches = dirt(x, y, 3, 5);
    return mix({0.25f, 0.37f, 0.13f}, {0.42f, 0.46f, 0.2f}, patches) * (0.7f + 0.5f * blades);
}

Shade mown_grass(float x, float y) {
    const float blades = dirt(x, y, 64, 6);
    // The stripe changes at every quarter of the width. Light and dark come in whole pairs, so the
    // pattern goes on evenly where the texture repeats.
    const float stripe = rest(2 * x) < 0.5f ? 1 : 0.92f;
    return mix({0.3f, 0.45f, 0.16f}, {0.36f, 0.47f, 0.2f}, dirt(x, y, 4, 7)) * (stripe * (0.75f + 0.4f * blades));
}

// Concrete slabs of five metres, with the marks of many turns.
Shade yard(float x, float y) {
    // Four slabs each way make 20 m. Each slab has a brightness of its own, and its joint is drawn
    // along its low edges only, so neighbours share one joint instead of showing two.
    const float slab = of_cell(whole(4 * x), whole(4 * y), 8);
    const bool is_joint = std::min(rest(4 * x), rest(4 * y)) < 0.015f;
    // Distance from a circle about the middle with a radius of 0.33, or 6.6 m. The rubber fades
    // out 0.012, or 24 cm, to either side of it.
    const float ring = std::abs(std::hypot(x - 0.5f, y - 0.5f) - 0.33f);
    const float rubber = std::clamp(1 - ring / 0.012f, 0.f, 1.f) * dirt(x, y, 6, 9);
    const Shade shade = Shade{0.52f, 0.51f, 0.48f} * (0.82f + 0.1f * slab + 0.16f * dirt(x, y, 24, 10));
    return is_joint ? shade * 0.6f : shade * (1 - 0.5f * rubber);
}

// Slabs of a metre.
Shade concrete(float x, float y) {
    const bool is_joint = std::min(rest(4 * x), rest(4 * y)) < 0.03f;
    // The slab's own brightness is left out in the joints, but the dirt is added to both, so
    // stains run on across them.
    const float slab = of_cell(whole(4 * x), whole(4 * y), 34);
    return Shade{0.6f, 0.59f, 0.56f} *
           ((is_joint ? 0.6f : 0.72f + 0.06f * slab) + 0.2f * dirt(x, y, 4, 11) + 0.1f * dirt(x, y, 32, 12));
}

// Plates of four metres: grey, with coloured ones in between, and a red line along the top.
Shade barrier(float x, float y) {
    // x below 1 gives plate 0 or 1, so the texture spans two plates, 8 m.
    const float plate = whole(2 * x);
    const bool is_joint = rest(2 * x) < 0.01f;
    Shade shade = plate == 0 ? Shade{0.66f, 0.66f, 0.64f} : Shade{0.16f, 0.3f, 0.55f};
    // Dashes on the coloured plate: 16 steps across the texture are 8 on this plate, each half a
    // metre long and white for 0.6 of it.
    if (plate == 1 && std::abs(y - 0.55f) < 0.12f && rest(16 * x) < 0.6f) shade = white;
    // Set last so that the red line covers both plates and would also win over the dashes.
    if (y < 0.12f) shade = red;
    return shade * (is_joint ? 0.5f : 0.8f + 0.25f * dirt(x, y, 8, 13) - 0.2f * std::max(0.f, y - 0.8f));
}

// ---- Houses. Four windows side by side, in four floors. In the evening there is light behind some of them.

Shade window(float x, float y, float column, float row, std::uint32_t salt) {
    // One number gives the window its character: above 0.8 it has a blind, otherwise the number
    // sets how bright the reflected sky is. The light below takes salt + 50, so that it doesn't
    // depend on the blind; callers must keep that salt free as well.
    const float mood = of_cell(column, row, salt);
    const Shade sky = mix({0.4f, 0.52f, 0.62f}, {0.14f, 0.2f, 0.27f}, y);
    const bool has_blind = mood > 0.8f, is_bar = std::abs(x - 0.5f) < 0.04f;
    // A blind hides most of the sky in the upper half and little in the lower. The dark bar is
    // drawn only in windows without one.
    Shade shade = has_blind ? mix(sky, {0.85f, 0.8f, 0.68f}, y < 0.5f ? 0.8f : 0.15f)
                            : sky * (0.7f + 0.45f * mood + (is_bar ? -0.3f : 0));
    // About half of the windows are lit, a little stronger towards the bottom. The bar gets no
    // glow, so it stands dark before the light.
    if (of_cell(column, row, salt + 50) > 0.5f && !is_bar) shade.glow = (has_blind ? 0.45f : 0.6f) + 0.2f * y;
    return shade;
}

Shade brick_house(float x, float y) {
    const float column = whole(4 * x), row = whole(4 * y), across = rest(4 * x), down = rest(4 * y);
    const bool is_window = across > 0.28f && across < 0.72f && down > 0.22f && down < 0.78f;
    const bool is_frame = across > 0.24f && across < 0.76f && down > 0.17f && down < 0.84f;
    // The window is asked for first because the frame's rectangle contains it. Its part of the
    // cell is stretched to 0 to 1: an across of 0.5 becomes (0.5 - 0.28) / 0.44 = 0.5, where the
    // bar is.
    if (is_window) return window((across - 0.28f) / 0.44f, (down - 0.22f) / 0.56f, column, row, 14);
    if (is_frame) return {0.78f, 0.75f, 0.68f};
    // Even courses are moved by half a brick, which makes the bond. No upright joints are drawn:
    // bricks in a course differ just by the clay's shade.
    const float course = whole(96 * y), brick = whole(48 * x + (std::fmod(course, 2.f) == 0 ? 0.5f : 0));
    const bool is_joint = rest(96 * y) < 0.2f;
    const Shade clay = mix({0.55f, 0.27f, 0.2f}, {0.45f, 0.2f, 0.16f}, of_cell(brick, course, 15));
    return is_joint ? Shade{0.6f, 0.5f, 0.44f} : clay;
}

Shade flats(float x, float y) {
    const float column = whole(4 * x), row = whole(4 * y), across = rest(4 * x), down = rest(4 * y);
    const Shade plaster = Shade{0.82f, 0.76f, 0.62f} * (0.88f + 0.16f * dirt(x, y, 6, 16));
    // Tested before the window, so that the balcony hides the window's lower end.
    if (down > 0.62f && across > 0.08f && across < 0.92f) {  // a balcony
        // A rail on top, and below it bars that fill 0.4 of each step; between them shows the wall
        // in shadow.
        return rest(24 * across) < 0.4f || down < 0.67f ? Shade{0.28f, 0.3f, 0.33f} : plaster * 0.62f;
    }
    // No lower limit is needed, as the balcony has taken everything below 0.62 here. The window is
    // scaled as if it went on to 0.78, so its visible part ends at (0.62 - 0.18) / 0.6, or about
    // 0.73.
    if (down > 0.18f && across > 0.16f && across < 0.84f)
        return window((across - 0.16f) / 0.68f, (down - 0.18f) / 0.6f, column, row, 17);
    return down < 0.05f ? plaster * 0.75f : plaster;
}

// Two painted houses side by side, with shutters beside their windows.
Shade terrace(float x, float y) {
    const float column = whole(4 * x), row = whole(4 * y), across = rest(4 * x), down = rest(4 * y);
    const bool is_first = x < 0.5f;
    const Shade wall = is_first ? Shade{0.8f, 0.58f, 0.44f} : Shade{0.56f, 0.66f, 0.66f};
    const Shade shutter = is_first ? Shade{0.24f, 0.36f, 0.3f} : Shade{0.8f, 0.79f, 0.74f};
    const float off = std::abs(across - 0.5f);
    // rest(2 * x) is near 0 or 1 at both ends and in the middle, so a pipe covers the border
    // between the houses. Half of one lies at either end of the texture, and the halves meet when
    // it repeats.
    if (std::min(rest(2 * x), 1 - rest(2 * x)) < 0.012f) return {0.45f, 0.44f, 0.42f};  // a drainpipe
    if (down < 0.07f) return {0.82f, 0.8f, 0.74f};
    if (down > 0.22f && down < 0.84f) {
        // From the middle outwards: window, frame, shutter. Each test relies on the one before it
        // having returned, so their order matters.
        if (off < 0.15f) return window((across - 0.35f) / 0.3f, (down - 0.22f) / 0.62f, column, row, 35);
        if (off < 0.18f) return {0.86f, 0.84f, 0.78f};
        if (off < 0.32f) return shutter * (rest(60 * y) < 0.3f ? 0.75f : 1);
    }
    return wall * (0.85f + 0.18f * dirt(x, y, 8, 36));
}

Shade office(float x, float y) {
    const float column = whole(8 * x), row = whole(8 * y), across = rest(8 * x), down = rest(8 * y);
    if (across < 0.06f || down < 0.08f) return {0.62f, 0.65f, 0.68f};
    const float pane = of_cell(column, row, 18);
    Shade glass = mix({0.3f, 0.45f, 0.56f}, {0.17f, 0.28f, 0.38f}, 0.6f * down + 0.4f * pane);
    // Every second row is a dark band between the floors. It returns before the glow is set, so it
    // stays unlit.
    if (static_cast<int>(row) % 2 == 1) return glass * 0.72f;
    // Two neighbouring panes belong to one room and are lit together: columns 4 and 5 both ask for
    // cell 2. Their strength still differs with pane.
    glass.glow = of_cell(whole(column / 2), row, 51) > 0.6f ? 0.45f + 0.25f * pane : 0;
    return glass;
}

Shade shops(float x, float y) {
    const float shop = whole(4 * x), across = rest(4 * x);
    constexpr Shade awnings[] = {
        {0.7f, 0.18f, 0.14f}, {0.15f, 0.42f, 0.32f}, {0.85f, 0.62f, 0.16f}, {0.18f, 0.3f, 0.55f}};
    // x must stay below 1, or the index would be 4 and past the last awning. The pixel middles
    // that lit passes keep to that.
    const Shade& colour = awnings[static_cast<std::size_t>(shop)];
    if (across < 0.05f || across > 0.95f || y < 0.05f) return {0.55f, 0.53f, 0.5f};
    // The sign: short white strokes in the shop's colour stand for lettering. A share of 0 leaves
    // the plain colour.
    if (y < 0.2f) return mix(colour, white, std::abs(y - 0.125f) < 0.03f && rest(9 * across) < 0.65f ? 0.9f : 0);
    if (y < 0.3f) return rest(5 * across) < 0.5f ? colour : white;
    if (y > 0.9f) return {0.36f, 0.35f, 0.34f};
    // A door on the right, and a window with lit shelves behind its glass.
    const bool is_door = across > 0.68f;
    // Stretches the door or the window to 0 to 1, so that the frame test below serves both. The
    // door runs from 0.68 to 0.95, the window from 0.05 to 0.68.
    const float pane = is_door ? (across - 0.68f) / 0.27f : (across - 0.05f) / 0.63f;
    if (pane < 0.04f || pane > 0.96f || (is_door && y > 0.8f)) return colour * 0.55f;
    const Shade glass = mix({0.3f, 0.36f, 0.4f}, {0.1f, 0.12f, 0.14f}, (y - 0.3f) / 0.6f);
    // Shelves repeat five times over the whole height. Goods fill the lower 0.65 of a shelf, and a
    // gap of a quarter cell parts them.
    const float shelf = rest(5 * y);
    const bool is_ware =
        !is_door && shelf > 0.35f && of_cell(whole(12 * pane), whole(5 * y), 19) > 0.35f && rest(12 * pane) > 0.25f;
    // Another salt than for is_ware: there the number is already known to be above 0.35, which
    // would narrow the choice of colours.
    Shade shade = is_ware ? mix({0.75f, 0.6f, 0.35f}, colour, of_cell(whole(12 * pane), whole(5 * y), 33)) * 0.8f
                          : mix(glass, {0.7f, 0.62f, 0.45f}, is_door ? 0 : 0.25f);
    // Goods glow less than the glass, so they look like dark shapes before a lit room.
    shade.glow = is_ware ? 0.25f : 0.6f;
    return shade;
}

// ---- Things beside the road

Shade crowd(float x, float y) {
    const float row = whole(16 * y), seat = whole(40 * x);
    const float across = rest(40 * x) - 0.5f, down = rest(16 * y);
    if (of_cell(seat, row, 20) > 0.86f) return {0.28f, 0.31f, 0.4f};  // an empty seat
    // The head is an ellipse: the factor 1.6 makes it reach 0.25 of a seat to either side but
    // about 0.16 of a row up and down.
    if (std::hypot(across, 1.6f * (down - 0.25f)) < 0.25f)
        return mix({0.9f, 0.72f, 0.58f}, {0.4f, 0.27f, 0.2f}, of_cell(seat, row, 21));
    if (down > 0.42f && std::abs(across) < 0.42f) {
        constexpr Shade clothes[] = {{0.62f, 0.62f, 0.6f}, {0.2f, 0.23f, 0.32f},  {0.5f, 0.2f, 0.17f},
                                     {0.3f, 0.31f, 0.33f}, {0.32f, 0.42f, 0.52f}, {0.6f, 0.52f, 0.34f},
                                     {0.28f, 0.36f, 0.28f}};
        // Turns the number into one of the seven clothes: 0.5 gives 3.5 and so index 3. It relies
        // on of_cell staying below 1, since 1 would give index 7.
        return clothes[static_cast<std::size_t>(of_cell(seat, row, 22) * std::size(clothes))] *
               (0.8f + 0.3f * of_cell(seat, row, 23));
    }
    return {0.2f, 0.21f, 0.24f};
}

// Three quarters show the tank's sheets from top to bottom, with a red belt; the rest is the steel of its legs.
Shade gas_tank(float x, float y) {
    const float rust = dirt(x, y, 6, 30);
    if (x > 0.75f) return mix({0.42f, 0.44f, 0.46f}, {0.42f, 0.27f, 0.18f}, 0.6f * rust);
    const bool is_seam = rest(8 * y) < 0.04f || rest(16 * x) < 0.02f;
    const Shade sheet = std::abs(y - 0.5f) < 0.09f ? red : white;
    // Rust shows only where the noise is above 0.9 / 1.6, about 0.56, which leaves separate spots
    // instead of a brown veil.
    return mix(sheet, {0.45f, 0.3f, 0.2f}, std::max(0.f, 1.6f * rust - 0.9f)) * (is_seam ? 0.7f : 1);
}

// A fifth is yellow steel; the rest is the side of a container, of ribbed sheet.
Shade crane(float x, float y) {
    const float rust = dirt(x, y, 8, 31);
    if (x < 0.22f) return mix({0.86f, 0.62f, 0.12f}, {0.5f, 0.32f, 0.14f}, std::max(0.f, 1.4f * rust - 0.8f));
    // A wave with straight flanks: 1 at the border of a rib, 0.6 in its middle.
    const float rib = 0.6f + 0.4f * std::abs(2 * rest(18 * x) - 1);
    return mix({0.72f, 0.26f, 0.14f}, {0.4f, 0.27f, 0.18f}, std::max(0.f, 1.6f * rust - 0.9f)) * rib;
}

Shade start_banner(float x, float y) {
    if (x < 0.16f || x > 0.84f)
        return std::fmod(whole(40 * x) + whole(4 * y), 2.f) == 0 ? white : Shade{0.06f, 0.06f, 0.07f};
    // The stroke's middle moves to the left with the distance from y = 0.5: from 0.5 there to
    // about 0.31 at its ends. That bends it into an arrowhead pointing right.
    const bool is_arrow =
        std::abs(rest(5 * x) - 0.5f + 0.6f * std::abs(y - 0.5f)) < 0.11f && std::abs(y - 0.5f) < 0.32f;
    return is_arrow ? white : Shade{0.78f, 0.16f, 0.1f};
}

// ---- A tree: leaves in round heaps on a trunk; what is left is transparent

bool is_trunk(float x, float y, float thinnest) {
    // In a level two pixels wide the middles are at 0.25 and 0.75. From 0.5 both would be 0.25
    // away, which is not less than half a pixel; from 0.47 the left one is 0.22 away and is taken.
    constexpr float middle = 0.47f;  // never between two pixels, however small the picture is
    return y > 0.4f && std::abs(x - middle) < std::max(thinnest / 2, 0.016f + 0.02f * y * y);
}

// A power of two, so the levels halve evenly down to a single pixel.
constexpr std::uint32_t tree_size = 256;

// Each heap of leaves is light above and dark below.
Colour tree(std::uint32_t column, std::uint32_t row) {
    const float x = (static_cast<float>(column) + 0.5f) / tree_size, y = (static_cast<float>(row) + 0.5f) / tree_size;
    float depth = -1, above = 0;  // in the nearest heap: 1 in its middle, below 0 outside
    for (std::uint32_t heap = 0; heap < 44; ++heap) {
        // The root spreads the heaps evenly over the crown's area. Without it they would crowd in
        // the middle.
        const float turn = 6.2831853f * scatter(heap, 25), out = 0.34f * std::sqrt(scatter(heap, 26));
        const float radius = 0.08f + 0.05f * scatter(heap, 27);
        const float right = x - 0.5f - out * cos(turn), down = y - 0.36f - 0.85f * out * sin(turn);
        const float nearness = 1 - std::hypot(right, down) / radius;
        // The heap in which the pixel lies deepest, measured by its own radius, wins and also
        // gives the light: above is 1 at its top and -1 at its bottom.
        if (nearness > depth) depth = nearness, above = -down / radius;
    }
    const float leaves = dirt(x, y, 40, 28);
    // The noise frays the rim: where leaves is 0, the heap reaches slightly past its radius; where
    // it is 1, just depths above 0.64 remain.
    if (depth > 0.7f * leaves - 0.06f) {
        const float light = 0.62f + 0.55f * leaves + 0.28f * above + 0.25f * (0.4f - y);
        return to_colour(mix({0.17f, 0.28f, 0.1f}, {0.36f, 0.45f, 0.16f}, leaves) * light);
    }
    // Holes keep the bark's colour with an alpha of 0, so that filtering across an edge mixes in
    // brown.
    return to_colour(Shade{0.3f, 0.23f, 0.16f} * (0.7f + 0.5f * leaves), is_trunk(x, y, 0) ? 1 : 0);
}

// Seen from far away, a trunk thinner than a pixel would be all hole: in every level it is at least one pixel wide.
textures::Texture tree_texture() {
    std::vector<Picture> levels = {Picture::paint(tree_size, tree_size, tree)};
    while (levels.back().width > 1) {
        // Made from the level before, with its widened trunk. The picture must be square, as pixel
        // serves for both directions.
        Picture level = levels.back().half();
        const float pixel = 1 / static_cast<float>(level.width);
        for (std::size_t i = 0; i < level.pixels.size(); ++i) {
            const float x = (static_cast<float>(i % level.width) + 0.5f) * pixel;
            const float y = (static_cast<float>(i / level.width) + 0.5f) * pixel;
            // Only alpha is raised; the colour remains the one that halving gave.
            if (is_trunk(x, y, pixel)) level.pixels[i][3] = 255;
        }
        levels.push_back(std::move(level));
    }
    return {models::material_hash("tree"), "tree", textures::dds(levels, Pixels::bc3)};
}

// From top to bottom: a piece of the chequered line, the box of a start place, nothing.
Colour markings(std::uint32_t column, std::uint32_t row) {
    // Must equal the width and height with which add_textures paints this picture.
    constexpr float size = 128;
    const float x = (static_cast<float>(column) + 0.5f) / size, y = (static_cast<float>(row) + 0.5f) / size;
    const float worn = 0.75f + 0.25f * dirt(x, y, 16, 29);
    if (y < 0.25f) {
        const bool is_white = std::fmod(whole(8 * x) + whole(8 * y), 2.f) == 0;
        return to_colour(is_white ? white : Shade{0.07f, 0.07f, 0.08f}, worn);
    }
    // Goes from 0 to 1 over the middle half of the picture and past 1 in the last quarter, where
    // the tests below leave nothing. The box has a bar at its top and two sides, and is open at
    // the bottom.
    const float down = (y - 0.25f) / 0.5f;
    const bool is_line =
        down > 0.04f && down < 0.96f && x > 0.03f && x < 0.97f && (down < 0.24f || x < 0.1f || x > 0.9f);
    return to_colour(white, is_line ? worn : 0);
}

// Its alpha says where there is light behind it.
textures::Texture lit(const std::string& name, std::uint32_t width, std::uint32_t height,
                      Shade (*shade)(float, float)) {
    // Samples the middle of each pixel, so x and y never reach 0 or 1. BC3 is needed because its
    // alpha has many steps, where BC1 knows just on and off.
    const Picture picture = Picture::paint(width, height, [&](std::uint32_t column, std::uint32_t row) {
        const Shade here = shade((static_cast<float>(column) + 0.5f) / static_cast<float>(width),
                                 (static_cast<float>(row) + 0.5f) / static_cast<float>(height));
        return to_colour(here, here.glow);
    });
    return texture(name, picture, Pixels::bc3);
}

const Picture& road_picture() {
    // Kept after the first call, since both the full texture and the small one are made from it.
    static const Picture picture = paint(1024, 1024, asphalt);
    return picture;
}

}  // namespace

const Bytes& road_texture() {
    static const Bytes file = textures::dds(road_picture(), Pixels::bc1);
    return file;
}

void add_textures(Game& game) {
    const std::string level = first_level;

    // The road has a small texture in the level's container, and its full size in an entry of its own.
    const auto streamed =
        textures::streamed_container({{texture("road", road_picture().half().half().half().half()), road_texture()}});
    // This reference is used again after another archive has been looked up, so the archives must
    // be kept in a container that doesn't move its values when one is added.
    auto& level_entries = game.archives[level_archive(level)];
    level_entries.push_back({level + ".roadtextures", streamed.container, Packing::lzss});
    // The companion comes from the same call as the container above, and the two belong together:
    // change neither alone.
    game.archives[stream_sector_archive(level)].push_back(
        {level + ".streamtex.000", streamed.companion, Packing::lzss});

    level_entries.push_back({level + ".textures",
                             textures::container({
                                 texture("kerb", paint(32, 128, kerb)),
                                 texture("grass", paint(256, 256, meadow)),
                                 texture("verge", paint(256, 256, mown_grass)),
                                 texture("yard", paint(256, 256, yard)),
                                 texture("concrete", paint(128, 128, concrete)),
                                 texture("barrier", paint(256, 32, barrier)),
                                 lit("bricks", 256, 256, brick_house),
                                 lit("flats", 256, 256, flats),
                                 lit("terrace", 256, 256, terrace),
                                 lit("office", 256, 256, office),
                                 lit("shops", 512, 128, shops),
                                 texture("crowd", paint(512, 256, crowd)),
                                 texture("banner", paint(256, 32, start_banner)),
                                 texture("gas_tank", paint(256, 128, gas_tank)),
                                 texture("crane", paint(256, 128, crane)),
                                 texture("metal", paint(4, 4,
                                                        [](float, float) {
                                                            // One flat colour needs no more than 4 by 4 pixels,
                                                            // the size of one compressed block.
                                                            return Shade{0.42f, 0.44f, 0.46f};
                                                        })),
                                 lit("lamp", 4, 4,
                                     [](float, float) {
                                         // The fourth number is the glow, here full: the whole
                                         // lamp is lit.
                                         return Shade{0.95f, 0.93f, 0.85f, 1};
                                     }),
                                 tree_texture(),
                                 texture("markings", Picture::paint(128, 128, markings), Pixels::bc3),
                             }),
                             Packing::lzss});
}

}  // namespace demo
