/*
 * Builds the movies that show places, laps, times, messages and countdowns during a race, and puts
 * them into the game. The drawing functions nest clips in a ScreenSheet and give names to those
 * that change; the script at the end of each movie finds them by these names when its functions
 * are called. A name therefore has to change in the drawing, in the script and in the steps of the
 * sample race together. Clips that move are wrapped by moving(), so the script starts them with
 * gotoAndPlay('On') and reaches their contents through `it`.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/screen_sheet.hpp"

// What a race shows over the picture. The engine calls the functions of these movies and tells them where on the stage
// of the dials each thing belongs, in every game mode somewhere else.
namespace demo {

namespace {

using namespace look;
using Thing = MovieSheet::Thing;

// The script of the dials multiplies positions by these two numbers, so 1024 and 512 stand there
// again and have to follow a change here.
constexpr Stage dials_stage{.width = 1024, .height = 512};

// A light that runs over a plate when its value changes.
Thing flash(ScreenSheet& sheet, double width, double height) {
    const Thing light = sheet.bar(width, height, with_alpha(cyan, 0.55), faded(cyan));
    // The light is added to what lies below and has faded to nothing at the end of its 9 frames,
    // so the plate looks as before until the script plays it again.
    return sheet.moving(light, 9, [](double way) { return Placement{.alpha = 1 - way, .blend = Placement::add}; });
}

// Left of the car: the player's place, how many race, the score, and what the player just did.

Thing place(ScreenSheet& sheet) {
    // The figure is set to the right and its field ends at -100 + 130 = 30, just before the suffix
    // at 36, so one digit or two stand equally close to the suffix.
    return sheet.clip({
        at(-100, -50, sheet.bar(220, 76, faded(glass), glass)),
        at(-100, -50, flash(sheet, 220, 76), "light"),
        at(-44, 28, sheet.bar(160, 4, faded(cyan), cyan)),
        at(-100, -66, sheet.line(130, 92, white, TextField::right), "place_txt", dark_edge),
        at(36, -46, sheet.line(70, 32, cyan), "suffix_txt"),
        at(30, -12, sheet.line(70, 32, grey), "racers_txt"),
    });
}

Thing star(ScreenSheet& sheet, double radius, const Colour& colour) {
    Outline outline;
    for (int i = 0; i < 10; ++i) {
        // Ten corners lie 36 degrees apart, outer and inner in turns. The first is at -2.5 * 36 =
        // -90 degrees, which points up, since y grows downwards on the stage.
        const double angle = (i - 2.5) * std::numbers::pi / 5, reach = i % 2 ? 0.45 * radius : radius;
        outline.push_back({reach * std::cos(angle), reach * std::sin(angle)});
    }
    return sheet.shape({{colour, {outline}}});
}

Thing large_score(ScreenSheet& sheet) {
    return sheet.clip({
        at(-276, -120, sheet.bar(220, 52, faded(glass), glass)),
        at(-220, -66, sheet.bar(160, 3, faded(cyan), cyan)),
        at(-76, -94, star(sheet, 15, cyan)),
        at(-298, -121, sheet.line(200, 48, white, TextField::right), "score_txt", dark_edge),
    });
}

// Comes in, stays long enough to be read, and goes.
Placement passing(double way) {
    // The 2.6 seconds belong to the 78 frames in action(), 30 a second; change both together. It
    // comes within 0.25 s and goes from 2.2 s on: a `way` of 0.9 is 2.34 s, so `going` is 0.35 and
    // alpha 0.65.
    const double seconds = way * 2.6, coming = std::min(seconds / 0.25, 1.0),
                 going = std::max(seconds - 2.2, 0.0) / 0.4;
    const double distance = 1 - coming;
    // The last frame is set to 0 outright, since rounding could leave 1 - going slightly off and a
    // trace of the text on the picture.
    return {.x = -60 * distance * distance, .alpha = way == 1 ? 0 : std::min(coming, 1 - going)};
}

Thing action(ScreenSheet& sheet) {
    constexpr int frames = 78;
    // Text and score are two moving clips, because the script sets and shows the score by itself;
    // ActionIn() starts both, so that they pass in step.
    const Thing panel = sheet.clip({
        at(0, 0, sheet.bar(250, 42, glass, faded(glass))),
        at(-8, 0, sheet.bar(5, 42, cyan)),
        at(14, 2, sheet.line(240, 30, white), "text_txt"),
    });
    const Thing score = sheet.clip({at(0, 0, sheet.line(200, 40, cyan), "score_txt", dark_edge)});
    return sheet.clip({
        at(-205, 32, sheet.moving(panel, frames, passing), "panel"),
        at(-205, 74, sheet.moving(score, frames, passing), "action_score"),
        at(0, 0, sheet.clip({}), "mc_nemesisScore"),
        at(0, 0, sheet.clip({}), "total_score"),
    });
}

// Right of the car: laps, the running time, and the time to beat.

Thing laps(ScreenSheet& sheet) {
    // The label sits in a clip of its own because its text is set from outside by the path
    // lapcounter.laps_txt.laps_divider_txt, as the sample race does.
    const Thing label = sheet.clip({at(0, 0, sheet.line(120, 22, cyan), "laps_divider_txt")});
    // The 0 for "of_txt" is only a beginning: SetLap() moves it to 114, or to 145 from lap 10 on,
    // so that it follows the width of the lap's number. "last_lap" is shown only when the lap
    // equals the number of laps.
    return sheet.clip({
        at(55, -50, sheet.bar(200, 76, glass, faded(glass))),
        at(55, -50, flash(sheet, 200, 76), "light"),
        at(49, 28, sheet.bar(160, 4, cyan, faded(cyan))),
        at(84, -49, label, "laps_txt"),
        at(196, -43, sheet.chequers(8, 6), "last_lap"),
        at(78, -28, sheet.line(90, 58, white), "lap_txt", dark_edge),
        at(0, -8, sheet.line(70, 32, grey), "of_txt"),
    });
}

Thing large_timer(ScreenSheet& sheet) {
    // "hundredths_txt" gets its x from show_time(), 197 below ten minutes and 227 from then on,
    // since the minutes before it grow by a digit.
    return sheet.clip({
        at(66, 34, sheet.bar(250, 80, glass, faded(glass))),
        at(62, 116, sheet.bar(180, 4, cyan, faded(cyan))),
        at(98, 36, sheet.line(150, 20, cyan, TextField::left, "TEXT_TIME")),
        at(92, 53, sheet.line(140, 56, white), "time_txt", dark_edge),
        at(0, 71, sheet.line(90, 36, grey), "hundredths_txt", dark_edge),
    });
}

Thing target_time(ScreenSheet& sheet) {
    return sheet.clip({
        at(8, -32, sheet.bar(230, 62, glass, faded(glass))),
        at(31, -31, sheet.line(200, 18, amber, TextField::left, "TEXT_TARGET_TIME")),
        at(25, -14, sheet.line(200, 36, white), "target_txt"),
    });
}

Bytes dials() {
    ScreenSheet sheet;
    // Everything lies at 0, 0, as the script moves each part to where it belongs. The parts are
    // drawn around their own origin, which is why many offsets in them are negative.
    const Thing dials = sheet.clip({
        at(0, 0, place(sheet), "place"),
        at(0, 0, large_score(sheet), "large_score"),
        at(0, 0, action(sheet), "action_msg_score"),
        at(0, 0, laps(sheet), "lapcounter"),
        at(0, 0, large_timer(sheet), "large_timer"),
        at(0, 0, target_time(sheet), "target_time"),
    });
    // Positions arrive as shares of the stage: 0.1375 and 0.5 put the place at 140.8 and 256.
    // SetNumLaps() has to come before SetLap(), which compares with the stored number, 0 at first.
    // LargeScoreShow() sets the score back to 0, so a score must be set after it. Minutes and
    // seconds arrive one by one and are kept, so that each call can write the whole time, such as
    // 1:05. An empty action score stays empty, while others get a plus sign.
    return sheet.movie(dials_stage, {at(0, 0, dials, "Dials_Info")},
                       without_effect({"SetMode", "ComboHide", "ScoreHide", "SecondaryScoreHide", "TimerHide",
                                       "TargetBarrelHide", "TargetPlayerNameHide", "LivesHide", "ElimTimerHide",
                                       "ElimPosHide", "DemoPosHide", "DemoTimerHide", "DistanceTravelledHide",
                                       "DistanceTravelledTargetHide", "NemesisMultiplierHide"}) +
                           R"(
        var place = Dials_Info.place, laps = Dials_Info.lapcounter, score = Dials_Info.large_score;
        var action = Dials_Info.action_msg_score, timer = Dials_Info.large_timer, target = Dials_Info.target_time;

        function SwitchOnDials() { Dials_Info._visible = true; }
        function InfoBarShow() { Dials_Info._visible = true; }

        function move(clip, x, y) { clip._x = 1024 * x; clip._y = 512 * y; }
        function SetPositionPositionOverride(x, y) { move(place, x, y); }
        function SetLapPositionOverride(x, y) { move(laps, x, y); }
        function SetActionPositionOverride(x, y) { move(action, x, y); }
        function SetTargetTimePositionOverride(x, y) { move(target, x, y); }
        function LargeTimerPositionOverride(x, y) { move(timer, x, y); }
        function LargeScorePositionOverride(x, y) { move(score, x, y); }

        function PositionShow() { place._visible = true; }
        function LapShow() { laps._visible = true; }
        function LapHide() { laps._visible = false; }
        function LargeScoreShow() { score._visible = true; SetLargeScore('0'); }
        function LargeScoreHide() { score._visible = false; }
        function LargeTimerShow() { timer._visible = true; }
        function LargeTimerHide() { timer._visible = false; }
        function TimerTargetShow() { target._visible = true; }
        function TimerTargetHide() { target._visible = false; }

        function SetNumRacers(racers) { place.racers_txt.text = '/' + racers; }
        function SetPosition(position, suffix) {
            place.place_txt.text = position;
            // A full stop would float beside the large figure.
            place.suffix_txt.text = suffix.charAt(0) == '.' ? suffix.substr(1) : suffix;
            place.light.gotoAndPlay('On');
        }
        var all_laps = 0;
        function SetNumLaps(all) { all_laps = all; laps.of_txt.text = '/' + all; }
        function SetLap(lap) {
            laps.lap_txt.text = lap;
            laps.last_lap._visible = lap == all_laps;
            laps.of_txt._x = lap < 10 ? 114 : 145;
            laps.light.gotoAndPlay('On');
        }

        function ActionShow() { action._visible = true; }
        function ActionHide() { action._visible = false; }
        function SetActionText(text) { action.panel.it.text_txt.text = text; }
        function SetActionScore(points) {
            action.action_score.it.score_txt.text = points == '' ? '' : '+' + points;
            action.action_score._visible = true;
        }
        function ActionIn() { action.panel.gotoAndPlay('On'); action.action_score.gotoAndPlay('On'); }

        function SetLargeScore(points) { score.score_txt.text = points; }
        function SetTargetTime(time) { target.target_txt.text = time; }

        var minutes = 0, seconds = 0;
        function two_digits(number) { return (number < 10 ? '0' : '') + number; }
        function show_time() {
            timer.time_txt.text = minutes + ':' + two_digits(seconds);
            timer.hundredths_txt._x = minutes < 10 ? 197 : 227;
        }
        function LargeTimerSetMins(number) { minutes = number; show_time(); }
        function LargeTimerSetSecs(number) { seconds = number; show_time(); }
        function LargeTimerSetHundreths(number) { timer.hundredths_txt.text = '.' + two_digits(number); }
    )");
}

// Slim, since it stays empty in most races.
Bytes power() {
    ScreenSheet sheet;
    // A part is 78 wide and the next begins 84 on, which leaves a gap of 6. The plate behind them
    // is 2 * 84 + 78 + 12 = 258 wide and so stands out by 6 at both ends.
    constexpr double part = 78, step = 84;
    const Thing empty = sheet.bar(part, 12, with_alpha(white, 0.2)), full = sheet.bar(part, 12, cyan, white);
    std::vector<Placement> parts = {at(-6, -4, sheet.bar(2 * step + part + 12, 20, with_alpha(glass, 0.7)))};
    // The empty parts are listed before the full ones, which cover them. Only the full ones have
    // names, since the script changes nothing else: a share of 0.5 stretches a part to half its
    // width, and 0 hides it.
    for (int i = 0; i < 3; ++i) parts.push_back(at(i * step, 0, empty));
    for (int i = 0; i < 3; ++i) parts.push_back(at(i * step, 0, full, "level" + std::to_string(i + 1)));
    // The three parts together are 246 wide, so beginning at 512 - 84 - 39 = 389 puts their middle
    // at 512, the middle of the stage.
    return sheet.movie(dials_stage, {at(512 - step - part / 2, 384, sheet.clip(parts), "bar")},
                       without_effect({"SetMode", "SwitchOnDials", "ChaseCamPowerBarShow"}) + R"(
        function PowerBarShow() { bar._visible = true; }
        function fill(part, share) { part._visible = share > 0; part._xscale = 100 * share; }
        function SetPowerLevel1(share) { fill(bar.level1, share); }
        function SetPowerLevel2(share) { fill(bar.level2, share); }
        function SetPowerLevel3(share) { fill(bar.level3, share); }
    )");
}

// Comes down on the picture when its clip is played.
Thing striking(ScreenSheet& sheet, const Thing& figure) {
    // The scale falls from 1.45 to 1, quickly at first: halfway it is 1 + 0.45 * 0.25, about 1.11.
    // It works around the clip's origin, so a figure has to be drawn centred on it, as those here
    // are from left to right.
    return sheet.moving(figure, 8, [](double way) { return Placement{.scale = 1 + 0.45 * (1 - way) * (1 - way)}; });
}

// A message across the picture: a line of text, or the calls at the start (3, 2, 1, GO), which stand there large.
Bytes messages() {
    ScreenSheet sheet;
    // The two coloured lines lie in the same place, and SetIsPositiveMessage() shows one and hides
    // the other.
    const Thing message = sheet.clip({
        at(0, -34, sheet.band(900, 68, glass)),
        at(-6, 36, sheet.band(600, 4, cyan), "good"),
        at(-6, 36, sheet.band(600, 4, amber), "bad"),
        at(-400, -25, sheet.line(800, 52, white, TextField::centre), "message_txt", dark_edge),
    });
    const Thing coming = sheet.moving(message, 8, [](double way) {
        // Squaring what is left of the way makes the line slow down as it arrives: halfway it is
        // 30 short of its place and has an alpha of 0.75.
        const double left = (1 - way) * (1 - way);
        return Placement{.x = -120 * left, .alpha = 1 - left};
    });
    const Thing figure =
        sheet.clip({at(-200, -56, sheet.line(400, 130, white, TextField::centre), "text_txt", dark_edge)});
    const Thing call = sheet.clip({
        at(0, -64, sheet.band(420, 128, glass)),
        at(-6, 66, sheet.band(280, 4, cyan)),
        at(0, 0, striking(sheet, figure), "figure"),
    });
    // Both forms are always there and get the same text, but Set2DMessageText() shows only one:
    // the call for fewer than three characters, such as 3 or GO, and the line for anything longer.
    // Until it has run, neither form is hidden within the message, so the text has to be set
    // before the message is first shown.
    const Thing both = sheet.clip({at(0, 0, coming, "line"), at(0, 30, call, "call")});
    return sheet.movie({}, {at(640, 190, both, "theMessage")},
                       without_effect({"WarmUp", "PostWarmUp", "DebugHide", "ProfileHide", "HideTutorialSubtitle",
                                       "InstantHideWrongWay", "CameraIconInstantHide", "ConfigureTextFields"}) +
                           R"(
        theMessage._visible = false;
        var line = theMessage.line, call = theMessage.call;
        function Set2DMessageText(text) {
            call._visible = text.length < 3;
            line._visible = !call._visible;
            call.figure.it.text_txt.text = line.it.message_txt.text = text;
        }
        function SetIsPositiveMessage(is) { line.it.good._visible = is; line.it.bad._visible = !is; }
        function Show2DMessage() { theMessage._visible = true; line.gotoAndPlay('On'); call.figure.gotoAndPlay('On'); }
        function Hide2DMessage() { theMessage._visible = false; }
    )");
}

// The seconds until the last car is out, or until a survival ends.
Bytes countdown() {
    ScreenSheet sheet;
    // Makes the same number in two colours, one to stand still and one to strike.
    const auto number = [&](const Colour& colour) {
        return sheet.clip({at(-100, -44, sheet.line(200, 84, colour, TextField::centre), "seconds_txt", dark_edge)});
    };
    const Thing urgent = striking(sheet, number(red));  // every one of the last seconds
    const Thing panel = sheet.clip({
        at(0, 0, sheet.band(440, 112, glass)),
        at(-200, 4, sheet.line(400, 25, cyan, TextField::centre), "label_txt"),
        at(0, 70, number(white), "calm"),
        at(0, 70, urgent, "urgent"),
    });
    // SetRaceEndsSec() writes the seconds into both numbers, so hurry() can switch between them at
    // any moment without showing an old value. The urgent one strikes anew with each call while it
    // is visible. Its text is reached through `it`, that of the calm one directly, because only
    // the urgent one is wrapped by moving().
    return sheet.movie({}, {at(640, 18, panel, "race_ends")},
                       without_effect({"SetMinutesEnabled", "SetMillisecondsEnabled"}) + R"(
        race_ends._visible = false;
        race_ends.urgent._visible = false;
        function HideRaceEnds() { race_ends._visible = false; }
        function ShowRaceEnds() { race_ends._visible = true; }
        function SetTimerString(text) { race_ends.label_txt.text = text; }
        function hurry(is) { race_ends.urgent._visible = is; race_ends.calm._visible = !is; }
        function PlayElimCountAnimation() { hurry(true); }
        function EnableFlashAnimation(is) { hurry(is); }
        function SetRaceEndsSec(seconds) {
            race_ends.calm.seconds_txt.text = seconds;
            race_ends.urgent.it.seconds_txt.text = seconds;
            if (race_ends.urgent._visible) { race_ends.urgent.gotoAndPlay('On'); }
        }
    )");
}

// What a race tells the dials.
constexpr const char* steps_of_a_race = R"(# They get their places, then the first values.
call SetPositionPositionOverride 0.1375 0.5
call SetLapPositionOverride 0.6914063 0.5
call SetActionPositionOverride 0.25 0.533594
call LargeTimerHide
call TimerTargetHide
call LargeScoreHide
call ActionHide
set Dials_Info.lapcounter.laps_txt.laps_divider_txt.text LAP
call SetNumRacers 8
call SetPosition 5 TH
call SetNumLaps 3
call SetLap 1
tick 30

# Somebody is overtaken in the second lap.
call SetLap 2
call SetPosition 4 TH
call SetActionText "OVERTAKEN!"
call SetActionScore 250
call ActionShow
call ActionIn
tick 15
get Dials_Info.place.place_txt.text
)";

}  // namespace

void add_hud(Game& game) {
    // The small programs that play and draw a movie cannot look into archives.
    game.files["interface/dials.gfx"] = dials();
    game.files["interface/fonts.gfx"] = font_library();
    // The steps name functions and clips of the dials, so they have to keep up with changes in
    // dials().
    game.files["interface/race.steps"] = to_bytes(steps_of_a_race);

    add_movie(game, "ui/hud/dialsinfo.gfx", dials());
    add_movie(game, "ui/hud/dialspower.gfx", power());
    add_movie(game, "ui/hud/hud.gfx", messages());
    add_movie(game, "ui/hud/timeroverlay.gfx", countdown());
    // Holds the picture for the chequers that laps() shows in the last lap.
    game.archives[resident_archive].push_back(
        {"ui/hud/textures/hud.textures", textures::container({chequers_texture()}), Packing::lzss});
}

}  // namespace demo
