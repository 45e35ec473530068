/*
 * Adapts the general parameter reader to the AI's tuning texts and cuts their group paths into
 * pieces.
 */
#include "qv-ai/params.hpp"

#include <algorithm>

#include "qv-assets/params_table.hpp"
#include "qv-base/text.hpp"

namespace qv_ai::params {

std::vector<qv_assets::params::Entry> parse(std::string_view text) {
    return qv_assets::params::parse(text, qv_assets::params::Reading::AsMeant).entries;
}

std::optional<float> number(const Value& value) {
    return std::holds_alternative<bool>(value) ? std::nullopt : qv_assets::params::number(value);
}

std::vector<std::string_view> path_pieces(std::string_view group) {
    // Without any other character the search gives npos; the minimum then removes just the whole
    // text.
    group.remove_prefix(std::min(group.find_first_not_of('/'), group.size()));
    return qv_base::split(group, '/');
}

}  // namespace qv_ai::params
