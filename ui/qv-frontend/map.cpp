/*
 * Reads the map's text into plain structs and works out where its models stand. Elements first
 * turns the tags into a tree of nodes; Map::parse() then has layer(), model() and the other
 * readers copy what they need from it, after which the tree is dropped. Broken tags, an empty
 * document or a map without layers are errors, whereas a missing element or number just gets a
 * default. Layer::placed() later multiplies the transforms down the tree of models.
 */
#include "qv-frontend/map.hpp"

#include <algorithm>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_frontend::map {

// A missing attribute reads like an empty one. The view points into the node and must not outlive
// it.
static std::string_view text_of(const Node& node, std::string_view attribute) {
    const std::string* text = node.attr(attribute);
    return text ? std::string_view(*text) : std::string_view();
}

// Missing and unreadable numbers both become 0.
static float number(const Node& node, std::string_view attribute) {
    return qv_base::parse_f32(text_of(node, attribute)).value_or(0);
}

// The first with this name in any case, or null.
template <typename Named>
static const Named* find(const std::vector<Named>& all, std::string_view name) {
    const auto found =
        std::ranges::find_if(all, [&](const Named& one) { return qv_base::equal_ignoring_case(one.name, name); });
    // The pointer goes into the vector and is lost when the vector changes or goes away.
    return found == all.end() ? nullptr : &*found;
}

// Each child element of this name, read.
template <typename T>
static std::vector<T> read_all(const Node& parent, std::string_view element, T (*read)(const Node&)) {
    std::vector<T> all;
    for (const Node& child : parent.children)
        if (child.name == element) all.push_back(read(child));
    return all;
}

namespace {

// Reads the elements of a text: a stack of those that are open, with the whole document at the bottom.
class Elements {
public:
    // Text between tags is skipped. For <a><b/></a> the stack grows to hold the document, a and b,
    // then shrinks back to the document, whose last child is the result.
    std::expected<Node, std::string> read(std::string_view text) {
        while (true) {
            const std::size_t opening = text.find('<');
            if (opening == text.npos) break;
            // The first ">" ends the tag, even one inside a quoted value.
            const std::size_t closing = text.find('>', opening);
            if (closing == text.npos) return std::unexpected("unterminated tag");
            if (const char* error = take(text.substr(opening + 1, closing - opening - 1)))
                return std::unexpected(error);
            text.remove_prefix(closing + 1);
        }
        // More than the document left on the stack means that some element was never closed.
        if (open_.size() != 1) return std::unexpected("unbalanced tags");
        if (open_[0].children.empty()) return std::unexpected("empty document");
        return std::move(open_[0].children.back());
    }

private:
    static constexpr std::size_t deepest_element = 64;

    // What stands between "<" and ">". Gives an error, or null.
    const char* take(std::string_view tag) {
        if (tag.starts_with('!') || tag.starts_with('?')) return nullptr;
        if (tag.starts_with('/')) return close() ? nullptr : "unbalanced close";
        // The stack also holds the document, so 64 elements may be open at once and the next one
        // fails. This bounds the recursion of model() and place() too.
        if (open_.size() > deepest_element) return "nested too deeply";

        // Remembered before the slash is cut off, as otherwise the name of <a/> would be "a/".
        // Such an element is opened like any other, then closed at once.
        const bool is_whole = tag.ends_with('/');
        while (tag.ends_with('/')) tag.remove_suffix(1);
        open_.push_back({.name = std::string(take_name(tag)), .attributes = {}, .children = {}});
        if (!read_attributes(tag, open_.back())) return "unterminated attribute";
        if (is_whole) close();
        return nullptr;
    }

    // Puts the innermost open element into the one around it.
    bool close() {
        // The document itself must stay at the bottom, so a closing tag with no open element is
        // refused.
        if (open_.size() == 1) return false;
        Node node = std::move(open_.back());
        open_.pop_back();
        open_.back().children.push_back(std::move(node));
        return true;
    }

    // Cuts the name off the front of the tag and leaves the rest, with its leading white space,
    // for read_attributes(). The copy is what gets advanced, so the white space that ends the name
    // is not consumed.
    static std::string_view take_name(std::string_view& tag) {
        const std::string_view whole = tag;
        while (!tag.empty()) {
            std::string_view behind = tag;
            if (qv_base::is_white_space(qv_base::take_character(behind))) break;
            tag = behind;
        }
        return whole.substr(0, whole.size() - tag.size());
    }

    // key="value" and again. False when a value does not end.
    static bool read_attributes(std::string_view tag, Node& node) {
        constexpr std::string_view value_begins = "=\"";
        while (true) {
            const std::size_t key_end = tag.find(value_begins);
            if (key_end == tag.npos) return true;
            // Whatever stands before =" is the key, less the white space around it. From X="1"
            // Y="2" the second round sees Y with a space in front, which trim removes.
            const std::string_view key = qv_base::trim(tag.substr(0, key_end));
            tag.remove_prefix(key_end + value_begins.size());
            const std::size_t value_end = tag.find('"');
            if (value_end == tag.npos) return false;
            node.attributes.emplace_back(key, tag.substr(0, value_end));
            tag.remove_prefix(value_end + 1);
        }
    }

    // Starts with one nameless node for the document, so that each element has a parent to be put
    // into. Reading changes the stack, so one object serves one text.
    std::vector<Node> open_ = std::vector<Node>(1);
};

}  // namespace

static Layer layer(const Node& node) {
    return {.name = std::string(text_of(node, "name")),
            .viewpoints = read_all(node, "CameraViewPoint", viewpoint),
            .models = read_all(node, "Model", model),
            .placeholders = read_all(node, "Placeholder", placeholder),
            .menus = read_all(node, "DynamicMenu", menu),
            .transform = pose(node.children, "worldOffset", "worldRotation")};
}

