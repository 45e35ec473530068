/*
 * Compiles a script into SWF action bytecode for a stack machine, in one pass over the parsed
 * tree. `statement` walks the tree and leaves the stack as it found it, while `expression` leaves
 * its value on top. Lengths that are not known yet are written as 0 and patched when the code they
 * cover is there. Texts gather in `constants_` meanwhile, so `block` can write their pool only at
 * the end. Adjacent values share one push action, which has to be closed at each place where a
 * jump may land.
 */
#include "writers/script.hpp"

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "writers/script_source.hpp"

namespace demo {
namespace {

using script_source::fail;
using script_source::Kind;
using script_source::Node;

// Actions from 0x80 up are followed by the length of their operands in two bytes; those below
// stand alone.
enum Action : std::uint8_t {
    action_end = 0x00,
    action_play = 0x06,
    action_stop = 0x07,
    subtract = 0x0B,
    multiply = 0x0C,
    divide = 0x0D,
    negate = 0x12,
    pop = 0x17,
    get_variable = 0x1C,
    set_variable = 0x1D,
    trace = 0x26,
    define_local = 0x3C,
    call_function = 0x3D,
    return_value = 0x3E,
    modulo = 0x3F,
    new_object = 0x40,
    declare_local = 0x41,
    init_array = 0x42,
    init_object = 0x43,
    type_of = 0x44,
    add = 0x47,
    less = 0x48,
    equals = 0x49,
    duplicate = 0x4C,
    get_member = 0x4E,
    set_member = 0x4F,
    increment = 0x50,
    decrement = 0x51,
    call_method = 0x52,
    new_method = 0x53,
    instance_of = 0x54,
    bit_and = 0x60,
    bit_or = 0x61,
    bit_xor = 0x62,
    shift_left = 0x63,
    shift_right = 0x64,
    shift_right_unsigned = 0x65,
    strict_equals = 0x66,
    greater = 0x67,
    extends = 0x69,
    store_register = 0x87,
    constant_pool = 0x88,
    define_function2 = 0x8E,
    push = 0x96,
    jump = 0x99,
    define_function = 0x9B,
    branch_if = 0x9D,
};

struct Operation {
    std::string_view sign;
    std::vector<Action> actions;
};
// Comparisons without an action of their own use the opposite one and negate it: a <= b becomes
// not a > b. Compound assignments take only the first action of a row, so a sign used that way
// needs just one.
const std::vector<Operation> operations = {
    {">>>", {shift_right_unsigned}},
    {"===", {strict_equals}},
    {"!==", {strict_equals, negate}},
    {"<<", {shift_left}},
    {">>", {shift_right}},
    {"<=", {greater, negate}},
    {">=", {less, negate}},
    {"==", {equals}},
    {"!=", {equals, negate}},
    {"instanceof", {instance_of}},
    {"<", {less}},
    {">", {greater}},
    {"+", {add}},
    {"-", {subtract}},
    {"*", {multiply}},
    {"/", {divide}},
    {"%", {modulo}},
    {"&", {bit_and}},
    {"^", {bit_xor}},
    {"|", {bit_or}},
};

// Looks at the node itself and at everything below it, inner functions included. Without a text,
// the kind alone decides.
bool mentions(const Node& node, Kind kind, std::string_view text = {}) {
    if (node.kind == kind && (text.empty() || node.text == text)) return true;
    return std::ranges::any_of(node.parts, [&](const Node& part) { return mentions(part, kind, text); });
}

// Register 0 passes values on, 1 holds "this", the others a function's parameters and variables.
using Registers = std::map<std::string, std::uint8_t, std::less<>>;

class Writer {
public:
    Bytes block(const Node& program) {
        // Has to come first, as it fills the constants that the pool is made of.
        statement(program);
        ByteBuilder pool;
        pool.u16(size16(constants_.size()));
        for (const std::string& text : constants_) pool.nul_text(text);
        ByteBuilder all;
        if (!constants_.empty()) all.u8(constant_pool).u16(size16(pool.size())).append(pool.bytes);
        return all.append(code_.bytes).u8(action_end).bytes;  // jumps are relative, so the pool may go in front
    }

private:
    static std::uint16_t size16(std::size_t size) {
        if (size > 0xFFFF) fail("too long for one block");
        return static_cast<std::uint16_t>(size);
    }
    // The low byte goes first. Higher bits than 16 would be lost, so callers check the value with
    // `size16`.
    void patch(std::size_t at, std::size_t value) {
        code_.bytes[at] = static_cast<std::uint8_t>(value);
        code_.bytes[at + 1] = static_cast<std::uint8_t>(value >> 8);
    }

