/*
 * Reads the rigid bodies of a Havok file as props: name, place, surface, mass and, where one can
 * be built, a shape. One shape reader serves all bodies of a file, because it remembers shapes by
 * their place in the file and hulls by their corners. A body that cannot be decoded, or that lacks
 * motion or transform, makes the whole file an error, while a shape that cannot be built just
 * leaves that body without one. Shapes made of triangles are built on request.
 */
#include "qv-driving/props.hpp"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "qv-driving/havok_file.hpp"
#include "qv-driving/orientation.hpp"

namespace qv_driving {

namespace {

using hkx::reflect::Value;
using qv_math::Tf;
using qv_math::V3;
using qv_physics::Shape;
using Triangle = qv_physics::Mesh::Triangle;

// Built in place: g++ 12 suspects a finished shape that is moved into the optional.
template <typename Form>
std::optional<Shape> shape_of(Form form) {
    std::optional<Shape> shape(std::in_place);
    shape->form = std::move(form);
    return shape;
}

// A mesh that carries its triangles itself, as pieces of which each has its own vertices.
class MeshReader {
public:
    explicit MeshReader(HavokFile& file) : file_(file) {}

    // Moves the collected vertices and triangles into the result, so a reader serves for one mesh.
    // Anything but the expected child class gives no shape.
    std::optional<Shape> read(const Value& tree) {
        constexpr std::string_view class_name = "hkpStorageExtendedMeshShape";
        const auto child = tree.pointer("child", "childShape");
        if (!child || file_.pack.class_at(*child) != class_name) return std::nullopt;
        const auto shape = file_.follow(child, class_name);
        if (!shape) return std::nullopt;
        // Needed before the first piece, whose vertices are multiplied by it. Without a usable
        // scaling the mesh keeps its size.
        scaling_ = finite_vector(shape->floats("scaling")).value_or(V3{1, 1, 1});
        const Value::Array* subparts = shape->array("trianglesSubparts");
        const Value::Array* storages = shape->array("meshstorage");
        if (!subparts || !storages) return std::nullopt;
        // The two arrays run in parallel: entry i of one tells how many triangles to take from the
        // storage at entry i of the other. What the longer one has beyond that is left out.
        const std::size_t count = std::min(subparts->values().size(), storages->values().size());
        for (std::size_t i = 0; i < count; ++i) {
            // One unreadable piece voids the mesh; a wall with a hole in it would be worse than
            // none.
            if (!add_piece(subparts->values()[i], storages->values()[i])) return std::nullopt;
        }
        if (triangles_.empty()) return std::nullopt;
        return shape_of(std::make_shared<const qv_physics::Mesh>(std::move(vertices_), std::move(triangles_)));
    }

private:
    bool add_piece(const Value& subpart, const Value& storage_pointer) {
        const auto storage = file_.follow(storage_pointer.pointer(), "hkpStorageExtendedMeshShapeMeshSubpartStorage");
        const auto triangle_count = subpart.integer("numTriangleShapes");
        const Value::Array* vertices = storage ? storage->array("vertices") : nullptr;
        if (!vertices || !triangle_count) return false;

        // All pieces end up in one vertex list, while their indices count from their own first
        // vertex. After a piece of 100 vertices, index 3 of the next becomes 103.
        const std::size_t first_vertex = vertices_.size();
        for (std::size_t i = 0; i < vertices->size(); ++i) {
            const auto vertex = vertices->width() > 0 ? finite_vector(vertices->floats(i)) : std::nullopt;
            if (!vertex) return false;
            vertices_.push_back(multiply(*vertex, scaling_));
        }

        const Value::Array* indices = storage->array("indices32");
        // The wide indices go first; the narrow ones are read where those are absent or empty.
        if (!indices || indices->size() == 0) indices = storage->array("indices16");
        return indices && add_triangles(indices->integers(), *triangle_count, first_vertex);
    }

    // Four indices make a triangle; the last of them is not used.
    bool add_triangles(std::span<const std::int64_t> indices, std::int64_t count, std::size_t first_vertex) {
        // Checked before the loop, which then can step by four without running past the end. Ten
        // indices hold two triangles, so a count of three is refused.
        if (count < 0 || static_cast<std::uint64_t>(count) > indices.size() / 4) return false;
        for (; count > 0; --count, indices = indices.subspan(4)) {
            Triangle triangle;
            for (std::size_t corner = 0; corner < 3; ++corner) {
                // A negative index becomes a huge unsigned one and so fails the range check below.
                const auto index = static_cast<std::uint64_t>(indices[corner]);
                if (index >= vertices_.size() - first_vertex) return false;
                triangle[corner] = static_cast<std::uint32_t>(first_vertex + index);
            }
            triangles_.push_back(triangle);
        }
        return true;
    }

