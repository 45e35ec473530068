#include "make-demo-game/content/track.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "writers/functions.hpp"

namespace demo {

namespace {

// The road runs straight from corner to corner, and each of them is cut by a bend. Drivers take them in this order.
struct Corner {
    float x, z;    // m
    float radius;  // m; below 80 the drivers leave the road
};
constexpr Corner corners[] = {
    {260, 250, 90}, {-20, 250, 85}, {-100, 130, 110}, {-290, 130, 80}, {-290, -250, 90}, {260, -250, 100},
};

// A hill over which the road leads, with smooth feet.
struct Hill {
    float from, to;  // m along the lap
    float height;    // m
};
constexpr Hill hills[] = {{460, 680, 4}, {780, 1220, 10}};

// Cars leave the ground where it ends.
struct Jump {
    float from, crest, to;  // m along the lap
    float height;           // m
};
constexpr Jump jump = {1460, 1485, 1500, 1.4f};

// The road parts in front of the island, and is one again behind it.
constexpr float parting_length = 70;                                   // m on which the two ways move apart
constexpr float parting = island.from - 55, meeting = island.to + 55;  // m along the lap
constexpr float widening = 7;                                          // m to either side
constexpr float clearance = 0.5f;                                      // m between a way and the island

// From 0, where the road is one, to 1, where it is two.
float parted_at(float distance) {
    const float share = std::clamp(std::min(distance - parting, meeting - distance) / parting_length, 0.f, 1.f);
    return share * share * (3 - 2 * share);
}

// A straight or a bend of one radius.
struct Piece {
    float from;  // m along the lap
    float length;
    float x, z, heading;  // where it begins
    float curvature;      // 1/m; above 0 the heading grows
};

struct Way {
    float heading, length;
};

Way way_between(const Corner& from, const Corner& to) {
    return {atan2(to.x - from.x, to.z - from.z), std::hypot(to.x - from.x, to.z - from.z)};
}

std::vector<Piece> pieces_of_lap() {
    constexpr float full_turn = 2 * std::numbers::pi_v<float>;
    constexpr std::size_t count = std::size(corners);
    // How much a corner turns the road, and how much of each of its two straights the bend there takes.
    struct Bend {
        float turn, cut;
    };
    const auto bend_at = [](std::size_t i) -> Bend {
        const Way in = way_between(corners[(i + count - 1) % count], corners[i % count]);
        const Way out = way_between(corners[i % count], corners[(i + 1) % count]);
        const float turn = std::remainder(out.heading - in.heading, full_turn);
        return {turn, corners[i % count].radius * tan(std::abs(turn) / 2)};
    };

    std::vector<Piece> pieces;
    float along = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const Corner& from = corners[(i + count - 1) % count];
        const auto [heading, length] = way_between(from, corners[i]);
        const float begin = bend_at(i + count - 1).cut;
        const auto [turn, cut] = bend_at(i);
        const float straight = length - begin - cut;
        const auto at = [&, heading = heading](float distance) -> Point {
            return Point{from.x, 0, from.z} + distance * ahead_of(heading);
        };
        pieces.push_back({along, straight, at(begin)[0], at(begin)[2], heading, 0});
        along += straight;
        const float arc = std::abs(turn) * corners[i].radius;
        pieces.push_back({along, arc, at(length - cut)[0], at(length - cut)[2], heading, turn / arc});
        along += arc;
    }
    return pieces;
}

const std::vector<Piece>& lap() {
    static const std::vector<Piece> pieces = pieces_of_lap();
    return pieces;
}

const Piece& piece_at(float distance) {
    const auto next = std::ranges::upper_bound(lap(), distance, {}, &Piece::from);
    return next == lap().begin() ? lap().front() : *std::prev(next);
}

float around_lap(float distance) {
    const float rest = std::fmod(distance, lap_length());
    return rest < 0 ? rest + lap_length() : rest;
}

float height_at(float distance) {
    float height = 0;
    for (const Hill& hill : hills) {
        const float share = (distance - hill.from) / (hill.to - hill.from);
        if (share > 0 && share < 1) height += hill.height * (1 - cos(2 * std::numbers::pi_v<float> * share)) / 2;
    }
    const float up = (distance - jump.from) / (jump.crest - jump.from);
    const float down = (jump.to - distance) / (jump.to - jump.crest);
    return height + jump.height * std::clamp(std::min(up, down), 0.f, 1.f);
}

// Good drivers cut the bends: the racing line moves inwards where the road bends on the next and the last metres.
float racing_fraction_at(float distance) {
    constexpr float reach = 40, step = 10, most = 0.18f;  // m, m, share of the road's width
    constexpr float sharp = 1 / 80.f;                     // 1/m
    float bend = 0;
    for (float off = -reach; off <= reach; off += step)
        bend += piece_at(around_lap(distance + off)).curvature * step / (2 * reach + step);
    return 0.5f + most * std::clamp(bend / sharp, -1.f, 1.f);
}

// One of the two ways round the island. They begin and end as the whole road.
RoadNode beside_island(const RoadNode& road, float distance, float side) {
    constexpr float line = 7;  // m from the middle of the road: good drivers pass the island closely
    const float parted = parted_at(distance);
    const float outer_edge = road.width / 2;
    const float inner_edge = std::lerp(-road_width / 2, island.half_width + clearance, parted);
    RoadNode way = road;
    way.width = outer_edge - inner_edge;
    way.position = road.position + side * (outer_edge + inner_edge) / 2 * left_of(road.heading);
    const float off_middle = (line * parted - (outer_edge + inner_edge) / 2) / way.width;
    way.racing_fraction = std::lerp(road.racing_fraction, 0.5f + side * off_middle, parted);
    return way;
}

}  // namespace

