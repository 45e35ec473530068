#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "qv-camera/math.hpp"
#include "qv-camera/params_text.hpp"
#include "qv-math/curve.hpp"

namespace qv_camera {

// The settings of one cinematic camera or behaviour. Its type says which keys there are and of what kind; each is 0,
// false or empty until a text sets it. To ask for a key that the type lacks is a broken invariant.
class DataRecord {
public:
    explicit DataRecord(std::string_view type);             // "LookAtBehaviorData"
    DataRecord(std::string_view type, const Group& group);  // with what fits of the group's entries; later ones win

    // False when the record has no such key, or one of another kind; then nothing changes. A number also takes whole
    // numbers, an integer keeps the low 32 bits.
    bool set(std::string_view key, const Value& value);

    float number(std::string_view key) const { return get<float>(key); }
    std::int32_t integer(std::string_view key) const { return get<std::int32_t>(key); }
    bool flag(std::string_view key) const { return get<bool>(key); }
    const std::string& text(std::string_view key) const { return get<std::string>(key); }
    const std::vector<float>& list(std::string_view key) const { return get<std::vector<float>>(key); }

    // Made of several keys: "Offset.x" and so on, "Orientation.qs" for the scalar part, "Speed_AbscissaMax" for the end
    // of a curve.
    V3 vector(std::string_view name) const;
    Quat quaternion(std::string_view name) const;
    qv_math::Curve curve(std::string_view name) const;

    std::size_t size() const { return fields_.size(); }

private:
    struct Field {
        std::string_view key;
        std::variant<float, std::int32_t, bool, std::string, std::vector<float>> value;
    };

    template <class Kind>
    const Kind& get(std::string_view key) const;

    std::vector<Field> fields_;
};

namespace data_record {

// The keys of a type, by kind, with blanks between them.
struct Type {
    std::string_view name;
    std::string_view numbers = {}, integers = {}, flags = {}, texts = {}, lists = {};
};

const Type& type(std::string_view name);  // one that does not exist is a broken invariant

}  // namespace data_record
}  // namespace qv_camera
