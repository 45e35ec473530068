#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-career/career.hpp"
#include "qv-career/finish.hpp"
#include "qv-frontend/flow.hpp"
#include "qv-frontend/results.hpp"
#include "qv-frontend/screens.hpp"
#include "qv-settings/screen.hpp"
#include "qv-settings/storage.hpp"

namespace qv_frontend {

// What there is to choose from.
struct MenuData {
    struct Named {
        std::string id;
        std::string name;  // as players read it
    };

    std::vector<std::string> modes;  // identifiers of their texts
    std::vector<Named> tracks;
    std::set<std::string> levels;  // that the season's events lead to
    std::vector<Named> vehicles;
};

// The menus without their surroundings. The program feeds them keys and time, draws them, plays the sounds
// and prints the notices that they ask for, starts the races that the player chooses, and tells how those ended:
//
//   menu.key(Key::Accept);
//   menu.update(dt);
//   if (const auto choice = menu.selection()) start(*choice);
//   if (menu.has_changed(false)) menu.draw(canvas);
class Menu {
public:
    // Nothing when texts, fonts or movies are missing. The storage is that of the settings.
    static std::optional<Menu> create(const Source& source, std::size_t language, MenuData data,
                                      qv_settings::Settings settings, qv_settings::Env env,
                                      std::unique_ptr<qv_settings::Storage> storage);

    // Opens the season. The storage keeps the career's profile. False when a movie is missing.
    bool attach_career(const Source& source, qv_career::career::Career career,
                       std::unique_ptr<qv_settings::Storage> storage);
    void refresh_season();  // after the career was changed

    void key(Key key);
    void raw(const qv_settings::RawEvent& event);  // every control of every device, for the rebinding
    void set_env(qv_settings::Env env);            // also while the settings are open
    void update(double seconds);

    // Clears nothing. With `bar_only` the main menu's entries are left to others, who show them in the scene behind.
    void draw(qv_hud::Canvas& canvas, bool bar_only = false);
    bool has_changed(bool bar_only);  // since it was drawn

    void say(std::string_view text);  // in the prompt bar, until the next key

    // The race that the player wants, given out once each time.
    std::optional<Choice> selection() { return flow_.selection(); }

    // How that went on. Each leads back to the screen where the race was chosen.
    void leave_race();                          // it ended without an outcome
    void race_failed(std::string_view reason);  // it could not even begin; the prompt bar says why
    // It ended: the career remembers it and the results are shown. Nothing without a career.
    std::optional<qv_career::finish::Summary> finish_race(const Source& source, const qv_career::finish::Race& race,
                                                          const qv_career::career::Outcome& outcome);

    // Enters a result of a season event into the career, without showing it. Nothing without a career.
    std::optional<qv_career::career::Reward> record_result(std::size_t episode, std::size_t event,
                                                           std::int32_t position, std::int32_t score, float time,
                                                           const qv_career::career::Outcome::Stats& stats);
    std::optional<qv_career::career::Reward> record_outcome(std::size_t episode, std::size_t event,
                                                            const qv_career::career::Outcome& outcome);

    std::vector<std::string> take_sounds();   // names of sound events, in order
    std::vector<std::string> take_notices();  // texts for the player and the log, such as failures to save
    std::vector<std::string> new_diags();     // what went wrong in the movies' scripts, for the log alone

    const Flow& flow() const { return flow_; }
    const qv_settings::Settings& settings() const { return settings_; }
    const qv_career::career::Career* career() const { return career_ ? &career_->career : nullptr; }
    const Results* results() const { return results_ ? &*results_ : nullptr; }  // null unless they are shown
    const std::string& results_fault() const { return results_fault_; }  // why those of the last race are not, or empty
    MainMenu& main_menu() { return main_menu_; }
    const std::string* highlighted_vehicle() const;  // null when there is none

    // While it is true the pads' controls are being bound, and must not move the menus.
    bool is_capturing() const { return settings_screen_ && settings_screen_->is_capturing(); }

private:
    struct Progress {
        qv_career::career::Career career;
        std::unique_ptr<qv_settings::Storage> storage;
        std::optional<std::string> stored;  // what the storage held when it was last used here
    };
    // What the prompt bar says.
    struct Prompt {
        Stage stage;
        std::string help;

        bool operator==(const Prompt&) const = default;
    };

    Menu(Assets assets, MenuData data, qv_settings::Settings settings, qv_settings::Env env,
         std::unique_ptr<qv_settings::Storage> storage, Title title, MainMenu main_menu, PromptBar bar);

    void key_in_results(Key key);
    void key_in_settings(Key key);
    void key_in_flow(Key key);
    EventView event_view(std::size_t episode, std::size_t event) const;
    results::EpisodeName episode_name(std::size_t episode) const;
    results::Context results_context(const qv_career::finish::Race& race) const;
    void save_profile();

    void draw_results(qv_hud::Canvas& canvas);
    void draw_settings(qv_hud::Canvas& canvas);
    void list(qv_hud::Canvas& canvas, std::span<const std::string> texts, std::size_t selected,
              const std::vector<bool>& available = {});  // those beyond it are available

    Assets assets_;
    MenuData data_;
    Flow flow_;
    qv_settings::Settings settings_;
    qv_settings::Env env_;
    std::unique_ptr<qv_settings::Storage> storage_;
    std::optional<qv_settings::SettingsScreen> settings_screen_;  // while it is open
    qv_settings::PadTracker controls_;                            // for that screen, when it opens
    std::optional<Progress> career_;

    Title title_;
    MainMenu main_menu_;
    PromptBar bar_;  // of all screens but the main menu
    std::optional<Results> results_;
    std::string results_fault_;
    std::optional<Prompt> prompt_;  // the last one
    std::string help_;              // for the next

    std::vector<std::string> sounds_, notices_;
    std::optional<bool> drawn_bar_only_;  // how it was drawn; nothing when it would look different by now
};

}  // namespace qv_frontend
