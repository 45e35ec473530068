/*
 * Turns key presses into moves between menu stages and, at the end, into one race to start. key()
 * passes a press to confirm(), go_back() or step(), which read stage_ and change it or an index in
 * selected_. start_race() merely marks a race as due, and the caller fetches it with selection().
 * set_career() brings the episodes and the vehicles that may be driven; before it there is no
 * season and is_available() accepts any vehicle. The Race and Settings stages ignore keys here and
 * end through leave_race() and leave_settings().
 */
#include "qv-frontend/flow.hpp"

#include <algorithm>
#include <utility>

#include "qv-base/fatal.hpp"

namespace qv_frontend {

// With no modes the count becomes 1, so that stepping through the modes stays at index 0.
Flow::Flow(std::vector<std::string> tracks, std::vector<std::string> vehicles, std::size_t modes)
    : tracks_(std::move(tracks)), vehicles_(std::move(vehicles)), modes_(std::max<std::size_t>(modes, 1)) {}

void Flow::key(Key key) {
    switch (key) {
        case Key::Accept:
            return confirm();
        case Key::Back:
            return go_back();
        case Key::Down:
        case Key::Right:
            return step(true);
        case Key::Up:
        case Key::Left:
            return step(false);
    }
}

// A choice that cannot be taken leaves the stage as it is. Menu::key_in_flow compares the stage
// before and after to pick a sound, so a refusal must not change anything.
void Flow::confirm() {
    switch (stage_) {
        case Stage::Title:
            stage_ = Stage::MainMenu;
            return;
        case Stage::MainMenu:
            return confirm_main_menu();
        case Stage::Episode:
            if (selected_.episode >= episodes_.size() || !episodes_[selected_.episode].unlocked) return;
            // The old index belonged to whichever episode was open before, and this one may have
            // fewer events.
            selected_.event = 0;
            stage_ = Stage::Event;
            return;
        case Stage::Event:
            return confirm_event();
        case Stage::Mode:
            stage_ = Stage::Track;
            return;
        case Stage::Track:
            if (tracks_.empty()) return;
            // The highlighted vehicle may be locked, so the highlight moves on to the next one
            // that is available before the list is shown.
            if (!is_available(selected_.vehicle)) step_vehicle(true);
            stage_ = Stage::Vehicle;
            return;
        case Stage::Vehicle:
            return start_race();
        case Stage::Settings:
        case Stage::Race:
            return;
    }
}

void Flow::confirm_main_menu() {
    enum Entry : std::size_t { Season, QuickPlay, Options };  // what comes behind them leaves the game
    // Without episodes the menu has no Season entry, and its indices are shifted by one: index 0
    // gives 0 + 1 = QuickPlay, and index 2 gives 3, which quits. With episodes, index 3 is the one
    // that quits.
    const std::size_t entry = selected_.main_menu + (episodes_.empty() ? QuickPlay : Season);
    if (entry == Season) {
        stage_ = Stage::Episode;
    } else if (entry == QuickPlay) {
        // Decides later where Back leads from the vehicles, and whether selection() takes the
        // track from the event or from the track list.
        in_season_ = false;
        stage_ = Stage::Mode;
    } else if (entry == Options) {
        stage_ = Stage::Settings;
    } else {
        quits_ = true;
    }
}

void Flow::confirm_event() {
    if (selected_.event >= events().size()) return;
    const EventView& event = events()[selected_.event];
    if (!event.can_be_raced()) return;

    in_season_ = true;
    // The name must equal one of the vehicles exactly, case included. A match goes straight to the
    // race without asking is_available(); an unknown name lets the player choose instead.
    const auto forced = event.forced_vehicle ? std::ranges::find(vehicles_, *event.forced_vehicle) : vehicles_.end();
    if (forced != vehicles_.end()) {
        selected_.vehicle = static_cast<std::size_t>(forced - vehicles_.begin());
        return start_race();
    }
    step_vehicle(true);
    stage_ = Stage::Vehicle;
}

void Flow::go_back() {
    switch (stage_) {
        case Stage::MainMenu:
            stage_ = Stage::Title;
            return;
        case Stage::Episode:
        case Stage::Mode:
        case Stage::Settings:
            stage_ = Stage::MainMenu;
            return;
        case Stage::Event:
            stage_ = Stage::Episode;
            return;
        case Stage::Track:
            stage_ = Stage::Mode;
            return;
        case Stage::Vehicle:
            stage_ = in_season_ ? Stage::Event : Stage::Track;
            return;
        case Stage::Title:
        case Stage::Race:
            return;
    }
}

// Going back adds count - 1 rather than subtracting 1, as the index is unsigned: from 0 of 4 it
// goes to (0 + 3) % 4 = 3. An empty list leaves the index alone, which also avoids a division by
// zero.
static void step_round(std::size_t& index, std::size_t count, bool forward) {
    if (count > 0) index = (index + (forward ? 1 : count - 1)) % count;
}

void Flow::step(bool forward) {
    switch (stage_) {
        case Stage::MainMenu:
            // These counts must agree with the entries in confirm_main_menu() and with the items
            // that the menu draws.
            return step_round(selected_.main_menu, episodes_.empty() ? 3 : 4, forward);
        case Stage::Episode:
            return step_round(selected_.episode, episodes_.size(), forward);
        case Stage::Event:
            return step_round(selected_.event, events().size(), forward);
        case Stage::Mode:
            return step_round(selected_.mode, modes_, forward);
        case Stage::Track:
            return step_round(selected_.track, tracks_.size(), forward);
        case Stage::Vehicle:
            return step_vehicle(forward);
        case Stage::Title:
        case Stage::Settings:
        case Stage::Race:
            return;
    }
}

// Tries each vehicle once at most. With the second of three locked, a step forward from 0 passes 1
// and stops at 2. When no other is available, the full circle ends where it began.
void Flow::step_vehicle(bool forward) {
    for (std::size_t tried = 0; tried < vehicles_.size(); ++tried) {
        step_round(selected_.vehicle, vehicles_.size(), forward);
        if (is_available(selected_.vehicle)) return;
    }
}

// Names that are absent or not found leave the highlight where it is, and so does a locked
// vehicle. Availability is judged by the last set_career(), so a call before it accepts any known
// vehicle.
void Flow::preselect(const std::optional<std::string>& track, const std::optional<std::string>& vehicle) {
    const auto found_track = track ? std::ranges::find(tracks_, *track) : tracks_.end();
    if (found_track != tracks_.end()) selected_.track = static_cast<std::size_t>(found_track - tracks_.begin());
    const auto found_vehicle = vehicle ? std::ranges::find(vehicles_, *vehicle) : vehicles_.end();
    const auto place = static_cast<std::size_t>(found_vehicle - vehicles_.begin());
    if (found_vehicle != vehicles_.end() && is_available(place)) selected_.vehicle = place;
}

std::optional<Choice> Flow::selection() {
    // The stage is tested first, so that a call outside a race does not use up the flag. Reading
    // the flag clears it, and further calls give nothing until start_race() sets it again.
    if (stage_ != Stage::Race || !std::exchange(is_due_, false)) return std::nullopt;
    const std::string& vehicle = qv_base::at(vehicles_, selected_.vehicle, "vehicle");
    if (in_season_ && selected_.event < events().size())
        return Choice{.event = {{selected_.episode, selected_.event}},
                      .track = events()[selected_.event].track,
                      .vehicle = vehicle};
    return Choice{.track = qv_base::at(tracks_, selected_.track, "track"), .vehicle = vehicle, .mode = selected_.mode};
}

// Leaves selected_ untouched, which is why calling it again after leave_race() repeats the same
// race. A season race needs no track list, since its event names the track.
void Flow::start_race() {
    const bool has_track = in_season_ || !tracks_.empty();
    if (!has_track || vehicles_.empty()) return;
    stage_ = Stage::Race;
    is_due_ = true;
}

void Flow::leave_race() {
    if (stage_ == Stage::Race) stage_ = in_season_ ? Stage::Event : Stage::MainMenu;
}

void Flow::leave_settings() {
    if (stage_ == Stage::Settings) stage_ = Stage::MainMenu;
}

// The highlight stays where it was, so a refresh after a race does not move the player. The new
// lists may be shorter, hence the range checks wherever an episode or event index is used.
void Flow::set_career(std::vector<EpisodeView> episodes, std::vector<bool> available) {
    episodes_ = std::move(episodes);
    available_ = std::move(available);
}

// The shared empty list allows a reference to be returned even without an episode. Otherwise the
// reference points into episodes_ and ends with the next set_career().
const std::vector<EventView>& Flow::events() const {
    static const std::vector<EventView> none;
    return selected_.episode < episodes_.size() ? episodes_[selected_.episode].events : none;
}

std::string_view debug(Stage stage) {
    // In the order of Stage, whose values are the indices.
    constexpr std::string_view names[] = {"Title", "MainMenu", "Episode",  "Event", "Mode",
                                          "Track", "Vehicle",  "Settings", "Race"};
    return names[static_cast<std::size_t>(stage)];
}

namespace flow {

const Screen* screen(std::uint32_t id) {
    // Static, so the pointers given out stay valid for the whole run.
    static constexpr Screen screens[] = {
        {"FE_title_screen", "cTitleScreenLayer", 7},
        {"FE_main_menu", "cMainMenu", 9},
        {"FE_quick_play", "cNewQuickPlay", 10},
        {"FE_credits", "cCredits3D", 13},
        {"FE_leaderboards", "cLeaderboards", 15},
        {"FE_decals_viewer", "cDecalsViewer", 16},
        {"FE_online_play", "cOnlinePlay", 27},
        {"FE_more", "cMore", 28},
        {"FE_stats", "cStats", 29},
        {"FE_options", "cOptions", 30},
        {"FE_PCProfileSelection", "cPCProfileSelection", 36},
        {"FE_PCInviteSelection", "cPCInviteSelection", 40},
        {"FE_PCFriendSelection", "cPCFriendSelection", 41},
        {"FE_vehicle_select", "cVehicleSelect", 45},
        {"FE_lobby", "cLobby", 46},
        {"FE_popup", "cPopUpScreen", 47},
        {"FE_create_match", "cCreateMatch", 48},
        {"FE_quick_match", "cQuickMatch", 49},
        {"FE_start_game", "cStartGameLayer", 53},
        {"FE_episode_select", "cEpisodeSelect", 54},
        {"FE_event_select", "cEventSelect", 55},
        {"FE_configure_controls", "cConfigureControlsPC", 56},
    };
    const auto found = std::ranges::find(screens, id, &Screen::id);
    return found == std::end(screens) ? nullptr : found;
}

std::vector<std::uint8_t> flash_keys(const std::array<bool, 8>& pressed) {
    using Code = std::pair<Button, std::uint8_t>;
    constexpr Code directions[] = {{Button::Up, 38}, {Button::Down, 40}, {Button::Left, 37}, {Button::Right, 39}};
    constexpr Code others[] = {{Button::Enter, 13}, {Button::Space, 32}, {Button::Shift, 16}, {Button::Control, 17}};
    const auto is_pressed = [&](const Code& code) { return pressed[static_cast<std::size_t>(code.first)]; };

    std::vector<std::uint8_t> codes;
    // The first pressed direction in the table's order wins, while the other buttons are all
    // reported. Up, Left and Space together give 38 and 32.
    const auto direction = std::ranges::find_if(directions, is_pressed);
    if (direction != std::end(directions)) codes.push_back(direction->second);
    for (const Code& code : others)
        if (is_pressed(code)) codes.push_back(code.second);
    return codes;
}

}  // namespace flow

}  // namespace qv_frontend
