/*
 * Loads the movies of the race display, tells them how the race stands and draws them over the
 * picture. The mode of the race picks the layout, the extra movies and whether the game's string
 * table is needed. update() passes the state on and advances the display's own clock; draw() then
 * repaints a canvas at most once per interval, uploads it if it was repainted, and lays the
 * overlay over the target. A layer from headless() has no overlay, so draw() does nothing for it,
 * but canvas() still gives its picture.
 */
#include "qv-visual/hud.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include "qv-base/numbers.hpp"
#include "qv-frontend/bank.hpp"
#include "qv-frontend/dict.hpp"
#include "qv-frontend/screens.hpp"
#include "qv-powerplay/decision.hpp"
#include "qv-visual/progress.hpp"

namespace qv_visual {

using qv_frontend::Dict;
using qv_gfx_formats::GfxFile;
using qv_hud::HudLayout;
using qv_hud::HudMovies;
using qv_modes::setup::Kind;

namespace {

// Some modes tell of things that only the game's own texts name.
bool needs_texts(Kind kind) {
    // Every kind that counts_down() accepts must be accepted here too, since headless() takes the
    // countdown's texts from the table without asking whether there is one.
    return kind != Kind::Race && kind != Kind::Other && kind != Kind::AirStrike;
}
bool counts_down(Kind kind) {
    return kind == Kind::Elimination || kind == Kind::Survival;
}
bool has_score(Kind kind) {
    return kind == Kind::Survival || kind == Kind::AirStrike;
}

// Fails both when the file is absent and when it cannot be parsed, with a different message for
// each.
std::expected<std::shared_ptr<const Dict>, std::string> string_table(const qv_frontend::Source& source,
                                                                     std::size_t language) {
    auto file = source.read(qv_frontend::dict::file_of(language));
    if (!file) return std::unexpected("no string table");
    auto dict = Dict::parse(*std::move(file));
    if (!dict) return std::unexpected("string table");
    return std::make_shared<const Dict>(*std::move(dict));
}

// Language 1 has French labels, and every other index falls back to English. This is apart from
// the string table, which is chosen by the index itself.
qv_hud::Labels labels(std::size_t language) {
    constexpr std::size_t french = 1;
    return language == french ? qv_hud::Labels::french() : qv_hud::Labels::english();
}

std::string clock_text(float seconds) {
    // Times below zero show as zero. 83.5 s makes 8350 hundredths and so 01:23.50. Minutes do not
    // wrap: 6000 s reads 100:00.00.
    const auto hundredths = qv_base::to_int<std::uint64_t>(std::max(seconds, 0.0f) * 100);
    return fmt::format("{:02}:{:02}.{:02}", hundredths / 6000, hundredths / 100 % 60, hundredths % 100);
}

// How full each part of the power bar is, from 0 to 1. Each ends at what a power play of its level costs.
std::array<float, 3> parts_of(float power) {
    const std::array<float, 3> ends = qv_powerplay::Switches().costs;
    std::array<float, 3> parts;
    float start = 0;
    // Each part starts where the one before ended; the loop's last clause moves the start on and
    // the index with it. With costs of 20, 50 and 100, a power of 35 gives 1, 0.5 and 0. The costs
    // must rise from above 0, or a part would have no length to divide by.
    for (std::size_t i = 0; i < parts.size(); start = ends[i++])
        parts[i] = std::clamp((power - start) / (ends[i] - start), 0.0f, 1.0f);
    return parts;
}

// A layout with a large timer also makes update() send the race time to the movies, so the choice
// here affects more than places.
HudLayout layout_of(Kind kind) {
    switch (kind) {
        case Kind::TimeTrial:
            return {.target_time = {{0.7101563, 0.5515625}},
                    .large_timer = {{0.6656249, 0.1921875}},
                    .position = {0.0968749, 0.5117188},
                    .lap = {0.6523438, 0.5},
                    .action = {0.25, 0.553906},
                    .show_lap = false,
                    .power_bar = false};
        case Kind::Survival:
        case Kind::AirStrike:
            return {.position = {0.0968749, 0.5117188},
                    .lap = {0.6523438, 0.5},
                    .action = {0.25, 0.553906},
                    .show_lap = false,
                    .power_bar = false};
        case Kind::AirRevenge:
            return {.target_time = {{0.7539063, 0.5671875}},
                    .large_timer = {{0.6812499, 0.2640625}},
                    .position = {0.1039063, 0.5},
                    .lap = {0.6914063, 0.5},
                    .action = {0.2390629, 0.566406},
                    .show_lap = false};
        default:
            return {.position = {0.1375, 0.5},
                    .lap = {0.6914063, 0.5},
                    .action = {0.25, 0.533594},
                    .show_lap = kind != Kind::Elimination};
    }
}

}  // namespace

// ---- Loading

std::expected<HudLayer, std::string> HudLayer::create(const qv_gpu::Device& device, qv_gpu::TextureFormat target,
                                                      const qv_sandbox::ArkSource& resident, const Request& request) {
    // Everything that can fail without a device is tried first; the overlay is added to the
    // finished layer.
    auto layer = headless(resident, request);
    if (!layer) return layer;
    auto overlay = qv_render::Overlay::create(device, target);
    if (!overlay) return std::unexpected(overlay.error());
    layer->overlay_ = *std::move(overlay);
    return layer;
}

std::expected<HudLayer, std::string> HudLayer::headless(const qv_sandbox::ArkSource& resident, const Request& request) {
    // Without a mode it is a plain race; a mode that has no kind of its own becomes Other.
    const Kind kind =
        request.mode ? qv_modes::setup::kind_of_season_mode(*request.mode).value_or(Kind::Other) : Kind::Race;
    const qv_frontend::ResidentSource source(resident);
    std::string missing;  // the first movie that is, and why
    // Gives an empty movie on failure and notes only the first fault, so that all can be loaded in
    // one declaration and checked once after it.
    const auto movie = [&](std::string_view name) {
        auto file = qv_frontend::read_movie(source, name);
        if (!file && missing.empty()) missing = file.error();
        return std::move(file).value_or(GfxFile());
    };
    const GfxFile font_file = movie("ui/fonts/gfxfontlib.gfx"), dials = movie("ui/hud/dialsinfo.gfx"),
                  power = movie("ui/hud/dialspower.gfx"), main = movie("ui/hud/hud.gfx"),
                  timer = counts_down(kind) ? movie("ui/hud/timeroverlay.gfx") : GfxFile();
    if (!missing.empty()) return std::unexpected(missing);
    const auto pictures = load_bank(source, {"_unnamed/0fd414f3.sxet", "_unnamed/1481c1cc.bin"});
    if (!pictures) return std::unexpected(qv_frontend::fault_of("ui/hud/textures/hud.textures", "unreadable"));
    // Null without an error means that the mode needs no texts, which is not the same as a table
    // that failed to load.
    const auto texts = needs_texts(kind) ? string_table(source, request.language) : nullptr;
    if (!texts) return std::unexpected(texts.error());
    const std::shared_ptr<const Dict>& dict = *texts;

    const qv_hud::FontLib fonts(font_file);
    auto movies = std::make_unique<HudMovies>(dials, power, main, fonts, labels(request.language), layout_of(kind));
    if (counts_down(kind)) movies->attach_overlay(timer, fonts);
    if (has_score(kind)) movies->show_large_score(0.2687499, 0.440625);
    if (dict) movies->set_localizer(qv_frontend::localizer_of(dict));
    // The lookup refers to the bank in this function, so it can be called only while the function
    // runs.
    movies->attach_bitmaps([&](std::string_view stem) { return pictures->get(stem); });

    HudLayer layer(kind, std::move(movies));
    layer.critical_text_ = labels(request.language).damage_critical;
    if (counts_down(kind)) {
        // The table is there in this branch, as both countdown modes need texts.
        layer.countdown_text_ = dict->text(kind == Kind::Elimination ? "TEXT_ELIMINATION_IN" : "TEXT_COUNTDOWN");
        layer.overtake_text_ = dict->text("TEXT_OVERTAKE");
    }
    return layer;
}

HudLayer::HudLayer(Kind kind, std::unique_ptr<HudMovies> movies) : kind_(kind), movies_(std::move(movies)) {}

// ---- Telling the movies

void HudLayer::update(const qv_sandbox::Sim& race, double time) {
    constexpr double longest_step = 0.1;  // s
    // The old time is replaced in the same expression. A jump back, as in a rewind, counts as 0,
    // and a long gap as 0.1 s: from 10.0 to 10.5 the movies advance by 0.1.
    const double passed = std::clamp(time - std::exchange(race_time_, time), 0.0, longest_step);
    const std::optional<qv_sandbox::Hud> now = race.hud();
    // Without a state to show, the display is hidden and its clock stands still.
    is_shown_ = now.has_value();
    if (!now) return;

    update(*now, passed);
    if (layout_of(kind_).large_timer) movies_->set_race_time(now->race_time);
    show_event(now->event);
    // Asked for last, so that it also covers what the calls above brought up.
    for (const std::string& diag : movies_->new_diags()) progress::say("HUD: " + diag);
}

void HudLayer::update(const qv_sandbox::Hud& race, double seconds) {
    is_shown_ = true;
    // This clock, not the race's, is what redraw() measures its interval by.
    time_ += seconds;
    // The warning of critical damage takes the place of the start signal when both are due.
    movies_->update({.message = race.event.damage_critical ? std::optional(critical_text_) : race.start_signal(),
                     .position = race.place,
                     .racers = race.racers,
                     .lap = race.lap,
                     .laps = race.laps,
                     .power = parts_of(race.event.power)},
                    seconds);
}

void HudLayer::show_event(const qv_sandbox::EventHud& event) {
    if (event.countdown) {
        if (kind_ == Kind::Survival) {
            movies_->set_survival_countdown(countdown_text_, *event.countdown);
        } else {
            movies_->set_countdown(countdown_text_, *event.countdown);
        }
    }
    if (event.score) {
        const auto score = qv_base::to_int<std::int32_t>(*event.score);
        // The old score is swapped out and compared, so the movies hear of it only when the whole
        // number changes.
        if (std::exchange(score_, score) != score) movies_->set_large_score(score);
    }
    // Compares a running count, so several overtakes between two updates show as one, with the
    // last award.
    if (std::exchange(overtakes_, event.overtakes) != event.overtakes) {
        movies_->show_overtake(overtake_text_, event.last_award);
    }
    if (event.target_time) movies_->set_target_time(clock_text(*event.target_time));
}

// ---- Drawing

void HudLayer::draw(const qv_gpu::Device& device, const qv_gpu::TextureView& target, std::uint32_t width,
                    std::uint32_t height) {
    // Also makes sure that there is an overlay, which the lines below use unchecked.
    if (!refresh(device, width, height)) return;
    qv_gpu::CommandEncoder encoder = device.create_encoder("hud");
    overlay_->draw(encoder, target);
    device.submit(std::move(encoder));
}

bool HudLayer::refresh(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height) {
    if (!overlay_ || !is_shown_ || width == 0 || height == 0) return false;
    // Uploads only after a repaint. The result is true either way, because the overlay has to be
    // laid over each new frame, with the picture it already holds if need be.
    if (redraw(static_cast<int>(width), static_cast<int>(height))) {
        const auto& [over, add] = canvas_->to_overlay();
        overlay_->upload(device, width, height, {over.rgba, over.changed}, {add.rgba, add.changed});
    }
    return true;
}

// Draws the canvas anew when it is time to and something has changed. Says whether it did.
bool HudLayer::redraw(int width, int height) {
    const bool is_new = !canvas_ || canvas_->width() != width || canvas_->height() != height;
    // The order of the tests matters: asking the movies uses up their answer, so they are asked
    // only when the interval is over. Asked earlier, they would report a change that is then not
    // drawn.
    if (!is_new && (time_ - drawn_at_ < redraw_interval || !movies_->has_changed())) return false;
    if (is_new) canvas_.emplace(width, height);
    // Setting the time back by one interval lets the next change be drawn at once instead of after
    // a wait.
    drawn_at_ = is_new ? time_ - redraw_interval : time_;  // the first picture comes from before the start
    canvas_->clear();
    paint(*canvas_);
    return true;
}

qv_hud::Canvas HudLayer::canvas(int width, int height) {
    qv_hud::Canvas canvas(width, height);
    paint(canvas);
    // Dropping the kept canvas makes the next redraw() start afresh. Otherwise it could miss
    // changes that this painting has already used up.
    canvas_.reset();  // the movies tell only once that they have changed
    return canvas;
}

void HudLayer::paint(qv_hud::Canvas& canvas) {
    // The dials keep their place by the car: their middle lies in the picture's, a little below. The other movies are
    // 720 pixels high and fill the largest frame of 16:9, as the menus do.
    const auto across = static_cast<float>(canvas.width()), down = static_cast<float>(canvas.height());
    // The scale depends on the height alone, so a wider picture only moves the dials sideways. At
    // 1280 by 720 it is 0.792, and the movie's point (512, 256) lands at (640, 558.2).
    const float scale = 0.0011f * down;
    const qv_hud::Matrix dials{scale, 0, 0, scale, 0.5f * across - 512 * scale, 0.7753f * down - 256 * scale};
    const auto frame = qv_frontend::Frame::of(canvas);
    movies_->render(canvas, dials, dials, frame.place(0, 0, frame.height / 720));
}

}  // namespace qv_visual
