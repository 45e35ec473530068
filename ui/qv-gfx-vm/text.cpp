/*
 * Makes the counted texts of the Vm and keeps one shared copy of every name. A text is a single
 * block of memory, the Text header with its letters right behind it. Names::intern looks a name up
 * through place() and, if it is new, stores it together with its hash, index and kind, so that
 * later users needn't read the letters again. The table holds a use of each name, and sweep()
 * drops the names that nobody else uses.
 */
#include "qv-gfx-vm/text.hpp"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <new>

#include "qv-base/hashes.hpp"
#include "qv-base/numbers.hpp"

namespace qv_gfx_vm {
namespace {

// Two names may share a role: _level0 is treated as _root, and _framesloaded as _totalframes.
constexpr std::pair<std::string_view, Role> names_with_a_role[] = {
    {"this", Role::this_},
    {"arguments", Role::arguments},
    {"super", Role::super_},
    {"__proto__", Role::proto},
    {"length", Role::length},
    {"gfxExtensions", Role::gfx_extensions},
    {"colorTransform", Role::color_transform},
    {"_x", Role::x},
    {"_y", Role::y},
    {"_xscale", Role::x_scale},
    {"_yscale", Role::y_scale},
    {"_rotation", Role::rotation},
    {"_alpha", Role::alpha},
    {"_visible", Role::visible},
    {"_width", Role::width},
    {"_height", Role::height},
    {"_name", Role::name},
    {"_target", Role::target},
    {"_parent", Role::parent},
    {"_root", Role::root},
    {"_level0", Role::root},
    {"_xmouse", Role::x_mouse},
    {"_ymouse", Role::y_mouse},
    {"_currentframe", Role::current_frame},
    {"_totalframes", Role::total_frames},
    {"_framesloaded", Role::total_frames},
    {"textWidth", Role::text_width},
    {"textHeight", Role::text_height},
};

// Must be a power of two, since place() turns a hash into a position by masking. Doubling in
// intern() and bit_ceil in sweep() keep it so.
constexpr std::size_t smallest_table = 1024;

}  // namespace

// The new text has one use, which belongs to the caller. Its letters are not set yet, and the size
// has to fit 32 bits.
Text* TextRef::make(std::size_t size) {
    void* place = std::malloc(sizeof(Text) + size);
    if (!place) throw std::bad_alloc();
    return new (place)
        Text{1, static_cast<std::uint32_t>(size), 0, 0, 0, Text::not_an_index, Role::none, false, false, false};
}

void TextRef::free(Text* text) {
    // Matches the malloc in make(). No destructor runs, so Text must not own anything.
    std::free(text);
}

TextRef::TextRef(std::string_view letters) : text_(make(letters.size())) {
    std::ranges::copy(letters, reinterpret_cast<char*>(text_ + 1));
}

TextRef TextRef::join(std::string_view first, std::string_view second) {
    TextRef both;
    both.text_ = make(first.size() + second.size());
    // The inner copy returns the end of the first part, which is where the second begins.
    std::ranges::copy(second, std::ranges::copy(first, reinterpret_cast<char*>(both.text_ + 1)).out);
    return both;
}

std::uint32_t index_named(std::string_view letters) {
    if (letters.empty() || (letters.front() != '+' && (letters.front() < '0' || letters.front() > '9')))
        return Text::not_an_index;
    const auto value = qv_base::parse_u64(letters);
    if (!value) return Text::not_an_index;
    // Larger values are capped just below the mark for no index: 5000000000 still counts as an
    // index, though not as its own value.
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(*value, Text::not_an_index - 1));
}

bool leads_on(std::string_view letters) {
    return letters.find_first_of("./:") != std::string_view::npos;
}

// A hash table with the next free place for names that meet. It holds a use of every name.
Names::Names() : table_(smallest_table) {
    for (const auto& [letters, role] : names_with_a_role) {
        Text& name = intern(letters);
        name.role = role;
        // intern() has marked such a name as plain, as it knows nothing of roles.
        name.is_plain = false;
        ++name.uses;  // stays for good
    }
}

Names::~Names() {
    for (Text* text : table_) {
        if (!text) continue;
        // Gives back the extra use from the constructor, so that drop() can free the name if
        // nobody else holds it.
        if (text->role != Role::none) --text->uses;
        TextRef::drop(text);
    }
}

// Gives the place of the name, or the free place where it belongs. With 1024 places, hash 0x12345
// starts at 0x345 and goes on from there, from the last place to the first. The search ends only
// because the table always has free places.
std::size_t Names::place(std::string_view letters, std::uint32_t hash) const {
    const std::size_t mask = table_.size() - 1;
    std::size_t at = hash & mask;
    while (table_[at] && (table_[at]->hash != hash || table_[at]->view() != letters)) at = (at + 1) & mask;
    return at;
}

Text* Names::find(std::string_view letters) const {
    return table_[place(letters, qv_base::fnv1a_32(letters))];
}

Text& Names::intern(std::string_view letters) {
    const std::uint32_t hash = qv_base::fnv1a_32(letters);
    std::size_t at = place(letters, hash);
    if (table_[at]) return *table_[at];
    // Keeps at least half of the table free: the 513th name makes 1026 > 1024 and doubles it. The
    // position must then be looked up again, since the mask has changed.
    if (++count_ * 2 > table_.size()) {
        resize(table_.size() * 2);
        at = place(letters, hash);
    }
    // release() hands the first use over to the table.
    Text* name = TextRef(letters).release();
    name->hash = hash;
    name->index = index_named(letters);
    name->is_name = true;
    name->is_path = leads_on(letters);
    name->is_plain = !name->is_path && name->index == Text::not_an_index;
    table_[at] = name;
    return *name;
}

void Names::resize(std::size_t places) {
    std::vector<Text*> old(places);
    // The swap comes first because place() searches table_, which must be the new, empty one by
    // then. The stored hashes save hashing the letters again.
    old.swap(table_);
    for (Text* text : old)
        if (text) table_[place(text->view(), text->hash)] = text;
}

// A name with one use is held by the table alone. Names with a role have two and stay. A plain
// Text pointer doesn't count as a use and must not be kept across a sweep.
void Names::sweep() {
    std::vector<Text*> old = std::move(table_);
    std::erase(old, nullptr);
    std::erase_if(old, [](Text* text) {
        if (text->uses > 1) return false;
        TextRef::drop(text);
        return true;
    });
    count_ = old.size();
    // Builds the table anew, as gaps would cut off names placed behind them. It is at most a
    // quarter full: 300 names ask for 1200 places and get 2048.
    table_.assign(std::max(smallest_table, std::bit_ceil(count_ * 4)), nullptr);
    for (Text* text : old) table_[place(text->view(), text->hash)] = text;
}

}  // namespace qv_gfx_vm
