#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "qv-level/xml.hpp"

// Scenery that moves by itself: along a spline, around an axis or to and fro.
namespace qv_level::moving {

struct ModelInstance {
    std::string name;
    std::string path;  // of the model, in front of the name
    std::uint32_t id = 0;
    std::uint32_t flags = 0;
};

struct SplinePositioner {
    std::vector<qv_math::M4> control_points;
    float speed = 0;
    std::int32_t traversal_type = 0;
    std::int32_t orientation_type = 0;
    bool scale_by_control_points = false;
    bool closed = false;
};

struct RotationPositioner {
    std::string axis;
    float speed = 0;
};

struct OscillationPositioner {
    float frequency = 0;
    float max_arc_angle = 0;
};

using Positioner = std::variant<SplinePositioner, RotationPositioner, OscillationPositioner>;

struct MovingNode {
    std::int32_t node_type = 0;
    std::optional<std::int32_t> starting_cp;  // control point that the movement starts at
    std::uint32_t instance_count = 0;         // both counts as the file says, whatever it holds
    std::uint32_t child_count = 0;
    std::optional<ModelInstance> instance;
    std::optional<qv_math::M4> static_transform;
    std::optional<Positioner> positioner;
    std::vector<MovingNode> children;  // they move along with this node

    std::optional<std::string> model_stem() const;  // the model's normalised path without its extension
    void walk(const std::function<void(const MovingNode&)>& visit) const;  // parents come before their children
};

// A file of moving scenery. Each NODE_FACTORY element below its root is one tree.
read::Result<std::vector<MovingNode>> parse(std::span<const std::uint8_t> file);

// One NODE_FACTORY element. `depth` is the number of those around it.
read::Result<MovingNode> from_node(const xml::Node& node, int depth = 0);

}  // namespace qv_level::moving
