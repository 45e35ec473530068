#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "qv-assets/params.hpp"

// How the AI's tuning texts are read. The texts themselves are those of qv_assets::params.
namespace qv_ai::params {

using qv_assets::params::Value;

// The text's entries in their order. Lists hold decimals.
std::vector<qv_assets::params::Entry> parse(std::string_view text);

std::optional<float> number(const Value& value);  // true and false are no numbers here

// "QVAI/PerCarInfo/Roadster/Drift" in four pieces, however many "/" stand in front.
std::vector<std::string_view> path_pieces(std::string_view group);

}  // namespace qv_ai::params
