#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "qv-camera/behaviors.hpp"
#include "qv-camera/params_text.hpp"

// Cinematic cameras: what the game's texts say of them, and how their sequences are played.
namespace qv_camera {

// A camera of the XML. `kind` and `data` say what it is made of, see Library::build.
struct CameraDef {
    std::string kind, data, friendly_name;
    struct Part {
        std::string kind, data;
    };
    std::vector<Part> behaviors = {};
};

struct ShotDef {
    std::optional<std::string> camera;  // by its friendly name; none: the driving camera
    std::uint32_t number = 0;
    float start = 0;       // s from the start of the sequence
    float transition = 0;  // s of blending from the shot before
    bool non_linear = false;
};

struct SequenceDef {
    std::string name;
    std::vector<ShotDef> shots;  // by their start
    float length = 0;            // s
    bool looping = false;
};

// Something that a camera does to the picture: a task for the renderer.
struct Effect {
    std::string kind;  // "Bloom"
    std::vector<std::pair<std::string, Value>> params;
};

// A camera that runs.
struct Rig {
    std::string name;
    Behaviors behaviors;
    std::vector<Effect> effects;
    std::vector<std::string> unsupported;  // behaviours of the definition that do nothing here
    Camera camera;

    const Camera& update(float dt, const Subjects& subjects);
};

// The cinematic cameras of a race. It takes what it can use of the texts that it is given, in any order, and says
// nothing of the rest. Shared by all that play from it, and not changed any more then.
class Library {
public:
    void add_cameras_xml(std::string_view text);
    void add_splines(std::string_view text);
    void add_params(std::string_view text);

    Group group(std::string_view name) const;  // a camera's data; without entries when there is none
    const Spline* spline(std::int32_t id) const;
    const CameraDef* find(std::string_view name) const;  // by its friendly name, in any case

    // A sequence may stand in several texts, each with its own shots.
    std::vector<SequenceDef> sequence_variants(std::string_view name) const;
    std::optional<SequenceDef> sequence(std::string_view name) const;  // the last variant

    // Nothing when there is no such camera or its spline is missing. `previous` is the view of the shot before; some
    // cameras begin there.
    std::optional<Rig> build(std::string_view camera, const Camera& previous = {}) const;

    // The groups of each text that describe takedowns.
    const std::vector<std::vector<Group>>& takedown_sets() const { return takedown_sets_; }

private:
    std::unique_ptr<Behavior> placing_behavior(const CameraDef& definition, const Camera& previous) const;
    void add_behavior(const CameraDef::Part& part, Rig& rig) const;

    std::vector<CameraDef> cameras_;
    std::vector<std::vector<Group>> sequence_sets_, takedown_sets_;  // by text
    std::unordered_map<std::string, Group> data_;
    std::unordered_map<std::int32_t, Spline> splines_;
};

// Plays a sequence shot by shot.
class SequencePlayer {
public:
    SequencePlayer(std::shared_ptr<const Library> library, SequenceDef sequence)
        : library_(std::move(library)), sequence_(std::move(sequence)) {}

    // The view of this tick, or null: at the end for good, else as long as no shot has begun. `fallback` is the driving
    // camera, for the shots without one of their own.
    const Camera* update(float dt, const Subjects& subjects, const Camera& fallback);

    std::optional<std::size_t> current() const { return current_; }  // the shot that is shown
    float time() const { return time_; }                             // s
    const SequenceDef& sequence() const { return sequence_; }
    const std::vector<Effect>& effects() const;

private:
    std::optional<std::size_t> shot_at(float time) const;
    void change_shot(std::optional<std::size_t> shot);

    std::shared_ptr<const Library> library_;
    SequenceDef sequence_;
    std::optional<std::size_t> current_;
    std::optional<Rig> rig_, previous_;  // of this shot and of the one before
    std::optional<Camera> from_;         // the last view of the shot before
    Camera output_;
    float time_ = 0, shot_start_ = 0;
};

namespace rig {

std::vector<CameraDef> parse_cameras_xml(std::string_view text);

}  // namespace rig
}  // namespace qv_camera
