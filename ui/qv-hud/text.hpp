#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "qv-gfx-formats/file.hpp"
#include "qv-hud/paint.hpp"
#include "qv-hud/shape.hpp"

// Texts in the outline fonts of movies. Font units are 1/20480 of the text's size.
namespace qv_hud {

struct FontData {
    std::string name;
    std::vector<std::vector<Seg>> glyphs;  // closed outlines in font units, y downwards from the line
    std::vector<float> advances;           // of each glyph, in font units; may be empty
    std::unordered_map<std::uint16_t, std::size_t> glyph_of;  // by character code
    float ascent = 16384, descent = 4096;                     // font units

    explicit FontData(const qv_gfx_formats::Font3& font);

    float advance(char32_t character) const;  // font units; half an em for one that the font does not know
    // Where a text ends that begins at `before`, `scale` pixels for a font unit.
    float width(std::string_view text, float scale, float before = 0) const;

    // Appends the outlines of a text whose line begins at `pen`, which moves on to its end. Returns how many characters
    // other than spaces the font does not have. Texts without end break off.
    std::uint64_t append(std::vector<Seg>& outline, std::string_view text, Point& pen, float scale) const;
};
using Fonts = std::map<std::uint16_t, std::shared_ptr<const FontData>>;  // of a movie, by character id

// The fonts that a library movie exports.
class FontLib {
public:
    FontLib() = default;
    explicit FontLib(const qv_gfx_formats::GfxFile& file);

    std::shared_ptr<const FontData> find(std::string_view name) const;  // null when there is none
    std::vector<std::string> names() const;                             // in the order of their bytes

    // Widths in pixels; a font that is not there draws nothing, and everything in it is 0 wide.
    float text_width(std::string_view font, std::string_view text, float size) const;
    // Draws a line of text whose upper left corner is (x, y), and returns its width.
    float draw_text(Canvas& canvas, std::string_view font, std::string_view text, float x, float y, float size,
                    const Color& color) const;

private:
    std::map<std::string, std::shared_ptr<const FontData>, std::less<>> fonts_;
};

// Gives the text for a key such as "TEXT_LAP" in the player's language, or nothing when there is none.
using Localizer = std::function<std::optional<std::string>(std::string_view key)>;

namespace text {

// A text as a field shows it: one outline, in the pixels of the field's own node, to be filled with color().
struct Laid {
    std::vector<Seg> outline;
    std::uint64_t missing_glyphs = 0;
};
Laid lay_out(const qv_gfx_formats::EditText& field, std::string_view text, const Fonts& fonts,
             const Localizer& localizer);
Color color(const qv_gfx_formats::EditText& field);

// The text to show: what the localizer knows for a key, else the text itself.
std::string localized(std::string_view text, const Localizer& localizer);

// Answers how large a text is, for the scripts of a movie with these fonts: width and height in pixels.
std::function<std::pair<double, double>(std::uint16_t font, double size, std::string_view text)> metrics(Fonts fonts);

}  // namespace text
}  // namespace qv_hud
