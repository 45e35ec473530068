/*
 * Turns the bytes of a shape, or of a font's glyph, into style lists and a run of edges and style
 * changes. define_shape reads the header and the styles, then two four-bit widths that tell
 * records how many bits a style number takes. A style change can bring new lists, so records calls
 * styles again, and a line can be painted with a fill, so line_style calls fill_style. Fields
 * carry no markers of their own, so the reads have to stay in the order of the file.
 */
#include "qv-gfx-formats/shape.hpp"

#include <fmt/format.h>

namespace qv_gfx_formats::shape {
namespace {

// Up to 254 styles in one byte; from the second version on 255 announces a longer count.
std::size_t style_count(Reader& in, int version, std::uint64_t smallest) {
    std::uint32_t count = in.u8();
    if (version > 1 && count == 255) count = in.u16();
    return in.count(count, smallest);
}

LineStyle line_style(Reader& in, int version) {
    LineStyle line;
    line.width = in.u16();
    // Before version 4 a line is just a width and a colour, and the colour has alpha in version 3
    // alone.
    if (version < 4) {
        line.color = Rgba::read(in, version == 3);
        return line;
    }
    constexpr int join_style = 0x30, mitred = 0x20, has_fill = 0x08;
    line.extra = LineStyle::Extra{.flags = in.u16()};
    // The limit is stored in 256ths, so 0x0300 gives 768 / 256 = 3.0. It is present for mitred
    // joins only; reading it for another join would eat the start of the fill or colour.
    if ((line.extra->flags & join_style) == mitred) line.extra->miter_limit = in.u16() / 256.0F;
    if (line.extra->flags & has_fill)
        line.fill = std::make_shared<const FillStyle>(fill_style(in, true));
    else
        line.color = Rgba::read(in, true);
    return line;
}

ShapeRecord edge(Reader& in) {
    const bool is_straight = in.flag();
    // The stored number is two less than the width, so four bits cover widths from 2 to 17.
    const int width = static_cast<int>(in.bits(4)) + 2;
    // Braces evaluate their items from left to right, which keeps these reads in file order;
    // function arguments in parentheses would not promise that.
    if (!is_straight) return Curved{in.sbits(width), in.sbits(width), in.sbits(width), in.sbits(width)};
    const bool is_general = in.flag();
    if (is_general) return Straight{in.sbits(width), in.sbits(width)};
    const bool is_vertical = in.flag();
    if (is_vertical) return Straight{0, in.sbits(width)};
    return Straight{in.sbits(width), 0};
}

}  // namespace

Shape define_shape(Reader& in, int version) {
    Shape shape;
    shape.version = static_cast<std::uint8_t>(version);
    shape.id = in.u16();
    shape.bounds = Rect::read(in);
    if (version == 4) shape.edge = Shape::Edge{Rect::read(in), in.u8()};
    shape.styles = styles(in, version);
    const int fill_bits = static_cast<int>(in.bits(4));
    const int line_bits = static_cast<int>(in.bits(4));
    shape.records = records(in, fill_bits, line_bits, version);
    return shape;
}

Styles styles(Reader& in, int version) {
    Styles styles;
    const std::size_t fills = style_count(in, version, 3);  // a gradient may have no colours
    styles.fills.reserve(fills);
    for (std::size_t i = 0; i < fills && in.ok(); ++i) styles.fills.push_back(fill_style(in, version > 2));
    // The shortest line takes five bytes: two of width and three of colour without alpha.
    const std::size_t lines = style_count(in, version, 5);
    styles.lines.reserve(lines);
    for (std::size_t i = 0; i < lines && in.ok(); ++i) styles.lines.push_back(line_style(in, version));
    return styles;
}

FillStyle fill_style(Reader& in, bool with_alpha) {
    const int type = in.u8();
    switch (type) {
        case 0x00:
            return Rgba::read(in, with_alpha);
        case 0x10:
            return gradient(in, with_alpha, Gradient::Kind::linear);
        case 0x12:
            return gradient(in, with_alpha, Gradient::Kind::radial);
        case 0x13:
            return gradient(in, with_alpha, Gradient::Kind::focal);
        case 0x40:
        case 0x41:
        case 0x42:
        case 0x43:
            // The four types are two switches: those below 0x42 are smoothed and the even ones
            // repeat. So 0x41 is smoothed and does not repeat, while 0x42 repeats unsmoothed.
            return BitmapFill{in.u16(), Matrix::read(in), type < 0x42, type % 2 == 0};
        default:
            // The failure stops the loops in styles and records; the blank colour is there because
            // something must be returned.
            in.fail(fmt::format("fill style type {:#x}", type));
            return Rgba{};
    }
}

Gradient gradient(Reader& in, bool with_alpha, Gradient::Kind kind) {
    Gradient gradient;
    gradient.kind = kind;
    gradient.matrix = Matrix::read(in);
    in.bits(4);  // how it goes on past its ends and between its colours: all are drawn alike
    const std::uint32_t stops = in.bits(4);
    for (std::uint32_t i = 0; i < stops; ++i) {
        // The ratio comes before the colour in the file but after it in Stop, so it is read ahead
        // of the braces.
        const std::uint8_t ratio = in.u8();
        gradient.stops.push_back({Rgba::read(in, with_alpha), ratio});
    }
    if (kind == Gradient::Kind::focal) gradient.focal_point = in.i16() / 256.0F;
    return gradient;
}

std::vector<ShapeRecord> records(Reader& in, int fill_bits, int line_bits, int version) {
    std::vector<ShapeRecord> records;
    while (in.ok()) {
        const bool is_edge = in.flag();
        if (is_edge) {
            records.push_back(edge(in));
            continue;
        }
        const bool has_styles = in.flag(), has_line = in.flag(), has_fill1 = in.flag(), has_fill0 = in.flag();
        const bool moves = in.flag();
        // A non-edge record with all five flags clear is the end record.
        if (!(has_styles || has_line || has_fill1 || has_fill0 || moves)) break;

        StyleChange change;
        if (moves) {
            const int width = static_cast<int>(in.bits(5));
            change.move_to = StyleChange::Point{in.sbits(width), in.sbits(width)};
        }
        if (has_fill0) change.fill_style0 = static_cast<std::uint16_t>(in.bits(fill_bits));
        if (has_fill1) change.fill_style1 = static_cast<std::uint16_t>(in.bits(fill_bits));
        if (has_line) change.line_style = static_cast<std::uint16_t>(in.bits(line_bits));
        if (has_styles) {
            change.new_styles = std::make_shared<const Styles>(styles(in, version));
            // The new widths hold from the next record on. The style numbers of this record were
            // read above with the old ones, so this must stay last.
            fill_bits = static_cast<int>(in.bits(4));
            line_bits = static_cast<int>(in.bits(4));
        }
        records.push_back(std::move(change));
    }
    // Records end at any bit, while what comes after them starts on a whole byte.
    in.align();
    return records;
}

std::vector<ShapeRecord> glyph(Reader& in) {
    const int fill_bits = static_cast<int>(in.bits(4));
    const int line_bits = static_cast<int>(in.bits(4));
    return records(in, fill_bits, line_bits, 1);
}

}  // namespace qv_gfx_formats::shape
