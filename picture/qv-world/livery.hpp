#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-assets/params_table.hpp"
#include "qv-scene/textures.hpp"

// What is painted on a car: its body paint, and over it stickers and the car's number.
namespace qv_world {

struct Image {
    std::uint32_t width = 0, height = 0;
    std::vector<std::uint8_t> rgba;  // rows from the top

    // The same half as large each way, then half as large again, and so on down to a single pixel.
    std::vector<Image> smaller_levels() const;
};

namespace livery {

// What the player may earn. With each stage his cars get another sticker.
struct Achievement {
    std::string name;
    std::vector<std::string> stickers;  // by stage
    bool generic = false;               // takes any slot that is meant for such ones
};

// A place on a car. Positions run from -1 to 1 over the livery, to the right and up.
struct Slot {
    std::string achievement;  // its sticker; "number" for the car's number, "generic" for any generic one
    std::array<float, 2> centre = {}, half_size = {};
    float rotation = 0;  // degrees
    bool used = false;
    bool placeholder = false;  // shows the placeholder instead
};

std::vector<Achievement> achievements(const qv_assets::params::Table& params);
std::vector<Slot> slots(const qv_assets::params::Table& params, std::string_view car);

// Lays a picture over a canvas.
struct Placement {
    const Image& picture;
    std::array<float, 2> centre = {}, half_size = {1, 1};
    float angle = 0;  // radians
};
void draw(Image& canvas, const Placement& placement);

}  // namespace livery

// Paints the liveries of one model of car.
class LiveryPainter {
public:
    // Nothing when the game has no stickers for it: it then keeps the textures of its model.
    static std::optional<LiveryPainter> create(const qv_assets::ark::ArkSource& resident, std::string_view car);

    // The stage that the player has reached in an achievement; 0 for none.
    using StageOf = std::function<std::uint32_t(std::string_view achievement)>;

    // 1024 x 2048 pixels. Numbers from -9 to -1 are badges.
    Image compose(std::int32_t number, const StageOf& stage_of) const;

private:
    // Pictures by their names.
    struct Stickers {
        qv_scene::TextureContainer container;

        static std::optional<Stickers> open(const qv_assets::ark::ArkSource& archive, std::string_view path);
        std::optional<Image> decode(std::size_t image) const;
        std::optional<Image> named(std::string_view name) const;
    };

    LiveryPainter(Stickers stickers, std::vector<livery::Slot> slots, std::vector<livery::Achievement> achievements)
        : stickers_(std::move(stickers)), slots_(std::move(slots)), achievements_(std::move(achievements)) {}

    std::optional<Image> plate(std::int32_t number) const;

    Stickers stickers_;
    std::vector<livery::Slot> slots_;
    std::vector<livery::Achievement> achievements_;
    Image body_paint_;  // as it fills the livery
};

}  // namespace qv_world