    // Any other action ends the open push, or later values would slip in ahead of it.
    void act(Action action) { open_push_.reset(), code_.u8(action); }
    void act(Action action, std::uint8_t operand) { act(action), code_.u16(1).u8(operand); }

    // Values pushed one after the other share one action.
    template <typename Payload>
    void value(std::uint8_t type, Payload payload) {
        // The action starts with 3 bytes, its code and a length, which do not count towards that
        // length. It is patched after each value: a register (2 bytes with its type) and a count
        // (5 bytes) give 7.
        if (!open_push_) open_push_ = code_.size(), code_.u8(push).u16(0);
        payload(code_.u8(type));
        patch(*open_push_ + 1, size16(code_.size() - *open_push_ - 3));
    }
    void push_plain(std::uint8_t type) {
        value(type, [](ByteBuilder&) {});
    }
    void push_register(std::uint8_t number) {
        value(4, [&](ByteBuilder& to) { to.u8(number); });
    }
    void push_count(std::size_t count) {
        value(7, [&](ByteBuilder& to) { to.u32(static_cast<std::uint32_t>(count)); });
    }
    void push_text(const std::string& text) {
        const auto found = std::ranges::find(constants_, text);
        // Taken before the text is added, since adding may invalidate the iterator. For a new text
        // it is the old size, which is just the place the text then gets. Equal texts share one
        // entry.
        const std::size_t index = static_cast<std::size_t>(found - constants_.begin());
        if (found == constants_.end()) constants_.push_back(text);
        // Index 255 still fits the short form; 256 needs the one with two bytes.
        if (index < 256)
            value(8, [&](ByteBuilder& to) { to.u8(static_cast<std::uint8_t>(index)); });
        else
            value(9, [&](ByteBuilder& to) { to.u16(size16(index)); });
    }

    // A jump over what is written between here and `land`.
    std::size_t leave(Action action) { return act(action), code_.u16(2).u16(0), code_.size(); }
    // `from` is the end of the jump action, from where distances count, and the distance lies in
    // the two bytes before it. The push is closed because a value added to it would be skipped by
    // whoever jumps here.
    void land(std::size_t from) { open_push_.reset(), patch(from - 2, size16(code_.size() - from)); }

    void statement(const Node& node) {
        switch (node.kind) {
            case Kind::nothing:
                return;
            case Kind::block:
                for (const Node& each : node.parts) statement(each);
                return;
            case Kind::variable:
                return variable(node);
            case Kind::function:
                return function(node);  // one with a name leaves nothing on the stack
            case Kind::branch: {
                // The jump is taken when the value is true, so the condition is negated to skip
                // the first branch when it fails.
                expression(node.parts[0]), act(negate);
                const std::size_t otherwise = leave(branch_if);
                statement(node.parts[1]);
                if (node.parts.size() == 2) return land(otherwise);
                const std::size_t done = leave(jump);
                // Lands behind the jump that ends the first branch, so only a failed condition
                // gets to the second.
                land(otherwise), statement(node.parts[2]);
                return land(done);
            }
            case Kind::loop: {
                // Without this, the first value of the condition could join a push from before
                // `start`, and later rounds would miss it.
                open_push_.reset();
                const std::size_t start = code_.size();
                expression(node.parts[0]), act(negate);
                const std::size_t done = leave(branch_if);
                // The body, then the step that follows it in each round.
                statement(node.parts[1]), statement(node.parts[2]);
                // A jump back is a negative distance from the end of this action, hence the 2 for
                // the distance itself. With `start` at 10 and the action ending at 40 it is -30,
                // written as 0xFFE2.
                act(jump), code_.u16(2).u16(static_cast<std::uint16_t>(start - code_.size() - 2));
                return land(done);
            }
            case Kind::give_back:
                return expression(node.parts[0]), act(return_value);
            case Kind::assign:
                return assign(node, false);
            default:
                break;
        }
        const auto calls = [&](std::string_view name) {
            return node.kind == Kind::call && node.parts[0].kind == Kind::name && node.parts[0].text == name;
        };
        // These have actions of their own, but only with the right number of arguments; the callee
        // counts as the first part. Otherwise they are ordinary calls.
        if (calls("play") && node.parts.size() == 1) return act(action_play);
        if (calls("stop") && node.parts.size() == 1) return act(action_stop);
        if (calls("trace") && node.parts.size() == 2) return expression(node.parts[1]), act(trace);
        expression(node);
        // The unused value must go, or a loop would pile up one more each round. `extends` leaves
        // none.
        if (node.text != "extends") act(pop);
    }

