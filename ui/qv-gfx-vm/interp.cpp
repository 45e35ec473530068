/*
 * Runs the instructions of a block on the shared operand stack and gives back its value or an
 * error. Vm::exec does arithmetic, comparisons, jumps and stack actions itself, tries
 * near_variable and near_member before the full lookups, and leaves the remaining actions to
 * run_action. Each run owns the stack from its base upwards and brings it back there when it ends,
 * so blocks can nest through calls. Missing operands read as undefined and never reach below that
 * base. Steps and work on texts are charged to the account, and an overdrawn account ends the
 * block with an error.
 */
#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"
#include "qv-gfx-vm/vm.hpp"

// The loop that runs blocks of actions, and the actions that only compute.
namespace qv_gfx_vm {
namespace {

// The low 32 bits of the whole part. What lies beyond 64 bits counts as the nearest 64-bit number.
std::int32_t int32_of(double number) {
    if (!std::isfinite(number)) return 0;
    // The unsigned step keeps just the low bits: 4294967297 gives 1, and 2147483648 gives
    // -2147483648.
    return static_cast<std::int32_t>(static_cast<std::uint64_t>(qv_base::to_int<std::int64_t>(number)));
}
int shift_of(double number) {
    // Keeps the distance within 0 to 31, since C++ leaves longer shifts of 32-bit numbers
    // undefined: 33 shifts by 1, -1 by 31.
    return int32_of(number) & 31;
}

// The remainder with the sign of `a`.
double modulo(double a, double b) {
    // Numbers too large for the short way, and NaN, turn into 0 here and so fail the test below;
    // the cast never sees a value it cannot hold.
    const auto whole_a = static_cast<std::int64_t>(std::abs(a) < 1e15 ? a : 0);
    const auto whole_b = static_cast<std::int64_t>(std::abs(b) < 1e15 ? b : 0);
    // Only positive whole numbers take the integer remainder, so 7 and 3 give 1 without fmod. A
    // divisor of 0 must not get there; fmod answers it with NaN, and gives -1 for -7 and 3.
    if (whole_a > 0 && whole_b > 0 && static_cast<double>(whole_a) == a && static_cast<double>(whole_b) == b)
        return static_cast<double>(whole_a % whole_b);
    return std::fmod(a, b);
}

// Puts the operands that a short stack lacks below those that are there. They read as undefined.
[[gnu::noinline]] Value* fill_up(Value* base, Value* top, std::ptrdiff_t wanted) {
    // There is no check for room here: the reserve that OperandStack::has_room holds back is meant
    // for these.
    Value* const there = top;
    while (top - base < wanted) std::construct_at(top++);
    // With one operand x and two wanted, the stack goes from x, undefined to undefined, x, so x
    // stays the right operand.
    std::rotate(base, there, top);
    return top;
}

}  // namespace

double Vm::to_num(const Value& value) {
    // Reading a number out of a text is paid for by its length. A refusal gives 0, and exec finds
    // the overdrawn account afterwards.
    if (value.is_string() && !account.spend(std::size_t{4} * value.text().size)) return 0;  // digits take their time
    return qv_gfx_vm::to_num(value);
}

// Two strings compare as text, anything else as numbers: "10" is less than "9", but 10 is not less
// than "9". A refused charge reads as false.
bool Vm::is_less(const Value& left, const Value& right) {
    if (!left.is_string() || !right.is_string()) return to_num(left) < to_num(right);
    return account.spend(left.text().size) && left.view() < right.view();
}

bool Vm::is_identical(const Value& left, const Value& right) {
    // Paid for before the texts are compared; other kinds cost nothing extra.
    if (left.is_string() && !account.spend(left.text().size)) return false;
    return is_same(left, right);
}

Value Vm::joined(const Value& left, const Value& right) {
    const TextRef first = to_str(left), second = to_str(right);
    // The new text is paid for before it is made, and a refusal gives undefined. The sum is
    // widened first, so that two long texts cannot wrap it round.
    if (!account.make(std::size_t{first->size} + second->size + sizeof(Text))) return {};
    return TextRef::join(first.view(), second.view());
}

// The place of a variable that is found without a wider search, as nearly all are: among the locals of the calls
// around, or those of the clip, unless the name could also mean something else there.
inline Vm::NearVariable Vm::near_variable(const Value& name, const Scope* link) {
    // No value means that the caller has to take the full lookup, not that the variable is
    // missing. The pointer leads into the members of a scope, which move when members are added or
    // erased, so it has to be used at once.
    if (!name.is_string() || !name.text().is_plain || name.text().clips != 0) return {};
    constexpr int most_links = 8;
    for (int left = most_links; link && left > 0; link = link->parent, --left) {
        if (Value* value = link->variables->members.find(name.text())) return {value, link};
        // The nearest clip is the last link looked at; what lies beyond it is left to get_var.
        if (link->kind == Scope::Kind::clip) break;
    }
    return {};
}

// The same for a member: an element by its number, or what the object or clip holds itself.
inline Value* Vm::near_member(const Value& object, const Value& name) {
    // Relies on the order of Value::Kind: the kinds from object on have a holder.
    if (object.kind() < Value::Kind::object) return nullptr;
    Obj& holder = holder_of(object);
    if (name.is_number()) {
        Elements* const elements = holder.elements();
        const double index = name.as_number();
        // Written as a negated range so that NaN is refused too. An index equal to the size also
        // fails, which leaves the growing of an array to set_member.
        if (!elements || !(index >= 0 && index < static_cast<double>(elements->size()))) return nullptr;
        const auto whole = static_cast<std::size_t>(index);
        // Index 2 finds the third element, while 1.5 becomes 1, differs from it and goes the long
        // way.
        return static_cast<double>(whole) == index ? &(*elements)[whole] : nullptr;
    }
    if (!name.is_string() || !name.text().is_plain || name.text().clips != 0) return nullptr;
    return holder.members.find(name.text());
}

// Runs from start until End, Return, an error or the end of the range. A block without Return
// gives undefined.
Result Vm::exec(Frame& frame, std::uint32_t start, std::uint32_t end) {
    const Instruction* const instructions = frame.code.instructions.data();
    const Pushed* const pushes = frame.code.pushes.data();
    end = std::min(end, static_cast<std::uint32_t>(frame.code.instructions.size()));

    // Frames without registers of their own share four.
    Value* const registers = frame.own_registers ? frame.registers.data() : global_registers.data();
    const std::size_t register_count = frame.own_registers ? frame.registers.size() : global_registers.size();
    // With four shared registers the mask is 3, so register 5 means register 1; this needs a size
    // that is a power of two. Own registers go by the low byte, and one that the frame lacks reads
    // as undefined and ignores what is stored.
    const std::size_t register_mask = frame.own_registers ? 0xFF : global_registers.size() - 1;

    // While the loop runs, the stack's top is kept here. Whatever may use the stack has to find it in place.
    Value* const base = stack.top;
    Value* top = base;
    // Every way out of the loop goes through here. The result is held by value, so it outlives the
    // operands that are dropped.
    const auto finish = [&](Result result) {
        // drop_to counts down from stack.top, so the local top has to be written back first.
        stack.top = top;
        stack.drop_to(base);
        // Helpers such as to_num and joined answer a refused charge with a plain value. This check
        // keeps such a value from leaving the block as a good result, even if no further step
        // follows.
        if (result && account.is_overdrawn()) return Result(std::unexpected(overdrawn()));
        return result;
    };
    const auto need = [&](std::ptrdiff_t operands) {
        if (top - base < operands) [[unlikely]]
            top = fill_up(base, top, operands);
    };
    const auto drop = [&](int count) {
        for (; count > 0; --count) std::destroy_at(--top);
    };
    const auto compute = [&](auto operation) {  // of two numbers
        need(2);
        Value& a = top[-2];
        const Value& b = top[-1];
        if (a.is_number() && b.is_number()) [[likely]] {
            a.set_number(operation(a.as_number(), b.as_number()));
            // The right operand is a plain number that owns nothing, so it is left without being
            // destroyed. The slow way below has to drop it.
            --top;
            return;
        }
        a = static_cast<double>(operation(to_num(a), to_num(b)));
        drop(1);
    };
    const auto combine = [&](auto operation) {  // of two values
        need(2);
        // Both operands stay on the stack until the operation is done, since it gets them by
        // reference.
        top[-2] = operation(top[-2], top[-1]);
        drop(1);
    };
    const auto change = [&](auto operation) {  // of one
        need(1);
        top[-1] = operation(top[-1]);
    };
    const auto number = [](auto value) { return Value(static_cast<double>(value)); };

    for (std::uint32_t at = start; at < end;) {
        // Counted before each action, so a jump that goes back for ever is stopped by the account.
        if (!account.step()) [[unlikely]]
            return finish(std::unexpected(overdrawn()));
        const Instruction& action = instructions[at++];
        switch (action.code) {
            case Opcode::End:
                return finish(Value());
            case Opcode::Return:
                // On an empty stack this gives undefined.
                need(1);
                return finish(std::move(top[-1]));

            case Opcode::Push: {
                stack.top = top;
                // Room for all values is checked once here, so the loop below needs no checks.
                // has_room reads stack.top, which is why it is written first.
                if (!stack.has_room(action.count)) [[unlikely]]
                    return finish(std::unexpected(VmError{"operand stack exhausted"}));
                // The step above paid for a single action, however many values it pushes.
                if (!account.pay_for(action.count)) [[unlikely]]
                    return finish(std::unexpected(overdrawn()));
                const Pushed* const last = pushes + action.index + action.count;
                for (const Pushed* pushed = pushes + action.index; pushed != last; ++pushed) {
                    const std::size_t index = pushed->index;
                    if (pushed->kind == Pushed::Kind::value) {
                        std::construct_at(top++, pushed->value);
                    } else if (pushed->kind == Pushed::Kind::register_) {
                        const std::size_t which = index & register_mask;
                        std::construct_at(top++, which < register_count ? registers[which] : Value());
                    } else if (index < frame.pool->size()) [[likely]] {
                        std::construct_at(top++, (*frame.pool)[index]);
                    } else {
                        // A bad index is reported but still pushes undefined, so the operands
                        // after it keep their places.
                        diag({"constant ", std::to_string(index), " outside the pool"});
                        std::construct_at(top++);
                    }
                }
                break;
            }
            case Opcode::StoreRegister: {
                const std::size_t which = action.operand & register_mask;
                // The value stays on the stack; an empty stack stores undefined.
                if (which < register_count) registers[which] = top == base ? Value() : top[-1];
                break;
            }
            case Opcode::ConstantPool:
                // Holds for the pushes that follow, as each looks up its constants when it runs.
                frame.pool = &frame.code.pools[action.index];
                break;
            case Opcode::Pop:
                if (top != base) drop(1);
                break;
            case Opcode::PushDuplicate: {
                stack.top = top;
                if (!stack.has_room(1)) return finish(std::unexpected(VmError{"operand stack exhausted"}));
                // The top is raised in a line of its own because the argument reads top[-1].
                std::construct_at(top, top == base ? Value() : top[-1]);
                ++top;
                break;
            }
            case Opcode::StackSwap:
                if (top - base >= 2) std::swap(top[-2], top[-1]);
                break;

            case Opcode::If: {
                // Without a condition on the stack the jump is not taken.
                if (top == base) break;
                const bool holds = truth(top[-1]);
                drop(1);
                if (!holds) break;
                [[fallthrough]];
            }
            case Opcode::Jump:
                // A bad target is an error only when the jump is taken. The action's own place is
                // at - 1, since at has already moved on.
                if (action.index == Code::no_target) [[unlikely]]
                    return finish(
                        std::unexpected(frame.code.jump(at - 1, static_cast<std::int16_t>(action.count)).error()));
                // A target at or past the end stops the loop, and the block gives undefined.
                at = action.index;
                break;

            case Opcode::Subtract:
                compute([](double a, double b) { return a - b; });
                break;
            case Opcode::Multiply:
                compute([](double a, double b) { return a * b; });
                break;
            case Opcode::Divide:
                compute([](double a, double b) { return a / b; });
                break;
            case Opcode::Modulo:
                compute(modulo);
                break;
            case Opcode::Add2:
                need(2);
                // Relies on the order of Value::Kind: if either side is a string or a later kind,
                // both are joined as text, so "1" and 2 give "12".
                if (top[-2].kind() >= Value::Kind::string || top[-1].kind() >= Value::Kind::string)
                    combine([&](const Value& a, const Value& b) { return joined(a, b); });
                else
                    compute([](double a, double b) { return a + b; });
                break;
            case Opcode::Increment:
                change([&](const Value& a) { return number(to_num(a) + 1); });
                break;
            case Opcode::Decrement:
                change([&](const Value& a) { return number(to_num(a) - 1); });
                break;
            case Opcode::BitAnd:
                combine(
                    [&](const Value& a, const Value& b) { return number(int32_of(to_num(a)) & int32_of(to_num(b))); });
                break;
            case Opcode::BitOr:
                combine(
                    [&](const Value& a, const Value& b) { return number(int32_of(to_num(a)) | int32_of(to_num(b))); });
                break;
            case Opcode::BitXor:
                combine(
                    [&](const Value& a, const Value& b) { return number(int32_of(to_num(a)) ^ int32_of(to_num(b))); });
                break;
            case Opcode::BitLShift:
                // Shifted as unsigned and then read as signed: 1 shifted by 31 gives -2147483648.
                combine([&](const Value& a, const Value& b) {
                    return number(static_cast<std::int32_t>(static_cast<std::uint32_t>(int32_of(to_num(a)))
                                                            << shift_of(to_num(b))));
                });
                break;
            case Opcode::BitRShift:
                // The sign is kept: -8 shifted by 1 gives -4.
                combine(
                    [&](const Value& a, const Value& b) { return number(int32_of(to_num(a)) >> shift_of(to_num(b))); });
                break;
            case Opcode::BitURShift:
                // The result stays unsigned: -1 shifted by 0 gives 4294967295, and by 28 gives 15.
                combine([&](const Value& a, const Value& b) {
                    return number(static_cast<std::uint32_t>(int32_of(to_num(a))) >> shift_of(to_num(b)));
                });
                break;

            case Opcode::Not:
                change([](const Value& a) { return Value::boolean(!truth(a)); });
                break;
            case Opcode::Less2:
                combine([&](const Value& a, const Value& b) { return Value::boolean(is_less(a, b)); });
                break;
            case Opcode::Greater:
                // Asks for less with the sides exchanged rather than negating it, so that a
                // comparison with NaN is false both ways.
                combine([&](const Value& a, const Value& b) { return Value::boolean(is_less(b, a)); });
                break;
            case Opcode::Equals2:
                combine([&](const Value& a, const Value& b) { return Value::boolean(loose_eq(a, b)); });
                break;
            case Opcode::StrictEquals:
                combine([&](const Value& a, const Value& b) { return Value::boolean(is_identical(a, b)); });
                break;

            case Opcode::GetVariable: {
                need(1);
                if (const NearVariable near = near_variable(top[-1], frame.scope.get()); near.value) {
                    top[-1] = *near.value;
                    break;
                }
                // The full lookup may use the stack. The local top still holds afterwards, because
                // a nested exec brings the stack back to where it began.
                stack.top = top;
                TextRef keeper;
                auto found = get_var(name_to_read(top[-1], keeper), frame.scope, frame.self);
                top[-1] = found ? std::move(found->value) : Value();
                break;
            }
            case Opcode::SetVariable: {
                need(2);
                // Only a variable that already exists is written here; set_var decides where a new
                // one goes.
                if (const NearVariable near = near_variable(top[-2], frame.scope.get()); near.value) {
                    *near.value = std::move(top[-1]);
                } else {
                    stack.top = top;
                    set_var(name_of(top[-2]), top[-1], frame.scope, frame.target);
                }
                drop(2);
                break;
            }
            case Opcode::GetMember: {
                need(2);
                Value& object = top[-2];
                const Value& name = top[-1];
                if (const Value* near = near_member(object, name)) {
                    object = Value(*near);  // a copy first: the object may be all that holds it
                } else {
                    stack.top = top;
                    TextRef keeper;
                    auto member = find_member(object, name_to_read(name, keeper));
                    object = member ? std::move(member->value) : Value();
                }
                drop(1);
                break;
            }
            case Opcode::SetMember: {
                need(3);
                // Overwrites an element or member that is already there. New ones, and whatever
                // near_member passes over, go through set_member.
                if (Value* near = near_member(top[-3], top[-2])) {
                    *near = std::move(top[-1]);
                } else {
                    stack.top = top;
                    set_member(top[-3], name_of(top[-2]), top[-1]);
                }
                drop(3);
                break;
            }

            case Opcode::CallFunction:
            case Opcode::CallMethod: {
                // At least the name and one more operand are there; pop answers undefined for
                // others that are missing.
                need(2);
                stack.top = top;
                Result result =
                    action.code == Opcode::CallFunction ? call_function(frame, base) : call_member(frame, base, at - 1);
                // The call has taken its operands off the stack itself, so the local top is read
                // back, also before an error leaves through finish.
                top = stack.top;
                if (!result) return finish(std::move(result));
                // Needs no check for room, as the call took at least two operands off.
                std::construct_at(top++, *std::move(result));
                break;
            }

            default: {
                // run_action works on the stack itself, so the top is handed over before it and
                // fetched after it.
                stack.top = top;
                const auto error = run_action(frame, action, at, base);
                top = stack.top;
                if (error) return finish(std::unexpected(*error));
            }
        }
    }
    return finish(Value());
}

// ---- Operands, and the calls that need them

Value Vm::pop(const Value* base) {
    // The operands below base belong to the block that called this one.
    if (stack.top == base) return {};
    Value value = std::move(*--stack.top);
    // Moving leaves an emptied value behind, which still has to be destroyed before its place
    // counts as free.
    std::destroy_at(stack.top);
    return value;
}

// Never more than lie on the stack, and some that read as undefined.
std::size_t Vm::pop_count(const Value* base) {
    constexpr std::size_t most_missing = 256;
    const auto wanted = qv_base::to_int<std::uint32_t>(to_num(pop(base)));
    // A count of 1000 with 3 operands on the stack becomes 259. The 256 that may be missing fit
    // into the stack's reserve, so take_args can push them without a check.
    return std::min<std::size_t>(wanted, static_cast<std::size_t>(stack.top - base) + most_missing);
}

// Arguments lie on the stack with the first on top. There they stay during the call, but turned round.
std::span<const Value> Vm::take_args(Value* base) {
    // With a on top of b and c, the span reads a, b, c; if five were wanted, two undefined ones
    // follow. It points into the stack and holds only until the caller drops to its mark.
    const std::size_t count = pop_count(base);
    Value* const first = stack.top - std::min(count, static_cast<std::size_t>(stack.top - base));
    std::reverse(first, stack.top);
    while (static_cast<std::size_t>(stack.top - first) < count) stack.push({});
    return {first, count};
}

Result Vm::call_function(const Frame& frame, Value* base) {
    const Value name = pop(base);
    const std::span<const Value> args = take_args(base);
    // The place of the first argument; dropping to it removes all of them at once.
    Value* const mark = stack.top - args.size();
    Variable callee;
    if (const NearVariable near = near_variable(name, frame.scope.get()); near.value) {
        // A copy, because the function may overwrite the variable that it was called by.
        callee.value = *near.value;
        // A function found on a clip runs with that clip as its base, while one found among locals
        // gets none.
        if (near.link->kind == Scope::Kind::clip) callee.base = Value::clip(near.link->id);
    } else {
        TextRef keeper;
        if (auto found = get_var(name_to_read(name, keeper), frame.scope, frame.self)) callee = *std::move(found);
    }
    // Whatever is not callable, a missing name included, is offered to the game.
    Result result = is_callable(callee.value) ? call_value(callee.value, callee.base, args) : call_host(name, args);
    stack.drop_to(mark);
    return result;
}

// The game may know a function that the movie does not have.
Result Vm::call_host(const Value& name, std::span<const Value> args) {
    const TextRef text = to_str(name);
    std::vector<Arg> host_args;
    for (const Value& arg : args) host_args.push_back(to_arg(arg));
    // The event is paid for before it is recorded. If the account refuses, the game is not asked
    // and the call gives undefined.
    if (!account.make(sizeof(Event) + text->size + args.size() * sizeof(Arg))) return Value();
    if (const auto answer = host.call_external(text.view(), std::move(host_args))) return from_arg(*answer);
    diag({"call of undefined function ", text.view()});
    return Value();
}

// The operands come off as name, object, count and then the arguments. The action's number serves
// only to report where a call failed.
Result Vm::call_member(const Frame& frame, Value* base, std::uint32_t action) {
    const Value name = pop(base);
    // Held by value, so the object lives through the call although its place on the stack is gone.
    const Value object = pop(base);
    const std::span<const Value> args = take_args(base);
    Value* const mark = stack.top - args.size();
    TextRef keeper;
    const Text& method = name.is_nothing() ? names.intern("") : name_to_read(name, keeper);
    Result result;
    // A call on nothing does not stop the script: it is reported, and the result stays undefined.
    if (object.is_nothing())
        diag({method.view(), "() called on ", type_name(object), fmt::format(" at {:#x}", frame.code.offset(action))});
    else
        result = call_method(object, method, args);
    stack.drop_to(mark);
    return result;
}

}  // namespace qv_gfx_vm
