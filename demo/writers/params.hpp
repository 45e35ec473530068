#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "writers/bytes.hpp"

namespace demo {

// A curve through evenly spaced samples from 0 to `x_max`. In the text it is three entries: the samples under the
// entry's own name, and name_<x_label>Max and name_<y_label>Scale beside it.
struct ParameterCurve {
    std::string x_label;
    std::string y_label;
    std::vector<double> samples;
    double x_max = 1;
    double y_scale = 1;
};

// 5 is written as "5" and 5.0 as "5.0": some readers tell whole numbers from others.
using ParameterValue =
    std::variant<bool, int, double, std::string, std::vector<int>, std::vector<double>, ParameterCurve>;

struct ParameterRange {
    double minimum;
    double maximum;
};

struct ParameterEntry {
    std::string name;
    ParameterValue value;
    std::optional<ParameterRange> range = {};
};

struct ParameterGroup {
    std::string path;  // below the text's directory: "Chassis" is "/Vehicles/Config/Chassis"
    std::vector<ParameterEntry> entries;
};

namespace params {

// A `.params` text: its directory, such as "/Vehicles/Config", then group after group.
//   params::write("/Race", {{"Rules", {{"Laps", 3}, {"Grip", 0.5}, {"Name", "Short cut"}}}})
Bytes write(std::string_view directory, const std::vector<ParameterGroup>& groups);

}  // namespace params
}  // namespace demo
