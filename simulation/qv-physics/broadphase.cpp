#include "qv-physics/broadphase.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "qv-base/fatal.hpp"

namespace qv_physics {
namespace {

BodyPair pair_of(std::uint32_t a, std::uint32_t b) {
    return {std::min(a, b), std::max(a, b)};
}

// A value that is not a number has no place in an order: such an end goes last.
float sortable(float value) {
    return std::isnan(value) ? std::numeric_limits<float>::infinity() : value;
}

float& component(V3& v, int axis) {
    return axis == 0 ? v.x : axis == 1 ? v.y : v.z;
}

}  // namespace

void Broadphase::add(std::uint32_t id, const Aabb& box) {
    if (id >= boxes_.size()) boxes_.resize(id + 1);
    if (boxes_[id]) qv_base::fatal("broadphase id in use");

    boxes_[id] = box;
    pairs_of(id, added);
    for (int axis = 0; axis < 3; ++axis) {
        Axis& ends = axes_[axis];
        ends.places.resize(boxes_.size());
        ends.endpoints.push_back({sortable(box.min.get(axis)), id, false});
        ends.endpoints.push_back({sortable(box.max.get(axis)), id, true});
    }
}

void Broadphase::remove(std::uint32_t id) {
    sort_in_newest();
    if (qv_base::at(boxes_, id, "broadphase id")) pairs_of(id, removed);
    boxes_[id].reset();
    for (Axis& axis : axes_) {
        std::size_t kept = 0;
        for (const Endpoint& endpoint : axis.endpoints) {
            if (endpoint.id != id) axis.put(kept++, endpoint);
        }
        axis.endpoints.resize(kept);
        sorted_ = kept;
    }
}

void Broadphase::update(std::uint32_t id, const Aabb& box) {
    if (id >= boxes_.size() || !boxes_[id]) qv_base::fatal("unknown id");
    sort_in_newest();
    for (int axis = 0; axis < 3; ++axis) {
        // The leading end goes first, so that the box never turns inside out on its way.
        const float low = box.min.get(axis);
        const float high = box.max.get(axis);
        const bool forwards = low + high > boxes_[id]->min.get(axis) + boxes_[id]->max.get(axis);
        move(axis, id, forwards, forwards ? high : low);
        move(axis, id, !forwards, forwards ? low : high);
    }
}

// Brings one end of a box to its new place, past one neighbour at a time.
void Broadphase::move(int axis, std::uint32_t id, bool is_max, float value) {
    Aabb& box = *boxes_[id];
    component(is_max ? box.max : box.min, axis) = value;

    Axis& ends = axes_[axis];
    const std::vector<Endpoint>& line = ends.endpoints;
    const Endpoint moved{sortable(value), id, is_max};
    std::size_t place = ends.places[id][is_max];
    while (place > 0 && sorts_before(moved, line[place - 1])) {
        const Endpoint neighbour = line[place - 1];
        ends.put(place--, neighbour);
        pass(axis, moved, neighbour, false);
    }
    while (place + 1 < line.size() && sorts_before(line[place + 1], moved)) {
        const Endpoint neighbour = line[place + 1];
        ends.put(place++, neighbour);
        pass(axis, moved, neighbour, true);
    }
    ends.put(place, moved);
}

// Two ends have changed places on one axis. There the boxes meet when an upper end goes up past a lower one, or a lower
// end down past an upper one, and part the other way round. It matters where they meet on the other two axes, which is
// seldom so: a car that jumps passes all that lies on a level ground at once.
void Broadphase::pass(int axis, const Endpoint& moved, const Endpoint& neighbour, bool upwards) {
    if (moved.is_max == neighbour.is_max || moved.id == neighbour.id) return;
    const Aabb &box = *boxes_[moved.id], &other = *boxes_[neighbour.id];
    const auto meet_on = [&](int across) {
        return box.min.get(across) <= other.max.get(across) && box.max.get(across) >= other.min.get(across);
    };
    if (!meet_on((axis + 1) % 3) || !meet_on((axis + 2) % 3)) return;
    (moved.is_max == upwards ? added : removed).push_back(pair_of(moved.id, neighbour.id));
}

void Broadphase::query(const Aabb& box, std::vector<std::uint32_t>& found) const {
    for (std::uint32_t id = 0; id < boxes_.size(); ++id) {
        if (boxes_[id] && boxes_[id]->overlaps(box)) found.push_back(id);
    }
}

bool Broadphase::holds(const BodyPair& pair) const {
    const auto &a = boxes_[pair.first], &b = boxes_[pair.second];
    return a && b && a->overlaps(*b);
}

void Broadphase::pairs_of(std::uint32_t id, std::vector<BodyPair>& found) const {
    for (std::uint32_t other = 0; other < boxes_.size(); ++other) {
        if (other != id && holds({id, other})) found.push_back(pair_of(id, other));
    }
}

std::vector<BodyPair> Broadphase::pairs() const {
    std::vector<BodyPair> all;
    for (std::uint32_t id = 0; id < boxes_.size(); ++id) pairs_of(id, all);
    std::ranges::sort(all);
    const auto repeated = std::ranges::unique(all);
    all.erase(repeated.begin(), repeated.end());
    return all;
}

void Broadphase::Axis::put(std::size_t place, const Endpoint& endpoint) {
    endpoints[place] = endpoint;
    places[endpoint.id][endpoint.is_max] = static_cast<std::uint32_t>(place);
}

// By value; lower ends before upper ends, so that touching boxes overlap; then by id.
bool Broadphase::sorts_before(const Endpoint& a, const Endpoint& b) {
    if (a.value != b.value) return a.value < b.value;
    if (a.is_max != b.is_max) return b.is_max;
    return a.id < b.id;
}

// Merges the end points that were added since the last update into the sorted ones, from the back. Thousands of bodies
// come in one go when a level is loaded: sorting them once costs far less than finding a place for each.
void Broadphase::sort_in_newest() {
    if (sorted_ == axes_[0].endpoints.size()) return;
    for (Axis& axis : axes_) {
        newest_.assign(axis.endpoints.begin() + static_cast<std::ptrdiff_t>(sorted_), axis.endpoints.end());
        std::ranges::sort(newest_, sorts_before);
        std::size_t old = sorted_;
        std::size_t place = axis.endpoints.size();
        while (!newest_.empty()) {
            if (old > 0 && sorts_before(newest_.back(), axis.endpoints[old - 1])) {
                axis.put(--place, axis.endpoints[--old]);
            } else {
                axis.put(--place, newest_.back());
                newest_.pop_back();
            }
        }
    }
    sorted_ = axes_[0].endpoints.size();
}

}  // namespace qv_physics
