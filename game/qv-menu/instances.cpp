#include "qv-menu/instances.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "qv-base/text.hpp"
#include "qv-math/math.hpp"
#include "qv-math/units.hpp"

namespace qv_menu {
namespace {

using qv_frontend::map::DynamicMenu;
using qv_frontend::map::Layer;
using qv_math::M4;
using qv_math::V4;

std::string path_of(const qv_frontend::map::Model& model) {
    return "ui/frontend/models/" + qv_base::ascii_lower(model.file_name);
}

const M4* point(const DynamicMenu& row, std::string_view name) {
    const auto found = std::ranges::find(row.items, name, &std::pair<std::string, M4>::first);
    return found == row.items.end() ? nullptr : &found->second;
}

// Places that are not to be used have the largest number there is.
bool is_a_place(const M4& point) {
    return std::abs(point.rows[3].x) < 3.4e38f;
}

// The selected entry has its own place. Its neighbours stand at "left" and "right", and from there on each entry is as
// far from the one before as the first neighbour from the selected one.
void add_row(std::vector<Inst>& all, const Layer& layer, std::size_t row, std::size_t count, std::size_t selected) {
    const DynamicMenu& menu = layer.menus[row];
    const M4 *middle = point(menu, "selected"), *right = point(menu, "right"), *left = point(menu, "left");
    if (!menu.model || !middle || !right) return;
    if (!left) left = middle;
    const M4* waiting = is_a_place(*middle) ? middle : is_a_place(*right) ? right : left;
    if (!is_a_place(*waiting)) return;
    for (std::size_t item = 0; item < count; ++item) {
        const bool is_left = item < selected;
        const std::size_t distance = is_left ? selected - item : item - selected;
        const std::size_t most = is_left ? menu.max_left : menu.max_right;
        const M4& nearest = distance == 0 ? *middle : is_left ? *left : *right;
        // Without a place for the selected entry, nothing says how far apart the others are: only its neighbours stand.
        const bool has_step = is_a_place(*middle), has_place = is_a_place(nearest) && (has_step || distance < 2);
        M4 place = has_place ? nearest : *waiting;  // whence it comes when it is first seen
        if (distance > 0 && has_step) {
            const auto further = static_cast<float>(std::min(distance - 1, most));  // hidden ones wait beside the row
            place.rows[3].x += further * (place.rows[3].x - middle->rows[3].x);
            place.rows[3].y += further * (place.rows[3].y - middle->rows[3].y);
        }
        all.push_back({.model = *menu.model,
                       .path = path_of(*menu.model),
                       .world = menu.model->transform * place * layer.transform,
                       .slot = Inst::Slot{row, item},
                       .hidden = !has_place || distance > most});
    }
}

}  // namespace

std::vector<Inst> instances(const Layer& layer, std::size_t count, std::size_t selected) {
    std::vector<Inst> all;
    for (const auto& placed : layer.placed())
        all.push_back(
            {.model = *placed.model, .path = path_of(*placed.model), .world = placed.world, .pivot = placed.parent});
    for (std::size_t row = 0; row < layer.menus.size(); ++row) add_row(all, layer, row, count, selected);
    return all;
}

std::optional<Inst> car_instance(const Layer& layer, std::string_view vehicle) {
    const auto* place = layer.placeholder("car");
    if (!place) return std::nullopt;
    const std::string name(vehicle);
    return Inst{.model = {.name = name, .file_name = name},
                .path = "vehicles/frontend/bodies/" + name + "/" + name,
                .world = place->transform};
}

std::optional<qv_world::MirrorPlane> reflection_plane(const Layer& layer) {
    const auto* floor = layer.placeholder("reflection");
    if (!floor) return std::nullopt;
    return qv_world::MirrorPlane::of(floor->transform);
}

M4 pose(const Inst& instance, float time) {
    const auto& model = instance.model;
    if (!instance.pivot || model.spin_axis == 0) return instance.world;
    constexpr float pi = std::numbers::pi_v<float>, frames_per_second = 30;  // speeds are turns a frame, in radians
    const float travelled = time * model.spin_speed * frames_per_second;
    float angle = std::fmod(travelled, 2 * pi);
    if (model.oscillator) {
        const float reach = model.arc_angle * qv_math::radians_per_degree, period = 4 * reach;
        angle = period > 0 ? reach * qv_math::sine(2 * pi * std::fmod(travelled, period) / period - pi / 2) : 0;
    }
    const float c = qv_math::cosine(angle), s = qv_math::sine(angle);
    M4 turn = {{{c, s, 0, 0}, {-s, c, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    if (model.spin_axis == 1) turn = M4::turn_about_x(angle);
    if (model.spin_axis == 2) turn = M4::turn_about_y(angle);
    return turn * model.transform * *instance.pivot;
}

M4 Move::world() const {
    const float t = std::clamp(progress, 0.0f, 1.0f), eased = (3 - 2 * t) * t * t;
    M4 result;
    for (int i = 0; i < 4; ++i) result.rows[i] = from.rows[i] + (to.rows[i] + from.rows[i] * -1) * eased;
    return result;
}

}  // namespace qv_menu
