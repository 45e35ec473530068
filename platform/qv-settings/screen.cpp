/*
 * Holds the state of the settings screen and turns menu keys into moves between pages and edits of
 * `settings_`. `rows()` builds the current page anew on each call, and selection, Accept and
 * Left/Right go by row number, so rows must be built in the order of the row enums. While
 * `capture_` is set, keys go to `capture_key` and device events feed its learner; when no action
 * is awaited any more, `finish_capture` puts the profile into the settings. Edits raise
 * `changed_`, without which `save` writes nothing.
 */
#include "qv-settings/screen.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace qv_settings {
namespace {

using qv_display::Pref;
using qv_display::RateSetting;

// The values are indexes into the list that `main_rows` returns, so both must keep the same order.
// Rows that Left and Right can change stand before ControllersRow, because `change` ignores
// everything from there on.
enum MainRow : std::size_t {
    FullscreenRow,
    ResolutionRow,
    RateRow,
    AdapterRow,
    TouchModeRow,
    TouchSizeRow,
    TouchOpacityRow,
    LeftHandedRow,
    VibrationRow,
    ControllersRow,
    MainBackRow,
};

enum ControllerRow : std::size_t { RebindRow, ResetRow };

constexpr double original_hz = 30;
// Hz by which two rates may differ and still count as one: 59.94 and 59.97 are the same, 59.94 and
// 60 are not.
constexpr double same_hz = 0.05;

const char* on_off(bool value) {
    return value ? "on" : "off";
}

std::string percent(float share) {
    return fmt::format("{:.0f} %", share * 100);
}

std::string adapter_label(const Pref& adapter) {
    if (std::holds_alternative<Pref::Auto>(adapter.wish)) return "automatic (discrete first)";
    if (const auto* index = std::get_if<Pref::Index>(&adapter.wish)) return fmt::format("index {}", index->index);
    return model::adapter_name(adapter);
}

// The choice `step` places after the current one, around the end. A current one that is not among the choices stands
// behind the first.
template <class T, class Same>
T neighbour(std::vector<T> choices, const T& current, int step, Same same) {
    // With choices A, B, C and a current X the list becomes A, X, B, C, so +1 gives B and -1 gives
    // A. This needs at least one choice, which each caller provides by a fixed first one.
    auto place = std::ranges::find_if(choices, [&](const T& choice) { return same(choice, current); });
    if (place == choices.end()) place = choices.insert(choices.begin() + 1, current);
    const auto count = static_cast<std::ptrdiff_t>(choices.size());
    // Adding `count` keeps a step of -1 from going negative: from place 0 of 4, (0 - 1 + 4) % 4 is
    // 3, the last.
    return choices[static_cast<std::size_t>((place - choices.begin() + step + count) % count)];
}

// Hz, where the original rate is 30; nothing for those without a number.
std::optional<double> hz_of(const RateSetting& rate) {
    if (const auto* hz = std::get_if<RateSetting::Hz>(&rate.wish)) return hz->value;
    if (std::holds_alternative<RateSetting::Original>(rate.wish)) return original_hz;
    return {};
}

// Rates that both have a number are compared by it, so 30 Hz set as a number equals the original
// rate. Otherwise plain equality decides.
bool same_rate(const RateSetting& a, const RateSetting& b) {
    const auto a_hz = hz_of(a), b_hz = hz_of(b);
    return a_hz && b_hz ? std::abs(*a_hz - *b_hz) <= same_hz : a == b;
}

std::vector<RateSetting> rate_choices(const qv_display::DisplayFacts& facts) {
    std::vector<RateSetting> choices{{RateSetting::Original{}}};
    for (const double hz : qv_display::offered_rates(facts)) {
        // 30 Hz is on the list already, as the original rate.
        if (hz != original_hz) choices.push_back({RateSetting::Hz{hz}});
    }
    choices.push_back({RateSetting::Match{}});
    choices.push_back({RateSetting::Uncapped{}});
    return choices;
}

// Moves a share by a tenth, in whole hundredths.
float stepped(float share, int step, float lowest, float highest) {
    const float moved = share + 0.1f * static_cast<float>(step);
    // Rounding keeps float errors from piling up over many steps. The limits come last, so a step
    // can be shorter than a tenth: 0.95 goes to 1.05 and is cut to a highest of 1.
    return std::clamp(std::round(moved * 100) / 100, lowest, highest);
}

}  // namespace

std::string screen::rate_label(const RateSetting& rate) {
    if (const auto* hz = std::get_if<RateSetting::Hz>(&rate.wish)) {
        const bool is_whole = std::abs(hz->value - std::round(hz->value)) <= 0.005;
        return fmt::format("{:.{}f} Hz", hz->value, is_whole ? 0 : 2);
    }
    if (std::holds_alternative<RateSetting::Match>(rate.wish)) return "match monitor";
    return std::holds_alternative<RateSetting::Uncapped>(rate.wish) ? "uncapped" : "30 Hz (original)";
}

