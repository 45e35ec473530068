#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-frontend/bank.hpp"
#include "qv-frontend/dict.hpp"
#include "qv-frontend/source.hpp"
#include "qv-hud/feed.hpp"
#include "qv-hud/movie.hpp"

// What the screens of the menus are made of, and those that always look the same.
namespace qv_frontend {

using MoviePtr = std::unique_ptr<qv_hud::Movie>;

// Errors name the file and say what is wrong with it.
std::expected<qv_gfx_formats::GfxFile, std::string> read_movie(const Source& source, std::string_view path);
std::expected<Dict, std::string> read_texts(const Source& source, std::size_t language);

// Shared by all movies of the menus.
struct Assets {
    qv_hud::FontLib fonts;
    std::shared_ptr<const Dict> dict;
    std::shared_ptr<const Bank> bank;
    std::shared_ptr<const qv_hud::Localizer> localizer;  // asks the dictionary

    // In English, French, German, Spanish or Italian. Nothing when the fonts or the texts are missing or something is
    // broken; pictures may be missing.
    static std::optional<Assets> load(const Source& source, std::size_t language);

    std::expected<MoviePtr, std::string> movie(const Source& source, std::string_view path) const;
    // So many that play the same file, which is read once.
    std::expected<std::vector<MoviePtr>, std::string> movies(const Source& source, std::string_view path,
                                                             std::size_t count) const;
};

// Why the menus cannot be built from these files: a line for each that is missing or broken.
std::vector<std::string> faults(const Source& source, std::size_t language);

// Lets movies ask the dictionary for their texts.
std::shared_ptr<const qv_hud::Localizer> localizer_of(std::shared_ptr<const Dict> dict);

// The part of a canvas that the menus fill, whatever the window's shape: the largest one of 16:9, in the middle.
struct Frame {
    float x, y, width, height;

    static Frame of(const qv_hud::Canvas& canvas);
    qv_hud::Matrix place(float across, float down, float scale) const;  // from a movie's stage; shares of the frame
    void draw(qv_hud::Movie& movie, qv_hud::Canvas& canvas) const;      // as wide as the frame
};

// The invitation to begin.
struct Title {
    MoviePtr movie;

    static std::optional<Title> create(const Assets& assets, const Source& source);
};

// Tells, along the bottom of the menus, where the player is and what the keys do.
class PromptBar {
public:
    static std::optional<PromptBar> create(const Assets& assets, const Source& source);

    void set(std::string_view title, std::string_view help);  // identifiers of texts, or texts

    MoviePtr movie;

private:
    PromptBar(MoviePtr bar, std::shared_ptr<const Dict> dict) : movie(std::move(bar)), dict_(std::move(dict)) {}

    std::shared_ptr<const Dict> dict_;
};

// One movie for each entry; the selected one is drawn large.
class MainMenu {
public:
    struct Item {
        std::string_view label, help;  // identifiers of texts
    };
    // There must be items.
    static std::optional<MainMenu> create(const Assets& assets, const Source& source, std::vector<Item> items);

    void select(std::size_t item);  // the last one for numbers beyond it
    std::size_t selected() const { return selected_; }
    std::size_t count() const { return items_.size(); }

    void advance(double seconds);
    bool has_changed();  // since it was drawn
    void draw(qv_hud::Canvas& canvas);
    // Alone, as wide as the canvas, for a card that keeps the picture: what select() set off comes to its end first.
    void draw_item(std::size_t item, qv_hud::Canvas& canvas);

    qv_hud::Movie& first_movie() { return *movies_.front(); }

    // Numbers the videos of the entries; none for an entry without one.
    std::optional<std::uint32_t> video_index(std::size_t item) const;

    PromptBar bar;

private:
    MainMenu(PromptBar prompt_bar, std::vector<Item> items, std::vector<MoviePtr> movies, const Assets& assets);
    void apply();

    std::vector<Item> items_;
    std::vector<MoviePtr> movies_;
    std::shared_ptr<const Dict> dict_;
    std::size_t selected_ = 0;
};

// The head-up display's own words as the game's texts have them. (Races write those of Labels: they fit.)
qv_hud::Labels hud_labels(const Dict& dict);

}  // namespace qv_frontend
