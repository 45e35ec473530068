#pragma once

#include <array>
#include <cstdint>

#include "qv-physics/shape.hpp"

namespace qv_physics {

// Decides from two filter words whether their owners collide. A word holds, from its low end: the layer (5 bits), the
// system id (5), the system id to ignore (5), one unused bit, the group (16).
struct CollisionFilter {
    std::array<std::uint32_t, 32> masks{};  // bit k of mask i: layers i and k collide

    // A mesh body with this word leaves the decision to the word of the triangle that is touched.
    static constexpr std::uint32_t mesh_decides = 9;

    static CollisionFilter shipped();

    void enable_pair(std::uint32_t a, std::uint32_t b);
    void disable_pair(std::uint32_t a, std::uint32_t b);

    bool is_collision_enabled(std::uint32_t a, std::uint32_t b) const;
    bool is_collision_enabled_keyed(std::uint32_t a, const Shape& shape_a, std::uint32_t key_a,  //
                                    std::uint32_t b, const Shape& shape_b, std::uint32_t key_b) const;

    // The word that counts where the feature `key` of the shape is touched.
    static std::uint32_t word_at(std::uint32_t word, const Shape& shape, std::uint32_t key);
};

constexpr std::uint32_t layer_of(std::uint32_t filter_info) {
    return filter_info & 31u;
}

}  // namespace qv_physics
