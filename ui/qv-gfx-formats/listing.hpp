#pragma once

#include <string>

#include "qv-gfx-formats/file.hpp"

namespace qv_gfx_formats::listing {

// A movie as text, to see what is in it: a line for each tag, one for each action of its scripts below it, and the tags
// of sprites further in.
std::string text(const GfxFile& file);

// "Push \"lap\" 3 c2": an action and what it carries.
std::string text(const Action& action);

}  // namespace qv_gfx_formats::listing
