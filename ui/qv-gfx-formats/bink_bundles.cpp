/*
 * Unpacks the nine streams of block values from the bits of a packet. start_plane has to come
 * first: it sets how wide the batch counts are, reads the trees and empties the bundles. fill then
 * brings a new batch to each stream that has run dry, and take hands the values out one by one.
 * Bits is shared by all of them, so streams must be read in the order of the enum. Errors gather
 * in it and end the loops.
 */
#include "qv-gfx-formats/bink_bundles.hpp"

#include <algorithm>
#include <bit>
#include <numeric>

#include "qv-gfx-formats/bink_tables.hpp"

namespace qv_gfx_formats {

// Five bytes are needed because 32 bits that begin at bit 7 of a byte reach into a fifth. Bytes
// past the end stay 0.
std::uint32_t Bits::peek(int count) const {
    const std::uint64_t first = position_ / 8;
    std::uint64_t window = 0;
    for (std::uint64_t i = 0; i < 5 && first + i < packet_.size(); ++i)
        window |= std::uint64_t{packet_[first + i]} << (8 * i);
    return static_cast<std::uint32_t>(window >> (position_ % 8) & ((std::uint64_t{1} << count) - 1));
}

// ---- Codes

namespace {

// A symbol here is a place in Tree::symbols, not yet the value itself.
struct Code {
    std::uint8_t symbol = 0;
    std::uint8_t length = 0;
};
constexpr int looked_at = 9;  // bits
using Codebook = std::array<Code, 1 << looked_at>;

// Which code any nine bits begin with.
const std::array<Codebook, 16> codebooks = [] {
    std::array<Codebook, 16> books;
    for (std::size_t book = 0; book < books.size(); ++book)
        for (std::uint8_t symbol = 0; symbol < 16; ++symbol) {
            const std::uint8_t length = bink_tables::code_lengths[book][symbol];
            // Codes sit in the low bits, so each fills all entries that end in it: code 1 of
            // length 2 takes 1, 5, 9 and so on, 128 of the 512.
            for (std::size_t bits = bink_tables::codes[book][symbol]; bits < books[book].size(); bits += 1U << length)
                books[book][bits] = {symbol, length};
        }
    return books;
}();

}  // namespace

Tree Tree::read(Bits& in) {
    Tree tree{static_cast<std::uint8_t>(in.take(4)), {}};
    auto& symbols = tree.symbols;
    std::iota(symbols.begin(), symbols.end(), std::uint8_t{0});
    // Codebook 0 comes without an order of symbols, so they stay 0 to 15.
    if (tree.codebook == 0) return tree;

    if (in.flag()) {  // the first symbols are listed; the others follow in their order
        // One to eight symbols are listed. A list of 5, 2 gives the order 5, 2, 0, 1, 3, 4, 6 and
        // so on.
        std::vector<std::uint8_t> listed(in.take(3) + 1);
        for (std::uint8_t& symbol : listed) symbol = static_cast<std::uint8_t>(in.take(4));
        std::vector<std::uint8_t> all = listed;
        for (std::uint8_t symbol = 0; symbol < 16; ++symbol)
            if (std::ranges::find(listed, symbol) == listed.end()) all.push_back(symbol);
        // A symbol listed twice makes the list longer than 16; what is over is dropped.
        std::copy_n(all.begin(), symbols.size(), symbols.begin());
        return tree;
    }

    // With one pass only neighbours can change places; four passes merge runs of 1, 2, 4 and 8 and
    // can give any order.
    const int passes = static_cast<int>(in.take(2)) + 1;  // each merges runs of twice the length
    for (int pass = 0; pass < passes; ++pass) {
        const std::size_t length = std::size_t{1} << pass;
        std::array<std::uint8_t, 16> merged{};
        auto out = merged.begin();
        for (auto a = symbols.begin(); a != symbols.end(); a += static_cast<std::ptrdiff_t>(2 * length)) {
            // Each bit says which run gives the next symbol. Once one run is empty, the rest of
            // the other is copied without reading bits.
            auto first = a, first_end = a + static_cast<std::ptrdiff_t>(length);
            auto second = first_end, second_end = first_end + static_cast<std::ptrdiff_t>(length);
            while (first != first_end && second != second_end) *out++ = in.flag() ? *second++ : *first++;
            out = std::copy(first, first_end, out);
            out = std::copy(second, second_end, out);
        }
        symbols = merged;
    }
    return tree;
}

int Tree::take(Bits& in) const {
    // Looks at nine bits but moves on only by the length of the code found, so the rest stays for
    // the next one.
    const auto [symbol, length] = codebooks[codebook][in.peek(looked_at)];
    in.take(length);
    return symbols[symbol];
}

// ---- Bundles

Bundles::Bundles(std::uint32_t width, std::uint32_t height, char revision) : width_(width), revision_(revision) {
    // Room for the larger plane: 20 x 10 pixels are 3 * 2 blocks, which gives 384 values, or 192
    // for the DC streams.
    const std::size_t blocks = std::size_t{(width + 7) / 8} * ((height + 7) / 8);
    for (Bundle& bundle : bundles_) bundle.capacity = 64 * blocks;
    (*this)[Stream::intra_dc].capacity = (*this)[Stream::inter_dc].capacity = 32 * blocks;
}

void Bundles::start_plane(Bits& in, bool is_chroma) {
    const std::uint32_t columns = is_chroma ? (width_ + 15) / 16 : (width_ + 7) / 8;
    const std::uint32_t plane_width = std::max(is_chroma ? width_ / 2 : width_, 8U);
    // A count is as wide as the usual number of values for a row plus 511 needs: 640 pixels give
    // 80 block types, and 591 takes 10 bits.
    const auto set_count_bits = [&](Stream stream, std::uint32_t usual) {
        (*this)[stream].count_bits = std::bit_width(usual + 511);
    };
    for (const Stream stream :
         {Stream::block_types, Stream::x_offsets, Stream::y_offsets, Stream::intra_dc, Stream::inter_dc})
        set_count_bits(stream, (plane_width + 7) / 8);
    set_count_bits(Stream::sub_block_types, (plane_width + 7) / 16);
    set_count_bits(Stream::colours, 64 * columns);
    set_count_bits(Stream::patterns, 8 * columns);
    set_count_bits(Stream::runs, 48 * columns);

    for (std::size_t i = 0; i < bundles_.size(); ++i) {
        const auto stream = static_cast<Stream>(i);
        Bundle& bundle = bundles_[i];
        // Colours have sixteen trees for the upper half, which come before the one for the lower
        // half. The DC streams have none, as their values are sent as plain bits.
        if (stream == Stream::colours)
            for (Tree& tree : high_trees_) tree = Tree::read(in);
        if (stream != Stream::intra_dc && stream != Stream::inter_dc) bundle.tree = Tree::read(in);
        bundle.write = bundle.read = 0;
        bundle.has_ended = false;
    }
    // The first colour of a plane takes its upper half from tree 0.
    last_high_ = 0;
}

// A new batch comes when the last one is used up. An empty one is the last of the plane.
void Bundles::fill(Bits& in) {
    for (std::size_t i = 0; i < bundles_.size() && in.ok(); ++i) {
        Bundle& bundle = bundles_[i];
        // Such a stream has no count in the packet at this point, so reading one would shift
        // everything after it.
        if (bundle.has_ended || bundle.read < bundle.write) continue;
        const std::uint32_t count = in.take(bundle.count_bits);
        bundle.has_ended = count == 0;
        if (bundle.has_ended) continue;
        switch (static_cast<Stream>(i)) {
            case Stream::block_types:
            case Stream::sub_block_types:
                fill_types(in, bundle, count);
                break;
            case Stream::colours:
                fill_colours(in, bundle, count);
                break;
            case Stream::patterns:
                fill_patterns(in, bundle, count);
                break;
            case Stream::x_offsets:
            case Stream::y_offsets:
                fill_offsets(in, bundle, count);
                break;
            case Stream::intra_dc:
                fill_dc(in, bundle, count, false);
                break;
            case Stream::inter_dc:
                fill_dc(in, bundle, count, true);
                break;
            case Stream::runs:
                fill_runs(in, bundle, count);
                break;
        }
    }
}

int Bundles::take(Bits& in, Stream stream) {
    Bundle& bundle = (*this)[stream];
    // Only the capacity limits reading. Beyond what was written, a value left from before or 0
    // comes back without an error.
    if (bundle.read >= bundle.capacity) {
        in.fail("bink: bundle underflow");
        return 0;
    }
    const std::size_t at = bundle.read++;
    return at < bundle.values.size() ? bundle.values[at] : 0;
}

void Bundles::store(Bits& in, Bundle& bundle, int value) {
    if (bundle.write >= bundle.capacity) return in.fail("bink: bundle overflow");
    // The list grows only when write reaches its end, so write is never past the size and old room
    // is used again.
    if (bundle.write == bundle.values.size()) bundle.values.emplace_back();
    bundle.values[bundle.write] = static_cast<std::int16_t>(value);
    ++bundle.write;
}

void Bundles::store_alike(Bits& in, Bundle& bundle, std::uint32_t count, int value) {
    // Asks for errors too, so a large count stops at the first value that does not fit.
    for (; count > 0 && in.ok(); --count) store(in, bundle, value);
}

void Bundles::fill_types(Bits& in, Bundle& bundle, std::uint32_t count) {
    if (in.flag()) return store_alike(in, bundle, count, static_cast<int>(in.take(4)));
    constexpr int first_repetition = 12;  // of the last type, so many times
    constexpr std::array<std::uint32_t, 4> repetitions = {4, 8, 12, 32};
    // A batch that begins with a repetition repeats type 0.
    int last = 0;
    while (count > 0 && in.ok()) {
        const int type = bundle.tree.take(in);
        std::uint32_t times = 1;
        // Symbols 12 to 15 are not types: 3 followed by 13 gives one block of type 3 and then
        // eight more.
        if (type < first_repetition)
            last = type;
        else
            times = repetitions[static_cast<std::size_t>(type - first_repetition)];
        // Also keeps the unsigned count from wrapping below 0.
        if (times > count) return in.fail("bink: block type run past the batch");
        store_alike(in, bundle, times, last);
        count -= times;
        // Bits past the end read as 0 and still form codes, so the loop has to ask for the overrun
        // itself.
        if (in.overruns()) in.fail("bink: packet overrun");
    }
}

int Bundles::colour(Bits& in) {
    // Symbols have four bits, so the last upper half is always a valid index into the sixteen
    // trees.
    last_high_ = high_trees_[static_cast<std::size_t>(last_high_)].take(in);
    const int value = last_high_ * 16 + (*this)[Stream::colours].tree.take(in);
    if (revision_ >= 'i') return value;
    // Before revision i, bit 7 is a sign and the rest a distance from 128: 5 means 133 and 0x85
    // means 123.
    return value & 128 ? 128 - value % 128 : 128 + value;
}

void Bundles::fill_colours(Bits& in, Bundle& bundle, std::uint32_t count) {
    if (in.flag()) return store_alike(in, bundle, count, colour(in));
    for (; count > 0 && in.ok(); --count) {
        store(in, bundle, colour(in));
        if (in.overruns()) in.fail("bink: packet overrun");
    }
}

void Bundles::fill_patterns(Bits& in, Bundle& bundle, std::uint32_t count) {
    for (; count > 0 && in.ok(); --count) {
        // The lower half is sent first, so it is read in a statement of its own: 3 and then 10
        // make 163.
        const int low = bundle.tree.take(in);
        store(in, bundle, low + 16 * bundle.tree.take(in));
        if (in.overruns()) in.fail("bink: packet overrun");
    }
}

void Bundles::fill_offsets(Bits& in, Bundle& bundle, std::uint32_t count) {
    if (in.flag()) return store_alike(in, bundle, count, in.signed_(static_cast<int>(in.take(4))));
    for (; count > 0 && in.ok() && !in.overruns(); --count) store(in, bundle, in.signed_(bundle.tree.take(in)));
}

// The first value is sent whole, then differences, in groups that share their width.
void Bundles::fill_dc(Bits& in, Bundle& bundle, std::uint32_t count, bool is_signed) {
    constexpr std::uint32_t group = 8;
    // Signed values have ten bits and, unless 0, a sign; the others have eleven bits and no sign.
    int value = static_cast<int>(in.take(is_signed ? 10 : 11));
    if (is_signed) value = in.signed_(value);
    store(in, bundle, value);
    // The count is at least 1 here, as fill ends the stream on 0, so taking off the first value
    // cannot wrap.
    for (--count; count > 0 && in.ok();) {
        const int width = static_cast<int>(in.take(4));
        const std::uint32_t values = std::min(count, group);
        for (std::uint32_t i = 0; i < values && in.ok(); ++i) {
            // A width of 0 repeats the value for the whole group without more bits. From 100, a
            // difference of 5 with its sign set gives 95, which the next one builds on.
            if (width > 0) value += in.signed_(static_cast<int>(in.take(width)));
            // store keeps 16 bits, so a larger sum would silently become another number.
            if (value < -32768 || value > 32767) in.fail("bink: DC out of range");
            store(in, bundle, value);
        }
        count -= values;
    }
}

void Bundles::fill_runs(Bits& in, Bundle& bundle, std::uint32_t count) {
    // With the flag set, one length of four bits serves the whole batch. The stored number is one
    // less than the run, which BlockReader::runs makes up for.
    if (in.flag()) return store_alike(in, bundle, count, static_cast<int>(in.take(4)));
    for (; count > 0 && in.ok(); --count) store(in, bundle, bundle.tree.take(in));
}

}  // namespace qv_gfx_formats
