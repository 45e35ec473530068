/*
 * Measures how much of each pixel a set of lines encloses, and collects painted colours in layers.
 * raster::cover finds the box around the lines, runs them through Acc and returns a tile, which
 * can be cut into pieces, joined to a mask or painted. A canvas keeps covering, added and
 * multiplied colours apart and joins them in resolve_onto. Each layer records where it was drawn
 * to; clearing and handing on pictures rely on that record, so whatever writes pixels has to mark
 * them.
 */
#include "qv-hud/raster.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "qv-base/numbers.hpp"

namespace qv_hud {
namespace {

// Not-a-number gives the lower bound.
float limited(float value, float lowest, float highest) {
    // The order of the arguments matters: std::max returns its first one when a comparison with
    // not-a-number fails.
    return std::min(std::max(lowest, value), highest);
}

std::uint8_t to_byte(float value) {
    // Adding a half rounds to the nearest byte: 0.5 becomes 127.5 + 0.5 = 128. The limits keep the
    // cast within a byte's range.
    return static_cast<std::uint8_t>(static_cast<int>(limited(value, 0, 1) * 255 + 0.5f));
}

// std::ceil for what is not negative; this runs for every line in every row.
int rounded_up(float value) {
    // The cast cuts off the fraction: 2 stays 2, while 2.25 becomes 2 and then 3.
    const int whole = static_cast<int>(value);
    return value > static_cast<float>(whole) ? whole + 1 : whole;
}

bool is_finite(const Point& p) {
    return std::isfinite(p.x) && std::isfinite(p.y);
}

}  // namespace

// ---- Coverage

Acc::Acc(int x, int y, int width, int height)
    : x_(x), y_(y), width_(width), height_(height), cells_(static_cast<std::size_t>(width + 2) * height) {}

// Lines that go down add to the cells and lines that go up subtract. Along a row, the sum
// therefore rises where an outline is entered and returns to 0 behind it, provided that the
// outline is closed.
void Acc::line(const Point& from, const Point& to) {
    const auto left = static_cast<float>(x_), upper = static_cast<float>(y_);
    const Point a{from.x - left, from.y - upper}, b{to.x - left, to.y - upper};
    // A level line changes no area, and its slope would be a division by 0.
    if (!is_finite(a) || !is_finite(b) || a.y == b.y) return;
    const bool goes_down = a.y < b.y;
    const Point &top = goes_down ? a : b, &bottom = goes_down ? b : a;
    const auto width = static_cast<float>(width_), height = static_cast<float>(height_);
    // Only lines above or below the tile may be left out. One at its left still covers everything
    // to its right.
    if (bottom.y <= 0 || top.y >= height) return;

    const float dxdy = (bottom.x - top.x) / (bottom.y - top.y);
    // Follows the slope down to the tile's upper border: from (3, -2) with 0.5 per row, x begins
    // at 3 + 2 * 0.5 = 4.
    float x = top.y < 0 ? top.x - top.y * dxdy : top.x;
    const int first = static_cast<int>(std::max(top.y, 0.0f));
    const int end = rounded_up(std::min(bottom.y, height));
    float* row = cells_.data() + static_cast<std::size_t>(first) * (width_ + 2);
    for (int r = first; r < end; ++r, row += width_ + 2) {
        const auto row_top = static_cast<float>(r);
        // The part of this row's height that the line passes through: from 2.25 to 3.5 it is 0.75
        // in row 2 and 0.5 in row 3.
        const float dy = std::min(row_top + 1, bottom.y) - std::max(row_top, top.y);
        const float next = x + dxdy * dy;
        const float d = goes_down ? dy : -dy;  // the area that the line takes from or gives to all pixels on its right
        // What lies left of the tile counts in its first column, what lies right of it in the cells behind the last.
        const float xa = limited(std::min(x, next), 0, width), xb = limited(std::max(x, next), 0, width);
        x = next;
        const int i0 = static_cast<int>(xa);
        const int i1 = rounded_up(xb);
        float* cell = row + i0;
        if (i1 <= i0 + 1) {  // within one pixel
            // `m` is the line's mean distance from the pixel's left side. An upright line at 2.25
            // through a whole row gives cell 2 0.75 and cell 3 0.25, so the sums are 0.75 and then
            // 1. At the right border this writes to the two spare cells.
            const float m = (xa + xb) * 0.5f - static_cast<float>(i0);
            cell[0] += d - d * m;
            cell[1] += d * m;
            continue;
        }
        // Over several: a triangle in the first and in the last, even steps between them.
        const int across = i1 - i0;
        // The line spans more than one pixel here, so the divisor is above 0. `s` is the share of
        // the line's height that falls on one pixel's width.
        const float s = 1 / (xb - xa);
        const float f0 = xa - static_cast<float>(i0), f1 = xb - static_cast<float>(i1) + 1;
        // The shares of all cells add up to 1. From 0.5 to 2.5, `s` is 0.5 and both triangles are
        // 0.0625; the two cells between get 0.4375 each. The sums are then 0.0625, 0.5, 0.9375 and
        // 1.
        const float a0 = 0.5f * s * (1 - f0) * (1 - f0), am = 0.5f * s * f1 * f1;
        cell[0] += d * a0;
        if (across == 2) {
            // With two pixels, the second cell takes whatever the triangles leave.
            cell[1] += d * (1 - a0 - am);
        } else {
            const float a1 = s * (1.5f - f0);
            cell[1] += d * (a1 - a0);
            for (int i = 2; i <= across - 2; ++i) cell[i] += d * s;
            const float a2 = a1 + static_cast<float>(across - 3) * s;
            cell[across - 1] += d * (1 - a2 - am);
        }
        cell[across] += d * am;
    }
}

std::vector<float> Acc::coverage() && {
    // The cells make room as they are summed up: large tiles would spend more time on a second piece of memory.
    float* out = cells_.data();
    // Writing never overtakes reading: a result goes to y * width + x, while its cell is at y *
    // (width + 2) + x and is read first. The spare cells are skipped, and each row begins again at
    // 0. The absolute value makes the direction of an outline irrelevant.
    for (int y = 0; y < height_; ++y) {
        const float* cell = cells_.data() + static_cast<std::size_t>(y) * (width_ + 2);
        float sum = 0;
        for (int x = 0; x < width_; ++x) {
            sum += cell[x];
            *out++ = std::min(std::abs(sum), 1.0f);
        }
    }
    cells_.resize(static_cast<std::size_t>(width_) * height_);
    return std::move(cells_);
}

std::optional<Tile> raster::cover(int canvas_width, int canvas_height, std::span<const Line> lines) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    // Without any lines these stay infinite, and the check after the loop returns nothing.
    Point low{infinity, infinity}, high{-infinity, -infinity};
    for (const Line& line : lines) {
        low = {std::min({low.x, line.from.x, line.to.x}), std::min({low.y, line.from.y, line.to.y})};
        high = {std::max({high.x, line.from.x, line.to.x}), std::max({high.y, line.from.y, line.to.y})};
    }
    if (!is_finite(low) || !is_finite(high)) return std::nullopt;

