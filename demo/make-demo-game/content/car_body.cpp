/*
 * Turns a BodyShape into the meshes of a car: paint, other parts and a shadow. The shape's curves
 * give cross-sections at chosen places along z, and these become rows of points that add_skin
 * joins into surfaces. The skin is first built with straight ends and then bowed, and what lies on
 * nose or tail goes through the same bending, so that it stays on the surface. The builders append
 * to parts that body_model hands round, and some go back over the vertices they have just added.
 * Here x is sideways with the left side positive, y is up and z is ahead.
 */
#include "make-demo-game/content/car_body.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "make-demo-game/content/materials.hpp"
#include "make-demo-game/content/shapes.hpp"
#include "writers/functions.hpp"

namespace demo {

namespace {

constexpr float pi = std::numbers::pi_v<float>;
// The skin ends this far beyond the nose's and the tail's own z. The livery, the floor and
// whatever lies on the ends reckon with the same length.
constexpr float roundness = 0.07f;  // m, of the edges of nose and tail

// Rises from 0 to 1 with no slope at either end, and stays there for shares outside that range. A
// share of 0.25 gives 0.0625 * 2.5 = 0.156. Callers rely on the clamping to leave points alone
// before a transition begins.
float smooth(float share) {
    share = std::clamp(share, 0.f, 1.f);
    return share * share * (3 - 2 * share);
}

float squared(float value) {
    return value * value;
}

Point mirrored(const Point& point) {
    return {-point[0], point[1], point[2]};
}

// ---- The skin: cross-sections from the right sill over the top to the left one

float arch_radius(const BodyShape& body) {
    constexpr float gap = 0.045f;  // m around the tyre
    return body.frame.wheel_radius + gap;
}

// How far the wheels' tubs reach in, from the middle.
float tub_inside(const BodyShape& body) {
    // The tubs end 6 cm further in than the inner face of the tyre.
    return body.frame.half_track - body.frame.wheel_half_width - 0.06f;
}

// The sides end higher over the wheels.
float lower_edge(const BodyShape& body, float z) {
    const float radius = arch_radius(body);
    for (const float axle : {body.frame.front_axle, body.frame.rear_axle}) {
        const float off = z - axle;
        // A half circle round the wheel's centre. At its ends the edge is as high as that centre,
        // not as the sill, so it jumps there. The stations are set closely on both sides of that
        // jump.
        if (std::abs(off) <= radius) return body.frame.wheel_radius + std::sqrt(radius * radius - off * off);
    }
    return body.sill.at(z);
}

// The lips of the arches stand out from the sides.
float flare(const BodyShape& body, float y, float z) {
    constexpr float width = 0.16f, most = 0.022f;  // m
    // Takes for granted that the front axle lies ahead of z = 0 and the rear one behind it.
    const float axle = z > 0 ? body.frame.front_axle : body.frame.rear_axle;
    // The distance from the arch's edge, negative inside it. The flare is full at the edge, 11 mm
    // at 8 cm from it, and gone at 16 cm.
    const float off = std::hypot(z - axle, y - body.frame.wheel_radius) - arch_radius(body);
    return most * smooth(1 - off / width);
}

// Gives 25 points whatever z is: 13 from the right sill to the middle and 12 mirrored. Rows can be
// joined point by point because of this, and other code finds the middle at half the size and the
// left lip at the back.
std::vector<Point> section(const BodyShape& body, float z) {
    // How far out and how far up the points lie: on the side, round the shoulder, and on to the middle.
    using Places = std::initializer_list<std::array<float, 2>>;
    // The first point lies further in than the second and a little higher, so the lower edge is
    // folded inwards. The tubs start from that inner lip.
    const Places side = {{0.925f, 0.01f}, {0.955f, 0},     {0.975f, 0.03f}, {0.99f, 0.12f},
                         {1, 0.42f},      {0.997f, 0.75f}, {0.975f, 1}};
    const Places shoulder = {{0.945f, 0.5f}, {0.885f, 0.87f}, {0.8f, 1}};
    const Places top = {{0.55f, 0.45f}, {0.28f, 0.86f}, {0, 1}};
    const float half_width = body.half_width.at(z);
    std::vector<Point> points;
    const auto add = [&](const Places& places, float from, float to) {
        for (const auto& [out, up] : places) {
            const float y = std::lerp(from, to, up);
            points.push_back({-out * half_width - flare(body, y, z), y, z});
        }
    };
    add(side, lower_edge(body, z), body.shoulder.at(z));
    add(shoulder, body.shoulder.at(z), body.fender.at(z));
    add(top, body.fender.at(z), body.ridge.at(z));
    // The flare looks at y and z alone and could push even the middle point aside. It has to lie
    // on the axis, since it is the one point that is not mirrored.
    points.back()[0] = 0;
    for (std::size_t i = points.size() - 1; i-- > 0;) points.push_back(mirrored(points[i]));
    return points;
}

// Noses and tails are bowed, and lean. That begins behind the wheels.
Point bent(const BodyShape& body, const Point& point) {
    const auto& [x, y, z] = point;
    const bool is_nose = z > 0;
    const End& end = is_nose ? body.nose : body.tail;
    const float from = is_nose ? body.frame.front_axle + 0.45f : body.frame.rear_axle - 0.45f;
    // Measured against the width at the very end, not at this z, so that points with the same x
    // and y are pushed back by the same bow once the shift is full.
    const float out = x / body.half_width.at(end.z);
    // The shift grows from nothing, 0.45 m beyond the axle, to its full size at the end. The bow
    // draws the sides towards the car's middle. The lean does so for points above 0.5 m and pushes
    // lower ones outwards. As x and y stay as they are, textures and fittings can still be
    // measured by them.
    const float back = smooth((z - from) / (end.z - from)) * (end.bow * out * out + end.lean * (y - 0.5f));
    return {x, y, is_nose ? z - back : z + back};
}

// The last section, drawn in more and more until it faces ahead or back.
std::vector<Point> rounded(const BodyShape& body, const End& end, float turn) {
    std::vector<Point> points = section(body, end.z);
    // A quarter circle: at a turn of 30 degrees the section is 9 mm smaller on its sides and 35 mm
    // further out, at 90 degrees 70 mm of both.
    const float in = roundness * (1 - cos(turn)), half_height = (points[points.size() / 2][1] - points[0][1]) / 2;
    const float middle = points[0][1] + half_height;
    for (auto& [x, y, z] : points) {
        x *= 1 - in / body.half_width.at(end.z);
        // Moves the top down and the bottom up by the same length as the widest points move in.
        // Heights between them move in proportion.
        y = std::lerp(y, middle, in / half_height);
        z += std::copysign(roundness * sin(turn), end.z);
    }
    return points;
}

// Close together over the wheels, where the edge is round.
std::vector<float> stations(const BodyShape& body) {
    constexpr float step = 0.12f, steps_of_arch = 10;
    std::vector<float> result;
    const float length = body.nose.z - body.tail.z, count = std::round(length / step);
    const float radius = arch_radius(body);
    const auto is_on_arch = [&](float z) {
        return std::min(std::abs(z - body.frame.front_axle), std::abs(z - body.frame.rear_axle)) < radius + 0.03f;
    };
    for (float i = 0; i <= count; ++i) {
        const float z = body.tail.z + length * i / count;
        // Even places near an arch are dropped, since the arch brings its own and both together
        // would give slivers.
        if (!is_on_arch(z)) result.push_back(z);
    }
    for (const float axle : {body.frame.front_axle, body.frame.rear_axle}) {
        // Even angles, not even distances, so that places crowd where the edge is steep. The
        // factor keeps the outermost ones inside the arch in spite of rounding.
        for (float i = 0; i <= steps_of_arch; ++i)
            result.push_back(axle + 0.9999f * radius * cos(pi * i / steps_of_arch));
        // Just outside the arch, where the lower edge is back at the sill. The jump between the
        // two heights thus takes about a millimetre of length.
        for (const float side : {-1.f, 1.f}) result.push_back(axle + side * (radius + 0.001f));
    }
    std::ranges::sort(result);
    return result;
}

// The livery shows the car unrolled: the nose on its upper edge, the left side in the left quarter with the sill at the
// edge, the top in the middle half, and the right side in the right quarter.
std::array<float, 2> on_livery(const BodyShape& body, const Point& point) {
    const auto& [x, y, z] = point;
    const float shoulder = body.shoulder.at(z), front = body.nose.z + roundness, rear = body.tail.z - roundness;
    const float out = std::clamp(std::abs(x) / body.half_width.at(z), 0.f, 1.f);
    // Points further out than this belong to the side, unless they lie above the shoulder. There
    // `down` is 0 and they count as top.
    const bool is_side = out > 0.91f;
    const float down = is_side ? std::clamp((shoulder - y) / (shoulder - 0.2f), 0.f, 1.f) : 0;
    // From 0 to 0.25 across the top, and from 0.25 to 0.5 down the side. A point on the left side,
    // halfway between the shoulder and 0.2 m, has `down` 0.5, so 0.375 from the middle, and lands
    // at 0.125.
    const float from_middle = 0.25f * (down > 0 ? 1 + down : out);
    return {x > 0 ? 0.5f - from_middle : 0.5f + from_middle, 0.01f + 0.98f * (front - z) / (front - rear)};
}

// The top's livery runs on down whatever stands on the car or closes its ends.
TextureAt from_above(const BodyShape& body) {
    // Holds a reference to the body, so the result must not outlive it. The great height puts the
    // point above any shoulder, and so it is looked up as part of the top.
    return [&body](const Point& point) {
        constexpr float above = 9;  // m
        return on_livery(body, {point[0], above, point[2]});
    };
}

// A shadow needs fewer points. It is cast from just below the skin, so that none falls on the skin itself.
void add_shadow(ModelPart& shadow, const Rows& rows) {
    Rows fewer;
    // Takes every second row, and the last one too, so that the shadow reaches both ends: of 6
    // rows it takes 0, 2, 4 and 5. The points of a row are thinned in the same way.
    for (std::size_t row = 0; row < rows.size(); row += row + 2 == rows.size() ? 1 : 2) {
        std::vector<Point>& points = fewer.emplace_back();
        for (std::size_t i = 0; i < rows[row].size(); i += i + 2 == rows[row].size() ? 1 : 2) {
            const auto& [x, y, z] = rows[row][i];
            points.push_back({0.985f * x, y - 0.012f, z});
        }
    }
    add_skin(shadow, fewer, [](const Point&) -> std::array<float, 2> { return {0, 0}; });
}

void add_shell(ModelPart& paint, ModelPart& shadow, const BodyShape& body) {
    constexpr float steps = 3;  // of the round edges
    Rows rows;
    // From the tail's closing edge forwards, so that the rows run from back to front throughout. A
    // turn of 0 is left out on both ends, as the stations already hold that section.
    for (float i = steps; i > 0; --i) rows.push_back(rounded(body, body.tail, pi / 2 * i / steps));
    for (const float z : stations(body)) rows.push_back(section(body, z));
    for (float i = 1; i <= steps; ++i) rows.push_back(rounded(body, body.nose, pi / 2 * i / steps));
    for (auto& row : rows) {
        for (Point& point : row) point = bent(body, point);
    }
    add_skin(paint, rows, [&](const Point& point) { return on_livery(body, point); });
    add_shadow(shadow, rows);

    // Nose and tail are closed from side to side.
    for (const bool is_nose : {true, false}) {
        const std::vector<Point>& rim = is_nose ? rows.back() : rows.front();
        Rows strips;
        const float end = is_nose ? body.nose.z + roundness : body.tail.z - roundness;
        // Half the rim is enough, from the sill to the middle, because a strip spans both sides at
        // one height. Its outer points are bent from the same place as the rim's and meet it
        // without a gap. The points between them follow the bow.
        for (std::size_t i = 0; i <= rim.size() / 2; ++i) {
            std::vector<Point>& strip = strips.emplace_back();
            // Nose and tail run in opposite directions across the car, so that both caps face
            // outwards.
            const float side = is_nose ? -rim[i][0] : rim[i][0];
            for (const float out : {1.f, 0.5f, 0.f, -0.5f, -1.f})
                strip.push_back(bent(body, {out * side, rim[i][1], end}));
        }
        add_skin(paint, strips, from_above(body));
    }
}

// ---- What is not paint

// A place of one colour. It moves a little with the point: software renderers see nothing where a texture stands still.
TextureAt in(const Piece& piece) {
    return [piece](const Point& point) -> std::array<float, 2> {
        // Stays within the piece for z between -5 and 5 m and y between -2.5 and 2.5 m. Beyond
        // that it would run into the neighbouring one.
        return {piece.left + piece.width * (0.5f + 0.1f * point[2]),
                piece.top + piece.height * (0.5f + 0.2f * point[1])};
    };
}

// Recolours everything from `first_vertex` to the end. Take the count before adding the shapes,
// and call this before anything of another colour follows.
void make_black(ModelPart& parts, std::size_t first_vertex) {
    for (std::size_t i = first_vertex; i < parts.vertices.size(); ++i)
        parts.vertices[i].texture = in(black)(parts.vertices[i].position);
}

// A place on the nose or the tail, round its corners, or so far out from it.
Point on_end(const BodyShape& body, const End& end, float x, float y, float out) {
    // How far x reaches into the rounded corner. In the flat middle it is 0 and the surface stands
    // 70 mm beyond the end. Halfway into the corner it is 35 mm, and the surface stands 61 mm out.
    const float round = std::clamp(std::abs(x) - body.half_width.at(end.z) + roundness, 0.f, roundness);
    return bent(body, {x, y, end.z + std::copysign(std::sqrt(roundness * roundness - round * round) + out, end.z)});
}

// Rows across the nose or the tail, from below. `place` says how high each is and how far out, for a share of the
// width.
template <typename Place>
Rows across(const BodyShape& body, const End& end, float half_width, int rows, Place place) {
    constexpr int columns = 12;
    Rows result(static_cast<std::size_t>(rows));
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column <= columns; ++column) {
            const float share = 1 - 2 * static_cast<float>(column) / columns;
            // Needs at least two rows, or this divides by zero. The share across runs from 1 to
            // -1, and its sign is that of x on the nose and the opposite on the tail.
            const auto [y, out] = place(static_cast<float>(row) / static_cast<float>(rows - 1), share);
            result[static_cast<std::size_t>(row)].push_back(
                on_end(body, end, std::copysign(half_width, end.z) * share, y, out));
        }
    }
    return result;
}

