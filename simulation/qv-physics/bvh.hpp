#pragma once

#include <cstdint>
#include <vector>

#include "qv-physics/math.hpp"

namespace qv_physics {

// The bounding-volume tree over the triangles of a mesh. It finds candidates; the exact tests are the callers'.
struct Bvh {
    struct Node {
        Aabb box;
        std::uint32_t first = 0;  // leaf: position in `order`; inner node: its first child, the second follows
        std::uint32_t count = 0;  // triangles of a leaf, 0 for an inner node
    };

    std::vector<Node> nodes;           // node 0 is the root; none for a mesh without triangles
    std::vector<std::uint32_t> order;  // triangle indices, grouped by leaf
    std::vector<Aabb> boxes;           // by triangle

    static Bvh build(std::vector<Aabb> boxes);

    // Append the triangles whose boxes overlap the box, or are crossed by the ray, in the order of the tree.
    void query(const Aabb& box, std::vector<std::uint32_t>& found) const;
    void query_ray(const V3& origin, const V3& direction, float t_max, std::vector<std::uint32_t>& found) const;

private:
    void split(std::uint32_t node, std::uint32_t start, std::uint32_t end);
};

}  // namespace qv_physics
