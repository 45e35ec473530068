/*
 * Reads and writes the members that scripts see on a clip. clip_member tries the built-in
 * properties by the role of the name, then the child clips, and last the clip's object with its
 * prototypes. clip_set sends names with a case of their own to the clip's fields or to
 * rename_clip, and stores the others on that object. A property that has no value lets the search
 * go on, so an empty result of property is no error.
 */
#include <algorithm>
#include <cmath>

#include "qv-gfx-vm/vm.hpp"

// A clip as scripts see it: its properties, then its children by their names, then its variables.
namespace qv_gfx_vm {
namespace {

double width_of(const std::optional<Bounds>& bounds) {
    return bounds ? bounds->x_max - bounds->x_min : 0;
}
double height_of(const std::optional<Bounds>& bounds) {
    return bounds ? bounds->y_max - bounds->y_min : 0;
}

// Turns "a.b" into "a/b", the form in which the target property gives a path.
Value slashed(std::string path) {
    std::ranges::replace(path, '.', '/');
    return Value::str(path);
}

// How large a text field's text is, where the game can measure it.
std::optional<std::pair<double, double>> text_size(Vm& vm, const Clip& clip) {
    // Nothing is measured without a movie, for a character that isn't a text, or for a text
    // without a font.
    if (!vm.movie) return std::nullopt;
    const auto character = vm.movie->characters.find(clip.character_id);
    const auto* text = character == vm.movie->characters.end() ? nullptr : std::get_if<TextChar>(&character->second);
    if (!text || !text->field->font_id) return std::nullopt;
    constexpr std::uint16_t usual_height = 240;
    const auto member = vm.lookup(clip.object, vm.name("text"));
    const TextRef letters = member ? vm.to_str(member->value) : TextRef("");
    // Font heights are stored in twentieths, so the usual 240 is passed on as 12. A clip without a
    // text member is measured as an empty text.
    return vm.host.text_metrics(*text->field->font_id, text->field->font_height.value_or(usual_height) / 20.0,
                                letters.view());
}

std::optional<Value> property(Vm& vm, ClipId id, Role role) {
    const Clip& clip = vm.clips[id];
    const auto some = [](std::optional<ClipId> other) {
        return other ? std::optional(Value::clip(*other)) : std::nullopt;
    };
    switch (role) {
        case Role::x:
            return clip.x;
        case Role::y:
            return clip.y;
        case Role::x_scale:
            return clip.x_scale;
        case Role::y_scale:
            return clip.y_scale;
        case Role::rotation:
            return clip.rotation;
        case Role::alpha:
            return clip.alpha;
        case Role::visible:
            return Value::boolean(clip.is_visible);
        case Role::width:
            // Scales are percentages: bounds 200 wide at a scale of -50 give 100, as a mirrored
            // clip still has a positive width.
            return std::abs(clip.x_scale) * width_of(vm.clip_bounds(id)) / 100;
        case Role::height:
            return std::abs(clip.y_scale) * height_of(vm.clip_bounds(id)) / 100;
        case Role::name:
            return Value(clip.name);
        case Role::target:
            return slashed(vm.clip_path(id));
        case Role::parent:
            return some(clip.parent == no_id ? std::nullopt : std::optional(clip.parent));
        case Role::root:
            return some(vm.root);
        case Role::x_mouse:
            return vm.mouse_x;
        case Role::y_mouse:
            return vm.mouse_y;
        case Role::current_frame:
            return static_cast<double>(clip.current_frame);
        case Role::total_frames:
            // Clips without a timeline count as having a single frame.
            return clip.timeline ? static_cast<double>(clip.timeline->frame_count()) : 1;
        default:
            return std::nullopt;
    }
}

}  // namespace

std::optional<Member> Vm::clip_member(ClipId id, const Text& name) {
    const Clip& clip = clips[id];
    // Relies on the order of the Role values: those from x to total_frames must stay together. A
    // role in this range without a case in property falls through to children and variables.
    if (name.role >= Role::x && name.role <= Role::total_frames) {
        if (auto value = property(*this, id, name.role)) return Member{*std::move(value)};
        // A clip without a parent, or a movie without a root, may have variables of these names.
    } else if ((name.role == Role::text_width || name.role == Role::text_height) && clip.kind == Clip::Kind::text) {
        const auto size = text_size(*this, clip);
        // Unlike the properties above, a size that can't be had ends the search instead of trying
        // the variables.
        if (!size) return std::nullopt;
        return Member{name.role == Role::text_width ? size->first : size->second};
    }
    // With a single bearer of the name, comparing its parent saves the walk over the children.
    // Names are compared by address, which works because they are interned.
    if (name.clips == 1 && clips[name.latest_clip].name.get() == &name && !clips[name.latest_clip].is_removed) {
        if (clips[name.latest_clip].parent == id) return Member{Value::clip(name.latest_clip)};
    } else if (name.clips != 0) {
        // The walk is paid for by the number of children. Of several with the same name, the first
        // one not removed wins.
        if (!account.spend(clip.children.size() * Account::element)) return std::nullopt;
        for (const auto& [depth, child] : clip.children)
            if (clips[child].name.get() == &name && !clips[child].is_removed) return Member{Value::clip(child)};
    }
    return lookup(clip.object, name);
}

void Vm::clip_set(ClipId id, Text& name, const Value& value) {
    // This clip stands in for all lost references, so a value stored on it would show up through
    // each of them.
    if (id == gone_clip) return;
    Clip& clip = clips[id];
    const auto set_number = [&](double& property) {
        const double number = to_num(value);
        // A value that isn't a number leaves the property as it was.
        if (!std::isnan(number)) property = number;
    };
    switch (name.role) {
        case Role::x:
            return set_number(clip.x);
        case Role::y:
            return set_number(clip.y);
        case Role::x_scale:
            return set_number(clip.x_scale);
        case Role::y_scale:
            return set_number(clip.y_scale);
        case Role::rotation:
            return set_number(clip.rotation);
        case Role::alpha:
            return set_number(clip.alpha);
        case Role::name:
            return rename_clip(id, value);
        case Role::visible: {
            const double number = to_num(value);  // of a boolean 0 or 1
            // Hides the clip for 0 and for what can't be read as a number; other numbers show it,
            // negative ones too.
            clip.is_visible = number != 0 && !std::isnan(number);
            return;
        }
        default:
            if (objects[clip.object].members.set(name, value)) account.charge(2 * Account::element);
    }
}

}  // namespace qv_gfx_vm
