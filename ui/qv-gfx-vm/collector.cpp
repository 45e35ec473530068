/*
 * Marks and sweeps the machine's tables of objects and clips. collect() marks from the roots, then
 * goes through both tables once, adding up the bytes of what is marked and chaining the rest into
 * lists of free places. Marks are cleared on the way, because the next run takes a marked entry
 * for one already handled. forget_clips() does a separate job: it cuts the ties to the clips of a
 * movie that is about to be replaced.
 */
#include <algorithm>
#include <vector>

#include "qv-gfx-vm/vm.hpp"

// Finds what scripts can still reach, and gives the places of the rest away. What is reached keeps its place. This runs
// only while no script does, so no stack has to be searched.
namespace qv_gfx_vm {
namespace {

// Works from lists of ids instead of calling itself, so a long chain of objects does not deepen
// the call stack. An id is marked as it enters a list, so it enters once and cycles come to an
// end.
class Marking {
public:
    explicit Marking(Vm& vm) : vm_(vm) {}

    void reach_object(ObjId id) {
        if (id == no_id || std::exchange(vm_.objects[id].is_marked, true)) return;
        objects_.push_back(id);
    }
    void reach_clip(ClipId id) {
        if (id == no_id || std::exchange(vm_.clips[id].is_marked, true)) return;
        clips_.push_back(id);
    }
    void reach(const Value& value) {
        if (value.is_object()) reach_object(value.id());
        if (value.is_clip()) reach_clip(value.id());
    }
    // Clips lead to objects and objects to clips, so the work is done only when both lists are
    // empty at the same time.
    void follow() {
        while (!objects_.empty() || !clips_.empty()) {
            while (!objects_.empty()) {
                const ObjId id = objects_.back();
                objects_.pop_back();
                follow(vm_.objects[id]);
            }
            while (!clips_.empty()) {
                const ClipId id = clips_.back();
                clips_.pop_back();
                follow(vm_.clips[id]);
            }
        }
    }

private:
    void follow(const Obj& object) {
        reach_object(object.proto);
        for (const auto& [name, value] : object.members.entries()) reach(value);
        if (const Elements* elements = object.elements())
            for (const Value& element : *elements) reach(element);
        if (const Super* super = object.super()) {
            reach_object(super->proto);
            reach(super->self);
            reach(super->ctor);
        }
        if (const ScriptFn* function = object.function()) {
            reach_clip(function->target);
            // A marked link ends the walk: whoever marked it went on to the links above it.
            // Functions that share outer scopes so walk them once.
            for (Scope* link = function->scope.get(); link && !link->is_marked; link = link->parent) {
                link->is_marked = true;
                link->kind == Scope::Kind::clip ? reach_clip(link->id) : reach_object(link->id);
            }
        }
    }
    // The parent is followed as well as the children, so holding one clip keeps the whole tree
    // that it hangs in.
    void follow(const Clip& clip) {
        reach_object(clip.object);
        reach_clip(clip.parent);
        for (const auto& [depth, child] : clip.children) reach_clip(child);
    }

