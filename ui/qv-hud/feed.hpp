#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-hud/movie.hpp"

// Tells the movies of the head-up display how the race stands, by calling their functions. A call restarts the
// animation that shows its value, so every value is sent only when it has changed.
namespace qv_hud {

// The words that come from here; all others are in the movies.
struct Labels {
    std::string lap;
    std::array<std::string, 4> suffix;  // of the first, second and third place, and of all others
    std::string damage_critical;        // a message: the next hit is the last

    static Labels english();
    static Labels french();
};

struct RaceHud {
    std::optional<std::string> action;   // what the player just did; none hides the panel
    std::optional<std::string> message;  // across the screen; none hides it
    std::uint32_t position = 0;          // 1 is the first place
    std::uint32_t racers = 0;
    std::uint32_t lap = 0;
    std::uint32_t laps = 0;
    std::array<float, 3> power{};  // how full the parts of the power bar are
};

// Which dials a game mode shows, and where: fractions of the dials' stage, which the movie takes as they are.
struct HudLayout {
    using Position = std::array<double, 2>;

    std::optional<Position> target_time;  // not shown without a position, as is the next
    std::optional<Position> large_timer;
    Position position{};  // of the player's place in the race
    Position lap{};
    Position action{};
    bool show_lap = true;
    bool power_bar = true;
};

// The head-up display of one race. Functions that a movie does not have are passed over.
class HudMovies {
public:
    using GfxFile = qv_gfx_formats::GfxFile;

    HudMovies(const GfxFile& dials_file, const GfxFile& power_file, const GfxFile& main_file, const FontLib& fonts,
              Labels labels, const HudLayout& layout);

    // For modes with a countdown, before the first update.
    void attach_overlay(const GfxFile& file, const FontLib& fonts);

    // Returns how many pictures the movies have.
    std::size_t attach_bitmaps(const BitmapSource& source);
    void set_localizer(const std::shared_ptr<const Localizer>& localizer);

    // Sends what has changed, then plays the movies on by so many seconds.
    void update(const RaceHud& race, double dt);

    // What only some modes show, after update().
    void set_race_time(float seconds);
    void set_countdown(std::string_view text, float seconds);
    void set_survival_countdown(std::string_view text, float seconds);
    void send_countdown(std::string_view text, std::int32_t seconds);
    void set_large_score(std::int32_t score);
    void show_large_score(double x, double y);
    void set_target_time(std::string_view text);
    void show_overtake(std::string_view text, std::int32_t points);

    // See Movie. The dials have views of their own; the overlay lies over the main movie.
    bool has_changed();
    RenderStats render(Canvas& canvas, const Matrix& dials_view, const Matrix& power_view, const Matrix& main_view,
                       const RenderOptions& options = {});

    std::vector<std::string> overlay_texts();  // in the order in which they are drawn
    std::vector<std::string> new_diags();      // of all movies, with their names

    Movie dials;  // place, laps, times, score, and what the player just did
    Movie power;  // the power bar
    Movie main;   // messages
    std::optional<Movie> overlay;

private:
    template <typename Visit>
    void each_movie(Visit&& visit);
    void show_action(const std::string& text);

    Labels labels_;
    bool has_power_bar_;

    // What the movies were told last.
    std::optional<RaceHud> race_;
    std::optional<std::array<std::int32_t, 3>> race_time_;  // minutes, seconds, hundredths
    std::optional<std::string> target_time_;
    std::optional<std::int32_t> countdown_;
    bool shows_countdown_ = false;
    bool is_under_ten_ = false;
};

}  // namespace qv_hud
