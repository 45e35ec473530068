/*
 * Reads four kinds of small file that go with a route network. Routes and link origins are flat
 * binary data taken in order from a Reader, which collects failures until the end. Logic info and
 * the checkpoint are trees of chunks, where values are looked up by tag; the checkpoint's tags are
 * hashes of names computed on the spot. In those two the first missing value ends the parse with
 * an error, so a returned object is completely filled.
 */
#include "qv-level/track_logic.hpp"

#include <optional>

#include "qv-base/hashes.hpp"

namespace qv_level::track {

using qv_base::crc32_register;
using read::Error;
using read::Reader;
using read::Result;
using serial::Chunk;

// After the letter 'i' comes a count byte, so 255 routes at most. Each is a 16-bit id, a name
// ended by a zero byte and a flag byte. A file with one route named "ab" has 1 + 1 + 2 + 3 + 1 = 8
// bytes.
Result<std::vector<Route>> parse_nis(std::span<const std::uint8_t> file) {
    Reader in(file);
    in.expect(in.u8() == 'i', "not a route identifier file", 0);
    std::vector<Route> routes;
    // The test of ok ends the loop at the first failed read, so no further routes are made from a
    // file that is cut short.
    for (int left = in.u8(); left > 0 && in.ok(); --left) {
        const std::uint16_t id = in.u16();
        // The name has to be taken before the flag byte behind it, as each read moves the reader
        // on. Any flag other than 0 counts as set.
        std::string name = in.text_until_nul();
        routes.push_back({std::move(name), id, in.u8() != 0});
    }
    in.expect(in.remaining() == 0, "trailing bytes after the routes");
    return in.result(std::move(routes));
}

std::uint32_t Route::crc() const {
    return crc32_register(name);
}

Result<LogicInfo> parse_logic_info(std::span<const std::uint8_t> file) {
    // Hashes whose names are not known.
    constexpr std::array<std::uint32_t, 9> tags = {0x1789C8E5, 0x8D958330, 0xDC56BF96, 0xE6E575E2, 0xC9F4444C,
                                                   0x898E1347, 0xF818F29C, 0x85E29ACF, 0x571FE3AA};
    const auto root = serial::parse(file);
    if (!root) return std::unexpected(root.error());
    LogicInfo info;
    // words[i] belongs to tags[i], so the order of the tags is fixed: LogicInfo::lap_length relies
    // on the fourth one landing in words[3].
    for (std::size_t i = 0; i < tags.size(); ++i) {
        const auto word = root->word_after(tags[i]);
        if (!word) return std::unexpected(Error{"missing logic info field", 0});
        info.words[i] = *word;
    }
    return info;
}

// The chunk's own items win over deeper ones, even if those come earlier in the file. After that
// the search goes depth first: the first child's whole subtree is tried before the second child.
// The result points into the given tree and is valid only as long as that is.
const Chunk* find_deep(const Chunk& chunk, std::uint32_t tag) {
    if (const Chunk* direct = chunk.find(tag)) return direct;
    for (const serial::Item& item : chunk.items) {
        // Items without a chunk have nothing to descend into.
        if (!item.chunk) continue;
        if (const Chunk* deeper = find_deep(*item.chunk, tag)) return deeper;
    }
    return nullptr;
}

namespace {

// The word's bits are taken as a float, not its value: 0x41200000 gives 10.
std::optional<float> float_after(const Chunk& chunk, std::uint32_t tag) {
    const auto word = chunk.word_after(tag);
    return word ? std::optional(std::bit_cast<float>(*word)) : std::nullopt;
}

// The named chunk may lie at any depth, but X, Y and Z are asked of that chunk itself. One missing
// number makes the whole vector missing.
std::optional<qv_math::V3> find_vector(const Chunk& inside, std::string_view name) {
    const Chunk* chunk = find_deep(inside, crc32_register(name));
    if (!chunk) return std::nullopt;
    const auto x = float_after(*chunk, crc32_register("X"));
    const auto y = float_after(*chunk, crc32_register("Y"));
    const auto z = float_after(*chunk, crc32_register("Z"));
    if (!x || !y || !z) return std::nullopt;
    return qv_math::V3{*x, *y, *z};
}

}  // namespace

Result<std::vector<Checkpoint>> parse_checkpoints(std::span<const std::uint8_t> file) {
    const auto root = serial::parse(file);
    if (!root) return std::unexpected(root.error());
    const auto missing = [](std::string_view what) { return std::unexpected(Error{what, 0}); };

    const Chunk* location = find_deep(*root, crc32_register("Location"));
    if (!location) return missing("no Location");
    // Position and rows are sought inside Location only, so chunks of the same name elsewhere in
    // the file can't be picked up. The size is sought from the root.
    const auto position = find_vector(*location, "Pos");
    if (!position) return missing("no Pos");
    const auto row0 = find_vector(*location, "Row0");
    const auto row1 = find_vector(*location, "Row1");
    const auto row2 = find_vector(*location, "Row2");
    if (!row0 || !row1 || !row2) return missing("no Row");
    const auto size = find_vector(*root, "Size");
    if (!size) return missing("no Size");

    const Chunk* place = find_deep(*root, crc32_register("AILink"));
    if (!place) return missing("no AILink");
    const Chunk* next = find_deep(*root, crc32_register("NextCP"));
    if (!next) return missing("no NextCP");
    // mLinkIndex is asked for twice, once in AILink and once in NextCP. Asking the found chunk,
    // and not the root, keeps the two links apart.
    const auto link = place->word_after(crc32_register("mLinkIndex"));
    if (!link) return missing("no mLinkIndex");
    const auto hit_fraction = float_after(*place, crc32_register("mHitFraction"));
    if (!hit_fraction) return missing("no mHitFraction");
    const auto next_checkpoint = next->word_after(crc32_register("mpCheckpoint"));
    if (!next_checkpoint) return missing("no mpCheckpoint");
    const auto next_link = next->word_after(crc32_register("mLinkIndex"));
    if (!next_link) return missing("no NextCP link");

    // Row0 is the gate's normal, and the other two rows are its axes.
    return std::vector<Checkpoint>{{.position = *position,
                                    .normal = *row0,
                                    .axes = {*row1, *row2},
                                    .size = *size,
                                    .link = *link,
                                    .hit_fraction = *hit_fraction,
                                    .next_checkpoint = *next_checkpoint,
                                    .next_link = *next_link}};
}

Result<std::vector<std::uint32_t>> parse_link_origins(std::span<const std::uint8_t> file) {
    Reader in(file);
    // The words stay raw bits here; whoever uses them has to turn them into floats.
    auto origins = read::counted_words(in);
    in.expect(in.remaining() == 0, "trailing bytes after the link origins");
    return in.result(std::move(origins));
}

}  // namespace qv_level::track
