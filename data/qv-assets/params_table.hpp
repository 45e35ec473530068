#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-assets/params.hpp"

namespace qv_assets::params {

// A parameter text whose values are looked up by group and name.
//
// A group is named by its whole path without the first "/", as Entry::dir is: "Vehicles/Config/Brake". `root` is what
// all groups of interest begin with; it is cut off, and the groups outside it are left out.
//
// A name may begin with its place in an editor's list: "003;EngineBrakingVsSpeed". A key with such a prefix must match
// it; a key without one ignores it. The first match counts.
class Table {
public:
    Table() = default;
    explicit Table(Params params, std::string_view root = {});
    explicit Table(std::string_view text, std::string_view root = {}) : Table(parse(text, Reading::AsMeant), root) {}

    const Entry* find(std::string_view group, std::string_view key) const;  // null when there is none

    // Nothing when the entry is missing or of another kind.
    std::optional<float> number(std::string_view group, std::string_view key) const;  // "true" is 1, "false" is 0
    std::optional<bool> boolean(std::string_view group, std::string_view key) const;
    std::optional<std::string_view> text(std::string_view group, std::string_view key) const;
    std::optional<std::vector<float>> numbers(std::string_view group, std::string_view key) const;  // a list in "[]"

    bool has_group(std::string_view group) const { return groups_.contains(group); }
    std::vector<std::string_view> groups() const;                     // sorted
    const std::vector<Entry>& entries(std::string_view group) const;  // in file order; empty for an unknown group

private:
    std::map<std::string, std::vector<Entry>, std::less<>> groups_;
};

// What a value means as a number or a list of them.
std::optional<float> number(const Value& value);
std::optional<std::vector<float>> numbers(const Value& value);

}  // namespace qv_assets::params