    // Rounds outwards, so that partly covered pixels belong to the tile, then cuts at the canvas:
    // from 2.3 to 4.1 are the columns 2 up to, but not including, 5.
    const int x0 = std::max(qv_base::to_int<int>(std::floor(low.x)), 0);
    const int y0 = std::max(qv_base::to_int<int>(std::floor(low.y)), 0);
    const int x1 = std::min(qv_base::to_int<int>(std::ceil(high.x)), canvas_width);
    const int y1 = std::min(qv_base::to_int<int>(std::ceil(high.y)), canvas_height);
    if (x0 >= x1 || y0 >= y1) return std::nullopt;

    Acc acc(x0, y0, x1 - x0, y1 - y0);
    // Lines outside of the box go in as well, since those at its left still count.
    for (const Line& line : lines) acc.line(line.from, line.to);
    return Tile{x0, y0, x1 - x0, y1 - y0, std::move(acc).coverage()};
}

std::vector<Tile> raster::pieces(Tile tile) {
    constexpr std::size_t smallest_to_cut = 1 << 14;  // pixels
    std::vector<Tile> pieces;
    std::size_t pixels = 0;
    // Smaller tiles skip the search and come back whole.
    if (tile.coverage.size() >= smallest_to_cut) {
        const auto is_seen = [](float coverage) { return coverage > least_coverage; };
        Touched seen(tile.width, tile.height);
        for (int y = 0; y < tile.height; ++y) {
            const std::span<const float> row = tile.row(y);
            // Collects runs of visible pixels, their end not included: 0, 0.5, 0.5, 0 gives 1 to
            // 3.
            for (auto from = std::ranges::find_if(row, is_seen); from != row.end();) {
                const auto to = std::find_if_not(from, row.end(), is_seen);
                seen.add(y, static_cast<int>(from - row.begin()), static_cast<int>(to - row.begin()));
                from = std::find_if(to, row.end(), is_seen);
            }
        }
        for (const auto& [x, y, width, height] : seen.areas()) {
            // The areas count from the tile's corner, a piece from the canvas's.
            Tile& piece = pieces.emplace_back(tile.x + x, tile.y + y, width, height);
            for (int row = y; row < y + height; ++row) {
                const auto part = tile.row(row).subspan(x, width);
                piece.coverage.insert(piece.coverage.end(), part.begin(), part.end());
            }
            pixels += piece.coverage.size();
        }
    }
    // Cutting has to save more than half: for 20000 pixels the pieces may have 9999 at most. No
    // pixels at all means that the tile was small or nothing in it can be seen.
    const bool is_mostly_empty = pixels > 0 && pixels < tile.coverage.size() / 2;
    // The uncut tile is handed back, so the result has at least one element.
    if (!is_mostly_empty) {
        pieces.clear();
        pieces.push_back(std::move(tile));
    }
    return pieces;
}

