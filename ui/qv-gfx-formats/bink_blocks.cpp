/*
 * Builds blocks of 8 x 8 pixels from the values in the bundles and from bits read directly between
 * them. plain and scaled make a block from nothing, while add_residue and add_difference change
 * one that the caller has filled. Cosines are collected level by level through Places, multiplied
 * by their quantisers and then sent through transform. Both sources move on with every read, so
 * the order of reads is part of the format. A failure is noted in the Bits and some block is still
 * returned, so the caller has to ask for the error.
 */
#include "qv-gfx-formats/bink_blocks.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "qv-gfx-formats/bink_tables.hpp"

namespace qv_gfx_formats::bink_video {

Block BlockReader::plain(BlockType type) {
    Block block{};
    switch (type) {
        case BlockType::run:
            return runs();
        case BlockType::intra: {
            const Coefficients pixels = cosines(take(Stream::intra_dc), bink_quantisers::intra);
            // The cast keeps the low eight bits and does not clamp: 260 becomes 4.
            std::ranges::transform(pixels, block.begin(),
                                   [](std::int32_t pixel) { return static_cast<std::uint8_t>(pixel); });
            return block;
        }
        case BlockType::fill:
            block.fill(colour());
            return block;
        case BlockType::pattern:
            return pattern();
        case BlockType::raw:
            for (std::uint8_t& pixel : block) pixel = colour();
            return block;
        default:
            in_.fail("bink: bad block type");
            return block;
    }
}

Block BlockReader::scaled() {
    const auto type = static_cast<BlockType>(take(Stream::sub_block_types));
    // The type is a number from the packet and may match no enumerator, so it is compared with
    // those that are allowed. A scaled block inside a scaled one is refused too.
    for (const BlockType allowed :
         {BlockType::run, BlockType::intra, BlockType::fill, BlockType::pattern, BlockType::raw})
        if (type == allowed) return plain(type);
    in_.fail("bink: bad sub-block type");
    return {};
}

Block BlockReader::pattern() {
    // Braces fix the order of the two reads: the first colour is the one for bit 0.
    const std::array<std::uint8_t, 2> colours = {colour(), colour()};
    Block block;
    for (std::size_t y = 0; y < 8; ++y) {
        const int row = take(Stream::patterns);
        // The lowest bit is the leftmost pixel: a row of 5 gives the second colour to pixels 0 and
        // 2.
        for (std::size_t x = 0; x < 8; ++x) block[8 * y + x] = colours[row >> x & 1];
    }
    return block;
}

Block BlockReader::runs() {
    const bink_tables::Scan& path = bink_tables::run_scans[in_.take(4)];
    Block block{};
    std::size_t done = 0;
    // Ends at 63 and not at 64, because a single last pixel has no run length of its own. After 60
    // pixels a stored 2 means a run of 3, which leads to 63, and the last colour is read below.
    while (done < 63 && in_.ok()) {
        const std::size_t run = static_cast<std::size_t>(take(Stream::runs)) + 1;
        if (done + run > 64) {
            in_.fail("bink: run block overflow");
            return block;
        }
        // One flag for each run: either a single colour is read here for all of it, or one for
        // every pixel in the loop.
        const std::optional<std::uint8_t> shared = in_.flag() ? std::optional(colour()) : std::nullopt;
        for (const std::size_t end = done + run; done < end; ++done) block[path[done]] = shared ? *shared : colour();
    }
    if (done == 63) block[path[63]] = colour();
    return block;
}

// ---- Cosines and residues say for each level of size, from the largest down, which places begin to differ from 0.

namespace {

// The places still to be asked about, alone or in groups. A walk asks each with one bit; a group that is hit falls
// apart.
class Places {
public:
    // A four_of_twenty at 4 stands for places 4 to 23. When hit, it hands out 4 to 7 and becomes
    // four_groups at 8, which in turn splits into fours at 8, 12, 16 and 20.
    enum Mode : std::uint8_t { nothing, four_of_twenty = 4, four_groups = 1, four = 2, one = 3 };
    struct Entry {
        std::uint8_t number;
        Mode mode;
    };

