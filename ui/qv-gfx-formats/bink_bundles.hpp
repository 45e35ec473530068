#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "qv-gfx-formats/reader.hpp"

// How a video's packet stores the values of its blocks: nine streams of like values, sent in batches.
namespace qv_gfx_formats {

// Reads a packet's bits, the lowest of each byte first. Past its end they are 0; a loop that reads asks
// overruns(). The first error is kept, and the decoder asks for it when a plane is done.
class Bits : public FirstFailure {
public:
    Bits(std::span<const std::uint8_t> packet, std::uint64_t position) : packet_(packet), position_(position) {}

    std::uint32_t peek(int count) const;  // up to 32
    std::uint32_t take(int count) {
        const std::uint32_t value = peek(count);
        position_ += static_cast<std::uint64_t>(count);
        return value;
    }
    bool flag() { return take(1) != 0; }
    int signed_(int value) { return value != 0 && flag() ? -value : value; }  // a sign follows what is not 0

    void align() { position_ = (position_ + 31) / 32 * 32; }
    bool is_used_up() const { return position_ >= 8 * packet_.size(); }
    bool overruns() const { return position_ > 8 * packet_.size() + 64; }

private:
    std::span<const std::uint8_t> packet_;
    std::uint64_t position_;
};

// Sixteen values, each with a code from one of the codebooks.
struct Tree {
    std::uint8_t codebook = 0;
    std::array<std::uint8_t, 16> symbols{};

    static Tree read(Bits& in);
    int take(Bits& in) const;
};

enum class Stream : std::uint8_t {
    block_types,
    sub_block_types,
    colours,
    patterns,
    x_offsets,
    y_offsets,
    intra_dc,
    inter_dc,
    runs,
};

class Bundles {
public:
    Bundles(std::uint32_t width, std::uint32_t height, char revision);

    void start_plane(Bits& in, bool is_chroma);
    void fill(Bits& in);  // at the start of every row of blocks
    int take(Bits& in, Stream stream);

private:
    struct Bundle {
        std::vector<std::int16_t> values;  // what was read in earlier planes stays behind what was written
        std::size_t capacity = 0;
        std::size_t write = 0, read = 0;
        bool has_ended = false;  // no more batches in this plane
        int count_bits = 0;
        Tree tree;
    };

    Bundle& operator[](Stream stream) { return bundles_[static_cast<std::size_t>(stream)]; }
    void store(Bits& in, Bundle& bundle, int value);
    void store_alike(Bits& in, Bundle& bundle, std::uint32_t count, int value);

    void fill_types(Bits& in, Bundle& bundle, std::uint32_t count);
    void fill_colours(Bits& in, Bundle& bundle, std::uint32_t count);
    void fill_patterns(Bits& in, Bundle& bundle, std::uint32_t count);
    void fill_offsets(Bits& in, Bundle& bundle, std::uint32_t count);
    void fill_dc(Bits& in, Bundle& bundle, std::uint32_t count, bool is_signed);
    void fill_runs(Bits& in, Bundle& bundle, std::uint32_t count);
    int colour(Bits& in);

    std::uint32_t width_;
    char revision_;
    std::array<Bundle, 9> bundles_;
    std::array<Tree, 16> high_trees_;  // a colour's upper half, by that of the one before
    int last_high_ = 0;
};

}  // namespace qv_gfx_formats
