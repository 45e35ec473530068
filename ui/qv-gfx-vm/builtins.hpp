#pragma once

#include <cstddef>
#include <span>
#include <string_view>
#include <utility>

#include "qv-gfx-vm/vm.hpp"

// The functions and objects that scripts find there before they make any.
namespace qv_gfx_vm {

// One call of a built-in function. Arguments that are missing read as undefined.
struct NativeCall {
    Vm& vm;
    std::string_view name;  // of the function
    const Value& self;      // `this`
    std::span<const Value> args;

    Value arg(std::size_t index) const { return index < args.size() ? args[index] : Value(); }
    double num(std::size_t index) const { return vm.to_num(arg(index)); }
    TextRef text(std::size_t index) const { return vm.to_str(arg(index)); }
    std::string_view method() const { return name.substr(name.rfind('.') + 1); }
};

// The name tells where the function is found: "Array.push". It keeps working when scripts put it elsewhere.
struct NativeFunction {
    std::string_view name;
    Result (*run)(const NativeCall& call);
};

namespace builtins {

void install(Vm& vm);  // into a new machine

void put(Vm& vm, ObjId object, std::string_view name, Value value);
// Each under the last part of its name.
void methods(Vm& vm, ObjId object, std::span<const NativeFunction> functions);

// In the order in which they are installed.
extern const std::span<const NativeFunction> constructors;  // of the seven classes
extern const std::span<const NativeFunction> global_functions;
extern const std::span<const NativeFunction> object_methods, object_statics, function_methods;
extern const std::span<const NativeFunction> number_methods, boolean_methods;
extern const std::span<const NativeFunction> math_functions;
extern const std::span<const NativeFunction> string_methods, string_statics, array_methods;
extern const std::span<const NativeFunction> clip_methods;
extern const std::span<const NativeFunction> key_listeners, mouse_listeners, selection_listeners;
extern const std::span<const NativeFunction> key_functions, selection_functions;
extern const std::span<const NativeFunction> geom_classes, display_classes, bitmap_statics;

// What the arguments of a slice() mean for so many elements: from the first to before the second. Negative ones count
// from the end.
std::pair<std::size_t, std::size_t> slice_range(const NativeCall& call, std::size_t length);

Result to_string(const NativeCall& call);  // of `this`, for most classes
Result not_implemented(const NativeCall& call);

}  // namespace builtins
}  // namespace qv_gfx_vm
