#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qv-hud/shape.hpp"
#include "qv-hud/touched.hpp"

// From outlines to pixels: how much of each pixel a set of lines encloses, and the canvas that collects the colours.
namespace qv_hud {

// How much of each pixel is covered, from 0 to 1, in the part of a canvas that an outline touches. It depends on the
// outline and its transform only, so it can be kept for what stands still.
struct Tile {
    int x = 0, y = 0;  // of the upper left pixel on the canvas
    int width = 0, height = 0;
    std::vector<float> coverage;  // row by row

    std::span<const float> row(int row) const {  // counted from the tile's first
        return std::span(coverage).subspan(static_cast<std::size_t>(row) * width, width);
    }
};

constexpr float least_coverage = 0.003f;  // nobody would see less

// Measures coverage exactly, without samples: every line adds to the cells of the rows that it crosses by how much it
// changes the covered area there, and the running sum along a row is the coverage. Areas with several outlines around
// them stay at 1; outlines that run the other way cut holes.
class Acc {
public:
    Acc(int x, int y, int width, int height);

    void line(const Point& from, const Point& to);  // in pixels of the canvas
    std::vector<float> coverage() &&;               // row by row

private:
    int x_, y_, width_, height_;
    std::vector<float> cells_;  // two more in each row than it has pixels, for what lies right of it
};

// Where something may be seen: everywhere inside the shapes that were added. Nothing outside of them.
class Mask {
public:
    void add(const Tile& tile);

    // Multiplies coverage, which begins at pixel (x, y) of the canvas, by what the mask lets through.
    void apply(int x, int y, std::span<float> coverage) const;

private:
    Tile tile_;  // as large as all that was added
};

// One of the two pictures that a canvas gives to the GPU.
struct OverlayPicture {
    std::vector<std::uint8_t> rgba;      // tight rows
    std::vector<qv_math::Area> changed;  // since the canvas gave it the last time; everything the first time
};
struct OverlayPictures {
    OverlayPicture over;  // covers the frame; premultiplied by its alpha
    OverlayPicture add;   // its light is added
};

// Blend modes that differ from laying one colour over the other, by their numbers in the movie format.
enum Blend : std::uint8_t { blend_normal = 1, blend_multiply = 3, blend_add = 8, blend_subtract = 9 };

// What movies are drawn on. Keep it from frame to frame: it clears, converts and hands on only what was drawn to.
class Canvas {
public:
    using Color = std::array<float, 3>;  // red, green, blue
    using Pixel = std::array<float, 4>;  // with alpha

    Canvas(int width, int height);

    int width() const { return width_; }
    int height() const { return height_; }

    void clear();  // is then as new, at the cost of what was touched

    // Paints one pixel (x + width * y). Nothing happens at an alpha of 0 or less.
    void put(std::size_t index, const Color& color, float alpha, std::uint8_t blend);

    // Paints pixels of one row, beginning at (x, y), which must lie on the canvas: all in one colour, or each in its
    // own. Colours are not premultiplied.
    void put_row(int x, int y, std::span<const float> alphas, const Color& color, std::uint8_t blend);
    void put_row(int x, int y, std::span<const Pixel> colors, std::uint8_t blend);

    // What was drawn, without what it multiplies. The pictures live in the canvas, until it gives them again.
    const OverlayPictures& to_overlay();

    // Lays all that was drawn over a picture of the canvas's width: RGBA bytes that become opaque.
    void resolve_onto(std::span<std::uint8_t> rgba) const;

    // The colours that cover what lies below, row by row and premultiplied. Call touch_all() after
    // changing them.
    std::span<Pixel> normal() { return normal_.pixels; }
    std::span<const Pixel> normal() const { return normal_.pixels; }
    void touch_all() { normal_.touched.add_all(); }

    std::span<const Pixel> additive() const { return additive_.pixels; }  // the added light; empty while there is none

private:
    // All layers have four channels, so that one instruction takes a whole pixel.
    struct Layer {
        Pixel empty;
        Touched touched;            // since it was cleared
        std::vector<Pixel> pixels;  // none until something is drawn to the layer
        Touched shown;              // in the picture that was given last

        void clear();
        void give(OverlayPicture& picture, int width, int height);
    };

    Pixel* row(Layer& layer, int x, int y, std::size_t count);
    template <typename ColorAt>
    void put_row(int x, int y, std::size_t count, std::uint8_t blend, ColorAt color_at);

    int width_, height_;
    Layer normal_, additive_, multiply_;
    OverlayPictures pictures_;
};

namespace raster {

// How much of a canvas's pixels the lines enclose; nothing when they do not reach it.
std::optional<Tile> cover(int canvas_width, int canvas_height, std::span<const Line> lines);

// A tile that is mostly empty as several small ones, which hold all that can be seen of it. Traced pictures have
// hundreds of colours, each of them in little spots all over the canvas.
std::vector<Tile> pieces(Tile tile);

// Appends `pieces` points along a quadratic curve, the last of which is `to`, and returns that.
Point quad(const Point& from, const Point& control, const Point& to, int pieces, std::vector<Point>& points);

}  // namespace raster
}  // namespace qv_hud
