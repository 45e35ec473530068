#include "qv-physics/gjk.hpp"

#include <algorithm>
#include <cmath>
#include <vector>

#include "qv-base/fatal.hpp"
#include "qv-physics/roomy.hpp"

// The method (GJK, and EPA for the depth): all differences a - b between a point of A and a point of B form a convex
// set. Its distance from the origin is the distance of the two cores. `find_nearest` walks towards the origin with
// simplices of up to four points of the set's border; when the origin lies inside, `find_depth` grows a polytope until
// it touches the border where that is nearest. Both work in doubles: triangles are tens of metres long, and a resting
// shape is in by half a millimetre.
namespace qv_physics::gjk {

namespace {

struct Vec {
    double x = 0, y = 0, z = 0;
};

Vec operator+(const Vec& a, const Vec& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
Vec operator-(const Vec& a, const Vec& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
Vec operator-(const Vec& a) {
    return {-a.x, -a.y, -a.z};
}
Vec operator*(const Vec& a, double s) {
    return {a.x * s, a.y * s, a.z * s};
}
double dot(const Vec& a, const Vec& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
Vec cross(const Vec& a, const Vec& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
Vec unit(const Vec& a) {
    return a * (1 / std::sqrt(dot(a, a)));
}
Vec wide(const V3& a) {
    return {a.x, a.y, a.z};
}
V3 narrowed(const Vec& a) {
    return {static_cast<float>(a.x), static_cast<float>(a.y), static_cast<float>(a.z)};
}

constexpr double touching = 1e-9;  // m: cores this close have no direction between them

// A solid's core at its place in the world.
class PlacedCore {
public:
    PlacedCore(const Solid& solid, const Tf& placement)
        : solid_(solid), points_(solid.points()), origin_(wide(placement.p)) {
        const M3 rotation = placement.q.matrix();
        for (int axis = 0; axis < 3; ++axis) axes_[axis] = wide(rotation.col(axis));
    }

    // The point of the core that lies farthest along the direction.
    Vec support(const Vec& direction) const {
        const Vec local{dot(axes_[0], direction), dot(axes_[1], direction), dot(axes_[2], direction)};
        const Vec point = local_support(local);
        return origin_ + axes_[0] * point.x + axes_[1] * point.y + axes_[2] * point.z;
    }

private:
    Vec local_support(const Vec& direction) const {
        const Vec half = wide(solid_.half_extents);
        switch (solid_.core) {
            case Solid::Core::Points: {
                Vec farthest = wide(points_.front());
                double reach = dot(farthest, direction);
                for (const V3& candidate : points_.subspan(1)) {
                    const Vec point = wide(candidate);
                    if (const double place = dot(point, direction); place > reach) {
                        reach = place;
                        farthest = point;
                    }
                }
                return farthest;
            }
            case Solid::Core::Box:
                return {std::copysign(half.x, direction.x), std::copysign(half.y, direction.y),
                        std::copysign(half.z, direction.z)};
            case Solid::Core::Cylinder: {
                const double across = std::sqrt(direction.x * direction.x + direction.z * direction.z);
                const double scale = across > 0 ? half.x / across : 0;
                return {direction.x * scale, std::copysign(half.y, direction.y), direction.z * scale};
            }
        }
        qv_base::fatal("a convex solid without a core");
    }

    const Solid& solid_;
    std::span<const V3> points_;
    Vec origin_;
    std::array<Vec, 3> axes_;
};

// A point of the difference set, with the point of A that it came from.
struct Vertex {
    Vec difference;
    Vec on_a;
};

struct Cores {
    PlacedCore a, b;

    Vertex support(const Vec& direction) const {
        const Vec on_a = a.support(direction);
        return {on_a - b.support(-direction), on_a};
    }
};

// Up to four vertices, and the point among them that is nearest to the origin as their weighted mean.
struct Simplex {
    std::array<Vertex, 4> vertices;
    std::array<double, 4> weights{1, 0, 0, 0};
    int size = 0;

    Vec weighted(Vec Vertex::*place) const {
        Vec sum;
        for (int i = 0; i < size; ++i) sum = sum + vertices[i].*place * weights[i];
        return sum;
    }
    Vec nearest() const { return weighted(&Vertex::difference); }
};

// A corner, an edge, a side or all of a simplex.
struct Part {
    std::array<int, 4> vertices{0, 1, 2, 3};
    int size = 0;
    std::array<double, 4> weights{};  // of its point that is nearest to the origin
    Vec nearest;
};

// The weights with which the part's vertices give the point of its line, plane or space that is nearest to the origin.
// All are 0 where the part is too flat to tell.
std::array<double, 4> origin_weights(const std::array<Vertex, 4>& vertices, const Part& part) {
    const Vec& a = vertices[part.vertices[0]].difference;
    const Vec& b = vertices[part.vertices[1]].difference;
    const Vec& c = vertices[part.vertices[2]].difference;
    const Vec& d = vertices[part.vertices[3]].difference;
    const auto shares = [](double whole, const std::array<double, 4>& parts) {
        const double scale = whole != 0 ? 1 / whole : 0;
        return std::array{parts[0] * scale, parts[1] * scale, parts[2] * scale, parts[3] * scale};
    };
    switch (part.size) {
        case 1:
            return {1, 0, 0, 0};
        case 2: {
            const Vec edge = b - a;
            return shares(dot(edge, edge), {dot(b, edge), -dot(a, edge), 0, 0});
        }
        case 3: {
            const Vec normal = cross(b - a, c - a);
            return shares(dot(normal, normal),
                          {dot(normal, cross(b, c)), dot(normal, cross(c, a)), dot(normal, cross(a, b)), 0});
        }
        default: {
            const Vec ab = cross(a, b), cd = cross(c, d);
            return shares(dot(b - a, cross(c - a, d - a)), {dot(b, cd), -dot(a, cd), dot(d, ab), -dot(c, ab)});
        }
    }
}

// The smallest part that has the point nearest to the origin.
Part nearest_part(const std::array<Vertex, 4>& vertices, Part part) {
    part.weights = origin_weights(vertices, part);
    part.nearest = {};
    for (int i = 0; i < part.size; ++i) {
        part.nearest = part.nearest + vertices[part.vertices[i]].difference * part.weights[i];
    }

    Part best = part;
    double best_squared = std::numeric_limits<double>::infinity();
    for (int left_out = 0; left_out < part.size; ++left_out) {
        if (part.weights[left_out] > 0) continue;
        // The origin lies beyond the side opposite to this vertex.
        Part side;
        for (int i = 0; i < part.size; ++i) {
            if (i != left_out) side.vertices[side.size++] = part.vertices[i];
        }
        side = nearest_part(vertices, side);
        if (const double squared = dot(side.nearest, side.nearest); squared < best_squared) {
            best_squared = squared;
            best = side;
        }
    }
    return best;
}

// Leaves only the vertices that the point nearest to the origin lies between.
Simplex reduced(const Simplex& simplex) {
    Part all;
    all.size = simplex.size;
    const Part part = nearest_part(simplex.vertices, all);
    Simplex rest;
    rest.size = part.size;
    rest.weights = part.weights;
    for (int i = 0; i < part.size; ++i) rest.vertices[i] = simplex.vertices[part.vertices[i]];
    return rest;
}

struct Nearest {
    Simplex simplex;
    bool is_apart = false;  // false: the cores touch or overlap
};

// Nothing when the cores are farther apart than `reach`.
std::optional<Nearest> find_nearest(const Cores& cores, double reach, const Vec& first_direction) {
    Simplex simplex;
    simplex.vertices[0] = cores.support(first_direction);
    simplex.size = 1;
    Vec nearest = simplex.nearest();
    double squared = dot(nearest, nearest);

    constexpr int max_rounds = 64;  // sharp cores need fewer than ten, the rim of a cylinder some more
    for (int round = 0; round < max_rounds && squared > touching * touching; ++round) {
        const Vertex vertex = cores.support(-nearest);
        const double towards = dot(nearest, vertex.difference);  // no point of the set is nearer than this / |nearest|
        if (towards > 0 && towards * towards > reach * reach * squared) return std::nullopt;
        if (squared - towards <= 1e-9 * squared) break;

        Simplex grown = simplex;
        grown.vertices[grown.size++] = vertex;
        grown = reduced(grown);
        if (grown.size == 4) return Nearest{grown, false};
        nearest = grown.nearest();
        const double grown_squared = dot(nearest, nearest);
        if (!(grown_squared < squared)) break;  // as near as doubles can tell
        simplex = grown;
        squared = grown_squared;
    }
    return Nearest{simplex, squared > touching * touching};
}

// The border of the difference set around the origin, approached from inside.
struct Depth {
    Simplex simplex;  // the point of the border that is nearest to the origin
    Vec normal;       // unit, outwards
    double depth = 0;
};

// Adds vertices until the simplex is a tetrahedron. A set without volume gives the normal of its plane instead, or one
// at right angles to its line.
std::optional<Vec> find_flat_normal(const Cores& cores, Simplex& simplex) {
    constexpr double flat = 1e-7;  // m
    const auto& vertices = simplex.vertices;
    const auto grow = [&](const Vec& direction, auto&& is_new) {
        for (const Vec& side : {direction, -direction}) {
            const Vertex vertex = cores.support(side);
            if (!is_new(vertex.difference - vertices[0].difference)) continue;
            simplex.vertices[simplex.size++] = vertex;
            return true;
        }
        return false;
    };
    constexpr std::array<Vec, 3> axes{Vec{0, 1, 0}, Vec{1, 0, 0}, Vec{0, 0, 1}};

    if (simplex.size == 1) {
        const auto is_new = [&](const Vec& offset) { return dot(offset, offset) > flat * flat; };
        if (std::ranges::none_of(axes, [&](const Vec& axis) { return grow(axis, is_new); })) return axes[0];
    }
    if (simplex.size == 2) {
        const Vec line = unit(vertices[1].difference - vertices[0].difference);
        const auto is_new = [&](const Vec& offset) {
            const Vec aside = cross(line, offset);
            return dot(aside, aside) > flat * flat;
        };
        // Two of the three axes, at the least, are not along the line.
        Vec across;
        bool found = false;
        for (const Vec& axis : axes) {
            const Vec candidate = axis - line * dot(axis, line);
            if (dot(candidate, candidate) < 0.1) continue;
            if (dot(across, across) == 0) across = unit(candidate);
            if ((found = grow(candidate, is_new))) break;
        }
        if (!found) return across;
    }
    if (simplex.size == 3) {
        const Vec& a = vertices[0].difference;
        const Vec normal = unit(cross(vertices[1].difference - a, vertices[2].difference - a));
        if (!grow(normal, [&](const Vec& offset) { return std::abs(dot(normal, offset)) > flat; })) return normal;
    }
    return std::nullopt;
}

struct Facet {
    std::array<int, 3> corners;
    Vec normal;  // unit, outwards
    double distance = 0;
};

Depth find_depth(const Cores& cores, Simplex simplex) {
    const Simplex touching_point = simplex;
    if (const auto normal = find_flat_normal(cores, simplex)) return {touching_point, *normal, 0};

    thread_local std::vector<Vertex> vertices = roomy<Vertex>(128);
    thread_local std::vector<Facet> facets = roomy<Facet>(256);
    thread_local std::vector<std::array<int, 2>> rim = roomy<std::array<int, 2>>(128);
    vertices.assign(simplex.vertices.begin(), simplex.vertices.end());
    facets.clear();
    Vec inside;
    for (const Vertex& vertex : vertices) inside = inside + vertex.difference * 0.25;

    const auto add_facet = [&](int a, int b, int c) {
        const Vec& corner = vertices[a].difference;
        const Vec normal = cross(vertices[b].difference - corner, vertices[c].difference - corner);
        if (!(dot(normal, normal) > 1e-24)) return;  // a sliver: its neighbours cover it
        const Vec outwards = unit(dot(normal, corner - inside) < 0 ? -normal : normal);
        facets.push_back({{a, b, c}, outwards, dot(outwards, corner)});
    };
    add_facet(0, 1, 2);
    add_facet(0, 1, 3);
    add_facet(0, 2, 3);
    add_facet(1, 2, 3);

    constexpr int max_rounds = 100;
    constexpr double tolerance = 1e-7;  // m
    Facet nearest;
    for (int round = 0;; ++round) {
        nearest = *std::ranges::min_element(facets, {}, &Facet::distance);
        const Vertex vertex = cores.support(nearest.normal);
        const bool is_on_border = dot(vertex.difference, nearest.normal) - nearest.distance <= tolerance;
        if (is_on_border || round == max_rounds) break;

        // The new vertex takes the place of the facets that it sees; the edges that only one of them has are their rim.
        const int added = static_cast<int>(vertices.size());
        vertices.push_back(vertex);
        rim.clear();
        std::erase_if(facets, [&](const Facet& facet) {
            if (dot(facet.normal, vertex.difference) <= facet.distance) return false;
            for (int i = 0; i < 3; ++i) {
                const auto [low, high] = std::minmax(facet.corners[i], facet.corners[(i + 1) % 3]);
                const std::array<int, 2> edge{low, high};
                if (std::erase(rim, edge) == 0) rim.push_back(edge);
            }
            return true;
        });
        for (const auto& [from, to] : rim) add_facet(from, to, added);
    }

    // A flat side of the set consists of several facets. The origin is opposite to one of them.
    Simplex border;
    double border_squared = std::numeric_limits<double>::infinity();
    for (const Facet& facet : facets) {
        const bool is_same_side =
            facet.distance <= nearest.distance + tolerance && dot(facet.normal, nearest.normal) > 1 - 1e-9;
        if (!is_same_side) continue;
        Simplex corners;
        for (const int corner : facet.corners) corners.vertices[corners.size++] = vertices[corner];
        corners = reduced(corners);
        const Vec point = corners.nearest();
        if (const double squared = dot(point, point); squared < border_squared) {
            border_squared = squared;
            border = corners;
        }
    }
    return {border, nearest.normal, nearest.distance};
}

}  // namespace

Solid Solid::of(const Shape& shape) {
    Solid solid;
    switch (shape.kind()) {
        case ShapeKind::Sphere:
            solid.corner_count = 1;
            solid.rounding = std::get<Sphere>(shape.form).radius;
            return solid;
        case ShapeKind::Capsule: {
            const auto& capsule = std::get<Capsule>(shape.form);
            solid.corners = {capsule.a, capsule.b};
            solid.corner_count = 2;
            solid.rounding = capsule.radius;
            return solid;
        }
        case ShapeKind::Box:
            solid.core = Core::Box;
            solid.half_extents = std::get<Box>(shape.form).half_extents;
            return solid;
        case ShapeKind::Cylinder: {
            const auto& [half_height, radius] = std::get<Cylinder>(shape.form);
            solid.core = Core::Cylinder;
            solid.rounding = std::min(std::min(half_height, radius) / 2, 0.05f);
            solid.half_extents = {radius - solid.rounding, half_height - solid.rounding, radius - solid.rounding};
            return solid;
        }
        case ShapeKind::Convex:
            solid.poly = std::get<Convex>(shape.form).get();
            return solid;
        case ShapeKind::Mesh:
        case ShapeKind::Compound:
            break;
    }
    qv_base::fatal("a mesh or a compound is not one convex solid");
}

Solid Solid::triangle(const std::array<V3, 3>& corners) {
    Solid solid;
    solid.corners = corners;
    solid.corner_count = 3;
    return solid;
}

std::span<const V3> Solid::points() const {
    return poly ? std::span(poly->vertices) : std::span(corners).first(corner_count);
}

V3 Solid::untilted_point(const V3& point, const V3& tilted_normal, const V3& normal) const {
    V3 on_core = point - tilted_normal * rounding;
    if (core == Core::Cylinder) {
        const float across = std::sqrt(normal.x * normal.x + normal.z * normal.z);
        const bool stands = across < 0.02f;
        if (!stands) {
            const float scale = half_extents.x / across;
            on_core = {normal.x * scale, on_core.y, normal.z * scale};
        }
    }
    return on_core + normal * rounding;
}

std::optional<Contact> convex_contact(const Solid& a, const Tf& placement_a, const Solid& b, const Tf& placement_b,
                                      float reach, const V3& normal_guess) {
    const Cores cores{PlacedCore(a, placement_a), PlacedCore(b, placement_b)};
    const double rounding_a = a.rounding, rounding_b = b.rounding;
    const V3 guess = direction_or(normal_guess, direction_or(placement_b.p - placement_a.p, {0, 1, 0}));

    const auto nearest = find_nearest(cores, reach + rounding_a + rounding_b, wide(guess));
    if (!nearest) return std::nullopt;

    Simplex simplex = nearest->simplex;
    Vec normal;
    double distance = 0;
    if (nearest->is_apart) {
        const Vec between = simplex.nearest();
        distance = std::sqrt(dot(between, between));
        normal = between * (-1 / distance);
    } else {
        const Depth inside = find_depth(cores, simplex);
        simplex = inside.simplex;
        normal = inside.normal;
        distance = -inside.depth;
    }
    const Vec core_a = simplex.weighted(&Vertex::on_a), core_b = core_a - simplex.nearest();
    return Contact{narrowed(normal), static_cast<float>(distance - rounding_a - rounding_b),
                   narrowed(core_a + normal * rounding_a), narrowed(core_b - normal * rounding_b)};
}

std::optional<RayContact> ray_convex(const Solid& solid, const V3& start, const V3& direction, float max_fraction) {
    Solid point;
    point.corner_count = 1;

    // Nothing of the solid lies before the plane at its nearest point, so the ray may advance to that plane at once.
    float fraction = 0;
    V3 normal;
    constexpr int max_rounds = 64;
    for (int round = 0; round < max_rounds; ++round) {
        const auto contact = convex_contact(point, {{}, start + direction * fraction}, solid, {});
        const bool is_outside = contact->distance > 0;
        if (round == 0 && !is_outside) return std::nullopt;
        if (is_outside) normal = contact->normal;
        if (contact->distance <= 1e-5f) break;

        const float approach = dot(direction, normal);
        if (approach <= 0) return std::nullopt;
        fraction += contact->distance / approach;
        if (!(fraction <= max_fraction)) return std::nullopt;
    }
    return RayContact{fraction, -normal};
}

}  // namespace qv_physics::gjk
