/*
 * Turns a choice made in the menus into the options of a race and the entry under which the career
 * will remember it. The choice and the arguments come first, then what the season says of an
 * event, then the rules of the mode; the place on the grid is settled last, as it depends on the
 * opponents that are left.
 */
#include "qv-native/menu_race.hpp"

#include <algorithm>

#include "qv-base/text.hpp"
#include "qv-sandbox/loading.hpp"
#include "qv-sandbox/mode.hpp"

namespace qv_native {

using qv_career::career::Career;
using qv_career::data::Event;
using qv_career::finish::EventId;

// What the season says of the event's race, as far as it is not a matter of the mode.
static void apply_event(const Career& career, const EventId& id, qv_sandbox::Options& race) {
    // Writes through race.ai, so the caller has to set that first.
    constexpr std::uint64_t championship_drivers = 3;
    if (const auto place = career.season().rig_request(id.episode, id.event)) {
        const char32_t letter = place->sub_track;
        // Options take the letter in lower case: U'B' becomes U'b', and anything outside A to Z
        // stays as it is.
        race.subtrack = letter >= U'A' && letter <= U'Z' ? letter - U'A' + U'a' : letter;
        race.light_rig = place->light_rig;
    }
    const Event* event = career.season().event(id.episode, id.event);
    if (event && event->kind == Event::Championship) race.ai->difficulty = championship_drivers;
}

MenuRace menu_race(const sandbox::Args& args, const qv_assets::ark::ArkSource& resident, const Career* career,
                   const qv_frontend::Choice& choice) {
    // A level may have more places than that: championships, difficulties and results know eight drivers.
    constexpr std::uint64_t full_field = qv_career::profile::driver_count - 1, middle_of_the_field = 5;
    qv_sandbox::Options race = args.options();
    race.level = choice.track;
    race.car = choice.vehicle;
    race.race_logic = true;
    race.ai = {.count = args.ai.value_or(full_field), .autopilot = false};

    qv_sandbox::mode::Selection selection;
    if (choice.event) {
        selection = {.is_career_event = true, .episode = choice.event->episode, .event = choice.event->event};
        if (career) apply_event(*career, *choice.event, race);
    }
    race = qv_sandbox::mode::options(resident, career, selection, race);
    // Asked only now, because the mode's options may have changed the opponents. Without any the
    // player starts from place 1, otherwise from 5, unless the arguments name a place.
    const bool is_alone = !race.ai || race.ai->count == 0;
    race.slot = args.slot.value_or(is_alone ? 1 : middle_of_the_field);
    return {.options = race,
            .entry = {.event = choice.event,
                      .track = race.level,
                      .sub_track = qv_base::ascii_upper(qv_base::from_characters({&race.subtrack, 1})),
                      .game_mode = "QuickRace"}};
}

std::uint64_t place_on_grid(const qv_sandbox::Archives& archives, const qv_sandbox::Options& race) {
    const auto grid = qv_sandbox::start_grid(archives, race.level, race.subtrack);
    // On a grid of six, place 7 becomes 6. When the grid cannot be read, the place is kept.
    return grid ? std::min<std::uint64_t>(race.slot, grid->size()) : race.slot;
}

}  // namespace qv_native
