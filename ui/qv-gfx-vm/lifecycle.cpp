/*
 * Loads a movie, moves it on one frame per tick and runs the scripts that fall due. load drops the
 * old movie's state, builds the root clip, runs the init code and the root's first frame, then
 * drains the queue. tick lists the clips in tree order, advances their timelines, calls their
 * onEnterFrame handlers and drains the queue last. A script that fails is reported through diag,
 * and the clips and queued code after it still get their turn.
 */
#include "qv-gfx-vm/host_call.hpp"
#include "qv-gfx-vm/vm.hpp"

// A movie's life: loading, frame after frame, and the scripts that become due.
namespace qv_gfx_vm {
namespace {

const Pool empty_pool;

}  // namespace

void Vm::load(const qv_gfx_formats::GfxFile& file) {
    const HostCall call(*this, HostCall::runs_scripts);
    // Built before the old state is cleared, so an exception thrown here leaves the queue, the
    // classes and the current movie in place.
    auto definition = std::make_shared<const MovieDef>(file, names);
    queue.clear();
    classes.clear();
    forget_clips();
    movie = std::move(definition);
    ticks = 0;
    clock = 0;

    root = make_root();
    for (const auto& code : movie->init_code) run_code(*root, code);
    run_frame_ops(*root, 1, true);
    run_queue();
}

// The first two places of the table: the root, and the clip that all references to clips of earlier movies mean.
ClipId Vm::make_root() {
    Clip root_clip;
    root_clip.name = TextRef(&name("_level0"));
    root_clip.timeline = movie->timeline;
    root_clip.object = alloc(Plain{}, clip_proto);
    const ClipId id = new_clip(std::move(root_clip));

    Clip gone;
    gone.name = TextRef(&name(""));
    gone.object = gone_object_;
    gone.is_removed = true;
    new_clip(std::move(gone));
    --clips_made_;  // it is none of the movie's
    return id;
}

void Vm::tick() {
    if (!movie) return;
    const HostCall call(*this, HostCall::runs_scripts);
    host.tick = ++ticks;
    // Milliseconds per frame: a rate of 25 adds 40. Rates below 1 count as 1, which also keeps a
    // rate of zero out of the division.
    clock += 1000 / (movie->frame_rate >= 1 ? double{movie->frame_rate} : 1);

    const auto is_on = [&](std::string_view name) {
        const auto member = lookup(global, this->name(name));
        return member && truth(member->value);
    };
    order_.clear();
    // The list is fixed before anything moves. Clips made during this tick wait for the next one,
    // and clips removed during it stay listed, so advance and enter_frame each check is_removed.
    tree_order(*root, is_on("gfxExtensions"), is_on("noInvisibleAdvance"), order_);
    for (const ClipId id : order_) advance(id);
    // Handlers start only after the whole list has advanced, so each sees the tree with its
    // timelines already moved.
    Text& handler = name("onEnterFrame");
    for (const ClipId id : order_) enter_frame(id, handler);
    run_queue();
}

void Vm::advance(ClipId id) {
    const Clip& clip = clips[id];
    if (clip.is_removed || !clip.is_playing || !clip.timeline || clip.timeline->frame_count() < 2) return;
    // Wraps after the last frame: with three frames, 3 is followed by 1.
    clip_goto(id, clip.current_frame < clip.timeline->frame_count() ? clip.current_frame + 1 : 1, Play::keep);
}

void Vm::enter_frame(ClipId id, Text& handler) {
    if (clips[id].is_removed) return;
    const auto member = clip_member(id, handler);
    if (!member || !is_callable(member->value)) return;
    const Result result = call_value(member->value, Value::clip(id), {});
    if (!result) diag({"onEnterFrame of ", clip_path(id), ": ", result.error().message});
}

// A clip before its children, these from the lowest depth up. Scripts can leave out a clip with all that is in it.
void Vm::tree_order(ClipId start, bool honour_no_advance, bool skip_invisible, std::vector<ClipId>& out) {
    const Clip& clip = clips[start];
    if (honour_no_advance) {
        // Being invisible matters only while gfxExtensions is on too; noInvisibleAdvance alone
        // leaves nothing out.
        if (skip_invisible && !clip.is_visible) return;
        const auto member = lookup(clip.object, name("noAdvance"));
        if (member && truth(member->value)) return;
    }
    out.push_back(start);
    for (const auto& [depth, child] : clip.children) tree_order(child, honour_no_advance, skip_invisible, out);
}

void Vm::run_queue() {
    while (!queue.empty()) {
        // Taken out before it runs, because the code may queue more; the loop goes on until
        // nothing is left.
        const auto [clip, code] = std::move(queue.front());
        queue.pop_front();
        if (!clips[clip].is_removed) run_code(clip, code);
    }
}

ScopeRef Vm::clip_scope(ClipId clip) {
    return scopes.make(Scope::Kind::clip, clip, objects[clips[clip].object], {});
}

void Vm::run_code(ClipId clip, const std::shared_ptr<const Code>& code) {
    Frame frame{
        .code = *code, .pool = &empty_pool, .scope = clip_scope(clip), .self = Value::clip(clip), .target = clip};
    // Put back afterwards, since this code may run while another clip's code is current.
    const auto outer = std::exchange(current_clip, clip);
    const Result result = exec(frame, 0, static_cast<std::uint32_t>(code->instructions.size()));
    if (!result) diag({"script error: ", result.error().message});
    current_clip = outer;
}

}  // namespace qv_gfx_vm