void add_panel(ModelPart& parts, const BodyShape& body, const End& end, const Piece& piece,
               const std::array<float, 3>& size) {
    const auto [middle, half_height, half_width] = size;
    const Rows rows = across(body, end, half_width, 2, [&](float up, float) {
        // 6 mm off the skin, so that the panel does not lie in the same surface as the paint.
        return std::pair{middle + half_height * (2 * up - 1), 0.006f};
    });
    add_skin(parts, rows, [&](const Point& point) -> std::array<float, 2> {
        return {piece.left + piece.width * (0.5f + 0.49f * point[0] / half_width),
                piece.top + piece.height * (0.5f - 0.48f * (point[1] - middle) / half_height)};
    });
}

void add_bar(ModelPart& part, const BodyShape& body, const End& end, const Bar& bar, const TextureAt& texture) {
    const Rows rows = across(body, end, bar.half_width, 7, [&](float up, float share) {
        // The rows go round a half circle from the bar's lower edge to its upper one. `ends` stays
        // near 1 over most of the width (0.996 halfway out), is 0.77 at five sixths, and falls to
        // 0 at the tips, where the bar closes on the surface.
        const float turn = pi * (up - 0.5f), ends = 1 - pow(std::abs(share), 8.f);
        return std::pair{bar.y + bar.half_height * sin(turn) * ends, bar.depth * cos(turn) * ends};
    });
    add_skin(part, rows, texture);
}

