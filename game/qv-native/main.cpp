// The program: reads what it is asked for, then plays in its window.

#include <cstdio>
#include <string>

#include "qv-base/fatal.hpp"
#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-display/adapter.hpp"
#include "qv-display/rate.hpp"
#include "qv-native/app.hpp"
#include "qv-native/command_line.hpp"
#include "qv-native/config_storage.hpp"
#include "qv-native/headless.hpp"
#include "qv-native/telemetry.hpp"
#include "qv-sandbox/game_files.hpp"
#include "qv-settings/storage.hpp"
#include "qv-system/system.hpp"
#include "qv-visual/progress.hpp"
#include "qv-window/window.hpp"

namespace {

// Misused is for a command line that cannot be understood, Failed for a run that went wrong after
// that.
enum ExitStatus { Fine = 0, Failed = 1, Misused = 2 };

int fail(const std::string& text, ExitStatus status) {
    qv_native::telemetry::print_error(text);
    return status;
}

// An archive that cannot be listed is only reported: the exit status stays as it is and the caller
// goes on.
void list_archive(const std::string& archive) {
    if (const auto listing = qv_sandbox::list_archive(qv_base::path_from_utf8(archive))) {
        std::fputs(listing->c_str(), stdout);
        std::fflush(stdout);
    } else {
        qv_native::telemetry::print_error(listing.error());
    }
}

}  // namespace

int main(int argument_count, char** argument_values) {
    qv_base::end_on_uncaught_exceptions();
    const auto arguments = qv_system::arguments(argument_count, argument_values);
    auto line = qv_native::parse_args(arguments);
    if (!line) return fail(line.error(), Misused);
    if (line->help) {
        std::fputs(qv_native::help().c_str(), stdout);
        return Fine;
    }

    std::optional<qv_display::RateSetting> rate;
    // A bad rate ends the program before the log is opened. Without the option `rate` stays empty,
    // which lets the player's setting decide further down.
    if (line->display_rate) {
        const auto parsed = qv_display::RateSetting::parse(*line->display_rate);
        if (!parsed) return fail(parsed.error(), Misused);
        rate = *parsed;
    }
    auto adapter = qv_display::Pref::from_sources(line->adapter, qv_system::environment("QV_ADAPTER"));

    // Has to come before init(), which opens the log.
    if (line->no_log) qv_native::telemetry::disable();
    if (const auto log = qv_native::telemetry::init(arguments)) {
        std::printf("session log: %s (local only; --no-log or QV_LOG=0 turns it off)\n",
                    qv_base::utf8_from_path(*log).c_str());
    }

    qv_visual::progress::set(qv_native::telemetry::line);

    auto storage = qv_native::config_storage();
    const auto [settings, warnings] = qv_settings::storage::load(storage);
    for (const auto& warning : warnings) qv_native::telemetry::print_error("settings: " + warning);
    // A preference equal to the default one counts as none given, so the saved setting takes its
    // place.
    if (adapter == qv_display::Pref{}) adapter = settings.adapter;
    // The setting can only switch the limiter on; when it is off, what the command line asked for
    // stays.
    if (settings.limiter) line->args.audio_limiter = true;

    // Three ways out: an error ends with Failed, true means that the work is done and no window is
    // needed, false goes on to the window.
    const auto ran = qv_native::sandbox::headless(line->args, adapter);
    if (!ran) return fail(ran.error(), Failed);
    if (*ran) return Fine;
    if (line->archive) list_archive(*line->archive);

    qv_system::outlive_console();  // a race is worth more than its messages
    const auto loop = qv_window::open_event_loop();
    if (!loop) return fail("no window can be opened: " + loop.error().text, Failed);
    // The command line goes before the settings for the rate, too. The app is made before the loop
    // runs it, and is asked for the exit status once run() has returned.
    qv_native::App app({.args = line->args,
                        .rate = rate.value_or(settings.rate),
                        .adapter = adapter,
                        .frame_limit = qv_base::parse_u32(qv_system::environment("QV_FRAMES").value_or("")),
                        .settings = settings});
    (*loop)->run(app);
    return app.exit_status();
}
