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
Result<Chunk> read_chunk(Reader& in, int depth) {
    if (depth > deepest_chunk) return std::unexpected(in.error("chunks nested too deep"));
    const auto size = in.u32();
    if (!size) return std::unexpected(size.error());
    if (*size > in.remaining()) return std::unexpected(in.error("chunk size exceeds data"));
    if (*size % 4 != 0) return std::unexpected(in.error("chunk size not a multiple of 4"));

    Chunk chunk;
    const std::uint64_t end = in.position() + *size;
    while (in.position() < end) {
        const auto word = in.u32();
        if (!word) return std::unexpected(word.error());
        if (*word != chunk_marker) {
            chunk.items.push_back({.word = *word});
            continue;
        }
        auto nested = read_chunk(in, depth + 1);
        if (!nested) return std::unexpected(nested.error());
        if (in.position() > end) return std::unexpected(in.error("nested chunk overruns its parent"));
        chunk.items.push_back({.chunk = std::make_unique<Chunk>(std::move(*nested))});
    }
    return chunk;
}

}  // namespace

Result<Chunk> parse(std::span<const std::uint8_t> file) {
    Reader in(file);
    const auto first = in.u32();
    if (!first) return std::unexpected(first.error());
    if (*first != version) return std::unexpected(read::Error{"unsupported serialisation version", 0});
    const auto marker = in.u32();
    if (!marker) return std::unexpected(marker.error());
    if (*marker != chunk_marker) return std::unexpected(read::Error{"missing chunk marker", 4});
    auto root = read_chunk(in, 0);
    if (root && in.remaining() != 0) return std::unexpected(in.error("trailing bytes after the root chunk"));
    return root;
}

const Chunk* Chunk::find(std::uint32_t tag) const {
    for (const Item& item : items) {
        if (item.chunk && !item.chunk->items.empty() && item.chunk->items.front().is(tag)) return item.chunk.get();
    }
    return nullptr;
}

std::optional<std::uint32_t> Chunk::word_after(std::uint32_t tag) const {
    for (std::size_t i = 1; i < items.size(); ++i) {
        if (items[i - 1].is(tag) && !items[i].chunk) return items[i].word;
    }
    return std::nullopt;
}

std::size_t Chunk::footers() const {
    return static_cast<std::size_t>(std::ranges::count_if(items, [](const Item& item) { return item.is(footer); }));
}

}  // namespace qv_level::serial