std::vector<Row> SettingsScreen::rows() const {
    std::vector<Row> rows;
    if (const auto* controller = std::get_if<Controller>(&page_)) {
        rows = controller_rows(controller->pad);
    } else {
        rows = std::holds_alternative<Main>(page_) ? main_rows() : controllers_rows();
    }
    // `select` calls this while `selected_` may still belong to a longer page, so the index is
    // checked before use.
    if (selected_ < rows.size()) rows[selected_].selected = true;
    return rows;
}

std::vector<Row> SettingsScreen::main_rows() const {
    static constexpr const char* touch_labels[]{"auto", "on", "off"};
    const auto& touch = settings_.touch;
    // Without a value in `env_` no row claims to wait. `same_rate` keeps a tiny difference, such
    // as 59.94 against 59.95, from being shown as a change.
    const bool rate_waits = env_.rate && !same_rate(settings_.rate, *env_.rate),
               adapter_waits = env_.adapter && settings_.adapter != *env_.adapter;
    const auto when = [](bool waits) { return waits ? ", after restart" : ""; };
    return {
        {"Fullscreen", on_off(settings_.fullscreen)},
        {"Resolution",
         settings_.width == 0 ? "window size" : fmt::format("{} x {}", settings_.width, settings_.height)},
        {"Display rate", screen::rate_label(settings_.rate) + when(rate_waits)},
        {"Graphics adapter", adapter_label(settings_.adapter) + when(adapter_waits)},
        {"Touch controller", touch_labels[std::to_underlying(touch.mode)]},
        {"Touch size", percent(touch.scale)},
        {"Touch opacity", percent(touch.opacity)},
        {"Touch left-handed", on_off(touch.left_handed)},
        {"Touch vibration", on_off(touch.haptics)},
        {"Controllers", fmt::format("{} detected", env_.pads.size())},
        {"Back", ""},
    };
}

std::vector<Row> SettingsScreen::controllers_rows() const {
    std::vector<Row> rows;
    // The order of `env_.pads` matters: `accept` takes the row number as the pad's index.
    for (const auto& pad : env_.pads) rows.push_back({pad.name, pad_state(pad)});
    rows.push_back({"Back", ""});
    return rows;
}

std::vector<Row> SettingsScreen::controller_rows(std::size_t pad) const {
    std::string prompt;
    if (is_capturing()) {
        const auto& learner = capture_->learner;
        prompt = fmt::format("press a control for {} ({}/{}); Enter skips, Esc cancels",
                             pads::screen_label(*learner.awaited()), learner.step() + 1, learner.step_count());
    }
    std::vector<Row> rows{{"Rebind every action", prompt}, {"Reset to default", ""}};
    if (pad < env_.pads.size()) {
        const auto& profile = settings_.bindings_for(env_.pads[pad].key());
        for (const auto action : pads::all_actions()) {
            rows.push_back(
                {std::string(pads::screen_label(action)), fmt::format("{} source(s)", profile.get(action).size())});
        }
    }
    rows.push_back({"Back", ""});
    return rows;
}

std::string SettingsScreen::pad_state(const PadInfo& pad) const {
    if (settings_.profile(pad.key())) return "custom bindings";
    return pad.known_layout ? "default bindings" : "unknown layout: rebind it";
}

std::string SettingsScreen::title() const {
    if (std::holds_alternative<Main>(page_)) return "Settings";
    const auto* controller = std::get_if<Controller>(&page_);
    if (!controller) return "Controllers";
    return controller->pad < env_.pads.size() ? env_.pads[controller->pad].name : "Controller";
}

void SettingsScreen::key(Key key) {
    if (capture_) return capture_key(key);
    const auto row_count = rows().size();
    switch (key) {
        case Key::Up:
            // Every page ends in "Back", so `row_count` is at least 1. Adding `row_count - 1`
            // steps back without taking an unsigned 0 below zero: from row 0 of 11 it gives 10.
            selected_ = (selected_ + row_count - 1) % row_count;
            break;
        case Key::Down:
            selected_ = (selected_ + 1) % row_count;
            break;
        case Key::Left:
            change(-1);
            break;
        case Key::Right:
            change(+1);
            break;
        case Key::Accept:
            accept();
            break;
        case Key::Back:
            go_back();
            break;
    }
}

// Back drops the capture and leaves the settings as they were; the second line then returns before
// the emptied `capture_` is used. Skipping the last action completes the profile, just as a last
// press does in `raw`.
void SettingsScreen::capture_key(Key key) {
    if (key == Key::Back) capture_.reset();
    if (key != Key::Accept) return;
    capture_->learner.skip();
    if (!is_capturing()) finish_capture();
}

