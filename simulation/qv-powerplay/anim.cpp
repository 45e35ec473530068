/*
 * Turns the bytes of a Havok packfile into a Pack of animated systems and animated bodies.
 * anim::read parses the file and its reflection data, joins them with a memory limit in one
 * HavokFile, and walks the user data of two classes, following pointers through that file. Most
 * helpers answer an absent member with zero or an empty list. A file that does not parse, a body
 * without a usable rigid body or a spent limit fails the whole read. Systems that point to the
 * same container share one Animation.
 */
#include "qv-powerplay/anim.hpp"

#include <algorithm>
#include <map>

#include "qv-base/text.hpp"
#include "qv-driving/havok_file.hpp"
#include "qv-level/collision.hpp"

namespace qv_powerplay {

using hkx::Place;
using hkx::reflect::Value;
using qv_driving::HavokFile;

namespace {

// ---- Members

std::int32_t integer(const Value& value, std::string_view member) {
    // An enum counts by its number, and a member that is neither enum nor integer gives 0. Only
    // the low 32 bits are kept.
    if (const auto* named = value.get<Value::Enum>(member)) return static_cast<std::int32_t>(named->number);
    return static_cast<std::int32_t>(value.integer(member).value_or(0));
}

// Plain numbers are taken first, then elements stored as values. Of those only enums have a
// number; the others become 0 rather than being dropped, so later elements keep their positions.
// The cast wraps: -1 read as an unsigned 16-bit number becomes 65535.
template <typename T>
std::vector<T> integers(const Value& value, std::string_view member) {
    std::vector<T> numbers;
    const Value::Array* array = value.array(member);
    if (!array) return numbers;
    for (const std::int64_t number : array->integers()) numbers.push_back(static_cast<T>(number));
    for (const Value& element : array->values()) {
        const auto* named = element.get<Value::Enum>();
        numbers.push_back(static_cast<T>(named ? named->number : 0));
    }
    return numbers;
}

std::vector<Place> pointers(const Value& value, std::string_view member) {
    std::vector<Place> places;
    const Value::Array* array = value.array(member);
    if (!array) return places;
    for (const Value& element : array->values()) {
        // Elements without a pointer are left out, so positions in the result may differ from
        // those in the file.
        if (const auto place = element.pointer()) places.push_back(*place);
    }
    return places;
}

// Reads three numbers unchecked, so callers must make sure that there are at least three.
V3 vector_of(std::span<const float> numbers) {
    return {numbers[0], numbers[1], numbers[2]};
}

// ---- Animated systems

std::vector<BoneTransform> reference_pose(const Value& skeleton) {
    constexpr std::size_t width = 12;  // position, rotation and scale, four numbers each
    std::vector<BoneTransform> pose;
    const Value::Array* stored = skeleton.array("referencePose");
    if (!stored) return pose;
    // Sized before the width is checked: if the elements are too narrow, the pose still has one
    // default transform for each of them.
    pose.resize(stored->size());
    if (stored->width() < width) return pose;
    for (std::size_t i = 0; i < pose.size(); ++i) {
        const std::span<const float> numbers = stored->floats(i);
        // Translation is at 0 to 2, rotation at 4 to 7 and scale at 8 to 10. The numbers at 3 and
        // 11 are padding here and are skipped.
        pose[i] = {.rotation = {numbers[4], numbers[5], numbers[6], numbers[7]},
                   .translation = vector_of(numbers),
                   .scale = vector_of(numbers.subspan(8))};
    }
    return pose;
}

std::vector<std::string> bone_names(HavokFile& file, const Value& skeleton) {
    std::vector<std::string> names;
    const Value::Array* bones = skeleton.array("bones");
    if (!bones) return names;
    for (const Value& element : bones->values()) {
        // A bone may lie behind a pointer or directly in the array. When there is nothing to
        // follow, the element itself is read.
        const auto bone = file.follow(element.pointer(), "hkaBone");
        names.emplace_back((bone ? *bone : element).text("name"));
    }
    return names;
}

std::optional<Skeleton> first_skeleton(HavokFile& file, const Value& container) {
    for (const Place place : pointers(container, "skeletons")) {
        const auto skeleton = file.follow(place, "hkaSkeleton");
        // An unreadable skeleton is passed over, and the first readable one is returned.
        if (!skeleton) continue;
        Skeleton read = {.name = std::string(skeleton->text("name")),
                         .bones = bone_names(file, *skeleton),
                         .parents = integers<std::int16_t>(*skeleton, "parentIndices"),
                         .reference_pose = reference_pose(*skeleton)};
        // Gives every bone a transform: with 10 bones and 7 stored poses, the last 3 get defaults.
        // Surplus poses are kept, and the parents stay as long as the file has them.
        if (read.reference_pose.size() < read.bones.size()) read.reference_pose.resize(read.bones.size());
        return read;
    }
    return std::nullopt;
}

// Nothing is unpacked here. Offsets, data and counts are copied as stored, with 0 or an empty list
// for what is absent.
spline::Raw raw_spline(const Value& animation) {
    const auto count = [&](std::string_view member) { return static_cast<std::uint32_t>(integer(animation, member)); };
    return {.block_offsets = integers<std::uint32_t>(animation, "blockOffsets"),
            .float_block_offsets = integers<std::uint32_t>(animation, "floatBlockOffsets"),
            .data = integers<std::uint8_t>(animation, "data"),
            .number_of_transform_tracks = count("numberOfTransformTracks"),
            .mask_and_quantization_size = count("maskAndQuantizationSize"),
            .num_frames = count("numFrames"),
            .max_frames_per_block = count("maxFramesPerBlock"),
            .duration = animation.real("duration").value_or(0),
            .block_duration = animation.real("blockDuration").value_or(0),
            .frame_duration = animation.real("frameDuration").value_or(0)};
}

std::vector<Clip> clips(HavokFile& file, const Value& container) {
    // A binding points to its animation, not the other way round, so the bindings must be gathered
    // before the animations are walked.
    std::map<Place, std::vector<std::uint16_t>> bones_of;  // by the animation
    for (const Place place : pointers(container, "bindings")) {
        const auto binding = file.follow(place, "hkaAnimationBinding");
        const auto animation = binding ? binding->pointer("animation") : std::nullopt;
        if (animation) {
            // emplace keeps the first binding when several name the same animation.
            bones_of.emplace(*animation, integers<std::uint16_t>(*binding, "transformTrackToBoneIndices"));
        }
    }
    std::vector<Clip> clips;
    for (const Place place : pointers(container, "animations")) {
        constexpr std::string_view class_name = "hkaSplineSkeletalAnimation";
        // Skipped animations leave no gap, so a clip's index may differ from the animation's index
        // in the file.
        if (file.pack.class_at(place) != class_name) continue;  // packed in another way
        if (const auto animation = file.follow(place, class_name))
            clips.push_back({raw_spline(*animation), bones_of[place]});
    }
    return clips;
}

// Reads each animation once, however many systems have it.
class AnimationReader {
public:
    // Keeps only a reference, so the file must outlive the reader.
    explicit AnimationReader(HavokFile& file) : file_(file) {}

