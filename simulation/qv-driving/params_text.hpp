/*
 * Offers a car's handling text through the interface by which the vehicle code asks for its
 * parameters. The text is parsed once into a table, and each lookup by group and key is answered
 * from that table.
 */
#pragma once

#include <array>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-assets/params_table.hpp"
#include "qv-vehicle/params.hpp"

namespace qv_driving {

// A car's handling text. Groups go without the car's own folder: "Suspension/FrontAxle".
class TextParams final : public qv_vehicle::Params {
public:
    // Nothing if this is no car's handling text.
    static std::optional<TextParams> parse(std::string_view text);

    // Gives the entry itself, for callers that need more than its number; it is no part of the
    // overridden interface.
    const qv_assets::params::Entry* find(std::string_view group, std::string_view key) const {
        return table_.find(group, key);
    }

    std::optional<float> float_(std::string_view group, std::string_view key) const override {
        return table_.number(group, key);
    }
    std::optional<std::vector<float>> array(std::string_view group, std::string_view key) const override {
        return table_.numbers(group, key);
    }
    std::optional<qv_math::V3> vec3(std::string_view group, std::string_view key) const override;
    std::optional<std::array<float, qv_vehicle::surface_count>> materials(std::string_view key) const override;

private:
    // Private, so that a table gets in here by way of parse, which has shortened its groups.
    explicit TextParams(qv_assets::params::Table table) : table_(std::move(table)) {}

    qv_assets::params::Table table_;
};

}  // namespace qv_driving
