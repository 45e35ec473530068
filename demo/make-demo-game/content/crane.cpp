#include <cmath>

#include "make-demo-game/content/ground.hpp"
#include "make-demo-game/content/materials.hpp"
#include "make-demo-game/content/powerplays.hpp"
#include "make-demo-game/content/shapes.hpp"
#include "make-demo-game/content/town.hpp"
#include "make-demo-game/content/track.hpp"
#include "writers/functions.hpp"

// The crane behind the barrier loses its brakes: its load drops, sweeps over the road and comes to rest on the other
// side of it, off the road.
namespace demo {

namespace {

constexpr const char* name = "crane";
constexpr const char* timeline_path = "powerplays/crane";
constexpr const char* dust_path = "powerplays/crane_dust";

// The models of the crane before, during and after its swing.
const std::string standing_crane = powerplay_models + "pre/crane", swinging_crane_model = powerplay_models + "crane",
                  stopped_crane = powerplay_models + "post/crane";

// ---- The swing. Points are those of the crane's model: from its foot, with the level's axes.

constexpr float frame_rate = 25;
constexpr float swing_begins = 1, swing_takes = 7, seconds = 9;  // s

const Point half_load = {3, 1.2f, 1.2f};  // along the jib, up, and across

// Along the jib, and where that goes first.
Point jib_direction() {
    return -1.f * ahead_of(crane().heading);
}
Point first_way() {
    return right_of(crane().heading);
}

struct Swing {
    float turned;  // radians: the jib
    float lag;     // radians: how far the rope hangs back
    float rope;    // m
};

// The ground under the load, from the crane's foot.
float ground_under(float turned) {
    const Point place = crane().foot + Crane::reach * (cos(turned) * jib_direction() + sin(turned) * first_way());
    return land_height(place[0], place[2]) - crane().foot[1];
}

Swing swing_at(float time) {
    constexpr float quarter = 1.5707964f, gravity = 9.81f, slack = 0.35f;
    const float u = std::clamp((time - swing_begins) / swing_takes, 0.f, 1.f);
    // Neither speed nor acceleration ever jumps.
    const float share = u * u * u * (10 - 15 * u + 6 * u * u), growth = 60 * u * (1 - u) * (1 - 2 * u);
    const float turned = quarter * share;
    const float push = Crane::reach * quarter * growth / (swing_takes * swing_takes);

    // It drops over the trees, clears the barrier and the road, and is set down at last.
    constexpr float hangs = 13, passes = 2.6f, sweeps = 0.5f;  // m under it
    const auto ease = [&](float from, float to) {
        const float v = std::clamp((time - from) / (to - from), 0.f, 1.f);
        return v * v * (3 - 2 * v);
    };
    const float under = hangs + (passes - hangs) * ease(0.2f, 2) + (sweeps - passes) * ease(3, 4) -
                        sweeps * ease(swing_begins + swing_takes - 1, swing_begins + swing_takes);
    return {turned, -slack * atan2(push, gravity), Crane::height - ground_under(turned) - under - 2 * half_load[1]};
}

// ---- Its bones: each but the first goes with the jib.

enum Bones { mast, jib, rope, load, bone_count };

const Point up = {0, 1, 0};

Point jib_end() {  // from the jib's own middle
    return Crane::reach * jib_direction();
}

// Where a bone is, seen from its parent.
BonePose pose_of(Bones bone, const Swing& swing) {
    const auto lag = turn_about(jib_direction(), swing.lag);
    switch (bone) {
        case jib:
            return {{0, Crane::height, 0}, turn_about(up, swing.turned)};
        case rope:
            return {jib_end(), lag, {1, swing.rope, 1}};  // it is modelled 1 m long
        case load:
            return {jib_end() + turned({0, -swing.rope, 0}, jib_direction(), swing.lag), lag};
        default:
            return {};
    }
}

// A point that is given from its bone.
Point placed(const Point& point, Bones bone, const Swing& swing) {
    if (bone == mast) return point;
    Point in_jib = point;
    if (bone != jib) {
        const auto& [position, rotation, scale] = pose_of(bone, swing);
        in_jib = position + turned({point[0], scale[1] * point[1], point[2]}, jib_direction(), swing.lag);
    }
    return Point{0, Crane::height, 0} + turned(in_jib, up, swing.turned);
}

AnimatedModel animated_crane() {
    AnimatedModel model = {.path = swinging_crane_model,
                           .animation = {.bones = {{.name = "mast"},
                                                   {.name = "jib", .parent = mast},
                                                   {.name = "rope", .parent = jib},
                                                   {.name = "joint_load", .parent = jib}},
                                         .frame_rate = frame_rate}};
    for (int bone = 0; bone < bone_count; ++bone) {
        for (float frame = 0; frame <= seconds * frame_rate; ++frame) {
            model.animation.bones[static_cast<std::size_t>(bone)].poses.push_back(
                pose_of(static_cast<Bones>(bone), swing_at(frame / frame_rate)));
        }
    }
    // The jib runs along one of the level's axes at first, and the load with it.
    const Point middle = placed({0, -half_load[1], 0}, load, swing_at(0));
    const Point on = jib_direction();
    const Point half = {std::abs(on[0]) * half_load[0] + std::abs(on[2]) * half_load[2], half_load[1],
                        std::abs(on[2]) * half_load[0] + std::abs(on[0]) * half_load[2]};
    model.bodies = {{"load", crane().foot + middle, half}};
    return model;
}

// ---- The models

// The crane at a moment of its swing.
ModelPart crane_part(std::string_view material, float time) {
    ModelPart part = part_in(material);
    const Swing swing = swing_at(time);
    // A block from a bone's own place on: along the jib, upwards and across.
    enum Paint { steel, container };
    const auto add = [&](Bones bone, const Point& low, const Point& high, Paint paint) {
        const std::size_t first = part.vertices.size();
        part.box(0.5f * (low + high), 0.5f * (high - low));
        for (std::size_t i = first; i < part.vertices.size(); ++i) {
            ModelVertex& vertex = part.vertices[i];
            const auto in_place = [&](const Point& p) {
                return placed(p[0] * jib_direction() + Point{0, p[1], 0} + p[2] * cross(jib_direction(), up), bone,
                              swing);
            };
            const Point from = in_place({});
            vertex.normal = in_place(vertex.normal) - from;
            vertex.normal = (1 / length(vertex.normal)) * vertex.normal;
            vertex.position = in_place(vertex.position);
            vertex.bone = static_cast<float>(bone);
            auto& [across, down] = vertex.texture;
            across = paint == steel ? 0.04f + 0.16f * across : 0.25f + 0.75f * across;
        }
    };
    // Four chords with rungs between them.
    constexpr float bar = 0.12f, half_width = 0.9f;  // m
    for (const float x : {-half_width, half_width}) {
        for (const float z : {-half_width, half_width})
            add(mast, {x - bar, 0, z - bar}, {x + bar, Crane::height, z + bar}, steel);
    }
    constexpr float storey = 2.4f;
    for (float y = storey; y < Crane::height; y += storey) {
        for (const float side : {-half_width, half_width}) {
            add(mast, {-half_width, y - bar, side - bar}, {half_width, y + bar, side + bar}, steel);
            add(mast, {side - bar, y - bar, -half_width}, {side + bar, y + bar, half_width}, steel);
        }
    }
    constexpr float behind = 13, depth = 1.5f;
    for (const float z : {-half_width, half_width})
        add(jib, {-behind, -bar, z - bar}, {Crane::reach + 1, bar, z + bar}, steel);
    add(jib, {-behind, depth - bar, -bar}, {Crane::reach + 1, depth + bar, bar}, steel);
    for (float x = -behind; x < Crane::reach + 1; x += storey) {
        add(jib, {x - bar, -bar, -half_width}, {x + bar, bar, half_width}, steel);
        add(jib, {x - bar, 0, -bar}, {x + bar, depth, bar}, steel);
    }
    add(jib, {-behind, -2.2f, -half_width}, {-behind + 3, 0, half_width}, container);  // the counterweight
    add(jib, {1, -2.2f, 0.4f}, {2.8f, 0.2f, 2}, container);                            // the cabin
    add(rope, {-0.12f, -1, -0.12f}, {0.12f, 0, 0.12f}, steel);
    add(load, {-half_load[0], -2 * half_load[1], -half_load[2]}, {half_load[0], 0, half_load[2]}, container);
    return part;
}

// ---- What happens when

// Where the load crosses the road, from the crane's foot.
constexpr float crossing_begins = 3.5f, crossing_ends = 4.8f;  // s

powerplay::Timeline timeline() {
    const Point crossing =
        0.5f * (placed({}, load, swing_at(crossing_begins)) + placed({}, load, swing_at(crossing_ends)));
    const Point danger = {crossing[0], ground_under(0.7f) + 1, crossing[2]};
    const XmlElement half_extents("HalfExtents", {{"X", "13"}, {"Y", "4"}, {"Z", "10"}});
    constexpr float landing = swing_begins + swing_takes;
    const auto dust_at = [&](float along) {
        const Swing swing = swing_at(landing);
        return powerplay::Effect{
            .name = "PowerPlays\\Crane_Dust",
            .type = 4,
            .start = landing,
            .end = landing + 0.5f,
            .position = placed(along * jib_direction() + Point{0, -2 * half_load[1], 0}, load, swing)};
    };
    const auto sound = [&](const std::string& event, float start, const Point& position) {
        return powerplay::Effect{.name = event,
                                 .type = 8,
                                 .start = start,
                                 .end = start + 0.5f,
                                 .position = position,
                                 .more = {XmlElement("Audio", {{"sound_name", "PowerPlays/Crane/" + event},
                                                               {"inner_radius", "25"},
                                                               {"outer_radius", "300"}})}};
    };
    return {.id = name,
            .seconds = seconds + 1,
            .effects = in_stages(
                {standing_crane, "standing_crane"}, {swinging_crane_model, "swinging_crane"},
                {stopped_crane, "stopped_crane"}, seconds,
                {{.name = "danger",
                  .type = 13,
                  .start = crossing_begins,
                  .end = crossing_ends,
                  .more = {powerplay::matrix("Transform", danger), half_extents}},
                 // The brake burns out.
                 {.name = "effects\\embers.cat", .type = 0, .start = 0, .end = 1.2f, .position = {0, Crane::height, 0}},
                 sound("BRAKE", 0, {0, Crane::height, 0}),
                 sound("LANDING", landing, placed({}, load, swing_at(landing))),
                 dust_at(-half_load[0]),
                 dust_at(half_load[0])})};
}

powerplay::Timeline dust() {
    return {.id = "crane_dust",
            .seconds = 0.5f,
            .effects = {{.name = "effects\\dust.cat", .type = 0, .start = 0, .end = 0.4f}}};
}

// In and before the bend that leads to it. Whoever is a little ahead then meets the load; its driver comes too late.
EventBox trigger(const std::string& where, float along_lap) {
    return {"crane_trigger_" + where, road_at(along_lap).position, {24, 8, 24}};
}

}  // namespace

PowerPlayContent swinging_crane() {
    const Point& foot = crane().foot;
    const auto model = [](const std::string& path, const ModelPart& part, VertexFields fields) {
        return ArchiveEntry{path + ".model", models::write({part}, fields), Packing::lzss};
    };
    constexpr auto still = VertexFields::position_normal_texture,
                   with_bones = VertexFields::position_normal_texture_bone;
    return {.play = {.id = name, .title = "Crane", .position = foot, .timelines = {timeline_path}, .power_level = 2},
            .triggers = {trigger("straight", 290), trigger("bend", 345)},
            .models = {animated_crane()},
            .placed = {{name, foot, true}},
            .entries = {{std::string(timeline_path) + ".xml", powerplay::timeline(timeline())},
                        {std::string(dust_path) + ".xml", powerplay::timeline(dust())},
                        model(standing_crane, crane_part("crane", 0), still),
                        model(swinging_crane_model, crane_part("swinging_crane", 0), with_bones),
                        model(stopped_crane, crane_part("crane", seconds), still)}};
}

}  // namespace demo