    std::shared_ptr<const Animation> read(std::optional<Place> place) {
        // References into a std::map stay valid, so the slot can be filled after the reading is
        // done. No place is a key as well: all systems without a container share one empty
        // Animation. A container that cannot be followed is also remembered as empty and not tried
        // again.
        std::shared_ptr<const Animation>& known = animations_[place];
        if (known) return known;
        Animation animation;
        if (const auto container = file_.follow(place, "hkaAnimationContainer")) {
            animation.skeleton = first_skeleton(file_, *container);
            animation.clips = clips(file_, *container);
        }
        return known = std::make_shared<const Animation>(std::move(animation));
    }

private:
    HavokFile& file_;
    std::map<std::optional<Place>, std::shared_ptr<const Animation>> animations_;
};

// ---- Bodies

std::map<Place, std::string> system_names(HavokFile& file) {
    std::map<Place, std::string> names;  // by the body
    for (const hkx::Object& object : file.pack.objects) {
        if (object.class_name != "hkpPhysicsSystem") continue;
        const auto system = file.follow(object.place, object.class_name);
        if (!system) continue;
        // If several systems list the same body, the last one gives the name.
        for (const Place body : pointers(*system, "rigidBodies")) names[body] = system->text("name");
    }
    return names;
}

std::optional<AnimatedBody> animated_body(HavokFile& file, const Value& data,
                                          const std::map<Place, std::string>& systems) {
    const auto place = data.pointer("rigidBody");
    const auto body = file.follow(place, "hkpRigidBody");
    if (!body) return std::nullopt;
    const std::span<const float> transform = body->floats("motion", "motionState", "transform");
    // The transform is four groups of four floats: three axes, then the position at 12. vector_of
    // drops the fourth number of each group.
    if (transform.size() < 16) return std::nullopt;
    // The inverse mass is the fourth number. When there are fewer, it becomes 0, which in physics
    // stands for a body that forces cannot move.
    const std::span<const float> inverses = body->floats("motion", "inertiaAndMassInv");
    // Reading *place relies on follow giving no body for an absent pointer.
    const auto system = systems.find(*place);
    return AnimatedBody{.name = std::string(body->text("name")),
                        .system = system == systems.end() ? std::string() : system->second,
                        .motion_type = std::string(body->enum_name("motion", "type")),
                        .start = {vector_of(transform), vector_of(transform.subspan(4)),
                                  vector_of(transform.subspan(8)), vector_of(transform.subspan(12))},
                        .inverse_mass = inverses.size() < 4 ? 0 : inverses[3],
                        .animation_data_index = integer(data, "animationDataIndex"),
                        .powerplay_index = integer(data, "powerplayIndex"),
                        .avoided_by_ai = data.flag("AvoidedByAI").value_or(false)};
}

}  // namespace

// The ending is cut before the letters are lowered, so its case counts: "Bridge_animation" gives
// "bridge", but "Bridge_Animation" gives "bridge_animation".
std::string AnimatedSystem::key() const {
    constexpr std::string_view ending = "_animation";
    std::string_view name = event_name;
    if (name.ends_with(ending)) name.remove_suffix(ending.size());
    return qv_base::ascii_lower(name);
}

std::expected<Pack, std::string> anim::read(std::span<const std::uint8_t> bytes) {
    auto packfile = hkx::Packfile::parse(bytes);
    if (!packfile) return std::unexpected(packfile.error().text());
    auto reflection = hkx::reflect::Reflection::from_packfile(*packfile);
    if (!reflection) return std::unexpected(reflection.error().text());
    // The limit must be made from the packfile before the next line moves it into the file.
    const hkx::reflect::MemoryLimit limit(*packfile);
    HavokFile file = {std::move(*packfile), std::move(*reflection), limit};

    const auto user_datas = [&](std::string_view class_name) {
        return qv_level::collision::user_datas(file.pack, file.reflection, class_name);
    };
    Pack pack;
    AnimationReader animations(file);
    for (const Value& data : user_datas("HavokAnimatedSystemExportUserData")) {
        pack.systems.push_back({.file_name = std::string(data.text("fileName")),
                                .event_name = std::string(data.text("eventName")),
                                .id = integer(data, "id"),
                                .bone_indices = integers<std::int32_t>(data, "boneIndices"),
                                .animation = animations.read(data.pointer("animContainer"))});
    }
    // The file lists bodies under their systems, while the loop needs the system of a body, so the
    // reverse map is built once beforehand.
    const auto systems = system_names(file);
    for (const Value& data : user_datas("HavokAnimatedRigidBodyExportUserData")) {
        auto body = animated_body(file, data, systems);
        // This also happens when the rigid body is there but its transform has fewer than 16
        // numbers.
        if (!body) return std::unexpected("animated body without rigid body");
        pack.bodies.push_back(std::move(*body));
    }
    // Checked after all the reading, so a pack that used up the limit at any stage is rejected
    // whole instead of being returned.
    if (file.limit.is_spent()) return std::unexpected("contents too large for the file");
    return pack;
}

}  // namespace qv_powerplay