    HavokFile& file_;
    V3 scaling_;
    std::vector<V3> vertices_;
    std::vector<Triangle> triangles_;
};

// Signs and invisible walls may be boxes without depth. With less they would be a line.
std::optional<Shape> box(const Value& shape) {
    const auto half = finite_vector(shape.floats("halfExtents"));
    if (!half || std::min({half->x, half->y, half->z}) < 0) return std::nullopt;
    // Half extents (2, 1, 0) pass as a flat sign; (2, 0, 0) are refused.
    const int flat_sides = (half->x == 0) + (half->y == 0) + (half->z == 0);
    if (flat_sides > 1) return std::nullopt;
    return shape_of(qv_physics::Box{*half});
}

std::optional<Shape> cylinder(const Value& shape) {
    const auto a = finite_vector(shape.floats("vertexA"));
    const auto b = finite_vector(shape.floats("vertexB"));
    if (!a || !b) return std::nullopt;
    // The vertices are the two ends of the axis, so half their distance is the half height. A
    // missing radius counts as 0 and is refused next.
    const qv_physics::Cylinder cylinder{length(*b - *a) / 2, shape.real("cylRadius").value_or(0)};
    // Asked this way round, the test also refuses a radius that is not a number.
    if (!(cylinder.half_height > 0 && cylinder.radius > 0 && std::isfinite(cylinder.radius))) return std::nullopt;
    return shape_of(cylinder);
}

// The corners of a convex shape are stored four at a time: their x, their y, their z.
std::vector<V3> corners(const Value& shape) {
    // Says how many of the stored corners are real. Six corners fill two groups of four, and the
    // last two places of the second are skipped. A missing or negative count gives none.
    const auto count = static_cast<std::size_t>(std::max<std::int64_t>(0, shape.integer("numVertices").value_or(0)));
    const Value::Array* groups = shape.array("rotatedVertices");
    std::vector<V3> points;
    if (!groups) return points;
    for (const Value& group : groups->values()) {
        const auto x = group.floats("x"), y = group.floats("y"), z = group.floats("z");
        // A group that is not four wide, or a corner that is not finite, empties the whole list
        // rather than shortening it.
        if (x.size() != 4 || y.size() != 4 || z.size() != 4) return {};
        for (std::size_t i = 0; i < 4 && points.size() < count; ++i) {
            const auto point = finite_vector(std::array{x[i], y[i], z[i]});
            if (!point) return {};
            points.push_back(*point);
        }
    }
    return points;
}

// Of many points, those that lie farthest out to some side: at most `most` of them, whose hull is nearly that of all.
std::vector<V3> outermost(const std::vector<V3>& points, std::size_t most) {
    constexpr double golden_angle = 2.399963229728653;  // radians: a spiral in such steps visits a sphere evenly
    // One corner can be farthest to several sides and is kept once. The set also keeps the points
    // in their first order, so equal lists give equal results.
    std::set<std::size_t> kept;
    for (std::size_t i = 0; i < most; ++i) {
        const double angle = golden_angle * static_cast<double>(i);
        // Goes from near 1 to near -1 in even steps: with 32 sides from 0.96875 to -0.96875.
        const double height = 1 - (2 * static_cast<double>(i) + 1) / static_cast<double>(most);
        const double radius = std::sqrt(1 - height * height);
        const V3 side = {static_cast<float>(radius * std::cos(angle)), static_cast<float>(height),
                         static_cast<float>(radius * std::sin(angle))};
        const auto farthest = std::ranges::max_element(points, {}, [&](const V3& point) { return dot(point, side); });
        kept.insert(static_cast<std::size_t>(farthest - points.begin()));
    }
    std::vector<V3> outer;
    for (const std::size_t index : kept) outer.push_back(points[index]);
    return outer;
}

// Builds the shapes of a file's bodies.
class ShapeReader {
public:
    ShapeReader(HavokFile& file, bool with_meshes) : file_(file), with_meshes_(with_meshes) {}

    // Many bodies may have the same one. It is read once: the file's memory limit counts on it.
    std::optional<Shape> read(hkx::Place place, std::string_view class_name) {
        // A shape that could not be built is remembered as well, so it is not tried again for the
        // next body.
        const auto [known, is_new] = shapes_.try_emplace(place);
        if (is_new) known->second = build(place, class_name);
        return known->second;
    }

private:
    std::optional<Shape> build(hkx::Place place, std::string_view class_name) {
        const auto shape = file_.follow(place, class_name);
        if (!shape) return std::nullopt;
        if (class_name == "hkpBoxShape") return box(*shape);
        if (class_name == "hkpCylinderShape") return cylinder(*shape);
        if (class_name == "hkpConvexVerticesShape") return hull(corners(*shape));
        // A fresh reader for each mesh, as reading empties it.
        if (class_name == props::mesh_class && with_meshes_) return MeshReader(file_).read(*shape);
        return std::nullopt;
    }

