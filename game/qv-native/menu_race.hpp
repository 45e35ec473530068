#pragma once

#include "qv-assets/ark.hpp"
#include "qv-career/finish.hpp"
#include "qv-frontend/flow.hpp"
#include "qv-native/args.hpp"
#include "qv-sandbox/archives.hpp"

namespace qv_native {

// A race that the menus start: what to race, and as what the career remembers it.
struct MenuRace {
    qv_sandbox::Options options;
    qv_career::finish::Race entry;
};

// The race that the player chose: against seven others, unless the event's own rules name the opponents. `args` can
// change the place on the grid and the number of opponents. The career may be null.
MenuRace menu_race(const sandbox::Args& args, const qv_assets::ark::ArkSource& resident,
                   const qv_career::career::Career* career, const qv_frontend::Choice& choice);

// The player's place on the grid, or the last one of a level that has fewer.
std::uint64_t place_on_grid(const qv_sandbox::Archives& archives, const qv_sandbox::Options& race);

}  // namespace qv_native
