/*
 * Turns strings into outlines built from a movie's font glyphs, and measures them with the same
 * advances. FontData holds one font: append() moves a pen along a line and collects edges, while
 * width() only adds up. FontLib finds fonts by exported name and draws single lines straight to a
 * canvas, whereas the functions in text:: take fonts by id and handle line ends, wrapping and
 * alignment. Sizes are divided by em, giving pixels per font unit, before they reach FontData.
 */
#include "qv-hud/text.hpp"

#include <algorithm>
#include <array>

#include "qv-base/text.hpp"

namespace qv_hud {
namespace {

constexpr float em = 20480;  // font units

// At every line end: a "\r\n" leaves an empty line between its two.
std::vector<std::string_view> paragraphs(std::string_view text) {
    std::vector<std::string_view> found;
    for (std::size_t end; (end = text.find_first_of("\r\n")) != text.npos; text.remove_prefix(end + 1)) {
        found.push_back(text.substr(0, end));
    }
    found.push_back(text);
    return found;
}

// A paragraph in lines no wider than `available`, broken behind spaces. A word that is wider than that stays whole.
std::vector<std::string_view> wrapped(std::string_view paragraph, const FontData& font, float scale, float available) {
    std::vector<std::string_view> lines;
    std::size_t begin = 0, end = 0;  // of the line that is being filled
    float width = 0;
    while (end < paragraph.size()) {
        // A word takes the space behind it along, so the lines join up without gaps. When no space
        // is left, min() turns npos into size() - 1 and the + 1 makes that the end: in "ab cd" the
        // words end at 3 and 5.
        const std::size_t word_end = std::min(paragraph.find(' ', end), paragraph.size() - 1) + 1;
        const std::string_view word = paragraph.substr(end, word_end - end);
        width = font.width(word, scale, width);
        // The first word of a line is kept even when it is too wide, since breaking before it
        // would push an empty line.
        if (end > begin && width > available) {
            lines.push_back(paragraph.substr(begin, end - begin));
            begin = end;
            width = font.width(word, scale);
        }
        end = word_end;
    }
    // An empty paragraph skips the loop and still gives one empty line here, so it keeps its
    // height in the layout.
    lines.push_back(paragraph.substr(begin));
    return lines;
}

}  // namespace

// ---- Fonts

FontData::FontData(const qv_gfx_formats::Font3& font) : name(font.name) {
    // For a name of nothing but NULs, npos + 1 is 0 and everything is erased.
    name.erase(name.find_last_not_of('\0') + 1);
    for (std::size_t glyph = 0; glyph < font.codes.size(); ++glyph) glyph_of[font.codes[glyph]] = glyph;
    for (const auto& records : font.glyphs) glyphs.push_back(shape::glyph(records));
    // Without a layout, advances stays empty and advance() answers em / 2 for every character,
    // while ascent and descent keep their defaults.
    if (!font.layout) return;
    advances.assign(font.layout->advances.begin(), font.layout->advances.end());
    ascent = font.layout->ascent;
    descent = font.layout->descent;
}

float FontData::advance(char32_t character) const {
    const auto glyph = glyph_of.find(static_cast<std::uint16_t>(character));
    return glyph != glyph_of.end() && glyph->second < advances.size() ? advances[glyph->second] : em / 2;
}

float FontData::width(std::string_view text, float scale, float before) const {
    float width = before;
    while (!text.empty()) width += advance(qv_base::take_character(text)) * scale;
    return width;
}

std::uint64_t FontData::append(std::vector<Seg>& outline, std::string_view text, Point& pen, float scale) const {
    constexpr std::size_t most_edges = std::size_t{1} << 21;  // more than any roll of credits has
    std::uint64_t missing = 0;
    const auto placed = [&](const Point& p) -> Point { return {pen.x + p.x * scale, pen.y + p.y * scale}; };
    // The limit is tested between characters, so the last glyph is whole and may go past it.
    // Characters after that are not counted as missing, and the pen stops before them.
    while (!text.empty() && outline.size() < most_edges) {
        const char32_t character = qv_base::take_character(text);
        const auto glyph = glyph_of.find(static_cast<std::uint16_t>(character));
        if (glyph == glyph_of.end()) {
            missing += character != U' ';
        } else if (glyph->second < glyphs.size()) {
            for (const Seg& seg : glyphs[glyph->second]) {
                outline.push_back({seg.kind, placed(seg.from), placed(seg.to), placed(seg.control)});
            }
        }
        pen.x += advance(character) * scale;
    }
    return missing;
}

FontLib::FontLib(const qv_gfx_formats::GfxFile& file) {
    Fonts by_id;
    // Fonts are gathered before names, so an export may stand ahead of its font in the file. Ids
    // that belong to no font are passed over, and a name exported twice keeps the later font.
    for (const auto& tag : file.tags) {
        if (const auto* font = tag.as<qv_gfx_formats::Font3>()) by_id[font->id] = std::make_shared<FontData>(*font);
    }
    for (const auto& tag : file.tags) {
        const auto* exported = tag.as<qv_gfx_formats::ExportAssets>();
        if (!exported) continue;
        for (const auto& [id, name] : exported->names) {
            if (const auto font = by_id.find(id); font != by_id.end()) fonts_[name] = font->second;
        }
    }
}

std::shared_ptr<const FontData> FontLib::find(std::string_view name) const {
    const auto font = fonts_.find(name);
    return font == fonts_.end() ? nullptr : font->second;
}

std::vector<std::string> FontLib::names() const {
    std::vector<std::string> names;
    for (const auto& [name, font] : fonts_) names.push_back(name);
    return names;
}

float FontLib::text_width(std::string_view font, std::string_view text, float size) const {
    const auto data = find(font);
    return data ? data->width(text, size / em) : 0;
}

float FontLib::draw_text(Canvas& canvas, std::string_view font, std::string_view text, float x, float y, float size,
                         const Color& color) const {
    const auto data = find(font);
    if (!data) return 0;
    const float scale = size / em;
    std::vector<Seg> outline;
    // Glyphs stand on the baseline, but y is the top of the line: at size 20 with the default
    // ascent the pen starts 16384 * 20 / 20480 = 16 pixels lower.
    Point pen{x, y + data->ascent * scale};
    data->append(outline, text, pen, scale);
    paint::fill(canvas, outline, {}, color, {}, {});
    return pen.x - x;
}

// ---- Text fields

namespace text {

// The prefix is compared in any case and after trimming. The localizer gets the trimmed key, but a
// text it does not know comes back untrimmed.
std::string localized(std::string_view text, const Localizer& localizer) {
    constexpr std::string_view key_start = "text_";
    const std::string_view key = qv_base::trim(text);
    if (localizer && qv_base::equal_ignoring_case(key.substr(0, key_start.size()), key_start)) {
        if (auto found = localizer(key)) return *std::move(found);
    }
    return std::string(text);
}

Laid lay_out(const qv_gfx_formats::EditText& field, std::string_view text, const Fonts& fonts,
             const Localizer& localizer) {
    // The lines below are views into this string, so it has to outlive the loop.
    const std::string shown = localized(text, localizer);
    Laid laid;
    const auto found = field.font_id ? fonts.find(*field.font_id) : fonts.end();
    if (found == fonts.end()) {
        laid.missing_glyphs = qv_base::characters(shown).size();
        return laid;
    }
    const FontData& font = *found->second;

    enum Align : std::uint8_t { left, right, centre };
    constexpr float gutter = 2;  // pixels between a field's border and its text
    const auto pixels = [](auto twips) { return static_cast<float>(twips) / 20; };
    const auto layout = field.layout.value_or(qv_gfx_formats::EditText::Layout{});
    const float scale = pixels(field.font_height.value_or(240)) / em;
    const float available = pixels(field.bounds.x_max - field.bounds.x_min) - 2 * gutter -
                            (pixels(layout.left_margin) + pixels(layout.right_margin));
    const float line_height = pixels(layout.leading) + (font.ascent + font.descent) * scale;

    float indent = pixels(layout.indent);  // of the field's first line
    float line_number = 0;
    for (const std::string_view paragraph : paragraphs(shown)) {
        const auto lines = field.wraps_words() ? wrapped(paragraph, font, scale, available) : std::vector{paragraph};
        for (const std::string_view line : lines) {
            const float free = available - font.width(line, scale);
            // With 100 pixels available and a line of 60, centre moves it by 20 and right by 40;
            // other values of align count as left.
            const float aligned = layout.align == centre ? free * 0.5f : layout.align == right ? free : 0;
            // For 12 pixel text with the default ascent and descent and no leading, line_height is
            // 12, so the third baseline lies 2 * 12 + 9.6 + 2 = 35.6 pixels below y_min.
            Point pen{pixels(field.bounds.x_min) + gutter + pixels(layout.left_margin) + indent + aligned,
                      line_number * line_height + font.ascent * scale + pixels(field.bounds.y_min) + gutter};
            laid.missing_glyphs += font.append(laid.outline, line, pen, scale);
            indent = 0;
            ++line_number;
        }
    }
    return laid;
}

Color color(const qv_gfx_formats::EditText& field) {
    return field.color ? Color::of(*field.color) : Color{0, 0, 0, 1};
}

// The returned function owns the map, whose shared pointers keep the fonts alive as long as it
// exists. It breaks only at line ends and leaves out leading, margins and gutter. An empty text is
// 0 wide but one line high.
std::function<std::pair<double, double>(std::uint16_t, double, std::string_view)> metrics(Fonts fonts) {
    return
        [fonts = std::move(fonts)](std::uint16_t id, double size, std::string_view text) -> std::pair<double, double> {
            const auto font = fonts.find(id);
            if (font == fonts.end()) return {0, 0};
            const FontData& data = *font->second;
            const float scale = static_cast<float>(size) / em;
            const auto lines = paragraphs(text);
            float width = 0;
            for (const std::string_view line : lines) width = std::max(width, data.width(line, scale));
            return {width, static_cast<float>(lines.size()) * (data.ascent + data.descent) * scale};
        };
}

}  // namespace text
}  // namespace qv_hud
