#include "writers/movie.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <stdexcept>

#include "writers/script.hpp"

namespace demo {
namespace {

// Fields of any number of bits, the highest bit first.
class BitBuilder {
public:
    BitBuilder& bits(std::uint32_t value, int count) {
        for (int bit = count; bit-- > 0; ++used_) {
            if (used_ % 8 == 0) bytes_.push_back(0);
            bytes_.back() = static_cast<std::uint8_t>(bytes_.back() | ((value >> bit & 1) << (7 - used_ % 8)));
        }
        return *this;
    }
    BitBuilder& signed_bits(std::int32_t value, int count) { return bits(static_cast<std::uint32_t>(value), count); }
    const Bytes& bytes() const { return bytes_; }

private:
    Bytes bytes_;
    std::size_t used_ = 0;
};

int bits_for(std::initializer_list<std::int32_t> values) {
    int most = 0;
    for (const std::int32_t value : values)
        most = std::max(most,
                        static_cast<int>(std::bit_width(static_cast<std::uint32_t>(value < 0 ? ~value : value))) + 1);
    return most;
}

std::int32_t twips(double pixels) {
    return static_cast<std::int32_t>(std::lround(pixels * 20));
}

Bytes rectangle(std::int32_t left, std::int32_t right, std::int32_t top, std::int32_t bottom) {
    const int size = bits_for({left, right, top, bottom});
    BitBuilder out;
    out.bits(static_cast<std::uint32_t>(size), 5);
    for (const std::int32_t side : {left, right, top, bottom}) out.signed_bits(side, size);
    return out.bytes();
}

Bytes matrix(double scale, std::int32_t x, std::int32_t y) {
    BitBuilder out;
    out.bits(scale != 1, 1);
    if (scale != 1) {
        const auto fixed = static_cast<std::int32_t>(std::lround(scale * 65536));
        const int size = bits_for({fixed});
        out.bits(static_cast<std::uint32_t>(size), 5).signed_bits(fixed, size).signed_bits(fixed, size);
    }
    const int size = bits_for({x, y});
    return out.bits(0, 1).bits(static_cast<std::uint32_t>(size), 5).signed_bits(x, size).signed_bits(y, size).bytes();
}

using Point = std::array<std::int32_t, 2>;

// Closed outlines of straight edges, all with the first fill style on their right.
Bytes edges(const std::vector<std::vector<Point>>& outlines) {
    BitBuilder out;
    out.bits(1, 4).bits(0, 4);  // one bit for a fill style, none for lines
    for (const auto& outline : outlines) {
        const auto [x, y] = outline.front();
        const int size = bits_for({x, y});
        out.bits(0b000101, 6)
            .bits(static_cast<std::uint32_t>(size), 5)
            .signed_bits(x, size)
            .signed_bits(y, size)
            .bits(1, 1);
        for (std::size_t i = 0; i < outline.size(); ++i) {
            const Point from = outline[i], to = outline[(i + 1) % outline.size()];
            const std::int32_t dx = to[0] - from[0], dy = to[1] - from[1];
            const int width = std::max(bits_for({dx, dy}), 2);
            if (width > 17) throw std::length_error("an edge of a shape is longer than 3276 pixels");
            out.bits(0b11, 2)
                .bits(static_cast<std::uint32_t>(width - 2), 4)
                .bits(1, 1)
                .signed_bits(dx, width)
                .signed_bits(dy, width);
        }
    }
    return out.bits(0, 6).bytes();
}

// A letter is drawn with strokes through points of a grid 4 wide and 6 high: "062046" leads from (0, 6) over (2, 0) to
// (4, 6). Small letters are the capitals, smaller.
struct Letter {
    char letter;
    std::string_view strokes;
};
constexpr Letter letters[] = {
    {' ', ""},
    {'A', "062046 1434"},
    {'B', "06003041423303 3344453606"},
    {'C', "4130100105163645"},
    {'D', "06003041453606"},
    {'E', "40000646 0333"},
    {'F', "400006 0333"},
    {'G', "41301001051636454323"},
    {'H', "0006 4046 0343"},
    {'I', "1030 2026 1636"},
    {'J', "4045361605"},
    {'K', "0006 400346"},
    {'L', "000646"},
    {'M', "0600234046"},
    {'N', "06004640"},
    {'O', "103041453616050110"},
    {'P', "06003041423303"},
    {'Q', "103041453616050110 2446"},
    {'R', "06003041423303 2346"},
    {'S', "413010010213334445361605"},
    {'T', "0040 2026"},
    {'U', "000516364540"},
    {'V', "002640"},
    {'W', "0016233640"},
    {'X', "0046 4006"},
    {'Y', "002340 2326"},
    {'Z', "00400646"},
    {'0', "103041453616050110 0541"},
    {'1', "112026 1636"},
    {'2', "01103041420646"},
    {'3', "01103041423313 334445361605"},
    {'4', "36300444"},
    {'5', "400002324345361605"},
    {'6', "4130100105163645443303"},
    {'7', "004026"},
    {'8', "103041423313020110 3344453616050413"},
    {'9', "0516364541301001021343"},
    {'.', "2526"},
    {',', "2516"},
    {':', "2122 2526"},
    {'!', "2024 2526"},
    {'?', "011030414223 2526"},
    {'-', "1333"},
    {'+', "1333 2224"},
    {'/', "0640"},
    {'%', "0640 0001 4546"},
    {'(', "30212536"},
    {')', "10212516"},
    {'\'', "2021"},
    {'"', "1011 3031"},
    {'=', "1232 1434"},
    {'_', "0646"},
    {'<', "301336"},
    {'>', "103316"},
    {'#', "1016 3036 0242 0444"},
    {'*', "1232 2123"},
};
constexpr double em = 20480, ascent = 0.76 * em, descent = 0.2 * em, grid = 0.12 * em, half_stroke = 0.055 * em;

// Every stroke becomes a thin rectangle. They may overlap, since all turn the same way.
std::vector<std::vector<Point>> outlines_of(std::string_view strokes, double scale) {
    std::vector<std::vector<Point>> rectangles;
    const auto point = [&](std::size_t at) {
        return std::array{(strokes[at] - '0') * grid * scale, (strokes[at + 1] - '0' - 6) * grid * scale};
    };
    for (std::size_t at = 0; at + 4 <= strokes.size(); at += 2) {
        if (strokes[at + 2] == ' ') {
            ++at;
            continue;
        }
        const auto from = point(at), to = point(at + 2);
        const double dx = to[0] - from[0], dy = to[1] - from[1], length = std::hypot(dx, dy);
        const double ax = dx / length * half_stroke * scale, ay = dy / length * half_stroke * scale;
        const auto corner = [&](double x, double y) {
            return Point{static_cast<std::int32_t>(std::lround(x)), static_cast<std::int32_t>(std::lround(y))};
        };
        rectangles.push_back({corner(from[0] - ax - ay, from[1] - ay + ax),
                              corner(from[0] - ax + ay, from[1] - ay - ax), corner(to[0] + ax + ay, to[1] + ay - ax),
                              corner(to[0] + ax - ay, to[1] + ay + ax)});
    }
    return rectangles;
}

}  // namespace

MovieTags& MovieTags::tag(std::uint16_t code, const Bytes& body) {
    const std::size_t size = body.size();
    bytes_.u16(static_cast<std::uint16_t>(code << 6 | std::min<std::size_t>(size, 63)));
    if (size >= 63) bytes_.u32(static_cast<std::uint32_t>(size));
    bytes_.append(body);
    return *this;
}

MovieTags& MovieTags::shape(std::uint16_t id, Colour fill, const std::vector<Outline>& outlines) {
    std::vector<std::vector<Point>> points;
    Point low{INT32_MAX, INT32_MAX}, high{INT32_MIN, INT32_MIN};
    for (const Outline& outline : outlines) {
        points.emplace_back();
        for (const auto& [x, y] : outline) {
            const Point point{twips(x), twips(y)};
            for (int axis : {0, 1})
                low[axis] = std::min(low[axis], point[axis]), high[axis] = std::max(high[axis], point[axis]);
            points.back().push_back(point);
        }
    }
    ByteBuilder body;
    body.u16(id).append(rectangle(low[0], high[0], low[1], high[1]));
    body.u8(1).u8(0x00).append(fill).u8(0);  // one plain fill style, no line styles
    return tag(32, body.append(edges(points)).bytes);
}

MovieTags& MovieTags::text_field(std::uint16_t id, const TextField& field) {
    ByteBuilder body;
    body.u16(id).append(rectangle(0, twips(field.width), 0, twips(field.height)));
    const int has_text = 0x80, wraps = 0x40, many_lines = 0x20, read_only = 0x08, has_colour = 0x04, has_font = 0x01;
    const int has_layout = 0x20, no_selection = 0x10, outlines = 0x01;
    body.u8(static_cast<std::uint8_t>(has_text | (field.wraps ? wraps | many_lines : 0) | read_only | has_colour |
                                      has_font));
    body.u8(has_layout | no_selection | outlines);
    body.u16(field.font).u16(static_cast<std::uint16_t>(twips(field.size))).append(field.colour);
    body.u8(field.align).u16(0).u16(0).u16(0).u16(0);  // no margins, no indent, no leading
    return tag(37, body.nul_text("").nul_text(field.text).bytes);
}

MovieTags& MovieTags::font(std::uint16_t id, std::string_view name) {
    struct Glyph {
        char letter;
        Bytes edges;
        double advance;
    };
    std::vector<Glyph> glyphs;
    const auto add = [&](char letter, std::string_view strokes, double scale) {
        glyphs.push_back({letter, edges(outlines_of(strokes, scale)), 5.5 * grid * scale});
    };
    for (const auto& [letter, strokes] : letters) {
        add(letter, strokes, 1);
        if (letter >= 'A' && letter <= 'Z') add(static_cast<char>(letter + 'a' - 'A'), strokes, 0.8);
    }
    std::ranges::sort(glyphs, {}, &Glyph::letter);

    const int has_layout = 0x80, wide_offsets = 0x08, wide_codes = 0x04;
    ByteBuilder body;
    body.u16(id).u8(has_layout | wide_offsets | wide_codes).u8(1).u8(static_cast<std::uint8_t>(name.size())).text(name);
    body.u16(static_cast<std::uint16_t>(glyphs.size()));
    std::size_t offset = 4 * (glyphs.size() + 1);  // counted from the first of the offsets
    for (const Glyph& glyph : glyphs) body.u32(static_cast<std::uint32_t>(offset)), offset += glyph.edges.size();
    body.u32(static_cast<std::uint32_t>(offset));
    for (const Glyph& glyph : glyphs) body.append(glyph.edges);
    for (const Glyph& glyph : glyphs) body.u16(static_cast<std::uint8_t>(glyph.letter));
    body.u16(static_cast<std::uint16_t>(ascent)).u16(static_cast<std::uint16_t>(descent)).u16(0);
    for (const Glyph& glyph : glyphs) body.u16(static_cast<std::uint16_t>(glyph.advance));
    for (std::size_t i = 0; i < glyphs.size(); ++i) body.append(rectangle(0, 0, 0, 0));
    return tag(75, body.u16(0).bytes);  // no kerning
}

MovieTags& MovieTags::sprite(std::uint16_t id, const MovieTags& timeline) {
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
    const bool moves = !to.character || to.replaces;
    const int flags = (to.masks_up_to ? 0x40 : 0) | (to.name.empty() ? 0 : 0x20) | (to.alpha ? 0x08 : 0) | 0x04 |
                      (to.character ? 0x02 : 0) | (moves ? 0x01 : 0);
    ByteBuilder body;
    body.u8(static_cast<std::uint8_t>(flags)).u16(to.depth);
    if (to.character) body.u16(*to.character);
    body.append(matrix(to.scale, twips(to.x), twips(to.y)));
    if (to.alpha) {
        const auto alpha = static_cast<std::int32_t>(std::lround(*to.alpha * 256));
        body.append(BitBuilder()
                        .bits(0b01, 2)
                        .bits(10, 4)
                        .bits(256, 10)
                        .bits(256, 10)
                        .bits(256, 10)
                        .signed_bits(alpha, 10)
                        .bytes());
    }
    if (!to.name.empty()) body.nul_text(to.name);
    if (to.masks_up_to) body.u16(*to.masks_up_to);
    return tag(26, body.bytes);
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
    file.text("GFX").u8(8).u32(0).append(rectangle(0, twips(stage.width), 0, twips(stage.height)));
    file.u16(static_cast<std::uint16_t>(std::lround(stage.frames_per_second * 256))).u16(tags.frames());
    file.append(tags.bytes()).u16(0);  // ends with an End tag
    return file.patch_u32(4, static_cast<std::uint32_t>(file.size())).bytes;
}

}  // namespace demo
