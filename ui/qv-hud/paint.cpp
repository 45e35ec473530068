/*
 * Turns fill styles into paints and lays them on a canvas through the coverage of a tile.
 * from_fill inverts the way from the paint to the canvas, so that a pixel's centre can be carried
 * back and asked for its colour by color_at. composite picks an overload of composite_one by the
 * kind of paint; these go row by row, let the masks reduce the coverage, tint the colours with the
 * look and hand what is left to Canvas::put_row. for_tile runs the same lookup ahead of time, and
 * its result fits only the tile that it was made for.
 */
#include "qv-hud/paint.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"

namespace qv_hud {

Color Color::of(const qv_gfx_formats::Rgba& bytes) {
    // Bitmaps ask for four texels at every pixel: a table is much faster than dividing.
    static constexpr auto shares = [] {
        // Filled by the compiler. A byte cannot point beyond 256 entries, so no lookup needs a
        // check: 0 gives 0, 51 gives 0.2 and 255 gives 1.
        std::array<float, 256> table{};
        for (std::size_t byte = 0; byte < table.size(); ++byte) table[byte] = static_cast<float>(byte) / 255;
        return table;
    }();
    return {shares[bytes.r], shares[bytes.g], shares[bytes.b], shares[bytes.a]};
}

// Dividing the bytes, instead of multiplying the sizes, cannot overflow. For 3 by 2 pixels, 24
// bytes give 24 / 4 / 3 = 2 rows, which is enough, and 20 bytes give only 1. The sizes are tested
// first because the width is a divisor.
bool Image::is_whole() const {
    return width > 0 && height > 0 &&
           rgba.size() / 4 / static_cast<std::size_t>(width) >= static_cast<std::size_t>(height);
}

namespace {

// Where a place along an image of this size is found in it.
std::int64_t inside(std::int64_t place, std::int64_t size, bool repeating) {
    if (place >= 0 && place < size) return place;
    // At size 4, place -3 becomes 0 and place 9 becomes 3.
    if (!repeating) return std::clamp<std::int64_t>(place, 0, size - 1);
    // The remainder of a negative number is negative or 0, hence the second round: at size 4,
    // place -1 gives -1, then 3, which stays 3.
    return (place % size + size) % size;
}

// Expects x and y to be inside of a whole image already. Both have 64 bits, so the index is also
// reckoned in 64 bits.
Color texel_at(const Image& image, std::int64_t x, std::int64_t y) {
    const std::uint8_t* bytes = &image.rgba[static_cast<std::size_t>(x + image.width * y) * 4];
    return Color::of({bytes[0], bytes[1], bytes[2], bytes[3]});
}

}  // namespace

Color Image::texel(std::int64_t x, std::int64_t y, bool repeating) const {
    return texel_at(*this, inside(x, width, repeating), inside(y, height, repeating));
}

// An image 200 pixels wide that the movie takes for 100 gives a factor of 2: the movie's pixel 50
// lies at the image's 100. A size of 0 gives a factor of 1.
Matrix Bitmap::to_image() const {
    const auto stretch = [](int pixels, int shown) {
        return shown > 0 ? static_cast<float>(pixels) / static_cast<float>(shown) : 1;
    };
    return {stretch(image->width, width), 0, 0, stretch(image->height, height)};
}

namespace paint {
namespace {

constexpr float gradient_half = 16384;  // of the square that a gradient is defined on

// Flooring sends -0.25 to -1, where a plain cast would give 0 and make the first texel twice as
// wide. The wider result lets callers add 1 even to the largest 32-bit value.
std::int64_t rounded_down(float value) {
    return qv_base::to_int<std::int32_t>(std::floor(value));
}

Color color_at(const BitmapPaint& paint, const Point& pixel) {
    const Image& image = *paint.image;
    const Point p = paint.to_image(pixel);
    if (!paint.smooth) return image.texel(rounded_down(p.x), rounded_down(p.y), paint.repeating);

    // Texels have their centres at halves. After moving by half a texel, the whole part names the
    // left neighbour and the fraction is the share of the right one: 2.75 becomes 2.25, which is
    // 0.75 of texel 2 and 0.25 of texel 3.
    const float u = p.x - 0.5f, v = p.y - 0.5f;
    const std::int64_t x = rounded_down(u), y = rounded_down(v);
    const float fx = u - std::floor(u), fy = v - std::floor(v);
    // Each neighbour is brought inside by itself, since at a border only one may be outside: with
    // width 4 and x = 3, x1 is 0 if the image repeats and else 3.
    const std::int64_t x0 = inside(x, image.width, paint.repeating), x1 = inside(x + 1, image.width, paint.repeating);
    const std::int64_t y0 = inside(y, image.height, paint.repeating), y1 = inside(y + 1, image.height, paint.repeating);
    const auto between = [](const Color& a, const Color& b, float share) -> Color {
        const float rest = 1 - share;
        return {rest * a.r + share * b.r, rest * a.g + share * b.g, rest * a.b + share * b.b, rest * a.a + share * b.a};
    };
    return between(between(texel_at(image, x0, y0), texel_at(image, x1, y0), fx),
                   between(texel_at(image, x0, y1), texel_at(image, x1, y1), fx), fy);
}

Color color_at(const GradientPaint& paint, const Point& pixel) {
    // Also keeps front() below from being called on an empty vector.
    if (paint.stops.empty()) return {0, 0, 0, 0};
    const Point p = paint.to_gradient(pixel);
    // At p.x = 8192 and p.y = 0 a linear gradient is at 0.75 of its way and a radial one at 0.5.
    // The linear one ignores p.y.
    const float along =
        paint.radial ? std::sqrt(p.x * p.x + p.y * p.y) / gradient_half : (p.x + gradient_half) / (2 * gradient_half);
    // Clamping lets the first and the last colour go on beyond the ends.
    const float ratio = std::clamp(along, 0.0f, 1.0f) * 255;

    const GradientPaint::Stop* before = &paint.stops.front();
    if (ratio <= before->ratio) return before->color;
    for (const GradientPaint::Stop& stop : paint.stops) {
        if (ratio <= stop.ratio) {
            // Cannot divide by 0: `ratio` is above that of `before` whenever the loop gets here,
            // and not above that of `stop`, even if several stops share a ratio. Between stops at
            // 51 and 153, a ratio of 102 gives a share of 0.5.
            const float share = (ratio - before->ratio) / (stop.ratio - before->ratio);
            const Color &from = before->color, &to = stop.color;
            return {from.r + (to.r - from.r) * share, from.g + (to.g - from.g) * share,
                    from.b + (to.b - from.b) * share, from.a + (to.a - from.a) * share};
        }
        before = &stop;
    }
    return before->color;
}

// A node's colour transform, ready for many pixels.
struct Tint {
    std::array<float, 3> mult, add;

