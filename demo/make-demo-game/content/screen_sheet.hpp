#pragma once

#include <string>
#include <vector>

#include "make-demo-game/game.hpp"
#include "writers/movie_sheet.hpp"

// How the HUD and the menus look: white figures on dark glass that fades out to one side, small labels in grey, and one
// accent, the cyan of the engine's own lists. Everything leans to the right, as the font does.
namespace demo {

namespace look {

inline constexpr Colour white{255, 255, 255, 255}, grey{166, 172, 184, 255}, dark{10, 14, 24, 255};
inline constexpr Colour cyan{89, 242, 255, 255}, amber{255, 190, 46, 255}, red{255, 72, 58, 255};
inline constexpr Colour glass{6, 9, 18, 205};

inline constexpr double lean = 0.18;  // to the right, for each pixel up

constexpr Colour with_alpha(Colour colour, double alpha) {
    colour[3] = static_cast<std::uint8_t>(alpha * 255);
    return colour;
}
constexpr Colour faded(const Colour& colour) {
    return with_alpha(colour, 0);
}

// Keeps figures readable over white lines on the road.
inline const Placement dark_edge{.effects = {{.radius = 5, .colour = {0, 0, 0, 200}}}};

}  // namespace look

// A movie sheet that knows the font and the forms of the demo's screens.
class ScreenSheet : public MovieSheet {
public:
    ScreenSheet();

    // A leaning box: in one colour, or from one on the left to another on the right. (x, y) is the upper left corner of
    // the upright box around it.
    Thing bar(double width, double height, const Colour& colour, double lean = look::lean);
    Thing bar(double width, double height, const Colour& left, const Colour& right, double lean = look::lean);

    // One that fades out to both sides. x is its middle.
    Thing band(double width, double height, const Colour& colour, double lean = look::lean);

    Thing chevron(double height, const Colour& colour);  // points to the right

    // The pattern of the finish flag, two rows high, which fades out to both sides when it is 64 fields wide. x is its
    // middle.
    Thing chequers(int fields, double field_size);

    // A line of text in a field of this width.
    Thing line(double width, double size, const Colour& colour, TextField::Align align = TextField::left,
               const std::string& text = "");
};

// What the engine calls and the demo has nothing to show for: functions that do nothing.
std::string without_effect(const std::vector<std::string>& names);

// What the movies above ask for by name: the picture of the finish flag, and the movie with the font.
textures::Texture chequers_texture();
Bytes font_library();

void add_movie(Game& game, const std::string& path, Bytes movie);  // to the archive that is always open

}  // namespace demo
