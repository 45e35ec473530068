/*
 * Runs the menus between races: opens them with the game's files, the stored settings, the career,
 * the scenes behind them and their sound, then passes time, keys and pictures on to the menu
 * layer. Each update also collects what the menus have to tell: sounds go to the audio, messages
 * to the log. One short notice at a time waits in news_ until a screen with a prompt bar can show
 * it. Missing scenes, sound or levels do not keep the menus from opening, but a resident archive
 * or career that cannot be opened does.
 */
#include "qv-native/menus.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "qv-base/debug.hpp"
#include "qv-base/files.hpp"
#include "qv-base/text.hpp"
#include "qv-native/config_storage.hpp"
#include "qv-native/game_files.hpp"
#include "qv-native/telemetry.hpp"
#include "qv-race-sound/archive_sounds.hpp"
#include "qv-race-sound/race_sound.hpp"
#include "qv-system/system.hpp"

namespace qv_native {

using qv_frontend::Stage;
using qv_menu::MenuLayer;

// ---- Opening

std::expected<std::unique_ptr<Menus>, std::string> Menus::open(const sandbox::Args& args,
                                                               const qv_render::Renderer& renderer,
                                                               Surroundings surroundings) {
    auto folder = sandbox::game_folder(args);
    if (!folder) return std::unexpected(folder.error());
    auto archive = qv_sandbox::open_resident(*folder);
    if (!archive) return std::unexpected(archive.error());
    Files files{*std::move(folder), std::make_unique<qv_sandbox::FileArk>(*std::move(archive))};

    bool has_levels = false;
    // Besides answering, this notes in has_levels whether any level was found, so has_levels means
    // something only after with_tracks() has asked.
    const auto can_be_raced = [&](std::string_view level) {
        const bool is_there = qv_base::find_ignoring_case(files.folder, qv_sandbox::level_archive(level)).has_value();
        has_levels |= is_there;
        return is_there;
    };
    auto layer = MenuLayer::with_tracks({.device = renderer.device(),
                                         .format = renderer.format(),
                                         .resident = *files.resident,
                                         .language = sandbox::language(qv_system::environment("QV_LANG")),
                                         .settings = std::move(surroundings.settings),
                                         .env = surroundings.env,
                                         .storage = std::make_unique<qv_settings::FileStorage>(config_storage())},
                                        can_be_raced);
    if (!layer) return std::unexpected(layer.error());
    std::unique_ptr<Menus> menus(new Menus(args, std::move(files), *std::move(layer), std::move(surroundings.env)));
    if (const auto fault = menus->resident_->fault()) menus->tell(*fault, "the game's files are incomplete: ");
    if (const auto opened = menus->open_career(); !opened) return std::unexpected(opened.error());
    // Comes after the career is opened, so that this notice replaces any told before it: news_
    // holds only one.
    if (!has_levels) menus->tell("no race can be started: the game's levels are missing");

    if (!qv_system::environment("QV_FE_FLAT")) {
        const auto attached =
            menus->layer_.attach_backdrop(qv_menu::movies_in(sandbox::movies_folder(menus->game_folder_)),
                                          renderer.caps(), surroundings.slow_graphics);
        // The menus can do without scenes, so this goes to the log alone.
        if (!attached) telemetry::print_error("no scenes behind the menus: " + attached.error());
    }
    menus->open_sound();
    return menus;
}

Menus::Menus(const sandbox::Args& args, Files files, MenuLayer layer, qv_settings::Env env)
    : game_folder_(std::move(files.folder)),
      resident_(std::move(files.resident)),
      layer_(std::move(layer)),
      env_(std::move(env)),
      limits_sound_(args.audio_limiter) {
    // A key list that cannot be read leaves the script empty, and the menus open all the same.
    const auto keys = sandbox::menu_key_list(args.menu_keys.value_or(""));
    if (keys) {
        script_.assign(keys->begin(), keys->end());
    } else {
        telemetry::print_error(keys.error());
    }
}

Menus::~Menus() = default;

// Fails only when the career cannot be attached. A save that cannot be read is told, and the
// career opens without it.
std::expected<void, std::string> Menus::open_career() {
    std::optional<std::vector<std::uint8_t>> save;
    if (const auto path = qv_system::environment("QV_IMPORT_SAVE")) {
        auto bytes = qv_base::read_file(qv_base::path_from_utf8(*path));
        if (bytes) {
            save = *std::move(bytes);
        } else {
            tell(*path + ": " + bytes.error().message(), "the save was not read: ");
        }
    }
    auto profile = std::make_unique<qv_settings::FileStorage>(profile_storage());
    // Has to look before the profile is moved into the layer. This only reports; the save is
    // handed on either way.
    if (save && !profile->load().value_or("").empty())
        telemetry::print_error("the save was not read: a career has begun already, in " +
                               qv_base::utf8_from_path(profile->path()));
    const auto notes = layer_.attach_career(std::move(profile), save);
    if (!notes) return std::unexpected(notes.error());
    for (const std::string& note : *notes) telemetry::print_error("profile: " + note);
    // The notes are in the log already, so news_ is set directly instead of through tell(), which
    // would log this line too.
    if (!notes->empty()) news_ = "Not all of your progress could be read or stored; the log tells more";
    return {};
}

void Menus::open_sound() {
    auto opened = qv_race_sound::NativeAudio::open({.game_folder = game_folder_,
                                                    .events = qv_race_sound::menu_event_bank(*resident_),
                                                    .limiter = limits_sound_,
                                                    .only_events = true});
    // audio_ is left as it was, and update() plays nothing while it is null.
    if (!opened) return telemetry::print_error("no menu sound: " + opened.error());
    audio_ = *std::move(opened);
}

void Menus::close_sound() {
    audio_.reset();
}

// ---- Input and time

void Menus::start() {
    // On any other screen the button does nothing.
    if (menu().flow().stage() == Stage::Title) key(qv_settings::Key::Accept);
}

void Menus::set_pads(const std::vector<qv_settings::PadInfo>& pads) {
    // Kept in env_ as well, because the menu is given the whole environment each time, not the
    // pads alone.
    env_.pads = pads;
    menu().set_env(env_);
}

// There is room for one short line: it does without the place of a level's file, which stands last, and without the
// folders of others. What is still too long breaks off.
static std::string for_prompt_bar(std::string_view text) {
    constexpr std::size_t room = 70;
    // An example: "/home/x/race.ark: not found (data/levels)" first loses its end, then the
    // folders before the last slash ahead of ": ", and "race.ark: not found" is left. Where a mark
    // is missing, find() gives npos and substr() keeps everything.
    text = text.substr(0, text.find(" (data/"));
    const std::size_t slash = text.substr(0, text.find(": ")).find_last_of("/\\");
    if (slash != text.npos) text.remove_prefix(slash + 1);
    // Counted and cut in characters, not bytes, so that no letter is split. 80 characters become
    // the first 70 and "...".
    const std::u32string characters = qv_base::characters(text);
    return qv_base::from_characters(characters.substr(0, room)) + (characters.size() > room ? "..." : "");
}

// The log gets the subject and the full notice, the prompt bar only the shortened notice. A notice
// still waiting there is replaced.
void Menus::tell(const std::string& notice, const std::string& subject) {
    telemetry::print_error(subject + notice);
    news_ = for_prompt_bar(notice);
}

void Menus::update(std::uint32_t ticks) {
    // Goes first, so that the sounds and notices a scripted key causes are dealt with in this same
    // update.
    press_scripted_key(ticks);
    menu().update(ticks / 60.0);
    // Taken from the menu even without audio; they are then dropped.
    for (const std::string& sound : menu().take_sounds()) {
        if (audio_) audio_->play_event(sound);
    }
    for (const std::string& diag : menu().new_diags()) telemetry::line("menus: " + diag);
    for (const std::string& notice : menu().take_notices()) tell(notice);
    // Neither the title nor the results can show the news, so it waits in news_ for a later
    // update. The exchange empties it, so it is said once.
    const bool has_prompt_bar = menu().flow().stage() != Stage::Title && !menu().results();
    if (!news_.empty() && has_prompt_bar) menu().say(std::exchange(news_, {}));
}

void Menus::press_scripted_key(std::uint32_t ticks) {
    constexpr std::uint64_t interval = 45;  // ticks
    const std::uint64_t before = std::exchange(ticks_, ticks_ + ticks);
    // A key is due when the count passes a multiple of 45: from 40 to 50 the quotient goes from 0
    // to 1. One update presses one key at most, even if it passes several multiples.
    if (script_.empty() || ticks_ / interval == before / interval) return;
    key(script_.front());
    script_.pop_front();
}

// ---- Picture

void Menus::draw(const qv_gpu::TextureView& target, std::uint32_t width, std::uint32_t height) {
    constexpr float longest_step = 0.1f;  // s
    const auto now = std::chrono::steady_clock::now();
    const std::chrono::duration<float> passed = now - std::exchange(drawn_at_, now);
    layer_.prepare(width, height);
    // After a pause between two pictures, such as a race, the animations go on by 0.1 s at most
    // instead of leaping ahead.
    layer_.draw(target, width, height, std::min(passed.count(), longest_step));
}

// ---- After a race

void Menus::race_failed(const std::string& error) {
    // The log keeps the whole error, since the menu gets only the short form.
    telemetry::print_error(error);
    menu().race_failed(for_prompt_bar(error));
}

void Menus::finish_race(const qv_career::finish::Race& race, const qv_career::career::Outcome& outcome) {
    // The summary may be missing, which the log lines below allow for.
    const auto summary = layer_.finish_race(race, outcome);
    const auto name = [](const std::optional<qv_career::finish::EventId>& event) {
        return qv_base::debug(event.transform([](const auto& id) { return std::pair(id.episode, id.event); }));
    };
    telemetry::print_error(fmt::format("career: race {} finished {}, summary {}", name(race.event),
                                       qv_base::debug(outcome.order), name(summary ? summary->event : std::nullopt)));
    telemetry::line("career: " + qv_base::debug(summary));
    if (const std::string& fault = menu().results_fault(); !fault.empty())
        tell(fault, "the results screen did not open: ");
    // Taken here so that they are logged as the profile's; left to the next update(), they would
    // lack that subject. Of several, the prompt bar shows the last.
    for (const std::string& notice : menu().take_notices()) tell(notice, "profile: ");
}

}  // namespace qv_native
