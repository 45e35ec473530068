#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-driving/props.hpp"
#include "qv-level/description.hpp"
#include "qv-powerplay/anim.hpp"
#include "qv-powerplay/pose.hpp"

// Everything that the power plays of a level's subtrack are made of. It is read once, and what refers to something by
// name is looked up then: while a race runs, nobody compares texts.
namespace qv_powerplay {

using qv_level::powerplay::PowerplayDef;
using qv_level::triggers::Trigger;

// What an effect of a timeline does. There are more types, which only tell when they begin and end.
struct EffectType {
    enum : std::int32_t {
        particles = 0,        // lets out the particles that it is named after
        nested_timeline = 4,  // plays another timeline
        model = 5,            // shows a model, perhaps an animated one
        sound = 8,
        area_push = 9,   // throws bodies out of an area
        danger_box = 13  // marks where the power play hurts, and when
    };
};

// An "Event" element: something that is told, or switched, at a moment.
struct TimelineEvent {
    struct Param {
        std::string name, value;
    };
    std::string type;
    std::vector<Param> params;
};

// An "Audio" element.
struct Sound {
    std::optional<std::string> name;
    std::optional<float> inner_radius, outer_radius;  // m
};

struct DangerBox {
    Affine transform;
    V3 half_extents;  // m
};

struct Effect {
    std::string name;        // of the model or timeline
    std::string event_name;  // by this the model is shown and hidden, or the area is found
    std::int32_t type = 0;   // see EffectType
    Affine transform;        // within the timeline
    float start = 0;         // s
    float end = 0;           // s
    float stretch = 1;       // an animation takes so many times its own time

    std::vector<TimelineEvent> events;  // an effect with any happens at one moment; only particles last, and end
    std::vector<Sound> sounds;
    std::optional<DangerBox> danger;      // of a danger box
    std::optional<std::size_t> timeline;  // the one to play; none when the game lacks it

    // Of a model. Those of before and after the power play lie in folders of their own.
    std::string model_path;
    std::optional<std::size_t> system;  // what animates it
    V3 model_offset;                    // from where it was fitted to its skeleton
    bool is_of_before = false;          // "/pre/"
    bool is_of_after = false;           // "/post/"
};

struct Timeline {
    std::string path;  // as library::timeline_path makes it
    std::vector<Effect> effects;
    float total_time = 0;  // s
    bool looping = false;
};

// An animation, ready to be played.
struct Motion {
    std::optional<Spline> spline;      // the first of its clips
    std::vector<Affine> inverse_bind;  // see pose::inverse_bind
};

struct Library {
    // The error is for people. What the level lacks is empty; what is there but cannot be read is an error.
    static std::expected<std::shared_ptr<const Library>, std::string> build(
        const qv_level::description::LevelArchives& archives, char32_t subtrack);

    // The animated system for an effect's name, and for a model's path. A system without an animation is none.
    std::optional<std::size_t> system_for(std::string_view name) const;
    std::optional<std::size_t> system_for_model(std::string_view model_path) const;

    // A timeline by its name as the game's files write it.
    std::optional<std::size_t> timeline_for(std::string_view name) const;

    // The pose of a system at a time of its first animation; an empty one without a skeleton or an animation.
    Pose pose_at(std::size_t system, float time, const V3& model_offset) const;

    // The timelines of a power play, as its triggers choose them: those with the given ids, or all without any.
    std::vector<const qv_level::powerplay::TimelineUse*> uses(std::size_t definition,
                                                              std::span<const std::uint32_t> ids) const;

    std::string level;
    char32_t subtrack = 0;
    std::vector<Trigger> triggers;
    std::vector<std::optional<std::size_t>> definition_of;  // by trigger: its power play
    std::vector<PowerplayDef> definitions;

    Pack pack;
    std::vector<std::shared_ptr<const Motion>> motions;  // by animated system; the same one for the same animation
    qv_level::collision::PowerplayParts parts;
    std::vector<qv_driving::PropBody> props;  // the bodies

    std::vector<Timeline> timelines;             // by path
    std::vector<std::string> missing_timelines;  // paths that something names but no archive holds, in order
};

namespace library {

// The path of a timeline's file. Names are written with either slash, in any case, with ".xml" or without.
using qv_level::names::timeline_path;

// The ids of the timelines that a trigger sets off.
std::vector<std::uint32_t> timeline_ids(const Trigger& trigger);

// The last part of a power play's name: "PP13_Tower" for "powerplays\docks\PP13_Tower".
std::string_view short_name(const PowerplayDef& definition);

}  // namespace library
}  // namespace qv_powerplay