Point raster::quad(const Point& from, const Point& control, const Point& to, int pieces, std::vector<Point>& points) {
    Point last = from;
    // Begins at 1, as `from` is not appended: four pieces give points at 0.25, 0.5, 0.75 and 1.
    // With no pieces, `from` is returned.
    for (int piece = 1; piece <= pieces; ++piece) {
        last = shape::on_curve(from, control, to, static_cast<float>(piece) / static_cast<float>(pieces));
        points.push_back(last);
    }
    return last;
}

// ---- Masks

void Mask::add(const Tile& added) {
    if (tile_.coverage.empty()) {
        tile_ = added;
        return;
    }
    // The box around both: columns 2 to 5 and 4 to 9 make one that begins at 2 and is 7 wide.
    const int x0 = std::min(tile_.x, added.x), x1 = std::max(tile_.x + tile_.width, added.x + added.width);
    const int y0 = std::min(tile_.y, added.y), y1 = std::max(tile_.y + tile_.height, added.y + added.height);
    Tile both{x0, y0, x1 - x0, y1 - y0, std::vector<float>(static_cast<std::size_t>(x1 - x0) * (y1 - y0))};
    for (const Tile* tile : {&std::as_const(tile_), &added}) {
        for (int row = 0; row < tile->height; ++row) {
            float* out = &both.coverage[static_cast<std::size_t>(tile->y - y0 + row) * both.width + (tile->x - x0)];
            // Taking the larger value keeps overlapping shapes at 1 or below. Pixels of the box
            // that neither tile has stay 0.
            for (const float coverage : tile->row(row)) *out = std::max(*out, coverage), ++out;
        }
    }
    tile_ = std::move(both);
}

void Mask::apply(int x, int y, std::span<float> coverage) const {
    const int row = y - tile_.y;
    // A mask to which nothing was added has no rows, so it hides everything.
    if (row < 0 || row >= tile_.height) {
        std::ranges::fill(coverage, 0.0f);
        return;
    }
    const std::span<const float> seen = tile_.row(row);
    for (std::size_t i = 0; i < coverage.size(); ++i) {
        const int column = x + static_cast<int>(i) - tile_.x;
        coverage[i] *= column >= 0 && column < tile_.width ? seen[column] : 0;
    }
}

// ---- Canvas

Canvas::Canvas(int width, int height)
    : width_(width),
      height_(height),
      normal_{{},
              Touched(width, height),
              std::vector<Pixel>(static_cast<std::size_t>(width) * height),
              Touched(width, height)},
      additive_{{}, Touched(width, height), {}, Touched(width, height)},
      multiply_{{1, 1, 1, 1}, Touched(width, height), {}, Touched(width, height)} {}

void Canvas::Layer::clear() {
    // Needs the record of touched pixels, which may be emptied only afterwards. `shown` is kept:
    // the last picture still has these pixels, and give() must overwrite them.
    touched.each_run([&](std::size_t first, std::size_t count) { std::fill_n(&pixels[first], count, empty); });
    touched.clear();
}

void Canvas::clear() {
    normal_.clear();
    additive_.clear();
    multiply_.clear();
}

// Some pixels of a layer, to be drawn to.
Canvas::Pixel* Canvas::row(Layer& layer, int x, int y, std::size_t count) {
    // A layer gets its memory when it is first drawn to, filled with the value that changes
    // nothing: 0 for added light, 1 for factors.
    if (layer.pixels.empty()) layer.pixels.assign(static_cast<std::size_t>(width_) * height_, layer.empty);
    layer.touched.add(y, x, x + static_cast<int>(count));
    return &layer.pixels[static_cast<std::size_t>(y) * width_ + x];
}

