#pragma once

#include <span>

#include "qv-gfx-formats/tags.hpp"
#include "qv-hud/raster.hpp"

// Drop shadows, blurs and glows. Other filters, and bodies of the wrong length, change nothing.
namespace qv_hud::filter {

// How far around its content a filtered node may reach, in the movie's pixels. Times the node's scale it is the border
// that the canvas below needs.
float margin(std::span<const qv_gfx_formats::Filter> filters);

// Filters what was drawn on a canvas, one filter after the other. `scale` is that of the node's transform. The result
// depends on nothing else, so a node that does not change can keep its canvas.
void apply(Canvas& canvas, std::span<const qv_gfx_formats::Filter> filters, float scale);

}  // namespace qv_hud::filter
