/*
 * Turns the parsed actions of a script block into instructions of a fixed size, one for each
 * action, so that both share an index. What does not fit goes to the side tables for pushes,
 * pools, functions and texts, and the instruction keeps its place there. Branches and function
 * ends are turned from byte offsets into indices, which takes the offsets of the whole block.
 */
#include "qv-gfx-vm/code.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <variant>

namespace qv_gfx_vm {

namespace formats = qv_gfx_formats;

Code::Code(std::span<const formats::Action> actions, Names& names) {
    // All offsets are gathered before any translation, because a branch forward or a function's
    // end looks up actions that are yet to be translated.
    offsets_.reserve(actions.size());
    for (const formats::Action& action : actions) offsets_.push_back(action.offset);
    instructions.reserve(actions.size());
    for (const formats::Action& action : actions)
        instructions.push_back(translate(action, static_cast<std::uint32_t>(instructions.size()), names));
}

// The entry holds the text for as long as the block lives, which the plain pointers in FuncDef
// rely on. Equal texts get an entry each time.
std::uint32_t Code::keep(Names& names, std::string_view text) {
    texts.emplace_back(&names.intern(text));
    return static_cast<std::uint32_t>(texts.size() - 1);
}

// Numbers of every kind become doubles. Registers and constants stay indices, since what they
// stand for is settled when the push runs.
Pushed Code::translate(const formats::PushValue& value, Names& names) {
    struct Translation {
        Names& names;
        Pushed operator()(const std::string& text) const { return {{}, 0, TextRef(&names.intern(text))}; }
        Pushed operator()(float number) const { return {{}, 0, static_cast<double>(number)}; }
        Pushed operator()(formats::Null) const { return {{}, 0, Value::null()}; }
        Pushed operator()(formats::Undefined) const { return {}; }
        Pushed operator()(formats::Register from) const { return {Pushed::Kind::register_, from.number, {}}; }
        Pushed operator()(bool is) const { return {{}, 0, Value::boolean(is)}; }
        Pushed operator()(double number) const { return {{}, 0, number}; }
        Pushed operator()(std::int32_t number) const { return {{}, 0, static_cast<double>(number)}; }
        Pushed operator()(formats::Constant from) const { return {Pushed::Kind::constant, from.index, {}}; }
    };
    return std::visit(Translation{names}, value);
}

Instruction Code::translate(const formats::Action& action, std::uint32_t index, Names& names) {
    Instruction made{static_cast<Opcode>(action.code)};
    const formats::ActionData& data = action.data;
    // The body stays in the same list of instructions, right behind its definition. `end` is the
    // first index behind it, or no_target if no action begins there.
    const auto add_function = [&](FuncDef function, std::string_view name) {
        function.name = texts[keep(names, name)].get();
        function.start = index + 1;
        function.end = function_end(index, function.body_size).value_or(no_target);
        made.index = static_cast<std::uint32_t>(functions.size());
        functions.push_back(std::move(function));
    };
    // The raw offset is kept beside the resolved index: -5 is stored as 65531 and casts back to
    // -5, so jump() can still word the error for a branch that has no_target.
    const auto add_branch = [&](std::int16_t offset) {
        made.count = static_cast<std::uint16_t>(offset);
        made.index = jump(index, offset).value_or(no_target);
    };

    if (const auto* push = data.as<formats::Push>()) {
        made.index = static_cast<std::uint32_t>(pushes.size());
        made.count = static_cast<std::uint16_t>(push->values.size());  // no more than the action has bytes
        for (const formats::PushValue& value : push->values) pushes.push_back(translate(value, names));
    } else if (const auto* pool = data.as<formats::ConstantPool>()) {
        made.index = static_cast<std::uint32_t>(pools.size());
        Pool& texts_of_pool = pools.emplace_back();
        for (const std::string& text : pool->constants) texts_of_pool.emplace_back(TextRef(&names.intern(text)));
    } else if (const auto* branch = data.as<formats::If>()) {
        add_branch(branch->offset);
    } else if (const auto* leap = data.as<formats::Jump>()) {
        add_branch(leap->offset);
    } else if (const auto* store = data.as<formats::StoreRegister>()) {
        made.operand = store->number;
    } else if (const auto* function = data.as<formats::DefineFunction>()) {
        FuncDef def;
        def.body_size = function->code_size;
        for (const std::string& name : function->params) def.params.push_back({0, texts[keep(names, name)].get()});
        add_function(std::move(def), function->name);
    } else if (const auto* function2 = data.as<formats::DefineFunction2>()) {
        FuncDef def;
        def.body_size = function2->code_size;
        def.flags = function2->flags;
        def.registers = function2->register_count;
        def.is_v2 = true;
        for (const auto& [number, name] : function2->params)
            def.params.push_back({number, texts[keep(names, name)].get()});
        add_function(std::move(def), function2->name);
    } else if (const auto* request = data.as<formats::GetUrl>()) {
        // The target's text has to land right behind the URL's, at index + 1, since the
        // instruction has room for one index.
        made.index = keep(names, request->url);
        keep(names, request->target);
    } else if (const auto* label = data.as<formats::GotoLabel>()) {
        made.index = keep(names, label->label);
    } else if (const auto* frame = data.as<formats::GotoFrame>()) {
        made.count = frame->frame;
    } else if (const auto* frame2 = data.as<formats::GotoFrame2>()) {
        made.operand = frame2->flags;
        made.count = frame2->scene_bias.value_or(0);
    }
    return made;
}

std::uint32_t Code::next_offset(std::uint32_t index) const {
    return index + 1 < offsets_.size() ? offsets_[index + 1] : offsets_[index] + 1;
}

// A binary search, so the offsets must ascend. With actions at 0, 5 and 7, offset 5 gives index 1,
// while 6 stops at the 7 and gives no_target.
std::uint32_t Code::at_offset(std::int64_t offset) const {
    const auto found =
        std::ranges::lower_bound(offsets_, offset, {}, [](std::uint32_t at) { return std::int64_t{at}; });
    return found == offsets_.end() || *found != offset ? no_target
                                                       : static_cast<std::uint32_t>(found - offsets_.begin());
}

// Offsets count from the action behind the branch. With actions at 0, 5 and 10, an offset of -10
// at index 1 leads to index 0. The sum has 64 bits, so a target before the block stays negative
// and matches nothing.
std::expected<std::uint32_t, VmError> Code::jump(std::uint32_t index, std::int16_t offset) const {
    const std::int64_t target = std::int64_t{next_offset(index)} + offset;
    const std::uint32_t to = at_offset(target);
    if (to == no_target)
        return std::unexpected(
            VmError{fmt::format("jump to {:#x} is not an action boundary", static_cast<std::uint64_t>(target))});
    return to;
}

// With actions at 0, 12, 15 and 20, a definition at index 0 with a body of 8 bytes ends at 12 + 8
// = 20, which is index 3; its body is then instructions 1 and 2.
std::expected<std::uint32_t, VmError> Code::function_end(std::uint32_t index, std::uint16_t body_size) const {
    const std::uint32_t target = next_offset(index) + body_size;
    const std::uint32_t to = at_offset(target);
    if (to == no_target)
        return std::unexpected(VmError{fmt::format("function body end {:#x} is not an action boundary", target)});
    return to;
}

}  // namespace qv_gfx_vm
