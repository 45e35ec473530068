/*
 * Turns shapes, texts, fonts and placements into the binary tags of a Flash-style movie and wraps
 * them in a file header. A MovieTags call builds the body of its tag, packing rectangles, matrices
 * and edges bit by bit, and hands it to tag(), which puts code and length in front and appends it
 * to the shared buffer. Tags stay in the order of the calls, so a character is to be defined
 * before it is placed, and frame() closes what was added before it. movie() comes last and needs
 * the finished tags and their number of frames.
 */
#include "writers/movie.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <stdexcept>

#include "writers/display_font.hpp"
#include "writers/script.hpp"

namespace demo {
namespace {

// Fields of any number of bits, the highest bit first.
class BitBuilder {
public:
    // Takes the lowest `count` bits of `value`; higher ones are dropped, and a count of 0 writes
    // nothing. A new zero byte begins when the last one is full, so unused bits at the end stay 0:
    // bits(5, 3) in an empty builder gives 0xA0.
    BitBuilder& bits(std::uint32_t value, int count) {
        for (int bit = count; bit-- > 0; ++used_) {
            if (used_ % 8 == 0) bytes_.push_back(0);
            bytes_.back() = static_cast<std::uint8_t>(bytes_.back() | ((value >> bit & 1) << (7 - used_ % 8)));
        }
        return *this;
    }
    // Cutting off the upper bits keeps the sign as long as the value fits: -3 in 3 bits is 101.
    BitBuilder& signed_bits(std::int32_t value, int count) { return bits(static_cast<std::uint32_t>(value), count); }
    const Bytes& bytes() const { return bytes_; }

private:
    Bytes bytes_;
    std::size_t used_ = 0;
};

// The fewest bits in which the widest of the values fits together with its sign. A negative one is
// inverted first, so -1 needs 1 bit, as 0 does; 20 needs 5 and one more for the sign, so 6.
int bits_for(std::initializer_list<std::int32_t> values) {
    int most = 0;
    for (const std::int32_t value : values)
        most = std::max(most,
                        static_cast<int>(std::bit_width(static_cast<std::uint32_t>(value < 0 ? ~value : value))) + 1);
    return most;
}

// Movies count lengths in twentieths of a pixel: 12.5 pixels become 250.
std::int32_t twips(double pixels) {
    return static_cast<std::int32_t>(std::lround(pixels * 20));
}

// One width serves the four sides, so the widest decides: for 1280 by 720 pixels, 25600 needs 16
// bits, and 5 + 4 × 16 = 69 bits fill 9 bytes. The builder is a fresh one, so what follows the
// rectangle begins at a whole byte.
Bytes rectangle(std::int32_t left, std::int32_t right, std::int32_t top, std::int32_t bottom) {
    const int size = bits_for({left, right, top, bottom});
    BitBuilder out;
    out.bits(static_cast<std::uint32_t>(size), 5);
    for (const std::int32_t side : {left, right, top, bottom}) out.signed_bits(side, size);
    return out.bytes();
}

// Turn, stretch and skew, then the way to the new place.
Bytes matrix(const Placement::Turn& turn, double x, double y) {
    BitBuilder out;
    const auto pair = [&](std::int32_t first, std::int32_t second) {
        const int size = bits_for({first, second});
        out.bits(static_cast<std::uint32_t>(size), 5).signed_bits(first, size).signed_bits(second, size);
    };
    // Sixteen bits lie behind the point: 1.5 becomes 98304.
    const auto fixed = [](double value) { return static_cast<std::int32_t>(std::lround(value * 65536)); };
    // A pair that would change nothing is left out, and its flag bit says so. The way has no such
    // flag and is written even when it is 0.
    const bool stretches = turn.a != 1 || turn.d != 1, skews = turn.b != 0 || turn.c != 0;
    out.bits(stretches, 1);
    if (stretches) pair(fixed(turn.a), fixed(turn.d));
    out.bits(skews, 1);
    if (skews) pair(fixed(turn.b), fixed(turn.c));
    pair(twips(x), twips(y));
    return out.bytes();
}

Bytes colour_change(const Placement::Tint& tint, double alpha) {
    std::int32_t times[4], plus[4] = {tint.plus[0], tint.plus[1], tint.plus[2], 0};
    for (int i = 0; i < 3; ++i) times[i] = static_cast<std::int32_t>(std::lround(tint.times[i] * 256));
    times[3] = static_cast<std::int32_t>(std::lround(alpha * 256));

    // Signed, 12 bits reach from -2048 to 2047, and 256 stands for a factor of 1, so factors have
    // to stay below 8. An addition of 255 fits as well.
    constexpr int size = 12;  // up to eight times as much
    BitBuilder out;
    out.bits(0b11, 2).bits(size, 4);  // both rows
    for (const std::int32_t value : times) out.signed_bits(value, size);
    for (const std::int32_t value : plus) out.signed_bits(value, size);
    return out.bytes();
}

// The fields depend on the kind: a blur has neither colour nor strength and ends early, and a
// shadow alone has angle and distance. The kind is written as its enum value, so the order within
// Effect::Kind is part of the format.
Bytes effects(const std::vector<Placement::Effect>& all) {
    const auto fixed = [](double value) { return static_cast<std::uint32_t>(std::lround(value * 65536)); };
    using Effect = Placement::Effect;
    constexpr int with_content = 0x20, one_pass = 1;
    ByteBuilder out;
    out.u8(static_cast<std::uint8_t>(all.size()));
    for (const Effect& effect : all) {
        out.u8(effect.kind);
        if (effect.kind != Effect::blur) out.append(effect.colour);
        out.u32(fixed(effect.radius)).u32(fixed(effect.radius));
        if (effect.kind == Effect::blur) {
            // For a blur the passes are counted in the upper five bits of the byte, for the other
            // kinds in the lower five.
            out.u8(one_pass << 3);
            continue;
        }
        if (effect.kind == Effect::shadow) out.u32(fixed(effect.angle)).u32(fixed(effect.distance));
        out.u16(static_cast<std::uint16_t>(std::lround(effect.strength * 256))).u8(with_content | one_pass);
    }
    return out.bytes;
}

// ---- Outlines

using Place = std::array<std::int32_t, 2>;  // in the unit of the file

// With a corner after every point that bends, and one at the beginning.
Outline with_all_corners(const Outline& outline) {
    Outline all;
    for (std::size_t i = 0; i < outline.size(); ++i) {
        const OutlinePoint &here = outline[i], &next = outline[(i + 1) % outline.size()];
        all.push_back(here);
        // Between two bending points the curve runs through their middle: (0, 0) and (10, 0) get a
        // corner at (5, 0). The last point has the first as its neighbour.
        if (here.bends && next.bends) all.push_back({(here.x + next.x) / 2, (here.y + next.y) / 2});
    }
    // A path has to begin at a corner. If the first point is one, nothing moves; if all points
    // bend, one of the corners made above comes to the front.
    std::ranges::rotate(all, std::ranges::find(all, false, &OutlinePoint::bends));
    return all;
}

// The edges of shapes and letters. Styles are counted from 1; 0 is none.
class EdgeBuilder {
public:
    // `unit` is what a length of 1 counts in the file.
    EdgeBuilder(double unit, std::size_t fills, std::size_t lines)
        : unit_(unit), fill_bits_(std::bit_width(fills)), line_bits_(std::bit_width(lines)) {
        // Enough bits for the highest number of a style: 3 fills take 2 bits. Without lines the
        // width is 0, and begin() writes no line number.
        out_.bits(static_cast<std::uint32_t>(fill_bits_), 4).bits(static_cast<std::uint32_t>(line_bits_), 4);
    }

