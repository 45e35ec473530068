/*
 * Places polytopes in the world and finds their contacts by separating axes. The faces of A, the
 * faces of B and the crossed edge directions are searched in turn, and any axis with a gap wider
 * than the margin ends the test. Otherwise the axis with the greatest separation, negative when
 * they overlap, decides, with a bias towards faces. Crossing edges yield one contact at most; else
 * the facing side of one polytope is clipped to the chosen face of the other and its remaining
 * corners become contacts.
 */
#include "qv-physics/polytope_contact.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <span>

namespace qv_physics {

namespace {

V3 edge_direction(const PlacedPoly& poly, const Poly::Edge& edge) {
    return direction_or(poly.vertices[edge.second] - poly.vertices[edge.first], {});
}

// Needs at least one point, for it divides by their number.
V3 mean(std::span<const V3> points) {
    V3 sum;
    for (const V3& point : points) sum += point;
    return sum * (1.0f / static_cast<float>(points.size()));
}

}  // namespace

// Scales in the polytope's own frame, then rotates and moves. It keeps the address of the
// polytope, which must outlive the use of this placement.
void PlacedPoly::place(const Poly& poly, const Tf& placement, const V3& scale) {
    form = &poly;
    const M3 rotation = placement.q.matrix();
    vertices.clear();
    for (const V3& vertex : poly.vertices) vertices.push_back(rotation * multiply(vertex, scale) + placement.p);
    planes.clear();
    for (const Face& face : poly.faces) {
        const V3 normal = rotation * face.normal;
        // The offset is taken anew from a placed corner, because scale and position both change
        // it. A face at x = 1, scaled by 2 and moved by 5 without rotation, gets the offset 7.
        planes.push_back({normal, dot(normal, vertices[face.indices.front()])});
    }
    edge_directions.clear();
    // Reads the placed vertices, so these have to be filled first.
    for (const Poly::Edge& edge : poly.unlike_edges) edge_directions.push_back(edge_direction(*this, edge));
    centre = mean(vertices);
}

void PlacedPoly::place_triangle(const std::array<V3, 3>& corners) {
    // Only the index lists of this triangle serve, as all triangles share them; its coordinates
    // are not used. The planes below must keep its order of faces, front and then back, because a
    // plane's index also picks the face.
    static const Poly any_triangle = Poly::triangle({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
    form = &any_triangle;
    const auto& [a, b, c] = corners;
    const V3 normal = face_normal(a, b, c);
    const float offset = dot(normal, a);
    vertices.assign(corners.begin(), corners.end());
    planes.assign({{normal, offset}, {-normal, -offset}});
    edge_directions.assign({direction_or(b - a, {}), direction_or(c - b, {}), direction_or(a - c, {})});
    centre = mean(vertices);
}

// Sets the vertices and the centre only. Form, planes and edge directions stay as they were, so
// the result is fit for measuring along an axis but not for the face and edge searches.
void PlacedPoly::place_points(std::span<const V3> points, const Tf& placement) {
    vertices.clear();
    for (const V3& point : points) vertices.push_back(placement.apply(point));
    centre = mean(vertices);
}

// The result is in metres only for a unit axis. Without vertices the extent stays inverted, from
// plus to minus infinity.
Extent PlacedPoly::along(const V3& axis) const {
    Extent extent;
    for (const V3& vertex : vertices) {
        const float place = dot(axis, vertex);
        extent.low = std::min(extent.low, place);
        extent.high = std::max(extent.high, place);
    }
    return extent;
}

namespace narrow {

namespace {

struct FaceAxis {
    std::size_t face = 0;
    float separation = -std::numeric_limits<float>::infinity();
};

// The face of `poly` that the other polytope stands farthest off, or nothing when a face keeps them apart by more than
// `margin`.
std::optional<FaceAxis> find_face_axis(const PlacedPoly& poly, const PlacedPoly& other, float margin) {
    FaceAxis best;
    for (std::size_t face = 0; face < poly.planes.size(); ++face) {
        const auto& [normal, offset] = poly.planes[face];
        float lowest = std::numeric_limits<float>::infinity();
        for (const V3& vertex : other.vertices) lowest = std::min(lowest, dot(normal, vertex));
        // The lowest vertex decides: with the face at 1 and that vertex at 0.9 along the normal,
        // the separation is -0.1.
        const float separation = lowest - offset;
        if (separation > margin) return std::nullopt;
        // Of equal faces the first stays, so the choice does not depend on later ties.
        if (separation > best.separation) best = {face, separation};
    }
    return best;
}

// An axis at right angles to an edge of each polytope, pointing from A to B.
struct EdgeAxis {
    V3 normal;
    V3 direction_a, direction_b;
    float separation = -std::numeric_limits<float>::infinity();
};

// When no pair of edges gives an axis, the result has a separation of minus infinity. That is not
// a gap: it merely loses to the face axes later.
std::optional<EdgeAxis> find_edge_axis(const PlacedPoly& a, const PlacedPoly& b, float margin) {
    EdgeAxis best;
    for (const V3& direction_a : a.edge_directions) {
        for (const V3& direction_b : b.edge_directions) {
            V3 axis = cross(direction_a, direction_b);
            const float squared = length_squared(axis);
            // Parallel edges span no axis, and dividing by a length near zero would blow up the
            // noise. The negated comparison turns away NaN as well.
            if (!(squared > 1e-10f)) continue;  // nearly parallel
            axis = axis * (1.0f / std::sqrt(squared));

            // The middle of a large triangle says little about the side on which a small box touches it. The side
            // with less overlap does.
            const Extent extent_a = a.along(axis), extent_b = b.along(axis);
            // Measures the overlap for both senses of the axis. With A from 0 to 10 and B from 1
            // to 2, this sense gives 1 - 10 = -9 and the opposite one 0 - 2 = -2, so the axis is
            // turned round. The centres only break a tie.
            float separation = extent_b.low - extent_a.high;
            const float opposite = extent_a.low - extent_b.high;
            if (opposite > separation || (opposite == separation && dot(axis, b.centre - a.centre) < 0)) {
                axis = -axis;
                separation = opposite;
            }
            if (separation > margin) return std::nullopt;
            if (separation > best.separation) best = {axis, direction_a, direction_b, separation};
        }
    }
    return best;
}

struct Segment {
    V3 start, end;
};

// Of the edges with this direction, the one that lies farthest along `outwards`.
Segment outermost_edge(const PlacedPoly& poly, const V3& direction, const V3& outwards) {
    Segment best;
    float farthest = -std::numeric_limits<float>::infinity();
    for (const auto& edge : poly.form->edges) {
        // The search keeps one edge for each direction, so all edges parallel to it are candidates
        // here, whichever way they run.
        if (!are_parallel(edge_direction(poly, edge), direction)) continue;
        const Segment segment{poly.vertices[edge.first], poly.vertices[edge.second]};
        // The nearer end counts, so an edge that merely pokes out with one corner does not win.
        const float reach = std::min(dot(segment.start, outwards), dot(segment.end, outwards));
        if (reach > farthest) {
            farthest = reach;
            best = segment;
        }
    }
    return best;
}

// From the first to the second of two segments that are not parallel, where they come closest.
Segment shortest_way(const Segment& first, const Segment& second) {
    const V3 along_first = first.end - first.start, along_second = second.end - second.start;
    const V3 between = first.start - second.start;
    const float first_squared = std::max(length_squared(along_first), 1e-20f);
    const float second_squared = std::max(length_squared(along_second), 1e-20f);
    const float mixed = dot(along_first, along_second);
    const float first_offset = dot(along_first, between), second_offset = dot(along_second, between);

    const float determinant = std::max(first_squared * second_squared - mixed * mixed, 1e-20f);
    // Finds the best place on the first segment's line, then the place on the second nearest to
    // that, then corrects the first, since clamping may have moved the second. For (0,0,0)-(2,0,0)
    // and (1,-1,1)-(1,1,1) both shares are 0.5, and the way runs from (1,0,0) to (1,0,1).
    float s = std::clamp((mixed * second_offset - first_offset * second_squared) / determinant, 0.0f, 1.0f);
    const float t = std::clamp((mixed * s + second_offset) / second_squared, 0.0f, 1.0f);
    s = std::clamp((mixed * t - first_offset) / first_squared, 0.0f, 1.0f);
    return {first.start + along_first * s, second.start + along_second * t};
}

// Cuts off what lies above the plane.
void clip(const std::vector<V3>& polygon, const PlacedPoly::Plane& plane, std::vector<V3>& clipped) {
    // The output must be another list than the input, which this would empty.
    clipped.clear();
    for (std::size_t i = 0; i < polygon.size(); ++i) {
        const V3& current = polygon[i];
        const V3& next = polygon[i + 1 < polygon.size() ? i + 1 : 0];
        const float height = dot(plane.normal, current) - plane.offset;
        const float next_height = dot(plane.normal, next) - plane.offset;
        if (height <= 0) clipped.push_back(current);
        // A corner exactly on the plane has been kept above; the strict comparisons avoid adding
        // it a second time. With heights 1 and -3 the cut lies 1 / (1 + 3), a quarter of the way
        // to the next corner.
        if ((height < 0 && next_height > 0) || (height > 0 && next_height < 0)) {
            clipped.push_back(current + (next - current) * (height / (height - next_height)));
        }
    }
}

// The part of the incident polytope's facing side that lies over the reference face.
const std::vector<V3>& clip_to_face(const PlacedPoly& reference, std::size_t face, const PlacedPoly& incident) {
    // The returned list is one of these buffers, so it holds only until the next call on the same
    // thread.
    thread_local std::vector<V3> polygon = roomy<V3>(64), clipped = roomy<V3>(64);

    const V3& normal = reference.planes[face].normal;
    // The face whose normal is most opposed to the reference normal. Its index among the planes is
    // also its index among the form's faces.
    const auto facing = std::ranges::min_element(
        incident.planes, {}, [&](const PlacedPoly::Plane& plane) { return dot(plane.normal, normal); });
    polygon.clear();
    for (const std::uint32_t index : incident.form->faces[facing - incident.planes.begin()].indices) {
        polygon.push_back(incident.vertices[index]);
    }

    const std::vector<std::uint32_t>& corners = reference.form->faces[face].indices;
    for (std::size_t i = 0; i < corners.size() && !polygon.empty(); ++i) {
        const V3& corner = reference.vertices[corners[i]];
        const V3& next = reference.vertices[corners[i + 1 < corners.size() ? i + 1 : 0]];
        // Corners run counter-clockwise, so edge times normal points out of the face: an edge
        // along +x with normal +z gives -y. Each such plane stands upright on one edge.
        const V3 outwards = direction_or(cross(next - corner, normal), {0, 1, 0});
        clip(polygon, {outwards, dot(outwards, corner)}, clipped);
        polygon.swap(clipped);
    }
    return polygon;
}

}  // namespace

void poly_poly(const PlacedPoly& a, std::uint32_t key_a, const PlacedPoly& b, std::uint32_t key_b, float margin,
               std::vector<RawContact>& contacts) {
    const auto face_a = find_face_axis(a, b, margin);
    if (!face_a) return;
    const auto face_b = find_face_axis(b, a, margin);
    if (!face_b) return;
    const auto edges = find_edge_axis(a, b, margin);
    if (!edges) return;

    // Another kind of contact must be clearly better than the one before it: a resting body would flicker between
    // the two otherwise.
    const auto clearly_above = [](float separation) { return std::abs(separation) * 0.02f + 0.001f + separation; };

    // The lead needed is 1 mm plus 2 % of the separation: against a face at -0.1 the edges must
    // come above -0.097.
    if (edges->separation > clearly_above(std::max(face_a->separation, face_b->separation))) {
        const Segment edge_a = outermost_edge(a, edges->direction_a, edges->normal);
        // The normal points from A to B, so the side of B that meets A lies against it.
        const Segment edge_b = outermost_edge(b, edges->direction_b, -edges->normal);
        const auto& [on_a, on_b] = shortest_way(edge_a, edge_b);
        // Edges that end before they cross are farther apart than the axis tells: the two pass beside each other.
        constexpr float rounding = 0.001f;  // m
        if (edges->separation > 0 && length(on_b - on_a) > edges->separation + rounding) return;
        contacts.push_back({(on_a + on_b) * 0.5f, edges->normal, edges->separation, key_a, key_b});
        return;
    }

    // The same lead is asked of B's face, so in a near tie A remains the reference.
    const bool b_is_reference = face_b->separation > clearly_above(face_a->separation);
    const PlacedPoly& reference = b_is_reference ? b : a;
    const std::size_t face = b_is_reference ? face_b->face : face_a->face;
    const auto& [normal, offset] = reference.planes[face];
    for (const V3& point : clip_to_face(reference, face, b_is_reference ? a : b)) {
        const float separation = dot(normal, point) - offset;
        // A tilted face may touch with some corners and stand clear with others; only the near
        // ones count.
        if (separation > margin) continue;
        // Moves the point halfway to the reference plane, so it lies midway between the surfaces:
        // a corner 0.02 above goes down by 0.01. The normal is turned when B is the reference, to
        // keep it pointing from A to B.
        contacts.push_back(
            {point - normal * (separation * 0.5f), b_is_reference ? -normal : normal, separation, key_a, key_b});
    }
}

}  // namespace narrow

}  // namespace qv_physics
