/*
 * Reads an ENTS file into a list of named places and picks the start grid from it. parse checks
 * the header, reads as many records as it announces and refuses bytes left over. Failed checks are
 * kept in the Reader, so the loop stops at the first one and the result carries it out.
 */
#include "qv-level/entities.hpp"

#include <algorithm>
#include <cmath>
#include <compare>

namespace qv_level::entities {

using read::Reader;
using read::Result;

namespace {

constexpr std::uint64_t header_size = 32;
constexpr std::uint32_t payload_size = 64;                       // of a record, behind its name
// That makes 69 bytes: the NUL of an empty name, the payload size and the payload.
constexpr std::uint64_t smallest_record = 1 + 4 + payload_size;  // without a name

// Returns the number of entities.
std::uint32_t read_header(Reader& in) {
    in.expect(qv_base::text_of(in.bytes(4)) == "ENTS", "not an ENTS file", 0);
    const auto [version, minor_version, count] = in.u32s<3>();
    in.expect(version == 0 && minor_version == 3, "unsupported ENTS version", 4);
    // The magic and three words end at byte 16, so 16 reserved bytes are left to check.
    const auto reserved = in.bytes(header_size - in.position());
    in.expect(std::ranges::all_of(reserved, [](std::uint8_t byte) { return byte == 0; }), "ENTS header not zero", 16);
    return in.count(count, smallest_record);
}

V3 read_vector(Reader& in) {
    const auto [x, y, z] = in.f32s<3>();
    return {x, y, z};
}

bool is_start(const Entity& entity) {
    return entity.name.starts_with("Entity_StartPosition");
}

bool is_in_the_world(const V3& point) {
    constexpr float farthest = 100'000;  // m
    // Comparisons with not-a-number are false, so such a coordinate counts as outside too.
    return std::abs(point.x) <= farthest && std::abs(point.y) <= farthest && std::abs(point.z) <= farthest;
}

Entity read_entity(Reader& in) {
    Entity entity;
    entity.name = in.text_until_nul();
    in.expect(in.u32() == payload_size, "unexpected entity payload size");
    // The payload is two vectors, three axes and a float: 12 + 12 + 36 + 4 = 64 bytes. Its start
    // is kept so that the error below can point there.
    const std::uint64_t start = in.position();
    entity.position = read_vector(in);
    entity.vector = read_vector(in);
    for (V3& axis : entity.matrix) axis = read_vector(in);
    entity.order = in.f32();
    // The car would race where nobody ever sees it.
    in.expect(
        !is_start(entity) || (is_in_the_world(entity.position) && std::ranges::all_of(entity.matrix, is_in_the_world)),
        "start position out of the world", start);
    return entity;
}

}  // namespace

Result<Entities> Entities::parse(std::span<const std::uint8_t> file) {
    Reader in(file);
    Entities result;
    for (std::uint32_t left = read_header(in); left > 0 && in.ok(); --left) result.entities.push_back(read_entity(in));
    in.expect(in.remaining() == 0, "trailing bytes after the entities");
    return in.result(std::move(result));
}

// Places of equal order stay in file order: orders 2, 1, 1 give the two 1s as they lie in the
// file, then the 2.
std::vector<const Entity*> Entities::start_grid() const {
    std::vector<const Entity*> grid;
    for (const Entity& entity : entities) {
        if (is_start(entity)) grid.push_back(&entity);
    }
    // A total order even when the file holds not-a-number.
    std::ranges::stable_sort(
        grid, [](const Entity* left, const Entity* right) { return std::strong_order(left->order, right->order) < 0; });
    return grid;
}

}  // namespace qv_level::entities
