/*
 * Keeps the movies of the head-up display in step with the race by calling functions in their
 * scripts. The constructor brings dials, power bar and main movie into their first state; the
 * timer overlay exists only once attach_overlay() has been called. update() sends what differs
 * from the race it saw last and then advances all movies, while separate setters serve what only
 * some modes show. render() draws the movies one after another onto a single canvas.
 */
#include "qv-hud/feed.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "qv-base/numbers.hpp"

namespace qv_hud {
namespace {

template <typename... Args>
void call(Movie& movie, std::string_view function, const Args&... args) {
    // Wraps each argument by itself, so that numbers, flags and texts can share one list.
    movie.call(function, {qv_gfx_vm::Arg(args)...});
}

void call_each(Movie& movie, std::initializer_list<std::string_view> functions) {
    for (const std::string_view function : functions) call(movie, function);
}

void call_at(Movie& movie, std::string_view function, const HudLayout::Position& position) {
    call(movie, function, position[0], position[1]);
}

}  // namespace

Labels Labels::english() {
    return {"LAP", {"ST", "ND", "RD", "TH"}, "DAMAGE CRITICAL"};
}
Labels Labels::french() {
    return {"TR", {"ER", "E", "E", "E"}, "DÉGÂTS CRITIQUES"};
}

// The power movie is loaded even if the layout has no power bar. has_power_bar_ then keeps it from
// being fed levels and drawn, though it is still advanced with the others.
HudMovies::HudMovies(const GfxFile& dials_file, const GfxFile& power_file, const GfxFile& main_file,
                     const FontLib& fonts, Labels labels, const HudLayout& layout)
    : dials(dials_file, fonts),
      power(power_file, fonts),
      main(main_file, fonts),
      labels_(std::move(labels)),
      has_power_bar_(layout.power_bar) {
    call(dials, "SetMode", 0);
    call(power, "SetMode", 0);
    call(dials, "SwitchOnDials");
    call(power, "SwitchOnDials");

    // Hides come first, because the layout shows some of these again below; the other way round
    // the target time and the large timer would stay hidden.
    call_each(dials, {"ComboHide", "ScoreHide", "SecondaryScoreHide", "TimerHide", "TimerTargetHide",
                      "TargetBarrelHide", "TargetPlayerNameHide", "LivesHide", "ElimTimerHide", "ElimPosHide",
                      "DemoPosHide", "DemoTimerHide", "DistanceTravelledHide", "DistanceTravelledTargetHide",
                      "NemesisMultiplierHide", "LargeTimerHide", "LargeScoreHide", "ActionHide"});
    call_at(dials, "SetPositionPositionOverride", layout.position);
    call_at(dials, "SetLapPositionOverride", layout.lap);
    call_at(dials, "SetActionPositionOverride", layout.action);
    if (layout.target_time) {
        call_at(dials, "SetTargetTimePositionOverride", *layout.target_time);
        call(dials, "TimerTargetShow");
    }
    if (layout.large_timer) {
        call_at(dials, "LargeTimerPositionOverride", *layout.large_timer);
        call(dials, "LargeTimerShow");
    }
    call_each(dials, {"InfoBarShow", "PositionShow", layout.show_lap ? "LapShow" : "LapHide"});
    if (layout.power_bar) call(power, "PowerBarShow");

    call_each(main, {"WarmUp", "PostWarmUp", "DebugHide", "ProfileHide", "HideTutorialSubtitle", "InstantHideWrongWay",
                     "CameraIconInstantHide", "ConfigureTextFields"});
    main.vm.set_path("theMessage._visible", false);
    if (layout.power_bar) call(power, "ChaseCamPowerBarShow");
    dials.vm.set_path("Dials_Info.lapcounter.laps_txt.laps_divider_txt.text", labels_.lap);
}

void HudMovies::attach_overlay(const GfxFile& file, const FontLib& fonts) {
    overlay.emplace(file, fonts);
    // What was sent to an earlier overlay means nothing to the new one. If this were kept, the new
    // movie might never get its ShowRaceEnds, or might miss a second that the old one already
    // showed.
    countdown_.reset();
    shows_countdown_ = is_under_ten_ = false;
    call(*overlay, "SetMinutesEnabled", false);
    call(*overlay, "SetMillisecondsEnabled", false);
    call(*overlay, "HideRaceEnds");
}

// ---- All movies alike

template <typename Visit>
void HudMovies::each_movie(Visit&& visit) {
    // The order fixes how new_diags() lists its lines, and the names become their prefixes.
    visit(dials, "dials");
    visit(power, "power bar");
    visit(main, "main movie");
    if (overlay) visit(*overlay, "timer");
}

// Reaches the overlay only if it is already attached, as does set_localizer(); one attached later
// needs both calls again.
std::size_t HudMovies::attach_bitmaps(const BitmapSource& source) {
    std::size_t sum = 0;
    each_movie([&](Movie& movie, auto) { sum += movie.attach_bitmaps(source); });
    return sum;
}

void HudMovies::set_localizer(const std::shared_ptr<const Localizer>& localizer) {
    each_movie([&](Movie& movie, auto) { movie.set_localizer(localizer); });
}

std::vector<std::string> HudMovies::new_diags() {
    std::vector<std::string> all;
    each_movie([&](Movie& movie, std::string_view name) {
        for (const std::string& diag : movie.new_diags()) all.push_back(std::string(name) + ": " + diag);
    });
    return all;
}

// ---- How the race stands

void HudMovies::update(const RaceHud& race, double dt) {
    // Whether a value must be sent: at first all are.
    const auto is_news = [&](auto RaceHud::*value) { return !race_ || race.*value != (*race_).*value; };

    if (is_news(&RaceHud::racers)) call(dials, "SetNumRacers", race.racers);
    if (is_news(&RaceHud::position)) {
        // Places 1 to 3 have their own suffix and all others share the last: 2 takes index 1, "ND"
        // in English, while 4 and also 0 take index 3.
        const std::size_t place = race.position >= 1 && race.position <= 3 ? race.position - 1 : 3;
        call(dials, "SetPosition", race.position, labels_.suffix[place]);
    }
    if (is_news(&RaceHud::laps)) call(dials, "SetNumLaps", race.laps);
    if (is_news(&RaceHud::lap)) call(dials, "SetLap", race.lap);
    if (is_news(&RaceHud::action)) race.action ? show_action(*race.action) : call(dials, "ActionHide");

    if (has_power_bar_) {
        constexpr std::array<std::string_view, 3> functions{"SetPowerLevel1", "SetPowerLevel2", "SetPowerLevel3"};
        // Levels are compared one by one, so a change in one costs one call.
        for (std::size_t i = 0; i < functions.size(); ++i)
            if (!race_ || race.power[i] != race_->power[i]) call(power, functions[i], race.power[i]);
    }

    // Before the first update the old message counts as none, so a race that starts without one
    // does not call Hide2DMessage.
    if (race.message != (race_ ? race_->message : std::nullopt)) {  // there is none at first
        if (race.message) {
            call(main, "Set2DMessageText", *race.message);
            call(main, "SetIsPositiveMessage", false);
            call(main, "Show2DMessage");
        } else {
            call(main, "Hide2DMessage");
        }
    }

    // Must follow all comparisons above, which need the previous race. The movies advance after
    // that, with the new values already sent.
    race_ = race;
    each_movie([dt](Movie& movie, auto) { movie.advance(dt); });
}

void HudMovies::show_action(const std::string& text) {
    call(dials, "SetActionText", text);
    call(dials, "SetActionScore", "");
    call(dials, "ActionShow");
    call(dials, "ActionIn");
    // Runs only when the action changes, since update() does not repeat it for the same text.
    for (const std::string_view clip : {"action_score", "mc_nemesisScore", "total_score"})
        dials.vm.set_path("Dials_Info.action_msg_score." + std::string(clip) + "._visible", false);
}

// ---- What only some modes show

void HudMovies::set_race_time(float seconds) {
    // Negative times count as 0, and so does NaN, for which the comparison is false.
    const float time = seconds > 0 ? seconds : 0;
    const auto whole = qv_base::to_int<std::int32_t>(time);
    const auto hundredths = qv_base::to_int<std::int32_t>((time - static_cast<float>(whole)) * 100);
    // 83.5 seconds become 1, 23 and 50.
    const std::array now{whole / 60, whole % 60, hundredths};
    constexpr std::array<std::string_view, 3> functions{"LargeTimerSetMins", "LargeTimerSetSecs",
                                                        "LargeTimerSetHundreths"};
    // Sends only the numbers that differ from the last call, so minutes and seconds are mostly
    // left alone while the clock runs.
    for (std::size_t i = 0; i < now.size(); ++i)
        if (!race_time_ || now[i] != (*race_time_)[i]) call(dials, functions[i], now[i]);
    race_time_ = now;
}

void HudMovies::set_countdown(std::string_view text, float seconds) {
    constexpr std::int32_t nothing_to_count = -1;
    // Rounds up, so 9.2 seconds show as 10 and 0 appears only when the time is over. A value of -1
    // means no countdown and is not sent.
    const auto whole = qv_base::to_int<std::int32_t>(std::ceil(seconds));
    if (whole != nothing_to_count) send_countdown(text, whole);
}

void HudMovies::set_survival_countdown(std::string_view text, float seconds) {
    const auto whole = qv_base::to_int<std::int32_t>(std::ceil(seconds));
    // Unlike in set_countdown(), 0 is left out too, so 1 is the last second sent.
    if (whole > 0) send_countdown(text, whole);
}

void HudMovies::send_countdown(std::string_view text, std::int32_t seconds) {
    // Calls within the same second end here, which makes it cheap to call this in every frame.
    if (!overlay || seconds == countdown_) return;
    // The text goes out only with the first second after an overlay is attached; a different text
    // later on has no effect.
    if (!std::exchange(shows_countdown_, true)) {
        call(*overlay, "ShowRaceEnds");
        call(*overlay, "SetTimerString", text);
    }
    const bool is_under_ten = seconds <= 10;
    // Acts only when the count crosses the limit: from 11 to 10 the animation starts, from 10 to
    // 30 the flashing is switched off, and from 10 to 9 nothing is called.
    if (std::exchange(is_under_ten_, is_under_ten) != is_under_ten) {
        if (is_under_ten)
            call(*overlay, "PlayElimCountAnimation");
        else
            call(*overlay, "EnableFlashAnimation", false);
    }
    countdown_ = seconds;
    call(*overlay, "SetRaceEndsSec", seconds);
}

// Nothing is remembered here, so each call reaches the movie even with the same score.
void HudMovies::set_large_score(std::int32_t score) {
    call(dials, "SetLargeScore", std::to_string(score));
}

void HudMovies::show_large_score(double x, double y) {
    call(dials, "LargeScorePositionOverride", x, y);
    call(dials, "LargeScoreShow");
}

void HudMovies::set_target_time(std::string_view text) {
    if (text == target_time_) return;
    target_time_ = text;
    call(dials, "SetTargetTime", text);
}

// Leaves the stored race alone, so update() neither replaces nor hides this message until the
// race's own action changes.
void HudMovies::show_overtake(std::string_view text, std::int32_t points) {
    call(dials, "SetActionText", text);
    call(dials, "SetActionScore", std::to_string(points));
    call(dials, "ActionShow");
    call(dials, "ActionIn");
}

// ---- Drawing

bool HudMovies::has_changed() {
    // Stops at the first movie that has changed. The power bar is asked only if it is drawn, as
    // its changes would otherwise cause needless redraws.
    return dials.has_changed() || (has_power_bar_ && power.has_changed()) || main.has_changed() ||
           (overlay && overlay->has_changed());
}

RenderStats HudMovies::render(Canvas& canvas, const Matrix& dials_view, const Matrix& power_view,
                              const Matrix& main_view, const RenderOptions& options) {
    // Later movies cover earlier ones, so the overlay lies on top; it shares the view of the main
    // movie.
    RenderStats stats = dials.render(canvas, dials_view, options);
    if (has_power_bar_) stats += power.render(canvas, power_view, options);
    stats += main.render(canvas, main_view, options);
    if (overlay) stats += overlay->render(canvas, main_view, options);
    return stats;
}

std::vector<std::string> HudMovies::overlay_texts() {
    std::vector<std::string> texts;
    if (!overlay) return texts;
    for (const qv_gfx_vm::Node& node : overlay->vm.render_nodes())
        if (const auto* text = std::get_if<qv_gfx_vm::TextNode>(&node.kind)) texts.emplace_back(text->text.view());
    return texts;
}

}  // namespace qv_hud
