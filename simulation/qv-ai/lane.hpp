#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qv-ai/bounded_list.hpp"
#include "qv-ai/numbers.hpp"
#include "qv-base/fatal.hpp"
#include "qv-math/math.hpp"

// The road as drivers see it: cross-sections (nodes), the four-sided stretches between them (links), and chains of
// those between two branchings (sections).
//
// "Left" and "right" are those of a node: its x axis points to the right edge. For a road along z that is +x, which a
// picture shows on its left.
namespace qv_ai {

using qv_math::V3;

using Index = std::uint32_t;  // of a node, link or section
using IndexList = BoundedList<Index, 4>;
using Route = std::span<const Index>;  // sections, in the order in which they are driven

struct Node {
    float racing_fraction = 0.5f;  // where the racing line crosses, from 0 at the left edge to 1 at the right one
    qv_math::Quat orientation;     // x points across the road, z along it
    V3 position;                   // the middle of the road
    float width = 0;               // m
    std::uint32_t mark = 0;        // not 0: on the way that some drivers prefer

    V3 edge(float widths) const;  // a point across the road: -0.5 is the left edge, 0.5 the right one
    V3 racing_point() const;
    V3 point_at(float fraction) const;  // 0 is the left edge, 1 the right one
};

// The planes at its four sides point into the link.
struct Link {
    IndexList prev, next;      // the way along the road follows the first one
    Index start = 0, end = 0;  // nodes
    Index section = 0;
    qv_math::Aabb box;
    qv_math::Quat orientation;  // y points out of the road's surface
    V3 start_normal, end_normal, left_normal, right_normal;
    float left_length = 0, right_length = 0;  // m, along the edges
    float length = 0;                         // m, along the middle
    float start_distance = 0;                 // m, from the start of the section
};

struct Section {
    IndexList prev, next;
    Index first = 0, last = 0;              // links; the chain between them may also stop at a link without a successor
    float weight = 1;                       // how much drivers like it; 0 is closed
    float chance_low = 0, chance_high = 0;  // of being preferred, for a driver of skill 0 and of skill 1
    std::uint32_t flags = 0;
    float length = 0;  // m

    bool is_open() const { return weight >= 0.01f; }
};

// A place on the road. Fractions outside 0 to 1 lie beside the link, or before and behind it.
struct LanePos {
    Index link = 0;
    float lateral = 0;  // 0 on the left edge, 1 on the right one
    float along = 0;    // 0 at the start node, 1 at the end node

    bool operator==(const LanePos&) const = default;
};

// Distances from the racing line, in metres: negative to its left.
struct Room {
    float left = 0, right = 0;
};

// Every index that the lists hold exists: their reader sees to that. All operations read only; a link or section
// that the road does not have ends the program.
struct Lane {
    std::vector<Node> nodes;
    std::vector<Link> links;
    std::vector<Section> sections;

    const Link& link(Index i) const { return qv_base::at(links, i, "link"); }
    const Section& section(Index i) const { return qv_base::at(sections, i, "section"); }
    const Node& start(Index i) const { return qv_base::at(nodes, link(i).start, "node"); }
    const Node& end(Index i) const { return qv_base::at(nodes, link(i).end, "node"); }
    Index section_of(const LanePos& position) const { return link(position.link).section; }

    // Points and fractions.
    V3 left(Index link) const;   // the left edge where the link starts
    V3 right(Index link) const;  // the right edge where it ends
    float along(Index link, const V3& point) const;
    float lateral(Index link, const V3& point) const;
    V3 world(const LanePos& position) const;
    float width_at(const LanePos& position) const;

    // Lengths in metres. Between the edges a link's length depends on where across the road it is measured.
    float length_at(Index link, float lateral) const;
    float rest_of_section(Index link, float lateral) const;    // behind this link
    float distance_in_section(const LanePos& position) const;  // from its start

    // Metres from the racing line, positive to the right.
    float offset_m(const LanePos& position) const;
    float desired_offset(const LanePos& position) const;  // the same seen from above, and at most to the road's edges
    Room line_bounds(Index node) const;
    Room room_beside_line(const LanePos& position) const;

    // Moves the position across the road towards that offset: all the way with weight 1.
    void set_offset(LanePos& position, float weight, float offset) const;

    // Puts the position at a fraction of the section's length.
    void set_in_section(LanePos& position, Index section, float lateral, float fraction) const;

    // Moves the position forward. It stops where its section or the route ends; without a route, where its section
    // does. A distance that is not a number moves nothing.
    void advance_in_section(LanePos& position, float distance) const;
    void advance(LanePos& position, float distance, Route route) const;

    std::vector<Index> lap_route(Index section) const;

    // Where a point is (locate.cpp).
    bool quad_contains(Index link, const V3& point) const;  // seen from above
    bool is_below(Index link, const V3& point) const;       // the same, with a look at the link's box first
    std::vector<Index> seed(const V3& point) const;         // all links below or above the point
    std::optional<Index> locate_point(const V3& point) const;
    LanePos position_on(Index link, const V3& point) const;

    // How far outside a link the point is, squared; 0 inside. The one measures from the link's middle line and ends,
    // the other from its edges.
    float dist2(Index link, const V3& point) const;
    float metric(Index link, const V3& point) const;

    struct Nearby {
        std::optional<Index> level;  // at the point's height
        std::optional<Index> other;
    };
    Nearby search(const V3& point, float radius, float height_tolerance, bool open) const;

    struct Nearest {
        bool found = false;
        Index link = 0;
        float dist2 = 0;
    };
    Nearest nearest(const V3& point) const;
};

}  // namespace qv_ai