// Lamps lie in the surface, with a rim around them.
void add_lamps(ModelPart& parts, const BodyShape& body, const End& end, const std::vector<CarLamp>& lamps,
               const Piece& piece) {
    const Point ahead = {0, 0, std::copysign(1.f, end.z)};
    for (const CarLamp& lamp : lamps) {
        for (const float side : {-lamp.x, lamp.x}) {
            // Makes a round lamp of radius 1 at the origin, then lays it on the car: x and y are
            // scaled to the lamp's size, and z becomes the distance from the surface. Textures are
            // chosen before the move, so they see the unit shape.
            const auto add = [&](const std::vector<Ring>& rings, const TextureAt& texture) {
                const std::size_t first = parts.vertices.size();
                add_turned(parts, {0, 0, 0}, ahead, rings, 14, texture);
                for (std::size_t i = first; i < parts.vertices.size(); ++i) {
                    const auto [x, y, out] = parts.vertices[i].position;
                    parts.vertices[i].position =
                        on_end(body, end, side + lamp.half_width * x, lamp.y + lamp.half_height * y, std::abs(out));
                }
            };
            add({{1.25f, 0}, {1.2f, 0.014f}, {1, 0.016f}, {0.97f, 0.006f}}, in(chrome));
            // The glass begins a little outside the inner edge of the rim and higher, so no gap
            // shows between them.
            add({{0.98f, 0.008f}, {0.6f, 0.014f}, {0, 0.017f}}, [&](const Point& point) -> std::array<float, 2> {
                return {piece.left + piece.width * (0.5f + 0.45f * point[0]),
                        piece.top + piece.height * (0.5f - 0.45f * point[1])};
            });
        }
    }
}