float Island::half_width_at(float distance) const {
    const float along = (2 * distance - from - to) / (to - from);
    return half_width * std::sqrt(std::max(0.f, 1 - along * along));
}

float lap_length() {
    return lap().back().from + lap().back().length;
}

RoadNode road_at(float distance) {
    distance = around_lap(distance);
    const Piece& piece = piece_at(distance);
    const float along = distance - piece.from;
    const float heading = piece.heading + piece.curvature * along;
    Point position = {piece.x, height_at(distance), piece.z};
    if (piece.curvature == 0) {
        position = position + along * ahead_of(heading);
    } else {
        // Round the bend's middle, which lies on the side to which the road turns.
        const float radius = 1 / piece.curvature;
        position = position + radius * (left_of(piece.heading) - left_of(heading));
    }
    constexpr float near = 1;  // m
    const float rise = height_at(distance + near) - height_at(distance - near);
    return {.position = position,
            .heading = heading,
            .width = road_width + 2 * widening * parted_at(distance),
            .racing_fraction = racing_fraction_at(distance),
            .slope = atan2(rise, 2 * near)};
}

Point across_road(const RoadNode& node, float to_the_left) {
    const float more = to_the_left == 0 ? 0 : std::copysign((node.width - road_width) / 2, to_the_left);
    return node.position + (to_the_left + more) * left_of(node.heading);
}

const std::vector<RoadNode>& road() {
    static const std::vector<RoadNode> nodes = [] {
        constexpr float spacing = 10;  // m, nearly
        const float count = std::round(lap_length() / spacing);
        std::vector<RoadNode> loop;
        for (float i = 0; i < count; ++i) loop.push_back(road_at(i * lap_length() / count));
        return loop;
    }();
    return nodes;
}

const Roads& roads() {
    static const Roads network = [] {
        const std::vector<float> distances = route::distances(road());
        const auto node_at = [&](float distance) {
            return static_cast<std::uint32_t>(std::ranges::lower_bound(distances, distance) - distances.begin());
        };
        const std::uint32_t fork = node_at(parting) - 1, junction = node_at(meeting);
        std::vector<RoadNode> nodes = road();
        RoadSection to_fork, right = {{fork}, distances[fork]}, left = right, home = {{}, distances[junction]};
        for (std::uint32_t i = 0; i <= fork; ++i) to_fork.nodes.push_back(i);
        for (std::uint32_t i = fork + 1; i < junction; ++i) {
            right.nodes.push_back(i);
            left.nodes.push_back(static_cast<std::uint32_t>(nodes.size()));
            nodes.push_back(beside_island(road()[i], distances[i], 1));
            nodes[i] = beside_island(road()[i], distances[i], -1);
        }
        for (RoadSection* way : {&right, &left}) way->nodes.push_back(junction);
        for (std::uint32_t i = junction; i < road().size(); ++i) home.nodes.push_back(i);
        home.nodes.push_back(0);
        return Roads(std::move(nodes), {to_fork, right, home, left});
    }();
    return network;
}

Point near_start(float behind, float to_the_right) {
    const RoadNode& node = road()[start_line.link];
    const RoadNode& next = road()[start_line.link + 1];
    const Point line = node.position + start_line.fraction * (next.position - node.position);
    return line - behind * ahead_of(node.heading) + to_the_right * right_of(node.heading);
}

// In two columns, each car a length behind the one on the other side. The columns leave the middle of the road free:
// the computer's drivers take that way past a car that does not start.
std::vector<Place> start_grid() {
    constexpr int places_on_grid = 8;
    constexpr float first_row = 10, row_distance = 8, half_column_distance = 6.5f;  // m
    std::vector<Place> places;
    for (int i = 0; i < places_on_grid; ++i) {
        const float side = i % 2 == 0 ? -half_column_distance : half_column_distance;
        places.push_back({.name = "Entity_StartPosition" + std::to_string(i + 1),
                          .position = near_start(first_row + row_distance * static_cast<float>(i), side),
                          .heading = road()[start_line.link].heading,
                          .order = static_cast<float>(i + 1)});
    }
    return places;
}

float distance_to_road(float x, float z) {
    const std::vector<RoadNode>& nodes = road();
    float nearest = 10 * ground_size;
    bool is_inside = false;
    for (std::size_t i = 0; i < nodes.size(); ++i) {
        const Point& from = nodes[i].position;
        const Point& to = nodes[(i + 1) % nodes.size()].position;
        const float along_x = to[0] - from[0], along_z = to[2] - from[2];
        const float share =
            ((x - from[0]) * along_x + (z - from[2]) * along_z) / (along_x * along_x + along_z * along_z);
        const float fraction = std::clamp(share, 0.f, 1.f);
        nearest = std::min(nearest, std::hypot(x - from[0] - fraction * along_x, z - from[2] - fraction * along_z));
        // A line from the place towards +x crosses the lap an odd number of times.
        if ((from[2] > z) != (to[2] > z) && x < from[0] + (z - from[2]) * along_x / along_z) is_inside = !is_inside;
    }
    return is_inside ? -nearest : nearest;
}

}  // namespace demo
