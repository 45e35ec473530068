/*
 * Builds trees of MovingNode out of nested NODE_FACTORY elements. from_node reads an element's own
 * values, then passes each child element to read_child, which calls from_node again for a nested
 * NODE_FACTORY. An error further down comes back up through both and discards the tree under
 * construction. The finished tree holds its nodes by value; model_stem and walk only read it.
 */
#include "qv-level/moving.hpp"

#include "qv-level/fields.hpp"
#include "qv-level/names.hpp"

namespace qv_level::moving {

using read::Error;
using read::Result;
using xml::Node;

namespace {

// Depth counts from 0, so a tree may have 33 levels: depth 32 still reads and 33 is refused. This
// bounds the recursion that a file can cause.
constexpr int deepest_node = 32;

constexpr xml::Field<MovingNode> node_fields[] = {
    {"Type", &MovingNode::node_type, "no Type"},
    {"starting_CP", &MovingNode::starting_cp},
    {"NumberOfInstances", &MovingNode::instance_count, "no NumberOfInstances"},
    {"NumberOfChildren", &MovingNode::child_count, "no NumberOfChildren"},
};

constexpr xml::Field<ModelInstance> instance_fields[] = {
    {"Name", &ModelInstance::name},
    {"Path", &ModelInstance::path},
    {"Id", &ModelInstance::id, "no instance Id"},
    {"Flags", &ModelInstance::flags},
};

constexpr xml::Field<SplinePositioner> spline_fields[] = {
    {"Speed", &SplinePositioner::speed, "no Speed"},
    {"TraversalType", &SplinePositioner::traversal_type},
    {"OrientationType", &SplinePositioner::orientation_type},
    {"ScaleByControlPoints", &SplinePositioner::scale_by_control_points},
    {"IsClosed", &SplinePositioner::closed},
};

constexpr xml::Field<RotationPositioner> rotation_fields[] = {
    {"Axis", &RotationPositioner::axis},
    {"Speed", &RotationPositioner::speed},
};

constexpr xml::Field<OscillationPositioner> oscillation_fields[] = {
    {"Frequency", &OscillationPositioner::frequency},
    {"MaxArcAngle", &OscillationPositioner::max_arc_angle},
};

Result<SplinePositioner> read_spline(const Node& node) {
    SplinePositioner spline;
    // Control points keep the order of their CP elements. One without a readable Trans fails the
    // whole spline, while children of other names are passed over.
    for (const Node& child : node.children) {
        if (child.name != "CP") continue;
        const auto point = xml::value_of<qv_math::M4>(child, "Trans");
        if (!point) return std::unexpected(Error{"bad CP", 0});
        spline.control_points.push_back(*point);
    }
    if (const auto read = xml::read_fields(node, spline_fields, spline); !read) return std::unexpected(read.error());
    return spline;
}

// What one child element adds to its node. The last one of a kind counts.
Result<void> read_child(const Node& child, int depth, MovingNode& into) {
    if (child.name == "INSTANCE") {
        // A second INSTANCE starts from a fresh ModelInstance, so nothing of the first one shows
        // through.
        into.instance.emplace();
        return xml::read_fields(child, instance_fields, *into.instance);
    }
    if (child.name == "NODE_FACTORY") {
        auto node = from_node(child, depth + 1);
        if (!node) return std::unexpected(node.error());
        into.children.push_back(std::move(*node));
    } else if (child.name == "STATIC_POSITION") {
        // This is no error: without a readable node_transform the member becomes empty, even if an
        // earlier STATIC_POSITION had filled it.
        into.static_transform = xml::value_of<qv_math::M4>(child, "node_transform");
    } else if (child.name == "SPLINEPOSITIONER") {
        auto spline = read_spline(child);
        if (!spline) return std::unexpected(spline.error());
        into.positioner = std::move(*spline);
    } else if (child.name == "ROTATION_POSITIONER") {
        // The outer emplace makes a new Positioner, which starts as its first alternative, the
        // spline. The inner one switches it to the rotation and returns the reference to fill.
        return xml::read_fields(child, rotation_fields, into.positioner.emplace().emplace<RotationPositioner>());
    } else if (child.name == "OSCILLATION_POSITIONER") {
        return xml::read_fields(child, oscillation_fields, into.positioner.emplace().emplace<OscillationPositioner>());
    }
    return {};
}

}  // namespace

Result<std::vector<MovingNode>> parse(std::span<const std::uint8_t> file) {
    // The lambda is needed for the default depth of 0, which a pointer to from_node would not
    // carry.
    return xml::read_list<MovingNode>(file, "NODE_FACTORY", [](const Node& node) { return from_node(node); });
}

Result<MovingNode> from_node(const Node& node, int depth) {
    if (depth > deepest_node) return std::unexpected(Error{"NODE_FACTORY nesting too deep", 0});
    MovingNode moving;
    if (const auto read = xml::read_fields(node, node_fields, moving); !read) return std::unexpected(read.error());
    for (const Node& child : node.children) {
        if (const auto read = read_child(child, depth, moving); !read) return std::unexpected(read.error());
    }
    return moving;
}

std::optional<std::string> MovingNode::model_stem() const {
    if (!instance) return std::nullopt;
    // Nothing is put between the two parts, so path must bring its own last slash: "Props\" and
    // "Bus" give "props/bus".
    return names::normalize(instance->path + instance->name);
}

void MovingNode::walk(const std::function<void(const MovingNode&)>& visit) const {
    visit(*this);
    for (const MovingNode& child : children) child.walk(visit);
}

}  // namespace qv_level::moving
