/*
 * Builds the geometry of the demo's level for one time of day and packs it into the game's
 * archives, sector by sector. level_models() hands one SectorModels to the add_ functions in turn;
 * they ask it for the part that belongs to a place, a material and a Detail, and append vertices
 * and indices to that part. Things that cast shadows are drawn a second time into a shadow part.
 * When the level is complete, model() picks out a sector's detailed or simple form: add_models()
 * writes both for each time of day, while level_parts() returns just the detailed parts.
 */
#include "writers/models.hpp"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/daytime.hpp"
#include "make-demo-game/content/ground.hpp"
#include "make-demo-game/content/level_looks.hpp"
#include "make-demo-game/content/materials.hpp"
#include "make-demo-game/content/obstacles.hpp"
#include "make-demo-game/content/sectors.hpp"
#include "make-demo-game/content/shapes.hpp"
#include "make-demo-game/content/town.hpp"

namespace demo {

namespace {

// From how far away a thing is seen.
enum class Detail {
    simple,  // instead of the full form, from far away
    full,    // near by and at middle distances
    small,   // near by only
};

// Things that must not vanish with distance are put into both forms. What goes into Detail::full
// alone is gone where the simple form takes over.
constexpr Detail both_forms[] = {Detail::simple, Detail::full};

// The level's models at one time of day, sector by sector. What lies in one sector, in one material and detail, is
// drawn at once.
class SectorModels {
public:
    explicit SectorModels(Daytime daytime) : time(daytime) {}

    // Decides which material names model() gives out and where add_tree() puts a tree's shadow, so
    // one object serves one time of day.
    const Daytime time;

    // Finds the part by sector, detail and material, and makes it at its first use. The sector
    // comes from x and z alone. The reference stays good while further parts are made, as a
    // std::map does not move its elements: callers hold several at once, and add_land() uses the
    // address as a key.
    ModelPart& part(const Point& where, const std::string& material, Detail detail) {
        const auto [found, is_new] = parts_.try_emplace({sectors::at(where[0], where[2]), detail, material});
        if (is_new) {
            found->second = part_in(material);
            found->second.further_passes.clear();  // see shadow()
            // Small things share the detailed model with the full ones, see model(); the group is
            // what tells them apart there.
            found->second.group = detail == Detail::small ? 1 : 0;
        }
        return found->second;
    }

    // What casts the shadows of things in such a material. All solid things have one part, which is drawn at once; the
    // ground has none, and simple forms are too far away.
    ModelPart& shadow(const Point& where, const std::string& material = "concrete") {
        // The pass and its material come from the first further pass of the thing's own material,
        // so at(0) throws for a material that has none.
        const auto [pass, shadow_material] = part_in(material).further_passes.at(0);
        // Detail::full puts the shadow into the detailed model and keeps it out of the simple one.
        // The key has the shadow's material and not the thing's, so things whose shadow material
        // is the same share one part.
        const auto [found, is_new] =
            parts_.try_emplace({sectors::at(where[0], where[2]), Detail::full, shadow_material});
        if (is_new) found->second = {.material = shadow_material, .pass = pass};
        return found->second;
    }

