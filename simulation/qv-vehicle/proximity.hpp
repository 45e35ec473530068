#pragma once

#include <array>
#include <optional>
#include <vector>

#include "qv-vehicle/interface.hpp"

// Which cars have which others in front of them, by where those others are heading.
namespace qv_vehicle::proximity {

struct Entry {
    V3 position;
    V3 heading;       // unit
    float speed = 0;  // m/s
};

struct Pair {
    std::size_t first = 0, second = 0;  // slots
    V3 offset;                          // from the first to the second
    float closing = 0;                  // cosine between the offset and the second's heading, never below 0
    float first_mph = 0, second_mph = 0;
};

std::vector<Pair> pass(const std::array<std::optional<Entry>, 32>& slots);

}  // namespace qv_vehicle::proximity
