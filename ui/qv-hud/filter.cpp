#include "qv-hud/filter.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <optional>
#include <vector>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/numbers.hpp"
#include "qv-hud/paint.hpp"
#include "qv-math/math.hpp"

namespace qv_hud::filter {
namespace {

enum Kind : std::uint8_t { drop_shadow = 0, blur = 1, glow = 2 };

// A drop shadow, a blur or a glow, out of its body in the file. Lengths are the movie's pixels.
struct Body {
    float blur_x = 0, blur_y = 0;
    int passes = 1;

    // Of shadows and glows.
    Color color;
    float angle = 0, distance = 0;  // of a drop shadow
    float strength = 0;
    bool inner = false, knockout = false, with_source = false;
};

float fixed_16_16(const std::uint8_t* bytes) {
    return static_cast<float>(qv_base::load_i32(bytes)) / 65536;
}

std::optional<Body> read(const qv_gfx_formats::Filter& filter) {
    const std::uint8_t* bytes = filter.bytes.data();
    Body body;
    if (filter.kind == blur) {
        if (filter.bytes.size() != 9) return std::nullopt;
        body.blur_x = fixed_16_16(bytes);
        body.blur_y = fixed_16_16(bytes + 4);
        body.passes = std::max(bytes[8] >> 3, 1);
        return body;
    }
    const bool has_distance = filter.kind == drop_shadow;
    if (!has_distance && filter.kind != glow) return std::nullopt;
    if (filter.bytes.size() != (has_distance ? 23 : 15)) return std::nullopt;
    body.color = Color::of({bytes[0], bytes[1], bytes[2], bytes[3]});
    body.blur_x = fixed_16_16(bytes + 4);
    body.blur_y = fixed_16_16(bytes + 8);
    bytes += 12;
    if (has_distance) {
        body.angle = fixed_16_16(bytes);
        body.distance = fixed_16_16(bytes + 4);
        bytes += 8;
    }
    body.strength = static_cast<float>(qv_base::load_u16(bytes)) / 256;
    const std::uint8_t flags = bytes[2];
    body.inner = flags & 0x80;
    body.knockout = flags & 0x40;
    body.with_source = flags & 0x20;
    body.passes = std::max(flags & 0x1F, 1);
    return body;
}

// Every item of a line becomes the average of `window` items around it; what lies outside the line counts as 0. An item
// is a number of floats: the channels of a pixel in a row, or a whole row in a picture. `sums`, an item of zeros, holds
// the sums over the window, which are kept up from item to item: the window's size costs nothing.
template <typename Item>
void average(const float* in, float* out, int count, Item sums, int window) {
    const int behind = window / 2, ahead = window - 1 - behind;
    const auto add = [&](int place, float sign) {
        const float* from = in + static_cast<std::size_t>(place) * sums.size();
        for (std::size_t i = 0; i < sums.size(); ++i) sums[i] += sign * from[i];
    };
    for (int place = 0; place < std::min(ahead, count); ++place) add(place, 1);
    for (int place = 0; place < count; ++place, out += sums.size()) {
        if (place < count - ahead) add(place + ahead, 1);
        if (place > behind) add(place - behind - 1, -1);
        for (std::size_t i = 0; i < sums.size(); ++i) out[i] = sums[i] / static_cast<float>(window);
    }
}

// A picture whose pixels are so many floats each.
template <std::size_t Channels>
void box_blur(std::span<float> picture, int width, const Body& body, float scale) {
    const auto window = [scale](float radius) { return std::max(qv_base::to_int<int>(std::round(radius * scale)), 1); };
    const int window_x = window(body.blur_x), window_y = window(body.blur_y);
    const std::size_t row = width * Channels;
    const int height = static_cast<int>(picture.size() / row);
    std::vector<float> before(picture.size());
    for (int pass = 0; pass < body.passes; ++pass) {
        if (window_x > 1) {
            std::ranges::copy(picture, before.begin());
            for (std::size_t y = 0; y < picture.size(); y += row) {
                average(&before[y], &picture[y], width, std::array<float, Channels>{}, window_x);
            }
        }
        if (window_y > 1) {
            std::ranges::copy(picture, before.begin());
            average(before.data(), picture.data(), height, std::vector<float>(row), window_y);
        }
    }
}

// The alpha of a canvas, moved by some pixels.
std::vector<float> moved_alpha(const Canvas& canvas, std::int64_t dx, std::int64_t dy) {
    const std::int64_t width = canvas.width(), height = canvas.height();
    std::vector<float> alpha(canvas.normal().size());
    for (std::int64_t y = std::max<std::int64_t>(dy, 0); y < std::min(height, height + dy); ++y) {
        for (std::int64_t x = std::max<std::int64_t>(dx, 0); x < std::min(width, width + dx); ++x) {
            alpha[y * width + x] = canvas.normal()[(y - dy) * width + (x - dx)][3];
        }
    }
    return alpha;
}

// Lays a shadow or a glow, which is a shadow that was not moved, below what casts it, or puts it in its place.
void cast_shadow(Canvas& canvas, const Body& body, float scale) {
    const auto pixels = [scale](float length) { return qv_base::to_int<std::int32_t>(std::round(length * scale)); };
    std::vector<float> alpha = moved_alpha(canvas, pixels(qv_math::cosine(body.angle) * body.distance),
                                           pixels(qv_math::sine(body.angle) * body.distance));
    box_blur<1>(alpha, canvas.width(), body, scale);
    for (std::size_t i = 0; i < alpha.size(); ++i) {
        Canvas::Pixel& pixel = canvas.normal()[i];
        const float m = std::min(alpha[i] * body.strength, 1.0f) * body.color.a;
        const Canvas::Pixel shadow{body.color.r * m, body.color.g * m, body.color.b * m, m};
        const float beside = 1 - pixel[3];  // what the content leaves free
        for (int c = 0; c < 4; ++c) {
            pixel[c] = body.knockout      ? shadow[c] * beside
                       : body.with_source ? pixel[c] + beside * shadow[c]
                                          : shadow[c];
        }
    }
}

}  // namespace

float margin(std::span<const qv_gfx_formats::Filter> filters) {
    float widest = 0;
    for (const auto& filter : filters) {
        const auto body = read(filter);
        if (!body) continue;
        widest = std::max(widest, std::max(body->blur_x, body->blur_y) * 1.5f + std::abs(body->distance) + 2);
    }
    return widest;
}

void apply(Canvas& canvas, std::span<const qv_gfx_formats::Filter> filters, float scale) {
    for (const auto& filter : filters) {
        const auto body = read(filter);
        if (!body || body->inner) continue;
        if (filter.kind == blur) {
            const auto normal = canvas.normal();
            box_blur<4>({normal.data()->data(), normal.size() * 4}, canvas.width(), *body, scale);
        } else {
            cast_shadow(canvas, *body, scale);
        }
        canvas.touch_all();
    }
}

}  // namespace qv_hud::filter