std::expected<Map, std::string> Map::parse(std::string_view text) {
    const auto document = Elements().read(text);
    if (!document) return std::unexpected(document.error());
    // Qualified because plain "layer" would mean the member function here. The outermost element
    // may have any name, but the layers must be its direct children.
    Map map{.layers = read_all(*document, "Layer", map::layer)};
    if (map.layers.empty()) return std::unexpected("no Layer element");
    return map;
}

ViewPoint viewpoint(const Node& node) {
    ViewPoint point{.name = std::string(text_of(node, "name"))};
    if (const Node* rotation = node.child("worldRotation")) {
        const qv_math::V3 axis = v3(*rotation);
        // X, Y and Z are the quaternion's vector part, and S is its scalar part, which comes last.
        point.rotation = {axis.x, axis.y, axis.z, number(*rotation, "S")};
    }
    if (const Node* offset = node.child("worldOffset")) point.offset = v3(*offset);
    return point;
}

static Swap swap(const Node& node) {
    return {.target = std::string(text_of(node, "target")),
            .replacement = std::string(text_of(node, "replacement")),
            .id = std::string(text_of(node, "id")),
            .bink = text_of(node, "type") == "bink"};
}

Model model(const Node& node) {
    return {.name = std::string(text_of(node, "name")),
            .file_name = std::string(text_of(node, "fileName")),
            .swaps = read_all(node, "TextureSwap", swap),
            .children = read_all(node, "Model", model),
            .transform = pose(node.children, "localOffset", "localRotation"),
            .spin_axis = qv_base::parse_u32(text_of(node, "animAxis")).value_or(0),
            .spin_speed = number(node, "animSpeed"),
            .arc_angle = number(node, "arcAngle"),
            .oscillator = text_of(node, "oscillator") == "true"};
}

Placeholder placeholder(const Node& node) {
    const Node* transform = node.child("transform");
    return {.name = std::string(text_of(node, "name")), .transform = transform ? rows(transform->children) : M4()};
}

// Only the first child of Behaviour counts: its element name is the kind of row, and its children
// are the named places with a matrix each.
DynamicMenu menu(const Node& node) {
    DynamicMenu menu;
    const Node* behaviour = node.child("Behaviour");
    if (behaviour && !behaviour->children.empty()) {
        const Node& row = behaviour->children.front();
        menu.kind = row.name;
        for (const Node& place : row.children) menu.items.emplace_back(place.name, rows(place.children));
        // The larger of the side's own limit and the common one applies. With maxItemsOnASide at 3
        // and no maxItemsOnLeft, the left gets max(0, 3) = 3.
        const auto count = [&](std::string_view side) {
            return qv_base::to_int<std::uint64_t>(std::max(number(row, side), number(row, "maxItemsOnASide")));
        };
        menu.max_left = count("maxItemsOnLeft");
        menu.max_right = count("maxItemsOnRight");
    }
    if (const Node* shown = node.child("Model")) menu.model = model(*shown);
    if (const Node* location = node.child("dynamicMenuLocation")) menu.location = rows(location->children);
    return menu;
}

qv_math::V3 v3(const Node& node) {
    return {number(node, "X"), number(node, "Y"), number(node, "Z")};
}

// The first `count` rows of the matrix, from elements Row0, Row1 and so on.
static M4 first_rows(const std::vector<Node>& nodes, int count) {
    M4 matrix;
    for (int i = 0; i < count; ++i) {
        const auto row = std::ranges::find(nodes, "Row" + std::to_string(i), &Node::name);
        if (row == nodes.end()) continue;
        const qv_math::V3 values = v3(*row);
        // The elements have no fourth column, so w keeps the identity's value. Row3 with 1, 2, 3
        // becomes 1, 2, 3, 1 and still works as a translation.
        matrix.rows[i] = {values.x, values.y, values.z, matrix.rows[i].w};
    }
    return matrix;
}

M4 rows(const std::vector<Node>& nodes) {
    return first_rows(nodes, 4);
}

// The rotation fills the first three rows and the offset the last. The offset has to be set
// second, because the rotation replaces the whole matrix. A Row3 inside the rotation element is
// not read.
M4 pose(const std::vector<Node>& children, std::string_view offset, std::string_view rotation) {
    const auto turned = std::ranges::find(children, rotation, &Node::name);
    const auto moved = std::ranges::find(children, offset, &Node::name);
    M4 pose;
    if (turned != children.end()) pose = first_rows(turned->children, 3);
    if (moved != children.end()) {
        const qv_math::V3 place = v3(*moved);
        pose.rows[3] = {place.x, place.y, place.z, 1};
    }
    return pose;
}

const Layer* Map::layer(std::string_view name) const {
    return find(layers, name);
}

const ViewPoint* Layer::viewpoint(std::string_view wanted) const {
    return find(viewpoints, wanted);
}

const Placeholder* Layer::placeholder(std::string_view wanted) const {
    return find(placeholders, wanted);
}

// Parents come before their children, whose own parent matrix is the world matrix just computed.
// Without rotation, a child offset by 1 along X in a model at 10 stands at 11. The placements
// point into the given models, not to copies.
static void place(const std::vector<Model>& models, const M4& parent, std::vector<Placement>& placed) {
    for (const Model& model : models) {
        const M4 world = model.transform * parent;
        placed.push_back({&model, world, parent});
        place(model.children, world, placed);
    }
}

std::vector<Placement> Layer::placed() const {
    std::vector<Placement> all;
    place(models, transform, all);
    return all;
}

}  // namespace qv_frontend::map
