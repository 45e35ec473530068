/*
 * Lets the game call functions, read and write variables, fire events and list the clips of a
 * running movie. Each entry makes a HostCall before it touches the machine's values; its
 * destructor may collect, and it runs after the locals declared later are gone. Entries that run
 * scripts also get fresh steps and finish with run_queue, so that queued work is done before the
 * game goes on.
 */
#include <fmt/format.h>

#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"
#include "qv-gfx-vm/host_call.hpp"
#include "qv-gfx-vm/vm.hpp"

// How the game reaches into a running movie.
namespace qv_gfx_vm {
namespace {

std::unexpected<VmError> failure(std::string message) {
    return std::unexpected(VmError{std::move(message)});
}

}  // namespace

// Looks from the root clip. It reads root without a check, so callers make sure that a movie is
// loaded.
std::optional<Variable> Vm::resolve(std::string_view path) {
    TextRef keeper;
    return get_var(name_to_read(Value::str(path), keeper), clip_scope(*root), Value::clip(*root));
}

std::expected<Arg, VmError> Vm::invoke(std::string_view path, std::span<const Arg> args) {
    if (!root) return failure("no movie loaded");
    // Declared before the function and the values, so a collection comes after both are released
    // and after the result has become an Arg.
    const HostCall call(*this, HostCall::runs_scripts);
    const auto function = resolve(path);
    if (!function) return failure(fmt::format("no function {}", path));
    if (!is_callable(function->value)) return failure(fmt::format("{} is not a function", path));

    // A function that was found without an owner is called on the root clip.
    const bool has_base = function->base.kind() != Value::Kind::undefined;
    Elements values;
    for (const Arg& arg : args) values.push_back(from_arg(arg));
    const Result result = call_value(function->value, has_base ? function->base : Value::clip(*root), values);
    // The queue runs even if the call failed; the error is reported afterwards.
    run_queue();
    if (!result) return failure(fmt::format("{}: {}", path, result.error().message));
    return to_arg(*result);
}

std::optional<Arg> Vm::get_path(std::string_view path) {
    if (!root) return std::nullopt;
    const HostCall call(*this);
    const auto found = resolve(path);
    return found ? std::optional(to_arg(found->value)) : std::nullopt;
}

void Vm::set_path(std::string_view path, const Arg& value) {
    if (!root) return;
    const HostCall call(*this);
    set_var(name(path), from_arg(value), clip_scope(*root), *root);
}

std::expected<void, VmError> Vm::fire_clip_event(std::string_view path, std::string_view event) {
    if (!root) return failure("no movie loaded");
    const HostCall call(*this, HostCall::runs_scripts);
    const auto clip = resolve(path);
    if (!clip || !clip->value.is_clip()) return failure(fmt::format("no clip {}", path));
    const auto handler = find_member(clip->value, name(event));
    // A clip without a handler for the event is no error.
    if (!handler || !is_callable(handler->value)) return {};
    if (Result result = call_value(handler->value, clip->value, {}); !result)
        return std::unexpected(std::move(result).error());
    run_queue();
    return {};
}

void Vm::broadcast(std::string_view event) {
    const HostCall call(*this, HostCall::runs_scripts);
    const auto key = lookup(global, name("Key"));
    const auto listeners = key ? find_member(key->value, name("_listeners")) : std::nullopt;
    const Elements* const current = listeners ? array_of(listeners->value) : nullptr;
    if (!current) return;
    const Elements copy = *current;  // handlers may add and remove listeners
    for (const Value& listener : copy) {
        // A handler that fails is reported and the remaining listeners still get the event.
        const Result result = call_method(listener, name(event), {});
        if (!result) diag({"Key.", event, ": ", result.error().message});
    }
    run_queue();
}

// The key state changes before the broadcast, so handlers already see it. Releasing a key leaves
// last_key and last_ascii at the last press.
void Vm::key_event(bool down, std::uint8_t code, std::uint8_t character) {
    if (down) {
        keys_down.insert(code);
        last_key = code;
        last_ascii = character;
    } else {
        keys_down.erase(code);
    }
    broadcast(down ? "onKeyDown" : "onKeyUp");
}

std::string Vm::dump_tree() {
    std::string text;
    if (!root) return text;
    const HostCall call(*this);
    append_tree(text, *root);
    return text;
}

// Writes one line for the clip and then goes down into its children, each indented by two spaces a
// level: level 3 starts with 6.
void Vm::append_tree(std::string& out, ClipId id) {
    // Indexed by the number of the clip's kind, so the order has to follow that enum.
    constexpr std::string_view kinds[] = {"Sprite", "Text", "Static"};
    const Clip& clip = clips[id];
    // Each line is paid for before it is written. If the account refuses, the clip is left out
    // together with all below it.
    if (!account.make(Account::object + clip.name->size)) return;
    out += fmt::format("{:{}}{} {} ch{} {} f{}/{}{}{} x={} y={} a={}\n", "", 2 * clip.level, clip.depth,
                       qv_base::debug_text(clip.name.view()), clip.character_id, kinds[static_cast<int>(clip.kind)],
                       clip.current_frame, clip.timeline ? clip.timeline->frame_count() : 0,
                       clip.is_playing ? "" : " stopped", clip.is_visible ? "" : " hidden", qv_base::shortest(clip.x),
                       qv_base::shortest(clip.y), qv_base::shortest(clip.alpha));
    for (const auto& [depth, child] : clip.children) append_tree(out, child);
}

}  // namespace qv_gfx_vm
