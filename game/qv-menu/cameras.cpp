/*
 * Finds camera poses by joining places from a front-end layer with values from the archive's
 * camera texts. The constructor reads these texts once, and later lookups search them in memory. A
 * lookup takes two steps: the camera list names a data section, and the section holds the value.
 * Both poses go through it for the field of view, and that of a vehicle also for its offsets.
 */
#include "qv-menu/cameras.hpp"

#include <algorithm>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-level/archives.hpp"
#include "qv-math/units.hpp"
#include "qv-world/scene_camera.hpp"

namespace qv_menu {
namespace {

using qv_math::V3;

constexpr std::string_view start_of_values = "!directory: /Cameras/Data/";

// A file that is absent becomes an empty text, in which later searches find nothing, so the
// constructor doesn't fail.
std::string text_of(const std::optional<std::vector<std::uint8_t>>& bytes) {
    if (!bytes) return {};
    return qv_base::repair_utf8({reinterpret_cast<const char*>(bytes->data()), bytes->size()});
}

// What stands behind the first `mark` in a text, up to the next `end` or the text's own.
std::optional<std::string_view> between(std::string_view text, std::string_view mark, std::string_view end) {
    const std::size_t at = text.find(mark);
    if (at == std::string_view::npos) return std::nullopt;
    text.remove_prefix(at + mark.size());
    // Without an end mark, find gives npos and substr takes the rest of the text.
    return text.substr(0, text.find(end));
}

// The first element of this kind that has the attribute, up to the next element of its kind.
std::optional<std::string_view> element(std::string_view text, std::string_view kind, std::string_view attribute,
                                        std::string_view value) {
    // The space after the kind keeps "<Camera " from matching "<Cameras>".
    const std::string start = "<" + std::string(kind) + " ",
                      wanted = std::string(attribute).append("=\"").append(value) + "\"";
    while (const auto piece = between(text, start, start)) {
        if (piece->find(wanted) != std::string_view::npos) return piece;
        // Goes on from the start of this piece, which lies behind its own mark, so the next round
        // finds the following element and the loop ends.
        text.remove_prefix(static_cast<std::size_t>(piece->data() - text.data()));
    }
    return std::nullopt;
}

std::string_view without_quotes(std::string_view name) {
    // Two quotes with nothing between them stay as they are.
    const bool is_quoted = name.size() > 2 && name.starts_with('\'') && name.ends_with('\'');
    return is_quoted ? name.substr(1, name.size() - 2) : name;
}

// An angle that isn't known counts as 60 degrees, about 1.05 radians.
float radians(std::optional<float> degrees) {
    return degrees.value_or(60) * qv_math::radians_per_degree;
}

}  // namespace

Cameras::Cameras(const qv_assets::ark::ArkSource& resident)
    : cameras_(text_of(qv_level::archives::entry(resident, "ui/frontend/cameras/cameras.xml"))) {
    constexpr std::uint32_t largest = 400'000;  // bytes; no camera file comes near it
    for (const qv_assets::ark::ArkEntry& entry : resident.entries()) {
        // Empty and large entries are passed over before anything is read of them.
        if (entry.stored == 0 || entry.size >= largest) continue;
        const auto head = resident.head(entry, start_of_values.size());
        // The head is compared first, so that just the files that begin as camera data are read in
        // full.
        if (head && std::ranges::equal(*head, start_of_values)) values_.push_back(text_of(resident.read(entry)));
    }
}

std::optional<float> Cameras::camera_value(std::string_view camera, std::optional<std::string_view> behaviour,
                                           std::string_view value) const {
    auto described = element(cameras_, "Camera", "FriendlyName", camera);
    if (!described) return std::nullopt;
    // Cuts off what follows the camera's end, so that a behaviour or data name found below belongs
    // to this camera.
    described = described->substr(0, described->find("</Camera>"));
    if (behaviour) described = element(*described, "Behavior", "Type", *behaviour);
    const auto name = described ? between(*described, "Data=\"", "\"") : std::nullopt;
    if (!name) return std::nullopt;

    // The colon ends the name, so a section "Near" isn't mistaken for "NearLow".
    const std::string section_start = "Cameras/Data/" + std::string(*name) + ":";
    for (const std::string& text : values_) {
        const auto section = between(text, section_start, "!directory");
        if (!section) continue;
        for (const std::string_view line : qv_base::lines(*section)) {
            // "XOffset = 2", as well as "'XOffset' = 2;"
            constexpr std::string_view equals = " = ";
            const std::string_view content = qv_base::trim(line);
            const std::size_t at = content.find(equals);
            if (at == std::string_view::npos || without_quotes(content.substr(0, at)) != value) continue;
            const auto words = qv_base::words(content.substr(at + equals.size()));
            // The first word counts, up to a semicolon: "2; x" gives "2". Text that isn't a number
            // gives nothing.
            return words.empty() ? std::nullopt : qv_base::parse_f32(words.front().substr(0, words.front().find(';')));
        }
        // The first text that has the section decides. If the value isn't in it, later texts
        // aren't searched.
        return std::nullopt;
    }
    return std::nullopt;
}

std::optional<qv_camera::Camera> Cameras::viewpoint_pose(const qv_frontend::map::Layer& layer,
                                                         std::string_view viewpoint) const {
    const auto* place = layer.viewpoint(viewpoint);
    if (!place) return std::nullopt;
    qv_camera::Camera camera = {.position = place->offset, .fov_16_to_9 = radians(camera_fov(viewpoint))};
    camera.set_orientation(place->rotation);
    return camera;
}

std::optional<qv_camera::Camera> Cameras::vehicle_pose(const qv_frontend::map::Layer& layer,
                                                       std::string_view vehicle) const {
    const std::string name = qv_base::ascii_lower(vehicle);
    // The name is in lower case by now, so these parts match however the vehicle is written.
    // Trucks use a camera place of their own.
    const bool is_truck = name.contains("truck") || name.contains("unique_03") || name.contains("unique_04");
    const auto* car = layer.placeholder("car");
    const auto* eye = layer.placeholder(is_truck ? "camPosPlaceholderTruck" : "camPosPlaceholder");
    if (!car || !eye) return std::nullopt;

    // The origin of a placeholder's own space, carried through its transform, is where it stands.
    // The view runs from the camera's place to that of the car.
    const V3 from = eye->transform.point({});
    const qv_camera::Basis view = qv_camera::math::looking(car->transform.point({}) - from);
    const auto offset = [&](std::string_view axis) {
        return camera_value("VehicleSelectCamera", "OffsetPositionRelativeToCamera", axis).value_or(0);
    };
    // The offsets move the camera along its own axes after the direction is set. The view isn't
    // turned back to the car, which so moves off the middle. Offsets that are absent count as 0.
    return qv_camera::Camera{.position = from + offset("XOffset") * view.side + offset("YOffset") * view.up,
                             .basis = view,
                             .fov_16_to_9 = radians(camera_fov("VehicleSelectCamera"))};
}

std::optional<qv_scene::Camera> Cameras::camera(const qv_frontend::map::Layer& layer, std::string_view viewpoint,
                                                std::uint32_t width, std::uint32_t height) const {
    const auto pose = viewpoint_pose(layer, viewpoint);
    if (!pose) return std::nullopt;
    return qv_world::scene_camera(*pose, width, height);
}

}  // namespace qv_menu
