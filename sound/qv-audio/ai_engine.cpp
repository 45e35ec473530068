/*
 * Draws engine names from a fixed table and turns a name into the path of its sound event.
 */
#include "qv-audio/ai_engine.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>

namespace qv_audio::ai_engine {

namespace {

constexpr std::array<std::string_view, 22> engines = {
    "Hypercar_03", "Hypercar_04", "Hypercar_06", "Hypercar_07", "Muscle_03",   "Muscle_05",
    "Muscle_08",   "Muscle_14",   "Muscle_22",   "Muscle_24",   "Muscle_25",   "Supercar_04",
    "Supercar_07", "Supercar_08", "Supercar_09", "Supercar_10", "Supercar_11", "Truck_03",
    "Truck_06",    "Truck_07",    "Truck_08",    "Truck_09"};

}  // namespace

std::vector<std::string> pick_names(qv_math::Random& random, std::span<const std::string> excluded, std::size_t count) {
    // Marks excluded names and, later, picked ones as well, so no name is drawn twice.
    std::array<bool, engines.size()> out_of_play;
    for (std::size_t i = 0; i < engines.size(); ++i)
        out_of_play[i] = std::ranges::find(excluded, engines[i]) != excluded.end();

    std::vector<std::string> picked;
    std::size_t place = 0;
    // Without a free name the search below would go round for ever, so the result can be shorter
    // than asked for.
    while (picked.size() < count && std::ranges::count(out_of_play, false) > 0) {
        // The step counts on from the last place and wraps round: from place 20, a step of 5 leads
        // to 25 % 22 = 3. If that name is taken, the next free one behind it is used.
        place = (place + (((random.next_bits() >> 15) * engines.size()) >> 15)) % engines.size();
        while (out_of_play[place]) place = (place + 1) % engines.size();
        out_of_play[place] = true;
        picked.emplace_back(engines[place]);
    }
    return picked;
}

std::string event_path(std::string_view name) {
    return fmt::format("{0}/Murel/{0}", name);
}

}  // namespace qv_audio::ai_engine