// A dark tub around a wheel, from the lip of its arch inwards.
void add_tub(ModelPart& parts, const BodyShape& body, float axle, float side) {
    constexpr float steps = 10;  // as many as the skin has there
    const float radius = arch_radius(body);
    const float inside = side * tub_inside(body);
    Rows rows(3);
    // One step more at either end repeats the arch's first and last place, but at the height of
    // the sill. So the tub's walls go straight down below the arch.
    for (float i = -1; i <= steps + 1; ++i) {
        const bool is_foot = i < 0 || i > steps;
        // The same places as the skin's stations, so the tub meets its edge. The sign reverses the
        // order for the other side, which keeps the dark face towards the wheel. Nothing is bent
        // here, as bending begins 0.45 m from the axle and the arch has to stay within that.
        const float z = axle + side * 0.9999f * radius * cos(pi * std::clamp(i / steps, 0.f, 1.f));
        const Point lip = section(body, z).back();
        const float y = is_foot ? body.sill.at(z) : lip[1];
        rows[0].push_back({side * lip[0], y, z});
        rows[1].push_back({inside, y, z});
        // One point for the whole row: the inner wall is a fan around it.
        rows[2].push_back({inside, body.sill.at(axle), axle});
    }
    add_skin(parts, rows, in(black));
}

