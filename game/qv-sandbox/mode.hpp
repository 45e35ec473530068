#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string_view>

#include "qv-career/career.hpp"
#include "qv-modes/setup.hpp"
#include "qv-sandbox/archives.hpp"
#include "qv-sandbox/options.hpp"

// What an event of the career asks of its race: the opponents that it has, and the times or scores to beat. They are
// drawn at random, but always the same for the same event.
namespace qv_sandbox::mode {

struct Selection {
    bool is_career_event = false;
    std::size_t episode = 0, event = 0;  // from 0
};

// The options of the event's race, made from those of a free race. What the event's files leave open stays as it is
// there, and so does everything for a plain race and for what is no event.
Options options(const ArkSource& resident, const qv_career::career::Career* career, const Selection& selection,
                const Options& free_race);

std::optional<qv_modes::setup::Setup> setup(const ArkSource& archive, std::string_view path);

// How much harder an episode is than the player's own difficulty: by the order in which he opened the episodes.
float episode_modifier(const ArkSource& resident, std::span<const qv_career::profile::EpisodeProgress> progress,
                       std::size_t episode);

}  // namespace qv_sandbox::mode
