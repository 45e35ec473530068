#include <array>

#include "make-demo-game/content/content.hpp"
#include "writers/xml.hpp"

// Where the menu's cameras, cards and cars stand: on the road of the town, in metres. The cameras look along -Z, so
// that +X is the right of the screen.
namespace demo {

namespace {

using Vector = std::array<float, 3>;
using Rows = std::vector<std::pair<int, Vector>>;  // those of a transform that differ from the identity's

XmlElement vector(const std::string& name, const Vector& value) {
    return XmlElement(name, {{"X", xml::number(value[0])}, {"Y", xml::number(value[1])}, {"Z", xml::number(value[2])}});
}

XmlElement transform(const std::string& name, const Rows& rows) {
    XmlElement element(name);
    for (const auto& [row, value] : rows) element.children.push_back(vector("Row" + std::to_string(row), value));
    return element;
}

// Turned around the upright axis, by the cosine and the sine of the angle.
Rows turned(float cosine, float sine) {
    return {{0, {cosine, 0, sine}}, {1, {0, 1, 0}}, {2, {-sine, 0, cosine}}};
}
const Rows car_stance = turned(0.7317F, 0.6816F);

XmlElement model(const std::string& name, const std::string& file) {
    return XmlElement("Model", {{"name", name}, {"fileName", file}});
}

XmlElement layer(const std::string& name, const XmlElement& view) {
    return XmlElement("Layer", {{"name", name}}, {view, model("town", "fe_town"), model("sky", "fe_sky")});
}

XmlElement view(const std::string& name, const Vector& place, const std::array<float, 4>& direction) {
    XmlElement rotation = vector("worldRotation", {direction[0], direction[1], direction[2]});
    rotation.attributes.emplace_back("S", xml::number(direction[3]));
    return XmlElement("CameraViewPoint", {{"name", name}}, {vector("worldOffset", place), rotation});
}

// The empty road, for the title and the main menu's cards.
XmlElement road_layer(const std::string& name) {
    return layer(name, view("FE_main", {0, 1.4F, 7.2F}, {0, 0.999F, 0.045F, 0}));
}

// Behind a list: dark on the left, where its texts are. Long lines need `more_shade`, in metres.
XmlElement list_layer(const std::string& name, float more_shade = 0) {
    XmlElement list = layer(name, view("FE_list", {-1.5F, 1.1482F, 6.2501F}, {0, 0.9994F, -0.0356F, 0}));
    XmlElement shade = model("shade", "fe_shade");
    shade.children = {vector("localOffset", {more_shade - 3.7F, 1.04F, 4.85F}),
                      transform("localRotation", {{1, {0, 3, 0}}})};
    list.children.push_back(shade);
    return list;
}

// The main menu's entries, a card for each. Without this row the engine would draw them flat.
XmlElement cards() {
    const auto place = [](const std::string& name, Rows rows, const Vector& at) {
        rows.emplace_back(3, at);
        return transform(name, rows);
    };
    const XmlElement row(
        "Row", {{"maxItemsOnASide", "3"}},
        {place("selected", turned(1, 0), {0, 1.72F, 1.7F}), place("right", turned(0.7431F, 0.6691F), {1.36F, 1.72F, 0}),
         place("left", turned(0.7431F, -0.6691F), {-1.36F, 1.72F, 0})});
    XmlElement card = model("card", "fe_card");
    card.children.push_back(XmlElement(
        "TextureSwap",
        {{"target", "fe_card"}, {"replacement", "FE_MediaModule03_Movie.gfx"}, {"id", "0"}, {"type", "flash"}}));
    card.children.push_back(XmlElement(
        "TextureSwap",
        {{"target", "fe_card_picture"}, {"replacement", "FE_MM_Generic.bik"}, {"id", "1"}, {"type", "bink"}}));
    return XmlElement("DynamicMenu", {}, {XmlElement("Behaviour", {}, {row}), card});
}

XmlElement placeholder(const std::string& name, const Rows& rows) {
    return XmlElement("Placeholder", {{"name", name}}, {transform("transform", rows)});
}

XmlElement car_layer() {
    XmlElement cars = list_layer("FE_vehicle_select");
    XmlElement shadow = model("shadow", "fe_car_shadow");
    shadow.children.push_back(transform("localRotation", car_stance));
    cars.children.push_back(shadow);
    cars.children.push_back(placeholder("car", car_stance));
    // The camera looks from here at the car; its tuning then moves it aside, to make room for the list.
    cars.children.push_back(placeholder("camPosPlaceholder", {{3, {0, 0.45F, 6.3F}}}));
    cars.children.push_back(placeholder("camPosPlaceholderTruck", {{3, {0, 1, 10}}}));
    return cars;
}

}  // namespace

void add_menu_map(Game& game) {
    XmlElement map("FrontEnd");
    map.children.push_back(road_layer("FE_title_screen"));
    map.children.push_back(road_layer("FE_main_menu"));
    map.children.back().children.push_back(cards());
    for (const char* screen : {"FE_episode_select", "FE_quick_play"}) map.children.push_back(list_layer(screen));
    for (const char* screen : {"FE_event_select", "FE_options"}) map.children.push_back(list_layer(screen, 0.7F));
    map.children.push_back(car_layer());
    game.archives[resident_archive].push_back({"ui/frontend/frontendmapv2.xml", xml::write(map)});
}

}  // namespace demo