// It leaves out the wheels.
void add_floor(ModelPart& parts, const BodyShape& body) {
    std::vector<float> places = stations(body);
    places.front() -= roundness;
    places.back() += roundness;
    Rows rows;
    for (const float z : places) {
        // Inside an arch the lower edge is higher than the sill. There the floor draws in to the
        // tubs' inner walls.
        const bool is_at_wheels = lower_edge(body, z) > body.sill.at(z);
        const float half_width = is_at_wheels ? tub_inside(body) : 0.87f * body.half_width.at(z);
        const float y = body.sill.at(z) + 0.02f;
        rows.push_back({bent(body, {half_width, y, z}), bent(body, {-half_width, y, z})});
    }
    add_skin(parts, rows, in(black));
}

// ---- The cabin

// Columns of the cabin's sections, from either side: the side window, its frame, three for the rail and the pillars,
// the frame of the screens, and the screens with the roof between them.
constexpr std::size_t side_frame = 1, screen_frame = 5, cabin_columns = 18;
// The width of a window's frame along z, outside the opening. The stations and the choice of
// finish must use the same width, or the borders between finishes would not fall on sections.
constexpr float frame = 0.016f;  // m

// Gives 19 points, the borders of the 18 columns above. Change the points and the column numbers
// together.
std::vector<Point> cabin_section(const BodyShape& body, float z) {
    const Cabin& cabin = body.cabin;
    // Where the roof comes down to the shoulder, a millimetre is left so that the section keeps
    // some height.
    const float foot = body.shoulder.at(z), roof = std::max(cabin.roof.at(z), foot + 0.001f);
    // The roof's height between the screens. Widths are measured against it, not against the roof
    // at this z, so the sides keep one slope while the screens come down.
    const float highest = cabin.roof.at((cabin.screens.front().to + cabin.screens.back().from) / 2);
    const auto half_width = [&](float y) {
        return std::lerp(cabin.foot_half_width, cabin.roof_half_width, (y - foot) / (highest - foot));
    };
    const auto below = [&](float down, float in) -> Point {
        // Low sections have no room for the whole rail. Their points gather at the foot instead of
        // going below it.
        const float y = std::max(foot, roof - down);
        return {-half_width(y) + in, y, z};
    };
    std::vector<Point> points = {
        {-half_width(foot), foot, z}, below(0.08f, 0),  below(0.065f, 0), below(0.025f, 0.008f),
        below(0.005f, 0.03f),         below(0, 0.065f), below(0, 0.08f)};
    const float edge = points.back()[0];
    for (const float share : {0.6f, 0.3f, 0.f}) points.push_back({edge * share, roof, z});
    constexpr float crown = 0.03f;
    // Raises the middle by 3 cm and fades out towards the fifth point, so that the rail and the
    // side windows keep their height.
    for (std::size_t i = 5; i < points.size(); ++i) points[i][1] += crown * (1 - squared(points[i][0] / points[4][0]));
    for (std::size_t i = points.size() - 1; i-- > 0;) points.push_back(mirrored(points[i]));
    return points;
}

