/*
 * Keeps one 64-bit mask of touched pixels per row, filled by the add() methods, and merges the
 * masks into rectangles in areas().
 */
#include "qv-hud/touched.hpp"

#include <algorithm>

namespace qv_hud {

// A bit covers at least 16 pixels, and more where the last pixel would not fit into 64 bits: for a
// width of 1920, 1919 / 64 = 29 needs 5 bits, so it covers 32.
Touched::Touched(int width, int height)
    : width_(width),
      shift_(std::max(4, static_cast<int>(std::bit_width(static_cast<unsigned>(width - 1) / 64)))),
      rows_(height) {}

void Touched::add(int y, int from, int to) {
    if (from >= to) return;
    const int first = from >> shift_, last = (to - 1) >> shift_;
    // With a shift of 4, [20, 50) sets bits 1 to 3, which stand for pixels 16 to 63.
    rows_[y] |= (~std::uint64_t{0} >> (63 - (last - first))) << first;
}

void Touched::add(const Touched& other) {
    for (std::size_t y = 0; y < rows_.size(); ++y) rows_[y] |= other.rows_[y];
}

void Touched::add_all() {
    for (int y = 0; y < static_cast<int>(rows_.size()); ++y) add(y, 0, width_);
}

void Touched::clear() {
    std::ranges::fill(rows_, 0);
}

std::vector<qv_math::Area> Touched::areas() const {
    // Rows are taken together in bands, and bands that are touched in the same places become one rectangle.
    constexpr std::size_t band_height = 16;
    std::vector<qv_math::Area> areas;
    std::uint64_t above = 0;
    std::size_t of_above = 0;  // where its areas begin
    for (std::size_t y = 0; y < rows_.size(); y += band_height) {
        const std::size_t end = std::min(y + band_height, rows_.size());
        std::uint64_t band = 0;
        for (std::size_t row = y; row < end; ++row) band |= rows_[row];
        const int height = static_cast<int>(end - y);
        // A blank band also becomes above, so equal bands on either side of it stay separate
        // rectangles.
        if (band == above) {
            for (std::size_t area = of_above; area < areas.size(); ++area) areas[area].height += height;
            continue;
        }
        above = band;
        of_above = areas.size();
        each_run(band, [&](int x, int width) { areas.push_back({x, static_cast<int>(y), width, height}); });
    }
    return areas;
}

}  // namespace qv_hud
