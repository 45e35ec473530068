/*
 * Paints a car's livery on the CPU, as rows of RGBA bytes from the top down.
 * LiveryPainter::create() reads the sticker slots, the achievements and the sticker pictures, and
 * lays the body paint on a canvas once; compose() copies that canvas and lays a sticker in each
 * used slot, in slot order. All drawing goes through livery::draw(), which places a picture by
 * centre, half size and angle on a canvas that spans -1 to 1 both ways with y upwards.
 * Image::smaller_levels() makes the mip chain for the result. Missing stickers leave their slots
 * bare.
 */
#include "qv-world/livery.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "qv-assets/bcdecode.hpp"
#include "qv-base/text.hpp"
#include "qv-level/description.hpp"
#include "qv-level/names.hpp"
#include "qv-math/math.hpp"
#include "qv-math/units.hpp"
#include "qv-world/tuning.hpp"

namespace qv_world {
namespace {

using qv_assets::params::Entry;
using qv_assets::params::Table;

constexpr std::uint32_t livery_width = 1024, livery_height = 2048;
constexpr std::uint32_t plate_side = 128;

// The bytes start at zero, so a new canvas is fully transparent.
Image canvas(std::uint32_t width, std::uint32_t height) {
    return {width, height, std::vector<std::uint8_t>(std::size_t{width} * height * 4)};
}

// The groups' names are compared without regard to case.
const std::vector<Entry>& entries_of(const Table& params, std::string_view wanted) {
    const auto groups = params.groups();
    const auto found = std::ranges::find_if(
        groups, [&](std::string_view group) { return qv_base::equal_ignoring_case(group, wanted); });
    // Handed out by reference when no group matches, so it has to outlive the call.
    static const std::vector<Entry> none;
    return found == groups.end() ? none : params.entries(*found);
}

// The mean of four pixels: two of their channels at a time, which have room for the sums side by side.
void mean(std::uint8_t* pixel, const std::array<const std::uint8_t*, 4>& pixels) {
    // Each channel gets 16 bits, and four of them with rounding reach at most 4 * 255 + 2 = 1022,
    // so no sum runs into its neighbour. Channels of 10, 20, 30 and 41 give (101 + 2) >> 2 = 25.
    constexpr std::uint32_t every_second = 0x00FF00FF, rounding = 0x00020002;
    std::uint32_t even = rounding, odd = rounding;
    for (const std::uint8_t* from : pixels) {
        std::uint32_t channels;
        std::memcpy(&channels, from, sizeof channels);
        even += channels & every_second;
        odd += channels >> 8 & every_second;
    }
    // The shift pushes the low bits of the upper sum into the lower one's half; the mask removes
    // them.
    const std::uint32_t result = (even >> 2 & every_second) | (odd >> 2 & every_second) << 8;
    std::memcpy(pixel, &result, sizeof result);
}

template <class T>
const T* value_of(const std::vector<Entry>& entries, std::string_view ending) {
    for (const Entry& entry : entries) {
        if (!entry.name.ends_with(ending)) continue;
        // An entry with the right ending but another type is passed over and the search goes on.
        // The pointer leads into `entries` and lives as long as they do.
        if (const T* value = std::get_if<T>(&entry.value)) return value;
    }
    return nullptr;
}

bool is_true(const std::vector<Entry>& entries, std::string_view ending) {
    const bool* value = value_of<bool>(entries, ending);
    return value && *value;
}

std::string text_or_empty(const std::vector<Entry>& entries, std::string_view ending) {
    const std::string* value = value_of<std::string>(entries, ending);
    return value ? *value : "";
}

}  // namespace

// The picture itself is not in the list. Sides are halved down to 1 x 1, and a side that has
// reached 1 stays there: 1024 x 2048 gives 11 levels, the last ones 1 x 2 and 1 x 1.
std::vector<Image> Image::smaller_levels() const {
    std::vector<Image> levels;
    while (true) {
        // Taken anew in each round, because push_back() may move the earlier levels.
        const Image& from = levels.empty() ? *this : levels.back();
        if (from.width <= 1 && from.height <= 1) return levels;
        Image to = canvas(std::max(from.width / 2, 1u), std::max(from.height / 2, 1u));
        std::uint8_t* next = to.rgba.data();
        const std::size_t right = from.width > 1 ? 4 : 0;  // to the neighbour; the last column is its own
        for (std::uint32_t y = 0; y < to.height; ++y) {
            // Row y comes from rows 2y and 2y + 1. With an odd size the last row or column has no
            // share: 5 columns become 2, made from the first 4.
            const std::uint8_t* upper = &from.rgba[std::size_t{2 * y} * from.width * 4];
            const std::uint8_t* lower = from.height > 1 ? upper + std::size_t{from.width} * 4 : upper;
            for (std::uint32_t x = 0; x < to.width; ++x, upper += 8, lower += 8, next += 4)
                mean(next, {upper, upper + right, lower, lower + right});
        }
        levels.push_back(std::move(to));
    }
}

// ---- What the game's files say

std::vector<livery::Achievement> livery::achievements(const Table& params) {
    constexpr int most = 64, most_stages = 10;
    std::vector<Achievement> achievements;
    for (int n = 0; n < most; ++n) {
        const auto& entries = params.entries(fmt::format("VehicleCompositor/Achievements/Achievement_{:02}", n));
        // Numbers may have gaps, so an entry that isn't valid is skipped and doesn't end the
        // search.
        if (!is_true(entries, ";Valid")) continue;
        Achievement& achievement = achievements.emplace_back();
        achievement.name = text_or_empty(entries, ";Name");
        achievement.generic = is_true(entries, ";Generic Achievement");
        for (int stage = 1; stage <= most_stages; ++stage) {
            const auto* sticker = value_of<std::string>(entries, fmt::format(";Texture for Stage {}", stage));
            // The sticker for stage 1 lands at index 0, which compose() counts on when it
            // subtracts one. A stage without a texture adds nothing.
            if (sticker) achievement.stickers.push_back(*sticker);
        }
    }
    return achievements;
}

std::vector<livery::Slot> livery::slots(const Table& params, std::string_view car) {
    constexpr int most = 32;
    std::vector<Slot> slots;
    for (int n = 0; n < most; ++n) {
        const std::string group =
            fmt::format("VehicleCompositor/GameCompositingInfo/{}/StickerSlots/Slot_{:02}", car, n);
        // Looked up without regard to case, since the car's name is part of the group's.
        const auto& entries = entries_of(params, group);
        const auto* achievement = value_of<std::string>(entries, "Achievement");
        if (!achievement) continue;
        const auto number = [&](std::string_view key) {
            const auto found = std::ranges::find_if(entries, [&](const Entry& e) { return e.name.ends_with(key); });
            // A key that is missing or holds no number counts as 0. A slot without a size thus has
            // no area, and draw() leaves it out.
            return found == entries.end() ? 0 : qv_assets::params::number(found->value).value_or(0);
        };
        // Unused slots are kept in the list; compose() passes over them.
        slots.push_back({.achievement = *achievement,
                         .centre = {number("Position X"), number("Position Y")},
                         .half_size = {number("Size X"), number("Size Y")},
                         .rotation = number("Rotation (in degrees)"),
                         .used = is_true(entries, "Being Used"),
                         .placeholder = is_true(entries, "Force Placeholder")});
    }
    return slots;
}

// ---- Drawing

namespace {

// The two rows or columns of a picture between which a place lies, and how far it is on the way to the second one. The
// edges go on outside.
struct Between {
    std::size_t first, second;
    float share;

