/*
 * Resolves script names to values and decides where assignments land. Reads of variables go
 * through get_var, which splits paths and hands single names to lookup_var; that walks the scopes
 * outward and ends at the global object. Members go through find_member, which picks a prototype,
 * object or clip by the kind of value, and lookup, which follows the prototype chain. set_var and
 * set_member are the writing side, and set_var uses the reading side to find the holder of a path.
 * Long chains and long texts are paid for from the account, and a refusal there ends a search as
 * if nothing was found.
 */
#include <algorithm>

#include "qv-base/numbers.hpp"
#include "qv-gfx-vm/vm.hpp"

// How a name finds its value, and where an assignment lands.
namespace qv_gfx_vm {
namespace {

// Chains of prototypes and scopes longer than scripts ever make cost extra.
constexpr int usual_chain = 8;
// Scripts can set prototypes freely, even in a circle; this limit is what makes lookup end then.
constexpr int longest_prototype_chain = 65;

// Attributes of a text that may not be a name of the machine.
std::uint32_t index_of(const Text& name) {
    // Interned names carry these attributes ready-made; other texts have them worked out from
    // their letters on each call.
    return name.is_name ? name.index : index_named(name.view());
}
bool is_path(const Text& name) {
    return name.is_name ? name.is_path : leads_on(name.view());
}

// The parts of a path, one after the other. ".." is a part only between "/" or ":".
class Path {
public:
    explicit Path(std::string_view path) : rest_(path) {}

    // "../a.b" gives "_parent", "a", "b" and then an empty part. Runs of separators are skipped,
    // so a leading "/" adds no part of its own.
    std::string_view next() {  // empty at the end
        while (!rest_.empty() && is_separator(rest_.front())) {
            if (begins_part_ && rest_.starts_with("..") && (rest_.size() == 2 || is_slash(rest_[2]))) {
                rest_.remove_prefix(2);
                begins_part_ = false;
                return "_parent";
            }
            // After a dot this is false, so the two dots in "a..b" are plain separators and the
            // parts are "a" and "b".
            begins_part_ = is_slash(rest_.front());
            rest_.remove_prefix(1);
        }
        std::size_t length = 0;
        while (length < rest_.size() && !is_separator(rest_[length])) ++length;
        const std::string_view part = rest_.substr(0, length);
        rest_.remove_prefix(length);
        begins_part_ = false;
        return part;
    }

private:
    static bool is_slash(char letter) { return letter == '/' || letter == ':'; }
    static bool is_separator(char letter) { return letter == '.' || is_slash(letter); }