    // A hull takes long to find, and a level has many props of a kind: those share theirs. Where two solids touch, each
    // edge of one is held against each of the other, so a round one must not have too many.
    std::optional<Shape> hull(std::vector<V3> points) {
        constexpr std::size_t most_points = 256, most_edges = 96, few_points = 32;
        // Thinned before the lookup, so that the list searched for is of the same kind as those
        // stored.
        if (points.size() > most_points) points = outermost(points, few_points);
        const auto known = std::ranges::find(hulls_, points, &Hull::points);
        if (known != hulls_.end()) return known->shape;
        auto shape = Shape::hull(points);
        // Up to 256 points may still give a hull with too many edges in different directions. That
        // shows when it is built, so it is then built again from at most 32 points.
        if (shape && std::get<qv_physics::Convex>(shape->form)->unlike_edges.size() > most_edges)
            shape = Shape::hull(outermost(points, few_points));
        // Stored under the points before that second thinning: the next prop with the same corners
        // finds the lighter hull at once. Failures are stored too.
        return hulls_.emplace_back(std::move(points), std::move(shape)).shape;
    }

    struct Hull {
        std::vector<V3> points;
        std::optional<Shape> shape;
    };

    HavokFile& file_;
    const bool with_meshes_;
    // Keyed by place in the file. An empty value means tried without success.
    std::map<hkx::Place, std::optional<Shape>> shapes_;
    std::vector<Hull> hulls_;
};

// Three rotation columns and the position, four numbers each.
std::optional<Tf> transform_of(std::span<const float> numbers) {
    if (numbers.size() < 16) return std::nullopt;
    // Numbers 0 to 2, 4 to 6, 8 to 10 and 12 to 14 count; the fourth of each group is passed over.
    const auto x = finite_vector(numbers), y = finite_vector(numbers.subspan(4)), z = finite_vector(numbers.subspan(8));
    const auto position = finite_vector(numbers.subspan(12));
    if (!x || !y || !z || !position) return std::nullopt;
    // The columns are put in as rows, hence the transposing.
    const Tf transform{quat_from_m3(qv_math::M3{{*x, *y, *z}}.transposed()), *position};
    // Finite columns can still be so large that their sums overflow, so the quaternion is looked
    // at again.
    return std::isfinite(transform.q.w) ? std::optional(transform) : std::nullopt;
}

// 0 unless the body can be pushed.
float mass_of(const Value& rigid_body) {
    // The fourth number is the inverse of the mass: 0.002 means 500 kg. An inverse of 0 gives an
    // infinite mass, which is returned as 0, as for a fixed body.
    const std::span<const float> inverses = rigid_body.floats("motion", "inertiaAndMassInv");
    if (inverses.size() < 4 || rigid_body.enum_name("motion", "type") == "MOTION_FIXED") return 0;
    const float mass = 1 / inverses[3];
    return mass > 0 && std::isfinite(mass) ? mass : 0;
}

std::expected<std::vector<PropBody>, std::string> parse(std::span<const std::uint8_t> bytes, bool with_meshes) {
    auto file = HavokFile::open(bytes);
    if (!file) return std::unexpected(file.error());
    // Refers to the opened file, which has to stay in place while bodies are read.
    ShapeReader shapes(*file, with_meshes);
    std::vector<PropBody> bodies;
    for (const hkx::Object& object : file->pack.objects) {
        if (object.class_name != "hkpRigidBody") continue;
        const auto rigid_body = file->follow(object.place, object.class_name);
        if (!rigid_body) return std::unexpected("undecodable rigid body");
        // Asked before the transform, which lies inside the motion, so that the error names what
        // is really absent.
        if (!rigid_body->field("motion")) return std::unexpected("body without motion");
        const auto transform = transform_of(rigid_body->floats("motion", "motionState", "transform"));
        if (!transform) return std::unexpected("body without transform");

        const auto [friction, restitution] = surface_of(*rigid_body);
        PropBody& body = bodies.emplace_back();
        body.name = rigid_body->text("name");
        body.transform = *transform;
        body.friction = friction;
        body.restitution = restitution;
        body.mass = mass_of(*rigid_body);
        if (const auto shape = rigid_body->pointer("collidable", "shape")) {
            // Noted even when no shape comes of it, so that callers can tell a body of triangles
            // from one without any shape.
            body.shape_class = file->pack.class_at(*shape);
            body.shape = shapes.read(*shape, body.shape_class);
        }
    }
    return bodies;
}

}  // namespace

std::expected<std::vector<PropBody>, std::string> props::parse_bodies(std::span<const std::uint8_t> file) {
    return parse(file, false);
}

std::expected<std::vector<PropBody>, std::string> props::parse_bodies_meshes(std::span<const std::uint8_t> file) {
    return parse(file, true);
}

}  // namespace qv_driving
