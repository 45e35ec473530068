/*
 * Fills the career's difficulty values from built-in numbers and, where a parameter text is given,
 * from its entries on top. parse() builds the table and from_params() reads it by group and key;
 * increment() then answers for one mode and place. The constructor sets just the four difficulty
 * choices, so without a text the increments and both limits are 0.
 */
#include "qv-ai/dcb.hpp"

#include <string>

#include "qv-ai/params.hpp"
#include "qv-ai/tweaks_gen.hpp"
#include "qv-base/fatal.hpp"

namespace qv_ai {

RaceSetupDcb::RaceSetupDcb()
    : easy(tweaks_gen::number("RaceSetupStatic/DCB/Difficulty Choice/01;Easy")),
      medium(tweaks_gen::number("RaceSetupStatic/DCB/Difficulty Choice/02;Medium")),
      hard(tweaks_gen::number("RaceSetupStatic/DCB/Difficulty Choice/03;Hard")),
      demo(tweaks_gen::number("RaceSetupStatic/DCB/Difficulty Choice/10;Demo")) {}

RaceSetupDcb RaceSetupDcb::from_params(const qv_assets::params::Table& text) {
    RaceSetupDcb values;
    // A missing entry, or one that is not a number, leaves the value as it was.
    const auto read = [&](const std::string& group, const std::string& key, float& value) {
        const auto* entry = text.find("RaceSetupStatic/DCB" + group, key);
        if (const auto number = entry ? params::number(entry->value) : std::nullopt) value = *number;
    };
    read("/Difficulty Choice", "Easy", values.easy);
    read("/Difficulty Choice", "Medium", values.medium);
    read("/Difficulty Choice", "Hard", values.hard);
    read("/Difficulty Choice", "Demo", values.demo);

    // In the order of the enum Mode, since increment() indexes the same array by it.
    constexpr const char* modes[] = {"/Helicopter", "/Race", "/Survival", "/TimeTrial"};
    for (std::size_t mode = 0; mode < std::size(modes); ++mode) {
        for (std::size_t place = 1; place <= 8; ++place) {
            read(modes[mode], "Player DCB increment for leaderboard position " + std::to_string(place),
                 values.increments[mode][place - 1]);
        }
    }
    read("", "Max Player DCB allowed", values.max_player_value);
    read("", "Minimum race progress to affect DCB on Restart", values.min_progress_on_restart);
    return values;
}

RaceSetupDcb RaceSetupDcb::parse(std::string_view text) {
    return from_params(qv_assets::params::Table(text));
}

std::optional<float> RaceSetupDcb::increment(Mode mode, std::size_t place) const {
    const auto& by_place = qv_base::at(increments, mode, "mode");
    // Places count from 1, so place 1 is at index 0. A place from 1 to 8 that the text did not
    // mention gives 0, not nullopt.
    if (place < 1 || place > by_place.size()) return std::nullopt;
    return by_place[place - 1];
}

}  // namespace qv_ai
