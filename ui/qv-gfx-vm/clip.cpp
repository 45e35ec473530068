/*
 * Keeps the tree of clips, in which each clip has a slot in clips and an entry by depth in its
 * parent's children. create_clip fills a slot, links it to the parent and then runs the first
 * frame and the constructor; remove_clip marks a clip and those below it and unlinks them. Two
 * things must stay true through every change: the key of an entry equals the depth of its clip,
 * and a name counts the clips that bear it and are not removed. Transforms, measuring and paths
 * build on the same tree.
 */
#include "qv-gfx-vm/clip.hpp"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "qv-gfx-vm/vm.hpp"

// The tree of clips: making, moving and removing them.
namespace qv_gfx_vm {

namespace formats = qv_gfx_formats;

namespace clip {

Xf transform_of(const std::shared_ptr<const formats::Place>& place) {
    Xf transform{{}, place->matrix, place->color_transform, place->clip_depth, place->blend_mode};
    // The filters share ownership of the whole place and point into it, so they stay valid as long
    // as a clip holds them. An empty list stays unset, which apply_xf takes as no change.
    if (!place->filters.empty()) transform.filters = Filters(place, &place->filters);
    return transform;
}

// The order of the three tests drops both brackets with what is between them: "a<b>c</b>" gives
// "ac". A '<' that is not closed drops the rest, and a '>' outside a tag stays.
std::string strip_tags(std::string_view text) {
    std::string plain;
    bool in_tag = false;
    for (const char letter : text) {
        if (letter == '<') in_tag = true;
        if (!in_tag) plain += letter;
        if (letter == '>') in_tag = false;
    }
    return plain;
}

}  // namespace clip

namespace {

// A text field's script object begins with its text.
void put_texts(Vm& vm, ObjId object, const formats::EditText& field) {
    const std::string html = field.initial_text.value_or("");
    // text is without tags just when the field is HTML; htmlText holds the text as it was given in
    // both cases.
    const std::string text = field.is_html() ? clip::strip_tags(html) : html;
    vm.account.charge(html.size() + text.size());
    Members& members = vm.objects[object].members;
    members.set(vm.name("text"), Value::str(text));
    members.set(vm.name("htmlText"), Value::str(html));
    members.set(vm.name("variable"), Value::str(field.variable_name));
}

}  // namespace

std::optional<std::uint16_t> Vm::exported(std::string_view linkage) {
    // Paid for by length, because the lookup copies the name. A refusal looks the same as a name
    // that is not exported.
    if (!movie || !account.spend(linkage.size())) return std::nullopt;
    const auto found = movie->exports.find(std::string(linkage));
    return found == movie->exports.end() ? std::nullopt : std::optional(found->second);
}

ClipId Vm::new_clip(Clip clip) {
    ClipId id = first_free_clip_;
    if (id == no_id)
        id = clips.add();
    else
        first_free_clip_ = clips[id].parent;
    // Slots are used again but this number is not, so clip_path can tell unnamed clips apart by
    // it.
    clip.number = clips_made_++;
    // Must come before the move below, which takes the name out of clip.
    if (!clip.is_removed) {
        ++clip.name->clips;
        clip.name->latest_clip = id;
    }
    clips[id] = std::move(clip);
    return id;
}

ClipId Vm::create_clip(ClipId parent, std::int32_t depth, std::optional<std::uint16_t> character, std::string_view name,
                       bool from_timeline, const Xf& transform, ObjId init) {
    // Failures give gone_clip, which is also refused as a parent, so a script can go on with it.
    // These returns lie before the nesting is counted; a return added further down would have to
    // count it back.
    if (parent == gone_clip || !account.has_room()) return gone_clip;
    if (!account.make(Account::clip + name.size())) {
        diag({"no room for another clip in ", clip_path(parent)});
        return gone_clip;
    }
    // Limits both the calls in progress, since a first frame or a constructor can make more clips,
    // and the depth of the tree, which remove_clip walks by recursion.
    if (nesting >= most_nesting || clips[parent].level >= most_nesting) {
        diag({"clips are nested too deeply in ", clip_path(parent)});
        return gone_clip;
    }
    ++nesting;

    Clip made;
    const formats::EditText* field = nullptr;
    if (character && movie) {
        const auto found = movie->characters.find(*character);
        const auto* sprite = found == movie->characters.end() ? nullptr : std::get_if<SpriteChar>(&found->second);
        const auto* text = found == movie->characters.end() ? nullptr : std::get_if<TextChar>(&found->second);
        // A character that the movie does not have becomes a static clip with no timeline.
        made.kind = sprite ? Clip::Kind::sprite : text ? Clip::Kind::text : Clip::Kind::static_;
        if (sprite) made.timeline = sprite->timeline;
        if (text) field = text->field.get();
    }

    // A character with a class of its own becomes an object of that class.
    Value constructor;
    if (const auto class_ = classes.find(character.value_or(0)); character && class_ != classes.end())
        constructor = class_->second;
    // A class decides the prototype just when its prototype member is an object; otherwise the
    // usual one for clips stays.
    ObjId prototype = clip_proto;
    if (!constructor.is_nothing())
        if (const auto member = find_member(constructor, this->name("prototype")); member && member->value.is_object())
            prototype = member->value.id();

    made.object = alloc(Plain{}, prototype);
    if (field) put_texts(*this, made.object, *field);
    made.character_id = character.value_or(0);
    made.parent = parent;
    made.depth = depth;
    made.level = clips[parent].level + 1;
    made.is_from_timeline = from_timeline;
    // Interned, so clips of the same name share one Text and the counts kept in it.
    made.name = TextRef(&names.intern(name));
    const ClipId id = new_clip(std::move(made));
    apply_xf(id, transform);
    if (init != no_id)
        for (const auto& [member, value] : objects[init].members.entries()) clip_set(id, *member, value);

    auto& siblings = clips[parent].children;
    // The earlier clip at this depth goes before the new one is entered. The other way round,
    // remove_clip would find an entry that is not its own and leave it.
    if (const auto before = siblings.find(depth); before != siblings.end()) remove_clip(before->second);
    siblings[depth] = id;

    // By now the clip is linked and has its transform and first members, so the frame's code can
    // find it under its parent. The constructor runs after that; if it fails, this is noted and
    // the clip stays.
    run_frame_ops(id, 1, true);
    if (!constructor.is_nothing()) {
        const Result result = call_value(constructor, Value::clip(id), {}, context_of(prototype));
        if (!result) diag({"constructor of ", clip_path(id), ": ", result.error().message});
    }
    --nesting;
    return id;
}

void Vm::remove_clip(ClipId id) {
    Clip& clip = clips[id];
    if (clip.is_removed) return;
    // Marked before the children are removed, so that a second removal does nothing and the name
    // is counted down once.
    clip.is_removed = true;
    --clip.name->clips;
    // The children are taken out first, because each recursive call looks for its own entry in the
    // parent's map, which must not be the one walked here.
    for (const auto& [depth, child] : std::exchange(clip.children, {})) remove_clip(child);
    if (clip.parent == no_id) return;
    auto& siblings = clips[clip.parent].children;
    // The depth may belong to another clip by now, whose entry must stay.
    if (const auto entry = siblings.find(clip.depth); entry != siblings.end() && entry->second == id)
        siblings.erase(entry);
}

void Vm::swap_clips(ClipId id, ClipId partner) {
    Clip& clip = clips[id];
    Clip& other = clips[partner];
    // Just siblings can be swapped, as a depth has a meaning only under one parent. The root has
    // no parent and stays where it is.
    if (clip.is_removed || other.is_removed || clip.parent == no_id || clip.parent != other.parent) return;
    std::swap(clip.depth, other.depth);
    // Both entries are overwritten and none is erased: with depths 3 and 7, id is then under 7 and
    // partner under 3.
    clips[clip.parent].children[clip.depth] = id;
    clips[clip.parent].children[other.depth] = partner;
}

void Vm::move_clip(ClipId id, std::int32_t depth) {
    Clip& clip = clips[id];
    if (clip.is_removed || clip.parent == no_id) return;
    auto& siblings = clips[clip.parent].children;
    // A taken depth makes this a swap, so no clip is lost. Moving a clip to the depth it already
    // has swaps it with itself and changes nothing.
    if (const auto there = siblings.find(depth); there != siblings.end()) return swap_clips(id, there->second);
    // Needs the old depth, so clip.depth may change just after this.
    siblings.erase(clip.depth);
    siblings[depth] = id;
    clip.depth = depth;
}

void Vm::rename_clip(ClipId id, const Value& name) {
    Clip& clip = clips[id];
    Text& new_name = name_of(name);
    // A removed clip was already taken out of the count of its old name, so it gets the new name
    // without being counted.
    if (!clip.is_removed) {
        --clip.name->clips;
        ++new_name.clips;
        new_name.latest_clip = id;
    }
    clip.name = TextRef(&new_name);
}

// Parts that the transform does not set keep their present state, so a change of colour, for
// instance, leaves the position alone.
void Vm::apply_xf(ClipId id, const Xf& transform) {
    Clip& clip = clips[id];
    PlaceState& placement = clip.placement;
    if (transform.matrix) {
        const def::Decomposed place = def::decompose(*transform.matrix);
        // placement keeps the matrix together with the scales and rotation that belong to it,
        // while the clip gets its own copy of those. They have to be set in one go here.
        placement.matrix = transform.matrix;
        clip.x = place.x;
        clip.y = place.y;
        clip.x_scale = placement.x_scale = place.x_scale;
        clip.y_scale = placement.y_scale = place.y_scale;
        clip.rotation = placement.rotation = place.rotation;
    }
    if (transform.color_transform) {
        placement.color_transform = transform.color_transform;
        clip.alpha = def::alpha_percent(*transform.color_transform);
    }
    if (transform.blend_mode) placement.blend_mode = *transform.blend_mode;
    if (transform.clip_depth) placement.clip_depth = transform.clip_depth;
    if (transform.filters) placement.filters = transform.filters;
}

// In the clip's own coordinates. Rotated children are measured as if they were not.
std::optional<Bounds> Vm::clip_bounds(ClipId id, int level) {
    // Counts from the level the caller passes. Clips further down add nothing to the result.
    constexpr int deepest = 16;
    const Clip& clip = clips[id];
    if (level > deepest || clip.is_removed) return std::nullopt;
    // A clip that is no sprite takes the bounds of its character, and its children are then not
    // looked at.
    if (clip.kind != Clip::Kind::sprite && movie)
        if (const auto own = movie->bounds.find(clip.character_id); own != movie->bounds.end()) return own->second;

    std::optional<Bounds> all;
    for (const auto& [depth, child_id] : clip.children) {
        // When the account refuses, the bounds of the children seen so far are returned.
        if (!account.spend(Account::object)) break;
        const Clip& child = clips[child_id];
        const auto inner = child.is_visible ? clip_bounds(child_id, level + 1) : std::nullopt;
        if (!inner) continue;
        // Scales are percentages: 0 to 10 at 50 percent and moved by 5 becomes 5 to 10. A negative
        // scale turns the ends around, at -100 percent into 5 and -5, which is why the smaller and
        // the larger are picked below.
        const double x1 = inner->x_min * (child.x_scale / 100) + child.x;
        const double x2 = inner->x_max * (child.x_scale / 100) + child.x;
        const double y1 = inner->y_min * (child.y_scale / 100) + child.y;
        const double y2 = inner->y_max * (child.y_scale / 100) + child.y;
        const Bounds bounds{std::fmin(x1, x2), std::fmin(y1, y2), std::fmax(x1, x2), std::fmax(y1, y2)};
        if (!all) all = bounds;
        all = Bounds{std::fmin(all->x_min, bounds.x_min), std::fmin(all->y_min, bounds.y_min),
                     std::fmax(all->x_max, bounds.x_max), std::fmax(all->y_max, bounds.y_max)};
    }
    return all;
}

// "_level0.menu.instance7": clips without a name are numbered as they were made. A path of absurd length breaks off.
std::string Vm::clip_path(ClipId id) {
    constexpr std::size_t longest = 1 << 16;
    std::vector<ClipId> line;
    // Collects the clips from the inside out, without the root, so the next loop goes backwards.
    // The root itself is just "_level0".
    for (; clips[id].parent != no_id; id = clips[id].parent) line.push_back(id);
    std::string path = "_level0";
    for (const ClipId each : line | std::views::reverse) {
        const Clip& clip = clips[each];
        // Tested before a name is added, and each name is cut to the same limit, so a path has at
        // most 65536 + 1 + 65536 bytes.
        if (path.size() > longest) break;
        path += '.';
        path += clip.name->size == 0 ? "instance" + std::to_string(clip.number)
                                     : std::string(clip.name.view().substr(0, longest));
    }
    account.charge(path.size());
    return path;
}

}  // namespace qv_gfx_vm
