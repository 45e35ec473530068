#pragma once

#include <array>
#include <cstdint>

#include "qv-gfx-formats/bink_bundles.hpp"
#include "qv-gfx-formats/bink_quantisers.hpp"

// The blocks that a video's pictures are made of.
namespace qv_gfx_formats::bink_video {

enum class BlockType : std::uint8_t {
    skip,     // as in the last picture
    scaled,   // an area of 16 x 16 in half resolution
    motion,   // from another place of the last picture
    run,      // runs of colours along a path through the block
    residue,  // moved, with small differences to single pixels
    intra,    // cosines
    fill,     // one colour
    inter,    // moved, with cosines added
    pattern,  // two colours
    raw,      // every pixel by itself
};

using Block = std::array<std::uint8_t, 64>;         // pixels, row by row
using Coefficients = std::array<std::int32_t, 64>;  // of cosines, or differences to pixels

void transform(Coefficients& block);  // from cosines to pixels

class BlockReader {
public:
    BlockReader(Bits& in, Bundles& bundles) : in_(in), bundles_(bundles) {}

    Block plain(BlockType type);  // one that needs no other picture
    Block scaled();
    void add_residue(Block& block);
    void add_difference(Block& block);

private:
    int take(Stream stream) { return bundles_.take(in_, stream); }
    std::uint8_t colour() { return static_cast<std::uint8_t>(take(Stream::colours)); }

    Block runs();
    Block pattern();
    Coefficients cosines(int first, const bink_quantisers::Table& quantisers);

    Bits& in_;
    Bundles& bundles_;
};

}  // namespace qv_gfx_formats::bink_video