// Where the cabin has sections: at even steps, and wherever a window or its frame begins or ends.
std::vector<float> cabin_stations(const Cabin& cabin) {
    constexpr float steps = 24;
    // Takes the screens as sorted from rear to front. The first one begins the cabin and the last
    // one ends it.
    const float rear = cabin.screens.front().from, front = cabin.screens.back().to;
    std::vector<float> result;
    for (float i = 0; i <= steps; ++i) result.push_back(std::lerp(rear, front, i / steps));
    for (const auto* windows : {&cabin.side_windows, &cabin.screens}) {
        for (const auto& [from, to] : *windows) result.insert(result.end(), {from - frame, from, to, to + frame});
    }
    // The outer frames of the first and last screen would lie beyond the cabin.
    std::erase_if(result, [&](float z) { return z < rear || z > front; });
    std::ranges::sort(result);
    return result;
}

enum class Finish { paint, trim, glass };

Finish finish_at(const Cabin& cabin, float z, std::size_t column) {
    // Counts from the nearer side, so both sides share one set of rules: column 16 is treated like
    // column 1.
    const std::size_t from_side = std::min(column, cabin_columns - 1 - column);
    const bool is_side = from_side <= side_frame;
    if (!is_side && from_side < screen_frame) return Finish::paint;
    Finish finish = Finish::paint;
    for (const auto& [from, to] : is_side ? cabin.side_windows : cabin.screens) {
        // Not yet final, as a later window may still make this strip glass. For a window from 0.2
        // to 1 m, column 0 is trim at 0.19, glass at 0.5 and paint at 1.1, while column 1 is trim
        // at 0.5 too.
        if (z > from - frame && z < to + frame) finish = Finish::trim;
        const bool is_edge = from_side == side_frame || from_side == screen_frame;
        if (z > from && z < to && !is_edge) return Finish::glass;
    }
    return finish;
}

void add_cabin(ModelPart& paint, ModelPart& parts, ModelPart& shadow, const BodyShape& body) {
    const Cabin& cabin = body.cabin;
    const std::vector<float> places = cabin_stations(cabin);
    Rows rows;
    for (const float z : places) {
        std::vector<Point>& row = rows.emplace_back(cabin_section(body, z));
        // From -bow at the rear to +bow at the front, so the sides are drawn towards the cabin's
        // middle and both screens curve outwards. `places` keeps the straight z, by which the
        // finish is chosen.
        const float bow = cabin.bow * (2 * (z - places.front()) / (places.back() - places.front()) - 1);
        for (Point& point : row) point[2] -= bow * squared(point[0] / cabin.foot_half_width);
    }
    const auto add = [&](ModelPart& part, Finish finish, const TextureAt& texture) {
        add_skin(part, rows, texture, [&](std::size_t row, std::size_t column) {
            // Asks at the middle of a strip, since its ends may lie exactly on the border of a
            // window. A strip has one finish, so the three passes together cover the cabin without
            // holes or overlaps.
            return finish_at(cabin, (places[row] + places[row + 1]) / 2, column) == finish;
        });
    };
    add(paint, Finish::paint, from_above(body));
    add(parts, Finish::trim, in(black));
    add(parts, Finish::glass, in(glass));
    add_shadow(shadow, rows);
}