    static Between of(float place, std::uint32_t size) {
        // Whole numbers are the middles of pixels. Of 4 pixels, place 1.25 lies between 1 and 2
        // with a share of 0.25, while -0.5 gives pixel 0 twice, so the share has no effect. The
        // size must be at least 1.
        const float first = std::floor(place), last = static_cast<float>(size - 1);
        return {static_cast<std::size_t>(std::clamp(first, 0.0f, last)),
                static_cast<std::size_t>(std::clamp(first + 1, 0.0f, last)), place - first};
    }
};

// Blends along both rows first and then between them, alpha like the colours. With 0 on the left,
// 200 on the right and a share of 0.25, a row gives 50.
std::array<float, 4> colour_at(const Image& picture, const Between& column, const Between& row) {
    const std::uint8_t* upper = &picture.rgba[row.first * picture.width * 4];
    const std::uint8_t* lower = &picture.rgba[row.second * picture.width * 4];
    const std::size_t left = column.first * 4, right = column.second * 4;
    std::array<float, 4> colour;
    for (std::size_t i = 0; i < colour.size(); ++i) {
        const float corners[] = {static_cast<float>(upper[left + i]), static_cast<float>(upper[right + i]),
                                 static_cast<float>(lower[left + i]), static_cast<float>(lower[right + i])};
        const float above = corners[0] + (corners[1] - corners[0]) * column.share;
        const float below = corners[2] + (corners[3] - corners[2]) * column.share;
        colour[i] = above + (below - above) * row.share;
    }
    return colour;
}

void lay_over(std::uint8_t* below, const std::array<float, 4>& colour) {
    const float cover = colour[3] / 255;
    if (cover <= 0) return;
    // Alpha is mixed by the same rule as the colours. A value of 200 with alpha 51 covers a fifth:
    // over 100 it gives 80 + 40 = 120.
    for (std::size_t i = 0; i < 4; ++i) {
        const float mixed = static_cast<float>(below[i]) * (1 - cover) + colour[i] * cover;
        below[i] = static_cast<std::uint8_t>(std::clamp(mixed + 0.5f, 0.0f, 255.0f));
    }
}

// The pixels of a row or column that a stretch from -1 to 1 touches.
struct PixelRange {
    std::uint32_t first, end;

