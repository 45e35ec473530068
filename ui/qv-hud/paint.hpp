#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "qv-gfx-vm/render.hpp"
#include "qv-hud/raster.hpp"

// What shapes are filled with, and how it comes onto the canvas.
namespace qv_hud {

struct Color {
    float r = 0, g = 0, b = 0, a = 1;  // 0 to 1, not premultiplied

    static Color of(const qv_gfx_formats::Rgba& bytes);
    bool operator==(const Color&) const = default;
};

struct Image {
    std::vector<std::uint8_t> rgba;  // tight rows, not premultiplied
    int width = 0, height = 0;

    // Images without pixels, or with fewer bytes than their size asks for, are as good as missing.
    bool is_whole() const;

    // A texel of a whole image. Outside of it the image goes on again and again, or with the colours of its border.
    Color texel(std::int64_t x, std::int64_t y, bool repeating) const;
};

// An image in a movie. Its file may have other measures than the movie reckons with: it is stretched to those.
struct Bitmap {
    std::shared_ptr<const Image> image;
    int width = 0, height = 0;  // pixels of the movie; 0 for the image's own

    Matrix to_image() const;
};
using Bitmaps = std::map<std::uint16_t, Bitmap>;  // by character id

struct BitmapPaint {
    Matrix to_image;  // from the canvas's pixels to the image's
    std::shared_ptr<const Image> image;
    bool repeating = false, smooth = false;
};

struct GradientPaint {
    struct Stop {
        Color color;
        float ratio;  // 0 to 255 along the gradient
    };

    Matrix to_gradient;  // from the canvas's pixels to a square from -16384 to 16384
    std::vector<Stop> stops;
    bool radial = false;  // from the middle to the border, else from left to right
};

// The colours of all pixels of one tile, worked out in advance.
struct TilePaint {
    std::vector<Color> colors;  // row by row
};

using Paint = std::variant<Color, BitmapPaint, GradientPaint, TilePaint>;

// What a node of a movie does to every colour that is painted for it.
struct Look {
    std::array<float, 3> mult{1, 1, 1};  // red, green, blue
    std::array<float, 3> add{};          // 0 to 255 is a whole colour
    float alpha = 1;
    std::uint8_t blend = blend_normal;

    static Look of(const qv_gfx_vm::Node& node) { return {node.mult, node.add, node.alpha, node.blend}; }
    bool operator==(const Look&) const = default;
};

using Masks = std::span<const Mask* const>;

namespace paint {

// What a fill style paints with; `to_canvas` is the transform of the shape's edges. Nothing is painted where it makes
// the fill infinitely thin or the bitmap is missing, unless there is a placeholder to show in a bitmap's stead.
std::optional<Paint> from_fill(const qv_gfx_formats::FillStyle& fill, const Matrix& to_canvas, const Bitmaps& bitmaps,
                               const std::optional<Color>& placeholder);

// The same paint for one tile only. Painting with it is several times as fast, which pays as soon as the tile is
// painted more than once.
Paint for_tile(const Tile& tile, Paint paint);

// Paints what a tile covers and all masks let through. The tile must come from a canvas of the same size.
void composite(Canvas& canvas, const Tile& tile, const Paint& paint, const Look& look, Masks masks);

// Lays a small canvas, on which a node was drawn by itself and filtered, over a large one, its upper left corner at
// (x, y); it must fit. Only the alpha and the blend mode of the look count: its colours are in the picture.
void composite(Canvas& canvas, const Canvas& drawn, int x, int y, const Look& look, Masks masks);

// Flattens closed outlines, covers what they enclose, and paints it.
void fill(Canvas& canvas, std::span<const Seg> edges, const Matrix& to_canvas, const Paint& paint, const Look& look,
          Masks masks);

}  // namespace paint
}  // namespace qv_hud
