/*
 * Builds outlines for the tests as plain lists of lines, which can be joined with + into one
 * shape.
 */
#pragma once

#include <initializer_list>
#include <vector>

#include "qv-hud/raster.hpp"

namespace qv_hud {

// The lines of a closed outline.
inline std::vector<Line> closed(const std::vector<Point>& corners) {
    std::vector<Line> lines;
    // The remainder leads the last corner back to the first; without corners there are no lines.
    for (std::size_t i = 0; i < corners.size(); ++i) lines.push_back({corners[i], corners[(i + 1) % corners.size()]});
    return lines;
}

inline std::vector<Line> box(float x0, float y0, float x1, float y1) {
    return closed({{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}});
}

template <typename T>
std::vector<T> operator+(std::vector<T> first, const std::vector<T>& second) {
    // No line links the two outlines, so each stays closed by itself.
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

}  // namespace qv_hud
