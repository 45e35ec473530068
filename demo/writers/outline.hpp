#pragma once

#include <string>
#include <vector>

// Flat outlines, as movies and their fonts are drawn with.
namespace demo {

// A corner of an outline. One that bends is not touched: the outline runs towards it and turns away in a curve. Between
// two that bend it passes through their middle.
struct OutlinePoint {
    double x = 0, y = 0;  // y grows downwards
    bool bends = false;
};
using Outline = std::vector<OutlinePoint>;  // closed by itself

// Letters as outlines. Lengths are parts of the text's size.
struct OutlineFont {
    struct Glyph {
        char16_t letter;
        double advance;                 // to the next letter
        std::vector<Outline> outlines;  // turning the same way where they overlap; the other way round is a hole
    };

    double ascent = 0.8, descent = 0.2;  // room above and below the line that letters stand on
    std::vector<Glyph> glyphs;
    bool has_layout = true;  // without it the font tells neither advances nor the room
};

}  // namespace demo
