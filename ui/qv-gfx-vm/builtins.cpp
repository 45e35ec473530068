/*
 * Builds the objects that scripts find in a new machine, and holds helpers that built-in functions
 * share. install() makes the prototypes and the global object first, ties each prototype to its
 * constructor, and then hangs the tables of native functions on them through methods() and put().
 * Math, Key, Mouse, Selection and flash follow as plain objects. The order matters, because later
 * steps look up members that earlier ones have made.
 */
#include "qv-gfx-vm/builtins.hpp"

#include <algorithm>
#include <limits>

#include "qv-base/numbers.hpp"

namespace qv_gfx_vm::builtins {
namespace {

// These become number members of Key, so Key.isDown(Key.LEFT) asks for code 37.
constexpr std::pair<std::string_view, int> key_codes[] = {
    {"BACKSPACE", 8}, {"TAB", 9},    {"ENTER", 13}, {"SHIFT", 16},  {"CONTROL", 17}, {"ESCAPE", 27},
    {"SPACE", 32},    {"PGUP", 33},  {"PGDN", 34},  {"END", 35},    {"HOME", 36},    {"LEFT", 37},
    {"UP", 38},       {"RIGHT", 39}, {"DOWN", 40},  {"INSERT", 45}, {"DELETE", 46},
};

ObjId plain_object(Vm& vm) {
    return vm.alloc(Plain{}, vm.object_proto);
}

// An object that scripts register listeners with.
ObjId broadcaster(Vm& vm, std::string_view name, std::span<const NativeFunction> listeners) {
    // The listener functions look the list up on `this` by this same name, so both places must
    // agree on it.
    const ObjId object = plain_object(vm);
    put(vm, object, "_listeners", vm.new_array({}));
    methods(vm, object, listeners);
    put(vm, vm.global, name, Value::object(object));
    return object;
}

// The member must exist already, since the result of find() is dereferenced at once.
ObjId member_object(Vm& vm, ObjId object, std::string_view name) {
    return vm.objects[object].members.find(vm.name(name))->id();
}

}  // namespace

void put(Vm& vm, ObjId object, std::string_view name, Value value) {
    vm.objects[object].members.set(vm.name(name), std::move(value));
}

void methods(Vm& vm, ObjId object, std::span<const NativeFunction> functions) {
    // "Array.push" lands under "push". Without a dot, rfind() gives npos, and adding 1 wraps to 0,
    // so the whole name is kept. The address of the table entry goes into the object, so tables
    // must outlive the machine.
    for (const NativeFunction& function : functions)
        put(vm, object, function.name.substr(function.name.rfind('.') + 1),
            Value::object(vm.alloc(Native{&function}, vm.function_proto)));
}

// The first objects have the same places in every machine.
void install(Vm& vm) {
    // This one has no prototype itself and must come first, because plain_object() gives it to the
    // others.
    vm.object_proto = vm.alloc(Plain{}, no_id);
    // Index i here goes with constructors[i], so both lists must keep the same order: at 2, Array
    // meets array_proto.
    ObjId* const classes[] = {&vm.object_proto, &vm.function_proto, &vm.array_proto, &vm.string_proto,
                              &vm.number_proto, &vm.boolean_proto,  &vm.clip_proto};
    for (ObjId* prototype : std::span(classes).subspan(1)) *prototype = plain_object(vm);
    vm.global = plain_object(vm);

    put(vm, vm.global, "_global", Value::object(vm.global));
    put(vm, vm.global, "NaN", std::numeric_limits<double>::quiet_NaN());
    put(vm, vm.global, "Infinity", std::numeric_limits<double>::infinity());
    for (std::size_t i = 0; i < std::size(classes); ++i) {
        const Value constructor = Value::object(vm.alloc(Native{&constructors[i]}, vm.function_proto));
        put(vm, *classes[i], "constructor", constructor);
        put(vm, constructor.id(), "prototype", Value::object(*classes[i]));
        put(vm, vm.global, constructors[i].name, constructor);
    }
    methods(vm, vm.global, global_functions);

    methods(vm, vm.object_proto, object_methods);
    methods(vm, vm.function_proto, function_methods);
    methods(vm, vm.array_proto, array_methods);
    methods(vm, vm.string_proto, string_methods);
    methods(vm, vm.number_proto, number_methods);
    methods(vm, vm.boolean_proto, boolean_methods);
    methods(vm, vm.clip_proto, clip_methods);
    // Statics hang on the constructor, not on the prototype, so the constructors must be in place
    // by now.
    methods(vm, member_object(vm, vm.global, "Object"), object_statics);
    methods(vm, member_object(vm, vm.global, "String"), string_statics);

    const ObjId math = plain_object(vm);
    methods(vm, math, math_functions);
    put(vm, math, "PI", 3.141592653589793);
    put(vm, math, "E", 2.718281828459045);
    put(vm, math, "SQRT2", 1.4142135623730951);
    put(vm, vm.global, "Math", Value::object(math));

    const ObjId key = broadcaster(vm, "Key", key_listeners);
    methods(vm, key, key_functions);
    for (const auto& [name, code] : key_codes) put(vm, key, name, static_cast<double>(code));
    broadcaster(vm, "Mouse", mouse_listeners);
    methods(vm, broadcaster(vm, "Selection", selection_listeners), selection_functions);

    const ObjId geom = plain_object(vm);
    methods(vm, geom, geom_classes);
    const ObjId display = plain_object(vm);
    methods(vm, display, display_classes);
    // BitmapData exists only once display_classes has been installed on this object.
    methods(vm, member_object(vm, display, "BitmapData"), bitmap_statics);
    const ObjId flash = plain_object(vm);
    put(vm, flash, "geom", Value::object(geom));
    put(vm, flash, "display", Value::object(display));
    put(vm, vm.global, "flash", Value::object(flash));
}

// For length 5, slice(-3, 4) gives {2, 4}. An index of -8 is held at 0 and one of 9 at 5; an
// undefined argument means the start or the end of the whole.
std::pair<std::size_t, std::size_t> slice_range(const NativeCall& call, std::size_t length) {
    const auto place = [&](std::size_t argument, std::size_t missing) {
        if (call.arg(argument).kind() == Value::Kind::undefined) return missing;
        const auto at = qv_base::to_int<std::int64_t>(call.num(argument));
        const auto end = static_cast<std::int64_t>(length);
        return static_cast<std::size_t>(at < 0 ? std::max<std::int64_t>(at + end, 0) : std::min(at, end));
    };
    const std::size_t start = place(0, 0);
    // slice(4, 2) gives {4, 4}, so the difference of the two cannot wrap below zero.
    return {start, std::max(start, place(1, length))};
}

Result to_string(const NativeCall& call) {
    // A number with an argument asks for digits of another base, which only its own class knows.
    if (call.self.is_number() && !call.args.empty()) {
        // The name comes from the table entry and so tells whose toString was reached, even if a
        // script has stored it elsewhere.
        if (call.name.starts_with("Array.")) return Value();
        if (!call.name.starts_with("String.")) return not_implemented(call);
        call.vm.diag({"String.", call.method(), " is not implemented"});
        return Value();
    }
    return Value(call.vm.to_str(call.self));
}

Result not_implemented(const NativeCall& call) {
    call.vm.diag({"native ", call.name, " is not implemented"});
    return Value();
}

}  // namespace qv_gfx_vm::builtins
