/*
 * Reads a stream of tags into typed values, going from read_stream to read_tag to read_body. A
 * tag's body gets a Reader of its own, so a wrong field cannot run into the next tag, and the body
 * has to be used up exactly. Sprites hold a stream themselves, so sprite calls read_stream again
 * one level deeper. An error inside a tag is passed outwards, and read_stream puts the tag's code
 * and place in front of it at every level.
 */
#include "qv-gfx-formats/tags.hpp"

#include <fmt/format.h>

#include <algorithm>

namespace qv_gfx_formats::tags {
namespace {

// Nested sprites are read by recursion, so this bounds the use of the call stack by input.
constexpr int deepest_sprite = 64;

// Declared ahead because sprite and read_stream call each other.
std::expected<std::vector<Tag>, FormatError> read_stream(std::span<const std::uint8_t> bytes, int level);

// Copies what is left of the body, so that the tag owns its bytes, and leaves nothing unread for
// read_tag to refuse.
std::vector<std::uint8_t> rest(Reader& in) {
    const auto bytes = in.raw(in.remaining());
    return {bytes.begin(), bytes.end()};
}

// Takes the whole remainder as one block of actions. in.take unwraps the result, and a failure of
// the disassembler becomes the failure of this reader.
std::vector<Action> rest_as_actions(Reader& in) {
    return in.take(action::disassemble(in.raw(in.remaining())));
}

NamedCharacters named_characters(Reader& in) {
    // An entry takes at least three bytes: two of number and the zero that ends an empty name.
    NamedCharacters names(in.count(in.u16(), 3));
    for (auto& [id, name] : names) {
        id = in.u16();
        name = in.cstr();
    }
    return names;
}

// ---- Buttons and text fields

std::vector<ButtonRecord> button_records(Reader& in) {
    constexpr int has_filters = 0x10, has_blend_mode = 0x20;
    std::vector<ButtonRecord> records;
    // A flags byte of zero ends the list, so a record always has some flag set.
    while (const std::uint8_t flags = in.u8()) {
        // The items are read from left to right in file order. Filters and blend mode start out
        // empty, since they follow only when the flags say so.
        ButtonRecord record{flags, in.u16(), in.u16(), Matrix::read(in), ColorTransform::read(in, true), {}, {}};
        if (flags & has_filters) record.filters = filters(in);
        if (flags & has_blend_mode) record.blend_mode = in.u8();
        records.push_back(std::move(record));
    }
    return records;
}

std::vector<ButtonCondAction> button_actions(Reader& in) {
    constexpr std::uint16_t header = 4;  // counted in a record's size
    std::vector<ButtonCondAction> actions;
    bool is_last = false;
    while (in.ok() && !is_last) {
        // The size counts itself and the conditions, so a size of 10 leaves 6 bytes of actions. A
        // size of 0 marks the last record, whose actions run to the end of the tag.
        const std::uint16_t size = in.u16();
        const std::uint16_t conditions = in.u16();
        is_last = size == 0;
        if (!is_last && size < header) in.fail(fmt::format("truncated: button action of {} bytes", size));
        const auto body = in.raw(is_last ? in.remaining() : std::uint64_t{size} - header);
        if (in.ok()) actions.push_back({conditions, in.take(action::disassemble(body))});
    }
    return actions;
}

DefineButton2 button(Reader& in) {
    DefineButton2 button;
    button.id = in.u16();
    button.track_as_menu = in.u8() & 1;
    // The offset is counted from its own field, so the place has to be noted before reading it.
    // With the field at 3 and an offset of 10, the actions start at 13.
    const std::uint64_t offset_at = in.position();
    const std::uint16_t action_offset = in.u16();
    button.records = button_records(in);
    // An offset of 0 means that there are no actions; bytes after the records are then refused by
    // read_tag.
    if (action_offset == 0) return button;
    // The offset is only checked, not followed: the records have to end just where the actions
    // begin.
    if (in.position() != offset_at + action_offset) in.fail("button action offset does not point after the records");
    button.actions = button_actions(in);
    return button;
}

EditText edit_text(Reader& in) {
    constexpr int has_text = 0x80, has_color = 0x04, has_max_length = 0x02, has_font = 0x01;  // first flags
    constexpr int has_font_class = 0x80, has_layout = 0x20;                                   // second flags
    EditText text;
    text.id = in.u16();
    text.bounds = Rect::read(in);
    text.flags1 = in.u8();
    text.flags2 = in.u8();
    if (text.flags1 & has_font) text.font_id = in.u16();
    if (text.flags2 & has_font_class) text.font_class = in.cstr();
    // Either way of naming a font brings a height. The test is for presence, so a font number of 0
    // counts too.
    if (text.font_id || text.font_class) text.font_height = in.u16();
    if (text.flags1 & has_color) text.color = Rgba::read(in, true);
    if (text.flags1 & has_max_length) text.max_length = in.u16();
    if (text.flags2 & has_layout) text.layout = EditText::Layout{in.u8(), in.u16(), in.u16(), in.u16(), in.i16()};
    text.variable_name = in.cstr();
    if (text.flags1 & has_text) text.initial_text = in.cstr();
    return text;
}

// ---- The other bodies

Sprite sprite(Reader& in, int level) {
    Sprite sprite{in.u16(), in.u16(), {}};
    // The outermost sprite is read at level 0, so 64 may lie in each other (levels 0 to 63) and
    // the 65th fails here, before its stream is opened.
    if (level == deepest_sprite) in.fail(fmt::format("sprites nested in more than {} levels", deepest_sprite));
    if (in.ok()) sprite.tags = in.take(read_stream(in.raw(in.remaining()), level + 1));
    return sprite;
}

FrameLabel frame_label(Reader& in) {
    FrameLabel label{in.cstr()};
    // The anchor byte is optional. With two or more bytes left none is read, so that read_tag
    // reports them.
    if (in.remaining() == 1) label.named_anchor = in.u8() == 1;
    return label;
}

ImportAssets2 import(Reader& in) {
    ImportAssets2 import{in.cstr(), {}};
    // The bytes 01 00 are the little-endian number 1.
    if (in.u16() != 1) in.fail("ImportAssets2 reserved bytes are not 01 00");
    import.names = named_characters(in);
    return import;
}

CSMTextSettings text_settings(Reader& in) {
    const CSMTextSettings settings{in.u16(), in.u8(), in.f32(), in.f32()};
    // Not kept, but it has to be read for the body to be used up.
    in.u8();
    return settings;
}

// Picks the reader by the tag's code. Where one kind has several codes, as shapes and placements
// do, the code sets the version that is passed on.
Tag read_body(std::uint16_t code, Reader& in, int level) {
    switch (code) {
        case 0:
            return End{};
        case 1:
            return ShowFrame{};
        case 2:
            return shape::define_shape(in, 1);
        case 22:
            return shape::define_shape(in, 2);
        case 32:
            return shape::define_shape(in, 3);
        case 83:
            return shape::define_shape(in, 4);
        case 9:
            return SetBackgroundColor{Rgba::read(in, false)};
        case 12:
            return DoAction{rest_as_actions(in)};
        case 15:
            return StartSound{rest(in)};
        case 26:
            return place(in, 2);
        case 70:
            return place(in, 3);
        case 28:
            return RemoveObject2{in.u16()};
        case 34:
            return button(in);
        case 37:
            return edit_text(in);
        case 39:
            return sprite(in, level);
        case 43:
            return frame_label(in);
        case 45:
            return SoundStreamHead2{rest(in)};
        case 46:
            return MorphShape{in.u16(), Rect::read(in), Rect::read(in), rest(in)};
        case 56:
            return ExportAssets{named_characters(in)};
        case 59:
            return DoInitAction{in.u16(), rest_as_actions(in)};
        case 69:
            return FileAttributes{in.u32()};
        case 71:
            return import(in);
        case 74:
            return text_settings(in);
        case 75:
            return font3(in);
        case 77:
            return Metadata{in.cstr()};
        case 1000:
            return ExporterInfo{in.u16(), in.u32(), in.u16(), in.pstr(), in.pstr()};
        case 1001:
            return DefineExternalImage{in.u16(), in.u16(), in.u16(), in.u16(), in.pstr(), in.pstr()};
        default:
            // A code without a case is kept with its bytes rather than refused, so such tags do
            // not stop a movie from being read.
            return Unknown{code, rest(in)};
    }
}

// A tag has to use up its body exactly.
std::expected<Tag, FormatError> read_tag(std::uint16_t code, std::span<const std::uint8_t> body, int level) {
    Reader in(body);
    Tag tag = read_body(code, in, level);
    // A RemoveObject2 with a body of three bytes reads two and fails with "1 unread bytes".
    if (in.position() != body.size())
        in.fail(fmt::format("tag {}: {} unread bytes", code,
                            static_cast<std::int64_t>(body.size()) - static_cast<std::int64_t>(in.position())));
    return in.result(std::move(tag));
}

// Leaves its loop in one of two ways without an error of a tag: at the End tag, or when a read
// fails. A stream without an End tag is therefore an error, not a short list.
std::expected<std::vector<Tag>, FormatError> read_stream(std::span<const std::uint8_t> bytes, int level) {
    constexpr std::uint32_t long_form = 63;
    Reader in(bytes);
    std::vector<Tag> tags;
    while (in.ok()) {
        const std::uint16_t header = in.u16();
        // The upper ten bits are the code and the lower six the length: 0x0702 is code 28 with two
        // bytes. A length of 63 says that the real one follows in 32 bits.
        const auto code = static_cast<std::uint16_t>(header >> 6);
        std::uint32_t length = header & 63;
        if (length == long_form) length = in.u32();
        // Where the body starts, counted from the start of this stream. In a sprite that is the
        // sprite's own stream, not the file.
        const std::uint64_t offset = in.position();
        const auto body = in.raw(length);
        // The body must be there in full before it is read, or the error would be laid on the tag
        // instead of the stream.
        if (!in.ok()) break;

        auto tag = read_tag(code, body, level);
        if (!tag)
            return std::unexpected(FormatError{fmt::format("tag {} at {:#x}: {}", code, offset, tag.error().message)});
        tags.push_back(*std::move(tag));
        if (code == 0) {
            if (in.remaining() > 0) in.fail(fmt::format("{} bytes after the End tag", in.remaining()));
            break;
        }
    }
    return in.result(std::move(tags));
}

}  // namespace

std::expected<std::vector<Tag>, FormatError> tags(std::span<const std::uint8_t> bytes) {
    return read_stream(bytes, 0);
}

// ---- Placements

Place place(Reader& in, int version) {
    constexpr int has_clip_actions = 0x80, has_clip_depth = 0x40, has_name = 0x20, has_ratio = 0x10;  // first flags
    constexpr int has_color = 0x08, has_matrix = 0x04, has_character = 0x02, moves = 0x01;
    constexpr int has_image = 0x10, has_class = 0x08, has_cache = 0x04, has_blend = 0x02, has_filters = 0x01;  // second
    const int flags1 = in.u8();
    // Version 2 has no second byte of flags; zero switches off the fields that depend on it.
    const int flags2 = version == 3 ? in.u8() : 0;

    Place place;
    place.version = static_cast<std::uint8_t>(version);
    place.move = flags1 & moves;
    place.depth = in.u16();
    // The fields below follow the order of the file, not that of the flag bits. A class name is
    // there by its own flag, or when an image is placed by a character: flags 0x82 and 0x13 bring
    // both name and number.
    if (flags2 & has_class || (flags1 & has_character && flags2 & has_image)) place.class_name = in.cstr();
    if (flags1 & has_character) place.character_id = in.u16();
    if (flags1 & has_matrix) place.matrix = Matrix::read(in);
    if (flags1 & has_color) place.color_transform = ColorTransform::read(in, true);
    if (flags1 & has_ratio) place.ratio = in.u16();
    if (flags1 & has_name) place.name = in.cstr();
    if (flags1 & has_clip_depth) place.clip_depth = in.u16();
    if (flags2 & has_filters) place.filters = filters(in);
    if (flags2 & has_blend) place.blend_mode = in.u8();
    if (flags2 & has_cache) place.cache_as_bitmap = in.u8();
    if (flags1 & has_clip_actions) place.clip_actions = clip_actions(in);
    return place;
}

std::vector<ClipAction> clip_actions(Reader& in) {
    constexpr std::uint32_t key_press = 0x20000;
    in.u16();
    in.u32();  // all events of the list together
    std::vector<ClipAction> actions;
    // Flags of zero end the list.
    while (const std::uint32_t flags = in.u32()) {
        // The length covers the key code as well as the actions, so both are read from a reader of
        // their own.
        Reader body(in.raw(in.u32()));
        if (!in.ok()) break;
        ClipAction action{flags, std::nullopt, {}};
        if (flags & key_press) action.key_code = body.u8();
        // A key press of length 1 has a key and no actions. The disassembler refuses an empty
        // block, so it is not asked.
        if (body.remaining() > 0) action.actions = rest_as_actions(body);
        // Hands a failure inside the event over to the outer reader, which would not know of it
        // otherwise.
        actions.push_back(in.take(body.result(std::move(action))));
    }
    return actions;
}

// Filters are kept undecoded, but they carry no length. Their size has to be worked out from the
// kind, and an unknown kind fails because there is no way to find the next one.
std::vector<Filter> filters(Reader& in) {
    std::vector<Filter> filters;
    for (int left = in.u8(); left > 0 && in.ok(); --left) {
        const std::uint8_t kind = in.u8();
        std::uint64_t size = 0;
        switch (kind) {
            case 0:
                size = 23;
                break;
            case 1:
                size = 9;
                break;
            case 2:
                size = 15;
                break;
            case 3:
                size = 27;
                break;
            case 4:
            case 7: {
                // The body starts with its number of colours, which is peeked at so that it stays
                // among the stored bytes. Each colour adds five bytes: two of them make 5 * 2 + 20
                // = 30.
                const auto colours = in.peek();
                if (!colours) in.fail("truncated filter");
                size = std::uint64_t{5} * colours.value_or(0) + 20;
                break;
            }
            case 5:
                // The first two bytes are the sides of a table of four-byte numbers: 3 by 3 makes
                // 4 * 9 + 15 = 51, those two bytes included.
                size = std::uint64_t{4} * in.peek(0).value_or(0) * in.peek(1).value_or(0) + 15;
                break;
            case 6:
                size = 80;
                break;
            default:
                in.fail(fmt::format("filter type {}", kind));
        }
        const auto bytes = in.raw(size);
        filters.push_back({kind, {bytes.begin(), bytes.end()}});
    }
    return filters;
}

// ---- Fonts

namespace {

FontLayout font_layout(Reader& in, std::size_t glyphs, bool wide_codes) {
    const auto code = [&]() -> std::uint16_t { return wide_codes ? in.u16() : in.u8(); };
    FontLayout layout;
    layout.ascent = in.i16();
    layout.descent = in.i16();
    layout.leading = in.i16();
    // The least a glyph needs here is two bytes of advance and one of bounds. The file holds the
    // whole list of advances first and the bounds after it, hence two loops.
    layout.advances.resize(in.count(static_cast<std::uint32_t>(glyphs), 3));  // each has its bounds as well
    for (std::int16_t& advance : layout.advances) advance = in.i16();
    layout.bounds.resize(layout.advances.size());
    for (Rect& bounds : layout.bounds) bounds = Rect::read(in);
    // A pair is two codes and a two-byte adjustment: 6 bytes with wide codes, 4 with narrow ones.
    layout.kerning.resize(in.count(in.u16(), wide_codes ? 6 : 4));
    for (auto& [code1, code2, adjustment] : layout.kerning) {
        code1 = code();
        code2 = code();
        adjustment = in.i16();
    }
    return layout;
}

}  // namespace

Font3 font3(Reader& in) {
    constexpr int has_layout = 0x80, wide_offsets = 0x08, wide_codes = 0x04;
    Font3 font;
    font.id = in.u16();
    font.flags = in.u8();
    font.language = in.u8();
    font.name = in.pstr();

    // Places are counted from the table of offsets; the last one is that of the character codes.
    const std::size_t count = in.count(in.u16(), font.flags & wide_offsets ? 4 : 2);
    const std::uint64_t base = in.position();
    // One more than there are glyphs: glyph i runs from offsets[i] to offsets[i + 1], and the last
    // entry ends the last glyph where the codes begin. A font without glyphs still has that entry.
    std::vector<std::uint64_t> offsets(count + 1);
    for (std::uint64_t& offset : offsets) offset = base + (font.flags & wide_offsets ? in.u32() : in.u16());
    const std::uint64_t body_size = in.position() + in.remaining();

    font.glyphs.reserve(count);
    for (std::size_t i = 0; i < count && in.ok(); ++i) {
        const std::uint64_t start = offsets[i], end = offsets[i + 1];
        // Checked before the subtraction below, which is unsigned and would wrap if the end came
        // first.
        if (end < start || end > body_size) {
            in.fail(fmt::format("font glyph {}: offsets {:#x}..{:#x}", i, start, end));
            break;
        }
        in.seek(start);
        // The outline gets just its own bytes, so one without an end record fails instead of
        // running into the next glyph.
        Reader outline(in.raw(end - start));
        font.glyphs.push_back(in.take(outline.result(shape::glyph(outline))));
    }

    in.seek(offsets.back());
    // After a failure no codes are read. Otherwise there is one for each glyph, in the same order.
    font.codes.resize(in.ok() ? count : 0);
    for (std::uint16_t& code : font.codes) code = font.flags & wide_codes ? in.u16() : in.u8();
    // Bytes left after the codes are taken for a layout even without the flag.
    if (font.flags & has_layout || in.remaining() > 0) font.layout = font_layout(in, count, font.flags & wide_codes);
    return font;
}

}  // namespace qv_gfx_formats::tags
