/*
 * Turns a file of 32-bit words into a tree of chunks and looks words up in it. A marker word and a
 * size in bytes open a chunk; inside, a further marker opens a nested chunk, and other words are
 * kept in order. Lookups see one level only, so a caller goes deeper by asking the chunk that find
 * returns.
 */
#include "qv-level/serial.hpp"

#include <algorithm>

namespace qv_level::serial {

using read::Reader;
using read::Result;

namespace {

constexpr std::uint32_t version = 0x00030000;
constexpr std::uint32_t chunk_marker = 0xCDAB0DF0;
constexpr std::uint32_t footer = 0xBADCADDE;
constexpr int deepest_chunk = 16;  // the root lies at 0

// With its marker already read.
Chunk read_chunk(Reader& in, int depth) {
    // Bounds the recursion: depth 16 passes, 17 fails.
    in.expect(depth <= deepest_chunk, "chunks nested too deep");
    const std::uint32_t size = in.u32();
    in.expect(size <= in.remaining(), "chunk size exceeds data");
    // A size of 6 would let the second word end 2 bytes beyond the chunk.
    in.expect(size % 4 == 0, "chunk size not a multiple of 4");

    Chunk chunk;
    const std::uint64_t end = in.position() + size;
    while (in.ok() && in.position() < end) {
        const std::uint32_t word = in.u32();
        if (word != chunk_marker) {
            chunk.items.push_back({.word = word});
            continue;
        }
        chunk.items.push_back({.chunk = std::make_unique<Chunk>(read_chunk(in, depth + 1))});
        // The nested size was held only against the rest of the file, so it can still reach beyond
        // this chunk.
        in.expect(in.position() <= end, "nested chunk overruns its parent");
    }
    return chunk;
}

}  // namespace

Result<Chunk> parse(std::span<const std::uint8_t> file) {
    Reader in(file);
    in.expect(in.u32() == version, "unsupported serialisation version", 0);
    in.expect(in.u32() == chunk_marker, "missing chunk marker", 4);
    Chunk root = read_chunk(in, 0);
    in.expect(in.remaining() == 0, "trailing bytes after the root chunk");
    return in.result(std::move(root));
}

const Chunk* Chunk::find(std::uint32_t tag) const {
    for (const Item& item : items) {
        if (item.chunk && !item.chunk->items.empty() && item.chunk->items.front().is(tag)) return item.chunk.get();
    }
    return nullptr;
}

std::optional<std::uint32_t> Chunk::word_after(std::uint32_t tag) const {
    for (std::size_t i = 1; i < items.size(); ++i) {
        // A tag with a nested chunk behind it does not end the search; a later one may have a
        // word.
        if (items[i - 1].is(tag) && !items[i].chunk) return items[i].word;
    }
    return std::nullopt;
}

std::size_t Chunk::footers() const {
    return static_cast<std::size_t>(std::ranges::count_if(items, [](const Item& item) { return item.is(footer); }));
}

}  // namespace qv_level::serial