void SettingsScreen::accept() {
    if (selected_ + 1 == rows().size()) return go_back();  // the last row of every page is "Back"

    if (const auto* controller = std::get_if<Controller>(&page_)) return accept_on_controller(controller->pad);
    if (std::holds_alternative<Controllers>(page_)) return open(Controller{selected_}, 0);
    switch (selected_) {
        case FullscreenRow:
        case LeftHandedRow:
        case VibrationRow:
            return change(+1);
        case ControllersRow:
            return open(Controllers{}, 0);
    }
}

void SettingsScreen::accept_on_controller(std::size_t index) {
    if (index >= env_.pads.size()) return;
    const auto& pad = env_.pads[index];
    if (selected_ == RebindRow) {
        const auto actions = pads::all_actions();
        // The capture keeps the pad's key and id instead of its index, because `set_pads` may
        // replace the list meanwhile. The recorded levels tell the learner where the controls
        // rest.
        capture_.emplace(
            Capture{pad.key(), Learner(pad.id, pad.name, {actions.begin(), actions.end()}, levels_.levels())});
    } else if (selected_ == ResetRow) {
        settings_.clear_profile(pad.key());
        changed_ = true;
    }
}

void SettingsScreen::go_back() {
    if (const auto* controller = std::get_if<Controller>(&page_)) {
        // The pad's index is also its row in the list, so the selection returns to it. It is
        // passed by value, since `open` overwrites the `page_` that `controller` points into.
        open(Controllers{}, controller->pad);
    } else if (std::holds_alternative<Controllers>(page_)) {
        open(Main{}, ControllersRow);
    } else {
        done_ = true;
    }
}

void SettingsScreen::open(std::variant<Main, Controllers, Controller> page, std::size_t selected) {
    // The page is set first, because `select` counts the rows of the current page.
    page_ = page;
    select(selected);
}

void SettingsScreen::select(std::size_t row) {
    // With three pads "Back" is row 3; if one pad is left, that becomes row 1. The subtraction
    // cannot wrap, as "Back" is always there.
    selected_ = std::min(row, rows().size() - 1);  // pads that have gone took their rows along
}

void SettingsScreen::change(int step) {
    if (!std::holds_alternative<Main>(page_) || selected_ >= ControllersRow) return;
    auto& touch = settings_.touch;
    switch (selected_) {
        case FullscreenRow:
            settings_.fullscreen = !settings_.fullscreen;
            break;
        case ResolutionRow: {
            auto choices = env_.resolutions;
            // 0 x 0 stands for the window size and gives `neighbour` a first choice even when no
            // resolutions are listed.
            choices.insert(choices.begin(), {0, 0});
            const std::pair current{settings_.width, settings_.height};
            std::tie(settings_.width, settings_.height) = neighbour(choices, current, step, std::equal_to{});
            break;
        }
        case RateRow:
            settings_.rate = neighbour(rate_choices(env_.facts), settings_.rate, step, same_rate);
            break;
        case AdapterRow: {
            std::vector<Pref> choices{{Pref::Auto{}}};
            for (const auto& adapter : env_.adapters) {
                const Pref choice{Pref::Name{adapter.name}};  // a GPU may be there under two systems
                if (std::ranges::find(choices, choice) == choices.end()) choices.push_back(choice);
            }
            // An adapter set by index is not among these names, so it counts as standing right
            // behind automatic: Left goes to automatic, Right to the first name if there is one.
            settings_.adapter = neighbour(choices, settings_.adapter, step, std::equal_to{});
            break;
        }
        case TouchModeRow:
            touch.mode = static_cast<TouchMode>((std::to_underlying(touch.mode) + step + 3) % 3);
            break;
        case TouchSizeRow:
            touch.scale = stepped(touch.scale, step, 0.5f, 2.0f);
            break;
        case TouchOpacityRow:
            touch.opacity = stepped(touch.opacity, step, 0.1f, 1.0f);
            break;
        case LeftHandedRow:
            touch.left_handed = !touch.left_handed;
            break;
        case VibrationRow:
            touch.haptics = !touch.haptics;
            break;
    }
    changed_ = true;
}

void SettingsScreen::set_pads(std::vector<PadInfo> pads) {
    env_.pads = std::move(pads);
    select(selected_);
}

void SettingsScreen::raw(const RawEvent& event) {
    // Levels are recorded even with no capture running, because the next one starts from them.
    levels_.push(event);
    if (!capture_) return;
    capture_->learner.feed(event);
    if (!is_capturing()) finish_capture();
}

void SettingsScreen::finish_capture() {
    // Key and profile live in `capture_`, so it may be reset only after they have been handed
    // over.
    settings_.set_profile(capture_->pad_key, capture_->learner.profile());
    capture_.reset();
    changed_ = true;
}

std::optional<std::string> SettingsScreen::save(Storage& storage) {
    if (!changed_) return {};
    const auto stored = storage.store(settings_.to_text());
    if (!stored) return stored.error();
    changed_ = false;
    return {};
}

}  // namespace qv_settings
