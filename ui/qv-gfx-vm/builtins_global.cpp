/*
 * Implements the functions that scripts call without an object, the class constructors, and the
 * small method sets of Object, Function, Number, Boolean, Math and flash. A native reads its
 * arguments through NativeCall, which converts them when asked. Parsing, apply and loadBitmap
 * first charge the account for work that grows with their input, and give up if it refuses.
 * random() and Math.random() draw from one state in the Vm, so a call of either changes what the
 * other returns next.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <string>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-gfx-vm/builtins.hpp"

// Functions that belong to no class, the constructors, and the classes with few methods.
namespace qv_gfx_vm::builtins {
namespace {

constexpr double not_a_number = std::numeric_limits<double>::quiet_NaN();

// ---- Numbers from texts

int digit_of(char letter) {
    if (letter >= '0' && letter <= '9') return letter - '0';
    const char lower = qv_base::ascii_lower(letter);
    // 'f' and 'F' both give 15. For anything but a letter or digit, 36 is too large for every
    // radix allowed, so it ends the number.
    return lower >= 'a' && lower <= 'z' ? lower - 'a' + 10 : 36;
}

Result parse_int(const NativeCall& call) {
    const TextRef whole = call.text(0);
    // A refusal gives undefined, which is not the NaN of a text without digits.
    if (!call.vm.account.spend(std::size_t{4} * whole->size)) return Value();
    std::string_view text = qv_base::trim(whole.view());
    const bool is_negative = text.starts_with('-');
    // The sign goes before the prefix is looked for, so "-0x1F" gives -31.
    if (is_negative || text.starts_with('+')) text.remove_prefix(1);

    // 0 stands for a missing radix, which the text then decides.
    auto radix = call.args.size() < 2 ? 0 : qv_base::to_int<std::uint32_t>(call.num(1));
    // With another radix the prefix is not special: parseInt("0x10", 10) reads the 0, stops at the
    // x and gives 0.
    if ((radix == 0 || radix == 16) && (text.starts_with("0x") || text.starts_with("0X"))) {
        text.remove_prefix(2);
        radix = 16;
    }
    // A leading zero does not mean octal: "010" gives 10.
    if (radix == 0) radix = 10;
    if (radix < 2 || radix > 36) return not_a_number;

    constexpr std::uint64_t highest = std::numeric_limits<std::int64_t>::max();
    std::uint64_t value = 0;
    std::size_t length = 0;
    for (; length < text.size(); ++length) {
        const auto digit = static_cast<std::uint64_t>(digit_of(text[length]));
        // What follows the digits is ignored, so "12px" gives 12.
        if (digit >= radix) break;
        // Tested before the multiplication, which could otherwise wrap. In radix 10, after
        // 922337203685477580 a 7 still fits, while an 8 gives NaN.
        if (value > (highest - digit) / radix) return not_a_number;
        value = value * radix + digit;
    }
    // Catches an empty text, a lone sign, a bare "0x" and a text that starts with no digit.
    if (length == 0) return not_a_number;
    return is_negative ? -static_cast<double>(value) : static_cast<double>(value);
}

// The longest beginning that is a decimal number or the word "Infinity".
std::string_view leading_number(std::string_view text) {
    // The comparison counts as 1 or 0, which steps over a sign if there is one.
    std::size_t at = text.starts_with('-') || text.starts_with('+');
    // 8 is the length of "Infinity"; the sign stays part of the result.
    if (text.substr(at).starts_with("Infinity")) return text.substr(0, at + 8);
    const auto skip_digits = [&] {
        const std::size_t from = at;
        while (at < text.size() && text[at] >= '0' && text[at] <= '9') ++at;
        // The count lets the caller tell that there were no digits.
        return at - from;
    };
    std::size_t digits = skip_digits();
    if (at < text.size() && text[at] == '.') {
        ++at;
        digits += skip_digits();
    }
    // Digits on either side of the point are enough: "5." and ".5" pass, "." does not.
    if (digits == 0) return {};
    const std::size_t mantissa = at;
    if (at < text.size() && (text[at] == 'e' || text[at] == 'E')) {
        ++at;
        if (at < text.size() && (text[at] == '-' || text[at] == '+')) ++at;
        // An exponent without digits is no part of the number, so "2e+" falls back to "2".
        if (skip_digits() == 0) at = mantissa;
    }
    return text.substr(0, at);
}

Result parse_float(const NativeCall& call) {
    const TextRef whole = call.text(0);
    if (!call.vm.account.spend(std::size_t{4} * whole->size)) return Value();
    // Cutting first lets "3.5px" reach str_to_num() as "3.5".
    return str_to_num(leading_number(qv_base::trim(whole.view())));
}

// ---- Global functions

// The xorshift64 generator with the shifts 13, 7 and 17. Every machine draws the same numbers, from 0 to below 1.
double next_random(Vm& vm) {
    // A state of 0 would stay 0 through all three shifts, so vm.random has to start from another
    // value.
    std::uint64_t x = vm.random;
    x ^= x << 13;
    x ^= x >> 7;
    x ^= x << 17;
    vm.random = x;
    // Keeps the upper 53 bits, as many as a double holds exactly. The largest result is 1 - 2^-53,
    // so it never rounds up to 1.
    return static_cast<double>(x >> 11) * 0x1p-53;
}

Result is_nan(const NativeCall& call) {
    return Value::boolean(std::isnan(call.num(0)));
}
Result is_finite(const NativeCall& call) {
    return Value::boolean(std::isfinite(call.num(0)));
}
Result whole_part(const NativeCall& call) {
    const double number = call.num(0);
    // Cuts toward zero: int(-2.7) is -2, where Math.floor gives -3. NaN and the infinities become
    // 0.
    return std::isfinite(number) ? std::trunc(number) : 0;
}
Result get_timer(const NativeCall& call) {
    return std::floor(call.vm.clock);
}
Result random_below(const NativeCall& call) {
    const double limit = call.num(0);
    // random(6) gives whole numbers from 0 to 5. A limit that is NaN or not above 0 gives 0, but
    // still moves the generator on.
    return std::floor(next_random(call.vm) * (limit > 0 ? limit : 0));
}
Result fscommand(const NativeCall& call) {
    const TextRef command = call.text(0);
    // Commands leave through emit_url() just as getURL does, marked by their prefix. The longer
    // text is paid for before it is built.
    if (call.vm.account.make(command->size))
        call.vm.emit_url("FSCommand:" + std::string(command.view()), call.text(1).view());
    return Value();
}
Result get_url(const NativeCall& call) {
    const TextRef url = call.text(0);
    call.vm.emit_url(url.view(), call.text(1).view());
    return Value();
}
Result do_nothing(const NativeCall&) {
    return Value();
}

// A name is looked for from the clip whose script runs, then from the root.
Result remove_clip(const NativeCall& call) {
    Vm& vm = call.vm;
    Value target = call.arg(0);
    if (target.is_string()) {
        // Moved out so that target can be overwritten while the path is still being read.
        const Value path = std::move(target);
        for (const std::optional<ClipId> from : {vm.current_clip, vm.root}) {
            // A clip found from the current clip ends the search. A value of another kind does
            // not, so the root is still tried.
            if (!from || target.is_clip()) continue;
            TextRef keeper;
            if (auto found = vm.get_var(vm.name_to_read(path, keeper), vm.clip_scope(*from), Value::clip(*from)))
                target = std::move(found->value);
        }
    }
    if (target.is_clip()) vm.remove_clip(target.id());
    return Value();
}

constexpr NativeFunction global_table[] = {
    {"parseInt", parse_int},
    {"parseFloat", parse_float},
    {"isNaN", is_nan},
    {"isFinite", is_finite},
    {"int", whole_part},
    {"getTimer", get_timer},
    {"random", random_below},
    {"fscommand", fscommand},
    {"getURL", get_url},
    {"ASSetPropFlags", do_nothing},
    {"removeMovieClip", remove_clip},
    {"unloadMovie", remove_clip},
};

// ---- Constructors

Result new_object(const NativeCall& call) {
    // An object comes back as it is, not as a copy; anything else gives a new, empty object.
    if (call.arg(0).is_object()) return call.arg(0);
    return Value::object(call.vm.alloc(Plain{}, call.vm.object_proto));
}
Result new_array(const NativeCall& call) {
    // A single number is a length: Array(3) holds three undefined elements, while Array("3") and
    // Array(1, 2) hold their arguments.
    if (call.args.size() != 1 || !call.args[0].is_number())
        return call.vm.new_array(Elements(call.args.begin(), call.args.end()));
    const auto length = qv_base::to_int<std::uint32_t>(call.args[0].as_number());
    // If the account does not allow that many elements, the array is made empty.
    return call.vm.new_array(Elements(call.vm.may_grow(0, length) ? length : 0));
}
Result new_string(const NativeCall& call) {
    // No argument is not the same as an undefined one, which would be turned into text.
    return call.args.empty() ? Value::str("") : Value(call.text(0));
}
Result new_number(const NativeCall& call) {
    return call.args.empty() ? 0 : call.num(0);
}
Result new_boolean(const NativeCall& call) {
    return Value::boolean(truth(call.arg(0)));
}
// install() pairs these with the prototypes by position, so a new entry needs its prototype at the
// same index there.
constexpr NativeFunction constructor_table[] = {
    {"Object", new_object}, {"Function", do_nothing}, {"Array", new_array},      {"String", new_string},
    {"Number", new_number}, {"Boolean", new_boolean}, {"MovieClip", do_nothing},
};

// ---- Object and Function

Result has_own_property(const NativeCall& call) {
    TextRef keeper;
    const Text& name = call.vm.name_to_read(call.arg(0), keeper);
    // Looks only at the object's own members, not along its prototypes. A `this` that is no object
    // gives false.
    return Value::boolean(call.self.is_object() && call.vm.objects[call.self.id()].members.find(name));
}
Result value_of(const NativeCall& call) {
    return call.self;
}
constexpr NativeFunction object_table[] = {
    {"Object.prototype.hasOwnProperty", has_own_property},
    {"Object.prototype.toString", to_string},
    {"Object.prototype.valueOf", value_of},
};

Result register_class(const NativeCall& call) {
    Vm& vm = call.vm;
    const TextRef name = call.text(0);
    const auto character = vm.exported(name.view());
    if (!character) {
        vm.diag({"registerClass: no export named ", name.view()});
        return Value::boolean(false);
    }
    // Classes are kept by character, not by name. Registering again replaces the class, and
    // passing nothing takes it away.
    if (call.arg(1).is_nothing())
        vm.classes.erase(*character);
    else
        vm.classes.insert_or_assign(*character, call.arg(1));
    return Value::boolean(true);
}
constexpr NativeFunction object_static_table[] = {{"Object.registerClass", register_class}};

Result call_function(const NativeCall& call) {
    // f.call(o, 1, 2) runs f with o as `this` and the arguments 1 and 2. The check is needed
    // because subspan(1) of an empty span is undefined behaviour.
    return call.vm.call_value(call.self, call.arg(0), call.args.empty() ? call.args : call.args.subspan(1));
}
Result apply_function(const NativeCall& call) {
    const Elements* const given = call.vm.array_of(call.arg(1));
    // The copy below is paid for by its length. Without an array the function is called with no
    // arguments.
    if (given && !call.vm.account.spend(given->size() * Account::element)) return Value();
    const Elements args = given ? *given : Elements();  // a copy: the function may change the array
    return call.vm.call_value(call.self, call.arg(0), args);
}
constexpr NativeFunction function_table[] = {
    {"Function.prototype.call", call_function},
    {"Function.prototype.apply", apply_function},
};

// ---- Number, Boolean and Math

Result number_to_string(const NativeCall& call) {
    // Below 2^53, about 9.007e15, so whole numbers under it are exact in a double and so are their
    // digits.
    constexpr double most_exact = 9e15;
    const auto radix = call.args.empty() ? 0 : qv_base::to_int<std::uint32_t>(call.num(0));
    const double number = call.self.is_number() ? call.self.as_number() : not_a_number;
    // Fractions, huge numbers and a missing or unusable radix fall back to the usual text. The
    // comparison is negated so that NaN, for which it is false, takes this way too.
    if (radix < 2 || radix > 36 || !(std::abs(number) < most_exact) || number != std::trunc(number))
        return Value(call.vm.to_str(call.self));
    std::string digits;
    auto rest = static_cast<std::uint64_t>(std::abs(number));
    // The lowest digit comes first, hence the reversal: -255 in radix 16 collects "ff-" and
    // becomes "-ff". The body runs at least once, so 0 gives "0".
    do {
        digits += "0123456789abcdefghijklmnopqrstuvwxyz"[rest % radix];
        rest /= radix;
    } while (rest > 0);
    if (number < 0) digits += '-';
    std::ranges::reverse(digits);
    return Value::str(digits);
}
constexpr NativeFunction number_table[] = {{"Number.toString", number_to_string}};
constexpr NativeFunction boolean_table[] = {{"Boolean.toString", to_string}};

// The parameter type picks the double overload of the std functions.
template <double (*function)(double)>
Result math(const NativeCall& call) {
    return function(call.num(0));
}
template <double (*function)(double, double)>
Result math2(const NativeCall& call) {
    // Exactly two arguments are read, so Math.min(3, 1, 0) gives 1.
    return function(call.num(0), call.num(1));
}
double round_up_from_half(double x) {
    // Halves go up, also below zero: -2.5 gives -2, where std::round would give -3.
    return std::floor(x + 0.5);
}
double smaller(double a, double b) {
    // Comparisons with NaN are false, so without the test the result would depend on which side
    // the NaN is.
    return std::isnan(a) || std::isnan(b) ? not_a_number : b < a ? b : a;
}
double larger(double a, double b) {
    return std::isnan(a) || std::isnan(b) ? not_a_number : b > a ? b : a;
}
Result random_fraction(const NativeCall& call) {
    return next_random(call.vm);
}
constexpr NativeFunction math_table[] = {
    {"Math.abs", math<std::fabs>},    {"Math.ceil", math<std::ceil>},
    {"Math.floor", math<std::floor>}, {"Math.round", math<round_up_from_half>},
    {"Math.sqrt", math<std::sqrt>},   {"Math.sin", math<std::sin>},
    {"Math.cos", math<std::cos>},     {"Math.tan", math<std::tan>},
    {"Math.atan", math<std::atan>},   {"Math.atan2", math2<std::atan2>},
    {"Math.pow", math2<std::pow>},    {"Math.min", math2<smaller>},
    {"Math.max", math2<larger>},      {"Math.exp", math<std::exp>},
    {"Math.log", math<std::log>},     {"Math.random", random_fraction},
};

// ---- The flash package

Result new_color_transform(const NativeCall& call) {
    constexpr std::string_view names[] = {"redMultiplier", "greenMultiplier", "blueMultiplier", "alphaMultiplier",
                                          "redOffset",     "greenOffset",     "blueOffset",     "alphaOffset"};
    const ObjId made = call.vm.alloc(Plain{}, call.vm.object_proto);
    for (std::size_t i = 0; i < std::size(names); ++i) {
        // The four multipliers default to 1 and the four offsets to 0, which leaves colours
        // unchanged. Only arguments beyond the end get these; an undefined one that is passed is
        // converted instead.
        const double missing = i < 4 ? 1 : 0;
        put(call.vm, made, names[i], i < call.args.size() ? call.num(i) : missing);
    }
    return Value::object(made);
}
Result new_transform(const NativeCall& call) {
    const ObjId made = call.vm.alloc(Plain{}, call.vm.object_proto);
    put(call.vm, made, "movieClip", call.arg(0));
    return Value::object(made);
}
Result load_bitmap(const NativeCall& call) {
    const TextRef linkage = call.text(0);
    if (!call.vm.movie || !call.vm.account.spend(linkage->size)) return Value::null();
    // Only the size is looked up. The object that scripts get carries the name, width and height,
    // but no pixels.
    const auto image = call.vm.movie->image_sizes.find(std::string(linkage.view()));
    if (image == call.vm.movie->image_sizes.end()) return Value::null();
    const ObjId made = call.vm.alloc(Plain{}, call.vm.object_proto);
    put(call.vm, made, "linkage", linkage);
    put(call.vm, made, "width", static_cast<double>(image->second.first));
    put(call.vm, made, "height", static_cast<double>(image->second.second));
    return Value::object(made);
}
constexpr NativeFunction geom_table[] = {
    {"flash.geom.ColorTransform", new_color_transform},
    {"flash.geom.Transform", new_transform},
};
// The entry must be there even so, because install() hangs loadBitmap on it.
constexpr NativeFunction display_table[] = {{"flash.display.BitmapData", not_implemented}};
constexpr NativeFunction bitmap_table[] = {{"flash.display.BitmapData.loadBitmap", load_bitmap}};

}  // namespace

const std::span<const NativeFunction> constructors = constructor_table;
const std::span<const NativeFunction> global_functions = global_table;
const std::span<const NativeFunction> object_methods = object_table;
const std::span<const NativeFunction> object_statics = object_static_table;
const std::span<const NativeFunction> function_methods = function_table;
const std::span<const NativeFunction> number_methods = number_table;
const std::span<const NativeFunction> boolean_methods = boolean_table;
const std::span<const NativeFunction> math_functions = math_table;
const std::span<const NativeFunction> geom_classes = geom_table;
const std::span<const NativeFunction> display_classes = display_table;
const std::span<const NativeFunction> bitmap_statics = bitmap_table;

}  // namespace qv_gfx_vm::builtins
