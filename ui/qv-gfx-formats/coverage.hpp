#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "qv-gfx-formats/file.hpp"

namespace qv_gfx_formats {

// What the scripts of a set of movies use: to see at a glance what a game's movies ask of the machine.
struct Coverage {
    std::uint64_t blocks = 0;
    std::uint64_t actions = 0;
    std::map<std::uint8_t, std::uint64_t> opcodes;
    std::map<std::string_view, std::uint64_t> push_types;
    std::uint64_t constant_pools = 0;
    std::uint64_t largest_pool = 0;
    std::set<std::string> constants;
    std::set<std::string> pushed_strings;
    std::map<std::string, std::uint64_t> functions;
    std::uint64_t anonymous_functions = 0;
    std::map<std::string, std::uint64_t> commands;  // that the game is asked for
    std::set<std::string> sounds;

    void add(const GfxFile& file);
    std::vector<std::string_view> unused_opcodes() const;  // names of those that never occurred, End left out

private:
    void add(const Action& action);
    void add_function(const std::string& name);
};

}  // namespace qv_gfx_formats
