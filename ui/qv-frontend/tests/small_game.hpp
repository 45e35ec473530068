#pragma once

#include <map>
#include <string>

#include "qv-frontend/source.hpp"
#include "writers/dictionary.hpp"
#include "writers/movie_sheet.hpp"

namespace qv_frontend {

// A source of files that a test lays down.
struct Files final : Source {
    std::map<std::string, demo::Bytes, std::less<>> all;

    std::optional<std::vector<std::uint8_t>> read(std::string_view name) const override {
        const auto found = all.find(name);
        return found == all.end() ? std::nullopt : std::optional(found->second);
    }
};

// The least that the menus need: a font, texts in English, and movies that show little. An entry of the main menu is a
// white bar, a tenth as wide as its stage.
inline Files small_game(demo::dictionary::Texts texts = {}) {
    constexpr const char* font_name = "HelvNeueLTStd_77_Bold_Cnd";
    demo::MovieTags fonts;
    fonts.font(1, font_name).export_as({{1, font_name}}).frame();

    demo::MovieSheet entry;
    const auto bar = entry.shape({{demo::Colour{255, 255, 255, 255}, {{{0, 0}, {10, 0}, {10, 100}, {0, 100}}}}});

    demo::MovieSheet prompt;
    prompt.use_font("gfxfontlib.gfx", font_name);
    const auto text = [&] {
        return prompt.clip({demo::at(0, 0, prompt.text({.width = 1000, .height = 60, .size = 40}), "helpText1_txt")});
    };
    const auto texts_of_bar = prompt.clip({demo::at(0, 0, text(), "title_mc"), demo::at(0, 660, text(), "help_mc")});
    const auto main = prompt.clip({demo::at(0, 0, texts_of_bar, "bar_mc")});

    texts.emplace_back("TEXT_LAP", "LAP");
    const demo::Bytes empty = demo::movie({}, demo::MovieTags().frame());
    Files files;
    files.all = {{"_unnamed/48533c4e.gfx", demo::movie({}, fonts)},
                 {"_unnamed/69b0ab81.txt", demo::dictionary::write(texts)},
                 {"ui/frontend/flash/fe_pressstart_overlay.gfx", empty},
                 {"ui/frontend/flash/fe_mediamodule03_movie.gfx",
                  entry.movie({.width = 100, .height = 100}, {demo::at(0, 0, bar)}, "")},
                 {"ui/commonui/prompt_bar.gfx", prompt.movie({}, {demo::at(0, 0, main, "main")}, "")},
                 {"ui/ingame/raceresults.gfx", empty}};
    return files;
}

}  // namespace qv_frontend
