#pragma once

namespace qv_math {

// A rectangle of a picture, in pixels from its upper left corner.
struct Area {
    int x = 0, y = 0;
    int width = 0, height = 0;

    bool operator==(const Area&) const = default;
};

}  // namespace qv_math
