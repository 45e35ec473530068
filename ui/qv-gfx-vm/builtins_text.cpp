/*
 * Gives scripts the methods of strings and arrays, as native functions listed in tables by name.
 * Most text methods decode the receiver into 32-bit characters with characters(), work on places
 * in that copy and encode the result with text_of(); array methods are wrapped by of_array, which
 * first finds the elements of the receiver. Work in proportion to a text or an array is asked of
 * the VM's account before it is done. A refusal does not raise an error here: the method returns
 * an empty, shortened or unchanged result, and Vm::call_native checks the account afterwards.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <string>
#include <vector>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-gfx-vm/builtins.hpp"

// The methods of texts and arrays. Places in a text count characters.
namespace qv_gfx_vm::builtins {
namespace {

constexpr std::size_t nowhere = std::u32string_view::npos;

// ---- Texts

std::u32string characters(Vm& vm, const Value& value) {
    // Asks for four units for each unit of stored size, because every byte may become a character
    // of four bytes. When the account refuses, the text comes back empty and the callers carry on
    // with that.
    const TextRef text = vm.to_str(value);
    if (!vm.account.spend(std::size_t{4} * text->size)) return {};
    return qv_base::characters(text.view());
}

// The way back from characters to a stored text. When the account refuses, the result is an empty
// Value and not a text of length zero.
Value text_of(Vm& vm, std::u32string_view text) {
    if (!vm.account.make(text.size())) return {};
    return Value::str(qv_base::from_characters(text));
}

// Searches by the method of Knuth, Morris and Pratt: its time does not depend on what the texts hold.
class Search {
public:
    // Fills the table with the same extend() that find() uses, matching the wanted text against
    // itself. Entry i needs just the entries before it, so the loop must go upwards; entry 0 stays
    // 0. For "abab" the table is 0, 0, 1, 2.
    explicit Search(std::u32string_view wanted) : wanted_(wanted), borders_(wanted.size()) {
        for (std::size_t i = 1, border = 0; i < wanted.size(); ++i) {
            border = extend(border, wanted[i]);
            borders_[i] = border;
        }
    }

    std::size_t find(std::u32string_view text, std::size_t from) const {
        // An empty text is found where the search starts. It must be caught here, since extend()
        // would read the first wanted character.
        if (wanted_.empty()) return from;
        std::size_t matched = 0;
        for (std::size_t at = from; at < text.size(); ++at) {
            matched = extend(matched, text[at]);
            // Returning at once keeps matched below the wanted size, which extend() needs for its
            // index. Finding "ab" in "cab" ends at place 2 with 2 matched, so it starts at 2 + 1 -
            // 2 = 1.
            if (matched == wanted_.size()) return at + 1 - matched;
        }
        return nowhere;
    }

private:
    // How much of the wanted text matches with one more character.
    std::size_t extend(std::size_t matched, char32_t next) const {
        while (matched > 0 && wanted_[matched] != next) matched = borders_[matched - 1];
        // The loop stopped at a match or at zero. With "abab" wanted, three matched and 'a' next,
        // it falls from 3 to 1 to 0, and the 'a' then matches the first character, which gives 1.
        return wanted_[matched] == next ? matched + 1 : 0;
    }

    // A view, so the caller's string must outlive the Search.
    std::u32string_view wanted_;
    std::vector<std::size_t> borders_;  // of each beginning: its longest end that it also begins with
};

// Scripts see a failed search as -1.
double position(std::size_t found) {
    return found == nowhere ? -1 : static_cast<double>(found);
}

// Scripts go through whole texts like this, so only what lies before the character is looked at.
std::optional<char32_t> character_at(const NativeCall& call) {
    const TextRef text = call.vm.to_str(call.self);
    const double index = call.num(0);
    // Written so that NaN fails it too. The size counts bytes and is thus just an upper limit:
    // with three characters of two bytes, index 4 passes here, and the text running out below
    // gives nothing.
    if (!(index >= 0 && index < text->size) || !call.vm.account.spend(static_cast<std::size_t>(index)))
        return std::nullopt;
    std::string_view rest = text.view();
    // The index loses its fraction, so 2.7 looks at character 2. Characters differ in length, so
    // those before it have to be taken off one by one.
    for (auto left = static_cast<std::size_t>(index); left > 0 && !rest.empty(); --left) qv_base::take_character(rest);
    return rest.empty() ? std::nullopt : std::optional(qv_base::take_character(rest));
}
// A place outside the text gives an empty text, whereas charCodeAt gives NaN there.
Result char_at(const NativeCall& call) {
    const auto character = character_at(call);
    return character ? text_of(call.vm, {&*character, 1}) : Value::str("");
}
Result char_code_at(const NativeCall& call) {
    const auto character = character_at(call);
    return character ? static_cast<double>(*character) : std::numeric_limits<double>::quiet_NaN();
}

Result index_of(const NativeCall& call) {
    const std::u32string text = characters(call.vm, call.self);
    const std::u32string wanted = characters(call.vm, call.arg(0));
    const auto from = call.args.size() < 2 ? 0 : qv_base::to_int<std::uint64_t>(call.num(1));
    // A start at the very end is allowed, so an empty text can be found there; past the end even
    // that is not found.
    if (from > text.size()) return -1;
    return position(Search(wanted).find(text, from));
}
// Turns both texts around, so that the first match is the last one of the original. For "ab" in
// "abcab" it finds "ba" in "bacba" at 0, and 5 - 2 - 0 gives 3.
Result last_index_of(const NativeCall& call) {
    std::u32string text = characters(call.vm, call.self);
    std::u32string wanted = characters(call.vm, call.arg(0));
    std::ranges::reverse(text);
    std::ranges::reverse(wanted);
    const std::size_t found = Search(wanted).find(text, 0);
    // A match lies wholly inside the text, so the subtraction cannot go below zero. An empty
    // wanted text gives the length of the text.
    return position(found == nowhere ? nowhere : text.size() - wanted.size() - found);
}

Result substring(const NativeCall& call) {
    const std::u32string text = characters(call.vm, call.self);
    const auto place = [&](std::size_t argument) {
        return std::min<std::size_t>(qv_base::to_int<std::uint64_t>(call.num(argument)), text.size());
    };
    // Without a second argument the piece runs to the end. Both places are limited to the length,
    // and the next line accepts them in either order: (4, 1) on "hello" takes three characters
    // from place 1, "ell".
    const std::size_t a = place(0), b = call.args.size() < 2 ? text.size() : place(1);
    return text_of(call.vm, std::u32string_view(text).substr(std::min(a, b), std::max(a, b) - std::min(a, b)));
}
Result substr(const NativeCall& call) {
    const std::u32string text = characters(call.vm, call.self);
    const auto length = static_cast<double>(text.size());
    double start = call.num(0);
    // A negative start counts from the end: with length 5, -2 becomes 3 and -9 becomes 0. NaN
    // becomes the length, which leaves an empty text. The result lies between 0 and the length, as
    // substr() below throws for a start beyond the end; too large a count is cut there.
    start = std::isnan(start) ? length : start < 0 ? std::max(length + start, 0.0) : std::min(start, length);
    const auto count = call.args.size() < 2 ? text.size() : qv_base::to_int<std::uint64_t>(call.num(1));
    return text_of(call.vm, std::u32string_view(text).substr(static_cast<std::size_t>(start), count));
}
Result slice_text(const NativeCall& call) {
    const std::u32string text = characters(call.vm, call.self);
    // The difference is used as a length, so slice_range must give a start that is not above the
    // end. slice_array relies on the same.
    const auto [start, end] = slice_range(call, text.size());
    return text_of(call.vm, std::u32string_view(text).substr(start, end - start));
}

Result split(const NativeCall& call) {
    const std::u32string text = characters(call.vm, call.self);
    const std::u32string separator = characters(call.vm, call.arg(0));
    const Search search(separator);
    Elements pieces;
    // Adds one piece, or returns false when the array may not grow, which ends the loops below.
    // The array then holds the pieces made so far.
    const auto add = [&](std::size_t from, std::size_t to) {
        if (!call.vm.may_grow(pieces.size(), 1)) return false;
        call.vm.account.charge(sizeof(Text));
        pieces.push_back(text_of(call.vm, std::u32string_view(text).substr(from, to - from)));
        return true;
    };
    // The search finds an empty separator without moving on, so the loop further down would not
    // end. Here each character becomes a piece, and an empty text gives an empty array.
    if (separator.empty()) {
        for (std::size_t at = 0; at < text.size() && add(at, at + 1); ++at) {
        }
        return call.vm.new_array(std::move(pieces));
    }
    std::size_t start = 0;
    for (std::size_t found = search.find(text, 0); found != nowhere; found = search.find(text, start)) {
        if (!add(start, found)) break;
        start = found + separator.size();
    }
    // What follows the last separator is a piece even when it is empty: "a,b," gives "a", "b" and
    // "". An empty text gives one empty piece.
    add(start, text.size());
    return call.vm.new_array(std::move(pieces));
}

// The conversion is a template argument, so that each instance is a plain function that fits the
// table. It is paid for by the size of the old text, before the new one exists.
template <std::string (*convert)(std::string_view)>
Result change_case(const NativeCall& call) {
    const TextRef text = call.vm.to_str(call.self);
    if (!call.vm.account.make(std::size_t{4} * text->size)) return Value();
    return Value::str(convert(text.view()));
}

constexpr NativeFunction string_table[] = {
    {"String.charAt", char_at},
    {"String.charCodeAt", char_code_at},
    {"String.indexOf", index_of},
    {"String.lastIndexOf", last_index_of},
    {"String.substring", substring},
    {"String.substr", substr},
    {"String.slice", slice_text},
    {"String.split", split},
    {"String.toUpperCase", change_case<qv_base::to_upper>},
    {"String.toLowerCase", change_case<qv_base::to_lower>},
    {"String.toString", to_string},
};

Result from_char_code(const NativeCall& call) {
    std::u32string text;
    for (std::size_t i = 0; i < call.args.size(); ++i) {
        const auto code = qv_base::to_int<std::uint32_t>(call.num(i));
        // Surrogates are halves of a UTF-16 pair and no characters of their own. They are skipped
        // like codes above 0x10FFFF, so 65, 0xD800, 66 gives "AB".
        const bool is_surrogate = code >= 0xD800 && code < 0xE000;
        if (!is_surrogate && code <= 0x10FFFF) text += static_cast<char32_t>(code);
    }
    return text_of(call.vm, text);
}
constexpr NativeFunction string_static_table[] = {{"String.fromCharCode", from_char_code}};

// ---- Arrays. On anything else their methods do nothing.

template <Result (*method)(const NativeCall& call, Elements& elements)>
Result of_array(const NativeCall& call) {
    // The methods work on the array's own elements through this pointer, so push, pop, shift,
    // unshift and reverse change the array in place.
    Elements* const elements = call.vm.array_of(call.self);
    return elements ? method(call, *elements) : Value();
}

Result push(const NativeCall& call, Elements& elements) {
    // The arguments go in together or not at all. A script can tell from the returned length,
    // which stays the same after a refusal.
    if (call.vm.may_grow(elements.size(), call.args.size()))
        elements.insert(elements.end(), call.args.begin(), call.args.end());
    return static_cast<double>(elements.size());
}
Result pop(const NativeCall&, Elements& elements) {
    if (elements.empty()) return Value();
    Value last = std::move(elements.back());
    elements.pop_back();
    return last;
}
Result shift(const NativeCall& call, Elements& elements) {
    // Taking the first element moves the rest down, so this costs by the length of the array,
    // unlike pop. A refusal leaves the array as it was and looks like an empty one.
    if (elements.empty() || !call.vm.account.spend(elements.size() * Account::element)) return Value();
    Value first = std::move(elements.front());
    elements.erase(elements.begin());
    return first;
}
Result unshift(const NativeCall& call, Elements& elements) {
    if (call.vm.account.spend(elements.size() * Account::element) &&
        call.vm.may_grow(elements.size(), call.args.size()))
        elements.insert(elements.begin(), call.args.begin(), call.args.end());
    return static_cast<double>(elements.size());
}

Result join(const NativeCall& call, Elements& elements) {
    Vm& vm = call.vm;
    const TextRef separator = call.args.empty() ? TextRef(",") : call.text(0);
    if (!vm.account.spend(elements.size() * Account::element)) return Value();
    std::string joined;
    for (std::size_t i = 0; i < elements.size(); ++i) {
        const TextRef text = vm.to_str(elements[i]);
        // Paid piece by piece before anything is appended, so the joined text cannot run ahead of
        // the account. The separator is counted for the first element too, though it is not
        // written there.
        if (!vm.account.make(std::size_t{separator->size} + text->size)) return Value();
        if (i > 0) joined += separator.view();
        joined += text.view();
    }
    return Value::str(joined);
}

Result slice_array(const NativeCall& call, Elements& elements) {
    const auto [start, end] = slice_range(call, elements.size());
    if (!call.vm.account.spend((end - start) * Account::element)) return Value();
    const auto from = elements.begin() + static_cast<std::ptrdiff_t>(start);
    return call.vm.new_array(Elements(from, from + static_cast<std::ptrdiff_t>(end - start)));
}

Result concat(const NativeCall& call, Elements& elements) {
    Elements all;
    // What may not be added is left out as a whole, and the later arguments are still tried.
    const auto append = [&](std::span<const Value> more) {
        if (call.vm.may_grow(all.size(), more.size())) all.insert(all.end(), more.begin(), more.end());
    };
    append(elements);
    for (const Value& arg : call.args) {
        const Elements* const array = call.vm.array_of(arg);
        // An array is opened one level deep, and other values are added as they are: [1, 2] with
        // [3, [4]] and 5 gives 1, 2, 3, [4], 5.
        append(array ? std::span<const Value>(*array) : std::span(&arg, 1));
    }
    return call.vm.new_array(std::move(all));
}

// Returns the receiver itself and not a copy, also when the account refused and the order is
// unchanged.
Result reverse(const NativeCall& call, Elements& elements) {
    if (call.vm.account.spend(elements.size() * Account::element)) std::ranges::reverse(elements);
    return call.self;
}

constexpr NativeFunction array_table[] = {
    {"Array.push", of_array<push>},       {"Array.pop", of_array<pop>},         {"Array.shift", of_array<shift>},
    {"Array.unshift", of_array<unshift>}, {"Array.join", of_array<join>},       {"Array.slice", of_array<slice_array>},
    {"Array.concat", of_array<concat>},   {"Array.reverse", of_array<reverse>}, {"Array.toString", to_string},
};

}  // namespace

// The tables are local to this file, and these spans are how other code reaches them.
const std::span<const NativeFunction> string_methods = string_table;
const std::span<const NativeFunction> string_statics = string_static_table;
const std::span<const NativeFunction> array_methods = array_table;

}  // namespace qv_gfx_vm::builtins
