#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-career/finish.hpp"
#include "qv-settings/pads.hpp"

// The way through the menus: which screen is in front, what is highlighted on it, and what the player has chosen. It
// knows nothing of looks.
namespace qv_frontend {

using qv_settings::Key;

enum class Stage : std::uint8_t { Title, MainMenu, Episode, Event, Mode, Track, Vehicle, Settings, Race };

std::string_view debug(Stage stage);  // "MainMenu"

struct EventView {
    std::string line;                           // as the list shows it
    std::string track;                          // empty when the menus do not know it
    std::optional<std::string> forced_vehicle;  // who drives the event drives this one
    bool playable = false;

    bool can_be_raced() const { return playable && !track.empty(); }
};

struct EpisodeView {
    std::string name;
    std::vector<EventView> events;
    bool unlocked = false;
};

// The race that a player has chosen.
struct Choice {
    std::optional<qv_career::finish::EventId> event;  // none in quick play
    std::string track;
    std::string vehicle;
    std::size_t mode = 0;  // of quick play

    bool operator==(const Choice&) const = default;
};

class Flow {
public:
    Flow(std::vector<std::string> tracks, std::vector<std::string> vehicles, std::size_t modes);

    void key(Key key);
    void preselect(const std::optional<std::string>& track, const std::optional<std::string>& vehicle);

    // The chosen race, given out once each time the stage becomes Race.
    std::optional<Choice> selection();

    void start_race();  // the highlighted one; once more for a rematch
    void leave_race();  // back to where the race was chosen

    void leave_settings();
    void set_career(std::vector<EpisodeView> episodes, std::vector<bool> available);  // one for each vehicle

    Stage stage() const { return stage_; }
    bool quits() const { return quits_; }  // the player wants to leave the game

    // What is highlighted on each screen. The lists may be empty.
    struct Selected {
        std::size_t main_menu = 0, mode = 0, track = 0, vehicle = 0, episode = 0, event = 0;

        bool operator==(const Selected&) const = default;
    };
    const Selected& selected() const { return selected_; }

    const std::vector<EpisodeView>& episodes() const { return episodes_; }
    const std::vector<EventView>& events() const;  // of the highlighted episode
    const std::vector<bool>& available() const { return available_; }

private:
    void confirm();
    void confirm_main_menu();
    void confirm_event();
    void go_back();
    void step(bool forward);
    void step_vehicle(bool forward);  // to the next one that is available

    bool is_available(std::size_t vehicle) const { return vehicle >= available_.size() || available_[vehicle]; }

    std::vector<std::string> tracks_, vehicles_;
    std::size_t modes_;
    std::vector<EpisodeView> episodes_;
    std::vector<bool> available_;
    Selected selected_;
    Stage stage_ = Stage::Title;
    bool quits_ = false;
    bool in_season_ = false;  // the race is one of the season's events
    bool is_due_ = false;     // the chosen race was not given out yet
};

namespace flow {

// The game's own name for a screen; scenes and movies are named after it.
struct Screen {
    std::string_view name;
    std::string_view class_name;
    std::uint32_t id;
};
const Screen* screen(std::uint32_t id);  // null when there is none

// The keys that movies read, as codes of their Key object.
enum class Button : std::uint8_t { Enter, Space, Shift, Control, Left, Right, Up, Down };
std::vector<std::uint8_t> flash_keys(const std::array<bool, 8>& pressed);  // by Button; only one direction at a time

}  // namespace flow

}  // namespace qv_frontend
