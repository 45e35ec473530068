/*
 * Reads movies, texts and pictures through a Source and builds the title, the prompt bar and the
 * main menu from them. Assets::load gathers the shared parts: fonts, dictionary, pictures and a
 * localizer. The create functions then ask Assets for their movies, which are set up with those
 * parts. faults() goes through the same files but collects what is wrong instead of giving up.
 * Frame gives a centred 16:9 area that whole screens are fitted to, and the screens steer their
 * movies by calling functions and setting paths inside them.
 */
#include "qv-frontend/screens.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "qv-base/fatal.hpp"
#include "qv-base/text.hpp"

namespace qv_frontend {

using qv_gfx_formats::GfxFile;

static constexpr std::string_view missing = "not in the archive";

// What the menus cannot do without, beside the texts.
static constexpr const char *font_movie = "_unnamed/48533c4e.gfx",
                            *title_movie = "ui/frontend/flash/fe_pressstart_overlay.gfx",
                            *entry_movie = "ui/frontend/flash/fe_mediamodule03_movie.gfx",
                            *bar_movie = "ui/commonui/prompt_bar.gfx";

// These may be missing.
static constexpr ContainerPair pictures[] = {
    {"_unnamed/8ffc02ac.sxet", ""},
    {"_unnamed/b51ef6db.sxet", ""},
    {"_unnamed/0fd414f3.sxet", "_unnamed/1481c1cc.bin"},
    {"_unnamed/36d94ac6.sxet", "_unnamed/ce234659.bin"},
    {"_unnamed/2b22bbe5.sxet", "_unnamed/6307f91a.bin"},
    {"_unnamed/1f6c2d04.sxet", "_unnamed/f7ecabdb.bin"},
    {"_unnamed/773cf831.sxet", "_unnamed/9a35464e.bin"},
};

std::expected<GfxFile, std::string> read_movie(const Source& source, std::string_view path) {
    const auto bytes = source.read(path);
    if (!bytes) return std::unexpected(fault_of(path, missing));
    auto file = GfxFile::parse(*bytes);
    if (!file) return std::unexpected(fault_of(path, file.error().message));
    return *std::move(file);
}

// One that can be fitted to the screen.
static std::expected<GfxFile, std::string> read_screen(const Source& source, std::string_view path) {
    auto file = read_movie(source, path);
    if (!file) return file;
    // Frame::draw divides by a movie's width and MainMenu::draw by its height, so a stage without
    // extent must not get that far.
    const auto& stage = file->frame_size;
    if (stage.x_max <= stage.x_min || stage.y_max <= stage.y_min)
        return std::unexpected(fault_of(path, "its stage has no size"));
    return file;
}

std::expected<Dict, std::string> read_texts(const Source& source, std::size_t language) {
    const std::string_view path = dict::file_of(language);
    auto file = source.read(path);
    if (!file) return std::unexpected(fault_of(path, missing));
    auto dict = Dict::parse(*std::move(file));
    if (!dict) return std::unexpected(fault_of(path, "no dictionary"));
    return *std::move(dict);
}

// Goes on after a fault, so that one run names them all; an empty result means that none was
// found.
std::vector<std::string> faults(const Source& source, std::size_t language) {
    std::vector<std::string> faults;
    const auto check = [&](const auto& read) {
        if (!read) faults.push_back(in_resident(read.error()));
    };
    // This one is read for its fonts and not shown, so the size of its stage does not matter.
    check(read_movie(source, font_movie));
    for (const char* path : {title_movie, entry_movie, bar_movie}) check(read_screen(source, path));
    check(read_texts(source, language));
    for (const ContainerPair& files : pictures)
        if (!load_bank(source, files)) faults.push_back(in_resident(fault_of(files.container, "no texture container")));
    return faults;
}

std::optional<Assets> Assets::load(const Source& source, std::size_t language) {
    const auto fonts = read_movie(source, font_movie);
    auto dict = read_texts(source, language);
    if (!fonts || !dict) return std::nullopt;

    Bank bank;
    // The pictures of all pairs end up in one bank. A single failed load gives up the whole of the
    // assets.
    for (const ContainerPair& files : pictures)
        if (!bank.load(source, files)) return std::nullopt;
    Assets assets{.fonts = qv_hud::FontLib(*fonts),
                  .dict = std::make_shared<const Dict>(*std::move(dict)),
                  .bank = std::make_shared<const Bank>(std::move(bank))};
    // Only possible once dict is set, since the localizer shares ownership of it.
    assets.localizer = localizer_of(assets.dict);
    return assets;
}

std::shared_ptr<const qv_hud::Localizer> localizer_of(std::shared_ptr<const Dict> dict) {
    // The function owns a share of the dictionary, so the texts last as long as the localizer,
    // even after the Assets are gone. An unknown identifier gives nothing.
    return std::make_shared<const qv_hud::Localizer>([texts = std::move(dict)](std::string_view identifier) {
        const auto text = texts->get(identifier);
        return text ? std::optional<std::string>(*text) : std::nullopt;
    });
}

std::expected<MoviePtr, std::string> Assets::movie(const Source& source, std::string_view path) const {
    auto one = movies(source, path, 1);
    if (!one) return std::unexpected(one.error());
    return std::move(one->front());
}

std::expected<std::vector<MoviePtr>, std::string> Assets::movies(const Source& source, std::string_view path,
                                                                 std::size_t count) const {
    // Parsed once for however many movies are asked for: each is a separate object built from the
    // same file.
    const auto file = read_screen(source, path);
    if (!file) return std::unexpected(file.error());

    std::vector<MoviePtr> movies;
    for (std::size_t i = 0; i < count; ++i) {
        auto movie = std::make_unique<qv_hud::Movie>(*file, fonts);
        movie->attach_bitmaps([&](std::string_view stem) { return bank->get(stem); });
        movie->set_localizer(localizer);
        movies.push_back(std::move(movie));
    }
    return movies;
}

Frame Frame::of(const qv_hud::Canvas& canvas) {
    const auto canvas_width = static_cast<float>(canvas.width()), canvas_height = static_cast<float>(canvas.height());
    // The largest 16:9 area that fits: 1920x1200 gives 1920x1080 with y = 60, and 2560x1080 gives
    // 1920x1080 with x = 320.
    const float width = std::min(canvas_width, canvas_height * 16 / 9);
    const float height = std::min(canvas_height, canvas_width * 9 / 16);
    return {(canvas_width - width) / 2, (canvas_height - height) / 2, width, height};
}

qv_hud::Matrix Frame::place(float across, float down, float scale) const {
    return {scale, 0, 0, scale, x + across * width, y + down * height};
}

void Frame::draw(qv_hud::Movie& movie, qv_hud::Canvas& canvas) const {
    const float scale = width / movie.width();
    qv_hud::Matrix view = place(0, 0, scale);
    // The width sets the scale, so a stage of another shape is centred vertically. At 1280x800 in
    // a frame of 1920x1080 the scale is 1.5, the height 1200 and the shift -60, which puts equal
    // parts above and below the frame.
    view.ty += (height - movie.height() * scale) / 2;
    movie.render(canvas, view);
}

std::optional<Title> Title::create(const Assets& assets, const Source& source) {
    auto movie = assets.movie(source, title_movie);
    if (!movie) return std::nullopt;
    Title title{*std::move(movie)};
    title.movie->call("SetActive", {true});
    return title;
}

std::optional<PromptBar> PromptBar::create(const Assets& assets, const Source& source) {
    auto movie = assets.movie(source, bar_movie);
    if (!movie) return std::nullopt;
    PromptBar bar(*std::move(movie), assets.dict);
    // Starts the outer timeline and that of the bar within it. The texts and buttons are still to
    // come from set().
    bar.movie->call("main.gotoAndPlay", {"On"});
    bar.movie->call("main.bar_mc.gotoAndPlay", {"ScrollOn"});
    return bar;
}

void PromptBar::set(std::string_view title, std::string_view help) {
    qv_gfx_vm::Vm& vm = movie->vm;
    vm.set_path("main.bar_mc.title_mc.helpText1_txt.text", qv_base::trim(dict_->text(title)));
    vm.set_path("main.bar_mc.help_mc.helpText1_txt.text", qv_base::trim(dict_->text(help)));

    struct Button {
        std::string clip;
        std::string_view key, label;
    };
    for (const auto& [clip, key, label] : {Button{"main.bar_mc.buttonA_mc", "ENTER", "TEXT_SELECT"},
                                           Button{"main.bar_mc.buttonB_mc", "ESC", "TEXT_BACK"}}) {
        vm.set_path(clip + ".icon_mc.keyText_txt.text", key);
        vm.set_path(clip + ".text_txt.text", dict_->text(label));
        vm.set_path(clip + "._alpha", 100);
        movie->call(clip + ".icon_mc.gotoAndStop", {"PC_GenKey"});
    }
}

std::optional<MainMenu> MainMenu::create(const Assets& assets, const Source& source, std::vector<Item> items) {
    // The rest relies on one entry at least: select() subtracts 1 from the count, and apply()
    // reads the selected entry.
    if (items.empty()) qv_base::fatal("a main menu without entries");
    auto bar = PromptBar::create(assets, source);
    if (!bar) return std::nullopt;
    // One movie for each entry, in the same order, so that one index serves both items_ and
    // movies_.
    auto movies = assets.movies(source, entry_movie, items.size());
    if (!movies) return std::nullopt;
    return MainMenu(*std::move(bar), std::move(items), *std::move(movies), assets);
}

MainMenu::MainMenu(PromptBar prompt_bar, std::vector<Item> items, std::vector<MoviePtr> movies, const Assets& assets)
    : bar(std::move(prompt_bar)), items_(std::move(items)), movies_(std::move(movies)), dict_(assets.dict) {
    apply();
}

void MainMenu::select(std::size_t item) {
    selected_ = std::min(item, items_.size() - 1);
    apply();
}

void MainMenu::apply() {
    // Each entry is told, not just the new one, so that the one selected before learns that it no
    // longer is.
    for (std::size_t i = 0; i < items_.size(); ++i)
        movies_[i]->call("SetActive", {dict_->text(items_[i].label), i == selected_});
    bar.set("TEXT_MAIN_MENU", dict_->get(items_[selected_].help).value_or(""));
}

void MainMenu::advance(double seconds) {
    for (const MoviePtr& movie : movies_) movie->advance(seconds);
    bar.movie->advance(seconds);
}

bool MainMenu::has_changed() {
    return bar.movie->has_changed() ||
           std::ranges::any_of(movies_, [](const MoviePtr& movie) { return movie->has_changed(); });
}

void MainMenu::draw(qv_hud::Canvas& canvas) {
    constexpr float large = 0.52f, small = 0.32f;  // heights, as shares of the frame's
    const Frame frame = Frame::of(canvas);
    float across = 0.4f;
    for (std::size_t i = 0; i < movies_.size(); ++i) {
        qv_hud::Movie& movie = *movies_[i];
        if (i == selected_) {
            movie.render(canvas, frame.place(0.12f, 0.14f, large * frame.height / movie.height()));
        } else {
            movie.render(canvas, frame.place(across, 0.26f, small * frame.height / movie.height()));
            // Only unselected entries move the row on, so the selected one leaves no gap. In a
            // 16:9 frame a step is 0.64 * 0.32 * 9 / 16 = 0.1152 of the width, which puts the
            // second at 0.5152.
            across += 0.64f * small * frame.height / frame.width;
        }
    }
    frame.draw(*bar.movie, canvas);
}

void MainMenu::draw_item(std::size_t item, qv_hud::Canvas& canvas) {
    constexpr double long_enough = 2;  // s
    qv_hud::Movie& movie = *qv_base::at(movies_, item, "menu entry");
    // Carries the movie on by two seconds in one step before it is drawn. It is the same movie
    // that draw() uses, so its time moves on there too.
    movie.advance(long_enough);
    const float scale = static_cast<float>(canvas.width()) / movie.width();
    movie.render(canvas, {scale, 0, 0, scale, 0, 0});
}

std::optional<std::uint32_t> MainMenu::video_index(std::size_t item) const {
    constexpr std::string_view labels[] = {"TEXT_SEASON",   "TEXT_QUICKPLAY", "TEXT_ONLINE", "TEXT_SPLIT_SCREEN",
                                           "TEXT_OPTIONS",  "TEXT_EXTRAS",    "TEXT_LAN",    "TEXT_PROFILE",
                                           "TEXT_CONTROLS", "TEXT_QUIT"};
    // Found by label and counted from 1, not by place in the menu: TEXT_OPTIONS gives 5 wherever
    // it stands. The order of labels therefore must not change. An index beyond the entries and an
    // unknown label both give nothing.
    const auto label = item < items_.size() ? std::ranges::find(labels, items_[item].label) : std::end(labels);
    if (label == std::end(labels)) return std::nullopt;
    return static_cast<std::uint32_t>(label - std::begin(labels) + 1);
}

qv_hud::Labels hud_labels(const Dict& dict) {
    // Places count from 1 here, unlike in results::position_string, which adds the 1 itself.
    const auto suffix = [&](int place) { return dict.text(fmt::format("TEXT_POSITION_{}_SUFFIX", place)); };
    return {.lap = dict.text("TEXT_LAP"), .suffix = {suffix(1), suffix(2), suffix(3), suffix(4)}};
}

}  // namespace qv_frontend
