#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-career/bin.hpp"

namespace qv_career::leaf {
struct Fields;
}

// The player's best on each of the game's leaderboards. A larger value is better: a score, or what a time leaves of a
// fixed number.
namespace qv_career::records {

struct Boards {
    std::vector<std::string> names;

    static Boards parse(std::string_view text);  // "ui/network/leaderboard_def.xml"
    // The name as the list spells it, for one in any case; null when there is no such board.
    const std::string* find(std::string_view name) const;
};

std::string board_name(std::string_view track, std::string_view variation, std::string_view mode);
std::uint32_t key_hash(std::string_view name);

std::uint64_t time_value(float seconds);       // 0, which is no value, for no time
std::string format_time(std::uint64_t value);  // "01:23.45"
bool is_time_mode(std::string_view mode);      // "quickrace", in any case

struct Records {
    struct Slot {
        std::uint64_t key = 0;  // the lower half is the hash of the board's name; the upper one is kept as it was read
        std::uint64_t value = 0;

        bool operator==(const Slot&) const = default;
        bool is_used() const { return static_cast<std::uint32_t>(key) != 0 || value != 0; }
    };
    using Slots = std::array<Slot, 100>;
    Slots slots{};

    bool operator==(const Records&) const = default;

    static Records from_fields(const leaf::Fields& fields);  // of the game's own save

    std::optional<std::uint64_t> best(const Boards& boards, std::string_view name) const;
    std::size_t used() const;

    // Keeps the larger value. False when nothing was recorded: there is no such board, the value is 0, or all slots
    // belong to other boards.
    bool update(const Boards& boards, std::string_view name, std::uint64_t value);
};

// A save file of the game itself with these records in place of its own. Records are overwritten where the save has a
// place for them; none is added.
std::expected<bin::Bytes, bin::Error> export_(std::span<const std::uint8_t> save_file, const Records& records);

}  // namespace qv_career::records