    void variable(const Node& node) {
        if (registers_) {
            // Takes the next free register: with "this" and two parameters present, the variable
            // gets 4. A name declared twice keeps its first register.
            registers_->emplace(node.text, static_cast<std::uint8_t>(registers_->size() + 1));
            if (!node.parts.empty()) assign({Kind::assign, "", 0, {{Kind::name, node.text}, node.parts[0]}}, false);
            return;
        }
        // The name must lie below the value, in the order that the define action takes them.
        push_text(node.text);
        if (node.parts.empty()) return act(declare_local);
        expression(node.parts[0]), act(define_local);
    }

    void expression(const Node& node) {
        const auto part = [&](std::size_t index) -> const Node& { return node.parts[index]; };
        switch (node.kind) {
            case Kind::number:
                // Whole numbers that fit 32 bits take the short integer form, others the 8 bytes
                // of a double: 3 goes the first way, 0.5 the second.
                if (node.number == static_cast<std::int32_t>(node.number))
                    return push_count(static_cast<std::uint32_t>(static_cast<std::int32_t>(node.number)));
                return value(6, [&](ByteBuilder& to) { to.f64(node.number); });
            case Kind::text:
                return push_text(node.text);
            case Kind::boolean:
                return value(5, [&](ByteBuilder& to) { to.u8(node.number != 0); });
            case Kind::null:
                return push_plain(2);
            case Kind::undefined:
                return push_plain(3);
            case Kind::name:
                // A register wins over a variable of the same name, and needs no lookup at run
                // time.
                if (const auto number = register_of(node)) return push_register(*number);
                return push_text(node.text), act(get_variable);
            case Kind::member:
                return expression(part(0)), expression(part(1)), act(get_member);
            case Kind::call:
                return call(node);
            case Kind::construct:
                arguments(node);
                // A plain name is constructed by its text; anything else must have an object and a
                // member name as its parts, or `at` throws.
                if (part(0).kind == Kind::name) return push_text(part(0).text), act(new_object);
                return expression(part(0).parts.at(0)), expression(part(0).parts.at(1)), act(new_method);
            case Kind::array:
                // From last to first, so that the first element lies right under the count, where
                // the action begins to take them.
                for (std::size_t i = node.parts.size(); i-- > 0;) expression(part(i));
                return push_count(node.parts.size()), act(init_array);
            case Kind::object:
                for (const Node& each : node.parts) expression(each);
                // Names and values take turns in the parts, so there are half as many pairs.
                return push_count(node.parts.size() / 2), act(init_object);
            case Kind::function:
                return function(node);
            case Kind::unary:
                // There is no action for these two: -x is written as 0 - x, and ~x as x ^
                // 0xFFFFFFFF. The 0 has to lie below the operand, whereas the order does not
                // matter for the mask.
                if (node.text == "-") push_count(0);
                expression(part(0));
                if (node.text == "~") push_count(0xFFFFFFFF);
                return act(node.text == "!"   ? negate
                           : node.text == "~" ? bit_xor
                           : node.text == "-" ? subtract
                                              : type_of);
            case Kind::binary:
                return binary(node);
            case Kind::choice: {
                // The condition is not negated here, so the value for "no" is written first and
                // the jump leads to the one for "yes".
                expression(part(0));
                const std::size_t yes = leave(branch_if);
                expression(part(2));
                const std::size_t done = leave(jump);
                land(yes), expression(part(1));
                return land(done);
            }
            case Kind::assign:
                return assign(node, true);
            default:
                fail("not a value: " + node.text);
        }
    }
    void binary(const Node& node) {
        expression(node.parts[0]);
        if (node.text == "&&" || node.text == "||") {  // the right side counts only when the left has not decided
            // The test uses up the copy, and the left value stays as the result if it decides. In
            // 0 && b the negated 0 is true, so the jump leaves 0 on the stack; otherwise the left
            // value is dropped for the right one.
            act(duplicate);
            if (node.text == "&&") act(negate);
            const std::size_t decided = leave(branch_if);
            act(pop), expression(node.parts[1]);
            return land(decided);
        }
        expression(node.parts[1]);
        if (node.text == "extends") return act(extends);
        for (const Action action : std::ranges::find(operations, node.text, &Operation::sign)->actions) act(action);
    }
    // The last argument lies lowest.
    void arguments(const Node& node) {
        // Part 0 is the callee and is left out. f(a, b) pushes b, then a, then the count 2.
        for (std::size_t i = node.parts.size(); i-- > 1;) expression(node.parts[i]);
        push_count(node.parts.size() - 1);
    }
    void call(const Node& node) {
        const Node& callee = node.parts[0];
        arguments(node);
        if (callee.kind == Kind::member)
            return expression(callee.parts[0]), expression(callee.parts[1]), act(call_method);
        // A call by name looks for a variable, so it cannot find a function that is held in a
        // register; that one is called as a value, as is "super".
        if (callee.kind == Kind::name && callee.text != "super" && !register_of(callee))
            return push_text(callee.text), act(call_function);
        expression(callee), push_plain(3), act(call_method);  // a value itself: a method without a name
    }

