#include <cmath>

#include "make-demo-game/content/materials.hpp"
#include "make-demo-game/content/powerplays.hpp"
#include "make-demo-game/content/shapes.hpp"
#include "make-demo-game/content/town.hpp"
#include "make-demo-game/content/track.hpp"
#include "writers/functions.hpp"

// The gas tank behind the barrier tips over, falls along the road and bursts. The blast sweeps over the road; the tank
// itself stays off it.
namespace demo {

namespace {

constexpr const char* tank = "gas_tank";
constexpr const char* timeline_path = "powerplays/gas_tank";

// The models of the tank before, during and after its fall.
const std::string standing_tank = powerplay_models + "pre/gas_tank", falling_tank = powerplay_models + "gas_tank",
                  fallen_tank = powerplay_models + "post/gas_tank";

// ---- The fall. The legs on the side to which it falls give way, and the tank turns about their feet.

constexpr float frame_rate = 30;

struct Fall {
    std::vector<float> angles;  // radians, of each frame
    float impact;               // s
};

Fall compute_fall() {
    constexpr float gravity = 9.81f, push = 0.5f, bounce = 0.25f;  // m/s2, rad/s, share of the speed
    constexpr int steps = 20;                                      // in a frame
    const float arm = std::hypot(GasTank::half_width, GasTank::height);
    const float lean = atan2(GasTank::half_width, GasTank::height);  // how far it stands back from the feet
    const float lying = acos(GasTank::radius / arm) + lean;
    Fall fall = {.angles = {0}, .impact = 0};
    float angle = 0, speed = push;
    // It rolls on a little, and then lies still.
    for (int rebounds = 0; rebounds < 3;) {
        for (int i = 0; i < steps; ++i) {
            constexpr float dt = 1 / (frame_rate * steps);
            speed += gravity / arm * sin(angle - lean) * dt;
            angle += speed * dt;
            if (angle < lying) continue;
            angle = lying;
            speed *= -bounce;
            if (rebounds++ == 0) fall.impact = static_cast<float>(fall.angles.size()) / frame_rate;
        }
        fall.angles.push_back(angle);
    }
    fall.angles.push_back(lying);
    return fall;
}

const Fall& fall() {
    static const Fall fall = compute_fall();
    return fall;
}

float seconds() {
    return static_cast<float>(fall().angles.size() - 1) / frame_rate;
}

// Points are those of the tank's model: from its foot, with the level's axes.
Point hinge() {
    return GasTank::half_width * ahead_of(gas_tank().heading);
}

// The line through the feet that hold.
Point axis() {
    return left_of(gas_tank().heading);
}
Point tipped(const Point& point, float angle) {
    return hinge() + turned(point - hinge(), axis(), angle);
}

// ---- The models

ModelPart tank_part(std::string_view material) {
    ModelPart part = part_in(material);
    const Stance stance = {{}, gas_tank().heading};
    const auto in_steel = [&](const Stance& foot, const Point& half_extents) {
        const std::size_t first = part.vertices.size();
        add_block(part, foot, half_extents, 1);
        // A strip of the texture: for a single point of it, graphics cards that are programs draw black dots.
        for (std::size_t i = first; i < part.vertices.size(); ++i) {
            auto& [across, up] = part.vertices[i].texture;
            across = across > 0 ? 0.92f : 0.84f;
            up /= GasTank::height;
        }
    };
    constexpr float thickness = 0.22f, half_width = GasTank::half_width;  // m
    for (const float side : {-half_width, half_width}) {
        for (const float on : {-half_width, half_width})
            in_steel({stance.at(side, 0, on), stance.heading}, {thickness, GasTank::height / 2, thickness});
        for (const float height : {GasTank::height / 3, 2 * GasTank::height / 3}) {
            in_steel({stance.at(side, height, 0), stance.heading}, {thickness / 2, thickness / 2, half_width});
            in_steel({stance.at(0, height, side), stance.heading}, {half_width, thickness / 2, thickness / 2});
        }
    }

    constexpr int rings = 10, corners = 20;
    constexpr float half_turn = 3.1415927f;
    Rows rows;
    for (int ring = 0; ring <= rings; ++ring) {
        const float up = half_turn * static_cast<float>(ring) / rings;
        std::vector<Point> row;
        for (int corner = 0; corner <= corners; ++corner) {
            const float round = 2 * half_turn * static_cast<float>(corner) / corners;
            row.push_back(Point{0, GasTank::height, 0} +
                          GasTank::radius * Point{sin(up) * cos(round), -cos(up), sin(up) * sin(round)});
        }
        rows.push_back(std::move(row));
    }
    const std::size_t first = part.vertices.size();
    add_skin(part, rows, [](const Point&) { return std::array<float, 2>{}; });
    for (std::size_t i = first; i < part.vertices.size(); ++i) {
        const auto ring = (i - first) / (corners + 1), corner = (i - first) % (corners + 1);
        part.vertices[i].texture = {0.74f * static_cast<float>(corner) / corners, 1 - static_cast<float>(ring) / rings};
    }
    return part;
}

ModelPart fallen_part() {
    ModelPart part = tank_part("gas_tank");
    const float angle = fall().angles.back();
    for (ModelVertex& vertex : part.vertices) {
        vertex.normal = tipped(vertex.normal, angle) - tipped({}, angle);
        vertex.position = tipped(vertex.position, angle);
    }
    return part;
}

// Its only bone is the tank with its legs.
AnimatedModel animated_tank() {
    Bone bone = {.name = "joint_tank", .poses = {}};
    for (const float angle : fall().angles) bone.poses.push_back({tipped({}, angle), turn_about(axis(), angle)});
    const Point& foot = gas_tank().foot;
    constexpr float half_tank = 0.8f * GasTank::radius, half_legs = (GasTank::height - GasTank::radius) / 2;
    return {.path = falling_tank,
            .animation = {.bones = {bone}, .frame_rate = frame_rate},
            .bodies = {{"tank", foot + Point{0, GasTank::height, 0}, {half_tank, half_tank, half_tank}},
                       {"tank", foot + Point{0, half_legs, 0}, {GasTank::half_width, half_legs, GasTank::half_width}}}};
}

// ---- What happens when

// Where the tank bursts, and the middle of the road beside that; both from where it stood.
Point burst_place() {
    return tipped({0, GasTank::height, 0}, fall().angles.back());
}
Point burst_on_road() {
    return road_at(GasTank::along_lap + length(burst_place())).position - gas_tank().foot;
}

constexpr Point danger = {14, 6, 12};  // to each side of that

powerplay::Timeline timeline() {
    const float impact = fall().impact, end = seconds();
    const auto burst = [&](const std::string& particles, float time) {
        return powerplay::Effect{.name = "effects\\" + particles + ".cat",
                                 .type = 0,
                                 .start = impact,
                                 .end = impact + time,
                                 .position = burst_place()};
    };
    const auto& [x, y, z] = danger;
    const XmlElement half_extents("HalfExtents", {{"X", xml::number(x)}, {"Y", xml::number(y)}, {"Z", xml::number(z)}});
    return {.id = tank,
            .seconds = end + 1,
            .effects = in_stages({standing_tank, "standing_tank"}, {falling_tank, "falling_tank"},
                                 {fallen_tank, "fallen_tank"}, end,
                                 {{.name = "danger",
                                   .type = 13,
                                   .start = impact - 0.3f,
                                   .end = impact + 0.5f,
                                   .more = {powerplay::matrix("Transform", burst_on_road()), half_extents}},
                                  {.name = "blast", .type = 9, .start = impact, .end = impact + 0.5f, .event = "blast"},
                                  {.name = "explosion",
                                   .type = 8,
                                   .start = impact,
                                   .end = impact + 0.5f,
                                   .position = burst_place(),
                                   .more = {XmlElement("Audio", {{"sound_name", "PowerPlays/Explosions/GAS_TANK"},
                                                                 {"inner_radius", "40"},
                                                                 {"outer_radius", "400"}})}},
                                  burst("fireball", 0.3f),
                                  burst("embers", 0.2f),
                                  burst("black_smoke", end + 1 - impact)})};
}

// Cars that come along the straight in front of it.
EventBox trigger() {
    return {"gas_tank_trigger", road_at(GasTank::along_lap - 65).position, {65, 8, 14}};
}

Blast blast() {
    // It comes from below, so that it lifts the cars.
    const Point below_tank = gas_tank().foot + burst_place() - Point{0, 15, 0};
    // The third part of a blast's name is what the timeline calls it.
    return {
        .box = {"area,gas_tank,blast", below_tank, {35, 25, 42}}, .center_impulse = 50000, .boundary_impulse = 8000};
}

}  // namespace

PowerPlayContent falling_gas_tank() {
    const Point& foot = gas_tank().foot;
    return {.play = {.id = tank, .title = "Gas tank", .position = foot, .timelines = {timeline_path}},
            .triggers = {trigger()},
            .blasts = {blast()},
            .models = {animated_tank()},
            .placed = {{tank, foot, true}},
            .entries = {{std::string(timeline_path) + ".xml", powerplay::timeline(timeline())},
                        {standing_tank + ".model", models::write({tank_part("gas_tank")}), Packing::lzss},
                        {falling_tank + ".model",
                         models::write({tank_part("falling_gas_tank")}, VertexFields::position_normal_texture_bone),
                         Packing::lzss},
                        {fallen_tank + ".model", models::write({fallen_part()}), Packing::lzss}}};
}

}  // namespace demo
