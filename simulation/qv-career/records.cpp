/*
 * Keeps the player's best per leaderboard in 100 slots, found by a hash of the board's name. That
 * hash depends on case, so a name is first looked up in the list in any case, and the spelling
 * found there is what gets hashed. Times become values that grow as the time shrinks, so one
 * comparison serves times and scores alike.
 */
#include "qv-career/records.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-base/xml_comments.hpp"

namespace qv_career {

static constexpr std::uint64_t best_time_value = 100000000;  // less one for each hundredth of a second

std::string records::board_name(std::string_view track, std::string_view variation, std::string_view mode) {
    return qv_base::to_upper(fmt::format("{}_{}_{}", track, variation, mode));
}

// Bytes count as signed: "\xFF" adds -1, which wraps and is masked to 0x7FFFFFFF.
std::uint32_t records::key_hash(std::string_view name) {
    std::uint32_t hash = 0;
    for (const char letter : name) hash = hash * 31 + static_cast<std::uint32_t>(static_cast<signed char>(letter));
    return hash & 0x7FFFFFFF;
}

// 83.456 s gives 8345 hundredths and so 99991655. The negated test turns NaN into 0 as well; `min`
// keeps the subtraction from wrapping.
std::uint64_t records::time_value(float seconds) {
    if (!(seconds > 0)) return 0;
    return best_time_value - std::min(best_time_value, qv_base::to_int<std::uint64_t>(std::floor(seconds * 100)));
}

std::string records::format_time(std::uint64_t value) {
    const std::uint64_t hundredths = best_time_value - std::min(best_time_value, value);
    return fmt::format("{:02}:{:02}.{:02}", hundredths / 6000, hundredths / 100 % 60, hundredths % 100);
}

bool records::is_time_mode(std::string_view mode) {
    return std::ranges::any_of(std::array{"helicopterrevenge", "elimination", "timetrial", "quickrace"},
                               [&](const char* name) { return qv_base::equal_ignoring_case(name, mode); });
}

namespace records {

// A plain search: an element reaches to the start of the next one. One without a name is skipped
// and does not count towards the 100.
Boards Boards::parse(std::string_view text) {
    constexpr std::string_view element = "<Leaderboard ", attribute = "Name=\"";
    constexpr std::size_t most = 100;

    const std::string all = qv_base::without_xml_comments(text);
    Boards boards;
    for (std::size_t begin = all.find(element); begin != std::string::npos && boards.names.size() < most;) {
        const std::size_t next = all.find(element, begin + element.size());
        const std::string_view part = std::string_view(all).substr(begin, next - begin);
        if (const std::size_t name = part.find(attribute); name != std::string_view::npos) {
            const std::string_view value = part.substr(name + attribute.size());
            boards.names.emplace_back(value.substr(0, value.find('"')));
        }
        begin = next;
    }
    return boards;
}

const std::string* Boards::find(std::string_view name) const {
    const std::string wanted = qv_base::to_upper(name);
    const auto found = std::ranges::find(names, wanted, qv_base::to_upper);
    return found == names.end() ? nullptr : &*found;
}

// Without `is_used`, a name that hashes to 0 would match a free slot.
static const Records::Slot* slot_of(const Records::Slots& slots, std::uint32_t hash) {
    const auto slot = std::ranges::find_if(slots, [&](const Records::Slot& candidate) {
        return candidate.is_used() && static_cast<std::uint32_t>(candidate.key) == hash;
    });
    return slot == slots.end() ? nullptr : &*slot;
}

std::optional<std::uint64_t> Records::best(const Boards& boards, std::string_view name) const {
    const std::string* board = boards.find(name);
    const Slot* slot = board ? slot_of(slots, key_hash(*board)) : nullptr;
    if (!slot) return std::nullopt;
    return slot->value;
}

std::size_t Records::used() const {
    return static_cast<std::size_t>(std::ranges::count_if(slots, &Slot::is_used));
}

// True means that the board has a slot, even if the older, larger value stays in it.
bool Records::update(const Boards& boards, std::string_view name, std::uint64_t value) {
    const std::string* board = boards.find(name);
    if (!board || value == 0) return false;

    const std::uint32_t hash = key_hash(*board);
    const Slot* known = slot_of(slots, hash);
    // The board's own slot goes first, so a full table still takes new values for boards it knows.
    const auto slot = known ? slots.begin() + (known - slots.data()) : std::ranges::find_if_not(slots, &Slot::is_used);
    if (slot == slots.end()) return false;
    // A free slot may hold an upper half too, and it survives here.
    slot->key = (slot->key & 0xFFFFFFFF00000000) | hash;
    slot->value = std::max(slot->value, value);
    return true;
}

}  // namespace records

}  // namespace qv_career