    // Brings the added part to the scale of Color once, instead of at every pixel. Alpha is not
    // part of the tint; whoever uses it multiplies by the look's alpha.
    explicit Tint(const Look& look) : mult(look.mult), add(look.add) {
        for (float& value : add) value /= 255;
    }
    Canvas::Color operator()(const Color& color) const {
        const auto tinted = [this](float value, int c) { return std::clamp(value * mult[c] + add[c], 0.0f, 1.0f); };
        return {tinted(color.r, 0), tinted(color.g, 1), tinted(color.b, 2)};
    }
};

// A matrix of the file that leads into a shape's twips.
Matrix in_shape(const qv_gfx_formats::Matrix& matrix) {
    // A missing scale or rotation stands for one that changes nothing.
    const auto [sx, sy] = matrix.scale.value_or(std::array{1.0f, 1.0f});
    const auto [skew0, skew1] = matrix.rotate.value_or(std::array{0.0f, 0.0f});
    return {sx, skew0, skew1, sy, static_cast<float>(matrix.translate_x), static_cast<float>(matrix.translate_y)};
}

// A row of alphas, of which the masks take away what they hide. Whatever is left is handed to paint(x, alphas).
template <typename PaintRow>
void paint_seen(int x, int y, std::span<float> alphas, Masks masks, PaintRow&& paint) {
    // Changes the alphas in place, so callers have to fill them anew for every row.
    for (const Mask* mask : masks) mask->apply(x, y, alphas);
    // Cuts zeros off both ends only; those in between stay. At x = 10, the alphas 0, 0, 0.5, 0, 1,
    // 0 become three values that begin at 12. A row without anything left is not painted at all.
    std::size_t first = 0, end = alphas.size();
    while (first < end && alphas[first] == 0) ++first;
    while (end > first && alphas[end - 1] == 0) --end;
    if (first < end) paint(x + static_cast<int>(first), alphas.subspan(first, end - first));
}

template <typename PaintRow>
void each_row(const Tile& tile, Masks masks, PaintRow&& paint) {
    std::vector<float> alphas(tile.width);
    for (int row = 0; row < tile.height; ++row) {
        // Works on a copy, as masks and painters write to the alphas while the tile stays as it
        // is. Too little coverage becomes exactly 0, which paint_seen looks for. work_out must use
        // the same limit, since it gives no colours to these pixels.
        std::ranges::transform(tile.row(row), alphas.begin(),
                               [](float coverage) { return coverage <= least_coverage ? 0 : coverage; });
        const int y = tile.y + row;
        paint_seen(tile.x, y, alphas, masks, [&](int x, std::span<float> seen) { paint(x, y, seen); });
    }
}

// With a single colour the tint is needed once for the whole tile; only the alphas differ between
// pixels.
void composite_one(Canvas& canvas, const Tile& tile, const Color& color, const Look& look, Masks masks) {
    const Canvas::Color shown = Tint(look)(color);
    each_row(tile, masks, [&](int x, int y, std::span<float> alphas) {
        for (float& alpha : alphas) alpha = alpha * color.a * look.alpha;
        canvas.put_row(x, y, alphas, shown, look.blend);
    });
}

// `colors_in(row)` gives the colours of one of the tile's rows.
template <typename ColorsIn>
void composite_rows(Canvas& canvas, const Tile& tile, const Look& look, Masks masks, ColorsIn&& colors_in) {
    const Tint tint(look);
    std::vector<Canvas::Pixel> painted(tile.width);
    each_row(tile, masks, [&](int x, int y, std::span<const float> alphas) {
        // The row may have lost pixels at its left, so as many colours are skipped.
        const Color* colors = colors_in(y - tile.y) + (x - tile.x);
        for (std::size_t i = 0; i < alphas.size(); ++i) {
            const auto [r, g, b] = tint(colors[i]);
            painted[i] = {r, g, b, alphas[i] * colors[i].a * look.alpha};
        }
        canvas.put_row(x, y, std::span(painted).first(alphas.size()), look.blend);
    });
}

// Relies on the colours having the tile's width and height, as for_tile makes them.
void composite_one(Canvas& canvas, const Tile& tile, const TilePaint& paint, const Look& look, Masks masks) {
    composite_rows(canvas, tile, look, masks,
                   [&](int row) { return &paint.colors[static_cast<std::size_t>(row) * tile.width]; });
}

// The colours of a row of a tile, where anything is painted.
template <typename Varied>
void work_out(const Tile& tile, int row, const Varied& paint, Color* colors) {
    // Colours are taken at the middle of each pixel.
    Point centre{static_cast<float>(tile.x) + 0.5f, static_cast<float>(tile.y + row) + 0.5f};
    for (const float coverage : tile.row(row)) {
        // Skipped entries keep what they held before. Nobody sees it, because each_row gives these
        // pixels an alpha of 0.
        if (coverage > least_coverage) *colors = color_at(paint, centre);
        ++colors;
        ++centre.x;
    }
}

template <typename Varied>
void composite_one(Canvas& canvas, const Tile& tile, const Varied& paint, const Look& look, Masks masks) {
    std::vector<Color> colors(tile.width);
    // One row of colours serves the whole tile. It is worked out only when composite_rows asks for
    // it, so rows that the masks hide entirely cost no lookups.
    composite_rows(canvas, tile, look, masks, [&](int row) {
        work_out(tile, row, paint, colors.data());
        return colors.data();
    });
}

}  // namespace

std::optional<Paint> from_fill(const qv_gfx_formats::FillStyle& fill, const Matrix& to_canvas, const Bitmaps& bitmaps,
                               const std::optional<Color>& placeholder) {
    if (const auto* color = std::get_if<qv_gfx_formats::Rgba>(&fill)) return Color::of(*color);

    // From the canvas's pixels back to where the paint is defined, unless the way there leads into a line or a point.
    const auto way_back = [&](const qv_gfx_formats::Matrix& matrix) -> std::optional<Matrix> {
        // The right factor applies first: from the paint to the shape, then on to the canvas.
        const Matrix there = to_canvas * in_shape(matrix);
        if (std::abs(there.determinant()) < 1e-12f) return std::nullopt;
        return there.inverse();
    };
    if (const auto* gradient = std::get_if<qv_gfx_formats::Gradient>(&fill)) {
        const auto to_gradient = way_back(gradient->matrix);
        if (!to_gradient) return std::nullopt;
        // Every kind other than linear is painted as a radial gradient.
        GradientPaint paint{*to_gradient, {}, gradient->kind != qv_gfx_formats::Gradient::Kind::linear};
        for (const auto& stop : gradient->stops) {
            paint.stops.push_back({Color::of(stop.color), static_cast<float>(stop.ratio)});
        }
        return paint;
    }
    const auto& style = std::get<qv_gfx_formats::BitmapFill>(fill);
    const auto to_bitmap = way_back(style.matrix);
    const auto found = bitmaps.find(style.bitmap_id);
    // color_at reads texels without checking the size, so only whole images may become a paint.
    if (to_bitmap && found != bitmaps.end() && found->second.image->is_whole()) {
        const Bitmap& bitmap = found->second;
        // Goes from the canvas to the movie's pixels, then to the image's. The paint shares
        // ownership of the image.
        return BitmapPaint{bitmap.to_image() * *to_bitmap, bitmap.image, style.repeating, style.smoothed};
    }
    return placeholder;
}

Paint for_tile(const Tile& tile, Paint paint) {
    const auto all_colors = [&](const auto& varied) {
        // Pixels with too little coverage keep the default colour.
        TilePaint worked_out{std::vector<Color>(tile.coverage.size())};
        for (int row = 0; row < tile.height; ++row) {
            work_out(tile, row, varied, &worked_out.colors[static_cast<std::size_t>(row) * tile.width]);
        }
        return worked_out;
    };
    if (const auto* bitmap = std::get_if<BitmapPaint>(&paint)) return all_colors(*bitmap);
    if (const auto* gradient = std::get_if<GradientPaint>(&paint)) return all_colors(*gradient);
    // Single colours and paints that are worked out already come back unchanged.
    return paint;
}

void composite(Canvas& canvas, const Tile& tile, const Paint& paint, const Look& look, Masks masks) {
    std::visit([&](const auto& one) { composite_one(canvas, tile, one, look, masks); }, paint);
}

void composite(Canvas& canvas, const Canvas& drawn, int x, int y, const Look& look, Masks masks) {
    constexpr float least_alpha = 0.002f;
    const auto width = static_cast<std::size_t>(drawn.width());
    std::vector<float> alphas(width);
    std::vector<Canvas::Pixel> colors(width);
    for (int row = 0; row < drawn.height(); ++row) {
        const auto pixels = drawn.normal().subspan(row * width, width);
        // The limit also keeps tiny alphas from becoming divisors further down.
        std::ranges::transform(pixels, alphas.begin(), [&](const Canvas::Pixel& pixel) {
            return pixel[3] > least_alpha ? look.alpha * pixel[3] : 0;
        });
        paint_seen(x, y + row, alphas, masks, [&](int from, std::span<const float> seen) {
            for (std::size_t i = 0; i < seen.size(); ++i) {
                const auto& [r, g, b, alpha] = pixels[from - x + i];
                // Undoes the premultiplication, which put_row does not expect: 0.3 at an alpha of
                // 0.6 is 0.5. Pixels of alpha 0 between seen ones are passed over there, whatever
                // their quotient.
                colors[i] = {r / alpha, g / alpha, b / alpha, seen[i]};
            }
            canvas.put_row(from, y + row, std::span(colors).first(seen.size()), look.blend);
        });
    }
}

void fill(Canvas& canvas, std::span<const Seg> edges, const Matrix& to_canvas, const Paint& paint, const Look& look,
          Masks masks) {
    const auto tile = raster::cover(canvas.width(), canvas.height(), shape::flatten(edges, to_canvas));
    if (tile) composite(canvas, *tile, paint, look, masks);
}

}  // namespace paint
}  // namespace qv_hud
