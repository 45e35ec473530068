/*
 * Gathers statistics on the scripts of movies. A file is split into its blocks of actions, each
 * action is counted by its code, and some kinds add details of what they carry. Nothing is reset
 * in between, so totals grow over all files added, and the list of unused opcodes speaks for all
 * of them together.
 */
#include "qv-gfx-formats/coverage.hpp"

#include <algorithm>
#include <array>

namespace qv_gfx_formats {
namespace {

// In the order of PushValue's kinds.
constexpr std::array<std::string_view, std::variant_size_v<PushValue>> push_type_names = {
    "string", "float", "null", "undefined", "register", "bool", "double", "int", "constant"};

}  // namespace

void Coverage::add(const GfxFile& file) {
    for (const auto& [kind, block] : file.action_blocks()) {
        ++blocks;
        for (const Action& action : block) add(action);
    }
}

void Coverage::add(const Action& action) {
    ++actions;
    ++opcodes[action.code];
    if (const auto* request = action.data.as<GetUrl>()) {
        // "FSCommand:PlaySound" is counted as "PlaySound"; an address without the prefix is
        // counted whole.
        std::string_view command = request->url;
        constexpr std::string_view prefix = "FSCommand:";
        if (command.starts_with(prefix)) command.remove_prefix(prefix.size());
        ++commands[std::string(command)];
        if (command == "PlaySound") sounds.insert(request->target);
    } else if (const auto* pool = action.data.as<ConstantPool>()) {
        ++constant_pools;
        largest_pool = std::max<std::uint64_t>(largest_pool, pool->constants.size());
        constants.insert(pool->constants.begin(), pool->constants.end());
    } else if (const auto* function = action.data.as<DefineFunction>()) {
        add_function(function->name);
    } else if (const auto* function2 = action.data.as<DefineFunction2>()) {
        add_function(function2->name);
    } else if (const auto* push = action.data.as<Push>()) {
        for (const PushValue& value : push->values) {
            // The variant's index picks the name, so a new kind of value needs its name at the
            // same place in the table. A missing one at the end would still compile and count
            // under an empty name.
            ++push_types[push_type_names[value.index()]];
            if (const auto* text = std::get_if<std::string>(&value)) pushed_strings.insert(*text);
        }
    }
}

void Coverage::add_function(const std::string& name) {
    if (name.empty())
        ++anonymous_functions;
    else
        ++functions[name];
}

std::vector<std::string_view> Coverage::unused_opcodes() const {
    std::vector<std::string_view> unused;
    // An int, because a std::uint8_t would wrap to 0 after 255 and the loop would not end. Codes
    // without a mnemonic are passed over.
    for (int opcode = 1; opcode < 256; ++opcode) {
        const auto name = action::mnemonic(static_cast<std::uint8_t>(opcode));
        if (name && !opcodes.contains(static_cast<std::uint8_t>(opcode))) unused.push_back(*name);
    }
    return unused;
}

}  // namespace qv_gfx_formats
