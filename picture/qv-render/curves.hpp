#pragma once

#include <vector>

// The curves of post-processing, as the processor computes them. The shaders have the same.
namespace qv_render::curves {

// The heights of a bell curve at the whole numbers from `first` to `last`, 1 in its middle. Sigma 0 gives 1 everywhere.
std::vector<float> gaussian_weights(float sigma, int first, int last);

// A colour channel of a pixel whose luminance is L comes out as x·A·g / (g + D) / L, with g = L^E.
float tone_curve(float x, float scale, float luminance, float power, float shoulder);

// From linear light to what a screen expects; both from 0 to 1.
float encode_srgb(float linear);

}  // namespace qv_render::curves
