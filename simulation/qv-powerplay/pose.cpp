/*
 * Turns the sampled tracks of an animation into a transform for each bone, and then into what
 * moves the model's surface. Tracks are laid over the reference pose and chained from parent to
 * child; `skin` joins that with the inverse of the same chain over the reference pose alone. No
 * state is kept between calls.
 */
#include "qv-powerplay/pose.hpp"

#include <algorithm>

namespace qv_powerplay {

std::vector<BoneTransform> pose::locals(const Skeleton& skeleton, std::span<const BoneTransform> tracks,
                                        std::span<const std::uint16_t> track_to_bone) {
    std::vector<BoneTransform> locals = skeleton.reference_pose;
    for (std::size_t track = 0; track < tracks.size(); ++track) {
        // A track beyond the end of the table moves the bone of its own number: with {4, 7},
        // tracks 0, 1 and 2 move bones 4, 7 and 2.
        const std::size_t bone = track < track_to_bone.size() ? track_to_bone[track] : track;
        if (bone < locals.size()) locals[bone] = tracks[track];
    }
    return locals;
}

std::vector<Affine> pose::world(const Skeleton& skeleton, std::span<const BoneTransform> locals) {
    std::vector<Affine> world;
    world.reserve(locals.size());
    for (std::size_t bone = 0; bone < locals.size(); ++bone) {
        const Affine local = Affine::from_transform(locals[bone]);
        const int parent = bone < skeleton.parents.size() ? skeleton.parents[bone] : -1;
        // Only the bones before this one are in `world` yet: a parent 5 of bone 2 would be read
        // past its end.
        const bool has_parent = parent >= 0 && static_cast<std::size_t>(parent) < bone;
        world.push_back(has_parent ? world[static_cast<std::size_t>(parent)].after(local) : local);
    }
    return world;
}

std::vector<Affine> pose::palette(const Skeleton& skeleton, std::span<const BoneTransform> tracks,
                                  std::span<const std::uint16_t> track_to_bone) {
    return world(skeleton, locals(skeleton, tracks, track_to_bone));
}

std::vector<Affine> pose::inverse_bind(const Skeleton& skeleton) {
    std::vector<Affine> bind = world(skeleton, skeleton.reference_pose);
    for (Affine& bone : bind) bone = bone.inverse();
    return bind;
}

std::vector<Affine> pose::skin(std::span<const Affine> palette, std::span<const Affine> inverse_bind,
                               const V3& offset) {
    std::vector<Affine> skin;
    skin.reserve(std::min(palette.size(), inverse_bind.size()));
    for (std::size_t bone = 0; bone < std::min(palette.size(), inverse_bind.size()); ++bone) {
        Affine& surface = skin.emplace_back(palette[bone].after(inverse_bind[bone]));
        // The offset is applied before the bone's movement, so it turns with the bone.
        surface.t = surface.apply(offset);
    }
    return skin;
}

}  // namespace qv_powerplay
