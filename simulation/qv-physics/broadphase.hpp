#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "qv-physics/math.hpp"
#include "qv-physics/roomy.hpp"

namespace qv_physics {

using BodyPair = std::pair<std::uint32_t, std::uint32_t>;  // the smaller id first

// Finds the pairs of overlapping boxes by sweeping along three axes (sweep and prune). Its owner takes the changes from
// `added` and `removed` after each round of updates. A box that jumps past another enters `added` and then `removed`:
// `holds` tells what is true in the end.
class Broadphase {
public:
    void add(std::uint32_t id, const Aabb& box);
    void remove(std::uint32_t id);
    void update(std::uint32_t id, const Aabb& box);

    // Sorts in the boxes that were added; else the next change does it, and takes memory for that in the middle of a
    // race.
    void sort_in_newest();

    const std::optional<Aabb>& box(std::uint32_t id) const { return boxes_.at(id); }
    void query(const Aabb& box, std::vector<std::uint32_t>& found) const;  // appends ascending ids

    // No list of the pairs is kept: in a heap of props it would cost more than all the rest. The boxes tell.
    bool holds(const BodyPair& pair) const;
    std::vector<BodyPair> pairs() const;  // all, in order; slow

    // Appends the pairs of one box, in the order of the others' ids.
    void pairs_of(std::uint32_t id, std::vector<BodyPair>& found) const;

    std::vector<BodyPair> added = roomy<BodyPair>(64), removed = roomy<BodyPair>(64);  // in the order of the events

private:
    // The lower or upper end of a box on one axis.
    struct Endpoint {
        float value = 0;
        std::uint32_t id = 0;
        bool is_max = false;
    };

    // The end points of all boxes on one axis, sorted but for the newest.
    struct Axis {
        std::vector<Endpoint> endpoints;
        std::vector<std::array<std::uint32_t, 2>> places;  // by id: where its lower and its upper end stand

        void put(std::size_t place, const Endpoint& endpoint);
    };

    static bool sorts_before(const Endpoint& a, const Endpoint& b);
    void move(int axis, std::uint32_t id, bool is_max, float value);
    void pass(int axis, const Endpoint& moved, const Endpoint& neighbour, bool upwards);

    std::array<Axis, 3> axes_;
    std::size_t sorted_ = 0;  // end points on each axis that are in order; the rest was added since the last update
    std::vector<Endpoint> newest_;
    std::vector<std::optional<Aabb>> boxes_;  // by id
};

}  // namespace qv_physics
