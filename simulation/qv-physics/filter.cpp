/*
 * Answers whether the owners of two filter words collide. Words that share a nonzero group are
 * judged by their system ids, all others by the layer masks. The keyed query first lets a touched
 * triangle's word stand in for its mesh's, then takes the same path.
 */
#include "qv-physics/filter.hpp"

#include "qv-base/fatal.hpp"

namespace qv_physics {
namespace {

constexpr std::uint32_t system_id(std::uint32_t word) {
    return word >> 5 & 31u;
}
constexpr std::uint32_t ignored_system_id(std::uint32_t word) {
    return word >> 10 & 31u;
}
constexpr std::uint32_t group(std::uint32_t word) {
    return word >> 16;
}

}  // namespace

CollisionFilter CollisionFilter::shipped() {
    CollisionFilter filter{{
        0xffffffff, 0x00000001, 0xd32b8ae5, 0x09083e01, 0xa0000051, 0x00030085, 0x810b3295, 0x100a02e5,  // 0 to 7
        0x00080201, 0x37e3c3cd, 0x16208009, 0x1720800d, 0x04000049, 0x04000049, 0x010a0201, 0x132b8e05,  // 8 to 15
        0x81088265, 0x33e8c2e5, 0x00000001, 0x37e3c1cd, 0x00000001, 0x132a8e05, 0x890a0201, 0x010a0201,  // 16 to 23
        0x37ebca4d, 0x132a8e05, 0x11083e01, 0x20400009, 0x172a8e85, 0x090a0211, 0x00000005, 0x00410055,  // 24 to 31
    }};
    // The game's own table lets cars drive through each other. Through a level's loose things, too: nobody sees those.
    filter.enable_pair(layer::car, layer::car);
    return filter;
}

// Both layers must be below 32, as they index the masks and shift a 32-bit one. Both rows are
// written because a query reads only the row of its first word.
void CollisionFilter::enable_pair(std::uint32_t a, std::uint32_t b) {
    qv_base::at(masks, a, "layer");
    qv_base::at(masks, b, "layer");
    masks[a] |= 1u << b;
    masks[b] |= 1u << a;
}

void CollisionFilter::disable_pair(std::uint32_t a, std::uint32_t b) {
    qv_base::at(masks, a, "layer");
    qv_base::at(masks, b, "layer");
    masks[a] &= ~(1u << b);
    masks[b] &= ~(1u << a);
}

bool CollisionFilter::is_collision_enabled(std::uint32_t a, std::uint32_t b) const {
    if (group(a) == 0 || group(a) != group(b)) return masks[layer_of(a)] >> layer_of(b) & 1u;
    // One side ignoring the other is enough to part them. Zero ids count too: 0x00070000 against
    // itself gives false.
    return ignored_system_id(b) != system_id(a) && ignored_system_id(a) != system_id(b);
}

bool CollisionFilter::is_collision_enabled_keyed(std::uint32_t a, const Shape& shape_a, std::uint32_t key_a,
                                                 std::uint32_t b, const Shape& shape_b, std::uint32_t key_b) const {
    return is_collision_enabled(word_at(a, shape_a, key_a), word_at(b, shape_b, key_b));
}

std::uint32_t CollisionFilter::word_at(std::uint32_t word, const Shape& shape, std::uint32_t key) {
    // The whole word must match, so one with group or system bits set stands for itself.
    if (word != mesh_decides) return word;
    const auto* mesh = std::get_if<SharedMesh>(&shape.form);
    // A key without a triangle word, or a shape that is no mesh, keeps the body's word.
    return mesh && key < (*mesh)->tri_filter.size() ? (*mesh)->tri_filter[key] : word;
}

}  // namespace qv_physics