    // With the fill on its right, and the line along it.
    EdgeBuilder& outline(const Outline& outline, std::size_t fill, std::size_t line, bool closes = true) {
        Outline points = with_all_corners(outline);
        if (closes) points.push_back(points.front());
        begin(place(points.front()), fill, line);
        for (std::size_t i = 1; i < points.size(); ++i) {
            const bool bends = points[i].bends;
            // The first bit says that this is an edge, the second whether it is straight. A curve
            // uses up two points, the bending one and the corner behind it, hence the extra step
            // of `i`. An open line that ends in a bending point makes at() throw.
            out_.bits(bends ? 0b10 : 0b11, 2);
            if (bends)
                ways({place(points[i]), place(points.at(i + 1))}), ++i;
            else
                ways({place(points[i])});
        }
        return *this;
    }

    // Six zero bits end the list of edges, so this comes after the last outline.
    Bytes finish() { return out_.bits(0, 6).bytes(); }

private:
    Place place(const OutlinePoint& point) const {
        return {static_cast<std::int32_t>(std::lround(point.x * unit_)),
                static_cast<std::int32_t>(std::lround(point.y * unit_))};
    }

    void begin(const Place& start, std::size_t fill, std::size_t line) {
        // The flags depend on whether the shape has lines or fills at all, not on this outline. So
        // a pen line in a shape with fills writes fill 0, which ends the fill of the outline
        // before it.
        out_.bits(0b00, 2).bits(line_bits_ > 0, 1).bits(fill_bits_ > 0, 1).bits(0b01, 2);
        const int size = bits_for({start[0], start[1]});
        out_.bits(static_cast<std::uint32_t>(size), 5).signed_bits(start[0], size).signed_bits(start[1], size);
        out_.bits(static_cast<std::uint32_t>(fill), fill_bits_).bits(static_cast<std::uint32_t>(line), line_bits_);
        at_ = start;
    }

