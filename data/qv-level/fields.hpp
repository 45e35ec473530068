#pragma once

#include <span>
#include <type_traits>
#include <variant>

#include "qv-level/xml.hpp"

// Records of the XML files are read by table: each line names an attribute and the member that it fills.
namespace qv_level::xml {

template <typename Record>
struct Field {
    std::string_view name;  // of the attribute, or of the child element for a matrix

    // The member's type says how the text is read, by the accessors of Node.
    std::variant<std::string Record::*, bool Record::*, std::int32_t Record::*, std::uint32_t Record::*,
                 float Record::*, std::optional<std::int32_t> Record::*, qv_math::M4 Record::*>
        member;

    // The error when there is no such value. Without one the member keeps what it held.
    std::string_view missing = {};
};

template <typename T>
std::optional<T> value_of(const Node& node, std::string_view name) {
    if constexpr (std::is_same_v<T, std::string>) {
        const std::string* text = node.attr(name);
        return text ? std::optional(*text) : std::nullopt;
    } else if constexpr (std::is_same_v<T, bool>) {
        return node.bool_(name);
    } else if constexpr (std::is_same_v<T, std::uint32_t>) {
        return node.u32(name);
    } else if constexpr (std::is_same_v<T, float>) {
        return node.f32(name);
    } else if constexpr (std::is_same_v<T, qv_math::M4>) {
        const Node* matrix = node.child(name);
        return matrix ? matrix->matrix4x3() : std::nullopt;
    } else {
        return node.i32(name);
    }
}

// Fills the record in the order of the table. The first missing value ends it.
template <typename Record>
read::Result<void> read_fields(const Node& node, std::type_identity_t<std::span<const Field<Record>>> fields,
                               Record& record) {
    for (const Field<Record>& field : fields) {
        const bool found = std::visit(
            [&]<typename T>(T Record::*member) {
                auto value = value_of<T>(node, field.name);
                if (value) record.*member = std::move(*value);
                return value.has_value();
            },
            field.member);
        if (!found && !field.missing.empty()) return std::unexpected(read::Error{field.missing, 0});
    }
    return {};
}

// For elements that are nothing but their fields.
template <typename Record>
read::Result<Record> read_record(const Node& node, std::span<const Field<Record>> fields) {
    Record record;
    if (const auto read = read_fields(node, fields, record); !read) return std::unexpected(read.error());
    return record;
}

// Reads each child element of this name into a record.
template <typename Record, typename Read>
read::Result<std::vector<Record>> read_children(const Node& parent, std::string_view name, Read read_record) {
    std::vector<Record> records;
    for (const Node& child : parent.children) {
        if (child.name != name) continue;
        auto record = read_record(child);
        if (!record) return std::unexpected(record.error());
        records.push_back(std::move(*record));
    }
    return records;
}

// The same with the root of a file.
template <typename Record, typename Read>
read::Result<std::vector<Record>> read_list(std::span<const std::uint8_t> file, std::string_view name,
                                            Read read_record) {
    const auto root = parse(file);
    if (!root) return std::unexpected(root.error());
    return read_children<Record>(*root, name, read_record);
}

}  // namespace qv_level::xml
