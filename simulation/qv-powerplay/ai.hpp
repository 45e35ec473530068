#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "qv-ai/difficulty_gen.hpp"
#include "qv-math/random.hpp"

// When the computer's drivers set off power plays.
namespace qv_powerplay {

// How likely they are to, for drivers of skill 0 and of skill 1.
struct ChancePair {
    float min = 0, max = 0;
};

// What is said about a single power play.
struct ChanceEntry {
    ChancePair chances = {-1, -1};  // both negative: those of its category
    float max_player_distance = 0;  // m; 0: however far away the player is
    float max_player_bar = 100;     // the player's bar must be below this
    bool scripted = false;          // the two conditions on the player hold
};

// What sort of power play it is.
struct PlayFlags {
    bool repeatable = false;
    bool ai_can_trigger = false;
    bool route_changing = false;
    bool open_shortcut = false;
};

struct Chances {
    ChancePair ordinary = {0, 0.3f};
    ChancePair route_changers = {0, 0.1f};
    ChancePair shortcuts = {0, 1};
    ChancePair repeatable = {0, 0.3f};
    std::map<std::string, ChanceEntry, std::less<>> entries;  // by the power play's name in lower case

    // Reads the groups "/RaceSetupOverlay/AI/PowerplayChances". What is missing keeps its default.
    static Chances parse(std::string_view text);

    const ChanceEntry* entry(std::string_view name) const;  // null when there is none
    ChancePair pair(std::string_view name, const PlayFlags& flags) const;
};

// A power play that a driver could set off now.
struct Candidate {
    std::string_view name;
    std::size_t id = 0;
    int level = 0;  // 1 to 3: what it costs
    PlayFlags flags;
    std::vector<std::uint64_t> reach;  // the cars that it would hurt
};

// What a driver knows.
struct AiDriverView {
    std::optional<std::uint64_t> player;  // his car
    std::uint64_t driver = 0;             // the driver's own
    std::size_t player_place = 0;         // 1 is the leader's
    float skill = 0;                      // 0 to 1
    float progress = 0;                   // share of the race that he has driven
    float player_bar = 0;                 // 0 to 100
    float player_distance = 0;            // m, from the driver to the player
    float dt = 1.0f / 60;                 // s
    bool idle = false;                    // decides nothing
};

// What is noted about decisions, for those who tune them.
struct AiEvent {
    enum class Reason : std::uint8_t {
        Pause = 0,         // another driver has just set off one of the kind
        RolledLately = 1,  // this driver has tried his luck with it within the last 20 s
        NotForAi = 2,
        OutsideWindow = 3,  // too early or too late in the race
        PlayerNotReached = 4,
        Scripted = 5,  // the player is too far away, or his bar too full
    };
    struct Roll {
        bool fires;
        float chance, roll;
    };
    struct Scheduled {
        float delay;  // s
    };
    struct Fired {};

    std::uint64_t driver;
    std::size_t id;  // of the power play
    std::variant<Roll, Scheduled, Fired, Reason> what;
};

// The decisions of all drivers of a race. They share one random generator, so the same race decides alike.
class AiLogic {
public:
    AiLogic(const qv_ai::DifficultySetting& difficulty, Chances chances)
        : difficulty_(difficulty), chances_(std::move(chances)) {}

    // One tick of a driver. Gives the candidate that he sets off now. `player_can_fire` tells whether the player could
    // set off that one, too.
    std::optional<std::size_t> act(const AiDriverView& view, std::span<const Candidate> candidates,
                                   const std::function<bool(std::size_t)>& player_can_fire);

    // What the driver has set off and nobody has taken notice of yet.
    std::optional<std::size_t> wanted(std::uint64_t driver) const;
    void took(std::uint64_t driver);

    void cool_down(float dt);  // begins a tick

    qv_math::Random random;
    std::vector<AiEvent> events;  // of the last tick
    bool explain = false;         // also notes why nothing happens

private:
    enum Category : std::uint8_t { PowerPlay, Shortcut, RouteChanger };

    struct Roll {
        std::size_t id;
        float age = 0;  // s
    };
    struct Pending {
        std::size_t id;
        float delay;  // s
    };
    struct DriverState {
        std::optional<Pending> pending;
        std::optional<std::size_t> fired;
        std::vector<Roll> rolled;
    };

    static Category category_of(const PlayFlags& flags);
    std::optional<AiEvent::Reason> refusal(const AiDriverView& view, const DriverState& state,
                                           const Candidate& candidate) const;
    bool roll(const AiDriverView& view, const Candidate& candidate, DriverState& state);
    void note_refusal(std::uint64_t driver, std::size_t id, AiEvent::Reason reason);
    float pause_after(Category category, float skill) const;

    qv_ai::DifficultySetting difficulty_;
    Chances chances_;
    std::array<float, 3> pauses_ = {};  // s, by category
    std::map<std::uint64_t, DriverState> drivers_;
    std::map<std::pair<std::uint64_t, std::size_t>, AiEvent::Reason> refusals_;  // the last ones
};

}  // namespace qv_powerplay
