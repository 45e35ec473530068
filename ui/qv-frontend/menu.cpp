/*
 * Joins the movies, the flow through the stages, the settings and the career into one menu. A key
 * goes to the results if they are open, else to the settings screen, else to the flow. update()
 * moves the movies on and renews the prompt bar when the stage or the help text has changed.
 * Sounds and notices collect until the caller takes them. After a change to the career come
 * save_profile() and then refresh_season(), so that the storage and the flow's lists follow it.
 */
#include "qv-frontend/menu.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "qv-base/text.hpp"

namespace qv_frontend {

using qv_career::career::Career;
using qv_career::career::EventState;
using qv_career::career::Outcome;
using qv_career::career::Reward;
using qv_career::finish::Summary;

// Without a season the menu lacks the first entry.
static std::vector<MainMenu::Item> menu_items(bool has_season) {
    // The order must match the entries in Flow::confirm_main_menu(), which knows them by index
    // alone. Dropping the first one here goes with the shift by one there.
    std::vector<MainMenu::Item> items{{"TEXT_SEASON", "TEXT_SEASON_HELP"},
                                      {"TEXT_QUICKPLAY", "TEXT_QUICKPLAY_HELP"},
                                      {"TEXT_OPTIONS", "TEXT_OPTIONS_HELP"},
                                      {"TEXT_QUIT", "TEXT_QUIT_HELP"}};
    if (!has_season) items.erase(items.begin());
    return items;
}

// Keeps the order, so that an index in the flow is also an index into data_.
static std::vector<std::string> ids(const std::vector<MenuData::Named>& all) {
    std::vector<std::string> ids;
    for (const MenuData::Named& one : all) ids.push_back(one.id);
    return ids;
}

std::optional<Menu> Menu::create(const Source& source, std::size_t language, MenuData data,
                                 qv_settings::Settings settings, qv_settings::Env env,
                                 std::unique_ptr<qv_settings::Storage> storage) {
    auto assets = Assets::load(source, language);
    if (!assets) return std::nullopt;
    auto title = Title::create(*assets, source);
    // Begins without a season, as the flow has no episodes yet. attach_career() puts a new menu in
    // its place.
    auto main_menu = MainMenu::create(*assets, source, menu_items(false));
    auto bar = PromptBar::create(*assets, source);
    if (!title || !main_menu || !bar) return std::nullopt;
    return Menu(*std::move(assets), std::move(data), std::move(settings), std::move(env), std::move(storage),
                *std::move(title), *std::move(main_menu), *std::move(bar));
}

// flow_ reads data_ and not the parameter, which has been moved from by then. Members are
// initialised in the order of their declaration, so data_ must stay declared before flow_.
Menu::Menu(Assets assets, MenuData data, qv_settings::Settings settings, qv_settings::Env env,
           std::unique_ptr<qv_settings::Storage> storage, Title title, MainMenu main_menu, PromptBar bar)
    : assets_(std::move(assets)),
      data_(std::move(data)),
      flow_(ids(data_.tracks), ids(data_.vehicles), data_.modes.size()),
      settings_(std::move(settings)),
      env_(std::move(env)),
      storage_(std::move(storage)),
      title_(std::move(title)),
      main_menu_(std::move(main_menu)),
      bar_(std::move(bar)) {}

// ---- Input and time

void Menu::key(Key key) {
    drawn_bar_only_.reset();
    // A message from say() thus lasts until the next key, and update() then takes it off the
    // prompt bar.
    help_.clear();
    // The results come first because the flow beneath them has already left the race and would act
    // on the key.
    if (results_) {
        key_in_results(key);
    } else if (settings_screen_) {
        key_in_settings(key);
    } else {
        key_in_flow(key);
    }
}

void Menu::key_in_results(Key key) {
    const std::size_t count = results_->options.size();
    std::size_t& option = results_->option;
    // Adding count - 1 wraps without going below zero: from 0 of 3, Up gives (0 + 2) % 3 = 2. The
    // list of options must not be empty.
    if (key == Key::Up) option = (option + count - 1) % count;
    if (key == Key::Down) option = (option + 1) % count;
    // This ends the life of what `option` refers to. Back is not Accept, so the next line returns
    // before it is read again.
    if (key == Key::Back) results_.reset();
    if (key != Key::Accept) return;

    if (option == Results::Continue && !results_->next_page()) {
        results_.reset();
    } else if (option == Results::Restart) {
        // Closed first, so that later keys reach the flow. The flow still has the old highlights,
        // and start_race() makes the same race due again.
        results_.reset();
        flow_.start_race();
    }
}

void Menu::key_in_settings(Key key) {
    settings_screen_->key(key);
    if (!settings_screen_->done()) return;
    // A failed save becomes a notice, and the new settings still apply for this run. They have to
    // be taken before the screen is destroyed.
    if (auto failure = settings_screen_->save(*storage_)) notices_.push_back(*std::move(failure));
    settings_ = settings_screen_->settings();
    settings_screen_.reset();
    flow_.leave_settings();
}

void Menu::key_in_flow(Key key) {
    // Indexed by the key's value, so Key must begin with Up, Down, Left and Right in this order.
    // Of the keys, just these four can change the highlight while the stage stays the same.
    constexpr std::string_view moves[] = {"Menu/Menu/Menu_up", "Menu/Menu/Menu_down", "Menu/Menu/Menu_left",
                                          "Menu/Menu/Menu_right"};
    const Stage stage = flow_.stage();
    // A copy, since selected() gives a reference that would show the new highlight after the key.
    const Flow::Selected selected = flow_.selected();
    flow_.key(key);

    if (flow_.stage() != stage) {
        sounds_.emplace_back(key == Key::Back ? "Menu/Menu/PromptBack" : "Menu/Menu/PromptConfirm");
    } else if (flow_.selected() != selected) {
        sounds_.emplace_back(moves[static_cast<std::size_t>(key)]);
    } else if (key == Key::Accept && stage != Stage::Title) {
        sounds_.emplace_back("Menu/Menu/Locked");
    }
    main_menu_.select(flow_.selected().main_menu);
    // Runs once per visit: while the screen exists, key() sends keys to it and not here.
    if (flow_.stage() == Stage::Settings) settings_screen_.emplace(settings_, env_, controls_);
}

void Menu::raw(const qv_settings::RawEvent& event) {
    // Recorded even with no settings screen open, so that the next one starts from the current
    // controls.
    controls_.push(event);
    if (!settings_screen_) return;
    settings_screen_->raw(event);
    drawn_bar_only_.reset();
}

void Menu::set_env(qv_settings::Env env) {
    env_ = std::move(env);
    // A screen that is already open was given the earlier env_ when it was made, so it is told of
    // the pads separately.
    if (settings_screen_) settings_screen_->set_pads(env_.pads);
    drawn_bar_only_.reset();
}

static std::string_view title_of(Stage stage) {
    switch (stage) {
        case Stage::Episode:
            return "TEXT_CHOOSE_NEXT_EPISODE";
        case Stage::Event:
            return "TEXT_SEASON";
        case Stage::Mode:
            return "TEXT_CHOOSE_GAMEMODE";
        case Stage::Track:
            return "TEXT_CHOOSE_TRACK";
        case Stage::Vehicle:
            return "TEXT_PLAYER_X_SELECT_VEHICLE";
        case Stage::Settings:
            return "TEXT_OPTIONS";
        case Stage::Title:
        case Stage::MainMenu:
        case Stage::Race:
            break;
    }
    return "TEXT_MAIN_MENU";
}

// Some texts have a place for the player's number.
static std::string for_first_player(std::string text) {
    constexpr std::string_view number = "%d";
    // The search goes on from the replaced place, where "1" cannot match again. "Player %d"
    // becomes "Player 1", and text without the mark stays as it is.
    for (std::size_t at = text.find(number); at != text.npos; at = text.find(number, at))
        text.replace(at, number.size(), "1");
    return text;
}

void Menu::update(double seconds) {
    if (results_) results_->movie->advance(seconds);
    title_.movie->advance(seconds);
    main_menu_.advance(seconds);
    bar_.movie->advance(seconds);

    const Prompt prompt{flow_.stage(), help_};
    // Setting the bar is skipped while the stage and the help text are the same as last time.
    if (prompt_ == prompt) return;
    bar_.set(for_first_player(assets_.dict->text(title_of(prompt.stage))), prompt.help);
    prompt_ = prompt;
}

// Goes to two bars: the main menu's own at once, the prompt bar through help_ at the next
// update().
void Menu::say(std::string_view text) {
    help_ = text;
    main_menu_.bar.set("TEXT_MAIN_MENU", text);
}

std::vector<std::string> Menu::take_sounds() {
    // Hands the list over and leaves an empty one, so each sound is given out once.
    return std::exchange(sounds_, {});
}

std::vector<std::string> Menu::take_notices() {
    return std::exchange(notices_, {});
}

std::vector<std::string> Menu::new_diags() {
    std::vector<std::string> all;
    const auto add = [&](std::string_view name, qv_hud::Movie& movie) {
        for (const std::string& diag : movie.new_diags()) all.push_back(fmt::format("{}: {}", name, diag));
    };
    add("title", *title_.movie);
    add("main menu", main_menu_.first_movie());  // all its entries have the same
    add("prompt bar", *bar_.movie);
    if (results_) add("results", *results_->movie);
    return all;
}

const std::string* Menu::highlighted_vehicle() const {
    const std::size_t vehicle = flow_.selected().vehicle;
    // Null when there are no vehicles. The index fits because ids() kept their order.
    return vehicle < data_.vehicles.size() ? &data_.vehicles[vehicle].id : nullptr;
}

// ---- The career

bool Menu::attach_career(const Source& source, Career career, std::unique_ptr<qv_settings::Storage> storage) {
    // Made before anything is changed, so that a failure leaves the menu as it was.
    auto main_menu = MainMenu::create(assets_, source, menu_items(!career.season().episodes.empty()));
    if (!main_menu) return false;
    main_menu_ = *std::move(main_menu);
    // Loaded before the storage is moved away. save_profile() compares this text with the storage
    // to notice changes made elsewhere.
    auto stored = storage->load();
    career_.emplace(std::move(career), std::move(storage), std::move(stored));
    refresh_season();
    return true;
}

void Menu::refresh_season() {
    if (!career_) return;
    const Career& career = career_->career;
    const std::vector<std::string> unlocked = career.unlocked_cars();
    // One value per entry of data_.vehicles in the same order, as Flow::is_available() looks them
    // up by index.
    std::vector<bool> available;
    for (const MenuData::Named& vehicle : data_.vehicles)
        available.push_back(std::ranges::any_of(
            unlocked, [&](const std::string& car) { return qv_base::equal_ignoring_case(car, vehicle.id); }));

    const auto& progress = career.profile().episodes;
    std::vector<EpisodeView> episodes;
    for (std::size_t episode = 0; episode < career.season().episodes.size(); ++episode) {
        // An episode for which the profile has no progress yet counts as locked, and so does one
        // with a negative play_order.
        EpisodeView view{.name = results::joined(episode_name(episode)),
                         .unlocked = episode < progress.size() && progress[episode].play_order >= 0};
        for (std::size_t event = 0; event < career.season().episodes[episode].events.size(); ++event)
            view.events.push_back(event_view(episode, event));
        episodes.push_back(std::move(view));
    }
    flow_.set_career(std::move(episodes), std::move(available));
    drawn_bar_only_.reset();
}

results::EpisodeName Menu::episode_name(std::size_t episode) const {
    results::EpisodeName name;
    for (std::size_t line = 0; line < name.size(); ++line) {
        name[line] = assets_.dict->text(fmt::format("TEXT_EPISODE{}_NAME_LINE{}", episode + 1, line + 1));
        if (name[line] == "BLANK") name[line].clear();
    }
    return name;
}

static std::string status(const EventState& state) {
    if (state.kind == EventState::Locked) return "LOCKED";
    // Positions count from 0, so 2 is shown as P3. Widening comes before the addition, so that
    // even the largest 32-bit position does not overflow.
    return state.kind == EventState::Open ? "" : fmt::format("P{}", std::int64_t{state.position} + 1);
}

EventView Menu::event_view(std::size_t episode, std::size_t event) const {
    const qv_career::data::Event& details = career_->career.season().episodes[episode].events[event];
    const EventState state = career_->career.event_state(episode, event);
    // In lower case to be looked up among the levels. A track not found there is left empty in the
    // view, which keeps can_be_raced() false even for an open event.
    std::string track = qv_base::ascii_lower(details.track);

    EventView view{.line = fmt::format("{}  {}  {} {}  {}", event + 1, qv_base::ascii_upper(details.game_mode),
                                       qv_base::ascii_upper(details.track), details.sub_track, status(state)),
                   .track = data_.levels.contains(track) ? std::move(track) : "",
                   .playable = state.kind != EventState::Locked};
    // In lower case because the flow compares it exactly with the vehicles' ids.
    if (details.fixed_car) view.forced_vehicle = qv_base::ascii_lower(*details.fixed_car);
    return view;
}

// Needs a career, which the callers check. If the storage no longer holds what was last seen
// there, a copy is kept before it is overwritten.
void Menu::save_profile() {
    auto& [career, storage, stored] = *career_;
    // A second program may have stored progress of its own meanwhile.
    if (storage->load() != stored) {
        if (auto copied = storage->keep_copy()) notices_.push_back(*std::move(copied));
    }
    const auto saved = storage->store(career.profile().to_text());
    if (!saved) notices_.push_back(saved.error());
    // Read back instead of assumed, so that after a failed store the next comparison is still with
    // what is really there.
    stored = storage->load();
}

std::optional<Reward> Menu::record_result(std::size_t episode, std::size_t event, std::int32_t position,
                                          std::int32_t score, float time, const Outcome::Stats& stats) {
    if (!career_) return std::nullopt;
    const Reward reward = career_->career.record_result(episode, event, position, score, time, stats);
    save_profile();
    // The result may have changed what is unlocked, so the flow gets new lists.
    refresh_season();
    return reward;
}

std::optional<Reward> Menu::record_outcome(std::size_t episode, std::size_t event, const Outcome& outcome) {
    if (!career_) return std::nullopt;
    const Reward reward = career_->career.finish_event(episode, event, outcome);
    save_profile();
    refresh_season();
    return reward;
}

// ---- Races that the menus started

void Menu::leave_race() {
    flow_.leave_race();
    drawn_bar_only_.reset();
}

void Menu::race_failed(std::string_view reason) {
    // The stage goes back first, so that the reason appears on the screen from which the race was
    // chosen.
    leave_race();
    say(reason);
}

std::optional<Summary> Menu::finish_race(const Source& source, const qv_career::finish::Race& race,
                                         const Outcome& outcome) {
    // Done even without a career, as the flow would otherwise remain in the Race stage and ignore
    // keys.
    leave_race();
    if (!career_) return std::nullopt;
    Summary summary = qv_career::finish::finish_race(career_->career, race, outcome);
    save_profile();
    refresh_season();
    auto results = Results::create(assets_, source, summary, results_context(race));
    // If the results cannot be shown, the reason is kept in results_fault_; the progress is
    // already saved and the summary is still returned. Moving the value out does not turn
    // `results` into an error, so the next line can test it again.
    results_ = results ? std::optional(*std::move(results)) : std::nullopt;
    results_fault_ = results ? "" : results.error();
    return summary;
}

results::Context Menu::results_context(const qv_career::finish::Race& race) const {
    results::Context context{.episode = {},
                             .episode_name = {},
                             .dict = assets_.dict,
                             .player = career_->career.profile().name,
                             .track = race.track,
                             .mode = data_.modes.empty() ? "" : assets_.dict->text(data_.modes.front())};
    if (race.event) {
        context.episode = race.event->episode;
        context.episode_name = episode_name(race.event->episode);
        // A season race takes its track from the event, in lower case to match the ids. An event
        // that is not found leaves race.track in place.
        const auto* event = career_->career.season().event(race.event->episode, race.event->event);
        if (event) context.track = qv_base::ascii_lower(event->track);
    }
    const auto known = std::ranges::find(data_.tracks, context.track, &MenuData::Named::id);
    // An unknown track is shown as its id in capitals.
    context.track = known == data_.tracks.end() ? qv_base::to_upper(context.track) : known->name;
    return context;
}

}  // namespace qv_frontend
