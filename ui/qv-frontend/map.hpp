#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-level/xml.hpp"
#include "qv-math/matrix.hpp"

// The map of the 3D scenes behind the menus, "ui/frontend/frontendmapv2.xml": what stands where on each screen, and
// from where it is seen.
//
// A place in the world is its own transform times that of what it belongs to: `model.transform * parent`.
namespace qv_frontend::map {

using Node = qv_level::xml::Node;
using qv_math::M4;

struct ViewPoint {
    std::string name;
    qv_math::Quat rotation;  // as the file has it, of any length
    qv_math::V3 offset;
};

// Another picture in place of one of a model's textures.
struct Swap {
    std::string target;       // the texture to replace
    std::string replacement;  // a movie or a picture
    std::string id;
    bool bink = false;  // the replacement is a video
};

struct Model {
    std::string name;
    std::string file_name;
    std::vector<Swap> swaps;
    std::vector<Model> children;
    M4 transform;

    // How it turns, or swings.
    std::uint32_t spin_axis = 0;
    float spin_speed = 0;
    float arc_angle = 0;
    bool oscillator = false;
};

struct Placeholder {
    std::string name;
    M4 transform;
};

// A row of equal things, one for each entry of a menu.
struct DynamicMenu {
    std::string kind;
    std::vector<std::pair<std::string, M4>> items;  // the places of the row: "selected", "left", "right"
    std::optional<Model> model;                     // what stands at each place
    M4 location;
    std::uint64_t max_left = 0;  // of the selected entry; as many are shown
    std::uint64_t max_right = 0;
};

// A model where it stands.
struct Placement {
    const Model* model;  // in the layer, which must outlive it
    M4 world;
    M4 parent;  // what the model's own transform is relative to
};

// The scene of one screen. Names are found in any case.
struct Layer {
    std::string name;
    std::vector<ViewPoint> viewpoints;
    std::vector<Model> models;
    std::vector<Placeholder> placeholders;
    std::vector<DynamicMenu> menus;
    M4 transform;

    const ViewPoint* viewpoint(std::string_view wanted) const;
    const Placeholder* placeholder(std::string_view wanted) const;
    std::vector<Placement> placed() const;  // all models, each before its children
};

struct Map {
    std::vector<Layer> layers;

    // The file is less strict than XML, and so is this: names of closing tags are not compared. Errors are texts for
    // people.
    static std::expected<Map, std::string> parse(std::string_view text);

    const Layer* layer(std::string_view name) const;  // in any case
};

// What the elements of the map say. Parts that are missing keep the identity's values, missing numbers are 0.
ViewPoint viewpoint(const Node& node);
Model model(const Node& node);
Placeholder placeholder(const Node& node);
DynamicMenu menu(const Node& node);

qv_math::V3 v3(const Node& node);         // attributes X, Y and Z
M4 rows(const std::vector<Node>& nodes);  // elements Row0 to Row3
M4 pose(const std::vector<Node>& children, std::string_view offset, std::string_view rotation);

}  // namespace qv_frontend::map
