#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qv-powerplay/library.hpp"

// Plays the timelines of power plays, 60 ticks a second.
namespace qv_powerplay {

// An effect of a running power play. Indices of timelines and effects are those of the library.
struct EffectId {
    std::size_t timeline = 0;
    std::size_t instance = 0;
    std::size_t effect = 0;

    auto operator<=>(const EffectId&) const = default;
};

// What happened on a timeline in a tick.
struct Event {
    enum class Kind : std::uint8_t {
        Start,  // of an effect
        Told,   // an "Event" element of an effect that starts
        End,    // of an effect
    };

    Kind kind;
    EffectId id;
    Affine transform = {};                // of Start, in the level
    const TimelineEvent* told = nullptr;  // of Told; the library's
    std::size_t copy = 0;                 // which one, of those that play the same timeline at several places
};

// A model that a timeline shows, as it is in this tick.
struct Piece {
    EffectId id;
    const Effect* effect = nullptr;    // the library's
    Affine transform;                  // in the level
    float time = 0;                    // s, of the animation
    std::shared_ptr<const Pose> pose;  // never null
    bool visible = true;
};

class Runner {
public:
    explicit Runner(std::shared_ptr<const Library> library) : library_(std::move(library)) {}

    // Starts a power play: the timelines with these ids, or all of them without any. Returns the instance, whose number
    // is good for the whole race. Nothing for a power play that does not exist.
    std::optional<std::size_t> start(std::size_t definition, std::span<const std::uint32_t> timeline_ids = {});

    struct Tick {
        std::vector<Event> events;  // in the order in which they happened
        std::vector<Piece> pieces;
    };
    Tick tick();

    std::uint64_t ticks() const { return ticks_; }

    // Whether anything of the instance still plays.
    bool is_running(std::size_t instance) const {
        return instance < instances_.size() && !instances_[instance].players.empty();
    }
    std::size_t definition_of(std::size_t instance) const { return instances_[instance].definition; }

private:
    struct EffectState {
        enum : std::uint8_t { Waiting, Active, Done } phase = Waiting;
        std::shared_ptr<const Pose> final_pose = nullptr;  // once the animation has come to its end
    };

    // A timeline that plays.
    struct Player {
        std::size_t timeline = 0;
        std::size_t copy = 0;
        Affine transform;  // in the level
        double start = 0;  // s
        double speed = 1;  // it takes so many times its own time
        std::vector<EffectState> effects;
        std::uint64_t round = 0;  // of a looping timeline

        // Who started it, if another one did, and how many have started one another in this tick.
        std::uint64_t serial = 0;
        std::optional<std::pair<std::uint64_t, std::size_t>> starter = {};  // serial and effect
        int generation = 0;
        bool is_replaced = false;
    };

    struct Instance {
        std::size_t definition = 0;
        std::vector<Player> players;
        std::map<std::string, bool, std::less<>> shown;  // models that events have shown or hidden
    };

    Player new_player(std::size_t timeline, const Affine& transform, double speed);
    static void add_player(std::vector<Player>& players, Player next);
    double now() const { return static_cast<double>(ticks_) * (1.0 / 60); }

    void advance(std::size_t instance, std::size_t player, Tick& tick);
    void activate(const EffectId& id, const Player& player, Tick& tick, std::vector<Player>& started);
    void replace_earlier(std::vector<Player>& players, const Player& next) const;
    Piece piece_of(const EffectId& id, const Player& player, float time, EffectState& state) const;
    bool has_finished(const Player& player) const;
    void show_and_hide(Tick& tick);

    std::shared_ptr<const Library> library_;
    std::vector<Instance> instances_;
    std::uint64_t ticks_ = 0;
    std::uint64_t next_serial_ = 0;
};

}  // namespace qv_powerplay
