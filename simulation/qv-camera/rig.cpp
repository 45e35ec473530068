/*
 * Turns the cameras' texts into running cameras and plays sequences of them. Library gathers
 * camera definitions, splines and data groups; build looks a camera up by its friendly name and
 * makes a Rig, whose first behaviour places the camera and whose others follow in the order of the
 * definition. SequencePlayer picks the shot for the current time, has the library build its rig
 * and blends from the shot before. The texts must be in the library before a sequence is looked up
 * or a rig is built, because both read what is there at that moment.
 */
#include "qv-camera/rig.hpp"

#include <algorithm>
#include <compare>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-camera/seq.hpp"

namespace qv_camera {

namespace rig {

namespace {

// Of a tag's text that begins with a blank.
std::string attribute(std::string_view tag, std::string_view name) {
    // The blank in front keeps "Type" from matching inside a longer name such as "SubType". A
    // missing attribute gives an empty text, just as an empty one does.
    const std::string begin = " " + std::string(name) + "=\"";
    const auto place = tag.find(begin);
    if (place == tag.npos) return {};
    tag.remove_prefix(place + begin.size());
    return std::string(tag.substr(0, tag.find('"')));
}

}  // namespace

// A behaviour belongs to the camera before it, however they are nested.
std::vector<CameraDef> parse_cameras_xml(std::string_view text) {
    constexpr std::string_view camera = "Camera", behavior = "Behavior";
    std::vector<CameraDef> cameras;
    for (auto place = text.find('<'); place != text.npos; place = text.find('<')) {
        text.remove_prefix(place + 1);
        // The tag ends at the next '<' or '>', whichever comes first, so an unclosed tag does not
        // swallow the one after it.
        std::string_view tag = text.substr(0, text.find('<'));
        tag = tag.substr(0, tag.find('>'));
        // The blank after the name tells "Camera" from "Cameras". It stays in the tag when the
        // name is removed, as attribute() needs it there.
        const auto begins_with = [&](std::string_view name) {
            return tag.starts_with(name) && tag.substr(name.size()).starts_with(' ');
        };
        if (begins_with(camera)) {
            tag.remove_prefix(camera.size());
            cameras.push_back({attribute(tag, "Type"), attribute(tag, "Data"), attribute(tag, "FriendlyName")});
        } else if (begins_with(behavior) && !cameras.empty()) {
            tag.remove_prefix(behavior.size());
            cameras.back().behaviors.push_back({attribute(tag, "Type"), attribute(tag, "Data")});
        }
    }
    return cameras;
}

}  // namespace rig

// Each behaviour works on the camera as the one before left it, so their order counts. clip_set is
// cleared first: when it is set afterwards, a behaviour set it in this tick. The camera itself is
// kept from tick to tick, and the result refers to it.
const Camera& Rig::update(float dt, const Subjects& subjects) {
    camera.clip_set = false;
    for (const auto& behavior : behaviors) behavior->update(dt, camera, subjects);
    return camera;
}

// Appended without a check for duplicates: find() takes the first of a name, whereas a later
// spline or data group replaces the earlier one.
void Library::add_cameras_xml(std::string_view text) {
    std::ranges::move(rig::parse_cameras_xml(text), std::back_inserter(cameras_));
}

void Library::add_splines(std::string_view text) {
    for (Spline& spline : spline::parse(text)) splines_.insert_or_assign(spline.id, std::move(spline));
}

// Sorts the groups by their path. Data groups of all texts share one map, under the rest of their
// path: "/Cameras/Data/Intro" is kept as "Intro". Sequences and takedowns stay together by text,
// since each text is a variant of its own; one without any adds no set.
void Library::add_params(std::string_view text) {
    constexpr std::string_view data = "Cameras/Data/";
    std::vector<Group> sequences, takedowns;
    for (Group& group : params_text::parse(text)) {
        std::string_view name = group.name;
        if (name.starts_with('/')) name.remove_prefix(1);
        if (name.starts_with(data)) {
            // The key is copied before the group is moved, because `name` only views the group's
            // own text.
            std::string key(name.substr(data.size()));
            data_.insert_or_assign(std::move(key), std::move(group));
        } else if (group.name.find("PowerplaySequenceDirector/") != std::string::npos) {
            sequences.push_back(std::move(group));
        } else if (group.name.find("/TakeDownSequences/") != std::string::npos) {
            takedowns.push_back(std::move(group));
        }
    }
    if (!sequences.empty()) sequence_sets_.push_back(std::move(sequences));
    if (!takedowns.empty()) takedown_sets_.push_back(std::move(takedowns));
}

// A missing group comes back without entries, so its numbers read as 0 and its flags as false.
Group Library::group(std::string_view name) const {
    const auto found = data_.find(std::string(name));
    return found == data_.end() ? Group{std::string(name)} : found->second;
}

const Spline* Library::spline(std::int32_t id) const {
    const auto found = splines_.find(id);
    return found == splines_.end() ? nullptr : &found->second;
}

// Points into the list of cameras; adding more XML can make the pointer invalid.
const CameraDef* Library::find(std::string_view name) const {
    const auto found = std::ranges::find_if(
        cameras_, [&](const CameraDef& camera) { return qv_base::equal_ignoring_case(camera.friendly_name, name); });
    return found == cameras_.end() ? nullptr : &*found;
}

namespace {

// Nothing for a shot that is switched off, or that names no camera where it should.
std::optional<ShotDef> shot(const Group& group, std::uint32_t number_in_name) {
    // A missing "Enabled" counts as switched off.
    if (!group.flag("Enabled")) return std::nullopt;
    ShotDef shot = {.number = number_in_name,
                    .start = group.number("Start Time"),
                    .transition = group.number("Transition Length"),
                    .non_linear = group.flag("Non Linear Transition")};
    if (group.flag("zb; Use Friendly Name")) {
        const std::string* name = group.text("zc; Friendly Name");
        // A shot that uses no friendly name is kept with an empty `camera` and shows the driving
        // camera; one that should have a name and lacks it is dropped.
        if (!name) return std::nullopt;
        shot.camera = *name;
    }
    return shot;
}

}  // namespace

std::vector<SequenceDef> Library::sequence_variants(std::string_view name) const {
    constexpr std::string_view shot_begin = "/shot";
    const std::string pattern = "powerplaysequencedirector/" + qv_base::ascii_lower(name);
    std::vector<SequenceDef> variants;
    for (const auto& set : sequence_sets_) {
        SequenceDef sequence = {.name = std::string(name)};
        bool has_header = false;
        for (const Group& group : set) {
            const std::string lower = qv_base::ascii_lower(group.name);
            const auto place = lower.find(pattern);
            if (place == lower.npos) continue;
            // What follows the sequence's name decides. Nothing makes the group the header,
            // "/shot3" makes it shot 3, and the rest is passed over: a search for "Intro" also
            // meets "Intro2", whose rest is "2".
            const std::string_view rest = std::string_view(lower).substr(place + pattern.size());
            if (rest.empty()) {
                has_header = true;
                sequence.length = group.number("Sequence Length");
                sequence.looping = group.flag("Loop Sequence");
            } else if (rest.starts_with(shot_begin)) {
                const auto shot_number = qv_base::parse_u32(rest.substr(shot_begin.size()));
                if (auto found = shot_number ? shot(group, *shot_number) : std::nullopt)
                    sequence.shots.push_back(*std::move(found));
            }
        }
        // Checked only after the whole set, because the header may stand behind its shots. Without
        // one the length is unknown and the variant is left out.
        if (!has_header) continue;
        // shot_at relies on this order. Of shots with the same start the higher number comes last
        // and is therefore the one shown; strong_order gives a total order of floats, which
        // sorting needs.
        std::ranges::stable_sort(sequence.shots, [](const ShotDef& a, const ShotDef& b) {
            const auto order = std::strong_order(a.start, b.start);
            return order != 0 ? order < 0 : a.number < b.number;
        });
        variants.push_back(std::move(sequence));
    }
    return variants;
}

std::optional<SequenceDef> Library::sequence(std::string_view name) const {
    auto variants = sequence_variants(name);
    return variants.empty() ? std::nullopt : std::optional(std::move(variants.back()));
}

// A camera is built only if it can be placed; a further behaviour that is not supported is merely
// noted in the rig.
std::optional<Rig> Library::build(std::string_view camera, const Camera& previous) const {
    const CameraDef* definition = find(camera);
    auto placing = definition ? placing_behavior(*definition, previous) : nullptr;
    if (!placing) return std::nullopt;

    Rig rig = {.name = definition->friendly_name};
    // The clip distances are set before any behaviour has run, so they are starting values.
    rig.camera.near_clip = 0.2f;
    rig.camera.far_clip = 1000;
    // Stands first, so that the other behaviours find a camera that has already been placed.
    rig.behaviors.push_back(std::move(placing));
    for (const CameraDef::Part& part : definition->behaviors) add_behavior(part, rig);
    return rig;
}

std::unique_ptr<Behavior> Library::placing_behavior(const CameraDef& definition, const Camera& previous) const {
    const Group settings = group(definition.data);
    // The record's type is the kind with "Data" behind it, such as "FixedToWorldCameraData".
    const auto data = [&] { return DataRecord(definition.kind + "Data", settings); };
    if (definition.kind == "FixedToWorldCamera") return std::make_unique<behaviors::FixedToWorld>(data(), previous);
    if (definition.kind == "FixedToSubjectCamera") return std::make_unique<seq::FixedToSubject>(data(), previous);
    if (definition.kind == "FixedToSplineCamera") {
        const DataRecord record = data();
        const Spline* path = spline(record.integer("SplineID"));
        // Without its spline the camera falls through to null, and build gives nothing.
        if (path) return std::make_unique<seq::FixedToSpline>(record, *path);
    }
    return nullptr;
}

namespace {

// Gives the constructors one common signature, so that the table below can hold them as function
// pointers.
template <class Kind>
std::unique_ptr<Behavior> make(const DataRecord& data) {
    return std::make_unique<Kind>(data);
}

struct BehaviorKind {
    std::string_view name;
    std::unique_ptr<Behavior> (*make)(const DataRecord& data);
};

// The names must match the XML exactly, with upper and lower case. FollowSplineBehavior is absent
// because its constructor also needs a spline.
constexpr BehaviorKind behavior_kinds[] = {
    {"RollBehavior", make<behaviors::Roll>},
    {"ShakeBehavior", make<behaviors::Shake>},
    {"LookAtBehavior", make<seq::LookAt>},
    {"DampingBehavior", make<seq::Damping>},
    {"ClipPlaneBehavior", make<behaviors::ClipPlane>},
    {"ZoomLinearBehavior", make<behaviors::ZoomLinear>},
    {"LookAtThirdsBehavior", make<seq::LookAtThirds>},
    {"NoisePositionBehavior", make<behaviors::NoisePosition>},
    {"NoiseRotationBehavior", make<behaviors::NoiseRotation>},
    {"LinearMovementBehavior", make<behaviors::Drift>},
    {"OffsetToSubjectBehavior", make<seq::OffsetToSubject>},
};

// Each name must end in "Behavior": add_behavior cuts off that many characters, which turns
// "DOFBehavior" into "DOF".
constexpr std::string_view effect_kinds[] = {
    "DOFBehavior",
    "BloomBehavior",
    "HUDTextBehavior",
    "VignetteBehavior",
    "GradientBehavior",
    "DOFLinearBehavior",
    "ColorCubeBehavior",
    "BlurLinearBehavior",
    "FadeLinearBehavior",
    "ToneMapperBehavior",
    "BloomLinearBehavior",
    "QVMotionBlurBehavior",
    "QVMotionBlurLinearBehavior",
    "TriggerFlashOverlayBehavior",
};

}  // namespace

void Library::add_behavior(const CameraDef::Part& part, Rig& rig) const {
    const Group settings = group(part.data);
    const std::string type = part.kind + "Data";
    if (const auto kind = std::ranges::find(behavior_kinds, part.kind, &BehaviorKind::name);
        kind != std::end(behavior_kinds)) {
        rig.behaviors.push_back(kind->make(DataRecord(type, settings)));
        return;
    }
    if (part.kind == "FollowSplineBehavior") {
        const DataRecord data(type, settings);
        // When the spline is missing, the part matches nothing further down either and ends up in
        // `unsupported`.
        if (const Spline* path = spline(data.integer("SplineID"))) {
            rig.behaviors.push_back(std::make_unique<behaviors::FollowSpline>(data, *path));
            return;
        }
    }
    if (std::ranges::find(effect_kinds, part.kind) != std::end(effect_kinds)) {
        constexpr std::string_view end = "Behavior";
        rig.effects.push_back({part.kind.substr(0, part.kind.size() - end.size()), settings.entries});
        return;
    }
    rig.unsupported.push_back(part.kind);
}

// Time moves on first, then the shot is chosen, then the cameras run. The result points to
// output_, which the next call overwrites.
const Camera* SequencePlayer::update(float dt, const Subjects& subjects, const Camera& fallback) {
    time_ += dt;
    if (time_ >= sequence_.length) {
        if (!sequence_.looping) return nullptr;
        if (sequence_.length > 0) {
            // What is left over carries into the next round: with a length of 10, 10.3 becomes
            // 0.3. Forgetting the current shot makes even a lone shot start afresh, and makes the
            // first shot of the round cut in without a blend.
            time_ -= sequence_.length;
            current_.reset();
        }
    }
    const auto shot = shot_at(time_);
    if (shot != current_) change_shot(shot);
    if (!shot) return nullptr;

    const ShotDef& playing = sequence_.shots[*shot];
    // The driving camera also steps in when the library could not build the shot's own.
    const Camera& incoming = rig_ ? rig_->update(dt, subjects) : fallback;
    // Counted from the tick in which the shot was taken up, not from its `start`, so a blend
    // begins at share 0. After 0.5 s of a 2 s transition the share is 0.25.
    const float elapsed = time_ - shot_start_;
    // A transition of 0 fails this test, so the division below never has 0 under it.
    if (from_ && elapsed < playing.transition) {
        // The old rig goes on moving during the blend. If the shot before had no rig, its last
        // view stands still instead.
        const Camera& outgoing = previous_ ? previous_->update(dt, subjects) : *from_;
        const float share = elapsed / playing.transition;
        output_ = blender::linear(outgoing, incoming, playing.non_linear ? blender::eased(share) : share);
    } else {
        output_ = incoming;
    }
    return &output_;
}

// The last one that has begun.
std::optional<std::size_t> SequencePlayer::shot_at(float time) const {
    // Searched from the back, as the shots are sorted by start. With starts 0, 4 and 9, time 5
    // gives the second shot.
    for (std::size_t i = sequence_.shots.size(); i-- > 0;) {
        if (sequence_.shots[i].start <= time) return i;
    }
    return std::nullopt;
}

// The order matters: from_ is decided while current_ still tells whether a shot was showing, and
// the old rig moves to previous_ before a new one takes its place. output_ still holds the last
// view here, and build hands it to cameras that begin there.
void SequencePlayer::change_shot(std::optional<std::size_t> shot) {
    from_ = current_ ? std::optional(output_) : std::nullopt;
    previous_ = std::exchange(rig_, std::nullopt);
    current_ = shot;
    shot_start_ = time_;
    if (!shot) return;
    if (const auto& camera = sequence_.shots[*shot].camera) rig_ = library_->build(*camera, output_);
}

const std::vector<Effect>& SequencePlayer::effects() const {
    // Lets a reference be returned when there is no rig. During a blend the effects are those of
    // the new shot alone.
    static const std::vector<Effect> none;
    return rig_ ? rig_->effects : none;
}

}  // namespace qv_camera
