/*
 * Reads the small records that other parts of a movie are built of. Each takes its fields from the
 * shared Reader one after the other, so the order of the calls is the order in the file. Failures
 * are kept by the Reader and not reported here.
 */
#include "qv-gfx-formats/types.hpp"

namespace qv_gfx_formats {
namespace {

// Two numbers of 16 whole and 16 fractional bits, after their width.
std::array<float, 2> fixed_pair(Reader& in) {
    // One width holds for both numbers; at 0 they take no bits and are 0.
    const int width = static_cast<int>(in.bits(5));
    const float first = static_cast<float>(in.sbits(width)) / 65536;
    return {first, static_cast<float>(in.sbits(width)) / 65536};
}

std::array<std::int32_t, 4> channels(Reader& in, int width, bool with_alpha, std::int32_t alpha) {
    std::array<std::int32_t, 4> terms{0, 0, 0, alpha};
    for (std::size_t i = 0; i < (with_alpha ? 4 : 3); ++i) terms[i] = in.sbits(width);
    return terms;
}

}  // namespace

Rgba Rgba::read(Reader& in, bool with_alpha) {
    // Braces evaluate from left to right, which keeps red, green and blue in order.
    Rgba colour{in.u8(), in.u8(), in.u8(), 255};
    if (with_alpha) colour.a = in.u8();
    return colour;
}

Rect Rect::read(Reader& in) {
    const int width = static_cast<int>(in.bits(5));
    const Rect rect{in.sbits(width), in.sbits(width), in.sbits(width), in.sbits(width)};
    in.align();
    return rect;
}

Matrix Matrix::read(Reader& in) {
    Matrix matrix;
    if (in.flag()) matrix.scale = fixed_pair(in);
    if (in.flag()) matrix.rotate = fixed_pair(in);
    const int width = static_cast<int>(in.bits(5));
    matrix.translate_x = in.sbits(width);
    matrix.translate_y = in.sbits(width);
    in.align();
    return matrix;
}

ColorTransform ColorTransform::read(Reader& in, bool with_alpha) {
    const bool has_add = in.flag();
    const bool has_mult = in.flag();
    const int width = static_cast<int>(in.bits(4));
    ColorTransform transform;
    // The flag for add comes first, but the factors come before the terms to add.
    if (has_mult) transform.mult = channels(in, width, with_alpha, 256);
    if (has_add) transform.add = channels(in, width, with_alpha, 0);
    in.align();
    return transform;
}

}  // namespace qv_gfx_formats
