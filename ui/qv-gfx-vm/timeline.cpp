/*
 * Turns the frames of a timeline into changes to a clip's children, and takes a clip from one
 * frame to another. Going forward carries out the operations of the frames passed. Going back, or
 * to the frame it is on already, plays the timeline into tables first and then alters the children
 * to match. Scripts are not run here but put in the machine's queue. Walking through frames is
 * paid for from the account, and a refusal ends it early.
 */
#include <algorithm>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-gfx-vm/vm.hpp"

// What happens on a clip's frames, and how it gets from one to another.
namespace qv_gfx_vm {

namespace formats = qv_gfx_formats;

void Vm::run_frame_ops(ClipId id, std::uint32_t frame, bool queue_scripts) {
    // Holds a share of the timeline, so that `ops` stays valid whatever placing and removing does
    // to the clips.
    const std::shared_ptr<const Timeline> timeline = clips[id].timeline;
    if (!timeline || frame == 0 || frame > timeline->frame_count()) return;
    const std::vector<Op>& ops = timeline->frames[frame - 1];
    // The extra one makes an empty frame cost something too.
    if (!account.spend((ops.size() + 1) * Account::element)) return;
    for (const Op& op : ops) {
        if (const auto* place = std::get_if<PlaceOp>(&op)) {
            place_child(id, place->place);
        } else if (const auto* remove = std::get_if<RemoveOp>(&op)) {
            // What a script put at this depth stays; only the timeline's own child is removed.
            const auto child = child_at(id, remove->depth);
            if (child && clips[*child].is_from_timeline) remove_clip(*child);
        } else if (queue_scripts) {
            queue.emplace_back(id, std::get<ScriptOp>(op).code);
        }
    }
}

std::optional<ClipId> Vm::child_at(ClipId id, std::int32_t depth) const {
    const auto child = clips[id].children.find(depth);
    return child == clips[id].children.end() ? std::nullopt : std::optional(child->second);
}

// Makes a child, moves the one that is there, or puts another character in its place.
void Vm::place_child(ClipId id, const std::shared_ptr<const formats::Place>& place) {
    // Without a character the record can only move a child that is there. With one and `move`, the
    // new child takes over the old one's name and position where the record gives none.
    const auto child = child_at(id, place->depth);
    Xf transform = clip::transform_of(place);
    if (!place->character_id) {
        if (place->move && child) apply_xf(*child, transform);
        return;
    }
    // Keeps the letters alive past remove_clip, because `name` below may look into them.
    TextRef old_name;
    if (place->move && child) {
        const Clip& old = clips[*child];
        old_name = old.name;
        // Only the position is carried over, in the matrix's units: an x of 12.5 becomes 250.
        if (!transform.matrix)
            transform.matrix = formats::Matrix{
                {}, {}, qv_base::to_int<std::int32_t>(old.x * 20), qv_base::to_int<std::int32_t>(old.y * 20)};
        remove_clip(*child);
    }
    const std::string_view name = place->name ? std::string_view(*place->name) : old_name.view();
    create_clip(id, place->depth, place->character_id, name, true, transform);
}

// ---- Going to a frame

namespace {

// What a timeline has placed at a depth by some frame.
struct State {
    std::uint16_t character_id = 0;
    // Points into the Place record, so a State must not outlive the timeline.
    const std::string* name = nullptr;
    Xf transform;
};
using States = std::map<std::uint16_t, State>;

// A part that the newer record lacks keeps its earlier value.
template <typename T>
void take_over(T& part, const T& newer) {
    if (newer) part = newer;
}

// Does to a table what place_child does to clips, so that frames can be played without making any.
void replay(States& states, const std::shared_ptr<const formats::Place>& place) {
    const Xf transform = clip::transform_of(place);
    const auto there = states.find(place->depth);
    // A record that moves nothing starts afresh if it names a character, and is ignored otherwise.
    if (!place->move || there == states.end()) {
        if (place->character_id)
            states.insert_or_assign(place->depth,
                                    State{*place->character_id, place->name ? &*place->name : nullptr, transform});
        return;
    }
    State& state = there->second;
    if (place->character_id) {
        state.character_id = *place->character_id;
        if (place->name) state.name = &*place->name;
    }
    take_over(state.transform.matrix, transform.matrix);
    take_over(state.transform.color_transform, transform.color_transform);
    take_over(state.transform.clip_depth, transform.clip_depth);
    take_over(state.transform.blend_mode, transform.blend_mode);
    take_over(state.transform.filters, transform.filters);
}

}  // namespace

void Vm::clip_goto(ClipId id, std::uint32_t frame, Play play) {
    Clip& clip = clips[id];
    const std::shared_ptr<const Timeline> timeline = clip.timeline;
    if (!timeline) return;
    // Frame 0 becomes 1, and a frame past the end becomes the last: of 10 frames, 25 leads to 10.
    const std::uint32_t target = std::clamp(frame, 1U, timeline->frame_count());
    if (play != Play::keep) clip.is_playing = play == Play::play;
    // Set before any operation runs. `clip` is not used after this, as the operations make and
    // remove clips.
    const std::uint32_t from = std::exchange(clip.current_frame, target);
    // From 3 to 6 this runs frames 4, 5 and 6, but queues the scripts of 6 only.
    if (from < target) {
        for (std::uint32_t passed = from + 1; passed <= target && account.has_room(); ++passed)
            run_frame_ops(id, passed, passed == target);
    } else {
        rewind(id, *timeline, from, target);
    }
}

// Plays the timeline from its start to see what belongs on the frame, and what later ones made of it. Only that is
// undone: children that stay keep their own frame, and what scripts gave them.
void Vm::rewind(ClipId id, const Timeline& timeline, std::uint32_t from, std::uint32_t target) {
    // `later` ends as the timeline stood on `from`, `states` as it stood on `target`. From 8 to 3,
    // the copy is taken after the third frame and the replay goes on to the eighth.
    States states, later;
    for (std::uint32_t frame = 0; frame < from; ++frame) {
        const std::vector<Op>& ops = timeline.frames[frame];
        // A refusal returns before any child is touched.
        if (!account.spend(ops.size() * sizeof(State) + Account::element)) return;
        for (const Op& op : ops) {
            if (const auto* place = std::get_if<PlaceOp>(&op)) replay(later, place->place);
            if (const auto* remove = std::get_if<RemoveOp>(&op)) later.erase(remove->depth);
        }
        if (frame + 1 == target) states = later;
    }

    // A copy, so that the walk does not depend on what remove_clip does to the clip's own map.
    const std::map<std::int32_t, ClipId> children = clips[id].children;
    for (const auto& [depth, child] : children) {
        if (!clips[child].is_from_timeline) continue;
        // The cast drops high bits: depth 65541 would find the entry of 5. Comparing `first` with
        // the whole depth rules that out.
        const auto state = states.find(static_cast<std::uint16_t>(depth));
        const bool stays =
            state != states.end() && state->first == depth && state->second.character_id == clips[child].character_id;
        if (!stays) remove_clip(child);
    }
    // A missing child is made, also where one with another character was just removed. One that a
    // script made keeps the depth, and the timeline's is not made.
    for (const auto& [depth, state] : states) {
        const auto child = child_at(id, depth);
        const auto left = later.find(depth);
        if (!child)
            create_clip(id, depth, state.character_id, state.name ? *state.name : "", true, state.transform);
        else if (clips[*child].is_from_timeline && left != later.end())
            put_back(*child, left->second.transform, state.transform);
    }
    // The target's placements and removals are already part of `states`, so only its scripts are
    // left to do.
    for (const Op& op : timeline.frames[target - 1])
        if (const auto* script = std::get_if<ScriptOp>(&op)) queue.emplace_back(id, script->code);
}

// Undoes what later frames did to a clip, unless a script has placed or faded it since.
void Vm::put_back(ClipId id, const Xf& later, const Xf& transform) {
    Clip& clip = clips[id];
    const def::Decomposed placed = def::decompose(clip.placement.matrix.value_or(formats::Matrix()));
    const double alpha = def::alpha_percent(clip.placement.color_transform.value_or(formats::ColorTransform()));
    Xf back;
    // The matrix goes back only if later frames changed it and the clip still stands where its
    // placement says. Alpha works alike: if the timeline faded to 50 and a script then set 30, the
    // 30 stays.
    if (later.matrix != transform.matrix &&
        placed == def::Decomposed{clip.x, clip.y, clip.x_scale, clip.y_scale, clip.rotation})
        back.matrix = transform.matrix.value_or(formats::Matrix());
    if (later.color_transform != transform.color_transform && alpha == clip.alpha)
        back.color_transform = transform.color_transform.value_or(formats::ColorTransform());
    if (later.blend_mode != transform.blend_mode) back.blend_mode = transform.blend_mode.value_or(0);
    // Set directly, so that having no filters on the target frame also clears those of later
    // frames.
    if (later.filters != transform.filters) clip.placement.filters = transform.filters;
    apply_xf(id, back);
}

// Null may mean no timeline, no such label or a refusal by the account; callers cannot tell which.
std::optional<std::uint32_t> Vm::frame_of_label(ClipId id, std::string_view label) {
    const auto& timeline = clips[id].timeline;
    if (!timeline || !account.spend(timeline->labels.size() * Account::element)) return std::nullopt;
    return timeline->label(label);
}

void Vm::goto_value(ClipId id, const Value& target, std::uint32_t bias, Play play) {
    if (target.is_number()) return clip_goto(id, qv_base::to_int<std::uint32_t>(target.as_number()) + bias, play);
    if (target.is_string()) {
        // A label wins over a number, and `bias` is added to numbers only. With a bias of 10, "3"
        // leads to a label "3" if there is one, else to frame 13.
        if (const auto labelled = frame_of_label(id, target.view())) return clip_goto(id, *labelled, play);
        if (const auto number = qv_base::parse_u32(qv_base::trim(target.view())))
            return clip_goto(id, *number + bias, play);
    }
    diag({"goto ", to_str(target).view(), ": no such frame or label in ", clip_path(id)});
}

}  // namespace qv_gfx_vm
