#pragma once

#include <string>
#include <vector>

#include "make-demo-game/game.hpp"
#include "writers/powerplay.hpp"
#include "writers/powerplay_bodies.hpp"

// The level's power plays. powerplays.cpp puts what they need into the files that all of them share.
namespace demo {

struct PowerPlayContent {
    powerplay::PowerPlay play;
    std::vector<EventBox> triggers;  // each of them sets off the whole play
    std::vector<Blast> blasts = {};
    std::vector<AnimatedModel> models = {};  // what moves
    std::vector<powerplay::PlacedModel> placed = {};
    std::vector<ArchiveEntry> entries = {};  // timelines and models
};

PowerPlayContent falling_gas_tank();
PowerPlayContent swinging_crane();

// One of its models, and what its timeline calls that.
struct Stage {
    std::string model, name;
};

// What a timeline shows: until `end` one model moves in the place of the one that stood there, then a third one stays.
// The other effects come in between.
std::vector<powerplay::Effect> in_stages(const Stage& before, const Stage& moving, const Stage& after, float end,
                                         const std::vector<powerplay::Effect>& others);

// Where the level's models of power plays lie.
inline const std::string powerplay_models = std::string("powerplays/animations/") + first_level + "/";

}  // namespace demo
