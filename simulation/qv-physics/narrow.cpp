#include "qv-physics/narrow.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>
#include <span>

#include "qv-physics/gjk.hpp"
#include "qv-physics/mesh_patch.hpp"
#include "qv-physics/polytope_contact.hpp"

namespace qv_physics::narrow {

namespace {

// What is looked for, and where it goes.
struct Search {
    float margin = 0;
    const TriangleFilter& filter;
    std::span<const WorldPoint> known;
    std::vector<RawContact>& contacts;
};

bool is_polytope(const Shape& shape) {
    return shape.kind() == ShapeKind::Box || shape.kind() == ShapeKind::Convex;
}

// A cylinder of radius and half height 1, as good as round for one that stands.
const Poly& unit_prism() {
    static const Poly prism = [] {
        constexpr int sides = 16;
        std::vector<V3> corners;
        for (int i = 0; i < sides; ++i) {
            const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(i) / sides;
            for (const float y : {-1.0f, 1.0f}) corners.push_back({cosine(angle), y, sine(angle)});
        }
        return Poly::hull(corners).value();
    }();
    return prism;
}

void place(const Shape& shape, const Tf& placement, PlacedPoly& placed) {
    static const Poly unit_cube = Poly::cuboid({1, 1, 1});
    if (const auto* box = std::get_if<Box>(&shape.form)) {
        placed.place(unit_cube, placement, box->half_extents);
    } else if (const auto* cylinder = std::get_if<Cylinder>(&shape.form)) {
        placed.place(unit_prism(), placement, {cylinder->radius, cylinder->half_height, cylinder->radius});
    } else {
        placed.place(*std::get<Convex>(shape.form), placement);
    }
}

// Whether the shape ends in a flat side along that direction: a polytope does anywhere, a cylinder with its lids.
bool is_flat_along(const Shape& shape, const Tf& placement, const V3& direction) {
    constexpr float standing = 0.98f;  // cosine
    return is_polytope(shape) ||
           (shape.kind() == ShapeKind::Cylinder && std::abs(dot(placement.q.rotate({0, 1, 0}), direction)) > standing);
}

void sphere_sphere(float radius_a, const V3& centre_a, std::uint32_t key_a,  //
                   float radius_b, const V3& centre_b, std::uint32_t key_b,  //
                   float margin, std::vector<RawContact>& contacts) {
    const V3 between = centre_b - centre_a;
    const V3 normal = direction_or(between, {0, 1, 0});
    const float separation = length(between) - radius_a - radius_b;
    if (!(separation < margin)) return;
    contacts.push_back({centre_a + normal * (radius_a + separation * 0.5f), normal, separation, key_a, key_b});
}

// The convex solver's contact: one point.
std::optional<RawContact> touch_once(const gjk::Solid& a, const Tf& placement_a, std::uint32_t key_a,  //
                                     const gjk::Solid& b, const Tf& placement_b, std::uint32_t key_b, float margin) {
    const auto touch = gjk::convex_contact(a, placement_a, b, placement_b, margin);
    if (!touch || !(touch->distance < margin)) return std::nullopt;
    return RawContact{(touch->on_a + touch->on_b) * 0.5f, touch->normal, touch->distance, key_a, key_b};
}

// Appends the contact or, where a cylinder or capsule stands or lies, the ends of the area of contact: A is tilted a
// little each way, and what then touches first is a contact of the untilted A too.
void push_with_tilts(const RawContact& touch, const gjk::Solid& a, const Tf& placement_a, const gjk::Solid& b,
                     const Tf& placement_b, float margin, std::vector<RawContact>& contacts) {
    if (a.is_ball() || b.is_ball()) {
        contacts.push_back(touch);
        return;
    }
    const std::size_t first = contacts.size();
    const V3& normal = touch.normal;
    const V3 touch_on_a = touch.position - normal * (touch.separation * 0.5f);
    const float same_point = 0.04f * length(touch_on_a - placement_a.p);
    const auto is_known = [&](const V3& position) {
        return std::ranges::any_of(std::span(contacts).subspan(first), [&](const RawContact& known) {
            return length_squared(known.position - position) < same_point * same_point;
        });
    };

    const V3 local_normal = placement_a.q.rotate_inverse(normal);
    const V3 tangent = tangent_of(normal);
    const V3 bitangent = cross(normal, tangent);
    for (const V3& axis : {tangent, -tangent, bitangent, -bitangent}) {
        constexpr float half_sine = 0.0049999f, half_cosine = 0.9999875f;  // 0.01 rad
        const Quat tilt{axis.x * half_sine, axis.y * half_sine, axis.z * half_sine, half_cosine};
        const Tf tilted{tilt * placement_a.q, placement_a.p};
        const auto probe = gjk::convex_contact(a, tilted, b, placement_b, margin + 1, normal);
        if (!probe) continue;
        const V3 on_a = placement_a.apply(
            a.untilted_point(tilted.apply_inv(probe->on_a), tilted.q.rotate_inverse(probe->normal), local_normal));
        const float separation = dot(probe->on_b - on_a, normal);
        const V3 position = on_a + normal * (separation * 0.5f);
        if (!(separation < margin) || is_known(position)) continue;
        contacts.push_back({position, normal, separation, touch.key_a, touch.key_b});
    }

    // Two ends hold without the first point, which may lie anywhere between them and jump about from step to step.
    if (contacts.size() - first >= 2) return;
    if (is_known(touch.position)) contacts.pop_back();
    contacts.push_back(touch);
}

// What rests across the edge of a triangle touches that edge, a hair's breadth off the face's normal. Makes it a
// contact with the face, or the shape would creep away from the edge.
void settle_on_face(RawContact& touch, const gjk::Solid& solid, const Tf& placement, const PlacedTriangle& triangle) {
    if (!triangle.is_touched_flat(touch.normal)) return;
    const V3 normal = dot(touch.normal, triangle.normal) > 0 ? triangle.normal : -triangle.normal;
    const V3 half_gap = touch.normal * (touch.separation * 0.5f);
    const V3 on_solid = placement.apply(solid.untilted_point(placement.apply_inv(touch.position - half_gap),
                                                             placement.q.rotate_inverse(touch.normal),
                                                             placement.q.rotate_inverse(normal)));
    touch.separation = dot(touch.position + half_gap - on_solid, normal);
    touch.position = on_solid + normal * (touch.separation * 0.5f);
    touch.normal = normal;
}

// Whether two normals run along each other, either way round, rather than across.
bool is_along(const V3& normal_a, const V3& normal_b) {
    return is_same_side(normal_a, normal_b) || is_same_side(normal_a, -normal_b);
}

// Where a body was held by the plane of the triangle in the step before: the triangle's normal that points away from
// it.
std::optional<V3> held_inwards(const PlacedTriangle& triangle, std::span<const WorldPoint> known) {
    const auto holds = [&](const WorldPoint& point) {
        const V3 on_mesh = point.position + point.normal * (point.separation * 0.5f);
        return is_along(point.normal, triangle.normal) && triangle.has_in_plane(on_mesh);
    };
    const auto point = std::ranges::find_if(known, holds);
    if (point == known.end()) return std::nullopt;
    return dot(point->normal, triangle.normal) > 0 ? triangle.normal : -triangle.normal;
}

// Appends a contact with the face of the triangle for each of the body's vertices that is no farther above it than
// `margin`. The body reaches out by `rounding` around them. Above is where it was held before, or else where its middle
// is.
void push_points(const PlacedPoly& body, float rounding, std::uint32_t key, const PlacedTriangle& triangle,
                 float margin, std::span<const WorldPoint> known, std::vector<RawContact>& contacts) {
    const V3& on_face = triangle.corners[0];
    const bool is_above = dot(body.centre - on_face, triangle.normal) > 0;
    const V3 inwards = held_inwards(triangle, known).value_or(is_above ? -triangle.normal : triangle.normal);
    for (const V3& vertex : body.vertices) {
        const V3 point = vertex + inwards * rounding;
        const float separation = dot(on_face - point, inwards);
        if (!(separation < margin) || !triangle.is_straight_below(point)) continue;
        contacts.push_back({point + inwards * (separation * 0.5f), inwards, separation, key, triangle.key});
    }
}

// Neighbouring triangles report the same contact on their common edge: of each group from `first` on, the deepest
// stays.
void merge_duplicates(std::vector<RawContact>& contacts, std::size_t first) {
    std::size_t kept_end = first;
    for (std::size_t i = first; i < contacts.size(); ++i) {
        const RawContact contact = contacts[i];
        const auto is_same = [&](const RawContact& kept) {
            return length_squared(kept.position - contact.position) < 1e-6f && dot(kept.normal, contact.normal) > 0.99f;
        };
        const auto kept = std::find_if(contacts.begin() + first, contacts.begin() + kept_end, is_same);
        if (kept == contacts.begin() + kept_end) {
            contacts[kept_end++] = contact;
        } else if (contact.separation < kept->separation) {
            *kept = contact;
        }
    }
    contacts.resize(kept_end);
}

// The floor and the walls of a mesh each keep four contacts.
void reduce_each_side(std::vector<RawContact>& contacts, std::size_t first, std::span<const WorldPoint> known) {
    thread_local std::vector<RawContact> rest = roomy<RawContact>(64);
    rest.assign(contacts.begin() + static_cast<std::ptrdiff_t>(first), contacts.end());
    contacts.resize(first);
    while (!rest.empty()) {
        const std::size_t start = contacts.size();
        const V3 direction = rest.front().normal;
        std::erase_if(rest, [&](const RawContact& contact) {
            if (!is_same_side(contact.normal, direction)) return false;
            contacts.push_back(contact);
            return true;
        });
        reduce(contacts, start, known);
    }
}

// Whether a body that comes towards a triangle will pass it, since the two hardly reach into each other across another
// face: a hull that lies on a kerb must not stop at the kerb's next triangle.
bool will_pass(const PlacedPoly& body, const PlacedPoly& triangle, const RawContact& contact) {
    constexpr float hardly = 0.01f;  // m
    const auto are_apart = [&](const PlacedPoly& one, const PlacedPoly& other) {
        return std::ranges::any_of(one.planes, [&](const PlacedPoly::Plane& plane) {
            const auto is_above = [&](const V3& vertex) { return dot(plane.normal, vertex) - plane.offset > -hardly; };
            return !is_along(plane.normal, contact.normal) && std::ranges::all_of(other.vertices, is_above);
        });
    };
    return contact.separation > 0 && (are_apart(body, triangle) || are_apart(triangle, body));
}

// What hardly meets the side of something is pushed aside. But the narrowest ledge holds what stands on it.
bool is_standing(const V3& contact_normal) {
    return is_along(contact_normal, {0, 1, 0});
}

// Whether a triangle, one of those around the body, touches it only because one of the two reaches a little into the
// other's side. A barrier is made of pieces that never quite line up: the end of the next one has to push a car aside,
// not to stop it.
bool hardly_reaches_in(const PlacedTriangle& triangle, std::span<const PlacedTriangle> around, const PlacedPoly& body,
                       const V3& contact_normal) {
    if (is_standing(contact_normal)) return false;
    const auto is_little = [](float depth, const Extent& extent) {
        return depth < std::min(0.05f, 0.25f * (extent.high - extent.low));
    };
    if (!is_along(triangle.normal, contact_normal)) {
        const float plane = dot(triangle.normal, triangle.corners[0]);
        const Extent extent = body.along(triangle.normal);
        if (is_little(std::min(plane - extent.low, extent.high - plane), extent)) return true;
    }
    // In the middle of a wall a triangle ends where the next one begins: the whole surface has to end there.
    const auto is_same_surface = [&](const PlacedTriangle& other) {
        const auto is_in_plane = [&](const V3& corner) { return triangle.has_in_plane(corner); };
        return other.is_one_surface_with(triangle) && std::ranges::any_of(other.corners, is_in_plane);
    };
    return std::ranges::any_of(body.planes, [&](const PlacedPoly::Plane& plane) {
        if (is_standing(plane.normal) || is_along(plane.normal, contact_normal)) return false;
        const auto hardly_crosses = [&](const PlacedTriangle& piece) {
            const auto [a, b, c] = piece.corners;
            const auto [low, high] = std::minmax({dot(plane.normal, a), dot(plane.normal, b), dot(plane.normal, c)});
            return is_little(plane.offset - low, {low, high});
        };
        const auto goes_on = [&](const PlacedTriangle& other) {
            return !hardly_crosses(other) && is_same_surface(other);
        };
        return hardly_crosses(triangle) && std::ranges::none_of(around, goes_on);
    });
}

// Appends the contacts of a convex shape, as A, with the triangles of a mesh, as B.
void mesh_convex(const Shape& convex, const Tf& placement, std::uint32_t key, const Mesh& mesh,
                 const Tf& mesh_placement, const Search& search) {
    const auto& [margin, filter, known, contacts] = search;
    thread_local MeshPatch patch;
    patch.fill(mesh, mesh_placement, convex.aabb(placement).widened(margin), filter);
    if (patch.triangles().empty()) return;

    thread_local PlacedPoly body, side;
    const auto solid = gjk::Solid::of(convex);
    const bool has_corners = is_polytope(convex) || convex.kind() == ShapeKind::Cylinder;
    if (has_corners) {
        place(convex, placement, body);
    } else {
        body.place_points(solid.points(), placement);
    }

    const std::size_t first = contacts.size();
    for (const PlacedTriangle& triangle : patch.triangles()) {
        const auto find_cover = [&](const RawContact& contact) {
            const V3 on_mesh = contact.position + contact.normal * (contact.separation * 0.5f);
            return patch.find_cover(triangle, on_mesh, -contact.normal, body.centre);
        };
        const PlacedTriangle* cover = nullptr;
        bool lies_on_it = false;
        if (is_flat_along(convex, placement, triangle.normal)) {
            const std::size_t first_here = contacts.size();
            side.place_triangle(triangle.corners);
            poly_poly(body, key, side, triangle.key, margin, contacts);
            const auto here = std::span(contacts).subspan(first_here);
            if (here.empty()) continue;
            const RawContact& deepest = *std::ranges::min_element(here, {}, &RawContact::separation);
            if (will_pass(body, side, deepest)) {
                contacts.resize(first_here);
                continue;
            }
            cover = find_cover(deepest);
            // The middle of a thin thing that tumbles gets through a surface before the rest. It has to go back.
            const auto held = held_inwards(triangle, known);
            const bool has_come_through = held && is_same_side(here.front().normal, -*held);
            if (cover || has_come_through || hardly_reaches_in(triangle, patch.triangles(), body, deepest.normal)) {
                contacts.resize(first_here);
            }
            if (has_come_through) {
                push_points(body, 0, key, triangle, margin, known, contacts);
                continue;
            }
        } else {
            const auto other = gjk::Solid::triangle(triangle.corners);
            auto touch = touch_once(solid, placement, key, other, {}, triangle.key, margin);
            if (!touch) continue;
            settle_on_face(*touch, solid, placement, triangle);
            cover = find_cover(*touch);
            lies_on_it = convex.kind() == ShapeKind::Capsule && triangle.is_touched_flat(touch->normal);
            if (!cover) push_with_tilts(*touch, solid, placement, other, {}, margin, contacts);
        }

        // A thin corner or a capsule that went through a surface at a seam is out of each triangle sooner sideways. It
        // still has to go back the way it came. And a capsule that comes down on one end needs to feel the other end
        // coming, or the two take turns in going deeper.
        const bool is_one_surface = cover && cover->is_one_surface_with(triangle);
        if (is_one_surface || lies_on_it) {
            push_points(body, has_corners ? 0 : solid.rounding, key, triangle, has_corners ? 0 : margin, known,
                        contacts);
        }
    }
    merge_duplicates(contacts, first);
    reduce_each_side(contacts, first, known);
}

// Whether two solids that touch along `normal` lie beside each other but for a graze. What slides along a row of blocks
// would otherwise stop at the next one's end: its own weight presses it a little into the row.
bool only_graze(const PlacedPoly& a, const PlacedPoly& b, const V3& normal) {
    if (is_standing(normal)) return false;
    const auto lies_beside = [&](const PlacedPoly& one, const PlacedPoly& other) {
        return std::ranges::any_of(one.planes, [&](const PlacedPoly::Plane& plane) {
            if (is_along(plane.normal, normal)) return false;
            const auto [low, high] = other.along(plane.normal);
            const float thinner = std::min(high - low, plane.offset - one.along(plane.normal).low);
            return plane.offset - low < std::min(0.02f, 0.1f * thinner);
        });
    };
    return lies_beside(a, b) || lies_beside(b, a);
}

// Flat sides meet in an area.
void flat_flat(const Shape& a, const Tf& placement_a, std::uint32_t key_a,  //
               const Shape& b, const Tf& placement_b, std::uint32_t key_b, const Search& search) {
    thread_local PlacedPoly placed_a, placed_b;
    place(a, placement_a, placed_a);
    place(b, placement_b, placed_b);
    const std::size_t first = search.contacts.size();
    poly_poly(placed_a, key_a, placed_b, key_b, search.margin, search.contacts);
    if (search.contacts.size() == first) return;
    if (only_graze(placed_a, placed_b, search.contacts.back().normal)) return search.contacts.resize(first);
    reduce(search.contacts, first, search.known);
}

// A round shape, as A, against anything convex.
void round_convex(const Shape& a, const Tf& placement_a, std::uint32_t key_a,  //
                  const Shape& b, const Tf& placement_b, std::uint32_t key_b, const Search& search) {
    const float margin = search.margin;
    // Of a large box only the part near the other shape counts: tilted as a whole it would leave the other's reach.
    struct Part {
        gjk::Solid solid;
        Tf placement;
    };
    const auto part_near = [&](const Shape& shape, const Tf& placement, const Aabb& region) -> std::optional<Part> {
        const auto* box = std::get_if<Box>(&shape.form);
        if (!box) return Part{gjk::Solid::of(shape), placement};
        const auto clipped = clip_box(box->half_extents, placement, region);
        if (!clipped) return std::nullopt;
        return Part{gjk::Solid::of({Box{clipped->half_extents}}), clipped->placement};
    };
    const auto part_a = part_near(a, placement_a, b.aabb(placement_b).widened(1 + margin));
    const auto part_b = part_near(b, placement_b, a.aabb(placement_a).widened(1 + margin));
    if (!part_a || !part_b) return;
    const auto touch =
        touch_once(part_a->solid, part_a->placement, key_a, part_b->solid, part_b->placement, key_b, margin);
    if (!touch) return;
    if (is_flat_along(a, placement_a, touch->normal) && is_flat_along(b, placement_b, touch->normal)) {
        flat_flat(a, placement_a, key_a, b, placement_b, key_b, search);
        return;
    }
    push_with_tilts(*touch, part_a->solid, part_a->placement, part_b->solid, part_b->placement, margin,
                    search.contacts);
}

void swap_sides(std::vector<RawContact>& contacts, std::size_t first) {
    for (RawContact& contact : std::span(contacts).subspan(first)) {
        contact.normal = -contact.normal;
        std::swap(contact.key_a, contact.key_b);
    }
}

void collide_placed(const Shape& a, const Tf& placement_a, std::uint32_t key_a,  //
                    const Shape& b, const Tf& placement_b, std::uint32_t key_b, const Search& search) {
    const auto& [margin, filter, known, contacts] = search;
    const auto child_key = [](std::uint32_t outer_key, std::uint32_t index) { return outer_key ? outer_key : index; };
    if (const auto* children = std::get_if<Compound>(&a.form)) {
        for (std::uint32_t i = 0; i < children->size(); ++i) {
            const auto& [shape, placement] = (*children)[i];
            collide_placed(shape, placement_a.mul(placement), child_key(key_a, i), b, placement_b, key_b, search);
        }
        return;
    }
    if (const auto* children = std::get_if<Compound>(&b.form)) {
        for (std::uint32_t i = 0; i < children->size(); ++i) {
            const auto& [shape, placement] = (*children)[i];
            collide_placed(a, placement_a, key_a, shape, placement_b.mul(placement), child_key(key_b, i), search);
        }
        return;
    }

    const auto* mesh_a = std::get_if<SharedMesh>(&a.form);
    const auto* mesh_b = std::get_if<SharedMesh>(&b.form);
    if (mesh_a && mesh_b) return;
    if (mesh_b) {
        mesh_convex(a, placement_a, key_a, **mesh_b, placement_b, search);
        return;
    }
    if (mesh_a) {
        const std::size_t first = contacts.size();
        mesh_convex(b, placement_b, key_b, **mesh_a, placement_a, search);
        swap_sides(contacts, first);
        return;
    }

    const auto* sphere_a = std::get_if<Sphere>(&a.form);
    const auto* sphere_b = std::get_if<Sphere>(&b.form);
    if (sphere_a && sphere_b) {
        sphere_sphere(sphere_a->radius, placement_a.p, key_a, sphere_b->radius, placement_b.p, key_b, margin, contacts);
    } else if (is_polytope(a) && is_polytope(b)) {
        flat_flat(a, placement_a, key_a, b, placement_b, key_b, search);
    } else if (is_polytope(a)) {
        const std::size_t first = contacts.size();
        round_convex(b, placement_b, key_b, a, placement_a, key_a, search);
        swap_sides(contacts, first);
    } else {
        round_convex(a, placement_a, key_a, b, placement_b, key_b, search);
    }
}

}  // namespace

void collide_keyed(const Shape& a, const Tf& placement_a, std::uint32_t key_a,  //
                   const Shape& b, const Tf& placement_b, std::uint32_t key_b,  //
                   float margin, std::vector<RawContact>& contacts, const TriangleFilter& filter,
                   std::span<const WorldPoint> known) {
    // The pair is looked at from its own middle. A kilometre from the world's origin, sums of 32-bit products are off
    // by more than the half millimetre by which a resting body sinks in.
    const bool is_mesh_first = a.kind() == ShapeKind::Mesh;
    const V3 origin = is_mesh_first ? placement_b.p : placement_a.p;
    const std::size_t first = contacts.size();
    thread_local std::vector<WorldPoint> near = roomy<WorldPoint>(64);
    near.clear();
    for (const auto& [position, normal, separation] : known) {  // as seen from what touches the mesh
        near.push_back({position - origin, is_mesh_first ? -normal : normal, separation});
    }
    collide_placed(a, {placement_a.q, placement_a.p - origin}, key_a, b, {placement_b.q, placement_b.p - origin}, key_b,
                   {margin, filter, near, contacts});
    for (RawContact& contact : std::span(contacts).subspan(first)) contact.position += origin;
}

void collide(const Shape& a, const Tf& placement_a, const Shape& b, const Tf& placement_b, float margin,
             std::vector<RawContact>& contacts, const TriangleFilter& filter, std::span<const WorldPoint> known) {
    collide_keyed(a, placement_a, 0, b, placement_b, 0, margin, contacts, filter, known);
}

namespace {

constexpr float equally_deep = 0.0005f;  // m: the play of a resting body
using Four = std::array<std::size_t, 4>;

bool is_same_place(const WorldPoint& known, const RawContact& contact) {
    constexpr float same_place = 0.02f;  // m
    return length_squared(known.position - contact.position) < same_place * same_place;
}

// The four contacts that held the body in the step before, unless another one has got clearly deeper than all of them.
std::optional<Four> still_held(std::span<const RawContact> all, std::span<const WorldPoint> known) {
    Four held;
    std::size_t count = 0;
    float deepest_held = std::numeric_limits<float>::infinity();
    for (const WorldPoint& point : known) {
        const auto contact = std::ranges::min_element(
            all, {}, [&](const RawContact& one) { return length_squared(point.position - one.position); });
        if (!is_same_place(point, *contact)) continue;
        const auto index = static_cast<std::size_t>(contact - all.begin());
        if (std::find(held.begin(), held.begin() + count, index) != held.begin() + count) continue;
        if (count == held.size()) return std::nullopt;
        held[count++] = index;
        deepest_held = std::min(deepest_held, contact->separation);
    }
    const float deepest = std::ranges::min_element(all, {}, &RawContact::separation)->separation;
    if (count < held.size() || deepest < deepest_held - 4 * equally_deep) return std::nullopt;
    return held;
}

}  // namespace

void reduce(std::vector<RawContact>& contacts, std::size_t first, std::span<const WorldPoint> known) {
    const auto all = std::span(contacts).subspan(first);
    if (all.size() <= 4) return;

    // A resting body must keep its four points, or it would shiver from one choice to the next, and a heap of tyres
    // would come down by itself. So it keeps all four while they hold it as well as others would; till then, what it
    // already stands on counts for more; of contacts that are nearly as good, the first counts; and depth only when it
    // differs by more than the play of a resting body.
    const auto is_clearly_better = [](float score, float best) { return score > best * 1.01f + 1e-6f; };
    const auto is_known = [&](const RawContact& contact) {
        return std::ranges::any_of(known, [&](const WorldPoint& point) { return is_same_place(point, contact); });
    };

    Four chosen;
    std::size_t chosen_count = 0;
    const auto choose = [&](auto&& score) -> const V3& {
        std::size_t best = all.size();
        float best_score = 0;
        for (std::size_t i = 0; i < all.size(); ++i) {
            if (std::find(chosen.begin(), chosen.begin() + chosen_count, i) != chosen.begin() + chosen_count) continue;
            const float value = score(all[i]) * (is_known(all[i]) ? 1.2f : 1.0f);
            if (best == all.size() || is_clearly_better(value, best_score)) {
                best = i;
                best_score = value;
            }
        }
        chosen[chosen_count++] = best;
        return all[best].position;
    };
    const auto area = [](const V3& point, const V3& from, const V3& to) {
        return length_squared(cross(point - from, to - from));
    };

    const float deepest = std::ranges::min_element(all, {}, &RawContact::separation)->separation;
    V3 centre;
    for (const RawContact& contact : all) centre += contact.position * (1.0f / static_cast<float>(all.size()));

    const V3& p0 = choose([&](const RawContact& contact) {
        const float deep = is_known(contact) ? 4 * equally_deep : equally_deep;
        return contact.separation < deepest + deep ? length_squared(contact.position - centre) : -1.0f;
    });
    const V3& p1 = choose([&](const RawContact& contact) { return length_squared(contact.position - p0); });
    const V3& p2 = choose([&](const RawContact& contact) { return area(contact.position, p0, p1); });
    choose([&](const RawContact& contact) {
        // All points on the last free side of a box are equal by the larger area. The smaller one tells the corner.
        const auto [smaller, larger] = std::minmax({area(contact.position, p0, p1), area(contact.position, p1, p2)});
        return larger + 0.1f * smaller;
    });

    // Grows with the area that four contacts span, in whatever order they are.
    const auto width = [&](const Four& four) {
        const auto triangle = [&](int a, int b, int c) {
            return std::sqrt(area(all[four[a]].position, all[four[b]].position, all[four[c]].position));
        };
        return triangle(0, 1, 2) + triangle(0, 1, 3) + triangle(0, 2, 3) + triangle(1, 2, 3);
    };
    if (const auto held = still_held(all, known); held && width(*held) > 0.8f * width(chosen)) chosen = *held;
    std::ranges::sort(chosen);
    for (std::size_t i = 0; i < chosen.size(); ++i) all[i] = all[chosen[i]];
    contacts.resize(first + chosen.size());
}

}  // namespace qv_physics::narrow
