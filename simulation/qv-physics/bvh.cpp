/*
 * Builds a binary tree over triangle boxes and walks it for box and ray queries. `build` puts
 * every triangle into one range of `order`; `split` then halves that range at the median centre,
 * along the axis on which the centres spread widest, until a range is small enough for a leaf.
 * Only `order` is rearranged: `boxes` stays indexed by triangle, so a leaf reaches its boxes
 * through `order`. Both queries share one walk and differ only in the test they hand to it.
 */
#include "qv-physics/bvh.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

namespace qv_physics {
namespace {

// Five triangles split into 2 and 3, so a leaf holds 2 to 4 unless the mesh has just one triangle.
constexpr std::uint32_t leaf_size = 4;

int longest_axis(const V3& extent) {
    if (extent.x >= extent.y && extent.x >= extent.z) return 0;
    return extent.y >= extent.z ? 1 : 2;
}

// Visits the leaves whose boxes pass the test, first children before second ones, and appends their triangles that
// pass it too.
template <typename Test>
void collect(const Bvh& tree, const Test& passes, std::vector<std::uint32_t>& found) {
    if (tree.nodes.empty()) return;
    std::array<std::uint32_t, 64> waiting;  // halving 2^32 triangles goes 32 deep, and each level leaves one waiting
    std::size_t count = 0;
    waiting[count++] = 0;
    while (count > 0) {
        const Bvh::Node& node = tree.nodes[waiting[--count]];
        if (!passes(node.box)) continue;
        if (node.count == 0) {
            // The last one put in comes out first, so the second child goes in before the first.
            waiting[count++] = node.first + 1;
            waiting[count++] = node.first;
            continue;
        }
        for (std::uint32_t place = node.first; place < node.first + node.count; ++place) {
            const std::uint32_t triangle = tree.order[place];
            if (passes(tree.boxes[triangle])) found.push_back(triangle);
        }
    }
}

}  // namespace

Bvh Bvh::build(std::vector<Aabb> boxes) {
    Bvh tree;
    tree.boxes = std::move(boxes);
    tree.order.resize(tree.boxes.size());
    std::iota(tree.order.begin(), tree.order.end(), 0u);
    if (tree.order.empty()) return tree;
    // Enough for the whole tree: with at least two triangles to a leaf, n triangles need fewer
    // than n nodes, and a single one needs just the root.
    tree.nodes.reserve(tree.order.size());
    tree.nodes.emplace_back();
    tree.split(0, 0, static_cast<std::uint32_t>(tree.order.size()));
    return tree;
}

// Expects a range that is not empty, and rearranges `order` only between `start` and `end`.
void Bvh::split(std::uint32_t node, std::uint32_t start, std::uint32_t end) {
    const Aabb& first = boxes[order[start]];
    Aabb box = first;
    Aabb centres{first.centre(), first.centre()};
    for (std::uint32_t place = start + 1; place < end; ++place) {
        const Aabb& next = boxes[order[place]];
        box = box.united(next);
        centres = centres.united({next.centre(), next.centre()});
    }
    nodes[node].box = box;
    if (end - start <= leaf_size) {
        nodes[node].first = start;
        nodes[node].count = end - start;
        return;
    }

    const int axis = longest_axis(centres.max - centres.min);
    const auto place_of = [&](std::uint32_t triangle) {
        const float centre = boxes[triangle].min.get(axis) + boxes[triangle].max.get(axis);  // twice, to be exact
        // NaN compares false with everything, which would break the ordering that the sort relies
        // on, so such boxes go to the far end.
        return std::isnan(centre) ? std::numeric_limits<float>::infinity() : centre;
    };
    const auto along_axis = [&](std::uint32_t a, std::uint32_t b) {
        // The index settles ties, so boxes with the same centre still have a definite order.
        return std::pair(place_of(a), a) < std::pair(place_of(b), b);
    };
    const std::uint32_t middle = start + (end - start) / 2;
    const auto at = [&](std::uint32_t place) { return order.begin() + place; };
    // Leaves keep the order of their parent; larger halves are put in order further down.
    if (middle - start <= leaf_size) {
        // Nine triangles give halves of 4 and 5: the first becomes a leaf at once, so its final
        // order must be made here.
        std::sort(at(start), at(end), along_axis);
    } else {
        std::nth_element(at(start), at(middle), at(end), along_axis);
    }

    const auto children = static_cast<std::uint32_t>(nodes.size());
    // Both children are made before either is split, which keeps them side by side. Nodes are
    // named by index because growing the vector may move them.
    nodes.resize(nodes.size() + 2);
    nodes[node].first = children;
    split(children, start, middle);
    split(children + 1, middle, end);
}

void Bvh::query(const Aabb& box, std::vector<std::uint32_t>& found) const {
    collect(
        *this, [&](const Aabb& candidate) { return candidate.overlaps(box); }, found);
}

void Bvh::query_ray(const V3& origin, const V3& direction, float t_max, std::vector<std::uint32_t>& found) const {
    // Only hit or miss counts here, so the candidates are not sorted along the ray.
    collect(
        *this, [&](const Aabb& candidate) { return candidate.ray(origin, direction, t_max).has_value(); }, found);
}

}  // namespace qv_physics
