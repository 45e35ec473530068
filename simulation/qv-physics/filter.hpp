#pragma once

#include <array>
#include <cstdint>

#include "qv-physics/layers.hpp"
#include "qv-physics/shape.hpp"

namespace qv_physics {

// Decides from two filter words whether their owners collide. A word holds, from its low end: the layer (5 bits), the
// system id (5), the system id to ignore (5), one unused bit, the group (16).
struct CollisionFilter {
    std::array<std::uint32_t, 32> masks{};  // bit k of mask i: layers i and k collide

    // A mesh body with this word leaves the decision to the word of the triangle that is touched.
    static constexpr std::uint32_t mesh_decides = layer::environment;

    static CollisionFilter shipped();  // the game's

    void enable_pair(std::uint32_t a, std::uint32_t b);
    void disable_pair(std::uint32_t a, std::uint32_t b);

    bool is_collision_enabled(std::uint32_t a, std::uint32_t b) const;
    bool is_collision_enabled_keyed(std::uint32_t a, const Shape& shape_a, std::uint32_t key_a,  //
                                    std::uint32_t b, const Shape& shape_b, std::uint32_t key_b) const;

    // The word that counts where the feature `key` of the shape is touched.
    static std::uint32_t word_at(std::uint32_t word, const Shape& shape, std::uint32_t key);
};

// Which triangles of a mesh body there are for something with a filter word of its own. The two bodies must be allowed
// to collide. It lives as long as the filter.
class TriangleFilter {
public:
    TriangleFilter() = default;  // all of them
    TriangleFilter(const CollisionFilter& filter, std::uint32_t word, std::uint32_t mesh_word)
        : filter_(mesh_word == CollisionFilter::mesh_decides ? &filter : nullptr), word_(word) {}

    bool admits(const Mesh& mesh, std::uint32_t triangle) const {
        return !filter_ || triangle >= mesh.tri_filter.size() ||
               filter_->is_collision_enabled(word_, mesh.tri_filter[triangle]);
    }

private:
    const CollisionFilter* filter_ = nullptr;
    std::uint32_t word_ = 0;
};

}  // namespace qv_physics
