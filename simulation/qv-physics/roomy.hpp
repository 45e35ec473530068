#pragma once

#include <cstddef>
#include <vector>

namespace qv_physics {

// For lists that are filled anew all the time: with room from the start, they take no memory in the middle of a race.
template <typename T>
std::vector<T> roomy(std::size_t room) {
    std::vector<T> list;
    list.reserve(room);
    return list;
}

}  // namespace qv_physics