    Vm& vm_;
    std::vector<ObjId> objects_;  // marked, but what they lead to is not
    std::vector<ClipId> clips_;
};

// The cost of a text is split among its users: one of 60 bytes in all with 3 uses counts 20 for
// each. The value at hand is itself a user, so the divisor is not zero.
std::size_t bytes_of(const Value& value) {
    return value.is_string() ? (sizeof(Text) + value.text().size) / value.text().uses : 0;  // its users share it
}

std::size_t bytes_of(const Obj& object) {
    std::size_t bytes = Account::object;
    for (const auto& [name, value] : object.members.entries()) bytes += 2 * Account::element + bytes_of(value);
    if (const Elements* elements = object.elements())
        for (const Value& element : *elements) bytes += Account::element + bytes_of(element);
    return bytes;
}

// Commands before the last "clear" count too, as they are still in the list.
std::size_t bytes_of(const Clip& clip) {
    std::size_t bytes = Account::clip;
    if (clip.drawing)
        for (const DrawingCommand& command : *clip.drawing)
            bytes += sizeof(DrawingCommand) + command.args.size() * sizeof(double);
    return bytes;
}

}  // namespace

void Vm::collect() {
    Marking marking(*this);
    // Built-in objects have the ids from 0 up to `global`, and stay even if no script can name
    // them any more.
    for (ObjId built_in = 0; built_in <= global; ++built_in) marking.reach_object(built_in);
    // Scopes changed by forget_clips() point straight to this object, and marking goes by a
    // scope's id, not by that pointer.
    marking.reach_object(gone_object_);
    for (const Value& value : global_registers) marking.reach(value);
    for (const auto& [character, constructor] : classes) marking.reach(constructor);
    for (const auto& [clip, code] : queue) marking.reach_clip(clip);
    if (root) {
        marking.reach_clip(*root);
        marking.reach_clip(gone_clip);
    }
    marking.follow();

    std::size_t held = 0;
    for (ObjId id = 0; id < objects.size(); ++id) {
        Obj& object = objects[id];
        // A free place must not be released again, or it would be in the list twice and be given
        // to two owners.
        if (object.is_free) continue;
        if (std::exchange(object.is_marked, false))
            held += bytes_of(object);
        else
            release_object(id);
    }
    for (ClipId id = 0; id < clips.size(); ++id) {
        Clip& clip = clips[id];
        if (clip.is_free) continue;
        if (std::exchange(clip.is_marked, false))
            held += bytes_of(clip);
        else
            release_clip(id);
    }
    scopes.for_each([](Scope& scope) { scope.is_marked = false; });
    // Comes after the releases, which drop the texts that dead objects and clips were holding.
    names.sweep();
    std::size_t events = 0;
    for (const auto& [tick, event] : host.events) events += event.bytes();
    account.collected(held, events);
}

// The free list runs through `proto`: after releasing 4 and then 7, the first free place is 7 and
// its `proto` is 4. The last one released heads the list.
void Vm::release_object(ObjId id) {
    Obj& object = objects[id];
    object.members.clear();
    object.class_ = Plain{};
    object.is_free = true;
    object.proto = std::exchange(first_free_object_, id);
}

// The name counts its clips that are not removed, and has to be told before the reset drops the
// clip's hold on it.
void Vm::release_clip(ClipId id) {
    Clip& clip = clips[id];
    if (!clip.is_removed) --clip.name->clips;  // it was made in a clip that had been removed
    clip = {};
    clip.is_free = true;
    clip.parent = std::exchange(first_free_clip_, id);
}

// Before another movie takes the table over: what still names a clip means the one that is always removed.
void Vm::forget_clips() {
    gone_object_ = alloc(Plain{}, clip_proto);
    // Ids are places in the table, and the next movie fills the same places with other clips. An
    // id left as it is would then mean a stranger.
    const auto forget = [](Value& value) {
        if (value.is_clip()) value = Value::clip(gone_clip);
    };
    for (ObjId id = 0; id < objects.size(); ++id) {
        Obj& object = objects[id];
        object.members.for_each_value(forget);
        if (Elements* elements = object.elements()) std::ranges::for_each(*elements, forget);
        if (Super* super = object.super()) {
            forget(super->self);
            forget(super->ctor);
        }
        if (ScriptFn* function = object.function()) function->target = gone_clip;
    }
    std::ranges::for_each(global_registers, forget);
    scopes.for_each([&](Scope& scope) {
        if (scope.kind != Scope::Kind::clip) return;
        scope.id = gone_clip;
        scope.variables = &objects[gone_object_];
    });
    // Names outlive the table, so their counts are settled by hand. Removed clips are left out, as
    // in release_clip().
    for (ClipId id = 0; id < clips.size(); ++id)
        if (!clips[id].is_free && !clips[id].is_removed) --clips[id].name->clips;
    clips.clear();
    // The old list links places that the emptied table no longer has.
    first_free_clip_ = no_id;
    clips_made_ = 0;
}

}  // namespace qv_gfx_vm