// ---- What stands on the body

// It casts no shadow: on the tail, just below it, one would be a row of teeth.
void add_wing(ModelPart& paint, ModelPart& parts, const BodyShape& body) {
    if (body.wing == 0) return;
    const float z = body.tail.z + 0.12f, foot = body.fender.at(z) - 0.03f, height = foot + body.wing;
    // Like an aeroplane's, but upside down.
    constexpr float half_width = 0.84f;
    // A closed loop, so the first point comes again at the end: from the raised rear edge over the
    // top to the front and back underneath.
    constexpr std::array<float, 2> profile[] = {{-0.16f, 0.05f},  {-0.02f, 0.022f},  {0.12f, 0.01f}, {0.15f, -0.002f},
                                                {0.12f, -0.012f}, {-0.02f, -0.005f}, {-0.16f, 0.05f}};
    Rows rows;
    for (const auto& [on, up] : profile)
        rows.push_back({{-half_width, height + up, z + on}, {half_width, height + up, z + on}});
    add_skin(paint, rows, from_above(body));
    const std::size_t first = parts.vertices.size();
    for (const float side : {-1.f, 1.f}) {
        parts.box({side * half_width, height + 0.01f, z}, {0.008f, 0.07f, 0.17f});
        // The stands reach from the foot, 3 cm inside the body, up to the wing.
        parts.box({side * 0.5f, height - body.wing / 2, z}, {0.012f, body.wing / 2, 0.06f});
    }
    make_black(parts, first);
}

void add_scoop(ModelPart& paint, ModelPart& parts, const BodyShape& body) {
    if (body.bonnet_scoop == 0) return;
    constexpr float rear = 0.75f, front = 1.4f, half_width = 0.24f;
    Rows rows;
    for (const float share : {0.f, 0.35f, 0.7f, 1.f}) {
        const float z = std::lerp(rear, front, share), foot = body.ridge.at(z) - 0.02f;
        // Starts level with the bonnet, as the foot lies 2 cm below it, and reaches full height at
        // 0.7 of the length. At 0.35 it has risen by half.
        const float height = 0.02f + body.bonnet_scoop * smooth(share / 0.7f);
        std::vector<Point>& row = rows.emplace_back();
        for (const auto& [out, up] :
             {std::pair{-1.f, 0.f}, {-0.94f, 0.7f}, {-0.8f, 1.f}, {0.f, 1.06f}, {0.8f, 1.f}, {0.94f, 0.7f}, {1.f, 0.f}})
            row.push_back({out * half_width, foot + up * height, z});
    }
    add_skin(paint, rows, from_above(body));
    const Point mouth = {0, rows.back()[0][1], front - 0.004f};
    const std::size_t first = parts.vertices.size();
    add_wall(parts, mouth, {0, 0, 1}, 0.93f * half_width, body.bonnet_scoop);
    make_black(parts, first);
}

void add_mirrors(ModelPart& paint, const BodyShape& body) {
    const float z = body.cabin.screens.back().to - 0.28f, y = body.fender.at(z) + 0.06f;
    for (const float side : {-1.f, 1.f}) {
        const Point middle = {side * (body.half_width.at(z) + 0.06f), y, z};
        const std::size_t first = paint.vertices.size();
        add_turned(paint, middle, {0, 0, 1}, {{0, -0.03f}, {0.042f, -0.03f}, {0.048f, 0}, {0.036f, 0.04f}, {0, 0.06f}},
                   10, [&](const Point& point) {
                       // On the middle line of the livery, so both mirrors take the colour found
                       // there.
                       return from_above(body)({0, 0, point[2]});
                   });
        // Wider than high, with a foot towards the door.
        for (std::size_t i = first; i < paint.vertices.size(); ++i)
            paint.vertices[i].position[0] += 0.6f * (paint.vertices[i].position[0] - middle[0]);
        paint.box(middle - Point{side * 0.13f, 0.05f, 0}, {0.1f, 0.012f, 0.02f});
    }
}

}  // namespace

