#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "qv-gfx-formats/action.hpp"
#include "qv-gfx-formats/one_of.hpp"
#include "qv-gfx-formats/reader.hpp"
#include "qv-gfx-formats/shape.hpp"
#include "qv-gfx-formats/types.hpp"

// A movie is a list of tags: some define characters (shapes, text fields, fonts, sprites) under a number, others say
// what happens on a frame. Lengths are twips, of which a pixel has 20.
namespace qv_gfx_formats {

struct End {};
struct ShowFrame {};  // ends a frame

struct SetBackgroundColor {
    Rgba color;
};
struct DoAction {
    std::vector<Action> actions;
};
struct StartSound {
    std::vector<std::uint8_t> bytes;
};

struct Filter {
    // 0 drop shadow, 1 blur, 2 glow, 3 bevel, 4 gradient glow, 5 convolution, 6 colour matrix, 7 gradient bevel
    std::uint8_t kind;
    std::vector<std::uint8_t> bytes;  // its body, as stored

    bool operator==(const Filter&) const = default;
};
struct ClipAction {
    std::uint32_t event_flags;             // bit 0 load, bit 1 enter frame … bit 17 key press, bit 18 construct
    std::optional<std::uint8_t> key_code;  // of a key press
    std::vector<Action> actions;
};
// Puts a character at a depth, or changes what is there.
struct Place {
    std::uint8_t version = 2;  // 2 or 3
    bool move = false;         // changes or replaces what is at the depth
    std::uint16_t depth = 0;
    std::optional<std::string> class_name;
    std::optional<std::uint16_t> character_id;
    std::optional<Matrix> matrix;
    std::optional<ColorTransform> color_transform;
    std::optional<std::uint16_t> ratio;
    std::optional<std::string> name;
    std::optional<std::uint16_t> clip_depth;  // masks everything up to this depth
    std::vector<Filter> filters;
    std::optional<std::uint8_t> blend_mode;
    std::optional<std::uint8_t> cache_as_bitmap;
    std::vector<ClipAction> clip_actions;
};
struct RemoveObject2 {
    std::uint16_t depth;
};

struct ButtonRecord {
    std::uint8_t flags = 0;  // 1 up, 2 over, 4 down, 8 area that takes clicks, 16 has filters, 32 has a blend mode
    std::uint16_t character_id = 0;
    std::uint16_t depth = 0;
    Matrix matrix;
    ColorTransform color_transform;
    std::vector<Filter> filters;
    std::optional<std::uint8_t> blend_mode;
};
struct ButtonCondAction {
    std::uint16_t conditions;
    std::vector<Action> actions;
};
struct DefineButton2 {
    std::uint16_t id = 0;
    bool track_as_menu = false;
    std::vector<ButtonRecord> records;
    std::vector<ButtonCondAction> actions;
};

struct EditText {
    struct Layout {
        std::uint8_t align;  // 0 left, 1 right, 2 centre, 3 justified
        std::uint16_t left_margin, right_margin, indent;
        std::int16_t leading;
    };

    std::uint16_t id = 0;
    Rect bounds;
    std::uint8_t flags1 = 0, flags2 = 0;  // as stored
    std::optional<std::uint16_t> font_id;
    std::optional<std::string> font_class;
    std::optional<std::uint16_t> font_height;
    std::optional<Rgba> color;
    std::optional<std::uint16_t> max_length;
    std::optional<Layout> layout;
    std::string variable_name;
    std::optional<std::string> initial_text;

    bool wraps_words() const { return flags1 & 0x40; }
    bool is_html() const { return flags2 & 0x02; }
};

struct FontLayout {
    std::int16_t ascent = 0, descent = 0, leading = 0;
    std::vector<std::int16_t> advances;  // one for each glyph, as are the bounds
    std::vector<Rect> bounds;
    struct Kerning {
        std::uint16_t code1, code2;
        std::int16_t adjustment;
    };
    std::vector<Kerning> kerning;
};
// Glyphs are drawn in font units, 20480 to the em.
struct Font3 {
    std::uint16_t id = 0;
    std::uint8_t flags = 0;  // as stored: 2 italic, 1 bold
    std::uint8_t language = 0;
    std::string name;
    std::vector<std::vector<ShapeRecord>> glyphs;
    std::vector<std::uint16_t> codes;  // the character that each glyph shows
    std::optional<FontLayout> layout;
};

struct Tag;
struct Sprite {
    std::uint16_t id = 0;
    std::uint16_t frame_count = 0;
    std::vector<Tag> tags;
};
struct FrameLabel {
    std::string name;
    bool named_anchor = false;
};
struct SoundStreamHead2 {
    std::vector<std::uint8_t> bytes;
};
struct MorphShape {
    std::uint16_t id = 0;
    Rect start_bounds, end_bounds;
    std::vector<std::uint8_t> bytes;
};

using NamedCharacters = std::vector<std::pair<std::uint16_t, std::string>>;
struct ExportAssets {
    NamedCharacters names;
};
struct ImportAssets2 {
    std::string url;
    NamedCharacters names;
};
struct DoInitAction {
    std::uint16_t sprite_id = 0;
    std::vector<Action> actions;
};
struct FileAttributes {
    std::uint32_t flags;
};
struct CSMTextSettings {
    std::uint16_t text_id;
    std::uint8_t flags;
    float thickness, sharpness;
};
struct Metadata {
    std::string text;
};
struct ExporterInfo {
    std::uint16_t version = 0;
    std::uint32_t flags = 0;
    std::uint16_t bitmap_format = 0;
    std::string prefix, swf_name;
};
// A picture that lies in a file of its own.
struct DefineExternalImage {
    std::uint16_t character_id = 0;
    std::uint16_t bitmap_format = 0;
    std::uint16_t target_width = 0, target_height = 0;  // pixels
    std::string export_name, file_name;
};
struct Unknown {
    std::uint16_t code = 0;
    std::vector<std::uint8_t> bytes;
};

struct Tag
    : OneOf<End, ShowFrame, Shape, SetBackgroundColor, DoAction, StartSound, Place, RemoveObject2, DefineButton2,
            EditText, Sprite, FrameLabel, SoundStreamHead2, MorphShape, ExportAssets, DoInitAction, FileAttributes,
            ImportAssets2, CSMTextSettings, Font3, Metadata, ExporterInfo, DefineExternalImage, Unknown> {
    using OneOf::OneOf;
};

namespace tags {

// One stream of tags: a whole movie's, or a sprite's. Its End tag is the last element.
std::expected<std::vector<Tag>, FormatError> tags(std::span<const std::uint8_t> bytes);

Place place(Reader& in, int version);
std::vector<ClipAction> clip_actions(Reader& in);
std::vector<Filter> filters(Reader& in);
Font3 font3(Reader& in);

}  // namespace tags
}  // namespace qv_gfx_formats
