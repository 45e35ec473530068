/*
 * Carries out calls of script functions, native functions and super, and the making of objects
 * with new. call_method and construct find what is to run and pass it to call_value, which picks
 * the way by the kind of the callee; for natives, construct calls call_native itself. Along with
 * the receiver goes a SuperCtx that says where super leads from inside the call. The counters
 * nesting and script_calls are shared by calls in progress and limit their depth. Reaching a limit
 * or overdrawing the account is an error that ends the callers too, while calling something that
 * is no function is just noted and gives an empty value.
 */
#include "qv-gfx-vm/builtins.hpp"
#include "qv-gfx-vm/vm.hpp"

namespace qv_gfx_vm {
namespace {

// Counts a call in progress for as long as it lives.
class Depth {
public:
    explicit Depth(std::uint32_t& counter) : counter_(counter) { ++counter_; }
    // A copy would count down a second time for one count up.
    Depth(const Depth&) = delete;
    Depth& operator=(const Depth&) = delete;
    ~Depth() { --counter_; }

private:
    std::uint32_t& counter_;
};

std::unexpected<VmError> too_deep(std::string_view name) {
    return std::unexpected(VmError{"call depth limit reached in " + std::string(name)});
}

// A function with registers of its own finds some values in the first ones, as its flags say. What has no register is
// dropped, but uses up its number.
void preload_registers(Vm& vm, Frame& frame, std::uint16_t flags) {
    // Register 0 is left out, since a parameter with the number 0 is one without a register. The
    // order of the calls below fixes the numbers: with just the flags for this and root, this is
    // in 1 and root in 2.
    std::size_t next = 1;
    // The value comes as a function, so that an array of arguments, for instance, is made just
    // when there is a register for it. An unset flag uses up no number.
    const auto preload = [&](std::uint16_t flag, auto make) {
        if (!(flags & flag)) return;
        if (next < frame.registers.size()) frame.registers[next] = make();
        ++next;
    };
    preload(FuncDef::preload_this, [&] { return frame.self; });
    preload(FuncDef::preload_arguments, [&] { return vm.new_array(Elements(frame.args.begin(), frame.args.end())); });
    preload(FuncDef::preload_super, [&] { return vm.make_super(frame.self, *frame.super); });
    preload(FuncDef::preload_root, [&] { return vm.root ? Value::clip(*vm.root) : Value(); });
    preload(FuncDef::preload_parent, [&] {
        auto parent = vm.find_member(frame.self, vm.name("_parent"));
        return parent ? std::move(parent->value) : Value();
    });
    preload(FuncDef::preload_global, [&] { return Value::object(vm.global); });
}

}  // namespace

Result Vm::call_value(const Value& callee, const Value& self, std::span<const Value> args, const SuperCtx& super) {
    if (callee.is_object()) {
        const Obj& object = objects[callee.id()];
        if (const ScriptFn* function = object.function()) return call_script(*function, self, args, super);
        if (const Native* native = object.native()) return call_native(*native->function, self, args);
        if (const Super* parent = object.super()) {
            // The parent's constructor may be a super value itself and lead straight back here, so
            // this step has to count as well.
            if (nesting >= most_nesting) return too_deep("super");
            const Depth nested(nesting);
            // The parent's constructor gets what `new` would give it, so that it can call its own parent's.
            SuperCtx context;
            if (parent->ctor.is_object()) {
                const auto prototype = lookup(parent->ctor.id(), name("prototype"));
                if (prototype && prototype->value.is_object()) context = context_of(prototype->value.id());
            }
            // Runs on the object under construction and not on the super value. Errors are passed
            // on, but what the constructor returns is dropped.
            Result result = call_value(parent->ctor, parent->self, args, context);
            if (!result) return result;
            return Value();
        }
    }
    diag({"call of a non-function (", type_name(callee), ")"});
    return Value();
}

// The context for code that belongs to the given prototype: super methods are looked up from the
// next prototype in the chain, and super() calls its __constructor__. Without that member the
// constructor stays empty.
SuperCtx Vm::context_of(ObjId prototype) {
    SuperCtx context{objects[prototype].proto, {}};
    if (auto parent = lookup(prototype, name("__constructor__"))) context.ctor = std::move(parent->value);
    return context;
}

Result Vm::call_script(const ScriptFn& function, const Value& self, std::span<const Value> args,
                       const SuperCtx& super) {
    const FuncDef& def = *function.def;
    // script_calls counts script functions, while nesting also counts natives, super and the
    // making of clips. The checks come before the counting, so a refused call leaves both counters
    // alone.
    if (script_calls >= most_script_calls || nesting >= most_nesting) return too_deep(def.name->view());
    if (!stack.has_room(def.registers + 1U)) return std::unexpected(VmError{"operand stack exhausted"});
    if (!account.pay_for(def.params.size())) return std::unexpected(overdrawn());
    const Depth called(script_calls), nested(nesting);

    // The registers begin here, and the stack is cut back to this place after the call.
    Value* const mark = stack.top;
    const ObjId locals = alloc(Locals{}, no_id);
    // Used again after the registers are preloaded, which can allocate more objects, so objects
    // must keep its entries in place while it grows.
    Obj& variables = objects[locals];
    // The frame borrows args and super from the caller, which must keep them until the call
    // returns. The two lacks_ fields are set when the flags neither preload the value nor suppress
    // it.
    Frame frame{.code = *function.code,
                .pool = function.pool,
                .scope = scopes.make(Scope::Kind::locals, locals, variables, function.scope),
                .self = self,
                .target = function.target,
                .locals = locals,
                .own_registers = def.is_v2,
                .args = args,
                .super = &super,
                .lacks_arguments = !(def.flags & (FuncDef::preload_arguments | FuncDef::suppress_arguments)),
                .lacks_super = !(def.flags & (FuncDef::preload_super | FuncDef::suppress_super))};
    frame.scope->frame = &frame;
    if (def.is_v2) {
        // There is at least one register, even when the function declares none; the check for room
        // above counts one more than declared for this reason.
        for (int left = std::max<int>(def.registers, 1); left > 0; --left) stack.push({});
        frame.registers = {mark, stack.top};
        preload_registers(*this, frame, def.flags);
    }
    // Comes after the preloading, so a parameter wins over a preloaded value in the same register.
    // Missing arguments become empty values and surplus ones get no name.
    for (std::size_t i = 0; i < def.params.size(); ++i) {
        const auto& [number, name] = def.params[i];
        if (number == 0)
            variables.members.set(*name, i < args.size() ? args[i] : Value());
        else if (number < frame.registers.size())
            frame.registers[number] = i < args.size() ? args[i] : Value();
    }

    // An error is kept in the result and not returned at once, because the stack and the scope
    // below must be put in order either way.
    Result result = exec(frame, def.start, def.end);

    stack.drop_to(mark);
    if (frame.scope->uses == 1) {  // no function was made inside that could still use the locals
        release_object(locals);
        account.unmake(Account::object);
    } else {
        make_call_locals(frame);
        // The scope lives on, but the frame ends with this function, so the pointer to it must go.
        // make_call_locals still gets the whole frame before that.
        frame.scope->frame = nullptr;
    }
    return result;
}

Result Vm::call_method(const Value& target, const Text& name, std::span<const Value> args) {
    // An empty name calls the target itself, without a receiver.
    if (name.size == 0) return call_value(target, {}, args);
    const Super* super = target.is_object() ? objects[target.id()].super() : nullptr;
    if (super) {
        if (super->proto == no_id) return Value();
        const auto method = lookup(super->proto, name);
        if (!method) return Value();
        // The method comes from the parent but runs on the object that super stands for. Its own
        // super starts above the owner of the method and not above the object: found on B in the
        // chain C, B, A, it continues at A. Starting from the object again would find the same
        // method without end.
        return call_value(method->value, super->self, args,
                          {method->owner == no_id ? no_id : objects[method->owner].proto, {}});
    }
    const auto method = find_member(target, name);
    if (!method) {
        diag({"method ", name.view(), " not found on ", type_name(target)});
        return Value();
    }
    // Checked here although call_value would notice it too, as here the message can name the
    // method.
    if (!is_callable(method->value)) {
        diag({"method ", name.view(), " is not a function"});
        return Value();
    }
    return call_value(method->value, target, args, {method->owner == no_id ? no_id : objects[method->owner].proto, {}});
}

Result Vm::call_native(const NativeFunction& function, const Value& self, std::span<const Value> args) {
    if (nesting >= most_nesting) return too_deep(function.name);
    const Depth nested(nesting);
    Result result = function.run({*this, function.name, self, args});
    // Natives return ordinary values even when the account refused them something, so this is
    // where an overdrawn account becomes an error and their result is dropped.
    if (account.is_overdrawn()) return std::unexpected(overdrawn());
    return result;
}

Result Vm::construct(const Value& constructor, std::string_view name, std::span<const Value> args) {
    if (!is_callable(constructor)) {
        diag({"new of a non-function ", name});
        return Value();
    }
    // A native gets no receiver, and what it returns is the result of new.
    if (const Native* native = objects[constructor.id()].native()) return call_native(*native->function, {}, args);

    const auto member = lookup(constructor.id(), this->name("prototype"));
    // When prototype is missing or no object, the new object gets the common object prototype.
    const ObjId prototype = member && member->value.is_object() ? member->value.id() : object_proto;
    const Value made = Value::object(alloc(Plain{}, prototype));
    Result result = call_value(constructor, made, args, context_of(prototype));
    // An object returned by the constructor takes the place of the one made here; other return
    // values are ignored.
    if (!result || result->is_object()) return result;
    return made;
}

}  // namespace qv_gfx_vm
