#pragma once

#include "writers/outline.hpp"

namespace demo {

// The demo game's own font: broad, leaning letters for speeds and places, with the accents of Western Europe. All
// digits have one width, so that running times stand still.
OutlineFont display_font();

}  // namespace demo
