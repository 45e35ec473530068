/*
 * Holds the measures of the two car bodies, paints the texture for their parts without paint, and
 * packs what both need into the resident archive. add_car_looks drives it: for each car it passes
 * the shape to body_model and deform_points, and a pair of panel functions to car_parts_of. That
 * one asks car_parts for the colour of each pixel, which finds the piece the pixel lies in and
 * calls a panel function for the nose or the tail. Other code reads the same shapes through
 * car_bodies.
 */
#include <cmath>

#include "make-demo-game/content/car_body.hpp"
#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/paint.hpp"
#include "make-demo-game/content/wheels.hpp"
#include "writers/functions.hpp"

// What the two cars look like.
namespace demo {

namespace {

// Long in front, with a fastback, wide hips and a straight face.
const BodyShape muscle_body = {
    .frame = muscle_car,
    .nose = {.z = 2.05f, .bow = 0.1f, .lean = -0.12f},
    .tail = {.z = -1.97f, .bow = 0.08f, .lean = 0.1f},
    .sill = {{-1.97f, 0.36f}, {-1.7f, 0.28f}, {-0.9f, 0.2f}, {1.75f, 0.2f}, {2.05f, 0.25f}},
    .half_width = {{-1.97f, 0.87f}, {-1.3f, 0.98f}, {-0.4f, 0.91f}, {0.6f, 0.91f}, {1.3f, 0.97f}, {2.05f, 0.88f}},
    .shoulder = {{-1.97f, 0.8f}, {-1.3f, 0.87f}, {-0.6f, 0.8f}, {0.5f, 0.77f}, {1.3f, 0.8f}, {2.05f, 0.74f}},
    .fender = {{-1.97f, 0.89f}, {-1.3f, 0.95f}, {-0.6f, 0.89f}, {0.5f, 0.86f}, {1.3f, 0.88f}, {2.05f, 0.81f}},
    .ridge = {{-1.97f, 0.89f}, {-1.3f, 0.92f}, {0.5f, 0.9f}, {1.3f, 0.89f}, {2.05f, 0.81f}},
    .cabin = {.roof = {{-1.75f, 0.86f}, {-0.85f, 1.22f}, {-0.35f, 1.28f}, {0.05f, 1.25f}, {0.75f, 0.84f}},
              .foot_half_width = 0.8f,
              .roof_half_width = 0.6f,
              .side_windows = {{-0.95f, -0.615f}, {-0.585f, 0.5f}},
              .screens = {{-1.6f, -0.9f}, {0.07f, 0.8f}},
              .bow = 0.1f},
    .face = {0.63f, 0.1f, 0.8f},
    .back = {0.71f, 0.085f, 0.8f},
    .headlamps = {{0.66f, 0.63f, 0.075f, 0.075f}, {0.48f, 0.63f, 0.075f, 0.075f}},
    .tail_lamps = {},
    .front_bars = {{0.47f, 0.045f, 0.87f, 0.07f, true}, {0.29f, 0.05f, 0.83f, 0.05f, false}},
    .rear_bars = {{0.54f, 0.045f, 0.86f, 0.07f, true}, {0.39f, 0.04f, 0.82f, 0.03f, false}},
    .exhaust = 0.42f,
    .wing = 0,
    .bonnet_scoop = 0.06f,
};

// Low and round, with its cabin in the middle and a wing.
const BodyShape coupe_body = {
    .frame = coupe,
    .nose = {.z = 2, .bow = 0.28f, .lean = 0.35f},
    .tail = {.z = -1.85f, .bow = 0.14f, .lean = -0.1f},
    .sill = {{-1.85f, 0.32f}, {-1.6f, 0.24f}, {-0.9f, 0.16f}, {1.75f, 0.16f}, {2, 0.18f}},
    .half_width = {{-1.85f, 0.84f}, {-1.2f, 0.985f}, {-0.2f, 0.88f}, {0.6f, 0.89f}, {1.25f, 0.97f}, {2, 0.8f}},
    .shoulder = {{-1.85f, 0.74f}, {-1.2f, 0.8f}, {-0.3f, 0.7f}, {0.6f, 0.67f}, {1.25f, 0.73f}, {2, 0.5f}},
    .fender = {{-1.85f, 0.82f}, {-1.2f, 0.9f}, {-0.3f, 0.8f}, {0.6f, 0.76f}, {1.25f, 0.81f}, {2, 0.56f}},
    .ridge = {{-1.85f, 0.82f}, {-1.2f, 0.85f}, {0.6f, 0.76f}, {1.25f, 0.71f}, {2, 0.54f}},
    .cabin = {.roof = {{-1.7f, 0.78f}, {-0.9f, 1.04f}, {-0.25f, 1.15f}, {0.25f, 1.11f}, {1.05f, 0.7f}},
              .foot_half_width = 0.77f,
              .roof_half_width = 0.55f,
              .side_windows = {{-0.75f, 0.75f}},
              .screens = {{-1.55f, -0.7f}, {0.27f, 1.1f}},
              .bow = 0.16f},
    .face = {0.33f, 0.07f, 0.5f},
    .back = {0.66f, 0.08f, 0.74f},
    .headlamps = {{0.58f, 0.47f, 0.13f, 0.04f}},
    .tail_lamps = {{0.6f, 0.66f, 0.062f, 0.062f}, {0.43f, 0.66f, 0.062f, 0.062f}},
    .front_bars = {{0.2f, 0.035f, 0.75f, 0.06f, false}},
    .rear_bars = {{0.37f, 0.05f, 0.79f, 0.05f, false}},
    .exhaust = 0.12f,
    .wing = 0.2f,
    .bonnet_scoop = 0,
};

// ---- The texture of all that is not paint

bool is_in(const Piece& piece, float x, float y) {
    // The left and top edges belong to a piece, the right and bottom ones do not, so a point on a
    // shared edge falls into just one piece: x = 0.25 in the top row is black, not glass.
    return x >= piece.left && x < piece.left + piece.width && y >= piece.top && y < piece.top + piece.height;
}

// A grille between the lamps.
Shade muscle_face(float out, float down) {
    // The bright rim is tested first, so it wins over the bars that would otherwise run through
    // it.
    if (out > 0.96f || down < 0.07f || down > 0.93f) return {0.75f, 0.76f, 0.78f};
    // Every other one of 14 rows is a bar: down = 0.45 gives row 6, a bar, and 0.5 gives row 7, a
    // gap. Thin uprights cross them, 12 to each half.
    const bool is_bar = std::fmod(std::floor(down * 14), 2.f) == 0 || std::fmod(out * 12, 1.f) < 0.08f;
    return is_bar && out < 0.42f ? Shade{0.32f, 0.33f, 0.35f} : Shade{0.03f, 0.03f, 0.035f};
}

// Three upright lamps on each side of the plate.
Shade muscle_back(float out, float down) {
    if (out > 0.97f || down < 0.06f || down > 0.94f) return {0.75f, 0.76f, 0.78f};
    if (out < 0.2f && down > 0.12f && down < 0.88f) return {0.88f, 0.86f, 0.78f};
    // Counts in lamp widths of 0.2 from 0.34 and keeps the fraction, so one test serves all three
    // lamps: out = 0.44 gives 0.5, inside a lamp, and 0.55 gives 0.05, in the gap. Below 0.34 the
    // fraction is negative, hence the separate limits on out.
    const float lamp = std::fmod((out - 0.34f) / 0.2f, 1.f);
    const bool is_lamp = out > 0.34f && out < 0.94f && lamp > 0.08f && lamp < 0.92f && down > 0.16f && down < 0.84f;
    if (!is_lamp) return {0.03f, 0.03f, 0.035f};
    Shade shade = mix({0.85f, 0.08f, 0.05f}, {0.5f, 0.02f, 0.02f}, std::abs(down - 0.45f) * 2);
    // The glow makes car_parts write alpha 0 here. These lamps exist only as paint, as muscle_body
    // has no tail_lamps.
    shade.glow = 1;
    return shade;
}

Shade coupe_face(float, float down) {
    return std::fmod(std::floor(down * 10), 2.f) == 0 ? Shade{0.1f, 0.1f, 0.11f} : Shade{0.02f, 0.02f, 0.025f};
}

// A plate on black. The lamps of this car come from the tail_lamps of coupe_body instead.
Shade coupe_back(float out, float down) {
    if (out < 0.22f && down > 0.14f && down < 0.86f) return {0.88f, 0.86f, 0.78f};
    return {0.03f, 0.03f, 0.035f};
}

// A lens with rings, brightest in the middle.
Shade lens(const Piece& piece, float x, float y, const Shade& middle, const Shade& edge) {
    // Measured in shares of the piece, 0 in the middle and 1.1 halfway along each side, so the
    // edge colour is reached just inside the border.
    const float radius =
        2.2f * std::hypot((x - piece.left) / piece.width - 0.5f, (y - piece.top) / piece.height - 0.5f);
    // Towards the corners the radius grows to about 1.56, so it is capped for the mix. The rings
    // use it uncapped, with the first quarter of each sixth darkened: 0.5 is in a ring, 0.6 is
    // not.
    return mix(middle, edge, std::min(1.f, radius)) * (std::fmod(radius * 6, 1.f) < 0.25f ? 0.85f : 1);
}

using Panel = Shade (*)(float out, float down);

// The alpha says how much a place mirrors; at 0 it is a lamp.
Colour car_parts(float x, float y, Panel face_of_car, Panel back_of_car) {
    if (is_in(glass, x, y)) return to_colour({0.035f, 0.04f, 0.045f}, 1);
    if (is_in(chrome, x, y)) return to_colour({0.36f, 0.37f, 0.39f}, 1);
    if (is_in(headlamp, x, y)) return to_colour(lens(headlamp, x, y, {1, 0.98f, 0.94f}, {0.6f, 0.63f, 0.67f}), 0);
    if (is_in(red_lamp, x, y)) return to_colour(lens(red_lamp, x, y, {0.9f, 0.12f, 0.07f}, {0.45f, 0.02f, 0.02f}), 0);
    if (is_in(black, x, y)) return to_colour({0.03f, 0.03f, 0.033f}, 0.1f);
    // The five pieces above fill the top quarter, and face and back share the rest, so what is not
    // face must be back. A new or moved piece has to keep the picture fully covered.
    const Piece& piece = is_in(face, x, y) ? face : back;
    // Distance from the middle, 1 at either side, so both halves of a panel mirror each other: x =
    // 0.25 and 0.75 both give 0.5.
    const float out = 2 * std::abs(x - 0.5f), down = (y - piece.top) / piece.height;
    const Shade shade = (is_in(face, x, y) ? face_of_car : back_of_car)(out, down);
    return to_colour(shade, shade.glow > 0 ? 0 : 0.4f);
}

Picture car_parts_of(Panel face_of_car, Panel back_of_car) {
    constexpr std::uint32_t width = 512, height = 256;
    return Picture::paint(width, height, [&](std::uint32_t column, std::uint32_t row) {
        // Samples the centre of a pixel, which keeps x and y below 1 and off the borders between
        // pieces: column 127 is still glass, column 128 is black.
        return car_parts((static_cast<float>(column) + 0.5f) / width, (static_cast<float>(row) + 0.5f) / height,
                         face_of_car, back_of_car);
    });
}

}  // namespace

const std::vector<BodyShape>& car_bodies() {
    // Copied at the first call, so that call must not come from a static initialiser that may run
    // before the two shapes are built. The muscle car comes first.
    static const std::vector<BodyShape> both = {muscle_body, coupe_body};
    return both;
}

void add_car_looks(Game& game) {
    auto& resident = game.archives[resident_archive];
    const auto add = [&](const std::string& path, Bytes contents) {
        resident.push_back({path, std::move(contents), Packing::lzss});
    };
    struct Car {
        const BodyShape& body;
        Panel face, back;
    };
    for (const auto& [body, face_of_car, back_of_car] :
         {Car{muscle_body, muscle_face, muscle_back}, {coupe_body, coupe_face, coupe_back}}) {
        // Both the folder and the start of each file name; the endings below make eight files for
        // each car.
        const std::string folder = "vehicles/bodies/" + body.frame.name + "/" + body.frame.name;
        add(folder + "_high.model", models::write(body_model(body)));
        add(folder + ".deform", models::deform_points(deform_points(body)));
        // Both axles get the same models, since a CarFrame has one wheel size for the whole car.
        for (const char* axle : {"_fw_", "_bw_"}) {
            add(folder + axle + "high.model",
                models::write(wheels::model(body.frame.wheel_radius, body.frame.wheel_half_width, 20)));
            add(folder + axle + "low.model",
                models::write(wheels::model(body.frame.wheel_radius, body.frame.wheel_half_width, 12)));
        }
        // BC3 keeps the alpha that car_parts writes. It packs blocks of 4 by 4 pixels, and the
        // borders between pieces lie on multiples of 4, so no block mixes two pieces at full size.
        add(folder + ".textures",
            textures::container({texture("car_parts", car_parts_of(face_of_car, back_of_car), Pixels::bc3)}));
        add(folder + "_whls.textures", wheels::textures());
    }
}

}  // namespace demo
