#include "qv-level/entities.hpp"

#include <algorithm>
#include <compare>

namespace qv_level::entities {

using read::Error;
using read::Result;

namespace {

constexpr std::uint64_t header_size = 32;
constexpr std::uint32_t payload_size = 64;                       // of a record, behind its name
constexpr std::uint64_t smallest_record = 1 + 4 + payload_size;  // without a name

Result<std::uint32_t> read_header(read::Reader& in) {
    const auto magic = in.bytes(4);
    if (!magic) return std::unexpected(magic.error());
    if (qv_base::text_of(*magic) != "ENTS") return std::unexpected(Error{"not an ENTS file", 0});
    const auto words = read::words<3>(in);  // the version in two, then the number of entities
    if (!words) return std::unexpected(words.error());
    if (words->at(0) != 0 || words->at(1) != 3) return std::unexpected(Error{"unsupported ENTS version", 4});

    const auto reserved = in.bytes(header_size - in.position());
    if (!reserved) return std::unexpected(reserved.error());
    if (std::ranges::any_of(*reserved, [](std::uint8_t byte) { return byte != 0; })) {
        return std::unexpected(Error{"ENTS header not zero", 16});
    }
    return words->at(2);
}

Result<Entity> read_entity(read::Reader& in) {
    auto name = in.text_until_nul();
    if (!name) return std::unexpected(name.error());
    const auto size = in.u32();
    if (!size) return std::unexpected(size.error());
    if (*size != payload_size) return std::unexpected(in.error("unexpected entity payload size"));
    const auto position = in.f32s<3>();
    if (!position) return std::unexpected(position.error());
    const auto vector = in.f32s<3>();
    if (!vector) return std::unexpected(vector.error());
    const auto matrix = in.f32s<9>();
    if (!matrix) return std::unexpected(matrix.error());
    const auto order = in.f32();
    if (!order) return std::unexpected(order.error());
    return Entity{std::move(*name), *position, *vector, *matrix, *order};
}

}  // namespace

Result<Entities> Entities::parse(std::span<const std::uint8_t> file) {
    read::Reader in(file);
    const auto count = read_header(in);
    if (!count) return std::unexpected(count.error());
    if (*count * smallest_record > in.remaining()) return std::unexpected(in.error("count exceeds data"));

    Entities result;
    result.entities.reserve(*count);
    for (std::uint32_t i = 0; i < *count; ++i) {
        auto entity = read_entity(in);
        if (!entity) return std::unexpected(entity.error());
        result.entities.push_back(std::move(*entity));
    }
    if (in.remaining() != 0) return std::unexpected(in.error("trailing bytes after the entities"));
    return result;
}

std::vector<const Entity*> Entities::start_grid() const {
    std::vector<const Entity*> grid;
    for (const Entity& entity : entities) {
        if (entity.name.starts_with("Entity_StartPosition")) grid.push_back(&entity);
    }
    // A total order even when the file holds not-a-number.
    std::ranges::stable_sort(
        grid, [](const Entity* left, const Entity* right) { return std::strong_order(left->order, right->order) < 0; });
    return grid;
}

}  // namespace qv_level::entities
