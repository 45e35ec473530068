#pragma once

#include <span>
#include <vector>

#include "qv-powerplay/anim.hpp"

// From sampled animations to where the bones are.
namespace qv_powerplay {

// A skeleton at one moment: where its bones are in the model's space, and what that does to the model's surface. A
// model without a skeleton has none of either.
struct Pose {
    std::vector<Affine> palette;
    std::vector<Affine> skin;
};

namespace pose {

// The skeleton's reference pose, with the bones moved that have a track.
std::vector<BoneTransform> locals(const Skeleton& skeleton, std::span<const BoneTransform> tracks,
                                  std::span<const std::uint16_t> track_to_bone);

// From each bone's place on its parent to its place in the model. Parents must come before their children; a bone whose
// parent does not is a root.
std::vector<Affine> world(const Skeleton& skeleton, std::span<const BoneTransform> locals);

std::vector<Affine> palette(const Skeleton& skeleton, std::span<const BoneTransform> tracks,
                            std::span<const std::uint16_t> track_to_bone);

// The way back from the reference pose. It is the same for every moment.
std::vector<Affine> inverse_bind(const Skeleton& skeleton);

// How the surface moves with each bone. The model lies `offset` away from where it was fitted to the skeleton.
std::vector<Affine> skin(std::span<const Affine> palette, std::span<const Affine> inverse_bind, const V3& offset);

}  // namespace pose
}  // namespace qv_powerplay