    // From one place to the next: the end of a straight edge, or the middle and the end of a curve.
    void ways(std::initializer_list<Place> places) {
        std::vector<std::int32_t> steps;
        int size = 2;
        for (const Place& to : places) {
            for (int axis : {0, 1}) {
                // Places are rounded before they are subtracted, so rounding errors do not add up
                // along an outline. The end of a curve is counted from its middle point, because
                // `at_` moves on in between.
                steps.push_back(to[axis] - at_[axis]);
                size = std::max(size, bits_for({steps.back()}));
            }
            at_ = to;
        }
        // The width is stored less 2 in 4 bits, so it lies between 2 and 17, and 17 bits reach
        // 65535 units. A step of 200 pixels is 4000 units, needs 13 bits and is stored as 11.
        if (size > 17) throw std::length_error("an edge of a shape is longer than 3276 pixels");
        out_.bits(static_cast<std::uint32_t>(size - 2), 4);
        if (places.size() == 1) out_.bits(1, 1);  // along both axes
        for (const std::int32_t step : steps) out_.signed_bits(step, size);
    }

    BitBuilder out_;
    double unit_;
    int fill_bits_, line_bits_;
    Place at_{};
};

// ---- Paints

Bytes style(const Colour& colour) {
    return ByteBuilder().u8(0x00).append(colour).bytes;
}

// A gradient lies in a square of its own, 32768 units wide around the middle.
Bytes style(const GradientFill& fill) {
    const double dx = fill.to[0] - fill.from[0], dy = fill.to[1] - fill.from[1];
    // The way from `from` to `to` becomes one axis of the square, and the same way turned by a
    // quarter the other. Straight from (0, 0) to (100, 0), the scale is 2000 / 32768, about 0.061,
    // and the middle lies at (50, 0). Rings start in the middle, so half the square covers their
    // way.
    const double units = fill.rings ? 16384 : 32768, x = dx * 20 / units, y = dy * 20 / units;
    const double reach = fill.rings ? 0 : 0.5;  // the middle of a straight one lies half way
    ByteBuilder out;
    out.u8(fill.rings ? 0x12 : 0x10);
    out.append(matrix({x, y, -y, x}, fill.from[0] + reach * dx, fill.from[1] + reach * dy));
    out.u8(static_cast<std::uint8_t>(fill.stops.size()));
    for (const auto& [at, colour] : fill.stops) out.u8(static_cast<std::uint8_t>(std::lround(at * 255))).append(colour);
    return out.bytes;
}

Bytes style(const PictureFill& fill) {
    const double scale = fill.scale * 20;
    // 0x40 repeats and is smooth. Without repeating it is 0x41, without smoothing 0x42, without
    // both 0x43.
    const int kind = 0x40 | (fill.repeats ? 0 : 1) | (fill.smooth ? 0 : 2);
    ByteBuilder out;
    out.u8(static_cast<std::uint8_t>(kind)).u16(fill.picture);
    return out.append(matrix({scale, 0, 0, scale}, fill.corner[0], fill.corner[1])).bytes;
}

Bytes style(const PenLine& line) {
    return ByteBuilder().u16(static_cast<std::uint16_t>(twips(line.width))).append(line.colour).bytes;
}

// The letters of a text, a byte for each.
std::string movie_text(std::string_view utf8) {
    std::string letters;
    for (std::size_t i = 0; i < utf8.size(); ++i) {
        const auto byte = static_cast<std::uint8_t>(utf8[i]);
        const bool is_long = byte >= 0x80;
        // Letters from U+0080 to U+00FF have two bytes, the first 0xC2 or 0xC3. Its lowest two
        // bits go above the six of the second: 0xC3 0xA9 gives 0xC0 | 0x29 = 0xE9.
        if (is_long && (byte > 0xC3 || i + 1 == utf8.size()))
            throw std::invalid_argument("movies do not know all letters of \"" + std::string(utf8) + '"');
        letters += static_cast<char>(is_long ? (byte & 3) << 6 | (utf8[++i] & 0x3F) : byte);
    }
    return letters;
}

}  // namespace

MovieTags& MovieTags::tag(std::uint16_t code, const Bytes& body) {
    const std::size_t size = body.size();
    // The code lies above the six bits of the length. There 63 means that the real length follows
    // in four bytes, so a body of exactly 63 bytes takes the long form too. Code 1 without a body
    // gives 0x0040.
    bytes_.u16(static_cast<std::uint16_t>(code << 6 | std::min<std::size_t>(size, 63)));
    if (size >= 63) bytes_.u32(static_cast<std::uint32_t>(size));
    bytes_.append(body);
    return *this;
}

MovieTags& MovieTags::shape(std::uint16_t id, Colour fill, const std::vector<Outline>& outlines) {
    return shape(id, {{fill, outlines}});
}

MovieTags& MovieTags::shape(std::uint16_t id, const std::vector<ShapePart>& parts) {
    ByteBuilder fills, lines;
    std::uint8_t fill_count = 0, line_count = 0;
    OutlinePoint low{1e9, 1e9}, high{-1e9, -1e9};
    for (const auto& [paint, outlines] : parts) {
        const auto* line = std::get_if<PenLine>(&paint);
        (line ? lines : fills).append(std::visit([](const auto& any) { return style(any); }, paint));
        ++(line ? line_count : fill_count);
        // A line reaches half its width to either side of its points. Bending points are counted
        // like corners; a curve stays within its points, so the bounds may be larger than needed.
        const double around = line ? line->width / 2 : 0;
        for (const Outline& outline : outlines)
            for (const auto& [x, y, bends] : outline) {
                low = {std::min(low.x, x - around), std::min(low.y, y - around)};
                high = {std::max(high.x, x + around), std::max(high.y, y + around)};
            }
    }

    EdgeBuilder edges(20, fill_count, line_count);
    std::size_t fill = 0, line = 0;
    for (const auto& [paint, outlines] : parts) {
        const auto* pen = std::get_if<PenLine>(&paint);
        ++(pen ? line : fill);
        for (const Outline& outline : outlines)
            edges.outline(outline, pen ? 0 : fill, pen ? line : 0, !pen || pen->closes);
    }

    ByteBuilder body;
    body.u16(id).append(rectangle(twips(low.x), twips(high.x), twips(low.y), twips(high.y)));
    body.u8(fill_count).append(fills.bytes).u8(line_count).append(lines.bytes);
    return tag(32, body.append(edges.finish()).bytes);
}

MovieTags& MovieTags::text_field(std::uint16_t id, const TextField& field) {
    ByteBuilder body;
    body.u16(id).append(rectangle(0, twips(field.width), 0, twips(field.height)));
    const int has_text = 0x80, wraps = 0x40, many_lines = 0x20, read_only = 0x08, has_colour = 0x04, has_font = 0x01;
    const int has_layout = 0x20, no_selection = 0x10, outlines = 0x01;
    // The flags tell the reader which fields follow, in a fixed order, so a flag and its field
    // have to change together.
    body.u8(static_cast<std::uint8_t>(has_text | (field.wraps ? wraps | many_lines : 0) | read_only | has_colour |
                                      has_font));
    body.u8(has_layout | no_selection | outlines);
    body.u16(field.font).u16(static_cast<std::uint16_t>(twips(field.size))).append(field.colour);
    body.u8(field.align).u16(0).u16(0).u16(0).u16(0);  // no margins, no indent, no leading
    return tag(37, body.nul_text("").nul_text(movie_text(field.text)).bytes);
}

MovieTags& MovieTags::font(std::uint16_t id, std::string_view name, const OutlineFont& font) {
    // Letters have a finer grid than shapes: an advance of 0.5 becomes 10240.
    constexpr double em = 20480;
    const auto units = [](double length) { return static_cast<std::uint16_t>(std::lround(length * em)); };
    const int has_layout = font.has_layout ? 0x80 : 0, wide_offsets = 0x08, wide_codes = 0x04;
    ByteBuilder body;
    body.u16(id).u8(static_cast<std::uint8_t>(has_layout | wide_offsets | wide_codes)).u8(1);
    body.u8(static_cast<std::uint8_t>(name.size())).text(name).u16(static_cast<std::uint16_t>(font.glyphs.size()));

    ByteBuilder shapes;
    // Four bytes for each glyph, and four for the place of the letter codes behind the outlines.
    // With 2 glyphs the table takes 12 bytes, so the first glyph is at 12.
    const std::size_t table = 4 * (font.glyphs.size() + 1);  // places are counted from its beginning
    for (const OutlineFont::Glyph& glyph : font.glyphs) {
        body.u32(static_cast<std::uint32_t>(table + shapes.size()));
        // A new builder for each glyph lets it begin at a whole byte, which the table needs.
        EdgeBuilder edges(em, 1, 0);
        for (const Outline& outline : glyph.outlines) edges.outline(outline, 1, 0);
        shapes.append(edges.finish());
    }
    body.u32(static_cast<std::uint32_t>(table + shapes.size())).append(shapes.bytes);
    for (const OutlineFont::Glyph& glyph : font.glyphs) body.u16(glyph.letter);
    if (!font.has_layout) return tag(75, body.bytes);

    body.u16(units(font.ascent)).u16(units(font.descent)).u16(0);
    for (const OutlineFont::Glyph& glyph : font.glyphs) body.u16(units(glyph.advance));
    for (std::size_t i = 0; i < font.glyphs.size(); ++i) body.append(rectangle(0, 0, 0, 0));
    return tag(75, body.u16(0).bytes);  // no kerning
}

MovieTags& MovieTags::font(std::uint16_t id, std::string_view name) {
    return font(id, name, display_font());
}

MovieTags& MovieTags::sprite(std::uint16_t id, const MovieTags& timeline) {
    // The End tag goes into a copy, so the caller's timeline can still grow. Its last frame should
    // be closed by frame() before, as the number of frames comes from there.
    MovieTags closed = timeline;
    closed.tag(0, {});
    ByteBuilder body;
    body.bytes.reserve(4 + closed.bytes().size());
    return tag(39, body.u16(id).u16(timeline.frames()).append(closed.bytes()).bytes);
}

MovieTags& MovieTags::image(std::uint16_t id, std::uint16_t width, std::uint16_t height, std::string_view file) {
    ByteBuilder body;
    body.u16(id).u16(13).u16(width).u16(height);
    return tag(1001, body.u8(0).u8(static_cast<std::uint8_t>(file.size())).text(file).bytes);
}

MovieTags& MovieTags::place(const Placement& to) {
    // A character alone is put at an empty depth (0x02), with `replaces` it takes the place of
    // what is there (0x03), and without a character what is there is moved (0x01). The matrix is
    // written in each case, so a move sets place, turn and scale anew, even those left at their
    // defaults.
    const bool moves = !to.character || to.replaces, changes_colours = to.alpha || to.tint;
    const int flags = (to.masks_up_to ? 0x40 : 0) | (to.name.empty() ? 0 : 0x20) | (changes_colours ? 0x08 : 0) | 0x04 |
                      (to.character ? 0x02 : 0) | (moves ? 0x01 : 0);
    // Blends and effects need the longer tag 70 with its second byte of flags.
    const bool blends = to.blend != Placement::normal, is_long = blends || !to.effects.empty();
    ByteBuilder body;
    body.u8(static_cast<std::uint8_t>(flags));
    if (is_long) body.u8(static_cast<std::uint8_t>((blends ? 0x02 : 0) | (to.effects.empty() ? 0 : 0x01)));
    body.u16(to.depth);
    if (to.character) body.u16(*to.character);
    const auto& [a, b, c, d] = to.turn;
    body.append(matrix({a * to.scale, b * to.scale, c * to.scale, d * to.scale}, to.x, to.y));
    // Alpha and tint share one record; the one that is not given gets values that change nothing.
    if (changes_colours) body.append(colour_change(to.tint.value_or(Placement::Tint{}), to.alpha.value_or(1)));
    if (!to.name.empty()) body.nul_text(to.name);
    if (to.masks_up_to) body.u16(*to.masks_up_to);
    if (!to.effects.empty()) body.append(effects(to.effects));
    if (blends) body.u8(to.blend);
    return tag(is_long ? 70 : 26, body.bytes);
}

MovieTags& MovieTags::remove(std::uint16_t depth) {
    return tag(28, ByteBuilder().u16(depth).bytes);
}
MovieTags& MovieTags::label(std::string_view name) {
    return tag(43, ByteBuilder().nul_text(name).bytes);
}
MovieTags& MovieTags::run(std::string_view source) {
    return tag(12, script(source));
}
MovieTags& MovieTags::run_first(std::string_view source) {
    return tag(59, ByteBuilder().u16(0).append(script(source)).bytes);
}
MovieTags& MovieTags::frame() {
    // Counts first, then writes the tag; sprite() and movie() store this count.
    return ++frames_, tag(1, {});
}

MovieTags& MovieTags::import(std::string_view from, const Names& names) {
    ByteBuilder body;
    body.nul_text(from).u8(1).u8(0).u16(static_cast<std::uint16_t>(names.size()));
    for (const auto& [id, name] : names) body.u16(id).nul_text(name);
    return tag(71, body.bytes);
}
MovieTags& MovieTags::export_as(const Names& names) {
    ByteBuilder body;
    body.u16(static_cast<std::uint16_t>(names.size()));
    for (const auto& [id, name] : names) body.u16(id).nul_text(name);
    return tag(56, body.bytes);
}

Bytes movie(const Stage& stage, const MovieTags& tags) {
    ByteBuilder file;
    // The length at byte 4, behind three letters and the version, stays 0 until the rest is
    // written, since it counts the whole file, header and End tag included.
    file.text("GFX").u8(8).u32(0).append(rectangle(0, twips(stage.width), 0, twips(stage.height)));
    // Eight bits lie behind the point: 30 frames per second become 7680.
    file.u16(static_cast<std::uint16_t>(std::lround(stage.frames_per_second * 256))).u16(tags.frames());
    file.append(tags.bytes()).u16(0);  // ends with an End tag
    return file.patch_u32(4, static_cast<std::uint32_t>(file.size())).bytes;
}

}  // namespace demo