    Places(std::initializer_list<Entry> entries) : end_(start_) {
        for (const Entry& entry : entries) entries_[end_++] = entry;
    }

    // Calls found(number) for each place that is hit, until it gives false. Gives whether it went through.
    template <typename Found>
    bool walk(Bits& in, Found found) {
        // end_ is read anew each time, so groups appended during a walk are still asked in it.
        // Places put in front of start_ wait for the next walk.
        for (std::size_t at = start_; at < end_;) {
            if (in.overruns()) return false;
            Entry& entry = entries_[at];
            // An entry that is done costs no bit, as the flag is not read for it.
            if (entry.mode == nothing || !in.flag()) {
                ++at;
                continue;
            }
            const std::uint8_t number = entry.number;
            if (entry.mode == one) {
                entry.mode = nothing;
                ++at;
                if (!found(number)) return false;
                continue;
            }
            if (entry.mode == four_groups) {
                // The position stays, so this entry is asked again at once, now as a group of
                // four.
                entry.mode = four;
                for (const int next : {4, 8, 12}) entries_[end_++] = {static_cast<std::uint8_t>(number + next), four};
                continue;
            }
            if (entry.mode == four_of_twenty) {
                entry = {static_cast<std::uint8_t>(number + 4), four_groups};
            } else {
                entry.mode = nothing;
                ++at;
            }
            for (std::uint8_t each = number; each < number + 4; ++each) {
                if (in.flag())
                    entries_[--start_] = {each, one};  // asked again on later levels
                else if (!found(each))
                    return false;
            }
        }
        return true;
    }

private:
    // Every place is put in front at most once, and at most nine groups at the end.
    std::array<Entry, 128> entries_{};
    // Starts in the middle, so that the list can grow at both ends without moving entries.
    std::size_t start_ = 64;
    std::size_t end_;
};

}  // namespace

Coefficients BlockReader::cosines(int first, const bink_quantisers::Table& quantisers) {
    Coefficients block{first};
    std::array<std::uint8_t, 64> coded{};  // the first is always there
    std::size_t count = 1;
    // Three groups of twenty and three single places make 63; place 0 is the first value, which
    // came from its bundle.
    Places places{{4, Places::four_of_twenty},
                  {24, Places::four_of_twenty},
                  {44, Places::four_of_twenty},
                  {1, Places::one},
                  {2, Places::one},
                  {3, Places::one}};
    for (int level = static_cast<int>(in_.take(4)) - 1; level >= 0; --level) {
        const bool went_through = places.walk(in_, [&](std::uint8_t number) {
            // The level gives the top bit and the packet those below it: level 3 with bits worth 5
            // makes 13. At level 0 no bits are read and the size is 1.
            const int size = static_cast<int>((1U << level) + in_.take(level));
            block[bink_tables::coefficient_scan[number]] = in_.signed_(size);
            coded[count++] = number;
            return true;
        });
        // The callback never stops the walk, so only an overrun of the packet leads here.
        if (!went_through) {
            in_.fail("bink: coefficient list overflow");
            return block;
        }
    }

    const std::uint32_t coarseness = in_.take(4);
    for (std::size_t i = 0; i < count; ++i) {
        std::int32_t& value = block[bink_tables::coefficient_scan[coded[i]]];
        const std::uint32_t factor = quantisers[coarseness][coded[i]];
        // A first value of 0 needs no factor, so it passes even where the factor is unknown.
        if (value != 0 && factor == bink_quantisers::unknown)
            in_.fail(fmt::format("bink: quantiser {} of coefficient {} is not known", coarseness, coded[i]));
        // The product can need more than 32 bits. A value of 3 with the factor 0x10000 gives 3 *
        // 65536 >> 11 = 96.
        value = static_cast<std::int32_t>(std::int64_t{value} * factor >> 11);
    }
    transform(block);
    return block;
}

void BlockReader::add_difference(Block& block) {
    const Coefficients difference = cosines(take(Stream::inter_dc), bink_quantisers::inter);
    for (std::size_t i = 0; i < 64; ++i) block[i] = static_cast<std::uint8_t>(block[i] + difference[i]);
}

void BlockReader::add_residue(Block& block) {
    int left = static_cast<int>(in_.take(7));  // so many changes, and one more that ends it
    Coefficients residue{};
    std::array<std::uint8_t, 64> changed{};
    std::size_t count = 0;
    // Place 0 has no value of its own here, so a group of four covers 0 to 3.
    Places places{
        {4, Places::four_of_twenty}, {24, Places::four_of_twenty}, {44, Places::four_of_twenty}, {0, Places::four}};
    const auto read_levels = [&] {
        for (int size = 1 << in_.take(3); size > 0; size /= 2) {
            const std::size_t known = count;
            for (std::size_t i = 0; i < known; ++i) {
                if (!in_.flag()) continue;
                std::int32_t& value = residue[changed[i]];
                // Known places grow away from 0: -8 at size 4 becomes -12.
                value += value < 0 ? -size : size;
                // Leaves all levels at once; the changes collected so far, this one included, are
                // still added to the block.
                if (--left < 0) return;
            }
            const bool went_through = places.walk(in_, [&](std::uint8_t number) {
                const std::uint8_t at = bink_tables::coefficient_scan[number];
                residue[at] = in_.signed_(size);
                changed[count++] = at;
                return --left >= 0;
            });
            if (!went_through && (left < 0 || in_.overruns())) return;
        }
    };
    read_levels();
    for (std::size_t i = 0; i < 64; ++i) block[i] = static_cast<std::uint8_t>(block[i] + residue[i]);
}

// ---- The inverse transform: columns first, then rows

namespace {

using Line = std::array<std::int64_t, 8>;

// One pass over eight values. Factors are in units of 1/2048, hence the shifts by 11. The a values
// up to a3 form the even half; b2, b3 and b4 each build on the one before, so their order matters.
Line transform_line(const Line& s) {
    const std::int64_t a0 = s[0] + s[4], a1 = s[0] - s[4], a2 = s[2] + s[6], a3 = (2896 * (s[2] - s[6])) >> 11;
    const std::int64_t a4 = s[5] + s[3], a5 = s[5] - s[3], a6 = s[1] + s[7], a7 = s[1] - s[7];
    const std::int64_t b0 = a4 + a6, b1 = (3784 * (a5 + a7)) >> 11;
    const std::int64_t b2 = ((-5352 * a5) >> 11) - b0 + b1;
    const std::int64_t b3 = ((2896 * (a6 - a4)) >> 11) - b2;
    const std::int64_t b4 = ((2217 * a7) >> 11) + b3 - b1;
    // Places n and 7 - n share the even half and differ only in the sign of the odd one.
    return {a0 + a2 + b0, a1 + a3 - a2 + b2, a1 - a3 + a2 + b3, a0 - a2 - b4,
            a0 - a2 + b4, a1 - a3 + a2 - b3, a1 + a3 - a2 - b2, a0 + a2 - b0};
}

}  // namespace

void transform(Coefficients& block) {
    std::array<Line, 8> rows;
    for (std::size_t x = 0; x < 8; ++x) {
        Line column;
        for (std::size_t y = 0; y < 8; ++y) column[y] = block[8 * y + x];
        // With only the first value set, transform_line would give that value eight times, so this
        // shortcut changes no result.
        const bool is_flat =
            std::all_of(column.begin() + 1, column.end(), [](std::int64_t value) { return value == 0; });
        if (is_flat)
            column.fill(column[0]);
        else
            column = transform_line(column);
        for (std::size_t y = 0; y < 8; ++y) rows[y][x] = column[y];
    }
    for (std::size_t y = 0; y < 8; ++y) {
        const Line row = transform_line(rows[y]);
        // Takes out the scale of both passes: a block whose only coefficient is 8192 becomes (8192
        // + 127) >> 8 = 32 everywhere.
        for (std::size_t x = 0; x < 8; ++x) block[8 * y + x] = static_cast<std::int32_t>((row[x] + 127) >> 8);
    }
}

}  // namespace qv_gfx_formats::bink_video
