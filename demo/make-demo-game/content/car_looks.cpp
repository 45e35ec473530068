#include <algorithm>
#include <cmath>

#include "make-demo-game/content/cars.hpp"
#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/materials.hpp"
#include "make-demo-game/content/paint.hpp"
#include "make-demo-game/content/shapes.hpp"
#include "make-demo-game/content/wheels.hpp"
#include "writers/models.hpp"

// The cars' bodies. A body stands on the ground with its nose along z; x is to the driver's left.
namespace demo {

namespace {

// The outline of a body across the car. The body runs straight from one to the next.
struct Rib {
    float z;
    float half_width;
    float shoulder;  // where the side turns into the top
    float top;
};

// The glasshouse on the body: from the foot of the windscreen over the roof to the foot of the rear window.
struct Cabin {
    float screen_foot, roof_front, roof_rear, window_foot;  // z
    float foot_half_width, roof_half_width;
    float roof;  // m above the ground
};

struct BodyShape {
    const CarFrame& frame;
    std::vector<Rib> ribs;  // from the tail to the nose
    float sill;
    float tail_edge;  // the lower edge of the tail: high enough to show the tyres to who drives behind
    Cabin cabin;
    float wing;  // how high above the tail; 0 for none
};

const BodyShape bodies[] = {
    {.frame = muscle_car,
     .ribs = {{-1.9f, 0.84f, 0.76f, 0.86f},
              {-1.78f, 0.9f, 0.81f, 0.91f},
              {-1.4f, 0.95f, 0.8f, 0.91f},
              {-0.9f, 0.92f, 0.78f, 0.88f},
              {0.6f, 0.92f, 0.75f, 0.86f},
              {1.3f, 0.94f, 0.79f, 0.85f},
              {2, 0.9f, 0.68f, 0.76f},
              {2.2f, 0.8f, 0.6f, 0.68f}},
     .sill = 0.24f,
     .tail_edge = 0.5f,
     .cabin = {0.62f, -0.05f, -0.7f, -1.45f, 0.76f, 0.56f, 1.27f},
     .wing = 0},
    {.frame = coupe,
     .ribs = {{-1.76f, 0.84f, 0.74f, 0.82f},
              {-1.62f, 0.9f, 0.78f, 0.86f},
              {-1.2f, 0.94f, 0.78f, 0.88f},
              {-0.5f, 0.88f, 0.7f, 0.82f},
              {0.7f, 0.88f, 0.66f, 0.76f},
              {1.25f, 0.92f, 0.74f, 0.78f},
              {1.8f, 0.86f, 0.54f, 0.6f},
              {2.05f, 0.72f, 0.42f, 0.46f}},
     .sill = 0.19f,
     .tail_edge = 0.48f,
     .cabin = {0.95f, 0.2f, -0.35f, -1.35f, 0.74f, 0.54f, 1.13f},
     .wing = 0.22f},
};

Rib rib_at(const BodyShape& body, float z) {
    const auto next = std::ranges::find_if(body.ribs, [z](const Rib& rib) { return rib.z >= z; });
    if (next == body.ribs.begin()) return body.ribs.front();
    if (next == body.ribs.end()) return body.ribs.back();
    const Rib &from = *std::prev(next), &to = *next;
    const float share = (z - from.z) / (to.z - from.z);
    return {z, std::lerp(from.half_width, to.half_width, share), std::lerp(from.shoulder, to.shoulder, share),
            std::lerp(from.top, to.top, share)};
}

// The body rises behind the rear axle.
float underside(const BodyShape& body, float z) {
    const float behind = (body.frame.rear_axle - z) / (body.frame.rear_axle - body.ribs.front().z);
    return std::lerp(body.sill, body.tail_edge, std::max(0.f, behind));
}

// The sides end higher over the wheels.
float lower_edge(const BodyShape& body, float z) {
    constexpr float gap = 0.05f;  // m around the tyre
    const float radius = body.frame.wheel_radius + gap;
    float edge = underside(body, z);
    for (const float axle : {body.frame.front_axle, body.frame.rear_axle}) {
        const float off = z - axle;
        if (std::abs(off) < radius)
            edge = std::max(edge, body.frame.wheel_radius + std::sqrt(radius * radius - off * off));
    }
    return edge;
}

// The livery shows the car unrolled: the nose on its upper edge, the left side in the left quarter with the sill at the
// edge, the top in the middle half, and the right side in the right quarter.
std::array<float, 2> on_livery(const BodyShape& body, const Point& point) {
    const auto& [x, y, z] = point;
    const Rib rib = rib_at(body, z);
    const float front = body.ribs.back().z, rear = body.ribs.front().z;
    const float down = std::clamp((rib.shoulder - y) / (rib.shoulder - body.sill), 0.f, 1.f);
    const float out = std::clamp(std::abs(x) / rib.half_width, 0.f, 1.f);
    const float from_middle = 0.25f * (down > 0 ? 1 + down : out);
    return {x > 0 ? 0.5f - from_middle : 0.5f + from_middle, 0.01f + 0.98f * (front - z) / (front - rear)};
}

// The places in the texture "car_parts": pieces of an eighth by a quarter or more.
struct Piece {
    float left, top, width, height;
};
constexpr Piece glass = {0, 0, 0.25f, 0.25f}, black = {0.25f, 0, 0.25f, 0.25f};
constexpr Piece face = {0, 0.25f, 1, 0.375f}, back = {0, 0.625f, 1, 0.375f};

std::vector<float> stations(const BodyShape& body) {
    constexpr float step = 0.075f;  // m: fine enough for the arches
    std::vector<float> result;
    const float rear = body.ribs.front().z, front = body.ribs.back().z;
    const float count = std::round((front - rear) / step);
    for (float i = 0; i <= count; ++i) result.push_back(std::lerp(rear, front, i / count));
    return result;
}

void add_shell(ModelPart& paint, const BodyShape& body) {
    Rows right, top, left;
    for (const float z : stations(body)) {
        const Rib rib = rib_at(body, z);
        const float low = std::min(lower_edge(body, z), rib.shoulder - 0.02f);
        const float bulge = std::lerp(low, rib.shoulder, 0.55f), waist = 0.96f * rib.half_width;
        const Point sill = {waist, low, z}, belly = {rib.half_width, bulge, z}, shoulder = {waist, rib.shoulder, z};
        const Point edge = {0.86f * rib.half_width, rib.top - 0.015f, z}, ridge = {0, rib.top + 0.02f, z};
        const auto mirrored = [](const Point& point) -> Point { return {-point[0], point[1], point[2]}; };
        right.push_back({mirrored(sill), mirrored(belly), mirrored(shoulder)});
        top.push_back({mirrored(shoulder), mirrored(edge), ridge, edge, shoulder});
        left.push_back({shoulder, belly, sill});
    }
    const auto texture = [&](const Point& point) { return on_livery(body, point); };
    for (const Rows* rows : {&right, &top, &left}) add_skin(paint, *rows, texture);
}

// A window lies just outside the painted pane and leaves a rim of it.
void add_window(ModelPart& parts, const std::array<Point, 4>& pane) {
    constexpr float size = 0.88f, off = 0.02f;
    const Point middle = 0.25f * (pane[0] + pane[1] + pane[2] + pane[3]);
    const Point front = cross(pane[1] - pane[0], pane[3] - pane[0]);
    const Point normal = (1 / length(front)) * front;
    const auto first = static_cast<std::uint16_t>(parts.vertices.size());
    constexpr std::array<float, 2> places[] = {{0, 1}, {0, 0}, {1, 0}, {1, 1}};
    for (std::size_t i = 0; i < 4; ++i) {
        const auto [x, y] = places[i];
        parts.vertices.push_back(
            {middle + size * (pane[i] - middle) + off * normal,
             normal,
             {glass.left + glass.width * (0.1f + 0.8f * x), glass.top + glass.height * (0.1f + 0.8f * y)}});
    }
    for (const int corner : {0, 1, 2, 0, 2, 3}) parts.indices.push_back(static_cast<std::uint16_t>(first + corner));
}

void add_cabin(ModelPart& paint, ModelPart& parts, const BodyShape& body) {
    const Cabin& cabin = body.cabin;
    const auto foot = [&](float z) -> Point { return {cabin.foot_half_width, rib_at(body, z).top - 0.03f, z}; };
    const auto roof = [&](float z) -> Point { return {cabin.roof_half_width, cabin.roof, z}; };
    const auto right = [](const Point& point) -> Point { return {-point[0], point[1], point[2]}; };
    const Point rear = foot(cabin.window_foot), front = foot(cabin.screen_foot);
    const Point roof_rear = roof(cabin.roof_rear), roof_front = roof(cabin.roof_front);
    const auto texture = [&](const Point& point) { return on_livery(body, {point[0], 9, point[2]}); };

    // Rear window, roof and windscreen, then the two sides; each with edges of its own.
    const Point ridge_rear = {0, cabin.roof + 0.025f, cabin.roof_rear},
                ridge_front = {0, cabin.roof + 0.025f, cabin.roof_front};
    add_skin(paint, {{right(rear), rear}, {right(roof_rear), roof_rear}}, texture);
    add_skin(paint, {{right(roof_rear), ridge_rear, roof_rear}, {right(roof_front), ridge_front, roof_front}}, texture);
    add_skin(paint, {{right(roof_front), roof_front}, {right(front), front}}, texture);
    // A side runs from its foot up on the right, and down on the left.
    const Point below_rear = foot(cabin.roof_rear), below_front = foot(cabin.roof_front);
    const Rows left_side = {{rear, rear}, {roof_rear, below_rear}, {roof_front, below_front}, {front, front}};
    Rows right_side;
    for (const auto& row : left_side) right_side.push_back({right(row[1]), right(row[0])});
    add_skin(paint, left_side, texture);
    add_skin(paint, right_side, texture);

    add_window(parts, {right(rear), right(roof_rear), roof_rear, rear});
    add_window(parts, {right(roof_front), right(front), front, roof_front});
    const Point quarter_rear = 0.35f * below_rear + 0.65f * rear;
    const Point quarter_front = 0.3f * below_front + 0.7f * front;
    add_window(parts, {quarter_rear, roof_rear, roof_front, quarter_front});
    add_window(parts, {right(quarter_front), right(roof_front), right(roof_rear), right(quarter_rear)});
}

// An upright piece of the texture at the nose or the tail, as wide as both sides of the car.
void add_panel(ModelPart& parts, const Piece& piece, const Point& middle, float half_width, float half_height,
               bool is_nose) {
    const std::size_t first = parts.vertices.size();
    add_wall(parts, middle - Point{0, half_height, 0}, {0, 0, is_nose ? 1.f : -1.f}, half_width, 2 * half_height);
    for (std::size_t i = first; i < parts.vertices.size(); ++i) {
        auto& [x, y] = parts.vertices[i].texture;
        x = piece.left + piece.width * x;
        y = piece.top + piece.height * (0.02f + 0.96f * (y + 1));
    }
}

// Closes the body at its nose or tail, with lamps and a bumper.
void add_end(ModelPart& paint, ModelPart& parts, const BodyShape& body, bool is_nose) {
    const Rib& rib = is_nose ? body.ribs.back() : body.ribs.front();
    const float waist = 0.96f * rib.half_width, sign = is_nose ? 1.f : -1.f;
    const float low = is_nose ? body.sill : body.tail_edge;
    const float levels[][2] = {{waist, low},
                               {rib.half_width, std::lerp(low, rib.shoulder, 0.55f)},
                               {waist, rib.shoulder},
                               {0.86f * rib.half_width, rib.top - 0.015f},
                               {0, rib.top + 0.02f}};
    Rows rows;
    for (const auto& [half_width, y] : levels) rows.push_back({{-half_width, y, rib.z}, {half_width, y, rib.z}});
    if (is_nose) std::ranges::reverse(rows);
    // The top's livery runs on down the end.
    add_skin(paint, rows, [&](const Point& point) { return on_livery(body, {point[0], 9, point[2]}); });

    // The tail has its lamps where the nose has them, and no room for a bumper below.
    const float height = rib.shoulder - body.sill, off = 0.012f;
    add_panel(parts, is_nose ? face : back, {0, body.sill + 0.73f * height, rib.z + sign * off}, 0.9f * waist,
              0.19f * height, is_nose);
    if (is_nose) add_panel(parts, black, {0, low + 0.12f * height, rib.z + off}, 0.98f * waist, 0.13f * height, true);
}

// Dark inside walls just below the skin, so that nobody looks through the car over its wheels.
void add_inside(ModelPart& parts, const BodyShape& body) {
    const float inside = body.frame.half_track - body.frame.wheel_half_width - 0.04f;
    Rows rows;
    for (const float z : stations(body)) {
        const float low = underside(body, z);
        const float high = rib_at(body, z).shoulder - 0.01f;
        const float out = 0.93f * rib_at(body, z).half_width;
        rows.push_back({{-inside, low, z},
                        {-inside, high, z},
                        {-out, high, z},
                        {-out, high + 0.005f, z},
                        {out, high + 0.005f, z},
                        {out, high, z},
                        {inside, high, z},
                        {inside, low, z}});
    }
    // Seen from below, the roofs of the wheel arches are fronts, too.
    add_skin(parts, rows, [](const Point&) -> std::array<float, 2> {
        return {black.left + black.width / 2, black.height / 2};
    });
    // From behind one sees the end of the floor between the tyres.
    const float half_height = body.frame.wheel_radius - body.sill / 2;
    add_panel(parts, black, {0, body.sill + half_height, body.frame.rear_axle}, inside, half_height, false);
}

void add_wing(ModelPart& paint, const BodyShape& body) {
    if (body.wing == 0) return;
    const Rib& tail = body.ribs[1];
    const float height = tail.top + body.wing;
    const std::size_t first = paint.vertices.size();
    paint.box({0, height, tail.z}, {0.82f, 0.018f, 0.15f});
    for (const float side : {-0.55f, 0.55f})
        paint.box({side, height - body.wing / 2, tail.z}, {0.015f, body.wing / 2, 0.08f});
    for (std::size_t i = first; i < paint.vertices.size(); ++i)
        paint.vertices[i].texture = on_livery(body, paint.vertices[i].position);
}

std::vector<ModelPart> body_model(const BodyShape& body) {
    ModelPart paint = part_in("paint"), parts = part_in("car_parts");
    add_shell(paint, body);
    add_cabin(paint, parts, body);
    add_wing(paint, body);
    add_end(paint, parts, body, true);
    add_end(paint, parts, body, false);
    add_inside(parts, body);
    return {paint, parts};
}

// All over the skin: where a hit may push it in.
Bytes deform_points(const BodyShape& body) {
    std::vector<std::array<float, 4>> points;
    for (const Rib& rib : body.ribs) {
        for (const float side : {-1.f, 0.f, 1.f})
            points.push_back({side * rib.half_width, side == 0 ? rib.top : rib.shoulder, rib.z, 1});
    }
    return models::deform_points(points);
}

// ---- Textures

Shade car_parts(float x, float y) {
    if (y < 0.25f) {
        if (x < 0.25f) return mix({0.2f, 0.25f, 0.3f}, {0.05f, 0.06f, 0.08f}, std::clamp(4 * y + x, 0.f, 1.f));
        return {0.03f, 0.03f, 0.035f};
    }
    const bool is_face = y < 0.625f;
    const float down = (y - (is_face ? 0.25f : 0.625f)) / 0.375f, out = std::abs(x - 0.5f) * 2;
    if (down < 0.08f || down > 0.92f || out > 0.97f) return {0.3f, 0.3f, 0.32f};
    const bool is_plate = out < 0.2f && down > 0.3f && down < 0.85f;
    if (is_face) {
        const float lamp = std::hypot((out - 0.83f) / 0.13f, (down - 0.5f) / 0.4f);
        if (lamp < 1) return mix({1, 0.98f, 0.92f}, {0.7f, 0.72f, 0.75f}, lamp);
        return std::fmod(std::floor(down * 12), 2.f) == 0 ? Shade{0.4f, 0.41f, 0.43f} : Shade{0.04f, 0.04f, 0.05f};
    }
    if (is_plate) return {0.88f, 0.86f, 0.78f};
    if (out > 0.5f && std::abs(out - 0.66f) > 0.015f)
        return out < 0.6f ? Shade{0.9f, 0.5f, 0.1f} : Shade{0.75f, 0.05f, 0.04f};
    return {0.07f, 0.07f, 0.08f};
}

}  // namespace

void add_car_looks(Game& game) {
    auto& resident = game.archives[resident_archive];
    const auto add = [&](const std::string& path, Bytes contents) {
        resident.push_back({path, std::move(contents), Packing::lzss});
    };
    for (const BodyShape& body : bodies) {
        const std::string folder = "vehicles/bodies/" + body.frame.name + "/" + body.frame.name;
        add(folder + "_high.model", models::write(body_model(body)));
        add(folder + ".deform", deform_points(body));
        for (const char* axle : {"_fw_", "_bw_"}) {
            add(folder + axle + "high.model",
                models::write(wheels::model(body.frame.wheel_radius, body.frame.wheel_half_width, 20)));
            add(folder + axle + "low.model",
                models::write(wheels::model(body.frame.wheel_radius, body.frame.wheel_half_width, 10)));
        }
        add(folder + ".textures", textures::container({texture("car_parts", paint(128, 128, car_parts))}));
        add(folder + "_whls.textures", wheels::textures());
    }
}

}  // namespace demo
