/*
 * Carries out the script actions that make objects and functions, reach clips and their timelines,
 * or send requests to the game. Vm::run_action takes its operands from the stack, topmost first,
 * and pushes at most one result. target_of turns a value into a clip, while define_function and
 * emit_url do the longer work. Costs go to the account, so an action that finds no room may leave
 * its work undone without returning an error.
 */
#include <fmt/format.h>

#include <array>
#include <cmath>

#include "qv-base/numbers.hpp"
#include "qv-gfx-formats/action.hpp"
#include "qv-gfx-vm/vm.hpp"

// The actions that reach beyond the operand stack: objects, functions, clips, the timeline and the game.
namespace qv_gfx_vm {
namespace {

// What GetProperty and SetProperty know by number.
constexpr std::array<std::string_view, 22> clip_properties = {
    "_x",          "_y",     "_xscale",      "_yscale",    "_currentframe", "_totalframes",  "_alpha",
    "_visible",    "_width", "_height",      "_rotation",  "_target",       "_framesloaded", "_name",
    "_droptarget", "_url",   "_highquality", "_focusrect", "_soundbuftime", "_quality",      "_xmouse",
    "_ymouse"};

// Follows the proto links of the value and looks for the object that the constructor has as its
// prototype now. The search starts one link above the value itself.
bool is_instance(Vm& vm, const Value& value, const Value& constructor) {
    constexpr int longest_chain = 64;
    if (!value.is_object()) return false;
    const auto prototype = vm.find_member(constructor, vm.name("prototype"));
    if (!prototype || !prototype->value.is_object()) return false;
    ObjId link = vm.objects[value.id()].proto;
    // A chain that runs in a circle, or goes on beyond 64 links, ends in false if no match came up
    // by then.
    for (int followed = 0; link != no_id && followed < longest_chain; ++followed) {
        if (link == prototype->value.id()) return true;
        link = vm.objects[link].proto;
    }
    return false;
}

void extend(Vm& vm, const Value& subclass, const Value& superclass) {
    if (!subclass.is_object() || !superclass.is_object()) return;
    const auto above = vm.find_member(superclass, vm.name("prototype"));
    // The new prototype hangs below that of the superclass, so is_instance reaches it through the
    // links. Members of the subclass's former prototype are not carried over, and objects that
    // exist already keep their old link.
    const ObjId prototype = vm.alloc(Plain{}, above && above->value.is_object() ? above->value.id() : no_id);
    vm.objects[prototype].members.set(vm.name("constructor"), superclass);
    vm.objects[prototype].members.set(vm.name("__constructor__"), superclass);
    vm.objects[subclass.id()].members.set(vm.name("prototype"), Value::object(prototype));
}

}  // namespace

// Returns nothing when the action is done, otherwise the error. Only define_function is handed at,
// to move it past a body.
std::optional<VmError> Vm::run_action(Frame& frame, const Instruction& action, std::uint32_t& at, Value* base) {
    switch (action.code) {
            // ---- Values and variables

        case Opcode::TypeOf:
            stack.push(TextRef(&name(type_name(pop(base)))));
            break;
        case Opcode::ToString:
            stack.push(to_str(pop(base)));
            break;
        case Opcode::DefineLocal: {
            const Value value = pop(base);
            define_local(frame, name_of(pop(base)), value);
            break;
        }
        case Opcode::DefineLocal2: {
            Text& name = name_of(pop(base));
            if (frame.locals == no_id) {
                // A declaration without a value must not wipe out one that is there: after x = 1,
                // declaring x again leaves 1.
                if (!clip_member(frame.target, name)) clip_set(frame.target, name, {});
                break;
            }
            // This comes before the search so that whatever make_call_locals puts in is found
            // below and not replaced by an empty value.
            if (name.role == Role::arguments || name.role == Role::super_) make_call_locals(frame);
            if (!objects[frame.locals].members.find(name)) define_local(frame, name, {});
            break;
        }

            // ---- Objects

        case Opcode::Delete: {
            const Value name = pop(base);
            const Value object = pop(base);
            TextRef keeper;
            // "delete this.onEnterFrame" is how clips end their animations.
            if (object.is_object() || object.is_clip()) holder_of(object).members.erase(name_to_read(name, keeper));
            // True is pushed also when there was no such member or no object at all.
            stack.push(Value::boolean(true));
            break;
        }
        case Opcode::InitArray: {
            Elements elements(pop_count(base));
            // The first value popped becomes element 0, so 3, 2, 1 pushed in this order before the
            // count give 1, 2, 3.
            for (Value& element : elements) element = pop(base);
            stack.push(new_array(std::move(elements)));
            break;
        }
        case Opcode::InitObject: {
            const ObjId made = alloc(Plain{}, object_proto);
            for (std::size_t left = pop_count(base); left > 0; --left) {
                // In each pair the value lies above its name. The pairs come off last to first, so
                // of two with the same name the one pushed first stays.
                Value value = pop(base);
                objects[made].members.set(name_of(pop(base)), std::move(value));
                account.charge(2 * Account::element);
            }
            stack.push(Value::object(made));
            break;
        }
        case Opcode::NewObject:
        case Opcode::NewMethod: {
            const Value name = pop(base);
            const Value object = action.code == Opcode::NewMethod ? pop(base) : Value();
            const std::span<const Value> args = take_args(base);
            // The arguments are still on the stack and args only points at them, so they must stay
            // until construct is done. With two arguments mark is two below the top; dropping to
            // it clears them after a failure too.
            Value* const mark = stack.top - args.size();
            TextRef keeper;
            Value constructor;
            if (action.code == Opcode::NewObject) {
                if (auto found = get_var(name_to_read(name, keeper), frame.scope, frame.self))
                    constructor = std::move(found->value);
            } else if (name.is_nothing()) {
                constructor = object;
            } else if (auto member = find_member(object, name_to_read(name, keeper))) {
                constructor = std::move(member->value);
            }
            Result result = construct(constructor, to_str(name).view(), args);
            stack.drop_to(mark);
            if (!result) return std::move(result).error();
            stack.push(*std::move(result));
            break;
        }
        case Opcode::InstanceOf: {
            const Value constructor = pop(base);
            stack.push(Value::boolean(is_instance(*this, pop(base), constructor)));
            break;
        }
        case Opcode::Extends: {
            const Value superclass = pop(base);
            extend(*this, pop(base), superclass);
            break;
        }
        case Opcode::DefineFunction:
        case Opcode::DefineFunction2:
            return define_function(frame, action, at);

            // ---- Clips and the timeline

        case Opcode::GetProperty: {
            const std::uint32_t number = qv_base::to_int<std::uint32_t>(to_num(pop(base)));
            // The target is popped even if the number is out of range, which keeps the stack in
            // step. Number 4 is _currentframe; from 22 on the result is an empty Value.
            const auto clip = target_of(frame, pop(base));
            std::optional<Member> property;
            if (clip && number < clip_properties.size()) property = clip_member(*clip, name(clip_properties[number]));
            stack.push(property ? std::move(property->value) : Value());
            break;
        }
        case Opcode::SetProperty: {
            const Value value = pop(base);
            const std::uint32_t number = qv_base::to_int<std::uint32_t>(to_num(pop(base)));
            const auto clip = target_of(frame, pop(base));
            if (clip && number < clip_properties.size()) clip_set(*clip, name(clip_properties[number]), value);
            break;
        }
        case Opcode::Play:
        case Opcode::Stop:
            clips[frame.target].is_playing = action.code == Opcode::Play;
            break;
        case Opcode::GotoFrame:
            // The action counts frames from 0, clip_goto from 1: count 0 goes to frame 1.
            clip_goto(frame.target, action.count + 1U, Play::stop);
            break;
        case Opcode::GotoLabel: {
            const std::string_view label = frame.code.texts[action.index].view();
            if (const auto labelled = frame_of_label(frame.target, label))
                clip_goto(frame.target, *labelled, Play::stop);
            else
                diag({"GotoLabel ", label, ": no such label"});
            break;
        }
        case Opcode::GotoFrame2: {
            const Value target = pop(base);
            const Play play = action.operand & 1 ? Play::play : Play::stop;
            // The last colon parts clip and frame: "menu:4" hands "4" to the clip menu, and ":4"
            // to the current clip. If the path leads to no clip, nothing moves.
            const std::size_t colon = target.is_string() ? target.view().rfind(':') : std::string_view::npos;
            if (colon == std::string_view::npos) {
                goto_value(frame.target, target, action.count, play);
            } else if (const auto clip = target_of(frame, Value::str(target.view().substr(0, colon)))) {
                goto_value(*clip, Value::str(target.view().substr(colon + 1)), action.count, play);
            }
            break;
        }

            // ---- The game

        case Opcode::GetURL:
            emit_url(frame.code.texts[action.index].view(), frame.code.texts[action.index + 1].view());
            break;
        case Opcode::GetURL2: {
            // The target lies above the address. It is held in a variable because emit_url gets
            // only a view of it.
            const TextRef target = to_str(pop(base));
            emit_url(to_str(pop(base)).view(), target.view());
            break;
        }
        case Opcode::Trace: {
            const TextRef message = to_str(pop(base));
            if (account.make(sizeof(Event) + message->size)) host.trace(message.view());
            break;
        }
        case Opcode::GetTime:
            // Nothing was popped that would have left a free place, so room is asked for first.
            if (!stack.has_room(1)) return VmError{"operand stack exhausted"};
            stack.push(std::floor(clock));
            break;

        default: {
            const auto code = static_cast<std::uint8_t>(action.code);
            return VmError{fmt::format("unsupported opcode {:#04x} ({})", code,
                                       qv_gfx_formats::action::mnemonic(code).value_or("Unknown"))};
        }
    }
    return std::nullopt;
}

void Vm::define_local(const Frame& frame, Text& name, const Value& value) {
    // Where the frame has no locals, the name becomes a variable of its clip.
    if (frame.locals == no_id) return clip_set(frame.target, name, value);
    if (objects[frame.locals].members.set(name, value)) account.charge(2 * Account::element);
}

// The body is passed over. A function with a name becomes a variable, one without is a value.
std::optional<VmError> Vm::define_function(Frame& frame, const Instruction& action, std::uint32_t& at) {
    const FuncDef& def = frame.code.functions[action.index];
    // at is already past this action, hence the step back. error() may be called only on a
    // failure, so function_end must fail whenever no end was found for the body.
    if (def.end == Code::no_target) return frame.code.function_end(at - 1, def.body_size).error();
    if (!stack.has_room(1)) return VmError{"operand stack exhausted"};

    const ObjId function =
        alloc(std::make_unique<ScriptFn>(frame.code.shared_from_this(), &def, frame.pool, frame.scope, frame.target),
              function_proto);
    const ObjId prototype = alloc(Plain{}, object_proto);
    account.charge(sizeof(ScriptFn) + 4 * Account::element);
    objects[prototype].members.set(name("constructor"), Value::object(function));
    objects[function].members.set(name("prototype"), Value::object(prototype));
    if (def.name->size == 0)
        stack.push(Value::object(function));
    else
        set_var(*def.name, Value::object(function), frame.scope, frame.target);
    at = def.end;
    return std::nullopt;
}

// An empty text means the clip of the frame. Other texts are looked up like a variable that must
// hold a clip, so a name that holds a number gives nothing, as do values that are neither clip nor
// text.
std::optional<ClipId> Vm::target_of(const Frame& frame, const Value& value) {
    if (value.is_clip()) return value.id();
    if (!value.is_string()) return std::nullopt;
    if (value.text().size == 0) return frame.target;
    TextRef keeper;
    const auto found = get_var(name_to_read(value, keeper), frame.scope, Value::clip(frame.target));
    return found && found->value.is_clip() ? std::optional(found->value.id()) : std::nullopt;
}

// Requests are only recorded. Those that begin with "FSCommand:" are commands to the game, or sounds.
void Vm::emit_url(std::string_view url, std::string_view target) {
    constexpr std::string_view prefix = "FSCommand:";
    if (!account.make(sizeof(Event) + url.size() + target.size())) return;
    // For example, "FSCommand:PlaySound" with the target "click" plays click, "FSCommand:Quit"
    // hands Quit and the target to the game, and an address without the prefix goes to get_url as
    // it is. Upper and lower case count.
    if (!url.starts_with(prefix))
        host.get_url(url, target);
    else if (const std::string_view command = url.substr(prefix.size()); command == "PlaySound")
        host.play_sound(target);
    else
        host.fs_command(command, target);
}

}  // namespace qv_gfx_vm
