/*
 * Builds a camera's record from its type's key list and reads it back by key. The constructor lays
 * out one field per key, and the kind of zero put there stays the field's kind for good. set
 * changes a value but never its kind, and get asks for exactly that kind. The vector, quaternion
 * and curve readers only join key names and go through get.
 */
#include "qv-camera/data_record.hpp"

#include <algorithm>

#include "qv-base/fatal.hpp"
#include "qv-base/text.hpp"

namespace qv_camera {

// Keys are stored as views, so the text they point at must outlive the record.
DataRecord::DataRecord(std::string_view type_name) {
    const data_record::Type& type = data_record::type(type_name);
    const auto add = [&](std::string_view keys, const auto& zero) {
        for (const std::string_view key : qv_base::words(keys)) fields_.push_back({key, zero});
    };
    add(type.numbers, 0.0f);
    add(type.integers, std::int32_t{0});
    add(type.flags, false);
    add(type.texts, std::string());
    add(type.lists, std::vector<float>());
}

// Every field must exist before set runs, hence the delegation; entries that set refuses are
// skipped without a word.
DataRecord::DataRecord(std::string_view type, const Group& group) : DataRecord(type) {
    for (const auto& [key, value] : group.entries) set(key, value);
}

bool DataRecord::set(std::string_view key, const Value& value) {
    const auto field = std::ranges::find(fields_, key, &Field::key);
    if (field == fields_.end()) return false;
    // The field's kind decides the conversion, not the value's: 4294967297 put into an integer
    // field becomes 1.
    const auto take = [&]<class Kind>(Kind& place) {
        if constexpr (std::is_same_v<Kind, float>) {
            const auto number = params_text::number(value);
            place = number.value_or(place);
            return number.has_value();
        } else if constexpr (std::is_same_v<Kind, std::int32_t>) {
            const auto* whole = std::get_if<std::int64_t>(&value);
            if (whole) place = static_cast<std::int32_t>(*whole);
            return whole != nullptr;
        } else {
            const auto* same = std::get_if<Kind>(&value);
            if (same) place = *same;
            return same != nullptr;
        }
    };
    return std::visit(take, field->value);
}

// Defined here rather than in the header, so each kind a record can hold needs its own
// instantiation below.
template <class Kind>
const Kind& DataRecord::get(std::string_view key) const {
    const auto field = std::ranges::find(fields_, key, &Field::key);
    const Kind* value = field == fields_.end() ? nullptr : std::get_if<Kind>(&field->value);
    if (!value) qv_base::fatal("a camera's data has no such key: " + std::string(key));
    return *value;
}
template const float& DataRecord::get(std::string_view) const;
template const std::int32_t& DataRecord::get(std::string_view) const;
template const bool& DataRecord::get(std::string_view) const;
template const std::string& DataRecord::get(std::string_view) const;
template const std::vector<float>& DataRecord::get(std::string_view) const;

V3 DataRecord::vector(std::string_view name) const {
    const std::string begin(name);
    return {number(begin + ".x"), number(begin + ".y"), number(begin + ".z")};
}

Quat DataRecord::quaternion(std::string_view name) const {
    const std::string begin(name);
    return {number(begin + ".qx"), number(begin + ".qy"), number(begin + ".qz"), number(begin + ".qs")};
}

// `name` itself must be a list key; the matching _NumValues key is not consulted.
qv_math::Curve DataRecord::curve(std::string_view name) const {
    const std::string begin(name);
    return {list(name), number(begin + "_AbscissaMax"), number(begin + "_OrdinateScale")};
}

}  // namespace qv_camera
