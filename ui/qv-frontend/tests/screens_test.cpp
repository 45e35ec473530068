/*
 * Tests the menus from the archive up to the drawn picture. ResidentSource reads files out of an
 * archive, Assets::load gathers what the screens share, and MainMenu and PromptBar are then
 * created from those assets and the same source. Most cases start from small_game and replace or
 * erase single files to see what is refused. Drawing is checked by rendering to a canvas and
 * measuring the covered stretches of chosen rows with runs.
 */
#include "qv-frontend/screens.hpp"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "qv-base/text.hpp"
#include "small_game.hpp"
#include "writers/archive.hpp"
#include "writers/textures.hpp"

namespace qv_frontend {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Optional;

TEST(ResidentFiles, AreFoundByNameOrHash) {
    const demo::Bytes archive = demo::archive::write({{"ui/a.gfx", {1, 2}}, {"ui/empty.gfx", {}}});
    const auto ark = qv_assets::ark::MemArk::create(archive);
    ASSERT_TRUE(ark);
    const ResidentSource source(*ark);
    const std::string digits = fmt::format("{:08x}", demo::archive::path_hash("ui/a.gfx"));

    // Case does not matter in a path. The same file also answers to the eight hex digits of its
    // path hash, in either case, with or without an extension.
    EXPECT_THAT(source.read("UI/A.gfx"), Optional(ElementsAre(1, 2)));
    EXPECT_THAT(source.read("_unnamed/" + digits + ".gfx"), Optional(ElementsAre(1, 2)));
    EXPECT_THAT(source.read("_unnamed/" + qv_base::ascii_upper(digits)), Optional(ElementsAre(1, 2)));
    // An entry without bytes counts as absent, just like an unknown path, a missing hash or one
    // with letters that are not hex digits.
    for (const char* name : {"ui/empty.gfx", "ui/b.gfx", "_unnamed/", "_unnamed/zz533c4e.gfx"})
        EXPECT_FALSE(source.read(name)) << name;
    // Seven digits are no hash; leading zeros must be written out.
    EXPECT_FALSE(source.read("_unnamed/" + digits.substr(0, 7)));
}

TEST(MenuAssets, NeedTextsInTheLanguageButNoPictures) {
    Files files = small_game();
    EXPECT_TRUE(Assets::load(files, 0));
    // small_game lays down texts for language 0 only, so language 2 fails until its own text file
    // is added below.
    EXPECT_FALSE(Assets::load(files, 2));
    files.all["_unnamed/0bbc887d.txt"] = demo::dictionary::write({{"TEXT_LAP", "RUNDE"}});
    const auto german = Assets::load(files, 2);
    ASSERT_TRUE(german);
    EXPECT_EQ(hud_labels(*german->dict).lap, "RUNDE");
    // A text missing from the dictionary comes back as its key. Suffixes count from 0, so index 3
    // is position 4.
    EXPECT_EQ(hud_labels(*german->dict).suffix[3], "TEXT_POSITION_4_SUFFIX");

    const auto dot = demo::Picture::paint(4, 4, [](auto, auto) { return demo::Colour{}; });
    files.all["_unnamed/b51ef6db.sxet"] =
        demo::textures::container({{1, "Button_RAW", demo::textures::dds(dot, demo::Pixels::plain)}});
    const auto with_picture = Assets::load(files, 0);
    ASSERT_TRUE(with_picture);
    // The picture stored as Button_RAW is looked up without the ending and in lower case.
    EXPECT_TRUE(with_picture->bank->get("button"));

    // Pictures may be absent, as in the first load, but a container that is there and cannot be
    // read fails the load.
    files.all["_unnamed/b51ef6db.sxet"] = {1, 2, 3};
    EXPECT_FALSE(Assets::load(files, 0));
}

TEST(MenuAssets, TellWhatIsMissingOrBroken) {
    Files files = small_game();
    EXPECT_THAT(faults(files, 0), IsEmpty());
    files.all["ui/frontend/flash/fe_pressstart_overlay.gfx"] = {1, 2, 3};
    files.all.erase("ui/commonui/prompt_bar.gfx");
    files.all["_unnamed/b51ef6db.sxet"] = {1, 2, 3};
    // ElementsAre fixes the order too: movies first, then texts, then pictures. This is not the
    // sorted order of the map, where the _unnamed entries come first.
    EXPECT_THAT(faults(files, 2),
                ElementsAre("data/resident.ark: ui/frontend/flash/fe_pressstart_overlay.gfx: not a GFX file",
                            "data/resident.ark: ui/commonui/prompt_bar.gfx: not in the archive",
                            "data/resident.ark: _unnamed/0bbc887d.txt: not in the archive",
                            "data/resident.ark: _unnamed/b51ef6db.sxet: no texture container"));
}

// From where to where a row of the canvas is covered.
std::vector<std::pair<int, int>> runs(const qv_hud::Canvas& canvas, int y) {
    std::vector<std::pair<int, int>> runs;
    for (int x = 0; x < canvas.width(); ++x) {
        // The fourth component is the coverage; pixels under one half, such as faint edges, are
        // left out.
        if (canvas.normal()[static_cast<std::size_t>(y) * canvas.width() + x][3] < 0.5f) continue;
        // Each pair is a start and an end one past the last pixel. A run that ends at x grows,
        // otherwise an empty one opens at x. Covered pixels 3, 4 and 7 give (3, 5) and (7, 8).
        if (runs.empty() || runs.back().second != x) runs.emplace_back(x, x);
        ++runs.back().second;
    }
    return runs;
}

TEST(MainMenuScreen, DrawsTheSelectedEntryLargeAndTheOthersInARow) {
    const Files files = small_game();
    const auto assets = Assets::load(files, 0);
    ASSERT_TRUE(assets);
    auto menu = MainMenu::create(*assets, files, {{"TEXT_A", ""}, {"TEXT_QUIT", ""}, {"TEXT_C", ""}});
    ASSERT_TRUE(menu);
    menu->select(1);

    qv_hud::Canvas canvas(1280, 720);
    menu->draw(canvas);
    // The selected entry comes first with a bar 37 pixels wide; the other two are 23 wide and 147
    // apart.
    const auto all = ElementsAre(std::pair(154, 191), std::pair(512, 535), std::pair(659, 682));
    EXPECT_THAT(runs(canvas, 200), all);
    // Row 102 crosses just the large entry, and row 100 lies above all three.
    EXPECT_THAT(runs(canvas, 102), ElementsAre(std::pair(154, 191)));
    EXPECT_THAT(runs(canvas, 100), ElementsAre());

    // Higher windows show the same between two empty bars.
    qv_hud::Canvas high(1280, 1000);
    menu->draw(high);
    // The extra 280 rows are split into bars of 140, so row 200 moves to 340.
    EXPECT_THAT(runs(high, 340), all);

    EXPECT_THAT(menu->video_index(1), Optional(10u));
    EXPECT_FALSE(menu->video_index(0));
    EXPECT_FALSE(menu->video_index(3));
    // An index past the end settles on the last entry.
    menu->select(7);
    EXPECT_EQ(menu->selected(), 2u);
}

// Cards keep one picture of each entry, whatever its movie begins to play when an entry is chosen.
TEST(MainMenuScreen, DrawsAnEntryForItsCardAsItComesToRest) {
    Files files = small_game();
    demo::MovieSheet entry;
    const auto bar = entry.shape({{demo::Colour{255, 255, 255, 255}, {{{0, 0}, {50, 0}, {50, 100}, {0, 100}}}}});
    // The bar fades in over ten frames. Drawn while its alpha is below one half, it would give no
    // run at all, so the test fails if the card is drawn too early.
    const auto fading_in = entry.moving(bar, 10, [](double way) { return demo::Placement{.alpha = way}; });
    files.all["ui/frontend/flash/fe_mediamodule03_movie.gfx"] =
        entry.movie({.width = 100, .height = 100}, {demo::at(0, 0, fading_in, "bar")},
                    "function SetActive() { bar.gotoAndPlay('On'); }");
    const auto assets = Assets::load(files, 0);
    ASSERT_TRUE(assets);
    auto menu = MainMenu::create(*assets, files, {{"TEXT_A", ""}});
    ASSERT_TRUE(menu);
    qv_hud::Canvas card(100, 100);
    menu->draw_item(0, card);
    EXPECT_THAT(runs(card, 50), ElementsAre(std::pair(0, 50)));
}

TEST(PromptBarScreen, TrimsItsTexts) {
    Files files = small_game({{"TEXT_MAIN_MENU", "  Main menu "}});
    const auto assets = Assets::load(files, 0);
    ASSERT_TRUE(assets);
    auto bar = PromptBar::create(*assets, files);
    ASSERT_TRUE(bar);
    bar->set("TEXT_MAIN_MENU", "any text");
    EXPECT_THAT(bar->movie->vm.get_path("main.bar_mc.title_mc.helpText1_txt.text"),
                Optional(qv_gfx_vm::Arg("Main menu")));
    EXPECT_THAT(bar->movie->vm.get_path("main.bar_mc.help_mc.helpText1_txt.text"),
                Optional(qv_gfx_vm::Arg("any text")));

    // PromptBar::create reads its movie from the files again, so the change takes effect although
    // the assets were loaded before it. A stage of no width is refused.
    files.all["ui/commonui/prompt_bar.gfx"] = demo::movie({.width = 0}, demo::MovieTags().frame());
    EXPECT_FALSE(PromptBar::create(*assets, files));
}

}  // namespace
}  // namespace qv_frontend
