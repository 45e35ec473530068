/*
 * Sets up the machine and holds what its other parts use to make objects, report trouble and
 * convert values. Arrays get their object from alloc; to_str and append_elements call each other
 * to write arrays, and loose_eq uses to_str to compare objects with plain values. The account is
 * shared by all of this: some costs are merely charged, while others are asked for first and may
 * be refused, which cuts the result short.
 */
#include "qv-gfx-vm/vm.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "qv-base/text.hpp"
#include "qv-gfx-vm/builtins.hpp"

namespace qv_gfx_vm {

Vm::Vm(Recorder recorder) : host(std::move(recorder)), random(0x2545F4914F6CDD1D) {
    // Runs in the body because it needs the machine's members to be built already.
    builtins::install(*this);
}

ObjId Vm::alloc(Class class_, ObjId proto) {
    account.charge(Account::object);
    // Free objects form a list linked through their `proto`, ended by no_id. The link must be read
    // before `proto` is overwritten below.
    ObjId id = first_free_object_;
    if (id == no_id)
        id = objects.add();
    else
        first_free_object_ = objects[id].proto;
    Obj& object = objects[id];
    object.proto = proto;
    object.is_free = false;
    object.class_ = std::move(class_);
    return id;
}

Value Vm::new_array(Elements elements) {
    // Pays for the elements only, while their number is still known; alloc charges for the object
    // itself.
    account.charge(elements.size() * Account::element);
    return Value::object(alloc(std::move(elements), array_proto));
}

// True means that the elements are paid for and the caller may add them. A length of exactly
// `most_elements` is still allowed. Only excess length is reported here, not a refusal by the
// account.
bool Vm::may_grow(std::size_t length, std::size_t more) {
    if (length + more > most_elements) {
        diag({"array is too long"});
        return false;
    }
    return account.make(more * Account::element);
}

void Vm::diag(std::initializer_list<std::string_view> parts) {
    constexpr std::size_t most = 10'000, longest = 1'000;
    // Once the list is full, new messages are dropped and the oldest stay.
    if (diags.size() >= most) return;
    std::string message;
    // A UTF-8 character has at most four bytes, so the first 1,000 characters lie within this cut,
    // and a character split by it falls away below.
    for (const std::string_view part : parts) message += part.substr(0, 4 * longest);
    if (current_clip) message += " [" + clip_path(*current_clip).substr(0, 4 * longest) + "]";

    // Counts characters, not bytes, so as not to split one. `rest` ends as the surplus: of 1,200
    // plain letters 200 are left over, and the message shrinks to 1,000.
    if (message.size() > longest) {
        std::string_view rest = message;
        for (std::size_t characters = 0; characters < longest && !rest.empty(); ++characters)
            qv_base::take_character(rest);
        message.resize(message.size() - rest.size());
    }
    // Names come from the movie. On a console or in a log they must not begin a line, nor command the terminal.
    std::ranges::replace_if(
        message, [](unsigned char byte) { return byte < ' ' || byte == 0x7F; }, ' ');
    diags.push_back(std::move(message));
}

std::string_view Vm::type_name(const Value& value) const {
    switch (value.kind()) {
        case Value::Kind::undefined:
            return "undefined";
        case Value::Kind::null:
            return "null";
        case Value::Kind::boolean:
            return "boolean";
        case Value::Kind::number:
            return "number";
        case Value::Kind::string:
            return "string";
        case Value::Kind::object:
            return is_callable(value) ? "function" : "object";
        case Value::Kind::clip:
            break;
    }
    return "movieclip";
}

namespace {

// An array's elements, and those of arrays in it. Arrays that lie deeper, and so those that hold themselves, read
// empty.
void append_elements(Vm& vm, std::string& out, const Elements& elements, int level) {
    constexpr int deepest = 64;
    // The depth alone would not hold back an array that contains itself twice, since the work
    // doubles with each level. Paying for each array's elements does.
    if (level > deepest || !vm.account.spend(elements.size() * Account::element)) return;
    bool is_first = true;
    for (const Value& element : elements) {
        // The comma comes before the check for nothing, so an array of 1, null and 2 reads "1,,2".
        if (!std::exchange(is_first, false)) out += ',';
        if (element.is_nothing()) continue;
        if (const Elements* inner = vm.array_of(element)) {
            append_elements(vm, out, *inner, level + 1);
        } else {
            const TextRef text = vm.to_str(element);
            // Paid before it is added; on a refusal this array's text ends here.
            if (!vm.account.make(text->size)) return;
            out += text.view();
        }
    }
}

// Expects a whole number within 64 bits. Its longest text has 20 characters, so the buffer
// suffices.
TextRef whole_number(double number) {
    std::array<char, 24> digits;
    const char* const end =
        std::to_chars(digits.data(), digits.data() + digits.size(), static_cast<std::int64_t>(number)).ptr;
    return TextRef(std::string_view(digits.data(), end));
}

}  // namespace

TextRef Vm::to_str(const Value& value) {
    switch (value.kind()) {
        case Value::Kind::undefined:
            return TextRef("undefined");
        case Value::Kind::null:
            return TextRef("null");
        case Value::Kind::boolean:
            return TextRef(value.as_boolean() ? "true" : "false");
        case Value::Kind::number: {
            const double number = value.as_number();
            account.charge(Account::element);
            // A shorter way to the same text that num_to_string would give. Not-a-number and
            // infinity fail the first test, and negative zero becomes "0".
            if (std::abs(number) < 1e15 && number == std::trunc(number)) return whole_number(number);
            return TextRef(num_to_string(number));
        }
        case Value::Kind::string:
            // Shares the text instead of copying it.
            return TextRef(&value.text());
        case Value::Kind::clip:
            return TextRef(clip_path(value.id()));
        case Value::Kind::object:
            break;
    }
    if (is_callable(value)) return TextRef("[type Function]");
    const Elements* elements = array_of(value);
    if (!elements) return TextRef("[object Object]");
    std::string joined;
    append_elements(*this, joined, *elements, 1);
    return TextRef(joined);
}

bool Vm::loose_eq(const Value& left, const Value& right) {
    using Kind = Value::Kind;
    // Undefined and null equal each other and nothing else, so 0 or an empty text does not match
    // them.
    if (left.is_nothing() || right.is_nothing()) return left.is_nothing() && right.is_nothing();
    if (left.kind() == right.kind()) {
        // Comparing long texts costs; if the account refuses, they count as different.
        if (left.is_string() && !account.spend(left.text().size)) return false;
        return is_same(left, right);
    }
    // Booleans turn into numbers first: true against "1" becomes 1 against "1", which is equal.
    if (left.kind() == Kind::boolean) return loose_eq(to_num(left), right);
    if (right.kind() == Kind::boolean) return loose_eq(left, to_num(right));
    const bool left_is_plain = left.is_number() || left.is_string();
    const bool right_is_plain = right.is_number() || right.is_string();
    if (left_is_plain && right_is_plain) return to_num(left) == to_num(right);
    // An object or clip is compared by its text. An array holding 5 against the number 5 becomes
    // "5" against 5, and then 5 against 5. Each such step leaves two plain values, so the
    // recursion ends.
    if (right_is_plain) return loose_eq(to_str(left), right);
    if (left_is_plain) return loose_eq(left, to_str(right));
    return false;  // an object and a clip
}

Arg Vm::to_arg(const Value& value) {
    switch (value.kind()) {
        case Value::Kind::null:
            return Arg::null();
        case Value::Kind::boolean:
            return value.as_boolean();
        case Value::Kind::number:
            return value.as_number();
        case Value::Kind::string:
            account.charge(value.text().size);
            return Arg::str(value.view());
        // Undefined, objects and clips all become an empty Arg; the host gets no hold on the
        // machine's objects.
        default:
            return {};
    }
}

Value Vm::from_arg(const Arg& arg) {
    switch (arg.kind()) {
        case Arg::Kind::Undefined:
            return {};
        case Arg::Kind::Null:
            return Value::null();
        case Arg::Kind::Bool:
            return Value::boolean(*arg.boolean());
        case Arg::Kind::Num:
            return *arg.number();
        case Arg::Kind::Str:
            break;
    }
    // Only texts get here, so text() may be dereferenced. The letters are copied into a text of
    // the machine, which is paid for first.
    account.charge(arg.text()->size());
    return Value::str(*arg.text());
}

}  // namespace qv_gfx_vm
