#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "qv-display/adapter.hpp"
#include "qv-display/rate.hpp"
#include "qv-settings/model.hpp"
#include "qv-settings/pads.hpp"
#include "qv-settings/storage.hpp"

namespace qv_settings {

// What the machine offers to choose from.
struct Env {
    qv_display::DisplayFacts facts;
    std::vector<qv_display::AdapterDesc> adapters;
    std::vector<std::pair<std::uint32_t, std::uint32_t>> resolutions;
    std::vector<PadInfo> pads;
    // With what the program runs until its end, if it tells: another choice says that it has to wait.
    std::optional<qv_display::RateSetting> rate = {};
    std::optional<qv_display::Pref> adapter = {};
};

struct Row {
    std::string label;
    std::string value;
    bool selected = false;

    bool operator==(const Row&) const = default;
};

// The settings screen without its looks: pages of rows, moved through and changed with the menu keys. It edits a copy
// of the settings.
class SettingsScreen {
public:
    // Bindings need to know where the controls rest.
    SettingsScreen(Settings settings, Env env, PadTracker controls = {})
        : settings_(std::move(settings)), env_(std::move(env)), levels_(std::move(controls)) {}

    std::vector<Row> rows() const;
    std::string title() const;

    void key(Key key);
    void raw(const RawEvent& event);  // every control of every device, for the rebinding
    void set_pads(std::vector<PadInfo> pads);

    // While it runs, the pads' controls are bound and must not move the menu.
    bool is_capturing() const { return capture_ && capture_->learner.awaited(); }

    // Stores the settings if they were changed. A failure's text comes back, and the next call tries again.
    std::optional<std::string> save(Storage& storage);

    bool done() const { return done_; }  // the player wants to leave
    const Settings& settings() const { return settings_; }

private:
    struct Main {};
    struct Controllers {};
    struct Controller {
        std::size_t pad = 0;  // in env_.pads; the pad may have gone since
    };
    struct Capture {
        std::string pad_key;
        Learner learner;
    };

    std::vector<Row> main_rows() const;
    std::vector<Row> controllers_rows() const;
    std::vector<Row> controller_rows(std::size_t pad) const;
    std::string pad_state(const PadInfo& pad) const;

    void capture_key(Key key);
    void accept();
    void accept_on_controller(std::size_t pad);
    void go_back();
    void change(int step);  // of the selected row of the main page
    void finish_capture();
    void open(std::variant<Main, Controllers, Controller> page, std::size_t selected);
    void select(std::size_t row);

    Settings settings_;
    Env env_;
    std::variant<Main, Controllers, Controller> page_;
    std::size_t selected_ = 0;
    std::optional<Capture> capture_;
    PadTracker levels_;
    bool changed_ = false;  // since the last save
    bool done_ = false;
};

namespace screen {

std::string rate_label(const qv_display::RateSetting& rate);

}  // namespace screen

}  // namespace qv_settings
