#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "hkx/reflect.hpp"
#include "qv-level/read.hpp"
#include "qv-math/math.hpp"

// What a level's Havok files hold besides triangles: where its bodies stand, and what the level editor attached to
// them. A member that a file lacks reads as an empty text, 0 or false.
namespace qv_level::collision {

using qv_math::V3;

struct BodyPose {
    std::string name;
    std::string shape_class;             // empty for a body without a shape
    std::optional<V3> box_half_extents;  // only of boxes
    V3 position;
    std::array<V3, 3> rotation;  // where the body's x, y and z axes point
};

// A place at which wrecked cars are put back on the road.
struct RespotBox {
    BodyPose body;
    bool force_crash = false;
};

struct TriggerPhantom {
    std::string event_name;
    std::string triggered_by;
    float triggered_by_delay = 0;  // s
    std::optional<BodyPose> trigger;
};

struct AreaOfEffect {
    std::string event_name;
    float center_impulse = 0;
    float boundary_impulse = 0;
    float delay = 0;  // s
    bool looped = false;
    float duration = 0;  // s
    std::optional<BodyPose> area;
};

struct AnimatedSystem {
    std::string file_name;
    std::string event_name;
    std::int32_t id = 0;
};

struct PowerplayParts {
    std::vector<TriggerPhantom> triggers;
    std::vector<AreaOfEffect> areas;
    std::vector<AnimatedSystem> systems;
    std::size_t animated_bodies = 0;
    std::size_t avoided_by_ai = 0;  // how many of the animated bodies
};

struct PropGroup {
    std::string instance_name;
    std::size_t body_count = 0;
    bool compound = false;
};

struct MeshSummary {
    std::size_t subparts = 0;
    std::uint64_t triangles = 0;
    std::uint64_t vertices = 0;
    std::size_t materials = 0;
    V3 center;
    V3 half_extents;
};

struct PackSummary {
    std::string contents_version;
    std::string contents_class;                       // empty when the file names no root object
    std::map<std::string, std::size_t> class_counts;  // without the class descriptions
    std::uint32_t user_tag = 0;
};

// The editor's data objects of a class. They stand alone in the file, or else in the lists of its container objects.
std::vector<hkx::reflect::Value> user_datas(const hkx::Packfile& pack, const hkx::reflect::Reflection& reflection,
                                            std::string_view class_name);

// Nothing when no readable "hkpRigidBody" lies there.
std::optional<BodyPose> body(const hkx::Packfile& pack, const hkx::reflect::Reflection& reflection, hkx::Place place);

// Each reads a whole file. A file without a mesh is no error.
read::Result<std::optional<MeshSummary>> world_mesh(std::span<const std::uint8_t> file);
read::Result<std::vector<RespotBox>> respot_boxes(std::span<const std::uint8_t> file);
read::Result<PowerplayParts> powerplay_parts(std::span<const std::uint8_t> file);
read::Result<std::vector<PropGroup>> props(std::span<const std::uint8_t> file);
read::Result<PackSummary> summarize(std::span<const std::uint8_t> file);

}  // namespace qv_level::collision
