#pragma once

#include <variant>

#include "qv-camera/rig.hpp"

// Takedowns: short scenes for a wrecked rival, with shots that cut, slow the game down or wind it back. The caller
// applies what the frames ask for.
namespace qv_camera {

// Which camera shows a shot.
struct StyleChoice {
    enum class Kind : std::uint8_t {
        None,
        SelectByName,  // the shot names a camera of the library
        Preset,        // one of the game's own styles, by its code
        Named,         // any other, by its text
    };
    enum Code : std::uint8_t {
        PowerplayDetonation = 1,
        PowerplayClosestTrackside = 5,
        PowerplayScrolling = 6,
        VelocityPrediction = 12,
    };

    Kind kind = Kind::None;
    std::uint8_t preset = 0;
    std::string name = {};

    bool operator==(const StyleChoice&) const = default;
    static StyleChoice parse(std::string_view text);
};

struct StyleSelect {
    std::string camera;  // its friendly name
    StyleChoice style;
};

struct Shot {
    std::uint32_t number = 0;
    bool enabled = false;
    StyleSelect primary, secondary;
    float secondary_chance = 0;

    struct Cut {
        float time_to_cut = 0;   // s
        float min_distance = 0;  // m
        bool cut_after_time = false, cut_when_stationary = false, cut_on_distance = false;
    } cut;

    struct SlowMotion {
        float start = 0, end = 0;  // s
        bool from_start = false, from_impact = false, after_time = false;
    } slow_motion;

    struct Rewind {
        float time_offset = 0;  // s from the impact
        bool use_time = false, from_current_time = false, use_latest_marker = false;
    } rewind;

    // By a number drawn from 0 to 1.
    const StyleSelect& select(float drawn) const;
};

struct Scenario {
    std::string path, name;   // "/Cameras/TakeDownSequences/Crash" and "Crash"
    std::vector<Shot> shots;  // in the order in which the text names them
};

// What one text says of takedowns.
struct Director {
    std::vector<Scenario> scenarios;
    std::vector<Group> groups;  // that belong to no shot
};

namespace director {

Director build(const std::vector<Group>& groups);

}  // namespace director

// Finds scenarios by name. Only checksums are compared, without regard to case.
class SequenceTable {
public:
    explicit SequenceTable(const Library& library);

    // An index into takedown::scenarios. A variant above 1 is looked for first under its own name: "Crash3".
    std::optional<std::size_t> find(std::string_view name, std::uint32_t variant) const;

private:
    struct Entry {
        std::uint32_t key;
        std::size_t index;
    };
    std::vector<Entry> entries_;  // by key
};

struct TakedownFrame {
    std::size_t shot;  // its number among the enabled ones
    Camera camera;
    Shot::Rewind rewind;
    Shot::SlowMotion slow_motion;
};

class TakedownPlayer {
public:
    // The library must outlive it.
    TakedownPlayer(const Library& library, Scenario scenario);

    void start();  // the current shot, from its beginning

    // Nothing at the end, and for a shot whose camera the library does not have.
    std::optional<TakedownFrame> update(float dt, const Subjects& subjects);

private:
    const Library& library_;
    std::vector<Shot> shots_;  // the enabled ones
    std::optional<Rig> rig_;
    float time_ = 0;  // s in the shot
    std::size_t shot_ = 0;
};

namespace takedown {

std::vector<Scenario> scenarios(const Library& library);
std::vector<std::string> lookup_names(std::string_view name, std::uint32_t variant);
std::uint32_t key(std::string_view name);  // by which the table finds it

}  // namespace takedown
}  // namespace qv_camera
