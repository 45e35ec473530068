#pragma once

#include <cstdint>
#include <deque>
#include <expected>
#include <initializer_list>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "qv-gfx-formats/file.hpp"
#include "qv-gfx-vm/account.hpp"
#include "qv-gfx-vm/clip.hpp"
#include "qv-gfx-vm/def.hpp"
#include "qv-gfx-vm/heap.hpp"
#include "qv-gfx-vm/host.hpp"
#include "qv-gfx-vm/render.hpp"
#include "qv-gfx-vm/value.hpp"

namespace qv_gfx_vm {

using Result = std::expected<Value, VmError>;

struct Member {
    Value value;
    ObjId owner = no_id;  // the object that holds it; none for what is made when asked for, such as "length"
};
struct Variable {
    Value value;
    Value base;  // what it was found on; `this` when it is called
};

// A running block of actions.
struct Frame {
    const Code& code;
    const Pool* pool;
    ScopeRef scope;
    Value self;            // `this`
    ClipId target;         // the clip that the timeline's actions mean
    ObjId locals = no_id;  // of a function call
    bool own_registers = false;
    std::span<Value> registers;

    // A call's `arguments` and `super` are made when they are first read, from these.
    std::span<const Value> args;
    const SuperCtx* super = nullptr;
    bool lacks_arguments = false;
    bool lacks_super = false;
};

enum class Play : std::uint8_t { keep, stop, play };

// The machine that plays one movie:
//
//   Vm vm;
//   vm.load(file);
//   vm.invoke("SetLap", {2, "of 3"});
//   vm.tick();
//   draw(vm.render_nodes());
//
// Scripts cannot end it: what goes wrong in them is told in `diags`, or by the call that led there.
class Vm {
public:
    explicit Vm(Recorder host = {});
    Vm(const Vm&) = delete;
    Vm& operator=(const Vm&) = delete;

    // ---- For the game (lifecycle.cpp, host_calls.cpp, render.cpp). None of it may be called from inside another.

    void load(const qv_gfx_formats::GfxFile& file);  // in place of the movie so far; globals stay
    void tick();                                     // one frame on

    // Calls a function by its path ("SetLap", "menu.show"), then runs the frames that it set off.
    std::expected<Arg, VmError> invoke(std::string_view path, std::span<const Arg> args = {});
    std::expected<Arg, VmError> invoke(std::string_view path, std::initializer_list<Arg> args) {
        return invoke(path, std::span(args.begin(), args.size()));
    }
    std::optional<Arg> get_path(std::string_view path);
    void set_path(std::string_view path, const Arg& value);
    std::expected<void, VmError> fire_clip_event(std::string_view path, std::string_view event);
    void broadcast(std::string_view event);  // to all that listen to the keys
    void key_event(bool down, std::uint8_t code, std::uint8_t character);

    std::vector<Node> render_nodes();
    std::string dump_tree();

    Recorder host;
    std::vector<std::string> diags;  // what went wrong in scripts, the oldest first
    double mouse_x = 0, mouse_y = 0;

    // ---- Values (vm.cpp)

    ObjId alloc(Class class_, ObjId proto);
    void diag(std::initializer_list<std::string_view> parts);
    VmError overdrawn() const { return {std::string(account.reason())}; }

    double to_num(const Value& value);
    TextRef to_str(const Value& value);
    bool loose_eq(const Value& left, const Value& right);
    Arg to_arg(const Value& value);
    Value from_arg(const Arg& arg);
    std::string_view type_name(const Value& value) const;
    bool is_callable(const Value& value) const { return value.is_object() && objects[value.id()].is_callable(); }
    Elements* array_of(const Value& value) { return value.is_object() ? objects[value.id()].elements() : nullptr; }
    Value new_array(Elements elements);
    bool may_grow(std::size_t length, std::size_t more);  // an array; the new elements are paid for
    bool is_identical(const Value& left, const Value& right);

    // ---- Names (names.cpp). Reading takes any text; writing takes a name of the machine.

    Text& name_of(const Value& value);
    const Text& name_to_read(const Value& value, TextRef& keeper);
    Text& name(std::string_view letters) { return names.intern(letters); }

    std::optional<Member> lookup(ObjId object, const Text& name);
    std::optional<Member> find_member(const Value& value, const Text& name);
    std::optional<Variable> lookup_var(const Text& name, const ScopeRef& scope, const Value& self);
    std::optional<Variable> get_var(const Text& name, const ScopeRef& scope, const Value& self);
    void set_var(Text& name, const Value& value, const ScopeRef& scope, ClipId target);
    void set_member(const Value& target, Text& name, const Value& value);
    Value make_super(const Value& self, const SuperCtx& context);
    void make_call_locals(Frame& frame);  // `arguments` and `super`, if the call has them and nobody read them yet

    // ---- Calls (calls.cpp)

    Result call_value(const Value& callee, const Value& self, std::span<const Value> args, const SuperCtx& super = {});
    Result call_script(const ScriptFn& function, const Value& self, std::span<const Value> args, const SuperCtx& super);
    Result call_method(const Value& target, const Text& name, std::span<const Value> args);
    Result call_native(const NativeFunction& function, const Value& self, std::span<const Value> args);
    Result construct(const Value& constructor, std::string_view name, std::span<const Value> args);
    SuperCtx context_of(ObjId prototype);  // for a constructor that makes an object of this prototype

    // ---- Actions (interp.cpp, actions.cpp)