    // =, +=, ++ and the like. Where the new value is wanted, it goes through register 0.
    void assign(const Node& node, bool wanted) {
        const Node& place = node.parts[0];
        const auto number = register_of(place);
        // The target goes on the stack before the value, as the set actions expect. A register
        // needs nothing there, since its number is part of the action.
        if (place.kind == Kind::name && !number)
            push_text(place.text);
        else if (place.kind == Kind::member)
            expression(place.parts[0]), expression(place.parts[1]);
        else if (!number)
            fail("cannot assign to this");

        // Compound forms read the old value first. ++ and -- have no second part and work on that
        // value alone.
        if (!node.text.empty()) expression(place);
        if (node.parts.size() == 2) expression(node.parts[1]);
        if (node.text == "++")
            act(increment);
        else if (node.text == "--")
            act(decrement);
        else if (!node.text.empty())
            act(std::ranges::find(operations, node.text, &Operation::sign)->actions[0]);

        if (number) {
            // Storing in a register leaves the value on the stack, so it must be dropped when
            // nobody wants it.
            act(store_register, *number);
            if (!wanted) act(pop);
        } else {
            // The set actions do use up the value, so a copy is kept in register 0 and pushed
            // again afterwards.
            if (wanted) act(store_register, 0);
            act(place.kind == Kind::member ? set_member : set_variable);
            if (wanted) push_register(0);
        }
        const bool gives_old_value = node.number != 0;
        // The old value is won back by undoing the step: x++ with x at 5 stores 6 and gives 6 - 1
        // = 5.
        if (wanted && gives_old_value) act(node.text == "++" ? decrement : increment);
    }
    // Empty at the top level and in functions without registers, which makes callers use names
    // instead.
    std::optional<std::uint8_t> register_of(const Node& node) const {
        if (node.kind != Kind::name || !registers_) return std::nullopt;
        const auto found = registers_->find(node.text);
        return found == registers_->end() ? std::nullopt : std::optional(found->second);
    }

    // Inner functions see the names of the outer one, but not its registers.
    void function(const Node& node) {
        const Node& body = node.parts[0];
        // A function with another inside keeps its variables by name, because the inner one could
        // not reach its registers.
        const bool in_registers = !mentions(body, Kind::function);
        Registers registers{{"this", 1}};
        ByteBuilder head;
        head.nul_text(node.text).u16(size16(node.names.size()));
        // The number of registers is known only after the body has declared its variables, so a 0
        // holds its place until then.
        const std::size_t count_at = head.size();
        if (in_registers) {
            const int preload_this = 0x01, no_arguments = 0x08, no_super = 0x20;
            int flags = preload_this;
            // These are left out unless the body names them. "this" is always loaded, which is why
            // register 1 is taken from the start.
            if (!mentions(body, Kind::name, "arguments")) flags |= no_arguments;
            if (!mentions(body, Kind::name, "super")) flags |= no_super;
            head.u8(0).u16(static_cast<std::uint16_t>(flags));
        }
        for (const std::string& name : node.names) {
            // Parameters follow "this": in f(a, b), a gets 2 and b gets 3.
            if (in_registers)
                registers.emplace(name, static_cast<std::uint8_t>(registers.size() + 1)), head.u8(registers[name]);
            head.nul_text(name);
        }
        act(in_registers ? define_function2 : define_function);
        // Covers the head and the two bytes of the body's size, but not the body, which follows
        // the action.
        code_.u16(size16(head.size() + 2));
        const std::size_t head_at = code_.size();
        code_.append(head.bytes).u16(0);

        const std::size_t start = code_.size();
        // The body must find its own registers or none, never those of the function around it,
        // which come back afterwards.
        Registers* const outer = std::exchange(registers_, in_registers ? &registers : nullptr);
        statement(body);
        registers_ = outer;
        // A value that comes after the function must not join a push inside its body.
        open_push_.reset();
        patch(start - 2, size16(code_.size() - start));
        // One more than the named registers, to count register 0: "this", two parameters and one
        // variable give 5.
        if (in_registers) code_.bytes[head_at + count_at] = static_cast<std::uint8_t>(registers.size() + 1);
    }

    ByteBuilder code_;
    std::vector<std::string> constants_;
    std::optional<std::size_t> open_push_;  // where the push action begins that takes more values
    Registers* registers_ = nullptr;        // of the function being written, when its variables live there
};

}  // namespace

// Each script needs a new writer, because code and constants are never cleared.
Bytes script(std::string_view source) {
    return Writer().block(script_source::parse(source));
}

}  // namespace demo
