/*
 * Turns a level's XML into a list of named transforms. parse finds the Instances element under the
 * root and has read_instance build an entry from each InstanceData element, then holds the number
 * of entries against the one the list declares. An error at any stage is returned in place of the
 * list.
 */
#include "qv-level/tl.hpp"

#include "qv-level/fields.hpp"

namespace qv_level::tl {

using read::Error;
using read::Result;
using xml::Node;

namespace {

// From attributes Matrix00 to Matrix32, named by row and column.
std::optional<qv_math::M4> read_matrix(const Node& node) {
    qv_math::M4 matrix;
    for (std::size_t row = 0; row < 4; ++row) {
        // The column is a character, so row 2 and column '1' give "Matrix21".
        const auto element = [&](char column) { return node.f32("Matrix" + std::to_string(row) + column); };
        const auto x = element('0'), y = element('1'), z = element('2');
        if (!x || !y || !z) return std::nullopt;
        // The file has three columns for each row; w keeps what a default matrix holds.
        matrix.rows[row] = {*x, *y, *z, matrix.rows[row].w};
    }
    return matrix;
}

Result<Instance> read_instance(const Node& node) {
    const Node* transform = node.child("InstanceData_Transform");
    if (!transform) return std::unexpected(Error{"no transform", 0});
    const auto matrix = read_matrix(*transform);
    if (!matrix) return std::unexpected(Error{"missing matrix element", 0});
    const std::string* name = node.attr("InstanceData_Name");
    // A missing name becomes an empty one, while a missing transform or matrix element is an
    // error.
    return Instance{.name = name ? *name : "", .transform = *matrix};
}

}  // namespace

Result<std::vector<Instance>> parse(std::span<const std::uint8_t> file) {
    const auto root = xml::parse(file);
    if (!root) return std::unexpected(root.error());
    const Node* list = root->child("Instances");
    if (!list) return std::unexpected(Error{"no Instances element", 0});
    auto instances = xml::read_children<Instance>(*list, "InstanceData", read_instance);
    // An absent or unreadable count is an empty optional, which equals no size, so it is rejected
    // like a wrong one. The test of instances comes first so that an earlier error passes through
    // unchanged.
    if (instances && list->u32("Instances_NumberInstances") != instances->size()) {
        return std::unexpected(Error{"instance count differs from the header", 0});
    }
    return instances;
}

}  // namespace qv_level::tl