    Result exec(Frame& frame, std::uint32_t start, std::uint32_t end);
    void emit_url(std::string_view url, std::string_view target);

    // ---- Clips (clip.cpp, timeline.cpp, properties.cpp)

    ClipId create_clip(ClipId parent, std::int32_t depth, std::optional<std::uint16_t> character, std::string_view name,
                       bool from_timeline, const Xf& transform, ObjId init = no_id);
    void remove_clip(ClipId clip);
    void swap_clips(ClipId clip, ClipId partner);     // two living children of one parent
    void move_clip(ClipId clip, std::int32_t depth);  // changes places with the clip that is there, if any
    void apply_xf(ClipId clip, const Xf& transform);
    void rename_clip(ClipId clip, const Value& name);
    std::optional<Bounds> clip_bounds(ClipId clip, int level = 0);
    std::string clip_path(ClipId clip);

    void run_frame_ops(ClipId clip, std::uint32_t frame, bool queue_scripts);
    std::optional<std::uint32_t> frame_of_label(ClipId clip, std::string_view label);
    void clip_goto(ClipId clip, std::uint32_t frame, Play play);
    void goto_value(ClipId clip, const Value& target, std::uint32_t bias, Play play);

    std::optional<Member> clip_member(ClipId clip, const Text& name);
    void clip_set(ClipId clip, Text& name, const Value& value);
    ScopeRef clip_scope(ClipId clip);                                 // what code sees that runs in the clip
    std::optional<std::uint16_t> exported(std::string_view linkage);  // the character of that name in the movie

    // ---- State

    Account account;
    Names names;
    Scopes scopes;
    Places<Obj> objects;
    Places<Clip> clips;
    OperandStack stack;

    std::shared_ptr<const MovieDef> movie;
    std::optional<ClipId> root;
    std::optional<ClipId> current_clip;                                // whose script is running
    std::deque<std::pair<ClipId, std::shared_ptr<const Code>>> queue;  // frame scripts that are due
    std::unordered_map<std::uint16_t, Value> classes;                  // constructors, by the character that they make

    ObjId global = 0, object_proto = 0, function_proto = 0, array_proto = 0, string_proto = 0, number_proto = 0,
          boolean_proto = 0, clip_proto = 0;
    std::array<Value, 4> global_registers;
    std::uint32_t script_calls = 0;  // in progress
    std::uint32_t nesting = 0;       // these, built-in functions and clips being made
    std::uint32_t ticks = 0;
    double clock = 0;  // ms since the movie was loaded
    std::uint64_t random = 0;
    std::set<std::uint8_t> keys_down;
    std::uint8_t last_key = 0, last_ascii = 0;

    static constexpr ClipId gone_clip = 1;  // always removed; clips of earlier movies all became this one
    static constexpr std::uint32_t most_script_calls = 128;
    static constexpr std::uint32_t most_nesting = 512;
    static constexpr std::size_t most_elements = std::size_t{1} << 20;  // of an array

private:
    friend class HostCall;

    // What actions need. Operands lie on the stack, down to `base`.
    struct NearVariable {
        Value* value = nullptr;
        const Scope* link = nullptr;
    };
    // What keeps the members of an object or a clip.
    Obj& holder_of(const Value& value) { return objects[value.is_clip() ? clips[value.id()].object : value.id()]; }
    NearVariable near_variable(const Value& name, const Scope* link);
    Value* near_member(const Value& object, const Value& name);
    Value joined(const Value& left, const Value& right);
    bool is_less(const Value& left, const Value& right);

    Value pop(const Value* base);
    std::size_t pop_count(const Value* base);
    std::span<const Value> take_args(Value* base);
    Result call_function(const Frame& frame, Value* base);
    Result call_member(const Frame& frame, Value* base, std::uint32_t action);
    Result call_host(const Value& name, std::span<const Value> args);
    std::optional<VmError> run_action(Frame& frame, const Instruction& action, std::uint32_t& at, Value* base);
    std::optional<VmError> define_function(Frame& frame, const Instruction& action, std::uint32_t& at);
    std::optional<ClipId> target_of(const Frame& frame, const Value& value);
    void define_local(const Frame& frame, Text& name, const Value& value);

    // Clips and their timelines.
    ClipId new_clip(Clip clip);
    std::optional<ClipId> child_at(ClipId clip, std::int32_t depth) const;
    void place_child(ClipId clip, const std::shared_ptr<const qv_gfx_formats::Place>& place);
    void rewind(ClipId clip, const Timeline& timeline, std::uint32_t from, std::uint32_t target);
    void put_back(ClipId clip, const Xf& later, const Xf& transform);

    // A movie's life.
    ClipId make_root();
    void advance(ClipId clip);
    void enter_frame(ClipId clip, Text& handler);
    void tree_order(ClipId start, bool honour_no_advance, bool skip_invisible, std::vector<ClipId>& out);
    void run_queue();
    void run_code(ClipId clip, const std::shared_ptr<const Code>& code);
    std::optional<Variable> resolve(std::string_view path);
    void append_tree(std::string& out, ClipId clip);

    // Places that nothing leads to any more are given away (collector.cpp).
    void collect();
    void release_object(ObjId object);
    void release_clip(ClipId clip);
    void forget_clips();

    std::vector<ClipId> order_;  // of the clips in this tick
    ObjId first_free_object_ = no_id;
    ClipId first_free_clip_ = no_id;
    ObjId gone_object_ = no_id;
    std::uint64_t clips_made_ = 0;
};

}  // namespace qv_gfx_vm
