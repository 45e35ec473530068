#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-vehicle/params.hpp"

namespace qv_driving {

// A car's handling text: values by group and name, kept as they are written and understood only when they are asked
// for. Groups go without the car's own folder: "Suspension/FrontAxle".
class TextParams final : public qv_vehicle::Params {
public:
    // Nothing if this is no car's handling text. Lines that cannot be understood are passed over.
    static std::optional<TextParams> parse(std::string_view text);

    // A name may begin with its place in an editor's list: "003;EngineBrakingVsSpeed". A key with such a number must
    // match it; a key without one ignores it. The first match counts.
    std::optional<std::string_view> find(std::string_view group, std::string_view key) const;

    std::optional<float> float_(std::string_view group, std::string_view key) const override;
    std::optional<std::vector<float>> array(std::string_view group, std::string_view key) const override;
    std::optional<qv_math::V3> vec3(std::string_view group, std::string_view key) const override;
    std::optional<std::array<float, qv_vehicle::surface_count>> materials(std::string_view key) const override;

private:
    using Entry = std::pair<std::string, std::string>;  // name, value
    std::map<std::string, std::vector<Entry>, std::less<>> groups_;
};

// What the texts of all car tuning have in common.
namespace params_text {

// An entry's value, out of what follows its " = ". The range that it is tuned in may stand behind: "0.5 (0, 1);".
std::string_view value_of(std::string_view text);

std::optional<float> number(std::string_view value);  // "true" is 1, "false" is 0

}  // namespace params_text

}  // namespace qv_driving
