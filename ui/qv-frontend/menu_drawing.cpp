/*
 * Tells whether the menus look different from what was last drawn, and draws the screen in front.
 * Both Menu::has_changed and Menu::draw let the results, while there are some, go before the
 * flow's stage, and the two must agree on that order. Choices and settings are made into coloured
 * lines, which Page scrolls and writes, with the prompt bar's movie drawn after them. The two
 * functions share drawn_bar_only_, which draw sets and which must be emptied elsewhere when
 * something changes that no movie reports.
 */
#include <algorithm>
#include <functional>
#include <utility>

#include "qv-frontend/menu.hpp"

// How the menus look. Lengths are shares of the frame's width and height.
namespace qv_frontend {

static constexpr std::string_view font = "HelvNeueLTStd_77_Bold_Cnd";
static constexpr qv_hud::Color highlight{0.35f, 0.95f, 1.0f, 1.0f}, normal{0.62f, 0.64f, 0.68f, 1.0f},
    locked{0.30f, 0.31f, 0.34f, 1.0f}, locked_highlight{0.18f, 0.48f, 0.50f, 1.0f};
static constexpr float left = 0.12f, values_left = 0.46f;
static constexpr float bottom = 0.74f;  // below it stands the prompt bar

namespace {

struct Line {
    // Only a view: the string behind it must live until Page::draw is done.
    std::string_view text;
    qv_hud::Color color;
    std::string_view value = {};  // in a column of its own
};

// A page of lines. What does not fit into it scrolls, with the selected line in the middle where possible.
struct Page {
    float top, size, pitch;

    void draw(qv_hud::Canvas& canvas, const qv_hud::FontLib& fonts, std::span<const Line> lines,
              std::size_t selected) const {
        const Frame frame = Frame::of(canvas);
        // Whole lines that fit above the prompt bar. In a list this is (0.74 - 0.12) / 0.0675, cut
        // to 9; in the settings (0.74 - 0.1) / 0.058, cut to 11.
        const auto room = static_cast<std::size_t>((bottom - top) / pitch);
        const std::size_t last_first = lines.size() - std::min(lines.size(), room);
        const std::size_t first = std::min(last_first, selected - std::min(selected, room / 2));
        for (std::size_t i = 0; i < std::min(lines.size(), room); ++i) {
            const Line& line = lines[first + i];
            const float y = frame.y + (top + static_cast<float>(i) * pitch) * frame.height;
            const auto write = [&](std::string_view text, float x) {
                fonts.draw_text(canvas, font, text, frame.x + x * frame.width, y, size * frame.height, line.color);
            };
            write(line.text, left);
            write(line.value, values_left);
        }
    }
};

}  // namespace

bool Menu::has_changed(bool bar_only) {
    // An empty optional differs from true and from false, so this also holds before the first
    // drawing.
    if (drawn_bar_only_ != bar_only) return true;
    if (results_) return results_->movie->has_changed();
    switch (flow_.stage()) {
        case Stage::Title:
            return title_.movie->has_changed();
        case Stage::MainMenu:
            return bar_only ? main_menu_.bar.movie->has_changed() : main_menu_.has_changed();
        case Stage::Race:
            return false;
        default:
            // No line is compared here. A moved selection that the bar does not show is noticed
            // only through an emptied drawn_bar_only_.
            return bar_.movie->has_changed();
    }
}

// One value of each element, given by a member or a function.
template <typename T, typename Value>
static std::vector<T> each(const auto& all, Value value) {
    std::vector<T> values;
    for (const auto& one : all) values.push_back(std::invoke(value, one));
    return values;
}

void Menu::draw(qv_hud::Canvas& canvas, bool bar_only) {
    drawn_bar_only_ = bar_only;
    if (results_) return draw_results(canvas);

    const Flow::Selected& selected = flow_.selected();
    switch (flow_.stage()) {
        case Stage::Title:
            return Frame::of(canvas).draw(*title_.movie, canvas);
        case Stage::MainMenu:
            return bar_only ? Frame::of(canvas).draw(*main_menu_.bar.movie, canvas) : main_menu_.draw(canvas);
        case Stage::Episode:
            // The vectors made here are temporaries that last until list() returns, which is long
            // enough for the views it takes of them.
            return list(canvas, each<std::string>(flow_.episodes(), &EpisodeView::name), selected.episode,
                        each<bool>(flow_.episodes(), &EpisodeView::unlocked));
        case Stage::Event:
            return list(canvas, each<std::string>(flow_.events(), &EventView::line), selected.event,
                        each<bool>(flow_.events(), &EventView::can_be_raced));
        case Stage::Mode:
            return list(
                canvas,
                each<std::string>(data_.modes, [&](const std::string& mode) { return assets_.dict->text(mode); }),
                selected.mode);
        case Stage::Track:
            return list(canvas, each<std::string>(data_.tracks, &MenuData::Named::name), selected.track);
        case Stage::Vehicle:
            return list(canvas, each<std::string>(data_.vehicles, &MenuData::Named::name), selected.vehicle,
                        flow_.available());
        case Stage::Settings:
            return draw_settings(canvas);
        case Stage::Race:
            return;
    }
}

void Menu::draw_results(qv_hud::Canvas& canvas) {
    constexpr float size = 0.045f;
    const Frame frame = Frame::of(canvas);
    frame.draw(*results_->movie, canvas);
    for (std::size_t i = 0; i < results_->options.size(); ++i) {
        // The three options go from 0.74 down in steps of 0.0585, the last at 0.857, over the
        // movie.
        const float y = bottom + static_cast<float>(i) * 1.3f * size;
        assets_.fonts.draw_text(canvas, font, results_->options[i], frame.x + 0.08f * frame.width,
                                frame.y + y * frame.height, size * frame.height,
                                i == results_->option ? highlight : normal);
    }
}

void Menu::list(qv_hud::Canvas& canvas, std::span<const std::string> texts, std::size_t selected,
                const std::vector<bool>& available) {
    std::vector<Line> lines;
    for (std::size_t i = 0; i < texts.size(); ++i) {
        // An entry without a flag counts as available, so an empty vector locks nothing.
        const bool is_locked = i < available.size() && !available[i];
        const auto& [plain, lit] = is_locked ? std::pair(locked, locked_highlight) : std::pair(normal, highlight);
        lines.push_back({texts[i], i == selected ? lit : plain});
    }
    constexpr float size = 0.05f;
    Page{.top = 0.12f, .size = size, .pitch = 1.35f * size}.draw(canvas, assets_.fonts, lines, selected);
    Frame::of(canvas).draw(*bar_.movie, canvas);
}

void Menu::draw_settings(qv_hud::Canvas& canvas) {
    if (!settings_screen_) return;
    const std::vector<qv_settings::Row> rows = settings_screen_->rows();
    // Can hold one line more than there are rows, since the instructions for a rebinding get a
    // line below the selected one; hence selected counts lines, not rows.
    std::vector<Line> lines;
    std::size_t selected = 0;
    for (const qv_settings::Row& row : rows) {
        if (row.selected) selected = lines.size();
        lines.push_back({row.label, row.selected ? highlight : normal, row.value});
        // What to do for the rebinding is too long for the column of values.
        if (row.selected && settings_screen_->is_capturing())
            lines.push_back({std::exchange(lines.back().value, {}), highlight});
    }
    constexpr float size = 0.04f;
    Page{.top = 0.1f, .size = size, .pitch = 1.45f * size}.draw(canvas, assets_.fonts, lines, selected);
    Frame::of(canvas).draw(*bar_.movie, canvas);
}

}  // namespace qv_frontend
