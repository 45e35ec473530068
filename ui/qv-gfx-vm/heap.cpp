/*
 * Holds the members of script objects, the links of scope chains and the memory of the operand
 * stack. Members keeps its entries in a row and adds a hash index once there are more than eight;
 * the index holds numbers into that row, so a change to one has to be matched in the other. Scopes
 * takes links from its spare list before it adds new ones.
 */
#include "qv-gfx-vm/heap.hpp"

#include <algorithm>
#include <bit>

namespace qv_gfx_vm {

// The mask needs a size that is a power of two. The search ends because at least half of the
// places are free.
std::size_t Members::slot_of(const Text& name) const {
    const std::size_t mask = index_.size() - 1;
    std::size_t slot = name.hash & mask;
    while (index_[slot] != 0 && entries_[index_[slot] - 1].name.get() != &name) slot = (slot + 1) & mask;
    return slot;
}

bool Members::set(Text& name, Value value) {
    if (Value* known = find(name)) {
        *known = std::move(value);
        return false;
    }
    entries_.push_back({TextRef(&name), std::move(value)});
    if (index_.empty() && entries_.size() <= most_in_a_row) return true;
    // The ninth entry makes an index of 64 places, the 33rd one of 256.
    if (entries_.size() * 2 > index_.size())
        rebuild();
    else
        index_[slot_of(name)] = static_cast<std::uint32_t>(entries_.size());
    return true;
}

void Members::rebuild() {
    index_.assign(std::bit_ceil(entries_.size() * 4), 0);
    for (std::uint32_t i = 0; i < entries_.size(); ++i) index_[slot_of(*entries_[i].name)] = i + 1;
}

// The last entry takes the place of the erased one.
void Members::erase(const Text& name) {
    const Value* const value = find(name);
    if (!value) return;
    std::size_t gap = 0;
    if (index_.empty()) {
        while (&entries_[gap].value != value) ++gap;
    } else {
        const std::size_t slot = slot_of(name);
        gap = index_[slot] - 1;
        // Has to run before an entry moves, since it reads the hashes through the old numbers.
        free_slot(slot);
    }
    if (gap + 1 != entries_.size()) {
        if (!index_.empty()) index_[slot_of(*entries_.back().name)] = static_cast<std::uint32_t>(gap + 1);
        entries_[gap] = std::move(entries_.back());
    }
    entries_.pop_back();
}

// Closes the gap for those that stand behind it because their own place was taken.
void Members::free_slot(std::size_t slot) {
    const std::size_t mask = index_.size() - 1;
    for (std::size_t at = (slot + 1) & mask; index_[at] != 0; at = (at + 1) & mask) {
        const std::size_t home = entries_[index_[at] - 1].name->hash;
        // Stays if its home lies behind the gap. With the gap at 10, an entry at 12 with home 11
        // stays (1 < 2), one with home 10 moves.
        if (((at - home) & mask) < ((at - slot) & mask)) continue;
        index_[slot] = index_[at];
        slot = at;
    }
    index_[slot] = 0;
}

void Members::clear() {
    if (entries_.size() > most_in_a_row) {
        entries_ = std::vector<Entry>();  // {} would keep the memory
        index_ = std::vector<std::uint32_t>();
    } else {
        entries_.clear();  // and keeps its memory for the next call
        index_.clear();
    }
}

ScopeRef Scopes::make(Scope::Kind kind, std::uint32_t id, Obj& variables, const ScopeRef& parent) {
    Scope* scope = first_spare_;
    if (scope)
        first_spare_ = scope->parent;
    else
        scope = &scopes_[scopes_.add()];
    // The link holds its parent by a bare pointer, so this use is counted by hand; ScopeRef::drop
    // takes it back.
    if (parent.get()) ++parent->uses;
    *scope = {.kind = kind, .id = id, .variables = &variables, .parent = parent.get(), .home = this};
    return ScopeRef(scope);
}

OperandStack::OperandStack() : top(std::allocator<Value>().allocate(capacity)), begin_(top), end_(begin_ + capacity) {}

OperandStack::~OperandStack() {
    drop_to(begin_);
    std::allocator<Value>().deallocate(begin_, capacity);
}

}  // namespace qv_gfx_vm