    static PixelRange of(float centre, float reach, std::uint32_t size) {
        const auto half = static_cast<float>(size) / 2;
        const auto to_pixel = [&](float place) {
            // Clamped before the conversion, because a negative float has no defined value as an
            // unsigned number. A stretch wholly outside ends up with first equal to end, so loops
            // over it do nothing.
            return static_cast<std::uint32_t>(std::clamp(place, 0.0f, static_cast<float>(size)));
        };
        // Rounded outwards, with `end` one past the last pixel. On 128 pixels, a centre of 0.5 and
        // a reach of 0.25 give 80 to 112.
        return {to_pixel(std::floor((centre - reach + 1) * half)), to_pixel(std::ceil((centre + reach + 1) * half))};
    }
};

}  // namespace

// Goes over the canvas pixels that the picture may touch and asks for each where it lies in the
// picture, so a turned or enlarged picture leaves no holes. The angle is in radians. Whatever
// sticks out over the canvas is cut off.
void livery::draw(Image& canvas, const Placement& placement) {
    const auto& [picture, centre, half_size, angle] = placement;
    const float cosine = qv_math::cosine(angle), sine = qv_math::sine(angle);
    // Half the picture's width and height as vectors on the canvas. A positive angle turns them
    // from x towards y, which is anticlockwise as y points up.
    const std::array<float, 2> across = {half_size[0] * cosine, half_size[0] * sine};
    const std::array<float, 2> up = {-half_size[1] * sine, half_size[1] * cosine};
    const float area = across[0] * up[1] - across[1] * up[0];
    constexpr float smallest_area = 1e-12f;
    // Divisions by the area follow, so it must not be zero. Written as a negated comparison, the
    // test also stops NaN. A negative half size passes and mirrors the picture.
    if (!(std::abs(area) >= smallest_area) || picture.rgba.empty()) return;

    // The box around a turned picture: the reaches of both vectors add up. For the rows the centre
    // is negated, because they count downwards.
    const auto columns = PixelRange::of(centre[0], std::abs(across[0]) + std::abs(up[0]), canvas.width);
    const auto rows = PixelRange::of(-centre[1], std::abs(across[1]) + std::abs(up[1]), canvas.height);
    const auto x_of = [&](std::uint32_t column) {
        // Takes the middle of the pixel, measured from the picture's centre.
        return (static_cast<float>(column) + 0.5f) / static_cast<float>(canvas.width) * 2 - 1 - centre[0];
    };
    // Where a point lies in the picture, if it does.
    const auto column_at = [&](float x, float y) -> std::optional<Between> {
        // Solves x and y for their share of `across`, where -1 and 1 are the picture's edges.
        const float u = (x * up[1] - y * up[0]) / area;
        if (std::abs(u) > 1) return std::nullopt;
        // The half pixel moves from edges to middles: in a picture 64 wide, u = 0 gives 31.5,
        // halfway between columns 31 and 32.
        return Between::of((u + 1) / 2 * static_cast<float>(picture.width) - 0.5f, picture.width);
    };
    const auto row_at = [&](float x, float y) -> std::optional<Between> {
        const float v = (y * across[0] - x * across[1]) / area;
        if (std::abs(v) > 1) return std::nullopt;
        // v points up while the picture's rows go down, hence 1 - v.
        return Between::of((1 - v) / 2 * static_cast<float>(picture.height) - 0.5f, picture.height);
    };
    // An upright picture has the same columns in every row. Most of the work are such ones: the body paint is large.
    const bool is_upright = sine == 0;
    std::vector<std::optional<Between>> upright_columns;
    // Without a sine, y drops out of column_at() and x out of row_at(), so passing 0 for the other
    // one is exact. For a turned picture the table stays empty.
    for (std::uint32_t column = columns.first; is_upright && column < columns.end; ++column)
        upright_columns.push_back(column_at(x_of(column), 0));

    for (std::uint32_t row = rows.first; row < rows.end; ++row) {
        const float y = 1 - (static_cast<float>(row) + 0.5f) / static_cast<float>(canvas.height) * 2 - centre[1];
        std::uint8_t* pixel = &canvas.rgba[(std::size_t{row} * canvas.width + columns.first) * 4];
        if (is_upright) {
            const auto down = row_at(0, y);
            // A row beyond the picture's upper or lower edge has no `down`, and the loop ends
            // before it starts.
            for (std::size_t i = 0; down && i < upright_columns.size(); ++i) {
                if (upright_columns[i]) lay_over(pixel + i * 4, colour_at(picture, *upright_columns[i], *down));
            }
            continue;
        }
        for (std::uint32_t column = columns.first; column < columns.end; ++column, pixel += 4) {
            const float x = x_of(column);
            const auto across_it = column_at(x, y), down = row_at(x, y);
            if (across_it && down) lay_over(pixel, colour_at(picture, *across_it, *down));
        }
    }
}

// ---- Stickers

std::optional<LiveryPainter::Stickers> LiveryPainter::Stickers::open(const qv_assets::ark::ArkSource& archive,
                                                                     std::string_view path) {
    auto container = qv_scene::TextureContainer::read(archive, qv_level::names::hash(path));
    if (!container) return std::nullopt;
    return Stickers{std::move(*container)};
}

std::optional<Image> LiveryPainter::Stickers::decode(std::size_t image) const {
    // Also guards named(), which passes a name's position on as the picture's index.
    if (image >= container.textures.images.size()) return std::nullopt;
    const auto dds = container.textures.dds(container.file, image);
    auto pixels = dds ? qv_assets::bcdecode::decode(*dds) : std::nullopt;
    if (!pixels) return std::nullopt;
    return Image{dds->width, dds->height, *std::move(pixels)};
}

std::optional<Image> LiveryPainter::Stickers::named(std::string_view name) const {
    const auto& names = container.textures.names;
    for (std::size_t i = 0; i < names.size(); ++i) {
        // The first name that matches decides, even if its picture can't be decoded.
        if (qv_base::equal_ignoring_case(names[i].second, name)) return decode(i);
    }
    return std::nullopt;
}

// ---- A whole livery

std::optional<LiveryPainter> LiveryPainter::create(const qv_assets::ark::ArkSource& resident, std::string_view car) {
    const auto params = [&](std::string_view path) {
        return tuning::read(qv_level::description::fetch(resident, qv_level::names::hash(path)));
    };
    auto stickers = Stickers::open(resident, "vehicles/compositing/stickers.textures");
    const auto compositing = params("vehicles/compositing/gamecompositinginfo.params");
    // Stickers and slots are required. Without the achievements' database the painter still works,
    // and its list is just empty.
    if (!stickers || !compositing) return std::nullopt;
    const auto database = params("vehicles/compositing/achievementsdatabase.params");
    LiveryPainter painter(std::move(*stickers), livery::slots(*compositing, car),
                          database ? livery::achievements(*database) : std::vector<livery::Achievement>());

    // Painted once here and copied by each compose(). Without a readable body paint the canvas
    // stays transparent, and stickers are laid on that.
    painter.body_paint_ = canvas(livery_width, livery_height);
    const auto paint = Stickers::open(resident, fmt::format("vehicles/bodies/{0}/{0}_bodypaint.textures", car));
    if (const auto base = paint ? paint->decode(0) : std::nullopt)
        livery::draw(painter.body_paint_, {.picture = *base});
    return painter;
}

Image LiveryPainter::compose(std::int32_t number, const StageOf& stage_of) const {
    Image painted = body_paint_;
    // Made ahead of the slots, since several may show the number.
    const auto number_plate = plate(number);
    std::vector<const livery::Achievement*> generic;  // those that are earned, still to be placed
    for (const auto& achievement : achievements_) {
        if (achievement.generic && stage_of(achievement.name) != 0) generic.push_back(&achievement);
    }

    const auto sticker_for = [&](const livery::Slot& slot) -> std::optional<Image> {
        // Asked first, so a forced placeholder hides whatever the slot is meant for and uses up no
        // generic achievement.
        if (slot.placeholder) return stickers_.named("placeholder");
        if (slot.achievement == "number") return number_plate;
        if (slot.achievement == "generic") {
            if (generic.empty()) return std::nullopt;
            // Taken from the back, each one once. If A, B and C are earned, the first three
            // generic slots show C, B and A, and a fourth stays bare. One without stickers still
            // uses up its slot.
            const livery::Achievement& last = *generic.back();
            generic.pop_back();
            return last.stickers.empty() ? std::nullopt : stickers_.named(last.stickers.front());
        }
        const auto found = std::ranges::find(achievements_, slot.achievement, &livery::Achievement::name);
        const std::uint32_t stage = stage_of(slot.achievement);
        // Stage 0 means not earned. Stage 3 takes the sticker at index 2, and a stage beyond the
        // list shows nothing.
        if (found == achievements_.end() || stage == 0 || stage > found->stickers.size()) return std::nullopt;
        return stickers_.named(found->stickers[stage - 1]);
    };
    for (const livery::Slot& slot : slots_) {
        // Checked before sticker_for(), which takes generic achievements off the list: an unused
        // slot must not cost one.
        if (!slot.used) continue;
        if (const auto sticker = sticker_for(slot)) {
            // Slots hold degrees and draw() takes radians. Later slots cover earlier ones where
            // they overlap.
            livery::draw(painted, {*sticker, slot.centre, slot.half_size, slot.rotation * qv_math::radians_per_degree});
        }
    }
    return painted;
}

// One digit in the middle, or two side by side; a badge fills it. All stickers that it takes have to be there.
std::optional<Image> LiveryPainter::plate(std::int32_t number) const {
    struct Part {
        std::string name;
        float x, half_width;
    };
    std::vector<Part> parts;
    // Negative numbers down to -9 stand for badges: -3 is the sticker Badge_3 over the full width.
    if (number >= -9 && number < 0) {
        parts = {{fmt::format("Badge_{}", -number), 0, 1}};
    } else if (number >= 0 && number < 10) {
        parts = {{fmt::format("Number_{}", number), 0, 0.5f}};
    } else {
        // The last two digits count: 42 shows 4 on the left and 2 on the right, and 105 shows 0
        // and 5.
        parts = {{fmt::format("Number_{}", number / 10 % 10), -0.5f, 0.5f},
                 {fmt::format("Number_{}", number % 10), 0.5f, 0.5f}};
    }
    Image plate = canvas(plate_side, plate_side);
    for (const Part& part : parts) {
        const auto digit = stickers_.named(part.name);
        // Half a number would be misleading, so a single missing digit drops the plate, and
        // compose() leaves the number's slots bare.
        if (!digit) return std::nullopt;
        livery::draw(plate, {*digit, {part.x, 0}, {part.half_width, 1}});
    }
    return plate;
}

}  // namespace qv_world
