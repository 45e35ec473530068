#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "qv-math/area.hpp"

namespace qv_hud {

// Which pixels of a picture may have changed. Each row has 64 bits, so it is exact to a few pixels only, and cheap.
class Touched {
public:
    Touched(int width, int height);

    void add(int y, int from, int to);  // the pixels [from, to) of a row
    void add(const Touched& other);     // of a picture of the same size
    void add_all();
    void clear();

    // Calls visit(first pixel, number of pixels) for every run of touched pixels. Pixels are counted row by row.
    template <typename Visit>
    void each_run(Visit&& visit) const {
        for (std::size_t y = 0; y < rows_.size(); ++y) {
            each_run(rows_[y], [&](int x, int width) { visit(y * width_ + x, static_cast<std::size_t>(width)); });
        }
    }

    // A few rectangles that hold them all.
    std::vector<qv_math::Area> areas() const;

private:
    // The runs of one row's bits, as pixels.
    template <typename Visit>
    void each_run(std::uint64_t bits, Visit&& visit) const {
        int first = 0;
        while (bits != 0) {
            const int gap = std::countr_zero(bits);
            const int length = std::countr_one(bits >> gap);
            first += gap;
            const int x = first << shift_;
            visit(x, std::min((first + length) << shift_, width_) - x);
            first += length;
            bits = gap + length < 64 ? bits >> (gap + length) : 0;
        }
    }

    int width_;
    int shift_;  // a bit stands for 1 << shift_ pixels
    std::vector<std::uint64_t> rows_;
};

}  // namespace qv_hud