    std::string_view rest_;
    bool begins_part_ = true;
};

}  // namespace

// For names about to be written: the text is interned, and its cost is charged even if the table
// already knows it.
Text& Vm::name_of(const Value& value) {
    if (value.is_string() && value.text().is_name) return value.text();
    const TextRef text = to_str(value);
    account.charge(sizeof(Text) + text->size);
    return names.intern(text.view());
}

// For reading, so an unknown text is not added to the table. The result may then refer to the text
// held by keeper, which must live as long as the reference is used.
const Text& Vm::name_to_read(const Value& value, TextRef& keeper) {
    if (value.is_string() && value.text().is_name) return value.text();
    keeper = to_str(value);
    if (!account.spend(keeper->size)) return *keeper;
    const Text* known = names.find(keeper.view());
    return known ? *known : *keeper;
}

// ---- Reading

std::optional<Member> Vm::lookup(ObjId id, const Text& name) {
    // Elements, length and the redirection of super count only for the object that the search
    // starts from, not for its prototypes. After a super the flag stays set, so the parent's
    // prototype is treated as the start.
    bool is_first = true;
    for (int visited = 0; id != no_id && visited < longest_prototype_chain; ++visited) {
        // The first eight objects are free, each later one is paid for.
        if (visited >= usual_chain && !account.spend(Account::element)) break;
        const Obj& object = objects[id];
        if (name.role == Role::proto) {
            if (object.proto == no_id) return std::nullopt;
            return Member{Value::object(object.proto)};
        }
        if (is_first) {
            if (const Super* super = object.super()) {  // its members are those of the parent's prototype
                id = super->proto;
                continue;
            }
            if (const Elements* elements = object.elements()) {
                if (name.role == Role::length) return Member{static_cast<double>(elements->size())};
                const std::uint32_t index = index_of(name);
                if (index < elements->size()) return Member{(*elements)[index]};
                // An index past the end stops here: reading 5 from an array of three never reaches
                // the prototypes.
                if (index != Text::not_an_index) return std::nullopt;
            }
            is_first = false;
        }
        // The id tells on which object of the chain the value was found.
        if (const Value* own = object.members.find(name)) return Member{*own, id};
        id = object.proto;
    }
    return std::nullopt;
}

std::optional<Member> Vm::find_member(const Value& value, const Text& name) {
    switch (value.kind()) {
        case Value::Kind::boolean:
            return lookup(boolean_proto, name);
        case Value::Kind::number:
            return lookup(number_proto, name);
        case Value::Kind::string:
            if (name.role != Role::length) return lookup(string_proto, name);
            // Counting reads the whole text, so the price follows its size.
            if (!account.spend(value.text().size)) return std::nullopt;
            // Counts characters, not bytes: UTF-8 continuation bytes, 10xxxxxx, are left out, so a
            // letter stored as C3 A9 counts once.
            return Member{static_cast<double>(std::ranges::count_if(
                value.view(), [](char letter) { return (static_cast<unsigned char>(letter) & 0xC0) != 0x80; }))};
        case Value::Kind::object:
            return lookup(value.id(), name);
        case Value::Kind::clip:
            return clip_member(value.id(), name);
        default:
            return std::nullopt;
    }
}

// The second part of the result is the clip on whose scope the name was found; for locals, globals
// and "this" it is empty.
std::optional<Variable> Vm::lookup_var(const Text& name, const ScopeRef& scope, const Value& self) {
    if (name.role == Role::this_) return Variable{self, {}};
    int links = 0;
    for (const Scope* link = scope.get(); link; link = link->parent) {
        if (++links > usual_chain && !account.spend(Account::element)) return std::nullopt;
        if (link->kind == Scope::Kind::clip) {
            if (auto member = clip_member(link->id, name))
                return Variable{std::move(member->value), Value::clip(link->id)};
            continue;
        }
        // Must come before the search of the locals, or the first use of either name would slip
        // through to an outer scope.
        if (link->frame && (name.role == Role::arguments || name.role == Role::super_)) make_call_locals(*link->frame);
        if (const Value* local = link->variables->members.find(name)) return Variable{*local, {}};
    }
    if (auto member = lookup(global, name)) return Variable{std::move(member->value), {}};
    return std::nullopt;
}

std::optional<Variable> Vm::get_var(const Text& name, const ScopeRef& scope, const Value& self) {
    if (!is_path(name)) return lookup_var(name, scope, self);
    Path path(name.view());
    std::optional<Variable> found;
    // The first part is looked up as a variable, each later one as a member of the value before
    // it. For "a.b" the result holds the value of b together with a as its holder. A path without
    // parts finds nothing.
    for (std::string_view part = path.next(); !part.empty(); part = path.next()) {
        TextRef keeper;
        const Text& part_name = name_to_read(Value::str(part), keeper);
        if (!found) {
            found = lookup_var(part_name, scope, self);
        } else {
            auto member = find_member(found->value, part_name);
            if (!member) return std::nullopt;
            found = Variable{std::move(member->value), std::move(found->value)};
        }
        if (!found || !account.spend(Account::object)) return std::nullopt;
    }
    return found;
}

void Vm::make_call_locals(Frame& frame) {
    Members& locals = objects[frame.locals].members;
    Text& arguments = name("arguments");
    Text& super = name("super");
    // The flag is cleared first, so this happens at most once per call, and a local that already
    // has the name is kept.
    if (std::exchange(frame.lacks_arguments, false) && !locals.find(arguments))
        locals.set(arguments, new_array(Elements(frame.args.begin(), frame.args.end())));
    if (std::exchange(frame.lacks_super, false) && !locals.find(super))
        locals.set(super, make_super(frame.self, *frame.super));
}

// The object gets no prototype of its own; lookup goes on at context.proto instead.
Value Vm::make_super(const Value& self, const SuperCtx& context) {
    return Value::object(alloc(std::make_unique<Super>(context.proto, self, context.ctor), no_id));
}

// ---- Writing

void Vm::set_var(Text& name, const Value& value, const ScopeRef& scope, ClipId target) {
    if (name.is_path) {
        const std::string_view path = name.view();
        // "a.b.c" is split into the holder "a.b" and the member "c". If the holder isn't found,
        // the assignment is dropped.
        const std::size_t last = path.find_last_of("./:");
        TextRef keeper;
        const Text& holder = name_to_read(Value::str(path.substr(0, last)), keeper);
        if (const auto found = get_var(holder, scope, Value::clip(target)))
            set_member(found->value, name_of(Value::str(path.substr(last + 1))), value);
        return;
    }
    int links = 0;
    // The innermost scope that already knows the name takes the value. Unlike lookup_var this does
    // not try the global object, so a name known only there becomes a variable of the target clip.
    for (const Scope* link = scope.get(); link; link = link->parent) {
        if (++links > usual_chain && !account.spend(Account::element)) return;
        if (link->kind == Scope::Kind::clip) {
            if (clip_member(link->id, name)) return clip_set(link->id, name, value);
            continue;
        }
        if (link->frame && (name.role == Role::arguments || name.role == Role::super_)) make_call_locals(*link->frame);
        if (Value* local = link->variables->members.find(name)) {
            *local = value;
            return;
        }
    }
    clip_set(target, name, value);
}

namespace {

// A transform object's colours: multipliers are 1 and offsets 0 where it has none. "rgb" stands for a plain colour.
ScriptColor color_of(Vm& vm, const Value& transform) {
    constexpr std::array<std::string_view, 4> multipliers = {"redMultiplier", "greenMultiplier", "blueMultiplier",
                                                             "alphaMultiplier"};
    constexpr std::array<std::string_view, 4> offsets = {"redOffset", "greenOffset", "blueOffset", "alphaOffset"};
    const auto term = [&](std::string_view name, double missing) {
        const auto member = vm.find_member(transform, vm.name(name));
        return member && member->value.kind() != Value::Kind::undefined ? to_num(member->value) : missing;
    };
    ScriptColor color;
    for (std::size_t i = 0; i < 4; ++i) {
        color.mult[i] = term(multipliers[i], 1);
        color.add[i] = term(offsets[i], 0);
    }
    const auto rgb = vm.find_member(transform, vm.name("rgb"));
    if (rgb && rgb->value.is_number()) {
        // A number here overrides the red, green and blue terms but leaves alpha alone: 0xFF8000
        // gives offsets 255, 128 and 0, with multipliers 0 so that nothing of the old colour
        // remains.
        const auto bits = qv_base::to_int<std::uint32_t>(rgb->value.as_number());
        for (std::size_t i = 0; i < 3; ++i) {
            color.mult[i] = 0;
            color.add[i] = bits >> (16 - 8 * i) & 0xFF;
        }
    }
    return color;
}

void set_length(Vm& vm, Elements& elements, std::size_t length) {
    // Shrinking is always allowed. Growing needs leave for the added elements, and without it the
    // length stays as it was.
    if (length <= elements.size() || vm.may_grow(elements.size(), length - elements.size())) elements.resize(length);
}

}  // namespace

void Vm::set_member(const Value& target, Text& name, const Value& value) {
    if (target.is_clip()) return clip_set(target.id(), name, value);
    if (!target.is_object()) return;
    Obj& object = objects[target.id()];

    // There is no return here: the assigned value itself is still stored as a member further down.
    if (target.id() == global && name.role == Role::gfx_extensions) {
        if (truth(value))
            object.members.set(this->name("gfxVersion"), Value::str("2.2.64"));
        else
            object.members.erase(this->name("gfxVersion"));
    }
    if (name.role == Role::proto) {
        // Anything but an object cuts the chain.
        object.proto = value.is_object() ? value.id() : no_id;
        return;
    }
    if (Elements* elements = object.elements()) {
        // A length that isn't a number counts as 0 and empties the array.
        if (name.role == Role::length)
            return set_length(*this, *elements,
                              value.is_number() ? qv_base::to_int<std::uint32_t>(value.as_number()) : 0);
        if (name.index != Text::not_an_index) {
            // Writing index 5 of three elements makes the length 6. The size is tested again
            // afterwards because the growth may have been refused, and then the value is dropped.
            if (name.index >= elements->size()) set_length(*this, *elements, std::size_t{name.index} + 1);
            if (name.index < elements->size()) (*elements)[name.index] = value;
            return;
        }
    }
    if (object.super()) return;
    if (object.members.set(name, value)) account.charge(2 * Account::element);
    // The colours are copied into the clip now, so later changes to the transform object show only
    // once it is assigned again. The clip is taken from the object's own members, not from its
    // prototypes.
    if (name.role == Role::color_transform) {
        const Value* clip = object.members.find(this->name("movieClip"));
        if (clip && clip->is_clip()) clips[clip->id()].script_color = color_of(*this, value);
    }
}

}  // namespace qv_gfx_vm
