#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <variant>
#include <vector>

#include "qv-gfx-vm/code.hpp"
#include "qv-gfx-vm/value.hpp"

// Where the things that scripts make live.
namespace qv_gfx_vm {

struct Frame;
struct NativeFunction;

// Numbered places in blocks that never move: a reference stays good while others are made.
template <typename T>
class Places {
public:
    T& operator[](std::uint32_t id) { return blocks_[id / block_size][id % block_size]; }
    const T& operator[](std::uint32_t id) const { return blocks_[id / block_size][id % block_size]; }
    std::uint32_t size() const { return size_; }
    std::uint32_t add() {
        if (size_ % block_size == 0) blocks_.push_back(std::make_unique<T[]>(block_size));
        return size_++;
    }
    void clear() {
        blocks_.clear();
        size_ = 0;
    }

private:
    static constexpr std::uint32_t block_size = 256;

    std::vector<std::unique_ptr<T[]>> blocks_;
    std::uint32_t size_ = 0;
};

// An object's own members. A few are searched in a row, many through an index.
class Members {
public:
    struct Entry {
        TextRef name;
        Value value;
    };

    Value* find(const Text& name) {
        if (index_.empty()) {
            for (Entry& entry : entries_)
                if (entry.name.get() == &name) return &entry.value;
            return nullptr;
        }
        const std::uint32_t entry = index_[slot_of(name)];
        return entry == 0 ? nullptr : &entries_[entry - 1].value;
    }
    const Value* find(const Text& name) const { return const_cast<Members*>(this)->find(name); }

    bool set(Text& name, Value value);  // a name of the machine; tells whether it is a new member
    void erase(const Text& name);
    void clear();
    const std::vector<Entry>& entries() const { return entries_; }
    void for_each_value(auto&& visit) {
        for (Entry& entry : entries_) visit(entry.value);
    }

private:
    static constexpr std::size_t most_in_a_row = 8;

    // Where the name's entry stands in the index, or the free place where it belongs.
    std::size_t slot_of(const Text& name) const;
    void rebuild();
    void free_slot(std::size_t slot);

    std::vector<Entry> entries_;
    std::vector<std::uint32_t> index_;  // an entry's number counted from 1, by the name's hash; 0 is free
};

// A link of a scope chain: the clip or the function call whose variables the code inside it sees.
struct Scope {
    enum class Kind : std::uint8_t { clip, locals };

    std::uint32_t uses = 0;
    Kind kind = Kind::clip;
    bool is_marked = false;
    std::uint32_t id = 0;
    struct Obj* variables = nullptr;  // the clip's script object, or the call's locals
    Scope* parent = nullptr;          // next spare one while it is unused
    Frame* frame = nullptr;           // of the call, while it runs
    class Scopes* home = nullptr;
};

class ScopeRef {
public:
    ScopeRef() = default;
    explicit ScopeRef(Scope* scope) : scope_(scope) {
        if (scope_) ++scope_->uses;
    }
    ScopeRef(const ScopeRef& other) : ScopeRef(other.scope_) {}
    ScopeRef(ScopeRef&& other) noexcept : scope_(std::exchange(other.scope_, nullptr)) {}
    ScopeRef& operator=(ScopeRef other) noexcept {
        std::swap(scope_, other.scope_);
        return *this;
    }
    ~ScopeRef() { drop(scope_); }

    Scope* get() const { return scope_; }
    Scope* operator->() const { return scope_; }

private:
    static void drop(Scope* scope);

    Scope* scope_ = nullptr;
};

// Links come and go with every call, so spare ones are kept.
class Scopes {
public:
    ScopeRef make(Scope::Kind kind, std::uint32_t id, Obj& variables, const ScopeRef& parent);
    void for_each(auto&& visit) {  // also the spare ones
        for (std::uint32_t i = 0; i < scopes_.size(); ++i) visit(scopes_[i]);
    }

private:
    friend class ScopeRef;

    Places<Scope> scopes_;
    Scope* first_spare_ = nullptr;
};

inline void ScopeRef::drop(Scope* scope) {
    while (scope && --scope->uses == 0) {
        Scope* const parent = scope->parent;
        scope->parent = std::exchange(scope->home->first_spare_, scope);
        scope = parent;
    }
}

// What a constructor or a method finds under `super`.
struct SuperCtx {
    ObjId proto = no_id;  // above the object that holds the running method
    Value ctor;           // the parent's constructor
};

// The kinds of heap objects.
struct Plain {};
struct Locals {};  // the variables of a function call
using Elements = std::vector<Value>;
struct ScriptFn {  // a function of the movie's own, and what it saw when it was made
    std::shared_ptr<const Code> code;
    const FuncDef* def = nullptr;
    const Pool* pool = nullptr;
    ScopeRef scope;
    ClipId target = 0;
};
struct Native {  // a built-in function
    const NativeFunction* function = nullptr;
};
struct Super {
    ObjId proto = no_id;
    Value self;
    Value ctor;
};
using Class = std::variant<Plain, Locals, Elements, std::unique_ptr<ScriptFn>, Native, std::unique_ptr<Super>>;

struct Obj {
    ObjId proto = no_id;  // the next free place while this one is free
    bool is_free = false;
    bool is_marked = false;
    Members members;
    Class class_;

    Elements* elements() { return std::get_if<Elements>(&class_); }
    const Elements* elements() const { return std::get_if<Elements>(&class_); }
    ScriptFn* function() const {
        const auto* held = std::get_if<std::unique_ptr<ScriptFn>>(&class_);
        return held ? held->get() : nullptr;
    }
    Super* super() const {
        const auto* held = std::get_if<std::unique_ptr<Super>>(&class_);
        return held ? held->get() : nullptr;
    }
    const Native* native() const { return std::get_if<Native>(&class_); }
    bool is_callable() const { return class_.index() > 2; }
};

// The operand stack of all running blocks. It does not move, so arguments can be handed on where they lie.
class OperandStack {
public:
    static constexpr std::size_t capacity = std::size_t{1} << 18;

    OperandStack();
    ~OperandStack();
    OperandStack(const OperandStack&) = delete;
    OperandStack& operator=(const OperandStack&) = delete;

    bool has_room(std::size_t values) const { return static_cast<std::size_t>(end_ - top) >= values + reserve; }
    void push(Value value) { std::construct_at(top++, std::move(value)); }
    void drop_to(Value* mark) {
        while (top != mark) std::destroy_at(--top);
    }

    Value* top;  // the first free place

private:
    static constexpr std::size_t reserve = 1024;  // for operands that are missing and read as undefined

    Value* begin_;
    Value* end_;
};

}  // namespace qv_gfx_vm
