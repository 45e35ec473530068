#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qv-powerplay/affine.hpp"
#include "qv-powerplay/spline.hpp"

// What moves in a level's power plays, as its Havok file holds it: skeletons with their animations, and the bodies that
// go with their bones. A member that the file lacks reads as an empty text, 0 or false.
namespace qv_powerplay {

// The lists have an entry for each bone.
struct Skeleton {
    std::string name;
    std::vector<std::string> bones;             // names
    std::vector<std::int16_t> parents;          // negative for a root; may be shorter than the others
    std::vector<BoneTransform> reference_pose;  // in which the model was fitted to the skeleton
};

struct Clip {
    spline::Raw raw;
    std::vector<std::uint16_t> track_to_bone;  // tracks beyond it move the bone of their own number

    std::expected<Spline, std::string> decode() const { return Spline::parse(raw); }
};

struct Animation {
    std::optional<Skeleton> skeleton;
    std::vector<Clip> clips;
};

struct AnimatedSystem {
    std::string file_name;
    std::string event_name;  // its name: the model's path, with "_animation" behind it
    std::int32_t id = 0;
    std::vector<std::int32_t> bone_indices;
    std::shared_ptr<const Animation> animation;  // never null; models of a kind may have the same one

    std::string key() const;  // the path of the model that it moves, without ".model"
};

// A rigid body that goes with a bone.
struct AnimatedBody {
    std::string name;         // the bone's, behind the last "|"
    std::string system;       // event name of the animated system; empty when none lists it
    std::string motion_type;  // as the file calls it
    Affine start;             // in the level
    float inverse_mass = 0;   // 1/kg
    std::int32_t animation_data_index = 0;
    std::int32_t powerplay_index = 0;
    bool avoided_by_ai = false;
};

struct Pack {
    std::vector<AnimatedSystem> systems;
    std::vector<AnimatedBody> bodies;
};

namespace anim {

std::expected<Pack, std::string> read(std::span<const std::uint8_t> file);

}  // namespace anim
}  // namespace qv_powerplay
