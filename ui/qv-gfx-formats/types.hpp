#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "qv-gfx-formats/reader.hpp"

// The small records that many parts of a movie share. Lengths are twips, of which a pixel has 20.
namespace qv_gfx_formats {

struct Rgba {
    std::uint8_t r = 0, g = 0, b = 0, a = 0;

    static Rgba read(Reader& in, bool with_alpha);
    bool operator==(const Rgba&) const = default;
};

struct Rect {
    std::int32_t x_min = 0, x_max = 0, y_min = 0, y_max = 0;

    static Rect read(Reader& in);
    bool operator==(const Rect&) const = default;
};

// x' = scale_x * x + skew1 * y + translate_x, y' = skew0 * x + scale_y * y + translate_y. What is absent changes
// nothing.
struct Matrix {
    std::optional<std::array<float, 2>> scale;   // x, y
    std::optional<std::array<float, 2>> rotate;  // skew0, skew1
    std::int32_t translate_x = 0, translate_y = 0;

    static Matrix read(Reader& in);
    bool operator==(const Matrix&) const = default;
};

// colour * mult / 256 + add, each for red, green, blue and alpha.
struct ColorTransform {
    std::optional<std::array<std::int32_t, 4>> mult, add;

    static ColorTransform read(Reader& in, bool with_alpha);
    bool operator==(const ColorTransform&) const = default;
};

}  // namespace qv_gfx_formats
