#include <cmath>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/paint.hpp"
#include "writers/functions.hpp"
#include "writers/video.hpp"

// The videos of the main menu's cards: a sign for what each entry leads to, on a ground of slanted light. They are
// stills, since cards show one frame.
namespace demo {

namespace {

constexpr std::uint32_t width = 256, height = 144;

// How far a place is inside a sign, below 0 outside; in heights of the picture, like the place, which is 0 in the
// middle.
using Sign = float (*)(float x, float y);

float box(float x, float y, float half_width, float half_height) {
    return std::min(half_width - std::abs(x), half_height - std::abs(y));
}

float nothing(float, float) {
    return -1;
}

float trophy(float x, float y) {
    const float down = (y + 0.3f) / 0.4f;  // from the cup's rim
    const float bowl = std::min(0.2f * (1 - down * down * down * down) - std::abs(x), std::min(y + 0.3f, 0.1f - y));
    const float handle = 0.022f - std::abs(std::hypot(std::abs(x) - 0.19f, y + 0.18f) - 0.085f);
    const float foot = std::max(box(x, y - 0.15f, 0.03f, 0.08f), box(x, y - 0.26f, 0.13f, 0.035f));
    return std::max({bowl, handle, foot});
}

float flag(float x, float y) {
    const float waved = y + 0.035f * sin(8 * x) + 0.08f, square = 0.11f;
    const float cloth = box(x - 0.03f, waved, 3.5f * square, 2 * square);
    const bool is_white = std::fmod(std::floor((x + 5) / square) + std::floor((waved + 5) / square), 2.f) == 0;
    return std::max(is_white ? cloth : -1.f, box(x + 0.37f, y - 0.03f, 0.016f, 0.36f));
}

float gear(float x, float y) {
    const float radius = std::hypot(x, y), teeth = std::clamp(3 * cos(8 * atan2(y, x)), -1.f, 1.f);
    return std::min(0.25f + 0.035f * teeth - radius, radius - 0.1f);
}

// An arrow out of a door.
float way_out(float x, float y) {
    const float door = std::min(box(x + 0.1f, y, 0.22f, 0.32f), -std::min(box(x + 0.06f, y, 0.2f, 0.26f), 1.f));
    const float arrow = std::max(box(x - 0.06f, y, 0.18f, 0.035f), std::min(x - 0.2f, 0.36f - x - std::abs(y) * 1.1f));
    return std::max(x > 0.12f ? -1.f : door, arrow);
}

struct Ground {
    Shade edge, middle;
};

Bytes card_video(Sign sign, const Ground& colours) {
    const Picture picture = paint(width, height, [&](float across, float down) {
        const float x = (across - 0.5f) * width / height, y = down - 0.5f;
        const float streaks = 0.5f + 0.5f * sin(9 * (x + 0.35f * y)), towards_sign = 1 - 0.8f * std::hypot(x, y);
        const Shade ground = mix(colours.edge, colours.middle, towards_sign * (0.6f + 0.4f * streaks));
        const float cover = std::clamp(0.5f + sign(x, y) * height, 0.f, 1.f);
        return mix(ground, mix({1, 1, 1}, {0.55f, 0.95f, 1}, down), cover);
    });
    return video({&picture, 1}, 30);
}

}  // namespace

void add_menu_videos(Game& game) {
    const std::string folder = "data/movies/Screens/";
    game.files[folder + "All/FE_MM_Static.bik"] = card_video(nothing, {{0.08f, 0.1f, 0.16f}, {0.2f, 0.25f, 0.36f}});
    constexpr struct {
        int number;  // as the engine counts the menu's entries
        Sign sign;
    } entries[] = {{1, trophy}, {2, flag}, {5, gear}, {10, way_out}};
    for (const auto& [number, sign] : entries)
        game.files[folder + "MainMenu/FE_MM_Generic" + std::to_string(number) + ".bik"] =
            card_video(sign, {{0.06f, 0.16f, 0.28f}, {0.14f, 0.58f, 0.7f}});
}

}  // namespace demo