// Needs at least one knot, and knots in rising order of z with no two alike. Before the first and
// after the last it keeps their values, so places beyond the ends of the body are allowed.
float Curve::at(float z) const {
    const auto next = std::ranges::find_if(knots_, [z](const Knot& knot) { return knot[0] >= z; });
    if (next == knots_.begin()) return knots_.front()[1];
    if (next == knots_.end()) return knots_.back()[1];
    // It runs through each knot in the direction from the one before to the one behind.
    const auto slope = [&](auto knot) {
        const auto before = knot == knots_.begin() ? knot : std::prev(knot);
        const auto behind = std::next(knot) == knots_.end() ? knot : std::next(knot);
        return ((*behind)[1] - (*before)[1]) / ((*behind)[0] - (*before)[0]);
    };
    const auto from = std::prev(next);
    const float length = (*next)[0] - (*from)[0], on = (z - (*from)[0]) / length, left = 1 - on;
    // A cubic Hermite curve. With knots (0, 0), (1, 1) and (2, 0), the slopes at the first two are
    // 1 and 0, so at 0.5 it gives 0.5 + 0.25 * 0.5 = 0.625. Between knots it can pass beyond their
    // values.
    return std::lerp((*from)[1], (*next)[1], smooth(on)) + length * on * left * (left * slope(from) - on * slope(next));
}

std::vector<ModelPart> body_model(const BodyShape& body) {
    ModelPart paint = part_in("paint"), parts = part_in("car_parts"), shadow = shadow_part();
    paint.further_passes.clear();
    parts.further_passes.clear();
    add_shell(paint, shadow, body);
    add_cabin(paint, parts, shadow, body);
    for (const float axle : {body.frame.front_axle, body.frame.rear_axle}) {
        for (const float side : {-1.f, 1.f}) add_tub(parts, body, axle, side);
    }
    add_floor(parts, body);
    add_panel(parts, body, body.nose, face, body.face);
    add_panel(parts, body, body.tail, back, body.back);
    add_lamps(parts, body, body.nose, body.headlamps, headlamp);
    add_lamps(parts, body, body.tail, body.tail_lamps, red_lamp);
    for (const auto& [end, bars] : {std::pair{&body.nose, &body.front_bars}, {&body.tail, &body.rear_bars}}) {
        for (const Bar& bar : *bars) add_bar(parts, body, *end, bar, in(bar.is_chrome ? chrome : black));
    }
    for (const float side : {-body.exhaust, body.exhaust}) {
        // The pipe ends 13 cm behind the tail's z, which is 6 cm beyond the rounded edge, and runs
        // 30 cm forward into the body. The black disc inside it closes the bore.
        const Point end = {side, body.sill.at(body.tail.z) - 0.02f, body.tail.z - 0.13f}, backwards = {0, 0, -1};
        add_turned(parts, end, backwards, {{0.032f, -0.3f}, {0.035f, 0}, {0.029f, 0}}, 10, in(chrome));
        add_turned(parts, end, backwards, {{0.03f, -0.02f}, {0, -0.03f}}, 10, in(black));
    }
    add_wing(paint, parts, body);
    add_scoop(paint, parts, body);
    add_mirrors(paint, body);
    return {paint, parts, shadow};
}

// Gives 24 points, three to a row from tail to nose: both shoulders and the ridge between them.
// They follow the straight shape, before the ends are bowed.
std::vector<std::array<float, 4>> deform_points(const BodyShape& body) {
    std::vector<std::array<float, 4>> points;
    constexpr float rows = 8;
    for (float i = 0; i < rows; ++i) {
        const float z = std::lerp(body.tail.z, body.nose.z, i / (rows - 1));
        for (const float side : {-1.f, 0.f, 1.f})
            points.push_back({side * body.half_width.at(z), side == 0 ? body.ridge.at(z) : body.shoulder.at(z), z, 1});
    }
    return points;
}

}  // namespace demo