    // Copies the sector's parts in the map's order, by detail and then by material. The detailed
    // model has the full and the small parts together. A sector in which nothing lies gives an
    // empty list.
    std::vector<ModelPart> model(std::size_t sector, bool is_simple) const {
        std::vector<ModelPart> parts;
        for (const auto& [key, part] : parts_) {
            const auto& [own_sector, detail, material] = key;
            if (own_sector != sector || (detail == Detail::simple) != is_simple) continue;
            parts.push_back(part);
            // Some materials have a form for the evening.
            const std::string evening_form = "evening_" + material;
            // Just the copy is renamed; the key keeps the day's name, by which the add_ functions
            // find the part. A material without an evening form keeps its name.
            const bool has_one = std::ranges::count(level_materials(), evening_form, &SceneMaterial::name) > 0;
            if (time == Daytime::evening && has_one) parts.back().material = evening_form;
        }
        return parts;
    }

private:
    std::map<std::tuple<std::size_t, Detail, std::string>, ModelPart> parts_;
};

// ---- The ground

// For each of the ground's points, between the triangles that meet there.
const std::vector<Point>& ground_normals() {
    // Worked out at the first call and then kept: the ground does not depend on the time of day,
    // and both add_land() and add_lane() need the result.
    static const std::vector<Point> all = [] {
        const auto& [points, pieces] = ground();
        std::vector<Point> normals(points.size());
        for (const auto& [corners, surface] : pieces) {
            const auto& [a, b, c] = corners;
            // The cross product is as long as twice the triangle's area. It is added without
            // scaling, so large triangles turn a point's normal more than small ones.
            const Point front = cross(points[b] - points[a], points[c] - points[a]);
            for (const std::uint32_t corner : corners) normals[corner] = normals[corner] + front;
        }
        // Each point has to be a corner of some triangle with an area, or its sum is zero and this
        // divides by zero.
        for (Point& normal : normals) normal = (1 / length(normal)) * normal;
        return normals;
    }();
    return all;
}

void add_land(SectorModels& models) {
    const std::vector<Point>& normals = ground_normals();
    std::map<std::pair<ModelPart*, std::uint32_t>, std::uint16_t> numbers;  // of the points that a part has already
    for (const auto& [corners, surface] : ground().pieces) {
        // add_road() draws these surfaces, with textures that follow the lap instead of x and z.
        if (surface == Surface::road || surface == Surface::kerb) continue;
        const std::string material = surface == Surface::yard ? "yard" : surface == Surface::verge ? "verge" : "grass";
        const float texture_size = surface == Surface::yard ? 20 : 12;  // m
        for (const Detail detail : both_forms) {
            // A triangle goes whole into the sector of its first corner. Neighbours in different
            // sectors then have their own copies of the points between them, but the normals come
            // from the whole ground, so the light shows no seam.
            ModelPart& part = models.part(ground().points[corners[0]], material, detail);
            for (const std::uint32_t corner : corners) {
                const auto next = static_cast<std::uint16_t>(part.vertices.size());
                // For a point that the part has already, emplace changes nothing and gives the old
                // number; a new point gets next. Numbers have 16 bits, so a part can hold 65536
                // vertices at most.
                const auto [number, is_new] = numbers.emplace(std::pair(&part, corner), next);
                const Point& point = ground().points[corner];
                // Taken from the place in the world, so that the pattern runs on across triangles
                // and parts: in grass, x = 30 lies at 30 / 12 = 2.5 textures.
                const std::array<float, 2> texture = {point[0] / texture_size, point[2] / texture_size};
                if (is_new) part.vertices.push_back({point, normals[corner], texture});
                part.indices.push_back(number->second);
            }
        }
    }
}

// A run of columns of the road's cross-sections, with a texture along the lap.
struct Lane {
    std::string material;
    // Positions in strip_columns, not metres. add_lane() puts the right one first, and the winding
    // of its triangles counts on that.
    std::size_t right, left;  // columns
    float texture_right, texture_left;
    float texture_length;  // m
};

// Each stretch between two cross-sections gets four vertices of its own, since the next stretch
// may belong to another sector and so to another part.
void add_lane(SectorModels& models, const Lane& lane) {
    const std::vector<Point>& normals = ground_normals();
    const std::vector<CrossSection>& sections = cross_sections();
    for (std::size_t row = 0; row + 1 < sections.size(); ++row) {
        for (const Detail detail : both_forms) {
            ModelPart& part = models.part(sections[row].points[lane.right], lane.material, detail);
            const auto first = static_cast<std::uint16_t>(part.vertices.size());
            for (const std::size_t end : {row, row + 1}) {
                for (const std::size_t column : {lane.right, lane.left}) {
                    // This counts on ground() having the points of the cross-sections first, row
                    // by row. The last section closes the lap and takes the normals of the first:
                    // with 101 sections, end = 100 becomes row 0. Its distance is not wrapped, so
                    // the texture runs on instead of leaping back to the start.
                    const std::size_t number = end % (sections.size() - 1) * std::size(strip_columns) + column;
                    const float across = column == lane.right ? lane.texture_right : lane.texture_left;
                    part.vertices.push_back({sections[end].points[column],
                                             normals[number],
                                             {across, sections[end].distance / lane.texture_length}});
                }
            }
            // The vertices are right and left of this row (0, 1), then right and left of the next
            // (2, 3). The two triangles share the diagonal from 0 to 3.
            for (const int corner : {0, 2, 3, 0, 3, 1})
                part.indices.push_back(static_cast<std::uint16_t>(first + corner));
        }
    }
}

void add_road(SectorModels& models) {
    for (const std::size_t column : {3, 4, 5, 6}) {
        // Zero in strip_columns is the middle of the road and gives 0.5; half a road width to
        // either side gives 0 or 1. So the four lanes between columns 3 and 7 share one picture of
        // the road.
        const auto texture_at = [&](std::size_t edge) { return 0.5f + strip_columns[edge] / road_width; };
        add_lane(models, {"road", column, column + 1, texture_at(column), texture_at(column + 1), 20});
    }
    // Kerbs fall off to both sides; their texture runs from the road outwards.
    add_lane(models, {"kerb", 1, 2, 1, 0.5f, 4});
    add_lane(models, {"kerb", 2, 3, 0.5f, 0, 4});
    add_lane(models, {"kerb", 7, 8, 0, 0.5f, 4});
    add_lane(models, {"kerb", 8, 9, 0.5f, 1, 4});
}

// Grass behind kerbs.
void add_island(SectorModels& models) {
    // A profile has four points across the island, which make three strips: a kerb, the grass and
    // the other kerb.
    const std::vector<IslandProfile> profiles = island_profiles();
    const auto add = [&](const std::string& material, std::size_t right, const TextureAt& texture_at) {
        Rows rows;
        for (const IslandProfile& profile : profiles) rows.push_back({profile[right], profile[right + 1]});
        // The first point of the first profile stands for the whole island, so it lies in one
        // sector however long it is.
        for (const Detail detail : both_forms)
            add_skin(models.part(profiles.front()[0], material, detail), rows, texture_at);
    };
    // The same 12 m as for verges in add_land(), so that the pattern is the same on both sides of
    // the kerb.
    const auto on_ground = [](const Point& point) { return std::array{point[0] / 12, point[2] / 12}; };
    // The height picks the line of the texture: raised points take 0.8, those at zero or below
    // 0.1. Along x it repeats every 4 m, like the kerbs of the road.
    const auto along_kerb = [](const Point& point) { return std::array{point[1] > 0 ? 0.8f : 0.1f, point[0] / 4}; };
    add("kerb", 0, along_kerb);
    add("verge", 1, on_ground);
    add("kerb", 2, along_kerb);
}

// A piece of the texture "markings", flat on the ground. Its upper edge lies ahead.
void add_marking(SectorModels& models, const Point& middle, float half_width, float half_length, Box texture) {
    // The heading is that of the start line for each marking, so markings fit where the road runs
    // as it does there.
    const Stance stance = {middle, road()[start_line.link].heading};
    ModelPart& part = models.part(middle, "markings", Detail::full);
    const auto first = static_cast<std::uint16_t>(part.vertices.size());
    for (const float on : {-half_length, half_length}) {
        for (const float side : {-half_width, half_width}) {
            // One centimetre above the given point; in the same plane as the road it would
            // flicker.
            part.vertices.push_back(
                {stance.at(side, 0.01f, on),
                 {0, 1, 0},
                 {side > 0 ? texture.low[0] : texture.high[0], on > 0 ? texture.low[1] : texture.high[1]}});
        }
    }
    // The corners come as in add_lane(), the near two before the far two, so the same numbers wind
    // the triangles the same way.
    for (const int corner : {0, 2, 3, 0, 3, 1}) part.indices.push_back(static_cast<std::uint16_t>(first + corner));
}

void add_start_markings(SectorModels& models) {
    constexpr float line_pieces = 4;  // of the chequered line
    for (float i = 0; i < line_pieces; ++i) {
        // The pieces fill the road's width without gaps. On a road of 12 m, half_width is 1.5 and
        // the middles lie at -4.5, -1.5, 1.5 and 4.5.
        const float half_width = road_width / line_pieces / 2;
        add_marking(models, near_start(0, (2 * i + 1) * half_width - road_width / 2), half_width, 0.6f,
                    {{0, 0, 0}, {1, 0.25f, 0}});
    }
    for (const Place& place : start_grid()) {
        constexpr float nose = 2.6f;  // m in front of the car's middle
        // The marking is 1.4 m long, so it reaches from 1.9 to 3.3 m in front of the car's middle.
        add_marking(models, place.position + nose * ahead_of(place.heading), 1.4f, 0.7f,
                    {{0, 0.25f, 0}, {1, 0.75f, 0}});
    }
}

// ---- What stands beside the road

void add_barrier(SectorModels& models) {
    constexpr float texture_length = 8;  // m
    const std::vector<BarrierProfile> profiles = barrier();
    float along = 0;  // in textures
    for (std::size_t i = 0; i + 1 < profiles.size(); ++i) {
        const BarrierProfile &here = profiles[i], &next = profiles[i + 1];
        const float length_here = length(next[1] - here[1]) / texture_length;
        const auto add = [&](ModelPart& part) {
            // The three sides are the front, the top and the back; the first and the last point of
            // a profile are its feet. Each side has its own vertices with one normal, which keeps
            // the edges sharp.
            for (std::size_t side = 0; side + 1 < here.size(); ++side) {
                const auto first = static_cast<std::uint16_t>(part.vertices.size());
                const Point front = cross(next[side] - here[side], here[side + 1] - here[side]);
                const Point normal = (1 / length(front)) * front;
                // The foot is below the ground; the top takes the uppermost line of the texture.
                const float low = side == 0 ? 2 : 0.01f, high = side == 2 ? 2 : 0;
                part.vertices.push_back({here[side], normal, {along, low}});
                part.vertices.push_back({next[side], normal, {along + length_here, low}});
                part.vertices.push_back({next[side + 1], normal, {along + length_here, high}});
                part.vertices.push_back({here[side + 1], normal, {along, high}});
                for (const int corner : {0, 1, 2, 0, 2, 3})
                    part.indices.push_back(static_cast<std::uint16_t>(first + corner));
            }
        };
        // The sector is chosen anew for each piece, so a long barrier is spread over the sectors
        // that it passes.
        for (const Detail detail : both_forms) add(models.part(here[1], "barrier", detail));
        add(models.shadow(here[1]));
        // Carried on from piece to piece, so that the texture does not start again at each: a
        // piece of 2 m adds 0.25.
        along += length_here;
    }
}

std::string material_of(Facade facade) {
    // In the order of Facade's values. A new value needs its name here, or the index runs past the
    // end.
    constexpr const char* names[] = {"bricks", "flats", "terrace", "office"};
    return names[static_cast<std::size_t>(facade)];
}

// Striped cloth over the shops, with the ledge above it. The texture "shops" has the stripes.
void add_awning(ModelPart& shops, ModelPart& concrete, const Point& foot, const Point& out, float half_width,
                float bays) {
    constexpr float upper = 3.6f, lower = 2.9f, depth = 1.3f;  // m
    constexpr float ledge = 0.3f, ledge_height = 0.35f;
    // As long as the wall is wide, and at right angles to out, which has to be level and of length
    // one.
    const Point along = 2 * half_width * cross({0, 1, 0}, out);
    const Point edge = foot + Point{0, lower, 0} + depth * out - 0.5f * along;
    const Point slope = Point{0, upper - lower, 0} - depth * out;
    const std::size_t first = shops.vertices.size();
    // The cloth is laid twice, the second time with its sides swapped, so that it can also be seen
    // from the pavement.
    shops.patch(edge, along, slope, {bays, 1}).patch(edge, slope, along, {1, bays});
    for (std::size_t i = first; i < shops.vertices.size(); ++i) {
        auto& [x, y] = shops.vertices[i].texture;
        // The second patch begins four vertices after the first. Its sides were swapped, so its
        // texture has to be swapped back for the stripes to run the same way.
        if (i >= first + 4) std::swap(x, y);  // from below
        // Squeezes the cloth into its band of the texture: a y of 0 becomes 0.29 and a y of 1
        // becomes 0.21.
        y = 0.29f - 0.08f * y;
    }
    const Point above = foot + Point{0, Building::shop_height, 0} + ledge * out;
    // Longer than the wall by the ledge's depth at both ends, so that the fronts of neighbouring
    // sides meet at the corner. Here as elsewhere, concrete repeats every 4 m: with a half_width
    // of 10, a wall is 20 m wide and shows 10 / 2 = 5 textures.
    add_wall(concrete, above, out, half_width + ledge, ledge_height, {half_width / 2, ledge_height / 4});
    const Point corner = above - 0.5f * along;
    concrete.patch(corner, -ledge * out, along, {0.1f, half_width / 2});
    concrete.patch(corner + Point{0, ledge_height, 0}, along, -ledge * out, {half_width / 2, 0.1f});
}

// Without it a gap would show wherever the ground lies lower than the building's foot.
constexpr float sunk = 2;  // m of a building's walls that are below the ground

// One of a building's four.
struct BuildingSide {
    Point out;
    // The distance is from the building's middle to this wall.
    float distance, half_width;  // m
    int bays;
};

// Stacks three walls: the sunk one up to the foot, the shops, and the floors above them. They are
// filed under the building's foot and not the side's, so that a building at a sector's border
// stays whole in one sector.
void add_side(SectorModels& models, const Building& building, const BuildingSide& side) {
    const auto& [out, distance, half_width, bays] = side;
    const Point foot = building.foot + distance * out;
    const Point above_shops = foot + Point{0, Building::shop_height, 0};
    const float upper = building.height() - Building::shop_height;
    // Textures show four bays and four floors.
    const float width = static_cast<float>(bays) / 4, storeys = static_cast<float>(building.floors) / 4;
    for (const Detail detail : both_forms) {
        // Six bays give 6 / 4 = 1.5 textures across, and eight floors give 2 upwards.
        add_wall(models.part(building.foot, material_of(building.facade), detail), above_shops, out, half_width, upper,
                 {width, storeys});
        add_wall(models.part(building.foot, "shops", detail), foot, out, half_width, Building::shop_height, {width, 1});
        add_wall(models.part(building.foot, "concrete", detail), foot - Point{0, sunk, 0}, out, half_width, sunk);
    }
    // From here on, the details are in the full form alone.
    ModelPart& concrete = models.part(building.foot, "concrete", Detail::full);
    add_awning(models.part(building.foot, "shops", Detail::full), concrete, foot, out, half_width, width);

    // A parapet, so that the roof has an edge.
    constexpr float parapet = 0.9f, overhang = 0.25f;  // m
    const Point edge = foot + Point{0, building.height() - 0.3f, 0} + overhang * out;
    add_wall(concrete, edge, out, half_width + overhang, parapet, {half_width / 2, parapet / 4});
    // The parapet's inner face. It starts on the roof and is 0.6 m high; the outer one starts 0.3
    // m lower and is 0.9 m high, so both end at the same height.
    const Point inner = foot + Point{0, building.height(), 0} - 0.2f * out;
    add_wall(concrete, inner, -1.f * out, half_width, parapet - 0.3f, {half_width / 2, parapet / 4});
}

void add_building(SectorModels& models, const Building& building) {
    const Stance stance = {building.foot, building.heading};
    const float half_length = building.half_length(), half_depth = building.half_depth();
    // The sides that look along the depth are as wide as the building is long, and the other way
    // round; the numbers of bays have to follow the same pairs.
    for (const BuildingSide& side : {BuildingSide{stance.direction(1, 0, 0), half_depth, half_length, building.bays},
                                     {stance.direction(-1, 0, 0), half_depth, half_length, building.bays},
                                     {stance.direction(0, 0, 1), half_length, half_depth, building.side_bays},
                                     {stance.direction(0, 0, -1), half_length, half_depth, building.side_bays}}) {
        add_side(models, building, side);
    }
    for (const Detail detail : both_forms) {
        models.part(building.foot, "concrete", detail)
            .patch(stance.at(-half_depth, building.height(), -half_length), stance.direction(0, 0, 2 * half_length),
                   stance.direction(2 * half_depth, 0, 0), {half_length / 2, half_depth / 2});
    }
    // One box is enough for the shadow; awnings, ledges and parapets cast none.
    add_block(models.shadow(building.foot), stance, {half_depth, building.height() / 2, half_length}, 1);

    constexpr float pavement = 3, kerb = 0.12f;  // m
    ModelPart& concrete = models.part(building.foot, "concrete", Detail::full);
    // The block starts 2 m below the foot and is 2.12 m high, so the pavement's top lies 0.12 m
    // above the foot.
    add_block(concrete, {building.foot - Point{0, sunk, 0}, building.heading},
              {half_depth + pavement, (sunk + kerb) / 2, half_length + pavement}, 4);

    // Machines on the roof.
    const Stance roof = {stance.at(half_depth / 3, building.height(), half_length / 3), building.heading};
    add_block(concrete, roof, {1.5f, 1.2f, 2}, 4);
}

// Three pictures of it that cross each other. Their corners look away from the crown's middle, which makes it round.
void add_tree(SectorModels& models, const Tree& tree) {
    const float half_width = tree.half_width;
    const Point foot = tree.foot - Point{0, 0.2f, 0}, crown = foot + Point{0, 0.5f * tree.height, 0};
    constexpr float third = std::numbers::pi_v<float> / 3;
    // Steps of 60 degrees spread the pictures evenly, since a half turn brings a picture back into
    // its own plane.
    for (const float turn : {0.f, third, 2 * third}) {
        const Stance stance = {foot, tree.heading + turn};
        for (const Detail detail : both_forms) {
            ModelPart& part = models.part(tree.foot, "tree", detail);
            for (const float side : {-1.f, 1.f}) {
                const std::size_t first = part.vertices.size();
                add_wall(part, stance.foot, stance.direction(side, 0, 0), half_width, tree.height);
                for (std::size_t i = first; i < part.vertices.size(); ++i) {
                    // Taken together, the terms measure from a point 0.2 heights below the foot.
                    // On a tree of 10 m, a corner at the foot gets 2 m of upward share and one at
                    // the top 12 m, so the light falls on the leaves from above on each side of a
                    // picture.
                    const Point out = part.vertices[i].position - crown + Point{0, 0.7f * tree.height, 0};
                    part.vertices[i].normal = (1 / length(out)) * out;
                }
            }
        }
    }
    // The shadow comes from one picture that faces the sun, and stands behind the leaves so that they get none of it.
    const Point to_sun = sun::direction(models.time);
    // The sun's direction without its height, brought back to length one, because the picture
    // stands upright. A sun straight overhead would leave nothing to divide by.
    const Point front = (1 / std::hypot(to_sun[0], to_sun[2])) * Point{to_sun[0], 0, to_sun[2]};
    add_wall(models.shadow(tree.foot, "tree"), foot - half_width * to_sun, front, half_width, tree.height);
    // The trunk, as a solid post of 0.44 tree heights; the picture's own shadow material comes
    // from "tree".
    add_block(models.shadow(tree.foot), {foot, tree.heading}, {0.12f, 0.22f * tree.height, 0.12f}, 1);
}

void add_lamp(SectorModels& models, const Lamp& lamp) {
    constexpr float height = 8, arm = 3;  // m
    constexpr float half_width = 0.12f;   // m; where lamps fade away they are still a pixel wide
    const Stance stance = {lamp.foot, lamp.heading};
    for (ModelPart* part : {&models.part(lamp.foot, "metal", Detail::small), &models.shadow(lamp.foot)}) {
        add_block(*part, stance, {half_width, height / 2, half_width}, 1);
        // The arm reaches from the post to 3 m on the negative side, where the head hangs.
        add_block(*part, {stance.at(-arm / 2, height, 0), lamp.heading}, {arm / 2, half_width / 2, half_width / 2}, 1);
    }
    ModelPart& head = models.part(lamp.foot, "lamp", Detail::small);
    add_block(head, {stance.at(-arm, height - 0.1f, 0), lamp.heading}, {0.5f, 0.08f, 0.18f}, 1);
}

// Over the start line, on two towers that stand well beside the road.
void add_start_gate(SectorModels& models) {
    constexpr float half_span = start_gate_half_span, clearance = 7, beam = 1.6f;  // m
    const float heading = road()[start_line.link].heading;
    const Point middle = near_start(0, 0);
    const Stance stance = {middle, heading};
    const auto add_frame = [&](ModelPart& part) {
        // The towers start 1 m below the ground and are 9.6 m high, so they end level with the top
        // of the beam, at 8.6 m.
        for (const float side : {-half_span, half_span})
            add_block(part, {stance.at(side, -1, 0), heading}, {0.5f, (clearance + beam + 1) / 2, 0.5f}, 4);
        add_block(part, {stance.at(0, clearance, 0), heading}, {half_span, beam / 2, 0.35f}, 4);
    };
    for (const Detail detail : both_forms) {
        add_frame(models.part(middle, "concrete", detail));
        ModelPart& banner = models.part(middle, "banner", detail);
        // One banner for each direction, 0.05 m in front of the beam, which is 0.35 m thick to
        // either side. It is 1.4 m high and leaves 0.1 m of the beam free above and below.
        for (const float side : {-1.f, 1.f})
            add_wall(banner, stance.at(0, clearance + 0.1f, side * 0.4f), stance.direction(0, 0, side), road_width / 2,
                     beam - 0.2f);
    }
    add_frame(models.shadow(middle));
}

void add_grandstand(SectorModels& models) {
    const auto& [foot, heading, half_length, depth, height] = grandstand();
    const Stance stance = {foot, heading};
    const float people = 2 * half_length / 12;  // the texture shows twelve metres of them
    for (const Detail detail : both_forms) {
        ModelPart& crowd = models.part(foot, "crowd", detail);
        // One slope instead of rows of seats, rising by height over depth. The -1 lets the
        // texture's y fall towards the back, as its low end is the upper edge of the picture.
        crowd.patch(stance.at(0, 1.2f, -half_length), stance.direction(0, 0, 2 * half_length),
                    stance.direction(depth, height, 0), {people, -1});
    }
    const auto add_building = [&](ModelPart& part) {
        // From 1 m below the ground to 1.2 m above it, where the crowd's slope begins.
        add_wall(part, stance.at(0, -1, 0), stance.direction(-1, 0, 0), half_length, 2.2f, {half_length / 2, 0.5f});
        // Ends at height + 5, where the roof lies.
        add_wall(part, stance.at(depth, -1, 0), stance.direction(1, 0, 0), half_length, height + 6,
                 {half_length / 2, 3});
        for (const float end : {-half_length, half_length}) {
            add_wall(part, stance.at(depth / 2, -1, end), stance.direction(0, 0, end > 0 ? 1 : -1), depth / 2, 2.2f,
                     {depth / 4, 0.5f});
        }
        const Stance roof = {stance.at(depth / 2 + 1, height + 5, 0), heading};
        add_block(part, roof, {depth / 2, 0.15f, half_length}, 4);
        // The roof seen from the seats: the sides come in the opposite order to those of a
        // building's flat roof, so this one faces down.
        part.patch(roof.at(-depth / 2, 0, -half_length), roof.direction(depth, 0, 0),
                   roof.direction(0, 0, 2 * half_length), {depth / 4, half_length / 2});
        // Posts up to the roof, a third of half_length apart. A half_length of zero would keep
        // this loop from ending.
        for (float on = -half_length; on <= half_length; on += half_length / 3)
            add_block(part, {stance.at(1.5f, 0, on), heading}, {0.12f, (height + 5) / 2, 0.12f}, 4);
    };
    for (const Detail detail : both_forms) add_building(models.part(foot, "concrete", detail));
    add_building(models.shadow(foot));
}

void add_yard_obstacles(SectorModels& models) {
    // Draws the same shape into both forms and the shadow, so the three cannot differ.
    const auto add = [&](const Point& place, auto draw) {
        for (const Detail detail : both_forms) draw(models.part(place, "concrete", detail));
        draw(models.shadow(place));
    };
    add(ramp.corner, [](ModelPart& part) {
        for (const auto& [corner, side, other_side] : ramp_faces())
            part.patch(corner, side, other_side, {length(side) / 4, length(other_side) / 4});
    });
    for (const Wall& block : {wall, bollard, gate})
        add(block.center, [&](ModelPart& part) { part.box(block.center, block.half_extents); });
}

// Builds the whole level anew for each time of day, because the shadows of trees follow the sun.
SectorModels level_models(Daytime time) {
    SectorModels models(time);
    add_land(models);
    add_road(models);
    add_island(models);
    add_start_markings(models);
    add_barrier(models);
    for (const Building& building : buildings()) add_building(models, building);
    for (const Tree& tree : trees()) add_tree(models, tree);
    for (const Lamp& lamp : lamps()) add_lamp(models, lamp);
    add_start_gate(models);
    add_grandstand(models);
    add_yard_obstacles(models);
    return models;
}

}  // namespace

std::vector<ModelPart> level_parts(Daytime time) {
    const SectorModels models = level_models(time);
    std::vector<ModelPart> parts;
    // The parts stay separate for each sector, even where the material is the same.
    for (std::size_t sector = 0; sector < sectors::count; ++sector)
        std::ranges::move(models.model(sector, false), std::back_inserter(parts));
    return parts;
}

void add_models(Game& game) {
    auto& statics = game.archives[static_sector_archive(first_level)];
    auto& streams = game.archives[stream_sector_archive(first_level)];
    for (std::size_t rig = 0; rig < std::size(daytimes); ++rig) {
        const SectorModels models = level_models(daytimes[rig]);
        for (std::size_t sector = 0; sector < sectors::count; ++sector) {
            // The place in daytimes is the number in the name, so their order decides which model
            // is shown when.
            const std::string name = sectors::name(sector) + "_rig" + std::to_string(rig);
            // The detailed model is split in two: the companion goes into the streamed archive
            // under the model's name with ".stream" behind it. The simple model stays whole in the
            // static one.
            const auto full = models::write_streamed(models.model(sector, false));
            statics.push_back({name + "md.model", full.model, Packing::lzss});
            streams.push_back({name + "md.model.stream", full.companion, Packing::lzss});
            const auto simple = models::write(models.model(sector, true));
            statics.push_back({name + "l.model", simple, Packing::lzss});
        }
    }
}

}  // namespace demo
