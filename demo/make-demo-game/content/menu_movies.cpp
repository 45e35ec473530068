/*
 * Builds four menu movies out of nested clips and hands each to the game under its path. Every
 * builder follows the same course: a fresh ScreenSheet makes shapes and texts, clips group them at
 * their places, and the sheet wraps the result with a stage and a script. Instance names tie the
 * two halves together, since the scripts find clips and text fields by these strings alone. A name
 * or a count changed in the C++ code must therefore change in the script as well.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/screen_sheet.hpp"

// The movies of the menus. The engine draws its lists over them: from (0.12, 0.12) of the screen on, and the choices
// after a race from (0.08, 0.74) on.
namespace demo {

namespace {

using namespace look;
using Thing = MovieSheet::Thing;

constexpr double beyond = 900;  // plates reach so far past the stage, for windows that are wider or higher

Bytes title() {
    ScreenSheet sheet;
    const Thing name = sheet.clip({
        at(0, -6, sheet.band(1300, 150, with_alpha(dark, 0.72))),
        at(0, 126, sheet.chequers(64, 10), "", {.alpha = 0.35}),
        at(-14, 148, sheet.band(800, 5, cyan)),
        at(-500, 4, sheet.line(1000, 128, white, TextField::centre, "DOWNTOWN"), "", dark_edge),
        at(-55, 166, sheet.bar(110, 36, cyan)),
        at(-60, 168, sheet.line(126, 26, dark, TextField::centre, "DEMO")),
    });
    const Thing prompt = sheet.clip({
        at(0, 0, sheet.band(760, 48, glass)),
        at(-300, 8, sheet.line(600, 27, white, TextField::centre, "TEXT_PRESS_START")),
    });
    return sheet.movie({}, {at(640, 150, name), at(640, 580, prompt)}, without_effect({"SetActive"}));
}

// An entry of the main menu; one movie serves them all. Only the upper 256 x 256 are seen on the cards of the backdrop.
Bytes card() {
    ScreenSheet sheet;
    constexpr double width = 216, height = 222, slope = 0.06;
    // A leaning plate, `around` larger than the plain one both ways. Its top edge is moved right
    // by slope * h: for the plain plate by 0.06 * 222 = 13.3. The gradient runs straight down from
    // `top` to `bottom`.
    const auto plate = [&](double around, const Colour& top, const Colour& bottom) {
        const double w = width + around, h = height + around, shift = slope * h;
        return sheet.shape(
            {{GradientFill{{{0, top}, {1, bottom}}, {0, 0}, {0, h}}, {{{shift, 0}, {w + shift, 0}, {w, h}, {0, h}}}}});
    };
    std::vector<Placement> plain = {
        at(6, 14, plate(0, {22, 28, 44, 245}, {8, 10, 18, 245})),
        at(6, 14 + height, sheet.bar(width, 3, with_alpha(grey, 0.65), slope)),
    };
    // The chosen plate is 14 larger and starts 6 further left and 10 higher, so it stands out on
    // all sides of the plain one. With the clip's own offset of 6 its top right corner comes to
    // about 6 + 230 + 14.2 = 250, still within the 256 that are seen.
    std::vector<Placement> chosen = {
        at(0, 4, plate(14, {20, 118, 150, 245}, {9, 26, 54, 250})),
        at(0, 14 + height, sheet.bar(width + 14, 7, cyan, slope)),
    };
    // Light runs through the row once.
    const Thing chevron = sheet.chevron(46, cyan);
    for (int i = 0; i < 4; ++i) {
        // Brightness at rest grows to the right: 0.4, 0.6, 0.8 and 1.
        const double rest = 1 - 0.2 * (3 - i);
        const Thing running = sheet.moving(chevron, 24, [&](double way) {
            // In steps of 24, the light peaks at 5, 9, 13 and 17 for the four chevrons and fades
            // within 5 steps to either side. The second one is at 1 at step 9, at 0.8 at step
            // 11.5, and back at its 0.6 from step 14 on. The last rests at 1 and so never changes.
            const double distance = std::abs(way * 24 - 5 - 4 * i) / 5;
            return Placement{.alpha = rest + (1 - rest) * std::max(1 - distance, 0.0)};
        });
        // The script builds the same names, light0 to light3, and its loop has its own 4.
        chosen.push_back(at(62 + 29 * i, 52, running, "light" + std::to_string(i)));
        plain.push_back(at(62 + 29 * i, 52, chevron, "", {.alpha = 0.12}));
    }
    // The label belongs to neither plate: one text serves both states, and the script only dims it
    // to 65 when the entry is not chosen.
    const Thing label = sheet.text(
        {.width = width - 6, .height = 80, .size = 31, .colour = white, .align = TextField::centre, .wraps = true});
    return sheet.movie(
        {.width = 256, .height = 400},
        {at(6, 0, sheet.clip(plain), "plain"), at(6, 0, sheet.clip(chosen), "chosen"), at(18, 138, label, "label_txt")},
        R"(
        function SetActive(text, is_chosen) {
            label_txt.text = text;
            label_txt._alpha = is_chosen ? 100 : 65;
            plain._visible = !is_chosen;
            chosen._visible = is_chosen;
            if (is_chosen) { for (var i = 0; i < 4; i++) { chosen['light' + i].gotoAndPlay('On'); } }
        }
    )");
}

// The title of every screen, and along its lower edge what it is about and which keys do what.
Bytes prompt_bar() {
    ScreenSheet sheet;
    // Each call makes another clip with the same inner names, so the two buttons differ only by
    // the names they get in the bar.
    const auto button = [&] {
        const Thing key = sheet.clip(
            {at(-3, 0, sheet.bar(66, 28, white)), at(0, 4, sheet.line(66, 18, dark, TextField::centre), "keyText_txt")},
            "PC_GenKey");
        return sheet.clip({at(0, 0, key, "icon_mc"), at(78, 0, sheet.line(170, 24, white), "text_txt")});
    };
    const Thing title = sheet.clip({at(0, 0, sheet.line(1000, 44, white), "helpText1_txt")});
    const Thing help = sheet.clip({at(0, 0, sheet.line(700, 22, grey), "helpText1_txt")});
    // The lower plate starts at 634 and is 86 + 900 high, so it passes the stage's lower edge at
    // 720 as well as both sides. Its cyan edge is in two pieces: even to the left of the stage,
    // fading across it. Slope 0 keeps their ends upright, so that they meet without a notch.
    const Thing bar = sheet.clip(
        {
            at(60, 8, sheet.bar(640, 58, glass, faded(glass))),
            at(94, 14, sheet.bar(9, 46, cyan)),
            at(122, 15, title, "title_mc"),
            at(-beyond, 634, sheet.bar(1280 + 2 * beyond, 86 + beyond, with_alpha(glass, 0.72), 0)),
            at(-beyond, 634, sheet.bar(beyond, 2, cyan, 0)),
            at(0, 634, sheet.bar(1280, 2, cyan, faded(cyan), 0)),
            at(120, 652, help, "help_mc"),
            at(800, 651, button(), "buttonA_mc"),
            at(1040, 651, button(), "buttonB_mc"),
        },
        "ScrollOn");
    return sheet.movie({}, {at(0, 0, sheet.clip({at(0, 0, bar, "bar_mc")}, "On"), "main")}, "");
}

// The table after a race, and the standings of a championship.
Bytes results() {
    ScreenSheet sheet;
    // Eight rows from y = 140 on end at 140 + 7 * 45.5 + 40 = 498.5, above the choices, which
    // begin at 0.74 * 720 = 533. A ninth would reach 544. The script's loops repeat the 8.
    constexpr double width = 790, height = 40, step = 45.5;
    constexpr int rows = 8;

    const Thing lit = sheet.clip({
        at(0, 0, sheet.bar(width, height, {20, 118, 150, 240}, {20, 118, 150, 110})),
        at(-14, 0, sheet.bar(8, height, cyan)),
    });
    const Thing rise = sheet.chevron(20, cyan), fall = sheet.chevron(20, amber);
    // The arrows are one chevron shape in quarter turns. A turn swings it around its origin, out
    // of its place, so the two need different offsets to land in the same spot. The script shows
    // one of them at most.
    const Thing change = sheet.clip({
        at(0, 25, rise, "up", {.turn = {0, -1, 1, 0}}),
        at(20, 14, fall, "down", {.turn = {0, 1, -1, 0}}),
        at(44, 6, sheet.line(90, 24, cyan), "earned_txt"),
    });
    const Thing row = sheet.clip({
        at(0, 0, sheet.bar(width, height, {8, 11, 20, 225}, {8, 11, 20, 130})),
        at(0, 0, lit, "lit"),
        at(30, 4, sheet.line(110, 27, white), "place_txt"),
        at(150, 4, sheet.line(380, 27, white), "name_txt"),
        at(500, 0, change, "change"),
        at(580, 4, sheet.line(180, 27, white, TextField::right), "value_txt"),
    });
    std::vector<Placement> table;
    // Each row is moved sideways by the lean over its height, so that the slanted row ends form
    // one line. Names count from 1, as the script does.
    for (int i = 0; i < rows; ++i) table.push_back(at(-lean * step * i, step * i, row, "row" + std::to_string(i + 1)));
    // The table slides in from 120 on the right and slows down: halfway, 0.5 cubed leaves 15 to
    // go, at alpha 0.875. The rows lie in the clip that is moved, hence `table.it` in the script.
    const Thing coming = sheet.moving(sheet.clip(table), 10, [](double way) {
        const double left = std::pow(1 - way, 3);
        return Placement{.x = 120 * left, .alpha = 1 - left};
    });

    const Thing episode = sheet.clip({
        at(0, 0, sheet.line(240, 25, grey, TextField::right, "TEXT_EPISODE")),
        at(248, -12, sheet.line(60, 44, cyan), "number_txt"),
    });
    const Thing head = sheet.clip({
        at(1050, 32, sheet.band(640, 104, glass)),
        at(94, 34, sheet.bar(9, 84, cyan)),
        at(130, 26, sheet.line(800, 54, white), "title_txt", dark_edge),
        at(118, 86, sheet.line(800, 25, cyan), "event_txt", dark_edge),
        at(900, 46, episode, "episode"),
        at(990, 104, sheet.line(180, 22, grey, TextField::right), "value_txt", dark_edge),
    });
    // Race results and standings share the rows and the heading, so whichever is set last is what
    // shows, and either Hide function hides the table for both. Filling a row does not make it
    // visible: after HideAll it needs SetRowVisibilty. A negative `fallen` shows the upward arrow,
    // 0 neither, and `earned` appears only above 0.
    return sheet.movie({}, {at(0, 0, head, "head"), at(420, 140, coming, "table")}, R"(
        function row(number) { return table.it['row' + number]; }
        function HideAll() { for (var i = 1; i <= 8; i++) { row(i)._visible = false; } }
        function SetRowVisibilty(number, is) { row(number)._visible = is; }

        function ShowEpisodeName(number) { head.episode.number_txt.text = number; head.episode._visible = true; }
        function HideEpisodeName() { head.episode._visible = false; }
        function SetStaticData(event, track) { head.event_txt.text = event + '   ' + track; }

        function set_row(number, place, name, value, is_player) {
            var to = row(number);
            to.place_txt.text = place;
            to.name_txt.text = name;
            to.value_txt.text = value;
            to.lit._visible = is_player == 1;
        }

        function SetResultsData(title, value) { head.title_txt.text = title; head.value_txt.text = value; }
        function SetResultsRow(number, place, name, value, is_player) { set_row(number, place, name, value, is_player); }
        function HideResultsData() { table._visible = false; }
        function ShowResultsData() { table._visible = true; }

        function SetChampionshipData(number, place, name, points, is_player, fallen, earned) {
            set_row(number, place, name, points, is_player);
            var change = row(number).change;
            change.up._visible = fallen < 0;
            change.down._visible = fallen > 0;
            change.earned_txt.text = earned > 0 ? '+' + earned : '';
        }
        function HideChampionshipData() { table._visible = false; }
        function ShowChampionshipData() {
            head.title_txt.text = 'TEXT_STANDINGS';
            head.value_txt.text = 'TEXT_LOBBY_POINTS';
            table._visible = true;
        }
        function show_changes(is) { for (var i = 1; i <= 8; i++) { row(i).change._visible = is; } }
        function HideChampionshipDeltaData() { show_changes(false); }
        function ShowChampionshipDeltaData() { show_changes(true); }

        function TransitionIn() { table.gotoAndPlay('On'); }
    )");
}

}  // namespace

void add_menu_movies(Game& game) {
    add_movie(game, "ui/frontend/flash/fe_pressstart_overlay.gfx", title());
    // The front-end map puts this movie in place of the texture "fe_card", by the same file name
    // in other case.
    add_movie(game, "ui/frontend/flash/fe_mediamodule03_movie.gfx", card());
    add_movie(game, "ui/commonui/prompt_bar.gfx", prompt_bar());
    add_movie(game, "ui/ingame/raceresults.gfx", results());
}

}  // namespace demo
