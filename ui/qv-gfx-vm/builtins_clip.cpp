/*
 * Lets scripts steer clips, change the clip tree, record drawing, and ask about keys, listeners
 * and focus. Clip functions are reached through of_clip(), which checks `this` and passes on the
 * id; most then leave the work to the Vm, while play, stop and draw change the Clip themselves.
 * The listener functions work on the list held by the object they are called on, so Key, Mouse and
 * Selection share them. The spans at the end hand the tables to install().
 */
#include <algorithm>
#include <limits>

#include "qv-base/numbers.hpp"
#include "qv-gfx-vm/builtins.hpp"

// The methods of clips, and the objects that tell of keys, mouse and focus.
namespace qv_gfx_vm::builtins {
namespace {

// A method that does nothing when `this` is no clip.
template <Value (*method)(const NativeCall& call, ClipId clip)>
Result of_clip(const NativeCall& call) {
    // The method is a template argument, so each one gets a wrapper with the plain signature that
    // NativeFunction needs.
    return call.self.is_clip() ? method(call, call.self.id()) : Value();
}

std::int32_t depth_of(const NativeCall& call, std::size_t argument) {
    return qv_base::to_int<std::int32_t>(call.num(argument));
}

// ---- The timeline

Value play(const NativeCall& call, ClipId clip) {
    // Only the flag changes; the clip stays on its current frame.
    call.vm.clips[clip].is_playing = true;
    return {};
}
Value stop(const NativeCall& call, ClipId clip) {
    call.vm.clips[clip].is_playing = false;
    return {};
}
Value goto_and_play(const NativeCall& call, ClipId clip) {
    call.vm.goto_value(clip, call.arg(0), 0, Play::play);
    return {};
}
Value goto_and_stop(const NativeCall& call, ClipId clip) {
    call.vm.goto_value(clip, call.arg(0), 0, Play::stop);
    return {};
}
Value next_frame(const NativeCall& call, ClipId clip) {
    // The range is not checked here: on the last frame this asks for one past it, and clip_goto()
    // has to deal with that.
    call.vm.clip_goto(clip, call.vm.clips[clip].current_frame + 1, Play::stop);
    return {};
}
Value previous_frame(const NativeCall& call, ClipId clip) {
    call.vm.clip_goto(clip, call.vm.clips[clip].current_frame - 1, Play::stop);
    return {};
}

// ---- The tree

Value attach_movie(const NativeCall& call, ClipId clip) {
    Vm& vm = call.vm;
    // The texts stay in locals because the views taken from them are used until the clip is made.
    const TextRef linkage = call.text(0);
    const TextRef name = call.text(1);
    const auto character = vm.exported(linkage.view());
    if (!character) {
        vm.diag({"attachMovie: no export named ", linkage.view()});
        return {};
    }
    // The fourth argument counts only if it is an object; otherwise no_id says that there is none.
    const Value init = call.arg(3);
    return Value::clip(vm.create_clip(clip, depth_of(call, 2), character, name.view(), false, {},
                                      init.is_object() ? init.id() : no_id));
}
Value create_empty(const NativeCall& call, ClipId clip) {
    const TextRef name = call.text(0);
    return Value::clip(call.vm.create_clip(clip, depth_of(call, 1), std::nullopt, name.view(), false, {}));
}
Value remove(const NativeCall& call, ClipId clip) {
    call.vm.remove_clip(clip);
    return {};
}
Value swap_depths(const NativeCall& call, ClipId clip) {
    // A clip as argument trades places with this one; anything else is read as the depth to move
    // to.
    const Value target = call.arg(0);
    if (target.is_clip())
        call.vm.swap_clips(clip, target.id());
    else
        call.vm.move_clip(clip, depth_of(call, 0));
    return {};
}
Value get_depth(const NativeCall& call, ClipId clip) {
    return static_cast<double>(call.vm.clips[clip].depth);
}
Value next_highest_depth(const NativeCall& call, ClipId clip) {
    const auto& children = call.vm.clips[clip].children;
    if (children.empty()) return 0;
    // The children are ordered by depth, so the last has the highest. With children at 1 and 7 the
    // answer is 8; with only negative depths it is 0. The largest depth also gives 0, since the
    // next would not fit an int32.
    const std::int32_t highest = children.rbegin()->first;
    return highest < 0 || highest == std::numeric_limits<std::int32_t>::max() ? 0 : highest + 1.0;
}
Value set_image_substitutions(const NativeCall& call, ClipId clip) {
    call.vm.clip_set(clip, call.vm.name("_imageSubstitutions"), call.arg(0));
    return {};
}
Value set_text_format(const NativeCall&, ClipId) {
    return {};
}

// ---- Drawing is recorded for whoever draws the clip.

Value draw(const NativeCall& call, ClipId id) {
    // Paid for before anything is built: if the account refuses, the command is not recorded and
    // the drawing stays as it was.
    if (!call.vm.account.make(sizeof(DrawingCommand) + call.args.size() * sizeof(double))) return {};
    // "MovieClip.moveTo" is recorded as "moveTo", which is how one function serves all the drawing
    // entries of the table.
    DrawingCommand command{std::string(call.method()), {}};
    for (std::size_t i = 0; i < call.args.size(); ++i) command.args.push_back(call.num(i));

    // Looked up only after the arguments are converted, so no reference into vm.clips is held
    // during the conversion.
    Clip& clip = call.vm.clips[id];
    // The list is copied before a change while another owner shares it. Changing it in place would
    // alter what that owner shows.
    if (!clip.drawing)
        clip.drawing = std::make_shared<std::vector<DrawingCommand>>();
    else if (clip.drawing.use_count() > 1)  // a draw list still shows it as it is
        clip.drawing = std::make_shared<std::vector<DrawingCommand>>(*clip.drawing);
    if (command.name == "clear") {  // nobody draws what lies before the last one
        clip.drawing->erase(clip.drawing->begin(),
                            clip.drawing->begin() + static_cast<std::ptrdiff_t>(clip.last_clear));
        // This is the index where the push below puts the new clear, so it must be read after the
        // erase and before the push. From last_clear 0, the commands A, B, clear leave it at 2;
        // after C and another clear, A and B are erased, the list is clear, C, clear, and the
        // index is 2 again.
        clip.last_clear = clip.drawing->size();
    }
    clip.drawing->push_back(std::move(command));
    return {};
}

// The last part of each name is what scripts call and, for draw, also what is recorded. "clear"
// must keep its spelling for the test in draw().
constexpr NativeFunction clip_table[] = {
    {"MovieClip.gotoAndPlay", of_clip<goto_and_play>},
    {"MovieClip.gotoAndStop", of_clip<goto_and_stop>},
    {"MovieClip.play", of_clip<play>},
    {"MovieClip.stop", of_clip<stop>},
    {"MovieClip.nextFrame", of_clip<next_frame>},
    {"MovieClip.prevFrame", of_clip<previous_frame>},
    {"MovieClip.attachMovie", of_clip<attach_movie>},
    {"MovieClip.createEmptyMovieClip", of_clip<create_empty>},
    {"MovieClip.removeMovieClip", of_clip<remove>},
    {"MovieClip.unloadMovie", of_clip<remove>},
    {"MovieClip.swapDepths", of_clip<swap_depths>},
    {"MovieClip.getDepth", of_clip<get_depth>},
    {"MovieClip.getNextHighestDepth", of_clip<next_highest_depth>},
    {"MovieClip.setImageSubstitutions", of_clip<set_image_substitutions>},
    {"MovieClip.beginFill", of_clip<draw>},
    {"MovieClip.endFill", of_clip<draw>},
    {"MovieClip.lineStyle", of_clip<draw>},
    {"MovieClip.moveTo", of_clip<draw>},
    {"MovieClip.lineTo", of_clip<draw>},
    {"MovieClip.curveTo", of_clip<draw>},
    {"MovieClip.clear", of_clip<draw>},
    {"MovieClip.setTextFormat", of_clip<set_text_format>},
};

// ---- Keys, mouse and focus

// Takes the listener out of the list that `this` holds, if it holds one.
Elements* listeners_without(const NativeCall& call) {
    Vm& vm = call.vm;
    const auto member = vm.find_member(call.self, vm.name("_listeners"));
    Elements* const listeners = member ? vm.array_of(member->value) : nullptr;
    // The scan is paid for by the length of the list. Null therefore means that there is no list
    // or that the account refused.
    if (!listeners || !vm.account.spend(listeners->size() * Account::element)) return nullptr;
    const Value listener = call.arg(0);
    // Takes out every identical entry, not just the first.
    std::erase_if(*listeners, [&](const Value& each) { return vm.is_identical(each, listener); });
    return listeners;
}
Result add_listener(const NativeCall& call) {
    // Taking the listener out first means that adding it again moves it to the end instead of
    // listing it twice.
    Elements* const listeners = listeners_without(call);
    if (listeners && call.vm.may_grow(listeners->size(), 1)) listeners->push_back(call.arg(0));
    return Value::boolean(listeners != nullptr);
}
Result remove_listener(const NativeCall& call) {
    // True says that the list was found and searched, not that the listener was in it.
    return Value::boolean(listeners_without(call) != nullptr);
}
constexpr NativeFunction key_listener_table[] = {{"Key.addListener", add_listener},
                                                 {"Key.removeListener", remove_listener}};
constexpr NativeFunction mouse_listener_table[] = {{"Mouse.addListener", add_listener},
                                                   {"Mouse.removeListener", remove_listener}};
constexpr NativeFunction selection_listener_table[] = {{"Selection.addListener", add_listener},
                                                       {"Selection.removeListener", remove_listener}};

Result is_down(const NativeCall& call) {
    return Value::boolean(call.vm.keys_down.contains(qv_base::to_int<std::uint8_t>(call.num(0))));
}
Result get_code(const NativeCall& call) {
    return static_cast<double>(call.vm.last_key);
}
Result get_ascii(const NativeCall& call) {
    return static_cast<double>(call.vm.last_ascii);
}
constexpr NativeFunction key_table[] = {
    {"Key.isDown", is_down}, {"Key.getCode", get_code}, {"Key.getAscii", get_ascii}};

Result set_focus(const NativeCall&) {
    return Value::boolean(true);
}
Result get_focus(const NativeCall&) {
    return Value::null();
}
constexpr NativeFunction selection_table[] = {{"Selection.setFocus", set_focus}, {"Selection.getFocus", get_focus}};

}  // namespace

// A const at namespace scope is private to its file unless declared extern before, so these need
// the declarations in builtins.hpp.
const std::span<const NativeFunction> clip_methods = clip_table;
const std::span<const NativeFunction> key_listeners = key_listener_table;
const std::span<const NativeFunction> mouse_listeners = mouse_listener_table;
const std::span<const NativeFunction> selection_listeners = selection_listener_table;
const std::span<const NativeFunction> key_functions = key_table;
const std::span<const NativeFunction> selection_functions = selection_table;

}  // namespace qv_gfx_vm::builtins