// All painting by pixel or row ends here. `last` goes through the same formula as the colours. In
// the normal layer it gathers alpha: 0.5 over 0.5 gives 0.75. In the others it leaves the fourth
// channel as it was.
template <typename ColorAt>
void Canvas::put_row(int x, int y, std::size_t count, std::uint8_t blend, ColorAt color_at) {
    const auto paint = [&](Layer& layer, float last, auto&& blended) {
        Pixel* pixels = row(layer, x, y, count);
        for (std::size_t i = 0; i < count; ++i) {
            const auto [r, g, b, alpha] = color_at(i);
            // Written this way round, the test also skips an alpha that is not a number.
            if (!(alpha > 0)) continue;
            const Pixel color{r, g, b, last}, below = pixels[i];
            Pixel result;
            for (int c = 0; c < 4; ++c) result[c] = blended(below[c], color[c], alpha);
            pixels[i] = result;
        }
    };
    switch (blend) {
        // Shares a layer with blend_add, whose values may therefore fall below 0.
        case blend_subtract:
            return paint(additive_, 0, [](float below, float color, float alpha) { return below - alpha * color; });
        case blend_add:
            return paint(additive_, 0, [](float below, float color, float alpha) { return below + alpha * color; });
        case blend_multiply:
            // Gathers a factor for what lies below the canvas: a colour of 0.2 at an alpha of 0.5
            // multiplies by 0.5 + 0.1 = 0.6.
            return paint(multiply_, 1,
                         [](float below, float color, float alpha) { return below * ((1 - alpha) + alpha * color); });
        default:
            return paint(normal_, 1,
                         [](float below, float color, float alpha) { return color * alpha + (1 - alpha) * below; });
    }
}

void Canvas::put_row(int x, int y, std::span<const float> alphas, const Color& color, std::uint8_t blend) {
    put_row(x, y, alphas.size(), blend, [&](std::size_t i) { return Pixel{color[0], color[1], color[2], alphas[i]}; });
}

void Canvas::put_row(int x, int y, std::span<const Pixel> colors, std::uint8_t blend) {
    put_row(x, y, colors.size(), blend, [&](std::size_t i) { return colors[i]; });
}

void Canvas::put(std::size_t index, const Color& color, float alpha, std::uint8_t blend) {
    const auto width = static_cast<std::size_t>(width_);
    // On a canvas 100 wide, index 250 is the pixel (50, 2).
    put_row(static_cast<int>(index % width), static_cast<int>(index / width), {&alpha, 1}, color, blend);
}

// Brings a picture up to date.
void Canvas::Layer::give(OverlayPicture& picture, int width, int height) {
    const bool is_first = picture.rgba.empty();
    if (is_first) picture.rgba.resize(static_cast<std::size_t>(width) * height * 4);
    // Joins what the last picture showed with what is drawn now. Pixels that were cleared and not
    // drawn again are thereby converted too, else they would remain in the picture.
    shown.add(touched);
    shown.each_run([&](std::size_t first, std::size_t count) {
        const float* in = pixels[first].data();
        std::uint8_t* out = &picture.rgba[first * 4];
        for (std::size_t i = 0; i < count * 4; ++i) out[i] = to_byte(in[i]);
    });
    picture.changed = is_first ? std::vector{qv_math::Area{0, 0, width, height}} : shown.areas();
    // Must come last, as the conversion and the list of changes still need both.
    shown = touched;
}

const OverlayPictures& Canvas::to_overlay() {
    normal_.give(pictures_.over, width_, height_);
    additive_.give(pictures_.add, width_, height_);
    return pictures_;
}

void Canvas::resolve_onto(std::span<std::uint8_t> rgba) const {
    // Stops at the shorter of the two, so a smaller picture is filled as far as it goes.
    const std::size_t count = std::min(normal_.pixels.size(), rgba.size() / 4);
    for (std::size_t i = 0; i < count; ++i) {
        const Pixel& over = normal_.pixels[i];
        // A layer that was never drawn to has no pixels; its empty value stands in for them.
        const Pixel& add = additive_.pixels.empty() ? additive_.empty : additive_.pixels[i];
        const Pixel& factor = multiply_.pixels.empty() ? multiply_.empty : multiply_.pixels[i];
        std::uint8_t* out = &rgba[i * 4];
        for (int c = 0; c < 3; ++c) {
            // The covering colour is premultiplied and only added. With 0.3 at an alpha of 0.5, a
            // factor of 0.8, a byte of 255 and 0.1 of added light, the result is 0.3 + 0.4 + 0.1 =
            // 0.8, which is 204.
            const float below = (1 - over[3]) * factor[c] * static_cast<float>(out[c]) / 255;
            out[c] = to_byte(over[c] + below + add[c]);
        }
        out[3] = 255;
    }
}

}  // namespace qv_hud
