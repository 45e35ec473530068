/*
 * Turns short texts of pen strokes into the filled outlines of a whole font. display_font() has
 * each drawing parsed by strokes_of() and widened by side() into outlines, then builds accented
 * letters from plain ones already made, and at last lets finished() centre, lean and scale them.
 * Until that last step coordinates are twentieths of the text's size with y up; after it they are
 * fractions of the size with y down. Drawings are checked only as they are parsed, so a misspelt
 * number throws at the call.
 */
#include "writers/display_font.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>
#include <stdexcept>
#include <string_view>

namespace demo {
namespace {

// Letters are drawn with a broad pen, by points x,y of a grid: x to the right, y up, capitals 6 high, small letters 4.
// "|" lifts the pen. A stroke that begins with "~" is round at its corners, but for those with "!"; "o" at its end
// leads back to where it began; "thin" takes a narrower pen.
struct Drawn {
    char16_t letter;
    std::string_view strokes;
};
// Strokes over the middle of a letter, counted from its upper edge, or below it, counted from the line that it stands
// on.
struct Accent {
    std::string_view strokes;
    std::u16string_view letters, plain;  // one for one
    bool is_below = false;
};
// Where a drawing stands from left to right does not matter, as finished() moves each letter into
// its room: T may begin at -0.2. The dot of the i must stay its last stroke, for with_accent()
// takes off the last one.
constexpr Drawn letters[] = {
    {u'A', "~ 0,0 0,6 4,6 4,0 | 0,2.4 4,2.4"},
    {u'B', "~ 0,0! 0,6! 3.7,6 3.7,3.2! | ~ 0,3.2! 4,3.2 4,0 0,0! o"},
    {u'C', "~ 4,4.6! 4,6 0,6 0,0 4,0 4,1.4!"},
    {u'D', "~ 0,0! 0,6! 4,6 4,0 o"},
    {u'E', "3.6,6 0,6 0,0 3.6,0 | 0,3.1 3.2,3.1"},
    {u'F', "3.6,6 0,6 0,0 | 0,3 3.2,3"},
    {u'G', "~ 4,4.6! 4,6 0,6 0,0 4,0 4,3! 2.2,3!"},
    {u'H', "0,0 0,6 | 4,0 4,6 | 0,3.1 4,3.1"},
    {u'I', "0,0 0,6"},
    {u'J', "~ 0,1.6! 0,0 3.6,0 3.6,6!"},
    {u'K', "0,0 0,6 | 3.6,6 0.4,3 3.7,0"},
    {u'L', "0,6 0,0 3.4,0"},
    {u'M', "0,0 0,6 | 5.2,0 5.2,6 | 0.5,5.7 2.6,2.1 4.7,5.7"},
    {u'N', "0,0 0,6 | 4,0 4,6 | 0.5,6 3.5,0"},
    {u'O', "~ 0,0 0,6 4,6 4,0 o"},
    {u'P', "~ 0,0! 0,6! 4,6 4,2.6 0,2.6!"},
    {u'Q', "~ 0,0 0,6 4,6 4,0 o | 2.4,1.6 4.4,-0.8"},
    {u'R', "~ 0,0! 0,6! 4,6 4,2.8 0,2.8! | 2.2,2.8 3.8,0"},
    {u'S', "~ 3.9,4.7! 3.9,6 0,6 0,3.1 4,3.1 4,0 0,0 0,1.3!"},
    {u'T', "-0.2,6 4,6 | 1.9,6 1.9,0"},
    {u'U', "~ 0,6! 0,0 4,0 4,6!"},
    {u'V', "0,6 2,0 | 4,6 2,0"},
    {u'W', "0,6 1.4,0 | 1.4,0 3,4.6 4.6,0 | 6,6 4.6,0"},
    {u'X', "0.2,0 3.8,6 | 0.2,6 3.8,0"},
    {u'Y', "0,6 2,2.8 4,6 | 2,2.8 2,0"},
    {u'Z', "-0.1,6 4.2,6 | -0.2,0 4.2,0 | 3.8,5.9 0.2,0.1"},
    {u'0', "~ 0,0 0,6 4,6 4,0 o"},
    {u'1', "0.2,4.9 1.9,6 1.9,0"},
    {u'2', "~ 0,4.6! 0,6 4,6 4,3.1 0,3.1 0,0! 4,0!"},
    {u'3', "~ 0,4.8! 0,6 4,6 4,3.1! 1.2,3.1! | ~ 4,3.1! 4,0 0,0 0,1.2!"},
    {u'4', "2.6,6 0.3,1.6 | -0.5,1.6 4.6,1.6 | 3.1,3.6 3.1,0"},
    {u'5', "~ 3.8,6! 0,6! 0,3.5! 4,3.5 4,0 0,0 0,1.2!"},
    {u'6', "~ 3.8,4.9! 3.8,6 0,6 0,0 4,0 4,3.4 0,3.4!"},
    {u'7', "-0.2,6 4.3,6 | 3.9,5.9 1.7,0"},
    {u'8', "~ 0.5,3.3 0.5,6 3.5,6 3.5,3.3 o | ~ 0,0 0,3.3 4,3.3 4,0 o"},
    {u'9', "~ 0.2,1.1! 0.2,0 4,0 4,6 0,6 0,2.6 4,2.6!"},
    {u'a', "~ 0.3,4! 3.4,4 3.4,0! | ~ 3.4,2.2! 0,2.2 0,0 3.4,0!"},
    {u'b', "0,6 0,0 | ~ 0,4! 3.5,4 3.5,0 0,0!"},
    {u'c', "~ 3.4,2.9! 3.4,4 0,4 0,0 3.4,0 3.4,1.1!"},
    {u'd', "3.5,6 3.5,0 | ~ 3.5,4! 0,4 0,0 3.5,0!"},
    {u'e', "~ 0,2! 3.5,2! 3.5,4 0,4 0,0 3.4,0!"},
    {u'f', "~ 2.4,6! 0.9,6 0.9,0! | -0.3,4 2.3,4"},
    {u'g', "~ 3.5,4! 0,4 0,0.2 3.5,0.2! | ~ 3.5,4! 3.5,-1.7 0.2,-1.7!"},
    {u'h', "0,6 0,0 | ~ 0,4! 3.5,4 3.5,0!"},
    {u'i', "0,4 0,0 | 0,5.5 0,6.8"},
    {u'j', "~ 0.7,4! 0.7,-1.7 -0.6,-1.7! | 0.7,5.5 0.7,6.8"},
    {u'k', "0,6 0,0 | 2.9,4 0.4,2 3,0"},
    {u'l', "0,6 0,0"},
    {u'm', "0,4 0,0 | ~ 0,4! 5.6,4 5.6,0! | 2.8,4 2.8,0"},
    {u'n', "0,4 0,0 | ~ 0,4! 3.5,4 3.5,0!"},
    {u'o', "~ 0,0 0,4 3.5,4 3.5,0 o"},
    {u'p', "0,4 0,-2.3 | ~ 0,4! 3.5,4 3.5,0 0,0!"},
    {u'q', "3.5,4 3.5,-2.3 | ~ 3.5,4! 0,4 0,0 3.5,0!"},
    {u'r', "0,4 0,0 | ~ 0,4! 2.4,4 2.4,3!"},
    {u's', "~ 3.2,4! 0,4 0,2 3.3,2 3.3,0 0,0!"},
    {u't', "~ 0.9,5.4! 0.9,0 2.5,0! | -0.3,4 2.4,4"},
    {u'u', "~ 0,4! 0,0 3.5,0! | 3.5,4 3.5,0"},
    {u'v', "0,4 1.7,0 | 3.4,4 1.7,0"},
    {u'w', "0,4 1.2,0 | 1.2,0 2.6,3 4,0 | 5.2,4 4,0"},
    {u'x', "0,0 3.4,4 | 0,4 3.4,0"},
    {u'y', "~ 0,4! 0,0.2 3.5,0.2! | ~ 3.5,4! 3.5,-1.7 0.2,-1.7!"},
    {u'z', "0,4 3.4,4 | -0.1,0 3.5,0 | 3.1,3.9 0.3,0.1"},
    {u'ß', "~ 0,0! 0,6 3,6 3,3.6! | ~ 1.4,3.6! 3.6,3.6 3.6,0 1.4,0!"},
    {u'æ', "~ 0.3,4! 3,4 3,0! | ~ 3,2.2! 0,2.2 0,0 3,0! | ~ 3,2! 6,2! 6,4 3,4! | 3,0 5.9,0"},
    {u'œ', "~ 0,0 0,4 3.2,4 3.2,0 o | ~ 3.2,2! 6.3,2! 6.3,4 3.2,4! | 3.2,0 6.2,0"},
    {u'Œ', "~ 0,0 0,6 3.4,6 3.4,0 o | 3.4,6 6.6,6 | 3.4,3.1 6.2,3.1 | 3.4,0 6.6,0"},
    {u'.', "0,-0.65 0,0.7"},
    {u',', "0,0.7 0,-0.65 -0.5,-1.6"},
    {u':', "0,-0.65 0,0.7 | 0,2.7 0,4.05"},
    {u';', "0,0.7 0,-0.65 -0.5,-1.6 | 0,2.7 0,4.05"},
    {u'!', "0,6 0,1.9 | 0,-0.65 0,0.7"},
    {u'?', "~ 0,4.8! 0,6 3.6,6 3.6,3.2 1.7,3.2 1.7,1.9! | 1.7,-0.65 1.7,0.7"},
    {u'\'', "0,6 0,4.6"},
    {u'"', "0,6 0,4.6 | 2.3,6 2.3,4.6"},
    {u'-', "0,2.9 2.8,2.9"},
    {u'+', "0,2.9 4,2.9 | 2,1.2 2,4.6"},
    {u'=', "0,2 3.2,2 | 0,4 3.2,4"},
    {u'/', "0,-0.6 2.6,6.6"},
    {u'%', "thin ~ 0,3.8 0,6.3 2,6.3 2,3.8 o | thin ~ 4,-0.3 4,2.2 6,2.2 6,-0.3 o | thin 1,-0.6 5,6.6"},
    {u'(', "~ 1.1,6.8! 0,6 0,0 1.1,-0.8!"},
    {u')', "~ 0,6.8! 1.1,6 1.1,0 0,-0.8!"},
    {u'&', "~ 4.2,0! 0.7,4 0.7,6 3,6 3,4 0,2.4 0,0 3,0 4.2,2.4!"},
    {u'_', "0,-0.9 4,-0.9"},
    {u'*', "thin 0.2,4.2 2.4,5.8 | thin 0.2,5.8 2.4,4.2 | thin 1.3,6.5 1.3,3.5"},
    {u'#', "thin 1,-0.4 1.6,6.4 | thin 3.4,-0.4 4,6.4 | thin 0,2 4.8,2 | thin 0.2,4 5,4"},
    {u'«', "thin 1.6,4 0,2 1.6,0 | thin 3.9,4 2.3,2 3.9,0"},
    {u'»', "thin 0,4 1.6,2 0,0 | thin 2.3,4 3.9,2 2.3,0"},
    {u'¿', "~ 3.6,0! 3.6,-1.6 0,-1.6 0,1 1.9,1 1.9,2.3! | 1.9,3.5 1.9,4.8"},
    {u'¡', "0,4.7 0,3.4 | 0,2.2 0,-2.2"},
    {u'°', "thin ~ 0,4.3 0,6.2 1.9,6.2 1.9,4.3 o"},
    {u'º', "thin ~ 0,4 0,6.2 1.7,6.2 1.7,4 o"},
};
// x counts from the middle of the plain letter, hence the negative numbers. An acute that runs
// from 1 to 2.6 stands at 7 to 8.6 on a capital and at 5 to 6.6 on a small letter.
constexpr Accent accents[] = {
    {"thin -0.5,1 0.8,2.6", u"ÁáÉéÍíÓóÚú", u"AaEeIiOoUu"},
    {"thin 0.5,1 -0.8,2.6", u"ÀàÈèÌìÒòÙù", u"AaEeIiOoUu"},
    {"thin -1.3,1 0,2.5 | thin 1.3,1 0,2.5", u"ÂâÊêÎîÔôÛû", u"AaEeIiOoUu"},
    {"thin -1.1,1.2 -1.1,2.3 | thin 1.1,1.2 1.1,2.3", u"ÄäËëÏïÖöÜü", u"AaEeIiOoUu"},
    {"thin -1.5,1.2 -0.6,2 0.6,1.3 1.5,2.1", u"ÑñÃãÕõ", u"NnAaOo"},
    {"thin ~ -0.8,1 -0.8,2.7 0.8,2.7 0.8,1 o", u"Åå", u"Aa"},
    {"thin 0.3,-0.4 -0.4,-2.2", u"Çç", u"Cc", true},
};

// Lengths are twentieths of the text's size.
constexpr double across = 1.62, up = 1.9;  // a step of the grid
constexpr double pen_width = 2.5, thin_width = 1.6;
// At a right angle the broad pen's outer edge bends over 2.9 + 1.25 = 4.15 and its inner one over
// 2.9 - 1.25 = 1.65. A radius under 1.25 would fold the inner edge back.
constexpr double corner_radius = 2.9;  // along the middle of the stroke
constexpr double gap = 1.7;            // between letters
constexpr double space = 5.2;
constexpr double lean = 0.18;  // to the right, for each step up

struct Stroke {
    struct Point {
        double x, y;
        bool is_round;
    };
    std::vector<Point> points;
    bool is_closed = false;
    double width = pen_width;
};

// The word must be a number to its last character: "3.7x" throws rather than being read as 3.7.
double number(std::string_view text) {
    double value = 0;
    if (const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
        error != std::errc{} || end != text.end())
        throw std::invalid_argument("a letter of the font is drawn to \"" + std::string(text) + '"');
    return value;
}

// What "~", "thin" and "o" set holds for the current stroke only; "|" starts the next one open,
// with the broad pen and sharp corners.
std::vector<Stroke> strokes_of(std::string_view text) {
    std::vector<Stroke> strokes(1);
    bool is_round = false;
    for (std::size_t at = 0; at < text.size();) {
        // After the last word find() gives npos, which min() turns into the end of the text. The
        // next place then lies past it and the loop stops.
        const std::size_t end = std::min(text.find(' ', at), text.size());
        std::string_view word = text.substr(at, end - at);
        at = end + 1;
        if (word == "|") {
            strokes.emplace_back(), is_round = false;
        } else if (word == "~") {
            is_round = true;
        } else if (word == "o") {
            strokes.back().is_closed = true;
        } else if (word == "thin") {
            strokes.back().width = thin_width;
        } else {
            const bool is_sharp = word.ends_with('!');
            if (is_sharp) word.remove_suffix(1);
            const std::size_t comma = word.find(',');
            strokes.back().points.push_back(
                {number(word.substr(0, comma)) * across, number(word.substr(comma + 1)) * up, is_round && !is_sharp});
        }
    }
    return strokes;
}

// Whether a stroke that ends here, in this direction, stands on one of the lines between which letters are drawn.
bool stands_on_line(double y, double right, double upwards) {
    // Flatter strokes, such as the foot of an L, end where they are drawn. The heights can be
    // compared exactly, because strokes_of() makes them by the same multiplication with up.
    const bool is_steep = std::abs(upwards) > std::abs(right) / 2;
    return is_steep && (y == 0 || y == 4 * up || y == 6 * up);
}

// One side of a stroke, `distance` to the left of the way that the pen takes.
Outline side(const Stroke& stroke, double distance) {
    struct Way {
        double x, y, length;
    };
    const auto& points = stroke.points;
    const std::size_t count = points.size();
    // Directions have length one. Two equal points in a row would divide by zero, so a drawing
    // must not repeat a point.
    const auto way = [&](std::size_t from, std::size_t to) {
        const double x = points[to].x - points[from].x, y = points[to].y - points[from].y, length = std::hypot(x, y);
        return Way{x / length, y / length, length};
    };
    Outline side;
    for (std::size_t i = 0; i < count; ++i) {
        const auto& [x, y, is_round] = points[i];
        const bool begins = !stroke.is_closed && i == 0, ends = !stroke.is_closed && i + 1 == count;
        // An end has only one neighbour, so one direction serves as both in and out, and the edge
        // is cut straight across. A closed stroke has no ends and wraps round.
        const Way out = ends ? way(i - 1, i) : way(i, (i + 1) % count);
        const Way in = begins ? out : way((i + count - 1) % count, i);

        if ((begins || ends) && stands_on_line(y, out.x, out.y)) {
            // Cut level, and half a pen further out, as far as strokes along the line reach.
            const double outwards = begins ? -1 : 1, beyond = stroke.width / 2 / std::abs(out.y);
            // For an I, out is (0, 1) and beyond is 1.25: its left side begins at (-1.25, -1.25)
            // and ends at (-1.25, 12.65). stands_on_line() lets no flat stroke through, so out.y
            // is never zero here.
            side.push_back({x + outwards * beyond * out.x - distance / out.y, y + outwards * beyond * out.y});
            continue;
        }

        // Both sides' edges meet along the sum of their normals. Pointed corners are cut short.
        const double nx = -in.y - out.y, ny = in.x + out.x, square = nx * nx + ny * ny;
        // Straight on, square is 4 and reach half the distance, so the corner lies exactly the
        // distance away. At a right angle square is 2 and it lies 1.41 distances out. The second
        // term stops it at 1.6 distances.
        const double reach = distance * std::min(2 / square, 1.6 / std::sqrt(square));
        const OutlinePoint corner{x + nx * reach, y + ny * reach};
        if (!is_round || begins || ends) {
            side.push_back(corner);
            continue;
        }
        // At most half of each neighbouring piece, or the curves of two corners would overlap:
        // across the small o, 3.5 * 1.62 / 2 = 2.835 is less than 2.9.
        const double radius = std::min({corner_radius, in.length / 2, out.length / 2});
        // The edge leaves the straight at the first of these three points and is back on it at the
        // third; the flagged corner between them gives the bend.
        side.push_back({x - in.x * radius - in.y * distance, y - in.y * radius + in.x * distance});
        side.push_back({corner.x, corner.y, true});
        side.push_back({x + out.x * radius - out.y * distance, y + out.y * radius + out.x * distance});
    }
    return side;
}

// All strokes turn the same way, so they may overlap; closed ones leave a hole.
std::vector<Outline> outlines_of(std::string_view text) {
    std::vector<Outline> outlines;
    for (const Stroke& stroke : strokes_of(text)) {
        // Along the left side and back along the right makes one clockwise outline, seen with y
        // up. Of a closed stroke the outer edge ends up clockwise and the inner one against it,
        // whichever way round it was drawn.
        outlines.push_back(side(stroke, stroke.width / 2));
        Outline back = side(stroke, -stroke.width / 2);
        std::ranges::reverse(back);
        if (stroke.is_closed)
            outlines.push_back(back);
        else
            outlines.back().insert(outlines.back().end(), back.begin(), back.end());
    }
    return outlines;
}

struct Extent {
    // Inside out, so that the first point sets both ends.
    double low = 1e9, high = -1e9;
};
Extent extent_of(const std::vector<Outline>& outlines) {
    Extent extent;
    for (const Outline& outline : outlines)
        for (const OutlinePoint& point : outline)
            extent = {std::min(extent.low, point.x), std::max(extent.high, point.x)};
    return extent;
}

// The outlines come as a copy, for the plain letter is still needed by other accents and for
// itself.
std::vector<Outline> with_accent(char16_t letter, std::vector<Outline> outlines, const Accent& accent) {
    const auto [low, high] = extent_of(outlines);
    // The dot is an open stroke and so a single outline, which one pop_back() removes whole.
    if (letter == u'i') outlines.pop_back();  // its dot
    // Enough for the plain letters of the accents, which all lie in A to Z or a to z.
    const bool is_capital = letter < u'a';
    const double x = (low + high) / 2, y = accent.is_below ? 0 : up * (is_capital ? 6 : 4);
    for (Outline stroke : outlines_of(accent.strokes)) {
        for (OutlinePoint& point : stroke) point.x += x, point.y += y;
        outlines.push_back(stroke);
    }
    return outlines;
}

// In the middle of its room, standing on the line, and leaning.
OutlineFont::Glyph finished(char16_t letter, std::vector<Outline> outlines, double digit_width) {
    const auto [low, high] = extent_of(outlines);
    // Digits all take the room of the widest, and a narrow 1 stands in the middle of it.
    const double width = letter >= u'0' && letter <= u'9' ? digit_width : high - low;
    const double shift = gap / 2 + width / 2 - (low + high) / 2;
    for (Outline& outline : outlines)
        for (OutlinePoint& point : outline) {
            const double height = point.y + pen_width / 2;
            point.x = (point.x + shift + lean * height) / 20;
            point.y = -height / 20;
        }
    return {letter, (width + gap) / 20, outlines};
}

}  // namespace

OutlineFont display_font() {
    std::map<char16_t, std::vector<Outline>> drawn;
    for (const auto& [letter, strokes] : letters) drawn[letter] = outlines_of(strokes);
    // The plain letters must all be drawn by now; at() throws for one that is not.
    for (const Accent& accent : accents)
        for (std::size_t i = 0; i < accent.letters.size(); ++i)
            drawn[accent.letters[i]] = with_accent(accent.plain[i], drawn.at(accent.plain[i]), accent);

    // Measured over all ten before the first digit is finished.
    double digit_width = 0;
    for (char16_t digit = u'0'; digit <= u'9'; ++digit) {
        const auto [low, high] = extent_of(drawn.at(digit));
        digit_width = std::max(digit_width, high - low);
    }
    // A space has no outlines to measure, so its width is given by hand. The map is sorted, so the
    // glyphs after it follow in the order of their codes.
    OutlineFont font{.ascent = 0.76, .descent = 0.215, .glyphs = {{u' ', space / 20, {}}}};
    for (const auto& [letter, outlines] : drawn) font.glyphs.push_back(finished(letter, outlines, digit_width));
    return font;
}

}  // namespace demo
