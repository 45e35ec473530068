/*
 * Builds convex polytopes from loose points, box sizes or three corners, and answers support and
 * bounds queries on them. A hull drops doubled points, tries the plane through each three points
 * for a face, gathers edges from the faces and then throws unused vertices away. The order
 * matters: compacting renumbers faces and edges but not the list of unlike edges, so that list is
 * built last.
 */
#include "qv-physics/poly.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/fatal.hpp"

namespace qv_physics {
namespace {

constexpr std::uint32_t unused = 0xffffffff;

// Keeps the first of points that lie within 1e-5 m of each other. A point is compared with kept
// points only, so of three in a row at 0, 0.8e-5 and 1.6e-5 the middle one goes and the last
// stays.
std::vector<V3> without_doubles(std::span<const V3> points) {
    constexpr float same_place = 1e-10f;  // m2
    std::vector<V3> kept;
    for (const V3& point : points) {
        const bool known =
            std::ranges::any_of(kept, [&](const V3& other) { return length_squared(point - other) <= same_place; });
        if (!known) kept.push_back(point);
    }
    return kept;
}

// Rises from 0 to 4 as (x, y) turns once round, counter-clockwise from +x: sorts like the angle, without trigonometry.
float turn_of(float x, float y) {
    // Dividing by |x| + |y| instead of the length makes each quarter turn worth 1: (0, 1) gives 1,
    // (-1, 0) gives 2, (0, -1) gives 3 and (1, -1) gives 3.5. The zero vector has no angle and
    // would divide by zero.
    const float size = std::abs(x) + std::abs(y);
    if (size == 0) return 0;
    return y < 0 ? 3 + x / size : 1 - x / size;
}

// Orders the corners counter-clockwise as seen from the side to which the normal points, by their
// angle about their mean. The list must not be empty, for the mean divides by its size.
void sort_around(const V3& normal, std::span<const V3> points, std::vector<std::uint32_t>& indices) {
    V3 centre;
    for (const std::uint32_t index : indices) centre += points[index];
    centre = centre * (1.0f / static_cast<float>(indices.size()));

    const V3 tangent = tangent_of(normal);
    const V3 bitangent = cross(normal, tangent);
    std::ranges::stable_sort(indices, {}, [&](std::uint32_t index) {
        const V3 arm = points[index] - centre;
        return turn_of(dot(arm, tangent), dot(arm, bitangent));
    });
}

// Finds the faces of a hull one plane at a time.
class FaceFinder {
public:
    // The tolerances grow with the largest coordinate, so small and large props are judged alike.
    // At size 2 the thickness is 2e-4; the squared cross product is a length to the fourth power,
    // hence 1.6e-11 there. The floor of 0.001 keeps both above zero.
    explicit FaceFinder(std::span<const V3> points) : points_(points) {
        float size = 0.001f;
        for (const V3& p : points) size = std::max({size, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
        thickness_ = 1e-4f * size;
        least_area_squared_ = 1e-12f * size * size * size * size;
    }

    // Takes the plane through three points for a face when all other points lie on one side of it.
    void try_plane(std::size_t i, std::size_t j, std::size_t k) {
        // Three points nearly in a line span no reliable plane and are passed over.
        V3 normal = cross(points_[j] - points_[i], points_[k] - points_[i]);
        if (length_squared(normal) < least_area_squared_) return;
        normal = direction_or(normal, normal);
        float offset = dot(normal, points_[i]);

        bool above = false;
        bool below = false;
        on_plane_.clear();
        for (std::uint32_t index = 0; index < points_.size(); ++index) {
            const float height = dot(normal, points_[index]) - offset;
            if (height > thickness_) {
                above = true;
            } else if (height < -thickness_) {
                below = true;
            } else {
                on_plane_.push_back(index);
            }
            if (above && below) return;
        }
        // A face with more than three corners turns up once for each three of them, a square four
        // times. Indices are gathered in ascending order, so equal sets compare equal; this holds
        // only while the list is not yet sorted around the face.
        if (std::ranges::find(known_, on_plane_) != known_.end()) return;
        known_.push_back(on_plane_);

        // The other points lie on the side of the normal, so it points inwards and is turned round
        // together with its offset.
        if (above) {
            normal = -normal;
            offset = -offset;
        }
        sort_around(normal, points_, on_plane_);
        faces.push_back({on_plane_, normal, offset});
    }

    std::vector<Face> faces;

private:
    std::span<const V3> points_;
    float thickness_ = 0;  // points this close to a plane lie on it
    float least_area_squared_ = 0;
    std::vector<std::uint32_t> on_plane_;
    std::vector<std::vector<std::uint32_t>> known_;  // the points of each face, ascending
};

// Neighbouring faces run along their shared edge in opposite directions. With the smaller index
// first, 5 to 2 and 2 to 5 both become (2, 5) and are kept once. The last step wraps round to the
// first corner to close the loop.
void collect_edges(Poly& poly) {
    for (const Face& face : poly.faces) {
        std::uint32_t from = face.indices.front();
        for (std::size_t corner = 1; corner <= face.indices.size(); ++corner) {
            const std::uint32_t to = face.indices[corner % face.indices.size()];
            const auto edge = std::pair(std::min(from, to), std::max(from, to));
            if (std::ranges::find(poly.edges, edge) == poly.edges.end()) poly.edges.push_back(edge);
            from = to;
        }
    }
}

// Drops the vertices that no face uses.
void compact(Poly& poly) {
    std::vector<std::uint32_t> places(poly.vertices.size(), unused);
    for (const Face& face : poly.faces) {
        for (const std::uint32_t index : face.indices) places[index] = 0;
    }
    std::uint32_t count = 0;
    for (std::size_t index = 0; index < places.size(); ++index) {
        if (places[index] == unused) continue;
        // The new place is never beyond the old one, so no vertex is overwritten before it has
        // been moved. If 0, 2 and 3 are in use, they become 0, 1 and 2.
        poly.vertices[count] = poly.vertices[index];
        places[index] = count++;
    }
    poly.vertices.resize(count);
    for (Face& face : poly.faces) {
        for (std::uint32_t& index : face.indices) index = places[index];
    }
    for (auto& [a, b] : poly.edges) {
        a = places[a];
        b = places[b];
    }
}

// Parallel edges give the same axes in a contact test, so one of each direction is enough: the
// twelve edges of a cuboid come down to three.
Poly with_unlike_edges(Poly poly) {
    const auto direction = [&](const Poly::Edge& edge) {
        return direction_or(poly.vertices[edge.second] - poly.vertices[edge.first], {});
    };
    for (const Poly::Edge& edge : poly.edges) {
        const auto is_parallel = [&](const Poly::Edge& known) {
            return are_parallel(direction(known), direction(edge));
        };
        if (std::ranges::none_of(poly.unlike_edges, is_parallel)) poly.unlike_edges.push_back(edge);
    }
    return poly;
}

}  // namespace

// The cross product's length is the sine of the angle, so the limit is about 1e-4 rad. Opposite
// directions count as parallel too.
bool are_parallel(const V3& unit_a, const V3& unit_b) {
    return length_squared(cross(unit_a, unit_b)) < 1e-8f;
}

std::optional<Poly> Poly::hull(std::span<const V3> points) {
    Poly poly;
    poly.vertices = without_doubles(points);
    const std::size_t count = poly.vertices.size();
    if (count < 4) return std::nullopt;

    FaceFinder finder(poly.vertices);
    for (std::size_t i = 0; i < count; ++i) {
        for (std::size_t j = i + 1; j < count; ++j) {
            for (std::size_t k = j + 1; k < count; ++k) finder.try_plane(i, j, k);
        }
    }
    // A solid has at least four faces, whereas a flat cloud yields a single plane with nothing on
    // either side.
    if (finder.faces.size() < 4) return std::nullopt;

    poly.faces = std::move(finder.faces);
    collect_edges(poly);
    compact(poly);
    return with_unlike_edges(std::move(poly));
}

// The bits of a vertex index give the signs, with x lowest: 5 is binary 101, so +x, -y, +z. The
// face and edge lists rely on this numbering.
Poly Poly::cuboid(const V3& half_extents) {
    const auto [x, y, z] = half_extents;
    return with_unlike_edges({
        .vertices =
            {{-x, -y, -z}, {x, -y, -z}, {-x, y, -z}, {x, y, -z}, {-x, -y, z}, {x, -y, z}, {-x, y, z}, {x, y, z}},
        .faces = {{{0, 4, 6, 2}, {-1, 0, 0}, x},
                  {{1, 3, 7, 5}, {1, 0, 0}, x},
                  {{0, 1, 5, 4}, {0, -1, 0}, y},
                  {{2, 6, 7, 3}, {0, 1, 0}, y},
                  {{0, 2, 3, 1}, {0, 0, -1}, z},
                  {{4, 5, 7, 6}, {0, 0, 1}, z}},
        .edges = {{0, 1}, {2, 3}, {4, 5}, {6, 7}, {0, 2}, {1, 3}, {4, 6}, {5, 7}, {0, 4}, {1, 5}, {2, 6}, {3, 7}},
    });
}

// Two faces lie back to back on the same corners, the second wound the other way, so that either
// side can be touched.
Poly Poly::triangle(const V3& a, const V3& b, const V3& c) {
    const V3 normal = face_normal(a, b, c);
    const float offset = dot(normal, a);
    return with_unlike_edges({
        .vertices = {a, b, c},
        .faces = {{{0, 1, 2}, normal, offset}, {{0, 2, 1}, -normal, -offset}},
        .edges = {{0, 1}, {1, 2}, {2, 0}},
    });
}

V3 Poly::support(const V3& direction) const {
    V3 best = qv_base::at(vertices, 0, "vertex");
    float farthest = dot(best, direction);
    for (const V3& vertex : vertices) {
        const float distance = dot(vertex, direction);
        if (distance > farthest) {
            farthest = distance;
            best = vertex;
        }
    }
    return best;
}

Aabb Poly::aabb() const {
    const V3& first = qv_base::at(vertices, 0, "vertex");
    // Starting from a vertex, not from a default box, keeps the origin out of the bounds unless
    // the vertices reach it.
    Aabb box{first, first};
    for (const V3& vertex : vertices) box = box.united({vertex, vertex});
    return box;
}

}  // namespace qv_physics
